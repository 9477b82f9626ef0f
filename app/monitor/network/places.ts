/** The junctions on the monitor map: a lamp or a badge each, with a popup that leads on. */
import { dropEntry } from '../../archive/entries/entry-drop.ts';
import { junctionNow } from '../../archive/sync/looked-up.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import type { Intersection } from '../../core/model/line.ts';
import { itCycle } from '../../core/model/line-model.ts';
import type { LiveContext, LiveMarkerOptions, LiveState } from '../../core/model/live.ts';
import type { LatLng } from '../../core/model/place.ts';
import { divIcon, type Icon, type LeafletMap, type Marker, marker } from '../../shell/maps.ts';
import { signalIconUrl } from '../../spot/home/signal-icon.ts';
import { type MonitorFreeSpot, type MonitorPlan, spotNow } from './data.ts';
import type { LayerGroup, PointLayer } from './layers.ts';

interface Role {
  group: LayerGroup;
  badge: string;
  colour: string;
}
const FIRST: Role = { group: 'ends', badge: '起', colour: '#27ae60' };
const LAST: Role = { group: 'ends', badge: '终', colour: '#e74c3c' };
const MIDDLE: Role = { group: 'coords', badge: '干', colour: '#2ecc71' };
const FREE: Role = { group: 'spots', badge: '单', colour: '#8e44ad' };

/** A junction with its lamp, and with its card when the map shows those. */
export interface Place extends PointLayer {
  name: string;
  /** Whether its marker has lamps. */
  isLit: boolean;
  role: Role;
  /** What its lamps run by; none where no timing is known. Asked for when it is first seen. */
  lamps: LiveContext | null | undefined;
  /** For a junction of a line. */
  it?: Intersection;
  plan?: MonitorPlan;
  /** The line's place among the monitored ones. */
  k: number;
  /** The junction's place in its line, or among those outside the lines. */
  j: number;
  spot?: MonitorFreeSpot;
}

export const lineName = ({ name }: MonitorPlan, k: number): string => name || `线路${k + 1}`;

export function lampsOf(place: Place): LiveContext | null {
  place.lamps ??=
    tolerate('lamps', () =>
      place.it
        ? qv.qvLiveCtxNow(place.it, qv.lineById(place.plan!.lineId))
        : qv.qvLiveCtxOfEntry(place.spot!.entry),
    ) ?? null;
  return place.lamps;
}

const statusOf = (place: Place, now: LiveState | null): Markup | null =>
  lampsOf(place) && qv.qvLiveStatusHTML(place.lamps, now);

function popupOf(place: Place, now: LiveState | null): Markup {
  const { it, plan, spot, k, j, name } = place;
  const status = html`<div class="mon-status">${statusOf(place, now)}</div>`;
  if (it && plan) {
    const way = j && it.distance ? `${Math.round(it.distance)}m` : '—';
    return html`<div class="mon-popup"><b>${name}</b><p>周期: ${lampsOf(place)?.C ?? itCycle(it)}s | 距上路口: ${way}</p>
      <p>所属干线：${lineName(plan, k)}（与干线配置实时联动）</p>${status}
      <button type="button" class="btn small main"${on('click', 'openIntersectionSpot', plan.lineId, junctionNow(plan.lineId, it))}>单点路口配置</button></div>`;
  }
  const C = lampsOf(place)?.C ?? spot?.C ?? 0;
  const los = spot?.los && qv.qvServiceLevel(spot.entry);
  return html`<div class="mon-popup"><b>${name}</b><p>${C ? `周期: ${C}s${los && ` · 服务水平 ${los}`}` : '单点路口台账'}</p>
    <p class="spot">单点路口 · 未纳入绿波带（按自身配时独立运行）</p>${status}
    <button type="button" class="btn small main"${on('click', 'qvMonitorSpotStatus', spotNow(spot!.id))}>查看状态</button></div>`;
}

function iconOf(place: Place, options: LiveMarkerOptions, still: 'green' | 'yellow' | 'red'): Icon {
  const { badge, colour } = place.role;
  const look = options.noLamp
    ? { size: [22, 22], anchor: [11, 11], popup: [0, -12], html: qv.qvBadgeOnlyHTML(badge, colour) }
    : {
        size: [20, 46],
        anchor: [10, 45],
        popup: [0, -42],
        html: html`<img src="${signalIconUrl(still)}" width="20" height="46" alt="">${qv.qvBadgeOnlyHTML(badge, colour)}`,
      };
  return divIcon({
    className: options.noLamp ? 'mon-badge' : 'mon-still',
    html: look.html.text,
    iconSize: look.size as LatLng,
    iconAnchor: look.anchor as LatLng,
    popupAnchor: look.popup as LatLng,
  }) as unknown as Icon;
}

const optionsOf = ({ role }: Place): LiveMarkerOptions => ({
  badge: role.badge,
  badgeColor: role.colour,
  noLamp: !qv.qvLVOn('lamps'),
});

/** Keeps a marker's lamps and the status in its popup current. */
function goLive(place: Place): void {
  if (!place.marker || !lampsOf(place)) return;
  qv.qvLiveRegister(place.marker, place.lamps, {
    ...optionsOf(place),
    popup: (now) => popupOf(place, now),
    statusSel: '.mon-status',
    statusFn: (now) => statusOf(place, now) ?? html``,
  });
}

/** A marker outlives the records that it was made for: they are read as it is used. */
function makeMovable(place: Place, m: Marker): void {
  qv.qvLiveMovable(m, {
    label: place.name || (place.it ? '红绿灯' : '单点路口'),
    // Whoever clicks a lamp may only want to read it.
    mayMove: () =>
      place.spot
        ? !qv.qvArchReadOnly(place.spot.entry) && qv.qvPermOk('spot', 'edit')
        : qv.qvPermOk('config', 'edit'),
    onDrop(lat, lng) {
      const { it, plan, spot, j } = place;
      if (spot) dropEntry(spot.entry, m, [spot.lat, spot.lng], [lat, lng], '单点路口');
      else if (it && plan) qv.qvAskMovePoint(j, it, { lat, lng }, m, qv.lineById(plan.lineId) ?? undefined);
    },
  });
}

/** The lamp that is lit on a head whose junction has no timing. */
function stillLamp({ role, plan }: Place): 'green' | 'yellow' | 'red' {
  if (role === FIRST || role === FREE || !plan) return 'green';
  if (role === LAST) return 'red';
  const { ratio } = qv.qvBandGrade(plan);
  return ratio >= 0.5 ? 'green' : ratio >= 0.2 ? 'yellow' : 'red';
}

function makeMarker(place: Place): Marker {
  const options = optionsOf(place);
  const lamps = lampsOf(place);
  const icon =
    lamps && !options.noLamp ? qv.qvLiveIcon(lamps, options) : iconOf(place, options, stillLamp(place));
  const m = marker(place.at, { icon, alt: place.name });
  m.bindPopup(() => popupOf(place, qv.qvLiveState(lampsOf(place))).text, { minWidth: 230, maxWidth: 330 });
  m.on('contextmenu', ({ originalEvent }) => {
    const { it, plan, j } = place;
    if (!it || !plan) return;
    originalEvent.preventDefault();
    originalEvent.stopPropagation();
    qv.openJunctionMenu('line', plan.lineId, j, originalEvent.clientX, originalEvent.clientY);
  });
  m.on('mouseover', () => qv.qvMonOvOpenAt(place));
  m.on('mouseout', () => qv.qvMonOvScheduleClose());
  place.marker = m;
  goLive(place);
  if (lamps) makeMovable(place, m);
  return m;
}

/** Tells whether a place still looks the same after a change. */
const lookOf = ({ role, name, at, plan, spot, j, isLit }: Place): string =>
  [role.badge, name, at, plan?.lineId ?? spot?.id, j, isLit].join('|');

function placeOf(role: Role, name: string, at: LatLng, of: Partial<Place>): Place {
  const place: Place = {
    name,
    isLit: qv.qvLVOn('lamps'),
    role,
    at,
    k: 0,
    j: 0,
    marker: null,
    lamps: undefined,
    ...of,
    make: () => makeMarker(place),
  };
  return place;
}

/** Where monitored lines cross, the junction belongs to the one that it runs with. */
function isElsewhere(it: Intersection, { lineId }: MonitorPlan, monitored: ReadonlySet<string>): boolean {
  const line = qv.lineById(lineId);
  const governing = line && qv.qvGoverningPlace(it, line).line;
  return !!governing && governing !== line && monitored.has(governing.id);
}

export function placesOf(plans: readonly MonitorPlan[], spots: readonly MonitorFreeSpot[]): Place[] {
  const monitored = new Set(plans.map(({ lineId }) => lineId));
  const junctions = plans.flatMap((plan, k) =>
    plan.intersections.flatMap((it, j) => {
      if (isElsewhere(it, plan, monitored)) return [];
      const role = j === 0 ? FIRST : j === plan.intersections.length - 1 ? LAST : MIDDLE;
      return [placeOf(role, it.name ?? '', positionOf(it)!, { it, plan, k, j })];
    }),
  );
  return [
    ...junctions,
    ...spots.map((spot, j) => placeOf(FREE, spot.name, [spot.lat, spot.lng], { spot, j })),
  ];
}

/** The new list of places, in which those that look as before keep their markers. The others' are taken off. */
export function keepMarkers(map: LeafletMap, before: readonly Place[], now: readonly Place[]): Place[] {
  qv.qvLiveClear(map);
  const old = new Map(before.filter((place) => place.marker).map((place) => [lookOf(place), place]));
  const places = now.map((place) => {
    place.lamps = undefined;
    const look = old.size ? lookOf(place) : '';
    const kept = old.get(look);
    if (!kept || !old.delete(look)) return place;
    const { it, plan, spot, k, j } = place;
    Object.assign(kept, { it, plan, spot, k, j, lamps: undefined });
    goLive(kept);
    const popup = kept.marker?.isPopupOpen() && kept.marker.getPopup()?.getElement();
    if (popup)
      put(popup.querySelector('.leaflet-popup-content'), popupOf(kept, qv.qvLiveState(lampsOf(kept))));
    return kept;
  });
  for (const { marker: m } of old.values()) m?.remove();
  return places;
}

const operations = {
  /** The icon of a junction without its lamps. */
  qvBadgeOnlyHTML(label: string | number, colour = '#409eff'): Markup {
    return html`<span class="map-badge qv-lamp-off${colour === FREE.colour && ' spot'}" style="background:${colour}">${label}</span>`;
  },
};
type PlaceOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlaceOperations {}
}

export function install(): void {
  define(operations);
}
