/**
 * Brings together two versions of a record that were edited on two machines since both had the same one: what was changed
 * on one side only stays changed, and where both have changed something, one side counts. Pure.
 */
import { localMs } from '../../core/kit/local-time.ts';
import { alike } from '../../core/model/same.ts';

export type Loose = Record<string, unknown>;

/** What comes of the changes that were made here. */
export interface Outcome {
  /** Some of them stay: the record is no longer what the other side holds. */
  kept: boolean;
  /** Some of them are lost to the other side's. */
  gaveWay: boolean;
}

export interface Sides<T> {
  /** What both had last. */
  base: T;
  mine: T;
  theirs: T;
  /** Whose value counts where both have changed it. */
  prefers: 'mine' | 'theirs';
  /** Of an arterial: who has optimised it last, whatever was edited since. */
  solved?: 'mine' | 'theirs';
  outcome: Outcome;
}

/** The same sides, of a part of their records. */
export const within = <T, P>(
  sides: Sides<T>,
  part: (record: T, side: 'base' | 'mine' | 'theirs') => P,
): Sides<P> => ({
  ...sides,
  base: part(sides.base, 'base'),
  mine: part(sides.mine, 'mine'),
  theirs: part(sides.theirs, 'theirs'),
});

/** Which side has changed these. */
export const changedIn = <T>({ base, mine, theirs }: Sides<T>): { mine: boolean; theirs: boolean } => ({
  mine: !alike(mine, base),
  theirs: !alike(theirs, base),
});

/** Whose value counts. */
export function sideOf<T>(sides: Sides<T>): 'mine' | 'theirs' {
  const { mine, theirs, prefers, outcome } = sides;
  const changed = changedIn(sides);
  if (!changed.mine || alike(mine, theirs)) return 'theirs';
  if (changed.theirs && prefers === 'theirs') {
    outcome.gaveWay = true;
    return 'theirs';
  }
  outcome.kept = true;
  return 'mine';
}

export const chosen = <T>(sides: Sides<T>): T => sides[sideOf(sides)];

/**
 * The same sides, where the later of two times decides. Records that one act has changed together are merged one by one,
 * and each may have been edited since: what only fits the others must come from the same act everywhere.
 */
export function byTime<T>(sides: Sides<T>, timeOf: (record: T) => string | null | undefined): Sides<T> {
  const [mine, theirs] = [sides.mine, sides.theirs].map((record) => localMs(timeOf(record)));
  return mine === theirs ? sides : { ...sides, prefers: mine > theirs ? 'mine' : 'theirs' };
}

/** What the program works out from the rest: it goes with whoever has it anew, and never counts as an edit. */
const followed = <T>(sides: Sides<T>): T => chosen({ ...sides, outcome: { kept: false, gaveWay: false } });

export function pick(record: object, names: readonly string[]): Loose {
  const all = record as Loose;
  return Object.fromEntries(names.filter((name) => all[name] !== undefined).map((name) => [name, all[name]]));
}

/** Gives a record these fields of another, and none of its own in their place. */
export function take(to: object, from: object, names: readonly string[]): void {
  for (const name of names) delete (to as Loose)[name];
  Object.assign(to, pick(from, names));
}

/** Gives a record what the program works out of the rest. */
export function takeFollowed<T extends object>(
  to: T,
  sides: Sides<T>,
  ...groups: (readonly string[])[]
): void {
  for (const names of groups) take(to, followed(within(sides, (record) => pick(record, names))), names);
}

/**
 * A record of both sides' fields. Those that stand `together` come from one side; `apart` are left to the caller, and come
 * as the others have them.
 */
export function mergeFields<T extends object>(
  sides: Sides<T>,
  {
    together = [],
    apart = [],
  }: { together?: readonly (readonly string[])[]; apart?: readonly string[] } = {},
): T {
  const all = [sides.base, sides.mine, sides.theirs].flatMap(Object.keys);
  const grouped = new Set([...together.flat(), ...apart]);
  const single = [...new Set(all)].filter((name) => !grouped.has(name)).map((name) => [name]);
  const merged = { ...sides.theirs };
  for (const names of [...together, ...single])
    if (sideOf(within(sides, (record) => pick(record, names))) === 'mine') take(merged, sides.mine, names);
  return merged;
}
