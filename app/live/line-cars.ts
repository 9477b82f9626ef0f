/** The two cars of a line on a map, timed by what the line's lamps show. */
import { modC, segTravel } from '../core/engine/index.ts';
import type { Line } from '../core/model/line.ts';
import { type ClockSec, clockAt } from '../core/model/moments.ts';
import { type CoordRun, type LampTest, qvCoordEngine } from './map-cars.ts';
import type { CarPlan, MapTrip, PlanRow, SegmentTime } from './trip.ts';
import { qvTripKernel } from './trip-kernel.ts';

/** A plan as controllers run it: offsets are whole seconds. */
export function asRun<P extends Pick<CarPlan, 'C' | 'rows'>>({ C, rows }: P): CarPlan {
  const whole = (row: PlanRow) => modC(Math.round(row.offset), C);
  const run = rows.map((row): PlanRow => {
    const offset = whole(row);
    return { offset, offsetRel: modC(offset - whole(rows[0]), C), upWin: row.upWin, downWin: row.downWin };
  });
  return { C, rows: run };
}

/** The driving times from which the bands take their slopes. */
export const segmentTimes =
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
  liveGreen?: LampTest;
}

/** The run of both cars at a moment. Their waits are the kernel's. */
export function runOf({ line, plan, cum, ...config }: LineCarsConfig): CoordRun {
  const segT = segmentTimes(line);
  const run = qvCoordEngine.build({
    ...config,
    N: cum.length,
    C: plan.C,
    cum,
    total: cum[cum.length - 1],
    rows: plan.rows,
    alignGreen: false,
    anchor: qvTripKernel.anchorAbs(plan),
    segTravel: segT,
  });
  if (plan.rows.length) qvTripKernel.alignTrips(run.trips, plan, line, { cum, segT });
  easeOff(run.trips.up);
  easeOff(run.trips.down);
  run.endAt = clockAt(Math.max(run.trips.up.end, run.trips.down.end) + 2);
  return run;
}
