/** What goes out to the data service: whatever differs from what it is known to hold, and no more. Pure. */

import type { Org, UserAccount } from '../../core/model/accounts.ts';
import { same } from '../../core/model/same.ts';
import type { AccountRow, OrgRow } from '../tables.ts';
import { type AccountContent, contentOf, rowOfOrg } from './account-rows.ts';
import type { Known, KnownAccount } from './merge.ts';

export interface PushPlan {
  accounts: Partial<AccountRow>[];
  orgs: OrgRow[];
  /** Organisations that are gone here. Accounts are deleted only when somebody has said so. */
  removedOrgs: string[];
  /** What the service holds once it has all of this. */
  known: Known;
}

/**
 * The columns to write. Whole rows would take back what another machine has written since this one has read; a
 * password that the service has, or that stays here, goes out neither way.
 */
function changed(content: AccountContent, known: KnownAccount | undefined): Partial<AccountContent> | null {
  if (!known) return content;
  const { pwd_hash, salt, ...rest } = content;
  const fields = Object.entries(rest).filter(
    ([column, value]) => !same(value, known[column as keyof typeof rest]),
  );
  const isNew = pwd_hash && known.pwd_hash !== undefined && ![known.pwd_hash, known.stays].includes(pwd_hash);
  if (!fields.length && !isNew) return null;
  return { ...Object.fromEntries(fields), ...(isNew && { pwd_hash, salt }) };
}

export function planPush(
  users: readonly UserAccount[],
  orgs: readonly Org[],
  known: Known,
  now: string,
): PushPlan {
  const plan: PushPlan = { accounts: [], orgs: [], removedOrgs: [], known };
  const [knownUsers, knownOrgs] = [{ ...known.users }, { ...known.orgs }];
  for (const user of users) {
    const content = contentOf(user);
    const columns = user.id && content.username && changed(content, known.users[user.id]);
    if (!columns) continue;
    // The time is that of the password: whose is later counts.
    const time = 'pwd_hash' in columns && { updated_at: user.updated_at || now };
    plan.accounts.push({ id: user.id, ...columns, ...time });
    const held: KnownAccount = { ...(known.users[user.id] ?? content), ...columns };
    if ('pwd_hash' in columns) {
      delete held.stays;
      delete held.dropped;
      held.isOwn = true;
    }
    knownUsers[user.id] = held;
  }
  for (const org of orgs) {
    if (!org.id || same(rowOfOrg(org, ''), known.orgs[org.id] && rowOfOrg(known.orgs[org.id], ''))) continue;
    plan.orgs.push(rowOfOrg(org, now));
    knownOrgs[org.id] = { ...org };
  }
  const here = new Set(orgs.map(({ id }) => id));
  plan.removedOrgs = Object.keys(known.orgs).filter((id) => !here.has(id));
  for (const id of plan.removedOrgs) delete knownOrgs[id];
  plan.known = { users: knownUsers, orgs: knownOrgs };
  return plan;
}

/** Of rows to write, what may go out without another look at the service: others may have added to the lists of rights. */
export function unreadRows(rows: PushPlan['accounts'], { users }: Known): PushPlan['accounts'] {
  const lists = ['pages', 'edit_pages', 'btn_pages', 'can_edit'];
  return rows.flatMap((row) => {
    if (!users[row.id ?? '']) return [row];
    const columns = Object.entries(row).filter(([column]) => !lists.includes(column));
    return columns.length > 1 ? [Object.fromEntries(columns)] : [];
  });
}

/** All accounts of here as they go over those of the service. Passwords that it holds stay. */
export function planUpload(
  users: readonly UserAccount[],
  rows: readonly AccountRow[],
  now: string,
): Partial<AccountRow>[] {
  const locked = new Set(rows.flatMap(({ id, pwd_hash }) => (pwd_hash ? [id] : [])));
  return users.map((user) => {
    const { pwd_hash, salt, ...content } = contentOf(user);
    const row = { id: user.id, ...content };
    return locked.has(user.id) ? row : { ...row, pwd_hash, salt, updated_at: user.updated_at || now };
  });
}
