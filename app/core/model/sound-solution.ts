/** Stored solutions: fit to be shown with their line again, or dropped, since they can be calculated anew. */
import { isWithin, LIMITS } from './limits.ts';
import type { Band, GreenWindow, Line, Solution, SolutionRow } from './line.ts';
import { isRecord } from './sound-records.ts';

/** Whether a record holds a number under each of these names. */
function numbers<T>(record: T, ...names: (keyof T)[]): boolean {
  return isRecord(record) && names.every((name) => Number.isFinite(record[name]));
}

const every = <T>(list: readonly T[], test: (item: T) => boolean): boolean =>
  Array.isArray(list) && list.every(test);

const isWindow = (w: GreenWindow): boolean =>
  numbers(w, 'start', 'len', 'C') && every(w.segs, (seg) => every(seg, Number.isFinite) && seg.length === 2);

const isRow = (row: SolutionRow): boolean =>
  numbers(row, 'i', 'cost', 'offset', 'offsetRel', 'offsetShown', 'rUp', 'rDn', 'aUp', 'aDn') &&
  numbers(row.base, 'rUp', 'rDn', 'cost') &&
  isWindow(row.upWin) &&
  isWindow(row.downWin) &&
  isRecord(row.cand) &&
  every(row.cand.phases, (phase) => numbers(phase, 'time') && typeof phase.k === 'string');

const isBand = (band: Band | undefined): boolean =>
  !!band &&
  numbers(band, 'width', 'rawWidth', 'C') &&
  every(band.segs, (seg) => numbers(seg, 'i', 'start', 'width')) &&
  every(band.pairs, (pair) => numbers({ start: 0, tt: 0, ...pair }, 'i', 'width', 'start', 'tt'));

function fits(solution: Solution, line: Line): boolean {
  if (!solution.ok) return Array.isArray(solution.rows) && !solution.rows.length;
  return (
    numbers(solution, 'C', 'wUp', 'wDn', 'travelUp', 'travelDown', 'cost') &&
    isWithin(solution.C, LIMITS.cycle) &&
    every(solution.rows, isRow) &&
    solution.rows.length === line.intersections.length &&
    solution.rows.every((row) => !!line.intersections[row.i]) &&
    isBand(solution.bandUp) &&
    isBand(solution.bandDown)
  );
}

/** Ties the rows of a stored solution to the line's own junctions: as text they hold copies. */
export function linkSolution(line: Line): void {
  const { solution, intersections } = line;
  if (!solution) return;
  if (fits(solution, line)) for (const row of solution.rows) row.it = intersections[row.i];
  else delete line.solution;
}
