/** Left turns that have green together with the traffic coming towards them, and find too few gaps in it. */

import { num, sum } from '../model/numbers.ts';
import type { ArmRef, SpotLane, SpotSolveResult } from '../model/spot.ts';
import { greenPhases } from './delay.ts';
import { armRefs, compassOf, SPOT_OPP_DIR, spotArmLabel, spotArmRef } from './design.ts';
import { spotLaneShare } from './movements.ts';

/**
 * Up to how much traffic they can give way, pcu/h; and how large its product with the oncoming through traffic may be, where
 * that has one lane, two, and more.
 */
export const MOST_YIELDING = 240;
export const MOST_CROSSING = [50_000, 90_000, 110_000];

/** What lanes carry of a movement. Whoever gives way still turns left, though he goes with the through traffic. */
const carried = (lanes: readonly SpotLane[], mov: 'L' | 'T'): number =>
  sum(lanes.map(({ t, q }) => q * spotLaneShare({ t }, mov)));

/** Whether an arterial whose times are adopted gives an approach's left turns green that the design doesn't. */
function hasLineGreen({ cycSrc, s }: SpotSolveResult, ref: ArmRef): boolean {
  const axis = 'EW'.includes(compassOf(s, ref)) ? 'ew' : 'ns';
  return cycSrc === 'line' && [`${axis}_L`, `one_${ref}`].some((key) => num(s.lineTimeMap?.[key]) > 0);
}

/** The approaches whose left turns need a phase of their own and have none, with what that does to the delay, in words. */
export function blockedLeftTurns(res: SpotSolveResult): string {
  const { s } = res;
  const lanesOf = (ref: string): SpotLane[] => spotArmRef(s, ref)?.lanes ?? [];
  const isOncoming = (ref: string) => (other: string) =>
    SPOT_OPP_DIR[compassOf(s, other)] === compassOf(s, ref);
  const blocked = armRefs(s).flatMap((ref) => {
    const own = greenPhases(res, ref);
    const facing = armRefs(s).filter(isOncoming(ref));
    const oncoming = facing.flatMap((other) => greenPhases(res, other).T);
    const yielding = lanesOf(ref).filter((lane) =>
      (spotLaneShare(lane, 'L') ? own.L : own.T).some((phase) => oncoming.includes(phase)),
    );
    const through = facing.flatMap(lanesOf).filter(({ t }) => spotLaneShare({ t }, 'T') > 0);
    const [left, against] = [carried(yielding, 'L'), carried(through, 'T')];
    const most = MOST_CROSSING[Math.min(through.length, MOST_CROSSING.length) - 1];
    const isBlocked =
      !hasLineGreen(res, ref) && against > 0 && (left > MOST_YIELDING || left * against > most);
    const flows = `左转 ${Math.round(left)} pcu/h，对向直行 ${Math.round(against)} pcu/h`;
    return isBlocked ? `${spotArmLabel(s, ref)}${flows}` : [];
  });
  return blocked.length && !res.noCalc
    ? `左转与对向直行同放，空档不够：${blocked.join('；')}。延误按没有对向来车计算，实际会高得多，宜设左转专用相位`
    : '';
}
