/** Whether a solution is still true of its line. */
import type { Intersection, Line, Phase } from '../model/line.ts';
import { phaseTime, soundCycle } from './scaling.ts';
import { segTravel } from './windows.ts';

const textOf = (phases: readonly Phase[]): string =>
  phases.map((p) => `${p.k}${p.coord ? '+' : '-'}${phaseTime(p)}`).join();

/** The key of the candidate that a junction runs. */
export const runningKey = (it: Intersection): string => it.overlapArrangement?.key ?? 'none';

/** What a solve takes from a line itself, in short: changed in any way that matters, the text differs. */
export function solvedFrom(line: Line): string {
  const junctions = line.intersections.map((it, i) => {
    const way = i ? `${segTravel(line, i, 'up').toFixed(2)}/${segTravel(line, i, 'down').toFixed(2)} ` : '';
    const arranged = it.overlapArrangement ? `>${textOf(it.overlapArrangement.phases)}` : '';
    return way + textOf(it.phases) + arranged;
  });
  return [line.upDir, ...junctions].join('|');
}

/**
 * Whether the line's solution counts on the phases, spacings, speeds and directions that the line has, and each
 * junction runs what the solution chose for it.
 */
export function solutionFits(line: Line): boolean {
  const { solution, intersections } = line;
  if (!solution || solution.rows.length !== (intersections.length < 2 ? 0 : intersections.length))
    return false;
  if (!solution.ok) return true;
  return (
    solution.C === soundCycle(line.commonCycle, line) &&
    solution.from === solvedFrom(line) &&
    solution.rows.every((row, i) => row.cand.key === runningKey(intersections[i]))
  );
}
