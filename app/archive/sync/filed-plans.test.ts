/** Plans that were filed by hand or imported, and the periods that they get. */
import { expect, test } from 'vitest';
import { normaliseDesign, spotDefault } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { judgingPeriod } from '../entries/entry-figures.ts';
import { coverageOf } from '../periods/coverage.ts';
import { archPeriodArmMoves, archPeriodHasFlow, archPeriodSum } from '../periods/flows.ts';
import { removePeriod, renamePeriod, separatePeriods } from '../periods/period-edits.ts';
import { planOfPeriod } from '../periods/period-plan.ts';
import { archiveEntryPeriods, archTimingSeed, newPeriod } from '../periods/periods.ts';
import {
  putOwnScheme,
  qvPlanFlowTotal,
  qvSyncPeriodsToSchemes,
  removeScheme,
  schemeTiming,
} from '../schemes/period-schemes.ts';
import { planAt } from '../schemes/running.ts';
import { designToEdit } from '../schemes/scheme-design.ts';
import { followEntry } from '../wizard/present-entry.ts';
import { addWizPeriod } from '../wizard/wizard-periods.ts';
import { writePeriods } from '../wizard/wizard-save.ts';
import { type ArchWizPeriod, wizardOf } from '../wizard/wizard-state.ts';
import { archParseSchemes } from '../workbook/scheme-cell.ts';
import { tiePlans } from './filed-plans.ts';
import { savePeriods } from './period-write-back.ts';

/**
 * The entry has neither periods nor typed traffic, so whatever the tests find of them was made by
 * the calls under test. It holds the given array itself: a later push into its schemes changes the
 * caller's array too.
 */
const junction = (schemes: TimingScheme[] = []): ArchiveEntry => ({
  id: '1',
  name: '甲',
  plan: normaliseDesign({ ...spotDefault(), name: '甲' }),
  schemes,
});

/** The plan that ＋ 存为新时段方案 makes of the junction's lanes with so many times their traffic. */
function filed(name: string, hours: string, share: number, more: Partial<SpotDesign> = {}): TimingScheme {
  // What `more` brings is laid over the normalised design and isn't normalised again, so a test
  // has to give values that the solver can take as they are.
  const design = { ...normaliseDesign({ ...spotDefault(), name: '甲' }), ...more };
  // Scaling comes before solving, so that the times and the snapshot tell of the same traffic.
  // Each lane is rounded by itself: 333 vehicles at 0.3 become 100, not 99.9. Tests therefore
  // compare with the total of the snapshot, not with a share of the junction's total.
  for (const arm of Object.values(design.arms))
    for (const lane of arm.lanes) lane.q = Math.round(lane.q * share);
  const [start, end] = hours.split('-');
  const timing = schemeTiming(design, solveAsSet(design));
  // The fields after the spread win over those of the timing. The id comes from the hours alone,
  // so two plans for the same hours need ids of their own.
  return { ...timing, id: `SC-${hours}`, name, start, end, days: 'workday', fromNew: true, source: 'self' };
}

/** Opens 编辑配时 and saves it as it is. */
function look(entry: ArchiveEntry): void {
  // Plans are tied before the periods are listed, seeded and saved, so a filed plan can claim its
  // period first. Tests call this repeatedly on one entry, which must change nothing more.
  tiePlans(entry);
  for (const period of archiveEntryPeriods(entry)) archTimingSeed(period, entry.plan);
  separatePeriods(entry);
  savePeriods(entry);
}

/**
 * Missing fields show up as the word "undefined" in this text, which is how a plan without a
 * weekday kind appears among the expected values.
 */
const hoursOf = ({ name, days, start, end, C }: TimingScheme): string =>
  `${name} ${days} ${start}-${end} ${C}`;

test('a plan that was filed by hand keeps its hours and all that it was made for, in a period of its own', () => {
  const own = [
    { k: 'ew_str', time: 40 },
    { k: 'ns_str', time: 35 },
  ];
  // One plan runs past midnight, one has its own cycle, yellow and algorithm, and one has phases
  // set by hand. Each would lose something else if it were rebuilt from the junction's lanes
  // alone.
  const plans = [
    filed('夜间', '22:00-06:00', 0.3),
    filed('早高峰', '07:30-09:30', 1.2, { manualC: 111, yellow: 4, algo: 'akcelik' }),
    filed('平峰', '09:30-16:30', 0.8, { __archCustomPhases: own }),
  ];
  const entry = junction();
  // The plans come one at a time with a save between them, so that the second and third meet an
  // entry that already has periods and plans.
  for (const plan of plans) {
    // The entry gets a copy, since the untouched plans are what its hours and traffic are compared
    // with at the end.
    entry.schemes!.push(structuredClone(plan));
    // Taken before the plan is tied to a period, as the measure for how it has to open afterwards.
    const before = designToEdit(plan, entry)!;
    tiePlans(entry);
    const tied = entry.schemes!.at(-1)!;
    const opened = designToEdit(tied, entry)!;
    for (const key of ['arms', 'manualC', 'yellow', 'algo', '__archCustomPhases'] as const)
      expect(opened[key], `${plan.name} ${key}`).toEqual(before[key]);
    look(entry);
  }
  expect(entry.schemes!.map(hoursOf)).toEqual(plans.map(hoursOf));
  expect(entry.periods!.map((period) => [period.name, archPeriodSum(entry, period)])).toEqual(
    plans.map(({ name, snapshot }) => [name, qvPlanFlowTotal(snapshot)]),
  );
});

/** As the workbook brings them, also for a junction that it has no lanes of. */
const imported = (cell: string): ArchiveEntry => ({ ...junction(archParseSchemes(cell, 1)!), periods: [] });

test('imported plans keep their cycle, their days and their hours, and go by the lanes', () => {
  // The fields are name, hours, days, cycle and dates. The cell covers a repeated name, a plan for
  // a single date, and a last plan with neither a cycle nor an early hour written with two digits.
  const entry = imported(
    '全天|0:00-23:59|all|C=84 / 早高峰|7:00-9:00|workday|C=100 / 早高峰|8:00-10:00|holiday|C=90 / 国庆|08:00-20:00|custom|C=70|2026-10-01 / 夜间|22:00-6:00|all|',
  );
  look(entry);
  // Hours are padded to two digits, the second plan of a name gets a number although its days
  // differ, and the plan without a cycle has 0.
  expect(entry.schemes!.map(hoursOf)).toEqual([
    '全天 all 00:00-23:59 84',
    '早高峰 workday 07:00-09:00 100',
    '早高峰（2） holiday 08:00-10:00 90',
    '国庆 undefined 08:00-20:00 70',
    '夜间 all 22:00-06:00 0',
  ]);
  // Five plans make four periods: the one for a date gets none, and a period that bears its name
  // doesn't find it either.
  expect(entry.periods!.map(({ name }) => name)).toEqual(['全天', '早高峰', '早高峰（2）', '夜间']);
  const [day] = entry.periods!;
  expect(planOfPeriod(entry, { ...newPeriod('国庆') })).toBeUndefined();
  const design = structuredClone(entry.plan!);
  // The lanes change after the periods were made. Imported plans bring no counts, so their periods
  // must follow the new lanes, while the plan still opens with its cycle of 84.
  for (const lane of design.arms.N.lanes) lane.q = 7;
  entry.plan = design;
  expect(archPeriodArmMoves(entry, day, 'N').T).toBe(archPeriodArmMoves({ plan: design }, day, 'N').T);
  expect(designToEdit(entry.schemes![0], entry)).toMatchObject({ manualC: 84, arms: design.arms });
});

test('an imported plan that is saved unchanged runs no earlier than what was saved after it', () => {
  const entry = imported('全天|0:00-24:00|all|C=84');
  // Both plans cover the whole day, and this one is saved later. If saving the entry made the
  // imported plan count as newer, that one would run instead.
  putOwnScheme(entry, solveAsSet(entry.plan!));
  look(entry);
  expect(planAt(entry, null).name).toBe('单点全天方案');
});

test('whoever only places an imported junction in the wizard leaves its plans as they are', () => {
  const entry = imported(
    '全天|00:00-23:59|all|C=84 / 早高峰|07:00-09:00|workday|C=100 / 早高峰|07:00-09:00|holiday|C=90',
  );
  const before = structuredClone(entry);
  const w = wizardOf(entry, '单点优化');
  // Opening the wizard must leave the entry itself alone, even though the repeated name gets its
  // number once the periods are written.
  expect(entry).toEqual(before);
  expect(followEntry(w, entry, '单点优化')).toBe(false);
  writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry, undefined, true);
  const names = ['全天', '早高峰', '早高峰（2）'];
  expect(entry.schemes!.map(hoursOf)).toEqual(
    before.schemes!.map((plan, i) => hoursOf({ ...plan, name: names[i] })),
  );
});

test('a plan takes the place of a period that nobody uses, and gets a name and one of its own beside any other', () => {
  const usual = archiveEntryPeriods(junction()).map(({ name }) => name);
  // Looks twice, because a second save must not add another period or number. The plan's name is
  // read after that, since it may have been renamed on the way.
  const added = (entry: ArchiveEntry, plan: TimingScheme): string[] => {
    qvSyncPeriodsToSchemes(entry);
    entry.schemes!.push(plan);
    look(entry);
    look(entry);
    const names = entry.periods!.map(
      (period) => `${period.name} ${period.start} ${archPeriodSum(entry, period)}`,
    );
    return [...names, ...entry.schemes!.filter(({ name }) => name === plan.name).map(hoursOf)];
  };
  const peak = () => filed('早高峰', '07:30-09:30', 1.2);
  const ran = hoursOf(peak());
  const total = qvPlanFlowTotal(peak().snapshot);
  const own = qvPlanFlowTotal(junction().plan);

  const empty = junction();
  archiveEntryPeriods(empty);
  // The empty peak moves to the plan's 07:30, while the next period still begins at 09:00 with the
  // junction's own traffic.
  expect(added(empty, peak()).slice(0, 2)).toEqual([`早高峰 07:30 ${total}`, `平峰 09:00 ${own}`]);
  expect(empty.periods!.map(({ name }) => name)).toEqual(usual);

  // Too much traffic to be timed, so that the period has no plan.
  const typed = junction();
  archiveEntryPeriods(typed);
  typed.periodFlow = { 早高峰: { 'N.L': 9000, 'E.L': 9000 } };
  const beside = added(typed, peak());
  const second = [`早高峰（2） 07:30 ${total}`, ran.replace('早高峰', '早高峰（2）')];
  // The first nine characters are the name and the start, without the sum. Four usual periods come
  // first, so index 4 is the added period and index 5 its plan.
  expect([beside[0].slice(0, 9), ...beside.slice(4)]).toEqual(['早高峰 07:00', ...second]);

  // Another imported plan bears the next name.
  const kept = imported('早高峰|7:00-9:00|all|C=90 / 早高峰（2）|7:00-9:00|holiday|C=80');
  // Both names are taken by plans with a cycle, so the new one becomes number 3. `replace` with a
  // string changes just the first 2, which is the one in the name.
  expect(added(kept, peak())).toEqual([
    `早高峰 07:00 ${own}`,
    `早高峰（2） 07:00 ${own}`,
    ...second.map((text) => text.replace('2', '3')),
  ]);
  const untimed = imported('早高峰|7:00-9:00|all|');
  // The imported plan without a cycle doesn't hold its period, and is gone itself: a single plan
  // of that name is left.
  expect(added(untimed, peak())).toEqual([`早高峰 07:30 ${total}`, ran]);

  const deleted = junction([filed('早高峰', '06:00-08:00', 0.5)]);
  look(deleted);
  removeScheme(deleted, deleted.schemes![0]);
  expect(added(deleted, peak())).toEqual([`早高峰 07:30 ${total}`, ran]);
});

test('a plan that is deleted takes its traffic along, unless that was there before', () => {
  const entry = junction([filed('试算', '00:00-23:59', 1.5)]);
  look(entry);
  expect(judgingPeriod(entry)?.name).toBe('试算');
  removeScheme(entry, entry.schemes![0]);
  expect([entry.periods, entry.periodFlow, judgingPeriod(entry)]).toEqual([[], {}, undefined]);

  // It took the place of an empty one, so that nobody has to fill the day for it.
  const usual = junction();
  archiveEntryPeriods(usual);
  usual.schemes!.push(filed('早高峰', '07:00-09:00', 1.5));
  look(usual);
  // Found by its mark, because saving has also made plans for periods that nobody filed any for.
  removeScheme(usual, usual.schemes!.find(({ fromNew }) => fromNew)!);
  const { gaps } = coverageOf(wizardOf(usual, '单点优化').periods);
  expect([gaps, usual.periodFlow, judgingPeriod(usual)]).toEqual([[], {}, undefined]);

  const typed = junction();
  typed.periods = [newPeriod('早高峰', '07:00', '09:00')];
  typed.periodFlow = { 早高峰: { 'N.T': 900 } };
  look(typed);
  removeScheme(typed, typed.schemes![0]);
  // The traffic was typed before there was a plan, so it stays, and the period is marked so as to
  // have none.
  expect([typed.periods[0].noScheme, typed.periodFlow]).toEqual([true, { 早高峰: { 'N.T': 900 } }]);
});

test('a junction with plans for the peaks alone is edited with its own traffic for the rest of the day', () => {
  const entry = junction([filed('早高峰', '07:30-09:30', 1.2), filed('晚高峰', '17:00-19:00', 1.1)]);
  look(entry);
  const w = wizardOf(entry, '单点优化');
  expect(coverageOf(w.periods).gaps).toEqual([]);
  expect(followEntry(w, entry, '单点优化')).toBe(false);
  writePeriods(entry, w);
  look(entry);
  // Also with what is typed for that later.
  entry.plan!.arms.N.lanes[0].q = 777;
  // The lane was changed after saving, so the last sum matches only if the rest of the day still
  // follows the junction's lanes and holds no copy of their traffic.
  const sums = entry.periods!.map((period) => [period.name, archPeriodSum(entry, period)]);
  expect(sums.at(-1)).toEqual(['全天', qvPlanFlowTotal(entry.plan)]);
  expect(wizardOf(entry, '单点优化').periods.map(({ name }) => name)).toEqual(['早高峰', '晚高峰', '全天']);

  // Somebody has looked at 编辑配时 before, and typed traffic for other hours there.
  const looked = junction();
  look(looked);
  looked.schemes!.push(filed('早高峰', '07:30-09:30', 1.2));
  look(looked);
  looked.periodFlow!.晚高峰 = { 'N.T': 900 };
  looked.plan!.manualC = 118;
  const day = wizardOf(looked, '单点优化');
  expect(coverageOf(day.periods).gaps).toEqual([]);
  writePeriods(looked, day);
  expect(looked.schemes!.at(-1)).toMatchObject({ name: '全天', C: 118 });
});

/** 编辑 opens a junction with so many plans of somebody's for its peaks, and adds a period. */
test.each<
  [
    what: string,
    filed: number,
    change: Partial<ArchWizPeriod>,
    follows: boolean,
    fields?: Partial<ArchiveEntry>,
  ]
>([
  ['nobody has touched, beside filed plans', 2, {}, true],
  ['the user has renamed', 2, { name: '其余时间' }, false],
  ['the user has cut', 2, { start: '09:30', end: '17:00' }, false],
  ['nobody has touched, of a junction without periods', 0, {}, false],
  ['has become the peak of such a one', 0, { name: '早高峰', start: '07:00', end: '09:00' }, false],
  ['nobody has touched, of one that an arterial has filed', 0, {}, true, { autoFromLine: '甲路' }],
])('the whole day that %s', (_, filedPlans, change, follows, fields = {}) => {
  const peaks = [filed('早市', '07:30-09:30', 1.2), filed('晚市', '17:00-19:00', 1.1)];
  const entry = { ...junction(peaks.slice(0, filedPlans)), ...fields };
  const shown = qvPlanFlowTotal(entry.plan);
  const w = wizardOf(entry, '单点优化');
  // Changes the wizard's own period in place, so `day` keeps its id and can be made the current
  // one before another is added.
  const day = Object.assign(w.periods.at(-1)!, change);
  w.curPeriod = day.id;
  addWizPeriod(w);
  writePeriods(entry, w);
  const period = entry.periods!.find(({ name }) => name === day.name)!;
  // The sum is the same either way. What differs is whether the period holds that traffic itself
  // or goes by the lanes, which shows only when these change later.
  expect([archPeriodHasFlow(entry, period), archPeriodSum(entry, period)]).toEqual([!follows, shown]);
});

test('a period that is deleted takes the plan along that was filed for it', () => {
  const entry = junction([filed('夜间', '22:00-06:00', 0.3), filed('早高峰', '07:30-09:30', 1.2)]);
  look(entry);
  removePeriod(entry, 0);
  savePeriods(entry);
  // Saves once more to see that the deleted night plan doesn't come back with a period of its own.
  look(entry);
  expect(entry.schemes!.map(({ name }) => name)).toEqual(['早高峰']);
  expect(entry.periods).toHaveLength(1);
});

/** Two counts of one peak have been filed, and the periods of both are in sight. */
test.each<[what: string, edit: (entry: ArchiveEntry) => void, count: number]>([
  [
    'has got the name of the first one, which was deleted',
    (entry) => {
      removePeriod(entry, 0);
      renamePeriod(entry, entry.periods![0], '早高峰');
      savePeriods(entry);
    },
    1,
  ],
  [
    'has got it in 编辑',
    (entry) => {
      const w = wizardOf(entry, '单点优化');
      w.periods.shift();
      w.periods[0].name = '早高峰';
      writePeriods(entry, w);
      qvSyncPeriodsToSchemes(entry, undefined, true);
    },
    1,
  ],
  [
    'begins later, as the first one does',
    (entry) => {
      for (const period of entry.periods!) period.start = '07:45';
      savePeriods(entry);
    },
    2,
  ],
])('a recount runs on when it %s', (_, edit, count) => {
  const entry = junction(
    [1.2, 0.8].map((share, i) => {
      // Both counts have the same hours and would share an id. The second is issued later, so it
      // is the one that has to run.
      return { ...filed('早高峰', '07:30-09:30', share), id: `SC${i}_N`, issuedAt: i + 1 };
    }),
  );
  look(entry);
  edit(entry);
  // Compares the beginning of the name, so that a numbered second plan counts as well.
  expect(entry.schemes!.filter(({ name }) => name!.startsWith('早高峰'))).toHaveLength(count);
  // A Wednesday at 08:00, which lies within the hours of the workday plans, also once they begin
  // at 07:45.
  expect(planAt(entry, null, new Date('2026-03-04T08:00')).scheme?.id).toBe('SC1_N');
  const period = entry.periods!.find(({ id }) => id === 'SC1_N')!;
  expect(planOfPeriod(entry, period)?.id).toBe('SC1_N');
});

test('a plan that an earlier version has given to an empty period gets its traffic back', () => {
  const plan = {
    ...filed('夜间', '22:00-06:00', 0.3, { yellow: 4 }),
    start: '19:00',
    end: '07:00',
    fromPeriod: true,
  };
  const entry = junction([plan]);
  // The periods are there and seeded before the first save, so the plan meets one that has no
  // traffic, and must bring its own 0.3 share instead of taking the junction's.
  for (const period of archiveEntryPeriods(entry)) archTimingSeed(period, entry.plan);
  look(entry);
  const night = entry.periods!.at(-1)!;
  expect(archPeriodSum(entry, night)).toBe(qvPlanFlowTotal(plan.snapshot));
  expect(designToEdit(plan, entry)).toMatchObject({ yellow: 4, arms: plan.snapshot!.arms });
});
