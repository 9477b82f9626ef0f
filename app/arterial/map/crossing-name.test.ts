/*
 * Checks the naming of crossings with a table of small replies, each row giving a case text, a
 * reply and the expected name. The rows cover each way to a result: with a located street, from
 * crossing names alone, from roads alone, and with nothing to go by.
 */
import { expect, test } from 'vitest';
import { qvAmapCrossName } from './crossing-name.ts';

/**
 * Distances are texts that grow by ten, '10' then '20', so the order of the arguments is also the
 * order of nearness.
 */
const roads = (...names: string[]) => names.map((name, i) => ({ name, distance: String((i + 1) * 10) }));

test.each([
  [
    'the crossing road comes first, the located street second',
    {
      addressComponent: { streetNumber: { street: '世纪大道' } },
      roads: roads('世纪大道', '浦东南路'),
      roadinters: [{ first_name: '世纪大道', second_name: '浦东南路' }],
    },
    '浦东南路与世纪大道交叉口',
  ],
  [
    'a crossing name that is among the roads wins',
    {
      addressComponent: { street: '甲路' },
      roads: roads('乙路'),
      roadinters: [{ first_name: '丙路', second_name: '乙路' }],
    },
    '乙路与甲路交叉口',
  ],
  ['a street alone', { addressComponent: { township: '花木街道' }, roads: [], roadinters: [] }, '花木街道'],
  ['a side road named after the road is the same road', { roads: roads('金海路', '金海路辅路') }, '金海路'],
  [
    'without a street, the first two different crossing names',
    {
      roadinters: [
        { first_name: '甲路', second_name: '甲路辅路' },
        { first_name: '甲路', second_name: '丁路' },
      ],
    },
    '甲路与丁路交叉口',
  ],
  [
    'empty texts that arrive as lists',
    { addressComponent: { streetNumber: { street: [] }, township: [] }, roads: roads('东路', '西街') },
    '东路与西街交叉口',
  ],
  ['nothing', {}, ''],
])('%s', (_case, place, name) => {
  expect(qvAmapCrossName(place)).toBe(name);
});
