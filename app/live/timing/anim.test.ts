/*
 * Checks how timings become phases on the clock, from splitting one phase, through an issued
 * arterial timing with its offset, to the choice between a solved design and stored phases.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { clockAt } from '../../core/model/moments.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { qvAnimSimOf, qvAnimState, qvSegOf, schemeSim } from './anim-model.ts';

// Green keeps at least 1 s, so a short phase gives up all-red first, then yellow: 3 s leaves 1, 2
// and 0.
test.each([
  [30, { yellow: 3, allRed: 2 }, [25, 3, 2]],
  [30, {}, [26, 2, 2]],
  [3, {}, [1, 2, 0]],
  [1, {}, [1, 0, 0]],
])('a phase of %d s under %o', (time, design, expected) => {
  const { green, yellow, red } = qvSegOf({ time }, design);
  expect([green, yellow, red]).toEqual(expected);
});

test('issued timing runs by its offset, and the rest of its cycle is red', () => {
  const phases = [
    { k: 'ew_str', time: 40, coord: true },
    { k: 'ns_str', time: 50, coord: false },
  ];
  // The phases add up to 90 s, which leaves 10 s of the cycle to no phase.
  const linePhases = { phases, C: 100, offset: 10 } as ArchiveEntry['linePhases'];
  const sim = qvAnimSimOf({ name: '中心', plan: {} as SpotDesign, linePhases });
  const at = (second: number) => qvAnimState(sim, clockAt(second));
  // The empty plan means 2 s each of yellow and all-red, so green is 40 - 2 - 2 = 36.
  expect(at(10)).toMatchObject({ i: 0, seg: 'green', remain: 36 });
  // Second 5 is position 95 of the cycle, past both phases, so the last one is held in red.
  expect(at(5)).toMatchObject({ i: 1, seg: 'red', remain: 1 });
});

test('an entry runs what its scheme holds, solved where it can be', () => {
  const entry = { id: 'a', name: '中心', plan: spotDefault() } as ArchiveEntry;
  // Four stored phases, so that a solved result, which has two, can be told from them.
  const scheme: TimingScheme = { phases: Array.from({ length: 4 }, () => ({ k: 'ew_str', time: 25 })) };
  const solved = schemeSim(entry, scheme)!;
  expect(solved.src).toBe('单点配时解算');
  const plain = schemeSim({ ...entry, plan: undefined }, scheme)!;
  // Without a design the stored phases count: 4 × 25 = 100, and 25 - 2 - 2 = 21.
  expect([plain.C, plain.phases[0].green]).toEqual([100, 21]);
  expect(schemeSim({ ...entry, plan: undefined }, {})).toBe(null);

  // The scheme itself stores no phases; its three come from the entry's period of the same name.
  const customPhases = ['ew_str', 'ew_left', 'ns_perm'].map((k) => ({ k, time: 30 }));
  const periods = [{ name: '夜间', phaseMode: 'custom' as const, customPhases }];
  const ofPeriod = schemeSim({ ...entry, periods }, { name: '夜间', fromPeriod: true })!;
  expect([solved.phases.length, ofPeriod.phases.length]).toEqual([2, 3]);
});
