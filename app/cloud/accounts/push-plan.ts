/** What goes out to the data service: whatever differs from what it is known to hold, and no more. Pure. */
import { same } from '../../accounts/merge.ts';
import type { Org, UserAccount } from '../../core/model/accounts.ts';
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

/** The columns to write; a password that the service has, or that stays here, is none of them. */
function changed(
  content: AccountContent,
  known: KnownAccount | undefined,
): AccountContent | Omit<AccountContent, 'pwd_hash' | 'salt'> | null {
  if (!known) return content;
  const { pwd_hash, salt, ...rest } = content;
  const { pwd_hash: knownHash, salt: _, stays, ...knownRest } = known;
  if (pwd_hash && knownHash !== undefined && pwd_hash !== knownHash && pwd_hash !== stays) return content;
  return same(rest, knownRest) ? null : rest;
}

/** What can be written over without having read it first: rights are lists, to which another machine may have added. */
const WHOLE = ['pwd_hash', 'username', 'role', 'display_name', 'org_id', 'active', 'region'] as const;

/** Of a row to write, what may go out unread. */
export function unreadColumns(
  row: Partial<AccountRow>,
  known: KnownAccount | undefined,
): Partial<AccountRow> | null {
  if (!known) return row;
  const changed = WHOLE.filter((column) => column in row && !same(row[column], known[column]));
  if (!changed.length) return null;
  const columns = changed.map((column) => [column, row[column]]);
  const { id, salt, updated_at } = row;
  return { id, ...Object.fromEntries(columns), ...(changed.includes('pwd_hash') && { salt }), updated_at };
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
    plan.accounts.push({ id: user.id, ...columns, updated_at: now });
    knownUsers[user.id] = 'pwd_hash' in columns ? columns : { ...known.users[user.id], ...columns };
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

export interface UploadPlan {
  accounts: Partial<AccountRow>[];
  /** Rows of the service that have the name of one of these accounts under another id. */
  replaced: string[];
}

/** Everything of here, over what the service has. Passwords that it holds stay. */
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
    const row = { id: user.id, ...content, updated_at: now };
    const namesakes = rows.filter(
      ({ id, username }) => !ids.has(id) && nameKey(username) === nameKey(user.username),
    );
    const [other] = namesakes;
    const password =
      other?.pwd_hash && !isFactory(other)
        ? { pwd_hash: other.pwd_hash, salt: other.salt }
        : { pwd_hash, salt };
    const isHeld = rows.some((held) => held.id === user.id && held.pwd_hash);
    plan.accounts.push(isHeld ? row : { ...row, ...password });
    plan.replaced.push(...namesakes.map(({ id }) => id));
  }
  return plan;
}
