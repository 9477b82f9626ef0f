/*
 * Works out by plain arithmetic what a car waits at a junction with another cycle, and holds
 * single trips and the range over many departures against it.
 */
import { expect, test } from 'vitest';
import type { Line } from '../../core/model/line.ts';
import { cyclesLater, waitRanges } from './departure.ts';
import { headCarPair } from './head-car.ts';
import type { CarPlan } from './trip.ts';

test('where two cycles meet, the range of a wait holds what the lamps show in every cycle', () => {
  const at = { name: '', distance: 400, outSpeed: 40, inSpeed: 40, phases: [] };
  const line = { upSpeed: 40, downSpeed: 40, intersections: [{ ...at, distance: 0 }, at] } as unknown as Line;
  const green = (start: number, len: number) => ({ start, len, segs: [[start, start + len]] }) as never;
  const plan: CarPlan = {
    C: 110,
    base: true,
    rows: [
      { offset: 0, offsetRel: 0, C: 110, upWin: green(10, 40), downWin: green(10, 40) },
      { offset: 20, offsetRel: 20, C: 85, upWin: green(0, 25), downWin: green(0, 25) },
    ],
  };
  // 400 m at 40 km/h take 36 s.
  const waits = Array.from({ length: 17 }, (_, k) => {
    // The car leaves at 110k + 10, and the second green begins at 20. For k = 0 that is 26 s into
    // a cycle of 85 with 25 s of green, so it waits 59. After 17 departures (1870 s) both cycles
    // meet again.
    const since = (110 * k + 10 + 36 - 20) % 85;
    return since <= 25 ? 0 : 85 - since;
  });
  for (const k of [0, 1, 7]) {
    const now = cyclesLater(plan, k);
    const { up } = headCarPair([{ offset: 0 }, { offset: 0 }], line, now);
    expect(up!.totalWait).toBeCloseTo(waits[k], 0);
    // The range is the same from whichever departure it is reckoned.
    const { total, at: ranges } = waitRanges(line, now, up)!;
    for (const range of [total, ranges.get(1)!])
      expect(range.map(Math.round)).toEqual([Math.min(...waits), Math.max(...waits)]);
  }
  const alike = { ...plan, rows: plan.rows.map((row) => ({ ...row, C: 110 })) };
  expect(waitRanges(line, alike, headCarPair(plan.rows, line, alike).up)).toBeNull();
});
