/** The directions of a line as its course on the map gives them. */
import type { Heading, Intersection, Line } from './line.ts';
import { num } from './numbers.ts';
import { autoCoordFlags } from './phase-serve.ts';
import { DIR_OPPOSITE, lineAxis } from './phase-types.ts';
import type { LatLng } from './place.ts';

const CLOCKWISE: readonly Heading[] = ['北', '东', '南', '西'];

export type Place = Pick<Intersection, 'lat' | 'lng' | 'unplaced'>;

/** Where a junction lies; none when nobody has placed it on the map yet. */
function placeOf(it: Place): LatLng | null {
  const place: LatLng = [num(it.lat, Number.NaN), num(it.lng, Number.NaN)];
  return !it.unplaced && place.every(Number.isFinite) ? place : null;
}

/** Clockwise from north, in degrees. */
function bearing(from: LatLng, to: LatLng): number {
  const north = to[0] - from[0];
  const east = (to[1] - from[1]) * Math.cos((from[0] * Math.PI) / 180);
  return ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360;
}

/** The heading in which one junction lies from another; none while somebody has yet to place one of them. */
export function headingTo(from: Place, to: Place): Heading | null {
  const [here, there] = [placeOf(from), placeOf(to)];
  return here && there && CLOCKWISE[Math.floor(bearing(here, there) / 90 + 0.5) % 4];
}

/** The heading in which a line runs from its first junction to its last; none while fewer than two have a place. */
export function courseOf({ intersections }: Pick<Line, 'intersections'>): Heading | null {
  const placed = intersections.filter((it) => placeOf(it));
  return placed.length < 2 ? null : headingTo(placed[0], placed.at(-1)!);
}

/** A way that lies further off a line's axis belongs to the other one, degrees. */
const ACROSS = 60;

/**
 * Where a street bends so far that a line's directions name the crossing streets of one part: the junction at the corner,
 * and the road that goes on from there. Nothing where it keeps to one course, whatever the line's directions are.
 */
export function bendOf(
  line: Pick<Line, 'intersections' | 'upDir'>,
): { corner: number; into: 'ew' | 'ns' } | null {
  const places = line.intersections.map(placeOf);
  const axis = lineAxis(line);
  const isAcross = places.slice(1).map((to, i) => {
    const from = places[i];
    if (!from || !to || String(from) === String(to)) return undefined;
    const off = Math.abs((bearing(from, to) % 180) - 90);
    return (axis === 'ew' ? off : 90 - off) > ACROSS;
  });
  // At a corner one way lies along the axis. Where a place isn't known, neither is this.
  const junctions = places.flatMap((_, i) => {
    const beside = isAcross.slice(Math.max(0, i - 1), i + 1);
    return beside.includes(undefined) ? [] : [{ i, across: beside.every(Boolean) }];
  });
  const turned = junctions.findIndex(({ across }, k) => k > 0 && across !== junctions[k - 1].across);
  if (turned < 0) return null;
  const { i, across } = junctions[turned];
  const other = axis === 'ew' ? 'ns' : 'ew';
  return across ? { corner: junctions[turned - 1].i, into: other } : { corner: i, into: axis };
}

/** A route that turns further than this goes back on its way, degrees. */
const BACK = 120;

/** The junction from which a route goes back, as one does whose junctions stand in the wrong order. */
export function turnsBackAt({ intersections }: Pick<Line, 'intersections'>): Intersection | undefined {
  let last: { it: Intersection; place: LatLng; course?: number } | undefined;
  for (const it of intersections) {
    const place = placeOf(it);
    const isOnLast = place?.[0] === last?.place[0] && place?.[1] === last?.place[1];
    if (!place || isOnLast) continue;
    const course = last && bearing(last.place, place);
    const turn = course === undefined || last?.course === undefined ? 0 : Math.abs(course - last.course);
    if (Math.min(turn, 360 - turn) > BACK) return last?.it;
    last = { it, place, course };
  }
  return undefined;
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
