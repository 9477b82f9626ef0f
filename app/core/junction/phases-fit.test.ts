/*
 * Checks when given phases still serve a junction, and which reason is reported first when they
 * don't. Phases are written as compact key strings, designs are built from angles or from
 * spotDefault, and both go to whyUnfit or, for phases from an arterial, to whyUnfitFromLine. The
 * last test sets whyUnfit against the separate helper crossingPaths on generated designs, so that
 * neither fixed cases nor one implementation alone decide.
 */
import { expect, test } from 'vitest';
import type { LaneType, SpotCustomArm, SpotDesign, SpotShape } from '../model/spot.ts';
import { crossingPaths } from './crossing-paths.testing.ts';
import { spotDefault } from './design.ts';
import { closeRoad } from './open-turns.ts';
import { whyUnfit, whyUnfitFromLine } from './phases-fit.ts';
import { spotSolveOf } from './solver.ts';

/**
 * A key may name its one approach after a colon: n_thru:c0 gives k n_thru and dir c0. Without a
 * colon, no dir property is set at all.
 */
const phases = (keys: string) =>
  keys.split(' ').map((key) => {
    const [k, dir] = key.split(':');
    return { k, ...(dir && { dir }) };
  });
const customArm = (ang: number, ...types: LaneType[]): SpotCustomArm => ({
  name: `${ang}°`,
  ang,
  crossLen: 20,
  lanes: types.map((t) => ({ t, q: 100 })),
});
const custom = (...angles: number[]): SpotDesign => ({
  ...spotDefault(),
  type: 'custom',
  carms: angles.map((ang) => customArm(ang, 'left', 'straight', 'right')),
});

const FOUR = 'ew_str ew_left ns_str ns_left';
// The bent road just fits: 90° and 225° lie 135° apart, 45° short of straight across, which is the
// most that is allowed. 45° and 90° are far from opposite, so one phase can't release both.
test.each<[string, SpotDesign, string, string]>([
  ['the usual four', custom(0, 90, 180, 270), FOUR, ''],
  ['without phases for left turns', custom(0, 90, 180, 270), 'ew_str ns_str', ''],
  ['one approach after the other', custom(0, 90, 180, 270), 'n_thru e_thru s_thru w_thru', ''],
  ['a bent road', custom(0, 90, 180, 225), FOUR, ''],
  ['two approaches in the east', custom(0, 45, 90, 180, 270), FOUR, '「45°」与「90°」同时放行'],
  ['each alone', custom(0, 45, 90), 'n_thru:c0 e_thru:c1 e_thru:c2', ''],
  ['one that is new', custom(0, 45, 90), 'n_thru:c0 e_thru:c1', '「90°」没有绿灯'],
  ['a road that was turned away', custom(0, 60, 150), 'n_thru ew_str', '「150°」没有绿灯'],
])('custom junction, %s', (_, design, keys, why) => {
  expect(whyUnfit(design, phases(keys))).toBe(why);
});

test.each<[SpotShape, string, string]>([
  ['cross', FOUR, ''],
  ['cross', 'e_tl w_tl ns_perm', ''],
  ['cross', 'e_thru ns_str ns_left', '「西进口」没有绿灯'],
  // Its straight lanes lead nowhere, but its left turns go.
  ['T_east', 'ns_str ns_left ew_left', ''],
  ['T_east', 'ns_str ns_left ew_str', '「东进口」没有绿灯'],
  ['T_east', 'ns_str e_thru', ''],
])('%s with %s: %s', (type, keys, why) => {
  expect(whyUnfit({ ...spotDefault(), type }, phases(keys))).toBe(why);
});

test('approaches without traffic, or with right turns alone, need no green', () => {
  const s = spotDefault();
  s.arms.W.lanes = [{ t: 'right', q: 300 }];
  for (const lane of s.arms.E.lanes) lane.q = 0;
  expect(whyUnfit(s, phases('ns_str'))).toBe('');
});

const unclosed: SpotDesign = { ...spotDefault(), type: 'T_north' };
/**
 * closeRoad writes into the arms, which a shallow copy would share. The deep copy keeps the
 * traffic towards the missing road in unclosed, which its own case below needs.
 */
const T_NORTH = structuredClone(unclosed);
closeRoad(T_NORTH);
test.each<[string, SpotDesign, string, string]>([
  ['all have traffic', T_NORTH, 'ew_str ew_left n_thru', ''],
  ['a road is gone', T_NORTH, FOUR, '「南北直行」已没有车可放行'],
  ['an approach is gone', custom(0, 90, 180), 'n_thru e_thru s_thru w_thru', '「西向通行」已没有车可放行'],
  ['an approach has been turned', custom(0, 180, 270), 'n_thru:c0 e_thru:c1 w_thru:c2', '「180°」已改变方向'],
  ['the junction itself has traffic towards nowhere', unclosed, FOUR, ''],
])('phases from an arterial: %s', (_, design, keys, why) => {
  expect(whyUnfitFromLine(design, phases(keys))).toBe(why);
  // Those that are meant to let nobody go are no reason.
  expect(whyUnfitFromLine(design, phases(keys), phases(keys))).toBe('');
});

test('it is geometry that decides, and what the solver gives fits', () => {
  let seed = 7;
  const random = (below: number) => {
    // The fixed seed makes each run draw the same sequence, so a failing round can be repeated.
    // Adding, removing or reordering a call to random changes all later draws.
    seed = (seed * 48271) % 2147483647;
    return seed % below;
  };
  const keys = [...FOUR.split(' '), ...'ew_perm ns_perm e_thru w_thru n_thru s_thru e_tl'.split(' ')];
  for (let round = 0; round < 1000; round++) {
    const s = spotDefault();
    s.type = (['cross', 'T_east', 'T_west', 'T_south', 'T_north', 'custom'] as const)[random(6)];
    s.mode = random(4) ? 'sym' : 'one';
    for (const arm of Object.values(s.arms)) for (const lane of arm.lanes) lane.q = random(400);
    const angles = [0, 90, 180, 270, 45].slice(0, 2 + random(4));
    // The shifts are 0 to 20 degrees in steps of five, so 45° reaches 65° at most and never meets
    // 90°.
    if (s.type === 'custom') s.carms = custom(...angles.map((ang) => ang + 5 * random(5))).carms;
    const solved = spotSolveOf(s).phases;
    expect([whyUnfit(s, solved), ...crossingPaths(s, solved)], JSON.stringify(s)).toEqual(['']);
    const given = Array.from({ length: 2 + random(4) }, () => ({ k: keys[random(keys.length)] }));
    const why = whyUnfit(s, given);
    // Agreement is needed both ways: a reason exactly where the helper finds something.
    expect(crossingPaths(s, given).length > 0, `${why} ${JSON.stringify([s, given])}`).toBe(!!why);
  }
});
