/** Signing in and out, against the accounts of this page. */
import { attempt, define, expose, qv } from '../core/kit/registry.ts';
import type { CloudSyncState } from '../core/model/accounts.ts';
import { page } from '../core/work/page.ts';
import { returnToOwnCity } from '../shell/city/visited-city.ts';
import { sameName } from './names.ts';
import { qvFw2hw } from './password.ts';
import { regionNote } from './region-lock.ts';
import { platform } from './store.ts';

type LoginFailure = '' | 'cloud_loading' | 'account_purged' | 'bad_credential' | 'inactive';

let __qvLoginFailReason: LoginFailure = '';

/** Why the last sign-in failed; empty when it didn't. */
export const loginFailure = (): LoginFailure => __qvLoginFailReason;

/** What to say to somebody whom `qvLogin` has just refused. */
export function refusalOf(name: string, password: string, gate: boolean): string {
  const reason = loginFailure();
  const dropped = reason === 'bad_credential' && qv.qvCloudDropped(name, password);
  return dropped || qv.qvLoginFailText(reason, qv.qvCloudState(), gate);
}

/**
 * To be awaited before a sign-in: the password may have been changed, or the account withdrawn, since this machine has
 * heard of it.
 */
export async function hearOf(name: string, password: string): Promise<void> {
  await qv.qvCloudAsk(name, password).catch(() => undefined);
}

const LOADING = '云端账号库正在加载，请稍候 1–2 秒再登录';

/** There is a service, and it has never answered. */
const isUnusable = (cloud: CloudSyncState | null | undefined): boolean =>
  !!cloud?.ready && !cloud.online && !cloud.lastSyncAt;

const operations = {
  /** True on success; else `__qvLoginFailReason` tells why not. */
  qvLogin(username: string, password: string): boolean {
    const { users } = platform();
    const cloud = qv.qvCloudState();
    const fail = (reason: LoginFailure, message: string): false => {
      __qvLoginFailReason = reason;
      qv.showToast(message, 'error');
      return false;
    };
    __qvLoginFailReason = '';
    if (cloud.mode === 'cloud' && cloud.ready && !cloud.pulled) return fail('cloud_loading', LOADING);

    const name = qvFw2hw(username).trim().toLowerCase();
    const purged = qv.__qvPurgedIds;
    const named = users.filter((user) => sameName(user.username, name));
    const existing = named.filter(({ id }) => !purged.has(id) && !qv.qvExplicitDelHas(id));
    // Two administrators may have given one name at the same time.
    const user = existing.find((account) => qv.qvCheckPwd(account, qvFw2hw(password))) ?? existing[0];
    if (named.length && !user) return fail('account_purged', '该账号已被管理员永久删除，无法登录');
    if (!user || !qv.qvCheckPwd(user, qvFw2hw(password))) {
      qv.qvAudit('登录', '登录失败', `账号「${name}」用户名或密码错误`);
      // The account, or its new password, may be so fresh that this page hasn't heard of it: the next try finds it.
      if (cloud.ready) void qv.qvCloudPull();
      return fail('bad_credential', operations.qvLoginFailText('bad_credential', cloud, false));
    }
    if (!user.active) {
      qv.qvAudit('登录', '登录失败', `账号「${user.username}」已被停用`);
      return fail('inactive', '该账号已被停用');
    }

    const admin = user.role === 'admin';
    platform().session = { userId: user.id, pwdHash: user.pwdHash };
    qv.qvApplyPageAccess();
    qv.qvAudit('登录', '登录成功', `账号「${user.username}」（${admin ? '管理员' : '用户'}）登录系统`);
    returnToOwnCity();
    attempt('qvUmApplyRegion');
    attempt('qvBootCityView', 'login');
    qv.qvDataSync.onLogin();
    qv.showToast(`已登录：${user.username}${admin ? '（管理员）' : ''}${regionNote()}`);
    return true;
  },

  qvLogout(): void {
    const user = qv.qvCurrentUser();
    qv.qvAudit('登录', '退出登录', `账号「${user?.username ?? '游客'}」退出系统`);
    platform().session = null;
    qv.qvApplyPageAccess();
    page.__qvRegionLock = null;
    qv.qvDataSync.onLogout();
    qv.showToast('已退出登录');
  },

  qvLoginFailText(reason: string, cloud: CloudSyncState | null | undefined, gate: boolean): string {
    const unusable = isUnusable(cloud);
    switch (reason) {
      case 'cloud_loading':
        return LOADING;
      case 'bad_credential':
        if (unusable) return '密码不匹配；且云端账号库暂不可用（服务异常或到期），请核对后重试';
        return gate ? '用户名或密码错误，请重试' : '用户名或密码错误（请检查大小写与输入法全角/半角）';
      case 'inactive':
        return unusable ? '该账号已被停用；且云端账号库暂不可用' : '该账号已被停用';
      default:
        if (unusable) return '云端账号库暂不可用（服务异常或到期），请稍后重试或联系管理员';
        return gate ? '用户名或密码错误，请重试' : '登录失败，请重试';
    }
  },
};
type SignInOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends SignInOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvLoginFailReason', () => __qvLoginFailReason);
}
