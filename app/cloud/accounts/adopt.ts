/** Puts what has come from the service into the page, and keeps what the service is known to hold. */

import { sameName } from '../../accounts/names.ts';
import { qvFw2hw, qvHashPwd } from '../../accounts/password.ts';
import { attempt, qv } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import type { Org, UserAccount } from '../../core/model/accounts.ts';
import { same } from '../../core/model/same.ts';
import type { AccountRow } from '../tables.ts';
import { regionIn } from './account-rows.ts';
import { backedUpUsers, dropFromBackup, writeBackup } from './backup.ts';
import { giveWay, hasUnsent, join, noteEdits, takeBack } from './edits.ts';
import { known, storeHere } from './known.ts';
import { type IsFactory, mergeAccounts, mergeOrgs } from './merge.ts';
import { learn, learnDeleted, purgedIds, rememberedDeletions } from './pending.ts';
import type { ServiceAccounts } from './read.ts';
import { nameKey } from './records.ts';
import { DROPPED, noteSession, passwordProblem } from './standing.ts';

/** The password of accounts for which nobody has chosen one. */
export const isFactory: IsFactory = ({ pwd_hash, salt }) =>
  !!settings.factoryPassword && pwd_hash === qvHashPwd(settings.factoryPassword, salt ?? '');

/** Accounts that came here from old versions without a key have only their name to be known by. */
function giveId(user: UserAccount, rows: readonly AccountRow[]): void {
  user.id ||=
    rows.find(({ username }) => nameKey(username) === nameKey(user.username))?.id ??
    `u_${Date.now().toString(36)}${100 + Math.floor(Math.random() * 900)}`;
}

/**
 * Somebody who may no longer work here is signed out while the log can still tell who it was. `undone`: something that he
 * has changed here.
 */
function endSession(users: readonly UserAccount[], undone: boolean): void {
  const { session } = storeHere();
  if (!session) return;
  const own = qv.qvUserById(session.userId);
  const user = users.find(({ id }) => id === session.userId);
  const changed = user?.active ? passwordProblem(user.id, user, session.pwdHash) : '';
  if (user?.active && !changed) {
    session.pwdHash = user.pwdHash;
    noteSession();
    return;
  }
  const namesake = users.some(({ username }) => nameKey(username) === nameKey(own?.username));
  const isDeleted = purgedIds().has(session.userId) || !namesake;
  const reason = isDeleted
    ? '该账号已被管理员永久删除，无法登录'
    : '云端账号库中已是另一个同名账号，请重新登录';
  const waits = changed && hasUnsent(session.userId) ? '；尚未同步的账号修改将在登录后同步' : '';
  const more = undone ? '；尚未同步的账号修改未生效' : waits;
  attempt('qvEndSession', (changed || (user ? '该账号已被停用' : reason)) + more);
  storeHere().session = null;
}

/** Replaces the accounts of the page, and applies to the signed-in one what has changed for it. */
function replace(
  users: UserAccount[],
  orgs: Org[],
  undone: readonly string[],
  lostNames: readonly string[] = [],
): void {
  endSession(users, undone.length > 0);
  const store = storeHere();
  const before = qv.qvCurrentUser();
  const isChanged = !same([store.users, store.orgs], [users, orgs]) || undone.length + lostNames.length > 0;
  Object.assign(store, { users, orgs });
  qv.savePlatform(true);
  // What is still different from the service's is nobody's doing, unless it was noted before.
  noteEdits('');
  if (undone.length)
    qv.showToast(`账号「${undone.join('、')}」已无权修改账号，尚未同步的账号修改未生效`, 'error');
  // A whole unit may have joined.
  const more = lostNames.length > 3 ? `；另有 ${lostNames.length - 3} 个账号也是如此` : '';
  if (lostNames.length) qv.showToast(lostNames.slice(0, 3).join('；') + more, 'error');
  if (!isChanged) return;
  attempt('qvApplyPageAccess');
  if (!same(regionIn(before?.region), regionIn(qv.qvCurrentUser()?.region))) attempt('qvUmApplyRegion');
  if (qv.qvIsAdmin()) attempt('qvUmRender');
}

const refuse = (names: readonly string[]): void => {
  if (!names.length) return;
  const blocked = `已阻止 ${names.length} 个账号的密码被同步覆盖；改密请用「修改密码 / 用户管理」`;
  qv.showToast(`${blocked}（${names.join('、')}：本机离线设置的密码未生效）`, 'error');
};

/** Deleted accounts that the service doesn't know as such, or still has: some stale machine has brought them back. */
export const leftovers = new Set<string>();

/** Takes in all accounts and organisations as the service has them now. */
export function adopt({ accounts, tombs, renames, orgs }: ServiceAccounts): void {
  // Takes over what another window has changed.
  qv.savePlatform(true);
  const store = storeHere();
  const deletedThere = qv.qvServerDeletedIds(tombs);
  const there = Object.fromEntries(accounts.map((row) => [row.id, row]));
  const last = known.read().users;
  const isNew = !accounts.some(({ id }) => last[id]);
  // Who may change accounts, only a service can tell that knows them.
  const people = isNew ? { ...last, ...there } : there;
  const undone = takeBack(people, new Set([...deletedThere, ...rememberedDeletions()]));
  // Those that this machine has still to pass on are told by their own record.
  const deletedHere = [...qv.qvServerDeletedIds(store.__auditRows), ...rememberedDeletions()].filter(
    (id) => !qv.qvExplicitDelHas(id),
  );
  const deleted = new Set([...deletedThere, ...deletedHere]);
  learn(deleted, qv.qvServerRenames(renames));
  leftovers.clear();
  for (const id of deletedHere) if (!deletedThere.has(id)) leftovers.add(id);
  for (const { id } of accounts) if (deleted.has(id)) leftovers.add(id);
  dropFromBackup(deleted);
  if (!backedUpUsers().length) writeBackup();

  const backup = qv.qvExplicitDelFilter(backedUpUsers(), deleted);
  // It is another service, or has lost what it had: what it lacks, nobody has removed.
  if (isNew) join();
  const rows = qv.qvExplicitDelFilter(accounts, deleted);
  const lostNames = giveWay(rows);
  const held = known.read();
  const here = qv.qvExplicitDelFilter(store.users, deleted);
  for (const user of here) giveId(user, accounts);
  const merged = mergeAccounts(here, held.users, rows, qv.qvRenameMap(), isFactory, backup);
  const organisations = mergeOrgs(store.orgs, held.orgs, orgs);
  known.write({ users: merged.known, orgs: organisations.known });
  replace(merged.users, organisations.orgs, undone, lostNames);
  refuse(merged.refused);
}

/** The account that this name and password opened before it had another name: `names` tells which it has had. */
export const renamedHere = (
  username: string,
  password: string,
  names: (user: UserAccount) => readonly string[],
): UserAccount | undefined =>
  storeHere().users.find(
    (user) => names(user).some((name) => sameName(name, username)) && qv.qvCheckPwd(user, qvFw2hw(password)),
  );

/** What an account was called here before it had to make room for another one. */
export const nameMadeAs = ({ madeAs }: UserAccount): readonly string[] => (madeAs ? [madeAs] : []);

/**
 * Tells somebody that the password was set here without a network and gave way, or that his account has another name by now;
 * empty for any other.
 */
export function droppedText(username: string, password: string): string {
  const renamed = renamedHere(username, password, (user) => [
    ...nameMadeAs(user),
    ...qv.qvFormerNames(user.id),
  ]);
  if (renamed) return `你的账号已改名为「${renamed.username}」，请用新用户名登录`;
  const { users } = known.read();
  const isDropped = storeHere().users.some((user) => {
    const dropped = users[user.id]?.dropped;
    return (
      dropped &&
      sameName(user.username, username) &&
      qvHashPwd(qvFw2hw(password), dropped.salt) === dropped.pwd_hash
    );
  });
  return isDropped ? DROPPED : '';
}

/** Takes in one account; without a row it is deleted. */
export function adoptOne(id: string, row: AccountRow | null): void {
  if (!row) learnDeleted([id]);
  const held = known.read();
  const undone = takeBack({ ...held.users, ...(row && { [id]: row }) }, purgedIds());
  const store = storeHere();
  const here = store.users.filter((user) => user.id === id);
  const merged = mergeAccounts(row ? here : [], held.users, row ? [row] : [], qv.qvRenameMap(), isFactory);
  known.write({ ...held, users: { ...held.users, ...merged.known } });
  replace(
    store.users.flatMap((user) => (user.id === id ? merged.users : [user])),
    store.orgs,
    undone,
  );
  refuse(merged.refused);
}
