import { expect, test } from 'vitest';
import type { Compass, SpotLane, SpotShape } from '../model/spot.ts';
import { leadOn } from './open-turns.ts';

test.each<[SpotShape, Compass, string, string]>([
  ['cross', 'N', 'left straight right', 'left straight right'],
  ['T_north', 'N', 'left straight right', 'left lr right'],
  ['T_north', 'N', 'left straight straight right', 'left left right right'],
  ['T_north', 'N', 'left straight', 'left right'],
  ['T_north', 'N', 'straight', 'lr'],
  ['T_north', 'E', 'left straight right', 'straight straight right'],
  ['T_north', 'W', 'left straight right', 'left straight straight'],
  ['T_east', 'N', 'left straight right', 'left straight straight'],
  ['T_east', 'S', 'left straight right', 'straight straight right'],
])('%s, from %s: %s', (shape, dir, given, expected) => {
  const lanes = given.split(' ').map((t) => ({ t, q: 100 }) as SpotLane);
  const led = leadOn(shape, dir, lanes);
  expect(led.map(({ t }) => t).join(' ')).toBe(expected);
});
