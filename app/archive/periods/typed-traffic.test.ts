/** Whose traffic judges a junction: what was typed last, and nothing that only follows from its lanes. */
import { expect, onTestFinished, test, vi } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { closeRoad } from '../../core/junction/open-turns.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, TimingScheme, TypedTraffic } from '../../core/model/archive.ts';
import { COMPASS, type SpotDesign, type SpotLane, type SpotShape } from '../../core/model/spot.ts';
import { figuresOf, judgingPeriod, trafficOf } from '../entries/entry-figures.ts';
import { schemeTiming } from '../schemes/period-schemes.ts';
import { archSchemeKey } from '../schemes/running.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { editPeriod, savePeriods, takeLanes, writePeriod } from '../sync/period-write-back.ts';
import { archiveArmRefs } from './approaches.ts';
import { archViewSeedFlow, type Movement, setArmFlow, setMovementFlow } from './flows.ts';
import { designOfPeriod } from './period-plan.ts';
import { archivePeriodsDefault, newPeriod } from './periods.ts';
import { hasTraffic, noteDesign, notingPlans } from './typed-traffic.ts';

/** 早高峰, 平峰, 晚高峰, 夜间: the first three have flows of their own. */
function junction(fields: Partial<ArchiveEntry> = {}): ArchiveEntry {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault(), periods: archivePeriodsDefault() };
  // The added 10 sets the flows apart from those of a new junction, so that they count as typed.
  // Cases that pass a plan of their own lose it again, because the fields are assigned afterwards.
  for (const lane of entry.plan!.arms.N.lanes) lane.q += 10;
  Object.assign(entry, fields);
  // Seeding comes first, so the other approaches hold the lanes' flows and the periods differ by
  // the east alone. 夜间 gets no flows of its own.
  [2000, 500, 1000].forEach((flow, i) => {
    archViewSeedFlow(entry, entry.periods![i]);
    setArmFlow(entry, entry.periods![i], 'E', flow);
  });
  return entry;
}

// Busiest is judged after the edit: 早高峰 lowered from 2000 to 900 falls behind the 1000 of 晚高峰, and
// 4000 through vehicles lift 平峰 above 2000. At 700 平峰 remains behind, so nothing is noted.
test.each<[what: string, period: number, movement: Movement | '*', flow: number, judges: string | undefined]>(
  [
    ['more in the busiest', 0, '*', 2100, '早高峰'],
    ['less in the busiest', 0, '*', 900, '晚高峰'],
    ['more in another that is the busiest by then', 1, 'T', 4000, '平峰'],
    ['more in one that stays behind', 1, '*', 700, undefined],
  ],
)('%s', (_, i, movement, flow, judges) => {
  const entry = junction();
  const period = entry.periods![i];
  editPeriod(entry, period, () =>
    movement === '*'
      ? setArmFlow(entry, period, 'E', flow)
      : setMovementFlow(entry, period, 'E', movement, flow),
  );
  // Where no period judges, the second value must be undefined as well: the edit left no note in
  // typedLast.
  expect([judgingPeriod(entry)?.name, entry.typedLast?.for]).toEqual([judges, judges && 'periods']);
});

test('periods judge a junction whose own flows nobody has typed, as far as theirs were', () => {
  const filed = { plan: spotDefault(), autoFromLine: '甲路' };
  // The plan passed in has the flows of a new junction, so they don't count as typed and the
  // busiest period takes over, though typedLast was never set.
  expect(judgingPeriod(junction(filed))?.name).toBe('早高峰');
  expect(judgingPeriod(junction({ ...filed, plan: undefined }))).toBe(undefined);
  const entry = junction({ ...filed, typedLast: { for: 'periods', at: '' } });
  // Those that are left go on with the lanes' own.
  entry.periodFlow = {};
  expect(judgingPeriod(entry)).toBe(undefined);
  // Seeding only repeats what the lanes carry. Despite the note in typedLast, that gives the
  // period no traffic that somebody typed.
  archViewSeedFlow(entry, entry.periods![0]);
  expect(judgingPeriod(entry)).toBe(undefined);
});

// A lane or a road changes the sums of the design without anybody having counted traffic, so
// neither may make its flows pass for typed.
test.each<[what: string, change: (design: SpotDesign) => void]>([
  ['a lane more', ({ arms }) => arms.N.lanes.push({ t: 'straight', q: 200 })],
  ['a road less', (design) => closeRoad(Object.assign(design, { type: 'T_north' }))],
])('where nobody has typed more than %s, the first period with flows judges', (_, change) => {
  const plan = spotDefault();
  change(plan);
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, periods: archivePeriodsDefault() };
  const [, period] = entry.periods!;
  editPeriod(entry, period, () => {
    archViewSeedFlow(entry, period);
    // 100 from the east is entered in the second period alone, so it judges for being the one with
    // typed flows and not for being first in the list.
    setArmFlow(entry, period, 'E', 100);
  });
  expect(judgingPeriod(entry)?.name).toBe('平峰');
});

/** A junction with these flows on the lanes of its approaches; the last ones stand for the rest. */
function drawn(type: SpotShape, ...flows: number[][]): SpotDesign {
  // Approaches beyond the given lists repeat the last list, so one list is enough for a uniform
  // junction.
  const lanes = (i: number): SpotLane[] =>
    (flows[i] ?? flows.at(-1)!).map((q, lane, { length }) => {
      // The last lane turns right only from the third on: two lanes are left and straight, and a
      // single one is left.
      const t = lane === 0 ? 'left' : lane > 1 && lane === length - 1 ? 'right' : 'straight';
      return { t, q };
    });
  const arm = (i: number) => ({ name: '', crossLen: 20, lanes: lanes(i) });
  const arms = Object.fromEntries(COMPASS.map((dir, i) => [dir, arm(i)])) as SpotDesign['arms'];
  // Compass arms and custom arms are both filled, so the same helper serves either kind of shape;
  // the type decides which of them count. The five custom arms stand 72 degrees apart.
  return {
    ...spotDefault(),
    type,
    arms,
    carms: [0, 72, 144, 216, 288].map((ang, i) => ({ ...arm(i), ang })),
  };
}
const begun = [200, 480, 120];
const closed = drawn('ring', begun);
// closeRoad works on the design in place, and the type is set before it is called.
closeRoad(Object.assign(closed, { type: 'T_north' }));

// Lanes may differ in number as long as their flows still add up to the starting ones: 339 and 141
// make 480, and twice 100 makes 200. The same round figures laid out otherwise count as typed, as
// do 200 for every lane of a ring and 150 for every lane of a custom junction.
test.each<[what: string, design: SpotDesign, isTyped?: true]>([
  ['another shape', drawn('ring', begun)],
  ['another shape, with lanes more and less', drawn('ring', [...begun, 200], [200, 480], begun)],
  ['another shape, spread over more lanes everywhere', drawn('ring', [200, 339, 141, 120])],
  ['another shape, with a road less', closed],
  ['a custom junction', drawn('custom', [200, 200, 200])],
  ['a custom junction, with lanes more and less', drawn('custom', [200, 100, 100, 200], [200], [200, 200])],
  ['another shape, with a road by which nobody comes', drawn('ring', [0, 0, 0], begun)],
  ['a custom junction, with a lane that nobody uses', drawn('custom', [200, 0, 200], [200, 200, 200])],
  ['one round figure for each approach', drawn('ring', [200], [480], [120]), true],
  ['200 for every lane', drawn('ring', [200, 200, 200]), true],
  ['480 beside what was counted', drawn('ring', [210, 480, 120], begun), true],
  ['150 for every lane of a custom junction', drawn('custom', [150, 150, 150]), true],
])('a quiet period judges a junction only where nobody has typed its own traffic: %s', (_, plan, isTyped) => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, periods: archivePeriodsDefault() };
  const [period] = entry.periods!;
  editPeriod(entry, period, () => {
    // The approaches come from archiveArmRefs because the shapes in the table don't share the same
    // sides.
    for (const { ref } of archiveArmRefs(entry)) setArmFlow(entry, period, ref, 90);
  });
  // 90 for each approach is less than the design carries. So the period can judge only where the
  // design's own flows are taken for untyped.
  expect(judgingPeriod(entry)?.name).toBe(isTyped ? undefined : '早高峰');
});

test.each<[what: string, isKnown: boolean, change: (design: SpotDesign) => void]>([
  ['a lane more', false, ({ arms }) => arms.N.lanes.push({ t: 'straight', q: 200 })],
  ['a road less', false, (design) => closeRoad(Object.assign(design, { type: 'T_north' }))],
  [
    'a road and a lane less',
    false,
    (design) => {
      closeRoad(Object.assign(design, { type: 'T_north' }));
      // Two lanes become one with 395, and even this figure, found in no other lane of the table,
      // must not pass for a count.
      design.arms.E.lanes.splice(1, 2, { t: 'straight', q: 395 });
    },
  ],
  ['another flow', true, ({ arms }) => Object.assign(arms.W.lanes[1], { q: 400 })],
])('after %s, a junction that an arterial has filed has traffic: %s', (_, isKnown, change) => {
  const plan = spotDefault();
  change(plan);
  const entry: ArchiveEntry = {
    id: '1',
    name: '甲',
    plan,
    autoFromLine: '甲路',
    periods: [newPeriod('全天')],
  };
  // The archive's wizard writes the same into its only period.
  editPeriod(entry, entry.periods![0], () => archViewSeedFlow(entry, entry.periods![0]));
  // The period merely repeats the lanes, so it doesn't judge in any of the cases, even where the
  // changed flow of 400 gives the junction traffic.
  expect([hasTraffic(entry), judgingPeriod(entry)?.name]).toEqual([isKnown, undefined]);
});

// Changing the lanes is not typing traffic: a lane that is added with 150, removed or given
// another turn leaves no note. The same new lane with 600 does, and so does moving flow from
// through to left.
test.each<[what: string, change: (design: SpotDesign) => void, noted?: TypedTraffic['for']]>([
  ['another flow', ({ arms }) => Object.assign(arms.W.lanes[1], { q: 400 }), 'design'],
  [
    'left turns in place of through traffic',
    ({ arms }) => arms.N.lanes.splice(0, 2, { t: 'left', q: 170 }, { t: 'straight', q: 65 }),
    'design',
  ],
  ['a lane for another turn', ({ arms }) => Object.assign(arms.N.lanes[0], { t: 'straight' })],
  ['a lane more', ({ arms }) => arms.N.lanes.push({ t: 'right', q: 150 })],
  ['a lane more, with its flow', ({ arms }) => arms.N.lanes.push({ t: 'right', q: 600 }), 'design'],
  ['a lane less', ({ arms }) => arms.N.lanes.shift()],
  ['a road less', (design) => closeRoad(Object.assign(design, { type: 'T_north' }))],
])('%s in the design', (_, change, noted) => {
  const entry = junction();
  const former = entry.plan!;
  // The change is made in place. Without a copy, former and design would be one object, and
  // noteDesign could find no difference between them.
  const design = structuredClone(former);
  change(design);
  takeLanes(entry, design);
  // The former design is handed over separately because takeLanes has already been given the new
  // one for the entry.
  noteDesign(entry, former, design);
  expect(entry.typedLast?.for).toBe(noted);
});

test.each<[what: string, change: (design: SpotDesign) => void, judges?: string]>([
  ['a lane more', ({ arms }) => arms.N.lanes.push({ t: 'straight', q: 150 })],
  ['a lane less', ({ arms }) => arms.N.lanes.splice(1, 1)],
  ['another flow', ({ arms }) => Object.assign(arms.W.lanes[1], { q: 400 }), '早高峰'],
])('%s in a period of a junction without traffic', (_, change, judges) => {
  const entry = {
    id: '1',
    name: '甲',
    autoFromLine: '甲路',
    plan: spotDefault(),
    periods: archivePeriodsDefault(),
  };
  const design = designOfPeriod(entry, entry.periods[0])!;
  change(design);
  // Lanes and solution go back together, the way an edited period is saved.
  writePeriod(entry, entry.periods[0], design, solveAsSet(design));
  // Flows typed into a period make that period judge, but the junction itself still has no
  // traffic: hasTraffic stays false even for the 400.
  expect([hasTraffic(entry), judgingPeriod(entry)?.name]).toEqual([false, judges]);
});

/** 夜间 was filed with so much more from the north than the junction has. */
function filedWith(more: number, fields: Partial<ArchiveEntry>): ArchiveEntry {
  // The plan is solved for the raised flow while the entry keeps an unchanged design, so the
  // difference exists in the filed plan alone. There are no periods yet; tiePlans has to bring the
  // plan and a period together.
  const design = spotDefault();
  design.arms.N.lanes[1].q += more;
  const timing = schemeTiming(design, solveAsSet(design));
  const plan = { ...timing, id: 'SC1', name: '夜间', start: '22:00', end: '06:00', fromNew: true };
  return { id: '1', name: '甲', plan: spotDefault(), schemes: [plan], ...fields };
}

test.each([
  ['less than', -50, undefined],
  ['more than', 50, '夜间'],
])('a plan that is filed with %s the traffic of the junction', (_, more, judges) => {
  // Both sides get the same 100, which makes the junction's flows count as typed and leaves
  // exactly 50 less or more between them and the plan.
  const entry = filedWith(more + 100, {});
  entry.plan!.arms.N.lanes[1].q += 100;
  // notingPlans wraps the tying so that traffic arriving with a plan can be noted. Less than the
  // junction's own doesn't judge.
  notingPlans(entry, () => tiePlans(entry));
  expect(judgingPeriod(entry)?.name).toBe(judges);
});

/** Files plans one after another by ＋ 存为新时段方案, each with so much more from the north than the junction has. */
function fileAll(entry: ArchiveEntry, plans: readonly (Partial<TimingScheme> & { more: number })[]): void {
  for (const [i, { more, ...window }] of plans.entries()) {
    const design = structuredClone(entry.plan!);
    // The extra is measured from the junction's design, not from the plan before, so two plans
    // with 300 and 200 differ by 100.
    design.arms.N.lanes[1].q += more;
    const timing = schemeTiming(design, solveAsSet(design));
    // The window is spread after these hours and can replace them. issuedAt rises with each plan,
    // which makes the later one the newer.
    const hours = { start: '07:00', end: '09:00', days: 'all' as const, fromNew: true, issuedAt: i + 1 };
    entry.schemes = [...(entry.schemes ?? []), { ...timing, ...hours, ...window, id: `SC${i}_N` }];
    // Tying happens inside the loop, so each plan meets the periods that earlier ones left, as
    // when a user files them one by one.
    notingPlans(entry, () => tiePlans(entry));
  }
}

const typed = spotDefault();
// One changed lane is enough for the junction's own flows to count as typed. The tests clone this
// design, since filing and tying work on the entry that holds it.
typed.arms.N.lanes[1].q = 500;
const peak = { name: '早高峰', more: 300 };

// For the same hours and days the newer plan replaces the older one's traffic, even when it is
// quieter: 200 more wins over 300 more. An end of 23:59 and one of 00:00 both mean midnight, so
// they are the same hours. With other hours or days both stay valid, and the busier one judges.
test.each([
  ['the second a recount', [peak, { ...peak, more: 200 }], '早高峰（2）'],
  [
    'the second with the end of the day written otherwise',
    ['23:59', '00:00'].map((end) => ({ ...peak, end })),
    '早高峰（2）',
  ],
  ['the second with traffic beyond capacity', [peak, { ...peak, more: 9000 }], '早高峰（2）'],
  ['the second for other hours', [peak, { ...peak, more: 200, start: '17:00', end: '19:00' }], '早高峰'],
  ['the second for other days', [peak, { ...peak, more: 200, days: 'workday' as const }], '早高峰'],
])('two plans are filed under one name, %s', (_, plans, judges) => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: structuredClone(typed) };
  fileAll(entry, plans);
  expect(judgingPeriod(entry)?.name).toBe(judges);
});

test('a plan that was filed without typing anything leaves the traffic that was typed for its hours', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', autoFromLine: '甲路', plan: spotDefault() };
  // The second plan carries exactly the lanes' flows. It is newer for the same hours, but must not
  // push out the 300 that somebody added.
  fileAll(entry, [peak, { ...peak, more: 0 }]);
  expect(judgingPeriod(entry)?.name).toBe('早高峰');
});

const holiday = {
  ...{ name: '春节', more: 900, days: 'custom' as const },
  ...{ startDate: '2026-02-06', endDate: '2026-02-12' },
};
/**
 * Takes 400 off the 500 of the typed design, so this plan is well below the junction's own
 * traffic.
 */
const night = { name: '夜间', more: -400, start: '22:00', end: '06:00' };

// The three results are for a day before, within and after the holiday; an empty text means that
// no period judges. On ordinary days the peak or the junction's own flows take over, whatever the
// order of filing. Without other traffic the holiday's serves on the other days too, and a period
// with a start but no end remains in force.
test.each<
  [what: string, fields: Partial<ArchiveEntry>, plans: Parameters<typeof fileAll>[1], judges: string[]]
>([
  ['traffic of its own', {}, [holiday], ['', '春节', '']],
  ['traffic of its own, and less at night', {}, [night, holiday, night], ['', '春节', '']],
  ['a busier peak than its own', {}, [peak, holiday], ['早高峰', '春节', '早高峰']],
  ['a peak that is filed later', {}, [holiday, peak], ['早高峰', '春节', '早高峰']],
  [
    'a plan for this year',
    {},
    [{ ...holiday, startDate: '2026-01-01', endDate: '' }],
    ['春节', '春节', '春节'],
  ],
  ['no other traffic', { autoFromLine: '甲路', plan: spotDefault() }, [holiday], ['春节', '春节', '春节']],
])('a holiday’s traffic judges on its dates, beside %s', (_, fields, plans, judges) => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: structuredClone(typed), ...fields };
  // Registered before the clock is replaced, so the real one returns even if an assertion fails.
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ now: new Date('2026-01-14T10:00') });
  fileAll(entry, plans);
  const found = ['2026-01-14', '2026-02-08', '2026-03-08'].map((day) => {
    // Only the clock moves; nothing is filed again. The judge must therefore follow from today's
    // date at each call and can't be settled once at filing.
    vi.setSystemTime(new Date(`${day}T10:00`));
    return judgingPeriod(entry)?.name ?? '';
  });
  expect(found).toEqual(judges);
});

test('a trial’s traffic judges on all days once its period is for all', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: structuredClone(typed) };
  fileAll(entry, [{ ...holiday, name: '试运行', startDate: '2020-02-06', endDate: '2020-02-12' }]);
  expect(judgingPeriod(entry)).toBeUndefined();
  // The past dates stay in the record. With days set to all they no longer limit the period, so
  // its traffic counts again.
  entry.periods![0].days = 'all';
  savePeriods(entry);
  expect(judgingPeriod(entry)?.name).toBe('试运行');
});

test.each([{}, { autoFromLine: '甲路' }])(
  'a plan of an earlier version has the only traffic of %o',
  (made) => {
    const entry = filedWith(-50, made);
    // Reading finds the traffic in the plan itself and writes nothing: the entry still has no
    // periods afterwards. Tying then creates the period under the same name.
    expect([trafficOf(entry)?.period?.name, entry.periods]).toEqual(['夜间', undefined]);
    tiePlans(entry);
    expect(judgingPeriod(entry)?.name).toBe('夜间');
  },
);

/** 全天 and 夜间 with the traffic of the junction's design, 早高峰 with more; each has a plan. */
function running(...names: string[]): ArchiveEntry {
  // 夜间 runs past midnight and meets 早高峰 at both ends, so those two fill the day without overlap;
  // 全天 covers it alone.
  const hours = { 全天: ['00:00', '23:59'], 夜间: ['19:00', '07:00'], 早高峰: ['07:00', '19:00'] };
  const periods = names.map((name) => newPeriod(name, ...hours[name as keyof typeof hours]));
  // issuedAt starts at 2, which leaves 1 free for a plan older than these.
  const schemes = periods.map((period, i) => ({ ...period, C: 90, fromPeriod: true, issuedAt: i + 2 }));
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: structuredClone(typed), periods, schemes };
  // The other periods get no flows of their own and so follow the design.
  for (const period of periods) if (period.name === '早高峰') setArmFlow(entry, period, 'E', 1500);
  entry.typedLast = { for: 'design', at: '' };
  return entry;
}
/** Of a junction with the traffic of every new one, somebody has counted this period alone. */
const counted = (name: string, flow: number) => (entry: ArchiveEntry) => {
  // The reset removes the 1500 as well, so the period counted next is the only one with flows.
  Object.assign(entry, { plan: spotDefault(), periodFlow: {}, typedLast: { for: 'periods', at: '' } });
  const period = entry.periods!.find((own) => own.name === name)!;
  for (const side of COMPASS) setArmFlow(entry, period, side, flow);
};
const ownPlan = { id: 'own', name: '单点全天方案', start: '00:00', end: '23:59', C: 60 };
const linePhases = {} as ArchiveEntry['linePhases'];

// A period can stand for the junction when plans from periods cover the whole day and nothing else
// takes their place. A gap, a later plan of its own, a pinned one or an arterial's timing leaves
// the result undefined. Among the plans that run, the busiest period judges, unless only a quieter
// one was counted.
test.each<[what: string, periods: string[], change: (entry: ArchiveEntry) => void, judges?: string]>([
  ['periods that fill the day', ['夜间', '早高峰'], () => {}, '早高峰'],
  ['periods of equal traffic', ['夜间', '全天'], () => {}, '全天'],
  [
    'a plan for the whole day behind others that fill it',
    ['夜间', '早高峰', '全天'],
    ({ periodFlow }) => delete periodFlow!.早高峰,
    '夜间',
  ],
  ['periods for a part of the day', ['早高峰'], () => {}],
  ['a period without a plan', ['夜间', '早高峰'], ({ schemes }) => schemes!.pop()],
  ['a later plan of its own', ['全天'], ({ schemes }) => schemes!.push({ ...ownPlan, issuedAt: 9 })],
  [
    'an earlier plan of its own',
    ['全天'],
    ({ schemes }) => schemes!.push({ ...ownPlan, issuedAt: 1 }),
    '全天',
  ],
  [
    'an earlier plan of its own that somebody has pinned',
    ['全天'],
    (entry) => {
      // The plan is older than the period's and would give way to it; the pin alone puts it in
      // force.
      entry.schemes!.push({ ...ownPlan, issuedAt: 1 });
      entry.manualScheme = { key: 'own' } as ArchiveEntry['manualScheme'];
    },
  ],
  [
    'a busy holiday that is over',
    ['全天', '早高峰'],
    ({ periods }) => Object.assign(periods![1], { days: 'custom', endDate: '2020-01-01' }),
    '全天',
  ],
  [
    'a quiet holiday today',
    ['全天', '早高峰'],
    (entry) => {
      // A start in the past and no end keep the holiday running on whatever day the test is run.
      Object.assign(entry.periods![1], { days: 'custom', startDate: '2020-01-01' });
      entry.typedLast!.for = 'periods';
      for (const side of ['N', 'E', 'S', 'W']) setArmFlow(entry, entry.periods![1], side, 90);
      // With these flows gone and a new junction's design, the holiday's 90 per side is the only
      // traffic entered, so it judges although it is quiet.
      delete entry.periodFlow!.全天;
      entry.plan = spotDefault();
    },
    '早高峰',
  ],
  [
    'typed traffic beyond every plan',
    ['全天', '早高峰'],
    (entry) => {
      // A plan without a cycle can't run, yet the traffic typed for its period still has to judge.
      delete entry.schemes![1].C;
      entry.typedLast!.for = 'periods';
    },
    '早高峰',
  ],
  ['the quieter period alone counted', ['夜间', '早高峰'], counted('夜间', 90), '夜间'],
  [
    'a counted period behind others that fill the day',
    ['早高峰', '全天', '夜间'],
    counted('全天', 2000),
    '早高峰',
  ],
  [
    'a counted period whose plan gives way to a pinned one',
    ['夜间', '早高峰'],
    (entry) => {
      // The reset in counted leaves the schemes alone, so the key of the second plan can still be
      // taken afterwards. Pinned, that plan runs instead of the counted period's.
      counted('夜间', 90)(entry);
      entry.manualScheme = { key: archSchemeKey(entry.schemes![1]) } as ArchiveEntry['manualScheme'];
    },
    '早高峰',
  ],
  ['an arterial that times it', ['全天'], (entry) => Object.assign(entry, { linePhases })],
  [
    'an arterial that it has left',
    ['全天'],
    (entry) => Object.assign(entry, { linePhases, standalone: true }),
    '全天',
  ],
  [
    'traffic that nobody has entered',
    ['全天'],
    (entry) => Object.assign(entry, { plan: spotDefault(), autoFromLine: '甲路', typedLast: undefined }),
  ],
])('a junction is judged by what runs, with %s', (_, periods, change, judges) => {
  const entry = running(...periods);
  change(entry);
  expect(trafficOf(entry)?.period?.name).toBe(judges);
});

test('a period’s traffic is not judged by what its arterial runs at another time of day', () => {
  const figures = (arterial: Partial<SpotDesign>) => {
    const plan = { ...spotDefault(), ...arterial };
    // The design has a new junction's flows, so a period supplies the traffic and the arterial's
    // split reaches the entry only through the design.
    return figuresOf(junction({ plan, autoFromLine: '甲路' }));
  };
  const [ew_T, ew_L, ns_T, ns_L] = [60, 10, 20, 10];
  const adopted = { ctrlMode: 'arterial', lineTimeMap: { ew_T, ew_L, ns_T, ns_L } } as const;
  // The adopted split favours ew_T with 60 of 100. Had it reached the period's traffic, the
  // figures would differ from those without an arterial.
  expect(figures(adopted)).toEqual(figures({}));
});
