/*
 * Pins down how phase specs become a live context and what that context shows at a given second.
 * Specs go through `qvLiveCtx`, which splits each phase and fills the cycle; the state, the lamp
 * of one approach and the glide of an offset are then read from the result. Most seconds are
 * passed in, so the expected values can be worked out by hand. Glides are kept in a module-wide
 * record that outlives a test, which is why the tests that use them choose keys of their own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { LampMap, LiveContext } from '../../core/model/live.ts';
import { clockAt } from '../../core/model/moments.ts';
import { phaseServe } from '../../core/model/phase-serve.ts';
import { PHASE_TYPES } from '../../core/model/phase-types.ts';
import { releasedBy } from '../../core/phases/phase-key.ts';
import { qvClockSec } from './clock.ts';
import { qvLiveOffsetAt, qvLivePlan, qvLiveRetarget, qvLiveTrProg } from './glide.ts';
import { QV_LK, qvLiveApproachOf, qvLiveLamps, shownLamps } from './lamps.ts';
import { coordLamp, type LiveSpec, qvLiveCoordGreen, qvLiveCtx, qvLiveSegOf, qvLiveState } from './signal.ts';

afterEach(() => void vi.useRealTimers());

/**
 * Two phases of 35 and 45 s make a cycle of 80. A spec with `phases` replaces both; they are not
 * merged.
 */
const context = (spec: Partial<LiveSpec> = {}): LiveContext =>
  qvLiveCtx({
    phases: [
      { k: 'ew_str', time: 35, coord: true },
      { k: 'ns_str', time: 45 },
    ],
    ...spec,
  })!;

// A missing time counts as 25 s, and 25 - 3 - 2 leaves 20 of green. When time is short, green
// keeps at least 1 s and yellow gives way before it: of 4 s, 1 is green and 3 yellow. With its own
// green of 26 in 30 s, yellow is cut from 6 to 4, and red is what remains, whatever the spec says.
test.each([
  ['a time only', { time: 25 }, {}, [20, 3, 2]],
  ['no time', {}, {}, [20, 3, 2]],
  ['too short for its clearance', { time: 4 }, {}, [1, 3, 0]],
  ['one second', { time: 1 }, {}, [1, 0, 0]],
  ['no clearance', { time: 25 }, { yellow: 0, allRed: 0 }, [25, 0, 0]],
  ['a green of its own', { time: 30, green: 26, yellow: 6, red: 9 }, {}, [26, 4, 0]],
])('split of a phase with %s', (_case, phase, plan, expected) => {
  const { green, yellow, red } = qvLiveSegOf(phase, plan);
  expect([green, yellow, red]).toEqual(expected);
});

// The 10 s by which 90 exceeds the phases go to the last one, as all-red: 45 + 10 = 55 and 2 + 10
// = 12. A cycle of 60 is too short for them and becomes 80; offsets wrap into it, 95 to 15 and -5
// to 75.
test('the phases fill the cycle', () => {
  const longer = context({ C: 90 });
  expect([longer.C, longer.phases[1].time, longer.phases[1].red]).toEqual([90, 55, 12]);
  expect([context({ C: 60 }).C, context({ offset: 95 }).offset, context({ offset: -5 }).offset]).toEqual([
    80, 15, 75,
  ]);
});

// 36000 is a multiple of 80, so with offset 10 it falls on position 70, which is 35 s into the
// second phase. Its green lasts 40 s, so 5 remain. Fractions round up: 0.2 s left still shows 1.
test.each([
  [36000, 1, 'green', 5],
  [36004.8, 1, 'green', 1],
  [36005, 1, 'yellow', 3],
  [36008, 1, 'red', 2],
  [36010, 0, 'green', 30],
])('the lamps at second %d', (second, i, seg, remain) => {
  expect(qvLiveState(context({ offset: 10 }), clockAt(second))).toMatchObject({ i, seg, remain });
});

test('the lamp of an approach counts down to its next colour, over phases that go on and the end of the cycle', () => {
  const road = context({
    phases: [
      { k: 'ew_str', time: 35, coord: true },
      { k: 'ns_str', time: 45 },
      { k: 'ns_left', time: 20 },
    ],
    offset: 10,
  });
  const at = (second: number) => coordLamp(road, 'E', clockAt(second));
  // At 43 the position is 33, in the all-red of the first phase: 2 s of it, then 45 and 20 s of
  // the others, make 67 until green returns.
  expect([at(10), at(40), at(43), at(109)]).toEqual([
    { seg: 'green', remain: 30 },
    { seg: 'yellow', remain: 3 },
    { seg: 'red', remain: 67 },
    { seg: 'red', remain: 1 },
  ]);
  expect(coordLamp(road, '', clockAt(0))).toBeNull();
});

test.each<[string, string[], LampMap, LampMap?]>([
  ['goes on', ['e_thru', 'ew_str', 'ns_str'], { E: { str: true, left: false } }],
  [
    'goes on over the end of the cycle',
    ['ew_left', 'ns_str', 'e_thru'],
    {},
    { E: { str: false, left: true } },
  ],
  ['ends with the phase', ['ew_left', 'ew_str'], {}],
  ['has no other phase', ['ew_str'], {}],
])('green that %s', (_case, keys, first, last = {}) => {
  // Each phase has 25 s of green, 3 of yellow and 2 of all-red, so seconds 26 and 29 probe both
  // clearance parts. `coord` is set because a left turn that stays green counts for the
  // coordinated traffic only between two marked phases.
  const road = context({ phases: keys.map((k) => ({ k, time: 30, coord: true })) });
  const green = (second: number) => qvLiveCoordGreen(road, 'E', clockAt(second));
  for (const second of [26, 29]) {
    expect(qvLiveState(road, clockAt(second))).toMatchObject({ i: 0, seg: second < 28 ? 'yellow' : 'red' });
    expect(qvLiveState(road, clockAt(second))!.staying).toEqual(first);
    expect(green(second)).toBe('E' in first);
  }
  expect(qvLiveState(road, clockAt(road.C - 1))!.staying).toEqual(last);
  // The last second of the cycle is all-red, and the phase compared with it is the first one.
  expect(green(road.C - 1)).toBe('E' in last);
  // Both phases are one green to whoever counts it down.
  if ('E' in first) expect(coordLamp(road, 'E', clockAt(10))).toEqual({ seg: 'green', remain: 45 });
});

test("approaches of a custom junction that lie in one direction end each other's green", () => {
  // Two phases with the same key would stay green between them; the differing custom `dir` is what
  // ends it.
  const phases = ['c0', 'c1'].map((dir) => ({ k: 'e_thru', dir, time: 30 }));
  expect(qvLiveState(context({ phases }), clockAt(26))!.staying).toEqual({});
});

test('an approach that the solver releases alone may turn left, whatever phase type stands for it', () => {
  // Lamps are looked up by `key` before `k`. By `k` alone, each of these phases would release
  // through traffic without the left turn.
  const { phases } = qvLiveCtx({
    phases: [
      { key: 'c_4', k: 'w_thru', dkey: 'W', time: 30 },
      { key: 'ew_ol', k: 'e_thru', dir: 'E', time: 20 },
      { key: 'one_N', k: 'n_thru', time: 20 },
    ],
  })!;
  expect(
    phases.map(({ lamps }) => Object.entries(lamps).flatMap(([from, lamp]) => (lamp?.left ? from : []))),
  ).toEqual([['W'], ['E'], ['N']]);
});

test.each(PHASE_TYPES.map(({ k }) => k))('the lamps of %s are those of the movements in its icon', (key) => {
  const lit = Object.entries(shownLamps({ key, lamps: qvLiveLamps(key) })).flatMap(([from, lamp]) => [
    ...(lamp!.str ? [`T${from}`] : []),
    ...(lamp!.left ? [`L${from}`] : []),
  ]);
  // Right turns are left out because a lamp map knows only `str` and `left`. Sorting makes the
  // order of approaches irrelevant.
  const drawn = releasedBy(key).flatMap(({ mov, from }) => (mov === 'R' ? [] : [mov + from]));
  expect(lit.sort()).toEqual(drawn.sort());
});

// Whoever drives east enters from the west and obeys the lamps of W, so the last column is the
// side opposite to `upDir`.
test.each([
  ['东', '西', 'W'],
  ['西', '东', 'E'],
  ['南', '北', 'N'],
  ['北', '南', 'S'],
] as const)(
  'who drives %s has a phase of the line exactly where the lamps let him go',
  (upDir, downDir, from) => {
    for (const { k } of PHASE_TYPES)
      expect([k, phaseServe(k, { upDir, downDir }).up]).toEqual([k, !!QV_LK[k][from]?.str]);
  },
);

test('what a phase releases', () => {
  // A `c_` key without an approach falls back to N. An inherited name such as `constructor` is no
  // phase key, which a plain index into the table would miss.
  expect(qvLiveLamps('e_tl')).toEqual({ E: { str: true, left: true } });
  expect(qvLiveLamps('c_3')).toEqual({ N: { str: true, left: true } });
  expect(qvLiveLamps('constructor')).toEqual({});
  const shown = (key: string) => shownLamps({ key, lamps: qvLiveLamps(key) });
  expect([shown('w_thru'), shown('w_str')]).toEqual([
    { W: { str: true, left: true } },
    { W: { str: true, left: false } },
  ]);
  // 由西向东 names two directions; 东 is tried first, so the answer is E.
  expect(['东', '由西向东', 'w', ''].map(qvLiveApproachOf)).toEqual(['E', 'E', 'W', '']);
});

test.each([
  ['ew_str', false, true],
  ['ew_left', false, false],
  ['ew_left', true, true],
  ['ns_str', true, false],
])('through cars during %s, coordinated: %s', (k, coord, expected) => {
  // With one phase in the cycle, the next phase is the same one. That doesn't count as staying
  // green, so second 26 is yellow.
  const lamps = context({ phases: [{ k, time: 30, coord }] });
  expect(qvLiveCoordGreen(lamps, 'E', clockAt(0))).toBe(expected);
  expect(qvLiveCoordGreen(lamps, 'E', clockAt(26))).toBe(false);
  expect(qvLiveCoordGreen(lamps, '', clockAt(0))).toBe(null);
});

// No phase is marked, so the first through phase, 30 s long, sets the limit. A change of 30 fits
// into one cycle of 120 s; 31 takes two, 15.5 s in each. -7.25 reads -7.2 because `Math.round`
// takes a half upwards.
test.each([
  [30, 1, 120, '1 个周期内完成：协调相位「东西直行」+30s'],
  [31, 2, 240, '分 2 个周期平均过渡：每周期协调相位+15.5s'],
  [-7.25, 1, 120, '1 个周期内完成：协调相位「东西直行」-7.2s'],
])('an offset changed by %d s', (change, cycles, dur, note) => {
  const from = context({
    phases: [
      { k: 'ew_str', time: 30 },
      { k: 'ns_str', time: 90 },
    ],
  });
  expect(qvLivePlan(from, change)).toMatchObject({ cycles, dur, note });
});

test('a glide takes the shorter way and is shared by every context of its junction', () => {
  const glide = (target: number, now: number) =>
    qvLiveRetarget(context({ key: 'a', C: 100, offset: target }), target, clockAt(now));
  const at = (ctx: LiveContext, second: number) => qvLiveOffsetAt(ctx, clockAt(second));
  // The first context under a key has no glide to continue, so it rests at its target at once.
  expect(at(glide(90, 1000), 1000)).toBe(90);
  const lamp = glide(10, 2000);
  const card = glide(10, 2050);
  // From 90 to 10 the shorter way is 20 s forward over the end of the cycle. It takes 100 s, and
  // halfway 90 + 10 wraps to 0.
  expect([2000, 2050, 2100].map((second) => at(lamp, second))).toEqual([90, 0, 10]);
  expect(at(card, 2025)).toBe(at(lamp, 2025));
  expect(qvLiveTrProg(card, clockAt(2050))).toMatchObject({ pct: 0.5, cycleIdx: 1, done: false });
  // A new target goes on from where the lamps are.
  expect(at(glide(40, 2050), 2050)).toBe(0);
});

test('at midnight a running glide goes on, and one that is over stays over', () => {
  vi.useFakeTimers();
  const at = (time: string) => vi.setSystemTime(new Date(`2026-03-05T${time}`));
  const send = (key: string, target: number) =>
    qvLiveRetarget(context({ key, C: 100, offset: target }), target);
  at('09:00:00');
  send('early', 0);
  const early = send('early', 40);
  at('23:59:30');
  send('late', 0);
  const late = send('late', 20);
  const dayLater = (time: string) => vi.setSystemTime(new Date(`2026-03-06T${time}`));
  dayLater('00:00:20');
  expect(qvClockSec()).toBe(20);
  // `late` started at 23:59:30, so 50 of its 100 s have passed and it is halfway to 20. The
  // negative difference between the clock seconds is made up by a day.
  expect([qvLiveOffsetAt(early), qvLiveOffsetAt(late)]).toEqual([40, 10]);
  dayLater('09:00:10');
  // By clock seconds alone, `early` would seem to be 10 s into its glide again; its end as a
  // moment in real time keeps it at 40.
  expect([qvLiveOffsetAt(early), qvLiveOffsetAt(late)]).toEqual([40, 20]);
});
