/** The engine under its page-wide names: the forms here read their settings from the work state. */

import * as engine from '../engine/index.ts';
import { define, qv } from '../kit/registry.ts';
import type {
  Band,
  Direction,
  Intersection,
  Line,
  OverlapCandidate,
  Solution,
  SolutionRow,
} from '../model/line.ts';
import * as names from '../phases/phase-names.ts';
import { state } from './state.ts';

/**
 * These are handed on as they are, and none of them is given the work state here. What depends on
 * a setting belongs in `operations`.
 */
const calculations = {
  num: engine.num,
  // Taking one argument only lets it serve as a callback of `map`: `structuredClone` itself would
  // take the index for its options and throw.
  clone: <T>(record: T): T => structuredClone(record),
  modC: engine.modC,
  normSigned: engine.normSigned,
  segTravel: engine.segTravel,
  effCycle: engine.effCycle,
  thruKeyFor: engine.thruKeyFor,
  qvScaleTimesToC: engine.qvScaleTimesToC,
  qvNormalizeLinePhases: engine.qvNormalizeLinePhases,
  itSetEffectiveTimes: engine.itSetEffectiveTimes,
  greenWindowOfPhases: engine.greenWindowOfPhases,
  itWindows: engine.itWindows,
  axisPhasesOf: engine.axisPhasesOf,
  mergePair: engine.mergePair,
  bestOverlap: engine.bestOverlap,
  bandStat: engine.bandStat,
  commitSolution: engine.commitSolution,
  unifyCycle: engine.unifyCycle,
  delayText: engine.delayText,
  delayPlain: engine.delayPlain,
  phaseType: engine.phaseType,
  phaseLabel: names.phaseLabel,
  spotPhaseLabel: names.spotPhaseLabel,
  qvPhaseCnName: names.qvPhaseCnName,
  phaseColor: names.phaseColor,
  phaseShort: names.phaseShort,
  lineAxis: engine.lineAxis,
  axisLabel: engine.axisLabel,
  phaseServe: engine.phaseServe,
  serveText: engine.serveText,
  isCoordPhase: engine.isCoordPhase,
  autoCoordFlags: engine.autoCoordFlags,
  itEffPhases: engine.itEffPhases,
  itArrangementLabel: engine.itArrangementLabel,
  itCycle: engine.itCycle,
  lineCycle: engine.lineCycle,
  greenRatio: engine.greenRatio,
  lineTotalDist: engine.lineTotalDist,
  defaultPhases: engine.defaultPhases,
  ensureLineShape: engine.ensureLineShape,
  qvBandGradeTip: engine.qvBandGradeTip,
  DIR_OPPOSITE: engine.DIR_OPPOSITE,
  PHASE_TYPES: engine.PHASE_TYPES,
  PHASE_COLORS: names.PHASE_COLORS,
  PHASE_COLORS_SPOT: names.PHASE_COLORS_SPOT,
  SPOT_BAR_COLOR: names.SPOT_BAR_COLOR,
  QV_BAND_GRADES: engine.QV_BAND_GRADES,
};

/**
 * Null for a plan without a line id, so callers must cope with a plan that stands alone.
 */
const lineOf = (plan: engine.GradedPlan): Line | null => (plan.lineId ? qv.lineById(plan.lineId) : null);

/**
 * The state is read at each call, not at installation, so a changed setting counts from the next
 * call on.
 */
const operations = {
  solveLine(line: Line): Solution {
    return engine.solveArterial(line, state);
  },
  searchAdaptiveCycle(line: Line): number {
    return engine.searchAdaptiveCycle(line, state);
  },
  applyOverlapPolicy(line: Line): void {
    engine.applyOverlapPolicy(line, state);
  },
  overlapCandidates(it: Intersection, line: Line): OverlapCandidate[] {
    return engine.overlapCandidates(it, line, state.minOverlapTime);
  },
  // The least band comes from the settings, so callers pass only the geometry and the solved rows.
  bandForDir(
    line: Line,
    C: number,
    offsets: readonly number[],
    dir: Direction,
    rows: readonly SolutionRow[],
  ): Band {
    return engine.bandForDir(line, C, offsets, dir, rows, engine.leastBand(state));
  },
  // Takes the plan's bands as they stand, unlike `qvBandGrade`, which first drops those that end
  // on the way.
  qvBandCoordMin(plan: engine.GradedPlan): engine.CoordMin {
    return engine.coordMinOf(plan, lineOf(plan));
  },
  /** The grade of what drivers meet: a band that ends on the way counts as none. */
  qvBandGrade(plan: engine.GradedPlan): engine.BandGrade {
    const line = lineOf(plan);
    // Stays null without a line, and then the plan's own bands are graded.
    const now = line && qv.qvWaveNow(line);
    const none = { bandwidth: 0 };
    // Only an explicit false drops a band; an unknown wave keeps it. With `up` false and `down`
    // true, the outward band counts as 0 and the inward one as planned.
    const met = {
      outBand: now?.up === false ? none : plan.outBand,
      inBand: now?.down === false ? none : plan.inBand,
    };
    // The spread makes a new object, so the plan keeps its bands.
    return engine.planGradeOf({ ...plan, ...met }, line);
  },
};
/**
 * Derived from the objects, so an entry added above is known to the registry's type without a
 * second declaration.
 */
type EngineOperations = typeof calculations & typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends EngineOperations {}
}

/**
 * Has to run before anything calls these names on `qv`. The operations look up `qv.lineById` and
 * `qv.qvWaveNow` only when they are called, so those may be defined later than this.
 */
export function install(): void {
  define(calculations);
  define(operations);
}
