/** The dialog with everything that other accounts share with this one. */
import { on } from '../../core/kit/events.ts';
import { byId, html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import { changed, isShown, shows } from '../../core/kit/views.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import type { DataRow } from '../tables.ts';
import { qvArchDoc } from './creators.ts';
import { peopleNow } from './people.ts';
import { entryOf, ownCopy } from './shared-rows.ts';
import { hidden, labelOf } from './visibility.ts';
import './sharing.css';

/**
 * Lists the rows that others share, in sections by kind, and turns junction entries into the
 * user's own. `qvSharedOpen` takes a snapshot of the rows and draws it; each button carries a
 * position in that snapshot, by which `qvSharedAdopt` finds the row again. So the snapshot may
 * only be replaced together with the drawn content.
 */
const DIALOG = 'qvSharedModal';
let __qvSharedRows: readonly DataRow[] = [];
/** The names of the copies made since the dialog was opened: pressing twice makes one. */
const copied = new Map<DataRow, string>();

/**
 * `from` is the label with the owner's name, `owner` the name alone.
 */
type RowOf = (row: DataRow, from: string, owner: string) => Markup;

const nameOf = (row: DataRow): string => String(qvArchDoc(row).name || row.name || '-');

const entryRow: RowOf = (row, from) => {
  // Null when the document is empty or yields no entry; the cycle is then shown as a dash.
  const entry = entryOf(row);
  // By its name, the user's own arterials would time it.
  const C = entry && qv.qvRunsNow({ ...entry, name: '' }).C;
  // The position among all rows, not within the section: with a line at 0 and a point at 1, the
  // first button carries 1.
  const index = __qvSharedRows.indexOf(row);
  return html`<tr data-key="${row.pk}"><td class="name">${nameOf(row)}</td><td>${from}</td><td>周期 ${C || '-'}s</td>
    <td class="ops"><button type="button" class="text-btn"${on('click', 'qvSharedAdopt', index)}>另存为我的</button></td></tr>`;
};

const lineRow: RowOf = (row, from) => {
  const { intersections } = qvArchDoc(row) as Partial<Line>;
  const count = Array.isArray(intersections) ? intersections.length : 0;
  return html`<tr data-key="${row.pk}"><td class="name">${nameOf(row)}</td><td>${from}</td><td>路口 ${count} 个</td></tr>`;
};

const planRow: RowOf = (row, _from, owner) => {
  const { cycleTime } = qvArchDoc(row) as Partial<SavedPlan>;
  return html`<tr data-key="${row.pk}"><td class="name">${nameOf(row)}</td><td>周期 ${cycleTime || '-'}s</td><td>${owner}</td></tr>`;
};

function body(): Markup {
  const people = peopleNow();
  // Whatever isn't an administrator's counts as shared by a user: 5 rows with 2 of administrators
  // read as 2 and 3.
  const shown = __qvSharedRows.filter((row) => people.isAdmin(row.owner)).length;
  const section = (title: string, kind: DataRow['kind'], rowOf: RowOf): Markup => {
    const rows = __qvSharedRows.filter((row) => row.kind === kind);
    const rowsOf = rows.map((row) => {
      const owner = people.nameOf(row);
      return rowOf(row, `${labelOf(people.isAdmin(row.owner))}自 ${owner}`, owner);
    });
    const list = rows.length
      ? html`<table class="table"><tbody>${rowsOf}</tbody></table>`
      : html`<p class="none">无</p>`;
    return html`<h3>${title}（${rows.length}）</h3>${list}`;
  };
  const head = html`<p><b>共 ${__qvSharedRows.length} 条：管理员示范 ${shown} 条（新建即自动对所有人可见）、用户主动共享 ${__qvSharedRows.length - shown} 条。</b><br>路口档案已同步显示在你的「路口档案」列表里；点「另存为我的」可变成自己的档案，之后可自由编辑并自动上云。</p>`;
  if (!__qvSharedRows.length) return html`${head}<p class="empty">暂无共享档案。</p>`;
  return html`${head}<div class="shared-rows">
    <div>${section('路口档案', 'point', entryRow)}</div>
    <div>${section('示范 / 共享干线', 'line', lineRow)}${section('示范 / 共享方案', 'plan', planRow)}
      <p class="tip">干线 / 方案为只读展示；需要编辑时，请在自己的档案里新建或让对方共享具体路口。</p></div>
  </div>`;
}

const operations = {
  /** Opens the dialog. An open one shows what is shared by now. */
  qvSharedOpen(): void {
    if (!isShown(byId(DIALOG))) copied.clear();
    // Has to come before `body()`, which reads this variable and not an argument.
    __qvSharedRows = qv.qvDataSync.shared();
    qv.qvModal(DIALOG, '共享档案', body());
  },

  /** Makes a copy of a row of the dialog the user's own. */
  qvSharedAdopt(index: number): void {
    const row = __qvSharedRows[index];
    // A position without a row and a row of another kind both give an empty document, so that the
    // one check below refuses them along with a point that has no content.
    const doc = row?.kind === 'point' ? qvArchDoc(row) : {};
    if (!Object.keys(doc).length) {
      qv.showToast('该档案已不可用', 'error');
      return;
    }
    if (!copied.has(row)) {
      // Before the push: `ownCopy` compares with the entries in `state.spotLedger`, and would meet
      // the copy itself there.
      const own = ownCopy(doc);
      copied.set(row, own.name);
      state.spotLedger.push(own);
      // The other's entry leaves the list: for the copy with its name by itself.
      if (own.name !== nameOf(row)) hidden.rows.add(row.pk);
      // Builds the list anew from the user's entries and `hidden.rows`, so both must be up to date
      // by now.
      qv.qvDataSync.applyShared();
      changed('archive');
    }
    qv.showToast(`已存为你的路口档案：${copied.get(row)}`);
  },
};
type SharedPanelOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends SharedPanelOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive'], DIALOG, 'qvSharedOpen');
  // A function, because each opening assigns another array; the value itself would stay the empty
  // first one.
  expose('__qvSharedRows', () => __qvSharedRows);
}
