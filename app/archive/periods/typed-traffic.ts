/** Of the traffic that is typed for a junction, what was typed last counts: that of its periods, or of its own design. */

import { formerRef } from '../../core/junction/approaches.ts';
import { ADDED_LANE_FLOW, armRefs, spotArmRef, spotDefault } from '../../core/junction/design.ts';
import { leadOn } from '../../core/junction/open-turns.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import type { ArchiveEntry, ArchivePeriod, TypedTraffic } from '../../core/model/archive.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, Compass, SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { countsOn, dayRank, hoursOf, qvSchemeWinKey } from '../schemes/windows.ts';
import { archiveArmRefs, archPeriodArmList, hasLanes } from './approaches.ts';
import { archArmMoveOf, archPeriodArmFlow, archPeriodHasFlow, MOVEMENTS, movesOf } from './flows.ts';
import { archPeriodPlanOf, planOfPeriod } from './period-plan.ts';

type Flowing = Pick<ArchiveEntry, 'plan' | 'periods' | 'periodFlow' | 'schemes'>;

const flowsOf = (plan: SpotDesign, ref: ArmRef): number[] =>
  (spotArmRef(plan, ref)?.lanes ?? []).map(({ q }) => num(q));
const totalOf = (plan: SpotDesign, ref: ArmRef): number => sum(flowsOf(plan, ref));

/** What comes from each approach. */
type Totals = [ArmRef, number][];

const totalsOf = (entry: Flowing, period: ArchivePeriod): Totals =>
  archiveArmRefs(entry).map(({ ref }) => [ref, archPeriodArmFlow(entry, period, ref)]);

const ADDED = Object.values(ADDED_LANE_FLOW);

/** Whether lanes were only added or taken away: nobody has typed the flow with which a new one begins. */
function areKept(flows: readonly number[], former: readonly number[]): boolean {
  const isFewer = flows.length < former.length;
  const [fewer, more] = isFewer ? [flows, former] : [former, flows];
  let found = 0;
  const others = more.filter((flow) => {
    const isFound = flow === fewer[found];
    if (isFound) found++;
    return !isFound;
  });
  return found === fewer.length && (isFewer || others.every((flow) => ADDED.includes(flow)));
}

const lanesWith = (left: number, straight: number, right: number): SpotLane[] => [
  { t: 'left', q: left },
  { t: 'straight', q: straight },
  { t: 'right', q: right },
];
/** What approaches begin with: those of a new design, of one that is given a shape, and of a custom junction. */
const NEW = spotDefault();
const SHAPED = lanesWith(200, 480, 120);
const DRAWN = lanesWith(200, 200, 200);

/** Whether lanes have what they began with: it loses some with a road, and is spread over lanes that are added. */
function areBegun(lanes: readonly SpotLane[], begun: readonly SpotLane[]): boolean {
  const [flows, former] = [lanes, begun].map((own) => own.map(({ q }) => num(q)));
  if (areKept(flows.filter(Boolean), former)) return true;
  const [moves, whole] = [lanes, begun].map(movesOf);
  return MOVEMENTS.every((m) => !moves[m] || moves[m] === whole[m]);
}

/** Whether a design has the flows with which its shape begins: nobody has typed them. */
export function isNew(plan: SpotDesign): boolean {
  const { type } = plan;
  const approaches = armRefs(plan).map((ref) => ({ ref, lanes: spotArmRef(plan, ref)?.lanes ?? [] }));
  if (type === 'custom') return approaches.every(({ lanes }) => areBegun(lanes, DRAWN));
  const others = approaches.filter(({ ref, lanes }) => !areBegun(lanes, NEW.arms[ref as Compass].lanes));
  // One round figure typed for each approach may be among these, but brings no 480 beside another lane.
  const has480 = others.some(({ lanes }) => lanes.length > 1 && movesOf(lanes).T >= 480);
  const areShaped = others.every(({ ref, lanes }) => areBegun(lanes, leadOn(type, ref as Compass, SHAPED)));
  return !others.length || (has480 && areShaped);
}

interface Typed {
  period: ArchivePeriod;
  totals: Totals;
}

/** Whether anybody has typed the traffic of the junction's own design. */
const isToldIn = ({ plan }: Flowing): boolean => !!plan && !isNew(plan);

/** What comes in the periods of the day, as far as anybody has typed it. Those without flows have the design's. */
function typedIn(entry: Flowing, isTold = isToldIn(entry)): Typed[] {
  const untyped = isTold || !entry.plan ? [NEW] : [NEW, entry.plan];
  return (entry.periods ?? [])
    .filter((period) => isTold || archPeriodHasFlow(entry, period))
    .map((period) => ({ period, totals: totalsOf(entry, period) }))
    .filter(({ totals }) =>
      untyped.every((design) => totals.some(([ref, total]) => total !== totalOf(design, ref))),
    );
}

/** The hours and days of a period, however they are written. */
const timeOf = (period: ArchivePeriod): string =>
  `${hoursOf(period)} ${qvSchemeWinKey({ ...period, start: '', end: '' })}`;

/** Of periods for the same hours and days, the one whose traffic counts: that whose plan was issued last. */
export function countedOf(entry: Flowing, period: ArchivePeriod): ArchivePeriod {
  const time = timeOf(period);
  const alike = (entry.periods ?? []).filter((own) => timeOf(own) === time);
  if (alike.length < 2) return period;
  const issuedAt = (own: ArchivePeriod): number => num(planOfPeriod(entry, own)?.issuedAt);
  const typed = typedIn(entry).map(({ period }) => period);
  const known = alike.filter((own) => typed.includes(own) && archPeriodHasFlow(entry, own));
  return known.sort((a, b) => issuedAt(b) - issuedAt(a))[0] ?? period;
}

/** Whether a period holds on others than certain dates. */
export const isUsual = (period: Partial<ArchivePeriod>): boolean => dayRank(period) > 0;

/** The most that comes in a period of the day, of those that `mayCount`. */
function busiest(
  entry: Flowing,
  mayCount: (period: ArchivePeriod) => boolean = () => true,
): Typed | undefined {
  const isTold = isToldIn(entry);
  const isTypedFor = (period: ArchivePeriod): boolean => {
    const design = archPeriodPlanOf(entry, period);
    return !!design && !isNew(design);
  };
  const carried = ({ totals }: Typed): number => sum(totals.map(([, total]) => total));
  return typedIn(entry, isTold)
    .toSorted((a, b) => carried(b) - carried(a))
    .find(
      (own) =>
        carried(own) > 0 &&
        mayCount(own.period) &&
        countedOf(entry, own.period) === own.period &&
        (isTold || isTypedFor(own.period)),
    );
}

/** How much comes from each approach by a junction's design, and in each of its periods, to be compared. */
export function trafficIn(entry: Flowing): string[] {
  const own = entry.plan && armRefs(entry.plan).map((ref) => [ref, totalOf(entry.plan!, ref)]);
  return [own, ...(entry.periods ?? []).map((period) => totalsOf(entry, period))].map((totals) =>
    JSON.stringify(totals),
  );
}

/** Whether anybody has told the lanes or the traffic of a junction. An arterial files it with those of every new design. */
export function isDrawn({ plan, autoFromLine }: ArchiveEntry): boolean {
  const approaches = archPeriodArmList(plan).map(({ ref }) => ({ ref, flows: flowsOf(plan!, ref) }));
  if (!approaches.some(({ flows }) => flows.some(Boolean))) return false;
  return !autoFromLine || approaches.some(({ ref, flows }) => !same(flows, flowsOf(NEW, ref)));
}

/** Whether anybody has entered its traffic: lanes that come or go bring flows with them that nobody has typed. */
export function hasTraffic(entry: ArchiveEntry): boolean {
  const isTold = !entry.autoFromLine || entry.typedLast?.for === 'design';
  return isDrawn(entry) && (isTold || !isNew(entry.plan!));
}

/** Whether a junction's own traffic was typed after that of its usual periods, or of all while one for certain dates counts. */
function isOwnLast({ plan, typedLast }: ArchiveEntry, isOnDates = false): boolean {
  const last = (!isOnDates && typedLast?.usually) || typedLast?.for;
  return last ? last === 'design' : isToldIn({ plan });
}

/** The period whose traffic was typed last, and counts today; nothing where its own design's does, or nobody has entered any. */
export function typedPeriod(entry: ArchiveEntry): ArchivePeriod | undefined {
  const { plan, typedLast } = entry;
  if (!hasLanes(plan)) return undefined;
  const today = () => busiest(entry, (period) => countsOn(period))?.period;
  const isOnDates = !!typedLast?.usually && !isUsual(today() ?? {});
  if (isOwnLast(entry, isOnDates) && hasTraffic(entry)) return undefined;
  // Traffic for certain dates only is better than none.
  const period = today() ?? (hasTraffic(entry) ? undefined : busiest(entry)?.period);
  // Periods without flows take over those of the design.
  return period && archPeriodHasFlow(entry, period) ? period : undefined;
}

export function noteTyped(entry: ArchiveEntry, what: TypedTraffic['for']): void {
  entry.typedLast = { for: what, at: localDateTime(new Date(serviceTime())) };
}

/**
 * Carries out an edit of periods, and notes when it changes how much traffic there is in the busiest, if that is no less than
 * `least`. What is typed for certain dates leaves open who judges on all others.
 */
export function notingPeriods(entry: ArchiveEntry, edit: () => void, least = 0): void {
  const most = () => [isUsual, undefined].map((mayCount) => busiest(entry, mayCount)?.totals);
  const before = most();
  const usually = isOwnLast(entry) ? 'design' : 'periods';
  edit();
  const [isChanged, isChangedOnDates] = most().map(
    (totals, i) => !same(totals, before[i]) && sum((totals ?? []).map(([, total]) => total)) >= least,
  );
  if (isChanged || isChangedOnDates) noteTyped(entry, 'periods');
  if (!isChanged && isChangedOnDates) entry.typedLast!.usually = usually;
}

/**
 * Whether other flows were typed for a design than the `former` one had. Those that came or went with lanes were not, nor
 * what a closed road has changed: `isLeft` tells whether an approach has what there is of its former traffic.
 */
export function isTyped(design: SpotDesign, former: SpotDesign, isLeft: (ref: ArmRef) => boolean): boolean {
  return armRefs(design).some(
    (ref) => !isLeft(ref) && !areKept(flowsOf(design, ref), flowsOf(former, formerRef(former, design, ref))),
  );
}

/** The same of a design whose lanes the entry has by now, with the flows that these had there. */
export const isRetyped = (entry: ArchiveEntry, former: SpotDesign, design: SpotDesign): boolean =>
  isTyped(design, former, (ref) => same(archArmMoveOf({ plan: design }, ref), archArmMoveOf(entry, ref)));

/** A design is about to become the entry's own, which has its lanes by now, with the flows of the `former` one. */
export function noteDesign(entry: ArchiveEntry, former: SpotDesign, design: SpotDesign): void {
  if (isRetyped(entry, former, design)) noteTyped(entry, 'design');
}

/**
 * Gives periods to plans that somebody has typed traffic for and filed. The other hours go by the junction's own design, which
 * judges on while more was typed there.
 */
export function notingPlans(entry: ArchiveEntry, tie: () => void): void {
  const { plan } = entry;
  notingPeriods(entry, tie, plan && !isNew(plan) ? sum(armRefs(plan).map((ref) => totalOf(plan, ref))) : 0);
}
