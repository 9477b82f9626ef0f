/** Registers this folder's operations. */
import * as files from './files.ts';
import * as merge from './joining/merge.ts';
import * as run from './run.ts';
import * as tab from './tab.ts';
import * as trackMap from './track-map.ts';
import * as trip from './trip.ts';

/**
 * Installs the parts in the order listed; one that throws keeps those after it from being
 * installed.
 */
export function install(): void {
  for (const part of [tab, files, merge, trip, trackMap, run]) part.install();
}
