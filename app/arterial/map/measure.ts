/** 测距: distances on the configuration map, and the switch between its pick modes. */
import { on } from '../../core/kit/events.ts';
import { byId, html, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { sum } from '../../core/model/numbers.ts';
import type { AppState } from '../../core/model/state.ts';
import { state } from '../../core/work/state.ts';
import { qvKm } from '../../geo/distance.ts';
import {
  circleMarker,
  DomEvent,
  divIcon,
  type Layer,
  type Marker,
  marker,
  polyline,
} from '../../shell/maps.ts';
import { getConfigMap, showMapMode } from './config-map.ts';

const COLOUR = '#8e44ad';

/** The points and lines of the measurement, and its labels. They come and go together, whatever else is drawn anew. */
const drawing: Layer[] = [];
/**
 * Registered under __measureLabels as this very array, so it is emptied in place and must not be
 * replaced by a new one.
 */
const labels: Marker[] = [];

function qvMeasureFmt(metres: number): string {
  // 850.4 gives 850m and 1234 gives 1.23km.
  return metres >= 1000 ? `${(metres / 1000).toFixed(2)}km` : `${Math.round(metres)}m`;
}

/** Metres between each two neighbouring points. */
function legs(): number[] {
  const points = state.measurePoints;
  // slice(1) shifts the list by one, so points[i] is the point before p. Three points give two
  // legs; none or one gives an empty list.
  return points.slice(1).map((p, i) => qvKm([points[i].lat, points[i].lng], [p.lat, p.lng]) * 1000);
}

function removeDrawing(): void {
  for (const layer of [...drawing.splice(0), ...labels.splice(0)]) layer.remove();
}

const operations = {
  qvMeasureFmt,

  qvMeasureTotal(): number {
    return sum(legs());
  },

  // Choosing the mode that is already on turns it off. Doing so while measuring leaves the points
  // and the drawing in place.
  setMapMode(mode: NonNullable<AppState['mapMode']>): void {
    // Has to come before the mode is set, because clearMeasure sets mapMode to null.
    if (mode === 'measure' && state.mapMode !== 'measure') qv.clearMeasure();
    state.mapMode = state.mapMode === mode ? null : mode;
    showMapMode();
    if (state.mapMode === 'measure') qv.showToast('测距模式：点击地图选点，距离实时显示；点「清除」结束');
  },

  // Draws everything anew from state.measurePoints, so a caller changes the points first and then
  // calls this.
  qvMeasureRefresh(): void {
    const map = getConfigMap();
    if (!map) return;
    removeDrawing();
    const points = state.measurePoints;
    if (points.length > 1) drawing.push(polyline(points, { color: COLOUR, weight: 3, dashArray: '6,4' }));
    for (const at of points)
      drawing.push(
        circleMarker(at, { radius: 5, color: '#fff', weight: 2, fillColor: COLOUR, fillOpacity: 0.9 }),
      );
    // The line was pushed before the dots and is added first, which keeps the dots on top of it.
    for (const shape of drawing) shape.addTo(map);
    legs().forEach((d, i) => {
      const [a, b] = [points[i], points[i + 1]];
      // The anchor is half of the size, 36 of 72 and 10 of 20, which centres the label on the
      // middle of its leg.
      const icon = divIcon({
        className: 'qv-measure-label',
        iconSize: [72, 20],
        iconAnchor: [36, 10],
        html: html`<span>${qvMeasureFmt(d)}</span>`.text,
      });
      labels.push(
        marker([(a.lat + b.lat) / 2, (a.lng + b.lng) / 2], {
          icon,
          interactive: false,
          zIndexOffset: 1000,
        }).addTo(map),
      );
    });
    qv.qvMeasureShowPanel();
  },

  // The panel is created once and then filled again at each refresh, until clearMeasure removes
  // it.
  qvMeasureShowPanel(): void {
    if (!getConfigMap()) return;
    let panel = byId('qvMeasurePanel');
    if (!panel) {
      panel = document.createElement('div');
      panel.id = 'qvMeasurePanel';
      panel.className = 'qv-map-ovl qv-measure-panel';
      // Without this a click on the panel would reach the map and add a point while measuring.
      DomEvent.disableClickPropagation(panel);
      (byId('mapContainer') ?? document.body).append(panel);
    }
    put(
      panel,
      html`<header><b>测距</b><button type="button" class="text-btn"${on('click', 'clearMeasure')}>清除</button></header>
        <p>总长：<b>${qvMeasureFmt(qv.qvMeasureTotal())}</b></p>
        ${legs().map((d, i) => html`<p>段${i + 1}：${qvMeasureFmt(d)}</p>`)}`,
    );
  },

  /** Ends the measurement; its drawing stays until it is cleared. */
  finishMeasure(): void {
    // With fewer than two points there is no distance, and the mode stays on so that picking can
    // go on.
    if (!getConfigMap() || state.measurePoints.length < 2) return;
    qv.qvMeasureRefresh();
    state.mapMode = null;
    showMapMode();
    const total = qv.qvMeasureTotal();
    if (total > 0) qv.showToast(`测距完成，总长 ${qvMeasureFmt(total)}（点「清除」可删除）`);
  },

  // Ends whatever pick mode is on, not just measuring. A caller that wants another mode sets it
  // afterwards, as setMapMode does.
  clearMeasure(): void {
    removeDrawing();
    byId('qvMeasurePanel')?.remove();
    state.measurePoints = [];
    state.mapMode = null;
    showMapMode();
  },
};
type MeasureOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends MeasureOperations {}
}

export function install(): void {
  define({ ...operations, __measureLabels: labels });
}
