/** Registers what every subsystem builds on, in the order in which it builds on each other. */
import { define } from './kit/registry.ts';
import * as texts from './kit/texts.ts';
import * as phaseBar from './phases/phase-bar.ts';
import * as phaseFigures from './phases/phase-figures.ts';
import * as phaseIcon from './phases/phase-icon.ts';
import * as phasePictogram from './phases/phase-pictogram.ts';
import * as configFile from './work/config-file.ts';
import * as engine from './work/engine-operations.ts';
import * as lineNames from './work/line-names.ts';
import * as lineSolution from './work/line-solution.ts';
import * as lines from './work/lines.ts';
import { page } from './work/page.ts';
import * as persistence from './work/persistence.ts';
import { state } from './work/state.ts';

/**
 * Merges these entries into the registry's own interface for the type checker alone; the values
 * themselves are handed over by `define` in `install`.
 */
declare module './kit/registry.ts' {
  interface Registry {
    state: typeof state;
    page: typeof page;
  }
}

export function install(): void {
  // Comes before the loop, so that both objects are handed over by the time the first part
  // installs.
  define({ state, page });
  // `flat` keeps the order: the whole first row installs before the second, so moving a module
  // changes what precedes it.
  for (const part of [
    [texts, engine, phaseIcon, phasePictogram, phaseBar, phaseFigures],
    [lineNames, lineSolution, lines, persistence, configFile],
  ].flat())
    part.install();
}
