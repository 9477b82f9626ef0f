/** From the movements of an approach to the flows of its lanes. */

import { formerRef } from '../../core/junction/approaches.ts';
import { spotArmRef } from '../../core/junction/design.ts';
import { closeRoad } from '../../core/junction/open-turns.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import type { ArmRef, SpotArm, SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { type ArmMoves, laneShare, MOVEMENTS, type Movement, movesOf, openMoves } from './flows.ts';

/** Whole parts of a whole number, in proportion to their weights. */
function apportion(total: number, weights: readonly number[]): number[] {
  const all = sum(weights);
  const exact = weights.map((weight) => total * (all ? weight / all : 1 / weights.length));
  const parts = exact.map(Math.floor);
  const order = exact.map((_, i) => i).sort((a, b) => exact[b] - parts[b] - (exact[a] - parts[a]));
  for (const i of order.slice(0, total - sum(parts))) parts[i]++;
  return parts;
}

/** Movements that share lanes settle against each other. */
function shareOut(lanes: readonly SpotLane[], served: readonly Movement[], wanted: ArmMoves): void {
  const q = lanes.map((lane) => num(lane.q));
  for (let pass = 0; pass < 20; pass++) {
    for (const m of served) {
      const shares = lanes.map((lane) => laneShare(lane, m));
      const now = sum(shares.map((share, i) => share * q[i]));
      shares.forEach((share, i) => {
        if (share) q[i] = now > 0.01 ? (q[i] * wanted[m]) / now : wanted[m] / sum(shares);
      });
    }
  }
  // Lanes of a single movement make up for what rounding does to the shared ones.
  const isShared = (lane: SpotLane): boolean => MOVEMENTS.every((m) => laneShare(lane, m) < 1);
  lanes.forEach((lane, i) => {
    lane.q = isShared(lane) ? 2 * Math.round(q[i] / 2) : 0;
  });
  for (const m of served) {
    const own = lanes.filter((lane) => laneShare(lane, m) === 1);
    const rest = wanted[m] - sum(lanes.map((lane) => laneShare(lane, m) * lane.q));
    const parts = apportion(
      Math.max(0, Math.round(rest)),
      own.map((lane) => q[lanes.indexOf(lane)]),
    );
    own.forEach((lane, i) => {
      lane.q = parts[i];
    });
  }
  // Where shared lanes can't carry the movements as asked, they carry what the others leave of the traffic none the less.
  const [shared, own] = [true, false].map((is) => lanes.filter((lane) => isShared(lane) === is));
  const left = sum(served.map((m) => wanted[m])) - sum(own.map((lane) => lane.q));
  const parts = apportion(
    left,
    shared.map((lane) => lane.q),
  );
  shared.forEach((lane, i) => {
    lane.q = parts[i];
  });
}

/**
 * Gives lanes the flows that their approach's movements ask for, in the proportions that they have; what no lane serves is left
 * out.
 */
export function placeMovements(lanes: readonly SpotLane[], wanted: ArmMoves): void {
  const served = MOVEMENTS.filter((m) => lanes.some((lane) => laneShare(lane, m)));
  const offBy = (own: readonly SpotLane[]): number => {
    const present = movesOf(own);
    return sum(served.map((m) => Math.abs(present[m] - wanted[m])));
  };
  if (!offBy(lanes)) return;
  const equal = lanes.some(({ q }) => !num(q)) && lanes.map((lane) => ({ ...lane, q: 1 }));
  shareOut(lanes, served, wanted);
  if (!equal || offBy(lanes) <= lanes.length) return;
  // A lane without traffic of its own helps where the others can't carry it as asked.
  shareOut(equal, served, wanted);
  if (offBy(equal) >= offBy(lanes)) return;
  lanes.forEach((lane, i) => {
    lane.q = equal[i].q;
  });
}

/** The movements of approaches as they were entered, which lanes can't always carry. */
export type EnteredMoves = readonly (readonly [ArmRef, ArmMoves])[];

/**
 * Closes the roads that a design's shape lacks, and tells what went. Of shared lanes half the traffic goes, but on approaches
 * of which `entered` tells how much went where.
 */
export function closeRoadKnowing(s: SpotDesign, entered: EnteredMoves): string[] {
  const before = structuredClone(s.arms);
  const gone = closeRoad(s);
  for (const [ref, moves] of entered) {
    const lanes = spotArmRef(s, ref)?.lanes ?? [];
    if (!same(lanes, spotArmRef({ ...s, arms: before }, ref)?.lanes))
      placeMovements(lanes, openMoves(s.type, ref, moves));
  }
  return gone;
}

function withTraffic<T extends SpotArm>(arm: T, lanes: readonly SpotLane[] | undefined): T {
  const own = structuredClone(arm);
  if (!lanes) return own;
  if (lanes.length === own.lanes.length && lanes.every(({ t }, i) => t === own.lanes[i].t))
    own.lanes.forEach((lane, i) => {
      lane.q = lanes[i].q;
    });
  else placeMovements(own.lanes, movesOf(lanes));
  return own;
}

/** The approaches of a design with the traffic of another one, which may know them by other numbers. */
export function lanesWithFlowsOf(
  s: Pick<SpotDesign, 'arms' | 'carms'>,
  flows: SpotDesign | null | undefined,
): Pick<SpotDesign, 'arms' | 'carms'> {
  const { arms, carms } = s;
  const filled = <T extends SpotArm>(ref: ArmRef, arm: T): T =>
    withTraffic(arm, flows ? spotArmRef(flows, formerRef(flows, s, ref))?.lanes : undefined);
  return {
    arms: Object.fromEntries(
      Object.entries(arms).map(([ref, arm]) => [ref, filled(ref, arm)]),
    ) as SpotDesign['arms'],
    ...(carms && { carms: carms.map((arm, i) => filled(`c${i}`, arm)) }),
  };
}
