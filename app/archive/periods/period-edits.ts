/** Edits of an entry's periods. Those that can be refused tell whether they were carried out. */

import { USUAL_TIMING } from '../../core/junction/design.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { freshId, keepKey, periodKey } from '../../core/model/identity.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotLane } from '../../core/model/spot.ts';
import { archPeriodArmMoves, archPeriodFlowMap, type Movement } from './flows.ts';
import { archPeriodAutoPhases } from './period-phases.ts';
import { planOfPeriod } from './period-plan.ts';
import { archTimingSeed, given, newPeriod, phaseSeconds, type Timing } from './periods.ts';

/** Flows are kept under the period's name, so no two periods may share one. */
function bearerOf(entry: ArchiveEntry, name: string, except?: ArchivePeriod): ArchivePeriod | undefined {
  return entry.periods?.find((p) => p !== except && p.name.trim() === name.trim());
}

const namesIn = (entry: ArchiveEntry): Set<string> => new Set(entry.periods?.map((p) => p.name.trim()));

export function addPeriod(entry: ArchiveEntry): ArchivePeriod {
  const name = freeName('新时段', namesIn(entry));
  const period = { ...newPeriod(name), id: freshId() };
  archTimingSeed(period, entry.plan);
  entry.periods = [...(entry.periods ?? []), period];
  if (entry.periodFlow) delete entry.periodFlow[name];
  return period;
}

/** Somebody deletes a period: its plan goes with it, also one that was filed by hand. */
export function dropPlan(entry: ArchiveEntry, period: ArchivePeriod): void {
  delete planOfPeriod(entry, period)?.fromNew;
}

/** The last period stays. */
export function removePeriod(entry: ArchiveEntry, index: number): boolean {
  const period = entry.periods?.[index];
  if (!period || entry.periods!.length < 2) return false;
  dropPlan(entry, period);
  entry.periods!.splice(index, 1);
  if (!entry.periods!.some((p) => p.name === period.name)) delete entry.periodFlow?.[period.name];
  return true;
}

/** What was optimised for a period no longer holds. A cycle that the user has fixed does. */
export function outdate(period: ArchivePeriod): void {
  period.outdated = true;
  delete period.optPhases;
  delete period.phaseCount;
  if (period.cycleMode !== 'custom') period.C = '';
}

/** Gives a period another name, and its flows and plan with it; refuses the name of another period. */
export function renamePeriod(entry: ArchiveEntry, period: ArchivePeriod, name: string): boolean {
  if (name === period.name) return true;
  if (bearerOf(entry, name, period)) return false;
  const map = archPeriodFlowMap(entry, period);
  const shared = entry.periods?.some((p) => p !== period && p.name === period.name);
  const plan = planOfPeriod(entry, period);
  if (plan) plan.name = name;
  const { [period.name]: _, ...rest } = entry.periodFlow ?? {};
  entry.periodFlow = { ...(shared ? entry.periodFlow : rest), [name]: shared ? { ...map } : map };
  if (shared) period.name = name;
  else keepKey(period, periodKey, () => Object.assign(period, { name }));
  return true;
}

/** Numbers periods that bear the name of another, as older versions let them. Each goes on with the flows they shared. */
export function separatePeriods(entry: ArchiveEntry): void {
  const seen = new Set<string>();
  for (const period of entry.periods ?? []) {
    const name = period.name.trim();
    if (seen.has(name)) renamePeriod(entry, period, freeName(name, namesIn(entry)));
    seen.add(period.name.trim());
  }
}

/** Turns the solved phases of a period into a list of its own, unless it has one. */
export function archPhaseToCustom(entry: ArchiveEntry, period: ArchivePeriod): void {
  if (period.phaseMode === 'custom' && period.customPhases?.length) return;
  const solved = archPeriodAutoPhases(entry, period).list;
  period.customPhases = solved.length
    ? solved.map((p) => ({ k: p.k, ...loneApproach(p), time: phaseSeconds(p.time) }))
    : [{ k: 'ew_str', time: 25 }];
  period.phaseMode = 'custom';
}

export type CycleChoice = NonNullable<ArchivePeriod['algo']> | 'manual';

/** Lets an algorithm choose the cycle, or the user, who starts from what the algorithm would choose. */
export function chooseCycle(entry: ArchiveEntry, period: ArchivePeriod, choice: CycleChoice): void {
  if (choice !== 'manual') {
    Object.assign(period, { algo: choice, cycleMode: 'auto', cycleBy: 'auto', C: '' });
    return;
  }
  if (!(num(period.C) > 0)) period.C = archPeriodAutoPhases(entry, period).C || 120;
  Object.assign(period, { cycleMode: 'custom', cycleBy: 'user' });
}

export function enterCycle(period: ArchivePeriod, text: string): void {
  period.C = text.trim() ? num(text) : '';
  if (num(period.C) > 0) period.cycleBy = 'user';
}

export function enterTiming(period: ArchivePeriod, key: keyof Timing, text: string): void {
  period.timing = { ...period.timing, [key]: num(text, USUAL_TIMING[key]) };
}

/** The movement whose flow a lane shows: that of its whole approach. */
export function archLaneMv({ t }: Pick<SpotLane, 't'>): Movement {
  if (t === 'right' || t === 'sr') return 'R';
  return ['left', 'leftU', 'usturn', 'lr'].includes(t) ? 'L' : 'T';
}

export function archLaneFlowVal(
  entry: ArchiveEntry,
  period: ArchivePeriod,
  ref: ArmRef,
  lane: SpotLane,
): number {
  const movement = archLaneMv(lane);
  const stored = archPeriodFlowMap(entry, period)[`${ref}.${movement}`];
  return given(stored)
    ? Math.max(0, Math.round(num(stored)))
    : archPeriodArmMoves(entry, period, ref)[movement];
}
