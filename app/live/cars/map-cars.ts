/**
 * One run of the two cars on a map: they set off together before the first junctions of their directions, reach their
 * first stop lines as the green begins that the run counts on, and end beyond the last ones.
 */
import { isGreenAt, modC, waitForGreen } from '../../core/engine/index.ts';
import type { Direction, GreenWindow } from '../../core/model/line.ts';
import { between, type ClockSec, clockAt, plus } from '../../core/model/moments.ts';
import { num, sum } from '../../core/model/numbers.ts';
import {
  DEFAULT_SPEED,
  drive,
  greensOf,
  type MapStop,
  type MapTrip,
  type ParityRecord,
  type PlanRow,
  type SegmentTime,
  segmentTime,
  travelOrder,
} from './trip.ts';

/** What the lamps say; they may know nothing. */
export type LampTest = (
  junction: number,
  dir: Direction,
  time: ClockSec,
  C: number,
) => boolean | null | undefined;

/** The lamps that stand for a run's rows. */
interface LampLink {
  rows: readonly PlanRow[];
  liveGreen: LampTest;
}

interface CoordBuildConfig {
  /** Junctions of the line. */
  N: number;
  C?: number;
  /** Metres along the drawn line to each junction, and to the last. */
  cum: readonly number[];
  total?: number;
  rows?: readonly PlanRow[] | null;
  liveGreen?: LampTest | null;
  /** m/s. */
  upV?: number;
  dnV?: number;
  /** Metres from a stop line to the middle of its junction. */
  gap?: number;
  /** Seconds driven before the first stop line, and beyond the last junction. */
  tIn?: number;
  tOut?: number;
  clock?: ClockSec;
  /** Takes the latest departure before the clock, not the next one. */
  past?: boolean;
  segTravel?: SegmentTime;
  /** False: the green begins at `anchor`, a second of the cycle. */
  alignGreen?: boolean;
  anchor?: number | null;
}

interface CarStop extends MapStop {
  /** Metres driven, and the place along the line. */
  s: number;
  d: number;
  tt: number;
  seg: number;
  kind: 'gate' | 'exit';
  start?: true;
  red: boolean;
}

interface CarTrip extends MapTrip<CarStop> {
  dir: Direction;
  /** Both hold the departure. */
  t0: ClockSec;
  dep: ClockSec;
  run: number;
  dist: number;
  v: number;
  startD: number;
  endD: number;
  leadIn: number;
  leadOut: number;
  order: number[];
}

export interface CoordRun {
  /** How its cars' waits agree with the kernel's; none without a plan. */
  parity?: ParityRecord;
  C: number;
  N: number;
  rows: readonly PlanRow[] | null;
  /** The green, as a second of the cycle, that the run counts on. */
  t0: number;
  /** The departure as a second of the cycle. */
  anchor: number;
  dep: ClockSec;
  geom: {
    leadIn: Record<Direction, number>;
    leadOut: Record<Direction, number>;
    tIn: number;
    tOut: number;
    gap: number;
  };
  trips: Record<Direction, CarTrip>;
  endAt: ClockSec;
  green(row: PlanRow | null | undefined, dir: Direction, time: ClockSec): boolean;
  waitTo(row: PlanRow | null | undefined, dir: Direction, time: ClockSec): number;
  greenOnset(row: PlanRow | null | undefined, dir: Direction, time: ClockSec): ClockSec;
  syncT0(): number;
  win: typeof greensOf;
  carAt: typeof carAt;
}

type CarPhase = '待发车' | '驶入绿波' | '等红灯' | '行驶中' | '驶离最后一个路口' | '已驶出最后一个路口';

export interface CarState {
  /** Place along the line. */
  d: number;
  waiting: boolean;
  remain: number;
  waitTotal: number;
  /** The junction that it heads for or stands at. */
  next: number;
  phase: CarPhase;
  eta: number;
  done: boolean;
}

type Row = PlanRow | null | undefined;

const mod = (value: number, modulus: number): number => modC(value, modulus || 1);

function green(row: Row, dir: Direction, time: ClockSec, C: number, lamps?: LampLink | null): boolean {
  const i = row && lamps ? lamps.rows.indexOf(row) : -1;
  const shown = i < 0 ? null : lamps?.liveGreen(i, dir, time, C);
  if (typeof shown === 'boolean') return shown;
  // Where there is no plan, nothing holds a car.
  return !row || isGreenAt(greensOf(row, dir), mod(time - num(row.offset), C), C, 'excluded');
}

/** The next moment at which a green begins. */
function greenOnset(row: Row, dir: Direction, time: ClockSec, C: number): ClockSec {
  const onsets = greensOf(row, dir).map(([start]) => {
    const first = num(row?.offset) + start;
    return first + Math.ceil((time - first - 1e-9) / C) * C;
  });
  return onsets.length ? clockAt(Math.min(...onsets)) : time;
}

/** A direction that never gets green doesn't hold its car. */
function waitTo(row: Row, dir: Direction, time: ClockSec, C: number, lamps?: LampLink | null): number {
  if (!row || (!lamps && !greensOf(row, dir).length)) return 0;
  return waitForGreen(C, 0, (wait) => green(row, dir, plus(time, wait), C, lamps));
}

/** The first second of the cycle from the up direction's green on at which both cars have green at their start. */
function syncT0(
  rows: readonly PlanRow[] | null | undefined,
  C: number,
  N: number,
  lamps?: LampLink | null,
): number {
  if (!rows?.length || rows.length !== N || !C) return 0;
  const [first, last] = [rows[0], rows[N - 1]];
  const onset = mod(greenOnset(first, 'up', clockAt(0), C), C);
  const goes = (row: PlanRow, dir: Direction, t: number) => green(row, dir, clockAt(t), C, lamps);
  if (goes(last, 'down', onset)) return onset;
  for (let q = 0.25; q <= C; q += 0.25) {
    const t = mod(onset + q, C);
    if (goes(first, 'up', t) && goes(last, 'down', t)) return t;
  }
  return onset;
}

function depart(clock: ClockSec, anchor: number, C: number, past?: boolean): ClockSec {
  return plus(clock, past ? -mod(clock - anchor, C) : mod(anchor - clock, C));
}

const speedOf = (value: number | undefined): number => (num(value) > 0 ? num(value) : DEFAULT_SPEED);

/** What the two trips of a run have in common. */
interface Setting
  extends Required<Pick<CoordBuildConfig, 'N' | 'C' | 'cum' | 'total' | 'gap' | 'tIn' | 'tOut'>> {
  rows: readonly PlanRow[] | null;
  lamps: LampLink | null;
  dep: ClockSec;
  segTravel?: SegmentTime;
}

function tripOf(dir: Direction, v: number, setting: Setting): CarTrip {
  const { N, C, cum, total, gap, tIn, tOut, rows, lamps, dep, segTravel } = setting;
  const order = travelOrder(N, dir, rows);
  const skipped = Math.abs(cum[order[0]] - cum[dir === 'up' ? 0 : N - 1]);
  const [leadIn, leadOut] = [tIn * v + gap, tOut * v];
  const placeOf = (s: number) => (dir === 'up' ? skipped + s - leadIn : total - skipped + leadIn - s);
  const way = (from: number, to: number) => {
    const seg = Math.abs(cum[to] - cum[from]);
    return { seg, tt: segmentTime(segTravel, from, to, dir, seg, v) };
  };
  const waitAt = (i: number, time: ClockSec) => waitTo(rows?.[i], dir, time, C, lamps);
  const first = plus(dep, tIn);
  const legs = drive(order, first, waitAt(order[0], first), way, waitAt);
  Object.assign(legs[0], { tt: tIn, seg: tIn * v });
  const beyond = (gap + leadOut) / v;
  const gone = plus(legs[legs.length - 1].leave, beyond);
  legs.push({
    idx: order[order.length - 1],
    arr: gone,
    leave: gone,
    wait: 0,
    tt: beyond,
    seg: gap + leadOut,
  });
  let s = 0;
  const stops = legs.map((leg, k): CarStop => {
    s += leg.seg;
    const kind = k < legs.length - 1 ? 'gate' : 'exit';
    return { ...leg, s, d: placeOf(s), kind, red: leg.wait > 0.001, ...(!k && { start: true }) };
  });
  const last = stops[stops.length - 1];
  return {
    dir,
    stops,
    t0: dep,
    dep,
    end: last.arr,
    wait: sum(stops, 'wait'),
    run: sum(stops, 'tt'),
    dist: sum(stops, 'seg'),
    v,
    startD: placeOf(0),
    endD: last.d,
    leadIn,
    leadOut,
    order,
  };
}

function build(config: CoordBuildConfig): CoordRun {
  const { N, cum, liveGreen, past, segTravel } = config;
  const C = num(config.C) || 100;
  const total = num(config.total, 0);
  const gap = num(config.gap, 7);
  const tIn = num(config.tIn, 4);
  const tOut = num(config.tOut, 4);
  const rows = config.rows?.length === N ? config.rows : null;
  const lamps = rows && liveGreen ? { rows, liveGreen } : null;
  const onset = config.alignGreen === false ? mod(num(config.anchor), C) : syncT0(rows, C, N, lamps);
  const anchor = mod(onset - tIn, C);
  const dep = depart(config.clock ?? clockAt(0), anchor, C, past);

  const setting = { N, C, cum, total, gap, tIn, tOut, rows, lamps, dep, segTravel };
  const trips = {
    up: tripOf('up', speedOf(config.upV), setting),
    down: tripOf('down', speedOf(config.dnV), setting),
  };
  const both = (key: 'leadIn' | 'leadOut') => ({ up: trips.up[key], down: trips.down[key] });
  return {
    C,
    N,
    rows,
    t0: onset,
    anchor,
    dep,
    geom: { leadIn: both('leadIn'), leadOut: both('leadOut'), tIn, tOut, gap },
    trips,
    endAt: clockAt(Math.max(trips.up.end, trips.down.end) + 2),
    green: (row, dir, time) => green(row, dir, time, C, lamps),
    waitTo: (row, dir, time) => waitTo(row, dir, time, C, lamps),
    greenOnset: (row, dir, time) => greenOnset(row, dir, time, C),
    syncT0: () => syncT0(rows, C, N, lamps),
    win: greensOf,
    carAt,
  };
}

function carAt(trip: CarTrip, time: ClockSec): CarState {
  const { stops, dep, startD, endD } = trip;
  const first = stops[0];
  const moving = { waiting: false, remain: 0, waitTotal: 0, eta: 0, done: false };
  if (time <= dep)
    return { ...moving, d: startD, next: first.idx, phase: '待发车', eta: Math.max(0, between(time, dep)) };
  const gone: CarState = {
    ...moving,
    d: endD,
    next: stops[stops.length - 1].idx,
    phase: '已驶出最后一个路口',
    done: true,
  };
  if (time >= trip.end) return gone;
  if (time < first.arr) {
    const way = between(dep, first.arr);
    const d = startD + (way > 0 ? between(dep, time) / way : 0) * (first.d - startD);
    return { ...moving, d, next: first.idx, phase: '驶入绿波', eta: between(time, first.arr) };
  }
  const held = stops.find((stop) => stop.wait > 0.001 && stop.arr <= time && time < stop.leave);
  if (held) {
    const remain = between(time, held.leave);
    const waiting = { waiting: true, remain, waitTotal: held.wait };
    return { ...moving, ...waiting, d: held.d, next: held.idx, phase: '等红灯' };
  }
  const k = stops.findIndex((stop, i) => i > 0 && stops[i - 1].leave <= time && time < stop.arr);
  if (k < 0) return gone;
  const [from, to] = [stops[k - 1], stops[k]];
  const share = between(from.leave, time) / between(from.leave, to.arr);
  const phase = to.kind === 'exit' ? '驶离最后一个路口' : '行驶中';
  return {
    ...moving,
    d: from.d + share * (to.d - from.d),
    next: to.idx,
    phase,
    eta: between(time, to.arr),
  };
}

export const qvCoordEngine = {
  build,
  green,
  greenOnset,
  waitTo,
  win: greensOf as (row: Row, dir: Direction) => GreenWindow['segs'],
  syncT0,
  depart,
  carAt,
  mod,
};
