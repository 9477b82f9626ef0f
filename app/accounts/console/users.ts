/** The pane 用户管理: all accounts in a table, and what can be done with one of them. */
import { checked, on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { pageName, type UserAccount } from '../../core/model/accounts.ts';
import { platform } from '../store.ts';
import { deletionMarks, plainName, removeAccounts, sendDeletion } from './account-changes.ts';
import { isSelf, onlyAdmins, orgName, refusal, roleTag } from './parts.ts';
import { isSelected } from './selection.ts';
import { search, searchKey, shownUsers } from './user-search.ts';

/**
 * Counts by role alone, whatever `active` says.
 */
const adminCount = (): number => platform().users.filter(({ role }) => role === 'admin').length;

/**
 * Counts all accounts, not those that the search leaves. Of 10 accounts with 2 administrators it
 * shows 10, 2 and 8; the stopped ones are counted across both roles, so the figures don't add up
 * to the total.
 */
function figures(): Markup {
  const { users } = platform();
  const stopped = users.filter(({ active }) => !active).length;
  const admins = adminCount();
  const figure = (count: number, label: string, look = '') =>
    html`<div${look && html` class="${look}"`}><b>${count}</b><span>${label}</span></div>`;
  return html`<div class="um-figures">${figure(users.length, '账号总数')}${figure(admins, '管理员', 'info')}${figure(users.length - admins, '普通用户')}${figure(stopped, '已停用', stopped ? 'todo' : '')}</div>`;
}

function viewTags({ pages }: UserAccount): Markup {
  // Asked first, since "all" is an entry of the list like a page and would otherwise be drawn as
  // one tag among others.
  if (pages.includes('all')) return html`<span class="tag info">全部页面</span>`;
  if (!pages.length) return html`<span class="tag todo">未授权</span>`;
  return html`${pages.map((page) => html`<span class="tag">${pageName(page)}</span>`)}`;
}

function editTag({ role, editPages }: UserAccount): Markup {
  // An administrator counts as having everything, whatever editPages holds.
  if (role === 'admin' || editPages.includes('all')) return html`<span class="tag info">全部</span>`;
  return editPages.length
    ? html`<span class="tag ok">${editPages.length} 页</span>`
    : html`<span class="none">只读</span>`;
}

function actions(user: UserAccount): Markup {
  const { id, role, active } = user;
  const self = isSelf(user);
  // Together with `self` this decides whether the delete button is drawn. `qvUmUserDelete` asks
  // both questions again, because the accounts may have changed since the row was drawn.
  const lastAdmin = role === 'admin' && adminCount() <= 1;
  return html`<button type="button" class="text-btn" title="修改账号、姓名、组织、角色、页面权限与密码"${on('click', 'qvUserEdit', id)}>编辑</button>
    <button type="button" class="text-btn" title="到权限矩阵逐个页面勾选"${on('click', 'qvUmUserPermGo', id)}>权限</button>
    <button type="button" class="text-btn" title="密码重置为初始密码"${on('click', 'qvUmResetPwd', id)}>重置密码</button>
    ${!self && html`<button type="button" class="text-btn"${on('click', 'qvUmUserToggle', id)}>${active ? '停用' : '启用'}</button>`}
    ${!self && !lastAdmin && html`<button type="button" class="text-btn danger"${on('click', 'qvUmUserDelete', id)}>删除</button>`}`;
}

function row(user: UserAccount): Markup {
  const { id, username, displayName, orgId, active } = user;
  // The selection lives in selection.ts, so each redraw takes the tick and the highlight from
  // there and not from the old row.
  const selected = isSelected(id);
  const self = isSelf(user);
  return html`<tr data-key="${id}"${selected && html` class="on"`}>
    <td><input type="checkbox" title="选中此账号" aria-label="选中 ${username}"${flag('checked', selected)}${on('change', 'qvUmSelToggle', id, checked)}></td>
    <td class="name" title="${username}"><span class="clamp${self && ' self'}">${username}</span>${self && html` <span class="tag info">当前</span>`}</td>
    <td title="${displayName}"><span class="clamp">${displayName || '—'}</span></td>
    <td title="${orgName(orgId)}"><span class="clamp">${orgName(orgId) || '—'}</span></td>
    <td>${roleTag(user)}</td>
    <td class="um-views">${viewTags(user)}</td>
    <td>${editTag(user)}</td>
    <td>${active ? '正常' : html`<b class="stopped">停用</b>`}</td>
    <td class="um-ops">${actions(user)}</td>
  </tr>`;
}

/**
 * With the checkbox column before them these make nine columns. The cells in `row` and the colspan
 * of the empty table have to change along with this list.
 */
const HEADS = ['账号', '姓名', '所属组织', '角色', '查看范围', '编辑权限', '状态', '操作'];

function table(shown: readonly UserAccount[]): Markup {
  // Tells an empty list of accounts from a search without a match. It is shown when `shown` is
  // empty, and quotes the trimmed, lower-cased key and not the text as typed.
  const none = platform().users.length
    ? `没有匹配「${searchKey()}」的账号`
    : '暂无账号，点右上「＋ 新增用户」创建';
  return html`<table class="table sticky um-users"><thead><tr>
    <th><input type="checkbox" id="umSelPageAll" title="全选 / 取消本页" aria-label="全选 / 取消本页"${on('change', 'qvUmSelPageAll', checked)}></th>${HEADS.map((head) => html`<th>${head}</th>`)}</tr></thead>
    <tbody>${shown.length ? shown.map(row) : html`<tr><td colspan="9"><p class="empty">${none}</p></td></tr>`}</tbody></table>`;
}

const TOOLS_TIP =
  '账号、姓名、组织、角色与页面权限在此维护，细项到「权限管理」逐页授权。只有管理员能打开本页，普通账号看不到入口。台账支持「☑ 一键多选」：勾选行首方框，或一次选中全部搜索结果，即可批量启用、停用、删除或清空选择，密码逐个重置。破坏性操作均需二次确认并列出账号，未选中的账号及其用户名密码、档案一律不变。';

const operations = {
  qvUmRenderUsers(): void {
    const pane = byId('umPaneUsers');
    // The pane is replaced by the refusal, so a table drawn earlier doesn't stay on show once the
    // administrator's right is gone.
    if (!qv.qvIsAdmin()) {
      put(pane, refusal('仅管理员可管理用户。'));
      return;
    }
    // Worked out once, so the rows and the ids handed to `qvUmSelAfterRender` agree.
    const shown = shownUsers();
    put(
      pane,
      html`<section class="panel column">${figures()}
        <header><h3 class="section-title">账号台账</h3>
          <input type="search" class="small" id="umUserSearch" placeholder="搜索账号 / 姓名 / 组织" aria-label="搜索账号 / 姓名 / 组织" autocomplete="off" value="${search.text}"${on('input', 'qvUmUserSearch', value)}>
          <button type="button" class="btn small quiet"${on('click', 'qvUmUserSearchReset')}>清空</button>
          <button type="button" class="btn small" id="umSelAllBtn" title="一键选中当前筛选结果的全部账号（跨页保留）；再次点击取消"${on('click', 'qvUmSelAllFiltered')}>☑ 一键多选</button>
          <button type="button" class="btn small" title="把所有普通账号的密码重置为初始密码（管理员账号不受影响）"${on('click', 'qvUmResetAllPwd')}>⟲ 一键重置密码</button>
          <button type="button" class="btn small main"${on('click', 'qvUmUserAdd')}>＋ 新增用户</button>
          <p class="hint">${TOOLS_TIP}</p></header>
        <div id="umSelBar" data-live="selection" hidden></div>
        <div class="column-body um-table">${table(shown)}</div></section>`,
    );
    // Has to follow `put`: the header checkbox, the button 一键多选 and the selection bar are part of
    // what was just drawn, and the bar starts out empty and hidden.
    qv.qvUmSelAfterRender(shown.map(({ id }) => id));
  },

  qvUmUserSearch(text: string): void {
    // The raw text goes back into the field on the redraw, so a space typed between two words
    // isn't lost. The comparison uses `searchKey`: " Li " searches for "li".
    search.text = text;
    qv.qvUmRenderUsers();
  },

  qvUmUserSearchReset(): void {
    // Takes the same path as typing, so the field and the rows are reset together. The selected
    // accounts stay selected.
    qv.qvUmUserSearch('');
  },

  qvUmUserAdd(): void {
    // The right is asked for here, with a message of its own, before the dialog is opened.
    if (onlyAdmins('仅管理员可新增用户')) qv.qvUserAdd();
  },

  qvUmUserPermGo(id: string): void {
    if (!onlyAdmins('仅管理员可设置权限')) return;
    qv.qvUmNav('perm');
    // The permission pane is opened first and the editor for the account after it. For an id
    // without an account the pane opens alone.
    if (qv.qvUserById(id)) qv.qvUserEdit(id);
  },

  qvUmUserToggle(id: string): void {
    if (!onlyAdmins('仅管理员可停用/启用账号')) return;
    const user = qv.qvUserById(id);
    if (!user) return;
    // The row has no such button for the signed-in account; this holds the same rule for a call
    // that comes from elsewhere.
    if (isSelf(user)) {
      qv.showToast('不能停用当前登录账号', 'error');
      return;
    }
    // Flipped before the texts are put together: the audit and the message below read the new
    // state.
    user.active = !user.active;
    qv.savePlatform();
    const done = user.active ? '恢复启用' : '已停用，无法登录';
    qv.qvAudit('账号', user.active ? '启用账号' : '停用账号', `「${user.username}」${done}`);
    qv.qvUmRenderUsers();
    qv.showToast(`${user.active ? '已启用' : '已停用'}：${user.username}`);
  },

  async qvUmUserDelete(id: string): Promise<void> {
    if (!onlyAdmins('仅管理员可删除账号')) return;
    const user = qv.qvUserById(id);
    if (!user) return;
    // Kept from before the removal, since the audit and the messages still need the name
    // afterwards.
    const { username, role } = user;
    if (isSelf(user)) {
      qv.showToast('不能删除当前登录账号', 'error');
      return;
    }
    // With one administrator left the deletion stops here, before the question. Ordinary accounts
    // pass whatever the count.
    if (role === 'admin' && adminCount() <= 1) {
      qv.showToast('至少保留一个管理员账号', 'error');
      return;
    }
    const question = `确认删除账号「${username}」？\n\n删除后会立即同步到云端，云端账号与密码一并永久删除、不可恢复，该账号在所有设备上都无法登录，其权限配置一并清除，此操作不可撤销。\n\n其干线和方案此后只能在数据中心查看，无法打开；需要保留时请改用「停用」`;
    // Nothing has been changed up to this point, so a no leaves the account as it was.
    if (!confirm(question)) return;
    // Takes a list, as the batch deletion in selection.ts does; both go through the same steps of
    // removing, saving, writing the audit, redrawing and sending.
    removeAccounts([id]);
    qv.savePlatform();
    const mark = `（同步删除云端账号 ${deletionMarks([id])}）`;
    qv.qvAudit('账号', '删除账号', `「${plainName(username)}」及其权限配置被删除${mark}`);
    qv.qvUmRenderUsers();
    // Shown before the wait, as the row is already gone while the deletion is still on its way.
    qv.showToast(`正在同步删除「${username}」到云端…`);
    // The message that the cloud is in step depends on the result; when it is falsy, nothing more
    // is said here.
    if (await sendDeletion([id])) qv.showToast(`已删除账号「${username}」，云端同步完成`);
  },
};
type UsersOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends UsersOperations {}
}

export function install(): void {
  define(operations);
  // `searchKey` itself is handed over as the getter, so a reader gets the key worked out from the
  // current text and not a copy from the time of installing.
  expose('__qvUmUserKey', searchKey);
}
