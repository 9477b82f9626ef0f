/**
 * The flow diagram: where a junction's traffic comes from and goes to, in pcu/h. Lines are as wide as their
 * flows, colours name the approach. Frame: 640 × 660 from (−40, −48), the junction's centre at (280, 280).
 */

import { spotLaneShare } from '../../core/junction/movements.ts';
import { closedTurns } from '../../core/junction/open-turns.ts';
import { element, on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { clamp } from '../../core/model/numbers.ts';
import type { ArmRef, SpotDesign, SpotMove } from '../../core/model/spot.ts';
import { type Approach, approachesOf } from './approach.ts';
import { CENTRE, cornersOf, pavedGround, pointAt, short } from './kerbs.ts';
import type { DiagramPalette } from './palette.ts';

export interface FlowInput {
  s: SpotDesign;
  moves: Record<ArmRef, Pick<SpotMove, 'L' | 'T' | 'R' | 'total'>>;
  /** Marks the figures of the entries, for the view that lets them be edited. */
  __flowEdit?: boolean;
}

/** Distance beside a road's axis of its entry half (negative) and exit half (positive). */
const HALF = 30;
/** A movement comes in from `RIN`, turns from `RSTRAIGHT` on and joins its exit at `RJOIN`. */
const RIN = 172;
const RSTRAIGHT = 130;
const RJOIN = 90;
const KARC = 55;
/** Figures of the movements and of the totals, exit arrowheads, road names at least. */
const LF_R = 195;
const SUM_R = 252;
const TRI0 = 186;
const TRI_H = 46;
const NAME_R = 286;

const NO_ROAD = '#606266';
const MOVEMENTS = [
  { key: 'L', turn: 90, slot: 16 },
  { key: 'T', turn: 180, slot: 0 },
  { key: 'R', turn: 270, slot: -16 },
] as const;

const whole = (angle: number): number => Math.round(((angle % 360) + 360) % 360) % 360;
const p = (angle: number, distance: number, aside: number): string =>
  pointAt(angle, distance, aside).join(' ');

function isNorthSouth(angle: number): boolean {
  const a = ((angle % 360) + 360) % 360;
  return a < 45 || a > 315 || (a > 135 && a < 225);
}

/** Boxes and names stand upright: how much of a length along a road counts between them, 1 on a straight one. */
function straightness(angle: number): number {
  const radians = (angle * Math.PI) / 180;
  return Math.abs(isNorthSouth(angle) ? Math.cos(radians) : Math.sin(radians));
}

/**
 * Left, through and right leave at right angles. The roads of a custom junction lie anywhere: there a movement
 * takes the road nearest to its direction, and keeps the direction itself when no road is near.
 */
function exitOf({ angle, custom, ref }: Approach, turn: number, approaches: readonly Approach[]): number {
  const direction = angle + turn;
  if (custom < 0) return direction;
  const off = (a: Approach) => Math.abs(((a.angle - direction + 540) % 360) - 180);
  const [nearest] = approaches.filter((a) => a.ref !== ref).sort((a, b) => off(a) - off(b));
  return nearest && off(nearest) <= 60 ? nearest.angle : direction;
}

/** Width, height, and whether the digits stand one below the other. */
type BoxStyle = [width: number, height: number, stacked: boolean];
/**
 * Where figures are edited, each can be read and hit at two thirds of the drawing's size. They stand farther apart than
 * their lines, off the exit half.
 */
const EDITED = {
  box: [36, 36, false],
  total: [46, 36, false],
  apart: 36 / 16,
  aside: -49,
} as const;
const MOVEMENT_BOX = (angle: number): BoxStyle => (isNorthSouth(angle) ? [16, 58, true] : [44, 16, false]);
const TOTAL_BOX = (angle: number): BoxStyle => (isNorthSouth(angle) ? [48, 22, false] : [20, 58, true]);
/** From one stacked digit to the next. */
const DIGIT = 14;
/** As large as the text is where the drawing is shown small. */
const SIZE = 17;

function figure(
  [x, y]: [number, number],
  [w, h, stacked]: Readonly<BoxStyle>,
  flow: number,
  colour: string,
  fill: string,
  edit: Markup | false,
): Markup {
  const text = String(Math.round(flow));
  const top = y - (DIGIT / 2) * (text.length - 1);
  const squeezed =
    text.length * SIZE * 0.62 > w - 4 && html` textLength="${w - 4}" lengthAdjust="spacingAndGlyphs"`;
  const digits = stacked
    ? [...text].map(
        (digit, i) => html`<text x="${x}" y="${short(top + DIGIT * i)}" dy=".36em">${digit}</text>`,
      )
    : html`<text x="${x}" y="${y}" dy=".36em"${squeezed}>${text}</text>`;
  return html`<g${edit}><rect x="${short(x - w / 2)}" y="${short(y - h / 2)}" width="${w}" height="${h}" rx="3" fill="${fill}" stroke="${colour}"/><g font-weight="700" text-anchor="middle" fill="${colour}">${digits}</g></g>`;
}

function roads(approaches: readonly Approach[], palette: DiagramPalette): Markup | false {
  const axes = approaches.map(({ angle }) => `M${p(angle, CENTRE, 0)}L${p(angle, 55, 0)}`);
  return (
    approaches.length > 0 &&
    html`<path d="${pavedGround(cornersOf(approaches), CENTRE)}" fill="${palette.flowRoad}"/><path d="${axes.join('')}" stroke="${palette.flowCenterLine}" stroke-width="2"/>`
  );
}

/** Beyond the road's totals, of which a slanting road has one farther out. */
function nameDistance(angle: number, edited: boolean): number {
  const straight = straightness(angle);
  const [width, height] = edited ? EDITED.total : TOTAL_BOX(angle);
  const aside = (edited ? -EDITED.aside : HALF) * Math.sqrt(1 - straight ** 2);
  const room = ((isNorthSouth(angle) ? height : width) + SIZE) / 2 + 2;
  return Math.max(NAME_R, SUM_R + (room + aside) / straight);
}

function roadName({ angle, name, label }: Approach, colour: string, edited: boolean): Markup {
  const chars = [...(name || label)].slice(0, 8);
  const [x, y] = pointAt(angle, nameDistance(angle, edited));
  const text = isNorthSouth(angle)
    ? html`<text x="${x}" y="${y + (y > CENTRE ? 4 : 2)}">${chars.join('')}</text>`
    : chars.map(
        (char, k) =>
          html`<text x="${x}" y="${short(y - (SIZE / 2) * (chars.length - 1) + SIZE * k)}">${char}</text>`,
      );
  return html`<g text-anchor="middle" font-weight="700" fill="${colour}">${text}</g>`;
}

/** The corners without a title, by their direction from the centre. */
const CORNERS = [
  [45, '558 38'],
  [135, '558 532'],
  [225, '2 532'],
] as const;

/** The compass stands in a corner to which no road of a custom junction leads. */
function compass(approaches: readonly Approach[], palette: DiagramPalette): Markup {
  const { flowBox, flowStroke, flowText, flowSub } = palette;
  const isFree = ([corner]: (typeof CORNERS)[number]) =>
    approaches.every(({ angle }) => Math.abs(whole(angle) - corner) > 25);
  const [, place] = CORNERS.find(isFree) ?? CORNERS[0];
  return html`<g transform="translate(${place})" text-anchor="middle"><circle r="18" fill="${flowBox}" stroke="${flowStroke}"/><path d="M0 -14L4 2L0 -1L-4 2Z" fill="#2f6fe4"/>
    <g><text y="-22" font-weight="700" fill="${flowText}">北</text><g fill="${flowSub}"><text y="32">南</text><text x="-25" dy=".36em">西</text><text x="25" dy=".36em">东</text></g></g></g>`;
}

export function flowDiagram(input: FlowInput, palette: DiagramPalette): Markup {
  const { s, moves, __flowEdit } = input;
  const approaches = approachesOf(s);
  const colourOf = ({ ref, custom }: Approach): string =>
    custom < 0 ? palette.flowCol[ref as 'N'] : palette.flowPal[custom % 8];
  const figures: Markup[] = [];
  const lines: Markup[] = [];
  const exits = new Map<number, number>();

  for (const approach of approaches) {
    const { ref, angle } = approach;
    const move = moves[ref];
    if (!move) continue;
    const colour = colourOf(approach);
    // On a slanting road, boxes need more room beside each other than the lines.
    const straight = straightness(angle);
    const beside = (slot: number) =>
      __flowEdit ? (slot * EDITED.apart) / straight + EDITED.aside : slot / straight - HALF;
    const box = (
      distance: number,
      aside: number,
      style: Readonly<BoxStyle>,
      flow: number,
      movement: string,
    ) => {
      const edit =
        !!__flowEdit &&
        html`${on('click', 'archViewOpenEditor', element)} tabindex="0" role="button" class="flow-edit" data-ref="${ref}" data-mv="${movement}" data-v="${Math.round(flow)}"`;
      figures.push(figure(pointAt(angle, distance, aside), style, flow, colour, palette.flowBox, edit));
    };
    for (const { key, turn, slot } of MOVEMENTS) {
      const flow = move[key];
      if (!(flow > 0.5)) {
        // Where flows are edited, a movement without any can get some again.
        const served =
          __flowEdit &&
          !closedTurns(s.type, ref).includes(key) &&
          approach.lanes.some(({ t }) => spotLaneShare({ t }, key) > 0);
        if (served) box(LF_R, beside(slot), EDITED.box, 0, key);
        continue;
      }
      const aside = slot - HALF;
      const exit = exitOf(approach, turn, approaches);
      lines.push(
        html`<path d="M${p(angle, RIN, __flowEdit ? beside(slot) : aside)}L${p(angle, RSTRAIGHT, aside)}C${p(angle, RSTRAIGHT - KARC, aside)} ${p(exit, RJOIN - KARC, HALF)} ${p(exit, RJOIN, HALF)}" stroke="${colour}" stroke-width="${short(clamp(flow / 100, 3.5, 8))}"/>`,
      );
      exits.set(whole(exit), (exits.get(whole(exit)) ?? 0) + flow);
      box(LF_R, beside(slot), __flowEdit ? EDITED.box : MOVEMENT_BOX(angle), flow, key);
    }
    if (move.total > 0.5 || (__flowEdit && approach.lanes.length))
      box(SUM_R, beside(0), __flowEdit ? EDITED.total : TOTAL_BOX(angle), move.total, '*');
  }

  const arrows = [...exits]
    .sort(([a], [b]) => a - b)
    .map(([angle, total]) => {
      const into = approaches.find((a) => whole(a.angle) === angle);
      const colour = into ? colourOf(into) : NO_ROAD;
      const width = clamp(total / 30, 24, 44);
      figures.push(
        figure(
          pointAt(angle, SUM_R, HALF),
          TOTAL_BOX(angle),
          total,
          into ? colour : palette.flowSub,
          palette.flowBox,
          false,
        ),
      );
      return html`<path d="M${p(angle, 94, HALF)}L${p(angle, 184, HALF)}" stroke="${colour}" stroke-width="${short(width / 2)}"/><path d="M${p(angle, TRI0, HALF - width / 2)}L${p(angle, TRI0, HALF + width / 2)}L${p(angle, TRI0 + TRI_H, HALF)}Z" fill="${colour}"/>`;
    });

  const custom = s.type === 'custom';
  const centre = html`fill="${palette.flowRoad}" stroke="${palette.flowStroke}"`;
  return html`<rect x="-40" y="-48" width="640" height="660" fill="${palette.flowBg}"/><g class="legible">${roads(approaches, palette)}
    ${custom ? html`<circle cx="280" cy="280" r="55" ${centre}/>` : html`<rect x="225" y="225" width="110" height="110" rx="6" ${centre}/>`}
    <g fill="none" stroke-linecap="round">${lines}</g>${arrows}${figures}
    ${approaches.map((a) => roadName(a, palette.flowText, !!__flowEdit))}${compass(approaches, palette)}
    <text x="-32" y="-32" fill="${palette.flowSub}">流量流向图（单位：pcu/h）</text></g>`;
}
