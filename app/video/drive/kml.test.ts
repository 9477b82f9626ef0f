/*
 * Checks both directions of the KML exchange: a track is written with longitude before latitude,
 * and coordinate text is read back as latitude and longitude. The written file is compared with
 * its exact text and, where GDAL is installed, with the geometry that GDAL finds in it.
 */
import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { buildKml, placesIn } from './kml.ts';
import type { TrackPoint } from './track.ts';

const point = (lat: number | null, lng: number | null, wall = ''): TrackPoint => ({
  ...{ t: 0, lat, lng, kmh: 0, wall, stepKm: 0 },
});

// The seventh decimal is dropped by rounding to six, and the empty time of the second point
// becomes 00:00:00.
test('the track is one line between two marked ends', () => {
  expect(buildKml({ points: [point(31.23041649, 121.5, '2024-03-05 07:08:09'), point(31, -0.1)] })).toBe(
    `<?xml version="1.0" encoding="UTF-8"?>
<kml xmlns="http://www.opengis.net/kml/2.2">
<Document>
  <name>行车轨迹（自动解析）</name>
  <Placemark><name>行驶路线（全程）</name><LineString><tessellate>1</tessellate><coordinates>
121.500000,31.230416,0
-0.100000,31.000000,0
  </coordinates></LineString></Placemark>
  <Placemark><name>起点 07:08:09</name><Point><coordinates>121.500000,31.230416,0</coordinates></Point></Placemark>
  <Placemark><name>终点 00:00:00</name><Point><coordinates>-0.100000,31.000000,0</coordinates></Point></Placemark>
</Document>
</kml>`,
  );
  // A point without a position must fail instead of ending up as text in the file.
  expect(() => buildKml({ points: [point(null, null)] })).toThrow();
});

/** Another map program's view of a file: its lines and points. */
const ogrinfo = (kml: string) =>
  spawnSync('ogrinfo', ['-al', '/vsistdin/'], { input: kml, encoding: 'utf8' });

// `error` is set when the program cannot be started, so the test is skipped there.
test.skipIf(ogrinfo('').error)('GDAL finds the same points', () => {
  const kml = buildKml({ points: [point(31.230416, 121.473701), point(31.2305, 121.4738)] });
  expect(ogrinfo(kml).stdout.match(/(LINESTRING|POINT) Z .*/g)).toEqual([
    'LINESTRING Z (121.473701 31.230416 0,121.4738 31.2305 0)',
    'POINT Z (121.473701 31.230416 0)',
    'POINT Z (121.4738 31.2305 0)',
  ]);
});

// The limits 180 and -90 still count. The lone 7 has no latitude, and `x` is no number; `121.7m`
// is read up to its unit.
test('positions are read in any number of parts, and what lies off the earth is left out', () => {
  const texts = ['\n 121.5,31.2,0\n121.6,31.3 \t 7 ,  ', '121.5,91 -181,31 180,-90 x,31 121.7m,31.4m,5'];
  expect(placesIn(texts)).toEqual([
    [31.2, 121.5],
    [31.3, 121.6],
    [-90, 180],
    [31.4, 121.7],
  ]);
});
