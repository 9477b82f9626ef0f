/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as contexts from './contexts.ts';
import * as greenBands from './green-bands.ts';
import * as headCarDialog from './head-car-dialog.ts';
import * as icon from './icon.ts';
import * as junctionViews from './junction-views.ts';
import * as lampAnimation from './lamp-animation.ts';
import * as lampRegistry from './lamp-registry.ts';
import * as lineTiming from './line-timing.ts';
import * as multiSimulation from './multi-simulation.ts';
import * as running from './running.ts';
import * as solutionSim from './solution-sim.ts';
import * as status from './status.ts';
import * as statusView from './status-view.ts';
import * as wave from './wave.ts';

export function install(): void {
  for (const part of [calculations, lineTiming, running, contexts, wave]) part.install();
  for (const part of [status, icon, lampRegistry, junctionViews, statusView]) part.install();
  for (const part of [greenBands, headCarDialog, solutionSim, multiSimulation, lampAnimation]) part.install();
}
