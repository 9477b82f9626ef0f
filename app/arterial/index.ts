/** Registers this folder's operations, in the order in which they build on each other. */

import * as chat from './chat.ts';
import * as diagram from './diagram/diagram.ts';
import * as diagramImage from './diagram/diagram-image.ts';
import * as directions from './editor/directions.ts';
import * as junctionEdit from './editor/junction-edit.ts';
import * as lineCity from './editor/line-city.ts';
import * as lineEditor from './editor/line-editor.ts';
import * as lineRename from './editor/line-rename.ts';
import * as lineSchedule from './editor/line-schedule.ts';
import * as lineSettings from './editor/line-settings.ts';
import * as lineTree from './editor/line-tree.ts';
import * as phaseEdit from './editor/phase-edit.ts';
import * as phaseTable from './editor/phase-table.ts';
import * as schematic from './editor/schematic.ts';
import * as configMap from './map/config-map.ts';
import * as measure from './map/measure.ts';
import * as naming from './map/naming.ts';
import * as pointAdd from './map/point-add.ts';
import * as pointMove from './map/point-move.ts';
import * as routeMap from './map/route-map.ts';
import * as planList from './plans/plan-list.ts';
import * as planSave from './plans/plan-save.ts';
import * as timingSheet from './plans/timing-sheet.ts';
import * as aiScore from './solve/ai-score-view.ts';
import * as optimise from './solve/optimise.ts';
import * as optimisedList from './solve/optimised-list.ts';
import * as overlapChoice from './solve/overlap-choice.ts';
import * as parameters from './solve/parameters.ts';
import * as phaseGrid from './solve/phase-grid.ts';
import * as resultPanels from './solve/result-panels.ts';
import * as viewSwitch from './view-switch.ts';
import * as wizard from './wizard/wizard.ts';

/**
 * Calls each part's install one after another. In the modules for naming, measuring and adding
 * points, define runs only inside install, so importing such a module registers nothing: one left
 * out of this list would have its operations absent from qv.
 */
export function install(): void {
  // The inner arrays only group the parts for the reader. flat() takes away that one level, so the
  // order is left to right and then downwards: directions first, timingSheet last.
  for (const part of [
    [directions, parameters, chat, lineSchedule, viewSwitch],
    [lineTree, lineCity, lineRename, lineEditor, lineSettings, junctionEdit, phaseEdit],
    [phaseTable, schematic, configMap, measure, pointAdd, pointMove],
    [routeMap, naming, wizard],
    [diagram, diagramImage, aiScore, resultPanels, phaseGrid, optimisedList],
    [optimise, overlapChoice],
    [planSave, planList, timingSheet],
  ].flat()) {
    // An error thrown here ends the loop, and the parts after it stay unregistered.
    part.install();
  }
}

/** What is put around operations that all subsystems have registered by then. */
export function wrapOperations(): void {
  // Wraps updateAll so that naming follows each update. It is kept out of install because
  // updateAll has to be registered before it can be wrapped.
  naming.nameAfterUpdates();
}
