/** Brings an optimised design back into the archive period and into the scheme that it was opened for. */
import { localDateTime } from '../../core/kit/local-time.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow, TimingScheme } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { archArmMoveOf, MOVEMENTS } from '../periods/flows.ts';
import { TIMING_KEYS } from '../periods/periods.ts';
import { planText, qvPlanFlowTotal, qvSyncPeriodsToSchemes } from '../schemes/period-schemes.ts';
import { schemeSnapshot } from '../schemes/schemes.ts';

/** The flows of a design by movement, as periods keep them. */
export function qvOptFlowMapOf(design: SpotDesign): PeriodFlow {
  const map: PeriodFlow = {};
  for (const { ref, arm } of archPeriodArmList(design)) {
    const moves = arm.lanes?.length ? archArmMoveOf({ plan: design }, ref) : null;
    for (const m of MOVEMENTS) if (moves) map[`${ref}.${m}`] = moves[m];
  }
  return map;
}

/** The cycle that a result runs, in whole seconds; 0 when it has none. */
export const cycleOfResult = (res: Pick<SpotSolveResult, 'Cact' | 'C0'> | null | undefined): number =>
  Math.round(num(res?.Cact) || num(res?.C0));

function takePhases(period: ArchivePeriod, phases: SpotSolveResult['phases']): void {
  if (!phases.length) return;
  const seconds = phases.map((phase) => Math.round(num(phase.time)));
  period.optPhases = phases.map(({ name = '', key = '' }, i) => ({ name, key, time: seconds[i] }));
  period.phaseCount = phases.length;
  const own = period.customPhases;
  if (period.phaseMode === 'custom' && own?.length === phases.length)
    period.customPhases = own.map(({ k }, i) => ({ k: k || phases[i].k || 'ew_str', time: seconds[i] }));
}

/** False when the entry has no such period. */
export function qvOptPeriodWriteBack(
  design: SpotDesign,
  entry: ArchiveEntry | null | undefined,
  name: string,
  res: SpotSolveResult,
): boolean {
  const period = name ? entry?.periods?.find((p) => p.name === name) : null;
  if (!entry || !period) return false;
  entry.periodFlow = { ...entry.periodFlow, [name]: qvOptFlowMapOf(design) };
  period.timing ??= {};
  for (const key of TIMING_KEYS) period.timing[key] = num(design[key], period.timing[key]);
  const C = cycleOfResult(res);
  if (C) {
    // A solved cycle never becomes one that the user fixed.
    if (period.cycleBy !== 'user') Object.assign(period, { cycleBy: 'opt', cycleMode: 'auto' });
    period.C = C;
  }
  const algo = design.algo || period.algo || 'webster';
  period.algo = algo === 'shortest' ? 'min' : algo;
  takePhases(period, res.phases);
  delete period.noScheme;
  qvSyncPeriodsToSchemes(entry);
  return true;
}

/** What a scheme takes over from a design that was solved for it. */
export function schemeTiming(
  design: SpotDesign,
  res: SpotSolveResult | null | undefined,
  before: TimingScheme = {},
): Partial<TimingScheme> {
  const C = cycleOfResult(res) || Math.round(num(before.C));
  const phaseCount = res?.phases.length || before.phaseCount || 0;
  const flowTotal = qvPlanFlowTotal(design);
  return {
    C,
    phaseCount,
    snapshot: schemeSnapshot(design),
    ...(flowTotal > 0 && { flowTotal }),
    plan: planText(C, phaseCount),
    planUpdated: true,
    planUpdatedAt: localDateTime(),
  };
}

/** Puts a copy of a scheme into a design's list, over the one that it has of the same id or name. */
export function mergeScheme(design: SpotDesign, scheme: TimingScheme): void {
  const name = scheme.name?.trim();
  const own =
    design.schemes.find((s) => s.id === scheme.id) ?? design.schemes.find((s) => s.name?.trim() === name);
  const copy = structuredClone(scheme);
  if (own) Object.assign(own, copy);
  else design.schemes.push(copy);
}
