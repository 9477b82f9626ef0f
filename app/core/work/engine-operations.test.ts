/*
 * Checks the engine through its page-wide names: a small line is built, solved without overlaps,
 * solved again under the overlap policy, and once more after the user has refused an overlap at
 * one junction.
 */
import { beforeAll, expect, test } from 'vitest';
import { qv } from '../kit/registry.ts';
import type { Line } from '../model/line.ts';
import { install } from './engine-operations.ts';
import { state } from './state.ts';

beforeAll(install);

/** Three junctions 30 s apart in a cycle of 100 s. */
function line(): Line {
  // The four times add up to the common cycle of 100.
  const phases = [
    { k: 'ew_str', time: 50, coord: true },
    ...[
      { k: 'ew_left', time: 20 },
      { k: 'ns_str', time: 20 },
      { k: 'ns_left', time: 10 },
    ].map((phase) => ({ ...phase, coord: false })),
  ];
  // 1000 / 3 m at 40 km/h take 30 s; `i &&` leaves the first distance at 0. Each junction gets its
  // own copy of the phases, so that changing one leaves the others alone.
  const intersections = [0, 1, 2].map((i) => ({
    ...{ name: `路口${i}`, distance: i && 1000 / 3, outSpeed: 40, inSpeed: 40 },
    phases: structuredClone(phases),
  }));
  return qv.ensureLineShape({ upDir: '东', commonCycle: 100, intersections } as unknown as Line);
}
const solved = (of: Line) => {
  const { rows, cost, bandUp, bandDown } = qv.solveLine(of);
  const keys = rows.map((row) => [row.cand.key, row.offsetShown]);
  return [keys, ...[cost, bandUp!.width, bandDown!.width].map(Math.round)];
};

test('a line solved by name gets the overlaps that its policy and its user allow', () => {
  Object.assign(state, { direction: 'two-way', outWeight: 0.5, inWeight: 0.5, phaseScheme: 'auto' });
  state.minOverlapTime = 15;
  const own = line();
  // Green starting at 0 for 50 s arrives at the second junction from 30 to 80, where 30 to 50 is
  // still green: a band of 20.
  expect(solved(own)).toEqual([
    [
      ['none', 0],
      ['none', 0],
      ['none', 50],
    ],
    ...[30, 20, 20],
  ]);
  qv.applyOverlapPolicy(own);
  expect(solved(own)).toEqual([
    [
      ['up_before', 0],
      ['up_after', 35],
      ['none', 60],
    ],
    ...[5, 45, 15],
  ]);
  own.intersections[0].overlapChoice = 'none';
  expect(solved(own)[0]).toEqual([
    ['none', 0],
    ['up_after', 25],
    ['none', 50],
  ]);
});
