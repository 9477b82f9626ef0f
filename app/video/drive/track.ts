/** From the readings of a recording to the cleaned track of the trip, its stops, and the runs between them. */
import { sum } from '../../core/model/numbers.ts';

/** What one picture said. */
export interface TrackSample {
  /** Seconds from the start of the recording. */
  t: number;
  kmh: number | null;
  lat: number | null;
  lng: number | null;
  /** Of the form 2024-03-05 07:08:09. */
  wall: string | null;
}

export interface TrackPoint {
  t: number;
  /** Null only when no picture showed a position. */
  lat: number | null;
  lng: number | null;
  kmh: number;
  wall: string;
  /** From the point before it. */
  stepKm: number;
}

export interface TrackStop {
  idx: number;
  startSec: number;
  endSec: number;
  durSec: number;
  lat: number;
  lng: number;
  type: string;
  note: string;
}

/** From stop to stop; 0 is the start of the trip, and its end is numbered after the last stop. */
export interface TrackSegment {
  idx: number;
  fromStop: number;
  toStop: number;
  km: number;
  movingSec: number;
  movingAvgKmh: number;
  tripSec: number;
  tripAvgKmh: number;
}

export interface TrackSummary {
  totalKm: number;
  elapsedSec: number;
  movingAvgKmh: number;
  tripAvgKmh: number;
  maxKmh: number;
  stopTotalSec: number;
  stopCount: number;
}

/** Also the content of `analysis.json`, in this order. */
export interface TrackAnalysis {
  meta: { generatedAt: string; source: string; intervalSec: number };
  summary: TrackSummary;
  stops: TrackStop[];
  segments: TrackSegment[];
  points: TrackPoint[];
}

/** Up to this speed a vehicle counts as stopped. */
const STOPPED_KMH = 3;
/** Positions waver by this much while it stands. */
const WAVER_KM = 0.003;
const SHORTEST_STOP_SEC = 8;
const EARTH_KM = 6371.0088;

/** Fills gaps: straight lines between known values, the nearest one at the ends. */
export function interpolate(values: readonly (number | null)[]): (number | null)[] {
  const filled = [...values];
  let last = -1;
  values.forEach((value, i) => {
    if (value === null) return;
    const from = last < 0 ? value : values[last]!;
    for (let j = last + 1; j < i; j++)
      filled[j] = last < 0 ? value : from + ((value - from) * (j - last)) / (i - last);
    last = i;
  });
  return last < 0 ? filled : filled.fill(values[last], last);
}

/** The median of each value and its neighbours; at the two ends the larger of two. */
export function median3(values: readonly number[]): number[] {
  return values.map((_, i) => {
    const window = values.slice(Math.max(0, i - 1), i + 2).sort((a, b) => a - b);
    return window[window.length >> 1];
  });
}

/** Great-circle distance in km. */
export function haversine(a: { lat: number; lng: number }, b: { lat: number; lng: number }): number {
  const rad = Math.PI / 180;
  const h =
    Math.sin(((b.lat - a.lat) * rad) / 2) ** 2 +
    Math.cos(a.lat * rad) * Math.cos(b.lat * rad) * Math.sin(((b.lng - a.lng) * rad) / 2) ** 2;
  return 2 * EARTH_KM * Math.asin(Math.sqrt(h));
}

const isMoving = ({ kmh }: TrackPoint): boolean => kmh > STOPPED_KMH;

function round(value: number, decimals: number): number {
  const unit = 10 ** decimals;
  return Math.round(value * unit) / unit;
}
const speed = (km: number, seconds: number): number => (seconds > 0 ? round(km / (seconds / 3600), 1) : 0);

function cleanTrack(samples: readonly TrackSample[]): TrackPoint[] {
  const kmh = median3(interpolate(samples.map((s) => s.kmh)).map((v) => v ?? 0));
  const lat = interpolate(samples.map((s) => s.lat));
  const lng = interpolate(samples.map((s) => s.lng));
  const points: TrackPoint[] = samples.map(({ t, wall }, i) => ({
    t,
    lat: lat[i],
    lng: lng[i],
    kmh: Math.max(0, kmh[i]),
    wall: wall ?? '',
    stepKm: 0,
  }));
  for (let i = 1; i < points.length; i++) points[i].stepKm = stepBetween(points[i - 1], points[i]);
  return points;
}

function stepBetween(from: TrackPoint, to: TrackPoint): number {
  if (from.lat === null || from.lng === null || to.lat === null || to.lng === null) return 0;
  const km = haversine({ lat: from.lat, lng: from.lng }, { lat: to.lat, lng: to.lng });
  return km < WAVER_KM && !isMoving(from) && !isMoving(to) ? 0 : km;
}

/** First and last point of each stay, with the short moves between two runs that lie close together. */
function findStays(points: readonly TrackPoint[], mergeSec: number): [first: number, last: number][] {
  const stays: [number, number][] = [];
  points.forEach((point, i) => {
    if (isMoving(point)) return;
    const stay = stays.at(-1);
    const goesOn = stay && (stay[1] === i - 1 || point.t - points[stay[1]].t <= mergeSec);
    if (goesOn) stay[1] = i;
    else stays.push([i, i]);
  });
  return stays.filter(([first, last]) => points[last].t - points[first].t >= SHORTEST_STOP_SEC);
}

function stopOf(points: readonly TrackPoint[], idx: number): TrackStop {
  const [startSec, endSec] = [points[0].t, points[points.length - 1].t];
  const mean = (axis: 'lat' | 'lng') => round(sum(points.map((p) => p[axis] ?? 0)) / points.length, 6);
  return {
    idx,
    startSec: round(startSec, 2),
    endSec: round(endSec, 2),
    durSec: round(endSec - startSec, 2),
    lat: mean('lat'),
    lng: mean('lng'),
    type: '红灯/拥堵待核',
    note: '含红灯/拥堵，需人工核对',
  };
}

interface Drive {
  km: number;
  movingSec: number;
  /** Highest speed, km/h. */
  top: number;
}

/** Distance and moving time of the points after `from`, up to `to`. */
function drive(points: readonly TrackPoint[], from: number, to: number): Drive {
  const total = { km: 0, movingSec: 0, top: 0 };
  let before = from;
  for (const point of points) {
    if (point.t <= from || point.t > to) continue;
    total.km += point.stepKm;
    total.top = Math.max(total.top, point.kmh);
    if (isMoving(point)) total.movingSec += point.t - before;
    before = point.t;
  }
  return total;
}

/** Where the filter has taken a short run for an outlier, its way is left without its time. */
const movingSpeed = ({ km, movingSec, top }: Drive): number => Math.min(speed(km, movingSec), round(top, 1));

function segmentsOf(points: readonly TrackPoint[], stops: readonly TrackStop[], end: number): TrackSegment[] {
  const segments: TrackSegment[] = [];
  for (let k = 0; k <= stops.length; k++) {
    const from = k ? stops[k - 1].endSec : 0;
    const to = stops[k]?.startSec ?? end;
    if (to <= from) continue;
    const driven = drive(points, from, to);
    const { km, movingSec } = driven;
    segments.push({
      idx: segments.length + 1,
      fromStop: k,
      toStop: stops.length ? k + 1 : 0,
      km: round(km, 3),
      movingSec: round(movingSec, 1),
      movingAvgKmh: movingSpeed(driven),
      tripSec: round(to - from, 1),
      tripAvgKmh: speed(km, to - from),
    });
  }
  return segments;
}

/** `interval` is the time between two samples, in seconds. */
export function computeAnalysis(samples: readonly TrackSample[], interval: number): TrackAnalysis {
  if (!samples.length) throw new Error('没有可用的识别样本');
  const points = cleanTrack(samples);
  const end = points[points.length - 1].t;
  const stops = findStays(points, 1.5 * interval).map(([first, last], i) =>
    stopOf(points.slice(first, last + 1), i + 1),
  );
  const totalKm = sum(points.map((p) => p.stepKm));
  return {
    meta: { generatedAt: new Date().toISOString(), source: 'browser-auto', intervalSec: interval },
    summary: {
      totalKm: round(totalKm, 3),
      elapsedSec: Math.round(end),
      movingAvgKmh: movingSpeed({ ...drive(points, 0, end), km: totalKm }),
      tripAvgKmh: speed(totalKm, end),
      maxKmh: round(Math.max(...points.map((p) => p.kmh)), 1),
      stopTotalSec: round(sum(stops.map((s) => s.durSec)), 1),
      stopCount: stops.length,
    },
    stops,
    segments: segmentsOf(points, stops, end),
    points,
  };
}
