/** What the list and the detail offer for an entry: deleting, sharing, taking over; and for all: the initial archive. */

import { on, tellGone } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, html, type Markup, show } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { asker } from '../../core/work/asker.ts';
import { state } from '../../core/work/state.ts';
import { allowed, stillAllowed } from '../../shell/rights.ts';
import { isForeign } from '../entries/own-entries.ts';
import { namesake } from '../sync/same-junction.ts';

/** So long may a message wait for the service. */
const PATIENCE_MS = 3000;

/** A question with a way out. The dialog closes before `yes` runs. */
function ask(id: string, title: string, body: Markup, yes: Markup): void {
  qv.qvModal(
    id,
    title,
    html`${body}<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', id)}>取消</button>${yes}</div>`,
  );
}

/** What goes with a junction. */
function holdings({ periods, schemes }: ArchiveEntry): string {
  const parts = [
    periods?.length && `${periods.length} 个时段`,
    schemes?.length && `${schemes.length} 套方案`,
    '车道与流量',
  ];
  return parts.filter(Boolean).join('、');
}

/** Its arterials go on with the junction, but none of the plans that are deleted will take its hours from them. */
function runsWithout(entry: ArchiveEntry): string {
  const line = state.lines.find(({ intersections }) => namesake(intersections, entry));
  const it = line && namesake(line.intersections, entry);
  if (!it) return '';
  const unknown = { id: '', name: '' };
  return `删除后，该路口全天按干线「${qv.qvGoverningPlace(it, line, undefined, unknown).line.name}」的配时运行。`;
}

/** Deletes an entry after asking. Those of others only leave the user's list. */
function remove(id: string, page: 'archive' | 'spot'): void {
  const entry = state.spotLedger.find((e) => e.id === id);
  if (!entry) return;
  if (isForeign(entry)) {
    qv.qvDataSync.hideShared(id);
    qv.showToast(`已从你的列表移除「${entry.name}」（不影响原作者）`);
    return;
  }
  const right = [page, 'edit', '删除路口档案'] as const;
  if (!allowed(...right)) return;
  ask(
    'archDeleteModal',
    '删除路口档案',
    html`<p>确定删除路口「${entry.name}」的档案？该操作不可恢复。</p><p class="tip">一并删除：${holdings(entry)}。${runsWithout(entry)}${
      entry.__shared && '该档案已共享，其他用户也将不能再使用它。'
    }</p>`,
    html`<button type="button" class="btn danger"${on('click', 'archiveDeleteDo', id)}${stillAllowed(...right)}>删除</button>`,
  );
}

const operations = {
  archiveDelete(id: string): void {
    remove(id, 'archive');
  },

  /** The same from 单点优化 and 交通评价, with their right. */
  spotLedgerDelete(id: string): void {
    remove(id, 'spot');
  },

  archiveDeleteDo(id: string): void {
    qv.qvCloseModal('archDeleteModal');
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) {
      tellGone('该路口档案');
      return;
    }
    state.spotLedger = state.spotLedger.filter((e) => e !== entry);
    changed('archive');
    const name = entry.name || id;
    qv.qvAudit('台账', '删除路口', `路口「${name}」的档案已删除（含${holdings(entry)}）`);
    qv.showToast(`已删除路口档案：${name}`);
  },

  async qvToggleShareUI(id: string): Promise<void> {
    if (!allowed('archive', 'edit', '共享路口档案')) return;
    const { qvDataSync: sync } = qv;
    const shared = sync.toggleShare(id);
    if (shared === undefined) {
      qv.showToast('该路口不能共享', 'error');
      return;
    }
    changed('archive');
    // Whether the service was there a minute ago tells nobody whether the others get it.
    const answer = sync.pull().then(() => sync.online());
    const patience = new Promise<boolean>((done) => void after(PATIENCE_MS, () => done(false)));
    const later = (await Promise.race([answer, patience])) ? '' : '连接云端后，';
    qv.showToast(
      shared
        ? `已共享，${later}其他用户可在自己的路口档案中看到并使用`
        : `已取消共享，${later}其他用户将不再看到该路口`,
    );
  },

  /** Of an entry whose owner has been deleted. */
  async qvEndLeftShare(id: string): Promise<void> {
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry || !allowed('archive', 'edit', '取消共享')) return;
    const ended = await qv.qvDataSync.endLeftShare(entry);
    if (ended) qv.showToast('已取消共享，其他用户将不再看到该路口');
    else qv.showToast('取消共享失败：无法连接数据服务', 'error');
  },

  qvAdoptSharedUI(id: string): void {
    const own = qv.qvDataSync.adoptShared(id);
    changed('archive');
    const entry = state.spotLedger.find((e) => e.id === own);
    if (entry && !isForeign(entry)) qv.showToast('已存为你的路口档案，可自由编辑并自动上云');
  },

  qvArchiveRestoreSeed(): void {
    ask(
      'archSeedModal',
      '恢复初始档案',
      html`<p>将用线上初始档案（6 条干线 / 30 个路口台账 / 35 套方案）替换当前业务数据。</p>
        <p>当前数据会自动备份，之后可点「↶ 撤销恢复」找回。</p><p>确定继续吗？</p>`,
      html`<button type="button" class="btn main"${on('click', 'qvArchiveSeedDo', false)}>恢复</button>`,
    );
  },

  qvArchiveSeedUndo(): void {
    const at = qv.qvSeedBackupAt();
    ask(
      'archSeedModal',
      '撤销恢复',
      html`<p>撤销上次「恢复初始档案」，还原恢复前的业务数据？</p>
        <p>${at ? `备份时间 ${localDateTime(new Date(at))}，此后` : '备份之后'}所做的修改也会被替换。当前数据会自动备份，之后继续点「↶ 撤销恢复」可以找回。</p>`,
      html`<button type="button" class="btn main"${on('click', 'qvArchiveSeedDo', true)}>撤销恢复</button>`,
    );
  },

  /** Puts the initial archive in place, or takes that back. The page loads anew. */
  async qvArchiveSeedDo(undo: boolean): Promise<void> {
    qv.qvCloseModal('archSeedModal');
    const isStillHere = asker();
    try {
      if (undo) qv.qvSeedUndo();
      else {
        qv.showToast('正在恢复初始档案…');
        await qv.qvSeedRestore();
      }
    } catch (error) {
      if (isStillHere()) qv.showToast(`${undo ? '撤销' : '恢复'}失败：${reasonOf(error)}`, 'error');
    }
  },

  qvArchiveSeedBtnCheck(): void {
    show(byId('qvSeedUndoBtn'), !!qv.qvCurrentUser() && qv.qvSeedHasBackup());
  },
};
type EntryActionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends EntryActionOperations {}
}

export function install(): void {
  define(operations);
}
