import { expect, test } from 'vitest';
import { followCourse } from './course.ts';
import { insertJunction, removeJunction } from './junction-list.ts';
import type { Intersection, Line } from './line.ts';

const at = (lat: number, lng: number, more?: Partial<Intersection>): Intersection =>
  ({ lat, lng, phases: [{ k: 'ew_str' }, { k: 'ns_str' }], ...more }) as Intersection;
const begun = (): Line => ({ upDir: '南', downDir: '北', intersections: [] as Intersection[] }) as Line;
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
  expect(add(line, at(31.3, 121.41))).toBe('北南');

  // What the user has set stays while the course does.
  line.intersections[0].phases[0].coord = true;
  add(line, at(31.4, 121.41));
  followCourse(line);
  expect(line.intersections[0].phases.map((p) => p.coord)).toEqual([true, true]);
});

test('an arterial keeps the directions that were chosen for it', () => {
  expect(add({ ...begun(), dirManuallySet: true }, at(31.2, 121.4), at(31.2, 121.41))).toBe('南北');
  const other = { ...begun(), upDir: '西', intersections: [at(31.2, 121.4), at(31.2, 121.41)] } as Line;
  expect(add(other, at(31.2, 121.42))[0]).toBe('西');
});
