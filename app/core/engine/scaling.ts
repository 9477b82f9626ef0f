/** Phase times that add up to a cycle. Times are whole seconds; a phase without a time counts 25 s. */
import type { Intersection, Line, Phase } from '../model/line.ts';
import { lineCycle } from '../model/line-model.ts';
import { loneApproach } from '../model/lone-approach.ts';
import { num, sum } from '../model/numbers.ts';
import { itEffPhases } from '../model/phase-serve.ts';

export const MIN_CYCLE = 40;
export const MAX_CYCLE = 300;
export const MIN_PHASE = 5;

/** A cycle as the engine takes it: whole seconds, at least 40. */
export const soundCycle = (value: unknown, line: Line): number =>
  Math.max(MIN_CYCLE, Math.floor(num(value, lineCycle(line) || 100) + 0.5));

export const phaseTime = (phase: Phase): number => num(phase.time, 25);

/** What a phase lasted before it was scaled to a common cycle, unless its time has been set since. */
export function enteredTime(phase: Phase): number {
  const { time, scaledTime, formerTime } = phase;
  return formerTime !== undefined && scaledTime === time ? formerTime : phaseTime(phase);
}

/** A junction's own phases as they were entered. */
export function enteredPhases(it: Pick<Intersection, 'phases'>): Phase[] {
  return it.phases.map((p) => ({ k: p.k, ...loneApproach(p), coord: p.coord, time: enteredTime(p) }));
}

/** Writes scaled times. What was entered stays known, however often the phases are scaled. */
function writeScaled(phases: readonly Phase[], times: readonly number[]): void {
  phases.forEach((p, i) => {
    if (p.time === times[i]) return;
    p.formerTime = enteredTime(p);
    p.time = times[i];
    p.scaledTime = times[i];
  });
}

/** Index of the longest, the first of equal ones. */
function longest(times: readonly number[]): number {
  let best = 0;
  for (let i = 1; i < times.length; i++) if (times[i] > times[best]) best = i;
  return best;
}

export function effCycle(it: Intersection): number {
  return sum(itEffPhases(it).map(phaseTime));
}

/** Rescales a phase list in place so that it adds up to `C`; tells whether anything changed. */
export function qvScaleTimesToC(phases: Phase[] | null | undefined, C: number): boolean {
  if (!phases?.length || !(C > 0)) return false;
  const times = phases.map((p) => Math.max(0, phaseTime(p)));
  const total = sum(times);
  if (Math.abs(total - C) <= 1e-9) return false;
  if (total <= 0) {
    const each = Math.floor(C / phases.length);
    const extra = C - each * phases.length;
    writeScaled(
      phases,
      phases.map((_, i) => each + (i < extra ? 1 : 0)),
    );
    return true;
  }
  const shares = times.map((t) => Math.max(MIN_PHASE, Math.floor((C * t) / total + 0.5)));
  let rest = C - sum(shares);
  if (rest > 0) shares[longest(shares)] += rest;
  for (; rest < 0; rest++) {
    const i = longest(shares);
    if (shares[i] <= MIN_PHASE) break;
    shares[i]--;
  }
  // The minimum may hold every phase where it is, above the cycle.
  const changed = shares.some((share, i) => share !== times[i]);
  writeScaled(phases, shares);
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

/** Writes scaled times into the phases that are in force; false when their number does not fit. */
export function itSetEffectiveTimes(it: Intersection, times: readonly number[]): boolean {
  const committed = it.overlapArrangement?.phases;
  const target = committed?.length === times.length ? committed : it.phases;
  if (target?.length !== times.length) return false;
  writeScaled(target, times);
  return true;
}

/** Shares `C` by the given parts of 1: at least 5 s each, the longest takes the difference. */
export function shareCycle(parts: readonly number[], C: number): number[] {
  const times = parts.map((part) => Math.max(MIN_PHASE, Math.floor(C * part + 0.5)));
  if (!times.length) return times;
  const i = longest(times);
  times[i] = Math.max(MIN_PHASE, times[i] + C - sum(times));
  return times;
}

/** The share of every phase that is in force in their sum. */
export function greenShares(it: Intersection): number[] {
  const times = itEffPhases(it).map(phaseTime);
  const total = sum(times) || 1;
  return times.map((t) => t / total);
}
