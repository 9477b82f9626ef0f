/** The ways of cars along a line, and the plans that they drive under. */
import type { Band, Direction, GreenWindow, Phase } from '../../core/model/line.ts';
import { between, type ClockSec, type LineSec, plus } from '../../core/model/moments.ts';
import { num, sum } from '../../core/model/numbers.ts';

/** What a car meets at one junction. */
export interface PlanRow {
  /** Where the junction's cycle begins, in seconds after midnight modulo the cycle. */
  offset: number;
  /** The same, counted from the first junction's. */
  offsetRel?: number;
  upWin?: GreenWindow | null;
  downWin?: GreenWindow | null;
  /** The junction's own cycle, where the plan coordinates nothing. */
  C?: number;
  /** What the plan has the junction do, where the row tells of what it runs instead. */
  planned?: PlanRow;
}

/** A solution of the engine, or anything that times a line as one does. */
export interface CarPlan<Row extends PlanRow = PlanRow> {
  C: number;
  rows: readonly Row[];
  /** Nothing is coordinated: every junction runs on its own cycle. */
  base?: boolean;
  bandUp?: Band | null;
  bandDown?: Band | null;
  /** Of a plan that the line doesn't run: a junction's phases under it. */
  phasesOf?(i: number): readonly Phase[] | null;
}

export const windowOf = (row: PlanRow | null | undefined, dir: Direction): GreenWindow | null | undefined =>
  dir === 'up' ? row?.upWin : row?.downWin;

export type Greens = Pick<GreenWindow, 'start' | 'len' | 'segs'>;
interface Timed {
  upWin?: Greens | null;
  downWin?: Greens | null;
}

/** Greens as a plan lists them, else the one that it uses. */
export function greensOf(row: Timed | null | undefined, dir: Direction): GreenWindow['segs'] {
  const window = dir === 'up' ? row?.upWin : row?.downWin;
  if (window?.segs?.length) return window.segs;
  return window && window.len > 0 ? [[window.start || 0, (window.start || 0) + window.len]] : [];
}

/** The longest green that a junction gives a direction in one go; a band may run through a shorter one. */
export const longestGreen = (row: Timed | null | undefined, dir: Direction): number =>
  Math.max(0, ...greensOf(row, dir).map(([from, to]) => to - from));

/**
 * Indexes of the junctions in the order in which a direction passes them. A line may begin at a cross road that has no green
 * for it: cars only turn in there, and their way begins at the next junction, as the band does.
 */
export function travelOrder(count: number, dir: Direction, rows?: readonly PlanRow[] | null): number[] {
  const order = Array.from({ length: count }, (_, k) => (dir === 'up' ? k : count - 1 - k));
  const first = rows?.[order[0]];
  return count > 2 && windowOf(first, dir) && !greensOf(first, dir).length ? order.slice(1) : order;
}

/** Seconds from one junction to the next; values that are not positive count as none. */
export type SegmentTime = (from: number, to: number, dir: Direction, metres: number, speed: number) => number;

/** m/s, where nothing tells another speed. */
export const DEFAULT_SPEED = 11;

/** A segment's time as `segT` tells it, else at a speed. */
export function segmentTime(
  segT: SegmentTime | null | undefined,
  from: number,
  to: number,
  dir: Direction,
  metres: number,
  speed: number,
): number {
  try {
    const time = num(segT?.(from, to, dir, metres, speed));
    if (time > 0) return time;
  } catch {
    // Driven at the speed then.
  }
  return metres / speed;
}

/** What a car does at one junction, and how it came there. */
interface Leg<T extends ClockSec | LineSec> {
  idx: number;
  arr: T;
  leave: T;
  wait: number;
  /** Seconds and metres from the junction before. */
  tt: number;
  seg: number;
}

/** Drives a car from red to red: `order` names the junctions, and the first wait is known. */
export function drive<T extends ClockSec | LineSec>(
  order: readonly number[],
  arr: T,
  wait: number,
  way: (from: number, to: number) => { tt: number; seg: number },
  waitAt: (junction: number, time: T) => number,
): Leg<T>[] {
  const legs: Leg<T>[] = [{ idx: order[0], arr, leave: plus(arr, wait), wait, tt: 0, seg: 0 }];
  for (const to of order.slice(1)) {
    const from = legs[legs.length - 1];
    const { tt, seg } = way(from.idx, to);
    const arr = plus(from.leave, tt);
    const wait = waitAt(to, arr);
    legs.push({ idx: to, arr, leave: plus(arr, wait), wait, tt, seg });
  }
  return legs;
}

/** `speed` is told of cars that drove nowhere. */
export function tripOf(dir: Direction, legs: readonly Leg<LineSec>[], speed: number): Trip {
  const [run, dist] = [sum(legs, 'tt'), sum(legs, 'seg')];
  const t0 = legs[0].arr;
  return {
    dir,
    stops: legs.map(({ idx, arr, leave, wait }, k) => ({
      idx,
      arr,
      leave,
      wait,
      ...(!k && { start: true }),
    })),
    totalWait: sum(legs, 'wait'),
    t0,
    end: between(t0, legs[legs.length - 1].leave),
    run,
    dist,
    spd: run ? dist / run : speed,
  };
}

export interface TripStop {
  idx: number;
  arr: LineSec;
  leave: LineSec;
  wait: number;
  /** Set on the first stop. */
  start?: true;
}

/** One car's way along the line, from its first stop line to its last. */
export interface Trip {
  dir: Direction;
  stops: TripStop[];
  totalWait: number;
  t0: LineSec;
  /** How long it takes, s. */
  end: number;
  /** Of that, driving. */
  run: number;
  dist: number;
  /** Average while driving, m/s. */
  spd: number;
  C?: number;
  base?: ClockSec;
}

/** What a plan was made from, kept on the map trip that it times. */
interface TripAlignment {
  sig: string;
  dir: Direction;
  waits: number[];
  idx: number[];
  shift: number;
  t0: number;
  base: number;
  C: number;
}

/** A stop of a car on a map. */
export interface MapStop {
  idx: number;
  /** Beyond the last junction. */
  kind?: 'gate' | 'exit';
  /** Seconds driven to get here. */
  tt?: number;
  arr: ClockSec;
  leave: ClockSec;
  wait: number;
  red?: boolean;
}

/** A car's way on a map. Unlike that of `Trip`, its `end` is a moment. */
export interface MapTrip<Stop extends MapStop = MapStop> {
  stops: Stop[];
  wait: number;
  end: ClockSec;
  R299?: TripAlignment;
}

export interface TripPair<T extends MapTrip = MapTrip> {
  up?: T | null;
  down?: T | null;
}

export interface DirectionParity {
  /** Waits of the plan, and of the car on the map, in travel order. */
  demo: number[];
  map: number[];
  maxDiff: number;
}

export interface TripParity {
  ok: boolean;
  maxDiff: number;
  dirs: Record<Direction, DirectionParity>;
}

/** Kept with what it was found for. */
export interface ParityRecord extends TripParity {
  C: number;
  base: number;
  sig: string;
  at: number;
}
