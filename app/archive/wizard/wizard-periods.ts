/** Periods and lane flows while they are being entered, and what the solver makes of them. */

import { copyLost } from '../../core/junction/closed-roads.ts';
import { spotArmRef } from '../../core/junction/design.ts';
import { whyUnfit } from '../../core/junction/phases-fit.ts';
import { spotCtrlAlgoName } from '../../core/junction/solver-notes.ts';
import { isProposed, PROPOSED, solveAsSet } from '../../core/junction/suggested-greens.ts';
import { freeName } from '../../core/kit/texts.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { clamp, num, sum } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, LaneType, SpotDesign, SpotLane, SpotSolveResult } from '../../core/model/spot.ts';
import { archPeriodArmList, keptApproaches, workingCopy } from '../periods/approaches.ts';
import type { ArchWizCoverage } from '../periods/coverage.ts';
import { archNormPhaseList, type PhaseRow } from '../periods/period-phases.ts';
import { designOfPeriod, phasesOfPeriod } from '../periods/period-plan.ts';
import { newPeriod, phaseSeconds } from '../periods/periods.ts';
import { timesProblem } from '../periods/times.ts';
import { isNew } from '../periods/typed-traffic.ts';
import {
  type ArchWizPeriod,
  type ArchWizState,
  type ArmLaneFlows,
  archWizPeriodSeq,
  lanesOf,
  newWizPeriod,
} from './wizard-state.ts';

export const periodById = (w: ArchWizState, id: string | null): ArchWizPeriod | undefined =>
  w.periods.find((p) => p.id === id);
export const currentPeriod = (w: ArchWizState): ArchWizPeriod => periodById(w, w.curPeriod) ?? w.periods[0];

/** Stands beside the periods for the flows that the lanes have themselves. */
export const OWN = '';

export const isUntyped = (w: ArchWizState, id: string): boolean => !!w.proposed?.includes(id);
const isPeak = (p?: ArchWizPeriod): boolean => !!p && (p.isPeak || /(^|[^非])高峰/.test(p.name));

/**
 * Whose flows a period has. One that nobody has typed has those of the lanes themselves. For a cross these run at a short cycle,
 * but other shapes begin with more than most of them carry: there, it is no busier than the busiest that somebody has typed, and
 * a peak takes only another peak's traffic over.
 */
function sourceOf(w: ArchWizState, id: string): string {
  if (!isUntyped(w, id)) return id;
  if (w.design.type === 'cross') return OWN;
  const isOfPeak = isPeak(periodById(w, id));
  const [busiest] = w.periods
    .filter((p) => !isUntyped(w, p.id) && (isPeak(p) || !isOfPeak))
    .map((p) => ({ id: p.id, total: periodTotal(w, p.id) }))
    .filter(({ total }) => total > 0)
    .toSorted((a, b) => b.total - a.total);
  return busiest && busiest.total < periodTotal(w, OWN) ? busiest.id : OWN;
}

/** The flow of every lane in a period. What the period doesn't say, the lane itself says. */
export function laneFlows(w: ArchWizState, id: string, ref: ArmRef): number[] {
  const lanes = spotArmRef(w.design, ref)?.lanes ?? [];
  const flows = w.periodFlows[sourceOf(w, id)]?.[ref];
  return lanes.map((lane, i) => num(flows?.[i], num(lane.q)));
}
export const armTotal = (w: ArchWizState, id: string, ref: ArmRef): number => sum(laneFlows(w, id, ref));
export const periodTotal = (w: ArchWizState, id: string): number =>
  sum(archPeriodArmList(w.design).map(({ ref }) => armTotal(w, id, ref)));

/** The design with the flows of a period on its lanes. */
export function designIn(w: ArchWizState, id: string): SpotDesign {
  const design = workingCopy(w.design);
  for (const { ref, arm } of keptApproaches(design)) {
    const flows = laneFlows(w, id, ref);
    arm.lanes.forEach((lane, i) => {
      lane.q = flows[i];
    });
  }
  return design;
}

/** The entry's design with the flows that were stored for a period when the wizard opened; for one that is new, nothing. */
export function designBefore(w: ArchWizState, { id, origin }: ArchWizPeriod): SpotDesign | undefined {
  const { before } = w;
  return (
    before && origin && designIn({ ...w, design: before.design, periodFlows: { [id]: origin.lanes } }, id)
  );
}

/**
 * The design of a period as it is saved, with the settings of the stored one that it was or was copied from. A new junction
 * whose flows are beyond every formula begins with proposed greens.
 */
export function designFor(w: ArchWizState, p: ArchWizPeriod): SpotDesign {
  const like = p.origin?.period ?? newPeriod(p.name);
  const stored = { plan: w.design, periods: [like], schemes: p.origin?.plan ? [p.origin.plan] : [] };
  const { type, arms, carms } = designIn(w, p.id);
  const own = { type, arms, carms, __archCustomPhases: phasesOfPeriod(p) };
  const design: SpotDesign = { ...designOfPeriod(stored, like)!, ...own };
  if (!w.editId && solveAsSet(design).noCalc) design.__greensProposed = true;
  return design;
}

/** Periods whose own phases don't fit the junction any more are timed by their flows. Tells what to say of it. */
export function dropOwnPhases(w: ArchWizState): string {
  const unfit = w.periods.filter((p) => whyUnfit(designIn(w, p.id), phasesOfPeriod(p) ?? []));
  for (const p of unfit) Object.assign(p, { phaseMode: 'auto', customPhases: [] });
  const names = unfit.map(({ name }) => `「${name}」`).join('');
  return names && `时段${names}的自定义相位不适合现在的路口，已改为自动配时`;
}

/** What the flows of a period give, whether or not it has phases of its own. */
export function solvePeriod(w: ArchWizState, period: ArchWizPeriod): SpotSolveResult | null {
  try {
    return solveAsSet(designFor(w, { ...period, phaseMode: 'auto' }));
  } catch {
    return null;
  }
}

/** What the flows of a period give by themselves. */
export function solveInfo(
  w: ArchWizState,
  period: ArchWizPeriod,
): { res: SpotSolveResult | null; phases: SpotSolveResult['phases']; C: number } {
  const res = solvePeriod(w, period);
  return { res, phases: res?.phases ?? [], C: Math.round(res?.Cact || res?.C0 || 0) };
}

interface WizPhases {
  list: PhaseRow[];
  /** Cycle, s. */
  C: number;
  custom: boolean;
  /** The flows are beyond what a cycle can be calculated for, and whether there are proposed greens all the same. */
  beyond?: boolean;
  proposed?: boolean;
}

export function phasesIn(w: ArchWizState, period: ArchWizPeriod): WizPhases {
  const own = phasesOfPeriod(period);
  if (own) {
    const list = archNormPhaseList(own, w.design);
    return { list, C: sum(list.map(({ time }) => time)), custom: true };
  }
  const { res, phases, C } = solveInfo(w, period);
  const list = archNormPhaseList(res?.noCalc ? [] : phases, w.design);
  return {
    list,
    C: C || Math.round(sum(list.map(({ time }) => time))),
    custom: false,
    beyond: !!res?.noCalc,
    proposed: !!res && isProposed(res),
  };
}

/** What the greens of a period come from that has no phases of its own. */
export function timedBy(w: ArchWizState, p: ArchWizPeriod): string {
  const res = solvePeriod(w, p);
  if (res && isProposed(res)) return '建议绿灯';
  return res?.cycSrc === 'manual' ? `自定义周期 ${res.C0}s` : spotCtrlAlgoName(res?.s.algo ?? '');
}

/** Which periods run greens that are only proposed, in words. */
export function proposedNote(w: ArchWizState): string {
  const proposed = w.periods.filter((p) => phasesIn(w, p).proposed);
  const which =
    proposed.length < w.periods.length && `时段${proposed.map(({ name }) => `「${name}」`).join('')}`;
  return proposed.length ? `${which || ''}${PROPOSED}，请增加车道或减少流量` : '';
}

const SHARES: Partial<Record<LaneType, number>> = { left: 0.25, right: 0.15 };

/** Spreads the total of an approach: its lanes keep their proportions, or those that lead somewhere share it as usual. */
export function spreadTotal(
  lanes: readonly SpotLane[],
  flows: readonly number[],
  asked: unknown,
  isClosed: (lane: SpotLane) => boolean = () => false,
): number[] {
  const total = Math.max(0, Math.round(num(asked)));
  const weights =
    sum(flows) > 0 ? flows : lanes.map((lane) => (isClosed(lane) ? 0 : (SHARES[lane.t] ?? 0.6)));
  const spread = weights.map((weight) => Math.round((total * weight) / sum(weights)));
  // Rounding sends nobody towards a road that is missing.
  const first = lanes.findIndex((lane) => !isClosed(lane));
  if (first >= 0) spread[first] = Math.max(0, spread[first] + total - sum(spread));
  return spread;
}

/** Takes the flows that somebody has entered for approaches. */
export function enterFlows(w: ArchWizState, id: string, flows: ArmLaneFlows): void {
  w.periodFlows[id] = { ...w.periodFlows[id], ...lanesOf(designIn(w, id)), ...flows };
  w.proposed = w.proposed?.filter((own) => own !== id);
}

/** Changes the flow lists of an approach in all periods. */
export function inEveryPeriod(
  w: ArchWizState,
  ref: ArmRef,
  change: (flows: number[], period: ArchWizPeriod) => number[],
): void {
  for (const period of w.periods) {
    const flows = change(laneFlows(w, period.id, ref), period);
    w.periodFlows[period.id] = { ...w.periodFlows[period.id], [ref]: flows };
  }
}

/** The names of the periods, but for one. No two may be the same: the archive keeps flows and plans under them. */
export const namesBeside = (w: ArchWizState, id?: string): Set<string> =>
  new Set(w.periods.filter((p) => p.id !== id).map((p) => p.name.trim()));

/** Begins a period with the traffic of another one: also that of approaches which only another shape has, and of closed roads. */
function copyTraffic(w: ArchWizState, from: string, to: string): void {
  w.periodFlows[to] = structuredClone({ ...w.periodFlows[from], ...lanesOf(designIn(w, from)) });
  if (w.roads) copyLost(w.roads, from, to);
  if (isUntyped(w, from)) w.proposed!.push(to);
}

/** Adds a period with the flows of the current one and makes it current. */
export function addWizPeriod(w: ArchWizState, name = '新时段', start = '10:00', end = '16:00'): void {
  const period = newWizPeriod(freeName(name, namesBeside(w)), start, end);
  copyTraffic(w, w.curPeriod, period.id);
  w.periods.push(period);
  w.curPeriod = period.id;
  w.openPeriod = period.id;
}

/** Asks first when the period has flows. False for the last one, which has to stay. */
export function removeWizPeriod(w: ArchWizState, id: string): boolean {
  if (w.periods.length < 2) return false;
  const question = `时段「${periodById(w, id)?.name}」已有流量，确定删除吗？`;
  if (periodTotal(w, id) > 0 && !confirm(question)) return true;
  const left = w.periods.filter((p) => p.id !== id);
  const taken = left
    .filter((p) => sourceOf(w, p.id) === id)
    .map((p) => ({ p, flows: lanesOf(designIn(w, p.id)) }));
  w.periods = left;
  delete w.periodFlows[id];
  if (w.curPeriod === id) w.curPeriod = w.periods[0].id;
  if (w.openPeriod === id) w.openPeriod = w.curPeriod;
  // What others have from it counts as entered for them, unless there is another one to follow.
  for (const { p, flows } of taken.filter((own) => sourceOf(w, own.p.id) === OWN)) enterFlows(w, p.id, flows);
  return true;
}

/**
 * Whether somebody has entered the flows of a period. The wizard itself knows that of new junctions. Of a stored one that is no
 * cross, round figures look like those with which it began: where one period was typed, the others count as well.
 */
function isEnteredFor(w: ArchWizState, id: string): boolean {
  if (!w.editId) return !isUntyped(w, id);
  const ids = w.design.type === 'cross' ? [id] : w.periods.map((period) => period.id);
  return ids.some((own) => !isNew(designIn(w, own)));
}

/** One period for the whole day, with the flows of the current one. Asks first when entered flows go; false for a no. */
export function wholeDay(w: ArchWizState): boolean {
  const flowsOf = (id: string) => archPeriodArmList(w.design).map(({ ref }) => laneFlows(w, id, ref));
  const isLost = ({ id }: ArchWizPeriod) => isEnteredFor(w, id) && !same(flowsOf(id), flowsOf(w.curPeriod));
  const lost = w.periods.filter(isLost).map(({ name }) => `「${name}」`);
  const question = `「全天」只用当前时段「${currentPeriod(w).name}」的流量，时段${lost.join('')}的流量会删除，确定吗？`;
  if (lost.length && !confirm(question)) return false;
  const isEntered = sourceOf(w, w.curPeriod) !== OWN;
  addWizPeriod(w, '全天', '00:00', '23:59');
  const period = currentPeriod(w);
  w.periods = [{ ...period, name: '全天' }];
  w.periodFlows = { [period.id]: w.periodFlows[period.id] };
  if (isEntered) w.proposed = [];
  return true;
}

/** Fills the gaps of the day with copies of a period; tells how many. */
export function fillGaps(w: ArchWizState, reference: ArchWizPeriod, { gaps }: ArchWizCoverage): number {
  // Without dates, what fills the gaps of a holiday would run all year, and before all others.
  const dated = [reference, ...w.periods].find(
    ({ days, startDate, endDate }) => days === 'custom' && (startDate || endDate),
  );
  for (const { key, start, end } of gaps) {
    const id = archWizPeriodSeq();
    const { startDate = '', endDate = '' } = (key === 'custom' && dated) || {};
    w.periods.push({
      ...structuredClone(reference),
      startDate,
      endDate,
      id,
      name: freeName(`补齐·${reference.name} ${start}–${end}`, namesBeside(w)),
      days: key,
      start,
      end: end === '24:00' ? '23:59' : end,
      refFrom: reference.name,
    });
    copyTraffic(w, reference.id, id);
  }
  return gaps.length;
}

/** The phases with which a period of the user's own phases begins. */
export function toCustomPhases(w: ArchWizState, period: ArchWizPeriod): void {
  const solved = phasesIn(w, { ...period, phaseMode: 'auto' }).list;
  period.phaseMode = 'custom';
  if (period.customPhases.length) return;
  period.customPhases = solved.length
    ? solved.map((p) => ({ k: p.k || 'ew_str', ...loneApproach(p), time: phaseSeconds(p.time) }))
    : Object.entries({ ew_str: 30, ew_left: 20, ns_str: 30, ns_left: 20 }).map(([k, time]) => ({ k, time }));
}

/** The first thing that is wrong with the periods' times and dates. */
export function periodProblem(w: ArchWizState): { id: string; text: string } | null {
  for (const period of w.periods) {
    const text = timesProblem(period);
    if (text) return { id: period.id, text };
  }
  return null;
}

export const laneCount = (typed: unknown): number => clamp(Math.round(num(typed) || 3), 1, 8);
