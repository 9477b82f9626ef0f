/** Left turns that are protected, and the phases that serve them. */
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { phaseType } from '../../core/model/phase-types.ts';
import type { ArmRef, Axis } from '../../core/model/spot.ts';
import { archPhaseListOf } from './period-phases.ts';

const AXIS_OF: Readonly<Record<string, Axis>> = { E: 'ew', W: 'ew', N: 'ns', S: 'ns' };

/** The axis of an approach; custom approaches have none. */
export const archAxisOfRef = (ref: ArmRef): Axis | null => AXIS_OF[ref] ?? null;
export const archLeftKeyForAxis = (axis: Axis): string => `${axis}_left`;

/** The left-turn phases that a lane can be kept out of. */
export function archLeftPhaseKeys(entry: ArchiveEntry, period: ArchivePeriod): string[] {
  const own = archPhaseListOf(entry, period).list.map((phase) => phase.key);
  const left = own.filter((key) => phaseType(key).left || phaseType(key).tl);
  return [...new Set([...left, 'ew_left', 'ns_left'])];
}

/** A lane's left turn has become protected: the period's own phases must serve it. */
export function archSyncLaneProToPhases(period: ArchivePeriod, axis: Axis | null): void {
  if (period.phaseMode !== 'custom' || !axis) return;
  const k = archLeftKeyForAxis(axis);
  period.customPhases ??= [];
  const phase = period.customPhases.find((p) => p.k === k);
  if (phase) phase.coord = true;
  else period.customPhases.push({ k, time: 25, coord: true });
}
