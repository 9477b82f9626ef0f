/** Registers this folder's operations, in the order in which they build on each other. */
import * as phaseBar from './phase-bar.ts';
import * as phaseIcon from './phase-icon.ts';
import * as phasePictogram from './phase-pictogram.ts';

export function install(): void {
  phaseIcon.install();
  phasePictogram.install();
  phaseBar.install();
}
