/**
 * The map view. Leaflet is imported here only: other modules take from here what they draw with, and create
 * their maps with `createMap`.
 */
import 'leaflet/dist/leaflet.css';
import './maps.css';
import * as L from 'leaflet';
import { onlyOwnClicks } from '../core/kit/double-click.ts';
import { escapeHtml } from '../core/kit/markup.ts';
import { define, qv, tolerate } from '../core/kit/registry.ts';
import { settings } from '../core/kit/settings.ts';
import { after, debounce, oncePerFrame } from '../core/kit/time.ts';
import { drawNow, isShown } from '../core/kit/views.ts';
import { addresses } from './addresses.ts';
import { freePart } from './free-part.ts';
import { loadPicture } from './outside.ts';

export type {
  CircleMarker,
  DivIcon,
  FeatureGroup,
  Icon,
  LatLngBounds,
  LatLngExpression,
  Layer,
  LayerGroup,
  Map as LeafletMap,
  Marker,
  Point,
  Polyline,
  Popup,
  TileLayer,
} from 'leaflet';
export {
  circle,
  circleMarker,
  DomEvent,
  divIcon,
  featureGroup,
  icon,
  latLng,
  latLngBounds,
  layerGroup,
  marker,
  polygon,
  polyline,
  popup,
  tooltip,
} from 'leaflet';

/**
 * Leaflet moves markers through space, which gives each of them a layer of its own: with a city's lamps, putting these
 * together would take longer than all the rest of a picture.
 */
const { _setPos } = L.Marker.prototype as unknown as { _setPos(point: L.Point): void };
L.Marker.include({
  _setPos(this: L.Marker, point: L.Point): void {
    _setPos.call(this, point);
    const element = this.getElement();
    if (element) element.style.transform = `translate(${point.x}px, ${point.y}px)`;
  },
});

/**
 * A name that always stands under its marker is centred by its style: Leaflet would measure each, and have the page
 * laid out between them.
 */
type Placed = { _setPosition(at: L.Point): void; _getAnchor(): L.Point };
const { _setPosition } = L.Tooltip.prototype as unknown as Placed;
L.Tooltip.include({
  _setPosition(this: L.Tooltip & Placed, at: L.Point): void {
    const { permanent, direction, offset = [0, 0] } = this.options;
    const element = this.getElement();
    if (!permanent || direction !== 'bottom' || !element) {
      _setPosition.call(this, at);
      return;
    }
    element.classList.add('leaflet-tooltip-bottom', 'under');
    L.DomUtil.setPosition(element, at.add(L.point(offset as L.PointTuple)).add(this._getAnchor()));
  },
});

/** What lies over each map beside the zoom buttons. */
const panelsOver = new WeakMap<L.Map, string>();

/** Pop-ups open beside what lies over the map, which would cover them. */
type Panning = { _adjustPan(): void; _map: L.Map };
const { _adjustPan } = L.Popup.prototype as unknown as Panning;
L.Popup.mergeOptions({ closeOnEscapeKey: false });
L.Popup.include({
  _adjustPan(this: L.Popup & Panning): void {
    const panels = panelsOver.get(this._map);
    const beyond = panels ? this._map.getSize().x - freePart(this._map, panels).right : 0;
    Object.assign(this.options, {
      autoPanPaddingTopLeft: [54, 8],
      autoPanPaddingBottomRight: [Math.max(0, beyond) + 8, 8],
    });
    _adjustPan.call(this);
  },
});

const openPopup = (map: L.Map): L.Popup | null => {
  const { _popup: last } = map as L.Map & { _popup?: L.Popup };
  return last?.isOpen() ? last : null;
};

/** After a move of the map, the pop-up that is being read comes into sight as a whole, if its place is there. */
export function showPopupWhole(map: L.Map): void {
  const shown = openPopup(map);
  if (shown && map.getBounds().contains(shown.getLatLng()!)) (shown as unknown as Panning)._adjustPan();
}

/**
 * Escape closes the pop-up of a map, then ends whatever listens for `escape` there. The map that has the focus comes
 * before dialogs and panels, any other one after them. Who writes means something else by the key.
 */
function heedEscape(map: L.Map): void {
  const container = map.getContainer();
  const end = (e: KeyboardEvent): void => {
    if (e.key !== 'Escape' || e.isComposing || e.defaultPrevented || !isShown(container)) return;
    if (e.target instanceof Element && e.target.matches('input, select, textarea')) return;
    const shown = openPopup(map);
    if (!shown && !map.hasEventListeners('escape')) return;
    e.preventDefault();
    if (shown) shown.close();
    else map.fire('escape');
  };
  container.addEventListener('keydown', end);
  addEventListener('keydown', end);
  map.on('unload', () => removeEventListener('keydown', end));
}

/** The maps that follow the city, in the order in which they are moved, with the zoom that shows a city. */
const CITY_ZOOM = { config: 13, evaluation: 13, monitor: 13, solution: 13, spotHome: 12, evalSpot: 13 };
export type CityMap = keyof typeof CITY_ZOOM;

const cityMaps = new Map<CityMap, L.Map>();
/** Where maps will stand: to move one lays out the page and loads its tiles, so that each moves once, when it is seen. */
const ahead = new Map<L.Map, { center: L.LatLng; zoom: number }>();

function arrive(map: L.Map): L.Map {
  const view = ahead.get(map);
  ahead.delete(map);
  // Moving a map to where it stands would have all that follows it drawn anew.
  const isThere = !view || (map.getZoom() === view.zoom && map.distance(map.getCenter(), view.center) < 1);
  if (!isThere) map.setView(view.center, view.zoom);
  return map;
}

const arriveInSight = oncePerFrame(() => {
  // Most maps fit themselves to their contents while these are drawn.
  drawNow();
  for (const map of ahead.keys()) if (isShown(map.getContainer())) arrive(map);
});

/** Moves a map with the next picture; one that is out of sight when somebody sees it or asks for it. */
export function moveMap(map: L.Map, center: L.LatLngExpression, zoom: number): void {
  ahead.set(map, { center: L.latLng(center), zoom });
  arriveInSight();
}

/** Where a map stands, or will stand when it is seen. */
export const viewOf = (map: L.Map): { center: L.LatLng; zoom: number } =>
  ahead.get(map) ?? { center: map.getCenter(), zoom: map.getZoom() };

/** Whether a map is that tab's main map; unlike `cityMap`, it leaves the map where it stands. */
export const isMapOf = (name: CityMap, map: L.Map): boolean => cityMaps.get(name) === map;

/** A tab's main map, or none while that tab has not been opened. */
export function cityMap(name: CityMap): L.Map | null {
  const map = cityMaps.get(name);
  return map ? arrive(map) : null;
}

/** The same for whoever fits the map to its contents now: it goes nowhere else before. */
export function mapToFit(name: CityMap): L.Map | null {
  const map = cityMaps.get(name) ?? null;
  if (map) ahead.delete(map);
  return map;
}

export type BaseLayer = 'normal' | 'satellite';
const BASE: Record<BaseLayer, { url: string; className?: string }> = {
  normal: { url: '/tiles/{z}/{x}/{y}.png' },
  satellite: { url: '/tiles-sat/{z}/{x}/{y}.png', className: 'qv-tile-sat' },
};
const baseLayers = new WeakMap<L.Map, Partial<Record<BaseLayer, L.TileLayer>>>();

interface MapSetup extends L.MapOptions {
  /** The tab's main map names itself here and then follows the city scope. */
  city?: CityMap;
  /** Asks the map service itself for the drawn city, where it may. Tiles that it can't give come from the local server. */
  direct?: boolean;
  /** Selects the panels that lie over it. */
  panels?: string;
}

/**
 * A map on the local server's tiles, centred on the current city unless the set-up says otherwise. It measures
 * itself again whenever its container changes size.
 */
export function createMap(
  container: HTMLElement | string,
  { city, direct, panels, ...options }: MapSetup = {},
): L.Map {
  const map = L.map(container, {
    center: qv.qvMapCenter(),
    zoom: city ? CITY_ZOOM[city] : 13,
    maxZoom: 20,
    ...options,
    zoomControl: false,
    attributionControl: false,
    // Out of sight the map would take a size of nothing, and lose its middle.
    trackResize: false,
  });
  onlyOwnClicks(map.getContainer());
  if (options.zoomControl !== false) L.control.zoom({ zoomInTitle: '放大', zoomOutTitle: '缩小' }).addTo(map);
  L.control.attribution({ position: 'bottomleft', prefix: false }).addTo(map);
  L.control.scale({ position: 'bottomleft', imperial: false }).addTo(map);
  if (direct && settings.directTiles) directLayer().addTo(map);
  else setBaseLayer(map, 'normal');
  if (city) cityMaps.set(city, map);
  if (panels) panelsOver.set(map, panels);
  map.on('unload', () => {
    ahead.delete(map);
    if (city && cityMaps.get(city) === map) cityMaps.delete(city);
    // Else the end of a running zoom would move a map that is gone.
    (map as L.Map & { _animatingZoom?: boolean })._animatingZoom = false;
  });
  heedEscape(map);
  qv.qvWatchMapSize(map);
  qv.qvFixMapSize(map);
  return map;
}

function directLayer(): L.TileLayer {
  const query = 'lang=zh_cn&size=1&scale=1&style=8&x={x}&y={y}&z={z}';
  const options = { maxZoom: 19, subdomains: '1234', attribution: '高德地图' };
  const layer = tileLayer(`${addresses.mapTiles}/appmaptile?${query}`, options);
  return layer.on('tileerror', ({ tile, coords }) => {
    const local = L.Util.template(BASE.normal.url, coords);
    if (tile.getAttribute('src') !== local) tile.src = local;
  });
}

export function setBaseLayer(map: L.Map, kind: BaseLayer): void {
  const layers = baseLayers.get(map) ?? {};
  baseLayers.set(map, layers);
  const { url, className } = BASE[kind];
  layers[kind] ??= tileLayer(url, { maxZoom: 20, attribution: '高德地图', className });
  for (const [other, layer] of Object.entries(layers)) if (other !== kind) layer.remove();
  layers[kind].addTo(map).bringToBack();
}

class Tiles extends L.TileLayer {
  protected override createTile(coords: L.Coords, done: L.DoneCallback): HTMLElement {
    const tile = document.createElement('img');
    tile.alt = '';
    tile.addEventListener('load', () => done(undefined, tile));
    tile.addEventListener('error', () => done(new Error('no tile'), tile));
    loadPicture(tile, this.getTileUrl(coords));
    return tile;
  }
}

/** Every tile layer of the page is made here, so that its address suits the page and survives a blocked protocol. */
export function tileLayer(url: string, options?: L.TileLayerOptions): L.TileLayer {
  return qv.qvTileGuard(new Tiles(qv.qvAmapTileUrl(url), options));
}

/** Opens the popups of a map that speak of something by its name. */
export function openPopupsWith(map: L.Map, name: string): void {
  map.eachLayer((layer) => {
    const content = layer.getPopup()?.getContent();
    const made = typeof content === 'function' ? content(layer) : content;
    const text = made instanceof HTMLElement ? made.textContent : made;
    if (text?.includes(name) || text?.includes(escapeHtml(name))) layer.openPopup();
  });
}

const guarded = new WeakSet<object>();
const watched = new WeakSet<HTMLElement>();
/** Maps that were out of sight when the window changed its size. */
const behind = new WeakSet<L.Map>();
const measure = (map: L.Map): unknown => map.invalidateSize({ pan: behind.delete(map) });

const operations = {
  /** The maps that follow the city and exist, each with its zoom for a whole city. */
  qvCityMaps(): { map: L.Map; zoom: number }[] {
    return (Object.keys(CITY_ZOOM) as CityMap[]).flatMap((name) => {
      const map = cityMaps.get(name);
      return map ? [{ map, zoom: CITY_ZOOM[name] }] : [];
    });
  },

  qvTileProto(): 'http:' | 'https:' {
    return location.protocol === 'http:' ? 'http:' : 'https:';
  },

  /** A page loaded over plain HTTP asks for its tiles the same way. Relative addresses stay. */
  qvAmapTileUrl(url: string | null | undefined): string {
    const text = String(url ?? '');
    return qv.qvTileProto() === 'http:' ? text.replace(/^https:/i, 'http:') : text;
  },

  /** At its third failing tile a layer tries the other protocol, once. */
  qvTileGuard(layer: L.TileLayer): L.TileLayer {
    if (guarded.has(layer) || typeof layer.on !== 'function') return layer;
    guarded.add(layer);
    let errors = 0;
    const count = (): void => {
      if (++errors < 3) return;
      layer.off('tileerror', count);
      const url = (layer as L.TileLayer & { _url: string })._url;
      const other = /^https:/i.test(url)
        ? url.replace(/^https:/i, 'http:')
        : url.replace(/^http:/i, 'https:');
      if (other !== url) tolerate('tiles', () => layer.setUrl(other));
    };
    return layer.on('tileerror', count);
  },

  /** A map made in a hidden container learns its size once the container has one. */
  qvFixMapSize(map: L.Map | null | undefined, retries = 16): void {
    // A map that has been removed has lost its panes.
    if (!map?.getPane('mapPane')) return;
    const { clientWidth, clientHeight } = map.getContainer();
    if (clientWidth > 0 && clientHeight > 0) measure(map);
    else if (retries > 0) after(160, () => qv.qvFixMapSize(map, retries - 1));
  },

  qvWatchMapSize(map: L.Map | null | undefined): void {
    const container = map?.getContainer();
    if (!map || !container || watched.has(container)) return;
    watched.add(container);
    const hasSize = () => container.clientWidth > 0 && container.clientHeight > 0;
    const refresh = debounce(0, () => {
      if (hasSize()) measure(map);
    });
    // In a window of another size its middle stays.
    const followWindow = () => {
      if (hasSize()) map.invalidateSize({ debounceMoveend: true });
      else behind.add(map);
    };
    addEventListener('resize', followWindow);
    const observer = new ResizeObserver(() => {
      if (container.clientWidth > 0) arrive(map);
      refresh();
    });
    observer.observe(container);
    map.on('unload', () => {
      observer.disconnect();
      removeEventListener('resize', followWindow);
      refresh.cancel();
      watched.delete(container);
    });
  },

  qvRequestMapResize(): void {
    dispatchEvent(new Event('qv:maps-resize'));
  },
};
type MapOperations = typeof operations & { createMap: typeof createMap };
declare module '../core/kit/registry.ts' {
  interface Registry extends MapOperations {}
}

export function install(): void {
  define({ ...operations, createMap });
}
