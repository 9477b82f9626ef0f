/** Who may still work: an account may have been withdrawn, or its password replaced, since it worked on this machine. */
import { qv } from '../../core/kit/registry.ts';
import { kept } from './kept.ts';
import { known, storeHere } from './known.ts';
import { purgedIds } from './pending.ts';

export const DROPPED = '你在本机离线修改的密码未生效：密码已在别处重新设置，请用新密码登录';

/** The password hashes with which accounts have last worked here. */
const openedWith = kept<Record<string, string>>('quilvane_v2_opened_with', () => ({}));

/** The signed-in account has this password now, and is still welcome. */
export function noteSession(): void {
  const { session } = storeHere();
  if (!session?.pwdHash || openedWith.read()[session.userId] === session.pwdHash) return;
  openedWith.write({ ...openedWith.read(), [session.userId]: session.pwdHash });
}

export const hasWorked = (id: string): boolean => !!openedWith.read()[id];

/** Why an account with this password must sign in anew; empty when it needn't, as after a change made here. */
export function passwordProblem(
  id: string,
  user = qv.qvUserById(id),
  opened = openedWith.read()[id],
): string {
  const there = known.read().users[id];
  const pwdHash = user?.pwdHash;
  if (!there || !opened || pwdHash === opened || there.pwd_hash !== pwdHash || there.isOwn) return '';
  return there.dropped ? DROPPED : '密码已在别处修改，请用新密码登录';
}

/** By what is known here. An account that is merely missing has been lost, and not withdrawn. */
export function isWelcome(id: string): boolean {
  const user = qv.qvUserById(id);
  return !purgedIds().has(id) && !!user?.active && !passwordProblem(id);
}
