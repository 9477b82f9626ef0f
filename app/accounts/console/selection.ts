/** Several accounts at once: which are selected, across all searches, and what is done with them. */
import { on } from '../../core/kit/events.ts';
import { byId, html, put, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { platform } from '../store.ts';
import { deletionMarks, plainName, removeAccounts, sendDeletion } from './account-changes.ts';
import { nameList, onlyAdmins } from './parts.ts';
import { shownUsers } from './user-search.ts';

/**
 * Holds ids and not accounts, so a selection outlives a change of search or a redraw. An id may
 * outlast its account; `qvUmSelIds` passes over such ids.
 */
const __qvUmSel = new Set<string>();
export const isSelected = (id: string): boolean => __qvUmSel.has(id);

const mayBatch = (): boolean => onlyAdmins('仅管理员可批量操作账号');

/**
 * Falls back to the id when the account is gone, so names have to be read before a deletion.
 */
const namesOf = (ids: readonly string[]): string[] => ids.map((id) => qv.qvUserById(id)?.username ?? id);

const select = (ids: readonly string[], on: boolean): void => {
  for (const id of ids) {
    if (on) __qvUmSel.add(id);
    else __qvUmSel.delete(id);
  }
  // Called through the registry: users.ts imports `isSelected` from here, and importing it back
  // would close a circle.
  qv.qvUmRenderUsers();
};

/** The selected accounts without the signed-in one, which takes part in nothing. */
const targets = (): string[] => {
  // Without a session this is undefined, and the filter below then leaves out nobody.
  const own = platform().session?.userId;
  return qv.qvUmSelIds().filter((id) => id !== own);
};

const operations = {
  /** The selected accounts that exist, in their order. */
  qvUmSelIds(): string[] {
    // Walks the accounts and not the set, which gives the order of the table instead of the order
    // of the clicks.
    return platform().users.flatMap(({ id }) => (__qvUmSel.has(id) ? [id] : []));
  },

  qvUmSelVisibleIds(): string[] {
    return shownUsers().map(({ id }) => id);
  },

  /** The table has a single page. */
  qvUmSelPageIds(): string[] {
    return qv.qvUmSelVisibleIds();
  },

  qvUmSelAfterRender(drawn: readonly string[]): void {
    tolerate('qvUmSelAfterRender', () => {
      const head = byId<HTMLInputElement>('umSelPageAll');
      const count = drawn.filter(isSelected).length;
      if (head) {
        // Of 5 drawn rows, 5 selected tick the box and 2 make it indeterminate. Asking for more
        // than 0 keeps it empty when no row is drawn, where 0 equals 0.
        head.checked = count > 0 && count === drawn.length;
        head.indeterminate = count > 0 && count < drawn.length;
      }
      qv.qvUmSelBarRender();
    });
  },

  qvUmSelBarRender(): void {
    const ids = qv.qvUmSelIds();
    const visible = qv.qvUmSelVisibleIds();
    const inside = visible.filter(isSelected).length;
    // The label turns to 取消全选 when all that the search shows is selected, matching what
    // `qvUmSelAllFiltered` will then do. An empty result keeps the other label.
    setText('umSelAllBtn', inside && inside === visible.length ? '☐ 取消全选' : '☑ 一键多选');
    const bar = byId('umSelBar');
    show(bar, ids.length > 0);
    put(
      bar,
      ids.length
        ? html`<span>已选 <b>${ids.length}</b> 个账号</span>${
            inside !== ids.length &&
            html`<span class="hint">当前筛选内 ${inside} 个，其余为跨页 / 其它条件保留</span>`
          }
          <button type="button" class="text-btn"${on('click', 'qvUmSelBatchToggle', true)}>批量启用</button>
          <button type="button" class="text-btn"${on('click', 'qvUmSelBatchToggle', false)}>批量停用</button>
          <button type="button" class="text-btn"${on('click', 'qvUmSelBatchResetPwd')}>批量重置密码</button>
          <button type="button" class="text-btn danger"${on('click', 'qvUmSelBatchDelete')}>批量删除</button>
          <button type="button" class="text-btn plain"${on('click', 'qvUmSelClear')}>清空选择</button>
          <span class="hint names">${nameList(namesOf(ids), 6)}</span>`
        : html``,
    );
  },

  qvUmSelToggle(id: string, on: boolean): void {
    if (mayBatch()) select([id], on);
  },

  qvUmSelPageAll(on: boolean): void {
    if (mayBatch()) select(qv.qvUmSelPageIds(), on);
  },

  /** Selects all that the search shows, or lets go of them when they are selected. */
  qvUmSelAllFiltered(): void {
    if (!mayBatch()) return;
    const visible = qv.qvUmSelVisibleIds();
    // Has to come before `every`, which is true for an empty list and would report 0 selections as
    // cancelled.
    if (!visible.length) {
      qv.showToast('当前筛选结果为空，没有可多选的账号', 'error');
      return;
    }
    // With 3 of 5 shown accounts selected, the first press adds the other 2 and the next one lets
    // go of all 5. Selected accounts outside the search are untouched.
    const all = visible.every(isSelected);
    select(visible, !all);
    qv.showToast(
      all
        ? `已取消当前筛选结果的 ${visible.length} 个选择`
        : `已一键多选当前筛选结果的 ${visible.length} 个账号（跨页保留）`,
    );
  },

  qvUmSelClear(): void {
    // Counted before the set is emptied, since the message depends on it.
    const count = qv.qvUmSelIds().length;
    __qvUmSel.clear();
    qv.qvUmRenderUsers();
    if (count) qv.showToast(`已清空 ${count} 个账号的选择`);
    else qv.showToast('当前没有已选账号', 'error');
  },

  qvUmSelBatchToggle(active: boolean): void {
    if (!mayBatch()) return;
    const ids = targets();
    if (!ids.length) {
      qv.showToast('没有可操作的账号（当前登录账号不参与批量操作）', 'error');
      return;
    }
    const names = nameList(namesOf(ids));
    const act = active ? '启用' : '停用';
    const question = `确认把已选的 ${ids.length} 个账号批量${act}？\n\n${names}\n\n仅改变启用状态，不改动用户名、密码与任何档案；未选中的账号不受影响。`;
    if (!confirm(question)) return;
    // Leaves out accounts already in the wanted state. If 5 are selected and 3 of them are active,
    // enabling changes 2, and the audit and the last message say 2 although the question said 5.
    const chosen = platform().users.filter((user) => ids.includes(user.id) && !!user.active !== active);
    for (const user of chosen) user.active = active;
    qv.savePlatform();
    const done = active ? '恢复启用' : '被停用';
    const changed = nameList(chosen.map(({ username }) => username));
    qv.qvAudit('账号', `批量${act}账号`, `${chosen.length} 个账号${done}：${changed}`);
    // Not awaited: the table and the message appear while the push is still running.
    void qv.qvCloudPush();
    qv.qvUmRenderUsers();
    qv.showToast(`已${act} ${chosen.length} 个账号，正在同步云端`);
  },

  qvUmSelBatchResetPwd(): void {
    if (mayBatch()) qv.showToast('当前版本不支持批量重置密码，请在账号行逐个重置', 'error');
  },

  async qvUmSelBatchDelete(): Promise<void> {
    if (!mayBatch()) return;
    const ids = targets();
    if (!ids.length) {
      qv.showToast('没有可删除的账号（当前登录账号不可删除）', 'error');
      return;
    }
    const admins = platform().users.filter(({ role }) => role === 'admin');
    // Refuses when no administrator would remain. It also refuses when the list has none at all,
    // as `every` is true for an empty list.
    if (admins.every(({ id }) => ids.includes(id))) {
      qv.showToast('批量删除后必须至少保留一个管理员账号，请调整选择', 'error');
      return;
    }
    // Taken now because the audit needs them after the accounts are removed.
    const names = namesOf(ids);
    const question = `⚠ 确认删除已选的 ${ids.length} 个账号？

${nameList(names)}

· 删除后立即同步云端，这些账号在所有设备都无法登录，权限配置一并清除，不可撤销
· 其干线和方案此后只能在数据中心查看，无法打开；需要保留时请改用「停用」
· 未选中的账号、当前登录账号及其档案 / 干线 / 方案 / 路口数据不受影响
· 请先核对上面的名单`;
    const again = `再次确认：真的要删除这 ${ids.length} 个账号吗？此操作不可撤销。`;
    // The second question appears only after a yes to the first, and a no to either leaves before
    // anything has changed.
    if (!confirm(question) || !confirm(again)) return;
    removeAccounts(ids);
    // Empties the whole set, so the signed-in account loses its tick too although it was not among
    // the targets.
    __qvUmSel.clear();
    qv.savePlatform();
    // The audit gets the full list, while the question cuts it after 8 names. Names that
    // `plainName` turns into nothing are dropped.
    const listed = names.map(plainName).filter(Boolean).join('、');
    qv.qvAudit('账号', '批量删除账号', `${ids.length} 个账号被删除：${listed}（${deletionMarks(ids)}）`);
    qv.qvUmRenderUsers();
    qv.showToast(`已删除 ${ids.length} 个账号，正在同步云端`);
    // Comes last, so removal, saving, audit and redraw don't wait for the network.
    await sendDeletion(ids);
  },
};
type SelectionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SelectionOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvUmSel', () => __qvUmSel);
}
