/** The periods of an entry's day: their defaults, their normal form, and the timing parameters that hold in them. */
import { USUAL_TIMING } from '../../core/junction/design.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodTiming } from '../../core/model/archive.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';

export type Timing = Required<PeriodTiming>;

export const TIMING_KEYS = Object.keys(USUAL_TIMING) as (keyof Timing)[];

/** Fields of records may hold an empty text for nothing. */
export const given = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

const timingOf = (value: (key: keyof Timing) => number): Timing =>
  Object.fromEntries(TIMING_KEYS.map((key) => [key, value(key)])) as unknown as Timing;

/** The parameters of a design. */
export function archTimingBase(plan: SpotDesign | null | undefined): Timing {
  return timingOf((key) => num(plan?.[key], USUAL_TIMING[key]));
}

/** The parameters that hold in a period: its own, else those of the entry's design. */
export function archTimingOf(period: ArchivePeriod, plan: SpotDesign | null | undefined): Timing {
  const base = archTimingBase(plan);
  return timingOf((key) => num(period.timing?.[key], base[key]));
}

/** Makes the parameters the period's own, so that later changes of the design no longer reach it. */
export function archTimingSeed(period: ArchivePeriod, plan: SpotDesign | null | undefined): void {
  const base = archTimingBase(plan);
  period.timing ??= {};
  for (const key of TIMING_KEYS) if (!given(period.timing[key])) period.timing[key] = base[key];
  if (period.phaseMode !== 'custom') period.phaseMode = 'auto';
  if (period.cycleMode !== 'custom') period.cycleMode = 'auto';
}

export function newPeriod(name: string, start = '00:00', end = '23:59'): ArchivePeriod {
  return {
    name,
    days: 'all',
    startDate: '',
    endDate: '',
    start,
    end,
    phaseMode: 'auto',
    customPhases: [],
    cycleMode: 'auto',
    C: '',
    timing: {},
  };
}

export function archivePeriodsDefault(): ArchivePeriod[] {
  return [
    newPeriod('早高峰', '07:00', '09:00'),
    newPeriod('平峰', '09:00', '17:00'),
    newPeriod('晚高峰', '17:00', '19:00'),
    newPeriod('夜间', '19:00', '07:00'),
  ];
}

/** Gives every period what the entry as a whole held before there were periods. */
function migrate(entry: ArchiveEntry): void {
  const { C: own, ...timing } = entry.timing ?? {};
  const C = [own, entry.C].find(given) ?? '';
  for (const period of entry.periods!) {
    period.phaseMode = entry.phaseMode || 'auto';
    period.customPhases = (entry.customPhases ?? []).map(({ k, key, time }) => ({ k: k || key || '', time }));
    period.cycleMode = C === '' ? 'auto' : 'custom';
    period.C = C;
    period.timing = { ...timing };
  }
  entry.__migrated = true;
}

/** Fills in what periods of earlier versions lack. */
export function completePeriods(entry: ArchiveEntry): void {
  const isOld = entry.phaseMode !== undefined || entry.timing !== undefined || !!entry.customPhases?.length;
  if (isOld && !entry.__migrated) migrate(entry);
  for (const period of entry.periods!)
    for (const [field, value] of Object.entries(newPeriod('新时段')))
      (period as unknown as Record<string, unknown>)[field] ??= value;
}

/** The periods of an entry, complete in every field. One without any gets the default ones: they are written into it. */
export function archiveEntryPeriods(entry: ArchiveEntry): ArchivePeriod[] {
  if (!entry.periods?.length) entry.periods = archivePeriodsDefault();
  completePeriods(entry);
  return entry.periods;
}

/** Whether the user has set the timing of a period in any way. */
export function archPeriodHasBaseTiming({ timing, cycleMode, C }: ArchivePeriod): boolean {
  const isSet = (value: unknown) => given(value) && String(value).trim() !== '';
  return TIMING_KEYS.some((key) => isSet(timing?.[key])) || (cycleMode === 'custom' && num(C) > 0);
}

/** The cycle that the user has fixed for a period, s; 0 when the algorithm chooses it. */
export function fixedCycle({ cycleMode, cycleBy, C }: ArchivePeriod): number {
  return cycleMode === 'custom' && cycleBy === 'user' ? Math.max(0, Math.round(num(C))) : 0;
}

/** The length of a phase that a user may enter: whole seconds, 25 where nothing usable stands. */
export function phaseSeconds(value: unknown, max = Number.POSITIVE_INFINITY): number {
  return clamp(Math.round(num(value) || 25), 5, max);
}
