/** What every phase arrangement of a junction would cost its two head cars under the current solution. */
import { bestTrial, isBetter, offeredAs, overlapCandidates, type Trial } from '../../core/engine/index.ts';
import type { Line, OverlapCandidate, Solution, SolutionRow } from '../../core/model/line.ts';

export interface CandidateTrial {
  cand: OverlapCandidate;
  /** None when the arrangement leaves one direction without green. */
  trial: Trial | null;
  /** Whether the junction runs it. */
  runs: boolean;
}

/** All candidates of a row's junction, with the one that it runs as it runs; the first is its own phases. */
export function candidateTrials(
  line: Line,
  solution: Solution,
  row: SolutionRow,
  minOverlapTime: number,
): CandidateTrial[] {
  const it = line.intersections[row.i];
  const { phases } = row.cand;
  const running = { phases, ...offeredAs(it, line, row.cand) };
  const offered = overlapCandidates(it, line, minOverlapTime);
  const i = offered.findIndex(({ key }) => key === running.key);
  offered.splice(i < 0 ? offered.length : i, 1, running);
  return offered.map((cand) => ({
    cand,
    runs: cand === running,
    trial: bestTrial(line, cand, row.aUp, row.aDn, solution.C, solution.wUp, solution.wDn),
  }));
}

const green = ({ upWin, downWin }: Trial): number => upWin.len + downWin.len;

/** The candidate that the solver would take; the junction's own phases when none can run. */
export function cheapest(trials: readonly CandidateTrial[]): CandidateTrial {
  let best = trials[0];
  for (const entry of trials) {
    const { trial } = entry;
    const kept = best.trial;
    if (trial && (!kept || isBetter(trial.cost, green(trial), kept.cost, green(kept)))) best = entry;
  }
  return best;
}
