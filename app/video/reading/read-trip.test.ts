/*
 * Runs `readTrip` on made-up recordings, with a recogniser that returns overlay text directly, so
 * neither video nor model is needed. The tests cover which moments are read, what is reported,
 * where a broken recording ends, and how zeros printed without a position are told from a real
 * stop.
 */
import { expect, test } from 'vitest';
import { readTrip } from './read-trip.ts';
import type { Recording } from './recording.ts';

/** A recording whose pictures are their own texts. */
const recording = (duration: number, end = duration): Pick<Recording<number>, 'duration' | 'frameAt'> => ({
  duration,
  // The picture is its own time in seconds, from which the stub recognisers work out their text.
  frameAt: async (t) => (t < end ? { picture: t } : { brokenAt: end }),
});
const TIME = '2024-03-0507:08:09';
const PLACE = '31.230416,121.473701';

// One picture for every full 4 seconds, but at least one: 10.5 s give two, at 0 and 4, and 3 s
// still give one.
test.each<[seconds: number, times: number[]]>([
  [3, [0]],
  [10.5, [0, 4]],
  [28, [0, 4, 8, 12, 16, 20, 24]],
])('of %s s, these pictures are read', async (duration, times) => {
  const reports: string[] = [];
  const { samples, brokenAt } = await readTrip(
    recording(duration),
    async (t) => ({ time: TIME, speed: t === 24 ? PLACE : `${PLACE}4${t % 10}KM/H` }),
    (_, text) => void reports.push(text),
  );
  expect(samples.map(({ t }) => t)).toEqual(times);
  expect(brokenAt).toBe(null);
  expect(samples[0]).toEqual({ t: 0, kmh: 40, lat: 31.230416, lng: 121.473701, wall: '2024-03-05 07:08:09' });
  // Reports come at every fifth index from 0 and at the last one. Index 5 is t = 20, which prints
  // 40; index 6 is t = 24, whose row has no speed.
  if (duration === 28)
    expect(reports).toEqual(['识别中 1/7 帧 · 40km/h', '识别中 6/7 帧 · 40km/h', '识别中 7/7 帧 · —']);
});

test('a recording that breaks off ends there; an empty speed row gives way to the time row', async () => {
  const both = `${TIME} ${PLACE} 50KM/H`;
  const reading = await readTrip(
    recording(60, 7),
    async () => ({ time: both, speed: '' }),
    () => {},
  );
  // The pictures at 0 and 4 exist; the one at 8 lies beyond the end at 7, which stops the reading
  // but keeps both samples.
  expect(reading).toMatchObject({ brokenAt: 7, samples: [{ t: 0, kmh: 50, lat: 31.230416 }, { t: 4 }] });
});

test('zeros are no position', async () => {
  const { samples } = await readTrip(
    recording(4),
    async () => ({ time: TIME, speed: '00.000000,000.0000000KM/H' }),
    () => {},
  );
  expect(samples).toMatchObject([{ kmh: 0, lat: null, lng: null }]);
});

// Each row is a place mark followed by a speed, 4 seconds apart; `driven` is the true speed in
// km/h. In the first case two pictures and then one lack a position, which makes 12 s. At 9 km/h
// the car stays below the creeping limit of 10, so its zeros count as standing; at 11 they become
// null.
test.each<[what: string, driven: number, rows: string[], speeds: (number | null)[], lostSec: number]>([
  ['twice', 45, ['p45', '-0', '-0', 'p45', '-0', 'p45'], [45, null, null, 45, null, 45], 12],
  [
    'with rows that are misread',
    45,
    ['p45', '?0', '-0', '80', 'p45', 'p45'],
    [45, null, null, null, 45, 45],
    12,
  ],
  ['while the speed is still printed', 45, ['p45', '-45', '-45', 'p45'], [45, 45, 45, 45], 0],
  ['before the first position and after the last', 45, ['-0', 'p45', 'p0', '-0'], [0, 45, 0, 0], 0],
  ['not at all, beside a row that is misread', 0, ['p45', 'p0', '?0', 'p0'], [45, 0, 0, 0], 0],
  ['at a red light', 1, ['p9', '-0', '-0', '-0', 'p9'], [9, 0, 0, 0, 9], 12],
  ['in a queue that creeps', 9, ['p9', '-0', '-0', 'p9'], [9, 0, 0, 9], 8],
  ['in slow traffic', 11, ['p11', '-0', '-0', 'p11'], [11, null, null, 11], 8],
])('a position that is lost on the way, %s', async (_, driven, rows, speeds, lostSec) => {
  // "-" is what a camera prints without a position, "?" has one decimal too few to be parsed, and
  // 8 is a zero misread as an 8, which parses as a position far away.
  const unknown = { '-': '00.000000,000.000000', '?': '00.00000,000.00000', 8: '00.000000,008.000000' };
  const reading = await readTrip(
    recording(rows.length * 4),
    async (t) => {
      // "p45" splits into the place mark "p" and the digits of 45; a mark that `unknown` lacks
      // gives the car's real position.
      const [place, ...speed] = rows[t / 4];
      // A degree of latitude is 111 km long.
      const at = `${(31.2 + (driven * t) / 3600 / 111.2).toFixed(6)},121.473701`;
      return { time: TIME, speed: `${unknown[place as keyof typeof unknown] ?? at} ${speed.join('')}KM/H` };
    },
    () => {},
  );
  expect(reading.samples.map(({ kmh }) => kmh)).toEqual(speeds);
  expect(reading.lostSec).toBe(lostSec);
});
