/**
 * What the dialog 档案配时 has changed of its entry. Each edit is in the entry at once, so that a crash loses none;
 * taking them back leaves alone what has reached the entry from elsewhere meanwhile.
 */

import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { follow } from '../../core/model/follow.ts';
import { periodKey } from '../../core/model/identity.ts';
import { same } from '../../core/model/same.ts';

type Held = Pick<ArchiveEntry, 'periods' | 'periodFlow' | 'plan'> & {
  /** The periods' plans by their ids: arterials issue others beside them. */
  plans?: Record<string, TimingScheme>;
};

/** The entry without the dialog's edits, and as they left it. */
let before: Held = {};
let after: Held = {};

const held = ({ periods, periodFlow, plan, schemes = [] }: ArchiveEntry): Held => {
  const plans = Object.fromEntries(schemes.filter((s) => s.fromPeriod && s.id).map((s) => [s.id, s]));
  return structuredClone({ periods, periodFlow, plan, plans });
};

export function beginEdits(entry: ArchiveEntry): void {
  before = held(entry);
  after = before;
}

/** What the entry holds now is the dialog's work. False when nothing has changed. */
export function noteEdit(entry: ArchiveEntry): boolean {
  const now = held(entry);
  const changed = !same(now, after);
  after = now;
  return changed;
}

/** Without the periods of these keys. */
const without = (day: Held, keys: ReadonlySet<string>): Held => ({
  ...day,
  periods: day.periods?.filter((period) => !keys.has(periodKey(period))),
});

/** The names that the dialog has given to periods, with those from before. */
function formerNames(): Map<string, string> {
  const names = new Map(before.periods?.map((period) => [periodKey(period), period.name]));
  const given = (after.periods ?? []).map((p) => [p.name, names.get(periodKey(p)) ?? p.name] as const);
  return new Map(given.filter(([name, former]) => name !== former));
}

/** The same with other names for periods: their flows and plans go by these. */
function renamed({ periods, periodFlow, plans, ...day }: Held, names: ReadonlyMap<string, string>): Held {
  const named = <T extends { name?: string }>(record: T): T =>
    names.has(record.name ?? '') ? { ...record, name: names.get(record.name ?? '') } : record;
  const entries = <T>(record: Record<string, T> = {}) => Object.entries(record);
  return {
    ...day,
    periods: periods?.map(named),
    periodFlow:
      periodFlow &&
      Object.fromEntries(entries(periodFlow).map(([name, own]) => [names.get(name) ?? name, own])),
    plans: Object.fromEntries(entries(plans).map(([id, plan]) => [id, named(plan)])),
  };
}

/** What the entry holds now beyond the dialog's edits has come from elsewhere, and stays. */
export function noteOthers(entry: ArchiveEntry): void {
  const now = held(entry);
  const [known, present] = [after, now].map(({ periods }) => new Set(periods?.map(periodKey)));
  const gone = new Set([...known].filter((key) => !present.has(key)));
  const come = new Set([...present].filter((key) => !known.has(key)));
  const names = formerNames();
  const [from, to] = [without(after, gone), without(now, come)].map((day) => renamed(day, names));
  before = follow(without(before, gone), from, to);
  before.periods?.push(...structuredClone(now.periods ?? []).filter((period) => come.has(periodKey(period))));
  after = now;
}

export const hasEdits = (): boolean => !same(before, after);

export function takeBack(entry: ArchiveEntry): void {
  noteOthers(entry);
  const { plans, ...rest } = structuredClone(before);
  Object.assign(entry, rest);
  if (entry.schemes) entry.schemes = entry.schemes.map((s) => plans?.[s.id ?? ''] ?? s);
  after = before;
}
