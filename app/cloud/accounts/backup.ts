/** A copy of the accounts as this machine's own edits left them, for a service that has lost them. */
import { define, qv } from '../../core/kit/registry.ts';
import type { Org, UserAccount } from '../../core/model/accounts.ts';
import { kept } from './kept.ts';
import { known } from './known.ts';

interface AccountBackup {
  users: UserAccount[];
  orgs: Org[];
  /** Epoch milliseconds. */
  at: number;
}

const backup = kept<AccountBackup>('qv_local_accounts_bak_v1', () => ({ users: [], orgs: [], at: 0 }));

/** What the page saves just after a pull is the service's copy, and no edit. */
let suppressedUntil = 0;
export const suppressBackup = (ms: number): void => {
  suppressedUntil = Date.now() + ms;
};

function usersHere(): UserAccount[] {
  const held = backup.read();
  if (!Array.isArray(held.users)) return [];
  const users = qv.qvExplicitDelFilter(held.users);
  // Very old copies have passwords in the clear.
  const clear = users.filter(({ pwd, pwdHash }) => pwd && !pwdHash);
  for (const user of clear) qv.qvSetPwd(user, user.pwd ?? '');
  if (clear.length) backup.write({ ...held, users });
  return users;
}

/** What a service may have lost. It never had the others, or they had to make room for namesakes there. */
export const backedUpUsers = (): UserAccount[] => {
  const { users } = known.read();
  return usersHere().filter(({ id }) => users[id]);
};

export function writeBackup(): void {
  const { users = [], orgs = [] } = qv.state.__platform ?? {};
  backup.write({ users: qv.qvExplicitDelFilter(users), orgs, at: Date.now() });
}

/** Accounts that are deleted for good leave the copy too, and their passwords with them. */
export function dropFromBackup(ids: ReadonlySet<string>): void {
  const users = usersHere();
  if (users.some(({ id }) => ids.has(id)))
    backup.write({ ...backup.read(), users: users.filter(({ id }) => !ids.has(id)) });
}

/** Takes something back that no longer counts. */
export function changeBackup(change: (held: Pick<AccountBackup, 'users' | 'orgs'>) => object): void {
  const held = { ...backup.read(), users: usersHere() };
  if (held.users.length) backup.write({ ...held, ...change(held) });
}

const operations = {
  /** The accounts with which somebody could sign in on this machine, or that it would give back to the service. */
  qvCloudKnownIds(): string[] {
    const known = [...(qv.state.__platform?.users ?? []), ...backedUpUsers()];
    return known.flatMap(({ id, pwdHash }) => (pwdHash ? [id] : []));
  },

  qvCloudSnapshotLocal(): void {
    if (Date.now() >= suppressedUntil) writeBackup();
  },
};
type BackupOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends BackupOperations {}
}

export function install(): void {
  define(operations);
}
