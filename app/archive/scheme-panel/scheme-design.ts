/** What belongs to the timing of a scheme, and passes between its design and the open one. */
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { phaseSeconds } from '../periods/period-phases.ts';
import { archPeriodPlanCfg } from '../periods/period-plan.ts';

export const SPOT_SCHEME_LOAD_KEYS = [
  ...(['type', 'mode', 'algo', 'k', 'allowOverlap', 'ctrlMode', 'yellow', 'allRed', 'lost', 'phf'] as const),
  ...(['satFlow', 'leftTh', 'manualC', 'waitArea', 'median', 'chanIsle', 'arms', 'carms'] as const),
  '__archCustomPhases',
] satisfies (keyof SpotDesign)[];

/** Times that somebody gave: a design without them must not inherit another's. */
const GIVEN_TIMES = ['__archCustomPhases', '__manualGreen', '__greensProposed', 'lineTimeMap'] as const;

/** Name, position and schemes stay: they are the junction's. */
export function takeTiming(to: Partial<SpotDesign>, from: SpotDesign): void {
  if (to === from) return;
  for (const key of GIVEN_TIMES) delete to[key];
  for (const key of [...SPOT_SCHEME_LOAD_KEYS, ...GIVEN_TIMES])
    if (from[key] !== undefined) Object.assign(to, { [key]: structuredClone(from[key]) });
}

/** The phases that the user has set for a period. */
export function phasesOfPeriod({ phaseMode, customPhases }: ArchivePeriod): SpotDesign['__archCustomPhases'] {
  if (phaseMode !== 'custom' || !customPhases?.length) return undefined;
  return customPhases.map((p) => ({
    k: p.k || (p as { key?: string }).key || 'ew_str',
    time: phaseSeconds(p.time),
  }));
}

/** The design that a period runs, with nothing of the timing that the entry as a whole was given. */
export function designOfPeriod(entry: ArchiveEntry, period: ArchivePeriod): SpotDesign | null {
  const plan = archPeriodPlanCfg(entry, period);
  if (!plan) return null;
  const { __manualGreen, __greensProposed, lineTimeMap, ...design } = plan;
  return { ...design, __archCustomPhases: phasesOfPeriod(period) };
}

/** What the scheme was last saved with; without that the flows of its period, else the entry's own design. */
export function designOfScheme(
  scheme: TimingScheme,
  entry: ArchiveEntry | null | undefined,
): SpotDesign | undefined {
  if (scheme.snapshot?.arms) return scheme.snapshot;
  const period = scheme.fromPeriod && entry?.periods?.find((p) => p.name.trim() === scheme.name?.trim());
  return (period && designOfPeriod(entry!, period)) || entry?.plan;
}
