/** Registers this folder's operations, in the order in which they build on each other. */
import * as aiScore from './ai-score-view.ts';
import * as configMap from './config-map.ts';
import * as diagram from './diagram.ts';
import * as junctionEdit from './junction-edit.ts';
import * as lineCity from './line-city.ts';
import * as lineEditor from './line-editor.ts';
import * as lineRename from './line-rename.ts';
import * as lineSchedule from './line-schedule.ts';
import * as lineSettings from './line-settings.ts';
import * as lineTree from './line-tree.ts';
import * as measure from './measure.ts';
import * as naming from './naming.ts';
import * as optimise from './optimise.ts';
import * as optimisedList from './optimised-list.ts';
import * as overlapChoice from './overlap-choice.ts';
import * as phaseBar from './phase-bar.ts';
import * as phaseEdit from './phase-edit.ts';
import * as phaseGrid from './phase-grid.ts';
import * as phaseIcon from './phase-icon.ts';
import * as phasePictogram from './phase-pictogram.ts';
import * as phaseTable from './phase-table.ts';
import * as planList from './plan-list.ts';
import * as planSave from './plan-save.ts';
import * as pointAdd from './point-add.ts';
import * as pointMove from './point-move.ts';
import * as resultPanels from './result-panels.ts';
import * as routeMap from './route-map.ts';
import * as schematic from './schematic.ts';
import * as timingSheet from './timing-sheet.ts';
import * as viewSwitch from './view-switch.ts';
import * as wizard from './wizard.ts';

export function install(): void {
  for (const part of [
    ...[phaseIcon, phasePictogram, phaseBar, lineSchedule, viewSwitch],
    ...[lineTree, lineCity, lineRename, lineEditor, lineSettings, junctionEdit, phaseEdit],
    ...[phaseTable, schematic, configMap, measure, pointAdd, pointMove],
    ...[routeMap, naming, wizard],
    ...[diagram, aiScore, resultPanels, phaseGrid, optimisedList],
    ...[optimise, overlapChoice],
    ...[planSave, planList, timingSheet],
  ]) {
    part.install();
  }
}

/** What is put around operations that all subsystems have registered by then. */
export function wrapOperations(): void {
  naming.nameAfterUpdates();
}
