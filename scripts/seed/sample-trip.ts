/** The sample of a dashcam analysis: a drive along the demonstration city's arterials in the morning. */
import { sum } from '../../app/core/model/numbers.ts';
import { computeAnalysis, haversine, type TrackSample } from '../../app/video/drive/track.ts';
import { chance } from '../../services/street-plan.ts';
import { junctionAt } from './junctions.ts';

const END_SEC = 1500;
const INTERVAL_SEC = 4;
const POINTS = 74;

/** Eastwards on the first arterial, north on the fourth, and east again on the third. */
const ROUTE = [
  ...[-5, -4, -3, -2, -1, 0, 1, 2].map((east) => junctionAt(east, 0)),
  ...[1, 2, 3].map((north) => junctionAt(2, north)),
  ...[3, 4, 5].map((east) => junctionAt(east, 3)),
];
/** Metres from the first point of the route. */
const PLACES = [0];
for (let i = 1; i < ROUTE.length; i++) PLACES.push(PLACES[i - 1] + 1000 * haversine(ROUTE[i - 1], ROUTE[i]));

/** It waits at every junction; where the queue is long, once more before it. */
const QUEUES = [3, 7, 10];
const HALTS = PLACES.slice(1, -1).flatMap((at, i) => [
  ...(QUEUES.includes(i + 1) ? [at - 110] : []),
  at - 15,
]);
const START = PLACES[1] - 140;

/** One leg from halt to halt: speeding up and slowing down at an even rate, m/s and s. */
function legOf(from: number, to: number, i: number) {
  const rate = 1.2;
  const top = Math.min(9.5 + 3 * chance(i, 0, 81), Math.sqrt((to - from) * rate));
  const ramp = top / rate;
  const time = ramp + (to - from) / top;
  const speed = (t: number) => Math.max(0, Math.min(top, rate * t, rate * (time - t)));
  const way = (t: number) => {
    const [first, last] = [Math.min(t, ramp), Math.max(0, t - (time - ramp))];
    return from + (rate * first * first) / 2 + top * Math.max(0, t - ramp) - (rate * last * last) / 2;
  };
  return { time, speed, way, to };
}

const legs = [...HALTS, PLACES[PLACES.length - 1] + 60].map((to, i) =>
  legOf(i ? HALTS[i - 1] : START, to, i),
);
const weights = HALTS.map((_, i) => 0.35 + chance(i, 0, 82));
const waiting = END_SEC + 4 - sum(legs, 'time');
const waits = weights.map((w) => (w / weights.reduce((a, b) => a + b)) * waiting);

function stateAt(t: number): { at: number; speed: number } {
  let rest = t;
  for (const [i, { time, speed, way, to }] of legs.entries()) {
    if (rest < time || i === waits.length) return { at: way(rest), speed: speed(rest) };
    rest -= time;
    if (rest < waits[i]) return { at: to, speed: 0 };
    rest -= waits[i];
  }
  throw new Error('the drive is over');
}

function placeAt(at: number): { lat: number; lng: number } {
  const i = Math.min(
    PLACES.findLastIndex((place) => place <= at),
    PLACES.length - 2,
  );
  const part = (at - PLACES[i]) / (PLACES[i + 1] - PLACES[i]);
  const between = (axis: 'lat' | 'lng') =>
    Number((ROUTE[i][axis] + part * (ROUTE[i + 1][axis] - ROUTE[i][axis])).toFixed(6));
  return { lat: between('lat'), lng: between('lng') };
}

/** As a module that the page brings along. */
export function sampleTrip(): string {
  const samples = Array.from({ length: END_SEC / INTERVAL_SEC + 1 }, (_, i): TrackSample => {
    const { at, speed } = stateAt(i * INTERVAL_SEC);
    return { t: i * INTERVAL_SEC, kmh: Math.round(speed * 3.6), ...placeAt(at), wall: null };
  });
  const { summary, stops, segments, points } = computeAnalysis(samples, INTERVAL_SEC);
  // Thinned to what the map and the curve need.
  const last = points.length - 1;
  const kept = Array.from({ length: POINTS }, (_, i) =>
    i === POINTS - 1 ? last : Math.round((i * (last - 2)) / (POINTS - 2)),
  );
  const trip = {
    meta: {
      generatedAt: '2026-11-16 09:30:00',
      video: '行车记录/合并视频.mp4',
      durationSec: END_SEC + 3,
      intervalSec: INTERVAL_SEC,
    },
    summary,
    stops,
    segments,
    points: kept.map((i) => {
      const { t, lat, lng, kmh } = points[i];
      return { t, lat, lng, kmh };
    }),
  };
  return `/** Written by \`npm run seed\`. */
import type { Trip } from './drive/read-analysis.ts';

export const SAMPLE_TRIP: Trip & { meta: object } = ${JSON.stringify(trip).replaceAll('},{', '},\n{')};
`;
}
