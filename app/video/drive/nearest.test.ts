/*
 * Checks which junction a stop is given from the lines and the archive, and that it gets null when
 * none is near enough.
 */
import { expect, test } from 'vitest';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { nearestJunction } from './nearest.ts';

const line = (name: string, ...places: [name: string, lat: unknown, lng: unknown][]): Line =>
  ({ name, intersections: places.map(([name, lat, lng]) => ({ name, lat, lng })) }) as Line;
const STOP: [number, number] = [31, 121.5];

test('a stop belongs to the nearest junction within 150 m', () => {
  const lines = [
    line('中山路', ['东门', 31, 121.501], ['西门', 31, 121.4985]),
    line('', ['', 31.0005, 121.5]),
  ];
  // At this latitude 0.001° of longitude is about 95 m, so both junctions are in reach, at 95 m
  // and 143 m.
  expect(nearestJunction(STOP, lines.slice(0, 1), [])).toEqual({ name: '东门', label: '中山路' });
  expect(nearestJunction(STOP, lines, [])).toEqual({ name: '未命名路口', label: '' });
  // The closest junction is now 0.002° away, about 190 m.
  expect(nearestJunction([31, 121.503], lines, [])).toBe(null);
});

test('an archived junction lies where its design does, or else where its entry does', () => {
  const archive = [
    { name: '无位置' },
    { name: '旧址', lat: 31, lng: 121.5, plan: { name: '新址', lat: 31.0008, lng: 121.5 } },
    { name: '台账', lat: 31.0009, lng: 121.5, plan: { name: '', lat: null } },
  ] as ArchiveEntry[];
  // The design's place, some 89 m off, beats the last entry's 100 m.
  expect(nearestJunction(STOP, [], archive)).toEqual({ name: '新址', label: '路口档案' });
  // An empty design name and a null latitude both fall back to the entry.
  expect(nearestJunction(STOP, [], archive.slice(2))).toEqual({ name: '台账', label: '路口档案' });
  // At equal distance the line's junction wins over the archive.
  const equallyNear = [line('中山路', ['东门', 31.0008, 121.5], ['无位置', null, ''])];
  expect(nearestJunction(STOP, equallyNear, archive)).toEqual({ name: '东门', label: '中山路' });
});
