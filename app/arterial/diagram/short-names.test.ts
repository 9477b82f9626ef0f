/*
 * Pins down how lists of neighbouring junction names are shortened: each row of the table gives a
 * limit in characters, the names, and the names expected from shortNames, while distinctNames gets
 * its own test.
 */
import { expect, test } from 'vitest';
import { distinctNames, shortNames } from './short-names.ts';

test.each([
  [6, ['滨江红旗路口', '江城红旗路口'], ['滨江红旗路口', '江城红旗路口']],
  [3, ['滨江红旗路口', '江城红旗路口'], ['滨江', '江城']],
  [4, ['人民路与一号路', '人民路与二号路'], ['一号路', '二号路']],
  [2, ['人民路与一号路', '人民路与二号路'], ['一', '二']],
  [1, ['甲', '甲'], ['甲', '甲']],
  [9, ['云岭大道与航空路路口', '长青路与云岭大道交叉口'], ['云岭大道与航空路路口', '长青路与云岭大道交叉口']],
  [3, ['路口1', '路口12'], ['1', '12']],
  [
    9,
    ['云岭大道高新区春晓西路北段', '云岭大道高新区春晓西路南段', '云岭大道高新区春晓东路北段'],
    ['春晓西路北段', '春晓西路南段', '春晓东路北段'],
  ],
  [5, ['东门创新路口', '东门创新路口东侧'], ['东门创新路口', '路口东侧']],
  [3, ['东门创新路口', '东门创新路口东侧'], ['东门创新路口', '东侧']],
  // Two that would be cut alike, among others.
  [4, ['云岭大道一号桥', '云岭大道一号桥东', '中山东路'], ['一号桥', '一号桥东', '中山东路']],
])('in %d characters, %j are called %j', (most, names, shown) => {
  expect(shortNames(names, most)).toEqual(shown);
});

// The first pair differs from its first character on, so a cut after nine keeps two names and both
// return whole, at ten characters. The second pair shares 云岭大道人民广场西, exactly nine characters, so
// shortNames takes over.
test('names that are cut apart anyway stay as they are', () => {
  const names = ['芳华大道与人民东路口', '春晓大道与人民东路口'];
  expect(distinctNames(names, 9)).toEqual(names);
  expect(distinctNames(['云岭大道人民广场西街口', '云岭大道人民广场西路口'], 9)).toEqual([
    '人民广场西街口',
    '人民广场西路口',
  ]);
});
