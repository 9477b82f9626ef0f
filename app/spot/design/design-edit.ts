/** Edits of the open design's approaches and lanes. Each ends with the design solved and drawn. */

import {
  addApproach,
  editApproaches,
  freeDirection,
  LEAST_APPROACHES,
  removeApproach,
  whyNoApproach,
} from '../../core/junction/approaches.ts';
import {
  ADDED_LANE_FLOW,
  defaultSatFlow,
  fourLanes,
  laneSatFlow,
  SPOT_WA_TYPES,
  spotArmRef,
} from '../../core/junction/design.ts';
import { turnOfNew } from '../../core/junction/open-turns.ts';
import { dropUnfit } from '../../core/junction/phases-fit.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { LANES_FULL, MOST_LANES } from '../../core/model/limits.ts';
import { clamp, num } from '../../core/model/numbers.ts';
import type { ArmRef, LaneType, SpotLane } from '../../core/model/spot.ts';
import { snapAngle } from './custom-approaches.ts';

/** Solves and draws the design after an edit. Whoever may edit sees what comes of it, also without the right to calculate. */
export function edited(): void {
  qv.spotShow();
}

/**
 * Gives the lane held in the design, which callers change in place, or null when the approach or
 * the index does not exist.
 */
export function laneAt(ref: ArmRef, index: number): SpotLane | null {
  return spotArmRef(qv.spotEnsure(), ref)?.lanes[index] ?? null;
}

/**
 * Shared path of the lane setters: looks the lane up, changes it, then solves and draws. A lane
 * that no longer exists skips the change, but the drawing is still renewed.
 */
function editLane(ref: ArmRef, index: number, change: (lane: SpotLane) => void): void {
  const lane = laneAt(ref, index);
  if (lane) change(lane);
  edited();
}

const operations = {
  spotSetArmName(ref: ArmRef, name: string): void {
    const s = qv.spotEnsure();
    const arm = spotArmRef(s, ref);
    // The name and nameAuto change together, inside the callback of editApproaches, while the lane
    // and width edits write to the design directly.
    if (arm) editApproaches(s, () => Object.assign(arm, { name, nameAuto: false }));
    edited();
  },

  spotSetCrossLen(ref: ArmRef, metres: unknown): void {
    const arm = spotArmRef(qv.spotEnsure(), ref);
    // The width is held at 4 or more, so an entry of 2 is stored as 4.
    if (arm) arm.crossLen = Math.max(4, num(metres, 20));
    edited();
  },

  spotAddLane(ref: ArmRef): void {
    const s = qv.spotEnsure();
    // An unknown approach yields a fresh empty list, so the lane pushed below ends up in a list
    // the design does not hold.
    const lanes = spotArmRef(s, ref)?.lanes ?? [];
    if (lanes.length >= MOST_LANES) {
      qv.showToast(LANES_FULL, 'error');
      return;
    }
    // The type is worked out before the push, so turnOfNew sees the approach without the new lane.
    lanes.push({ t: turnOfNew(s, ref), q: ADDED_LANE_FLOW.design });
    edited();
  },

  spotDelLane(ref: ArmRef, index: number): void {
    // The lookup does more than allow the non-null assertion. An index of -1 finds no lane here,
    // whereas splice would count it from the end and remove the last one.
    if (laneAt(ref, index)) spotArmRef(qv.spotEnsure(), ref)!.lanes.splice(index, 1);
    edited();
  },

  spotSetLaneType(ref: ArmRef, index: number, type: LaneType): void {
    editLane(ref, index, (lane) => {
      lane.t = type;
      // The waiting area exists just for the types in SPOT_WA_TYPES, so changing to another type
      // clears it and it does not come back by itself on changing back.
      if (!SPOT_WA_TYPES.includes(type)) lane.wa = false;
    });
  },

  spotSetLaneSat(ref: ArmRef, index: number, flow: unknown): void {
    editLane(ref, index, (lane) => {
      // The entry is tried on a copy of the lane, and what laneSatFlow makes of it is stored, not
      // the raw input.
      lane.sat = laneSatFlow({ ...lane, sat: flow as number }, defaultSatFlow(qv.spotEnsure()));
    });
  },

  spotSetLaneExp(ref: ArmRef, index: number, on: boolean): void {
    editLane(ref, index, (lane) => {
      lane.exp = on;
      // The 30 m default fills in just where no positive length is set. Switching the option off
      // leaves the taper alone, so a lane with 45 m gets its 45 m back when it is switched on
      // again.
      if (on && !(num(lane.taper) > 0)) lane.taper = 30;
    });
  },

  spotSetLaneTaper(ref: ArmRef, index: number, metres: unknown): void {
    editLane(ref, index, (lane) => {
      // Same bounds as the input field of the popup: 100 is stored as 80 and 2 as 5.
      lane.taper = clamp(num(metres, 30), 5, 80);
    });
  },

  spotSetLaneWa(ref: ArmRef, index: number, on: boolean): void {
    editLane(ref, index, (lane) => {
      lane.wa = on;
    });
  },

  /** Adds an approach to a custom junction, at an angle or where there is room. */
  spotAddCustomArm(angle?: number): void {
    const s = qv.spotEnsure();
    if (s.type !== 'custom') return;
    // A given angle is rounded to a multiple of 5, so 47 becomes 45. Without one, freeDirection
    // chooses the place.
    const ang = angle === undefined ? freeDirection(s) : snapAngle(angle);
    // Asked before anything changes, so a refusal leaves the design untouched and its reason goes
    // to the user.
    const why = whyNoApproach(s, ang);
    if (why) {
      qv.showToast(why, 'error');
      return;
    }
    // Counts the approaches before the new one is added: with three present the name is 方向4. Made
    // after addApproach, it would be one too high.
    const name = `方向${(s.carms?.length ?? 0) + 1}`;
    addApproach(s, { ang, name, crossLen: 20, lanes: fourLanes([55, 170, 160, 50]) });
    // Runs once the approach is in, because the phases have to be checked against the changed
    // junction. What it returns joins the toast, and an empty note is filtered out there.
    const note = dropUnfit(s);
    edited();
    qv.showToast([`已添加「${name}」，拖动进口端部手柄可微调方向`, note].filter(Boolean).join('；'));
  },

  spotDelCustomArm(index: number): void {
    const s = qv.spotEnsure();
    if (s.type !== 'custom' || (s.carms?.length ?? 0) <= LEAST_APPROACHES) {
      qv.showToast(`自定义路口至少保留 ${LEAST_APPROACHES} 个进口`, 'error');
      return;
    }
    // Approaches of a custom junction are referred to as "c" plus their index in carms, so index 2
    // is "c2".
    removeApproach(s, `c${index}`);
    edited();
  },
};
type DesignEditOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DesignEditOperations {}
}

export function install(): void {
  define(operations);
}
