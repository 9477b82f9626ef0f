/** The lamps on maps: how large they are, and what of them the zoom has room for. */
import type { Markup } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { oncePerFrame } from '../../core/kit/time.ts';
import { isShown } from '../../core/kit/views.ts';
import type { LiveContext, LiveIconGeometry, LiveMarkerOptions, LiveState } from '../../core/model/live.ts';
import { type CityMap, cityMap, type DivIcon, divIcon, type LeafletMap } from '../../shell/maps.ts';
import { QV_SEGCOL } from '../signal/segments.ts';
import { qvLiveState } from '../signal/signal.ts';
import { lampIcon, type ZoomMode } from './lamp-icon.ts';

/** The zooms from which the icons show the phase, and the seconds. */
const QV_ICON_ZOOM = { arrow: 14, remain: 12 };
/** The foot of the post stands on the junction. */
const QV_LIVE_ICON: LiveIconGeometry = { size: [60, 84], anchor: [20.6, 83], popup: [0, -82] };

const FOLLOWED: readonly CityMap[] = ['monitor', 'config', 'spotHome', 'solution'];
const bound = new Map<CityMap, LeafletMap>();
let __qvMapZoom: number | null = null;

function bindZoomMaps(): void {
  for (const name of FOLLOWED) {
    const map = bound.has(name) ? null : cityMap(name);
    if (!map) continue;
    bound.set(name, map);
    const note = () => {
      __qvMapZoom = map.getZoom();
    };
    map.on('zoomend', note);
    map.on('unload', () => bound.delete(name));
    note();
  }
}

/** Asked once a frame: each answer lays out the page. */
let seen: { map?: LeafletMap } | null = null;
const lookAgain = oncePerFrame(() => {
  seen = null;
});

function mapInSight(): LeafletMap | undefined {
  if (!seen) {
    seen = { map: [...bound.values()].findLast((map) => isShown(map.getContainer())) };
    lookAgain();
  }
  return seen.map;
}

const operations = {
  /** What the icons show now: the zoom of the map in sight decides. */
  qvIconZoomMode(): ZoomMode {
    bindZoomMaps();
    const zoom = mapInSight()?.getZoom() ?? __qvMapZoom;
    const shown = (from: number) => zoom === null || zoom >= from;
    return { zoom, arrow: shown(QV_ICON_ZOOM.arrow), remain: shown(QV_ICON_ZOOM.remain) };
  },

  qvLiveIconHTML(
    context: LiveContext | null,
    state: LiveState | null,
    options: LiveMarkerOptions = {},
  ): Markup {
    if (options.noLamp) return qv.qvBadgeOnlyHTML(options.badge ?? '', options.badgeColor);
    return lampIcon(context, state, options, qv.qvIconZoomMode());
  },
};
/** The icon of a marker as it begins; `qvLiveRegister` keeps it current. */
function qvLiveIcon(context: LiveContext, options?: LiveMarkerOptions): DivIcon {
  const { size: iconSize, anchor: iconAnchor, popup: popupAnchor } = QV_LIVE_ICON;
  const html = qv.qvLiveIconHTML(context, qvLiveState(context), options).text;
  return divIcon({ className: 'qv-live-icon', html, iconSize, iconAnchor, popupAnchor });
}

const table = { ...operations, qvLiveIcon, QV_ICON_ZOOM, QV_LIVE_ICON, QV_SEGCOL };
type IconTable = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends IconTable {}
}

export function install(): void {
  define(table);
  expose('__qvMapZoom', () => __qvMapZoom);
}
