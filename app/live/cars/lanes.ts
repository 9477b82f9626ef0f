/** The way of a car along its lane, for every map. */
import type { Direction } from '../../core/model/line.ts';
import type { LatLng } from '../../core/model/place.ts';
import { bearing, qvKm } from '../../geo/distance.ts';

/** Metres along the drawn line to each point. */
export function mapDistances(points: readonly LatLng[]): number[] {
  const along: number[] = [];
  points.forEach((point, i) => {
    along.push(i ? along[i - 1] + qvKm(points[i - 1], point) * 1000 : 0);
  });
  return along;
}

/** The piece of the line that a distance falls into, by the index of its end. */
function pieceAt(cum: readonly number[], d: number): number {
  const i = cum.findIndex((end, k) => k > 0 && end >= d);
  return i < 0 ? cum.length - 1 : i;
}

/** Where a distance along the line lies on a lane; before and beyond its ends the lane goes straight on. */
export function placeOn(lane: readonly LatLng[], cum: readonly number[], d: number): LatLng {
  const i = pieceAt(cum, d);
  const [from, to] = [lane[i - 1], lane[i]];
  const share = (d - cum[i - 1]) / (cum[i] - cum[i - 1] || 1);
  return [from[0] + share * (to[0] - from[0]), from[1] + share * (to[1] - from[1])];
}

/** Degrees clockwise from north in which a car drives there. */
export function headingAt(
  lane: readonly LatLng[],
  cum: readonly number[],
  d: number,
  dir: Direction,
): number {
  const i = pieceAt(cum, d);
  return (bearing(lane[i - 1], lane[i]) + (dir === 'up' ? 0 : 180)) % 360;
}
