/** The pure part of this folder under the names by which the whole page knows it. */

import { ARCH_TYPE_LABEL } from '../archive/entries/regions.ts';
import { hcmLos, hcmLosColor, spotGreenOf, spotHcm } from '../core/junction/delay.ts';
import * as design from '../core/junction/design.ts';
import { spotMixColor, spotSatColor } from '../core/junction/lane-colours.ts';
import * as movements from '../core/junction/movements.ts';
import { spotParseRoadNames } from '../core/junction/road-names.ts';
import { spotSolveOf } from '../core/junction/solver.ts';
import { spotCtrlAlgoName } from '../core/junction/solver-notes.ts';
import { define } from '../core/kit/registry.ts';
import { linePhaseKeyToSpot, spotPhaseKeyForLine } from '../core/phases/spot-phase-keys.ts';

/**
 * The keys are what callers use through `qv`. Entries in shorthand take their key from the import,
 * so renaming such a function renames it for the whole page unless the old key is written out. The
 * values are references, not copies: `WIZ_DIR_LABEL` and `SPOT_DIR_LABEL` are one object, and a
 * change to it shows under both names.
 */
const table = {
  SPOT_LANE_TYPES: design.SPOT_LANE_TYPES,
  WIZ_TYPE_LABEL: ARCH_TYPE_LABEL,
  SPOT_WA_TYPES: design.SPOT_WA_TYPES,
  SPOT_WA_LEFT: design.SPOT_WA_LEFT,
  SPOT_WA_STRAIGHT: design.SPOT_WA_STRAIGHT,
  SPOT_DIR_NAME: design.SPOT_DIR_NAME,
  SPOT_DIR_LABEL: design.SPOT_DIR_LABEL,
  WIZ_DIR_LABEL: design.SPOT_DIR_LABEL,
  SPOT_OPP_DIR: design.SPOT_OPP_DIR,
  SPOT_OV_MIN_DIFF: design.SPOT_OV_MIN_DIFF,
  SPOT_OV_MIN_PHASE: design.SPOT_OV_MIN_PHASE,
  spotDefault: design.spotDefault,
  spotArmDefault: design.spotArmDefault,
  spotArmsOf: design.spotArmsOf,
  spotArmRef: design.spotArmRef,
  spotArmLabel: design.spotArmLabel,
  spotNearestDir: design.spotNearestDir,
  spotLaneName: design.spotLaneName,
  spotMove: movements.spotMove,
  spotLaneShare: movements.spotLaneShare,
  spotLeftNeeded: movements.spotLeftNeeded,
  spotOvAvg: movements.spotOvAvg,
  spotOverlap: movements.spotOverlap,
  spotPhases: movements.spotPhases,
  spotPhaseY: movements.spotPhaseY,
  spotSolveOf,
  spotCtrlAlgoName,
  spotPhaseKeyForLine,
  linePhaseKeyToSpot,
  spotParseRoadNames,
  spotSatColor,
  spotMixColor,
  spotGreenOf,
  spotHcm,
  hcmLos,
  hcmLosColor,
};
/**
 * Taken from the table itself, so a new entry is typed without a second list to keep.
 */
type Calculations = typeof table;
declare module '../core/kit/registry.ts' {
  // Adds types only. A key that another module declares with a different type is a compile error
  // here.
  interface Registry extends Calculations {}
}

/**
 * Importing this module registers nothing. Until `install` has run, these names pass the type
 * check on `qv` but have not been defined from here.
 */
export function install(): void {
  define(table);
}
