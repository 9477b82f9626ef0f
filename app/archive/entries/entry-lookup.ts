/** Entries by what others know of them: their id, or the junction that they stand for. */
import { groupBy } from '../../core/kit/groups.ts';
import { heedRecords } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { isSamePlace, type NamedPlace } from '../sync/same-junction.ts';

/** Entries that have become one with another, by the ids that they had, and the id of that one. */
export const joined = new Map<string | undefined, string>();

export const entryById = (id: string | undefined): ArchiveEntry | undefined =>
  state.spotLedger.find((entry) => entry.id === id) ??
  (joined.has(id) ? entryById(joined.get(id)) : undefined);

const nameOf = ({ name }: NamedPlace): string => (name ?? '').trim();

let named: Map<string, ArchiveEntry[]> | null = null;

/** The entries of a junction, for views that ask for many; those of others that bear its name elsewhere are left out. */
export function entriesOf(junction: NamedPlace): readonly ArchiveEntry[] {
  named ??= groupBy(state.spotLedger ?? [], nameOf);
  return (named.get(nameOf(junction)) ?? []).filter((entry) => isSamePlace(entry, junction));
}

export function install(): void {
  heedRecords(() => {
    named = null;
  });
}
