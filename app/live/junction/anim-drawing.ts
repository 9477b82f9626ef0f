/** A plain crossing with its lamps, and the strip of phases under it. */

import { spotArmsOf, spotNearestDir } from '../../core/junction/design.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { LampSegment } from '../../core/model/live.ts';
import type { Compass, SpotDesign } from '../../core/model/spot.ts';
import { LEADS_TO, type Movement } from '../../core/phases/phase-key.ts';
import { shownLamps } from '../signal/lamps.ts';
import type { AnimSim, AnimState } from '../timing/anim-model.ts';

type Point = readonly [x: number, y: number];

/** Where the arrows of each approach stand, and how its figures are turned. */
const QV_ANIM_POS: Readonly<Record<Compass, { str: Point; left: Point; right: Point; turn: number }>> = {
  N: { str: [120, 56], left: [136, 56], right: [104, 56], turn: 180 },
  S: { str: [120, 184], left: [104, 184], right: [136, 184], turn: 0 },
  E: { str: [184, 120], left: [184, 136], right: [184, 104], turn: 270 },
  W: { str: [56, 120], left: [56, 104], right: [56, 136], turn: 90 },
};
/**
 * Taken by phase index modulo the length, so a seventh phase gets the first colour again.
 */
const COLOURS = ['#409eff', '#67c23a', '#e6a23c', '#f56c6c', '#9b59b6', '#17a2b8'];
const LAMP: Readonly<Record<LampSegment, string>> = { green: '#2ecc71', yellow: '#f1c40f', red: '#e74c3c' };
/** On the dark plate. */
const TEXT = { ...LAMP, red: '#f0695b' };
const FREE = '#8a919c';
export const LAMP_WORD: Readonly<Record<LampSegment, string>> = {
  green: '绿灯',
  yellow: '黄灯',
  red: '红灯',
};

/**
 * Each road runs from the edge to the middle at 120, under the central square, while its stop line
 * lies on that square's border at 90 or 150. Every string starts with its own M, which lets the
 * card join any selection of them into one path.
 */
const ROADS: Readonly<Record<Compass, { road: string; stop: string }>> = {
  N: { road: 'M90 0h60v120H90z', stop: 'M90 90h60' },
  S: { road: 'M90 120h60v120H90z', stop: 'M90 150h60' },
  E: { road: 'M120 90h120v60H120z', stop: 'M150 90v60' },
  W: { road: 'M0 90h120v60H0z', stop: 'M90 90v60' },
};

/** Their heads point in the direction of travel: up, before the approach is turned. */
const ARROWS = {
  str: { shaft: 'M0 12V-4', head: 'M0 -13L-6 -3H6Z' },
  left: { shaft: 'M0 13V-4Q0 -14 -10 -14H-19', head: 'M-19 -14L-10 -19V-9Z' },
  right: { shaft: 'M0 13V-4Q0 -14 10 -14H19', head: 'M19 -14L10 -19V-9Z' },
};

/**
 * SVG applies the rotation first, about the arrow's own origin, and then moves it, so turning an
 * arrow never shifts its place. With turn 270 the upward arrow of the E approach points left, into
 * the crossing.
 */
function arrow(kind: keyof typeof ARROWS, [x, y]: Point, turn: number, colour: string): Markup {
  const { shaft, head } = ARROWS[kind];
  return html`<g transform="translate(${x} ${y}) rotate(${turn})" stroke="${colour}" fill="${colour}"><path d="${shaft}" fill="none" stroke-width="4.5" stroke-linecap="round" stroke-linejoin="round"/><path d="${head}" stroke="none"/></g>`;
}

function approachesOf(plan: SpotDesign | null): Compass[] {
  // Two custom arms can round to the same compass direction; the Set keeps one of them, so that no
  // road is drawn twice. A custom plan without arms falls through to the lookup by type, and no
  // plan at all counts as a cross.
  if (plan?.type === 'custom' && plan.carms?.length)
    return [...new Set(plan.carms.map(({ ang }) => spotNearestDir(ang)))];
  return spotArmsOf(plan?.type ?? 'cross');
}

export function qvAnimCardSVG(
  sim: AnimSim,
  state: AnimState | null,
  { light = false }: { light?: boolean } = {},
): Markup {
  const [ground, road, stop] = light ? ['#e2e9ed', '#b9c6cf', '#fff'] : ['#101a21', '#2b3c49', '#d5e1ea'];
  // Without a state the card still draws: red lamps, the label 无方案 and a dash for the seconds.
  const seg = state?.seg ?? 'red';
  const { plan } = sim;
  const present = approachesOf(plan);
  const approaches = present.map((approach) => {
    const { str, left, right, turn } = QV_ANIM_POS[approach];
    const lamps = shownLamps(state?.phase)[approach];
    const staying = state?.staying?.[approach];
    // The order matters: a movement that stays green ignores the segment, one that the phase
    // releases follows it, and the others are red. In a yellow segment with str staying and left
    // merely released, str is green and left yellow.
    const colour = (mov: 'str' | 'left') =>
      staying?.[mov] ? LAMP.green : lamps?.[mov] ? LAMP[seg] : LAMP.red;
    // A movement is left out when the road it leads to is absent. Custom arms are only rounded to
    // compass directions, so this test is skipped for them.
    const leads = (mov: Movement) => plan?.type === 'custom' || present.includes(LEADS_TO[approach][mov]);
    return html`${leads('T') && arrow('str', str, turn, colour('str'))}${leads('L') && arrow('left', left, turn, colour('left'))}${leads('R') && arrow('right', right, turn, FREE)}`;
  });
  // Spreading splits by code points, so cutting cannot halve a surrogate pair. Eleven characters
  // stay whole; of twelve, the first eleven remain with an ellipsis.
  const label = [...(state?.phase.label ?? '无方案')];
  const name = label.length > 11 ? `${label.slice(0, 11).join('')}…` : label.join('');
  return html`<svg viewBox="0 0 240 240" role="img" aria-label="${sim.name}"><rect width="240" height="240" rx="8" fill="${ground}"/><path d="M90 90h60v60H90z${present.map((dir) => ROADS[dir].road).join('')}" fill="${road}"/><path d="${present.map((dir) => ROADS[dir].stop).join('')}" stroke="${stop}" stroke-width="3"/>${approaches}<g text-anchor="middle"><rect x="70" y="94" width="100" height="52" rx="9" fill="#10181e" fill-opacity=".92"/><text x="120" y="111" font-size="10" fill="#fff">${name}</text><text x="120" y="134" font-size="20" font-weight="700" fill="${TEXT[seg]}">${LAMP_WORD[seg]} ${state?.remain ?? '—'}s</text></g></svg>`;
}

export function qvAnimTLInner({ phases, C }: AnimSim, state: AnimState | null): Markup {
  // A phase of 30 s in a cycle of 120 s is 25.00% wide. The floor of 0.5% keeps very short phases
  // visible, so the widths can add up to slightly more than 100. With a null state no phase is
  // marked as on.
  return html`${phases.map(
    ({ label, time }, i) =>
      html`<i class="${i === state?.i && 'on'}" style="width:${Math.max(0.5, (time / C) * 100).toFixed(2)}%;background:${COLOURS[i % COLOURS.length]}" title="${label} ${time}s"></i>`,
  )}`;
}
