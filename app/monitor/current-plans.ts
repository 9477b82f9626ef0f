/** Which saved plan an arterial runs by. */
import { savedBands } from '../core/engine/index.ts';
import { define, qv } from '../core/kit/registry.ts';
import type { Intersection, Line, SavedPlan } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';
import { itEffPhases } from '../core/model/phase-serve.ts';
import { qvLineSolution } from '../core/work/line-solution.ts';
import { state } from '../core/work/state.ts';
import { planOfLine, type WavePlan } from './network/data.ts';

interface PlanAt {
  /** Index among the saved plans. */
  idx: number;
  p: SavedPlan;
}
export interface PlanGroup {
  key: string;
  /** From the oldest to the latest. */
  plans: PlanAt[];
  /** The one that the line runs; when it runs none of them, the one that was loaded last, else the newest. */
  current: PlanAt;
  line: Line | null;
  lineName: string;
}

/** What an arterial runs now, whether it was saved or not; the saved plan where the arterial is gone. */
export function runningPlan({ line, current: { p } }: PlanGroup): WavePlan {
  if (line && line.intersections.length > 1) return planOfLine(line);
  // Plans hold the widths of bands that run through.
  const { up, down } = savedBands(p, state);
  const band = (bandwidth: number) => ({ bandwidth, through: true });
  return { ...p, cycleTime: num(p.cycleTime) || 120, outBand: band(up), inBand: band(down) };
}

const timeOf = ({ id, savedAt }: SavedPlan): number => Number(id) || Date.parse(savedAt) || 0;

const phasesOf = (junctions: readonly Intersection[]): string[] =>
  junctions.map((it) =>
    JSON.stringify([it.name, itEffPhases(it).map(({ k, time }) => [k, Math.round(time)])]),
  );

/** Whether a line has the whole timing of a saved plan: its offsets, too. */
function runs(line: Line, plan: SavedPlan): boolean {
  const { rows, C } = qvLineSolution(line) ?? { rows: [] };
  const { offsets, cycleTime } = plan;
  return (
    // Plans of old files may hold none.
    rows.length === offsets?.length &&
    rows.every((row, i) => Math.round(row.offsetRel) === offsets[i]) &&
    C === cycleTime &&
    `${phasesOf(plan.intersections)}` === `${phasesOf(line.intersections)}`
  );
}

/**
 * Of plans with the same timing, the one that the user has loaded. That one stays it whatever he changes, until the line has the
 * timing of another.
 */
function planOf(line: Line, plans: readonly PlanAt[]): PlanAt | undefined {
  const loaded = plans.find(({ p }) => p.id === line.loadedPlan);
  if (loaded && runs(line, loaded.p)) return loaded;
  return plans.findLast(({ p }) => runs(line, p)) ?? loaded;
}

const operations = {
  /** A plan whose arterial was deleted is kept, but shown nowhere. */
  qvPlanOrphan(plan: SavedPlan | null | undefined): boolean {
    if (!plan) return true;
    return !plan.__sharedRef && !!plan.lineId && !qv.lineById(plan.lineId);
  },

  /** The saved plans by arterial. A plan of no arterial stands by itself. */
  solmonGroupPlans(): Map<string, PlanGroup> {
    const groups = new Map<string, PlanGroup>();
    state.savedPlans.forEach((p, idx) => {
      if (qv.qvPlanOrphan(p)) return;
      const key = p.lineId || `__noline_${idx}`;
      const at = { idx, p };
      const group = groups.get(key);
      if (group) group.plans.push(at);
      else
        groups.set(key, { key, plans: [at], current: at, line: qv.lineById(p.lineId ?? ''), lineName: '' });
    });
    for (const group of groups.values()) {
      group.plans.sort((a, b) => timeOf(a.p) - timeOf(b.p));
      const { line, plans, key } = group;
      const newest = plans[plans.length - 1];
      group.current = (plans.length > 1 && line && planOf(line, plans)) || newest;
      group.lineName = line?.name || newest.p.name.replace(/ · 方案\d+$/, '') || `干线 ${key}`;
    }
    return groups;
  },
};
type PlanOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends PlanOperations {}
}

export function install(): void {
  define(operations);
}
