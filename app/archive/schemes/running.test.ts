/*
 * Checks which plan a junction runs at a moment and, where several arterials pass it, which of
 * them governs. Both tables pair an entry and its lines with expected results packed into one
 * string of moments and names, which the test body splits and checks one by one. Issued schedules
 * of the first table go through `archiveSchemePush`, so `planAt` sees what successive saves leave
 * behind; the second table hands its schemes straight to `governingLine`.
 */
import { expect, test } from 'vitest';
import type { LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import { governingLine, pinOf, planAt, type Timed } from './running.ts';
import { archiveSchemePush } from './schemes.ts';

/**
 * The name doubles as the id, so a pin finds its scheme by name. `C: 50` counts as a timing; a
 * case that needs a plan that can't run overrides it with 0, since `fields` is spread last.
 */
const own = (name: string, start: string, end: string, fields: TimingScheme = {}): TimingScheme => ({
  ...{ id: name, name, start, end, C: 50, source: 'self', issuedAt: 1000 },
  ...fields,
});
const issued = (name: string, start: string, end: string, fields: TimingScheme = {}): TimingScheme =>
  own(name, start, end, { source: 'arterial', fromLine: '红旗大道', issuedAt: 2000, ...fields });

/** The periods of a working day beside the plan for the whole day, which comes first in the list. */
const DAY = [
  own('单点全天方案', '00:00', '23:59', { dateMode: 'daily', dates: [], C: 95, issuedAt: 9000 }),
  own('早高峰', '07:00', '09:00', { days: 'workday', C: 83 }),
  own('晚高峰', '17:00', '19:00', { days: 'workday' }),
  own('平峰', '09:00', '17:00', { days: 'all' }),
  own('夜间', '19:00', '07:00', { days: 'all' }),
];
/**
 * Windows that meet at a minute, such as 07:30, show that the end is exclusive: 07:29 is still 早峰,
 * 07:30 already 日间. 夜间 runs past midnight, so it also covers Saturday at 01:00.
 */
const WEEK = [
  own('单点全天方案', '00:00', '24:00'),
  own('早峰', '06:30', '07:30', { days: 'workday' }),
  own('日间', '07:30', '19:00', { days: 'workday' }),
  own('周末日间', '06:30', '19:00', { days: 'holiday' }),
  own('夜间', '19:00', '06:30', { days: 'all' }),
];
/**
 * The name that `planAt` makes up when a line governs without an issued scheme. It contains
 * spaces, which matters when the expected string is split.
 */
const SYNCED = '干线同步配时 · 红旗大道';
const [FRI, SAT] = ['2026-12-25', '2026-12-26'];

/** Saved one after the other, as an arterial issues them. */
function withIssued(...schemes: TimingScheme[]): TimingScheme[] {
  // Cloned because other cases read `DAY` too and must not see the issued schemes.
  const record = { schemes: structuredClone(DAY) };
  for (const scheme of schemes) archiveSchemePush(record, scheme);
  return record.schemes;
}
/**
 * Order matters: the second schedule narrows the first. Were the whole-day one still there, it
 * would win on Friday at 19:00, where 夜间 is expected.
 */
const narrowed = withIssued(
  issued('红旗大道 全天', '00:00', '24:00', { dateMode: 'daily' }),
  issued('红旗大道 日间', '07:00', '19:00', { dateMode: 'workday' }),
);
const apart = withIssued(
  issued('一', '07:00', '07:30', { dateMode: 'workday' }),
  issued('二', '07:30', '19:00', { dateMode: 'workday' }),
  issued('三', '08:00', '20:00', { dateMode: 'holiday' }),
);

const pinned: Timed = { schemes: DAY, manualScheme: pinOf(DAY[1], '') };
/**
 * With a cycle of 0 and no phases it has no timing, so pinning it has no effect and the clock
 * decides: at 12:00 that is 平峰.
 */
const untimed = own('施工', '07:00', '09:00', { C: 0 });
const pinnedUntimed: Timed = { schemes: [...DAY, untimed], manualScheme: pinOf(untimed, '') };
const pinnedLine: Timed = { schemes: narrowed, manualScheme: pinOf(narrowed.at(-1)!, '') };

// A `silent` line has issued no hours and runs all day, an `issues` line runs only in its windows,
// and null means that no line passes. An empty name after the moment stands for the junction's
// design.
test.each<[string, Timed, line: 'silent' | 'issues' | null, expected: string]>([
  ['a line that has issued nothing runs all day', { schemes: DAY }, 'silent', `${FRI}T07:29 ${SYNCED}`],
  ['a narrowed schedule', { schemes: narrowed }, 'issues', `${FRI}T12:00 红旗大道 日间`],
  ['beside its hours', { schemes: narrowed }, 'issues', `${FRI}T19:00 夜间|${FRI}T23:59 夜间`],
  ['beside its days', { schemes: narrowed }, 'issues', `${SAT}T07:30 单点全天方案|${SAT}T12:00 平峰`],
  ['schedules side by side', { schemes: apart }, 'issues', `${FRI}T07:29 一|${FRI}T07:30 二|${SAT}T09:00 三`],
  ['after all of them', { schemes: apart }, 'issues', `${FRI}T19:00 夜间`],
  ['pinned', pinned, 'silent', `${SAT}T15:00 早高峰`],
  ['pinned without a timing', pinnedUntimed, null, `${FRI}T12:00 平峰`],
  ['a pinned plan of the arterial', pinnedLine, 'issues', `${SAT}T03:00 红旗大道 日间`],
  ['taken out of the arterial', { schemes: DAY, standalone: true }, 'silent', `${FRI}T07:29 早高峰`],
  [
    'in no line, by days, then by length',
    { schemes: WEEK },
    null,
    `${FRI}T07:29 早峰|${FRI}T07:30 日间|${FRI}T19:00 夜间|${FRI}T23:59 夜间|${SAT}T01:00 夜间|${SAT}T07:29 周末日间`,
  ],
  [
    'the shorter one, and hours without a plan',
    { schemes: [own('平峰', '09:00', '17:00'), own('施工', '10:00', '11:00')] },
    null,
    `${FRI}T10:15 施工|${FRI}T11:00 平峰|${FRI}T18:00 `,
  ],
  [
    'the template last, and nothing that was never solved',
    {
      schemes: [
        own('全天', '00:00', '23:59', { fromTemplate: true }),
        own('新时段', '08:00', '09:00', { C: 0 }),
      ],
    },
    null,
    `${FRI}T08:30 全天`,
  ],
])('%s', (_case, entry, line, expected) => {
  const governing = line && { name: '红旗大道', issues: line === 'issues' };
  for (const moment of expected.split('|')) {
    const [at, ...name] = moment.split(' ');
    // The moment is compared along with the name so that a failure shows which one broke. Without
    // a zone it is read as local time, as the windows are.
    expect([at, planAt(entry, governing, new Date(at)).name]).toEqual([at, name.join(' ')]);
  }
});

test('a schedule leaves those of other arterials alone', () => {
  const record = { schemes: [issued('另一条', '07:00', '09:00', { fromLine: '解放大道' })] };
  archiveSchemePush(record, issued('红旗大道', '07:00', '09:00'));
  expect(record.schemes).toHaveLength(2);
});

const of = (fromLine: string, start: string, end: string, fields: TimingScheme = {}): TimingScheme =>
  issued(fromLine + start, start, end, { fromLine, ...fields });
const PEAKS = [of('红', '07:00', '09:00'), of('红', '17:00', '19:00')];
/**
 * 16 hours, issued later than the peaks of 2 hours each. At 08:00 the peak still wins, because
 * length is compared before the time of issue.
 */
const DAYTIME = of('解', '06:00', '22:00', { issuedAt: 3000 });
const sentBy = (line: string) => ({ linePhases: { line } as LineSyncRecord });

/** 红 and 解 have issued hours, 芳 and 花 none. */
test.each<[string, Parameters<typeof governingLine>[0], lines: string, expected: string]>([
  [
    'issued hours before a line without any, whoever was timed last',
    { schemes: PEAKS, ...sentBy('芳') },
    '芳红',
    `${FRI}T08:00 红|${FRI}T12:00 芳`,
  ],
  [
    'the whole day, too',
    { schemes: [of('红', '00:00', '24:00')], ...sentBy('芳') },
    '芳红',
    `${FRI}T03:00 红`,
  ],
  ['of those without any, the last one', { schemes: [], ...sentBy('花') }, '芳花', `${FRI}T12:00 花`],
  ['else the first one', { schemes: PEAKS, ...sentBy('红') }, '红芳花', `${FRI}T12:00 芳`],
  [
    'the shorter window, whichever was issued last',
    { schemes: [...PEAKS, DAYTIME] },
    '解红',
    `${FRI}T08:00 红|${FRI}T12:00 解|${FRI}T18:00 红`,
  ],
  [
    'nearer days before that',
    { schemes: [...PEAKS, of('解', '00:00', '24:00', { dateMode: 'custom', dates: [FRI] })] },
    '解红',
    `${FRI}T08:00 解|${SAT}T08:00 红`,
  ],
  [
    'of the same hours, the one issued last',
    { schemes: [...PEAKS, of('解', '07:00', '09:00', { issuedAt: 3000 })] },
    '红解',
    `${FRI}T08:00 解|${FRI}T18:00 红`,
  ],
  [
    'a pinned plan all day',
    { schemes: [...PEAKS, DAYTIME], manualScheme: pinOf(PEAKS[0], ''), ...sentBy('芳') },
    '芳解红',
    `${FRI}T03:00 红|${FRI}T12:00 红`,
  ],
])('where arterials cross: %s', (_case, entry, names, expected) => {
  // Each character is one line, in the order given, which counts when nothing else decides: with
  // 红芳花 and the last timing from 红, the silent 芳 comes first.
  const lines = [...names].map((name) => ({ name, issues: '红解'.includes(name) }));
  for (const moment of expected.split('|')) {
    const [at, name] = moment.split(' ');
    expect([at, governingLine(entry, lines, new Date(at))?.name]).toEqual([at, name]);
  }
});
