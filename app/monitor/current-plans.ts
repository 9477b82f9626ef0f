/** Which saved plan an arterial runs by. */
import { define, qv } from '../core/kit/registry.ts';
import type { Line, SavedPlan } from '../core/model/line.ts';
import { state } from '../core/work/state.ts';

interface PlanAt {
  /** Index among the saved plans. */
  idx: number;
  p: SavedPlan;
}
export interface PlanGroup {
  key: string;
  /** From the oldest to the latest. */
  plans: PlanAt[];
  latest: PlanAt;
  line: Line | null;
  lineName: string;
}

const timeOf = ({ id, savedAt }: SavedPlan): number => Number(id) || Date.parse(savedAt) || 0;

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
      else groups.set(key, { key, plans: [at], latest: at, line: qv.lineById(p.lineId ?? ''), lineName: '' });
    });
    for (const group of groups.values()) {
      group.plans.sort((a, b) => timeOf(a.p) - timeOf(b.p));
      group.latest = group.plans[group.plans.length - 1];
      const { line, latest, key } = group;
      group.lineName = line?.name || latest.p.name.replace(/ · 方案\d+$/, '') || `干线 ${key}`;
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
