/** Registers this folder's operations, in the order in which they build on each other. */
import * as currentPlans from './current-plans.ts';
import * as lampAt from './lamp-at.ts';
import * as actions from './network/actions.ts';
import * as cards from './network/cards.ts';
import * as congestion from './network/congestion.ts';
import * as data from './network/data.ts';
import * as layers from './network/layers.ts';
import * as legend from './network/legend.ts';
import * as map from './network/map.ts';
import * as places from './network/places.ts';
import * as reminder from './network/reminder.ts';
import * as player from './player/player.ts';
import * as traffic from './traffic.ts';
import * as liveScan from './waves/live-scan.ts';
import * as waveMap from './waves/map.ts';
import * as popup from './waves/popup.ts';
import * as selection from './waves/selection.ts';
import * as tree from './waves/tree.ts';

/**
 * The tables of operations in current-plans, lamp-at and congestion reach the registry only
 * through define in their install, so code that calls them through qv has to run after this.
 */
export function install(): void {
  for (const part of [
    traffic,
    congestion,
    currentPlans,
    data,
    layers,
    places,
    cards,
    legend,
    actions,
    map,
    reminder,
  ])
    part.install();
  // Starts once the whole first list is installed. An exception in one install ends the loop and
  // leaves the parts after it unregistered.
  for (const part of [selection, lampAt, waveMap, tree, liveScan, player, popup]) part.install();
}
