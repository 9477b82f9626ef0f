/** The head-car test: one car a direction drives the line under its plan and stops wherever it meets red. */
import {
  chainage,
  lineSpeed,
  longestWait,
  segSpeed,
  segTravel,
  waitForGreen,
} from '../../core/engine/index.ts';
import { type Band, DIRECTIONS, type Direction, type Line, type Solution } from '../../core/model/line.ts';
import { between, clockAt, type LineSec, lineAt, plus } from '../../core/model/moments.ts';
import { num } from '../../core/model/numbers.ts';
import { waysOf } from '../../core/model/phase-serve.ts';
import {
  type CarPlan,
  drive,
  type PlanRow,
  type Trip,
  type TripStop,
  travelOrder,
  tripOf,
  windowOf,
} from './trip.ts';
import { qvTripKernel } from './trip-kernel.ts';

const { mod } = qvTripKernel;

export const qvHcCum: (line: Pick<Line, 'intersections'>) => number[] = chainage;

/** Judged within the cycle given, by the row's offset from the first junction. */
export function qvHcWinGo(
  row: PlanRow | null | undefined,
  dir: Direction,
  time: LineSec,
  C: number,
): boolean {
  return qvTripKernel.isGreen(row, dir, time, { C, base: clockAt(0), rows: [] });
}

function waitAt(plan: CarPlan, row: PlanRow, dir: Direction, time: LineSec): number {
  const C = (plan.base && num(row.C)) || plan.C;
  if (qvHcWinGo(row, dir, time, C)) return 0;
  return waitForGreen(plan.C, longestWait(plan.C), (wait) => qvHcWinGo(row, dir, plus(time, wait), C));
}

/** Seconds from one junction to the next in a direction. */
export function driveTime(
  line: Line,
  from: number,
  to: number,
  dir: Direction,
  cum: readonly number[],
): number {
  const i = Math.max(from, to);
  return segTravel(line, i, dir) || Math.abs(cum[to] - cum[from]) / (segSpeed(line, i, dir) / 3.6);
}

/**
 * One car's trip; none where the direction has no green to begin with, or nobody drives in it. `starts` tell where
 * each junction's cycle begins. Without a departure the car leaves as that green begins.
 */
export function qvHcRun(
  starts: readonly { offset: number }[],
  line: Line,
  plan: CarPlan,
  dir: Direction,
  cum: readonly number[],
  departure?: LineSec | null,
): Trip | null {
  if (!waysOf(line).includes(dir)) return null;
  const order = travelOrder(line.intersections.length, dir, plan.rows);
  const first = plan.rows[order[0]];
  const window = windowOf(first, dir);
  if (!window || !(window.len > 0.5)) return null;

  const forced = Number.isFinite(departure);
  let t0 = lineAt(mod(forced ? departure! : num(starts[order[0]]?.offset) + window.start, plan.C));
  const atStart = waitAt(plan, first, dir, t0);
  const standing = forced && dir === 'down' ? atStart : 0;
  if (!standing) t0 = plus(t0, atStart);
  const way = (from: number, to: number) => ({
    seg: Math.abs(cum[to] - cum[from]),
    tt: driveTime(line, from, to, dir, cum),
  });
  const legs = drive(order, t0, standing, way, (i, time) => waitAt(plan, plan.rows[i], dir, time));
  return tripOf(dir, legs, lineSpeed(line, 'up') / 3.6);
}

/** When both head cars leave: as the up direction's green begins at the first junction. */
export function qvHcSyncT0(plan: Pick<CarPlan, 'C' | 'rows'>): LineSec {
  const first = plan.rows?.[travelOrder(plan.rows.length, 'up', plan.rows)[0]];
  if (!first || !plan.C) return lineAt(0);
  return lineAt(mod(num(first.offsetRel ?? first.offset) + num(first.upWin?.start), plan.C));
}

/** Both head cars, leaving at one moment where both directions have a run. */
export function headCarPair(
  starts: readonly { offset: number }[],
  line: Line,
  plan: CarPlan,
): Record<Direction, Trip | null> {
  const cum = chainage(line);
  const run = (dir: Direction, departure?: LineSec) => qvHcRun(starts, line, plan, dir, cum, departure);
  const [up, down] = [run('up'), run('down')];
  if (!up || !down) return { up, down };
  const together = qvHcSyncT0(plan);
  return { up: run('up', together), down: run('down', together) };
}

/** The travel times that a band was drawn with, by segment. */
function bandSteps(band: Band): [segment: number, seconds: number][] {
  if (!band.segs?.length) return (band.pairs ?? []).map((pair) => [pair.seg || pair.i + 1, num(pair.tt)]);
  return band.segs.slice(1).map((seg, k) => {
    const from = band.segs[k];
    return [Math.max(from.i, seg.i), seg.start - from.start];
  });
}

/** Whether distances or speeds have changed since the bands were found. */
export function qvHcGeometryStale(line?: Line | null, solution?: Partial<Solution> | null): boolean {
  if (!line || !solution || line.intersections.length < 2) return false;
  return DIRECTIONS.some((side) => {
    const band = side === 'up' ? solution.bandUp : solution.bandDown;
    if (!band) return false;
    return bandSteps(band).some(
      ([segment, seconds]) =>
        segment > 0 && seconds > 0 && Math.abs(segTravel(line, segment, band.dir || side) - seconds) > 0.51,
    );
  });
}

export function qvHcTripText(run: Trip | null | undefined, name: string): string {
  if (!run) return `${name}：无协调绿灯（单向绿波）`;
  const { end, run: driving, dist, spd, totalWait } = run;
  return `${name}：行程 ${end.toFixed(0)}s = 行驶 ${driving.toFixed(0)}s（总间距 ${Math.round(dist)}m ÷ ${spd.toFixed(1)}m/s）+ 等红灯 ${totalWait.toFixed(0)}s`;
}

/** Where a car is on a time-space diagram. */
interface CarPose {
  x: number;
  /** The time at which the diagram shows it. */
  y: LineSec;
  /** Degrees clockwise from straight up. */
  ang: number;
  done?: boolean;
}

type Point = [junction: number, time: LineSec];

function heading(
  [i0, t0]: Point,
  to: Point | undefined,
  pos: (junction: number) => number,
  yT?: (time: LineSec) => number,
): number {
  if (!yT || !to || i0 === to[0]) return 0;
  const [dx, dy] = [pos(to[0]) - pos(i0), yT(to[1]) - yT(t0)];
  if (Math.abs(dx) < 0.01 && Math.abs(dy) < 0.01) return 0;
  return (Math.atan2(dx, -dy) * 180) / Math.PI;
}

export function qvHcCarXY(
  stops: readonly TripStop[],
  ts: LineSec,
  pos: (junction: number) => number,
  yT?: (time: LineSec) => number,
): CarPose | null {
  const first = stops[0];
  const last = stops[stops.length - 1];
  if (!first) return null;
  if (ts <= first.arr) {
    const next = stops[1];
    const ang = heading([first.idx, first.arr], next && [next.idx, next.arr], pos, yT);
    return { x: pos(first.idx), y: first.arr, ang, done: false };
  }
  if (ts >= last.leave) {
    const previous = stops[stops.length - 2];
    const ang = previous ? heading([previous.idx, previous.leave], [last.idx, last.leave], pos, yT) : 0;
    return { x: pos(last.idx), y: last.leave, ang, done: true };
  }
  // Waiting, it stands upright.
  const held = stops.find((stop) => ts >= stop.arr && ts <= stop.leave);
  if (held) return { x: pos(held.idx), y: ts, ang: 0 };
  const k = stops.findIndex((stop) => ts < stop.arr);
  const [from, to] = [stops[k - 1], stops[k]];
  const share = between(from.leave, ts) / (between(from.leave, to.arr) || 1);
  return {
    x: pos(from.idx) + share * (pos(to.idx) - pos(from.idx)),
    y: ts,
    ang: heading([from.idx, from.leave], [to.idx, to.arr], pos, yT),
  };
}
