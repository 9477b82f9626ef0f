/*
 * Checks the colour and countdown that qvRunSeg gives for a cycle of 100 s and an offset of 20 s.
 */
import { expect, test } from 'vitest';
import { qvRunSeg } from './lamp-at.ts';

const window = (...segs: [number, number][]) => ({ start: 0, len: 0, C: 100, segs });
const at = (t: number, ...segs: [number, number][]) => {
  const { c, remain } = qvRunSeg({ offset: 20, upWin: window(...segs), downWin: window() }, 'up', t, 100);
  return `${c} ${Math.round(remain * 10) / 10}`;
};

test('lamps count down to the next colour, also over the end of the cycle', () => {
  expect(at(20, [0, 30])).toBe('g 30');
  expect(at(51, [0, 30])).toBe('y 2');
  expect(at(53, [0, 30])).toBe('r 67');
  // Green from 90 to 20 of the next cycle, told as one that begins before 0.
  expect(at(15, [-10, 20])).toBe('g 25');
  expect(at(45, [-10, 20])).toBe('r 65');
  // 119 - 20 = 99 in the cycle, and the green at 10 of the next one is 11 s away.
  expect(at(119, [10, 20])).toBe('r 11');
  expect(at(30)).toBe('r 90');
});
