/** What the rest of the page can ask the open wizard by name, and what its steps calculate with. */

import { SPOT_LANE_TYPES, spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { flowColour } from '../../core/junction/lane-colours.ts';
import { nothing } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArmRef, Compass, SpotArm, SpotDesign, SpotShape } from '../../core/model/spot.ts';
import { spotPhaseArrowsFull } from '../../core/phases/phase-icon.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { ARCH_TYPE_LABEL } from '../entries/regions.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { ARCH_WIZ_DAYS, archWizDaysLabel, awUncovered, coverageOf } from '../periods/coverage.ts';
import { phaseSeconds } from '../periods/periods.ts';
import { awFmtMin, awIntervals, awMinOf } from '../periods/times.ts';
import { PHASE_CHOICES } from '../timing/phase-choice.ts';
import { periodTable } from './confirm-step.ts';
import { laneList } from './lane-step.ts';
import { openWizard } from './open-wizard.ts';
import { flowFigure, periodCards, periodForm, phaseBar, phaseFigure } from './period-step.ts';
import { periodTabs } from './period-tabs.ts';
import { usualArms } from './shape.ts';
import { editFlag } from './wizard.ts';
import {
  armTotal,
  currentPeriod,
  designIn,
  laneFlows,
  periodById,
  periodTotal,
  phasesIn,
  solveInfo,
  solvePeriod,
} from './wizard-periods.ts';
import { ARCH_PERIODS, type ArchWizPeriod, type ArchWizState, archWizPeriodSeq } from './wizard-state.ts';

/** Asks about the wizard that is open; while none is, there is another answer. */
const ofOpen =
  <A extends unknown[], R, N>(ask: (w: ArchWizState, ...args: A) => R, closed: N) =>
  (...args: A): R | N => {
    // Looked up at every call, not when the table is built, so an entry answers for whichever
    // wizard is open at that moment. The closed answer, by contrast, is made once and handed out
    // again each time; a caller that changed such a list or object would change later answers too.
    const w = openWizard();
    return w ? ask(w, ...args) : closed;
  };

/** The lanes carry the flows of the current period, as the third step shows them. */
const shown = (w: ArchWizState): SpotDesign => designIn(w, w.curPeriod);

/**
 * An approach as callers outside the wizard get it: the arm comes from the design of the current
 * period, so its flows belong to that period alone.
 */
interface WizardApproach {
  ref: ArmRef;
  label: string;
  arm: SpotArm;
}
/**
 * Takes the design once, so that labels and arms of one answer come from the same state.
 */
function approaches(w: ArchWizState): WizardApproach[] {
  const design = shown(w);
  return archPeriodArmList(design).map(({ ref, arm }) => ({ ref, label: spotArmLabel(design, ref), arm }));
}

interface WizardPhase {
  k: string;
  /** Seconds. */
  time: number;
  name: string;
  /**
   * Tells about the whole list, not this phase: each phase of one answer bears the same value.
   */
  custom: boolean;
}
/**
 * Fills the gaps of a stored phase so that callers need no fallbacks: a missing or empty key
 * becomes ew_str, and a missing or empty name gives way to the label of the phase. A phase with k
 * '' and name 'A' comes out with k 'ew_str' and name 'A'.
 */
function phases(w: ArchWizState, period: ArchWizPeriod): WizardPhase[] {
  const { list, custom } = phasesIn(w, period);
  return list.map(({ k, time, name }) => ({
    k: k || 'ew_str',
    time: phaseSeconds(time),
    name: name || spotPhaseLabel({ k }),
    custom,
  }));
}

/**
 * The keys are the names by which other code calls these, so renaming one breaks its callers.
 * Entries wrapped in ofOpen are called without the wizard: archWizPeriodFind(id) runs
 * periodById(w, id). An unknown id gets the same answer as a closed wizard there, null, and the
 * totals give 0 for both.
 */
const table = {
  ARCH_PERIODS,
  ARCH_WIZ_DAYS,
  ARCH_WIZ_TYPES: Object.entries(ARCH_TYPE_LABEL),
  ARCH_LANE_TYPES: SPOT_LANE_TYPES,
  awMinOf,
  awFmtMin,
  awIntervals,
  awUncovered,
  archWizDaysLabel,
  archWizPeriodSeq,
  archWizFlowColor: flowColour,
  archWizPhaseOptList: (): [key: string, name: string][] => PHASE_CHOICES.map(({ k, n }) => [k, n]),
  // Drawn in currentColor, so the icon takes the text colour of the place it is put in.
  archWizPhaseIcon: (key: string, size = 24) => spotPhaseArrowsFull({ key }, size, 'currentColor'),
  // Reached through the registry at the time of the call, so spotWizMakeArm need not be defined
  // yet when this table is built.
  archWizMakeArm: (dir: Compass, lanes: number, flow: number): SpotArm => qv.spotWizMakeArm(dir, lanes, flow),
  // Replaces the arms of the design it is given and returns nothing; lanes and flows entered on
  // the former arms go with them. It works without an open wizard.
  archWizDefaultArms(design: SpotDesign, shape: SpotShape): void {
    design.arms = usualArms(shape);
  },

  archWizArms: ofOpen(approaches, []),
  archWizArmRefOf: ofOpen((w, ref: ArmRef) => spotArmRef(shown(w), ref) ?? null, null),
  archWizArmsFlowSnap: ofOpen(
    (w) => Object.fromEntries(approaches(w).map(({ ref }) => [ref, laneFlows(w, w.curPeriod, ref)])),
    {},
  ),
  archWizPeriodCur: ofOpen(currentPeriod, null),
  archWizPeriodFind: ofOpen((w, id: string) => periodById(w, id) ?? null, null),
  archWizPeriodTotal: ofOpen((w, id: string) => (periodById(w, id) ? periodTotal(w, id) : 0), 0),
  archWizPeriodArmTotal: ofOpen(
    (w, id: string, ref: ArmRef) => (periodById(w, id) ? armTotal(w, id, ref) : 0),
    0,
  ),
  archWizPeriodSolve: ofOpen(solvePeriod, null),
  archWizPeriodSolveInfo: ofOpen(solveInfo, { res: null, phases: [], C: 0 }),
  archWizPeriodPhaseList: ofOpen(phases, []),
  archWizCoverage: ofOpen((w) => coverageOf(w.periods), coverageOf([])),

  awEditFlag: ofOpen(editFlag, nothing),
  archWizLaneHTML: ofOpen(laneList, nothing),
  archWizPeriodTabsHTML: ofOpen(periodTabs, nothing),
  archWizPeriodsHTML: ofOpen(periodCards, nothing),
  archWizPeriodFormHTML: ofOpen(periodForm, nothing),
  archWizFlowFigHTML: ofOpen(flowFigure, nothing),
  archWizPhaseBarHTML: ofOpen(phaseBar, nothing),
  archWizPhaseFigHTML: ofOpen(phaseFigure, nothing),
  archWizConfirmTable: ofOpen(periodTable, nothing),

  // These five names stand for the step numbers 1 to 5; if a step is inserted or moved, the
  // numbers here have to move too.
  archWizStepLoc: (): void => qv.archWizStep(1),
  archWizStepInfo: (): void => qv.archWizStep(2),
  archWizStepLane: (): void => qv.archWizStep(3),
  archWizStepFlow: (): void => qv.archWizStep(4),
  archWizStepConfirm: (): void => qv.archWizStep(5),
  // Both refresh names redraw the whole wizard, not just the part they are called after.
  archWizLaneRefresh: (): void => qv.archWizRender(),
  archWizPeriodRefresh: (): void => qv.archWizRender(),
  archWizDiagLaneAdd: (ref: ArmRef): void => qv.archWizLaneAdd(ref),
};
type WizardTable = typeof table;
declare module '../../core/kit/registry.ts' {
  // Typed from the table itself, so a new entry is known on qv without a second declaration.
  interface Registry extends WizardTable {}
}

/**
 * Importing the module registers nothing; the names can be called through qv only after this has
 * run.
 */
export function install(): void {
  define(table);
}
