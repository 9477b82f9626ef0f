/**
 * Adding and removing junctions of a line. Whatever is kept by position (spacings, the phase orders kept for
 * undoing) moves along, and a solution that belongs to other junctions goes.
 */
import { changeCourse } from './course.ts';
import type { Intersection, Line } from './line.ts';

function listChanged(line: Line): void {
  line.solution = undefined;
}

/** Puts a junction at `index`; its own distance is the caller's business. */
export function insertJunction(line: Line, index: number, it: Intersection): void {
  changeCourse(line, () => line.intersections.splice(index, 0, it));
  line.__phaseOrderBackup?.splice(index, 0, null);
  listChanged(line);
}

/** Takes a junction out. The road keeps its length: the follower's distance grows by the removed one's. */
export function removeJunction(line: Line, index: number): void {
  const gone = line.intersections[index];
  if (!gone) return;
  changeCourse(line, () => line.intersections.splice(index, 1));
  line.__phaseOrderBackup?.splice(index, 1);
  const follower = line.intersections[index];
  if (follower)
    follower.distance = index === 0 ? 0 : (Number(follower.distance) || 0) + (Number(gone.distance) || 0);
  listChanged(line);
}

/** Gives a line other junctions. Those that stay keep their phase orders for undoing. */
export function replaceJunctions(line: Line, list: Intersection[]): void {
  const orders = line.__phaseOrderBackup;
  const kept = list.map((it) => orders?.[line.intersections.indexOf(it)] ?? null);
  if (kept.some(Boolean)) line.__phaseOrderBackup = kept;
  else delete line.__phaseOrderBackup;
  line.intersections = list;
  listChanged(line);
}

/** What the user sees of a junction without a name. */
export function junctionName(it: Pick<Intersection, 'name'> | undefined, index: number): string {
  return it?.name || `路口${index + 1}`;
}
