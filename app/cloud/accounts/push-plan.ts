/** What goes out to the data service: whatever differs from what it is known to hold, and no more. Pure. */

import type { Org, UserAccount } from '../../core/model/accounts.ts';
import { same } from '../../core/model/same.ts';
import type { AccountRow, OrgRow } from '../tables.ts';
import { type AccountContent, contentOf, rowOfOrg } from './account-rows.ts';
import type { IsFactory, Known, KnownAccount } from './merge.ts';
import { nameKey } from './records.ts';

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

interface UploadPlan {
  accounts: Partial<AccountRow>[];
  /** Rows of the service that have the name of one of these accounts under another id. */
  replaced: string[];
}

/** What only an administrator's hand may give an account, or take from it. */
const accessOf = (row: AccountRow): Partial<AccountContent> => {
  const { role, pages, edit_pages, btn_pages, can_edit, region, active } = row;
  return { role, pages, edit_pages, btn_pages, can_edit, region, active };
};

/**
 * Everything of here, over what the service has. Passwords that it holds stay, and an account that takes the place of
 * another one of its name may do what that one may.
 */
export function planUpload(
  users: readonly UserAccount[],
  rows: readonly AccountRow[],
  isFactory: IsFactory,
  now: string,
): UploadPlan {
  const ids = new Set(users.map(({ id }) => id));
  const plan: UploadPlan = { accounts: [], replaced: [] };
  for (const user of users) {
    const { pwd_hash, salt, ...content } = contentOf(user);
    const held = rows.find(({ id }) => id === user.id);
    const namesakes = rows.filter(
      ({ id, username }) => !ids.has(id) && nameKey(username) === nameKey(user.username),
    );
    const [other] = namesakes;
    const row = { id: user.id, ...content, ...(!held && other && accessOf(other)) };
    const password =
      other?.pwd_hash && !isFactory(other)
        ? { pwd_hash: other.pwd_hash, salt: other.salt }
        : { pwd_hash, salt };
    plan.accounts.push(held?.pwd_hash ? row : { ...row, ...password, updated_at: user.updated_at || now });
    plan.replaced.push(...namesakes.map(({ id }) => id));
  }
  return plan;
}
