/*
 * Exercises how signal timings pass between an arterial line, the archive's junction entries and
 * the open single-junction design. Most cases start from the shared `line` fixture, turn it into
 * records with `lineRecords` and `completeRecord`, then follow these into an entry's plan or its
 * list of schemes. Others go the opposite way, from a solved design back into a period, or ask
 * which entry belongs to a junction by name, place and city. Tests that alter phases clone the
 * intersections first, because the fixture is shared and its 30-second phases underlie the
 * expected numbers elsewhere.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import type { ArchiveEntry, DayRule, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line, SavedPlan, Solution } from '../../core/model/line.ts';
import { ensureLineShape } from '../../core/model/line-model.ts';
import type { Compass, SpotDesign } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { newPeriod } from '../periods/periods.ts';
import { planAt } from '../schemes/running.ts';
import { archiveSchemePush, ownScheme, qvPeriodWindow } from '../schemes/schemes.ts';
import { arterialScheme, issueTo, scheduleFields, stayingBeside } from './arterial-scheme.ts';
import { catchUp } from './catch-up.ts';
import { periodForLines } from './design-to-line.ts';
import { isOpenJunction } from './junction-change.ts';
import {
  completeRecord,
  entryOfLineJunction,
  lineRecords,
  qvLedgerEffective,
  renewTimes,
  timesToAdopt,
} from './line-timing.ts';
import { qvOptPeriodWriteBack } from './period-write-back.ts';
import { countJunctions, entryOfJunction, formerEntryOf } from './same-junction.ts';

/**
 * Four phases of 30 seconds give each junction a cycle of 120. The two differ by 0.005 degrees of
 * longitude, a little under 500 metres at this latitude, so a match by place has to tell
 * neighbours this close apart.
 */
const line = ensureLineShape({
  id: 'L1',
  name: '学府路',
  city: '南昌市',
  savedAt: '2026/3/2 08:00:00',
  solutionAt: '',
  upDir: '东',
  intersections: ['甲', '乙'].map((name, i) => ({
    name,
    lat: 28.68,
    lng: 115.9 + i / 200,
    phases: ['ew_str', 'ew_left', 'ns_perm', 'e_tl'].map((k) => ({ k, time: 30 })),
  })),
} as unknown as Line);

test('offsets come from a solution, and stay where there is none', () => {
  // The relative offset of 41.6 seconds is rounded to a whole second, hence 42 in a cycle of 120.
  const solution = { rows: [{ offsetRel: 0 }, { offsetRel: 41.6 }] } as Solution;
  const [, solved] = lineRecords(line, solution);
  expect(solved).toMatchObject({ C: 120, line: '学府路', offset: 42 });
  // Rounded up to a whole cycle, it is none.
  const rounded = { rows: [{ offsetRel: 0 }, { offsetRel: 119.8 }] } as Solution;
  // 119.8 rounds to 120, which equals the cycle and therefore wraps round to 0 instead of being
  // stored as a full cycle.
  expect(lineRecords(line, rounded)[1].offset).toBe(0);
  const before = completeRecord(solved, null);
  // Without a solution the new record brings no offset of its own, so `completeRecord` takes the
  // 42 from the earlier record.
  const [, saved] = lineRecords(line);
  expect(completeRecord(saved, before).offset).toBe(42);
  // An offset has meaning only within its own arterial. The earlier record now names another line,
  // so its 42 is not carried over and the result is 0.
  expect(completeRecord(saved, { ...before, line: '别的路' }).offset).toBe(0);
});

test('a design that follows the arterial has the times of its own phases there, whatever overlap runs', () => {
  const it = structuredClone(line.intersections[0]);
  // `own` holds the very object `it`, not a copy, so the later change to a phase time is seen
  // through the line that `renewTimes` receives.
  const own = { ...line, intersections: [it] };
  const overlap = [
    { k: 'ew_str', time: 50 },
    { k: 'e_thru', time: 70 },
  ];
  // The overlap says 50 and 70 seconds, yet the plan below must still show 30 for each movement,
  // which proves that the times come from `phases`.
  it.overlapArrangement = { phases: overlap } as Intersection['overlapArrangement'];
  const [record] = lineRecords(own).map((r) => completeRecord(r, null));
  const entry = entryOfLineJunction(it, own, record, { id: '1', city: '' }, []);
  expect(entry).toMatchObject({ name: '甲', city: '南昌市', C: 120, autoFromLine: '学府路' });
  // With no record sent yet, the entry still notes which line it came from and has a numeric
  // cycle, but its `linePhases` stay null.
  const unsent = entryOfLineJunction(it, own, null, { id: '2', city: '' }, []);
  expect(unsent).toMatchObject({ linePhases: null, autoFromLine: '学府路', C: expect.any(Number) });
  expect(entry.plan).toMatchObject({ ctrlMode: 'arterial', lineTimeMap: { ew_T: 30, ew_L: 30, ns_T: 30 } });
  const plan = entry.plan!;
  // The phases now add up to 60 + 30 + 30 + 30 = 150, while the record that was sent still has a
  // cycle of 120.
  it.phases[0].time = 60;
  // In the cycle that was sent, until the new one is.
  renewTimes(plan, entry, record, [own]);
  // Each time is scaled by 120/150: 60 becomes 48 and 30 becomes 24. The junction thus keeps the
  // cycle it shares with the wave, with the new proportions inside it.
  expect(plan.lineTimeMap).toEqual({ ew_T: 48, ew_L: 24, ns_T: 24, ns_perm: 24 });
  // Once the record itself has a cycle of 150, the scale is 1 and the line's times arrive
  // unchanged.
  renewTimes(plan, entry, { ...record, C: 150 }, [own]);
  expect(plan.lineTimeMap).toEqual({ ew_T: 60, ew_L: 30, ns_T: 30, ns_perm: 30 });
  // A colleague's arterial isn't here.
  renewTimes(plan, entry, record, []);
  // With no line to read from, the last known times must survive; clearing them would leave the
  // design without a timing to follow.
  expect(plan.lineTimeMap).toMatchObject({ ew_T: 60 });
  const alone = spotDefault();
  // A default design has not been set to follow the arterial, so renewing must not give it a time
  // map, even with a matching line at hand.
  renewTimes(alone, entry, record, [own]);
  expect(alone.lineTimeMap).toBe(undefined);
});

// Makes the full round trip: phase times become a record, the record becomes a time map, and the
// solver must return the same keys and seconds.
test('a junction of two phases adopts what its arterial gives them', () => {
  // Both sets add up to 120 seconds. The second covers a T-junction, where the south arm has a
  // phase of its own for turning left.
  const cases = {
    cross: { ew_perm: 70, ns_perm: 50 },
    T_south: { s_left: 45, ew_perm: 75 },
  };
  for (const [type, times] of Object.entries(cases)) {
    const it = structuredClone(line.intersections[0]);
    it.phases = Object.entries(times).map(([k, time]) => ({ k, time, coord: false }));
    const own = { ...line, intersections: [it] };
    const linePhases = completeRecord(lineRecords(own)[0], null);
    const { times: lineTimeMap } = timesToAdopt(it, linePhases, [own])!;
    const design = { ...spotDefault(), type, ctrlMode: 'arterial', linePhases, lineTimeMap } as SpotDesign;
    // For the T-junction the south arm keeps just its left-turn lanes, so that the lanes agree
    // with the `s_left` phase; the cross keeps them all.
    design.arms.S.lanes = design.arms.S.lanes.filter(({ t }) => type === 'cross' || t === 'left');
    const { phases } = spotSolveOf(design);
    // The comparison is exact, so an additional phase from the solver fails the test just as a
    // wrong time does.
    expect(Object.fromEntries(phases.map(({ key, time }) => [key, time]))).toEqual(times);
  }
});

test('entries of other junctions that bear the same name are left alone', () => {
  // `lat && 115.9` makes the longitude null together with the latitude, so an entry has either a
  // whole place or none.
  const at = (id: string, lat: number | null) => ({ id, name: '路口1', lat, lng: lat && 115.9 });
  // The leading space in the name is deliberate input: names have to match regardless of
  // surrounding blanks.
  const found = (entries: ArchiveEntry[], lat: number) =>
    entryOfJunction(entries, { name: ' 路口1', lat, lng: 115.9 });
  // Measured from latitude 28.68, `near` is about 450 metres away and `far` about 24 kilometres. A
  // near entry wins, an unplaced one is accepted in place of a far one, and a far one alone gives
  // no match.
  const [far, near, unplaced] = [at('far', 28.9), at('near', 28.684), at('unplaced', null)];
  expect(found([far, near], 28.68)?.id).toBe('near');
  expect(found([far, unplaced], 28.68)?.id).toBe('unplaced');
  expect(found([far], 28.68)).toBe(undefined);
});

test('a junction that its line renames keeps its entry', () => {
  const [first, second] = line.intersections;
  const entryAt = (name: string, { lat, lng }: typeof first, issuer = line.name) =>
    ({ id: name, name, lat, lng, linePhases: { line: issuer } }) as ArchiveEntry;
  // The first junction is now called 甲, so an entry under 旧名 can be found only by its place and by
  // the line that issued its timing.
  const former = (entry: ArchiveEntry) => formerEntryOf([entry], first, line, [line])?.name;
  expect(former(entryAt('旧名', first))).toBe('旧名');
  // Another junction's, another arterial's, and one that the line still knows.
  expect(former(entryAt('旧名', second))).toBe(undefined);
  expect(former(entryAt('旧名', first, '别的路'))).toBe(undefined);
  // The place and the issuer fit here, but 乙 is still a junction of the line, so its entry can't
  // be taken for the former one of 甲.
  expect(former(entryAt('乙', first))).toBe(undefined);
});

test('the later save counts, and the arterial when both are equally old', () => {
  const side = (savedAt: string, lineAt?: string) =>
    qvLedgerEffective({ savedAt, linePhases: lineAt && { savedAt: lineAt } } as ArchiveEntry).effective;
  // The hour 9 has no leading zero on purpose. Compared as text, "9:05:00" would come after
  // "10:00:00"; only a comparison as times puts them in the right order.
  const times = ['2026/3/2 9:05:00', '2026/3/2 10:00:00'];
  expect([side(times[0], times[1]), side(times[1], times[0]), side(times[0], times[0])]).toEqual([
    ...['line', 'spot', 'line'],
  ]);
  // An entry without line timing counts as the design's own, and a save time that can't be read
  // loses to one that can.
  expect([side(times[0]), side('?', times[0])]).toEqual(['spot', 'line']);
});

const design = (): SpotDesign => ({ ...spotDefault(), name: '甲' });

test('an issued schedule replaces the junction’s own scheme of the same window, and no other', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', C: 90, plan: design(), schemes: [] };
  // `peak` is declared further down, which works because the body runs only when `save` is called.
  // Without a period the window comes from null and the scheme is the all-day one.
  const save = (period?: string) =>
    archiveSchemePush(entry, ownScheme(entry, 4, qvPeriodWindow(period ? peak : null), period, 1000));
  const peak = newPeriod('早高峰', '07:00', '09:00');
  save();
  save('早高峰');
  const issue = { line, at: 2000, savedAt: '2026/3/2 08:00:00' };
  const schedule = { start: '07:00', end: '09:00', allDay: false };
  const scheme = arterialScheme(entry, line.intersections[0], issue, scheduleFields(line, schedule));
  // `issueTo` returns the schemes that were replaced. Only the peak scheme has the issued window
  // of 07:00 to 09:00, so the all-day scheme must not appear here.
  expect(issueTo(entry, scheme)).toMatchObject([{ name: '甲 · 早高峰（单点优化）', start: '07:00' }]);
  // The entry's control mode changes to the arterial's, while its own cycle of 90 stays although
  // the issued timing has 120.
  expect(entry).toMatchObject({ ctrlMode: '干线绿波', C: 90 });
  const governing = { name: line.name, issues: true };
  // The start of a window belongs to it and the end doesn't: at 07:00 the issued scheme runs, and
  // at 09:00 the all-day scheme is back.
  const at = (time: string) => planAt(entry, governing, new Date(`2026-03-04T${time}`)).name;
  expect([at('06:59'), at('07:00'), at('09:00')]).toEqual([
    '单点全天方案',
    '学府路 07:00–09:00（干线下发）',
    '单点全天方案',
  ]);
});

/** Each plan: its cycle, which tells its timing, its hours, and its days, if not all. */
const [HOLIDAY, SUNDAY] = ['2027-01-01', '2027-01-03'];
const [ALL_DAY, WORKDAY_PEAK] = ['90 00:00–23:59', '120 07:00–09:00 workday'];
// Each row lists plans in the order of issue. A number says how many of the latest remain, an
// array gives the positions of those that remain. In "other dates", [0, 2] means that the all-day
// plan and the Sunday plan go on, while the holiday plan with the same hours and cycle is dropped.
test.each([
  ['holidays without the peak', [ALL_DAY, WORKDAY_PEAK, `90 07:00–09:00 ${HOLIDAY}`], 3],
  ['whole holidays', [ALL_DAY, WORKDAY_PEAK, `90 00:00–23:59 ${HOLIDAY}`], 3],
  ['the usual plan anew', [WORKDAY_PEAK, `90 07:00–09:00 ${HOLIDAY}`, ALL_DAY], 3],
  ['a festival in part of a peak', ['110 17:00–19:00', `130 18:00–22:00 ${HOLIDAY}`], 2],
  ['that peak anew', [`130 18:00–22:00 ${HOLIDAY}`, '110 17:00–19:00'], 2],
  ['longer on dates than every day', ['130 18:00–22:00', `130 17:00–22:00 ${HOLIDAY}`], 2],
  ['from now on only on dates', [ALL_DAY, `90 00:00–23:59 ${HOLIDAY}`], 1],
  ['on dates, and only for a peak', [ALL_DAY, `90 07:00–09:00 ${HOLIDAY}`], 1],
  ['from now on every day', [`90 07:00–09:00 ${HOLIDAY}`, ALL_DAY], 1],
  ['other dates', [ALL_DAY, `120 07:00–09:00 ${HOLIDAY}`, `120 07:00–09:00 ${SUNDAY}`], [0, 2]],
  ['a festival, every day by mistake', [ALL_DAY, '130 18:00–22:00', `130 18:00–22:00 ${HOLIDAY}`], [0, 2]],
  ['only on workdays', [ALL_DAY, '90 00:00–23:59 workday'], 1],
  ['hours and days corrected together', ['120 07:00–09:00', '120 07:30–09:30 workday'], 1],
  ['a peak given up', [ALL_DAY, WORKDAY_PEAK, '90 07:00–09:00 workday', ALL_DAY], 1],
  [
    'a holiday plan given up',
    [ALL_DAY, `120 07:00–09:00 ${HOLIDAY}`, `90 07:00–09:00 ${HOLIDAY}`, ALL_DAY],
    1,
  ],
] as [string, string[], number | number[]][])(
  "which of an arterial's plans go on, saved one after the other: %s",
  (_name, plans, left) => {
    const entry: ArchiveEntry = { id: '1', name: '甲', schemes: [] };
    plans.forEach((name, i) => {
      const [C, hours, days = 'daily'] = name.split(' ');
      const [start, end] = hours.split('–');
      // A third part that starts with "2" is a date and makes the schedule a custom one; otherwise
      // the word itself is the mode, with daily as the default.
      const mode = days.startsWith('2') ? 'custom' : (days as 'daily' | 'workday');
      // The name is spread after the schedule fields so that it wins over a name from there; the
      // final comparison relies on it. The cycle replaces that of the record, which is what makes
      // plans of 90 and 120 differ in timing.
      const scheme: TimingScheme = {
        ...scheduleFields(line, { start, end, mode, dates: [days] }),
        ...{ name, source: 'arterial', fromLine: line.name, issuedAt: i + 1 },
        linePhases: completeRecord({ ...lineRecords(line)[0], C: Number(C) }, null),
      };
      issueTo(entry, scheme, stayingBeside([{ entry, scheme }]));
    });
    // `slice(-left)` works for counts from 1 upwards. Minus zero would return the whole list, so a
    // row where nothing remains would need an empty array.
    const expected = typeof left === 'number' ? plans.slice(-left) : left.map((i) => plans[i]);
    expect(entry.schemes!.map(({ name }) => name)).toEqual(expected);
  },
);

test('of plans for the same hours, an issue for workdays replaces that for workdays alone', () => {
  const own = (days: DayRule['days'], issuedAt: number): TimingScheme => ({
    ...{
      id: days,
      name: days,
      start: '17:00',
      end: '19:00',
      days,
      source: 'self',
      issuedAt,
      C: 70,
      phaseCount: 3,
    },
  });
  const entry: ArchiveEntry = { id: '1', name: '甲', schemes: [own('holiday', 1000), own('workday', 1001)] };
  const schedule = { start: '17:00', end: '19:00', mode: 'workday' as const };
  const issue = { line, at: 2000, savedAt: '2026/3/2 08:00:00' };
  const scheme = arterialScheme(entry, line.intersections[0], issue, scheduleFields(line, schedule));
  expect(issueTo(entry, scheme).map(({ name }) => name)).toEqual(['甲 · workday']);
  // The replaced workday scheme stays in the list but is switched off, the holiday scheme for the
  // same hours stays active, and the issued one comes last.
  expect(entry.schemes?.map(({ active }) => active)).toEqual([true, false, true]);
});

test('a junction that comes back has each plan as it was, also where two plans differ there alone', () => {
  const hours = [
    ['22:00', '06:00'],
    ['17:00', '19:00'],
  ];
  const plans = hours.map(([start, end], n) => {
    const intersections = structuredClone(line.intersections);
    // Only the second junction differs between the plans: 40 and 20 seconds instead of 30 and 30,
    // which leaves the cycle at 120.
    intersections[1].phases[0].time += 10 * n;
    intersections[1].phases[1].time -= 10 * n;
    return { lineId: line.id, intersections, offsets: [0, 40], schedule: { start, end } } as SavedPlan;
  });
  // The index serves as the issue time. The first junction has the same timing in both schemes, so
  // its entry can't tell what the second one should get.
  const schemes = hours.map(([start, end], issuedAt): TimingScheme => {
    const linePhases = completeRecord(lineRecords(line)[0], null);
    return { source: 'arterial', fromLine: line.name, start, end, issuedAt, linePhases };
  });
  const entry: ArchiveEntry = { id: 'SL2', name: '乙' };
  // `catchUp` gets just the junction and its line as arguments; the saved plans and the
  // neighbour's schemes are placed in the shared state. They remain there for the tests that
  // follow.
  Object.assign(state, { savedPlans: plans, spotLedger: [{ id: 'SL1', name: '甲', schemes }, entry] });
  catchUp(entry, { it: line.intersections[1], line });
  expect(entry.schemes?.map(({ start, linePhases }) => [start, linePhases?.phases[0].time])).toEqual([
    ['22:00', 30],
    ['17:00', 40],
  ]);
});

test('arterials get the phases of the first period in which only people go, where no vehicle waits for ever', () => {
  // On the named arms the left-turn lanes get `q` and all other lanes 0; arms not named keep the
  // default flow.
  const withFlow = (q: number, ...dirs: Compass[]): SpotDesign => {
    const plan = spotDefault();
    for (const dir of dirs) for (const lane of plan.arms[dir].lanes) lane.q = lane.t === 'left' ? q : 0;
    return plan;
  };
  const plan = withFlow(0, 'N', 'S');
  const withPhases = (name: string, ...keys: string[]) => {
    const customPhases = keys.map((k) => ({ k, time: 30 }));
    return { ...newPeriod(name), phaseMode: 'custom', customPhases } as const;
  };
  const walk = withPhases('晚高峰', 'ew_str', 'ns_str');
  const given = { ...walk, name: '平峰', phaseMode: 'auto' } as const;
  // The order matters. The first period has the wanted phases but is in automatic mode, the second
  // has no north-south phase, the third fits, and the fourth, with the same phases, comes too
  // late.
  const periods = [given, withPhases('早高峰', 'ew_str', 'ew_left'), walk, { ...walk, name: '夜间' }];
  expect(periodForLines(plan, periods)).toEqual(walk);
  expect(periodForLines(spotDefault(), periods)).toBeUndefined();
  // A custom junction without arms yields no period, even though the same periods gave one above.
  expect(periodForLines({ ...plan, type: 'custom', carms: [] }, periods)).toBeUndefined();
  // Left turns from a side road, and lanes that nobody has counted yet.
  expect(periodForLines(withFlow(180, 'N', 'S'), periods)).toBeUndefined();
  expect(periodForLines(withFlow(0, 'N', 'E', 'S', 'W'), periods)).toBeUndefined();
});

test('an optimised design goes back into its period', () => {
  const s = { ...design(), yellow: 4, algo: 'shortest' as const };
  const res = spotSolveOf(s);
  const C = Math.round(res.Cact);
  const phases = [{ k: 'ns_str', time: 20 }];
  const own = { ...newPeriod('早高峰'), phaseMode: 'custom' as const, customPhases: phases, C: 70 };
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: s, periods: [own, newPeriod('平峰')] };
  // These old values must not survive: `N.L` goes from 3 to 55, and the count of 12 keys below
  // shows that `N` and `c0` are gone.
  entry.periodFlow = { 早高峰: { N: 5, 'N.L': 3, c0: 1 } };
  expect(qvOptPeriodWriteBack(s, entry, '早高峰', res)).toBe(true);
  // The result was solved without a fixed cycle. The period nevertheless records the 90 that the
  // design fixes, while its scheme further down has the solved `C`.
  expect(qvOptPeriodWriteBack({ ...s, manualC: 90 }, entry, '平峰', res)).toBe(true);
  // A period that the entry doesn't have is reported as false and isn't created; the expectations
  // below still find two periods.
  expect(qvOptPeriodWriteBack(s, entry, '夜间', res)).toBe(false);
  expect(entry.periodFlow.早高峰).toMatchObject({ 'N.L': 55, 'N.T': 305, 'E.R': 65 });
  expect(Object.keys(entry.periodFlow.早高峰)).toHaveLength(12);
  // Phases of its own that the design didn't have any more are gone, and a cycle that it had fixed stays.
  expect(entry.periods).toMatchObject([
    { C, cycleBy: 'opt', cycleMode: 'auto', algo: 'min', phaseMode: 'auto', timing: { yellow: 4 } },
    { C: 90, cycleBy: 'user', cycleMode: 'custom' },
  ]);
  // Each successful write also leaves a scheme named after its period, in the same order.
  expect(entry.schemes).toMatchObject([
    { name: '早高峰', fromPeriod: true, C, flowTotal: 1745 },
    { name: '平峰', C },
  ]);
});

test.each([
  ['on its spot', { lat: 28.68, lng: 115.9 }, true],
  ['in another city', { lat: 31.23, lng: 121.47 }, false],
  ['that nobody has placed', {}, true],
])('the open design is that of a junction of its name %s: %s', (_case, place, isIt) => {
  const design = { ...spotDefault(), name: '人民路口', lat: 28.68, lng: 115.9 };
  expect(isOpenJunction(design, { name: '人民路口', ...place })).toBe(isIt);
  // These are the values from before the renaming. They go into the saved signature, which decides
  // which junction the design belongs to.
  const { name, lat, lng } = design;
  // Renaming it ends nothing until it is saved.
  const renamed = { ...design, name: '新民路口', __savedSig: JSON.stringify({ name, lat, lng }) };
  expect(isOpenJunction(renamed, { name, ...place })).toBe(isIt);
  // Even on the exact spot the new name doesn't match, since the signature still holds the old
  // one.
  expect(isOpenJunction(renamed, { name: '新民路口', ...place })).toBe(false);
});

test('a crossing of two arterials counts once, and strangers of its name count each', () => {
  const [first, second] = line.intersections;
  // The first junction is the same in both lines. The second keeps its name but moves 0.06 degrees
  // north, over 6 kilometres, and so is another junction: 2 + 1 = 3.
  const crossing = { ...line, intersections: [first, { ...second, lat: 28.74 }] };
  expect([countJunctions([line]), countJunctions([line, crossing])]).toEqual([2, 3]);
});

test.each([
  { city: '上海市', isFound: true },
  { city: '苏州市', isFound: false },
  // Nobody can tell where these lie.
  { city: '城西片区', isFound: true },
  { city: undefined, isFound: true },
])(
  'an entry of $city that has no place yet is that of a junction there, not of its namesake elsewhere',
  ({ city, isFound }) => {
    const entry = { id: '1', name: '人民路口', city, lat: null, lng: null };
    // These coordinates lie in Shanghai. The entry has none, so its city is all that can rule it
    // out: another known city does, an unknown area or no city doesn't.
    const junction = { name: '人民路口', lat: 31.23, lng: 121.47 };
    expect(!!entryOfJunction([entry], junction)).toBe(isFound);
  },
);
