/*
 * Checks the rules that decide which time-of-day scheme a junction runs: when windows meet, which
 * hours and days they hold, what a newly pushed scheme replaces, and how period plans become
 * schemes. Window cases call the predicates directly, while the others build an entry, push or
 * save schemes into its list and then read that list, its labels or the plan running at a given
 * moment. Issue times carry much of the weight, since a later one wins among schemes for the same
 * window.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { setMovementFlow } from '../periods/flows.ts';
import { archPeriodAutoPhases } from '../periods/period-phases.ts';
import { newPeriod } from '../periods/periods.ts';
import { editPeriod, savePeriods } from '../sync/period-write-back.ts';
import { outdatedNote } from './period-schemes.ts';
import { planAt } from './running.ts';
import { archiveLatestScheme, archiveSchemePush, isBeside, ownScheme, qvPeriodWindow } from './schemes.ts';
import {
  qvSchemeSameWindow,
  qvSchemeWinKey,
  spotSchemeCovers,
  spotSchemeDayLabel,
  spotSchemeDaysOk,
} from './windows.ts';

/**
 * The fields are spread last, so an explicit undefined also overrides a default; one case uses
 * that to get a scheme without source or issue time.
 */
const scheme = (name: string, fields: TimingScheme = {}): TimingScheme => ({
  name,
  start: '07:00',
  end: '09:00',
  source: 'self',
  issuedAt: 1000,
  ...fields,
});

// Each pair is laid over 07:00 to 09:00, minutes 420 to 540. Spans are half-open: 22:00 to 08:00
// splits into 1320–1440 and 0–480, which meets the peak, whereas an end at 07:00 stops at 420 and
// does not. A chosen date meets a workday plan without its weekday being checked, but an empty
// date list meets nothing.
test.each([
  ['one begins where the other ends', {}, { start: '09:00', end: '11:00' }, false],
  ['over midnight', {}, { start: '22:00', end: '08:00' }, true],
  ['over midnight, before it', {}, { start: '22:00', end: '07:00' }, false],
  ['midnight to midnight', {}, { start: '00:00', end: '00:00' }, true],
  ['whole day', {}, { start: '00:00', end: '24:00' }, true],
  ['workdays and weekends', { dateMode: 'workday' }, { dateMode: 'holiday' }, false],
  [
    'a chosen day on a workday plan',
    { dateMode: 'workday' },
    { dateMode: 'custom', dates: ['2026-03-02'] },
    true,
  ],
  ['no day chosen', { dateMode: 'workday' }, { dateMode: 'custom', dates: [] }, false],
] as [string, TimingScheme, TimingScheme, boolean][])('windows meet: %s', (_name, a, b, meet) => {
  expect(qvSchemeSameWindow(scheme('a', a), scheme('b', b))).toBe(meet);
});

test('the plan saved last runs, also where the one before it comes from a machine whose clock was ahead', () => {
  const hours = { start: '00:00', end: '23:59', C: 90 };
  const ahead = scheme('笔记本', { ...hours, issuedAt: Date.now() + 3_600_000 });
  const entry: ArchiveEntry = { id: 'SL1', name: '东门路口', C: 100, plan: spotDefault(), schemes: [ahead] };
  // With no issue time passed, ownScheme takes the later of the present time and one millisecond
  // past the newest stored scheme. Here that is the future time plus 1; the present time alone
  // would lose to it.
  entry.schemes!.push(ownScheme(entry, 4, qvPeriodWindow()));
  expect(planAt(entry, null).name).toBe('单点全天方案');
});

test.each<[string, plans: TimingScheme[], isNamed: boolean, pinned?: string]>([
  ['a peak', [{ start: '07:00', end: '09:00' }], true],
  ['workdays', [{ start: '00:00', end: '23:59', days: 'workday' }], true],
  [
    'day and night',
    [
      { start: '06:00', end: '22:00' },
      { start: '22:00', end: '06:00' },
    ],
    false,
  ],
  [
    'day and night, while it is pinned',
    [
      { start: '06:00', end: '22:00' },
      { start: '22:00', end: '06:00' },
    ],
    true,
    '1',
  ],
  [
    'a holiday that has begun',
    [{ start: '00:00', end: '23:59', days: 'custom', startDate: '2000-01-01', endDate: '2999-12-31' }],
    true,
  ],
  ['a later plan for the whole day', [{ start: '00:00', end: '23:59', issuedAt: 2e12 }], false],
])(
  'the plan of the own design, timed for other lanes, is out of date where it runs: beside %s',
  (_name, plans, isNamed, key) => {
    const entry: ArchiveEntry = { id: 'SL1', name: '东门路口', C: 100, plan: spotDefault() };
    const own = { ...ownScheme(entry, 2, qvPeriodWindow(), undefined, 1e12), id: '1' };
    // The neighbours keep issue time 1000, older than the 1e12 of the own scheme, unless a case
    // overrides it; 2e12 makes the last one newer.
    entry.schemes = [own, ...plans.map((plan) => scheme('早高峰', { C: 90, ...plan }))];
    if (key) entry.manualScheme = { key } as ArchiveEntry['manualScheme'];
    expect(outdatedNote(entry)).toBe('');
    // The scheme holds a cloned snapshot, so removing a lane from the entry's plan leaves the
    // saved design as it was, and the two now differ.
    entry.plan!.arms.N.lanes.pop();
    expect(outdatedNote(entry)).toBe(isNamed ? '「单点全天方案」配时已过期，编辑并保存后更新' : '');
  },
);

test('a save replaces the save before it', () => {
  const entry = {
    schemes: [scheme('模板', { source: undefined, issuedAt: undefined, savedAt: '2026/3/2 08:00:00' })],
  };
  const later = Date.parse('2026-03-03T00:00');
  // This push also normalises the undated template in place, giving it the source 'self'. Without
  // that, the next own scheme would not recognise it as its predecessor and both would stay.
  archiveSchemePush(entry, scheme('干线', { source: 'arterial', fromLine: '学府路', issuedAt: later }));
  archiveSchemePush(entry, scheme('单点一', { issuedAt: later + 1 }));
  archiveSchemePush(entry, scheme('单点二', { issuedAt: later + 2 }));
  expect(entry.schemes.map((s) => `${s.name} ${s.active}`)).toEqual(['干线 false', '单点二 true']);
  expect(archiveLatestScheme(entry)?.name).toBe('单点二');
  expect(archiveLatestScheme({ schemes: [] })).toBe(null);
});

test.each([
  ['07:00', '09:00', '07:00 08:59', '06:59 09:00'],
  ['7:00', '10:00', '09:30', '06:59'],
  ['22:00', '06:00', '23:30 05:59', '06:00 12:00'],
  ['19:00', '23:59', '23:59', '00:00'],
  ['00:00', '00:00', '00:00 23:59', '-'],
  ['08:00', '08:00', '', '08:00'],
  ['', '09:00', '', '08:00'],
])('%s to %s', (start, end, inside, outside) => {
  // Returns the listed times that the window holds; '-' stands for no time. An empty list still
  // yields one empty string, but the rows that use it have windows without length or without a
  // start, which hold nothing.
  const covered = (times: string) =>
    times.split(' ').filter((t) => t !== '-' && spotSchemeCovers({ start, end }, t));
  expect([covered(inside).join(' '), covered(outside)]).toEqual([inside, []]);
});

test('days: those of the date mode, else those of the day rule', () => {
  // A date with a time but no zone is read as local time, so noon stays on the intended day.
  const [friday, saturday] = ['2026-10-02', '2026-10-03'].map((date) => new Date(`${date}T12:00`));
  const runs = (fields: TimingScheme) =>
    [friday, saturday].map((day) => (spotSchemeDaysOk(fields, day) ? 'x' : '-')).join('');
  expect(runs({ days: 'workday' })).toBe('x-');
  expect(runs({ days: 'workday', dateMode: 'holiday' })).toBe('-x');
  // A missing start date becomes an empty string, which sorts before every date, so the span is
  // open at its beginning and includes its last day.
  expect(runs({ days: 'custom', endDate: '2026-10-02' })).toBe('x-');
  expect(runs({ dateMode: 'custom', dates: ['2026-10-03'] })).toBe('-x');
  expect(runs({ dateMode: 'custom', dates: [] })).toBe('--');
});

test('a design saved for a period runs on the days of the period', () => {
  const entry = { id: '1', name: '甲', C: 90, plan: spotDefault(), schemes: [] };
  const windows = [
    ['2026-01-20', '2026-02-20'],
    ['2026-07-01', '2026-08-31'],
  ].map(([startDate, endDate]) => qvPeriodWindow({ name: '假期', days: 'custom', startDate, endDate }));
  // Both windows have the same hours, mode and empty date list. Only the start and end dates
  // appended to the key keep the second push from replacing the first.
  for (const window of windows) archiveSchemePush(entry, ownScheme(entry, 4, window, '假期'));
  expect(new Set(windows.map(qvSchemeWinKey)).size).toBe(2);
  expect(qvSchemeSameWindow(windows[0], windows[1])).toBe(false);
  expect(entry.schemes).toHaveLength(2);
  const running = (date: string) => planAt(entry, null, new Date(`${date}T12:00`)).scheme?.dateDesc;
  expect([running('2026-02-20'), running('2026-03-01'), running('2026-07-01')]).toEqual([
    '自定义：2026-01-20 ~ 2026-02-20',
    undefined,
    '自定义：2026-07-01 ~ 2026-08-31',
  ]);
});

test('the plan of a period has the cycle that the period shows', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault() };
  const period = { ...newPeriod('早高峰'), C: 83, optPhases: [{ name: '', key: 'ew_T', time: 83 }] };
  entry.periods = [period];
  // Saves before reading, because the entry starts without schemes and each edit must reach the
  // stored one.
  const cycle = () => {
    savePeriods(entry);
    return [entry.schemes![0].C, entry.schemes![0].phaseCount];
  };
  expect(cycle()).toEqual([83, 1]);
  editPeriod(entry, period, () => setMovementFlow(entry, period, 'N', 'T', 700));
  const solved = archPeriodAutoPhases(entry, period);
  expect(cycle()).toEqual([solved.C, solved.list.length]);
  // The custom phases add up to 25 + 31 + 21 = 77, which must take the place of the solved cycle.
  const customPhases = [25, 31, 21].map((time) => ({ k: 'ew_str', time }));
  editPeriod(entry, period, () => Object.assign(period, { phaseMode: 'custom', customPhases }));
  expect(cycle()).toEqual([77, 3]);
});

test('chosen days are told with those in a row as one span', () => {
  const dates = ['2026-12-30', '2026-12-31', '2027-01-01', '2027-01-04'];
  // Each date is compared with the day after the open span's end. Day 32 of December rolls over to
  // 2027-01-01, which extends the span across the year; 2027-01-04 is not 2027-01-02, so it opens
  // a new one.
  expect(spotSchemeDayLabel({ dateMode: 'custom', dates })).toBe('2026-12-30~2027-01-01、2027-01-04');
});

// A differently timed old plan stays only if one plan's hours lie within the other's and the new
// one does not take over the same hours with all its dates. Dropping 2026-10-01 therefore leaves
// the old plan standing, while adding it does not. In the last row the missing timing counts as
// alike, so the old plan goes.
test.each([
  ['the whole day, written in two ways', { end: '23:59' }, { end: '24:00' }, false],
  ['the peak of a day', { start: '07:00', end: '09:00' }, { end: '24:00' }, true],
  ['one of the chosen dates', { dates: ['2026-10-01', '2026-10-02'] }, { dates: ['2026-10-02'] }, true],
  ['more dates', { dates: ['2026-10-02'] }, { dates: ['2026-10-01', '2026-10-02'] }, false],
  [
    'longer hours, which one junction has on its only date',
    { start: '07:00', end: '09:00' },
    { dates: ['2026-10-02'], lineName: '学府路', linePhases: undefined },
    false,
  ],
] as [string, TimingScheme, TimingScheme, boolean][])(
  "an arterial's former plan goes on beside a new one: %s",
  (_name, former, latter, stays) => {
    const plan = (C: number, fields: TimingScheme): TimingScheme => ({
      ...{ start: '00:00', end: '23:59', dateMode: fields.dates ? 'custom' : 'daily' },
      ...{
        linePhases: { savedAt: '', solutionAt: '', line: 'L1', lineName: '学府路', C, offset: 0, phases: [] },
        ...fields,
      },
    });
    // Cycles of 85 and 100 set the two timings apart. The empty list plays no part, as no row
    // pairs a daily plan with a dated one that lacks a line name.
    expect(isBeside(plan(85, former), plan(100, latter), [])).toBe(stays);
  },
);
