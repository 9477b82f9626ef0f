/**
 * The layers of the monitor map, which the user switches on and off and which the zoom levels thin out. What stands at
 * a point is made and put on the map only while that point is in view.
 */
import { readKept, writeKept } from '../../core/kit/kept.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { afterFrame, each, inSlices, survive } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import { cityMap, type LatLngBounds, type Layer, type LeafletMap, type Marker } from '../../shell/maps.ts';

const KEYS = ['corridor', 'coords', 'ends', 'spots', 'lamps'] as const;
export type LayerSwitch = (typeof KEYS)[number];
export type LayerGroup = 'corridor' | 'coords' | 'ends' | 'spots' | 'labels';

const STORED = 'qv-layer-vis';
/** Zooms from which lamps and cars show, and the cards. */
const QV_MON_LOD = { run: 14, detail: 15 };

const qvLayerVis: Record<LayerSwitch, boolean> = {
  corridor: true,
  coords: true,
  ends: true,
  spots: true,
  lamps: true,
};

/** Something at a point, made when it is first seen. */
export interface PointLayer {
  at: LatLng;
  marker: Marker | null;
  make(): Marker;
}
type Shown = Layer | PointLayer;
const isPoint = (item: Shown): item is PointLayer => 'make' in item;

const monitorLayerGroups: Record<LayerGroup, Shown[]> = {
  corridor: [],
  coords: [],
  ends: [],
  spots: [],
  labels: [],
};
/** The lanes of simulated cars, each with the map that it lies on. */
const __qvLaneLayers = new Map<object, object>();

const isOn = (group: LayerGroup): boolean => {
  const junctions = group !== 'corridor' && group !== 'labels';
  return qv.qvLVOn(junctions ? group : 'corridor') && (!junctions || qv.qvMonLODLampOn());
};

/** Puts a layer on its map, or takes it off. A popup that is being read stays. */
function set(map: LeafletMap, layer: Layer, on: boolean): void {
  if (on) {
    if (!map.hasLayer(layer)) layer.addTo(map);
  } else if (map.hasLayer(layer) && !layer.isPopupOpen()) layer.remove();
}

/** The part of the map for which points have been put up; it reaches beyond what is in view. */
let ready: LatLngBounds | null = null;

/** Shows the points in view and those nearby. */
export function showPoints(map: LeafletMap, points: Iterable<PointLayer>, on: boolean): void {
  const near = ready ?? map.getBounds().pad(0.25);
  for (const point of points) {
    const shown = on && near.contains(point.at);
    if (shown) point.marker ??= point.make();
    if (point.marker) set(map, point.marker, shown);
  }
}

/** With the next picture there are so many, around the middle of the map; the others follow. */
const AT_ONCE = 40;
let latest: Iterator<unknown> | null = null;

/** The same for the junctions of a whole city: the page can answer and draw before all are there. */
function showJunctions(map: LeafletMap, near: LatLngBounds): void {
  const missing: PointLayer[] = [];
  for (const [group, items] of Object.entries(monitorLayerGroups)) {
    const on = isOn(group as LayerGroup);
    for (const point of items.filter(isPoint)) {
      const shown = on && near.contains(point.at);
      if (shown && !(point.marker && map.hasLayer(point.marker))) missing.push(point);
      else if (point.marker) set(map, point.marker, shown);
    }
  }
  const { lat, lng } = map.getCenter();
  const away = ({ at }: PointLayer): number => Math.hypot(at[0] - lat, at[1] - lng);
  missing.sort((a, b) => away(a) - away(b));
  const putUp = (point: PointLayer): void => {
    point.marker ??= point.make();
    set(map, point.marker, true);
  };
  for (const point of missing.splice(0, AT_ONCE)) survive(() => putUp(point));
  const work = each(missing, putUp);
  latest = work;
  if (missing.length) afterFrame(() => void inSlices(work, () => latest === work))();
}

const operations = {
  /** 1: corridors, 2: lamps and cars too, 3: cards too. */
  qvMonLOD(zoom: number): 1 | 2 | 3 {
    if (!(zoom >= QV_MON_LOD.run)) return 1;
    return zoom >= QV_MON_LOD.detail ? 3 : 2;
  },
  qvMonLODLevel(): 1 | 2 | 3 {
    return qv.qvMonLOD(cityMap('monitor')?.getZoom() ?? 13);
  },
  qvMonLODLampOn(): boolean {
    return qv.qvMonLODLevel() >= 2;
  },

  qvLVOn(key: string): boolean {
    return qvLayerVis[key as LayerSwitch] !== false;
  },

  qvLVPersist(): void {
    writeKept(STORED, qvLayerVis);
    qv.qvPrefSync();
  },

  /** Takes a layer into its group. The map shows it as switches and zoom allow. */
  qvMonAdd<L extends Shown>(group: LayerGroup, layer: L, map?: LeafletMap | null): L {
    monitorLayerGroups[group].push(layer);
    if (map && !isPoint(layer)) set(map, layer, isOn(group));
    return layer;
  },

  /** Brings all layers in line with switches, zoom and view. */
  qvLVApply(): void {
    for (const [lane, map] of __qvLaneLayers) set(map as LeafletMap, lane as Layer, qvLayerVis.corridor);
    const map = cityMap('monitor');
    if (!map) return;
    ready = map.getBounds().pad(0.25);
    for (const group of Object.keys(monitorLayerGroups) as LayerGroup[])
      for (const item of monitorLayerGroups[group]) if (!isPoint(item)) set(map, item, isOn(group));
    showJunctions(map, ready);
  },

  qvLaneReg<L extends object>(lane: L, map: object): L {
    __qvLaneLayers.set(lane, map);
    set(map as LeafletMap, lane as unknown as Layer, qvLayerVis.corridor);
    return lane;
  },
  qvLaneDrop(lanes: readonly object[]): void {
    for (const lane of lanes) __qvLaneLayers.delete(lane);
  },

  qvLVToggle(key: LayerSwitch, on: boolean): void {
    qvLayerVis[key] = on;
    qv.qvLVPersist();
    // The junctions' icons themselves differ with and without lamps.
    if (key === 'lamps') qv.qvMonRerender();
    else qv.qvMonLODApply();
    qv.qvLegendSyncUI();
  },

  qvLVAll(on: boolean): void {
    for (const key of KEYS) qvLayerVis[key] = on;
    qv.qvLVPersist();
    qv.qvMonRerender();
    qv.qvLegendSyncUI();
  },
};
type LayerOperations = typeof operations & {
  QV_MON_LOD: typeof QV_MON_LOD;
  qvLayerVis: typeof qvLayerVis;
  monitorLayerGroups: typeof monitorLayerGroups;
  monitorOverlayThresh: number;
};
declare module '../../core/kit/registry.ts' {
  interface Registry extends LayerOperations {}
}

/** True while the map moves within what has been put up. */
export const coversView = (map: LeafletMap): boolean => !!ready?.contains(map.getBounds());

function readStored(): void {
  const stored = readKept(STORED);
  for (const key of KEYS) {
    const on = stored[key];
    if (typeof on === 'boolean') qvLayerVis[key] = on;
  }
}

export function install(): void {
  const monitorOverlayThresh = QV_MON_LOD.detail;
  define({ ...operations, QV_MON_LOD, qvLayerVis, monitorLayerGroups, monitorOverlayThresh });
  expose('__qvLaneLayers', () => [...__qvLaneLayers].map(([ln, m]) => ({ ln, m })));
  readStored();
}
