/*
 * Drives the wizard's state from end to end without a page: a test creates a state or opens one
 * from an entry, changes its shape, lanes, flows or periods, and then checks either the state
 * itself or what is written back into the entry. Many cases start from `stored()`, which builds a
 * new entry per call, so a test can change its own and still compare it with a fresh one. Handlers
 * reached through `qv` take no wizard as an argument, so those tests pass theirs to `setWizard`
 * first. The global `confirm` is replaced where a deletion may ask.
 */
import { expect, test, vi } from 'vitest';
import { removeApproach } from '../../core/junction/approaches.ts';
import { normaliseDesign, spotArmsOf, spotDefault } from '../../core/junction/design.ts';
import { knownPlaceOf, placeRoughly } from '../../core/junction/positions.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { renumberKeys } from '../../core/model/lone-approach.ts';
import { coverageOf } from '../periods/coverage.ts';
import { newPeriod } from '../periods/periods.ts';
import { qvSyncPeriodsToSchemes } from '../schemes/period-schemes.ts';
import { editCommon, takeLanes } from '../sync/period-write-back.ts';
import * as laneStep from './lane-step.ts';
import { editWizard, setWizard } from './open-wizard.ts';
import * as periodStep from './period-step.ts';
import { followEntry, haveParted } from './present-entry.ts';
import { takeShape } from './shape.ts';
import {
  addWizPeriod,
  armTotal,
  enterFlows,
  fillGaps,
  inEveryPeriod,
  periodTotal,
  removeWizPeriod,
  spreadTotal,
  timedBy,
  wholeDay,
} from './wizard-periods.ts';
import { designChanged, planOf, writeInfo, writePeriods } from './wizard-save.ts';
import { newWizard, wizardOf } from './wizard-state.ts';

laneStep.install();
periodStep.install();
// Nothing is drawn here, so rendering does nothing. A new approach is taken from a design made at
// that moment, not from one arm kept for several uses.
define({ archWizRender: () => undefined, spotWizMakeArm: () => spotDefault().arms.N });

/**
 * The text of the hours serves as the name as well, and is passed on unchecked, so that the table
 * can hold hours such as 25:00 or 0800.
 */
const period = (times: string, days: ArchivePeriod['days'] = 'all'): ArchivePeriod => {
  const [start, end] = times.split('-');
  return { ...newPeriod(times, start, end), days };
};

// Equal times mean the whole day just for 00:00; 08:00-08:00 covers nothing. A period for all days
// also covers the other hours of chosen days, while periods for workdays and holidays don't: in
// the last case, the hours around 08:00-18:00 stay open.
test.each([
  ['whole day', [period('00:00-23:59')], ''],
  ['over midnight', [period('19:00-07:00'), period('07:00-19:00')], ''],
  ['workdays only', [period('00:00-00:00', 'workday')], 'holiday 00:00-24:00'],
  ['no time of day', [period('25:00-07:00')], 'workday 00:00-24:00 holiday 00:00-24:00'],
  ['equal times', [period('08:00-08:00'), period('0800-2400')], 'workday 00:00-08:00 holiday 00:00-08:00'],
  [
    'chosen days beside all others',
    [period('08:00-00:00'), period('00:00-08:00'), period('08:00-18:00', 'custom')],
    '',
  ],
  [
    'chosen days beside workdays and weekends',
    [period('00:00-00:00', 'workday'), period('00:00-00:00', 'holiday'), period('08:00-18:00', 'custom')],
    'custom 00:00-08:00 custom 18:00-24:00',
  ],
] as const)('what periods leave uncovered: %s', (_, periods, gaps) => {
  const found = coverageOf(periods).gaps.map(({ key, start, end }) => `${key} ${start}-${end}`);
  expect(found.join(' ')).toBe(gaps);
});

test('at a new T, traffic that nobody has typed never outweighs what somebody has', () => {
  // Both the removal and `wholeDay` ask further down, since typed flows are about to go; the
  // answer is yes.
  vi.stubGlobal('confirm', () => true);
  const w = newWizard('上海市', '上海市');
  setWizard(w);
  // A second wizard goes through the same shapes without any typing, which gives the total that
  // the lanes themselves begin with.
  const untouched = newWizard('上海市', '上海市');
  const draw = (type: typeof w.type) => {
    for (const drawn of [w, untouched]) takeShape(Object.assign(drawn, { type }));
  };
  const totals = () => w.periods.map(({ id }) => periodTotal(w, id));
  const begun = () => periodTotal(untouched, untouched.curPeriod);
  const enter = (period: number, pcu: number) => {
    for (const dir of spotArmsOf(w.type)) qv.archWizPeriodArmSet(w.periods[period].id, dir, `${pcu}`);
  };
  draw('T_north');
  // 早高峰, 平峰, 晚高峰 and 夜间: the peaks follow no other period.
  enter(1, 100);
  // 平峰 has 3 × 100 = 300, which is less than the lanes begin with, so 夜间 follows it. 晚高峰 may
  // follow another peak only, and none has been typed: it keeps the lanes' own flows.
  expect(totals()).toEqual([begun(), 300, begun(), 300]);
  enter(0, 20);
  // 晚高峰 now follows the other peak, 3 × 20 = 60. 夜间 may follow any typed period and takes the
  // busiest, which is still 平峰.
  expect(totals()).toEqual([60, 300, 60, 300]);
  enter(0, 200);
  expect(totals()).toEqual([600, 300, 600, 600]);
  enter(0, 900);
  // 2700 is no longer below what the lanes begin with, so both followers return to the lanes'
  // flows. 夜间 doesn't turn to the 300 of 平峰 instead: `sourceOf` looks at the busiest typed period
  // and no further.
  expect(totals()).toEqual([2700, 300, begun(), begun()]);
  enter(0, 0);
  // A typed zero counts as typed, yet a period without traffic is no model for others. 夜间 is back
  // at 300, and 晚高峰 has no peak left to follow.
  expect(totals()).toEqual([0, 300, begun(), 300]);
  enter(0, 200);

  draw('cross');
  // On a cross, untyped periods have the lanes' own flows, whatever was typed elsewhere. The two
  // typed periods are left out of this comparison.
  expect(totals().slice(2)).toEqual([begun(), begun()]);
  draw('T_north');
  expect(totals()).toEqual([600, 300, 600, 600]);
  // What has come from a period that is gone stays.
  w.periods[0].name = '上班';
  // The new name has no 高峰 in it, but `isPeak` was set when the period began, so 晚高峰 still follows
  // it at this point. With the period gone, 晚高峰 would fall back to the lanes' flows, and therefore
  // gets the 600 as entered. 夜间 still has a typed period to follow, and then finds 晚高峰 the
  // busiest.
  editWizard(() => removeWizPeriod(w, w.periods[0].id));
  expect(totals()).toEqual([300, 600, 600]);
  w.curPeriod = w.periods[2].id;
  // The current period, 夜间, is itself untyped and shows the 600 of 晚高峰. `wholeDay` has to count
  // them as entered, or the one period left would return to the flows that the lanes begin with.
  editWizard(wholeDay);
  expect(totals()).toEqual([600]);
});

test('「设为全天」 asks before it deletes flows that were typed, and only then', () => {
  const confirm = vi.fn(() => false);
  vi.stubGlobal('confirm', confirm);
  const fresh = newWizard('上海市', '上海市');
  // Without counts in the entry, its periods show the round flows of a default design, which don't
  // count as entered.
  const uncounted = { ...stored(), plan: spotDefault(), periodFlow: {} };
  const opened = wizardOf(uncounted, '单点优化');
  for (const w of [fresh, opened]) {
    const [peak, other] = w.periods;
    const enter = (id: string, flow: number) => enterFlows(w, id, { N: [flow, 0, 0, 0] });
    w.curPeriod = other.id;
    enter(other.id, 540);
    enter(peak.id, 900);
    // The two differ in the north, 900 against 540, so the peak's flows would be lost. After a no,
    // the wizard must still have its periods.
    expect(wholeDay(w)).toBe(false);
    expect(w.periods).toContain(peak);
    expect(confirm).toHaveBeenLastCalledWith(
      `「全天」只用当前时段「${other.name}」的流量，时段「早高峰」的流量会删除，确定吗？`,
    );
    // With the same flows as the current period, nothing is lost by deleting this one, and no
    // question comes.
    enter(peak.id, 540);
    expect(wholeDay(w)).toBe(true);
  }
  expect(wholeDay(wizardOf(stored(), '单点优化'))).toBe(false);
  // What nobody has typed may go.
  const half = wizardOf(uncounted, '单点优化');
  enterFlows(half, half.curPeriod, { N: [540, 0, 0, 0] });
  expect(wholeDay(half)).toBe(true);
  // One question for each of the two wizards in the loop and one for the entry with counts; equal
  // flows and untyped ones added none.
  expect(confirm).toHaveBeenCalledTimes(3);
});

test('the gaps of a usual day are filled, and each period has a scheme of its own', () => {
  const w = newWizard('上海市', '上海市');
  w.periods = [{ ...w.periods[0], start: '07:00', end: '19:00', days: 'workday' }];
  const coverage = coverageOf(w.periods);
  // Workdays lack 00:00-07:00 and 19:00-24:00, and holidays the whole day. An end at 24:00 is kept
  // as 23:59, which still counts as covered to midnight.
  expect(fillGaps(w, w.periods[0], coverage)).toBe(3);
  expect(coverageOf(w.periods).ok).toBe(true);
  // With equal names, the periods can't be told apart by them. None is stored yet, so
  // `writePeriods` gives each a fresh key.
  for (const p of w.periods) p.name = '全部同名';
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: w.design };
  writePeriods(entry, w);
  expect(qvSyncPeriodsToSchemes(entry)).toBe(4);
  expect(entry.schemes?.map(({ start, end, days }) => `${start}-${end} ${days}`)).toEqual([
    '07:00-19:00 workday',
    '00:00-07:00 workday',
    '19:00-23:59 workday',
    '00:00-23:59 holiday',
  ]);
});

test('what fills the gaps of certain dates runs on those dates only, whatever period it is copied from', () => {
  const w = newWizard('上海市', '上海市');
  const [day] = w.periods;
  const dates = { days: 'custom', startDate: '2026-10-01', endDate: '2026-10-07' } as const;
  w.periods = [
    { ...day, days: 'workday', start: '00:00', end: '23:59' },
    { ...day, days: 'holiday', start: '00:00', end: '23:59', id: '周末', name: '周末' },
    { ...day, ...dates, id: '国庆', name: '国庆', start: '08:00', end: '20:00' },
  ];
  // The reference is a workday period without dates, so `fillGaps` has to find them at 国庆. The
  // gaps are those before 08:00 and after 20:00 on the chosen days.
  expect(fillGaps(w, w.periods[0], coverageOf(w.periods))).toBe(2);
  for (const period of w.periods.slice(3)) expect(period).toMatchObject(dates);
});

test('no two periods of the wizard share a name, however they came about', () => {
  const w = newWizard('上海市', '上海市');
  addWizPeriod(w);
  addWizPeriod(w);
  w.periods = w.periods.filter(({ name }) => name.startsWith('新'));
  w.periods[0].days = 'custom';
  w.periods[1].days = 'custom';
  // Workdays and weekends lack the same hours.
  fillGaps(w, w.periods[0], coverageOf(w.periods));
  const names = w.periods.map(({ name }) => name);
  expect(names).toContain('补齐·新时段 00:00–24:00（2）');
  expect(new Set(names).size).toBe(names.length);
  wholeDay(w);
  expect(w.periods.map(({ name }) => name)).toEqual(['全天']);

  const entry = { ...stored(), periodFlow: { 早高峰: { N: 600 } } };
  entry.periods = [entry.periods![0], { ...entry.periods![1], name: '早高峰', start: '1900', end: '0700' }];
  // Opening gives the second period a name of its own and writes its hours with a colon, but on a
  // copy.
  const opened = wizardOf(entry, '单点优化');
  expect(opened.periods.map(({ name, start }) => `${name} ${start}`)).toEqual([
    '早高峰 07:00',
    '早高峰（2） 19:00',
  ]);
  // Both were stored under one name and so shared one set of flows; after the renaming, each still
  // has them. The entry keeps its names until something is saved.
  expect(armTotal(opened, opened.periods[1].id, 'N')).toBe(armTotal(opened, opened.periods[0].id, 'N'));
  expect(entry.periods[1].name).toBe('早高峰');
});

/** An entry with a cycle of the user's own, and with flows that its lanes can't give back exactly. */
function stored(): ArchiveEntry {
  const peak: ArchivePeriod = {
    ...newPeriod('早高峰', '07:00', '19:00'),
    ...{ cycleMode: 'custom', cycleBy: 'user', C: 133, algo: 'akcelik', phaseCount: 4 },
    timing: { yellow: 4 },
  };
  const plan = normaliseDesign({ ...spotDefault(), name: '甲', lat: 31.2, lng: 121.5, sub: '城西' });
  // `__migrated` is set because `writePeriods` sets it too; without it, an untouched entry would
  // differ after saving. Some flows are given by movement, as `N.L`, and others for a whole
  // approach, as `E`: both forms must survive.
  return {
    ...{ id: '1', name: '甲', prov: '上海', city: '上海市', sub: '城西', lat: 31.2, lng: 121.5, plan },
    periods: [peak, { ...newPeriod('夜间', '19:00', '07:00'), C: 61 }],
    periodFlow: { 早高峰: { 'N.L': 101, 'N.T': 333, 'N.R': 77, E: 500 }, 夜间: { S: 99 } },
    __migrated: true,
  };
}

test('an entry that is opened and saved is as it was, also under another period name', () => {
  const entry = stored();
  const w = wizardOf(entry, '单点优化');
  expect(designChanged(w, planOf(w))).toBe(false);
  writeInfo(entry, w);
  writePeriods(entry, w);
  expect(entry).toEqual(stored());

  w.periods[0].name = '早峰';
  // The stored period is found by its key, not by its name, and its flows are picked up under the
  // old name before the new one is written.
  writePeriods(entry, w);
  expect(entry.periodFlow).toEqual({ 早峰: stored().periodFlow!.早高峰, 夜间: { S: 99 } });
});

test.each([
  [{ cycleMode: 'custom', cycleBy: 'user', C: 96, algo: 'akcelik' }, '自定义周期 96s'],
  [{ algo: 'akcelik' }, '阿克塞立克'],
  [{}, 'Webster'],
] as const)('a period timed by %j says so', (timing, told) => {
  const entry = stored();
  entry.periods![1] = { ...newPeriod('夜间', '19:00', '07:00'), ...timing };
  const w = wizardOf(entry, '单点优化');
  expect(timedBy(w, w.periods[1])).toBe(told);
});

test('a changed lane changes its approach, and a cycle that the user set stays', () => {
  const entry = stored();
  const w = wizardOf(entry, '单点优化');
  w.design.arms.N.lanes.push({ t: 'right', q: 200, taper: 0 });
  // Flows belong to lanes by their position, so the list grows at the same end as the lanes did.
  inEveryPeriod(w, 'N', (flows) => [...flows, 200]);
  writePeriods(entry, w);
  const { 早高峰: flow } = entry.periodFlow!;
  // The 77 that were stored for the right turn and the 200 of the new lane make 277.
  expect(flow).toMatchObject({ 'N.R': 277, 'S.T': 265 });
  // The east was stored as one number. It may be split by movement now, but rounding must not
  // change its sum.
  expect(['E.L', 'E.T', 'E.R'].reduce((sum, key) => sum + Number(flow[key]), 0)).toBe(500);
  expect(entry.periods![0]).toMatchObject({
    C: 133,
    cycleBy: 'user',
    algo: 'akcelik',
    timing: { yellow: 4 },
  });
  expect(designChanged(w, planOf(w))).toBe(true);
});

test('what has changed elsewhere while the wizard was open stays, but for what the user has changed in it', () => {
  const entry = stored();
  const w = wizardOf(entry, '单点优化');
  w.design.arms.S.lanes.push({ t: 'right', q: 200, taper: 0 });
  inEveryPeriod(w, 'S', (flows) => [...flows, 200]);
  w.group = '自定义分组';
  w.type = w.design.type = 'ring';

  const lanes = entry.plan!.arms.N.lanes.length;
  editCommon(entry, () => {
    entry.plan!.arms.N.lanes.push({ t: 'right', q: 0, taper: 0 });
    entry.plan!.arms.S.lanes.splice(0, 1);
    entry.plan!.median = true;
  });
  Object.assign(entry, { name: '乙', lat: 31.3 });
  entry.periodFlow!.夜间 = { S: 99, 'N.R': 55 };
  expect(followEntry(w, entry, '单点优化')).toBe(true);
  // The first call has taken the changes over, so a second one finds nothing new.
  expect(followEntry(w, entry, '单点优化')).toBe(false);
  // `writeInfo` writes the name without comparing it, so 乙 lasts only because `followEntry` has
  // brought it into the wizard. The group is compared with the one at opening, and written as the
  // user changed it.
  writeInfo(entry, w);
  writePeriods(entry, w);

  expect(entry).toMatchObject({
    name: '乙',
    group: '自定义分组',
    lat: 31.3,
    plan: { median: true, type: 'ring' },
  });
  expect(w.lat).toBe(31.3);
  const { N, S } = entry.plan!.arms;
  // The north has the lane that was added elsewhere. In the south the user's own change wins, so
  // the lane removed there is back beside the new one.
  expect([N, S].map((arm) => arm.lanes.length)).toEqual([lanes + 1, lanes + 1]);
  expect(entry.periodFlow!.早高峰).toMatchObject({ 'N.L': 101, 'N.T': 333, 'N.R': 77 });
  expect(entry.periodFlow!.夜间['N.R']).toBe(55);
});

test('roads that are closed and opened again cost no period its traffic, whatever was entered meanwhile', () => {
  const entry = stored();
  entry.plan!.arms.N.lanes[3].t = 'sr';
  const w = wizardOf(entry, '单点优化');
  const fromNorth = () => w.periods.map(({ id }) => armTotal(w, id, 'N'));
  const [peak, night] = fromNorth();
  const { id } = w.periods[0];
  for (const type of ['T_north', 'custom', 'T_west', 'cross'] as const) {
    Object.assign(w, { type });
    takeShape(w);
    const flows = w.periodFlows[id].N;
    if (type.startsWith('T')) w.periodFlows[id] = { ...w.periodFlows[id], N: flows.with(3, flows[3] + 30) };
    // The new period becomes the current one, so the next copy is made from it and not from the
    // first period. Copies made while a road is closed must also inherit what that road took away.
    if (type !== 'cross') addWizPeriod(w);
  }
  // The first period got 30 on both T shapes, 60 together. The first copy was made after the first
  // 30, and the later ones descend from that copy, so all three have 30 more.
  expect(fromNorth()).toEqual([peak + 60, night, ...Array(3).fill(peak + 30)]);
  expect(w.design.arms.N.lanes.map(({ t }) => t)).toEqual(['left', 'straight', 'straight', 'sr']);
});

test('a road that comes back brings the traffic that a period has had, also where that was typed for another one', () => {
  const w = newWizard('上海市', '上海市');
  setWizard(w);
  const draw = (type: typeof w.type) => takeShape(Object.assign(w, { type }));
  draw('ring');
  for (const dir of spotArmsOf('ring')) qv.archWizPeriodArmSet(w.periods[0].id, dir, '200');
  draw('T_north');
  w.curPeriod = w.periods[1].id;
  // The current period is untyped and shows what was typed for the first. Its copy needs the
  // traffic of the closed road as well, or that road would come back without the 200.
  editWizard(wholeDay);
  draw('ring');
  expect(spotArmsOf('ring').map((dir) => armTotal(w, w.curPeriod, dir))).toEqual([200, 200, 200, 200]);
});

test('a road that goes takes no more from a shared lane than was entered for it', () => {
  const entry = stored();
  entry.plan!.arms.N.lanes = [
    { t: 'left', q: 0 },
    { t: 'sr', q: 0 },
  ];
  entry.periodFlow!.早高峰 = { 'N.L': 50, 'N.T': 300, 'N.R': 80 };
  const w = wizardOf(entry, '单点优化');
  w.type = 'T_east';
  takeShape(w);
  // The shared lane carried 300 + 80 = 380. Just the 80 entered for the right turn go with the
  // road, not a usual share of the lane.
  expect(w.periodFlows[w.periods[0].id].N).toEqual([50, 300]);
  writePeriods(entry, w);
  expect(entry.periodFlow!.早高峰).toMatchObject({ 'N.L': 50, 'N.T': 300, 'N.R': 0 });
});

test('a lane to which a closed road has moved traffic owes none when the road comes back', () => {
  const entry = stored();
  entry.plan!.arms.N.lanes = [
    { t: 'lr', q: 0 },
    { t: 'sr', q: 0 },
  ];
  entry.periodFlow!.早高峰 = { 'N.L': 0, 'N.T': 0, 'N.R': 190 };
  const w = wizardOf(entry, '单点优化');
  const { id } = w.periods[0];
  const draw = (type: typeof w.type) => {
    Object.assign(w, { type });
    takeShape(w);
    return w.periodFlows[id].N;
  };
  expect(draw('T_north')).toEqual([0, 190]);
  w.periodFlows[id] = { ...w.periodFlows[id], N: [0, 20] };
  // The closed road had moved the 190 into the second lane, but 20 are left there by now. No more
  // than these can go back, and the second lane ends at 0 instead of below it.
  expect(draw('cross')).toEqual([20, 0]);
});

test('a period that fills a gap of a T junction has the traffic of its model also for the road that may come back', () => {
  const entry = stored();
  Object.assign(entry.periodFlow!.早高峰, { 'W.L': 11, 'W.T': 222, 'W.R': 33 });
  entry.periods!.pop();
  const w = wizardOf(entry, '单点优化');
  w.type = 'T_east';
  takeShape(w);
  expect(fillGaps(w, w.periods[0], coverageOf(w.periods))).toBeGreaterThan(0);
  // A period that fills a gap is not in the entry yet. Its flows for the missing west come from
  // the `origin` that was cloned with its model.
  writePeriods(entry, w);
  const flows = entry.periods!.map(({ name }) => entry.periodFlow![name]['W.T']);
  expect(flows).toEqual(flows.map(() => 222));
});

test('a lane that is given another type by mistake, and its own again, costs no other period its traffic', () => {
  const entry = stored();
  const own = ['left', 'straight', 'sr'] as const;
  const flows = { 'N.L': 81, 'N.T': 300, 'N.R': 40 };
  entry.plan!.arms.N.lanes = own.map((t) => ({ t, q: 0 }));
  entry.periodFlow!.夜间 = flows;
  const w = wizardOf(entry, '单点优化');
  setWizard(w);
  // Every lane becomes a right turn for a moment and then gets its own type back. The counts of 夜间
  // must come through exactly, though nobody edited that period.
  for (const [i, type] of own.entries()) for (const t of ['right', type]) qv.archWizLaneSet('N', i, 't', t);
  writePeriods(entry, w);
  expect(entry.periodFlow!.夜间).toMatchObject(flows);
});

test('the approaches behind one that is deleted keep their flows', () => {
  const lanes = (['left', 'straight', 'right'] as const).map((t) => ({ t, q: 0, taper: 0 }));
  const carms = [0, 90, 180].map((ang) => ({ name: `${ang}°`, ang, crossLen: 20, lanes }));
  const entry = stored();
  entry.plan = normaliseDesign({ ...entry.plan!, type: 'custom', carms: structuredClone(carms) });
  entry.periodFlow = { 早高峰: { 'c0.T': 100, 'c1.T': 200, 'c2.T': 300 }, 夜间: { 'c2.T': 30 } };
  const w = wizardOf(entry, '单点优化');
  setWizard(w);
  // Custom approaches are known by their position, so the flows of `c1` and `c2` have to move to
  // `c0` and `c1`. The following call must not bring the deleted approach back from the entry,
  // which still has it.
  qv.archWizArmDel('c0');
  followEntry(w, entry, '单点优化');
  writePeriods(entry, w);
  expect(entry.plan.carms!.map(({ name }) => name)).toEqual(['90°', '180°']);
  expect(entry.periodFlow).toMatchObject({ 早高峰: { 'c0.T': 200, 'c1.T': 300 }, 夜间: { 'c1.T': 30 } });

  // Where others have gone elsewhere meanwhile, an untouched wizard goes along, and one with changes is not saved.
  const [idle, edited] = [wizardOf(entry, '单点优化'), wizardOf(entry, '单点优化')];
  edited.design.carms![1].lanes.pop();
  const elsewhere = structuredClone(entry.plan);
  removeApproach(elsewhere, 'c0');
  takeLanes(entry, elsewhere);
  for (const open of [idle, edited]) followEntry(open, entry, '单点优化');
  // The untouched wizard can take over the removal. The other has a changed lane of its own in the
  // approaches that were renumbered, so it counts as parted.
  expect([idle, edited].map((open) => haveParted(open, entry))).toEqual([false, true]);
  expect(idle.design.carms!.map(({ name }) => name)).toEqual(['180°']);
  expect(armTotal(idle, idle.periods[0].id, 'c0')).toBe(300);
});

test('a marker goes to the place that its entry has got meanwhile, unless the user has moved it', () => {
  const entry = stored();
  const [untouched, moved] = [wizardOf(entry, '单点优化'), wizardOf(entry, '单点优化')];
  placeRoughly(untouched, [32, 120]);
  // Plain coordinates stand for a marker that the user has moved, unlike those given by
  // `placeRoughly`.
  Object.assign(moved, { lat: 32.1, lng: 120.1 });
  Object.assign(entry, { lat: 32.5, lng: 120.5 });
  for (const w of [untouched, moved]) followEntry(w, entry, '单点优化');
  expect([untouched, moved].map(knownPlaceOf)).toEqual([
    [32.5, 120.5],
    [32.1, 120.1],
  ]);
});

test('totals, references and names', () => {
  const lanes = (['left', 'straight', 'right'] as const).map((t) => ({ t, q: 0 }));
  expect(spreadTotal(lanes, [0, 0, 0], 1000)).toEqual([250, 600, 150]);
  // Each share of 33.3 is rounded to 33, and the missing 1 goes to the first lane.
  expect(spreadTotal(lanes, [1, 1, 1], 100)).toEqual([34, 33, 33]);
  expect(spreadTotal(lanes, [1, 1, 1], -50)).toEqual([0, 0, 0]);
  const two = [lanes[0], lanes[1], lanes[1], lanes[2]];
  // The closed left lane weighs nothing, so the others share 100 by 0.6, 0.6 and 0.15: 44, 44 and
  // 11. The 1 that is missing goes to the first lane that is open, not to the closed one before
  // it.
  expect(spreadTotal(two, [0, 0, 0, 0], 100, ({ t }) => t === 'left')).toEqual([0, 45, 44, 11]);
  const from = Array.from({ length: 10 }, (_, i) => i + 1);
  // The list names the old places that remain, here 1 to 10. What stood at 0 is dropped, the rest
  // move down by one, `c10` is read as ten, and a compass approach keeps its key.
  expect(renumberKeys({ c0: 1, 'c1.L': 2, c10: 3, c_2: 5, N: 4 }, from)).toEqual({
    'c0.L': 2,
    c9: 3,
    c_1: 5,
    N: 4,
  });
  expect(freeName('甲', new Set(['甲', '甲（2）']))).toBe('甲（3）');
});
