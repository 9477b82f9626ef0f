/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as greenBands from './cars/green-bands.ts';
import * as solutionSim from './cars/solution-sim.ts';
import * as headCarDialog from './diagram/head-car-dialog.ts';
import * as junctionViews from './junction/junction-views.ts';
import * as lampAnimation from './junction/lamp-animation.ts';
import * as multiSimulation from './junction/multi-simulation.ts';
import * as status from './junction/status.ts';
import * as statusView from './junction/status-view.ts';
import * as icon from './lamps/icon.ts';
import * as lampRegistry from './lamps/lamp-registry.ts';
import * as contexts from './timing/contexts.ts';
import * as crossings from './timing/crossings.ts';
import * as issuedWaves from './timing/issued-waves.ts';
import * as lineTiming from './timing/line-timing.ts';
import * as running from './timing/running.ts';
import * as wave from './timing/wave.ts';
import * as waveNews from './timing/wave-news.ts';

/**
 * Where a part calls define inside its install, as junctionViews and lampAnimation do, importing
 * it registers nothing yet, so this has to run before other code reaches those operations through
 * qv. The calls are synchronous and follow the order of the lists, and a part that throws keeps
 * those behind it from being installed.
 */
export function install(): void {
  for (const part of [calculations, lineTiming, running, contexts]) part.install();
  for (const part of [wave, waveNews, issuedWaves, crossings]) part.install();
  for (const part of [status, icon, lampRegistry, junctionViews, statusView]) part.install();
  // lampAnimation stands behind junctionViews, whose qvLivePaintDiagram it calls through qv when
  // it renders.
  for (const part of [greenBands, headCarDialog, solutionSim, multiSimulation, lampAnimation]) part.install();
}
