/** Which junctions of a city's arterials are congested now, from the worst down. */
import { JunctionSet } from '../../archive/sync/same-junction.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { localTime } from '../../core/kit/local-time.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { debounce } from '../../core/kit/time.ts';
import { heed, isShown, shows, type Topic } from '../../core/kit/views.ts';
import { sum } from '../../core/model/numbers.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import type { TrafficError } from '../../shell/map-service.ts';
import { type CircleMarker, circleMarker, cityMap } from '../../shell/maps.ts';
import { distToPolyline, statusOf, type TrafficRoad } from '../traffic.ts';
import {
  backToReminders,
  liveTraffic,
  type SideContent,
  showRefresh,
  showSide,
  sideMode,
} from './side-panel.ts';

/**
 * The largest distance, as distToPolyline measures it, at which a road still counts as around a
 * junction.
 */
const NEAR = 300;
/**
 * From this status on, a junction gets the alarm, the jam colour and a marker on the map.
 */
const JAMMED = 3;
const RED = '#e74c3c';

interface WatchedJunction {
  name: string;
  lat: number;
  lng: number;
  lineName: string;
}
interface CongestionEntry extends WatchedJunction {
  status: number;
  statusText: string;
  statusColor: string;
  /** km/h; 0 when no road tells it. */
  avgSpeed: number;
  rank: number;
}

/**
 * Kept from the worst down, with ranks from 1. It is replaced as a whole, and the rows and
 * focusCongestionIntersection find an entry by its rank.
 */
let congestionData: CongestionEntry[] = [];
let congestionMarkers: CircleMarker[] = [];
/** What it was ranked by. Later than `CURRENT_MS` after that, nobody knows which junctions are jammed. */
let reading = { city: '', roads: [] as readonly TrafficRoad[], at: 0 };
const CURRENT_MS = 600_000;
const isCurrent = (): boolean => Date.now() - reading.at < CURRENT_MS;
const readingTime = (): string => localTime(new Date(reading.at)).slice(0, 5);
/**
 * Each finished reading starts the wait anew. The extra second makes sure that isCurrent is
 * already false when this runs, so the markers go and the panel offers a new reading.
 */
const fade = debounce(CURRENT_MS + 1000, () => {
  qv.renderCongestionMarkers();
  followReading();
});
/** Why the last reading that the user has asked for brought nothing. */
let problem = '';
/** Arterials have changed since the junctions were ranked. */
let isOutdated = false;
/** Counts the rankings: an overtaken one writes nothing. */
let asked = 0;

const speedText = ({ avgSpeed }: CongestionEntry): string => (avgSpeed ? `${avgSpeed} km/h` : '—');

/** The worst status and the mean speed of the roads around each junction, worst first. */
function rank(junctions: readonly WatchedJunction[], roads: readonly TrafficRoad[]): CongestionEntry[] {
  const entries = junctions.map((junction) => {
    // Points go in as longitude, then latitude, the other way round from the map calls below.
    const near = roads.filter(
      ({ polyline }) => distToPolyline([junction.lng, junction.lat], polyline) <= NEAR,
    );
    // A speed of 0 counts as unknown and stays out of the mean: 30, 0 and 20 give 25 km/h.
    const speeds = near.map(({ speed }) => speed).filter((speed) => speed > 0);
    // The leading 0 is the status of a junction without roads nearby; Math.max of nothing would be
    // -Infinity.
    const status = Math.max(0, ...near.map((road) => road.status));
    const { text: statusText, color: statusColor } = statusOf(status);
    // NaN when no road has a speed, which is why avgSpeed tests the count before it uses this.
    const mean = sum(speeds) / speeds.length;
    return {
      ...junction,
      status,
      statusText,
      statusColor,
      avgSpeed: speeds.length ? Math.round(mean) : 0,
      rank: 0,
    };
  });
  // Equal statuses are ordered by the lower speed: 3 at 12 km/h, 3 at 20 km/h, then 2 at 8 km/h.
  entries.sort((a, b) => b.status - a.status || a.avgSpeed - b.avgSpeed);
  return entries.map((entry, i) => ({ ...entry, rank: i + 1 }));
}

const kind = ({ status }: CongestionEntry): string =>
  status >= JAMMED ? 'jam' : status === 2 ? 'slow' : status === 1 ? 'free' : '';

function row(entry: CongestionEntry): Markup {
  const { name, lineName, statusText, status } = entry;
  const alarm = status >= JAMMED && html`<b class="jam-alarm">⚠ 预警</b>`;
  return html`<li><button type="button" class="jam-row ${kind(entry)}" title="${name}"${on('click', 'focusCongestionIntersection', entry.rank)}><i>${entry.rank}</i><b>${name}</b><span class="tag">${statusText}</span>${alarm}<small>所属：${lineName} · 均速 ${speedText(entry)}</small></button></li>`;
}

const askAgain = (text: Markup | string): Markup =>
  html`<div class="empty">${text}<button type="button" class="text-btn"${on('click', 'loadCongestionWarning', true)}>重新读取</button></div>`;

function panel(): SideContent {
  // Old entries stay in congestionData but are no longer shown. The length is tested first because
  // reading.at is 0 until something has been read, which would count as old.
  if (congestionData.length && !isCurrent())
    return { stats: html``, list: askAgain(`路况读取于 ${readingTime()}，已超过 10 分钟`) };
  const count = (test: (entry: CongestionEntry) => boolean) => congestionData.filter(test).length;
  const stats = html`<div class="jam-counts"><div class="jam"><b>${count(({ status }) => status >= JAMMED)}</b>拥堵路口</div>
    <div class="slow"><b>${count(({ status }) => status === 2)}</b>缓行路口</div><div><b>${congestionData.length}</b>监测路口</div></div>`;
  const list = congestionData.length
    ? html`<ol class="side-rows">${congestionData.map(row)}</ol>`
    : problem
      ? askAgain(qv.qvTrafficErrHtml(problem))
      : html`<p class="empty">暂无拥堵监测数据<br>请选择城市后点击「刷新拥堵」<br>获取该城市路口实时路况</p>`;
  return { stats, list };
}

/** The junctions of the city's arterials, a crossing once for all of its own; null where one of them has no place. */
function watched(city: string): WatchedJunction[] | null {
  // A line without a city counts for whichever city is asked about. Lines of fewer than two
  // junctions are left out.
  const lines = state.lines.filter(
    (line) => line.intersections.length > 1 && sameCity(line.city || city, city),
  );
  const junctions: WatchedJunction[] = [];
  const known = new JunctionSet<WatchedJunction>();
  for (const line of lines) {
    const lineName = line.name || `线路${state.lines.indexOf(line) + 1}`;
    for (const it of line.intersections) {
      const at = positionOf(it);
      // One junction without a position gives up the whole list. Callers tell this null from an
      // empty list, which means that the city has no arterials to watch.
      if (!at) return null;
      if (it.unplaced) continue;
      const crossing = known.find(it);
      // A junction that several lines share keeps its first name and place, and only its lineName
      // grows, as in 「甲、乙」. So it is ranked and counted once.
      if (crossing) {
        crossing.lineName += `、${lineName}`;
        continue;
      }
      const junction = { name: it.name ?? '', lat: at[0], lng: at[1], lineName };
      junctions.push(junction);
      known.add(junction);
    }
  }
  return junctions;
}

/** Ranks the junctions as they are now: arterials are edited, and another user may have brought his own. */
function rankAnew(): void {
  // Both render operations call this first, so edits cost a ranking only when something is drawn.
  if (!isOutdated) return;
  isOutdated = false;
  const { city, roads } = reading;
  // The roads belong to the city they were read for. If another city is picked by now, the list
  // becomes empty; if a junction lacks its place, the former ranking stays.
  const junctions = city === page.congestionCity ? watched(city) : [];
  if (roads.length && junctions) congestionData = rank(junctions, roads);
}

function followReading(): void {
  if (sideMode() === 'ranking' && isShown(byId('congestionList'))) qv.renderCongestionPanel();
}

const operations = {
  /** Picking a city starts it too. Then a failure leaves the reminders where they are. */
  loadCongestionWarning(byUser = false): void {
    const city = page.congestionCity;
    // Taken before the early returns below, so that even a call that asks for no roads makes the
    // answer to an earlier one void.
    const turn = ++asked;
    // An overtaken request returns before finishCongestion could clear this, so it is cleared
    // here.
    liveTraffic.isAwaited = false;
    showRefresh();
    const say = (message: string, kind?: 'error') => byUser && qv.showToast(message, kind);
    // Until the roads have come, the panel tells of the new city what is known here.
    if (!byUser) backToReminders();
    const junctions = watched(city);
    if (!junctions) {
      say('线路中存在缺少经纬度的路口，无法匹配路况', 'error');
      return;
    }
    if (!junctions.length) {
      // With both reasons cleared, the panel shows its general hint instead of an old failure.
      liveTraffic.missing = problem = '';
      congestionData = [];
      qv.renderCongestionMarkers();
      if (byUser) qv.renderCongestionPanel();
      say(`「${city}」暂无配置路口的干线，请先在「干线优化」中添加`, 'error');
      return;
    }
    // Set before the request, so that finishCongestion can clear it even if the answer comes at
    // once.
    liveTraffic.isAwaited = true;
    showRefresh();
    say(`正在读取「${city}」实时路况...`);
    qv.gatherTrafficRoads(junctions, (roads, error) => {
      if (turn !== asked) return;
      qv.finishCongestion(junctions, roads, error, byUser);
      if (!roads.length) say('实时路况未取到，请看左侧说明', 'error');
    });
  },

  finishCongestion(
    junctions: readonly WatchedJunction[],
    roads: readonly TrafficRoad[],
    error: TrafficError | null,
    byUser = true,
  ): void {
    liveTraffic.isAwaited = false;
    reading = { city: page.congestionCity, roads, at: Date.now() };
    isOutdated = false;
    congestionData = roads.length ? rank(junctions, roads) : [];
    // Kept only for a reading that the user asked for; another failure goes to liveTraffic.missing
    // and the reminders.
    problem = roads.length || !byUser ? '' : qv.qvTrafficErrText(error);
    fade();
    qv.renderCongestionMarkers();
    if (roads.length) {
      liveTraffic.missing = '';
      qv.renderCongestionPanel();
      return;
    }
    if (!byUser) {
      const why = qv.qvTrafficErrText(error);
      // The same reason already on show isn't drawn again.
      const isTold = why === liveTraffic.missing && sideMode() === 'reminder';
      liveTraffic.missing = why;
      // In a closed tab they are drawn when it opens.
      if (!isTold && isShown(byId('congestionList'))) qv.renderOptimizeReminder();
      return;
    }
    qv.renderCongestionPanel();
  },

  renderCongestionPanel(): void {
    rankAnew();
    showSide('ranking', panel());
  },

  renderCongestionMarkers(): void {
    rankAnew();
    // While there are none, nobody needs the map where it will stand.
    const map = congestionData.length + congestionMarkers.length > 0 && cityMap('monitor');
    if (!map) return;
    for (const m of congestionMarkers) m.remove();
    // Once the reading is too old the filter lets nothing through, so this call just clears the
    // map.
    congestionMarkers = congestionData
      .filter(({ status }) => isCurrent() && status >= JAMMED)
      .map((entry) => {
        const look = { radius: 11, color: RED, weight: 3, fillColor: RED, fillOpacity: 0.35 };
        const text = html`<div class="mon-popup"><b>⚠ ${entry.name}</b><p>拥堵等级：${entry.statusText}</p><p>周边均速：${speedText(entry)}</p><p>所属线路：${entry.lineName}</p><p>路况读取于 ${readingTime()}</p></div>`;
        const m = circleMarker([entry.lat, entry.lng], look).bindPopup(text.text).addTo(map);
        return m.on('click', () => map.setView([entry.lat, entry.lng], 17));
      });
  },

  focusCongestionIntersection(place: number): void {
    const entry = congestionData.find((e) => e.rank === place);
    const map = cityMap('monitor');
    if (!entry || !map) return;
    map.setView([entry.lat, entry.lng], 17, { animate: false });
    // Markers carry no rank, so the one to open is found by its position. An entry below the jam
    // status has none, and the map just moves there.
    const same = (a: number, b: number) => Math.abs(a - b) < 1e-6;
    congestionMarkers
      .find((m) => same(m.getLatLng().lat, entry.lat) && same(m.getLatLng().lng, entry.lng))
      ?.openPopup();
  },
};
type CongestionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CongestionOperations {
    readonly congestionData: CongestionEntry[];
    readonly congestionMarkers: CircleMarker[];
  }
}

export function install(): void {
  define(operations);
  const shown: readonly Topic[] = ['line', 'lines', 'city'];
  heed((topics) => {
    // Only notes the change. The flag stays set through unrelated topics until rankAnew or a new
    // reading clears it.
    isOutdated ||= shown.some((topic) => topics.includes(topic));
  });
  shows(shown, 'congestionList', followReading);
  // Exposed as functions because both arrays are replaced, not changed in place.
  expose('congestionData', () => congestionData);
  expose('congestionMarkers', () => congestionMarkers);
}
