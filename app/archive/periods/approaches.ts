/** The approaches of an entry, by the references under which its flows are kept. */

import { armRefs, SPOT_DIR_LABEL, spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { ArmRef, Compass, SpotArm, SpotDesign } from '../../core/model/spot.ts';

interface EntryApproach {
  ref: ArmRef;
  label: string;
  /** The entry has no approaches yet: this one is only there to take flows. */
  fallback?: true;
}

const FALLBACK: readonly Compass[] = ['E', 'W', 'S', 'N'];

/** The approaches of a design's shape that it has. */
export function archPeriodArmList(plan: SpotDesign | null | undefined): { ref: ArmRef; arm: SpotArm }[] {
  if (!plan) return [];
  return armRefs(plan).flatMap((ref) => {
    const arm = spotArmRef(plan, ref);
    return arm ? { ref, arm } : [];
  });
}

/** The same with the approach that a T junction has kept of the road that it lacks: it may come back. */
export const keptApproaches = (plan: SpotDesign | null | undefined): { ref: ArmRef; arm: SpotArm }[] =>
  archPeriodArmList(plan && plan.type !== 'custom' ? { ...plan, type: 'cross' } : plan);

/** An approach by its reference. Compass approaches that a custom junction has kept are none of its own. */
export function archArmOfPlan(plan: SpotDesign | null | undefined, ref: ArmRef): SpotArm | null {
  return plan && /^c\d+$/.test(ref) === (plan.type === 'custom') ? spotArmRef(plan, ref) : null;
}

export function archiveArmRefs({ plan }: Pick<ArchiveEntry, 'plan'>): EntryApproach[] {
  const own = archPeriodArmList(plan).map(({ ref }) => ({ ref, label: spotArmLabel(plan!, ref) }));
  return own.length ? own : FALLBACK.map((ref) => ({ ref, label: SPOT_DIR_LABEL[ref], fallback: true }));
}

/** Whether a design has anywhere for traffic to come from. */
export function hasLanes(plan: SpotDesign | null | undefined): plan is SpotDesign {
  return archPeriodArmList(plan).some(({ arm }) => arm.lanes?.length > 0);
}

/** A copy to calculate with: the entry keeps its lanes as they are. All else is shared with it. */
export function workingCopy(plan: SpotDesign): SpotDesign {
  return { ...plan, ...structuredClone({ arms: plan.arms, carms: plan.carms }) };
}
