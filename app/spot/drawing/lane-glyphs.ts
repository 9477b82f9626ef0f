/**
 * The arrows painted on a lane, in a frame of 32 × 28 around the origin in which the vehicle travels up.
 * Other views recolour the arrows of a finished drawing: they know a shaft by "fill:none" and a head by
 * "stroke:none" in its style, and find the colour nowhere else.
 */
import { html, type Markup, nothing } from '../../core/kit/markup.ts';
import { define } from '../../core/kit/registry.ts';

type Head = [x: number, y: number, towards: 'up' | 'down' | 'left' | 'right', size: number];
interface Glyph {
  shafts: string[];
  heads: Head[];
}

const LEFT_OF_TWO = 'M-3 9L-3 -1Q-3 -6 -7 -6';
const RIGHT_OF_TWO = 'M4 9L4 -1Q4 -6 8 -6';

const GLYPHS: Record<string, Glyph> = {
  straight: { shafts: ['M0 9L0 -2'], heads: [[0, -8, 'up', 6]] },
  left: { shafts: ['M4 10L4 0Q4 -8.5 -4 -8.5'], heads: [[-10, -8.5, 'left', 6]] },
  right: { shafts: ['M-4 9L-4 -1Q-4 -8 2 -8'], heads: [[8, -8, 'right', 6]] },
  leftU: {
    shafts: ['M4 9L4 -1Q4 -8 -2 -8', 'M-1 9L-1 2Q-1 -3 -4 -3Q-7 -3 -7 1'],
    heads: [
      [-8, -8, 'left', 6],
      [-7, 8, 'down', 5],
    ],
  },
  sl: {
    shafts: [LEFT_OF_TWO, 'M5 9L5 -2'],
    heads: [
      [-11, -6, 'left', 5],
      [5, -8, 'up', 5],
    ],
  },
  sr: {
    shafts: ['M-5 9L-5 -2', RIGHT_OF_TWO],
    heads: [
      [-5, -8, 'up', 5],
      [11, -6, 'right', 5],
    ],
  },
  lr: {
    shafts: [LEFT_OF_TWO, RIGHT_OF_TWO],
    heads: [
      [-11, -6, 'left', 5],
      [11, -6, 'right', 5],
    ],
  },
  usturn: { shafts: ['M6 9L6 -2Q6 -9 -1.5 -9Q-8 -9 -8 -2L-8 5'], heads: [[-8, 8, 'down', 6]] },
};

const TOWARDS = { up: [0, -1], down: [0, 1], left: [-1, 0], right: [1, 0] };

function headPath([x, y, towards, size]: Head): string {
  const [dx, dy] = TOWARDS[towards];
  const at = (along: number, aside: number) => {
    const px = x + size * (along * dx - aside * dy);
    const py = y + size * (along * dy + aside * dx);
    return `${+px.toFixed(2)} ${+py.toFixed(2)}`;
  };
  return `M${at(1, 0)}L${at(-0.5, 0.6)}L${at(-0.5, -0.6)}Z`;
}

/** The arrow of a lane type, without an enclosing group. The variable lane has none: it bears its name. */
export function spotArrowIcon(type: string, colour = '#fff'): Markup {
  if (!Object.hasOwn(GLYPHS, type)) return nothing;
  const { shafts, heads } = GLYPHS[type];
  return html`${shafts.map(
    (d) =>
      html`<path d="${d}" style="stroke:${colour};stroke-width:3.8;fill:none;stroke-linecap:round;stroke-linejoin:round"/>`,
  )}${heads.map((head) => html`<path d="${headPath(head)}" style="fill:${colour};stroke:none"/>`)}`;
}

const operations = { spotArrowIcon };
type GlyphOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends GlyphOperations {}
}

export function install(): void {
  define(operations);
}
