/** All junctions of the archive together. */
import { figuresSoFar, flowSoFar, isOverloaded, trafficOf } from '../../archive/entries/entry-figures.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';

export interface SpotEvalFigures {
  cnt: number;
  /** How many of them have no timing, because their traffic is beyond every cycle: the means of delay and stops are the others'. */
  overloaded: number;
  delay: number | null;
  stops: number | null;
  /** A mean over all. */
  flow: number;
  /** The longest of any entry, m. */
  queue: number;
  /** By flow; none where no entry has any. */
  sat: number | null;
  losCnt: Record<string, number>;
}

/**
 * Junctions whose traffic nobody has entered are left out. One whose design can't be solved counts with the delay and
 * grade that were stored with it.
 */
export function spotEval(
  all: readonly ArchiveEntry[],
  gradeOf: (entry: ArchiveEntry) => string,
): SpotEvalFigures | null {
  const entries = all.filter(trafficOf);
  if (!entries.length) return null;
  const sums = { delay: 0, stops: 0, flow: 0, weighted: 0, weight: 0 };
  const losCnt: Record<string, number> = { A: 0, B: 0, C: 0, D: 0, E: 0, F: 0 };
  let queue = 0;
  let overloaded = 0;
  for (const entry of entries) {
    const known = figuresSoFar(entry);
    const figures = known && !known.invalid ? known : null;
    const flow = flowSoFar(entry);
    if (isOverloaded(entry)) overloaded++;
    else sums.delay += figures ? figures.delay : num(entry.delay);
    sums.stops += figures?.stops ?? 0;
    sums.flow += flow;
    queue = Math.max(queue, figures?.queueMax ?? 0);
    if (figures?.satAvg !== undefined && flow > 0) {
      sums.weighted += figures.satAvg * flow;
      sums.weight += flow;
    }
    const los = gradeOf(entry);
    if (los in losCnt) losCnt[los]++;
  }
  const cnt = entries.length;
  const timed = cnt - overloaded;
  return {
    cnt,
    overloaded,
    delay: timed ? sums.delay / timed : null,
    stops: timed ? sums.stops / timed : null,
    flow: sums.flow / cnt,
    queue,
    sat: sums.weight > 0 ? sums.weighted / sums.weight : null,
    losCnt,
  };
}
