/** Writes what the wizard has gathered into an entry. What the user left alone stays as it is stored. */

import { timedPart } from '../../core/junction/design.ts';
import { dropUnfit } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow } from '../../core/model/archive.ts';
import { freshId, periodKey, setKey } from '../../core/model/identity.ts';
import { same } from '../../core/model/same.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { isRedrawn } from '../periods/common-timing.ts';
import { dropPlan, separatePeriods } from '../periods/period-edits.ts';
import { planOfPeriod } from '../periods/period-plan.ts';
import { newPeriod } from '../periods/periods.ts';
import { hasTraffic } from '../periods/typed-traffic.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { restingFlows, takeLanes, writePeriod } from '../sync/period-write-back.ts';
import { isAsStored, isTypedIn, isUntouched } from './present-periods.ts';
import { designBefore, designFor, designIn } from './wizard-periods.ts';
import { type ArchWizPeriod, type ArchWizState, scheduleOf } from './wizard-state.ts';

type Hours = Pick<ArchivePeriod, 'days' | 'startDate' | 'endDate' | 'start' | 'end'>;

/** The hours that the user has changed, and those that the period lacks: others may have changed the rest. */
function hoursToWrite(hours: Hours, present: ArchivePeriod, before: ArchivePeriod): Hours {
  const opened = scheduleOf(before);
  const fields = Object.entries(hours) as [keyof Hours, string][];
  return Object.fromEntries(fields.filter(([key, value]) => value !== opened[key] || !present[key]));
}

/** Puts the wizard's periods and lanes into an entry. Tells which periods could not be timed. */
export function writePeriods(entry: ArchiveEntry, w: ArchWizState): string[] {
  tiePlans(entry);
  separatePeriods(entry);
  const former = entry.plan;
  takeLanes(entry, w.design);
  const redrawn = isRedrawn(former, entry.plan);
  const free = new Set(entry.periods);
  const known = w.periods.map(({ origin, refFrom }) => {
    const key = refFrom || !origin?.isStored ? freshId() : periodKey(origin.period);
    const own = [...free].find((q) => periodKey(q) === key);
    // What somebody fills gaps with has been given traffic for the road that a T junction lacks, too.
    if (!own) return { key, flows: origin && restingFlows(origin.flow, w.design) };
    free.delete(own);
    return { key, own, flows: entry.periodFlow?.[own.name], plan: planOfPeriod(entry, own) };
  });
  for (const period of free) dropPlan(entry, period);
  const touched: [ArchWizPeriod, ArchivePeriod][] = [];
  const periodFlow: [string, PeriodFlow][] = [];
  const periods = w.periods.map((p, i) => {
    const { name, days, startDate, endDate, start, end } = p;
    const { key, own, flows, plan } = known[i];
    const { optPhases, phaseCount, outdated, noScheme, ...like } = structuredClone(
      p.origin?.period ?? newPeriod(name),
    );
    const period = own ?? like;
    // Whoever has seen the fourth step gets the timing that it shows.
    if (!own || own.outdated || !isUntouched(w, p, own)) touched.push([p, period]);
    if (plan) plan.name = name;
    if (flows) periodFlow.push([name, flows]);
    const schedule = { days, startDate, endDate, start, end };
    Object.assign(period, { name }, own ? hoursToWrite(schedule, own, p.origin!.period) : schedule);
    setKey(period, periodKey, key);
    return period;
  });
  Object.assign(entry, { periods, periodFlow: Object.fromEntries(periodFlow), __migrated: true });
  delete entry.phaseMode;
  delete entry.customPhases;
  // Flows that nobody has typed become no period's own.
  const hasRest = w.periods.some(({ origin }) => origin?.isStored) || !hasTraffic(entry);
  return touched.flatMap(([p, period]) => {
    const design = designFor(w, p);
    if (redrawn) dropUnfit(design);
    const why = writePeriod(entry, period, design, solveAsSet(design), undefined, designBefore(w, p));
    // The rest of the day goes on with the traffic of the junction's own design, whatever that becomes.
    if (hasRest && p.origin?.isStored === false && isAsStored(w, p)) delete entry.periodFlow![period.name];
    return why ? [`「${period.name}」${why}`] : [];
  });
}

/** The design as the entry keeps it. Where there is only one period, what is typed for that is the design's own. */
export function planOf(w: ArchWizState): SpotDesign {
  const [only, second] = w.periods;
  const isOwn = !second && (!only.origin?.isStored || isTypedIn(w, only));
  const flows = isOwn ? designIn(w, only.id) : w.design;
  const { lat, lng, name } = w;
  return { ...structuredClone(flows), name, lat, lng };
}

/** Whether the junction's lanes or shape are others than when the wizard opened. */
export const designChanged = (w: ArchWizState, plan: SpotDesign): boolean =>
  !w.before || !!w.removed?.length || !same(timedPart(plan), timedPart(w.before.design));

/** Writes the fields of the second step that the user has changed. */
export function writeInfo(entry: ArchiveEntry, w: ArchWizState): void {
  const { before, name, prov, city, group, ctrl } = w;
  entry.name = name;
  if (prov !== before?.prov) entry.prov = prov;
  if (city !== before?.city) {
    // A sub-area that is no more than the old city's name goes with it.
    if (!entry.sub || entry.sub === before?.city) entry.sub = city;
    entry.city = city;
  }
  if (group !== before?.group) entry.group = group;
  if (ctrl !== before?.ctrl) entry.ctrlMode = ctrl;
}
