/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as controlMode from './control-mode.ts';
import * as currentLocation from './current-location.ts';
import * as customApproaches from './custom-approaches.ts';
import * as cycleRing from './cycle-ring.ts';
import * as designEdit from './design-edit.ts';
import * as diagramZoom from './diagram-zoom.ts';
import * as drawnDiagrams from './drawn-diagrams.ts';
import * as home from './home.ts';
import * as homeList from './home-list.ts';
import * as homeMap from './home-map.ts';
import * as junctionMenu from './junction-menu.ts';
import * as junctionView from './junction-view.ts';
import * as laneGlyphs from './lane-glyphs.ts';
import * as lanePopup from './lane-popup.ts';
import * as manualTiming from './manual-timing.ts';
import * as namePopup from './name-popup.ts';
import * as newJunctionPick from './new-junction-pick.ts';
import * as newJunctionWizard from './new-junction-wizard.ts';
import * as openDesign from './open-design.ts';
import * as palette from './palette.ts';
import * as phaseFigures from './phase-figures.ts';
import * as resultView from './result-view.ts';
import * as signalIcon from './signal-icon.ts';
import * as toolbar from './toolbar.ts';

export function install(): void {
  for (const part of [calculations, currentLocation, openDesign, designEdit]) part.install();
  for (const part of [palette, laneGlyphs, drawnDiagrams, customApproaches, diagramZoom]) part.install();
  for (const part of [phaseFigures, cycleRing, resultView, manualTiming]) part.install();
  for (const part of [toolbar, controlMode, lanePopup, namePopup]) part.install();
  for (const part of [signalIcon, homeList, homeMap, junctionView, home]) part.install();
  for (const part of [junctionMenu, newJunctionPick, newJunctionWizard]) part.install();
}
