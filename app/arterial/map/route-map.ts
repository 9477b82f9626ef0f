/** Draws the current line on the configuration map: its route, a marker for every junction, its green bands. */
import { byId, html, type Markup, put, show } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, PointType } from '../../core/model/line.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import {
  type DivIcon,
  DomEvent,
  divIcon,
  type Marker,
  mapToFit,
  marker,
  type Polyline,
  polyline,
} from '../../shell/maps.ts';
import { addShape, getConfigMap, removeShapes } from './config-map.ts';
import { spreadNames } from './name-places.ts';
import { showLine, showWhole } from './show-line.ts';
import './route-map.css';
import { shows } from '../../core/kit/views.ts';

/**
 * Redraws the whole map picture of the current line on each call instead of updating it.
 * `drawRouteMap` first clears the lamps, shapes and route of the last drawing, then adds the route
 * and the markers, and finally adjusts the view and the names. The markers hand a drag or a right
 * click on to operations in `qv`, and `install` ties the redrawing to changes of line and city.
 */
const LOOK: Record<PointType, { colour: string; badge: string; type: string }> = {
  start: { colour: '#27ae60', badge: '起', type: '起点' },
  end: { colour: '#e74c3c', badge: '终', type: '终点' },
  waypoint: { colour: '#f39c12', badge: '途', type: '途径点' },
};
/**
 * A junction without a known `pointType` shows its place in the line, counted from one: index 2
 * gets the badge 3.
 */
const lookOf = (it: Intersection, i: number) =>
  (it.pointType && LOOK[it.pointType]) || { colour: '#409eff', badge: String(i + 1), type: '一般路口' };

/**
 * Missing coordinates and NaN fail this test, while 0 passes as a real coordinate.
 */
const isPlaced = (it: Intersection): boolean => Number.isFinite(it.lat) && Number.isFinite(it.lng);

let mapRouteLine: Polyline | null = null;

function badgeIcon(name: string, { colour, badge }: { colour: string; badge: string }): DivIcon {
  // The anchor puts the junction at the middle of the 96 px width and 16 px below the top edge.
  // `spreadNames` finds the name by its class `rt-name`.
  return divIcon({
    className: 'rt-icon',
    iconSize: [96, 48],
    iconAnchor: [48, 16],
    html: html`<span class="rt-badge" style="background:${colour}">${badge}</span><span class="rt-name" title="${name}">${name}</span>`
      .text,
  });
}

function popupOf(it: Intersection, name: string, { colour, type }: { colour: string; type: string }): Markup {
  return html`<div class="rt-popup"><h5>${name} <small style="--type:${colour}">[${type}]</small></h5>
    <p>绿灯: ${it.greenTime ? `${it.greenTime}s` : '—'} | 间距: ${it.distance || 0}m<br />正向: ${it.outSpeed}km/h | 反向: ${it.inSpeed}km/h</p>
    <h6>相位配置</h6>${qv.archPhasePopupHTML(it)}</div>`;
}

/** The live lamps of a junction of the current line, where a timing is known for it. */
function liveLamps(
  it: Intersection,
  badge: string,
  badgeColor: string,
): { icon: DivIcon; register: (m: Marker) => void } | null {
  const context = qv.qvLiveCtxOfJunction(it, qv.lineById(state.currentLineId));
  if (!context) return null;
  const options = { badge, badgeColor };
  const icon = qv.qvLiveIcon(context, options);
  // Registering is left to the caller, because the marker can only be made once its icon exists.
  return { icon, register: (m) => void qv.qvLiveRegister(m, context, options) };
}

function drawJunction(it: Intersection, i: number): void {
  const look = lookOf(it, i);
  const name = junctionName(it, i);
  const lamps = liveLamps(it, look.badge, look.colour);
  const m = marker([it.lat, it.lng], {
    icon: lamps?.icon ?? badgeIcon(name, look),
    draggable: true,
    title: '',
    alt: name,
  });
  // No line is passed, so `qvAskMovePoint` takes the current one. It gets the marker too, to put
  // it back if the move is refused or cancelled.
  m.on('dragend', () => qv.qvAskMovePoint(i, it, m.getLatLng(), m));
  m.bindPopup(popupOf(it, name, look).text, { maxWidth: 420, minWidth: 220 });
  m.on('contextmenu', (e) => {
    // Without a pointer event the menu opens at 200, 200.
    const pointer = e.originalEvent as MouseEvent | undefined;
    if (pointer) DomEvent.stop(pointer);
    qv.openJunctionMenu('cur', '', i, pointer?.clientX ?? 200, pointer?.clientY ?? 200);
  });
  // With lamps the marker doesn't use the badge icon, which carries the name, so a permanent label
  // shows it instead.
  if (lamps)
    m.bindTooltip(html`<span class="rt-name">${name}</span>`.text, {
      permanent: true,
      direction: 'bottom',
      offset: [0, 6],
      className: 'rt-label',
    });
  addShape(m);
  lamps?.register(m);
}

const NO_JUNCTIONS = html`<b>这条干线还没有路口</b><span>在地图上双击路口位置添加，或先点上方的「＋ 路口」，再逐个双击落点</span>`;
const noLine = (): Markup =>
  html`<b>「${state.city}」还没有干线</b>${
    qv.qvPermOk('config', 'btn') &&
    html`<span>点左侧「+ 新建干线」，或直接在地图上双击第一个路口的位置</span>`
  }`;

const operations = {
  /** The phases of a junction for its map popup. */
  archPhasePopupHTML(it: Intersection): Markup {
    if (!it.phases?.length) return html`<span class="popup-ph-none">未配置相位</span>`;
    return html`<div class="popup-ph-row">${qv.qvNamedPhases(it, it.phases).map(
      (
        phase,
      ) => html`<div class="popup-ph-cell"><div class="popup-ph-mini">${qv.archPhaseMini(phase.k, undefined, phase.arms)}</div>
        <div class="popup-ph-t">${qv.spotPhaseLabel(phase)}${phase.time ? html` <b>${Math.round(phase.time)}s</b>` : null}</div></div>`,
    )}</div>`;
  },

  drawRouteMap(): void {
    qv.initConfigMap();
    const map = getConfigMap();
    if (!map) return;
    qv.qvLiveClear(map);
    removeShapes();
    // The route is added straight to the map and not through `addShape`, so it is removed here by
    // itself.
    mapRouteLine?.remove();
    mapRouteLine = null;
    const line = qv.qvLineHere();
    const its = line ? state.intersections : [];
    // Unplaced junctions are skipped: if the third of five has no place, the route runs directly
    // from the second to the fourth.
    const points = its.filter(isPlaced).map((it): LatLng => [it.lat, it.lng]);
    put(byId('cfgMapEmpty'), line ? NO_JUNCTIONS : noLine());
    show(byId('cfgMapEmpty'), !its.length);
    show(byId('mapPlaceholder'), false);
    if (points.length >= 2) {
      mapRouteLine = polyline(points, { color: '#409eff', weight: 5, opacity: 0.7 }).addTo(map);
    }
    // Goes through the full list rather than `points`, so that `i` stays the index in the line,
    // which badges, menu and move dialog rely on.
    its.forEach((it, i) => {
      if (isPlaced(it)) drawJunction(it, i);
    });
    qv.drawQuilvaneBands();
    if (line) showLine(map, points);
    // Comes last because it measures the names as they stand on the screen, so the markers must
    // already be drawn.
    spreadNames(map.getContainer());
  },
};
type RouteMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RouteMapOperations {}
}

export function install(): void {
  define(operations);
  shows(['city'], 'cfgViewMap', () => {
    // Forgets the line shown before, so that the next drawing fits the view even if the same line
    // is still current.
    showWhole();
    if (qv.qvLineHere() && state.intersections.some(isPlaced)) mapToFit('config');
  });
  // Behind the line editor it waits until that closes.
  shows(['line', 'city'], 'cfgViewMap', () => {
    if (!byId('lineDetailModal')?.classList.contains('open')) qv.drawRouteMap();
  });
  // The detail of a line in another city closes.
  shows(['city'], 'cfgViewDetail', () => {
    // With no line here the detail view has nothing to show, so the user is taken back to the map.
    if (!qv.qvLineHere()) qv.configBackToMap();
  });
  expose('mapRouteLine', () => mapRouteLine);
}
