/** Registers this folder's operations, in the order in which they build on each other. */
import './dialogs.css';
import './city/city-picker.css';
import './help.css';
import './org-tree.css';
import './fold.css';
import * as boot from './boot.ts';
import * as cityPicker from './city/city-picker.ts';
import * as cityScope from './city/city-scope.ts';
import * as citySwitch from './city/city-switch.ts';
import * as cityView from './city/city-view.ts';
import * as districtView from './city/district-view.ts';
import * as dialogs from './dialogs.ts';
import * as help from './help.ts';
import * as hostMenu from './host-menu.ts';
import * as leftDesign from './left-design.ts';
import * as longList from './long-list.ts';
import * as lostLine from './lost-line.ts';
import * as mapService from './map-service.ts';
import * as maps from './maps.ts';
import * as orgTree from './org-tree.ts';
import * as overlays from './overlays.ts';
import * as spotTree from './spot-tree.ts';
import * as storageNotice from './storage-notice.ts';
import * as theme from './theme.ts';
import * as tooltips from './tooltips.ts';
import * as traffic from './traffic-layer.ts';
import * as unsaved from './unsaved.ts';
import * as update from './update.ts';

/**
 * Importing the parts doesn't run their `install`; that happens here, in one pass.
 */
export function install(): void {
  // `flat` turns the groups into one sequence, so only the order counts: `dialogs` comes first,
  // `maps` before `mapService`, and `boot` last. A new part belongs after those whose operations
  // its own `install` calls.
  for (const part of [
    [dialogs, overlays, tooltips, theme, unsaved, leftDesign, lostLine, storageNotice],
    [maps, mapService, traffic],
    [cityView, cityScope, citySwitch, districtView, cityPicker],
    [longList, orgTree, spotTree, help, hostMenu],
    [update, boot],
  ].flat()) {
    // Nothing is awaited or caught here: if one part throws, those after it, `boot` included, are
    // not installed.
    part.install();
  }
}
