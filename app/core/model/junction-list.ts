/**
 * Adding and removing junctions of a line. Whatever is kept by position (spacings, the phase orders kept for
 * undoing) moves along, and a solution that belongs to other junctions goes.
 */
import { changeCourse } from './course.ts';
import { freshId } from './identity.ts';
import type { Intersection, Line } from './line.ts';

/** Of the solution, the settings stay: the next one goes by them. */
function listChanged(line: Line): void {
  const { solution } = line;
  if (solution)
    line.solution = {
      ...solution,
      ok: false,
      rows: [],
      from: undefined,
      bandUp: undefined,
      bandDown: undefined,
    };
}

/** Puts a junction at `index`; its own distance is the caller's business. */
export function insertJunction(line: Line, index: number, it: Intersection): void {
  it.id ??= freshId();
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

const EXCHANGED: Record<string, string> = { up: 'down', down: 'up', 上行: '下行', 下行: '上行' };
/** The key or label of an overlap, once up is down. Of those with two releases, every second one has the other order. */
const exchanged = (text: string): string =>
  text.replace(/up|down|[上下]行|\d$/g, (word) => EXCHANGED[word] ?? `${Number(word) ^ 1}`);

/**
 * Puts the junctions in reverse order. The street stays as it is: spacings and speeds belong to its sections, and what
 * junctions run goes on under the names that it has in the new directions.
 */
export function reverseJunctions(line: Line): void {
  const list = line.intersections.toReversed();
  const distances = list.map((_, i) => (i ? list[i - 1].distance : 0));
  list.forEach((it, i) => {
    it.distance = distances[i];
    [it.outSpeed, it.inSpeed] = [it.inSpeed, it.outSpeed];
    if (it.pointType === 'start') it.pointType = 'end';
    else if (it.pointType === 'end') it.pointType = 'start';
    const { overlapArrangement: runs, overlapChoice } = it;
    if (overlapChoice) it.overlapChoice = exchanged(overlapChoice);
    if (runs) Object.assign(runs, { key: exchanged(runs.key), label: exchanged(runs.label) });
  });
  [line.upSpeed, line.downSpeed] = [line.downSpeed, line.upSpeed];
  replaceJunctions(line, list);
}

/** What the user sees of a junction without a name. */
export function junctionName(it: Pick<Intersection, 'name'> | undefined, index: number): string {
  return it?.name || `路口${index + 1}`;
}
