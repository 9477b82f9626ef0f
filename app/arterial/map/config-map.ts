/** The map of 干线优化: its pick modes, clicks and base layers. What stands on it is drawn by the route map. */
import { byId, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { Intersection } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { qvKm } from '../../geo/distance.ts';
import {
  type BaseLayer,
  cityMap,
  createMap,
  type Layer,
  type LeafletMap,
  setBaseLayer,
} from '../../shell/maps.ts';
import { spreadNames } from './name-places.ts';

/** Every shape that a redraw of the route takes away. */
const mapMarkers: Layer[] = [];

export const getConfigMap = (): LeafletMap | null => cityMap('config');

/** Puts a shape on the map until the next redraw. */
export function addShape<T extends Layer>(shape: T): T {
  const map = getConfigMap();
  if (map) mapMarkers.push(shape.addTo(map));
  return shape;
}

export function removeShapes(): void {
  for (const shape of mapMarkers.splice(0)) {
    const name = shape.getTooltip()?.getElement();
    shape.remove();
    // It would fade away slowly, and keep its place from the new one.
    name?.remove();
  }
}

const modeButtons = (): HTMLElement[] => [...document.querySelectorAll<HTMLElement>('.map-mode-btn')];

/** Lights the button of the current pick mode and sets the cursor that goes with it. */
export function showMapMode(): void {
  for (const button of modeButtons()) {
    button.classList.remove('active', 'start', 'waypoint', 'end', 'measure');
    const mode = button.id === 'addPtBtn' ? 'add' : (button.dataset.mode ?? '');
    const lit = !!mode && state.mapMode === mode;
    if (lit && mode !== 'add') button.classList.add('active', mode);
    button.setAttribute('aria-pressed', String(lit));
  }
  const map = getConfigMap();
  if (map)
    map.getContainer().style.cursor =
      state.mapMode === 'add' || state.mapMode === 'measure' ? 'crosshair' : '';
  qv.qvSyncAddPtBtn();
}

function addMeasurePoint(at: { lat: number; lng: number }): void {
  const previous = state.measurePoints.at(-1);
  // A double-click also fires two clicks.
  if (previous?.lat === at.lat && previous.lng === at.lng) return;
  state.measurePoints.push(at);
  qv.qvMeasureRefresh();
}

/** While distances are measured, a click on a junction means its place, not its popup. */
function measureJunction(map: LeafletMap, e: MouseEvent): void {
  if (state.mapMode !== 'measure' || !(e.target as Element).closest('.leaflet-marker-icon')) return;
  const { lat, lng } = map.mouseEventToLatLng(e);
  const junction = qv.qvNearestItOf(lat, lng)?.it;
  if (!junction) return;
  e.stopPropagation();
  addMeasurePoint({ lat: junction.lat, lng: junction.lng });
}

const operations = {
  initConfigMap(): void {
    const container = byId('mapContainer');
    if (!container || getConfigMap()) return;
    const map = createMap(container, {
      panels: '#qvCarHud:not(.min)',
      city: 'config',
      zoom: 16,
      minZoom: 10,
      maxZoom: 19,
      doubleClickZoom: false,
    });
    qv.showTrafficLayer('config');
    // In a hidden tab there is nothing to measure.
    let isDue = false;
    map.on('moveend', () => {
      isDue = !container.closest('.tab-content.active');
      if (!isDue) spreadNames(container);
    });
    shows(['entry'], 'cfgViewMap', () => {
      if (isDue) spreadNames(container);
      isDue = false;
    });
    map.on('click', (e) => {
      if (state.mapMode === 'measure') addMeasurePoint({ lat: e.latlng.lat, lng: e.latlng.lng });
    });
    container.addEventListener('click', (e) => measureJunction(map, e), true);
    map.on('dblclick', (e) => {
      if (state.mapMode === 'measure') qv.finishMeasure();
      else qv.qvAskAddPoint({ lat: e.latlng.lat, lng: e.latlng.lng }, state.mapMode);
    });
    show(byId('mapPlaceholder'), false);
  },

  switchMapType(type: BaseLayer): void {
    for (const button of document.querySelectorAll<HTMLElement>('[data-click="switchMapType"]')) {
      const lit = button.dataset.clickArgs?.includes(`"${type}"`) ?? false;
      button.classList.toggle('active', lit);
      button.setAttribute('aria-pressed', String(lit));
    }
    const map = getConfigMap();
    if (map) setBaseLayer(map, type === 'satellite' ? 'satellite' : 'normal');
  },

  /** The button ＋ 路口: every double-click places a junction until it is pressed again. */
  qvAddPtMode(): void {
    const adds = state.mapMode !== 'add';
    if (adds) qv.clearMeasure();
    state.mapMode = adds ? 'add' : null;
    showMapMode();
    if (!adds) return;
    qv.showToast('添加路口：在地图上双击选择路口位置（一次一个，再点按钮退出）');
  },

  qvSyncAddPtBtn(): void {
    byId('addPtBtn')?.classList.toggle('active', state.mapMode === 'add');
  },

  /** The junction of the current line nearest to a point; the earlier one of equally near. */
  qvNearestItOf(
    lat: number,
    lng: number,
    skip?: number | null,
  ): { d: number; it: Intersection; i: number } | null {
    let nearest: { d: number; it: Intersection; i: number } | null = null;
    state.intersections.forEach((it, i) => {
      if (i === skip || !Number.isFinite(it.lat) || !Number.isFinite(it.lng)) return;
      const d = qvKm([lat, lng], [it.lat, it.lng]) * 1000;
      if (!nearest || d < nearest.d) nearest = { d, it, i };
    });
    return nearest;
  },
};
type ConfigMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ConfigMapOperations {
    readonly configMap: LeafletMap | null;
  }
}

export function install(): void {
  define({ ...operations, mapMarkers });
  expose('configMap', getConfigMap);
}
