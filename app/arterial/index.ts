/** Registers this folder's operations, in the order in which they build on each other. */
import * as lineSchedule from './line-schedule.ts';
import * as phaseBar from './phase-bar.ts';
import * as phaseIcon from './phase-icon.ts';
import * as phasePictogram from './phase-pictogram.ts';
import * as viewSwitch from './view-switch.ts';

export function install(): void {
  for (const part of [phaseIcon, phasePictogram, phaseBar, lineSchedule, viewSwitch]) part.install();
}
