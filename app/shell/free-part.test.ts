/*
 * Checks `largestFree` on one map of 800 by 600, with panels given as plain rectangles, so no page
 * is needed.
 */
import { expect, test } from 'vitest';
import { largestFree, type Part } from './free-part.ts';

const part = (left: number, top: number, right: number, bottom: number): Part => ({
  left,
  top,
  right,
  bottom,
});
const map = part(0, 0, 800, 600);

// With a panel on each side, the middle column wins: 300 × 600 = 180000, against 500 × 350 =
// 175000 below the right one.
test.each([
  ['nothing lies over it', [], map],
  ['a legend in a corner', [part(500, 450, 790, 590)], part(0, 0, 800, 450)],
  ['a strip along the foot, a little outside', [part(-5, 430, 805, 610)], part(0, 0, 800, 430)],
  ['a panel on each side', [part(10, 10, 300, 500), part(600, 10, 790, 250)], part(300, 0, 600, 600)],
  ['a panel over all of it', [part(0, 0, 800, 600)], map],
])('the free part of a map: %s', (_, panels, free) => {
  expect(largestFree(map, panels)).toEqual(free);
});
