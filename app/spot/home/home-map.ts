/** The home map: every signalised junction that the work knows, with its lamps where they can be simulated. */

import { dropEntry } from '../../archive/entries/entry-drop.ts';
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { JunctionSet } from '../../archive/sync/same-junction.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { type Arg, lookedUp, on } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { define, expose, qv, survived } from '../../core/kit/registry.ts';
import { inSlices } from '../../core/kit/time.ts';
import { followMoment, shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionKey } from '../../core/model/identity.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import type { LiveContext, LiveState } from '../../core/model/live.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { crowdOn } from '../../shell/crowd.ts';
import { LAMP_PARTS } from '../../shell/lamp-room.ts';
import {
  cityMap,
  createMap,
  type DivIcon,
  divIcon,
  type Icon,
  icon,
  type LeafletMap,
  type Marker,
  mapToFit,
  marker,
  viewOf,
} from '../../shell/maps.ts';
import { signalIconUrl } from './signal-icon.ts';

/** A junction of an arterial. Dragging its marker moves `ref` itself. */
export interface HomeJunction {
  name: string;
  lat: number;
  lng: number;
  line: string;
  ref: Intersection;
  lineRef: Line;
}

/** A junction that stands on the map. */
interface Item {
  marker: Marker;
  /** What it tells, or how to learn that when it is first asked for. */
  spot: Spot | (() => Spot);
  /** What marker and popup were drawn for. */
  look: string;
  buttons: string;
}

/** What stands on the map, by name and place. */
const shown = new Map<string, Item>();
/** How many of them have lamps. */
let live = 0;
/** How many wait until the map is close enough for their lamps. */
let covered = 0;
/** What the popups of the last drawing speak of, by index. */
let __spotMapIdx: HomeJunction[] = [];
export const homeJunction = (i: number): HomeJunction | undefined => __spotMapIdx[i];

/** The place of a junction among them: each drawing gathers them anew. */
function placeOnHome(lineId: string, id: string, name: string, lat: number, lng: number): number {
  const ref = qv.lineById(lineId)?.intersections[placeInLine(lineId, { id, name, lat, lng })];
  return ref ? __spotMapIdx.findIndex((junction) => junction.ref === ref) : -1;
}
const findJunction = lookedUp('该干线路口', placeOnHome);
export const homeJunctionNow = ({ lineRef, ref, name, lat, lng }: HomeJunction): Arg<number> =>
  findJunction(lineRef.id, junctionKey(ref), name, lat, lng);

const nameOf = ({ name }: { name?: string }): string => (name ?? '').trim();

const still = (lamp: 'green' | 'yellow'): Icon =>
  icon({ iconUrl: signalIconUrl(lamp), iconSize: [20, 46], iconAnchor: [10, 45], popupAnchor: [0, -42] });
const TIMED = still('green');
const WAITING = still('yellow');

interface Site {
  at: LatLng;
  name: string;
  spot: () => Spot;
}

interface Spot {
  at: LatLng;
  name: string;
  /** Where the junction belongs. */
  origin: string;
  timed: boolean;
  /** What its lamps run by; none where no timing is known. */
  lamps: LiveContext | null;
  /** Id of the status block in the popup. */
  statusId: string;
  buttons: Markup;
  /** Asked in silence: whoever clicks it may only want to read. */
  mayMove(): boolean;
  onDrop(lat: number, lng: number, marker: Marker): unknown;
}

const statusOf = ({ lamps }: Spot, now: LiveState | null): Markup =>
  lamps ? qv.qvLiveStatusHTML(lamps, now) : nothing;

const popupOf = (spot: Spot, now: LiveState | null): Markup =>
  html`<div class="sh-popup"><b>${spot.name || '未命名'}</b><p>${spot.origin} · ${
    spot.timed ? html`<span class="text-ok">已有配时方案</span>` : html`<span class="text-todo">待配时</span>`
  }</p><div id="${spot.statusId}">${statusOf(spot, now)}</div><div class="sh-popup-ops">${spot.buttons}</div></div>`;

function spotOf(item: Pick<Item, 'spot'>): Spot {
  if (typeof item.spot === 'function') item.spot = item.spot();
  return item.spot;
}

/** The post of a lamp. The lamp itself is drawn when it comes into sight. */
function lampPost(): DivIcon {
  const { size: iconSize, anchor: iconAnchor, popup: popupAnchor } = qv.QV_LIVE_ICON;
  return divIcon({ className: 'qv-live-icon', html: '', iconSize, iconAnchor, popupAnchor });
}

/** A marker that reads what it tells from `item`, whenever it is asked. */
function markerOf(item: Pick<Item, 'spot'>): Marker {
  const { at, name, lamps, timed } = spotOf(item);
  const m = marker(at, { icon: lamps ? lampPost() : timed ? TIMED : WAITING, alt: name || '未命名' });
  const popup = (): string => {
    const spot = spotOf(item);
    return popupOf(spot, qv.qvLiveState(spot.lamps)).text;
  };
  m.bindPopup(popup, { minWidth: 240, maxWidth: 340 });
  if (lamps)
    qv.qvLiveMovable(m, {
      label: name || '红绿灯',
      mayMove: () => spotOf(item).mayMove(),
      onDrop: (lat, lng) => spotOf(item).onDrop(lat, lng, m),
    });
  return m;
}

function takeAway(key: string, { marker: m }: Item): void {
  shown.delete(key);
  qv.qvLiveRegister(m, null);
  m.remove();
}

/** A marker that still fits stays, with its open popup and while it is being moved. */
function place(key: string, site: Site): Marker {
  const before = shown.get(key);
  const spot = spotOf(before ?? site);
  const { lamps, timed, statusId, buttons } = spot;
  const look = [!!lamps, timed, statusId].join();
  if (before && before.look !== look) takeAway(key, before);
  let item = shown.get(key);
  if (!item) {
    const told = { spot, look, buttons: buttons.text };
    item = Object.assign(told, { marker: markerOf(told) });
    shown.set(key, item);
  }
  const { marker: m } = item;
  if (item.buttons !== buttons.text && m.isPopupOpen()) m.getPopup()?.update();
  item.buttons = buttons.text;
  qv.qvLiveRegister(m, lamps, {
    popup: (now) => popupOf(spot, now),
    statusSel: `#${statusId}`,
    statusFn: (now) => statusOf(spot, now),
  });
  return m;
}

function tellCounts(all = 0): void {
  put(
    byId('spotHomeMapStat'),
    html`干线路口 ${__spotMapIdx.length} 个${
      live > 0 &&
      html` · 实时运行 ${live} 个：<b class="lamp-green">绿灯</b>/<b class="lamp-yellow">黄灯</b>/<b class="lamp-red">全红</b> + 倒计时秒数`
    }${covered > 0 && html` · 显示 ${all - covered}/${all} 个`}`,
  );
}

const button = (label: string, control: Markup, main = false): Markup =>
  html`<button type="button" class="btn small${main && ' main'}"${control}>${label}</button>`;

function entryButtons({ id }: ArchiveEntry): Markup {
  return html`${button('查看路口', on('click', 'spotLedgerView', id))}${button('优化', on('click', 'archiveGoOptimize', id), true)}`;
}

function junctionButtons(junction: HomeJunction, lamps: LiveContext | null): Markup {
  if (!lamps)
    return button('新建配时', on('click', 'spotPickStart', junction.name, junction.lat, junction.lng), true);
  return html`${button('查看路口', on('click', 'spotJunctionViewFromMap', homeJunctionNow(junction)))}${button('优化', on('click', 'spotMapJunctionCalc', homeJunctionNow(junction)), true)}`;
}

/** The entries in scope: of several of one junction the first counts. */
function* entriesInScope(found: JunctionSet<ArchiveEntry>, list: ArchiveEntry[]): Generator<void> {
  for (const entry of qv.qvCityLedger()) {
    if (!found.find(entry)) {
      found.add(entry);
      list.push(entry);
    }
    yield;
  }
}

function arterialSites(entries: JunctionSet<ArchiveEntry>): Site[] {
  return __spotMapIdx.map((junction) => {
    const { name, lat, lng, line, ref, lineRef } = junction;
    const entry = entries.find(ref);
    const at: LatLng = [lat, lng];
    const spot = (): Spot => {
      const lamps = qv.qvLiveCtxNow(ref, lineRef);
      return {
        at,
        name,
        origin: `所属干线：${line || '—'}`,
        timed: !!(entry || lamps),
        lamps,
        statusId: 'qvSpotPopStatus',
        buttons: entry ? entryButtons(entry) : junctionButtons(junction, lamps),
        mayMove: () => qv.qvPermOk('config', 'edit'),
        onDrop: (newLat, newLng, m) =>
          qv.qvAskMovePoint(
            lineRef.intersections.indexOf(ref),
            ref,
            { lat: newLat, lng: newLng },
            m,
            lineRef,
          ),
      };
    };
    return { at, name, spot };
  });
}

function entrySite(entry: ArchiveEntry, at: LatLng): Site {
  const name = nameOf(entry);
  const spot = (): Spot => ({
    at,
    name,
    origin: '单点路口台账',
    timed: true,
    lamps: qv.qvLiveCtxOfEntry(entry),
    statusId: 'qvLedPopStatus',
    buttons: entryButtons(entry),
    mayMove: () => !qv.qvArchReadOnly(entry) && qv.qvPermOk('spot', 'edit'),
    onDrop: (newLat, newLng, m) => dropEntry(entry, m, at, [newLat, newLng]),
  });
  return { at, name, spot };
}

/** Every junction that belongs on the map, by a key that it keeps. Gives way after each. */
function* gather(sites: Map<string, Site>): Generator<void> {
  const add = (site: Site): void => {
    let key = [site.name, ...site.at].join('|');
    while (sites.has(key)) key += '|';
    sites.set(key, site);
  };
  const entries = new JunctionSet<ArchiveEntry>();
  const list: ArchiveEntry[] = [];
  yield* entriesInScope(entries, list);
  arterialSites(entries).forEach(add);
  // The others lie on no arterial.
  const drawn = new JunctionSet(__spotMapIdx);
  for (const entry of list) {
    const at = positionOf(entry.plan);
    if (at && !drawn.find(entry)) add(entrySite(entry, at));
    yield;
  }
}

function show(map: LeafletMap, sites: ReadonlyMap<string, Site>): void {
  for (const [key, item] of shown) {
    const site = sites.get(key);
    if (site) item.spot = site.spot;
    else takeAway(key, item);
  }
  let count = 0;
  const members = Array.from(sites, ([key, site]) => ({
    name: site.name,
    at: site.at,
    marker: shown.get(key)?.marker,
    meet() {
      if (spotOf(shown.get(key) ?? site).lamps) count++;
    },
    place: () => place(key, site),
  }));
  crowdOn(map).show(members, {
    apart: LAMP,
    few: 0,
    done(hidden) {
      [live, covered] = [count, hidden];
      tellCounts(members.length);
    },
  });
  tellCounts(members.length);
}

/** A lamp with its seconds: closer together, they could not be read. */
const LAMP = [LAMP_PARTS.seconds.right + 11, LAMP_PARTS.post.bottom - LAMP_PARTS.post.top] as const;

/** With more entries, the page answers while their places are gathered. */
const MANY = 5000;
let latest: Iterator<unknown> | null = null;

/** Where the map was last fitted to its junctions; nothing when that is due. */
let fitted: ReturnType<typeof viewOf> | null = null;

function isWhereFitted(map: LeafletMap): boolean {
  if (!fitted) return true;
  const { center, zoom } = viewOf(map);
  const away = map.project(center, zoom).distanceTo(map.project(fitted.center, zoom));
  return zoom === fitted.zoom && away < 3;
}

/** The whole city, unless the user has gone on to a part of it. */
function fitCity(map: LeafletMap): void {
  if (!isWhereFitted(map)) return;
  const points = __spotMapIdx.map(({ lat, lng }): LatLng => [lat, lng]);
  qv.qvMapFit(map, points, { maxZoom: 15, padding: 22, rise: 50, zoom: 12, animate: false });
  fitted = viewOf(map);
}

function draw(map: LeafletMap): void {
  __spotMapIdx = qv
    .allNetworkIntersections()
    .filter(({ lineRef }) => !lineRef.city || qv.qvEntityInCity(lineRef));
  fitCity(map);
  const sites = new Map<string, Site>();
  const work = gather(sites);
  latest = work;
  if (state.spotLedger.length < MANY) {
    Array.from(work);
    show(map, sites);
    return;
  }
  const isWanted = (): boolean => latest === work && cityMap('spotHome') === map;
  void inSlices(work, isWanted).then((isDone) => {
    if (isDone && isWanted()) show(map, sites);
  });
}

function newMap(box: HTMLElement): LeafletMap {
  const map = createMap(box, { city: 'spotHome' });
  fitted = null;
  return map.on('resize', () => fitCity(map));
}

const operations = {
  /** Every placed junction of every line, once for each name and place. */
  allNetworkIntersections(): HomeJunction[] {
    const taken = new Set<string>();
    return state.lines.flatMap((line) => {
      qv.ensureLineShape(line);
      return line.intersections.flatMap((ref): HomeJunction[] => {
        if (!positionOf(ref)) return [];
        const { name, lat, lng } = ref;
        const key = `${lat.toFixed(5)},${lng.toFixed(5)},${name}`;
        if (taken.has(key)) return [];
        taken.add(key);
        return [{ name: name ?? '', lat, lng, line: line.name, ref, lineRef: line }];
      });
    });
  },

  /** Puts a junction on the map before it has come into sight. */
  spotHomeCall(name: string): void {
    const map = cityMap('spotHome');
    if (map) crowdOn(map).call(name.trim());
  },

  spotHomeInitMap(): void {
    const box = byId('spotHomeMap');
    if (!box) return;
    try {
      const map = (fitted ? cityMap : mapToFit)('spotHome') ?? newMap(box);
      draw(map);
      followMoment(box.id, () => draw(map));
    } catch (error) {
      survived('spotHomeInitMap', error);
      cityMap('spotHome')?.remove();
      put(box, html`<p class="empty" title="${String(error)}">地图初始化失败：${reasonOf(error)}</p>`);
    }
  },
};
type HomeMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HomeMapOperations {}
}

export function install(): void {
  define(operations);
  shows(['city'], 'spotHomeMap', () => {
    fitted = null;
    qv.spotHomeInitMap();
  });
  shows(['entry'], 'spotHomeMap', () => {
    fitted = null;
    const map = mapToFit('spotHome');
    if (map) fitCity(map);
  });
  shows(['archive', 'line', 'lines'], 'spotHomeMap', 'spotHomeInitMap');
  expose('spotHomeMap', () => cityMap('spotHome'));
  expose('__spotHomeMarkers', () => [...shown.values()].map((item) => item.marker));
  expose('__spotMapIdx', () => __spotMapIdx);
}
