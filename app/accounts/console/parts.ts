/** What the panes of the console share. */
import { html, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { platform } from '../store.ts';

/** Whether an administrator is signed in; says why not when there is something to say. */
export function onlyAdmins(refusal?: string): boolean {
  if (qv.qvIsAdmin()) return true;
  if (refusal) qv.showToast(refusal, 'error');
  return false;
}

/** Empty when there is no such organisation. */
export const orgName = (id: string | null | undefined): string =>
  platform().orgs.find((org) => org.id === id)?.name ?? '';

export const isSelf = ({ id }: UserAccount): boolean => platform().session?.userId === id;

export const roleName = ({ role }: Pick<UserAccount, 'role'>): string =>
  role === 'admin' ? '管理员' : '用户';

export const roleTag = (user: UserAccount): Markup =>
  user.role === 'admin' ? html`<span class="tag info">管理员</span>` : html`用户`;

/** What stands in a pane for somebody who may not use it. */
export const refusal = (text: string): Markup => html`<p class="panel empty">${text}</p>`;

/** The first of several names, and how many they are. */
export const nameList = (names: readonly string[], most = 8): string =>
  names.slice(0, most).join('、') + (names.length > most ? ` 等 ${names.length} 个` : '');
