/** The dialog that makes an account or changes one. */
import { on, tellGone } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { attempt, define, qv } from '../../core/kit/registry.ts';
import { QV_TABS, type UserAccount } from '../../core/model/accounts.ts';
import { same } from '../../core/model/same.ts';
import { reservedName, sameName } from '../names.ts';
import { qvFw2hw } from '../password.ts';
import { platform } from '../store.ts';
import { renameAccount } from './account-changes.ts';
import { hasInitialPassword } from './initial-password.ts';
import { onlyAdmins, roleName } from './parts.ts';

/**
 * Opens and closes the dialog, and also limits readEntries to the checkboxes inside it.
 */
const DIALOG = 'qvUserEditModal';

/** What the dialog writes, in the form of the record. */
type Entries = Pick<
  UserAccount,
  'displayName' | 'orgId' | 'role' | 'pages' | 'editPages' | 'btnPages' | 'canEdit' | 'active'
>;

/**
 * An account needs at least one page to view before it can be saved, so a new one starts with two
 * ticked.
 */
const NEW: Partial<UserAccount> = {
  role: 'user',
  pages: ['monitor', 'spot'],
  editPages: [],
  btnPages: [],
  active: true,
};

/**
 * Each entry holds the class of the checkboxes, the label and the field of the record. readEntries
 * takes the three lists by position, so a change of order here must be made there too; all three
 * are lists of strings, and the types would not tell.
 */
const COLUMNS = [
  ['qv-pv', '查看', 'pages'],
  ['qv-pe', '编辑', 'editPages'],
  ['qv-pb', '按键', 'btnPages'],
] as const;

function rightsTable(user: Partial<UserAccount>): Markup {
  // A list with 'all' ticks the whole column. The boxes carry single pages, so what is read back
  // is the ticked pages by name.
  const has = (list: readonly string[] = [], page: string) => list.includes('all') || list.includes(page);
  return html`<table class="table dense um-rights"><thead><tr><th>页面</th>${COLUMNS.map(([, label]) => html`<th>${label}</th>`)}</tr></thead>
    <tbody>${QV_TABS.map(
      ([page, name]) =>
        html`<tr><td class="name">${name}</td>${COLUMNS.map(
          ([cls, label, list]) =>
            html`<td><input type="checkbox" class="${cls}" value="${page}" aria-label="${name} ${label}"${flag('checked', has(user[list], page))}></td>`,
        )}</tr>`,
    )}</tbody></table>`;
}

function form(id: string, user: Partial<UserAccount>): Markup {
  // No choice counts as '', so an account without an organisation shows 未分配.
  const option = (value: string, label: string, chosen: string | undefined) =>
    html`<option value="${value}"${flag('selected', value === (chosen ?? ''))}>${label}</option>`;
  // Enter in one of the text fields does the same as the button 保存.
  const save = on('enterkey', 'qvUserSave', id);
  // An empty id stands for a new account and changes what an empty password means: the initial
  // password for a new account, no change for an existing one.
  return html`<div class="um-form um-account">
      <label class="field">用户名<input type="text" id="qvEdU" autocomplete="off" spellcheck="false" value="${user.username}"${save}></label>
      <label class="field">姓名（显示名）<input type="text" id="qvEdName" autocomplete="off" placeholder="如：路小安（可选，用于组织管理展示）" value="${user.displayName}"${save}></label>
      <label class="field">所属组织<select id="qvEdOrg">${option('', '未分配', user.orgId)}${platform().orgs.map((org) => option(org.id, org.name, user.orgId))}</select></label>
      <label class="field">密码${id && '（留空不改）'}<input type="password" id="qvEdP" autocomplete="new-password" placeholder="${id ? '留空=不修改' : '留空=使用初始密码'}"${save}></label>
      <label class="field">角色<select id="qvEdRole">${option('user', '普通用户', user.role)}${option('admin', '管理员', user.role)}</select></label>
      <div class="um-wide"><p class="field">页面权限（查看 / 编辑 / 按键）</p>${rightsTable(user)}
        <p class="hint">查看=可见该页签；编辑=可修改并保存配置；按键=可使用计算/优化/新建/删除/模拟等操作按钮。仅管理员可设置他人权限。</p></div></div>
    <div class="dialog-foot"><label class="check"><input type="checkbox" class="switch" id="qvEdActive"${flag('checked', user.active)}>启用</label>
      <button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>取消</button><button type="button" class="btn main"${on('click', 'qvUserSave', id)}>保存</button></div>`;
}

/**
 * A field that is not in the document reads as empty text.
 */
const entryIn = (id: string): string => byId<HTMLInputElement | HTMLSelectElement>(id)?.value ?? '';

/** Who may work on a page sees it. */
function withViews<T extends Pick<Entries, 'pages' | 'editPages' | 'btnPages'>>(
  rights: T,
): T & { canEdit: boolean } {
  // With pages ['spot'] and editPages ['config'], the views become ['spot', 'config']; the Set
  // keeps a page from standing there twice. 'all' covers every page already and is left as it is.
  // canEdit is worked out from editPages here, so it must not be set by itself.
  const { pages, editPages, btnPages } = rights;
  const views = pages.includes('all') ? pages : [...new Set([...pages, ...editPages, ...btnPages])];
  return { ...rights, pages: views, canEdit: editPages.length > 0 };
}

/**
 * Reads the form as it stands in the document, so the dialog has to be drawn first.
 */
function readEntries(): Entries {
  const [pages, editPages, btnPages] = COLUMNS.map(([cls]) =>
    [...document.querySelectorAll<HTMLInputElement>(`#${DIALOG} .${cls}:checked`)].map(({ value }) => value),
  );
  // Views are completed before problemOf counts them, so a single tick under 编辑 or 按键 is enough to
  // pass its check for a page.
  return withViews({
    displayName: entryIn('qvEdName').trim(),
    orgId: entryIn('qvEdOrg'),
    role: entryIn('qvEdRole') === 'admin' ? 'admin' : 'user',
    pages,
    editPages,
    btnPages,
    active: byId<HTMLInputElement>('qvEdActive')?.checked ?? false,
  });
}

/** The account when the dialog opened, and what the dialog said of it. */
let opened: { user: Partial<UserAccount>; entries: Partial<UserAccount> } = { user: {}, entries: {} };

/** What another administrator has changed since the dialog opened stays, unless it was changed here too. */
function latest(user: UserAccount, entries: Partial<UserAccount>): Partial<UserAccount> {
  // Say the dialog opened with orgId 'o_1' and the record has since moved to 'o_2'. If the dialog
  // still says 'o_1', the field is left out and 'o_2' stays; if it says 'o_3', the entry is kept
  // and wins. Entries are compared with what the form said at opening, not with the record,
  // because the form reads a missing value as ''.
  const fields = Object.entries(entries) as [keyof UserAccount, unknown][];
  const isTheirs = (field: keyof UserAccount, entry: unknown): boolean =>
    same(entry, opened.entries[field]) && !same(user[field], opened.user[field]);
  return Object.fromEntries(fields.filter(([field, entry]) => !isTheirs(field, entry)));
}

function change(user: UserAccount, typed: string, password: string, entries: Entries): void {
  // The name is taken out of the changes, since a new name also needs the mark and the moved
  // binding that renameAccount sees to. When latest leaves the name out, the present one stands in
  // and renameAccount returns at once.
  const { username = user.username, ...changes } = latest(user, { ...entries, username: typed });
  renameAccount(user, username);
  // An empty password field leaves the password alone.
  if (password) qv.qvSetPwd(user, password);
  Object.assign(user, changes);
  // One of two administrators may have taken the view of a page on which the other has let him work.
  Object.assign(user, withViews(user));
  const state = entries.active ? '启用' : '停用';
  qv.qvAudit(
    '账号',
    '修改账号',
    `「${username}」角色=${roleName(entries)}，页面权限 ${entries.pages.length} 项，${password && '已重置密码，'}状态=${state}`,
  );
}

/**
 * Without a typed password this relies on the caller having checked that an initial one exists:
 * qvInitPwdApply would only give false, and the account would be stored without a password.
 */
function add(username: string, password: string, entries: Entries): void {
  const user: UserAccount = { id: `u_${Date.now()}`, username, ...entries };
  if (password) qv.qvSetPwd(user, password);
  else qv.qvInitPwdApply(user);
  platform().users.push(user);
  const name = entries.displayName && `（${entries.displayName}）`;
  qv.qvAudit(
    '账号',
    '新增账号',
    `「${username}」${name}，角色=${roleName(entries)}，页面权限 ${entries.pages.length} 项`,
  );
}

/**
 * Gives the first problem found, or '' when there is none. The account's own id is left out of the
 * search for the same name, so it can be saved under the name it has.
 */
function problemOf(id: string, username: string, { pages }: Entries): string {
  if (!username) return '请填写用户名';
  const reserved = reservedName(username);
  if (reserved) return reserved;
  if (!pages.length) return '至少勾选一个「查看」页面';
  const taken = platform().users.some((other) => other.id !== id && sameName(other.username, username));
  return taken ? `已存在同名用户「${username}」，请换一个用户名` : '';
}

const operations = {
  qvUserAdd(): void {
    qv.qvUserEdit();
  },

  /** Without an id, for a new account. */
  qvUserEdit(id = ''): void {
    const user = id ? qv.qvUserById(id) : NEW;
    // An id that belongs to no account opens nothing.
    if (!user) return;
    qv.qvModal(DIALOG, id ? '编辑用户' : '新增用户', form(id, user), { focus: !id });
    // Has to follow qvModal, because the entries are read from the form just drawn. The record is
    // copied one level deep: fields set later don't reach the copy, but a list changed in place
    // would change in both, and latest would miss it. The name is trimmed as in qvUserSave, so
    // that the two can be compared.
    opened = { user: { ...user }, entries: { ...readEntries(), username: entryIn('qvEdU').trim() } };
  },

  qvUserSave(id = ''): void {
    if (!onlyAdmins('仅管理员可保存账号配置')) return;
    const username = entryIn('qvEdU').trim();
    // As it is read when somebody signs in; blanks alone are no password.
    const password = qvFw2hw(entryIn('qvEdP')).trim();
    const entries = readEntries();
    const problem = problemOf(id, username, entries);
    // The dialog stays open with what was typed, so it can be put right.
    if (problem) {
      qv.showToast(problem, 'error');
      return;
    }
    if (id) {
      const user = qv.qvUserById(id);
      // The account may have been deleted while the dialog was open; its name is then known only
      // from the copy made at opening.
      if (!user) {
        tellGone(`账号「${opened.user.username}」`);
        return;
      }
      change(user, username, password, entries);
    } else {
      // hasInitialPassword tells the user itself what is missing.
      if (!password && !hasInitialPassword()) return;
      add(username, password, entries);
    }
    qv.savePlatform();
    qv.qvCloseModal(DIALOG);
    qv.qvApplyPageAccess();
    attempt('qvUmRender');
    qv.showToast('用户已保存');
  },
};
type AccountDialogOperations = typeof operations;
/**
 * Adds the operations to the type of the registry, so that other modules can call them through qv
 * with their types checked.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends AccountDialogOperations {}
}

export function install(): void {
  define(operations);
}
