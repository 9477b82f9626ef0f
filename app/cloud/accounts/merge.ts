/**
 * Brings this machine's accounts and those of the data service together. What the service was last known to hold tells
 * on which side something has changed: what was changed here stays and goes out, all else is as the service has it.
 * Pure.
 */
import { mergeFields, mergeRecords } from '../../accounts/merge.ts';
import { type Org, QV_TABS, type UserAccount } from '../../core/model/accounts.ts';
import { same } from '../../core/model/same.ts';
import type { AccountRow } from '../tables.ts';
import { type AccountContent, contentOf, contentOfRow, userOf } from './account-rows.ts';
import { nameKey, type Rename, renamed } from './records.ts';

export interface KnownAccount extends Omit<AccountContent, 'pwd_hash'> {
  /** Missing where the password was never compared with the service's. */
  pwd_hash?: string | null;
  /** Another password, which counts on this machine only. */
  stays?: string;
  /** The password was set on this machine. */
  isOwn?: boolean;
  /** One that was set on this machine and gave way to the service's. */
  dropped?: { pwd_hash: string; salt?: string };
}

/** What the service is known to hold, by ids. */
export interface Known {
  users: Readonly<Record<string, KnownAccount>>;
  orgs: Readonly<Record<string, Org>>;
}

type Pages = readonly string[];
const EVERY_PAGE = ['all', ...QV_TABS.map(([key]) => key)];

/** Pages granted here are added to the service's list, pages withdrawn here are taken from it. */
function mergePages(base: Pages, theirs: Pages, mine: Pages): string[] {
  if (same(base, mine)) return [...theirs];
  if (same(base, theirs)) return [...mine];
  const [before, there, here] = [base, theirs, mine].map(
    (list) => new Set(list.includes('all') ? EVERY_PAGE : list),
  );
  const merged = EVERY_PAGE.filter((page) => (before.has(page) === here.has(page) ? there : here).has(page));
  return merged.length === EVERY_PAGE.length ? ['all'] : merged.filter((page) => page !== 'all');
}

function mergeContent(base: KnownAccount, theirs: AccountContent, mine: AccountContent): AccountContent {
  const edit_pages = mergePages(base.edit_pages, theirs.edit_pages, mine.edit_pages);
  return {
    ...mergeFields<AccountContent>({ ...theirs, ...base }, theirs, mine),
    pages: mergePages(base.pages, theirs.pages, mine.pages),
    edit_pages,
    btn_pages: mergePages(base.btn_pages, theirs.btn_pages, mine.btn_pages),
    can_edit: same(base.edit_pages, mine.edit_pages) ? theirs.can_edit : edit_pages.length > 0,
  };
}

export type IsFactory = (password: { pwd_hash?: string | null; salt?: string | null }) => boolean;

const timeOf = ({ updated_at }: { updated_at?: string }): number => Date.parse(updated_at ?? '') || 0;

/**
 * Whose password counts: the service's, unless one of here `goes` out. A new one does so only while the service still has
 * the one that it replaced; else it is `refused`, because that one may have been withdrawn. One that nobody has chosen
 * since `stays`. A service that has gone back to an older password gets the later one again.
 */
function choosePassword(
  own: UserAccount,
  base: KnownAccount | undefined,
  row: AccountRow,
  isFactory: IsFactory,
): 'theirs' | 'refused' | 'stays' | 'goes' {
  const mine = own.pwdHash;
  const was = base?.pwd_hash;
  if (!mine || mine === row.pwd_hash) return 'theirs';
  const isChosen = !isFactory({ pwd_hash: mine, salt: own.salt });
  const isNew = was !== undefined && mine !== was && mine !== base?.stays;
  const [here, there] = [timeOf(own), timeOf(row)];
  if (!row.pwd_hash) return isChosen && (isNew || here > there) ? 'goes' : 'stays';
  const isAllowed = isChosen || isFactory(row);
  if (isNew) {
    if (was !== row.pwd_hash || !isAllowed) return 'refused';
    return isChosen ? 'goes' : 'stays';
  }
  if (mine === was) return isChosen && here > there ? 'goes' : 'theirs';
  // Nobody knows what a password replaced that was never compared.
  if (was === undefined) {
    if (here > there && isChosen) return 'refused';
    return here && here === there && isAllowed ? 'stays' : 'theirs';
  }
  return was === row.pwd_hash ? 'stays' : 'theirs';
}

/** A password is later than the one that it replaces, whatever the clocks say. */
function timeAfter(own: UserAccount, row: AccountRow): string | undefined {
  const there = timeOf(row);
  return there && there >= timeOf(own) ? new Date(there + 1).toISOString() : own.updated_at;
}

function passwordNotes(
  own: UserAccount | null,
  base: KnownAccount | undefined,
  row: AccountRow,
  choice: ReturnType<typeof choosePassword>,
): Pick<KnownAccount, 'stays' | 'isOwn' | 'dropped'> {
  const mine = own?.pwdHash;
  if (choice === 'stays') return { stays: mine };
  if (choice === 'refused') return { dropped: { pwd_hash: mine ?? '', salt: own?.salt } };
  if (base?.pwd_hash !== row.pwd_hash)
    // One that was here before the service's rows were read has been sent by a page that ended.
    return base?.pwd_hash !== undefined && mine === row.pwd_hash ? { isOwn: true } : {};
  const { isOwn, dropped } = base;
  return { ...(isOwn && { isOwn }), ...(dropped && { dropped }) };
}

interface AccountMerge {
  users: UserAccount[];
  known: Record<string, KnownAccount>;
  /** Whose new passwords of here gave way to later ones. */
  refused: string[];
}

/**
 * Accounts that only this machine has are kept, those of its backup too, unless nobody could sign in with them; `known`
 * lacks them, so that they go out.
 */
export function mergeAccounts(
  here: readonly UserAccount[],
  known: Known['users'],
  rows: readonly AccountRow[],
  renames: ReadonlyMap<string, Rename>,
  isFactory: IsFactory,
  backup: readonly UserAccount[] = [],
): AccountMerge {
  const byId = new Map(here.map((user) => [user.id, user]));
  const result: AccountMerge = { users: [], known: {}, refused: [] };
  for (const row of rows) {
    const own = byId.get(row.id) ?? null;
    const base = own ? known[row.id] : undefined;
    const there = contentOfRow(row);
    const choice = own ? choosePassword(own, base, row, isFactory) : 'theirs';
    const merged = { ...row, ...(own && base ? mergeContent(base, there, contentOf(own)) : there) };
    const isOwn = own && (choice === 'goes' || choice === 'stays');
    const password = isOwn ? { pwd_hash: own.pwdHash ?? null, salt: own.salt ?? null } : row;
    const user = userOf({ ...merged, pwd_hash: password.pwd_hash, salt: password.salt }, own);
    if (isOwn) user.updated_at = choice === 'goes' ? timeAfter(own, row) : own.updated_at;
    if (choice === 'refused') result.refused.push(row.username ?? '');
    result.users.push(renamed(user, renames));
    result.known[row.id] = { ...there, ...passwordNotes(own, base, row, choice) };
  }

  const taken = new Set(result.users.flatMap(({ id, username }) => [id, nameKey(username)]));
  for (const user of [...here, ...backup].map((account) => renamed(account, renames))) {
    const name = nameKey(user.username);
    // One that the service has lost, and whose name it has given anew, leaves that account no password.
    if (!name || !user.pwdHash || taken.has(user.id) || taken.has(name)) continue;
    taken.add(name).add(user.id);
    result.users.push(user);
  }
  return result;
}

/** A service without any organisation has lost them, or never had them: those of here stay. */
export function mergeOrgs(
  here: readonly Org[],
  known: Known['orgs'],
  theirs: readonly Org[],
): { orgs: Org[]; known: Known['orgs'] } {
  if (!theirs.length) return { orgs: [...here], known };
  return {
    orgs: mergeRecords(Object.values(known), theirs, here),
    known: Object.fromEntries(theirs.map((org) => [org.id, org])),
  };
}
