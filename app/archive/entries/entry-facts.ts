/**
 * What every view says of an entry: who controls it, the phases that stand for its timing, and the cycle that
 * goes with them.
 */

import { spotSolveOf } from '../../core/junction/solver.ts';
import { localDateTime, localMs } from '../../core/kit/local-time.ts';
import { timeHere } from '../../core/kit/service-clock.ts';
import type { ArchiveEntry, LineSyncRecord, StoredPhase } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { hasLanes } from '../periods/approaches.ts';
import { archNormPhaseList, type PhaseRow } from '../periods/period-phases.ts';
import { hasTraffic } from '../periods/typed-traffic.ts';
import { timedAt } from '../sync/line-timing.ts';
import { JunctionSet } from '../sync/same-junction.ts';

/** Control modes as entries store them. Imported ones may hold any text. */
export const CONTROL_MODES = ['单点优化', '干线绿波', '单点定时控制'] as const;

/** All junctions that lie on a line. */
export const lineJunctions = (lines: readonly Line[]): JunctionSet<Intersection> =>
  new JunctionSet(lines.flatMap((line) => line.intersections));

export function controlOf(entry: ArchiveEntry, onLines: JunctionSet<Intersection>): string {
  const mode = entry.ctrlMode || (onLines.find(entry) ? '干线绿波' : '单点优化');
  return entry.standalone && mode === '干线绿波' ? '单点优化' : mode;
}

export function archCtrlCls(mode: string): 'c-line' | 'c-timed' | 'c-spot' {
  if (mode === '干线绿波') return 'c-line';
  return mode === '单点定时控制' ? 'c-timed' : 'c-spot';
}

export function archCtrlLabel(mode: string): string {
  return mode === '干线绿波' ? '干线协调控制' : mode || '单点优化';
}

export interface PhaseSet {
  list: PhaseRow[];
  /** Where the phases come from; nothing when there are none. */
  src: 'line' | 'scheme' | 'plan' | 'period' | 'solve' | '';
  /** The line with its stamp, or the scheme or the period. */
  pname?: string;
}

const MIN_GREEN = 5;

/** Shares the greens of solved phases out anew, so that they fill the stored cycle. */
function fitCycle(list: readonly PhaseRow[], C: number): PhaseRow[] {
  const sum = (field: 'green' | 'yellow' | 'red') => list.reduce((total, phase) => total + phase[field], 0);
  const room = C - sum('yellow') - sum('red');
  const greens = sum('green');
  if (!(C > 0 && greens > 0 && room >= MIN_GREEN * list.length)) return [...list];
  return list.map((phase) => {
    const green = Math.max(MIN_GREEN, Math.round((phase.green * room) / greens));
    return { ...phase, green, time: Math.round(green + phase.yellow + phase.red) };
  });
}

function solved(entry: ArchiveEntry): PhaseSet {
  const none: PhaseSet = { list: [], src: '' };
  if (!hasLanes(entry.plan)) return none;
  try {
    // The solver may drop a field of the design itself; what it holds stays untouched.
    const res = spotSolveOf({ ...entry.plan });
    if (res.noCalc || !res.phases.length) return none;
    return { list: fitCycle(archNormPhaseList(res.phases, entry.plan), num(entry.C)), src: 'solve' };
  } catch {
    return none;
  }
}

/** Phases that come from an arterial. */
export function lineSet(
  { line, lineName, savedAt = '', solutionAt = '' }: Partial<LineSyncRecord>,
  phases: readonly StoredPhase[],
  plan?: SpotDesign,
): PhaseSet {
  const pname = [lineName || line || '干线', timedAt({ savedAt, solutionAt })].filter(Boolean).join(' · ');
  const list = archNormPhaseList(phases, plan).map((row, i) => ({ ...row, coord: !!phases[i].coord }));
  return { list, src: 'line', pname };
}

/** The phases that stand for an entry's stored timing, from the first source that has any. */
export function archPhaseSet(entry: ArchiveEntry): PhaseSet {
  const { linePhases, plan, periods } = entry;
  if (linePhases?.phases?.length) return lineSet(linePhases, linePhases.phases, plan);
  if (plan?.phases?.length) return { list: archNormPhaseList(plan.phases, plan), src: 'plan' };
  const period = periods?.find((p) => p.phaseMode === 'custom' && p.customPhases?.length);
  if (period)
    return { list: archNormPhaseList(period.customPhases!, plan), src: 'period', pname: period.name };
  return solved(entry);
}

/** The cycle that belongs to these phases, s; 0 for none. */
export function cycleOf({ list, src }: PhaseSet, entry: ArchiveEntry): number {
  const lineC = src === 'line' ? Math.round(num(entry.linePhases?.C)) : 0;
  return lineC || Math.round(sum(list, 'time')) || num(entry.C);
}

export function archCycleOf(entry: ArchiveEntry): number {
  return cycleOf(archPhaseSet(entry), entry);
}

/** Beside drawings of a junction's flows and loads. */
export const trafficNote = (entry: ArchiveEntry): string =>
  entry.plan && !hasTraffic(entry) ? '尚未录入流量，此处为初始值' : '';

/** When an entry was saved last, or the traffic of its periods typed, which is in it at once; both by this machine's clock. */
export function judgedAt({ savedAt, typedLast }: ArchiveEntry): string | undefined {
  const typed = typedLast && timeHere(localMs(typedLast.at));
  return typed && typed > localMs(savedAt) ? localDateTime(new Date(typed)) : savedAt;
}

export const createdAt = (entry: ArchiveEntry): string => entry.createdAt || entry.savedAt || '';
