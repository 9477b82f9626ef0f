/** The two cars of a line on a map, timed by what the line's lamps show. */
import { modC, segTravel } from '../../core/engine/index.ts';
import { DIRECTIONS, type Direction, type Line } from '../../core/model/line.ts';
import { type ClockSec, clockAt, type LineSec, lineAt, toClock } from '../../core/model/moments.ts';
import { waysOf } from '../../core/model/phase-serve.ts';
import { type CoordRun, type LampTest, qvCoordEngine } from './map-cars.ts';
import type { CarPlan, MapTrip, PlanRow, SegmentTime } from './trip.ts';
import { alignBoth, qvTripKernel } from './trip-kernel.ts';

/**
 * Where a junction's cycle begins as its controller runs it: on a whole second, and as far from the first junction's
 * as the tables tell.
 */
export function wholeOffset(
  { offset }: Pick<PlanRow, 'offset'>,
  rows: readonly PlanRow[],
  C: number,
): number {
  const [first] = rows;
  return modC(Math.round(first.offset) + Math.round(modC(offset - first.offset, C)), C);
}

/** A plan as controllers run it. */
export function asRun({ C, rows, bandUp, bandDown }: CarPlan): CarPlan {
  const run = rows.map((row): PlanRow => {
    const offset = wholeOffset(row, rows, C);
    return {
      offset,
      offsetRel: modC(offset - Math.round(rows[0].offset), C),
      upWin: row.upWin,
      downWin: row.downWin,
    };
  });
  return { C, rows: run, bandUp, bandDown };
}

/** When a car leaves with its direction's band; null where none runs through the line. */
export function bandStart({ bandUp, bandDown }: CarPlan, dir: Direction): LineSec | null {
  const band = dir === 'up' ? bandUp : bandDown;
  return band && band.segs.length > 1 ? lineAt(band.segs[0].start) : null;
}

/** The driving times from which the bands take their slopes. */
const segmentTimes =
  (line: Line): SegmentTime =>
  (from, to, dir) =>
    segTravel(line, Math.max(from, to), dir);

/** A car that would stand for less than a second drives up more slowly instead. */
export function easeOff(trip: MapTrip): void {
  for (const stop of trip.stops) {
    if (!(stop.wait > 0 && stop.wait < 1)) continue;
    trip.wait -= stop.wait;
    stop.arr = stop.leave;
    stop.wait = 0;
    stop.red = false;
  }
}

export interface LineCarsConfig {
  line: Line;
  plan: CarPlan;
  /** Metres along the drawn line to each junction. */
  cum: readonly number[];
  upV: number;
  dnV: number;
  gap: number;
  clock: ClockSec;
  past: boolean;
  /** What the lamps show where a junction runs something else than the plan. */
  liveGreen?: LampTest;
  /** The directions whose bands end there: their cars meet the lamps as they are. */
  ended?: readonly Direction[];
}

/**
 * The run of both cars at a moment. Each leaves with its band where one runs through, else both as the first green
 * begins. Their waits are the kernel's.
 */
export function runOf({ line, plan, cum, ended = [], ...config }: LineCarsConfig): CoordRun {
  const segT = segmentTimes(line);
  const from = (anchor: ClockSec) =>
    qvCoordEngine.build({
      ...config,
      N: cum.length,
      C: plan.C,
      cum,
      total: cum[cum.length - 1],
      rows: plan.rows,
      alignGreen: false,
      anchor,
      segTravel: segT,
    });
  const run = from(qvTripKernel.anchorAbs(plan));
  if (plan.rows.length) {
    // The first cars of the green are compared with the head-car test, also where others drive.
    run.parity = alignBoth(run.trips, plan, line, { cum, segT });
    const { base } = qvTripKernel.basis(plan);
    for (const dir of DIRECTIONS) {
      const departure = bandStart(plan, dir);
      if (departure !== null) run.trips[dir] = from(toClock(departure, base)).trips[dir];
      else if (ended.includes(dir)) run.trips[dir] = from(qvTripKernel.anchorAbs(plan)).trips[dir];
      if (departure === null || ended.includes(dir)) continue;
      qvTripKernel.alignTrip(run.trips[dir], plan, line, dir, { cum, segT, departure });
    }
  }
  easeOff(run.trips.up);
  easeOff(run.trips.down);
  run.endAt = clockAt(Math.max(...waysOf(line).map((dir) => run.trips[dir].end)) + 2);
  return run;
}
