import type { Line } from '../model/line.ts';
import { num } from '../model/numbers.ts';

/**
 * Where each junction stands in drawings of a line, in metres from the first. A way without a length counts as 300 m;
 * junctions closer than 60 m could not be told apart.
 */
export function chainage(line: Pick<Line, 'intersections'>): number[] {
  const along: number[] = [];
  line.intersections.forEach((it, i) => {
    along.push(i ? along[i - 1] + Math.max(60, num(it.distance, 300)) : 0);
  });
  return along;
}
