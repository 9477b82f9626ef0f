/** Keeps protected left turns of lanes and left-turn phases of a period's own list in step. */
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { phaseType } from '../../core/model/phase-types.ts';
import type { ArmRef, Axis, Compass, LaneType, SpotLane } from '../../core/model/spot.ts';
import { archPhaseListOf } from './period-phases.ts';

const AXIS_OF: Readonly<Record<string, Axis>> = { E: 'ew', W: 'ew', N: 'ns', S: 'ns' };
const ARMS_OF: Readonly<Record<Axis, readonly Compass[]>> = { ew: ['E', 'W'], ns: ['S', 'N'] };
const LEFT_LANES: readonly LaneType[] = ['left', 'leftU', 'usturn', 'lr'];

/** The axis of an approach; custom approaches have none. */
export const archAxisOfRef = (ref: ArmRef): Axis | null => AXIS_OF[ref] ?? null;
export const archLeftKeyForAxis = (axis: Axis): string => `${axis}_left`;

/** The left-turn phases that a lane can be kept out of. */
export function archLeftPhaseKeys(entry: ArchiveEntry, period: ArchivePeriod): string[] {
  const own = archPhaseListOf(entry, period).list.map((phase) => phase.key);
  const left = own.filter((key) => phaseType(key).left || phaseType(key).tl);
  return [...new Set([...left, 'ew_left', 'ns_left'])];
}

export function archLeftLanesOfAxis({ plan }: ArchiveEntry, axis: Axis): SpotLane[] {
  if (!plan || plan.type === 'custom') return [];
  return ARMS_OF[axis]
    .flatMap((ref) => plan.arms?.[ref]?.lanes ?? [])
    .filter((lane) => LEFT_LANES.includes(lane.t));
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

/** The period's own phases have changed: left turns that they serve alone are protected, in every period. */
export function archSyncPhasesToLanePro(entry: ArchiveEntry, period: ArchivePeriod): void {
  if (period.phaseMode !== 'custom') return;
  for (const axis of ['ew', 'ns'] as const) {
    const keys = [axis, ...ARMS_OF[axis]].map((side) => `${side.toLowerCase()}_left`);
    if (!period.customPhases?.some(({ k }) => keys.includes(k))) continue;
    for (const lane of archLeftLanesOfAxis(entry, axis)) lane.ltMode = 'pro';
  }
}
