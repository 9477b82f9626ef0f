/** The live traffic on the roads of an area, from the map service. */
import { define, qv } from '../core/kit/registry.ts';
import { num } from '../core/model/numbers.ts';
import type { TrafficError } from '../shell/map-service.ts';

/** Longitude first, as the service has it. */
type LngLat = [lng: number, lat: number];

export interface TrafficRoad {
  name: string;
  polyline: LngLat[];
  /** A key of `TRAFFIC_STATUS`. */
  status: number;
  /** km/h. */
  speed: number;
  angle: number;
  direction: string;
}

/**
 * Shared by code 0 and, through `statusOf`, by codes that the table does not have.
 */
const UNKNOWN = { text: '未知', color: '#909399' };
const TRAFFIC_STATUS: Readonly<Record<number, { text: string; color: string }>> = {
  0: UNKNOWN,
  1: { text: '畅通', color: '#67c23a' },
  2: { text: '缓行', color: '#f39c12' },
  3: { text: '拥堵', color: '#e74c3c' },
  4: { text: '严重拥堵', color: '#c0392b' },
};
export const statusOf = (code: number): { text: string; color: string } => TRAFFIC_STATUS[code] ?? UNKNOWN;

/**
 * Metres in one degree of latitude; a degree of longitude is shorter by the cosine of the
 * latitude.
 */
const METRES = 111_320;
const KM = METRES / 1000;
/**
 * Metres added on each side, so that even a single point gives an area of 800 m by 800 m.
 */
const MARGIN = 400;
/** The service takes rectangles of at most 10 km from corner to corner. */
const DIAGONAL = 9.5;
/**
 * Each cell becomes one request, so this bounds what one call of `gatherTrafficRoads` sends.
 */
const MOST_CELLS = 25;
const cosOf = (lat: number): number => Math.cos((lat * Math.PI) / 180);

/**
 * Treats the ground as flat and uses the cosine at the first point, which is good enough for the
 * short distances within a city.
 */
function distM([lng, lat]: LngLat, [toLng, toLat]: LngLat): number {
  return Math.hypot((toLng - lng) * METRES * cosOf(lat), (toLat - lat) * METRES);
}

/** To the nearest vertex. */
export function distToPolyline(p: LngLat, points: readonly LngLat[]): number {
  // Without points the result is 1e18, which loses every comparison for the nearest road.
  return points.reduce((least, q) => Math.min(least, distM(p, q)), 1e18);
}

/** Rectangles that cover the points, as the service wants to be asked. */
export function buildQueryRects(points: readonly { lat: number; lng: number }[]): string[] {
  // Expects at least one point, since the minimum of nothing is Infinity.
  const range = (axis: 'lat' | 'lng'): [number, number] => {
    const values = points.map((p) => p[axis]);
    return [Math.min(...values), Math.max(...values)];
  };
  const [south, north] = range('lat');
  const [west, east] = range('lng');
  // One cosine, taken at the middle latitude, serves the whole area.
  const cos = cosOf((south + north) / 2);
  const [padLat, padLng] = [MARGIN / METRES, MARGIN / (METRES * cos)];
  const [y0, x0] = [south - padLat, west - padLng];
  const [height, width] = [north + padLat - y0, east + padLng - x0];

  // The first grid has cells of at most 0.045 by 0.05 degrees: a padded height of 0.107 needs 3
  // rows.
  let rows = Math.max(1, Math.ceil(height / 0.045));
  let columns = Math.max(1, Math.ceil(width / 0.05));
  // More than 9 cells are cut back to at most 3 by 3; the loop below then adds only what the
  // diagonal demands.
  if (rows * columns > 9) [rows, columns] = [Math.min(rows, 3), Math.min(columns, 3)];
  const diagonal = () => Math.hypot((height / rows) * KM, (width / columns) * KM * cos);
  // The side with fewer cells grows first, rows on a tie. Half a degree near latitude 31 goes from
  // 3×3 over 4×3, 4×4 and 5×4 to 5×5, where the cap ends it.
  while (diagonal() > DIAGONAL && rows * columns < MOST_CELLS) {
    if (rows <= columns) rows++;
    else columns++;
  }
  // Corners are computed from the grid index instead of by adding up steps, so neighbours write a
  // shared edge with the same digits.
  const corner = (row: number, column: number) =>
    `${(x0 + (column * width) / columns).toFixed(6)},${(y0 + (row * height) / rows).toFixed(6)}`;
  // Goes row by row from the south-west, each cell as its south-west and north-east corners. With
  // 3 columns, i = 4 is row 1, column 1.
  return Array.from({ length: rows * columns }, (_, i) => {
    const [row, column] = [Math.floor(i / columns), i % columns];
    return `${corner(row, column)};${corner(row + 1, column + 1)}`;
  });
}

const text = (value: unknown): string => (typeof value === 'string' ? value : '');

/** The roads of a reply; whatever is no road is left out. */
export function parseAmapRoads(info: unknown): TrafficRoad[] {
  // The cast only allows the access; a reply that is null, a string or without a list ends as no
  // roads.
  const roads = (info as { roads?: unknown } | null | undefined)?.roads;
  if (!Array.isArray(roads)) return [];
  return (roads as (Record<string, unknown> | null)[]).flatMap((road): TrafficRoad[] => {
    const polyline = text(road?.polyline)
      .split(';')
      .map((vertex) => vertex.split(',').map(Number))
      .filter((vertex): vertex is LngLat => vertex.length === 2 && vertex.every(Number.isFinite));
    // Every road that gets through has at least one vertex, which the key in `gatherTrafficRoads`
    // relies on.
    if (!road || !text(road.polyline) || !polyline.length) return [];
    return [
      {
        name: text(road.name) || '未知道路',
        polyline,
        status: Math.trunc(num(road.status)),
        speed: num(road.speed),
        angle: num(road.angle),
        direction: text(road.direction),
      },
    ];
  });
}

interface TrafficReply {
  status?: unknown;
  info?: string;
  infocode?: string;
  trafficinfo?: unknown;
}
const isReply = (reply: unknown): reply is TrafficReply => typeof reply === 'object' && reply !== null;

/**
 * Only the string '1' counts as success. A reply that is no object is taken for a network failure,
 * and anything else carries the service's own text and code.
 */
function errorOf(reply: unknown): TrafficError | null {
  if (!isReply(reply)) return { info: '网络错误', code: 'NETWORK' };
  if (reply.status === '1') return null;
  return { info: text(reply.info) || '接口错误', code: text(reply.infocode) };
}

const operations = {
  amapTrafficRectUrl(rectangle: string): string {
    return qv.amapApiUrl('/v3/traffic/status/rectangle', {
      rectangle,
      level: 5,
      extensions: 'all',
      output: 'json',
    });
  },

  /** Calls back once: with the roads of all good answers, and the last error if there was any. */
  gatherTrafficRoads(
    points: readonly { lat: number; lng: number }[],
    done: (roads: TrafficRoad[], error: TrafficError | null) => void,
  ): void {
    const rects = buildQueryRects(points);
    // A road that crosses an edge comes back in several replies; the first copy is kept.
    const roads = new Map<string, TrafficRoad>();
    let error: TrafficError | null = null;
    // Set to the full number before the first request goes out, so an early answer cannot end the
    // count too soon.
    let open = rects.length;
    for (const rect of rects) {
      qv.amapJsonp(qv.amapTrafficRectUrl(rect), (reply) => {
        const failure = errorOf(reply);
        // A failed rectangle does not discard the roads of the others, and a later failure
        // replaces an earlier one.
        if (failure) error = failure;
        else {
          for (const road of parseAmapRoads((reply as TrafficReply).trafficinfo)) {
            // Name and first vertex to five decimals, such as 甲路|121.10000,31.10000, so equally
            // named roads with different starts stay apart.
            const key = `${road.name}|${road.polyline[0].map((x) => x.toFixed(5)).join(',')}`;
            if (!roads.has(key)) roads.set(key, road);
          }
        }
        // Good and failed answers both count down, so `done` waits until each request has called
        // back.
        if (--open === 0) done([...roads.values()], error);
      });
    }
  },
};
const table = {
  ...operations,
  TRAFFIC_STATUS,
  buildQueryRects,
  parseAmapRoads,
  distM,
  distToPolyline,
};
/**
 * Derived from the table, so whatever is added there is typed on `qv` too.
 */
type TrafficTable = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends TrafficTable {}
}

export function install(): void {
  define(table);
}
