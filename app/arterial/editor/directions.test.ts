/*
 * Checks three things about directions: the up direction taken from junction coordinates, the
 * standard order of phases, and when that order is applied to a line unasked. The operations are
 * called through the shared registry `qv`, so `install()` has to run before any test does.
 */
import { expect, test } from 'vitest';
import { qv } from '../../core/kit/registry.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { install, orderOnce } from './directions.ts';

install();

const course = (...points: [lat: number | null, lng: number | null][]): Line =>
  ({
    upDir: '南',
    downDir: '北',
    intersections: points.map(([lat, lng]) => ({ lat, lng, phases: [{ k: 'ew_str', coord: true }] })),
  }) as Line;

// Each line starts with 南 as its up direction, so any other result counts as a change. A course
// without coordinates yields no direction: the line keeps 南 and false is returned.
test.each([
  ['eastwards', course([31.2, 121.4], [31.2, 121.5]), '东'],
  ['westwards', course([31.2, 121.5], [31.2, 121.4]), '西'],
  ['exactly north-east', course([0, 0], [1, 1]), '东'],
  ['exactly north-west', course([0, 0], [1, -1]), '北'],
  ['nowhere', course([31, 121], [31, 121]), '北'],
  ['from a junction without a place', course([null, null], [31, 121]), '南'],
])('directions of a line that runs %s', (_case, line, upDir) => {
  expect(qv.autoDetectDirs(line, true)).toBe(upDir !== '南');
  expect(line.upDir).toBe(upDir);
  if (upDir !== '南') expect(line.intersections[0].phases[0].coord).toBe(upDir === '东' || upDir === '西');
});

test('the standard order of phases: up, both, down, left turns of the road, the rest', () => {
  const keys = ['ns_str', 'ew_left', 'w_str', 'e_str', 'ew_str'];
  const it = { phases: keys.map((k) => ({ k, time: 20 })) } as Intersection;
  const line = { upDir: '东', downDir: '西' } as Line;
  expect(qv.autoOrderPhases(it, line)).toBe(true);
  expect(it.phases.map((p) => p.k)).toEqual(['w_str', 'ew_str', 'e_str', 'ew_left', 'ns_str']);
  // The second call finds the phases in order already and reports that nothing moved.
  expect(qv.autoOrderPhases(it, line)).toBe(false);
});

test('looking at an arterial brings the phases of a new one into order, and leaves what runs already', () => {
  const keysOf = (solutionAt?: string) => {
    const phases = ['ns_str', 'ew_str'].map((k) => ({ k, time: 20 }));
    const line = { upDir: '东', downDir: '西', solutionAt, intersections: [{ phases }] } as unknown as Line;
    orderOnce(line);
    return line.intersections[0].phases.map(({ k }) => k);
  };
  // Without `solutionAt` the east-west phase moves to the front; with it `orderOnce` skips the
  // sorting and the phases stay as given.
  expect([keysOf(), keysOf('2026/12/24 09:00:00')]).toEqual([
    ['ew_str', 'ns_str'],
    ['ns_str', 'ew_str'],
  ]);
});
