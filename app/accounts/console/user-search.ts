/** The search over the accounts' table: what it says, and the accounts that it leaves. */
import type { UserAccount } from '../../core/model/accounts.ts';
import { platform } from '../store.ts';
import { orgName } from './parts.ts';

/** `text` is kept as typed. */
export const search = { text: '' };

export const searchKey = (): string => search.text.trim().toLowerCase();

/** In their order. */
export function shownUsers(): UserAccount[] {
  const key = searchKey();
  return platform().users.filter(({ username, displayName = '', orgId }) =>
    [username, displayName, orgName(orgId)].some((text) => text.toLowerCase().includes(key)),
  );
}
