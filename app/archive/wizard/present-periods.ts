/** The periods of an entry that change, come and go while the wizard has it open. */
import { spotArmRef } from '../../core/junction/design.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import {
  type ArmMoves,
  archPeriodArmMoves,
  laneShare,
  MOVEMENTS,
  type Movement,
  movesOf,
} from '../periods/flows.ts';
import { placeMovements } from '../periods/lane-flows.ts';
import { separatePeriods } from '../periods/period-edits.ts';
import { archPeriodPlanOf, phasesOfPeriod } from '../periods/period-plan.ts';
import { isTyped } from '../periods/typed-traffic.ts';
import { tiePlans } from '../sync/filed-plans.ts';
import { designBefore, designIn, laneFlows } from './wizard-periods.ts';
import { type ArchWizPeriod, type ArchWizState, lanesOf, scheduleOf, wizPeriodOf } from './wizard-state.ts';

const refsOf = (design: SpotDesign): ArmRef[] => archPeriodArmList(design).map(({ ref }) => ref);

/** The movements that the lanes of an approach carry with these flows. */
const carried = (design: SpotDesign, ref: ArmRef, flows: readonly number[] = []): ArmMoves =>
  movesOf((spotArmRef(design, ref)?.lanes ?? []).map(({ t }, i) => ({ t, q: flows[i] ?? 0 })));

const servedBy = (design: SpotDesign, ref: ArmRef): Movement[] =>
  MOVEMENTS.filter((m) => spotArmRef(design, ref)?.lanes.some((lane) => laneShare(lane, m)));

/**
 * The traffic of an approach in a period: as it is stored while its lanes carry that as well as they can, else what they
 * carry. Movements that no lane serves are as they are stored, too, and come back with a lane for them.
 */
export function movesIn(w: ArchWizState, { id, origin }: ArchWizPeriod, ref: ArmRef): ArmMoves {
  const { before, design } = w;
  const present = carried(design, ref, laneFlows(w, id, ref));
  if (!before || !origin) return present;
  const { period, flow, lanes } = origin;
  const periodFlow = { [period.name]: flow };
  const stored = archPeriodArmMoves({ plan: before.design, periodFlow }, period, ref);
  const placed = spotArmRef(designIn(w, id), ref)?.lanes ?? [];
  placeMovements(placed, stored);
  if ([carried(before.design, ref, lanes[ref]), movesOf(placed)].some((moves) => same(moves, present)))
    return stored;
  const served = servedBy(design, ref);
  const [L, T, R] = MOVEMENTS.map((m) => (served.includes(m) ? present : stored)[m]);
  return { L, T, R };
}

/** Whether the user has left the flows of an approach as they are stored for a period. */
function isLeft(w: ArchWizState, { id, origin }: ArchWizPeriod, ref: ArmRef): boolean {
  const { before, design } = w;
  const stored = before && carried(before.design, ref, origin?.lanes[ref]);
  const present = carried(design, ref, laneFlows(w, id, ref));
  return servedBy(design, ref).every((m) => stored?.[m] === present[m]);
}

/** Whether the user has left the flows and phases of a period as they are stored. */
export const isUntouched = (w: ArchWizState, p: ArchWizPeriod, own: ArchivePeriod): boolean =>
  same(phasesOfPeriod(p), phasesOfPeriod(p.origin?.period ?? own)) &&
  refsOf(w.design).every((ref) => isLeft(w, p, ref));

/** Whether the user has typed other traffic for a period than was stored for it. */
export function isTypedIn(w: ArchWizState, p: ArchWizPeriod): boolean {
  const before = designBefore(w, p);
  return !before || isTyped(designIn(w, p.id), before, (ref) => isLeft(w, p, ref));
}

/** Whether the user has left all of a period as it was when the wizard opened. */
export function isAsStored(w: ArchWizState, p: ArchWizPeriod): boolean {
  const stored = p.origin!.period;
  return same(scheduleOf(p), scheduleOf(stored)) && isUntouched(w, p, stored);
}

/** Shows a stored period as it is now, but for what the user has changed of it. */
function take(w: ArchWizState, entry: ArchiveEntry, period: ArchivePeriod, own?: ArchWizPeriod): boolean {
  const now = wizPeriodOf({ ...entry, plan: w.before?.design ?? w.design }, period);
  const flows = lanesOf(archPeriodPlanOf({ ...entry, plan: w.design }, period));
  if (!own) {
    w.periods.push(now);
    w.periodFlows[now.id] = flows;
    return true;
  }
  if (same(now.origin, own.origin)) return false;
  const stored = own.origin!.period;
  const left = refsOf(w.design).filter((ref) => isLeft(w, own, ref));
  if (period.name !== stored.name && own.name === stored.name) makeRoom(w, period);
  const schedule = scheduleOf(stored);
  const fields = Object.entries(schedule) as [keyof typeof schedule, string][];
  w.periodFlows[own.id] = {
    ...w.periodFlows[own.id],
    ...Object.fromEntries(left.map((ref) => [ref, flows[ref]])),
  };
  for (const [field, before] of fields)
    if (own[field] === before) Object.assign(own, { [field]: now[field] });
  if (same(phasesOfPeriod(own), phasesOfPeriod(stored)))
    Object.assign(own, { phaseMode: now.phaseMode, customPhases: now.customPhases });
  own.origin = now.origin;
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
  tiePlans(entry);
  separatePeriods(entry);
  const { periods = [] } = entry;
  const keys = periods.map(periodKey);
  const knew = w.knew ?? keys;
  const come = periods.filter((period) => !knew.includes(periodKey(period)));
  const isGone = ({ origin, refFrom }: ArchWizPeriod): boolean =>
    !!origin?.isStored && !refFrom && !keys.includes(periodKey(origin.period));
  const gone = w.periods.filter((p) => isGone(p) && isAsStored(w, p));
  const renewed = w.periods.filter((p) => {
    const key = p.origin?.isStored && !p.refFrom ? periodKey(p.origin.period) : undefined;
    const period = periods.find((own) => periodKey(own) === key);
    return period && take(w, entry, period, p);
  });
  for (const period of come) {
    makeRoom(w, period);
    take(w, entry, period);
  }
  const left = w.periods.filter((p) => !gone.includes(p));
  if (left.length) w.periods = left;
  if (!w.periods.some(({ id }) => id === w.curPeriod)) w.curPeriod = w.periods[0].id;
  if (!w.periods.some(({ id }) => id === w.openPeriod)) w.openPeriod = null;
  w.knew = keys;
  return [come, gone, renewed].some((list) => list.length > 0);
}
