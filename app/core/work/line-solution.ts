/** What a line runs. Lamps, cars, bands, plans and figures of a line all read this one solution. */
import { solveRunning } from '../engine/index.ts';
import { define } from '../kit/registry.ts';
import { heedRecords } from '../kit/views.ts';
import type { Line, Solution } from '../model/line.ts';
import { state } from './state.ts';

const isSolved = (line: Line, solution: Solution | null | undefined): solution is Solution =>
  !!solution?.ok && solution.rows.length === line.intersections.length;

/** Solutions of lines that nobody has solved yet. Whoever looks at a line doesn't change it. */
let solved = new WeakMap<Line, Solution>();

/** None for a line of one junction. */
export function qvLineSolution(line: Line | null | undefined): Solution | null {
  if (!line || line.intersections.length < 2) return null;
  if (isSolved(line, line.solution)) return line.solution;
  let own = solved.get(line);
  if (!isSolved(line, own)) {
    own = solveRunning(structuredClone({ ...line, solution: null, history: undefined }), state);
    solved.set(line, own);
  }
  return own;
}

const operations = { qvLineSolution };
type LineSolutionOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends LineSolutionOperations {}
}

export function install(): void {
  define(operations);
  heedRecords(() => {
    solved = new WeakMap();
  });
}
