/** The pane 权限管理: every account against every page. A tick counts at once. */
import { checked, on } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { type PageList, pageName, QV_TABS, type UserAccount } from '../../core/model/accounts.ts';
import type { Right } from '../rights.ts';
import { platform } from '../store.ts';
import { onlyAdmins, refusal, roleName } from './parts.ts';

/**
 * Each row ties a right to the account's list that holds it, then the short label for the column
 * heads and the full name for titles and the audit. `as const` keeps the list names literal, so
 * `next[list]` and `user[list]` stay typed.
 */
const LEVELS = [
  ['view', 'pages', '查', '查看'],
  ['edit', 'editPages', '编', '编辑'],
  ['btn', 'btnPages', '操', '操作'],
] as const;

/**
 * Hands back the same array when nothing has to be added, so a page doesn't appear twice;
 * otherwise builds a new one and leaves the given list alone.
 */
function withPage(list: PageList = [], page: string): PageList {
  return list.includes('all') || list.includes(page) ? list : [...list, page];
}

/** "all" gives way to the pages that it stands for. */
function withoutPage(list: PageList = [], page: string): PageList {
  // Written out before the filter, because taking one page from a bare "all" would otherwise
  // change nothing or lose the rest. With tabs a, b and c, ["all"] without b becomes [a, c].
  const pages = list.includes('all') ? [...QV_TABS.map(([key]) => key), ...list] : list;
  return [...new Set<string>(pages)].filter((key) => key !== page && key !== 'all');
}

type Rights = Pick<UserAccount, 'pages' | 'editPages' | 'btnPages' | 'canEdit'>;

/** Who may work on a page sees it, and who doesn't see it can't work on it. */
export function withRight(user: Rights, page: string, level: Right, on: boolean): Rights {
  const { pages, editPages, btnPages } = user;
  // A fresh object whose lists are replaced and not altered, so the account stays as it was until
  // the caller assigns the result.
  const next = { pages, editPages, btnPages };
  for (const [key, list] of LEVELS) {
    // Granting "edit" for page p to somebody with no rights gives pages [p] and editPages [p];
    // btnPages stays as it was.
    if (on && (key === level || key === 'view')) next[list] = withPage(next[list], page);
    // Taking "view" empties the page out of all three lists, while taking "edit" leaves "view" and
    // "btn" in place.
    if (!on && (key === level || level === 'view')) next[list] = withoutPage(next[list], page);
  }
  // Derived anew each time: true as long as one page, or "all", is left in editPages.
  return { ...next, canEdit: !!next.editPages?.length };
}

function boxes(user: UserAccount): Markup {
  const { id, role, username } = user;
  // One cell spans the columns of all tabs, so an administrator's row has no boxes to tick.
  if (role === 'admin') return html`<td class="um-all" colspan="${QV_TABS.length}">全部权限</td>`;
  const disabled = !qv.qvIsAdmin();
  return html`${QV_TABS.map(
    ([page, name]) =>
      html`<td class="um-levels">${LEVELS.map(([level, list, , title]) => {
        const ticked = user[list].includes('all') || user[list].includes(page);
        return html`<input type="checkbox" title="${title}" aria-label="${username} ${name} ${title}"${flag('checked', ticked)}${flag('disabled', disabled)}${on('change', 'qvUmPerm', id, page, level, checked)}>`;
      })}</td>`,
  )}`;
}

function row(user: UserAccount): Markup {
  const { id, username, role, active } = user;
  return html`<tr data-key="${id}">
    <td class="name" title="${username}"><span class="clamp">${username}</span> <button type="button" class="um-key" title="把「${username}」的密码重置为初始密码" aria-label="把「${username}」的密码重置为初始密码"${on('click', 'qvUmResetPwd', id)}>🔑</button></td>
    <td>${role === 'admin' ? html`<b class="self">${roleName(user)}</b>` : roleName(user)}</td>
    ${boxes(user)}
    <td>${active ? '正常' : html`<b class="bad">停用</b>`}</td></tr>`;
}

const TIP =
  '新增 / 删除账号、停用启用、重置密码请到「👥 用户管理」；本页只按页面逐个授权。查看＝可见页签；编辑＝可修改并保存配置；操作＝计算/优化/新建/删除等按键。勾选「编/操」自动附带「查」，修改即时生效。';

const operations = {
  qvUmRenderPerm(): void {
    const pane = byId('umPanePerm');
    if (!qv.qvIsAdmin()) {
      put(pane, refusal('仅管理员可设置权限。'));
      return;
    }
    const isSet = qv.qvInitPwdIsSet();
    put(
      pane,
      html`<section class="panel column"><header><h3 class="section-title">页面权限矩阵</h3>
          <button type="button" class="btn small" title="查看与修改初始密码；用户忘记密码时在此重置"${on('click', 'qvInitPwdModal')}>🔑 初始密码 <span class="tag ${isSet ? 'ok' : 'todo'}">${isSet ? '已设置' : '未设置'}</span></button>
          <button type="button" class="btn small" title="把所有普通账号的密码重置为初始密码（管理员账号不受影响）"${on('click', 'qvUmResetAllPwd')}>⟲ 一键重置全部账号</button>
          <p class="hint">${TIP}<br>新增账号未填密码时自动使用初始密码；用户忘记密码，点账号右侧「🔑」即可重置。</p></header>
        <div class="column-body um-table"><table class="table sticky um-matrix"><thead><tr><th>账号</th><th>角色</th>${QV_TABS.map(
          ([, name]) =>
            html`<th class="um-levels">${name}<span>${LEVELS.map(([, , label]) => html`<i>${label}</i>`)}</span></th>`,
        )}<th>状态</th></tr></thead><tbody>${platform().users.map(row)}</tbody></table></div></section>`,
    );
  },

  qvUmPerm(id: string, page: string, level: Right, on: boolean): void {
    if (!onlyAdmins('仅管理员可修改权限')) {
      // The browser has already flipped the box when the change arrives; drawing again goes back
      // to the stored rights.
      qv.qvUmRenderPerm();
      return;
    }
    const user = qv.qvUserById(id);
    // An unknown level leaves `name` undefined, and the next line then returns before anything is
    // changed.
    const [, , , name] = LEVELS.find(([key]) => key === level) ?? [];
    if (!user || !name) return;
    // `savePlatform` gets no argument, so the new lists have to be in the account itself before it
    // is called.
    Object.assign(user, withRight(user, page, level, on));
    qv.savePlatform();
    qv.qvApplyPageAccess();
    const detail = `账号「${user.username}」${on ? '获得' : '失去'}「${pageName(page)}」的${name}权限`;
    qv.qvAudit('权限', `${on ? '授予' : '收回'}权限`, detail);
    // One tick can alter several boxes: granting "edit" also ticks "view", and taking "view"
    // unticks the other two.
    qv.qvUmRenderPerm();
  },
};
type PermissionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PermissionOperations {}
}

export function install(): void {
  define(operations);
}
