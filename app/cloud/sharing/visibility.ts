/** Which archive entries the signed-in user sees, and which of them are somebody else's. Changes nothing. */
import { newEntryId } from '../../archive/entries/own-entries.ts';
import { JunctionSet } from '../../archive/sync/same-junction.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { adminKeys } from '../admin-keys.ts';
import type { DataRow } from '../tables.ts';
import { renamedDocument } from '../work/rows.ts';
import { workHere } from '../work/work-here.ts';
import {
  type CreatorGroup,
  type CreatorGroups,
  type CreatorLookup,
  groupRows,
  isStrictlyShared,
  qvArchDoc,
  qvArchNorm,
  seenByRole,
} from './creators.ts';
import { peopleNow } from './people.ts';

/** Rows and entries that the user doesn't want to see any more; until the page is loaded anew. */
export const hidden = { rows: new Set<string>(), entries: new Set<string>() };
let hiddenBy = '';

/** What one account doesn't want to see is no matter of the next one. */
export function hideFor(account = hiddenBy): void {
  if (account !== hiddenBy) for (const list of Object.values(hidden)) list.clear();
  hiddenBy = account;
}

/** What tells where a copy comes from. */
const SOURCE_MARKS = ['__sharedRef', '__srcPk', '__srcOwner', '__srcName', '__srcLabel', '__srcId'] as const;
/** That, and what tells of sharing. */
export const MARKS = [...SOURCE_MARKS, '__shared', '__shareBy', '__shareAt'] as const;

export const labelOf = (isAdmin: boolean): '示范' | '共享' => (isAdmin ? '示范' : '共享');

const rowsNow = (): readonly DataRow[] => qv.qvDataSync.rows();

/** Each group is made once, until one of its rows changes. */
const groups = new WeakMap<readonly DataRow[], CreatorGroup>();
const groupOf = (id: string): CreatorGroup | undefined => {
  const rows = qv.qvEntryRows(id);
  const group = groups.get(rows) ?? groupRows(rows).get(id);
  if (group) groups.set(rows, group);
  return group;
};
export const groupsNow = (): CreatorLookup => ({ get: groupOf });

/** The account that an entry names as the one that made it, if any. */
const namedCreator = ({ __sharedRef, __srcOwner, __srcPk, __creator }: ArchiveEntry): string =>
  qvArchNorm(__sharedRef ? __srcOwner || __srcPk || '#tpl' : __srcOwner || __creator);

/** Accounts by all names that they have had. One that has gone to another account is that one's. */
function accountsByName(): ReadonlyMap<string, string> {
  const users = state.__platform?.users ?? [];
  const former = users.flatMap(({ id }) => qv.qvFormerNames(id).map((username) => ({ id, username })));
  return new Map([...former, ...users].map(({ id, username }) => [qvArchNorm(username), id]));
}

const operations = {
  qvArchNorm,
  qvArchDoc,

  qvArchGroups(): CreatorGroups {
    return groupRows(rowsNow());
  },
  qvArchGroup(id: string): CreatorGroup | null {
    return groupsNow().get(id) ?? null;
  },

  /**
   * Empty for a guest. Whoever has just been renamed has the former key until the marks on the work here bear the new
   * one: otherwise his own entries would be another's meanwhile.
   */
  qvArchSelfKey(): string {
    const owner = qv.qvDataSync.owner();
    const { owner: worker } = workHere.ledger;
    return (owner?.id === worker?.id && worker?.key) || owner?.key || '';
  },

  /**
   * The key of the account that made an entry; empty while that can't be told. What an account holds itself is its own
   * unless it bears another's name: everybody may work on in the city that a workspace begins with.
   */
  qvArchCreatorKey(entry: ArchiveEntry): string {
    return namedCreator(entry) || operations.qvArchSelfKey();
  },

  /**
   * What the archive of a file gives the user who opens it: it is his own, whoever wrote the file, and what the writer saw
   * of the user's stays shared where it was. What other colleagues shared with the writer comes from the service, unless
   * they have no accounts here.
   */
  qvArchTakeOver(entries: readonly ArchiveEntry[]): ArchiveEntry[] {
    const accounts = accountsByName();
    const accountOf = (entry: ArchiveEntry): string | undefined => accounts.get(namedCreator(entry));
    const user = qv.qvDataSync.owner()?.id ?? '';
    const sharedBy = (account?: string): ArchiveEntry[] =>
      entries.filter((entry) => entry.__sharedRef && accountOf(entry) === account);
    const written = entries.filter((entry) => !entry.__sharedRef);
    const ids = new Set<string>();
    const taken: ArchiveEntry[] = [];
    // The user's own come first: they keep their ids, by which his other computers know them, and the examples that the
    // writer has of the same junctions give way.
    for (const some of [sharedBy(user), written, sharedBy()]) {
      const known = new JunctionSet(taken);
      for (const entry of some.filter((one) => !known.find(one))) {
        const id = entry.__sharedRef ? entry.__srcId : entry.id;
        entry.id = id && !ids.has(id) ? id : newEntryId(ids);
        ids.add(entry.id);
        const creator = namedCreator(entry);
        const isUsers = !creator || accountOf(entry) === user;
        // The account may have been renamed since.
        if (isUsers) Object.assign(entry, renamedDocument(entry, creator, operations.qvArchSelfKey()));
        for (const name of isUsers ? SOURCE_MARKS : [...MARKS, '__creator' as const]) delete entry[name];
        taken.push(entry);
      }
    }
    return taken;
  },

  /** Whose entry it is, in words. */
  qvArchSource(entry: ArchiveEntry): { label: string; name: string } {
    const { __srcLabel, __srcName } = entry;
    if (__srcLabel && __srcName) return { label: __srcLabel, name: __srcName };
    const owner = operations.qvArchCreatorKey(entry);
    const people = peopleNow();
    return { label: labelOf(people.isAdmin(owner)), name: people.nameOf({ owner, owner_name: '' }) };
  },

  qvArchIsMine(entry: ArchiveEntry): boolean {
    const self = operations.qvArchSelfKey();
    const creator = self && namedCreator(entry);
    return !creator || creator === self;
  },

  qvArchForeign(entry: ArchiveEntry): boolean {
    return !!entry.__sharedRef || !operations.qvArchIsMine(entry);
  },
  qvArchReadOnly(entry: ArchiveEntry): boolean {
    return operations.qvArchForeign(entry);
  },

  qvArchStrictShared(row: DataRow | null, groups?: CreatorLookup): boolean {
    return isStrictlyShared(row, groups ?? groupsNow());
  },

  /** The row by which an entry is shared. */
  qvArchSharedRow({ __srcPk, __srcId, id }: ArchiveEntry): DataRow | null {
    const groups = groupsNow();
    const group = groups.get(__srcId || id);
    const source = __srcPk && group?.rows.find(({ pk }) => pk === __srcPk);
    const row = source || group?.shared;
    return row && isStrictlyShared(row, groups) ? row : null;
  },

  qvAdminAllView(): boolean {
    return qv.qvDataSync.isAdmin();
  },
  qvAdminCreator(entry: ArchiveEntry): boolean {
    return adminKeys().has(operations.qvArchCreatorKey(entry));
  },
  qvAdminVisibleRows(): DataRow[] {
    const owner = operations.qvArchSelfKey();
    return owner ? seenByRole(rowsNow(), owner, adminKeys()) : [];
  },

  qvArchVisible(entry: ArchiveEntry | null | undefined): boolean {
    if (!entry || hidden.entries.has(entry.id)) return false;
    // Others' entries are in the list only as long as the user may see them.
    if (entry.__sharedRef || !operations.qvArchForeign(entry)) return true;
    if (operations.qvAdminAllView() || operations.qvAdminCreator(entry)) return true;
    return !qv.qvDataSync.status().rows || !!operations.qvArchSharedRow(entry);
  },
};
type VisibilityOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends VisibilityOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvHiddenShared', () => hidden.rows);
  expose('__qvHiddenArch', () => hidden.entries);
}
