/**
 * How long a head car waits at each junction of a line. Every simulation takes its waits from here, so that a
 * junction's wait is the same on every map and on the head-car diagram.
 */
import { isGreenAt, longestWait, modC, waitForGreen } from '../../core/engine/index.ts';
import { DIRECTIONS, type Direction, type GreenWindow, type Line } from '../../core/model/line.ts';
import {
  between,
  type ClockSec,
  clockAt,
  type LineSec,
  lineAt,
  plus,
  toClock,
} from '../../core/model/moments.ts';
import { num } from '../../core/model/numbers.ts';
import {
  type CarPlan,
  DEFAULT_SPEED,
  type DirectionParity,
  drive,
  greensOf,
  type MapTrip,
  type ParityRecord,
  type PlanRow,
  type SegmentTime,
  segmentTime,
  type Trip,
  type TripPair,
  type TripParity,
  travelOrder,
  tripOf,
  windowOf,
} from './trip.ts';

/** What all operations here share of a plan. */
interface TripBasis {
  C: number;
  rows: readonly PlanRow[];
  /** Where the first junction's cycle begins. */
  base: ClockSec;
}

interface TripOptions {
  /** Metres from the first junction to each. */
  cum: readonly number[];
  segT?: SegmentTime;
}

type Timed = Pick<CarPlan, 'C' | 'rows'>;
type Junctions = Pick<Line, 'intersections'>;

/** Waits that differ by more than one step of the search are not the same. */
const SAME_WAIT = 0.251;

const mod = (value: number, C?: number): number => modC(value, C || 1);
const hundredths = (x: number): number => Math.round(x * 100) / 100;

function basis(plan: Timed): TripBasis {
  const rows = plan.rows ?? [];
  return { C: num(plan.C) || 100, rows, base: clockAt(num(rows[0]?.offset)) };
}

/** Where a junction's cycle begins, counted from the first junction's. */
function offRel(row: PlanRow | null | undefined, { C, base }: TripBasis): number {
  if (!row) return 0;
  return row.offsetRel === undefined ? mod(num(row.offset) - base, C) : num(row.offsetRel);
}

function isGreen(row: PlanRow | null | undefined, dir: Direction, time: LineSec, on: TripBasis): boolean {
  if (!row || !on.C || !(num(windowOf(row, dir)?.len) > 0)) return false;
  return isGreenAt(greensOf(row, dir), mod(time - offRel(row, on), on.C), on.C, 'included');
}

function waitTo(row: PlanRow | null | undefined, dir: Direction, time: LineSec, on: TripBasis): number {
  if (!row) return 0;
  return waitForGreen(on.C, longestWait(on.C), (wait) => isGreen(row, dir, plus(time, wait), on));
}

/** When both head cars leave: as the up direction's green begins at the first junction. */
function syncT0(plan: Timed): LineSec {
  const on = basis(plan);
  const first = on.rows[travelOrder(on.rows.length, 'up', on.rows)[0]];
  return lineAt(first ? mod(offRel(first, on) + num(first.upWin?.start), on.C) : 0);
}

/** The same as a second of the clock's cycle. */
function anchorAbs(plan: Timed): ClockSec {
  const { C, base } = basis(plan);
  return clockAt(mod(toClock(syncT0(plan), base), C));
}

function wayOf({ cum, segT }: TripOptions, from: number, to: number, dir: Direction) {
  const seg = Math.abs(num(cum[to]) - num(cum[from]));
  return { seg, tt: segmentTime(segT, from, to, dir, seg, DEFAULT_SPEED) };
}

function plan(
  timed: Timed,
  line: Junctions,
  dir: Direction,
  departure: LineSec,
  options: TripOptions,
): Trip | null {
  const on = basis(timed);
  const { C, rows, base } = on;
  const count = line.intersections.length;
  if (count < 2 || rows.length < count) return null;
  const order = travelOrder(count, dir, rows);

  let t0 = lineAt(mod(departure, C));
  const first = rows[order[0]];
  const atStart = isGreen(first, dir, t0, on) ? 0 : waitTo(first, dir, t0, on);
  if (dir === 'up') t0 = lineAt(mod(t0 + atStart, C));
  const startWait = dir === 'up' ? 0 : atStart;
  const way = (from: number, to: number) => wayOf(options, from, to, dir);
  const waitAt = (i: number, time: LineSec) => waitTo(rows[i], dir, time, on);
  return { ...tripOf(dir, drive(order, t0, startWait, way, waitAt), DEFAULT_SPEED), C, base };
}

/** What a plan depends on, as a text: for diagnosis. */
function signature(timed: Timed, line: Junctions, options: TripOptions): string {
  const on = basis(timed);
  const fields = [String(on.C), String(on.base)];
  for (const row of on.rows) {
    fields.push(offRel(row, on).toFixed(3), num(row.offset).toFixed(3));
    fields.push(JSON.stringify(greensOf(row, 'up')), JSON.stringify(greensOf(row, 'down')));
  }
  for (let i = 1; i < line.intersections.length; i++) {
    fields.push(`u${i}`, wayOf(options, i - 1, i, 'up').tt.toFixed(3));
    fields.push(`d${i}`, wayOf(options, i, i - 1, 'down').tt.toFixed(3));
  }
  return fields.join('|');
}

/**
 * Gives a car on a map the waits and driving times of the plan, for the first car of the green unless another
 * departure is named. Its first arrival and its way stay as they are.
 */
function alignTrip<T extends MapTrip>(
  trip: T | null | undefined,
  timed: Timed,
  line: Junctions,
  dir: Direction,
  options: TripOptions & { departure?: LineSec },
): T | null {
  if (!trip?.stops.length) return null;
  const { departure = syncT0(timed) } = options;
  const planned = plan(timed, line, dir, departure, options);
  if (!planned) return null;
  const { base, C } = basis(timed);
  const byJunction = new Map(planned.stops.map((stop) => [stop.idx, stop]));
  const shift = between(toClock(planned.stops[0].arr, base), trip.stops[0].arr);
  let left = trip.stops[0].arr;
  let wait = 0;
  for (const stop of trip.stops) {
    const from = stop.kind === 'exit' ? undefined : byJunction.get(stop.idx);
    stop.arr = from ? plus(toClock(from.arr, base), shift) : plus(left, num(stop.tt));
    stop.leave = from ? plus(toClock(from.leave, base), shift) : stop.arr;
    stop.wait = from?.wait ?? 0;
    stop.red = stop.wait > 0.001;
    wait += stop.wait;
    left = stop.leave;
  }
  trip.wait = wait;
  trip.end = left;
  trip.R299 = {
    sig: signature(timed, line, options),
    dir,
    waits: planned.stops.map((stop) => hundredths(stop.wait)),
    idx: planned.stops.map((stop) => stop.idx),
    shift: Math.round(shift * 1000) / 1000,
    t0: hundredths(departure),
    base: hundredths(base),
    C,
  };
  return trip;
}

/** Compares the plan with what cars on a map do, junction by junction. */
function parity(
  timed: Timed,
  line: Junctions,
  options: TripOptions & { trips?: TripPair | null },
): TripParity {
  const compare = (dir: Direction): DirectionParity => {
    const demo = plan(timed, line, dir, syncT0(timed), options)?.stops.map((stop) => stop.wait) ?? [];
    const driven = options.trips?.[dir];
    const map = driven ? driven.stops.filter((stop) => stop.kind !== 'exit').map((stop) => stop.wait) : demo;
    const longer = demo.length > map.length ? demo : map;
    const maxDiff = Math.max(0, ...longer.map((_, i) => Math.abs((demo[i] ?? 0) - (map[i] ?? 0))));
    return { demo, map, maxDiff };
  };
  const dirs = { up: compare('up'), down: compare('down') };
  const maxDiff = Math.max(dirs.up.maxDiff, dirs.down.maxDiff);
  return { ok: maxDiff <= SAME_WAIT, maxDiff, dirs };
}

/** The comparison made last, whichever cars it was made for: for diagnosis. Each run has its own. */
export let lastParity: ParityRecord | null = null;

/** Gives both cars of a run the plan's waits, and tells how they agree with it. */
export function alignBoth(
  trips: TripPair,
  timed: Timed,
  line: Junctions,
  options: TripOptions,
): ParityRecord {
  for (const dir of DIRECTIONS) alignTrip(trips[dir], timed, line, dir, options);
  const record = {
    ...parity(timed, line, { ...options, trips }),
    C: num(timed.C),
    base: num(timed.rows?.[0]?.offset),
    sig: signature(timed, line, options),
    at: Date.now(),
  };
  lastParity = record;
  return record;
}

function alignTrips<P extends TripPair>(
  trips: P | null | undefined,
  timed: Timed,
  line: Junctions,
  options: TripOptions,
): P | null {
  if (!trips) return null;
  alignBoth(trips, timed, line, options);
  return trips;
}

export const qvTripKernel = {
  basis,
  offRel,
  winOf: greensOf as (row: PlanRow | null | undefined, dir: Direction) => GreenWindow['segs'],
  isGreen,
  waitTo,
  syncT0,
  anchorAbs,
  plan,
  signature,
  alignTrip,
  alignTrips,
  parity,
  mod,
};
