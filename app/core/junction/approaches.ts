/**
 * Which approach of a custom junction is which. All that is kept of them goes by their numbers, `c0`, `c1` and so on, or by
 * the names of their phases, and both change as approaches come, go and are named: `id` tells them apart.
 */

import { freshId } from '../model/identity.ts';
import { isCustomRef, renumberKeys, renumberPhases } from '../model/lone-approach.ts';
import { num } from '../model/numbers.ts';
import { same } from '../model/same.ts';
import type { ArmRef, SpotCustomArm, SpotDesign } from '../model/spot.ts';
import { plainPhaseName } from './design.ts';
import { customPhases } from './movements.ts';

type Drawn = Pick<SpotDesign, 'carms'>;
type Approaches = Pick<SpotDesign, 'type' | 'carms'>;

export const LEAST_APPROACHES = 2;
const MOST_APPROACHES = 8;
/** Approaches closer than this, in degrees, are one. */
const SAME_DIRECTION = 3;

const turned = (angle: number): number => ((angle % 360) + 360) % 360;

/** Whether a custom junction has a road in this direction. */
function isTaken(arms: readonly SpotCustomArm[], angle: number): boolean {
  const gaps = arms.map(({ ang }) => turned(num(ang) - angle));
  return gaps.some((gap) => Math.min(gap, 360 - gap) < SAME_DIRECTION);
}

/** Where the next approach goes when the user names no direction: a free quarter, else the widest gap. */
export function freeDirection({ carms = [] }: Drawn): number {
  const quarter = [0, 90, 180, 270].find((angle) => !isTaken(carms, angle));
  if (quarter !== undefined) return quarter;
  const sorted = carms.map(({ ang }) => turned(num(ang))).sort((a, b) => a - b);
  let widest = { from: 0, gap: -1 };
  sorted.forEach((from, i) => {
    const gap = (sorted[i + 1] ?? sorted[0] + 360) - from;
    if (gap > widest.gap) widest = { from, gap };
  });
  return turned(widest.from + widest.gap / 2);
}

/** Why a custom junction can't have another approach in this direction; empty when it can. */
export function whyNoApproach({ carms = [] }: Drawn, angle: number): string {
  if (carms.length >= MOST_APPROACHES) return `最多支持 ${MOST_APPROACHES} 个进口`;
  return isTaken(carms, angle) ? '该方向已有进口，请换一个刻度' : '';
}

/** A list that was never changed has none yet: its approaches are known by their numbers. */
const idsOf = (arms: readonly SpotCustomArm[]): string[] =>
  arms.some(({ id }) => id) ? arms.map(({ id = '' }) => id) : arms.map((_, i) => `c${i}`);

/** What an approach is known by, whatever becomes of its number. */
export const approachId = ({ carms = [] }: Drawn, ref: ArmRef): string =>
  isCustomRef(ref) ? idsOf(carms)[Number(ref.slice(1))] : ref;

/** Gives custom approaches their ids, before one comes or goes. */
export function identify({ carms = [] }: Drawn): void {
  const ids = idsOf(carms);
  carms.forEach((arm, i) => {
    arm.id = ids[i] || freshId();
  });
}

/**
 * The number that each custom approach had in a former design, −1 for a new one; nothing where all have kept theirs. Lists
 * that have nothing in common were drawn anew, and go by number.
 */
function formerNumbers({ carms: former = [] }: Drawn, { carms: now = former }: Drawn): number[] | null {
  const [before, ids] = [former, now].map(idsOf);
  const found = ids.map((id) => (id ? before.indexOf(id) : -1));
  const from = found.some((i) => i >= 0) ? found : ids.map((_, i) => (i < before.length ? i : -1));
  return from.length === before.length && from.every((number, i) => number === i) ? null : from;
}

/** By which reference a former design knows an approach of this one. */
export function formerRef(former: Drawn, s: Drawn, ref: ArmRef): ArmRef {
  const from = isCustomRef(ref) && formerNumbers(former, s);
  return from ? `c${from[Number(ref.slice(1))]}` : ref;
}

/** How what was kept for the approaches of a former design is kept for those of this one; nothing when it stays as it is. */
export function renumbering(former: Drawn, s: Approaches) {
  const from = formerNumbers(former, s);
  if (!from && s.type === 'custom') return null;
  return {
    /** Where there are no such approaches any more, phases go on for their directions. */
    phases: <T extends { dir?: string }>(phases: T[]): T[] =>
      renumberPhases(phases, s.type === 'custom' ? from : null),
    /** Flows, and times by the solver's phase keys. */
    keys: <T>(record: Record<string, T>): Record<string, T> => (from ? renumberKeys(record, from) : record),
  };
}

/** The greens that were set by hand for a former design, by the names that its phases have in this one. */
export function greensFrom(
  former: SpotDesign,
  s: SpotDesign,
  greens = former.__manualGreen,
): SpotDesign['__manualGreen'] {
  if (!greens || former.type !== 'custom' || s.type !== 'custom') return greens;
  const [before, now] = [former, s].map(customPhases);
  const namesOf = (phases: typeof now) => phases.map(({ name }) => name);
  if (!formerNumbers(former, s) && same(namesOf(before), namesOf(now))) return greens;
  const renamed = now.flatMap(({ name, dir }) => {
    const phase = before.find((p) => p.dir === formerRef(former, s, dir));
    const green = phase && (greens[phase.name] ?? greens[plainPhaseName(former, phase.dir)]);
    return green === undefined ? [] : [[name, green] as const];
  });
  const others = Object.entries(greens).filter(([name]) => !namesOf(before).includes(name));
  return Object.fromEntries([...others, ...renamed]);
}

/** A design has got other approaches than a `former` one, whose phases, times and greens it has: they go with theirs. */
export function followApproaches(s: SpotDesign, former: SpotDesign): void {
  if (s.__manualGreen) s.__manualGreen = greensFrom(former, s, s.__manualGreen);
  const now = renumbering(former, s);
  if (!now) return;
  const { linePhases, lineTimeMap, phases, __archCustomPhases } = s;
  if (__archCustomPhases) s.__archCustomPhases = now.phases(__archCustomPhases);
  if (lineTimeMap) s.lineTimeMap = now.keys(lineTimeMap);
  if (phases) s.phases = now.phases(phases);
  if (linePhases?.phases) s.linePhases = { ...linePhases, phases: now.phases(linePhases.phases) };
}

/** Adds, removes or names approaches. What the design keeps of the others stays theirs. */
export function editApproaches(s: SpotDesign, change: () => void): void {
  const former = { ...s, carms: structuredClone(s.carms) };
  change();
  if (s.type === 'custom') followApproaches(s, former);
}

export function addApproach(s: SpotDesign, arm: SpotCustomArm): void {
  identify(s);
  s.carms = [...(s.carms ?? []), { ...arm, id: freshId() }];
}

export function removeApproach(s: SpotDesign, ref: ArmRef): void {
  identify(s);
  editApproaches(s, () => s.carms?.splice(Number(ref.slice(1)), 1));
}

/**
 * Numbers the approaches of a design as another one does: those that only it has come after them, and one that it lacks has
 * no lanes there.
 */
export function arrangeLike(s: SpotDesign, other: SpotDesign): void {
  const ids = idsOf(other.carms ?? []);
  const own = idsOf(s.carms ?? []);
  if (ids.every((id, i) => id === own[i])) return;
  const from = formerNumbers(s, other) ?? ids.map((_, i) => i);
  identify(s);
  const { carms = [] } = s;
  from.forEach((i, now) => {
    if (carms[i]) carms[i].id = ids[now];
  });
  const shared = from.map((i, now) => carms[i] ?? { ...other.carms![now], id: ids[now], lanes: [] });
  editApproaches(s, () => {
    s.carms = [...shared, ...carms.filter((arm) => !shared.includes(arm))];
  });
}
