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

export type JunctionLike = Pick<Intersection, 'id' | 'name' | 'lat' | 'lng'>;

/** Among the junctions of its arterial or plan. */
export const junctionKey = ({ id, name, lat, lng }: JunctionLike): string => id ?? `${name} ${lat},${lng}`;
/** Among the periods of its entry. */
export const periodKey = ({ id, name }: Pick<ArchivePeriod, 'id' | 'name'>): string => id ?? name;

/** Changes what a record is called, or where it lies. It stays known by its key. */
export function keepKey<T extends { id?: string }>(
  record: T,
  keyOf: (record: T) => string,
  change: () => void,
): void {
  const key = keyOf(record);
  change();
  if (keyOf({ ...record, id: undefined }) === key) delete record.id;
  else record.id = key;
}
