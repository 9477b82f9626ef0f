/*
 * Exercises what a period keeps (flows by movement, timing, phases, name, hours) against a
 * junction built in the test itself. Most tests build an entry with one drawn approach, change it
 * through the edit functions, and read it back through archPeriodArmMoves, archPeriodSum or
 * archPeriodPlanOf. The edits write into the entry, so the order of steps within a test matters.
 * The last test instead solves the designs in the data file and looks for blocked left turns.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { blockedLeftTurns } from '../../core/junction/yielding-left.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { archiveArmRefs } from './approaches.ts';
import {
  archPeriodArmMoves,
  archPeriodSum,
  archViewAlloc,
  archViewSeedFlow,
  movesOf,
  setArmFlow,
  setMovementFlow,
} from './flows.ts';
import {
  addPeriod,
  archPhaseToCustom,
  chooseCycle,
  removePeriod,
  renamePeriod,
  separatePeriods,
} from './period-edits.ts';
import { archPhaseListOf } from './period-phases.ts';
import { archPeriodPlanOf, designOfPeriod, qvFlowResOf } from './period-plan.ts';
import { archiveEntryPeriods, archTimingOf, newPeriod } from './periods.ts';
import { timeOfDay, timesProblem } from './times.ts';

/**
 * Flows are filed under the period's name, so the maps below use 早高峰 as their key. Tests that
 * change the period itself spread it into a copy first, since this object is shared.
 */
const peak = newPeriod('早高峰', '07:00', '09:00');

/**
 * Only the north has lanes, so a period's sum is the north's flow alone. The fields come last and
 * can replace the periods.
 */
function entryWith(lanes: SpotLane[], fields: Partial<ArchiveEntry> = {}): ArchiveEntry {
  const plan = { ...spotDefault(), type: 'cross', arms: { N: { name: '', crossLen: 20, lanes } } };
  return { id: '1', name: '甲', plan: plan as unknown as SpotDesign, periods: [peak], ...fields };
}
const lanes = (...flows: number[]): SpotLane[] =>
  (['left', 'straight', 'right'] as const).map((t, i) => ({ t, q: flows[i] }));
/**
 * The joined text depends on the order of the keys: left, through, right.
 */
const northern = (entry: ArchiveEntry) => Object.values(archPeriodArmMoves(entry, peak, 'N')).join();

test('older entries hand their timing on to the periods, once', () => {
  const old = {
    phaseMode: 'custom',
    timing: { C: 90, yellow: 4 },
    customPhases: [{ key: 'ew_str', time: 30 }],
  };
  // An empty list of periods makes archiveEntryPeriods write its four defaults, which migrate then
  // fills from the old fields.
  const entry = { ...entryWith([]), ...old, periods: [] } as unknown as ArchiveEntry;
  const [first, , , last] = archiveEntryPeriods(entry);
  expect(first).toMatchObject({
    name: '早高峰',
    days: 'all',
    cycleMode: 'custom',
    C: 90,
    timing: { yellow: 4 },
  });
  expect(first.customPhases).toEqual([{ k: 'ew_str', time: 30 }]);
  // An empty text is neither null nor undefined, so completePeriods leaves it alone. Were the
  // migration to run twice, the 90 and the old phase would return.
  first.C = '';
  first.customPhases = [];
  expect(archiveEntryPeriods(entry)[0]).toMatchObject({ C: '', customPhases: [] });
  // migrate maps the phases anew for each period, so emptying the first period's list doesn't
  // touch the last one's.
  expect(last.customPhases).toHaveLength(1);
  expect(archTimingOf(newPeriod('x'), { ...spotDefault(), satFlow: '?' as never, yellow: 4 })).toMatchObject({
    yellow: 4,
    satFlow: 1550,
  });
});

// 600 on lanes that carry 500 scales each movement by 1.2. In the third case 300 shares out as 60,
// 180 and 60; with the left turn held at 50, the missing 10 is found with the through movement. An
// empty text counts as nothing given, so the left turn there falls back to its lane.
test.each([
  [{}, '100,300,100'],
  [{ N: 600 }, '120,360,120'],
  [{ N: 300, 'N.L': 50 }, '50,190,60'],
  [{ 'N.T': '250', 'N.L': '' }, '100,250,100'],
])('movements of an approach stored as %j', (map, moves) => {
  expect(northern(entryWith(lanes(100, 300, 100), { periodFlow: { 早高峰: map } }))).toBe(moves);
});

test('what rounding leaves over goes to the strongest movement', () => {
  // A third of 500 rounds to 167, which makes 501 in all; the through movement gives up the one
  // too many.
  expect(northern(entryWith(lanes(1, 1, 1), { periodFlow: { 早高峰: { N: 500 } } }))).toBe('167,166,167');
  expect(archViewAlloc({ L: 2, T: 1, R: 1 }, 101)).toEqual({ L: 51, T: 25, R: 25 });
  // Without any proportions to follow, everything goes straight on.
  expect(archViewAlloc({ L: 0, T: 0, R: 0 }, 400)).toEqual({ L: 0, T: 400, R: 0 });
});

test('edits of flows', () => {
  const entry = entryWith(lanes(100, 300, 100));
  // Seeding copies the lanes' flows into the period and tells whether it had anything to write,
  // hence false the second time.
  expect([archViewSeedFlow(entry, peak), archViewSeedFlow(entry, peak)]).toEqual([true, false]);
  // Once seeded, the period no longer follows the design: the left turn still reads 100 below.
  entry.plan!.arms.N.lanes[0].q = 999;
  setMovementFlow(entry, peak, 'N', 'R', -5);
  expect(northern(entry)).toBe('100,300,0');
  // The right turn stays at nothing, though its lane carries 100.
  setArmFlow(entry, peak, 'N', 800);
  expect(northern(entry)).toBe('200,600,0');
  expect(archPeriodSum(entry, peak)).toBe(800);
  setArmFlow(entry, peak, 'N', 0);
  expect([northern(entry), archPeriodSum(entry, peak)]).toEqual(['0,0,0', 0]);
  expect(archPeriodPlanOf(entry, peak)!.arms.N.lanes.map(({ q }) => q)).toEqual([0, 0, 0]);
  // With the period at zero there are no proportions left in it, so the lanes' own serve again:
  // 999, 300 and 100 make up exactly 1399.
  setArmFlow(entry, peak, 'N', 1399);
  expect(northern(entry)).toBe('999,300,100');
});

test('an approach that a period says nothing of keeps what it carries when the period’s first flow is entered', () => {
  const entry = entryWith(lanes(100, 300, 100), { periodFlow: { 早高峰: { 'E.T': 50 } } });
  entry.plan!.arms.E = { name: '', crossLen: 20, lanes: lanes(0, 200, 0) };
  expect([archViewSeedFlow(entry, peak), archViewSeedFlow(entry, peak)]).toEqual([true, false]);
  entry.plan!.arms.N.lanes = lanes(1, 1, 1);
  // 500 seeded for the north and the 50 entered for the east; the east's lane with 200 doesn't
  // override it.
  expect([northern(entry), archPeriodSum(entry, peak)]).toEqual(['100,300,100', 550]);
});

test('flows reach the lanes that serve them', () => {
  const shared: SpotLane[] = [
    { t: 'sl', q: 100 },
    { t: 'straight', q: 200 },
  ];
  const map = { 'N.L': 90, 'N.T': 300, 'N.R': 70 };
  const entry = entryWith(shared, { periodFlow: { 早高峰: map } });
  const placed = archPeriodPlanOf(entry, peak)!.arms.N.lanes.map((lane) => lane.q);
  expect(placed[0]).toBeGreaterThan(150);
  // Half of the shared lane counts as through traffic. A precision of -1 allows a difference of
  // less than 5.
  expect(placed[0] / 2 + placed[1]).toBeCloseTo(300, -1);
  expect(shared[0].q).toBe(100);
  const flowsOf = (total: number, ...own: number[]) => {
    const res = qvFlowResOf(entryWith(lanes(...own)), { N: total })!;
    return `${res.s.arms.N.lanes.map((lane) => lane.q)} ${res.flowEst}`;
  };
  // Empty lanes give no proportions, so the total is spread evenly and marked as an estimate; 100
  // and 200 below share 500 as 167 and 333.
  expect(flowsOf(451, 0, 0, 0)).toBe('151,150,150 true');
  expect(flowsOf(500, 100, 200, 0)).toBe('167,333,0 false');
  expect(qvFlowResOf({ plan: { ...spotDefault(), type: 'custom', carms: [] } })).toBe(null);

  // A lane that can't carry its movements as asked leaves the others alone.
  const narrow = entryWith(
    [
      { t: 'left', q: 50 },
      { t: 'sr', q: 200 },
    ],
    { periodFlow: { 早高峰: { 'N.L': 50, 'N.T': 300, 'N.R': 100 } } },
  );
  // The sr lane takes 300 and 100 together, while the left lane keeps its 50.
  expect(archPeriodPlanOf(narrow, peak)!.arms.N.lanes.map(({ q }) => q)).toEqual([50, 400]);

  // One that is empty in the design takes its part where the others can't carry all.
  const own = (['left', 'sl', 'straight'] as const).map((t, i) => ({ t, q: i === 1 ? 100 : 0 }));
  const empty = entryWith(own, { periodFlow: { 早高峰: { 'N.L': 70, 'N.T': 320 } } });
  expect(movesOf(archPeriodPlanOf(empty, peak)!.arms.N.lanes)).toEqual({ L: 70, T: 320, R: 0 });
});

test('a T junction has no flows on the side that it lacks', () => {
  const entry = { plan: { ...spotDefault(), type: 'T_east' as const } };
  expect(archiveArmRefs(entry).map(({ ref }) => ref)).toEqual(['N', 'E', 'S']);
  const bare = { plan: { ...spotDefault(), type: 'custom' as const } };
  // A custom junction without arms of its own falls back to the four compass sides, marked as
  // such.
  expect(archiveArmRefs(bare).map(({ ref, fallback }) => fallback && ref)).toEqual(['E', 'W', 'S', 'N']);
});

test('names and flows of periods stay together', () => {
  const entry = entryWith([], { periods: [], periodFlow: { 早高峰: { N: 1 }, 平峰: { N: 2 } } });
  const [first, second] = archiveEntryPeriods(entry);
  expect(renamePeriod(entry, first, '平峰 ')).toBe(false);
  expect(renamePeriod(entry, first, '早高峰2')).toBe(true);
  expect(entry.periodFlow).toEqual({ 早高峰2: { N: 1 }, 平峰: { N: 2 } });
  // Older versions let two periods share a name, and with it their flows.
  entry.periods!.push({ ...second });
  // The copy at the end still bears the name, so the flows must outlive the first of the two.
  removePeriod(entry, 1);
  expect(entry.periodFlow).toHaveProperty('平峰');
  expect(renamePeriod(entry, entry.periods!.at(-1)!, '平峰2')).toBe(true);
  expect([addPeriod(entry).name, addPeriod(entry).name]).toEqual(['新时段', '新时段（2）']);
  // The last period can't be removed: the call then returns false, which ends the loop.
  while (removePeriod(entry, 0));
  expect(entry.periods!.map((p) => p.name)).toEqual(['新时段（2）']);
  expect(entry.periodFlow).toEqual({});

  entry.periods = ['新时段', '平峰', '新时段', '新时段'].map((name) => newPeriod(name));
  entry.periodFlow = { 新时段: { N: 5 } };
  // Three periods share one record of flows. Each renamed one gets a copy, so the 7 entered for
  // the third leaves 5 with the others.
  separatePeriods(entry);
  setArmFlow(entry, entry.periods[2], 'N', 7);
  expect(entry.periods.map((p) => p.name)).toEqual(['新时段', '平峰', '新时段（2）', '新时段（3）']);
  expect(entry.periods.map((p) => archPeriodSum(entry, p))).toEqual([5, 0, 7, 5]);
});

test('only a cycle that the user fixed is kept by the solver', () => {
  const entry = { id: '1', name: '甲', plan: spotDefault() };
  const cycleWith = (fields: object) => designOfPeriod(entry, { ...peak, ...fields })!.manualC;
  // A cycle that the algorithm chose is stored too, but counts as 0, that is, free to change.
  expect(cycleWith({ cycleMode: 'custom', cycleBy: 'opt', C: 90 })).toBe(0);
  expect(cycleWith({ cycleMode: 'custom', cycleBy: 'user', C: '90' })).toBe(90);
  const period = { ...peak };
  const solved = archPhaseListOf(entry, period).C;
  chooseCycle(entry, period, 'manual');
  // Choosing by hand starts from the cycle just solved, so the switch alone changes nothing.
  expect(period).toMatchObject({ C: solved, cycleBy: 'user' });
  chooseCycle(entry, period, 'min');
  expect(period).toMatchObject({ C: '', cycleMode: 'auto', algo: 'min' });
});

test('solved phases become the user’s own, and change nothing in the lanes', () => {
  const entry = { id: '1', name: '甲', plan: { ...spotDefault(), leftTh: 60 } };
  const period = { ...peak, timing: { yellow: 4 } };
  const solved = archPhaseListOf(entry, period);
  // The comparison needs a copy, as a change made in place would show on both sides.
  const plan = structuredClone(entry.plan);
  archPhaseToCustom(entry, period);
  const own = archPhaseListOf(entry, period);
  expect(own.list.map((p) => p.key)).toEqual(['ew_str', 'ew_left', 'ns_perm']);
  expect(own.list.map((p) => p.time)).toEqual(solved.list.map((p) => Math.round(p.time)));
  // Green is what remains of the phase after 4 s of yellow and 2 s of red.
  expect(own.list[0]).toMatchObject({ yellow: 4, red: 2, green: own.list[0].time - 6 });
  expect(entry.plan).toEqual(plan);
});

test.each([
  ['7:00', '07:00', '07:00'],
  ['700', '07:00', '07:00'],
  [' 0900 ', '09:00', '09:00'],
  ['17：30', '17:30', '17:30'],
  ['24:00', null, '24:00'],
  ...['', '7', '07:3', '17.00', '25:00', '7:75', '24:01', '-7:00'].map((text) => [text, null, null] as const),
] as const)('“%s” as a time of day', (text, start, end) => {
  expect([timeOfDay(text, 'start'), timeOfDay(text, 'end')]).toEqual([start, end]);
});

test('a period that would never run is told, and one for certain dates that has none', () => {
  const problem = (fields: Parameters<typeof timesProblem>[0]) =>
    timesProblem({ name: '国庆', start: '08:00', end: '20:00', days: 'custom', ...fields });
  // Dates are compared as text, which works because year, month and day stand in that order with
  // fixed widths.
  expect(problem({ startDate: '2026-10-07', endDate: '2026-10-01' })).toContain('结束日期早于开始日期');
  expect(problem({ startDate: '2026-10-01', endDate: '2026-10-01' })).toBe('');
  expect(problem({ startDate: '2026-10-07' })).toBe('');
  expect(problem({ end: '08:00' })).toContain('开始与结束时间相同');
  expect(problem({})).toBe('时段「国庆」选了自定义日期，请填写日期区间');
});

test('no junction of the demonstration city has left turns that find too few gaps, in any period', () => {
  const archive = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage.quilvane_v2_data
    .spotLedger as ArchiveEntry[];
  const designs = archive.flatMap((entry) =>
    [entry.plan!, ...entry.periods!.map((period) => designOfPeriod(entry, period)!)].map((s) =>
      solveAsSet(s),
    ),
  );
  // Without this count the check below would also pass on an archive with nothing to solve. It has
  // to follow changes of the data.
  expect(designs.filter(({ phases }) => phases.length)).toHaveLength(150);
  expect(designs.map(blockedLeftTurns).filter(Boolean)).toEqual([]);
});
