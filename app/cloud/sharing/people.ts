/** What the accounts of this page tell of the owners of rows. */
import type { UserAccount } from '../../core/model/accounts.ts';
import { state } from '../../core/work/state.ts';
import type { DataRow } from '../tables.ts';
import { qvArchNorm } from './creators.ts';

export interface People {
  isAdmin(owner: string): boolean;
  /** A row itself tells the name that its owner had when it was written. */
  nameOf(row: Pick<DataRow, 'owner' | 'owner_name'>): string;
}

/** The accounts as they are now: ask once for many rows. */
export function peopleNow(): People {
  const users = new Map((state.__platform?.users ?? []).map((user) => [qvArchNorm(user.username), user]));
  const found = new Map<string, UserAccount | undefined>();
  const userOf = (owner: string): UserAccount | undefined => {
    if (!found.has(owner)) found.set(owner, users.get(qvArchNorm(owner)));
    return found.get(owner);
  };
  return {
    isAdmin: (owner) => userOf(owner)?.role === 'admin',
    nameOf: ({ owner, owner_name }) => {
      const user = userOf(owner);
      return user?.displayName || user?.username || owner_name || owner;
    },
  };
}
