/** Deletions and renames: those that this machine has still to pass on, and those that the service has. */
import { define, expose, qv } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { putAway } from '../work/rename.ts';
import { isLogRow, qvIsRenameRow, qvIsTombRow, qvRenameRow, qvTombRow } from './account-rows.ts';
import { kept } from './kept.ts';
import {
  nameKey,
  namesIn,
  type PendingRename,
  qvServerDeletedIds,
  qvServerRenames,
  type Rename,
  renameAgain,
  renamed,
} from './records.ts';

/** When each deletion was registered. */
const deletions = kept<Record<string, number>>('quilvane_v2_explicit_del_v1', () => ({}));
const renames = kept<Record<string, PendingRename>>('quilvane_v2_rename_v1', () => ({}));

/** What deleted accounts were called whose work is still to be put away, and when they were deleted. */
const leaving = kept<Record<string, { names: string[]; at: number }>>('quilvane_v2_leaving', () => ({}));

/**
 * Puts the work of deleted accounts away, under names that no later account can have. Done again where it has failed.
 * `deleted`: the deletions that are being carried out; others still wait.
 */
export async function clearNames(deleted: readonly string[]): Promise<void> {
  for (const [id, { names, at }] of Object.entries(leaving.read())) {
    if (operations.qvExplicitDelHas(id) && !deleted.includes(id)) continue;
    await putAway(qv.qvCloudData.table('qv_data'), id, names, at);
    leaving.write(without(leaving.read(), id));
  }
}

/**
 * Of a service that is new to this machine nothing stands under the names that accounts have had here: there they may be
 * others'.
 */
export function forgetNames(): void {
  renames.write({});
  leaving.write({});
}

/** Deletions that the service has had once: if it loses them, machines that were away would bring the accounts back. */
const remembered = kept<{ ids: readonly string[] }>('quilvane_v2_purged', () => ({ ids: [] }));
export const rememberedDeletions = (): readonly string[] => remembered.read().ids;

/** As last read from the service, if only before the last start. */
let purged: ReadonlySet<string> | null = null;
let known: ReadonlyMap<string, Rename> = new Map();

export function purgedIds(): ReadonlySet<string> {
  purged ??= new Set(rememberedDeletions());
  return purged;
}

export function learn(deleted: ReadonlySet<string>, serverRenames: ReadonlyMap<string, Rename>): void {
  purged = deleted;
  known = serverRenames;
  if (rememberedDeletions().length !== deleted.size) remembered.write({ ids: [...deleted] });
}

export function learnDeleted(ids: readonly string[]): void {
  if (ids.length) learn(new Set([...purgedIds(), ...ids]), known);
}

function without<T>(record: Record<string, T>, id: string): Record<string, T> {
  const { [id]: _, ...others } = record;
  return others;
}

/** A deletion that somebody had no right to: the account stays, and its work with it. */
export function takeBackDeletion(id: string): void {
  operations.qvExplicitDelConsume(id);
  leaving.write(without(leaving.read(), id));
}

type Named = { id: string; username: string };
const applyRenames = <T extends Named>(list: readonly T[], extra?: ReadonlyMap<string, Rename>): T[] => {
  const map = operations.qvRenameMap(extra);
  return list.map((record) => renamed(record, map));
};

const operations = {
  qvIsTombRow,
  qvIsRenameRow,
  qvTombRow,
  qvRenameRow,
  qvServerDeletedIds,
  qvServerRenames,

  qvExplicitDelMark(id: string): void {
    const { users } = qv.state.__platform ?? { users: [] };
    const own = users.find((user) => user.id === id)?.username ?? '';
    const others = new Set(users.flatMap((user) => (user.id === id ? [] : [nameKey(user.username)])));
    // Two accounts may have had one name: then its work is the other's too.
    const names = [own, ...operations.qvFormerNames(id)].filter((name) => name && !others.has(nameKey(name)));
    if (names.length) leaving.write({ ...leaving.read(), [id]: { names, at: serviceTime() } });
    deletions.write({ ...deletions.read(), [id]: Date.now() });
  },
  qvExplicitDelHas(id: string): boolean {
    return Object.hasOwn(deletions.read(), id);
  },
  qvExplicitDelConsume(id: string): void {
    deletions.write(without(deletions.read(), id));
  },
  qvExplicitDelQueue(): string[] {
    return Object.keys(deletions.read()).filter((id) => id && !isLogRow({ id }));
  },
  /** Leaves out accounts that are to be deleted, and those of the given ids. */
  qvExplicitDelFilter<T extends Pick<UserAccount, 'id'>>(list: readonly T[], ids?: ReadonlySet<string>): T[] {
    const pending = deletions.read();
    return list.filter((user) => user && !Object.hasOwn(pending, user.id) && !ids?.has(user.id));
  },

  /** Called before the account is saved under its new name. */
  qvRenameMark(id: string, from: string, to: string): void {
    if (!id || !to.trim()) return;
    const pending = renames.read();
    const entry = renameAgain(pending[id], from, to, Date.now());
    renames.write(entry ? { ...pending, [id]: entry } : without(pending, id));
  },
  qvRenameConsume(id: string): void {
    renames.write(without(renames.read(), id));
  },
  qvRenameQueue(): string[] {
    return Object.entries(renames.read()).flatMap(([id, { to }]) => (to ? [id] : []));
  },
  qvRenameAll(): Record<string, PendingRename> {
    return renames.read();
  },
  /** Renamed accounts by their ids; what was renamed here counts most. */
  qvRenameMap(extra?: ReadonlyMap<string, Rename>): ReadonlyMap<string, Rename> {
    return new Map([...known, ...(extra ?? []), ...Object.entries(renames.read())]);
  },
  qvFormerNames(id: string): string[] {
    return namesIn(known.get(id), renames.read()[id]);
  },
  qvApplyRenames: applyRenames,
  qvRenameStableRows: applyRenames,
};
type PendingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PendingOperations {
    /** Accounts that are deleted for good, everywhere. */
    __qvPurgedIds: ReadonlySet<string>;
  }
}

export function install(): void {
  define(operations);
  expose('__qvPurgedIds', purgedIds);
}
