/** Entries that the user may change, and what takes the place of those that they may not. */
import { localDateTime } from '../../core/kit/local-time.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionKey } from '../../core/model/identity.ts';
import { page } from '../../core/work/page.ts';
import { isSeedEntry, seedHash } from '../../core/work/seed-rules.ts';
import { state } from '../../core/work/state.ts';
import { movePick } from '../list/list-state.ts';
import { leaveNamesakes } from '../sync/catch-up.ts';
import { isSameJunction, type NamedPlace } from '../sync/same-junction.ts';
import { joined } from './entry-lookup.ts';

/** Entries of other users are read-only copies. */
export const isForeign = (entry: ArchiveEntry): boolean => !!entry.__sharedRef || qv.qvArchReadOnly(entry);

/** An id that none of the others has, which takes its place among them. */
export function newEntryId(taken: Set<string>): string {
  let id: string;
  do id = `SL${Date.now()}${Math.floor(Math.random() * 1_000_000)}`;
  while (taken.has(id));
  taken.add(id);
  return id;
}

const FILED = 'SLA';
/** Whether an entry was made of an arterial's junction. */
export const isFiledId = (id: string): boolean => id.startsWith(FILED);

/** Grows along an arterial, by when its junctions were added or by where they lie: entries come by their ids. */
function orderOf(key: string): string {
  const lng = /,(-?[\d.]+)$/.exec(key)?.[1];
  const order = lng ? Math.round((Number(lng) + 180) * 1e7) : Number.parseInt(key.slice(0, 8), 36);
  return String(order || 0).padStart(13, '0');
}

/**
 * For a junction of an arterial that gets its entry: the same on all computers of an account, which may each file it by
 * themselves.
 */
export function filedId(junction: NamedPlace, taken: Set<string>): string {
  const places = state.lines.flatMap(({ id, intersections }) => {
    const it = intersections.find((own) => isSameJunction(own, junction));
    return it ? { line: id, key: junctionKey(it) } : [];
  });
  const [place] = places.sort((a, b) => (a.line < b.line ? -1 : 1));
  if (!place) return newEntryId(taken);
  const parts = [qv.qvCurrentUser()?.id, place.line, place.key];
  const id = [FILED, orderOf(place.key), seedHash(parts.join()), seedHash(parts.toReversed().join())].join(
    '',
  );
  return taken.has(id) ? newEntryId(taken) : id;
}

/** Whatever the user has open of an entry goes on with the one that takes its place. */
export function followEntry(from: ArchiveEntry, to: ArchiveEntry): void {
  movePick(from.id, to.id);
  if (page.__qvOptFromLedgerId === from.id)
    [page.__qvOptFromLedgerId, page.__qvOptFromLedgerName] = [to.id, to.name];
  if (state.spot?.__entry === from.id) state.spot.__entry = to.id;
}

/** The same where two entries become one. Dialogs of the one that goes, and what is typed there, go on with the other. */
export function joinEntry(from: ArchiveEntry, to: ArchiveEntry): void {
  joined.set(from.id, to.id);
  // It may have gone to the other before, and have been filed anew.
  joined.delete(to.id);
  followEntry(from, to);
  qv.archWizGoOn(from.id, to.id);
}

export const idsOf = (entries: readonly ArchiveEntry[]): Set<string> => new Set(entries.map(({ id }) => id));

/**
 * For a copy of somebody else's entry. One that a workspace begins with keeps its id: else the user's next computer, which
 * begins with it as well, has both.
 */
export function copyId(entry: ArchiveEntry): string {
  const id = entry.__srcId ?? entry.id;
  const taken = idsOf(state.spotLedger.filter((other) => other !== entry));
  return isSeedEntry(id) && !taken.has(id) ? id : newEntryId(taken);
}

/** The entry itself or, if it is somebody else's, what the user's own copy of it holds. */
export function asOwn(entry: ArchiveEntry): ArchiveEntry {
  if (!isForeign(entry)) return entry;
  const { __sharedRef, __srcPk, __srcOwner, __srcName, __srcLabel, __srcId, ...rest } = entry;
  const { __shared, __shareBy, __shareAt, __creator, __copyOf, ...fields } = rest;
  const own = structuredClone(fields);
  leaveNamesakes(own);
  return own;
}

/** The entry itself or, if it is somebody else's, a copy of the user's own in its place. */
export function ownEntry(entry: ArchiveEntry): ArchiveEntry {
  const at = state.spotLedger.indexOf(entry);
  if (at < 0 || !isForeign(entry)) return entry;
  const own = { ...asOwn(entry), id: copyId(entry) };
  if (!isSeedEntry(own.id)) own.createdAt = localDateTime();
  state.spotLedger[at] = own;
  followEntry(entry, own);
  return own;
}

/** Notes that the user has moved or renamed an entry: one that a workspace begins with is his own work from then on. */
export function noteEdit(entry: ArchiveEntry): void {
  entry.createdAt ||= entry.savedAt || localDateTime();
}

/** Notes that an entry has just been saved; when it was made is not forgotten. */
export function noteSave(entry: ArchiveEntry): void {
  noteEdit(entry);
  entry.savedAt = localDateTime();
}
