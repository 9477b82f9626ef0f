/** The plan that a line runs. Evaluations look at it and change nothing: where it must be solved, a copy is. */
import { trueSolution } from '../arterial/solve/optimise.ts';
import { solutionFits } from '../core/engine/index.ts';
import type { Line, Solution } from '../core/model/line.ts';

/** None for a line that can't be coordinated. */
export function planOf(line: Line | null | undefined): Solution | null {
  if (!line || line.intersections.length < 2) return null;
  const plan =
    line.solution && solutionFits(line)
      ? line.solution
      : trueSolution(structuredClone({ ...line, history: undefined }));
  return plan.ok ? plan : null;
}
