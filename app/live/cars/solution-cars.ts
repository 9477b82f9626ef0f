/** The cars on the map of 绿波监控: from the first junction to the last, on a lane beside the line. */
import { isGreenAt, longestWait, modC, waitForGreen } from '../../core/engine/index.ts';
import type { Direction, GreenWindow } from '../../core/model/line.ts';
import { between, type ClockSec, plus } from '../../core/model/moments.ts';
import { clamp, num, sum } from '../../core/model/numbers.ts';
import type { LatLng } from '../../core/model/place.ts';
import { bearing, pointAt, qvKm } from '../../geo/distance.ts';
import {
  DEFAULT_SPEED,
  drive,
  greensOf,
  type MapStop,
  type MapTrip,
  type PlanRow,
  type SegmentTime,
  segmentTime,
  travelOrder,
} from './trip.ts';

export interface SimTripConfig {
  /** Metres from the first junction to each, and to the last. */
  cum: readonly number[];
  total: number;
  C: number;
  rows?: readonly PlanRow[] | null;
  vUp: number;
  vDn: number;
  /** Metres from the stopped car to the middle of the junction. */
  gap: number;
  /**
   * Tried first for each segment. If it is missing, throws or gives nothing above zero,
   * segmentTime() falls back to metres divided by speed.
   */
  segT?: SegmentTime | null;
  /** False: the first junction's lamp is not looked at. */
  checkStart?: boolean;
  /** What the lamps say; they may know nothing. */
  liveGreen?: ((junction: number, dir: Direction, time: ClockSec) => boolean | null | undefined) | null;
}

interface SimStop extends MapStop {
  d: number;
  seg?: number;
  start?: true;
}

export interface SimTrip extends MapTrip<SimStop> {
  dir: Direction;
  t0: ClockSec;
  run: number;
  dist: number;
  v: number;
}

/**
 * `remain` and `waitTotal` are above zero only during a wait, while `eta` counts the seconds to
 * departure or to the next stop and is zero otherwise.
 */
export interface SimCarPos {
  d: number;
  waiting: boolean;
  remain: number;
  waitTotal: number;
  next: number;
  phase: '待发车' | '行驶中' | '等红灯' | '已到达';
  eta: number;
  done?: true;
}

type Row = PlanRow | null | undefined;

/**
 * A missing, zero or NaN cycle becomes 1, so modC isn't handed a zero divisor.
 */
const mod = (x: number, m?: number): number => modC(x, m || 1);
const LANE = 30;
/** This map measures on a sphere of the equator's radius. */
const METRES = 1000 * (6_378_137 / 6_371_000);

function cumDist(points: readonly LatLng[]): number[] {
  const along: number[] = [];
  points.forEach((point, i) => {
    along.push(i ? along[i - 1] + qvKm(points[i - 1], point) * METRES : 0);
  });
  return along;
}

/** Both lanes, each to the right of its direction. */
function rightLanes(points: readonly LatLng[], offset = LANE): { up: LatLng[]; dn: LatLng[] } {
  const heading = (i: number) => {
    // The first point has no segment before it, so it borrows the bearing of the one after; each
    // later point takes the segment that arrives there.
    const to = Math.max(1, i);
    return points.length > 1 ? bearing(points[to - 1], points[to]) : 0;
  };
  const lane = (turn: number) => points.map((point, i) => pointAt(point, heading(i) + turn, offset));
  return { up: lane(90), dn: lane(-90) };
}

/** Where there is no plan, nothing holds a car. */
function green(row: Row, dir: Direction, time: ClockSec, C: number, config?: SimTripConfig | null): boolean {
  if (!row) return true;
  // Lamps are asked by junction index, which is found by object identity. A copied row gives -1
  // and is judged by the plan alone.
  const i = config?.liveGreen && config.rows ? config.rows.indexOf(row) : -1;
  const shown = i < 0 ? null : config?.liveGreen?.(i, dir, time);
  if (typeof shown === 'boolean') return shown;
  // Reached when the lamps gave no boolean. The time is turned into a second of the junction's own
  // cycle: with offset 20 and a cycle of 100, clock 130 is second 10.
  return isGreenAt(greensOf(row, dir), mod(time - num(row.offset), C), C, 'excluded');
}

function waitTo(row: Row, dir: Direction, time: ClockSec, C: number, config?: SimTripConfig | null): number {
  if (!row) return 0;
  // Each wait tried is judged at `time + wait` by the same green(), so live lamps, where they
  // answer, decide about the moments ahead too.
  return waitForGreen(C, longestWait(C), (wait) => green(row, dir, plus(time, wait), C, config));
}

function trip(config: SimTripConfig, dir: Direction, dep: ClockSec): SimTrip {
  const { cum, total, C, rows, gap } = config;
  const speed = num(dir === 'up' ? config.vUp : config.vDn);
  const v = speed > 0 ? speed : DEFAULT_SPEED;
  const order = travelOrder(cum.length, dir, rows);
  // A car stops short of the junction on its own side. With junctions at 0, 500 and 1200 m and a
  // gap of 30, up stops at 0, 470 and 1170, down at 1200, 530 and 30; the clamp keeps the outer
  // stops on the line.
  const placeOf = (i: number) => clamp(cum[i] + (dir === 'up' ? -gap : gap), 0, total);
  const waitAt = (i: number, at: ClockSec) => waitTo(rows?.[i], dir, at, C, config);

  const held = config.checkStart === false ? 0 : waitAt(order[0], dep);
  // Driving times use the distance between junctions, not between stopping places, so the gap
  // moves the drawn car without changing the timetable.
  const way = (from: number, to: number) => {
    const seg = Math.abs(cum[to] - cum[from]);
    return { seg, tt: segmentTime(config.segT, from, to, dir, seg, v) };
  };
  const legs = drive(order, dep, held, way, waitAt);
  const stops = legs.map((leg, k): SimStop => ({ ...leg, d: placeOf(leg.idx), ...(!k && { start: true }) }));
  // The wait at the last junction belongs to the trip, so the end is when the car leaves there,
  // not when it arrives.
  const end = legs[legs.length - 1].leave;
  const sums = { wait: sum(legs, 'wait'), run: sum(legs, 'tt'), dist: sum(legs, 'seg') };
  return { dir, stops, t0: dep, end, ...sums, v };
}

function carAt({ stops }: Pick<SimTrip, 'stops'>, time: ClockSec): SimCarPos {
  const [first, last] = [stops[0], stops[stops.length - 1]];
  const moving = { waiting: false, remain: 0, waitTotal: 0, eta: 0 };
  if (time <= first.arr) {
    const next = (stops[1] ?? first).idx;
    return { ...moving, d: first.d, next, phase: '待发车', eta: between(time, first.arr) };
  }
  const arrived: SimCarPos = { ...moving, d: last.d, next: last.idx, phase: '已到达', done: true };
  if (time >= last.leave) return arrived;
  // The interval is half open: at the very second of leaving the car already drives, and a stop
  // without a wait never matches.
  const held = stops.find((stop) => stop.arr <= time && time < stop.leave);
  if (held) {
    const remain = between(time, held.leave);
    return {
      d: held.d,
      waiting: true,
      remain,
      waitTotal: held.wait,
      next: held.idx,
      phase: '等红灯',
      eta: 0,
    };
  }
  const k = stops.findIndex((stop, i) => i > 0 && stops[i - 1].leave <= time && time < stop.arr);
  if (k < 0) return arrived;
  const [from, to] = [stops[k - 1], stops[k]];
  // Leaving 470 m at second 100 and due at 1170 m at second 150, a car at second 120 has a share
  // of 0.4 and stands at 750 m. The `|| 1` avoids dividing by zero.
  const share = between(from.leave, time) / (between(from.leave, to.arr) || 1);
  const d = from.d + share * (to.d - from.d);
  return { ...moving, d, next: to.idx, phase: '行驶中', eta: between(time, to.arr) };
}

/** The latest common departure: a car that should be on its way by now is. */
function departSync(clock: ClockSec, C: number, anchor: number): ClockSec {
  // With clock 250, anchor 30 and a cycle of 100, 20 seconds of the cycle have passed and the
  // departure is 230: less than a cycle ago and not after the clock.
  return plus(clock, -mod(clock - anchor, C));
}

export const qvSimCore = {
  mod,
  brg: bearing,
  dest: (lat: number, lng: number, degrees: number, metres: number): LatLng =>
    pointAt([lat, lng], degrees, metres),
  rightLanes,
  cumDist,
  winOf: greensOf as (row: Row, dir: Direction) => GreenWindow['segs'],
  green,
  waitTo,
  trip,
  carAt,
  departSync,
};
