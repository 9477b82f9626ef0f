/** What every phase arrangement of a junction would cost its two head cars under the current solution. */
import { bestTrial, overlapCandidates, type Trial } from '../core/engine/index.ts';
import type { Line, OverlapCandidate, Solution, SolutionRow } from '../core/model/line.ts';

export interface CandidateTrial {
  cand: OverlapCandidate;
  /** None when the arrangement leaves one direction without green. */
  trial: Trial | null;
}

/** All candidates of a row's junction; the first is its own phases. */
export function candidateTrials(
  line: Line,
  solution: Solution,
  row: SolutionRow,
  minOverlapTime: number,
): CandidateTrial[] {
  const it = line.intersections[row.i];
  return overlapCandidates(it, line, minOverlapTime).map((cand) => ({
    cand,
    trial: bestTrial(line, cand, row.aUp, row.aDn, solution.C, solution.wUp, solution.wDn),
  }));
}

/** The least-cost candidate; a later one must be really cheaper. */
export function cheapest(trials: readonly CandidateTrial[]): CandidateTrial | undefined {
  let best = trials[0];
  for (const t of trials) if (t.trial && !(best.trial && t.trial.cost >= best.trial.cost - 1e-9)) best = t;
  return best;
}
