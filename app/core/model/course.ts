/** The directions of a line as its course on the map gives them. */
import type { Heading, Intersection, Line } from './line.ts';
import { num } from './numbers.ts';
import { autoCoordFlags } from './phase-serve.ts';
import { DIR_OPPOSITE } from './phase-types.ts';
import type { LatLng } from './place.ts';

const CLOCKWISE: readonly Heading[] = ['北', '东', '南', '西'];

/** Where a junction lies; none when nobody has placed it on the map yet. */
function placeOf(it: Intersection): LatLng | null {
  const place: LatLng = [num(it.lat, Number.NaN), num(it.lng, Number.NaN)];
  return !it.unplaced && place.every(Number.isFinite) ? place : null;
}

/** The heading in which a line runs from its first junction to its last; none while fewer than two have a place. */
export function courseOf({ intersections }: Pick<Line, 'intersections'>): Heading | null {
  const places = intersections.flatMap((it) => [placeOf(it)].filter((place) => place !== null));
  const [from, to] = [places[0], places.at(-1)];
  if (places.length < 2 || !from || !to) return null;
  const north = to[0] - from[0];
  const east = (to[1] - from[1]) * Math.cos((from[0] * Math.PI) / 180);
  const bearing = ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360;
  return CLOCKWISE[Math.floor(bearing / 90 + 0.5) % 4];
}

/** Gives a line its directions, and its phases the coordination that follows from them. */
export function setDirections(line: Line, up: Heading): void {
  line.upDir = up;
  line.downDir = DIR_OPPOSITE[up];
  for (const it of line.intersections) autoCoordFlags(it, line);
}

/**
 * Turns a line into the direction of its course, unless somebody has chosen another. While the course stays, so does the
 * coordination that was set by hand.
 */
export function followCourse(line: Line): void {
  const course = courseOf(line);
  if (!line.dirManuallySet && course && course !== line.upDir) setDirections(line, course);
}

/** Changes where a line's junctions lie. A line that has run in the direction of its course goes on doing so. */
export function changeCourse(line: Line, change: () => void): void {
  const former = courseOf(line);
  change();
  if (!former || former === line.upDir) followCourse(line);
}
