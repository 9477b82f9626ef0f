/** Registers this folder's operations, in the order in which they build on each other. */

import * as calculations from './calculations.ts';
import * as controlMode from './design/control-mode.ts';
import * as customApproaches from './design/custom-approaches.ts';
import * as cycleRing from './design/cycle-ring.ts';
import * as designEdit from './design/design-edit.ts';
import * as lanePopup from './design/lane-popup.ts';
import * as locationPicker from './design/location-picker.ts';
import * as manualTiming from './design/manual-timing.ts';
import * as namePopup from './design/name-popup.ts';
import * as openDesign from './design/open-design.ts';
import * as resultView from './design/result-view.ts';
import * as toolbar from './design/toolbar.ts';
import * as diagramZoom from './drawing/diagram-zoom.ts';
import * as drawnDiagrams from './drawing/drawn-diagrams.ts';
import * as laneGlyphs from './drawing/lane-glyphs.ts';
import * as palette from './drawing/palette.ts';
import * as currentLocation from './home/current-location.ts';
import * as home from './home/home.ts';
import * as homeList from './home/home-list.ts';
import * as homeMap from './home/home-map.ts';
import * as junctionMenu from './home/junction-menu.ts';
import * as junctionView from './home/junction-view.ts';
import * as newJunctionPick from './home/new-junction-pick.ts';
import * as newJunctionWizard from './home/new-junction-wizard.ts';
import * as signalIcon from './home/signal-icon.ts';

/**
 * Calls each imported module's install once, one after another: group by group, and from left to
 * right within a group. Importing a module does not place it in this sequence, so a new one must
 * also be named in a loop, after those it builds on. If one install throws, the ones after it do
 * not run.
 */
export function install(): void {
  for (const part of [calculations, currentLocation, openDesign, designEdit]) part.install();
  // The split into arrays has no effect of its own: a single long array would give the same calls
  // in the same order. Moving a name within or between the arrays does change that order.
  for (const part of [palette, laneGlyphs, drawnDiagrams, customApproaches, diagramZoom]) part.install();
  for (const part of [cycleRing, resultView, manualTiming]) part.install();
  for (const part of [toolbar, controlMode, lanePopup, locationPicker, namePopup]) part.install();
  for (const part of [signalIcon, homeList, homeMap, junctionView, home]) part.install();
  for (const part of [junctionMenu, newJunctionPick, newJunctionWizard]) part.install();
}
