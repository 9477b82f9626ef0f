/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as detail from './detail/detail.ts';
import * as entryView from './detail/entry-view.ts';
import * as goOptimise from './detail/go-optimise.ts';
import * as schemePin from './detail/scheme-pin.ts';
import * as entriesNamed from './entries/entries-named.ts';
import * as entryFigures from './entries/entry-figures.ts';
import * as junctionName from './entries/junction-name.ts';
import * as ledger from './entries/ledger.ts';
import * as entryActions from './list/entry-actions.ts';
import * as evaluationList from './list/evaluation-list.ts';
import * as list from './list/list.ts';
import * as pick from './pick/pick.ts';
import * as schemePanel from './scheme-panel/panel.ts';
import * as designFollow from './sync/design-follow.ts';
import * as designToLine from './sync/design-to-line.ts';
import * as lineBanner from './sync/line-banner.ts';
import * as linePush from './sync/line-push.ts';
import * as lineRelease from './sync/line-release.ts';
import * as redrawn from './sync/redrawn.ts';
import * as scheduleIssue from './sync/schedule-issue.ts';
import * as schemeSync from './sync/scheme-sync.ts';
import * as diagramClicks from './timing/diagram-clicks.ts';
import * as lanePopup from './timing/lane-popup.ts';
import * as phasePopup from './timing/phase-popup.ts';
import * as stages from './timing/stages.ts';
import * as timingDialog from './timing/timing-dialog.ts';
import * as wizardByName from './wizard/by-name.ts';
import * as confirmStep from './wizard/confirm-step.ts';
import * as drawingPopups from './wizard/drawing-popups.ts';
import * as infoStep from './wizard/info-step.ts';
import * as laneStep from './wizard/lane-step.ts';
import * as periodStep from './wizard/period-step.ts';
import * as periodTabs from './wizard/period-tabs.ts';
import * as wizardPhasePopup from './wizard/phase-popup.ts';
import * as placeName from './wizard/place-name.ts';
import * as placeStep from './wizard/place-step.ts';
import * as storeWizard from './wizard/store-wizard.ts';
import * as wizard from './wizard/wizard.ts';
import * as exchangeFiles from './workbook/exchange-files.ts';

/**
 * Calls run one after another, and an error in one leaves those after it uninstalled. The imports
 * above are sorted by path and say nothing about this order. A new module needs both its import
 * and a place in one of these lists, since importing it doesn't call its install. Modules without
 * an install, such as own-entries.ts, are imported directly by those that use them.
 */
export function install(): void {
  // Each list is worked through to its end before the next begins, so moving a module to another
  // list changes its turn as much as moving it within one.
  for (const part of [entriesNamed, entryFigures, calculations, junctionName, ledger]) part.install();
  // schemeSync comes from the sync folder but has its turn here, well ahead of the rest of that
  // folder in the last list.
  for (const part of [schemeSync, schemePanel, diagramClicks]) part.install();
  for (const part of [detail, entryView, schemePin, goOptimise]) part.install();
  // In the order in which they are drawn: the popups stand at parts of the dialog.
  for (const part of [timingDialog, stages, phasePopup, lanePopup]) part.install();
  for (const part of [entryActions, list, evaluationList, exchangeFiles, pick]) part.install();
  for (const part of [placeName, placeStep, infoStep, laneStep, periodTabs, drawingPopups]) part.install();
  // wizardPhasePopup is the wizard's own module; phasePopup above comes from the timing folder.
  // Both files are called phase-popup.ts, so only the import names keep them apart.
  for (const part of [periodStep, wizardPhasePopup, confirmStep, storeWizard, wizard]) part.install();
  wizardByName.install();
  // savePart imports mayRedraw and followRoads from redrawn directly; its place in this list
  // decides only when its install runs.
  for (const part of [linePush, lineRelease, lineBanner, scheduleIssue, designToLine, redrawn, designFollow])
    part.install();
}
