/** A phase as a figure of its own junction: the movements that it lets go, on the roads that are there. */

import { html, type Markup } from '../kit/markup.ts';
import { define } from '../kit/registry.ts';
import { clamp } from '../model/numbers.ts';
import { COMPASS, type Compass } from '../model/spot.ts';
import { flowArrows } from './phase-icon.ts';
import {
  type AnyPhase,
  type PhaseFlow,
  phaseFlowList,
  possible,
  qvPhaseStdKeyOf,
  releasedBy,
} from './phase-key.ts';

const AXES: Record<string, readonly Compass[]> = { ew: ['E', 'W'], ns: ['N', 'S'] };

function movementsOf(phase: AnyPhase): PhaseFlow[] {
  const { mov, dir, dkey, perm } = phase;
  if (!mov) return phaseFlowList(phase);
  if (mov !== 'T' && mov !== 'L') {
    const from = (dkey || dir) as Compass;
    return COMPASS.includes(from) ? (['T', 'L', 'R'] as const).map((m) => ({ mov: m, from })) : [];
  }
  const arms = AXES[dir ?? ''] ?? COMPASS.filter((arm) => arm === dir);
  // Phases from the archive name their approach in Chinese, or nothing: their key tells it.
  if (!arms.length) return releasedBy(qvPhaseStdKeyOf(phase));
  const movements: PhaseFlow['mov'][] = mov === 'T' && perm ? ['T', 'L'] : [mov];
  return movements.flatMap((m) => arms.map((from) => ({ mov: m, from })));
}

/** What a phase releases, as far as the junction has the roads for it. */
export function spotPhaseFlowSegs(phase: AnyPhase, present: readonly string[]): PhaseFlow[] {
  return possible(movementsOf(phase), present);
}

// The ground is dark in both themes: the arrows on it are white.
const GROUND = '#0a1622';
const ROAD = '#23384f';
const ROADS: Record<Compass, string> = {
  N: 'M44 0h32v60H44z',
  S: 'M44 60h32v60H44z',
  W: 'M0 44h60v32H0z',
  E: 'M60 44h60v32H60z',
};
const LETTERS: Record<Compass, Markup> = {
  N: html`<text x="60" y="15" text-anchor="middle">北</text>`,
  S: html`<text x="60" y="112" text-anchor="middle">南</text>`,
  E: html`<text x="112" y="65" text-anchor="end">东</text>`,
  W: html`<text x="8" y="65">西</text>`,
};

function spotPhaseRoadsSVG(present: readonly string[]): Markup {
  const arms = COMPASS.filter((arm) => present.includes(arm));
  return html`<rect width="120" height="120" rx="7" fill="${GROUND}"/><path d="${arms.map((arm) => ROADS[arm]).join('')}M44 44h32v32H44z" fill="${ROAD}"/><g font-size="8.5" font-weight="600" fill="#fff" opacity=".72">${arms.map((arm) => LETTERS[arm])}</g>`;
}

/** The figure of a phase's card. */
export function spotPhaseMini(phase: AnyPhase, present: readonly string[]): Markup {
  return html`<svg viewBox="0 0 120 120" role="img">${spotPhaseRoadsSVG(present)}${flowArrows(spotPhaseFlowSegs(phase, present), '#fff', 3)}</svg>`;
}

/** Only the arrows, for the segments of a phase bar: about 2.4 px wide at any size. */
export function spotPhaseChip(phase: AnyPhase, present: readonly string[] | undefined, size = 34): Markup {
  const px = Math.max(16, Math.round(size));
  const width = clamp(+((2.4 * 120) / px).toFixed(2), 3, 7.5);
  const scale = clamp(width / 3, 1, 2.4);
  const flows = spotPhaseFlowSegs(phase, present?.length ? present : COMPASS);
  return html`<svg width="${px}" height="${px}" viewBox="0 0 120 120" role="img">${flowArrows(flows, '#fff', width, scale)}</svg>`;
}

const operations = { spotPhaseFlowSegs, spotPhaseRoadsSVG, spotPhaseMini, spotPhaseChip };
type FigureOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends FigureOperations {}
}

export function install(): void {
  define(operations);
}
