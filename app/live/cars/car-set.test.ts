/*
 * Drives a car set on a faked clock, with maps and markers cut down to the few calls that the cars
 * make. The clock and matchMedia are faked before a set begins, because startCars reads both at
 * once. One test moves time on and looks at clock and run after each second; the other looks at
 * sets that have just begun.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { solveArterial } from '../../core/engine/index.ts';
import { define } from '../../core/kit/registry.ts';
import type { Line } from '../../core/model/line.ts';
import { ensureLineShape } from '../../core/model/line-model.ts';
import type { AppState } from '../../core/model/state.ts';
import type { LeafletMap } from '../../shell/maps.ts';
import { startCars } from './car-set.ts';

// Markers and maps as far as cars need them.
vi.mock('../../shell/maps.ts', () => ({
  divIcon: () => ({}),
  marker: () => {
    // Without an element paintCar ends after setLatLng, so no drawing is needed here.
    const m = { addTo: () => m, remove: () => m, setLatLng: () => m, getElement: () => null };
    return m;
  },
}));
const map = {
  getPane: () => ({}),
  hasLayer: () => true,
  // Above 0 the map counts as in sight; at 0 the timer would pass over this set.
  getContainer: () => ({ clientWidth: 100 }),
} as unknown as LeafletMap;

// Every junction runs with the line.
define({ qvWaveNow: () => ({ up: true, down: true, ends: [], brief: '', text: '' }) });

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('cars drive on over midnight, and stand while they are paused', () => {
  vi.useFakeTimers();
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  vi.stubGlobal('document', { hidden: false });
  vi.setSystemTime(new Date('2026-03-05T23:59:30'));
  const junctions = [31, 31.01, 31.02].map((lat) => ({ name: String(lat), lat, lng: 121, distance: 1100 }));
  const line = ensureLineShape({
    id: 'L',
    upDir: '北',
    commonCycle: 90,
    intersections: junctions,
  } as unknown as Line);
  const cars = startCars(map, line)!;
  for (let second = 0; second < 120; second++) {
    vi.advanceTimersByTime(1000);
    const { clock, run } = cars;
    // Also a run built just after midnight sets off within 90 s.
    expect(run.dep - clock, `${second}`).toBeLessThanOrEqual(90);
    // A movement at or after endAt builds the next run, so the clock doesn't pass the end.
    expect(clock).toBeLessThanOrEqual(run.endAt);
  }
  // 30 s lie before midnight and 90 s after it.
  expect(cars.clock).toBeLessThan(100);
  cars.pause(true);
  const places = () => cars.cars.map(({ state }) => state.d);
  const before = places();
  // The timer goes on while paused, but tick leaves clock and run alone.
  vi.advanceTimersByTime(5000);
  expect(places()).toEqual(before);
  cars.stop();
  // One junction is left, and a line needs two.
  expect(startCars(map, { ...line, intersections: line.intersections.slice(2) })).toBe(null);
});

test('on a one-way street one car drives, and the next sets off when it has gone', () => {
  vi.useFakeTimers();
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  vi.stubGlobal('document', { hidden: false });
  vi.setSystemTime(new Date('2026-03-05T12:00:00'));
  const street = (inner: string) => {
    const its = [31, 31.01, 31.02].map((lat, i) => ({
      ...{ name: String(lat), lat, lng: 121, distance: i && 1100 },
      phases: [i === 1 ? inner : 'ns_str', 'ew_str'].map((k) => ({ k, coord: k !== 'ew_str', time: 45 })),
    }));
    const line = ensureLineShape({
      id: inner,
      upDir: '北',
      commonCycle: 90,
      intersections: its,
    } as unknown as Line);
    line.solution = solveArterial(line, { direction: 'outbound' } as AppState);
    return startCars(map, line)!;
  };
  const oneWay = street('s_thru');
  const { up, down } = oneWay.run.trips;
  expect(oneWay.cars.map(({ dir }) => dir)).toEqual(['up']);
  // The run doesn't wait for a trip that no car drives: it ends 2 s after the up trip.
  expect(down.end - up.end).toBeGreaterThan(180);
  expect(oneWay.run.endAt).toBe(up.end + 2);
  expect(street('ns_str').cars.map(({ dir }) => dir)).toEqual(['up', 'down']);
});
