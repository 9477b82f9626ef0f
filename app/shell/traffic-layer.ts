/** The live-traffic colours over the roads of the three main maps, each with its own switch. */
import { byId } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { every } from '../core/kit/time.ts';
import { whenReady } from '../core/work/page.ts';
import { addresses } from './addresses.ts';
import { type CityMap, cityMap, type LeafletMap, type TileLayer, tileLayer } from './maps.ts';

type TrafficMap = 'config' | 'eval' | 'monitor';
/**
 * The key is the name used by the operations here; the map behind it can be called otherwise, as
 * with `eval` and `evaluation`.
 */
const MAPS: Record<TrafficMap, { map: CityMap; button: string }> = {
  config: { map: 'config', button: 'trafficBtnConfig' },
  eval: { map: 'evaluation', button: 'trafficBtnEval' },
  monitor: { map: 'monitor', button: 'trafficBtnMonitor' },
};
const NAMES = Object.keys(MAPS) as TrafficMap[];

/**
 * An entry alone doesn't mean that the layer is shown: `isOn` also asks the map.
 */
const trafficLayers: Record<TrafficMap, TileLayer | null> = { config: null, eval: null, monitor: null };
/** Layers of which no tile has come. */
const missing = new WeakSet<TileLayer>();

/** Watches whether a layer's tiles come; its button tells when none does. */
function watch(layer: TileLayer): TileLayer {
  // Failures in a row: two change nothing, the third marks the layer as missing, and a tile that
  // loads starts the count again.
  let errors = 0;
  const note = (isMissing: boolean): void => {
    // Tiles come in large numbers; the buttons are updated only when the state changes, and after
    // the set has, because they read it.
    if (missing.has(layer) === isMissing) return;
    if (isMissing) missing.add(layer);
    else missing.delete(layer);
    qv.updateTrafficBtns();
  };
  layer.on('tileerror', () => ++errors >= 3 && note(true));
  return layer.on('tileload', () => {
    errors = 0;
    note(false);
  });
}

function isOn(which: TrafficMap): boolean {
  const map = qv.getTrafficMap(which);
  return !!map && !!trafficLayers[which] && map.hasLayer(trafficLayers[which]);
}

const operations = {
  getTrafficMap(which: TrafficMap): LeafletMap | null {
    return cityMap(MAPS[which].map);
  },

  // The time in the address is fixed when the layer is made, so newer traffic needs a new layer.
  // `{x}`, `{y}` and `{z}` stay as placeholders for the map library to fill in for each tile.
  makeTrafficLayer(): TileLayer {
    const query = `v=1.0&t=1&x={x}&y={y}&z={z}&time=${Date.now()}`;
    return tileLayer(
      `${settings.trafficTiles || addresses.trafficTiles}/trafficengine/mapabc/traffictile?${query}`,
      {
        maxZoom: 20,
        opacity: 0.85,
        attribution: '高德实时路况',
        className: 'qv-tile-traffic',
      },
    );
  },

  /** Puts a fresh traffic layer on a map, in place of the one that it has. */
  showTrafficLayer(which: TrafficMap): void {
    const map = qv.getTrafficMap(which);
    if (!map) return;
    // The old layer goes first, or two half-transparent ones would lie on top of each other. The
    // new one starts unmarked, so a missing mark on the button goes until three of its tiles fail.
    trafficLayers[which]?.remove();
    trafficLayers[which] = watch(qv.makeTrafficLayer()).addTo(map);
    qv.updateTrafficBtns();
  },

  toggleTrafficLayer(which: TrafficMap): void {
    if (!qv.getTrafficMap(which)) {
      qv.showToast('请先打开对应地图', 'error');
    } else if (isOn(which)) {
      trafficLayers[which]?.remove();
      // Forgotten as well as removed, so that switching on again makes a layer with a new time.
      trafficLayers[which] = null;
      qv.updateTrafficBtns();
    } else {
      qv.showTrafficLayer(which);
      qv.showToast('已开启实时路况');
    }
  },

  updateTrafficBtns(): void {
    for (const which of NAMES) {
      const button = byId(MAPS[which].button);
      button?.classList.toggle('active', isOn(which));
      button?.setAttribute('aria-pressed', String(isOn(which)));
      const layer = trafficLayers[which];
      // The mark shows only while the layer is on; a layer switched off has nothing to report.
      button?.classList.toggle('missing', isOn(which) && !!layer && missing.has(layer));
    }
  },

  /** The service draws the traffic of the moment that an address names. */
  refreshTrafficLayers(): void {
    // Maps whose traffic is off are passed over, so a refresh never switches one on.
    for (const which of NAMES) if (isOn(which)) qv.showTrafficLayer(which);
  },
};
type TrafficOperations = typeof operations & { trafficLayers: typeof trafficLayers };
declare module '../core/kit/registry.ts' {
  interface Registry extends TrafficOperations {}
}

export function install(): void {
  // The record itself is shared and its entries are replaced in place, so whoever reads it through
  // the registry sees the current layers.
  define({ ...operations, trafficLayers });
  whenReady('traffic', () => {
    qv.updateTrafficBtns();
    // Every five minutes; with no layer on, the refresh does nothing.
    every(
      5 * 60_000,
      () => true,
      () => qv.refreshTrafficLayers(),
    );
  });
}
