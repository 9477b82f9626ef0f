/** Who is signed in, at the header's right end, with what one does about the own account. */
import { on } from '../core/kit/events.ts';
import { byId, html, type Markup, put } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import type { UserAccount } from '../core/model/accounts.ts';
import { showGateNotice } from './gate/notice.ts';

/**
 * Nobody is signed in here, so there is no account to read from: the markup is fixed, and signing
 * in is the one thing it offers.
 */
const guest = (): Markup =>
  html`<b>游客</b><span class="tag">只读</span><button type="button" class="btn main small"${on('click', 'qvOpenLogin')}>登录</button>`;

/**
 * Any role other than `admin` is labelled 用户 and gets `false` in place of the button that leads to
 * the console. The remaining buttons are about one's own account and stand for both roles.
 */
const signedIn = ({ username, role }: UserAccount): Markup =>
  html`<b title="${username}">${username}</b><span class="tag">${role === 'admin' ? '管理员' : '用户'}</span>
    ${role === 'admin' && html`<button type="button" class="btn quiet small"${on('click', 'switchTab', 'usermgmt')}>用户管理</button>`}
    <button type="button" class="btn quiet small"${on('click', 'qvOpenBindEmail')}>绑定邮箱</button>
    <button type="button" class="btn quiet small"${on('click', 'qvChangePwd')}>修改密码</button>
    <button type="button" class="btn quiet small"${on('click', 'qvLogout')}>退出</button>`;

const operations = {
  /** Drawing it also begins and ends the guest's mode. */
  qvRenderUserBar(): void {
    // Asked once, so that the bar, the class on the body, the lock and the guest's bar all follow
    // the same answer within one drawing.
    const user = qv.qvCurrentUser();
    put(byId('qvUserBar'), user ? signedIn(user) : guest());
    document.body.classList.toggle('qv-guest', !user);
    qv.qvApplyGuestLock(!user);
    qv.qvRenderGuestBar(!user);
    showGateNotice();
  },
};
type UserBarOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends UserBarOperations {}
}

export function install(): void {
  define(operations);
}
