/** Phase times that add up to a cycle. Times are whole seconds; a phase without a time counts 25 s. */
import type { Intersection, Line, Phase } from '../model/line.ts';
import { num } from '../model/numbers.ts';
import { itEffPhases } from '../model/phase-serve.ts';

const MIN_PHASE = 5;
export const phaseTime = (phase: Phase): number => num(phase.time, 25);
const sumOf = (times: readonly number[]): number => times.reduce((sum, t) => sum + t, 0);

/** Index of the longest, the first of equal ones. */
function longest(times: readonly number[]): number {
  let best = 0;
  for (let i = 1; i < times.length; i++) if (times[i] > times[best]) best = i;
  return best;
}

export function effCycle(it: Intersection): number {
  return sumOf(itEffPhases(it).map(phaseTime));
}

/** Rescales a phase list in place so that it adds up to `C`; tells whether anything changed. */
export function qvScaleTimesToC(phases: Phase[] | null | undefined, C: number): boolean {
  if (!phases?.length || !(C > 0)) return false;
  const times = phases.map((p) => Math.max(0, phaseTime(p)));
  const sum = sumOf(times);
  if (Math.abs(sum - C) <= 1e-9) return false;
  if (sum <= 0) {
    const each = Math.floor(C / phases.length);
    const extra = C - each * phases.length;
    phases.forEach((p, i) => {
      p.time = each + (i < extra ? 1 : 0);
    });
    return true;
  }
  const shares = times.map((t) => Math.max(MIN_PHASE, Math.floor((C * t) / sum + 0.5)));
  let rest = C - sumOf(shares);
  if (rest > 0) shares[longest(shares)] += rest;
  for (; rest < 0; rest++) {
    const i = longest(shares);
    if (shares[i] <= MIN_PHASE) break;
    shares[i]--;
  }
  // The minimum may hold every phase where it is, above the cycle.
  const changed = shares.some((share, i) => share !== times[i]);
  phases.forEach((p, i) => {
    p.time = shares[i];
  });
  return changed;
}

/** Scales every phase list of a line, own and committed, to the cycle. */
export function qvNormalizeLinePhases(line: Line | null | undefined, C: number): boolean {
  if (!Array.isArray(line?.intersections) || !(C > 0)) return false;
  let changed = false;
  for (const it of line.intersections) {
    if (qvScaleTimesToC(it.phases, C)) changed = true;
    if (qvScaleTimesToC(it.overlapArrangement?.phases, C)) changed = true;
  }
  return changed;
}

/** Writes times into the phases that are in force; false when their number does not fit. */
export function itSetEffectiveTimes(it: Intersection, times: readonly number[]): boolean {
  const committed = it.overlapArrangement?.phases;
  const target = committed?.length === times.length ? committed : it.phases;
  if (target?.length !== times.length) return false;
  target.forEach((p, i) => {
    p.time = times[i];
  });
  return true;
}

/** Shares `C` by the given parts of 1: at least 5 s each, the longest takes the difference. */
export function shareCycle(parts: readonly number[], C: number): number[] {
  const times = parts.map((part) => Math.max(MIN_PHASE, Math.floor(C * part + 0.5)));
  if (!times.length) return times;
  const i = longest(times);
  times[i] = Math.max(MIN_PHASE, times[i] + C - sumOf(times));
  return times;
}

/** The share of every phase that is in force in their sum. */
export function greenShares(it: Intersection): number[] {
  const times = itEffPhases(it).map(phaseTime);
  const sum = sumOf(times) || 1;
  return times.map((t) => t / sum);
}
