/** Who may see, edit and start what. Every check reads the signed-in account anew. */
import { show } from '../core/kit/markup.ts';
import { attempt, define, qv } from '../core/kit/registry.ts';
import { type PageKey, pageName, QV_TABS, type UserAccount } from '../core/model/accounts.ts';
import { whenReady } from '../core/work/page.ts';
import { hasContacts } from './contact.ts';
import { platform } from './store.ts';

export type Right = 'view' | 'edit' | 'btn';

export type { PageKey };

/**
 * The entry 'all' stands for every page, so ['all'] matches whatever name is asked for.
 */
const names = (list: readonly string[], page: string): boolean => list.includes('all') || list.includes(page);

/** What an account may do on a page; none stands for a guest. */
export function mayDo(user: UserAccount | null, page: string, right: Right): boolean {
  if (right === 'view') {
    // Open to everybody, so it is decided before the account is looked at.
    if (page === 'videoanalysis') return true;
    // Decided by the role alone: 'all' in an account's pages does not open it.
    if (page === 'usermgmt') return user?.role === 'admin';
    // A guest may look at every other page, while a signed-in user sees only those listed. Signing
    // in can therefore hide tabs.
    return !user || user.role === 'admin' || names(user.pages, page);
  }
  if (!user) return false;
  // The lists are independent of each other: a page in editPages gives no right to its buttons,
  // nor to see it.
  return user.role === 'admin' || names(right === 'edit' ? user.editPages : user.btnPages, page);
}

const labelOf = (page: string): string => (page === 'usermgmt' ? '用户管理' : pageName(page));

const operations = {
  QV_TABS,

  qvUserById(id: string): UserAccount | null {
    return platform().users.find((user) => user.id === id) ?? null;
  },

  qvCurrentUser(): UserAccount | null {
    const { session } = platform();
    // The session holds just an id. If that account has been removed, the result is null and the
    // checks treat the visitor as a guest.
    return session ? operations.qvUserById(session.userId) : null;
  },

  qvIsAdmin(): boolean {
    return qv.qvCurrentUser()?.role === 'admin';
  },

  qvCanView(page: string): boolean {
    return mayDo(qv.qvCurrentUser(), page, 'view');
  },

  /** One page with the right is enough. */
  qvPermOk(pages: string | readonly string[], right: Right): boolean {
    const user = qv.qvCurrentUser();
    // Flattening lets callers pass one name or a list; an empty list gives false, even for an
    // administrator.
    return [pages].flat().some((page) => mayDo(user, page, right));
  },

  qvCanEdit(): boolean {
    // A flag of the account itself, apart from its role and its page lists; qvCanEditTab is the
    // check for a single page.
    return !!qv.qvCurrentUser()?.canEdit;
  },

  qvCanEditTab(page: string): boolean {
    return mayDo(qv.qvCurrentUser(), page, 'edit');
  },

  /** Tells why when the right is missing. */
  qvGuardBtn(pages: string | readonly string[], right: Right, label = ''): boolean {
    if (qv.qvPermOk(pages, right)) return true;
    // Comes after the check of the right, since a guest may pass that for viewing. A guest is told
    // to sign in, not to ask for more rights.
    if (!qv.qvCurrentUser()) return qv.qvNeedLogin(label);
    const kind = right === 'edit' ? '编辑' : '按键';
    qv.showToast(`当前账号无「${label || '操作'}」${kind}权限，请联系管理员`, 'error');
    return false;
  },

  qvGateTab(page: string): boolean {
    if (qv.qvCanView(page)) return true;
    qv.showToast(`当前账号无权限查看「${labelOf(page)}」页面`, 'error');
    return false;
  },

  /** Shows the tabs that the account may see, and leaves one that it may not. */
  qvApplyPageAccess(): void {
    const tabs = [...document.querySelectorAll<HTMLElement>('.tab-btn[data-tab]')];
    const mayView = (tab: HTMLElement) => qv.qvCanView(tab.dataset.tab ?? '');
    for (const tab of tabs) show(tab, mayView(tab));
    const active = tabs.find((tab) => tab.classList.contains('active'));
    const first = tabs.find(mayView)?.dataset.tab;
    // If the active tab was the user management and its administrator signs out, this moves to the
    // first tab in page order that a guest may see. With no tab left to see, nothing is switched.
    if (active && first && !mayView(active)) qv.switchTab(first);
    attempt('qvRenderUserBar');
  },

  qvInitPlatform(): void {
    // The accounts must be loaded first, because the tabs are shown or hidden by the account of
    // the stored session.
    qv.loadPlatform();
    qv.qvApplyPageAccess();
  },

  /** Refuses a guest, and says how to get an account. */
  qvNeedLogin(label = ''): false {
    const way = hasContacts() ? '右上角「登录」或底部「联系管理员」可申请账号' : '请点右上角「登录」';
    qv.showToast(`游客模式：「${label || '该操作'}」需登录；${way}`, 'error');
    return false;
  },
};
type RightsOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends RightsOperations {}
}

export function install(): void {
  define(operations);
  whenReady('accounts', () => qv.qvInitPlatform());
}
