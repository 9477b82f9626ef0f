/*
 * Builds small lines from bare coordinates and checks what follows from the way they run: the
 * directions and coordinated phases once junctions are added, the corner where a street bends, and
 * the junction where it turns back. Unplaced junctions are mixed in to check that their
 * coordinates don't count.
 */
import { expect, test } from 'vitest';
import { bendOf, followCourse, turnsBackAt } from './course.ts';
import { insertJunction, removeJunction } from './junction-list.ts';
import type { Intersection, Line } from './line.ts';

const at = (lat: number, lng: number, more?: Partial<Intersection>): Intersection =>
  ({ lat, lng, phases: [{ k: 'ew_str' }, { k: 'ns_str' }], ...more }) as Intersection;
const begun = (): Line => ({ upDir: '南', downDir: '北', intersections: [] as Intersection[] }) as Line;
/**
 * Gives upDir and downDir as one string: 东西 is up east, down west.
 */
const add = (line: Line, ...junctions: Intersection[]) => {
  for (const it of junctions) insertJunction(line, line.intersections.length, it);
  return line.upDir + line.downDir;
};
const coordinated = (line: Line) => line.intersections.map((it) => it.phases.find((p) => p.coord)?.k);

test('an arterial is coordinated along the street on which it is laid', () => {
  const line = begun();
  expect(add(line, at(31.2, 121.4), at(31.2, 121.41))).toBe('东西');
  expect(coordinated(line)).toEqual(['ew_str', 'ew_str']);
  // Nobody has said yet where this one lies.
  expect(add(line, at(31.1, 121.41, { unplaced: true }))).toBe('东西');
  removeJunction(line, 0);
  // Of the placed junctions only 31.2, 121.41 is left, and the new one lies due north of it.
  expect(add(line, at(31.3, 121.41))).toBe('北南');

  // What the user has set stays while the course does.
  line.intersections[0].phases[0].coord = true;
  add(line, at(31.4, 121.41));
  followCourse(line);
  // The first flag was set by hand, the second came with the northward course; one more junction
  // due north clears neither.
  expect(line.intersections[0].phases.map((p) => p.coord)).toEqual([true, true]);
});

test('an arterial keeps the directions that were chosen for it', () => {
  expect(add({ ...begun(), dirManuallySet: true }, at(31.2, 121.4), at(31.2, 121.41))).toBe('南北');
  // Nothing marks 西 as chosen by hand here, but the line runs east-west already, so a junction
  // further east doesn't flip it.
  const other = { ...begun(), upDir: '西', intersections: [at(31.2, 121.4), at(31.2, 121.41)] } as Line;
  expect(add(other, at(31.2, 121.42))[0]).toBe('西');
});

/**
 * Degrees of latitude and longitude. A block west is longer than one east, so it ends beyond where
 * that began; "-" puts two junctions on one spot.
 */
const BLOCK = {
  e: [0, 0.005],
  w: [0, -0.012],
  n: [0.004, 0],
  s: [-0.004, 0],
  d: [0.003, 0.003],
  '-': [0, 0],
} as const;
/** Junctions along a street that goes some blocks east, north, south or slantwise. */
function street(ways: string): Intersection[] {
  // Three letters give four junctions, so corner 3 of "eeennn" is the one reached after three
  // blocks east.
  const spots: [number, number][] = [[31.2, 121.4]];
  for (const way of ways as Iterable<keyof typeof BLOCK>) {
    const [lat, lng] = spots.at(-1)!;
    spots.push([lat + BLOCK[way][0], lng + BLOCK[way][1]]);
  }
  return spots.map(([lat, lng]) => at(lat, lng));
}

test.each<[ways: string, upDir: Line['upDir'], bend: ReturnType<typeof bendOf>]>([
  ['eeennn', '东', { corner: 3, into: 'ns' }],
  ['eeennn', '南', { corner: 3, into: 'ns' }],
  ['nnneee', '北', { corner: 3, into: 'ew' }],
  ['nnnne', '西', { corner: 4, into: 'ew' }],
  ['eenee', '东', null],
  ['eeddee', '东', null],
  ['ee--ee', '东', null],
  // All of it is coordinated across: its directions are wrong, and it bends nowhere.
  ['nnnn', '东', null],
  ['e', '东', null],
])('a street that goes %s, with 上行 to %s, bends at %o', (ways, upDir, bend) => {
  const line = { upDir, intersections: street(ways) };
  expect(bendOf(line)).toEqual(bend);
  // What lies where the program has put it tells nothing.
  line.intersections.splice(1, 0, at(31.9, 121.4, { unplaced: true }));
  // The junction put in at index 1 shifts the later ones, so only the axis is compared.
  expect(bendOf(line)?.into).toBe(bend?.into);
});

test.each([
  ['eeew', 3],
  ['enwe', 3],
  ['eee-w', 3],
  ['eennn', -1],
  ['eeddee', -1],
  ['nnn', -1],
])('a street that goes %s turns back at junction %i', (ways, corner) => {
  const intersections = street(ways);
  expect(intersections.indexOf(turnsBackAt({ intersections })!)).toBe(corner);
  intersections.push(at(31.2, 121.4, { unplaced: true }));
  expect(intersections.indexOf(turnsBackAt({ intersections })!)).toBe(corner);
});
