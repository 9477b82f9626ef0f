/** The arterials whose green wave can be played, with what their head cars meet. */
import { bandStat } from '../../core/engine/index.ts';
import type { Band, Line, Solution } from '../../core/model/line.ts';
import { mean, num } from '../../core/model/numbers.ts';
import { recordCity } from '../../core/model/place.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { type PlanRuns, qvBaSim } from '../../live/cars/baseline.ts';

export interface RunLine {
  lineId: string;
  name: string;
  l: Line;
  sol: Solution;
  sim: PlanRuns;
  /** How many plans of it are saved. */
  saved: number;
  n: number;
  dist: number;
  /** Seconds that the head car takes, and those of them that it waits: the up one, unless nobody drives there. */
  trip: number;
  wait: number;
  kmh: number;
  /** Of the bands that run through, s; else 0. */
  bw: { up: number; dn: number };
  C: number;
  city: string;
}

function throughWidth(band: Band | undefined): number {
  const { ok, full } = bandStat(band);
  return ok ? full : 0;
}

export function qvRunLines(): RunLine[] {
  const lines: RunLine[] = [];
  for (const l of state.lines) {
    const { id, name, intersections, city } = l;
    const sol = qvLineSolution(l);
    if (!sol?.ok || sol.rows.length !== intersections.length) continue;
    const sim = qvBaSim(l, sol);
    const dist = intersections.reduce((sum, it) => sum + num(it.distance), 0);
    const kmh = mean(intersections.map((it) => num(it.outSpeed)).filter((speed) => speed > 0)) || 40;
    const car = sim.up ?? sim.dn;
    const wait = car?.totalWait ?? 0;
    lines.push({
      lineId: id,
      name: name || `干线${lines.length + 1}`,
      l,
      sol,
      sim,
      dist,
      kmh,
      wait,
      saved: state.savedPlans.filter((plan) => plan.lineId === id).length,
      n: intersections.length,
      trip: car?.end || dist / Math.max(1, kmh / 3.6) + wait,
      bw: { up: throughWidth(sol.bandUp), dn: throughWidth(sol.bandDown) },
      C: sol.C || 120,
      city: city || recordCity(state.city),
    });
  }
  return lines;
}

/** Seconds that a diagram shows: three cycles, or two long ones. */
export function spanOf(C: number): number {
  const three = Math.round(3 * C);
  return Math.max(60, three <= 420 ? three : Math.round(2 * C));
}
