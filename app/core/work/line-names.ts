/** Names of lines are unique across the work state, those of plans within their line. */
import { define, qv } from '../kit/registry.ts';
import type { Line, SavedPlan } from '../model/line.ts';
import { state } from './state.ts';

/** A name as it is compared: runs of white space count as one blank. */
export const normalName = (name: unknown): string =>
  String(name ?? '')
    .replace(/\s+/g, ' ')
    .trim();

function firstFree(
  from: number,
  to: number,
  make: (n: number) => string,
  taken: (name: string) => boolean,
): string {
  for (let n = from; n < to; n++) if (!taken(make(n))) return make(n);
  return make(Math.max(from, to));
}

/** A free name made from a taken one: 干线7 becomes 干线8, 主干道 becomes 主干道（2）. */
function otherName(name: string, taken: (name: string) => boolean): string {
  // A number too long to be held exactly does not count up.
  const numbered = /^(.*\D)?(\d{1,15})$/.exec(name);
  return numbered
    ? firstFree(Number(numbered[2]) + 1, 10000, (n) => `${numbered[1] ?? ''}${n}`, taken)
    : firstFree(2, 99, (n) => `${name}（${n}）`, taken);
}

const operations = {
  qvLineNameUsed(exceptId?: string): Set<string> {
    const names = state.lines.filter((line) => line.id !== exceptId).map((line) => normalName(line.name));
    return new Set(names.filter(Boolean));
  },

  /** The name `base` if it is free, else another one made from it. */
  qvLineUniqueName(base: string, exceptId?: string, avoid?: string): string {
    const name = normalName(base) || '干线';
    const used = qv.qvLineNameUsed(exceptId);
    const taken = (candidate: string) => candidate === avoid || used.has(candidate);
    return taken(name) ? otherName(name, taken) : name;
  },

  qvLineNextName(): string {
    const used = qv.qvLineNameUsed();
    return firstFree(
      1,
      9999,
      (n) => `干线${n}`,
      (name) => used.has(name),
    );
  },

  /** Gives lines of the same name different ones, the first keeps its own; tells how many it renamed. */
  qvDedupeLineNames(): number {
    const seen = new Map<string, Line>();
    const changes: string[] = [];
    for (const line of state.lines) {
      let name = normalName(line.name) || '干线';
      const bearer = seen.get(name);
      if (bearer) {
        const from = name;
        const before = line.name;
        name = qv.qvLineUniqueName(from, line.id);
        line.name = name;
        qv.qvLineRenameFixPlanNames(line.id, from, name);
        qv.qvLineRenameOwnRefs(line, before, bearer);
        changes.push(`${from} → ${name}`);
      }
      seen.set(name, line);
    }
    if (changes.length) {
      qv.qvAudit('干线', '名称去重', `同名干线自动改为唯一名称：${changes.join('；')}`);
    }
    return changes.length;
  },

  /** The same for the plans of each line, in one order on all machines: saving replaces a plan by its name. */
  qvDedupePlanNames(): void {
    const plans = state.savedPlans.filter((plan) => !plan.__sharedRef);
    const keyOf = ({ lineId }: SavedPlan, name: string): string => `${lineId} ${name}`;
    const used = new Set(plans.map((plan) => keyOf(plan, plan.name)));
    const seen = new Set<string>();
    for (const plan of plans.toSorted((a, b) => a.id - b.id)) {
      if (seen.has(keyOf(plan, plan.name)))
        plan.name = otherName(plan.name, (name) => used.has(keyOf(plan, name)));
      for (const names of [used, seen]) names.add(keyOf(plan, plan.name));
    }
  },
};
type LineNameOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends LineNameOperations {}
}

export function install(): void {
  define(operations);
}
