/** The pane 组织管理, its first half: the organisations. Below or beside it stands who belongs to them. */
import { on, tellGone } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { Org } from '../../core/model/accounts.ts';
import { platform } from '../store.ts';
import { membersCard } from './members.ts';
import { onlyAdmins, orgName } from './parts.ts';

const DIALOG = 'qvUmOrgEditModal';

/** An organisation with every level below it, also where parents go round in a circle. */
export function withLevelsBelow(orgs: readonly Org[], id: string): Set<string> {
  // A Set that grows while it is being walked also visits the new members, so each level found is
  // searched in turn. Adding a member again changes nothing, which ends the walk in a circle. The
  // result holds the given id itself, even when nothing lies below it.
  const found = new Set([id]);
  for (const above of found) for (const org of orgs) if (org.parentId === above) found.add(org.id);
  return found;
}

function row({ id, name, parentId }: Org): Markup {
  // Counts direct members only; those of lower levels are counted in their own rows.
  const members = platform().users.filter(({ orgId }) => orgId === id).length;
  return html`<tr data-key="${id}"><td class="name" title="${name}">${name}</td><td>${orgName(parentId) || '—'}</td><td class="num">${members}</td>
    <td class="ops"><button type="button" class="text-btn"${on('click', 'qvUmOrgModal', id)}>重命名</button><button type="button" class="text-btn danger"${on('click', 'qvUmOrgDel', id)}>删除</button></td></tr>`;
}

function orgCard(): Markup {
  const { orgs } = platform();
  return html`<section class="panel column"><header><h3 class="section-title">组织单元</h3>
      <button type="button" class="btn small main"${on('click', 'qvUmOrgModal')}>＋ 新增组织</button></header>
    <div class="column-body um-table">${
      orgs.length
        ? html`<table class="table sticky"><thead><tr><th>组织名称</th><th>上级组织</th><th class="num">成员数</th><th class="ops">操作</th></tr></thead><tbody>${orgs.map(row)}</tbody></table>`
        : html`<p class="empty">暂无组织。点击「＋ 新增组织」创建，如「澄岚市交警支队」，可再建下级「城东大队」。</p>`
    }</div></section>`;
}

/** The organisation when the dialog opened. */
let opened: Partial<Org> = {};

const operations = {
  qvUmRenderOrg(): void {
    // Both halves are drawn together, since a change of organisations also alters the choices and
    // names in the members' rows.
    put(byId('umPaneOrg'), html`<div class="um-orgs">${orgCard()}${membersCard()}</div>`);
  },

  /** Without an id, for a new organisation. */
  qvUmOrgModal(id = ''): void {
    if (!onlyAdmins('仅管理员可操作')) return;
    const { orgs } = platform();
    // The empty id of a new organisation finds none, and the form starts blank.
    const org = orgs.find((other) => other.id === id);
    // An empty parent becomes null, just as qvUmOrgSave reads it from the form; otherwise ''
    // against null would pass for a change.
    opened = { name: org?.name, parentId: org?.parentId || null };
    const option = (value: string, label: string) =>
      html`<option value="${value}"${flag('selected', value === (org?.parentId ?? ''))}>${label}</option>`;
    // The organisation itself is not among the parents on offer.
    qv.qvModal(
      DIALOG,
      id ? '重命名组织' : '新增组织',
      html`<div class="um-form"><label class="field">组织名称<input type="text" id="qvUmOrgName" autocomplete="off" placeholder="如：澄岚市交警支队" value="${org?.name}"${on('enterkey', 'qvUmOrgSave', id)}></label>
        <label class="field">上级组织<select id="qvUmOrgParent">${option('', '（无 · 顶级）')}${orgs.filter((other) => other !== org).map((other) => option(other.id, other.name))}</select></label></div>
      <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>取消</button><button type="button" class="btn main"${on('click', 'qvUmOrgSave', id)}>保存</button></div>`,
      { focus: true },
    );
  },

  qvUmOrgSave(id = ''): void {
    if (!onlyAdmins()) return;
    const store = platform();
    const name = (byId<HTMLInputElement>('qvUmOrgName')?.value ?? '').trim();
    const parentId = byId<HTMLSelectElement>('qvUmOrgParent')?.value || null;
    // Names are compared exactly, after trimming. The organisation's own id is left out, so it can
    // be saved under the name it has.
    if (!name || store.orgs.some((org) => org.id !== id && org.name === name)) {
      qv.showToast(name ? '已存在同名组织' : '请填写组织名称', 'error');
      return;
    }
    const org = store.orgs.find((other) => other.id === id);
    // Without this check, an organisation deleted in the meantime would be added again below under
    // a new id.
    if (id && !org) {
      qv.showToast('组织已不存在，无法保存', 'error');
      return;
    }
    // The parent may have been deleted since the dialog was drawn, and the link would then lead
    // nowhere.
    if (parentId && !store.orgs.some((other) => other.id === parentId)) {
      tellGone('所选的上级组织');
      return;
    }
    // Only a new organisation gets here without a record, because a lost one has been turned away
    // above.
    if (!org) store.orgs.push({ id: `o_${Date.now().toString(36)}`, name, parentId });
    // What another administrator has changed since the dialog opened stays.
    if (org && name !== opened.name) org.name = name;
    // Say it opened under 'o_1' and has since been moved to 'o_2'. If only the name was edited
    // here, the form still says 'o_1', which equals the opening value, and 'o_2' stays.
    if (org && parentId !== opened.parentId) org.parentId = parentId;
    qv.savePlatform();
    qv.qvCloseModal(DIALOG);
    qv.qvUmRenderOrg();
    const place = parentId ? `，上级：${orgName(parentId) || parentId}` : '（顶级）';
    qv.qvAudit('组织', id ? '修改组织' : '新增组织', `「${name}」${place}`);
    qv.showToast('组织已保存');
  },

  qvUmOrgDel(id: string): void {
    if (!onlyAdmins()) return;
    const store = platform();
    const org = store.orgs.find((other) => other.id === id);
    if (!org || !confirm(`确认删除组织「${org.name}」？其下级组织一并删除，成员变为「未分配」。`)) return;
    // The set includes the organisation itself, so one filter removes it along with its lower
    // levels.
    const gone = withLevelsBelow(store.orgs, id);
    store.orgs = store.orgs.filter((other) => !gone.has(other.id));
    // No account may keep pointing to an organisation that is gone. Members of the lower levels
    // are released too, and other accounts are left alone.
    for (const user of store.users) if (user.orgId && gone.has(user.orgId)) user.orgId = '';
    qv.savePlatform();
    qv.qvUmRenderOrg();
    // The record has left the list, but org still holds it, so its name can be logged.
    qv.qvAudit('组织', '删除组织', `「${org.name}」及其下级组织；相关成员改为未分配`);
    qv.showToast('组织已删除');
  },
};
type OrganisationOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends OrganisationOperations {}
}

/**
 * The operations can be called through qv only once this has run; importing the module registers
 * nothing.
 */
export function install(): void {
  define(operations);
}
