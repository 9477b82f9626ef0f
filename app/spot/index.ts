/** Registers this folder's operations, in the order in which they build on each other. */
import * as calculations from './calculations.ts';
import * as currentLocation from './current-location.ts';
import * as customApproaches from './custom-approaches.ts';
import * as cycleRing from './cycle-ring.ts';
import * as diagramZoom from './diagram-zoom.ts';
import * as drawnDiagrams from './drawn-diagrams.ts';
import * as laneGlyphs from './lane-glyphs.ts';
import * as openDesign from './open-design.ts';
import * as palette from './palette.ts';
import * as phaseFigures from './phase-figures.ts';

export function install(): void {
  for (const part of [
    calculations,
    currentLocation,
    openDesign,
    palette,
    laneGlyphs,
    drawnDiagrams,
    customApproaches,
    diagramZoom,
    phaseFigures,
    cycleRing,
  ])
    part.install();
}
