/** Where lanes lead. A T junction lacks a road, into which nobody can turn. */

import { phaseType } from '../model/phase-types.ts';
import {
  type ArmRef,
  COMPASS,
  type Compass,
  type LaneType,
  type SpotDesign,
  type SpotLane,
  type SpotShape,
} from '../model/spot.ts';
import { LEADS_TO, type Movement, releasedBy } from '../phases/phase-key.ts';
import { SPOT_DIR_LABEL, SPOT_DIR_NAME, spotArmRef, spotArmsOf } from './design.ts';

const MOVEMENTS = ['L', 'T', 'R'] as const;
const isOpen = (shape: SpotShape, from: ArmRef, mov: Movement): boolean =>
  shape === 'custom' || spotArmsOf(shape).includes(LEADS_TO[from as Compass][mov]);

/** The movements of an approach that lead to no road. */
export const closedTurns = (shape: SpotShape, from: ArmRef): Movement[] =>
  MOVEMENTS.filter((mov) => !isOpen(shape, from, mov));

/**
 * Lanes that a junction begins with, made to lead where it has a road: those on the through road of a T junction go
 * straight on, and those that would go straight on turn, the left half of the lanes to the left.
 */
export function leadOn(shape: SpotShape, dir: Compass, lanes: readonly SpotLane[]): SpotLane[] {
  const closed: LaneType[] = closedTurns(shape, dir).map((mov) => ALONE[mov]);
  const middle = (lanes.length - 1) / 2;
  const turning = (i: number): LaneType => (i === middle ? 'lr' : i < middle ? 'left' : 'right');
  return lanes.map((lane, i) =>
    closed.includes(lane.t) ? { ...lane, t: closed.includes('straight') ? turning(i) : 'straight' } : lane,
  );
}

/** Where the traffic of a lane goes. Whoever turns round needs no other road. */
export const TURNS: Readonly<Record<LaneType, readonly Movement[]>> = {
  left: ['L'],
  leftU: ['L'],
  straight: ['T'],
  right: ['R'],
  sl: ['L', 'T'],
  variable: ['L', 'T'],
  sr: ['T', 'R'],
  lr: ['L', 'R'],
  usturn: [],
};
const ALONE = { L: 'left', T: 'straight', R: 'right' } as const satisfies Record<Movement, LaneType>;
export const TURN_NAME: Readonly<Record<Movement, string>> = { L: '左转', T: '直行', R: '右转' };

/** Whether lanes of this type lead to a missing road, if only in part. They can't be chosen: that would get green for nobody. */
export const lacksRoad = (shape: SpotShape, from: ArmRef, type: LaneType): boolean =>
  !!TURNS[type]?.some((mov) => !isOpen(shape, from, mov));

/** Whether nobody can leave by lanes of this type. They take no flow. */
export const leadsNowhere = (shape: SpotShape, from: ArmRef, type: LaneType): boolean =>
  !!TURNS[type]?.length && TURNS[type].every((mov) => !isOpen(shape, from, mov));
export const NO_ROAD = '该方向没有道路';
export const CLOSED_LANE = '此车道驶往的方向没有道路，请先更换车道类型';

/** What a lane that is added to an approach is for: the way ahead or, where there is none, a turn. */
export function turnOfNew(s: SpotDesign, ref: ArmRef): LaneType {
  const lanes: SpotLane[] = [...(spotArmRef(s, ref)?.lanes ?? []), { t: 'straight', q: 0 }];
  return s.type === 'custom' ? 'straight' : leadOn(s.type, ref as Compass, lanes).at(-1)!.t;
}

/** What of a lane's traffic still has a road, and the lane for that. */
export function openLane(shape: SpotShape, from: Compass, lane: SpotLane): { lane: SpotLane; share: number } {
  const turns = TURNS[lane.t] ?? [];
  const open = turns.filter((mov) => isOpen(shape, from, mov));
  if (open.length === turns.length) return { lane, share: 1 };
  return open.length ? { lane: { ...lane, t: ALONE[open[0]] }, share: 0.5 } : { lane, share: 0 };
}

/** Phases that let somebody go where there is a road. */
export const openPhases = <T extends { k: string }>(shape: SpotShape, phases: readonly T[]): T[] =>
  phases.filter(({ k }) =>
    releasedBy(k).some(({ from, mov }) => spotArmsOf(shape).includes(from) && isOpen(shape, from, mov)),
  );

/**
 * Takes the traffic towards a road that the design's shape lacks out of its lanes, and the phases out of its own that served
 * nothing else. Tells which they were.
 */
export function closeRoad(s: Pick<SpotDesign, 'type' | 'arms' | '__archCustomPhases'>): string[] {
  const gone: string[] = [];
  for (const dir of spotArmsOf(s.type)) {
    const arm = s.arms[dir];
    const closed = closedTurns(s.type, dir);
    if (!arm || s.type === 'custom' || !closed.length) continue;
    for (const mov of closed)
      if (arm.lanes.some((lane) => lane.q > 0 && TURNS[lane.t]?.includes(mov)))
        gone.push(`${SPOT_DIR_LABEL[dir]}${TURN_NAME[mov]}`);
    arm.lanes = arm.lanes.map((given) => {
      const { lane, share } = openLane(s.type, dir, given);
      return share < 1 ? { ...lane, q: Math.round(lane.q * share) } : lane;
    });
  }
  const own = s.__archCustomPhases;
  if (own?.length && s.type !== 'custom') {
    const open = openPhases(s.type, own);
    gone.push(...own.filter((p) => !open.includes(p)).map(({ k }) => `「${phaseType(k).n}」相位`));
    if (open.length < own.length) s.__archCustomPhases = open;
  }
  return gone;
}

/** What to say of it. */
export function closedNote(shape: SpotShape, gone: readonly string[]): string {
  const sides = COMPASS.filter((dir) => !spotArmsOf(shape).includes(dir)).map((dir) => SPOT_DIR_NAME[dir]);
  return `路口${sides.join('')}侧没有道路，已去掉驶往该侧的流量和绿灯：${gone.join('、')}`;
}
