/** Entries by what others know of them: their id, or the junction that they stand for. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { isSameJunction, type NamedPlace, placedFirst } from '../sync/same-junction.ts';
import { entriesNamed } from './entries-named.ts';

/** Entries that have become one with another, by the ids that they had, and the id of that one. */
export const joined = new Map<string | undefined, string>();

export const entryById = (id: string | undefined): ArchiveEntry | undefined =>
  state.spotLedger.find((entry) => entry.id === id) ??
  (joined.has(id) ? entryById(joined.get(id)) : undefined);

/** The entries of a junction, for views that ask for many; those of others that bear its name elsewhere are left out. */
export const entriesOf = (junction: NamedPlace): readonly ArchiveEntry[] =>
  placedFirst(entriesNamed((junction.name ?? '').trim()).filter((entry) => isSameJunction(entry, junction)));
