/**
 * An entry's periods may come and go while the wizard has it open, in another window or before a kept draft is taken up.
 * The wizard goes along, but for what the user has changed in it.
 */
import { spotArmRef } from '../../core/junction/design.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { type ArmMoves, laneShare, MOVEMENTS, movesOf } from '../periods/flows.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { archPeriodPlanOf, phasesOfPeriod } from '../periods/period-plan.ts';
import { laneFlows } from './wizard-periods.ts';
import { type ArchWizPeriod, type ArchWizState, lanesOf, scheduleOf, wizPeriodOf } from './wizard-state.ts';

const refsOf = (design: SpotDesign): ArmRef[] => archPeriodArmList(design).map(({ ref }) => ref);

/** The movements that the lanes of an approach carry with these flows. */
const carried = (design: SpotDesign, ref: ArmRef, flows: readonly number[] = []): ArmMoves =>
  movesOf((spotArmRef(design, ref)?.lanes ?? []).map(({ t }, i) => ({ t, q: flows[i] ?? 0 })));

/** Whether the user has left the flows and phases of a period as they are stored. */
export function isUntouched(w: ArchWizState, p: ArchWizPeriod, own: ArchivePeriod): boolean {
  const { before, design } = w;
  const stays = (ref: ArmRef): boolean => {
    const lanes = spotArmRef(design, ref)!.lanes;
    const stored = before && carried(before.design, ref, p.origin?.lanes[ref]);
    const present = carried(design, ref, laneFlows(w, p.id, ref));
    const served = MOVEMENTS.filter((m) => lanes.some((lane) => laneShare(lane, m)));
    return served.every((m) => stored?.[m] === present[m]);
  };
  return same(phasesOfPeriod(p), phasesOfPeriod(p.origin?.period ?? own)) && refsOf(design).every(stays);
}

/** Whether the user has left all of a stored period as it was. */
function isAsStored(w: ArchWizState, p: ArchWizPeriod): boolean {
  const stored = p.origin!.period;
  return same(scheduleOf(p), scheduleOf(stored)) && isUntouched(w, p, stored);
}

/** Shows a stored period as it is now, in the place of what the wizard had of it. */
function take(w: ArchWizState, entry: ArchiveEntry, period: ArchivePeriod, former?: ArchWizPeriod): boolean {
  const now = wizPeriodOf({ ...entry, plan: w.before?.design ?? w.design }, period);
  if (former && same(now.origin, former.origin)) return false;
  if (former) Object.assign(former, now, { id: former.id });
  else w.periods.push(now);
  w.periodFlows[(former ?? now).id] = lanesOf(archPeriodPlanOf({ ...entry, plan: w.design }, period));
  return true;
}

/** A period that was made here gives way to the name of one that has come. */
function makeRoom(w: ArchWizState, { name }: ArchivePeriod): void {
  const namesake = w.periods.find((p) => p.name.trim() === name.trim());
  if (namesake) namesake.name = freeName(name, new Set(w.periods.map((p) => p.name.trim())));
}

/** Takes over what has changed of the entry's periods, as far as the user has left them alone. True when anything has. */
export function followPeriods(w: ArchWizState, found: ArchiveEntry): boolean {
  const entry = structuredClone({ ...found, schemes: found.schemes ?? [] });
  separatePeriods(entry);
  const { periods = [] } = entry;
  const names = periods.map(({ name }) => name);
  const knew = w.knew ?? names;
  const come = periods.filter(({ name }) => !knew.includes(name));
  const isGone = ({ origin, refFrom }: ArchWizPeriod): boolean =>
    !!origin?.isStored && !refFrom && !names.includes(origin.period.name);
  const gone = w.periods.filter((p) => isGone(p) && isAsStored(w, p));
  const renewed = w.periods.filter((p) => {
    const period = periods.find(({ name }) => name === p.origin?.period.name);
    return period && p.origin!.isStored && !p.refFrom && isAsStored(w, p) && take(w, entry, period, p);
  });
  for (const period of come) {
    makeRoom(w, period);
    take(w, entry, period);
  }
  const left = w.periods.filter((p) => !gone.includes(p));
  if (left.length) w.periods = left;
  if (!w.periods.some(({ id }) => id === w.curPeriod)) w.curPeriod = w.periods[0].id;
  if (!w.periods.some(({ id }) => id === w.openPeriod)) w.openPeriod = null;
  w.knew = names;
  return [come, gone, renewed].some((list) => list.length > 0);
}
