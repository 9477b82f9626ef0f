/*
 * Checks the two pure steps around a traffic request: cutting an area into rectangles, and reading
 * the roads out of a reply.
 */
import { expect, test } from 'vitest';
import { buildQueryRects, parseAmapRoads } from './traffic.ts';

const across = (degrees: number) => [
  { lat: 31, lng: 121 },
  { lat: 31 + degrees, lng: 121 + degrees },
];

test('an area is asked for in rectangles that the service takes, and in few', () => {
  // One point still gives a rectangle, because of the margin; half a degree grows until the cap of
  // 25.
  expect([0, 0.1, 0.5].map((d) => buildQueryRects(across(d)).length)).toEqual([1, 9, 25]);
  const [first, second] = buildQueryRects(across(0.1));
  const [[west, south], [east, north]] = first.split(';').map((p) => p.split(',').map(Number));
  expect([west < 121, south < 31, east > west, north > south]).toEqual([true, true, true, true]);
  // The second rectangle starts at the first one's south-east corner, so no gap is left between
  // neighbours.
  expect(second.split(';')[0]).toBe(`${east.toFixed(6)},${south.toFixed(6)}`);
});

test('of a reply only what is a road counts', () => {
  // A bad vertex costs only itself, but a road without any good vertex is dropped.
  const roads = parseAmapRoads({
    roads: [
      { name: '甲路', polyline: '121.1,31.1;121.2,x;121.3,31.3', status: '3', speed: '12' },
      { name: '乙路', polyline: 'a,b' },
      { polyline: '121,31', status: 'x' },
      null,
      { name: '丙路' },
    ],
  });
  expect(roads.map((r) => [r.name, r.polyline.length, r.status, r.speed])).toEqual([
    ['甲路', 2, 3, 12],
    ['未知道路', 1, 0, 0],
  ]);
  for (const rubbish of [null, 'x', { roads: 'x' }, []]) expect(parseAmapRoads(rubbish)).toEqual([]);
});
