/*
 * Checks how road names are read from a junction's name and then given to its approaches. The
 * second test calls nameApproaches repeatedly on one design, so each expectation builds on the
 * names left by the call before.
 */
import { expect, test } from 'vitest';
import type { Line } from '../model/line.ts';
import type { SpotDesign } from '../model/spot.ts';
import { spotDefault } from './design.ts';
import { nameApproaches, spotParseRoadNames } from './road-names.ts';

// 和 splits only with two characters before it and two after, so 共和新路 stays whole.
test.each([
  ['解放路与北京路交叉口', '解放路 北京路'],
  ['解放路 × 北京路', '解放路 北京路'],
  ['解放路与北京路交叉口（2）', '解放路 北京路'],
  ['和平路与X552交叉路口', '和平路 X552'],
  ['解放路和和平路路口', '解放路 和平路'],
  ['共和新路', '共和新路'],
  ['X552', 'X552'],
  ['人民广场', '人民广场'],
  ['甲-乙', ''],
])('roads of %s', (name, roads) => {
  expect(spotParseRoadNames(name).join(' ')).toBe(roads);
});

test('the road that runs through a line names the approaches along it', () => {
  const s = { ...spotDefault(), name: '解放路与北京路' };
  s.arms.W.nameAuto = false;
  const named = (line: Line | null) => [
    nameApproaches(s, line),
    ...Object.values(s.arms).map((arm) => arm.name),
  ];
  expect(named(null)).toEqual([true, '解放路', '北京路', '解放路', '北京路西']);
  const names = ['解放路与北京路', '民生路与解放路', '源深路'];
  const line = { upDir: '东', intersections: names.map((name) => ({ name })) } as Line;
  // 解放路 occurs in two of the three names, so it is the line's road and goes to the east approach.
  expect(named(line)).toEqual([true, '北京路', '解放路', '北京路', '北京路西']);
  s.name = '人民广场';
  expect(named(line)).toEqual([false, '北京路', '解放路', '北京路', '北京路西']);

  // The road that a T junction lacks bears its name once it comes.
  const t: SpotDesign = { ...spotDefault(), type: 'T_north', name: '解放路与北京路' };
  nameApproaches(t, null);
  expect(t.arms.S.name).toBe('解放路');
});
