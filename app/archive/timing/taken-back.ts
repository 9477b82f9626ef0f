/**
 * What the dialog 档案配时 has changed of its entry. Each edit is in the entry at once, so that a crash loses none;
 * taking them back leaves alone what has reached the entry from elsewhere meanwhile.
 */

import type {
  ArchiveEntry,
  ArchivePeriod,
  PeriodFlow,
  TimingScheme,
  TypedTraffic,
} from '../../core/model/archive.ts';
import { follow } from '../../core/model/follow.ts';
import { periodKey } from '../../core/model/identity.ts';
import { alike } from '../../core/model/same.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { archManualScheme } from '../schemes/running.ts';
import { takeApproaches } from '../sync/design-arrival.ts';

/** Periods, their flows and their plans come and go elsewhere, and get other names: each by what it is known by. */
interface Held {
  periods: Record<string, ArchivePeriod>;
  flows: Record<string, PeriodFlow>;
  /** By their ids: arterials issue others beside them. They bear the key of their period. */
  plans: Record<string, TimingScheme>;
  plan?: SpotDesign;
  typedLast?: TypedTraffic;
}

/** The entry without the dialog's edits, and as they left it. */
let before: Held = { periods: {}, flows: {}, plans: {} };
let after = before;

/** No name is like it, and no number, which would come first. */
const keyOf = (period: ArchivePeriod): string => `\n${periodKey(period)}`;

function held({ periods = [], periodFlow = {}, plan, schemes = [], typedLast }: ArchiveEntry): Held {
  const keys = new Map(periods.map((period) => [period.name, keyOf(period)]));
  const known = (name = ''): string => keys.get(name) ?? name;
  const plans = schemes.filter((s) => s.fromPeriod && s.id);
  return structuredClone({
    periods: Object.fromEntries(periods.map((period) => [keyOf(period), period])),
    flows: Object.fromEntries(Object.entries(periodFlow).map(([name, flows]) => [known(name), flows])),
    plans: Object.fromEntries(plans.map((s) => [s.id, { ...s, name: known(s.name) }])),
    plan,
    typedLast,
  });
}

export function beginEdits(entry: ArchiveEntry): void {
  before = held(entry);
  after = before;
}

/** What the entry holds now is the dialog's work. */
export function noteEdit(entry: ArchiveEntry): void {
  after = held(entry);
}

/** Takes the dialog's edits out of what its entry holds now, but for what has changed since. */
function withoutEdits(now: Held): Held {
  const next = { ...follow(now, after, before) };
  next.typedLast = alike(now.typedLast, after.typedLast) ? before.typedLast : now.typedLast;
  // A design that nobody has drawn yet may have no approaches.
  if (now.plan?.arms && after.plan?.arms && before.plan?.arms) {
    const { arms, carms } = now.plan;
    next.plan = { ...next.plan!, arms: { ...arms }, ...(carms && { carms }) };
    takeApproaches(next.plan, after.plan, before.plan);
  }
  // What it has deleted comes back to its place.
  const keys = Object.keys({ ...before.periods, ...next.periods }).filter((key) => next.periods[key]);
  next.periods = Object.fromEntries(keys.map((key) => [key, next.periods[key]]));
  // So does its plan, which another window may have taken out of the entry by now.
  const isBack = ({ name = '' }: TimingScheme): boolean => !after.periods[name] && !!next.periods[name];
  const plansBack = Object.entries(before.plans).filter(([id, own]) => !next.plans[id] && isBack(own));
  next.plans = { ...next.plans, ...Object.fromEntries(plansBack) };
  return next;
}

/** What the entry holds now beyond the dialog's edits has come from elsewhere, and stays. */
export function noteOthers(entry: ArchiveEntry): void {
  const now = held(entry);
  before = withoutEdits(now);
  after = now;
}

export const hasEdits = (): boolean => !alike(before, after);
/** Whether there is other traffic now. A period that was deleted leaves none. */
export const hasTyped = (): boolean =>
  Object.entries(after.flows).some(([key, flows]) => !alike(flows, before.flows[key] ?? {}));

export function takeBack(entry: ArchiveEntry): void {
  noteOthers(entry);
  const { periods, flows, plans, plan, typedLast } = structuredClone(before);
  // Whoever has saved the entry elsewhere has given a plan to a period that is taken back: both go.
  const nameOf = (key = ''): string | undefined => (key.startsWith('\n') ? periods[key]?.name : key);
  entry.periods = Object.values(periods);
  if (plan) entry.plan = plan;
  entry.typedLast = typedLast;
  if (entry.periodFlow) {
    const named = Object.entries(flows).map(([key, own]) => [nameOf(key), own] as const);
    entry.periodFlow = Object.fromEntries(named.filter(([name]) => name !== undefined));
  }
  const present = new Set(entry.schemes?.map(({ id }) => id));
  const gone = Object.values(plans).filter(({ id }) => !present.has(id));
  entry.schemes = entry.schemes?.concat(gone).flatMap((s) => {
    const own = plans[s.id ?? ''];
    const name = nameOf(own?.name);
    return !own ? s : name === undefined ? [] : { ...own, name };
  });
  if (!archManualScheme(entry)) delete entry.manualScheme;
  after = before;
}
