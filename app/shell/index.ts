/** Registers this folder's operations, in the order in which they build on each other. */
import * as cityView from './city-view.ts';
import * as dialogs from './dialogs.ts';
import * as maps from './maps.ts';
import * as overlays from './overlays.ts';

export function install(): void {
  for (const part of [dialogs, overlays, maps, cityView]) part.install();
}
