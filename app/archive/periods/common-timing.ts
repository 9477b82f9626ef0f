/** What of a junction's drawing decides the timing of all its periods. */

import { renumbering } from '../../core/junction/approaches.ts';
import { laneSatFlow } from '../../core/junction/design.ts';
import { num } from '../../core/model/numbers.ts';
import { same } from '../../core/model/same.ts';
import type { SpotCustomArm, SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmList } from './approaches.ts';

/**
 * What the timing of every period depends on. An edited lane is given the usual saturation flow as its own, which
 * changes nothing for a period that reckons with the same.
 */
export function commonTiming(design: SpotDesign | undefined, usual: number): unknown {
  const approaches = archPeriodArmList(design).map(({ ref, arm }) => {
    const lanes = arm.lanes.map((lane) => {
      const { t, ltMode = 'auto', ltBan = [] } = lane;
      return [t, laneSatFlow(lane, usual), ltMode, ltBan];
    });
    return [ref, num(arm.crossLen), (arm as SpotCustomArm).ang, lanes];
  });
  return design && [design.mode === 'one', approaches];
}

/** Whether periods have to be timed anew since a junction was drawn otherwise. */
export const isRedrawn = (before: SpotDesign | undefined, now: SpotDesign | undefined): boolean =>
  !same(commonTiming(before, 0), commonTiming(now, 0)) ||
  (now?.type === 'custom' && !!renumbering(before ?? now, now));
