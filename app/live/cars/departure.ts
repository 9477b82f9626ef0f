/** Where two cycles meet, what a car waits depends on when it leaves. */
import { chainage, modC } from '../../core/engine/index.ts';
import type { Direction, Line } from '../../core/model/line.ts';
import { commonDivisor, num } from '../../core/model/numbers.ts';
import { qvHcRun } from './head-car.ts';
import type { CarPlan, PlanRow, Trip } from './trip.ts';

const cycleAt = (row: PlanRow, plan: CarPlan): number => (plan.base && num(row.C)) || plan.C;

/** A plan as cars find it so many cycles later: the junctions with another cycle have moved against the others. */
export function cyclesLater<Row extends PlanRow>(plan: CarPlan<Row>, cycles: number): CarPlan<Row> {
  const rows = plan.rows.map((row) => {
    const C = cycleAt(row, plan);
    if (C === plan.C) return row;
    const offset = modC((row.offsetRel ?? row.offset) - cycles * plan.C, C);
    return { ...row, offset, offsetRel: offset };
  });
  return { ...plan, rows };
}

/** Beyond so many cycles all waits have been met, near enough. */
const ENOUGH = 200;

/** After so many cycles all junctions stand to each other as before. */
function cyclesToRepeat(plan: CarPlan): number {
  const C = Math.round(plan.C);
  const others = plan.rows.map((row) => Math.round(cycleAt(row, plan)));
  const whole = others.reduce((all, one) => (one > 0 ? (all / commonDivisor(all, one)) * one : all), C);
  return Math.min(ENOUGH, whole / C);
}

export type WaitRange = [least: number, most: number];
export interface WaitRanges {
  total: WaitRange;
  /** By the junction's index. */
  at: ReadonlyMap<number, WaitRange>;
}

const widen = (range: WaitRange | undefined, wait: number): WaitRange =>
  range ? [Math.min(range[0], wait), Math.max(range[1], wait)] : [wait, wait];

/** What a trip may wait when it leaves in another cycle; nothing where all junctions share one. */
export function waitRanges(line: Line, plan: CarPlan, trip: Trip | null): WaitRanges | null {
  const count = cyclesToRepeat(plan);
  if (!trip || count < 2) return null;
  const cum = chainage(line);
  const dir: Direction = trip.dir;
  const at = new Map<number, WaitRange>();
  let total: WaitRange | undefined;
  for (let k = 0; k < count; k++) {
    const then = cyclesLater(plan, k);
    const starts = then.rows.map((row) => ({ offset: row.offsetRel ?? row.offset }));
    const run = qvHcRun(starts, line, then, dir, cum, trip.t0);
    if (!run) continue;
    total = widen(total, run.totalWait);
    for (const { idx, wait } of run.stops) at.set(idx, widen(at.get(idx), wait));
  }
  return total ? { total, at } : null;
}
