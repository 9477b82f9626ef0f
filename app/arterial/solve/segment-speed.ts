/** The design speed of a road segment as tables show it. The solver has a rule of its own for missing speeds. */
import type { Direction, Line } from '../../core/model/line.ts';
import { lineSpeed } from '../../core/model/line-model.ts';
import { num } from '../../core/model/numbers.ts';

/** Whole km/h on the segment between the junctions `i - 1` and `i`. */
export function qvSegSpeedTxt(line: Line, i: number, dir: Direction): number {
  const own = dir === 'up' ? line.intersections[i - 1]?.outSpeed : line.intersections[i]?.inSpeed;
  return Math.round(num(own) || lineSpeed(line, dir));
}
