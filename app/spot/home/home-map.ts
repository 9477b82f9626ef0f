/** The home map: every signalised junction that the work knows, with its lamps where they can be simulated. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { attempt, define, expose, has, qv, survived } from '../../core/kit/registry.ts';
import { changed, shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import type { LiveContext, LiveState } from '../../core/model/live.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import {
  cityMap,
  createMap,
  type Icon,
  icon,
  type LeafletMap,
  type Marker,
  marker,
} from '../../shell/maps.ts';
import { allowed } from '../../shell/rights.ts';
import { optimise } from './home-list.ts';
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

/** What stands on the map, by name, place and look. */
let shown = new Map<string, { marker: Marker; spot: Spot }>();
/** What the popups of the last drawing speak of, by index. */
let __spotMapIdx: HomeJunction[] = [];
export const homeJunction = (i: number): HomeJunction | undefined => __spotMapIdx[i];

const nameOf = ({ name }: { name?: string }): string => (name ?? '').trim();
const isPlaced = (lat: unknown, lng: unknown): boolean =>
  Number.isFinite(lat) && Number.isFinite(lng) && !!lat && !!lng;

const still = (lamp: 'green' | 'yellow'): Icon =>
  icon({ iconUrl: signalIconUrl(lamp), iconSize: [20, 46], iconAnchor: [10, 45], popupAnchor: [0, -42] });
const TIMED = still('green');
const WAITING = still('yellow');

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
  mayMove(): boolean;
  onDrop(lat: number, lng: number, marker: Marker): unknown;
}

const statusOf = ({ lamps }: Spot, now: LiveState | null): Markup =>
  lamps ? qv.qvLiveStatusHTML(lamps, now) : nothing;

const popupOf = (spot: Spot, now: LiveState | null): Markup =>
  html`<div class="sh-popup"><b>${spot.name || '未命名'}</b><p>${spot.origin} · ${
    spot.timed ? html`<span class="text-ok">已有配时方案</span>` : html`<span class="text-todo">待配时</span>`
  }</p><div id="${spot.statusId}">${statusOf(spot, now)}</div><div class="sh-popup-ops">${spot.buttons}</div></div>`;

/** A marker that reads what it tells from `of`, whenever it is asked. */
function markerOf(of: { spot: Spot }): Marker {
  const { at, name, lamps, timed } = of.spot;
  const m = marker(at, {
    icon: lamps ? qv.qvLiveIcon(lamps) : timed ? TIMED : WAITING,
    alt: name || '未命名',
  });
  m.bindPopup(() => popupOf(of.spot, qv.qvLiveState(of.spot.lamps)).text, { minWidth: 240, maxWidth: 340 });
  if (lamps)
    qv.qvLiveMovable(m, {
      label: name || '红绿灯',
      mayMove: () => of.spot.mayMove(),
      onDrop: (lat, lng) => of.spot.onDrop(lat, lng, m),
    });
  return m;
}

/** Puts junctions on the map. Markers that still fit stay, with their open popup and while they are being moved. */
function place(map: LeafletMap, spots: readonly Spot[]): void {
  const before = shown;
  shown = new Map();
  for (const spot of spots) {
    const { name, at, lamps, timed, statusId } = spot;
    let key = [name, ...at, !!lamps, timed, statusId].join('|');
    while (shown.has(key)) key += '|';
    const kept = before.get(key);
    before.delete(key);
    const item = kept ?? { spot, marker: null as unknown as Marker };
    const outdated = kept && kept.spot.buttons.text !== spot.buttons.text;
    item.spot = spot;
    item.marker ??= markerOf(item);
    if (!map.hasLayer(item.marker)) item.marker.addTo(map);
    if (outdated && item.marker.isPopupOpen()) item.marker.getPopup()?.update();
    shown.set(key, item);
    qv.qvLiveRegister(item.marker, lamps, {
      popup: (now) => popupOf(spot, now),
      statusSel: `#${statusId}`,
      statusFn: (now) => statusOf(spot, now),
    });
  }
  for (const { marker: m } of before.values()) m.remove();
}

const button = (label: string, control: Markup, main = false): Markup =>
  html`<button type="button" class="btn small${main && ' main'}"${control}>${label}</button>`;

function entryButtons({ id }: ArchiveEntry): Markup {
  const view = has('spotLedgerView') && button('查看路口', on('click', 'spotLedgerView', id));
  return html`${view}${button('优化', optimise(id), true)}`;
}

function junctionButtons(junction: HomeJunction, i: number, lamps: LiveContext | null): Markup {
  if (!lamps)
    return button('新建配时', on('click', 'spotPickStart', junction.name, junction.lat, junction.lng), true);
  return html`${button('查看路口', on('click', 'spotJunctionViewFromMap', i))}${button('优化', on('click', 'spotMapJunctionCalc', i), true)}`;
}

/** The entries that the user may see. Of several of one name the first counts. */
function visibleEntries(): ArchiveEntry[] {
  const names = new Set<string>();
  return state.spotLedger.filter((entry) => {
    if (has('qvArchVisible') && attempt('qvArchVisible', entry) === false) return false;
    const name = nameOf(entry);
    if (!name) return true;
    const first = !names.has(name);
    names.add(name);
    return first;
  });
}

function arterialSpots(entries: readonly ArchiveEntry[]): Spot[] {
  const byName = new Map(entries.map((entry) => [nameOf(entry), entry]));
  return __spotMapIdx.map((junction, i) => {
    const { name, lat, lng, line, ref, lineRef } = junction;
    const entry = name.trim() ? byName.get(name.trim()) : undefined;
    const lamps = qv.qvLiveCtxOfJunction(ref, lineRef);
    return {
      at: [lat, lng],
      name,
      origin: `所属干线：${line || '—'}`,
      timed: !!(entry || lamps),
      lamps,
      statusId: 'qvSpotPopStatus',
      buttons: entry ? entryButtons(entry) : junctionButtons(junction, i, lamps),
      mayMove: () => allowed('config', 'edit', '移动路口位置'),
      onDrop: (newLat, newLng, m) =>
        qv.qvAskMovePoint(lineRef.intersections.indexOf(ref), ref, { lat: newLat, lng: newLng }, m, lineRef),
    };
  });
}

function moveEntry(entry: ArchiveEntry, lat: number, lng: number): void {
  // The map reads the design's position, the list the entry's own.
  for (const record of [entry, entry.plan]) if (record) [record.lat, record.lng] = [lat, lng];
  changed('archive');
  qv.showToast(`路口「${entry.name}」位置已更新`);
}

/** Archive entries that lie on no arterial. */
function entrySpots(entries: readonly ArchiveEntry[]): Spot[] {
  const drawn = new Set(__spotMapIdx.map(nameOf));
  return entries.flatMap((entry) => {
    const { lat, lng } = entry.plan ?? {};
    const name = nameOf(entry);
    if (!isPlaced(lat, lng) || (name && drawn.has(name))) return [];
    return {
      at: [lat!, lng!],
      name,
      origin: '单点路口台账',
      timed: true,
      lamps: qv.qvLiveCtxOfLedger(entry),
      statusId: 'qvLedPopStatus',
      buttons: entryButtons(entry),
      mayMove: () => !entry.__sharedRef && allowed('spot', 'edit', '移动路口位置'),
      onDrop: (newLat, newLng) => moveEntry(entry, newLat, newLng),
    };
  });
}

function draw(map: LeafletMap): void {
  qv.qvLiveClear(map);
  __spotMapIdx = qv.allNetworkIntersections();
  const entries = visibleEntries();
  const spots = [...arterialSpots(entries), ...entrySpots(entries)];
  place(map, spots);
  const live = spots.filter(({ lamps }) => lamps).length;
  put(
    byId('spotHomeMapStat'),
    html`· 路口 ${__spotMapIdx.length} 个${
      live > 0 &&
      html` · 实时运行 ${live} 个：<b class="lamp-green">绿灯</b>/<b class="lamp-yellow">黄灯</b>/<b class="lamp-red">全红</b> + 倒计时秒数`
    }`,
  );
  const points = __spotMapIdx.map(({ lat, lng }): LatLng => [lat, lng]);
  qv.qvMapFit(map, points, { maxZoom: 15, padding: 30, rise: 50, zoom: 12 });
}

const operations = {
  /** Every placed junction of every line, once for each name and place. */
  allNetworkIntersections(): HomeJunction[] {
    const taken = new Set<string>();
    return state.lines.flatMap((line) => {
      qv.ensureLineShape(line);
      return line.intersections.flatMap((ref): HomeJunction[] => {
        const { name, lat, lng } = ref;
        if (!isPlaced(lat, lng)) return [];
        const key = `${lat.toFixed(5)},${lng.toFixed(5)},${name}`;
        if (taken.has(key)) return [];
        taken.add(key);
        return [{ name: name ?? '', lat, lng, line: line.name, ref, lineRef: line }];
      });
    });
  },

  spotHomeInitMap(): void {
    const box = byId('spotHomeMap');
    if (!box) return;
    try {
      draw(cityMap('spotHome') ?? createMap(box, { city: 'spotHome' }));
    } catch (error) {
      survived('spotHomeInitMap', error);
      cityMap('spotHome')?.remove();
      put(
        box,
        html`<p class="empty">地图初始化失败：${error instanceof Error ? error.message : String(error)}</p>`,
      );
    }
  },
};
type HomeMapOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HomeMapOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive', 'lines', 'city'], 'spotHomeMap', 'spotHomeInitMap');
  expose('spotHomeMap', () => cityMap('spotHome'));
  expose('__spotHomeMarkers', () => [...shown.values()].map((item) => item.marker));
  expose('__spotMapIdx', () => __spotMapIdx);
}
