/*
 * Feeds the three overlay parsers with text as a recogniser garbles it: separators swapped or
 * missing, numbers glued together, full-width punctuation. Null stands for input that must be
 * refused rather than guessed at.
 */
import { expect, test } from 'vitest';
import { parseGps, parseSpeed, parseTime } from './overlay-text.ts';

// In "121.47370145KM/H" the longitude keeps six decimals and 45 is left as the speed. Three glued
// digits, as in 100, match no form.
test.each<[text: unknown, kmh: number | null]>([
  ['72 KM0H', 72],
  ['72KM0H', 72],
  ['72km', 72],
  ['0KM/H', 0],
  ['150 KM / H', 150],
  ['151KM/H', null],
  ['1234KM/H', null],
  ['31.230416,121.47370145KM/H', 45],
  ['31.230416,121.4737017KM/H', 7],
  ['31：230416，121：47370145km/h', 45],
  ['31.230416,121.473701100KM/H', null],
  ['31.230416,121.473701', null],
  ['', null],
  [null, null],
])('the speed in %j is %s', (text, kmh) => {
  expect(parseSpeed(text)).toBe(kmh);
});

const SHANGHAI = [31.230416, 121.473701];
// 87.6, 43.8 is swapped because the first number is at least 70 and the second at most 55; 45, 30
// isn't, and is refused. A seventh decimal is refused too.
test.each<[text: unknown, place: number[] | null]>([
  ['31.230416,121.473701', SHANGHAI],
  ['31.230416,121.47370145KM/H', SHANGHAI],
  ['31.230416，121：473701 7 KM/H', SHANGHAI],
  ['31.230416,121473701', SHANGHAI],
  ['31230416121.473701', SHANGHAI],
  ['31230416,121.473701', SHANGHAI],
  ['31.230416121.473701', SHANGHAI],
  ['87.617733,43.792818', [43.792818, 87.617733]],
  ['31.230416,121.4737014', null],
  ['45.000000,30.000000', null],
  ['31.230416', null],
  [undefined, null],
])('the position in %j is %j', (text, place) => {
  const found = parseGps(text);
  expect(found && [found.lat, found.lng]).toEqual(place);
});

// The day is only checked against 31, whatever the month, so 31 February passes.
test.each<[text: unknown, time: string | null]>([
  ['2024-03-0507:08:09', '2024-03-05 07:08:09'],
  ['2024/3/5  7:08:09', '2024-03-05 07:08:09'],
  ['2024年3月5日 7:08:09', '2024-03-05 07:08:09'],
  ['x2024.02.31 23:59:59 84', '2024-02-31 23:59:59'],
  ['2024-13-05 07:08:09', null],
  ['2024-03-05 24:08:09', null],
  [null, null],
])('the wall time in %j is %j', (text, time) => {
  expect(parseTime(text)).toBe(time);
});
