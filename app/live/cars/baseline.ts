/**
 * What a coordinated plan is held against: every junction on its timing of today, with offset 0. And
 * what one car in each direction meets under either plan.
 */
import {
  bandStat,
  chainage,
  greenWindowOfPhases,
  longestWait,
  modC,
  presentPhases,
} from '../../core/engine/index.ts';
import type { Band, Direction, GreenWindow, Intersection, Line } from '../../core/model/line.ts';
import { itCycle } from '../../core/model/line-model.ts';
import { num } from '../../core/model/numbers.ts';
import { waysOf } from '../../core/model/phase-serve.ts';
import { driveTime, qvHcRun } from './head-car.ts';
import { bandStart } from './line-cars.ts';
import { type CarPlan, greensOf, type PlanRow, type Trip, travelOrder } from './trip.ts';

export interface ComparedRow extends PlanRow {
  it: Pick<Intersection, 'name'>;
  offsetShown: number;
}
export type ComparedPlan = CarPlan<ComparedRow>;

interface BaselineRow extends ComparedRow {
  i: number;
  it: Intersection;
  base: true;
  C: number;
  upWin: GreenWindow;
  downWin: GreenWindow;
}

export interface BaselineSolution extends CarPlan<BaselineRow> {
  ok: true;
  base: true;
  wUp: 0;
  wDn: 0;
  bandUp: null;
  bandDown: null;
  fullBand: false;
  fullBandUp: false;
  fullBandDown: false;
}

/** The present plan, without coordination; none for a line of one junction. */
export function qvBaseSolution(line: Line | null | undefined): BaselineSolution | null {
  if (!line || line.intersections.length < 2) return null;
  const rows = line.intersections.map((it, i): BaselineRow => {
    const phases = presentPhases(it);
    return {
      i,
      it,
      base: true,
      C: Math.max(20, itCycle({ phases }) || 90),
      offset: 0,
      offsetShown: 0,
      upWin: greenWindowOfPhases(phases, line, 'up'),
      downWin: greenWindowOfPhases(phases, line, 'down'),
    };
  });
  return {
    ok: true,
    base: true,
    C: Math.max(...rows.map((row) => row.C)),
    rows,
    wUp: 0,
    wDn: 0,
    bandUp: null,
    bandDown: null,
    fullBand: false,
    fullBandUp: false,
    fullBandDown: false,
  };
}

export interface PlanRuns {
  up: Trip | null;
  dn: Trip | null;
  cum: number[];
}

/** Where a band runs through the line, the car leaves with it; else as its first junction's green begins. */
export function qvBaSim(line: Line, plan: CarPlan): PlanRuns {
  const cum = chainage(line);
  const starts = plan.rows.map((row) => ({ offset: row.offsetRel ?? row.offset ?? 0 }));
  const run = (dir: Direction) => qvHcRun(starts, line, plan, dir, cum, bandStart(plan, dir));
  return { up: run('up'), dn: run('down'), cum };
}

export interface RunFigures {
  time: number;
  stops: number;
  wait: number;
}

/** Waits of half a second and less are no stops. */
export const isStop = (wait: number): boolean => wait > 0.5;

export function figuresOf(trip: Trip | null | undefined): RunFigures {
  if (!trip) return { time: 0, stops: 0, wait: 0 };
  const stops = trip.stops.filter((stop) => isStop(stop.wait)).length;
  return { time: trip.end, stops, wait: trip.totalWait };
}

const HOUR = 3600;

/**
 * What cars meet on average that leave evenly through their first junction's green, over one hour: the same for every
 * plan, coordinated or not. None where that junction has no green for them, or nobody drives in their direction.
 */
export function meanFigures(line: Line, plan: CarPlan, dir: Direction): RunFigures | null {
  if (!waysOf(line).includes(dir)) return null;
  const cum = chainage(line);
  const order = travelOrder(plan.rows.length, dir, plan.rows);
  const stops = order.map((i, k) => {
    const row = plan.rows[i];
    return {
      C: (plan.base && num(row.C)) || plan.C,
      begin: row.offsetRel ?? row.offset ?? 0,
      greens: greensOf(row, dir),
      way: k ? driveTime(line, order[k - 1], i, dir, cum) : 0,
    };
  });
  const [first, ...others] = stops;
  const never = longestWait(plan.C);
  const sum = { time: 0, stops: 0, wait: 0 };
  let cars = 0;
  const drive = (departure: number) => {
    let now = departure;
    for (const { C, begin, greens, way } of others) {
      now += way;
      let wait = greens.length ? C : never;
      for (const [from, to] of greens) {
        const since = modC(now - begin - from, C);
        wait = Math.min(wait, since <= to - from ? 0 : C - since);
      }
      now += wait;
      sum.wait += wait;
      if (isStop(wait)) sum.stops++;
    }
    sum.time += now - departure;
    cars++;
  };
  // Under a common cycle every cycle is like the first.
  const cycles = plan.base ? Math.ceil(HOUR / first.C) : 1;
  for (let k = 0; k < cycles; k++) {
    for (const [from, to] of first.greens) {
      const count = Math.max(1, Math.round(to - from));
      for (let n = 0; n < count; n++)
        drive(first.begin + k * first.C + from + ((n + 0.5) / count) * (to - from));
    }
  }
  return cars ? { time: sum.time / cars, stops: sum.stops / cars, wait: sum.wait / cars } : null;
}

/** Band widths, s: where a band doesn't run through, the mean of its sections. */
export function qvBaBandW(plan: Pick<CarPlan, 'bandUp' | 'bandDown'>): { up: number; down: number } {
  const width = (band: Band | null | undefined) => {
    const { full, avg } = bandStat(band);
    return full > 0 ? full : avg;
  };
  return { up: width(plan.bandUp), down: width(plan.bandDown) };
}
