/**
 * Who has changed what on this machine and may no longer do so: an account may have been withdrawn since, and what it has
 * changed meanwhile must reach nobody. Pure.
 */
import { sameName } from '../../accounts/names.ts';
import { groupBy } from '../../core/kit/groups.ts';
import type { Org, UserAccount } from '../../core/model/accounts.ts';
import type { AccountRow } from '../tables.ts';
import { type AccountContent, contentOf, userOf } from './account-rows.ts';
import type { Known } from './merge.ts';
import type { PushPlan } from './push-plan.ts';
import type { PendingRename } from './records.ts';

/** A change that the service has not got yet: what it makes of something, and the account that made it. */
interface Change {
  to: string;
  /** Empty for what the program has done, or nobody knows. */
  by: string;
  /** Whose word let that account in, where its password had been set by others and the service had not got it. */
  through?: readonly string[];
}
/** By keys like `user|u_1|role`. */
export type Authors = Readonly<Record<string, Change>>;

const keyOf = (kind: 'user' | 'org' | 'deletion' | 'rename', id: string, column = ''): string =>
  [kind, id, column].join('|');
const partsOf = (key: string): { kind: string; id: string; column: string } => {
  const [first, last] = [key.indexOf('|'), key.lastIndexOf('|')];
  return { kind: key.slice(0, first), id: key.slice(first + 1, last), column: key.slice(last + 1) };
};

/** What everybody may change of the own account. */
const OWN = ['pwd_hash', 'salt', 'display_name'];

/** All that the service has not got yet, by key. */
export function changesIn(
  { accounts, orgs, removedOrgs }: PushPlan,
  deletions: readonly string[],
  renames: Readonly<Record<string, PendingRename>>,
): Map<string, string> {
  return new Map([
    ...accounts.flatMap(({ id = '', updated_at: _, ...columns }) =>
      Object.entries(columns).map(
        ([column, value]) => [keyOf('user', id, column), JSON.stringify(value)] as const,
      ),
    ),
    ...orgs.map(({ id, name, parent_id }) => [keyOf('org', id), JSON.stringify([name, parent_id])] as const),
    ...removedOrgs.map((id) => [keyOf('org', id), ''] as const),
    ...deletions.map((id) => [keyOf('deletion', id), ''] as const),
    ...Object.entries(renames).map(([id, { to }]) => [keyOf('rename', id), to] as const),
  ]);
}

/** Who has let an account in by a new password that the service has not got yet, and who had let in whoever that was. */
function behind(authors: Authors, id: string): readonly string[] {
  const { by = '', through = [] } = authors[keyOf('user', id, 'pwd_hash')] ?? {};
  return by && by !== id ? [by, ...through] : through;
}

/** Whatever is new or other than before has been done by `by`. What the program makes of a user's change stays his. */
export function noteChanges(authors: Authors, changes: ReadonlyMap<string, string>, by: string): Authors {
  const through = behind(authors, by);
  const next = [...changes].map(([key, to]): [string, Change] => {
    const held = authors[key];
    const isHeld = held && (held.to === to || !by);
    return [key, isHeld ? { ...held, to } : { to, by, ...(through.length && { through }) }];
  });
  return Object.fromEntries(next);
}

export type Standing = Pick<AccountRow, 'role' | 'active'>;
const NEW: Standing = { role: 'user', active: true };

/** Whom an administrator has made on this machine, or given the right, may change accounts as well. */
function withGrant(now: Standing, column: string, to: string): Standing {
  if (column === 'role' && to === '"admin"') return { ...now, role: 'admin' };
  // Rights that were taken on this machine don't undo what was rightly done before.
  return column === 'active' && to === 'true' ? { ...now, active: true } : now;
}

/** Whether an account may change others. */
export const isChief = (account: Standing | undefined): boolean =>
  !!account?.active && account.role === 'admin';

/** The changes that must not go out. `people` are the accounts that count. */
export function refusedOf(authors: Authors, people: ReadonlyMap<string, Standing>): Set<string> {
  const standing = new Map(people);
  const refused = new Set(Object.keys(authors));
  const isAllowed = (key: string): boolean => {
    const { by, through = [] } = authors[key];
    if (!by) return true;
    if (!through.every((id) => isChief(standing.get(id)))) return false;
    const { kind, id, column } = partsOf(key);
    const author = standing.get(by);
    return isChief(author) || (!!author?.active && kind === 'user' && id === by && OWN.includes(column));
  };
  for (let before = -1; before !== refused.size; ) {
    before = refused.size;
    for (const key of refused) {
      if (!isAllowed(key)) continue;
      refused.delete(key);
      const { kind, id, column } = partsOf(key);
      if (kind === 'user') standing.set(id, withGrant(standing.get(id) ?? NEW, column, authors[key].to));
    }
  }
  return refused;
}

/**
 * Of accounts that are new to the service or were renamed here, by their ids, what gives way because others have their
 * names there: the new name, or all of a new account. `names`: what the accounts in the service are called.
 */
export function takenNames(authors: Authors, names: ReadonlyMap<string, string>): Map<string, string[]> {
  const changes = Object.entries(authors).map(([key, change]) => ({ key, ...partsOf(key), ...change }));
  const own = changes.filter(
    ({ kind, id, column, by }) => kind === 'user' && column === 'username' && (by || !names.has(id)),
  );
  const next = new Map([...names, ...own.map(({ id, to }): [string, string] => [id, JSON.parse(to)])]);
  const lost = new Set<string>();
  const isTaken = ({ id }: { id: string }): boolean =>
    !lost.has(id) && [...next].some(([other, name]) => other !== id && sameName(name, next.get(id)!));
  for (let taken = own.find(isTaken); taken; taken = own.find(isTaken)) {
    const { id } = taken;
    lost.add(id);
    // The name that it had may have gone to the next one.
    if (names.has(id)) next.set(id, names.get(id)!);
    else next.delete(id);
  }
  const isLost = ({ kind, id, column }: (typeof changes)[0]): boolean =>
    lost.has(id) && (kind === 'rename' || (kind === 'user' && (column === 'username' || !names.has(id))));
  const found = groupBy(changes.filter(isLost), ({ id }) => id);
  return new Map([...found].map(([id, of]) => [id, of.map(({ key }) => key)]));
}

/** Accounts and organisations as they were without these changes. An account that they have made is gone. */
export function without(
  { users, orgs }: { users: readonly UserAccount[]; orgs: readonly Org[] },
  refused: ReadonlySet<string>,
  known: Known,
): { users: UserAccount[]; orgs: Org[] } {
  const changes = [...refused].map(partsOf);
  const columnsOf = new Map<string, (keyof AccountContent)[]>();
  for (const { kind, id, column } of changes)
    if (kind === 'user') columnsOf.set(id, [...(columnsOf.get(id) ?? []), column as keyof AccountContent]);
  const undone = new Set(changes.flatMap(({ kind, id }) => (kind === 'org' ? [id] : [])));
  return {
    users: users.flatMap((user) => {
      const columns = columnsOf.get(user.id);
      if (!columns) return user;
      const before = known.users[user.id];
      if (!before) return [];
      const former = Object.fromEntries(columns.map((column) => [column, before[column]]));
      const isOldPassword = columns.includes('pwd_hash');
      const row = {
        ...contentOf(user),
        ...former,
        id: user.id,
        updated_at: isOldPassword ? '' : user.updated_at,
      };
      return userOf(row as AccountRow, user);
    }),
    orgs: [
      ...orgs.flatMap((org) => (undone.has(org.id) ? (known.orgs[org.id] ?? []) : org)),
      ...Object.values(known.orgs).filter(({ id }) => undone.has(id) && !orgs.some((org) => org.id === id)),
    ],
  };
}

/** The accounts whose deletion, or new name, is among these changes, or that have changed themselves. */
export const idsIn = (refused: ReadonlySet<string>, kind: 'deletion' | 'rename' | 'user'): string[] =>
  [...refused].map(partsOf).flatMap((change) => (change.kind === kind ? [change.id] : []));

/** Whether an account has changed something that is still to go out, besides its own password. */
export const hasChanged = (authors: Authors, id: string): boolean =>
  Object.entries(authors).some(([key, { by }]) => by === id && key !== keyOf('user', id, 'pwd_hash'));

export const wasChangedByOthers = (authors: Authors, id: string): boolean =>
  Object.entries(authors).some(([key, { by }]) => by && by !== id && key.startsWith(keyOf('user', id)));

/** Whether nobody is known to have made this account here: one that the service has lost, or never had. */
export const isNobodys = (authors: Authors, id: string): boolean =>
  !authors[keyOf('user', id, 'username')]?.by;
