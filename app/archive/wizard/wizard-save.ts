/** Writes what the wizard has gathered into an entry. What the user left alone stays as it is stored. */

import { spotArmRef } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow } from '../../core/model/archive.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { type ArmMoves, laneShare, MOVEMENTS, movesOf } from '../periods/flows.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { newPeriod } from '../periods/periods.ts';
import { takeLanes, writePeriod } from '../sync/period-write-back.ts';
import { designFor, designIn, laneFlows } from './wizard-periods.ts';
import type { ArchWizPeriod, ArchWizState } from './wizard-state.ts';

const refsOf = (design: SpotDesign): ArmRef[] => archPeriodArmList(design).map(({ ref }) => ref);

/** The movements that the lanes of an approach carry with these flows. */
const carried = (design: SpotDesign, ref: ArmRef, flows: readonly number[] = []): ArmMoves =>
  movesOf((spotArmRef(design, ref)?.lanes ?? []).map(({ t }, i) => ({ t, q: flows[i] ?? 0 })));

/** Whether the user has left the flows and phases of a period as they are stored. */
function isUntouched(w: ArchWizState, p: ArchWizPeriod, own: ArchivePeriod): boolean {
  const { before, design } = w;
  const stays = (ref: ArmRef): boolean => {
    const lanes = spotArmRef(design, ref)!.lanes;
    const stored = before && carried(before.design, ref, p.origin?.lanes[ref]);
    const present = carried(design, ref, laneFlows(w, p.id, ref));
    const served = MOVEMENTS.filter((m) => lanes.some((lane) => laneShare(lane, m)));
    return served.every((m) => stored?.[m] === present[m]);
  };
  return same(phasesOfPeriod(p), phasesOfPeriod(own)) && refsOf(design).every(stays);
}

/** Puts the wizard's periods and lanes into an entry. Tells which periods could not be timed. */
export function writePeriods(entry: ArchiveEntry, w: ArchWizState): string[] {
  separatePeriods(entry);
  takeLanes(entry, w.design);
  const free = new Set(entry.periods);
  const known = w.periods.map(({ origin, refFrom }) => {
    const own =
      refFrom || !origin?.isStored ? undefined : [...free].find((q) => q.name === origin.period.name);
    if (own) free.delete(own);
    return own && { own, flows: entry.periodFlow?.[own.name], plan: planOfPeriod(entry, own) };
  });
  const touched: [ArchWizPeriod, ArchivePeriod][] = [];
  const periodFlow: [string, PeriodFlow][] = [];
  const periods = w.periods.map((p, i) => {
    const { name, days, startDate, endDate, start, end } = p;
    const { own, flows, plan } = known[i] ?? {};
    const { optPhases, phaseCount, outdated, noScheme, ...like } = structuredClone(
      p.origin?.period ?? newPeriod(name),
    );
    const period = own ?? like;
    // Whoever has seen the fourth step gets the timing that it shows.
    if (!own || own.outdated || !isUntouched(w, p, own)) touched.push([p, period]);
    if (plan) plan.name = name;
    if (flows) periodFlow.push([name, flows]);
    return Object.assign(period, { name, days, startDate, endDate, start, end });
  });
  Object.assign(entry, { periods, periodFlow: Object.fromEntries(periodFlow), __migrated: true });
  delete entry.phaseMode;
  delete entry.customPhases;
  return touched.flatMap(([p, period]) => {
    const design = designFor(w, p);
    const why = writePeriod(entry, period, design, solveAsSet(design));
    return why ? [`「${period.name}」${why}`] : [];
  });
}

/** The design as the entry keeps it. Where there is only one period, its flows are the design's own. */
export function planOf(w: ArchWizState): SpotDesign {
  const [only, second] = w.periods;
  const own = only.origin?.isStored ? only.origin.period : undefined;
  const flows = !second && !(own && isUntouched(w, only, own)) ? designIn(w, only.id) : w.design;
  const { lat, lng, name } = w;
  return { ...structuredClone(flows), name, lat, lng };
}

/** Whether the junction's lanes or shape are others than when the wizard opened. */
export const designChanged = (w: ArchWizState, plan: SpotDesign): boolean => {
  const timed = ({ name, lat, lng, sub, schemes, ...rest }: SpotDesign) => rest;
  return !w.before || !same(timed(plan), timed(w.before.design));
};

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
