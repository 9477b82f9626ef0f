/** How full a timing leaves the lanes: the load that their drawing shows doesn't know the greens. */

import { spotHcm } from '../../core/junction/delay.ts';
import { spotLaneShare } from '../../core/junction/movements.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { suggestedGreens } from '../../core/junction/suggested-greens.ts';
import type { ArmRef, SpotDesign, SpotLane, SpotSolveResult } from '../../core/model/spot.ts';

const MOVEMENTS = [
  ['L', '左转'],
  ['T', '直行'],
  ['R', '右转'],
] as const;

/** The highest v/c of the movements that a lane serves; 0 where nothing is timed. */
export type LaneLoad = (ref: ArmRef, lane: SpotLane) => number;

/** Without a cycle the greens count that would be proposed. */
export function resultLoads(res: { s: SpotDesign } | SpotSolveResult): LaneLoad {
  if (!('phases' in res) || !res.phases.length) return () => 0;
  const timed = res.noCalc ? spotSolveOf({ ...res.s, __manualGreen: suggestedGreens(res) }) : res;
  const approaches = new Map(spotHcm(timed).rows.map(({ ref, rows }) => [ref, rows]));
  return (ref, lane) => {
    const served = MOVEMENTS.filter(([m]) => spotLaneShare(lane, m) > 0).map(([, name]) => name);
    const rows = approaches.get(ref)?.filter(({ mv }) => served.includes(mv)) ?? [];
    return Math.max(0, ...rows.map(({ x }) => x));
  };
}
