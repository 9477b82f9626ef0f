/**
 * What is done for one period of a junction goes into that period. Only lanes, left turns and the order of release are
 * common: when they change, the other periods keep what they were given, and their schemes run on until each has been
 * saved itself.
 */

import { formerRef } from '../../core/junction/approaches.ts';
import { defaultSatFlow, spotArmRef, spotArmsOf } from '../../core/junction/design.ts';
import { closedTurns, closeRoad, openPhases } from '../../core/junction/open-turns.ts';
import { dropUnfit, whyUnfit } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow, TimingScheme } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import { type ArmRef, COMPASS, type SpotDesign, type SpotSolveResult } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { commonTiming, isRedrawn } from '../periods/common-timing.ts';
import {
  archArmMoveOf,
  archPeriodArmMoves,
  archPeriodFlowMap,
  MOVEMENTS,
  movesOf,
  openMoves,
} from '../periods/flows.ts';
import { type EnteredMoves, lanesWithFlowsOf } from '../periods/lane-flows.ts';
import { outdate } from '../periods/period-edits.ts';
import { designOfPeriod, phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { archTimingOf, archTimingSeed, given, TIMING_KEYS } from '../periods/periods.ts';
import { isTyped, notingPeriods } from '../periods/typed-traffic.ts';
import {
  giveScheme,
  isTimed,
  qvSyncPeriodsToSchemes,
  schemeTiming,
  timePeriod,
  whyUntimed,
} from '../schemes/period-schemes.ts';
import { issueTime, schemeSnapshot } from '../schemes/schemes.ts';
import { renumberEntry } from './approach-numbers.ts';

/** A scheme without a design of its own runs what its period asks for, so it needs one before that changes. */
function holdScheme(entry: ArchiveEntry, period: ArchivePeriod): void {
  const scheme = planOfPeriod(entry, period);
  if (!(num(scheme?.C) > 0) || !scheme || period.outdated || (scheme.snapshot && period.optPhases)) return;
  const design = scheme.snapshot ?? designOfPeriod(entry, period);
  const res = design && solveAsSet(structuredClone(design));
  if (!isTimed(res)) return;
  scheme.snapshot ??= schemeSnapshot(design!);
  period.optPhases ??= res.phases.map(({ name, key, time }) => ({ name, key, time: Math.round(time) }));
}

/** Gives all periods what they have from the entry's own design, before that becomes another one. */
export function holdPeriods(entry: ArchiveEntry): void {
  for (const period of entry.periods ?? []) {
    holdScheme(entry, period);
    archTimingSeed(period, entry.plan);
  }
}

/** Changes one period. Its scheme runs on as it is until the period is saved. */
export function editPeriod(
  entry: ArchiveEntry,
  period: ArchivePeriod,
  change: () => void,
  mayBeTyped = true,
): void {
  const { periodFlow } = entry;
  const former = structuredClone({ period, flows: periodFlow?.[period.name] });
  if (mayBeTyped) notingPeriods(entry, change);
  else change();
  if (same([former.period, former.flows], [period, entry.periodFlow?.[period.name]])) return;
  const flows = { ...periodFlow, ...(former.flows && { [former.period.name]: former.flows }) };
  holdScheme({ ...entry, periodFlow: flows }, former.period);
  outdate(period);
}

/**
 * An entry's lanes are no longer those of `before`. Where a period's timing rests on them, its scheme runs on as it is until
 * the period is saved.
 */
export function followLanes(
  before: ArchiveEntry,
  entry: ArchiveEntry,
  period: ArchivePeriod,
  isOwn = false,
): void {
  const usual = defaultSatFlow(archTimingOf(period, before.plan));
  if (same(commonTiming(before.plan, usual), commonTiming(entry.plan, usual))) return;
  holdScheme(before, period);
  if (isOwn) outdate(period);
  else if (period.optPhases) period.outdated = true;
}

/** Changes what all periods share, while one of them is being worked on or none. */
export function editCommon(entry: ArchiveEntry, change: () => void, own?: ArchivePeriod): void {
  const before = { ...entry, plan: structuredClone(entry.plan) };
  change();
  for (const period of entry.periods ?? []) followLanes(before, entry, period, period === own);
}

/** A junction has lost a road: what its periods were given for the traffic towards that goes too. */
function closePeriods(entry: ArchiveEntry, before: ArchiveEntry): void {
  const { type } = entry.plan!;
  for (const period of entry.periods ?? []) {
    const flows = entry.periodFlow?.[period.name];
    for (const dir of type === 'custom' ? [] : spotArmsOf(type)) {
      const isGiven = ['', '.L', '.T', '.R'].some((end) => given(flows?.[dir + end]));
      if (!flows || !closedTurns(type, dir).length || !isGiven) continue;
      const moves = openMoves(type, dir, archPeriodArmMoves(before, period, dir));
      delete flows[dir];
      for (const m of MOVEMENTS) flows[`${dir}.${m}`] = moves[m];
    }
    const own = period.customPhases;
    if (own?.length && type !== 'custom') period.customPhases = openPhases(type, own);
  }
}

/** Phases of a period's own go when they no longer fit the junction's lanes. Its last scheme runs until the period is saved. */
function dropOutgrown(entry: ArchiveEntry, own?: ArchivePeriod): void {
  for (const period of entry.periods ?? []) {
    const phases = phasesOfPeriod(period);
    const design = phases && designOfPeriod(entry, period);
    if (!design || !whyUnfit(design, phases)) continue;
    period.phaseMode = 'auto';
    delete period.customPhases;
    if (period === own) outdate(period);
    else period.outdated = true;
  }
}

/** The lanes of a design become the entry's. Flows and timing stay, as far as they fit. */
export function takeLanes(entry: ArchiveEntry, design: SpotDesign, own?: ArchivePeriod): void {
  const { type, mode, waitArea, median, chanIsle } = design;
  const before = entry.plan;
  editCommon(
    entry,
    () => {
      entry.plan = {
        ...(before ?? schemeSnapshot(design)),
        schemes: before?.schemes ?? [],
        type,
        mode,
        waitArea,
        median,
        chanIsle,
        ...lanesWithFlowsOf(design, before),
      };
      if (before?.type !== type) closeRoad(entry.plan);
    },
    own,
  );
  if (before && before.type !== type) closePeriods(entry, { ...entry, plan: before });
  if (before) renumberEntry(entry, before);
  if (isRedrawn(before, entry.plan)) dropOutgrown(entry, own);
}

/** The flows of a design by movement, as periods keep them. */
export function qvOptFlowMapOf(design: SpotDesign): PeriodFlow {
  const map: PeriodFlow = {};
  for (const { ref, arm } of archPeriodArmList(design)) {
    const moves = arm.lanes?.length ? movesOf(arm.lanes) : null;
    for (const m of MOVEMENTS) if (moves) map[`${ref}.${m}`] = moves[m];
  }
  return map;
}

/** What a period was given for the road that a T junction lacks: its traffic comes back with it. */
export function restingFlows(flows: PeriodFlow, { type }: SpotDesign): PeriodFlow {
  const lacking = COMPASS.filter((dir) => !spotArmsOf(type).includes(dir));
  return Object.fromEntries(
    Object.entries(flows).filter(([key]) => lacking.some((dir) => key.startsWith(dir))),
  );
}

/** What was entered for the approaches that a design of the period has left alone. */
export function enteredMoves(entry: ArchiveEntry, period: ArchivePeriod, design: SpotDesign): EnteredMoves {
  const opened = designOfPeriod(entry, period);
  return archPeriodArmList(design).flatMap(({ ref, arm }) => {
    const former = entry.plan ? formerRef(entry.plan, design, ref) : ref;
    const shown = opened && spotArmRef(opened, former)?.lanes;
    const isLeft = shown && same(movesOf(shown), movesOf(arm.lanes));
    return isLeft ? [[ref, archPeriodArmMoves(entry, period, former)] as const] : [];
  });
}

function flowsOf(entry: ArchiveEntry, period: ArchivePeriod, design: SpotDesign): PeriodFlow {
  const flows = { ...restingFlows(archPeriodFlowMap(entry, period), design), ...qvOptFlowMapOf(design) };
  for (const [ref, moves] of enteredMoves(entry, period, design))
    for (const m of MOVEMENTS) flows[`${ref}.${m}`] = moves[m];
  return flows;
}

/** Gives a period all that a design is timed by, but for its traffic. */
export function takeSettings(period: ArchivePeriod, design: SpotDesign): void {
  period.timing = { ...period.timing };
  for (const key of TIMING_KEYS) period.timing[key] = num(design[key], period.timing[key]);
  const algo = design.algo || period.algo || 'webster';
  period.algo = algo === 'shortest' ? 'min' : algo;
  const C = Math.max(0, Math.round(num(design.manualC)));
  Object.assign(period, C ? { cycleMode: 'custom', cycleBy: 'user', C } : { cycleMode: 'auto', C: '' });
  const own = design.__archCustomPhases;
  if (!own?.length) period.phaseMode = 'auto';
  else if (!same(own, phasesOfPeriod(period)))
    Object.assign(period, { phaseMode: 'custom', customPhases: structuredClone(own) });
}

/**
 * The one way from a design into a period, which was `opened` as another one. Everything that was entered is kept; where it
 * can't be timed, the period's last scheme runs on, and the reason is told.
 */
export function writePeriod(
  entry: ArchiveEntry,
  period: ArchivePeriod,
  design: SpotDesign,
  solved: SpotSolveResult,
  now?: number,
  opened = designOfPeriod(entry, period),
): string {
  const flows = flowsOf(entry, period, design);
  const former = entry.plan;
  takeLanes(entry, design, period);
  const res = isRedrawn(former, entry.plan) && dropUnfit(design) ? solveAsSet(design) : solved;
  const isLeft = (ref: ArmRef) =>
    same(archArmMoveOf({ plan: design }, ref), archPeriodArmMoves(entry, period, ref));
  const mayBeTyped = !opened || isTyped(design, opened, isLeft);
  const take = () => {
    entry.periodFlow = { ...entry.periodFlow, [period.name]: flows };
    takeSettings(period, design);
  };
  editPeriod(entry, period, take, mayBeTyped);
  const why = isTimed(res) ? '' : whyUntimed(res);
  if (!why) giveScheme(entry, period, design, res, now);
  return why;
}

/** Saves a design into a scheme that belongs to no period. The last timing that could be run stays with it. */
export function writeScheme(
  entry: ArchiveEntry,
  scheme: TimingScheme,
  design: SpotDesign,
  res: SpotSolveResult,
): string {
  takeLanes(entry, design);
  if (isTimed(res)) {
    delete scheme.phases;
    Object.assign(scheme, schemeTiming(design, res), { issuedAt: issueTime([entry]), active: true });
    return '';
  }
  const { snapshot } = scheme;
  const last = snapshot?.arms && !scheme.phases ? solveAsSet(structuredClone(snapshot)) : null;
  if (isTimed(last))
    scheme.phases = last.phases.map((p) => ({ k: p.k, ...loneApproach(p), time: Math.round(p.time) }));
  scheme.snapshot = schemeSnapshot(design);
  return whyUntimed(res);
}

/** False when the entry has no such period. */
export function qvOptPeriodWriteBack(
  design: SpotDesign,
  entry: ArchiveEntry | null | undefined,
  name: string,
  res: SpotSolveResult,
): boolean {
  const period = name ? entry?.periods?.find((p) => p.name === name) : null;
  if (!entry || !period) return false;
  writePeriod(entry, period, design, res);
  qvSyncPeriodsToSchemes(entry);
  return true;
}

/**
 * Saves the periods that were changed, and of those whose lanes have changed the ones with the keys `worked`. Tells how
 * many periods have a scheme, and which could not be timed.
 */
export function savePeriods(
  entry: ArchiveEntry,
  worked: ReadonlySet<string> = new Set(),
  now?: number,
): { planned: number; untimed: string[] } {
  const untimed: string[] = [];
  for (const period of entry.periods ?? []) {
    const isOpen = worked.has(periodKey(period));
    if (isOpen) delete period.noScheme;
    if (!period.outdated || (period.optPhases && !isOpen)) continue;
    const why = timePeriod(entry, period, now);
    if (why) untimed.push(`「${period.name}」${why}`);
  }
  return { planned: qvSyncPeriodsToSchemes(entry, now, true), untimed };
}
