/*
 * Reads lines, plans and ledger entries with impossible numbers and follows them through use,
 * edits and storing. The steps build on one another: what is stored is compared after a change
 * under `withoutEdit` and a rename.
 */
import { expect, test } from 'vitest';
import { heedAsides, withoutEdit } from './limits.ts';
import { soundEntries } from './sound-archive.ts';
import { soundLines, soundPlans } from './sound-records.ts';

/**
 * Serialising runs `toJSON`, so a record with values set aside comes out in its stored form.
 */
const again = <T>(record: T): T => JSON.parse(JSON.stringify(record));

test('numbers that nobody can mean do not count, and stay stored until somebody edits their record', () => {
  const told: string[] = [];
  heedAsides((what) => told.push(what));
  const junctions = [
    { name: '甲', distance: 0, outSpeed: 40, phases: [{ k: 'ew_str', time: 1e9 }] },
    { name: '乙', distance: 1e300, outSpeed: 1e-9, lat: 31 },
    { name: '丙', distance: 40_000, outSpeed: 0 },
  ];
  const lane = { t: 'straight', q: 1e12 };
  const found = {
    lines: [{ id: 'a', name: '解放路', commonCycle: 1e9, intersections: junctions }],
    savedPlans: [{ id: 1, name: '方案', offsets: [0, -1e20] }],
    spotLedger: [{ id: 'e', name: '丁', C: 120, plan: { arms: { N: { lanes: [lane] } } } }],
  };
  const lines = soundLines(again(found.lines));
  const savedPlans = soundPlans(again(found.savedPlans));
  const spotLedger = soundEntries(again(found.spotLedger));
  const [line] = lines;
  expect(line.commonCycle).toBeNull();
  // 1e300 exceeds 50,000 m and becomes 0, 1e-9 is below 5 km/h and becomes 40; a speed of zero
  // passes.
  expect(line.intersections.map(({ distance, outSpeed }) => [distance, outSpeed])).toEqual([
    [0, 40],
    [0, 40],
    [40_000, 0],
  ]);
  expect(line.intersections[0].phases[0].time).toBe(25);
  expect(savedPlans[0].offsets).toEqual([0, 0]);
  expect(spotLedger[0].plan!.arms.N.lanes[0].q).toBe(0);
  expect(told).toContain('「乙」间距 1e+300');

  // The remembered value moves to 100 as well, so 1e9 is still what gets stored.
  withoutEdit(() => {
    line.commonCycle = 100;
  });
  // This edits one junction only: its found numbers are dropped, those of the others stay.
  line.intersections[1].name = '乙路口';
  const stored = again({ lines, savedPlans, spotLedger });
  expect(stored).toMatchObject({
    lines: [
      {
        commonCycle: 1e9,
        intersections: [{ phases: [{ time: 1e9 }] }, { name: '乙路口', distance: 0, outSpeed: 40 }, {}],
      },
    ],
    savedPlans: [{ offsets: [0, -1e20] }],
    spotLedger: [{ plan: { arms: { N: { lanes: [lane] } } } }],
  });
  // 110 differs from the remembered 100, so 1e9 is given up.
  line.commonCycle = 110;
  expect(again(line).commonCycle).toBe(110);
});
