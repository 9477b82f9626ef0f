/** The records of the work state as the objects that are synchronised: their keys, marks and documents. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { type ListName, recordText } from '../../core/work/parts.ts';
import { seedHash } from '../../core/work/seed-rules.ts';

type Loose = Record<string, unknown>;

export const LIST_OF: Record<string, ListName> = { line: 'lines', plan: 'savedPlans', point: 'spotLedger' };

/** An object's kind, and its key within that. */
export function splitKey(key: string): [kind: string, name: string] {
  const cut = key.indexOf('|');
  return [key.slice(0, cut), key.slice(cut + 1)];
}

/** Only letters and digits, of whatever date format. */
const plain = (value: unknown): string => String(value).replace(/[^A-Za-z0-9_\u4e00-\u9fa5]/g, '');

/** Gives every plan a key that it keeps; two of one line may have been saved in the same second. Tells whether any was new. */
export function keyPlans(plans: readonly SavedPlan[]): boolean {
  const used = new Set<string>();
  const unkeyed: [SavedPlan, number][] = [];
  plans.forEach((plan, i) => {
    if (plan.__sharedRef) return;
    if (plan.__k && !used.has(plan.__k)) used.add(plan.__k);
    else unkeyed.push([plan, i]);
  });
  for (const [plan, i] of unkeyed) {
    const at = plan.savedAt || (plan as { at?: unknown }).at || i;
    const key = `pl_${plan.lineId || 'x'}_${plain(at)}`;
    let free = key;
    for (let n = 2; used.has(free); n++) free = `${key}_${n}`;
    plan.__k = free;
    used.add(free);
  }
  return unkeyed.length > 0;
}

interface Records {
  lines: readonly Line[];
  savedPlans: readonly SavedPlan[];
  spotLedger: readonly ArchiveEntry[];
}

/** The account's own objects by their keys; plans must have theirs. */
export function objectsOf({ lines, savedPlans, spotLedger }: Records): Map<string, object> {
  const objects = new Map<string, object>();
  for (const line of lines) {
    const { __shared, __sharedRef } = line as unknown as Loose;
    if (line.id && !__shared && !__sharedRef) objects.set(`line|${line.id}`, line);
  }
  for (const plan of savedPlans) if (!plan.__sharedRef) objects.set(`plan|${plan.__k}`, plan);
  spotLedger.forEach((entry, i) => {
    if (!entry.__sharedRef) objects.set(`point|${entry.id || `pt_${entry.name || i}`}`, entry);
  });
  return objects;
}

/** What the program adds to a line by itself when somebody first looks at it. That is no edit. */
const ADDED =
  /,"(greenTime":[\d.]+|__(?:autoOrdered|nameTried)":true|schedule":{"start":"00:00","end":"23:59","mode":"daily","dates":\[],"autoLedger":true,"allDay":false})/g;

/** An arterial that was solved once more tells its junctions when, also where it gives them the same timing. */
const SOLVED_AT = /("linePhases":{(?:"(?:offset|base|savedAt)":[^,]*,)*)"solutionAt":"[^"]*"/g;

/** Tells one state of an object from the next. */
export function markOf(object: object): string {
  const { history } = object as { history?: unknown };
  // A plan that was only seen again is the same.
  const plans = Array.isArray(history) ? history.map((plan) => plan?.id) : [];
  const text = recordText(object).replace(ADDED, '').replace(SOLVED_AT, '$1') + plans.join();
  return `${Number(seedHash(text)).toString(36)}.${text.length.toString(36)}`;
}
