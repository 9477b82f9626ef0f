/** Schemes that follow from the rest of an entry: one for each named period, and one for the whole day. */

import { spotHcm } from '../../core/junction/delay.ts';
import { defaultSatFlow, withoutArterial } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { defaultPhases } from '../../core/model/line-model.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { archPeriodArmList, hasLanes } from '../periods/approaches.ts';
import { commonTiming } from '../periods/common-timing.ts';
import { coverageOf } from '../periods/coverage.ts';
import { archPeriodHasFlow, archPeriodSum } from '../periods/flows.ts';
import { designOfPeriod, phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { newPeriod } from '../periods/periods.ts';
import { momentsOf } from './hours-in-words.ts';
import { archManualScheme, archSchemeKey, planAt } from './running.ts';
import { issueTime, ownScheme, planText, qvPeriodWindow, schemeSnapshot } from './schemes.ts';
import { dayRank, hoursOf, isForDates } from './windows.ts';

/** What the lanes of a design carry, pcu/h. */
export function qvPlanFlowTotal(design: SpotDesign | null | undefined): number {
  const lanes = archPeriodArmList(design).flatMap(({ arm }) => arm.lanes ?? []);
  return Math.round(lanes.reduce((sum, lane) => sum + num(lane.q), 0));
}

interface TimedPhases {
  /** Cycle, s. */
  C: number;
  phases: { k: string; dir?: string; time: number }[];
}

/** The phases of a design as it is solved, or those that every junction starts with. */
export function qvSchemePhasesOfPlan(design: SpotDesign | null | undefined): TimedPhases {
  let solved: TimedPhases | null = null;
  try {
    if (design) {
      const res = spotSolveOf({ ...design });
      const phases = res.phases.map((p) => ({
        k: p.k,
        ...loneApproach(p),
        time: Math.max(1, Math.round(num(p.time, 25))),
      }));
      solved = { C: Math.round(res.Cact || res.C0 || 0), phases };
    }
  } catch {
    // Designs without approaches can't be solved.
  }
  if (solved?.phases.length) return solved;
  const phases = defaultPhases().map(({ k, time }) => ({ k, time }));
  return { C: sum(phases, 'time'), phases };
}

/** The scheme of an entry that has no other. */
export function qvMakeAllDayScheme(
  { plan }: Pick<ArchiveEntry, 'plan'>,
  open?: SpotDesign | null,
  now = new Date(),
): TimingScheme {
  const design = plan ?? open;
  const { C, phases } = qvSchemePhasesOfPlan(design && withoutArterial(design));
  return {
    id: `SC${now.getTime()}_ALL`,
    name: '全天',
    start: '00:00',
    end: '23:59',
    days: 'all',
    startDate: '',
    endDate: '',
    fromTemplate: true,
    C,
    phaseCount: phases.length,
    flowTotal: qvPlanFlowTotal(design),
    phases,
    savedAt: localDateTime(now),
  };
}

/**
 * Gives an entry without schemes one for the whole day. Only once: who deletes all schemes gets none back, unless
 * that is asked for.
 */
export function qvEnsureAllDayScheme(
  entry: ArchiveEntry | null | undefined,
  force = false,
  open?: SpotDesign | null,
): boolean {
  if (!entry || (entry.tplSeeded && !force)) return false;
  entry.tplSeeded = true;
  if (entry.schemes?.length || (hasLanes(entry.plan) && !isTimed(solveAsSet(withoutArterial(entry.plan)))))
    return false;
  entry.schemes = [qvMakeAllDayScheme(entry, open)];
  return true;
}

/** The cycle that a result runs, in whole seconds; 0 when it has none. */
export const cycleOfResult = (res: Pick<SpotSolveResult, 'Cact' | 'C0'> | null | undefined): number =>
  Math.round(num(res?.Cact) || num(res?.C0));

/** Whether a junction can run what was solved. */
export function isTimed(res: SpotSolveResult | null | undefined): res is SpotSolveResult {
  return !!res?.phases.length && !res.noCalc && res.phases.every(({ time }) => time > 0);
}

/** What a scheme takes over from a design that was solved for it. */
export function schemeTiming(design: SpotDesign, res: SpotSolveResult): Partial<TimingScheme> {
  const C = cycleOfResult(res);
  const phaseCount = isTimed(res) ? res.phases.length : 0;
  return {
    C,
    phaseCount,
    snapshot: schemeSnapshot(design),
    flowTotal: qvPlanFlowTotal(design),
    los: spotHcm(res).los,
    plan: planText(C, phaseCount),
    planUpdated: true,
    planUpdatedAt: localDateTime(),
  };
}

function newSchemeId({ schemes = [] }: ArchiveEntry, now: number): string {
  const taken = new Set(schemes.map(({ id }) => id));
  let n = 1;
  while (taken.has(`SC${now}_${n}`)) n++;
  return `SC${now}_${n}`;
}

/** The scheme of a period, made if it has none. */
function ensureScheme(entry: ArchiveEntry, period: ArchivePeriod, now: number): TimingScheme {
  const known = planOfPeriod(entry, period);
  if (known) return known;
  const scheme: TimingScheme = { id: newSchemeId(entry, now), name: period.name, snapshot: null };
  entry.schemes = [...(entry.schemes ?? []), scheme];
  return scheme;
}

/** Earlier versions kept what was saved on the design page as a second scheme of the period. */
function dropDoubles(entry: ArchiveEntry, { name }: ArchivePeriod, scheme: TimingScheme): void {
  const isDouble = (s: TimingScheme): boolean =>
    s.name === `${name}（单点优化）` && s.source !== 'arterial' && !s.fromNew && !s.fromPeriod;
  const pinned = entry.schemes?.find((s) => isDouble(s) && entry.manualScheme?.key === archSchemeKey(s));
  if (pinned)
    entry.manualScheme = { ...entry.manualScheme!, key: archSchemeKey(scheme), name: scheme.name ?? '' };
  entry.schemes = entry.schemes?.filter((s) => !isDouble(s));
}

/** Whether a scheme runs on though the junction's lanes have changed since its period was saved. */
export function isOutdated(entry: ArchiveEntry, scheme: TimingScheme): boolean {
  const isIt = (own?: TimingScheme): boolean => !!own && archSchemeKey(own) === archSchemeKey(scheme);
  return !!entry.periods?.some((period) => period.outdated && isIt(planOfPeriod(entry, period)));
}

/** Whether the plan of the junction's own design was timed for other lanes, and runs when no period does, or is pinned. */
function isOwnOutdated(entry: ArchiveEntry): boolean {
  const { plan, schemes = [] } = entry;
  const own = schemes.find(isOwnScheme);
  const lanesOf = (design: SpotDesign) => commonTiming(design, defaultSatFlow(design));
  if (!plan || !own?.snapshot || same(lanesOf(own.snapshot), lanesOf(plan))) return false;
  const usual = schemes.filter((scheme) => dayRank(scheme) > 0);
  const runs = (at: Date) => planAt({ schemes: usual }, null, at).scheme === own;
  return archManualScheme(entry) === own || momentsOf(usual).some(runs);
}

/** What a save has to say of the junction's other plans. */
export function outdatedNote(entry: ArchiveEntry): string {
  const count = entry.schemes?.filter((scheme) => isOutdated(entry, scheme)).length;
  const which = [count && `${count} 个时段`, isOwnOutdated(entry) && '「单点全天方案」'].filter(Boolean);
  return which.length ? `${which.join('和')}配时已过期，编辑并保存后更新` : '';
}

/** Lets a scheme run when its period says so. True when that is another time than before. */
function follow(entry: ArchiveEntry, period: ArchivePeriod, scheme: TimingScheme): boolean {
  const window = {
    start: period.start || '00:00',
    end: period.end === '24:00' ? '23:59' : period.end || '23:59',
    days: period.days || 'all',
    startDate: period.startDate || '',
    endDate: period.endDate || '',
  } satisfies TimingScheme;
  // Imported plans write the same hours in other ways.
  const moved =
    !same(hoursOf(scheme), hoursOf(window)) ||
    (['days', 'startDate', 'endDate'] as const).some((key) => scheme[key] !== window[key]);
  // What was typed for certain dates alone is for others, too, from now on.
  if (!dayRank(scheme) && dayRank(window)) delete entry.typedLast?.usually;
  // It may be the one that every junction begins with.
  delete scheme.fromTemplate;
  Object.assign(scheme, window, {
    fromPeriod: true,
    flowTotal: archPeriodHasFlow(entry, period) ? archPeriodSum(entry, period) : 0,
  });
  return moved;
}

/** Lets a period run a design as it was solved. */
export function giveScheme(
  entry: ArchiveEntry,
  period: ArchivePeriod,
  design: SpotDesign,
  res: SpotSolveResult,
  now = issueTime([entry]),
): void {
  delete period.noScheme;
  const scheme = ensureScheme(entry, period, now);
  dropDoubles(entry, period, scheme);
  const run = () => JSON.stringify([scheme.C, period.optPhases]);
  const before = run();
  period.optPhases = res.phases.map(({ name = '', key = '', time }) => ({
    name,
    key,
    time: Math.round(time),
  }));
  period.phaseCount = res.phases.length;
  if (period.cycleMode !== 'custom') Object.assign(period, { C: cycleOfResult(res), cycleBy: 'opt' });
  delete period.outdated;
  const { planUpdatedAt, ...timing } = schemeTiming(design, res);
  Object.assign(scheme, timing, { source: 'self', active: true });
  if (follow(entry, period, scheme) || run() !== before)
    Object.assign(scheme, { planUpdatedAt, issuedAt: now });
}

/** Whether it is the scheme of the junction's own design. */
export const isOwnScheme = ({ name, source, fromNew, fromPeriod }: TimingScheme): boolean =>
  name === '单点全天方案' && source !== 'arterial' && !fromNew && !fromPeriod;

/**
 * Puts the scheme of the junction's own design in the place of the one before it. The template gives way to it. It runs only
 * without the arterial: tells why the design can't be timed so, if it can't.
 */
export function putOwnScheme(entry: ArchiveEntry, solved: SpotSolveResult): string {
  const follows = entry.plan!.ctrlMode === 'arterial';
  const res = follows ? solveAsSet(withoutArterial(entry.plan!)) : solved;
  if (!isTimed(res)) return whyUntimed(res);
  const C = cycleOfResult(res);
  const count = res.phases.length;
  const scheme = { ...ownScheme(entry, count, qvPeriodWindow()), C, plan: planText(C, count) };
  const known = entry.schemes?.find(isOwnScheme);
  const others = (entry.schemes ?? []).filter((s) => s !== known && !(known && s.fromTemplate));
  for (const s of others) if (s.fromTemplate) s.active = false;
  entry.schemes = [...others, { ...scheme, id: known?.id || scheme.id, active: true }];
  return '';
}

/** Solves a period by itself. Tells why it can't be timed; its last scheme stays then. */
export function timePeriod(entry: ArchiveEntry, period: ArchivePeriod, now?: number): string {
  const design = designOfPeriod(entry, period);
  const res = design && hasLanes(design) ? solveAsSet(design) : null;
  if (!isTimed(res)) return whyUntimed(res);
  giveScheme(entry, period, design!, res, now);
  return '';
}

export const whyUntimed = (res: SpotSolveResult | null): string =>
  res?.noCalc ? '总流量比 Y≥1，无法计算配时' : '没有可配时的流量';

/**
 * Lets the schemes of an entry's periods run when these say so, and gives one to each period that can be timed and has
 * none. What a scheme runs changes only when its period is saved; one that the user has just `saved` at another time counts
 * as issued anew. Tells how many periods have one.
 */
export function qvSyncPeriodsToSchemes(
  entry: ArchiveEntry | null | undefined,
  now = issueTime(entry ? [entry] : []),
  saved = false,
): number {
  if (!entry?.periods?.length) return 0;
  const taken = new Set<TimingScheme>();
  const moved: TimingScheme[] = [];
  for (const period of entry.periods) {
    if (!period.name.trim() || period.noScheme) continue;
    if (!planOfPeriod(entry, period)) {
      const { optPhases, C } = period;
      if (optPhases?.length && num(C) > 0)
        Object.assign(ensureScheme(entry, period, now), { C: num(C), phaseCount: optPhases.length });
      // Without flows of its own it waits for them: a scheme without a timing never runs.
      else if (!archPeriodHasFlow(entry, period) && !phasesOfPeriod(period)) ensureScheme(entry, period, now);
      else timePeriod(entry, period, now);
    }
    const scheme = planOfPeriod(entry, period);
    if (!scheme) continue;
    if (follow(entry, period, scheme) && saved) moved.push(scheme);
    taken.add(scheme);
  }
  // Of those for the same hours, the one that was issued last still runs.
  moved.sort((a, b) => num(a.issuedAt) - num(b.issuedAt));
  for (const [i, scheme] of moved.entries()) scheme.issuedAt = now + i;
  entry.schemes =
    entry.schemes?.filter((s) => !s.fromPeriod || s.fromNew || isForDates(s) || taken.has(s)) ?? [];
  if (!archManualScheme(entry)) delete entry.manualScheme;
  return taken.size;
}

/** Whether a period was made for a plan: on all machines it is known by the id of that, also when the plan is gone. */
export const isOfPlan = ({ id }: ArchivePeriod): boolean => !!id?.startsWith('SC');

/** The period that was made for a scheme which somebody has filed by hand. */
export const madeFor = (entry: ArchiveEntry, scheme: TimingScheme): ArchivePeriod | undefined =>
  scheme.fromNew ? entry.periods?.find(({ id }) => id === archSchemeKey(scheme)) : undefined;

/**
 * Takes a scheme out of an entry. The period that it followed from stays, and gets no other by itself; one that was made for it
 * goes with it, and so does what was typed for that. It stays empty where the day would lack its hours: it may have taken the place
 * of such a one.
 */
export function removeScheme(entry: ArchiveEntry, scheme: TimingScheme): void {
  const period = entry.periods?.find((p) => planOfPeriod(entry, p) === scheme);
  if (period && period === madeFor(entry, scheme)) {
    const { name, start, end, days, startDate, endDate } = period;
    const empty = { ...newPeriod(name, start, end), days, startDate, endDate, noScheme: true };
    const others = entry.periods!.filter((own) => own !== period);
    const isSpare = others.every(isOfPlan) || same(coverageOf(others), coverageOf(entry.periods!));
    entry.periods = isSpare ? others : entry.periods!.with(entry.periods!.indexOf(period), empty);
    delete entry.periodFlow?.[name];
  } else if (period) period.noScheme = true;
  entry.schemes = entry.schemes?.filter((s) => s !== scheme);
  if (!archManualScheme(entry)) delete entry.manualScheme;
}

/** The open design shows a copy of its entry's schemes. True when that has changed. */
export function takeSchemes(design: SpotDesign, { schemes = [] }: ArchiveEntry): boolean {
  if (JSON.stringify(design.schemes) === JSON.stringify(schemes)) return false;
  design.schemes = structuredClone(schemes);
  return true;
}
