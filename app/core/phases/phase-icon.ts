/** The standard phase icon: the released turning movements of a junction seen from above, north up. */
import { html, type Markup, trusted } from '../kit/markup.ts';
import { define } from '../kit/registry.ts';
import type { Compass } from '../model/spot.ts';
import {
  type AnyPhase,
  type Movement,
  type PhaseFlow,
  phaseFlowList,
  possible,
  qvPhaseStdKeyOf,
  releasedBy,
} from './phase-key.ts';

const POINTING = { n: [0, -1], e: [1, 0], s: [0, 1], w: [-1, 0] } as const;

/** Stroke of a movement, and the point and pointing direction of its head, in a box of 120 × 120. */
interface Arrow {
  stroke: string;
  head: [x: number, y: number, to: keyof typeof POINTING];
}

const ARROWS: Record<Compass, Record<Movement, Arrow>> = {
  E: {
    T: { stroke: 'M106 52L18 52', head: [16, 52, 'w'] },
    L: { stroke: 'M104 52Q52 52 52 96', head: [52, 98, 's'] },
    R: { stroke: 'M92 52Q68 52 68 28', head: [68, 26, 'n'] },
  },
  W: {
    T: { stroke: 'M14 68L102 68', head: [104, 68, 'e'] },
    L: { stroke: 'M16 68Q68 68 68 24', head: [68, 22, 'n'] },
    R: { stroke: 'M28 68Q52 68 52 92', head: [52, 94, 's'] },
  },
  N: {
    T: { stroke: 'M52 14L52 102', head: [52, 104, 's'] },
    L: { stroke: 'M52 16Q52 68 98 68', head: [100, 68, 'e'] },
    R: { stroke: 'M52 28Q52 52 26 52', head: [24, 52, 'w'] },
  },
  S: {
    T: { stroke: 'M68 106L68 18', head: [68, 16, 'n'] },
    L: { stroke: 'M68 104Q68 52 24 52', head: [22, 52, 'w'] },
    R: { stroke: 'M68 92Q68 68 92 68', head: [94, 68, 'e'] },
  },
};

/** A triangle whose tip lies 5.5 before the point, its base 2.5 behind it and 8.4 wide. */
function spotPhaseTriPath(x: number, y: number, to: keyof typeof POINTING, scale = 1): string {
  const [dx, dy] = POINTING[to];
  const at = (along: number, aside: number) =>
    `${+(x + scale * (dx * along - dy * aside)).toFixed(2)} ${+(y + scale * (dy * along + dx * aside)).toFixed(2)}`;
  return `M${at(5.5, 0)}L${at(-2.5, 4.2)}L${at(-2.5, -4.2)}Z`;
}

/** Strokes and heads of some movements, without an outer element. */
export function flowArrows(
  flows: readonly PhaseFlow[],
  colour: string,
  strokeWidth: number,
  headScale = 1,
): Markup {
  const arrows = flows.map((f) => ARROWS[f.from][f.mov]);
  return html`<g fill="none" stroke="${colour}" stroke-width="${strokeWidth}" stroke-linecap="round" stroke-linejoin="round">${arrows.map(
    (a) => html`<path d="${a.stroke}"/>`,
  )}</g><g fill="${colour}">${arrows.map((a) => html`<path d="${spotPhaseTriPath(...a.head, headScale)}"/>`)}</g>`;
}

function icon(flows: PhaseFlow[], size: number, colour: string, strokeWidth: number, mark: Markup): Markup {
  return html`<svg${mark} width="${size}" height="${size}" viewBox="0 0 120 120" role="img">${flowArrows(flows, colour, strokeWidth)}</svg>`;
}

/** What a phase of any origin releases at its junction. */
const shownFlows = (phase: AnyPhase | null | undefined): PhaseFlow[] =>
  possible(releasedBy(qvPhaseStdKeyOf(phase)), phase?.arms);

/** Small icons need thicker lines to stay legible. */
const widthFor = (size: number): number => (size < 28 ? 5.4 : 3);

/** The icon of a phase-type key. */
export function spotPhaseArrowsFull(
  phase: { key: string },
  size = 38,
  colour = '#fff',
  strokeWidth = widthFor(size),
): Markup {
  return icon(releasedBy(phase.key), size, colour, strokeWidth, html``);
}

/** The icon of a phase of any origin. */
export function qvPhaseStdIconSVG(phase: AnyPhase | null | undefined, size = 26, colour = '#fff'): Markup {
  return icon(shownFlows(phase), size, colour, widthFor(size), trusted(' data-qvstd="1"'));
}

/** The same drawing for callers that scale and colour it themselves. */
export function qvPhaseStdGlyph(
  phase: AnyPhase | null | undefined,
  colour = '#fff',
  strokeWidth = 3,
): Markup {
  return flowArrows(shownFlows(phase), colour, strokeWidth);
}

/** The icon of a phase-bar segment. */
export function phaseBarArrowMini(phase: AnyPhase | null | undefined, size = 20): Markup {
  return qvPhaseStdIconSVG(phase, size, '#fff');
}

const operations = {
  qvPhaseStdKeyOf,
  phaseFlowList,
  spotPhaseTriPath,
  spotPhaseArrowsFull,
  qvPhaseStdIconSVG,
  qvPhaseStdGlyph,
  phaseBarArrowMini,
};
type PhaseIconOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends PhaseIconOperations {}
}

export function install(): void {
  define(operations);
}
