/** Puts what has come from the service into the page, and keeps what the service is known to hold. */
import { same } from '../../accounts/merge.ts';
import { qvHashPwd } from '../../accounts/password.ts';
import { attempt, qv } from '../../core/kit/registry.ts';
import { settings } from '../../core/kit/settings.ts';
import type { Org, PlatformStore, UserAccount } from '../../core/model/accounts.ts';
import type { AccountRow } from '../tables.ts';
import { contentOf } from './account-rows.ts';
import { backedUpUsers, writeBackup } from './backup.ts';
import { kept } from './kept.ts';
import { type IsFactory, type Known, mergeAccounts, mergeOrgs } from './merge.ts';
import { learn, learnDeleted } from './pending.ts';
import type { ServiceAccounts } from './read.ts';

export const storeHere = (): PlatformStore => qv.state.__platform ?? qv.loadPlatform();

/** Before the first exchange ever, whatever is stored here counts as known: only later edits are this machine's own. */
function asStored(): Known {
  const { users, orgs } = storeHere();
  const contents = users.map((user) => [user.id, { ...contentOf(user), pwd_hash: undefined }]);
  return { users: Object.fromEntries(contents), orgs: Object.fromEntries(orgs.map((org) => [org.id, org])) };
}

/** Stored, so that edits made without a network outlive a restart, and windows agree. */
export const known = kept<Known>('quilvane_v2_cloud_known', () => {
  const found = asStored();
  known.write(found);
  return found;
});

/** The password of accounts for which nobody has chosen one. */
export const isFactory: IsFactory = ({ pwd_hash, salt }) =>
  !!settings.factoryPassword && pwd_hash === qvHashPwd(settings.factoryPassword, salt ?? '');

/** Accounts that came here from old versions without a key. */
function giveId(user: UserAccount): void {
  user.id ||= `u_${Date.now().toString(36)}${100 + Math.floor(Math.random() * 900)}`;
}

/** Somebody who may no longer work here is signed out while the log can still tell who it was. */
function endSession(users: readonly UserAccount[]): void {
  const { session } = storeHere();
  const user = session && users.find(({ id }) => id === session.userId);
  if (!session || user?.active) return;
  attempt('qvLogout');
  storeHere().session = null;
  attempt('qvGateTell', user ? '该账号已被停用' : '该账号已被管理员永久删除，无法登录');
}

/** Replaces the accounts of the page, and applies to the signed-in one what has changed for it. */
function replace(users: UserAccount[], orgs: Org[]): void {
  endSession(users);
  const store = storeHere();
  const before = qv.qvCurrentUser();
  const isChanged = !same([store.users, store.orgs], [users, orgs]);
  Object.assign(store, { users, orgs });
  qv.savePlatform(true);
  if (!isChanged) return;
  attempt('qvApplyPageAccess');
  if (!same(before?.region, qv.qvCurrentUser()?.region)) attempt('qvUmApplyRegion');
  if (qv.qvIsAdmin()) attempt('qvUmRender');
}

const refuse = (count: number): void => {
  if (count) qv.showToast(`已阻止 ${count} 个账号的密码被同步覆盖；改密请用「修改密码 / 用户管理」`, 'error');
};

/** Rows of deleted accounts that the service still has: some stale machine has brought them back. */
export const leftovers = new Set<string>();

/** Takes in all accounts and organisations as the service has them now. */
export function adopt({ accounts, tombs, renames, orgs }: ServiceAccounts): void {
  // Takes over what another window has changed.
  qv.savePlatform(true);
  const store = storeHere();
  const deleted = qv.qvServerDeletedIds([...tombs, ...store.__auditRows]);
  learn(deleted, qv.qvServerRenames(renames));
  leftovers.clear();
  for (const { id } of accounts) if (deleted.has(id)) leftovers.add(id);
  if (!backedUpUsers().length) writeBackup();

  const held = known.read();
  const here = qv.qvExplicitDelFilter(store.users, deleted);
  const backup = qv.qvExplicitDelFilter(backedUpUsers(), deleted);
  for (const user of [...here, ...backup]) giveId(user);
  const rows = qv.qvExplicitDelFilter(accounts, deleted);
  const merged = mergeAccounts(here, held.users, rows, qv.qvRenameMap(), isFactory, backup);
  const organisations = mergeOrgs(store.orgs, held.orgs, orgs);
  known.write({ users: merged.known, orgs: organisations.known });
  replace(merged.users, organisations.orgs);
  refuse(merged.refused);
}

/** Takes in one account; without a row it is deleted. */
export function adoptOne(id: string, row: AccountRow | null): void {
  if (!row) learnDeleted([id]);
  const store = storeHere();
  const held = known.read();
  const here = store.users.filter((user) => user.id === id);
  const merged = mergeAccounts(row ? here : [], held.users, row ? [row] : [], qv.qvRenameMap(), isFactory);
  known.write({ ...held, users: { ...held.users, ...merged.known } });
  replace(
    store.users.flatMap((user) => (user.id === id ? merged.users : [user])),
    store.orgs,
  );
  refuse(merged.refused);
}
