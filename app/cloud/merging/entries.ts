/**
 * Two versions of an archive entry. What comes of it is sound: times stay with the phases that they were given for, flows
 * with their lanes, and a period that was edited on both sides runs its last plan until somebody saves it, as it does
 * after any edit.
 */
import { archPeriodArmList } from '../../archive/periods/approaches.ts';
import { archPeriodArmMoves, MOVEMENTS } from '../../archive/periods/flows.ts';
import { separatePeriods } from '../../archive/periods/period-edits.ts';
import { planOfPeriod } from '../../archive/periods/period-plan.ts';
import {
  archiveEntryPeriods,
  archivePeriodsDefault,
  archTimingOf,
  newPeriod,
} from '../../archive/periods/periods.ts';
import { settleTimes } from '../../archive/periods/times.ts';
import { isOfPlan, isOwnScheme } from '../../archive/schemes/period-schemes.ts';
import { archManualScheme, archSchemeKey, hasTiming } from '../../archive/schemes/running.ts';
import { settleRivals } from '../../archive/schemes/schemes.ts';
import { qvSchemeWinKey } from '../../archive/schemes/windows.ts';
import { renumberEntry } from '../../archive/sync/approach-numbers.ts';
import { uniteLanes } from '../../archive/sync/design-arrival.ts';
import { tiePlans } from '../../archive/sync/filed-plans.ts';
import { editCommon, editPeriod, followLanes, takeLanes } from '../../archive/sync/period-write-back.ts';
import { renewPlans } from '../../archive/sync/redrawn.ts';
import {
  approachId,
  greensFrom,
  identify,
  LEAST_APPROACHES,
  whyNoApproach,
} from '../../core/junction/approaches.ts';
import { normaliseDesign } from '../../core/junction/design.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow, TimingScheme } from '../../core/model/archive.ts';
import { periodKey, periodsIn, setKey } from '../../core/model/identity.ts';
import { alike } from '../../core/model/same.ts';
import {
  type ArmRef,
  COMPASS,
  type SpotArm,
  type SpotCustomArm,
  type SpotDesign,
  type SpotLane,
} from '../../core/model/spot.ts';
import {
  byTime,
  changedIn,
  chosen,
  type Loose,
  mergeFields,
  pick,
  type Sides,
  sideOf,
  take,
  takeFollowed,
  within,
} from './fields.ts';

type Side = 'mine' | 'theirs';

const LAYOUT = ['type', 'mode', 'arms', 'carms'];
/** Times that somebody gave are those of certain phases, which follow from the lanes. */
const GIVEN_TIMES = [
  'manualC',
  '__manualGreen',
  '__greensProposed',
  '__archCustomPhases',
  'phases',
  'C',
] as const;
const PLACE = ['lat', 'lng', 'roughLL'];
/** The entry, or the arterial, has it. */
const COPIED = ['schemes', 'linePhases', 'lineTimeMap'];

const approaches = (design: SpotDesign | undefined): string[] =>
  archPeriodArmList(design).map(({ ref }) => ref);

/** What phases a design can have. */
const released = (design: SpotDesign): unknown => [
  design.type,
  design.mode,
  archPeriodArmList(design).map(({ arm }) => arm.lanes.map(({ t, ltMode, ltBan }) => [t, ltMode, ltBan])),
];

function mergeLanes(lanes: Sides<SpotLane[]>): SpotLane[] {
  const { base, mine, theirs, prefers, outcome } = lanes;
  const changed = changedIn(lanes);
  if (!changed.mine || !changed.theirs || alike(mine, theirs)) return chosen(lanes);
  const own = uniteLanes(mine, base, theirs);
  const united = prefers === 'mine' ? own : uniteLanes(theirs, base, mine);
  if (!alike(united, theirs)) outcome.kept = true;
  if (!alike(united, own)) outcome.gaveWay = true;
  return united;
}

function mergeArm<T extends SpotArm>(arm: Sides<T | undefined>): T | undefined {
  if (!arm.base || !arm.mine || !arm.theirs) return chosen(arm);
  const sides = arm as Sides<T>;
  const merged = mergeFields(sides, { together: [['name', 'nameAuto']], apart: ['lanes'] });
  return { ...merged, lanes: mergeLanes(within(sides, ({ lanes }) => lanes)) };
}

function mergeArms(merged: SpotDesign, sides: Sides<SpotDesign>): void {
  const arms = COMPASS.map((dir) => [dir, mergeArm(within(sides, (own) => own.arms[dir]))]);
  merged.arms = Object.fromEntries(arms.filter(([, arm]) => arm));
  if (merged.type === 'custom')
    merged.carms = sides.base.carms!.flatMap((_, i) => mergeArm(within(sides, (s) => s.carms?.[i])) ?? []);
  else take(merged, sides[sideOf(within(sides, ({ carms }) => carms))], ['carms']);
}

function mergeDesign(sides: Sides<SpotDesign>): SpotDesign {
  const lanes = changedIn(within(sides, released));
  const times = changedIn(within(sides, (design) => pick(design, GIVEN_TIMES)));
  const isCrossed = (lanes.mine && times.theirs) || (lanes.theirs && times.mine);
  const isOneShape = [sides.mine, sides.theirs].every(({ type }) => type === sides.base.type);
  const byArm = isOneShape && !isCrossed;
  const merged = mergeFields(sides, {
    together: [
      PLACE,
      ...(isCrossed ? [[...LAYOUT, ...GIVEN_TIMES]] : [[...GIVEN_TIMES], ...(byArm ? [] : [LAYOUT])]),
    ],
    apart: byArm ? ['arms', 'carms', ...COPIED] : COPIED,
  });
  if (byArm) mergeArms(merged, sides);
  // One side may have renamed an approach, and the other have set greens.
  const timed = alike(merged.__manualGreen, sides.mine.__manualGreen) ? sides.mine : sides.theirs;
  if (merged.__manualGreen) merged.__manualGreen = greensFrom(timed, merged);
  takeFollowed(merged, sides, ...COPIED.map((name) => [name]));
  return merged;
}

/** A period with its flows and the plan that it runs. */
interface Unit {
  key: string;
  name: string;
  period: ArchivePeriod;
  flows: PeriodFlow | undefined;
  plan: TimingScheme | undefined;
}

/** Somebody has entered its traffic, or it runs. */
const isUsed = ({ flows = {}, plan }: Unit): boolean =>
  Object.keys(flows).length > 0 || (!!plan && hasTiming(plan));

/** The periods of all sides, each by the one that it was in the last version of both, else by that of one side. */
function unitsOf(entries: Sides<ArchiveEntry>): Sides<Map<ArchivePeriod, Unit>> {
  const { base, mine, theirs } = within(entries, ({ periods = [] }) => periods);
  // One that a plan has got is no other of its name.
  const pairs = [...periodsIn(base, mine), ...periodsIn(base, theirs)];
  const former = new Map(pairs.filter(([period, was]) => isOfPlan(period) === isOfPlan(was)));
  // The same on all machines.
  const order = entries.prefers === 'mine' ? [mine, theirs] : [theirs, mine];
  const added = order.map((periods) => periods.filter((period) => !former.has(period)));
  const plans = [entries.mine, entries.theirs].flatMap(({ schemes = [] }) => schemes);
  const filed = new Set(plans.flatMap((plan) => (plan.fromNew ? archSchemeKey(plan) : [])));
  for (const [period, other] of periodsIn(added[0], added[1])) {
    // A plan that somebody has filed on each machine is two, also for the same hours.
    const areTwo = period.id !== other.id && [period, other].every(({ id = '' }) => filed.has(id));
    if (!areTwo) former.set(period, other);
  }
  const unitOf = (entry: ArchiveEntry, period: ArchivePeriod, key: string): Unit => {
    const { name } = period;
    return { key, name, period, flows: entry.periodFlow?.[name], plan: planOfPeriod(entry, period) };
  };
  const units = within(entries, (entry) => {
    const known = (entry.periods ?? []).map((period) => [former.get(period) ?? period, period]);
    return new Map(known.map(([was, period]) => [was, unitOf(entry, period, periodKey(was))]));
  });
  // Nobody has deleted an empty one that has given way to a plan: what was entered for it elsewhere stays.
  const gaveWay = (own: typeof units.mine, was: ArchivePeriod): boolean =>
    !own.has(was) && [...own.values()].some(({ period, name }) => isOfPlan(period) && name === was.name);
  for (const [was, unit] of units.base)
    if (!isUsed(unit) && (gaveWay(units.mine, was) || gaveWay(units.theirs, was))) units.base.delete(was);
  return units;
}

/**
 * Periods take the names that they have got on either side. Of two that have got the same, the one that the `early` side
 * doesn't have is numbered.
 */
function nameUnits(units: readonly Unit[], early: Iterable<Unit>): void {
  const taken = new Set<string>();
  const known = new Set([...early].map(({ key }) => key));
  const isNew = ({ key }: Unit): number => (known.has(key) ? 0 : 1);
  for (const { key, name, period, plan } of units.toSorted((a, b) => isNew(a) - isNew(b))) {
    period.name = freeName(name, taken);
    taken.add(period.name);
    setKey(period, periodKey, key);
    if (plan) plan.name = period.name;
  }
}

const RESULTS = ['optPhases', 'phaseCount', 'outdated'];

/** A period as whoever opens it writes it down: that is no edit. */
function full(period: ArchivePeriod): ArchivePeriod {
  const all = { ...newPeriod(period.name), ...pick(period, Object.keys(period)) };
  settleTimes(all);
  return all;
}

/** What somebody has set for a period. The rest is worked out from it. */
function setOf({ plan }: ArchiveEntry, { period }: Pick<Unit, 'period'>): Loose {
  const { id, name, optPhases, phaseCount, outdated, timing, C, cycleBy, cycleMode, ...set } = full(period);
  const cycle = cycleMode === 'custom' ? { cycleMode, C } : {};
  return { ...set, ...cycle, timing: archTimingOf(period, plan) };
}

const unnamed = ({ period, flows, plan }: Unit): unknown => [
  { ...full(period), id: '', name: '' },
  flows,
  plan && { ...plan, name: '' },
];

const KNOWN_BY = ['id', 'name'];
const HOURS = ['start', 'end', 'days', 'startDate', 'endDate'];
const PHASES = ['phaseMode', 'customPhases'];
const CYCLE = ['cycleMode', 'cycleBy', 'C'];

/** The flows of a period: by movement where one side has them so, though only the lanes of another may tell them. */
function flowsOf(entries: Sides<ArchiveEntry>, units: Sides<Unit>): Sides<PeriodFlow> {
  const maps = within(units, ({ flows = {} }) => flows);
  const keys = [maps.base, maps.mine, maps.theirs].flatMap(Object.keys);
  const byMovement = new Set(keys.filter((key) => key.includes('.')).map((key) => key.split('.')[0]));
  return within(units, ({ period }, side) => {
    const totals = Object.entries(maps[side]).filter(([key]) => !byMovement.has(key.split('.')[0]));
    const moves = [...byMovement].flatMap((ref) => {
      const own = archPeriodArmMoves(entries[side], period, ref as ArmRef);
      return MOVEMENTS.map((m) => [`${ref}.${m}`, own[m]]);
    });
    return Object.fromEntries([...totals, ...moves]);
  });
}

/** Both sides have set something for a period: the other's changes are made once more where one side has it. */
function mergeUnit(entries: Sides<ArchiveEntry>, units: Sides<Unit>): Unit {
  const entry = entries[entries.prefers];
  const unit = units[entries.prefers];
  const periods = within(units, ({ period }) => full(period));
  const apart = [...KNOWN_BY, 'timing', ...RESULTS];
  const set = mergeFields(periods, { together: [HOURS, PHASES, CYCLE], apart });
  take(set, unit.period, KNOWN_BY);
  set.timing = mergeFields(within(units, ({ period }, side) => archTimingOf(period, entries[side].plan)));
  const stated = flowsOf(entries, units);
  const flows = mergeFields(stated);
  const isSame =
    alike(setOf(entry, { ...unit, period: set }), setOf(entry, unit)) &&
    alike(flows, stated[entries.prefers]);
  if (isSame) return unit;
  editPeriod(entry, unit.period, () => {
    take(
      unit.period,
      set,
      Object.keys({ ...unit.period, ...set }).filter((name) => !RESULTS.includes(name)),
    );
    entry.periodFlow = { ...entry.periodFlow, [unit.period.name]: flows };
  });
  return { ...unit, flows };
}

/**
 * Which of both sides' items stay, by what they are known by: those of one side, and what the other has added. One that is
 * gone on one side comes back where the other has changed its `content`.
 */
function both<K, T>(
  sides: Sides<ReadonlyMap<K, T>>,
  merge: (item: Sides<T>) => [T, Side],
  content: (item: T) => unknown = (item) => item,
): [T, Side][] {
  const order = sides.prefers === 'mine' ? [sides.mine, sides.theirs] : [sides.theirs, sides.mine];
  const keys = new Set(order.flatMap((items) => [...items.keys()]));
  return [...keys].flatMap((key): [T, Side][] => {
    const item = within(sides, (items) => items.get(key));
    if (item.base && item.mine && item.theirs) return [merge(item as Sides<T>)];
    const side = sideOf(within(item, (own) => own && content(own)));
    return item[side] ? [[item[side], side]] : [];
  });
}

/**
 * Custom approaches that have come or gone on one side do so on both, with all that is kept by their numbers: then the entries
 * are merged as others are.
 */
function uniteApproaches(entries: Sides<ArchiveEntry>): void {
  const { base, mine, theirs } = within(entries, ({ plan }) => plan);
  const plans = [base, mine, theirs];
  if (!plans.every((plan) => plan?.type === 'custom')) return;
  const idsOf = (plan: SpotDesign | undefined) => approaches(plan).map((ref) => approachId(plan!, ref));
  if (plans.every((plan) => alike(idsOf(plan), idsOf(base)))) return;
  for (const plan of plans) identify(plan!);
  const arms = within(entries, ({ plan }) => new Map(plan!.carms!.map((arm) => [arm.id, arm])));
  const list: SpotCustomArm[] = [];
  for (const [arm] of both(arms, (arm) => [arm.base, 'theirs'])) {
    // Both have added one there: the later side's comes first.
    const isSpare = ![arms.base, arms[entries.prefers]].some((known) => known.has(arm.id));
    if (!isSpare || !whyNoApproach({ carms: list }, arm.ang)) list.push(arm);
  }
  // Each has deleted those that the other has left: then all that was entered comes from one side.
  if (list.length < LEAST_APPROACHES) return;
  for (const side of ['base', 'mine', 'theirs'] as const) {
    const { plan } = entries[side];
    const former = { ...plan! };
    editCommon(entries[side], () => {
      plan!.carms = list.map((arm) => arms[side].get(arm.id) ?? structuredClone(arm));
    });
    renumberEntry(entries[side], former);
  }
}

/** A road that one side has closed or opened is so on both, and what was entered for the others stays. Tells if there is one. */
function uniteRoads(entries: Sides<ArchiveEntry>): boolean {
  const types = within(entries, ({ plan }) => plan?.type);
  const changed = changedIn(types);
  const isDrawn = [types.base, types.mine, types.theirs].some((type) => !type || type === 'custom');
  if (isDrawn || changed.mine === changed.theirs) return false;
  if (changed.mine) entries.outcome.kept = true;
  const type = changed.mine ? types.mine! : types.theirs!;
  for (const entry of [entries.base, entries.mine, entries.theirs])
    if (entry.plan!.type !== type) takeLanes(entry, { ...entry.plan!, type });
  return true;
}

/** Plans of the junction's own that release no longer what there is. All machines find the same. */
function fitPlans(entry: ArchiveEntry): void {
  const times = new Map(entry.schemes?.map((plan) => [plan, plan.planUpdatedAt]));
  renewPlans(entry);
  for (const [plan, at] of times) if (plan.planUpdatedAt !== at) plan.planUpdatedAt = at;
}

/** The plans of an entry that belong to none of its periods, by what tells them apart on all machines. */
function otherPlans(entry: ArchiveEntry): Map<string, TimingScheme> {
  const own = new Set(entry.periods?.map((period) => planOfPeriod(entry, period)));
  // Each machine has given the junction the one that it begins with, and that of its own design.
  const keyOf = (s: TimingScheme) =>
    s.fromTemplate || isOwnScheme(s) ? `|${s.name}|${s.start}|${s.end}` : archSchemeKey(s);
  return new Map((entry.schemes ?? []).filter((s) => !own.has(s)).map((s) => [keyOf(s), s]));
}

/** Which of several plans for the same hours is in force follows from when they were issued. */
const issued = ({ active, linePhases, ...plan }: TimingScheme): unknown => ({
  ...plan,
  linePhases: linePhases && { ...linePhases, solutionAt: '' },
});

/** An arterial's plans bear its name, and follow when it is renamed. */
const timingOf = (plan: TimingScheme): unknown =>
  plan.fromLine ? [plan.C, plan.linePhases?.offset, plan.linePhases?.phases] : issued(plan);

/** Both sides have issued an arterial anew for the same hours: the last takes the other's place, as on one machine. */
function dropReissued(entry: ArchiveEntry): void {
  const { schemes = [] } = entry;
  const successorOf = (plan: TimingScheme): TimingScheme | undefined =>
    schemes.find(
      (other) =>
        [plan, other].every(({ source }) => source === 'arterial') &&
        other.fromLine === plan.fromLine &&
        qvSchemeWinKey(other) === qvSchemeWinKey(plan) &&
        (other.issuedAt ?? 0) > (plan.issuedAt ?? 0),
    );
  const pinned = archManualScheme(entry);
  const next = pinned && successorOf(pinned);
  if (next) entry.manualScheme = { ...entry.manualScheme!, key: archSchemeKey(next), name: next.name ?? '' };
  entry.schemes = schemes.filter((plan) => !successorOf(plan));
}

const DAY = ['periods', 'periodFlow', 'schemes'];

function mergeDay(entries: Sides<ArchiveEntry>, merged: ArchiveEntry): void {
  const changed = changedIn(within(entries, (entry) => pick(entry, DAY)));
  if (!changed.mine || !changed.theirs) {
    const side = sideOf(within(entries, (entry) => pick(entry, DAY)));
    take(merged, entries[side], DAY);
    for (const period of merged.periods ?? []) followLanes(entries[side], merged, period);
    return;
  }
  const units = unitsOf(entries);
  let periods = both(units, (unit) => {
    const name = chosen(within(unit, (own) => own.name));
    const set = changedIn(within(unit, (own, side) => [setOf(entries[side], own), own.flows ?? {}]));
    if (set.mine && set.theirs) return [{ ...mergeUnit(entries, unit), name }, entries.prefers];
    if (set.mine) entries.outcome.kept = true;
    const side = set.mine ? 'mine' : set.theirs ? 'theirs' : sideOf(within(unit, unnamed));
    return [{ ...unit[side], name }, side];
  });
  // An empty one gives way to that of a plan, as it does on one machine.
  const taken = new Set(periods.flatMap(([{ period, name }]) => (isOfPlan(period) ? name : [])));
  periods = periods.filter(([unit]) => isUsed(unit) || isOfPlan(unit.period) || !taken.has(unit.name));
  // Each has deleted those that the other has left.
  const isEmptied = !periods.length && [units.mine, units.theirs].every(({ size }) => size);
  if (isEmptied) periods = [...units[entries.prefers].values()].map((unit) => [unit, entries.prefers]);
  const others = both(
    within(entries, otherPlans),
    (plan) => {
      const side = sideOf(within(plan, issued));
      return [plan[side], side];
    },
    timingOf,
  );
  for (const [{ period }, side] of periods) followLanes(entries[side], merged, period);
  nameUnits(
    periods.map(([unit]) => unit),
    units[entries.prefers === 'mine' ? 'theirs' : 'mine'].values(),
  );
  merged.periods = periods.map(([{ period }]) => period);
  if ([entries.base, entries.mine, entries.theirs].some(({ periodFlow }) => periodFlow))
    merged.periodFlow = Object.fromEntries(
      periods.flatMap(([{ period, flows }]) => (flows ? [[period.name, flows]] : [])),
    );
  const own = periods.flatMap(([{ plan }]) => plan ?? []);
  const plans = [...others.map(([plan]) => plan), ...own];
  // In the order in which the later side has them, and then what is new there.
  const order = (entries[entries.prefers].schemes ?? []).map(archSchemeKey);
  const placeOf = (plan: TimingScheme): number =>
    order.includes(archSchemeKey(plan)) ? order.indexOf(archSchemeKey(plan)) : order.length;
  plans.sort((a, b) => placeOf(a) - placeOf(b));
  const schemes = [...new Map(plans.map((plan) => [archSchemeKey(plan), plan])).values()];
  // The one that a junction is given to begin with is for those that have no other, unless somebody has timed it.
  const isCommon = [entries.mine, entries.theirs].every((e) => e.schemes?.some((plan) => plan.fromTemplate));
  const isGiven = (plan: TimingScheme) =>
    plan.fromTemplate && !isCommon && !plan.snapshot && !own.includes(plan);
  merged.schemes = schemes.every(isGiven) ? schemes : schemes.filter((plan) => !isGiven(plan));
  dropReissued(merged);
  settleRivals(merged.schemes);
}

/** Flows go by their approaches: where one side has others, all that was entered comes from one. */
const enteredIn = (entry: ArchiveEntry): unknown => {
  const { plan, periods, periodFlow } = entry;
  const lanes = archPeriodArmList(plan).map(({ ref, arm: { crossLen, lanes } }) => [ref, crossLen, lanes]);
  const { arms, carms, schemes, linePhases, lineTimeMap, ...design } = plan ?? ({} as Partial<SpotDesign>);
  return [design, lanes, periods?.map((period) => [period.name, setOf(entry, { period })]), periodFlow];
};

const FIGURES = ['C', 'delay', 'los', 'planSig'];

/** As whoever opens it writes it down: that is no edit. */
const fullDesign = (plan: SpotDesign): SpotDesign => normaliseDesign(structuredClone(plan));

const USUAL = archivePeriodsDefault().map(periodKey);

/**
 * An entry as whoever opens its periods writes it down. Where one side has got the `usual` ones since, the others have them
 * too, beside those of the plans that somebody has filed there.
 */
function comparable({ plan, ...rest }: ArchiveEntry, hasPeriods: boolean, usual: boolean): ArchiveEntry {
  const entry: ArchiveEntry = { ...structuredClone(rest), ...(plan && { plan: fullDesign(plan) }) };
  if (hasPeriods) tiePlans(entry);
  const { periods: own = [] } = entry;
  if (usual && own.every(isOfPlan)) {
    const names = own.map(({ name }) => name.trim());
    const others = archiveEntryPeriods(Object.assign(entry, { periods: [] }));
    entry.periods = [...own, ...others.filter(({ name }) => !names.includes(name))];
  }
  separatePeriods(entry);
  return entry;
}

/** A design that one side has stays as it is stored there. */
function asStored(design: SpotDesign, { mine, theirs, prefers }: Sides<ArchiveEntry>): SpotDesign {
  const stored = (prefers === 'mine' ? [mine, theirs] : [theirs, mine]).flatMap(({ plan }) => plan ?? []);
  return stored.find((plan) => alike(fullDesign(plan), design)) ?? design;
}

/** Where both sides have got the timing of another arterial, that of the plan issued last counts. */
function byIssue(sides: Sides<ArchiveEntry>): Sides<ArchiveEntry> {
  if (sides.mine.linePhases?.line === sides.theirs.linePhases?.line) return sides;
  const [mine, theirs] = [sides.mine, sides.theirs].map(({ linePhases, schemes = [] }) =>
    Math.max(0, ...schemes.map((s) => (s.fromLine && s.fromLine === linePhases?.line && s.issuedAt) || 0)),
  );
  return mine && theirs && mine !== theirs ? { ...sides, prefers: mine > theirs ? 'mine' : 'theirs' } : sides;
}

export function mergeEntry(versions: Sides<ArchiveEntry>): ArchiveEntry {
  const hasUsual = ({ periods = [] }: ArchiveEntry): boolean =>
    periods.some((period) => USUAL.includes(periodKey(period)));
  const usual = !hasUsual(versions.base) && [versions.mine, versions.theirs].some(hasUsual);
  const hasPeriods = [versions.base, versions.mine, versions.theirs].some(({ periods }) => periods?.length);
  const sides = within(versions, (entry) => comparable(entry, hasPeriods, usual));
  const isRedrawn = uniteRoads(sides);
  uniteApproaches(sides);
  const merged = mergeFields(sides, {
    together: [
      ['lat', 'lng'],
      ['prov', 'city', 'sub', '__geoFixed', '__geoFixSkip'],
      ['__shared', '__shareBy', '__shareAt'],
      ['phaseMode', 'customPhases', 'timing', '__migrated'],
    ],
    apart: ['plan', ...DAY, ...FIGURES, 'linePhases', 'savedAt', 'createdAt', 'tplSeeded', 'typedLast'],
  });
  takeFollowed(
    merged,
    byTime(sides, ({ typedLast }) => typedLast?.at),
    ['typedLast'],
  );
  takeFollowed(merged, sides, FIGURES, ['savedAt'], ['createdAt'], ['tplSeeded']);
  const plans = within(sides, ({ plan }) => plan);
  const { base, mine, theirs } = within(plans, approaches);
  if (plans.base && plans.mine && plans.theirs && alike(mine, base) && alike(theirs, base)) {
    merged.plan = mergeDesign(plans as Sides<SpotDesign>);
    mergeDay(sides, merged);
    if (isRedrawn) fitPlans(merged);
  } else take(merged, sides[sideOf(within(sides, enteredIn))], ['plan', ...DAY, ...FIGURES]);
  if (merged.plan) merged.plan = asStored(merged.plan, versions);
  // A junction that one side has taken out of its arterial doesn't come back because that was renamed on the other.
  const isReleased = !sides.mine.linePhases || !sides.theirs.linePhases;
  const names = isReleased ? { line: '', lineName: '' } : {};
  const timed = ({ linePhases }: ArchiveEntry): unknown =>
    linePhases && { ...linePhases, solutionAt: '', ...names };
  // All junctions of an arterial run what it was given last, whichever of them was edited since.
  const solved = byIssue(byTime(sides, ({ linePhases }) => linePhases?.solutionAt));
  const sent = sides[sideOf(within(solved, timed))];
  take(merged, sent, ['linePhases']);
  if (merged.plan) {
    // Adopted times are those that the arterial has sent, and go with it.
    const hasLeft = !!sides.base.linePhases && !sent.linePhases;
    const isIts = !!merged.plan.lineTimeMap && (hasLeft || !!sent.plan?.lineTimeMap);
    take(merged.plan, sent.plan ?? {}, ['linePhases', ...(isIts ? ['lineTimeMap'] : [])]);
  }
  if (!archManualScheme(merged)) delete merged.manualScheme;
  return merged;
}
