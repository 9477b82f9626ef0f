/** Registers this folder's operations, in the order in which they build on each other. */
import * as currentPlans from './current-plans.ts';
import * as actions from './network/actions.ts';
import * as cards from './network/cards.ts';
import * as data from './network/data.ts';
import * as layers from './network/layers.ts';
import * as legend from './network/legend.ts';
import * as map from './network/map.ts';
import * as places from './network/places.ts';
import * as reminder from './network/reminder.ts';

export function install(): void {
  for (const part of [currentPlans, data, layers, places, cards, legend, actions, map, reminder])
    part.install();
}
