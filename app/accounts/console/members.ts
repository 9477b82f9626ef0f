/** The pane 组织管理, its second half: what accounts are called, and to which organisation they belong. */
import { on, tellGone, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { attempt, define, expose, qv } from '../../core/kit/registry.ts';
import type { UserAccount } from '../../core/model/accounts.ts';
import { reservedName, sameName } from '../names.ts';
import { platform } from '../store.ts';
import { renameAccount } from './account-changes.ts';
import { isSelf, onlyAdmins, orgName, roleTag } from './parts.ts';

const DIALOG = 'qvUmNamedModal';

/** Organisations that are picked and not saved yet, by account. */
const __qvUmOrgPending = new Map<string, { orgId: string }>();
/** Names that are typed and not saved yet. */
const typedNames = new Map<string, string>();

/**
 * Gives null when the row is not drawn; the callers have to allow for that.
 */
const fieldOf = (id: string): HTMLInputElement | null => byId<HTMLInputElement>(`umUserAcc_${id}`);

/** What was picked for an account, if it is something else than it has. */
function pickedOrg({ id, orgId }: UserAccount): string | undefined {
  // A missing organisation and '' are the same. For an account in 'o_1', picking 'o_1' again gives
  // undefined, while picking 未分配 gives ''. So '' is a real pick, and callers must compare with
  // undefined instead of testing for truth.
  const picked = __qvUmOrgPending.get(id)?.orgId;
  return picked === (orgId ?? '') ? undefined : picked;
}

/**
 * Shows unsaved names and picks in place of the stored ones, so a redraw loses neither. data-old
 * keeps the stored name, against which qvUmAccInput compares.
 */
function row(user: UserAccount): Markup {
  const { id, username, displayName, orgId } = user;
  const picked = pickedOrg(user);
  const typed = typedNames.get(id);
  // With ?? a picked '' still goes before the stored organisation; with || it would be passed
  // over.
  const option = (value: string, label: string) =>
    html`<option value="${value}"${flag('selected', value === (picked ?? orgId ?? ''))}>${label}</option>`;
  return html`<tr data-key="${id}">
    <td><input type="text" id="umUserAcc_${id}" class="flat${isSelf(user) && ' self'}${typed !== undefined && ' changed'}" value="${typed ?? username}" data-old="${username}" aria-label="账号 ${username}" spellcheck="false" autocomplete="off" title="管理员可直接修改登录账号，改完点本行「保存」"${flag('readonly', !qv.qvIsAdmin())}${on('input', 'qvUmAccInput', id)}></td>
    <td title="${displayName}">${displayName || '—'}</td>
    <td><select class="flat${picked !== undefined && ' changed'}" aria-label="${username} 所属组织"${on('change', 'qvUmUserOrgSel', id, value)}>${option('', '未分配')}${platform().orgs.map((org) => option(org.id, org.name))}</select></td>
    <td>${roleTag(user)}</td>
    <td class="ops">${picked !== undefined && html`<span class="tag todo">未保存</span>`}<button type="button" class="text-btn save"${on('click', 'qvUmUserRowSave', id)}>保存</button><button type="button" class="text-btn"${on('click', 'qvUmNamedModal', id)}>命名</button></td></tr>`;
}

/**
 * qvUmRenderOrg draws this card together with the organisations, and does so after each pick. What
 * is unsaved in other rows survives in the two maps, not in the fields.
 */
export function membersCard(): Markup {
  return html`<section class="panel column"><header><h3 class="section-title">用户命名与归属</h3>
      <p class="hint">账号列可直接修改（管理员）：改完点本行「保存」，登录账号立即变更；姓名请点「命名」。</p></header>
    <div class="column-body um-table"><table class="table sticky um-rows"><thead><tr><th>账号</th><th>姓名</th><th>所属组织</th><th>角色</th><th class="ops">操作</th></tr></thead><tbody>${platform().users.map(row)}</tbody></table></div></section>`;
}

/**
 * Expects a trimmed name and gives the first problem, or '' when there is none. The length is that
 * of a JavaScript string, in which an emoji mostly counts as two or more.
 */
function nameProblem(id: string, name: string): string {
  if (!name) return '账号不能为空';
  if (name.length < 2 || name.length > 24) return `账号需 2–24 个字符（当前 ${name.length} 个）`;
  if (/\s/.test(name)) return '账号不能包含空格';
  if (/[\\/'"<>]/.test(name)) return '账号不能包含 \\ / \' " < > 等特殊字符';
  const reserved = reservedName(name);
  if (reserved) return reserved;
  const taken = platform().users.some((other) => other.id !== id && sameName(other.username, name));
  return taken ? `已存在账号「${name}」，请换一个` : '';
}

/** Tells how the organisation has changed. */
function moveTo(user: UserAccount, orgId: string): string {
  // Has to be put together before the field is overwritten, as it names the old organisation too.
  // Saving is left to the caller.
  const move = `${orgName(user.orgId) || '未分配'} → ${orgName(orgId) || '未分配'}`;
  user.orgId = orgId;
  qv.qvAudit('组织', '调整归属', `账号「${user.username}」：${move}`);
  return move;
}

const operations = {
  /** Marks a name that is being changed. */
  qvUmAccInput(id: string): void {
    const field = fieldOf(id);
    if (!field) return;
    // Compared without the blanks at the ends but kept as typed, so a redraw gives back exactly
    // what stood in the field. Typing the old name again drops the draft.
    const isChanged = field.value.trim() !== field.dataset.old;
    field.classList.toggle('changed', isChanged);
    if (isChanged) typedNames.set(id, field.value);
    else typedNames.delete(id);
  },

  qvUmUserOrgSel(id: string, orgId: string): void {
    // The redraw brings the mark 未保存. Picking the stored organisation again leaves an entry in the
    // map, which pickedOrg takes for no change.
    __qvUmOrgPending.set(id, { orgId });
    qv.qvUmRenderOrg();
  },

  qvUmUserRowSave(id: string): void {
    if (!onlyAdmins('仅管理员可修改账号')) return;
    const user = qv.qvUserById(id);
    if (!user) return;
    const field = fieldOf(id);
    // Kept apart because renameAccount overwrites the name, and the messages need the old one.
    const { username: old } = user;
    const name = field ? field.value.trim() : old;
    const changes: string[] = [];
    // Only a changed name is checked, so an account whose present name breaks the rules can still
    // change its organisation.
    if (name !== old) {
      const problem = nameProblem(id, name);
      if (problem) {
        qv.showToast(problem, 'error');
        // Only an empty field gets the old name back; other refused names stay to be corrected.
        // Setting a value from code fires no input event, so the mark and the draft are cleared by
        // calling qvUmAccInput.
        if (!name && field) {
          field.value = old;
          qv.qvUmAccInput(id);
        }
        // Leaves before the organisation is touched: with a refused name nothing of the row is
        // saved, and the pick stays pending.
        return;
      }
      renameAccount(user, name);
      changes.push(`账号「${old}」→「${name}」`);
      qv.qvAudit('账号', '修改账号', `「${old}」改名为「${name}」`);
    }
    // Comes after the renaming, so the log entry for the move carries the new name.
    const picked = pickedOrg(user);
    if (picked !== undefined) changes.push(`归属 ${moveTo(user, picked)}`);
    // Both drafts have to go before the redraw below, or the row would be drawn from them.
    __qvUmOrgPending.delete(id);
    typedNames.delete(id);
    if (changes.length) {
      qv.savePlatform();
      attempt('qvRenderUserBar');
      // Not waited for, which is why the message says that the sending is under way and not that
      // it is done.
      void qv.qvCloudPush();
    }
    qv.qvUmRenderOrg();
    qv.showToast(changes.length ? `已保存：${changes.join('；')}，正在同步云端` : '账号与归属均无改动');
  },

  qvUmNamedModal(id: string): void {
    // Yields nothing both for a user who is no administrator and for an unknown id.
    const user = onlyAdmins() && qv.qvUserById(id);
    if (!user) return;
    qv.qvModal(
      DIALOG,
      `用户命名 · ${user.username}`,
      html`<label class="field">姓名（显示名）<input type="text" id="qvUmDn" autocomplete="off" placeholder="如：路小安" value="${user.displayName}"${on('enterkey', 'qvUmNamedSave', id)}></label>
      <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>取消</button><button type="button" class="btn main"${on('click', 'qvUmNamedSave', id)}>保存</button></div>`,
      { focus: true },
    );
  },

  qvUmNamedSave(id: string): void {
    if (!onlyAdmins()) return;
    const user = qv.qvUserById(id);
    const field = byId<HTMLInputElement>('qvUmDn');
    // The account may have been deleted while the dialog was open; there is nothing left to save
    // to, so the dialog closes.
    if (!user) {
      qv.qvCloseModal(DIALOG);
      tellGone('该账号');
      return;
    }
    if (field) {
      // A missing name counts as '', so saving an empty field over it writes no log entry.
      const { username, displayName: old = '' } = user;
      const name = field.value.trim();
      user.displayName = name;
      qv.savePlatform();
      if (name !== old)
        qv.qvAudit('账号', '修改姓名', `账号「${username}」：${old || '（空）'} → ${name || '（空）'}`);
    }
    qv.qvCloseModal(DIALOG);
    qv.qvUmRender();
    qv.showToast('已保存');
  },

  /** Sets one field of an account, for scripts. */
  qvUmUserMeta<K extends keyof UserAccount>(id: string, field: K, value: UserAccount[K]): void {
    const user = onlyAdmins() && qv.qvUserById(id);
    if (!user) return;
    // A real change of organisation goes through moveTo, which logs it. Missing values count as ''
    // in the comparison, so going from undefined to '' is no move and is simply stored.
    if (field === 'orgId' && (value ?? '') !== (user.orgId ?? '')) moveTo(user, String(value ?? ''));
    else user[field] = value;
    qv.savePlatform();
  },
};
type MemberOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends MemberOperations {}
}

export function install(): void {
  define(operations);
  // Gives scripts the map itself, not a copy.
  expose('__qvUmOrgPending', () => __qvUmOrgPending);
}
