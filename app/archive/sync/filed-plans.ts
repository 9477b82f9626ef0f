/**
 * The traffic of a junction's day is that of its periods. A plan of its own that somebody has filed by hand, or that the
 * workbook has brought, gets a period of its name, which takes over what the plan was made for.
 */
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow, TimingScheme } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { keptApproaches } from '../periods/approaches.ts';
import { archPeriodHasFlow, MOVEMENTS, movesOf } from '../periods/flows.ts';
import { planOfPeriod } from '../periods/period-plan.ts';
import { archTimingSeed, completePeriods, newPeriod } from '../periods/periods.ts';
import { settleTimes } from '../periods/times.ts';
import { isOwnScheme } from '../schemes/period-schemes.ts';
import { archSchemeKey, hasTiming } from '../schemes/running.ts';
import { ownDesignOf } from '../schemes/scheme-design.ts';
import { isForDates } from '../schemes/windows.ts';
import { takeSettings } from './period-write-back.ts';

/** What the program makes by itself is none, nor what earlier versions kept beside a period. */
function isFiled(plan: TimingScheme): boolean {
  const { name = '', source, fromNew, fromTemplate } = plan;
  if (!name.trim() || source === 'arterial' || fromTemplate || isOwnScheme(plan) || isForDates(plan))
    return false;
  return !!fromNew || !name.endsWith('（单点优化）');
}

/** Imported plans have none. */
const hasTraffic = ({ snapshot }: TimingScheme): boolean => !!snapshot?.arms;

/** Gives a period the timing settings of a plan, and its traffic on the approaches that the junction has now. */
function takePlan(entry: ArchiveEntry, period: ArchivePeriod, plan: TimingScheme, design: SpotDesign): void {
  if (!period.outdated) takeSettings(period, design);
  if (!hasTraffic(plan)) return;
  const flows: PeriodFlow = {};
  for (const { ref, arm } of keptApproaches(design))
    for (const m of MOVEMENTS) flows[`${ref}.${m}`] = movesOf(arm.lanes)[m];
  entry.periodFlow = { ...entry.periodFlow, [period.name]: flows };
}

/** Earlier versions gave such a plan to an empty period of its name: its traffic is still in the plan. */
function regainTraffic(entry: ArchiveEntry): void {
  for (const period of entry.periods ?? []) {
    const plan = planOfPeriod(entry, period);
    if (!plan?.fromNew || !hasTraffic(plan) || archPeriodHasFlow(entry, period)) continue;
    takePlan(entry, period, plan, ownDesignOf(plan, entry)!);
  }
}

/** The plan that was made for a period: another one may only bear its name. */
function ownPlanOf(entry: ArchiveEntry, period: ArchivePeriod): TimingScheme | undefined {
  const plan = planOfPeriod(entry, period);
  return plan?.fromPeriod ? plan : undefined;
}

/** Somebody has entered its traffic, or it runs. */
export function isUsed(entry: ArchiveEntry, period: ArchivePeriod): boolean {
  const plan = ownPlanOf(entry, period);
  return !period.noScheme && (archPeriodHasFlow(entry, period) || (!!plan && hasTiming(plan)));
}

/**
 * Ties each of the junction's own plans to a period of its name. An empty one gives way; where one is in use, a plan that was
 * filed by hand gets another name and a period beside it.
 */
export function tiePlans(entry: ArchiveEntry): void {
  regainTraffic(entry);
  const tied = new Set(entry.periods?.map((period) => ownPlanOf(entry, period)));
  // Earlier versions let those that were filed by hand outlive their period.
  const isFree = (plan: TimingScheme): boolean => !plan.fromPeriod || (!!plan.fromNew && !tied.has(plan));
  const filed = entry.schemes?.filter((plan) => isFiled(plan) && isFree(plan)) ?? [];
  if (!filed.length) return;
  entry.periods ??= [];
  completePeriods(entry);
  const made = new Set<ArchivePeriod>();
  for (const plan of filed) {
    const design = ownDesignOf(plan, entry);
    if (!design) continue;
    const { periods } = entry;
    const named = periods.filter((period) => period.name.trim() === plan.name!.trim());
    // Flows are kept by name: only plans without any can have periods of one name.
    const isOther = (period: ArchivePeriod): boolean => !made.has(period) || archPeriodHasFlow(entry, period);
    let former = hasTraffic(plan) ? named : named.filter(isOther);
    if (former.some((period) => isUsed(entry, period))) {
      if (!plan.fromNew) continue;
      const taken = [...periods, ...entry.schemes!].map((own) => own.name?.trim() ?? '');
      plan.name = freeName(plan.name!.trim(), new Set(taken));
      former = [];
    }
    const untimed = former.map((period) => ownPlanOf(entry, period));
    entry.schemes = entry.schemes!.filter((own) => !untimed.includes(own));
    for (const period of former) delete entry.periodFlow?.[period.name];
    const { start, end, days = 'all', startDate = '', endDate = '' } = plan;
    const period = {
      ...newPeriod(plan.name!, start, end),
      days,
      startDate,
      endDate,
      id: archSchemeKey(plan),
    };
    settleTimes(period);
    archTimingSeed(period, design);
    takePlan(entry, period, plan, design);
    const at = former.length ? periods.indexOf(former[0]) : periods.length;
    entry.periods = periods.toSpliced(at, 0, period).filter((own) => !former.includes(own));
    plan.fromPeriod = true;
    made.add(period);
  }
}

/** Those of earlier versions wait until somebody opens their entry. */
const someWait = (entry: ArchiveEntry): boolean =>
  !!entry.schemes?.some(
    ({ name = '', fromNew, fromPeriod }) => fromNew && !(fromPeriod && archPeriodHasFlow(entry, { name })),
  );

/** Whoever opens an entry in 单点优化 ties what somebody has filed there; imported plans go by its lanes until then. */
export function tieWaiting(entry: ArchiveEntry): void {
  if (someWait(entry)) tiePlans(entry);
}

/** The entry as it is once its plans are tied. One with imported plans alone stays as it is. */
export function withPlansTied(entry: ArchiveEntry): ArchiveEntry {
  if (!someWait(entry)) return entry;
  const tied = structuredClone(entry);
  tiePlans(tied);
  return tied;
}
