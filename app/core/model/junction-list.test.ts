/*
 * Checks that the follower takes over a removed junction's distance, or gets 0 when it becomes
 * first.
 */
import { expect, test } from 'vitest';
import { removeJunction } from './junction-list.ts';
import type { Line } from './line.ts';

// Without junction 1, 400 grows by 300 to 700; junction 3 has no follower.
test.each([
  [0, [0, 400, 500]],
  [1, [0, 700, 500]],
  [3, [0, 300, 400]],
])('the road keeps its length without junction %i', (index, left) => {
  const intersections = [0, 300, 400, 500].map((distance) => ({
    distance,
    lat: 31.2,
    lng: 121.4,
    phases: [],
  }));
  const line = { upDir: '南', downDir: '北', intersections } as unknown as Line;
  removeJunction(line, index);
  expect(line.intersections.map(({ distance }) => distance)).toEqual(left);
});
