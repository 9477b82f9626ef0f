/** The common cycle of a line: setting it, searching the best one, and where overlaps may be tried. */

import type { Line, Phase } from '../model/line.ts';
import { ensureLineShape } from '../model/line-model.ts';
import { clamp, num } from '../model/numbers.ts';
import { leastBand } from './bands.ts';
import { changeCycle, MAX_CYCLE, MIN_CYCLE, soundCycle } from './scaling.ts';
import { solvedFrom } from './solved-from.ts';
import { arterialSolver, overlapRule, type SolveSettings, solveArterial, TIE, weightsOf } from './solver.ts';

/** Rescales every junction to one cycle; green ratios stay. */
export function unifyCycle(line: Line, cycle?: unknown): void {
  ensureLineShape(line);
  const C = soundCycle(cycle, line);
  line.commonCycle = C;
  for (const it of line.intersections) changeCycle(it, C);
}

/** The range in which the best common cycle is searched. */
export function cycleRange(set: { cycleMin?: unknown; cycleMax?: unknown }): [lo: number, hi: number] {
  const lo = clamp(Math.round(num(set.cycleMin, 60)), MIN_CYCLE, MAX_CYCLE - 2);
  return [lo, clamp(Math.round(num(set.cycleMax, 180)), lo + 2, MAX_CYCLE)];
}

/**
 * The cycle at which optimising the line gives the widest bands at the least waiting; of equal ones the shortest.
 * The line stays as it was.
 */
export function searchAdaptiveCycle(line: Line, settings: SolveSettings): number {
  ensureLineShape(line);
  const [lo, hi] = cycleRange(line);
  if (line.intersections.length < 2) return clamp(soundCycle(line.commonCycle, line), lo, hi);
  const trial: Line = { ...line, intersections: structuredClone(line.intersections) };
  const before = structuredClone(trial.intersections);
  const solve = arterialSolver(trial, settings, overlapRule(settings));
  let best = { C: lo, score: -1e18 };
  for (let C = lo; C <= hi; C += 2) {
    // Every cycle starts from the phases that the line has, as optimising does.
    trial.intersections.forEach((it, i) => {
      setTimes(it.phases, before[i].phases);
      setTimes(it.overlapArrangement?.phases, before[i].overlapArrangement?.phases);
    });
    unifyCycle(trial, C);
    const { wUp, wDn, bandUp, bandDown, cost } = solve();
    const score = wUp * (bandUp?.width ?? 0) + wDn * (bandDown?.width ?? 0) - 0.02 * cost;
    if (score > best.score + TIE) best = { C, score };
  }
  return best.C;
}

/**
 * What a search was asked, and the line that it left. While both stay the same, its plan stays: from rounded phase
 * times, another search might end at another cycle.
 */
export function searchMark(line: Line, settings: SolveSettings): string {
  const { phaseScheme, minOverlapTime } = settings;
  return [
    ...cycleRange(line),
    ...weightsOf(settings),
    phaseScheme,
    num(minOverlapTime, 15),
    leastBand(settings),
    line.commonCycle,
    solvedFrom(line),
  ].join();
}

function setTimes(phases: readonly Phase[] = [], from: readonly Phase[] = []): void {
  phases.forEach((p, i) => {
    const { time, cycleFrom, cycleTo } = from[i];
    Object.assign(p, { time, cycleFrom, cycleTo });
  });
}

/** Decides at which junctions overlap candidates may be tried. */
export function applyOverlapPolicy(line: Line, settings: SolveSettings): void {
  const { phaseScheme } = settings;
  if (phaseScheme === 'single-side' || phaseScheme === 'sync') {
    const on = phaseScheme === 'single-side';
    for (const it of line.intersections) {
      it.overlap = on;
      delete it.trialBefore;
      // "auto" decides anew afterwards, but for phases that were set by hand: their overlap has been asked for.
      if (on && it.phaseMode === 'custom') it.overlapTouched = true;
      else delete it.overlapTouched;
    }
    return;
  }
  const tried = overlapRule(settings);
  const probe = solveArterial(line, settings);
  for (const { i, base } of probe.rows) {
    const it = line.intersections[i];
    it.overlap = tried(it, base, probe.C);
  }
}
