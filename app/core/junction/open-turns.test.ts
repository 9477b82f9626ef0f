/*
 * Checks how lanes, flows and phases are adapted to a junction that lacks a road. The table feeds
 * bare lanes to leadOn, which returns new ones. The other tests build a design from spotDefault,
 * and closeRoad changes that design in place, so its return value and the design are both checked.
 */
import { expect, test } from 'vitest';
import type { Compass, SpotLane, SpotShape } from '../model/spot.ts';
import { spotDefault } from './design.ts';
import { closeRoad, leadOn, leadsNowhere, turnOfNew } from './open-turns.ts';

// Where straight on is closed, a lane's place decides its turn: of four lanes the middle is 1.5,
// so lane 1 turns left and lane 2 right, while the exact middle of three becomes lr.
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

test('what was on its way to a road that has gone is taken out, and nothing else', () => {
  const s = { ...spotDefault(), type: 'T_east' as const };
  s.arms.N.lanes = [
    { t: 'left', q: 60 },
    { t: 'sr', q: 200 },
  ];
  s.__archCustomPhases = ['ew_str', 'ew_left', 'w_thru', 'ns_str'].map((k) => ({ k, time: 25 }));
  expect(closeRoad(s)).toEqual([
    ...['北进口右转', '东进口直行', '南进口左转'],
    ...['「东西直行」相位', '「西向通行」相位'],
  ]);
  const lanesOf = (dir: Compass) => s.arms[dir].lanes.map(({ t, q }) => `${t} ${q}`).join();
  // The sr lane keeps its open half: 200 × 0.5 = 100, as a plain straight lane.
  expect(lanesOf('N')).toBe('left 60,straight 100');
  expect(lanesOf('E')).toBe('left 70,straight 0,straight 0,right 65');
  expect(s.__archCustomPhases.map(({ k }) => k)).toEqual(['ew_left', 'ns_str']);
  // A second call finds nothing, since lanes that lead nowhere keep their type but have a flow of
  // 0.
  expect(closeRoad(s)).toEqual([]);
});

test('a lane that is added leads to a road, also where others still lead to one that has gone', () => {
  const s = { ...spotDefault(), type: 'T_north' as const };
  expect([turnOfNew(s, 'N'), turnOfNew(s, 'E')]).toEqual(['right', 'straight']);
  const kinds = (['left', 'leftU', 'usturn', 'straight', 'sl', 'sr', 'right'] as const).filter(
    (t) => !leadsNowhere(s.type, 'E', t),
  );
  // Here only left is closed, so sl stays for its straight half, and usturn because it needs no
  // road.
  expect(kinds).toEqual(['usturn', 'straight', 'sl', 'sr', 'right']);
  expect([leadsNowhere('custom', 'c0', 'left'), turnOfNew({ ...s, type: 'custom' }, 'c0')]).toEqual([
    false,
    'straight',
  ]);
});
