/** What belongs to the timing of a scheme, and passes between its design and the open one. */
import { followApproaches } from '../../core/junction/approaches.ts';
import { withoutArterial } from '../../core/junction/design.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { lanesWithFlowsOf } from '../periods/lane-flows.ts';
import { designOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { isOwnScheme } from './period-schemes.ts';
import { archSchemeKey } from './running.ts';

/** What loading a scheme copies into the design. */
export const SPOT_SCHEME_LOAD_KEYS = [
  'type',
  'mode',
  'algo',
  'k',
  'allowOverlap',
  'ctrlMode',
  'yellow',
  'allRed',
  'lost',
  'phf',
  'satFlow',
  'leftTh',
  'manualC',
  'waitArea',
  'median',
  'chanIsle',
  'arms',
  'carms',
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

/** The period that runs a scheme. */
export function periodOf(entry: ArchiveEntry, scheme: TimingScheme): ArchivePeriod | undefined {
  const runsIt = (period: ArchivePeriod): boolean => {
    const own = planOfPeriod(entry, period);
    return !!own && archSchemeKey(own) === archSchemeKey(scheme);
  };
  const named = entry.periods?.filter(({ name }) => name.trim() === scheme.name?.trim());
  return named?.find(runsIt) ?? (scheme.fromPeriod ? named?.[0] : undefined);
}

/** An imported scheme has no design of its own, only a cycle: the junction's lanes are timed for that. */
function inItsCycle(
  design: SpotDesign | undefined,
  { C, fromTemplate }: TimingScheme,
): SpotDesign | undefined {
  return design && C && !fromTemplate ? { ...design, manualC: C } : design;
}

/** The junction's own schemes run only without its arterial. */
const timingOfScheme = (
  { source }: TimingScheme,
  design: SpotDesign | null | undefined,
): SpotDesign | undefined =>
  design && source !== 'arterial' ? withoutArterial(design) : (design ?? undefined);

/** The design that a scheme runs: the one that it was last saved with; without that its period's, or the entry's. */
export function designOfScheme(
  scheme: TimingScheme,
  entry: ArchiveEntry | null | undefined,
): SpotDesign | undefined {
  if (scheme.snapshot?.arms) return timingOfScheme(scheme, scheme.snapshot);
  const period = entry && periodOf(entry, scheme);
  const design = (period && designOfPeriod(entry, period)) || entry?.plan;
  return timingOfScheme(scheme, inItsCycle(design, scheme));
}

/** What to go on working with: the junction's present lanes, with what the scheme's period or the scheme was given. */
export function designToEdit(scheme: TimingScheme, entry: ArchiveEntry): SpotDesign | undefined {
  const period = periodOf(entry, scheme);
  if (period) return designOfPeriod(entry, period) ?? undefined;
  return timingOfScheme(scheme, ownDesignOf(scheme, entry));
}

/** The same for a scheme that belongs to no period. */
export function ownDesignOf(scheme: TimingScheme, { plan }: ArchiveEntry): SpotDesign | undefined {
  const saved = scheme.snapshot;
  if (isOwnScheme(scheme)) return plan ?? saved ?? undefined;
  if (!saved?.arms) return inItsCycle(plan, scheme) ?? saved ?? undefined;
  if (!plan?.arms) return saved;
  const { type, mode, waitArea, median, chanIsle } = plan;
  const design = { ...saved, type, mode, waitArea, median, chanIsle, ...lanesWithFlowsOf(plan, saved) };
  followApproaches(design, saved);
  return design;
}

/**
 * Gives the period of the entry that the open design was opened for, or the scheme if that belongs to no period. Nothing
 * when it was opened for the junction as a whole, when the entry has lost them, or for what an arterial has issued.
 */
export function openedFor(
  { __scheme, __period }: Pick<SpotDesign, '__scheme' | '__period'>,
  entry: ArchiveEntry,
): { name: string; period?: ArchivePeriod; scheme?: TimingScheme } | null {
  const own = entry.schemes?.filter(({ source }) => source !== 'arterial');
  const scheme = __scheme && own?.find((s) => archSchemeKey(s) === __scheme);
  const period = scheme ? periodOf(entry, scheme) : entry.periods?.find((p) => p.name === __period);
  if (period) return { name: period.name, period };
  return scheme ? { name: scheme.name ?? '', scheme } : null;
}

/** What the open design was there for, once its entry has lost that; in words. */
export function lostPart(s: SpotDesign, entry: ArchiveEntry): string {
  if (!(s.__period || s.__scheme) || openedFor(s, entry)) return '';
  return s.__period ? `时段「${s.__period}」` : '该时段方案';
}

/** The name of the period or the scheme that the open design is timed for without the arterial, whoever controls the junction. */
export function openedAlone(s: SpotDesign, entry: ArchiveEntry | null): string {
  const part = openedFor(s, entry ?? { id: '', name: s.name, schemes: s.schemes });
  return part ? part.name || '时段方案' : '';
}
