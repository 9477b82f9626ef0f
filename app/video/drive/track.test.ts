/*
 * Checks the way from raw samples to an analysis: filling gaps, filtering speeds, finding stops,
 * and measuring the runs between them. Most cases start from a made-up drive whose positions
 * follow from its speeds, so distances and averages can be worked out by hand.
 */
import { expect, test } from 'vitest';
import { computeAnalysis, interpolate, median3, type TrackSample } from './track.ts';

/** One sample every 4 s, 0.0001° further north for each 10 km/h. */
function drive(speeds: (number | null)[]): TrackSample[] {
  let lat = 31;
  return speeds.map((kmh, i) => {
    // At 30 km/h a vehicle covers 33.3 m in 4 s, which is close to the 0.0003° added here. An
    // unread speed leaves the position where it was.
    lat += (kmh ?? 0) / 100_000;
    return { t: i * 4, kmh, lat, lng: 121.5, wall: null };
  });
}
const stays = (speeds: (number | null)[]): string[] =>
  computeAnalysis(drive(speeds), 4).stops.map(({ startSec, endSec }) => `${startSec}-${endSec}`);

test('gaps are filled in a straight line, and at the ends with the nearest value', () => {
  // From 2 to 8 there are three steps of 2 each.
  expect(interpolate([null, 2, null, null, 8, null])).toEqual([2, 2, 4, 6, 8, 8]);
  expect(interpolate([null, null])).toEqual([null, null]);
});

test('single outliers go, but for the two ends', () => {
  // At the start only 3 and 90 are compared and the larger one stays, so an outlier there spreads
  // to the end instead of going.
  expect(median3([3, 90, 4, 5, 0])).toEqual([90, 4, 5, 4, 5]);
  expect(median3([7])).toEqual([7]);
});

test('a trip falls into stops and the runs between them', () => {
  const { stops, segments, summary, points } = computeAnalysis(
    drive([0, 0, 0, 20, 30, 0, 0, 0, 0, 25, 30, 0, 40, 0]),
    4,
  );
  // The median shifts the last values: the 0 between 30 and 40 becomes 30, and the 40 between two
  // zeros becomes 0. That leaves one standing point at 48 s, too short for a stop.
  expect(points.map((p) => p.kmh)).toEqual([0, 0, 0, 20, 20, 0, 0, 0, 0, 25, 25, 30, 0, 40]);
  expect(stops.map((s) => [s.idx, s.startSec, s.endSec, s.durSec, s.lat])).toEqual([
    [1, 0, 8, 8, 31],
    [2, 20, 32, 12, 31.0005],
  ]);
  // The trip begins with a stop, so that no run leads to it.
  expect(segments.map((s) => [s.idx, s.fromStop, s.toStop, s.movingSec, s.tripSec])).toEqual([
    [1, 1, 2, 8, 12],
    [2, 2, 3, 16, 20],
  ]);
  // The run covers 0.0005°, about 55.6 m. Over 8 s of moving that would be 25 km/h, so the run's
  // top speed of 20 caps it; over all 12 s it is 16.7.
  expect(segments[0]).toMatchObject({ km: 0.056, movingAvgKmh: 20, tripAvgKmh: 16.7 });
  expect(summary).toEqual({
    totalKm: 0.161,
    elapsedSec: 52,
    movingAvgKmh: 24.2,
    tripAvgKmh: 11.2,
    maxKmh: 40,
    stopTotalSec: 20,
    stopCount: 2,
  });
});

// A stop needs at least 8 s between its first and last point, hence three samples. Speeds that
// can't be read at all count as 0, so such a trip is one long stop.
test.each<[what: string, speeds: (number | null)[], stops: string[]]>([
  ['4 s of standing', [30, 30, 0, 0, 30, 30], []],
  ['8 s of standing', [30, 30, 0, 0, 0, 30, 30], ['8-16']],
  ['moving on for two samples', [0, 0, 0, 9, 9, 0, 0, 0, 9, 9], ['0-8', '20-28']],
  ['standing at the end', [30, 30, 30, 0, 0, 0], ['12-20']],
  ['never standing', [30, 30, 30, 30], []],
  ['no readable speed', [null, null, null, null], ['0-12']],
])('%s', (_, speeds, stops) => {
  expect(stays(speeds)).toEqual(stops);
});

// Only one sample still counts as moving, at 30 km/h, yet the way of both short runs remains,
// about 78 m. Over 4 s that would be 70 km/h without the cap.
test('no driving speed exceeds the top speed, though the filter takes short runs away', () => {
  const { summary, segments } = computeAnalysis(drive([0, 0, 0, 30, 0, 40, 0, 0, 0]), 4);
  for (const { movingAvgKmh } of [summary, ...segments]) expect(movingAvgKmh).toBe(summary.maxKmh);
});

test('runs that lie close together are one stop', () => {
  const times = [0, 4, 8, 10, 13, 17];
  const samples = drive([0, 0, 0, 9, 0, 0]).map((sample, i) => ({ ...sample, t: times[i] }));
  // The speed filter would take a single moving sample away: let it stand.
  samples[3].kmh = 9;
  expect(computeAnalysis(samples, 4).stops).toHaveLength(1);
});

test('while it stands, a wavering position is no distance', () => {
  const at = (t: number, metres: number, kmh: number): TrackSample => ({
    ...{ t, kmh, lat: 31 + metres / 111_195, lng: 121.5, wall: null },
  });
  // The position goes 2 m off and back. Below 3 m a step between two standing points counts as 0;
  // at 10 km/h both steps count, which makes 4 m.
  const km = (kmh: number) =>
    computeAnalysis([at(0, 0, kmh), at(4, 2, kmh), at(8, 0, kmh)], 4).summary.totalKm;
  expect([km(0), km(10)]).toEqual([0, 0.004]);
});

test('a whole trip without a stop is one run; a single sample is none', () => {
  // With no stops to number, the run has 0 at both ends.
  expect(computeAnalysis(drive([30, 30, 30]), 4).segments).toMatchObject([
    { fromStop: 0, toStop: 0, tripSec: 8 },
  ]);
  // A single sample at 0 s spans no time: the run is skipped, and the average is 0 instead of a
  // division by zero.
  expect(computeAnalysis(drive([30]), 4)).toMatchObject({ segments: [], summary: { tripAvgKmh: 0 } });
  expect(() => computeAnalysis([], 4)).toThrow('没有可用的识别样本');
});
