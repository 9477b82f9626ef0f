/*
 * Builds a short, even drive, replaces single latitudes by misread or missing ones, and checks
 * which positions are dropped and whether a leap remains. The leap is looked for after the strays
 * are gone, since a single stray would otherwise count as one.
 */
import { expect, test } from 'vitest';
import { leapIn, withoutStrays } from './strays.ts';

/** A drive to the north at 36 km/h, read every 4 s; these latitudes were read otherwise. */
const drive = (read: Record<number, number | null> = {}) =>
  Array.from({ length: 8 }, (_, i) => {
    // Asks for the key, not the value, so that null can stand for a position that wasn't read.
    const lat = i in read ? read[i] : 31.46 + i * 0.00036;
    return { t: i * 4, kmh: 36, lat, lng: lat === null ? null : 121.19, wall: null };
  });
const unread = (samples: ReturnType<typeof drive>) =>
  withoutStrays(samples).flatMap(({ lat }, i) => (lat === null ? [i] : []));

// At 200 km/h a vehicle gets about 222 m in 4 s. In the last row both sides of the leap have
// neighbours within reach, so nothing is dropped, and the leap is dated by the last sample before
// it.
test.each<[what: string, read: Record<number, number | null>, unread: number[], leap: number | null]>([
  ['a sound track', {}, [], null],
  ['a misread digit', { 3: 31.47 }, [3], null],
  ['one at each end', { 0: 37.46, 7: 31.06 }, [0, 7], null],
  ['one beside a gap', { 3: null, 4: 31.56 }, [3, 4], null],
  ['a missing part', { 4: 31.5, 5: 31.50036, 6: 31.50072, 7: 31.50108 }, [], 12],
])('%s', (_, read, expected, leap) => {
  const samples = drive(read);
  expect(unread(samples)).toEqual(expected);
  expect(leapIn(withoutStrays(samples))).toBe(leap);
});
