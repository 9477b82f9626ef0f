/** Whether a line still is what a saved plan was made of. */

import { junctionsFrom } from '../../arterial/plans/plan-junctions.ts';
import { solvedFrom } from '../../core/engine/index.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { ensureLineShape } from '../../core/model/line-model.ts';

/**
 * Names, order and places all count, but places only to five decimals, about a metre: 30.123456
 * and 30.123459 are the same.
 */
const junctionsOf = ({ intersections }: Pick<Line, 'intersections'>): string =>
  intersections.map(({ name, lat, lng }) => `${name} ${lat.toFixed(5)} ${lng.toFixed(5)}`).join('|');

/** Its junctions, directions and cycle. */
export function isSamePlan(plan: SavedPlan, line: Line, C: number): boolean {
  // The plan is laid over a deep copy of the line, so shaping it leaves both originals unchanged.
  // Solution and history are emptied in the copy.
  const then = structuredClone({
    ...line,
    ...plan,
    id: line.id,
    intersections: junctionsFrom(plan, line).junctions,
    solution: null,
    history: undefined,
  }) as unknown as Line;
  ensureLineShape(then);
  return (
    plan.cycleTime === C && junctionsOf(then) === junctionsOf(line) && solvedFrom(then) === solvedFrom(line)
  );
}
