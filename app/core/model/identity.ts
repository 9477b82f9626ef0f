/**
 * Records of a list that people rename and move: on other machines, in other windows and in saved plans they are known by
 * their `id`. One that has none is known by what it is called, and for a junction also by where it lies; it gets that as
 * its id when it would lose it, so that all who have it know it again.
 */
import type { ArchivePeriod } from './archive.ts';
import type { Intersection } from './line.ts';

/** For a record that somebody adds: nothing has been known by it. */
export const freshId = (): string =>
  Date.now().toString(36) + Math.random().toString(36).slice(2, 8).padEnd(6, '0');

type Known = { id?: string };
export type JunctionLike = Pick<Intersection, 'id' | 'name' | 'lat' | 'lng'>;
type PeriodLike = Pick<ArchivePeriod, 'id' | 'name' | 'days' | 'startDate' | 'endDate' | 'start' | 'end'>;

/** Among the junctions of its arterial or plan. */
export const junctionKey = ({ id, name, lat, lng }: JunctionLike): string => id ?? `${name} ${lat},${lng}`;
/** Among the periods of its entry. */
export const periodKey = ({ id, name }: Pick<PeriodLike, 'id' | 'name'>): string => id ?? name;

/** Lets others know a record by a key. It needs no id while its name and place say the same. */
export function setKey<T extends Known>(record: T, keyOf: (record: T) => string, key: string): void {
  if (keyOf({ ...record, id: undefined }) === key) delete record.id;
  else record.id = key;
}

/** Changes what a record is called, or where it lies. It stays known as before. */
export function keepKey<T extends Known>(record: T, keyOf: (record: T) => string, change: () => void): void {
  const key = keyOf(record);
  change();
  setKey(record, keyOf, key);
}

/** The records of a list by their keys, but for those that share one. */
function byKey<T>(list: readonly T[], keyOf: (record: T) => string): Map<string, T> {
  const found = new Map<string, T>();
  const shared = new Set<string>();
  for (const record of list) {
    const key = keyOf(record);
    if (found.has(key)) shared.add(key);
    found.set(key, record);
  }
  for (const key of shared) found.delete(key);
  return found;
}

/**
 * What the records of a list are in another one: those of the same keys, and of the others the first that is left for which
 * `isOne` holds, the surest way to tell coming first.
 */
function found<T>(
  list: readonly T[],
  others: readonly T[],
  keyOf: (record: T) => string,
  ways: readonly ((a: T, b: T) => boolean)[],
): Map<T, T> {
  const known = byKey(others, keyOf);
  const pairs = new Map<T, T>();
  for (const [key, record] of byKey(list, keyOf)) if (known.has(key)) pairs.set(record, known.get(key)!);
  const left = new Set(others);
  for (const other of pairs.values()) left.delete(other);
  for (const isOne of ways)
    for (const record of list) {
      const other = pairs.has(record) ? undefined : [...left].find((one) => isOne(record, one));
      if (!other) continue;
      pairs.set(record, other);
      left.delete(other);
    }
  return pairs;
}

/** Many people add 路口6 or 新时段: known by other ids, two of one name are two. */
const isNamed = (a: Known & { name: string }, b: Known & { name: string }): boolean =>
  a.name === b.name && !(a.id && b.id && a.id !== b.id);

const isThere = (a: JunctionLike, b: JunctionLike): boolean => a.lat === b.lat && a.lng === b.lng;

/** Many junctions lie where the program has put them, and many arterials count theirs. */
export const junctionsIn = <T extends JunctionLike & Pick<Intersection, 'unplaced'>>(
  others: readonly T[],
  list: readonly T[],
): Map<T, T> =>
  found(list, others, junctionKey, [
    (a, b) => a.name === b.name && isThere(a, b),
    (a, b) => !!a.name && isNamed(a, b),
    // On one spot, but known by other ids, they are two.
    (a, b) => !(a.id && b.id) && !b.unplaced && Number.isFinite(b.lat) && isThere(a, b),
  ]);

const isThen = (a: PeriodLike, b: PeriodLike): boolean =>
  (['days', 'startDate', 'endDate', 'start', 'end'] as const).every((field) => a[field] === b[field]);

export const periodsIn = <T extends PeriodLike>(others: readonly T[], list: readonly T[]): Map<T, T> =>
  found(list, others, periodKey, [(a, b) => a.name === b.name && isThen(a, b), isNamed]);
