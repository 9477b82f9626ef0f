/** What becomes of the spacings beside a junction that moves. */
import { knownPlaceOf } from '../../core/junction/positions.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { qvKm } from '../../geo/distance.ts';

interface Position {
  lat: number;
  lng: number;
}

/** Neighbouring junctions are never nearer to each other, m. */
const NEAREST = 10;

/**
 * The spacing to a neighbour after a junction has moved. What was measured or typed stays, but for the change on the map;
 * where that leaves nothing sensible, or nobody had placed the junction before, the map alone counts.
 */
function movedSpacing(spacing: number, it: Intersection, neighbour: Intersection, to: Position): number {
  const [from, there] = [it, neighbour].map(knownPlaceOf);
  if (!there) return spacing;
  const after = qvKm(there, [to.lat, to.lng]) * 1000;
  const moved = from && Math.round(spacing + after - qvKm(there, from) * 1000);
  return moved && spacing > 0 && moved >= NEAREST ? moved : Math.round(after);
}

/** The way to a neighbour of a junction that moves; `end` is the junction at which it ends, and which keeps its length. */
interface MovedWay {
  label: string;
  neighbour: number;
  end: Intersection;
  spacing: number;
}

export function movedWays(
  { intersections }: Pick<Line, 'intersections'>,
  it: Intersection,
  to: Position,
): MovedWay[] {
  const i = intersections.indexOf(it);
  const ways = [
    { label: '上一路口间距', neighbour: i - 1, end: it },
    { label: '下一路口间距', neighbour: i + 1, end: intersections[i + 1] },
  ];
  return ways
    .filter(({ neighbour }) => i >= 0 && intersections[neighbour])
    .map((way) => ({
      ...way,
      spacing: movedSpacing(num(way.end.distance, 0), it, intersections[way.neighbour], to),
    }));
}
