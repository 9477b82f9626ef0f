/** Metres from one junction of an arterial to the next, as the map gives them, and where a new one lies among them. */
import { knownPlaceOf, positionOf } from '../core/junction/positions.ts';
import { insertJunction, junctionName } from '../core/model/junction-list.ts';
import type { Intersection, Line } from '../core/model/line.ts';
import { qvKm } from './distance.ts';

/** Beside a junction that nobody has placed, m. */
const USUAL_SPACING = 400;

type Placed = Parameters<typeof knownPlaceOf>[0];

export function spacingBetween(a: Placed, b: Placed, unknown = USUAL_SPACING): number {
  const [from, to] = [knownPlaceOf(a), knownPlaceOf(b)];
  return from && to ? Math.round(qvKm(from, to) * 1000) : unknown;
}

/** Measures the way to a new junction and from it on. What was typed of the others stays. */
export function measureBeside({ intersections }: Line, it: Intersection): void {
  const i = intersections.indexOf(it);
  const [previous, next] = [intersections[i - 1], intersections[i + 1]];
  it.distance = positionOf(previous) ? spacingBetween(previous, it) : 0;
  if (next) next.distance = spacingBetween(it, next);
}

/** By so much the way between two neighbours may grow through a junction that lies between them. */
const MOST_DETOUR = 1.1;

/** The index at which a place belongs into an arterial, because it lies between two neighbours; null elsewhere. */
export function indexBetween(junctions: readonly Placed[], at: Placed): number | null {
  const here = knownPlaceOf(at);
  const places = junctions.map(knownPlaceOf);
  let found: number | null = null;
  let least = MOST_DETOUR;
  places.forEach((to, i) => {
    const from = places[i - 1];
    if (!here || !from || !to) return;
    const [apart, before, after] = [qvKm(from, to), qvKm(from, here), qvKm(here, to)];
    const detour = (before + after) / apart;
    if (Math.max(before, after) < apart && detour <= least) [found, least] = [i, detour];
  });
  return found;
}

export const betweenText = ({ intersections }: Pick<Line, 'intersections'>, index: number): string =>
  `，位于「${junctionName(intersections[index - 1], index - 1)}」与「${junctionName(intersections[index], index)}」之间`;

/** Puts a junction between two neighbours. The speeds of their section hold on both sides of it. */
export function insertBetween(line: Line, index: number, it: Intersection): void {
  it.outSpeed = line.intersections[index - 1].outSpeed;
  it.inSpeed = line.intersections[index].inSpeed;
  insertJunction(line, index, it);
  measureBeside(line, it);
}
