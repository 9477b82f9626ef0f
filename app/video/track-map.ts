/** The map of the track and its stops. It belongs to the trip and doesn't follow the city. */
import { byId, setText, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { shows } from '../core/kit/views.ts';
import type { LatLng } from '../core/model/place.ts';
import {
  circleMarker,
  createMap,
  type FeatureGroup,
  featureGroup,
  type LayerGroup,
  type LeafletMap,
  layerGroup,
  type Polyline,
  polyline,
} from '../shell/maps.ts';
import { placesOf } from './drive/read-analysis.ts';
import { tab } from './state.ts';
import { stopPopup } from './views/stops.ts';

const COLOURS = { track: '#2563eb', stop: '#e5484d', end: '#16a34a' };

/**
 * Made at the first drawing and kept from then on; only the layers over it are replaced.
 */
let map: LeafletMap | null = null;
/**
 * Null while no line is drawn, also when there are fewer than two places. qvVaFit relies on that
 * to tell whether it needs a single point instead.
 */
let lineLayer: Polyline | null = null;
let stopLayer: LayerGroup | null = null;
let pointLayer: FeatureGroup | null = null;
/**
 * Kept apart from the layers, so the choice outlasts a redraw and the next trip.
 */
let stopsVisible = true;

/**
 * A failed start leaves map null, so the next drawing tries again. The message is visible because
 * qvVaClearMap has just shown the hint.
 */
function openMap(): LeafletMap | null {
  try {
    map ??= createMap('vaMap', { direct: true, minZoom: 10, maxZoom: 19, zoom: 14 });
  } catch {
    setText('vaMapHint', '地图组件未加载，无法投射轨迹');
    return null;
  }
  show(byId('vaMapHint'), false);
  show(byId('vaLegend'), true);
  return map;
}

function drawTrackLine(map: LeafletMap, places: LatLng[]): void {
  if (places.length < 2) return;
  lineLayer = polyline(places, { color: COLOURS.track, weight: 4, opacity: 0.85 })
    .bindPopup(`行车轨迹 · ${places.length} 个定位点`)
    .addTo(map);
  // A trip often begins or ends with a stop. The rim stays in sight around its marker.
  const end = (place: LatLng, name: string) =>
    circleMarker(place, { radius: 7, color: COLOURS.end, weight: 5, opacity: 1, fillOpacity: 0.9 }).bindPopup(
      name,
    );
  // Added before the stops, which therefore lie on top. A stop reaches 7 px from its centre (6
  // plus half its rim of 2), an end marker 9.5 px (7 plus half of 5), so 2.5 px of green stay
  // visible.
  pointLayer = featureGroup([end(places[0], '起点'), end(places[places.length - 1], '终点')]).addTo(map);
}

/**
 * Popups are given as functions, so the nearest junction is looked up when one opens, with the
 * junctions known at that moment.
 */
function drawStops(map: LeafletMap): void {
  const markers = (tab.data?.stops ?? []).flatMap((stop) => {
    const { lat, lng } = stop;
    // A stop without a position is left out here, though the table still lists it.
    if (lat === undefined || lng === undefined) return [];
    const look = { radius: 6, color: '#fff', weight: 2, fillColor: COLOURS.stop, fillOpacity: 0.85 };
    return [
      circleMarker([lat, lng], look).bindPopup(
        () => stopPopup(stop, ({ lat, lng }) => qv.qvVaNearest(lat, lng)).text,
      ),
    ];
  });
  // The group is kept even while stops are hidden, so that clearing treats both cases alike.
  stopLayer = layerGroup(markers);
  if (stopsVisible) stopLayer.addTo(map);
}

/** Measures the map, which has no size while its tab is hidden, and shows the whole track. */
function showTrack(map: LeafletMap): void {
  map.invalidateSize({ pan: false });
  const bounds = lineLayer?.getBounds();
  // At width 0 no zoom can be worked out, so the view stays as it is; entering the tab calls this
  // again.
  if (!map.getSize().x || !bounds?.isValid()) return;
  map.fitBounds(bounds.pad(0.12), { animate: false });
}

const operations = {
  qvVaClearMap(): void {
    for (const layer of [lineLayer, stopLayer, pointLayer]) layer?.remove();
    lineLayer = stopLayer = pointLayer = null;
    show(byId('vaMapHint'), true);
    show(byId('vaLegend'), false);
  },

  // Draws from scratch and leaves the view alone: whoever wants the track centred calls qvVaFit
  // afterwards.
  qvVaRenderMap(): void {
    qv.qvVaClearMap();
    const map = openMap();
    if (!map) return;
    // A separate track wins over the trip's own points. With 500 KML places and a trip of 80
    // points the line has 500; with neither, the list is empty and no line is drawn.
    drawTrackLine(map, tab.coords.length || !tab.data ? tab.coords : placesOf(tab.data));
    drawStops(map);
  },

  qvVaFit(): void {
    after(60, () => {
      if (!map) return;
      // Covers a trip with a single position, which gives no line and so no bounds: the map
      // centres on that point. With a line the list is empty and showTrack alone sets the view.
      const [first] = lineLayer || !tab.data ? [] : placesOf(tab.data);
      if (first) map.setView(first, 14, { animate: false });
      showTrack(map);
    });
  },

  qvVaToggleStops(): void {
    stopsVisible = !stopsVisible;
    qv.qvVaRenderMap();
  },

  /** Runs on entering the tab. */
  qvVideoAnalysisRender(): void {
    // The map is looked up when the wait ends, and nothing happens if no drawing has made one yet.
    after(160, () => map && showTrack(map));
  },
};
type MapOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends MapOperations {}
}

export function install(): void {
  define(operations);
  shows(['entry'], 'tab-videoanalysis', 'qvVideoAnalysisRender');
}
