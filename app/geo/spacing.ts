/** Metres from one junction of an arterial to the next, as the map gives them, and where a new one lies among them. */
import { knownPlaceOf, positionOf } from '../core/junction/positions.ts';
import { headingTo, type Place, turnsBackAt } from '../core/model/course.ts';
import { insertJunction, junctionName, removeJunction } from '../core/model/junction-list.ts';
import type { Intersection, Line } from '../core/model/line.ts';
import { isInUse } from '../core/model/line-model.ts';
import type { LatLng } from '../core/model/place.ts';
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

/** By so much the way between two junctions may grow through one that lies between them. */
const MOST_DETOUR = 1.1;

/** How many times as long the way gets through a place between two others; without end where it lies elsewhere. */
function detour(from: LatLng | null, via: LatLng | null, to: LatLng | null): number {
  if (!from || !via || !to) return Number.POSITIVE_INFINITY;
  const [apart, before, after] = [qvKm(from, to), qvKm(from, via), qvKm(via, to)];
  return Math.max(before, after) < apart ? (before + after) / apart : Number.POSITIVE_INFINITY;
}

type Joined = { intersections: readonly Place[] } & Partial<Pick<Line, 'upDir' | 'savedAt' | 'solutionAt'>>;

/**
 * The index at which a place belongs into an arterial: where it lies between two neighbours, or 0 where the first junction lies
 * between it and the second. All else goes on from the last one: null. Where only one junction is left of an arterial that has
 * been in use, its direction tells.
 */
export function indexAmong(line: Joined, at: Place): number | null {
  const { intersections, upDir } = line;
  if (intersections.length === 1 && isInUse(line))
    return headingTo(at, intersections[0]) === upDir ? 0 : null;
  const here = knownPlaceOf(at);
  const places = intersections.map(knownPlaceOf);
  const detours = places.map((place, i) =>
    i ? detour(places[i - 1], here, place) : detour(here, place, places[1] ?? null),
  );
  const least = Math.min(...detours);
  return least <= MOST_DETOUR ? detours.indexOf(least) : null;
}

export function amongText({ intersections }: Pick<Line, 'intersections'>, index: number): string {
  const name = (i: number): string => `「${junctionName(intersections[i], i)}」`;
  return index ? `，位于${name(index - 1)}与${name(index)}之间` : `，位于${name(0)}之前`;
}

/** Puts a junction among the others. Between two neighbours, the speeds of their section hold on both sides of it. */
export function insertAmong(line: Line, index: number, it: Intersection): void {
  const [before, after] = [line.intersections[index - 1], line.intersections[index]];
  it.outSpeed = before?.outSpeed ?? line.upSpeed;
  if (before) it.inSpeed = after.inSpeed;
  else after.inSpeed = line.downSpeed;
  if (!before && after.pointType === 'start') [it.pointType, after.pointType] = ['start', 'waypoint'];
  insertJunction(line, index, it);
  measureBeside(line, it);
}

/**
 * Takes a junction out. The road keeps its length; where the route went back from there, as one does whose junctions stand in
 * the wrong order, the map tells how far its neighbours are apart.
 */
export function removeAmong(line: Line, index: number): void {
  const [before, gone, after] = [-1, 0, 1].map((by) => line.intersections[index + by]);
  const wentBack = before && gone && after && turnsBackAt({ intersections: [before, gone, after] });
  removeJunction(line, index);
  if (wentBack) after.distance = spacingBetween(before, after);
}
