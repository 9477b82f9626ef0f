/** The phases of a period: solved from its flows, or a list of the user's own. */

import { roadsOf, USUAL_TIMING } from '../../core/junction/design.ts';
import { approachPhaseName } from '../../core/junction/movements.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import type { ArchiveEntry, ArchivePeriod, StoredPhase } from '../../core/model/archive.ts';
import { isCustomRef, loneApproach } from '../../core/model/lone-approach.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { hasLanes } from './approaches.ts';
import { designOfPeriod } from './period-plan.ts';
import { archTimingOf } from './periods.ts';

/** A phase as the phase bars take it. */
export interface PhaseRow extends StoredPhase {
  key: string;
  k: string;
  /** The roads of a T junction. */
  arms?: readonly string[];
  name: string;
  /**
   * Like yellow and red, never below 0: archNormPhaseList clips all three.
   */
  green: number;
  yellow: number;
  red: number;
}

interface PhaseList {
  list: PhaseRow[];
  /** Cycle, s. */
  C: number;
  /**
   * True for solved phases, also when solving gave none and only the note is filled; false for a
   * list of the user's own.
   */
  auto: boolean;
  /** Why the list is empty. */
  note: string;
}

/** Phases of any origin as rows, with the design's yellow and all-red where they have none. */
export function archNormPhaseList(
  phases: readonly StoredPhase[],
  plan: Partial<SpotDesign> | null | undefined,
): PhaseRow[] {
  return phases.map((phase) => {
    const { k, key, name, label, mov, dir, dkey, perm } = phase;
    const time = num(phase.time);
    const yellow = Math.max(0, num(phase.yellow ?? plan?.yellow ?? USUAL_TIMING.yellow));
    const red = Math.max(0, num(phase.red ?? plan?.allRed ?? USUAL_TIMING.allRed));
    // A stored green wins; otherwise it is what yellow and red leave of the time. With 3 s yellow
    // and 2 s red, 30 s gives 25 s, while 4 s gives 0, so the parts can then add up to more than
    // the time.
    const green = Math.max(0, num(phase.green ?? time - yellow - red));
    const alone = isCustomRef(dir) && plan?.carms && approachPhaseName(plan as SpotDesign, dir);
    // Either of key and k stands in for the other. Empty strings fall through as well, so an
    // approach's name is used only where the phase has neither name nor label.
    const own = { key: key || k || '', k: k || key || '', name: name || label || alone || '' };
    return { ...own, time, green, yellow, red, mov, dir, dkey, perm, ...roadsOf(plan) };
  });
}

export function archCustomPhaseList(entry: ArchiveEntry, period: ArchivePeriod): PhaseRow[] {
  const { yellow, allRed } = archTimingOf(period, entry.plan);
  const phases = (period.customPhases ?? []).map((p) => ({
    k: p.k || 'ew_str',
    ...loneApproach(p),
    time: Math.max(5, num(p.time)),
  }));
  // The period's yellow and all-red come after the spread so that they override the plan's.
  return archNormPhaseList(phases, { ...entry.plan, yellow, allRed });
}

export const BEYOND_FORMULA = '总流量比 Y≥1，自动配时无法求解；请改用「自定义相位」或先调整车道 / 流量。';

/**
 * A solver that throws yields null, which archPeriodAutoPhases then treats like a result without
 * phases.
 */
function solve(plan: SpotDesign): SpotSolveResult | null {
  try {
    return spotSolveOf(plan);
  } catch {
    return null;
  }
}

export function archPeriodAutoPhases(entry: ArchiveEntry, period: ArchivePeriod): PhaseList {
  const none = (note: string): PhaseList => ({ list: [], C: 0, auto: true, note });
  const plan = designOfPeriod(entry, period);
  if (!hasLanes(plan))
    return none('该路口档案还没有渠化（路口形状 + 车道），先在档案里画好路口再回来看自动相位。');
  const res = solve(plan);
  // Must come before the check for empty phases, or excess traffic could be reported as missing
  // traffic.
  if (res?.noCalc) return none(BEYOND_FORMULA);
  if (!res?.phases.length) return none('该时段还没有流量，录入后自动生成相位。');
  return { list: archNormPhaseList(res.phases, plan), C: Math.round(res.Cact), auto: true, note: '' };
}

export function archPhaseListOf(entry: ArchiveEntry, period: ArchivePeriod): PhaseList {
  if (period.phaseMode !== 'custom') return archPeriodAutoPhases(entry, period);
  const list = archCustomPhaseList(entry, period);
  // The cycle adds up times already raised to at least 5 s: entries of 3 and 40 s make 45.
  return { list, C: sum(list, 'time'), auto: false, note: '' };
}
