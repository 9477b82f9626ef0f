/** Changes of accounts that more than the accounts' own records have to follow. */
import { qv } from '../../core/kit/registry.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { moveBinding } from '../email-map.ts';
import { platform } from '../store.ts';

export function renameAccount(user: UserAccount, name: string): void {
  if (user.username === name) return;
  qv.qvRenameMark(user.id, user.username, name);
  moveBinding(user.username, name);
  user.username = name;
}

/** Other computers delete only what is marked, so the marks come first. */
export function removeAccounts(ids: readonly string[]): void {
  const store = platform();
  for (const id of ids) {
    qv.qvExplicitDelMark(id);
    qv.qvRenameConsume(id);
    const user = store.users.find((other) => other.id === id);
    if (user) moveBinding(user.username, null);
  }
  store.users = store.users.filter(({ id }) => !ids.includes(id));
}

/** Gives whether these accounts are gone in the service too; says so when they aren't. */
export async function sendDeletion(ids: readonly string[]): Promise<boolean> {
  const isSent = await qv.qvCloudPush();
  // Whoever was no administrator any more has been told so.
  if (ids.some((id) => qv.qvUserById(id))) return false;
  if (isSent && !ids.some((id) => qv.qvExplicitDelHas(id))) return true;
  const then = isSent
    ? '云端账号尚未删除，待操作人在本机用新密码登录后自动同步'
    : '云端暂未连通，联网后会自动同步删除';
  qv.showToast(`账号已在本机删除；${then}`, 'error');
  return false;
}

/** Other computers delete the accounts that a log entry names so; a user's name must not pass for such a mark. */
export const deletionMarks = (ids: readonly string[]): string => ids.map((id) => `[id=${id}]`).join(' ');
export const plainName = (name: string): string => name.trim().replaceAll('[', '［');
