/*
 * Checks the placing of names, chips and lamp parts on a few pixel points, with results that can
 * mostly be worked out by hand. A box that finds room is taken from those after it, so input order
 * decides who gives way, and each placing starts from a fresh Room.
 */
import { expect, test } from 'vitest';
import { BADGE_PART, coveredSeconds, coveringMarks, crowdedLamps } from '../../shell/lamp-room.ts';
import { placeChips, placeLabels, Room } from './labels.ts';

test('names give way to each other along their lines, and go where there is no room', () => {
  const across = [0, 100, 200].map((x) => ({ x, y: 50 }));
  const down = [0, 50, 100].map((y) => ({ x: 100, y }));
  const size = { width: 60, height: 20 };
  const [first, second, third] = placeLabels([
    { points: across, ...size },
    { points: down, ...size },
    { points: [{ x: 100, y: 48 }], ...size },
  ]);
  expect(first).toEqual({ x: 100, y: 50 });
  // The middle point is taken, so the midpoint of the first section is next: 25 apart doubles to
  // 50, not below 20 + 20 + 4.
  expect(second).toEqual({ x: 100, y: 25 });
  // On its point, 20 below it and 52 left of it, this name still meets the first one.
  expect(third).toBeNull();
});

test('lamps leave out their phase below another lamp, and chips shrink or go below where neighbours are close', () => {
  const down = [0, 50, 150].map((y) => ({ x: 0, y }));
  expect(crowdedLamps(down)).toEqual([false, true, false]);
  expect(crowdedLamps([0, 45, 90].map((x) => ({ x, y: -x / 10 })))).toEqual([false, false, false]);

  // Half covered, seconds would read as another number.
  expect(coveredSeconds([0, 36, 90].map((x) => ({ x, y: -x / 10 })))).toEqual([true, false, false]);
  expect(coveredSeconds([0, 50].map((y) => ({ x: y / 5, y })))).toEqual([false, false]);
  // The mark of a running shift leaves the next junction's number in sight.
  expect(coveringMarks([0, 42, 110].map((x) => ({ x, y: -x / 10 })))).toEqual([true, false, false]);

  const chips = (step: number) =>
    [0, 1, 2].map((i) => ({ foot: { x: i * step, y: 0 }, name: '六个字的路口' }));
  const lamps = (step: number) => {
    const room = new Room();
    for (const { foot } of chips(step)) room.take({ x: foot.x - 5, y: -22, width: 24, height: 54 });
    return room;
  };
  // A whole chip is 72 + 14 + 11 + 38 = 135 wide and starts 12 beside its foot. At step 130 it
  // would end at 147, past the next lamp's left edge at 113, while the name alone ends at 109.
  expect([300, 130, 96, 40].map((step) => placeChips(chips(step), lamps(step)))).toEqual([
    ['whole', 'whole', 'whole'],
    ['name', 'name', 'whole'],
    ['below', 'below', 'whole'],
    ['below', 'none', 'whole'],
  ]);

  const { left, right, bottom } = BADGE_PART;
  const badges = (step: number) => {
    const room = new Room();
    for (const { foot } of chips(step)) room.take({ ...foot, width: right - left, height: 2 * bottom });
    return room;
  };
  expect([300, 96].map((step) => placeChips(chips(step), badges(step), bottom))).toEqual([
    ['whole', 'whole', 'whole'],
    ['below', 'below', 'whole'],
  ]);
});
