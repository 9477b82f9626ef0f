/** The design that a period runs: the entry's, with the flows and the timing of the period. */
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotDesign, SpotLane, SpotSolveResult } from '../../core/model/spot.ts';
import { spotLaneShare } from '../../spot/solver/movements.ts';
import { spotSolveOf } from '../../spot/solver/solver.ts';
import { archiveArmRefs, archPeriodArmList, workingCopy } from './approaches.ts';
import { type ArmMoves, archPeriodArmMoves, archPeriodFlowMap, MOVEMENTS } from './flows.ts';
import { archTimingOf, fixedCycle, given } from './periods.ts';

const whole = (value: number): number => Math.max(0, Math.round(value));
const flowOf = (lanes: readonly SpotLane[]): number => lanes.reduce((sum, lane) => sum + num(lane.q), 0);

/**
 * Gives lanes the flows that their approach's movements ask for. Movements that share lanes settle against each
 * other in three passes.
 */
export function placeMovements(lanes: readonly SpotLane[], wanted: Partial<ArmMoves>): void {
  for (let pass = 0; pass < 3; pass++) {
    for (const movement of MOVEMENTS) {
      const target = wanted[movement];
      if (target === undefined) continue;
      const serving = lanes.filter((lane) => spotLaneShare(lane, movement) > 0);
      const share = serving.reduce((sum, lane) => sum + spotLaneShare(lane, movement), 0);
      const now = serving.reduce((sum, lane) => sum + num(lane.q) * spotLaneShare(lane, movement), 0);
      for (const lane of serving) {
        if (now > 0.01) lane.q = whole((num(lane.q) * target) / now);
        else if (target > 0) lane.q = whole(target / share);
      }
    }
  }
}

export function archPeriodPlanOf(
  entry: Pick<ArchiveEntry, 'plan' | 'periodFlow'>,
  period: ArchivePeriod,
): SpotDesign | null {
  if (!entry.plan) return null;
  const plan = workingCopy(entry.plan);
  const map = archPeriodFlowMap(entry, period);
  for (const { ref, arm } of archPeriodArmList(plan)) {
    const lanes = arm.lanes ?? [];
    const wanted: Partial<ArmMoves> = {};
    for (const movement of MOVEMENTS) {
      const flow = map[`${ref}.${movement}`];
      if (given(flow) && num(flow, -1) >= 0) wanted[movement] = num(flow);
    }
    const total = num(map[ref]);
    if (Object.keys(wanted).length) placeMovements(lanes, wanted);
    else if (total > 0) {
      const all = flowOf(lanes);
      for (const lane of lanes) lane.q = whole(total * (all ? num(lane.q) / all : 1 / lanes.length));
    }
  }
  return plan;
}

/** What the solver gets for a period. Only a cycle that the user fixed for it is given. */
export function archPeriodPlanCfg(entry: ArchiveEntry, period: ArchivePeriod): SpotDesign | null {
  const plan = archPeriodPlanOf(entry, period);
  return (
    plan && {
      ...plan,
      ...archTimingOf(period, entry.plan),
      algo: period.algo || plan.algo,
      manualC: fixedCycle(period),
      mode: plan.mode === 'one' ? 'one' : 'sym',
    }
  );
}

/** What the lanes carry in a period, pcu/h. */
export function archPeriodTotalQ(entry: ArchiveEntry, period: ArchivePeriod): number {
  const approaches = archPeriodArmList(archPeriodPlanOf(entry, period));
  return Math.round(approaches.reduce((sum, { arm }) => sum + flowOf(arm.lanes ?? []), 0));
}

/** Spreads a total over lanes without changing their proportions. True when they had none. */
function spread(lanes: readonly SpotLane[], total: number): boolean {
  const all = flowOf(lanes);
  if (all <= 0) {
    const each = Math.floor(total / lanes.length);
    lanes.forEach((lane, i) => {
      lane.q = each + (i < total - each * lanes.length ? 1 : 0);
    });
    return true;
  }
  let rest = total;
  lanes.forEach((lane, i) => {
    lane.q = i < lanes.length - 1 ? whole((num(lane.q) * total) / all) : whole(rest);
    rest -= lane.q;
  });
  return false;
}

/** A solved design to draw the flows of; `flowEst` where some were spread over lanes that had none. */
export type FlowResult = SpotSolveResult & { flowEst: boolean };

/** The entry's design with the given flows: totals of approaches, then their movements. */
export function qvFlowResOf(
  entry: Pick<ArchiveEntry, 'plan'>,
  totals?: Readonly<Record<ArmRef, unknown>> | null,
  moves?: Readonly<Record<ArmRef, Partial<ArmMoves>>> | null,
): FlowResult | null {
  if (!entry.plan || archiveArmRefs(entry).some((approach) => approach.fallback)) return null;
  const s = workingCopy(entry.plan);
  let flowEst = false;
  for (const { ref, arm } of archPeriodArmList(s)) {
    if (!arm.lanes?.length) continue;
    const total = whole(num(totals?.[ref]));
    if (total && spread(arm.lanes, total)) flowEst = true;
    const own = moves?.[ref];
    if (own) placeMovements(arm.lanes, { L: 0, T: 0, R: 0, ...own });
  }
  return { ...spotSolveOf(s), s, flowEst };
}

/** The movements of every approach in a period, to draw them. */
export function periodMoves(entry: ArchiveEntry, period: ArchivePeriod): Record<ArmRef, ArmMoves> {
  return Object.fromEntries(
    archPeriodArmList(entry.plan).map(({ ref }) => [ref, archPeriodArmMoves(entry, period, ref)]),
  );
}
