/** Phase times that add up to a cycle. Times are whole seconds; a phase without a time counts 25 s. */
import type { Intersection, Line, Phase } from '../model/line.ts';
import { lineCycle } from '../model/line-model.ts';
import { loneApproach } from '../model/lone-approach.ts';
import { num, sum } from '../model/numbers.ts';
import { itEffPhases } from '../model/phase-serve.ts';
import { same } from '../model/same.ts';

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

const timesOf = (phases: readonly Phase[]): string[] =>
  phases.map(({ k, dir = '', time }) => `${k} ${dir} ${time}`).sort();

/** Whether two lists release the same for as long, in whatever order. */
export const sameTimes = (one: readonly Phase[], other: readonly Phase[]): boolean =>
  same(timesOf(one), timesOf(other));

type Table = Pick<Intersection, 'phases' | 'typed'>;

/** Whether a junction still has the phases that were typed for it, scaled or not. */
const isAsTyped = (it: Table): boolean => !!it.typed && sameTimes(enteredPhases(it), it.typed);

/** From now on phases count as they stand, whatever they were scaled from. */
export function countAsShown(phases: readonly Phase[]): void {
  for (const phase of phases) delete phase.formerTime;
}

/** Somebody is about to set a time by hand. Those that the junction came with, or was sent, are nobody's. */
export function beginTyping(it: Table): void {
  if (!isAsTyped(it)) countAsShown(it.phases);
}

/** A junction's timing of today, which plans are compared with. Which of its phases are coordinated follows the arterial. */
export function presentPhases(it: Table): Phase[] {
  const now = enteredPhases(it);
  if (!it.typed) return now;
  return it.typed.map((phase) => {
    const i = now.findIndex(({ k, dir }) => k === phase.k && dir === phase.dir);
    return i < 0 ? phase : { ...phase, coord: now.splice(i, 1)[0].coord };
  });
}

/** Changes a junction's phases by hand. What was typed for it goes along while it still has that. */
export function editTable<T>(it: Table, edit: () => T): T {
  const wasTyped = isAsTyped(it);
  const done = edit();
  if (wasTyped) it.typed = enteredPhases(it);
  return done;
}

/** Says what a phase lasted before it was scaled. Its time stays. */
export function setEntered(phase: Phase, time: number): void {
  Object.assign(phase, { formerTime: time, scaledTime: phase.time });
}

/** Writes scaled times. What was entered stays known, however often the phases are scaled. */
function writeScaled(phases: readonly Phase[], times: readonly number[]): void {
  phases.forEach((p, i) => {
    if (p.time === times[i]) return;
    const entered = enteredTime(p);
    p.time = times[i];
    setEntered(p, entered);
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

/** Times that add up to `C`, in the proportion of the given ones; none where they do already. */
function scaledTo(C: number, given: readonly number[]): number[] | null {
  const times = given.map((t) => Math.max(0, t));
  const total = sum(times);
  if (Math.abs(total - C) <= 1e-9) return null;
  if (total <= 0) {
    const each = Math.floor(C / times.length);
    const extra = C - each * times.length;
    return times.map((_, i) => each + (i < extra ? 1 : 0));
  }
  const shares = times.map((t) => Math.max(MIN_PHASE, Math.floor((C * t) / total + 0.5)));
  let rest = C - sum(shares);
  if (rest > 0) shares[longest(shares)] += rest;
  for (; rest < 0; rest++) {
    const i = longest(shares);
    if (shares[i] <= MIN_PHASE) break;
    shares[i]--;
  }
  return shares;
}

/** Rescales a phase list in place so that it adds up to `C`; tells whether anything changed. */
export function qvScaleTimesToC(phases: Phase[] | null | undefined, C: number): boolean {
  const times = phases?.length && C > 0 ? scaledTo(C, phases.map(phaseTime)) : null;
  if (!phases || !times) return false;
  // The minimum may hold every phase where it is, above the cycle.
  const changed = times.some((time, i) => time !== Math.max(0, phaseTime(phases[i])));
  writeScaled(phases, times);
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

/** Shares `C` in the proportion of the given times: at least 5 s each, the longest takes the difference. */
export function shareCycle(given: readonly number[], C: number): number[] {
  const total = sum(given) || 1;
  const times = given.map((t) => Math.max(MIN_PHASE, Math.floor(C * (t / total) + 0.5)));
  if (!times.length) return times;
  const i = longest(times);
  times[i] = Math.max(MIN_PHASE, times[i] + C - sum(times));
  return times;
}

/**
 * Gives a junction another cycle; green ratios stay. Until somebody changes a time, each cycle is worked out from the times
 * that were there before the first: trying some and going back leaves nothing rounded.
 */
export function changeCycle(it: Intersection, C: number): void {
  if (effCycle(it) <= 0) return;
  const { phases, overlapArrangement: runs } = it;
  const isUntouched = phases.every(({ time, cycleTo }) => time === cycleTo);
  const from = phases.map((p) => (isUntouched ? num(p.cycleFrom, p.time) : phaseTime(p)));
  if (runs) writeScaled(runs.phases, shareCycle(runs.phases.map(phaseTime), C));
  const shared = runs ? from : shareCycle(from, C);
  const times = scaledTo(C, shared) ?? shared;
  if (phases.every(({ time }, i) => time === times[i])) return;
  writeScaled(phases, times);
  phases.forEach((p, i) => {
    p.cycleFrom = from[i];
    p.cycleTo = times[i];
  });
}
