/** The map of 路网监控: every line as a corridor in the colour of its green wave, its junctions and its cars. */
import { positionOf } from '../../core/junction/positions.ts';
import './network.css';
import { byId, html, put } from '../../core/kit/markup.ts';
import { attempt, define, expose, type OpResult, qv, tolerate } from '../../core/kit/registry.ts';
import { oncePerFrame } from '../../core/kit/time.ts';
import { followMoment, shows } from '../../core/kit/views.ts';
import type { LatLng } from '../../core/model/place.ts';
import { waveText } from '../../live/timing/wave.ts';
import { freePart } from '../../shell/free-part.ts';
import { BADGE_PART, crowdedLamps, LAMP_PARTS } from '../../shell/lamp-room.ts';
import {
  cityMap,
  createMap,
  divIcon,
  type LeafletMap,
  latLngBounds,
  type Marker,
  mapToFit,
  marker,
  type Polyline,
  polyline,
} from '../../shell/maps.ts';
import { arrangeCards } from './cards.ts';
import type { MonitorPlan } from './data.ts';
import { nameWidth, placeLabels, Room } from './labels.ts';
import { coversView } from './layers.ts';
import { keepMarkers, lineName, type Place, placesOf } from './places.ts';

interface Corridor {
  plan: MonitorPlan;
  points: LatLng[];
  lines: Polyline[];
  name: string;
  /** The name on the map, once it has found room. */
  label: Marker | null;
  /** Its cars, once it has been in view with them. */
  cars: OpResult<'qvQuilvaneCarsForLine'> | undefined;
}
let corridors: Corridor[] = [];
/** What the corridors on the map look like. */
let drawn = '';
let places: Place[] = [];
/** Where lines and junctions lie. */
let all: LatLng[] = [];

/** As `.mon-label` draws a name; the whole of a longer one is in its line's tooltip. */
const LABEL = { height: 20, maxWidth: 160 };
const LEGEND = '.monitor-map-legend';
/** The map shows the whole city, as it does when the tab is entered: nobody has moved it since. */
let isWhole = false;

function showWhole(map: LeafletMap): void {
  qv.qvMapFit(map, all, {
    // Without arterials there are only lamps to see, which begin at 14.
    maxZoom: qv.monitorLinePlans().length ? 13 : 15,
    padding: 30,
    zoom: 13,
    free: freePart(map, LEGEND),
    animate: false,
  });
  isWhole = true;
}

/** Zooms around the middle of what the legend leaves free. */
function zoomInSight(map: LeafletMap): void {
  map.setZoom = (zoom, options) => {
    const { left, top, right, bottom } = freePart(map, LEGEND);
    const middle = map.containerPointToLatLng([(left + right) / 2, (top + bottom) / 2]);
    const wanted = Math.min(map.getMaxZoom(), Math.max(map.getMinZoom(), zoom));
    return map.setZoomAround(middle, wanted, options);
  };
}

function corridorOf(plan: MonitorPlan, k: number): Corridor {
  const points = plan.intersections.map((it) => positionOf(it)!);
  const grade = qv.qvBandGrade(plan);
  const round = { lineCap: 'round', lineJoin: 'round' } as const;
  const lines = [
    polyline(points, { ...round, color: grade.line, weight: 16, opacity: 0.2, interactive: false }),
    polyline(points, { ...round, className: 'mon-halo', weight: 11, opacity: 0.62, interactive: false }),
    polyline(points, { ...round, color: grade.line, weight: 6, opacity: 0.96, bubblingMouseEvents: false }),
  ];
  lines[2].on('dblclick', () => qv.openMonitorDetail(k));
  const name = lineName(plan, k);
  const line = qv.lineById(plan.lineId);
  // Read as it opens: the clock may have ended the wave, or brought it back.
  const told = (): string => html`<div class="mon-popup"><b>${name}</b>${line && waveText(line)}</div>`.text;
  lines[2].bindTooltip(told, { sticky: true });
  return { plan, points, lines, name, label: null, cars: undefined };
}

function labelOf({ plan, name }: Corridor, at: LatLng): Marker {
  const { level } = qv.qvBandGrade(plan);
  const text = html`<span class="tag grade-${level}">${name}</span>`.text;
  const icon = divIcon({ className: 'mon-label', html: text, iconSize: [0, 0] });
  return marker(at, { icon, interactive: false, keyboard: false });
}

const lookOf = (plan: MonitorPlan, k: number) => {
  const { line, level } = qv.qvBandGrade(plan);
  return [plan.lineId, lineName(plan, k), line, level, plan.intersections.map(positionOf)];
};

const lookOfAll = (plans: readonly MonitorPlan[]): string => JSON.stringify(plans.map(lookOf));

/** Draws the corridors anew if they look different. */
function showCorridors(map: LeafletMap, plans: readonly MonitorPlan[]): void {
  for (const corridor of corridors) {
    tolerate('cars', () => corridor.cars?.stop());
    corridor.cars = undefined;
  }
  const look = lookOfAll(plans);
  if (look !== drawn) {
    for (const { lines, label } of corridors) for (const layer of [...lines, label]) layer?.remove();
    corridors = plans.map(corridorOf);
    drawn = look;
  }
  corridors.forEach((corridor, k) => {
    corridor.plan = plans[k];
    for (const line of corridor.lines) qv.qvMonAdd('corridor', line, map);
    if (corridor.label) qv.qvMonAdd('labels', corridor.label, map);
  });
}

/** What the junctions take of the map, in pixels of its container. */
function roomAmongLamps(map: LeafletMap): Room {
  const room = new Room();
  if (!qv.qvMonLODLampOn()) return room;
  const shown = places.filter(({ role }) => qv.qvLVOn(role.group));
  const feet = shown.map(({ at }) => map.latLngToContainerPoint(at));
  const crowded = crowdedLamps(feet);
  const { post, seconds, plate } = LAMP_PARTS;
  feet.forEach(({ x, y }, i) => {
    const parts = qv.qvLVOn('lamps') ? [post, seconds, ...(crowded[i] ? [] : [plate])] : [BADGE_PART];
    for (const { left, right, top, bottom } of parts)
      room.take({
        x: x + (left + right) / 2,
        y: y + (top + bottom) / 2,
        width: right - left,
        height: bottom - top,
      });
  });
  return room;
}

/** Moves the names to where they cover neither lamps nor each other. */
function arrangeNames(map: LeafletMap): void {
  const room = roomAmongLamps(map);
  const labels = corridors.map(({ points, name }) => ({
    points: points.map((at) => map.latLngToContainerPoint(at)),
    width: Math.min(LABEL.maxWidth, 16 + nameWidth(name)),
    height: LABEL.height,
  }));
  placeLabels(labels, room).forEach((at, i) => {
    const corridor = corridors[i];
    const place = at && map.containerPointToLatLng([at.x, at.y]);
    if (place && !corridor.label)
      corridor.label = qv.qvMonAdd('labels', labelOf(corridor, [place.lat, place.lng]), map);
    else if (place) corridor.label?.setLatLng(place);
    corridor.label?.setOpacity(place ? 1 : 0);
  });
  if (qv.qvMonLODLevel() === 3) arrangeCards(map, room);
}

/** Cars drive on the lines in view, from the second zoom level on. */
function showCars(map: LeafletMap): void {
  const on = qv.qvMonLODLampOn() && qv.qvLVOn('corridor');
  const view = map.getBounds().pad(0.25);
  for (const corridor of corridors) {
    const visible = on && view.intersects(latLngBounds(corridor.points));
    const line = qv.lineById(corridor.plan.lineId);
    if (visible && line && corridor.cars === undefined)
      corridor.cars = qv.qvLineRuns(line) ? attempt('qvQuilvaneCarsForLine', map, line) : null;
    corridor.cars?.setVisible(visible);
  }
}

/** Lamps, popups, cards and cars go along with what runs now, where the user has them. */
function renew(map: LeafletMap): void {
  // A wave that the clock has ended, or brought back, has another grade.
  if (lookOfAll(qv.monitorLinePlans()) !== drawn) {
    qv.qvMonRerender();
    return;
  }
  places = keepMarkers(map, places, places);
  qv.qvMonOvRenew();
  for (const corridor of corridors) {
    const line = qv.lineById(corridor.plan.lineId);
    if (corridor.cars === undefined || !line || qv.qvLineRuns(line) === !!corridor.cars) continue;
    tolerate('cars', () => corridor.cars?.stop());
    corridor.cars = undefined;
  }
  tolerate('cars', () => showCars(map));
}

const operations = {
  initMonitorMap(): void {
    const box = byId('monitorMap');
    if (!box || cityMap('monitor')) return;
    const map = createMap(box, { city: 'monitor', panels: LEGEND, minZoom: 10, maxZoom: 19 });
    qv.showTrafficLayer('monitor');
    const follow = oncePerFrame(() => qv.qvMonLODApply());
    // Within what has been put up already, moving the map changes nothing.
    map.on('move moveend', () => coversView(map) || follow());
    map.on('zoomend', () => {
      arrangeNames(map);
      follow();
    });
    map.on('movestart', () => {
      isWhole = false;
    });
    map.on('resize', () => isWhole && showWhole(map));
    zoomInSight(map);
  },

  /** Shows what belongs to the zoom and the part in view. */
  qvMonLODApply(): void {
    const map = cityMap('monitor');
    if (!map) return;
    const { dataset } = map.getContainer();
    const level = String(qv.qvMonLODLevel());
    const isNew = dataset.level !== level;
    dataset.level = level;
    tolerate('layers', () => qv.qvLVApply());
    tolerate('cars', () => showCars(map));
    tolerate('cards', () => qv.qvMonitorOverlayZoom());
    if (isNew) qv.qvLegendSyncUI();
  },

  /** Draws everything anew: where the map stands, or with the whole city in view. */
  qvMonRerender(wantsWhole = false): void {
    if (wantsWhole) mapToFit('monitor');
    qv.initMonitorMap();
    const map = cityMap('monitor');
    if (!map) return;
    const plans = qv.monitorLinePlans();
    const spots = qv.monitorFreeSpots();
    put(
      byId('monitorSummary'),
      html`<span title="已完成协调设计的干线绿波走廊条数"><b>${plans.length}</b> 条绿波</span>
        <span class="spot" title="已通过单点优化处置的路口数（单点优化台账条目数）"><b>${qv.qvCityLedger().length}</b> 个单点优化路口</span>`,
    );
    qv.renderMonitorLegend(plans, spots);
    places = keepMarkers(map, places, placesOf(plans, spots));
    all = [
      ...plans.flatMap(({ intersections }) => intersections.map((it) => positionOf(it)!)),
      ...places.map(({ at }) => at),
    ];
    // What arrives from other computers may lie beyond a city that is shown whole.
    const view = map.getBounds();
    const isOutgrown = isWhole && all.some((at) => !view.contains(at));
    // Before the drawing, which would have to move as a whole.
    if (wantsWhole || isOutgrown) showWhole(map);
    for (const group of Object.values(qv.monitorLayerGroups)) group.length = 0;
    showCorridors(map, plans);
    for (const place of places) qv.qvMonAdd(place.role.group, place);
    qv.renderCongestionMarkers();
    qv.qvMonitorOverlayBuild(places);
    arrangeNames(map);
    qv.qvMonLODApply();
    followMoment('monitorMap', () => renew(map));
  },

  /** Draws everything anew with the whole city in view. */
  renderMonitorTab: (): void => qv.qvMonRerender(true),
};
type MapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends MapOperations {
    readonly monitorRouteLayers: Polyline[];
    /** The junctions' markers that have been in view. */
    readonly monitorMarkers: Marker[];
    readonly monitorMap: LeafletMap | null;
  }
}

export function install(): void {
  define(operations);
  expose('monitorMap', () => cityMap('monitor'));
  expose('monitorRouteLayers', () => corridors.flatMap(({ lines }) => lines));
  expose('monitorMarkers', () => places.flatMap(({ marker: m }) => m ?? []));
  expose('__monSims', () => corridors.flatMap(({ cars }) => cars ?? []));
  shows(['city'], 'tab-monitor', 'renderMonitorTab');
  shows(['line', 'lines', 'archive'], 'tab-monitor', 'qvMonRerender');
  shows(['entry'], 'tab-monitor', () => {
    const map = mapToFit('monitor');
    if (map) showWhole(map);
  });
}
