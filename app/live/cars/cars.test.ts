/*
 * Holds the ways of reckoning a car's trip against each other and against numbers worked out by
 * hand. The first tests build small plans of 100 s cycles with green, row and street, and ask the
 * kernel, the map cars and the head cars about them. The later ones solve the demonstration lines
 * and follow their bands and cars, with junctions that run something else and against the lamps
 * themselves. Those lines are read and solved while the tests are being collected, from a path
 * relative to the working directory.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { solveArterial } from '../../core/engine/index.ts';
import type { Direction, GreenWindow, Intersection, Line, Phase, Solution } from '../../core/model/line.ts';
import { ensureLineShape } from '../../core/model/line-model.ts';
import { clockAt, lineAt, plus } from '../../core/model/moments.ts';
import type { AppState } from '../../core/model/state.ts';
import { approachesOf } from '../signal/lamps.ts';
import { qvLiveCtx, qvLiveState } from '../signal/signal.ts';
import type { Span } from '../timing/ended-bands.ts';
import type { WaveEnd } from '../timing/wave.ts';
import { figuresOf, qvBaSim, qvBaseSolution } from './baseline.ts';
import { drivenPlan } from './driven-plan.ts';
import { headCarPair, qvHcCarXY, qvHcCum, qvHcGeometryStale, qvHcTripText } from './head-car.ts';
import { asRun, runOf } from './line-cars.ts';
import { qvCoordEngine } from './map-cars.ts';
import { qvSimCore } from './solution-cars.ts';
import type { CarPlan, PlanRow } from './trip.ts';
import { qvTripKernel } from './trip-kernel.ts';

/**
 * Start may be negative, for a green that begins before the cycle does: green(-20, 30) lasts 50 s.
 * Segments hold start and end, not start and length.
 */
const green = (start: number, end: number): GreenWindow => ({
  start,
  len: end - start,
  C: 100,
  segs: [[start, end]],
});
/**
 * Both directions get the same window. offset is the place in the clock's cycle, offsetRel the
 * distance from the first junction's offset.
 */
const row = (offset: number, offsetRel: number, window: GreenWindow): PlanRow => ({
  offset,
  offsetRel,
  upWin: window,
  downWin: window,
});

test('a green that runs over the end of the cycle is green on both sides of it, for every car', () => {
  // In a cycle of 100 this is green from 80 to 100 and from 0 to 30. Second 85 counts as -15 and
  // so lies inside, as 10 does; 50 lies outside.
  const window = green(-20, 30);
  const plan: CarPlan = { C: 100, rows: [row(0, 0, window)] };
  const basis = qvTripKernel.basis(plan);
  for (const [second, expected] of [
    [85, true],
    [10, true],
    [50, false],
  ] as const) {
    const [first] = plan.rows;
    // The kernel takes seconds of the line, the other two seconds of the clock. Both offsets are 0
    // here, so the same number means the same moment.
    expect(qvTripKernel.isGreen(first, 'up', lineAt(second), basis)).toBe(expected);
    expect(qvCoordEngine.green(first, 'up', clockAt(second), 100)).toBe(expected);
    expect(qvSimCore.green(first, 'up', clockAt(second), 100)).toBe(expected);
  }
});

test('at the second at which a green ends, the kernel still goes and the cars on maps stand', () => {
  const [first] = [row(0, 0, green(20, 50))];
  const plan = { C: 100, rows: [first] };
  expect(qvTripKernel.isGreen(first, 'up', lineAt(50), qvTripKernel.basis(plan))).toBe(true);
  // The green of 20 to 50 comes back at 120, which is 70 s after second 50.
  expect(qvCoordEngine.waitTo(first, 'up', clockAt(50), 100)).toBe(70);
  expect(qvSimCore.waitTo(first, 'up', clockAt(50), 100)).toBe(70);
});

test('a direction that never gets green holds the car, but not the one on the main map', () => {
  const none = row(0, 0, { start: 0, len: 0, C: 100, segs: [] });
  const plan = { C: 100, rows: [none] };
  // A green that never comes still gives a finite wait, longer than two cycles of 100.
  expect(qvTripKernel.waitTo(none, 'up', lineAt(0), qvTripKernel.basis(plan))).toBe(204);
  expect(qvSimCore.waitTo(none, 'up', clockAt(0), 100)).toBe(204);
  // With rows and liveGreen given, this engine answers 0 instead, though liveGreen says no.
  expect(qvCoordEngine.waitTo(none, 'up', clockAt(0), 100, { rows: [none], liveGreen: () => false })).toBe(0);
});

const twoJunctions = { intersections: [{}, {}] } as Pick<Line, 'intersections'>;
/**
 * The second junction's green begins 50 s after the first one's, in both directions.
 */
const halfKilometre: CarPlan = { C: 100, rows: [row(10, 0, green(0, 40)), row(60, 50, green(0, 40))] };

test('the kernel times both head cars, and cars on a map after them', () => {
  const t0 = qvTripKernel.syncT0(halfKilometre);
  const options = { cum: [0, 500] };
  const [up, down] = (['up', 'down'] as const).map(
    (dir) => qvTripKernel.plan(halfKilometre, twoJunctions, dir, t0, options)!,
  );
  // The kernel departs at 0 on the line's own scale, while the anchor on the clock is the first
  // junction's offset, 10.
  expect([t0, qvTripKernel.anchorAbs(halfKilometre)]).toEqual([0, 10]);
  // Without its wait the trip takes 50.20 - 4.75 = 45.45 s.
  expect([up.totalWait, up.end.toFixed(2)]).toEqual([4.75, '50.20']);
  // The down car begins at the second junction, whose green comes at 50, so it waits there first.
  // The rest is the up trip 50 s later: 4.75 more of waiting, and an end at 100.20.
  expect([down.stops[0].wait, down.totalWait, down.end.toFixed(2)]).toEqual([50, 54.75, '100.20']);

  // Built without rows, so the waits come from alignTrips below.
  const run = qvCoordEngine.build({ N: 2, cum: [0, 500], total: 500, clock: clockAt(1000), past: true });
  // Read before alignTrips, which changes these trips in place; the arrival at the first stop line
  // must stay as it was.
  const arrival = run.trips.down.stops[0].arr;
  qvTripKernel.alignTrips(run.trips, halfKilometre, twoJunctions, options);
  const [gate, last, exit] = run.trips.down.stops;
  expect([gate.arr, gate.wait, last.wait, exit.wait]).toEqual([arrival, 50, 4.75, 0]);
  expect(run.trips.down.end).toBeCloseTo(last.leave + exit.tt, 9);
  expect(qvTripKernel.parity(halfKilometre, twoJunctions, { ...options, trips: run.trips }).ok).toBe(true);
});

test('cars on a map leave together, and are where their trip has them', () => {
  const run = qvCoordEngine.build({
    N: 2,
    cum: [0, 550],
    total: 550,
    gap: 19,
    rows: [row(0, 0, green(0, 50)), row(0, 0, green(20, 50))],
    clock: clockAt(1000),
    anchor: 130,
    alignGreen: false,
  });
  const { up, down } = run.trips;
  expect([run.dep, up.startD, up.endD, down.startD]).toEqual([1026, -63, 594, 613]);
  // At second 80 of its cycle it meets red, until 20.
  expect(up.stops[1]).toMatchObject({ arr: 1080, wait: 40, red: true, d: 531 });
  // One moment for each phase. 1100 falls in the wait from 1080 to 1120, and 1121 is a second
  // after the car has gone on; the 63 m left take under 6 s, so at 1200 it has driven out.
  const phases = [1026, 1028, 1031, 1100, 1121, 1200].map((t) => qvCoordEngine.carAt(up, clockAt(t)).phase);
  expect(phases).toEqual([
    '待发车',
    '驶入绿波',
    '行驶中',
    '等红灯',
    '驶离最后一个路口',
    '已驶出最后一个路口',
  ]);
});

test('cars of 绿波监控 drive right of the line and leave at the latest common green', () => {
  const points: [number, number][] = [
    [31, 121],
    [31, 121.01],
  ];
  const { up, dn } = qvSimCore.rightLanes(points);
  // Up drives east here, so its right is south, at a lower latitude; down drives west and keeps to
  // the north.
  expect([up[1][0] < 31, dn[1][0] > 31]).toEqual([true, true]);
  expect(qvSimCore.cumDist([points[0], up[0]])[1]).toBeCloseTo(30, 1);
  // The latest second at or before 1000 that is 10 in a cycle of 100; the next would be 1010.
  expect(qvSimCore.departSync(clockAt(1000), 100, 10)).toBe(910);
  const trip = qvSimCore.trip(
    { cum: [0, 500], total: 500, C: 100, vUp: 40 / 3.6, vDn: 40 / 3.6, gap: 7 },
    'down',
    clockAt(0),
  );
  // 500 m at 40 km/h take 45 s. Down ends at the first junction and meets its stop line from the
  // far side, 7 m beyond 0.
  expect([trip.run, trip.stops[1].d]).toEqual([45, 7]);
});

/** Two junctions on an east-west street; the second has a green for each direction alone. */
const street = (times: number[][], more: Partial<Intersection> = {}): Line =>
  ensureLineShape({
    upDir: '东',
    commonCycle: 100,
    intersections: times.map(([ew, ns], i) => ({
      name: `路口${i + 1}`,
      distance: i ? 500 : 0,
      phases: [
        { k: 'ew_str', coord: true, time: ew },
        { k: 'ns_str', coord: false, time: ns },
      ] as Phase[],
      ...more,
    })),
  } as unknown as Line);

test('the baseline runs what was entered, each junction on its own cycle', () => {
  const settings = { direction: 'two-way', outWeight: 0.5, inWeight: 0.5 } as AppState;
  const line = street([
    [40, 50],
    [30, 40],
  ]);
  const solution = solveArterial(line, settings);
  expect(solution.C).toBe(100);
  const baseline = qvBaseSolution(line)!;
  // The entered phases add up to 40 + 50 = 90 and 30 + 40 = 70, where the solved plan brings both
  // junctions to 100.
  expect([baseline.C, ...baseline.rows.map((r) => r.C)]).toEqual([90, 90, 70]);
  // It arrives after 45 s, at 45 of 70: red until 70.
  expect(figuresOf(qvBaSim(line, baseline).up)).toEqual({ time: 70, stops: 1, wait: 25 });
  expect(qvBaseSolution(street([[40, 50]]))).toBe(null);
});

test('a head car is told and drawn where it is', () => {
  const line = street([
    [40, 60],
    [40, 60],
  ]);
  const { up, down } = headCarPair([{ offset: 0 }, { offset: 0 }], line, {
    C: 100,
    rows: [row(0, 0, green(0, 40)), row(0, 0, green(0, 40))],
  });
  // The car arrives at 45, when the green of 0 to 40 is over, and waits for 100: 55 s.
  expect(qvHcTripText(up, '上行')).toBe('上行：行程 100s = 行驶 45s（总间距 500m ÷ 11.1m/s）+ 等红灯 55s');
  expect(qvHcTripText(null, '下行')).toBe('下行：无协调绿灯（单向绿波）');
  expect(down?.stops.map((stop) => stop.idx)).toEqual([1, 0]);
  const at = (t: number) =>
    qvHcCarXY(
      up!.stops,
      lineAt(t),
      (i) => i * 100,
      (time) => -time,
    );
  // Half of the 45 s puts it halfway between x 0 and 100. At 60 it stands at the second stop line,
  // and after second 100 the trip is done.
  expect([at(-1), at(22.5), at(60), at(101)]).toMatchObject([
    { x: 0, done: false },
    { x: 50, y: 22.5 },
    { x: 100, y: 60, ang: 0 },
    { x: 100, done: true },
  ]);
});

const work = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage
  .quilvane_v2_data as AppState;
const demonstration = work.lines.map((line): [string, Line, Solution] => {
  const shaped = ensureLineShape(line);
  return [line.name, shaped, solveArterial(shaped, { ...work, minBandWidth: 5 })];
});

test.each(demonstration)('%s: a car that leaves with the band stops nowhere', (_name, line, solution) => {
  const { up, dn } = qvBaSim(line, solution);
  const bands = [solution.bandUp!, solution.bandDown!];
  // A segment at each junction means that the band runs through the whole line, without which a
  // wait of 0 couldn't be expected.
  expect(bands.map((band) => band.segs.length)).toEqual([
    line.intersections.length,
    line.intersections.length,
  ]);
  expect([up, dn].map((trip) => figuresOf(trip).wait)).toEqual([0, 0]);
  const config = { line, plan: asRun(solution), cum: qvHcCum(line), upV: 11, dnV: 11, gap: 19, past: true };
  const run = runOf({ ...config, clock: clockAt(43_200) });
  expect([run.trips.up.wait, run.trips.down.wait]).toEqual([0, 0]);
  expect(qvHcGeometryStale(line, solution)).toBe(false);
  // New speeds alone make the solved geometry out of date.
  expect(
    qvHcGeometryStale(
      { ...line, intersections: line.intersections.map((it) => ({ ...it, inSpeed: 25 })) },
      solution,
    ),
  ).toBe(true);
});

test('where a junction runs something else, the band ends and cars wait for what it releases', () => {
  const [, line, solution] = demonstration[0];
  const [i, C, begin] = [3, 100, 20];
  // These spans are start and length, unlike the segments of green: down is released from 50 to
  // 75.
  const greens = { up: [[0, 25]] as Span[], down: [[50, 25]] as Span[] };
  const both: Direction[] = ['up', 'down'];
  const end: WaveEnd = {
    i,
    C,
    begin,
    greens,
    dirs: both,
    cut: both,
    name: '',
    wave: '',
    runs: '',
    isNew: false,
  };
  const driven = drivenPlan(solution, { ends: [end] });
  // The band is kept as far as junction 3 and that one included, from either end of the line.
  expect(driven.bandUp!.segs.map((seg) => seg.i)).toEqual([0, 1, 2, 3]);
  expect(driven.bandDown!.segs.map((seg) => seg.i)).toEqual([8, 7, 6, 5, 4, 3]);
  const { up, dn } = qvBaSim(line, driven);
  // Taking begin away counts the departure in junction 3's own cycle, where its greens are given.
  const released = [up, dn].map((trip) => (trip!.stops.find(({ idx }) => idx === i)!.leave - begin) % C);
  expect(released[0]).toBeLessThanOrEqual(25);
  expect(released[1]).toBeGreaterThanOrEqual(50);
  expect(released[1]).toBeLessThanOrEqual(75);
});

test.each(demonstration)(
  '%s: cars cross stop lines only while their direction is released',
  (_name, line, solution) => {
    const plan = asRun(solution);
    // The lamps take their offsets from the plan that the cars follow, not from the solution, so
    // both count from the same second.
    const lamps = solution.rows.map((r, i) =>
      qvLiveCtx({ phases: r.cand.phases, C: solution.C, offset: plan.rows[i].offset }),
    );
    // Lamps and cars keep the distance from the first junction that the tables show.
    expect(plan.rows.map((row) => row.offsetRel)).toEqual(solution.rows.map((row) => row.offsetShown));
    const cum = qvHcCum(line);
    let clock = clockAt(43_200);
    for (let n = 0; n < 6; n++) {
      // The last one is on its way as the day begins.
      const past = n === 5;
      if (past) clock = clockAt(20);
      const run = runOf({ line, plan, cum, upV: 11, dnV: 11, gap: 19, clock, past });
      for (const { dir, stops } of Object.values(run.trips)) {
        const approach = approachesOf(line)[dir as 'up' | 'down'];
        for (const stop of stops.filter(({ kind }) => kind === 'gate')) {
          // Looks a millionth of a second after departure, so that a car leaving just as its green
          // begins meets the new phase and not the one before.
          const state = qvLiveState(lamps[stop.idx], plus(stop.leave, 1e-6))!;
          const lamp = approach && state.phase.lamps[approach];
          expect(lamp && (lamp.str || state.phase.coord), `${dir} ${stop.idx} ${stop.leave}`).toBe(true);
        }
      }
      // Goes on where this run ends, as the cars on a map do, so the runs meet the cycle at the
      // times that really follow each other.
      clock = run.endAt;
    }
  },
);
