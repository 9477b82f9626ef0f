/** Whether a solution is still true of its line. */
import type { Intersection, Line, Phase } from '../model/line.ts';
import { segTravel } from '../model/line-model.ts';
import { phaseTime, soundCycle } from './scaling.ts';

const textOf = (phases: readonly Phase[]): string =>
  phases.map((p) => `${p.k}${p.dir ?? ''}${p.coord ? '+' : '-'}${phaseTime(p)}`).join();

/** The key of the candidate that a junction runs. */
const runningKey = (it: Intersection): string => it.overlapArrangement?.key ?? 'none';

/** What a solve takes from a line itself, in short: changed in any way that matters, the text differs. */
export function solvedFrom(line: Line): string {
  const junctions = line.intersections.map((it, i) => {
    const way = i ? `${segTravel(line, i, 'up').toFixed(2)}/${segTravel(line, i, 'down').toFixed(2)} ` : '';
    const arranged = it.overlapArrangement ? `>${textOf(it.overlapArrangement.phases)}` : '';
    return way + textOf(it.phases) + arranged;
  });
  return [line.upDir, ...junctions].join('|');
}

/** Which junctions have other phases of their own than those that the line was solved with last. */
export function phasesChanged(line: Line): boolean[] {
  const [upDir, ...junctions] = line.solution?.from?.split('|') ?? [];
  const known = junctions.length === line.intersections.length;
  return line.intersections.map((it, i) => {
    const own = known && junctions[i].replace(/^\S+ /, '').split('>')[0];
    return known && (upDir !== line.upDir || own !== textOf(it.phases));
  });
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
