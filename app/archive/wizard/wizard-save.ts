/** Writes what the wizard has gathered into an entry. What the user left alone stays as it is stored. */
import type { ArchiveEntry, ArchivePeriod, PeriodFlow } from '../../core/model/archive.ts';
import type { ArmRef, SpotDesign } from '../../core/model/spot.ts';
import { spotArmRef } from '../../spot/solver/design.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archArmMoveOf, MOVEMENTS } from '../periods/flows.ts';
import { phaseSeconds } from '../periods/period-phases.ts';
import { archTimingSeed, fixedCycle, newPeriod } from '../periods/periods.ts';
import { cycleOfResult } from '../sync/period-write-back.ts';
import { armTotal, designIn, laneFlows, solvePeriod } from './wizard-periods.ts';
import type { ArchWizPeriod, ArchWizState } from './wizard-state.ts';

const same = (a: unknown, b: unknown): boolean => JSON.stringify(a) === JSON.stringify(b);

/** What of the lanes holds in all periods. */
const shape = (design: SpotDesign | undefined, ref: ArmRef): unknown =>
  design && spotArmRef(design, ref)?.lanes.map(({ q, ...lane }) => lane);

const sameApproach = (w: ArchWizState, { id, origin }: ArchWizPeriod, ref: ArmRef): boolean =>
  !!w.before &&
  same(shape(w.design, ref), shape(w.before.design, ref)) &&
  same(laneFlows(w, id, ref), origin?.lanes[ref]);

const refsOf = (design: SpotDesign): ArmRef[] => archPeriodArmList(design).map(({ ref }) => ref);

/** Whether a period still has everything from which its timing was solved. */
function sameTiming(w: ArchWizState, p: ArchWizPeriod): boolean {
  const own = p.origin?.isStored && p.origin.period;
  if (!own || !w.before || w.shrunk || p.phaseMode !== (own.phaseMode === 'custom' ? 'custom' : 'auto'))
    return false;
  const phases =
    p.phaseMode === 'auto' ||
    same(
      p.customPhases,
      own.customPhases?.map(({ k, time }) => ({ k, time })),
    );
  const refs = refsOf(w.design);
  return phases && same(refs, refsOf(w.before.design)) && refs.every((ref) => sameApproach(w, p, ref));
}

export function archivePeriodOf(w: ArchWizState, p: ArchWizPeriod): ArchivePeriod {
  const { name, days, startDate, endDate, start, end, phaseMode, customPhases } = p;
  const times = { name, days, startDate, endDate, start, end };
  const own = structuredClone(p.origin?.period);
  if (own && sameTiming(w, p)) return { ...own, ...times };
  const { optPhases, phaseCount, ...kept } = own ?? newPeriod(name);
  const res = solvePeriod(w, p);
  const phases =
    phaseMode === 'custom' && customPhases.length ? customPhases : res?.noCalc ? [] : (res?.phases ?? []);
  const period: ArchivePeriod = {
    ...kept,
    ...times,
    phaseMode,
    customPhases: phases.map(({ k, time }) => ({ k: k || 'ew_str', time: phaseSeconds(time) })),
    C: fixedCycle(kept) || cycleOfResult(res) || (kept.C ?? ''),
  };
  archTimingSeed(period, w.design);
  return period;
}

export function periodFlowOf(w: ArchWizState, p: ArchWizPeriod): PeriodFlow {
  const flow: PeriodFlow = { ...p.origin?.flow };
  const plan = designIn(w, p.id);
  for (const ref of refsOf(plan)) {
    if (sameApproach(w, p, ref)) continue;
    const moves = archArmMoveOf({ plan }, ref)!;
    flow[ref] = Math.round(armTotal(w, p.id, ref));
    for (const m of MOVEMENTS) flow[`${ref}.${m}`] = moves[m];
  }
  return flow;
}

export function writePeriods(entry: ArchiveEntry, w: ArchWizState): void {
  entry.periods = w.periods.map((p) => archivePeriodOf(w, p));
  entry.periodFlow = Object.fromEntries(
    w.periods
      .map((p): [string, PeriodFlow] => [p.name, periodFlowOf(w, p)])
      .filter(([, flow]) => Object.keys(flow).length),
  );
  entry.__migrated = true;
  delete entry.phaseMode;
  delete entry.customPhases;
}

/** The design as the entry keeps it. Where there is only one period, its flows are the design's own. */
export function planOf(w: ArchWizState): SpotDesign {
  const only = w.periods.length === 1 && !refsOf(w.design).every((ref) => sameApproach(w, w.periods[0], ref));
  const { lat, lng, name } = w;
  return { ...structuredClone(only ? designIn(w, w.curPeriod) : w.design), name, lat, lng };
}

/** Whether the junction's lanes or shape are others than when the wizard opened. */
export const designChanged = (w: ArchWizState, plan: SpotDesign): boolean => {
  const timed = ({ name, lat, lng, sub, schemes, ...rest }: SpotDesign) => rest;
  return !w.before || !!w.shrunk || !same(timed(plan), timed(w.before.design));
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
