/** The table of the archive's entries and its pager, as markup. */
import { on, value } from '../../core/kit/events.ts';
import { flag, html, type Insertion, type Markup } from '../../core/kit/markup.ts';
import { type OpName, type OpResult, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { cityOf } from '../../geo/regions.ts';
import { icon } from '../../shell/icons.ts';
import { archCtrlCls, archCtrlLabel, createdAt } from '../entries/entry-facts.ts';
import { isForeign } from '../entries/own-entries.ts';
import { archPhaseCell } from './phase-cell.ts';

/**
 * A button of a row. Its operation gets the entry's id as the argument, so op must name one that
 * can work from an id alone. Without a look, the button is drawn as quiet.
 */
interface RowButton {
  label: string;
  op: OpName;
  title?: string;
  look?: string;
}

const SHARE_TITLE = '共享后其他用户在自己的路口档案里也能看到并使用';

function buttonsOf(entry: ArchiveEntry): RowButton[] {
  const open: RowButton = { label: '查看', op: 'archiveOpenDetail' };
  const optimise: RowButton = { label: '去优化', op: 'archiveGoOptimize', look: 'secondary' };
  // Entries of others get neither editing nor the share switch. They can be copied, and
  // archiveDelete merely hides them from the user's list, which is why its label differs here.
  if (isForeign(entry)) {
    const adopt: RowButton = {
      label: '另存为我的',
      op: 'qvAdoptSharedUI',
      title: '存为本人档案，之后可自由编辑并自动上云',
    };
    // Ending a left share has its own operation, apart from the toggle that the user's own entries
    // get. The button joins the row just when isLeftShared holds.
    const left: RowButton = { label: '取消共享', op: 'qvEndLeftShare', title: '已删除的账号仍在共享该路口' };
    return [
      open,
      adopt,
      optimise,
      ...(qv.qvDataSync.isLeftShared(entry) ? [left] : []),
      { label: '不看', op: 'archiveDelete', look: 'text danger' },
    ];
  }
  const edit = '按 5 步向导重新确认名称 / 区域 / GPS / 车道流量 / 时段 / 相位';
  return [
    open,
    { label: '编辑', op: 'archiveEditWizard', title: edit },
    optimise,
    { label: entry.__shared ? '取消共享' : '共享', op: 'qvToggleShareUI', title: SHARE_TITLE },
    { label: '删除', op: 'archiveDelete', look: 'text danger' },
  ];
}

function operations(entry: ArchiveEntry): Markup {
  // The cast narrows the union of operation names to one that takes a single id, so that the call
  // type-checks. It hides the real signatures from the compiler: an operation added to the buttons
  // must accept an id as well.
  return html`${buttonsOf(entry).map(
    ({ label, op, title, look = 'quiet' }) =>
      html`<button type="button" class="btn tiny ${look}"${title && html` title="${title}"`}${on('click', op as 'archiveDelete', entry.id)}>${label}</button>`,
  )}`;
}

/** Who shares the entry, or that the user shares it. */
function sharing(entry: ArchiveEntry): Markup | false {
  if (isForeign(entry)) {
    const { label, name } = qv.qvArchSource(entry);
    return html`<span class="tag c-spot" title="来自 ${name} 的${label}档案">${label}·${name}</span>`;
  }
  // The double negation turns a missing share mark into false, which the return type asks for.
  return !!entry.__shared && html`<span class="tag ok" title="已共享给全部用户">已共享</span>`;
}

const modeTag = (mode: string): Markup =>
  html`<span class="tag ${archCtrlCls(mode)}">${archCtrlLabel(mode)}</span>`;

function nameCell(entry: ArchiveEntry): Markup {
  const name = entry.name || '未命名路口';
  return html`<button type="button" class="arch-name" title="${name}"${on('click', 'archiveOpenDetail', entry.id)}>${icon('spot', 14)}<b>${name}</b></button>${sharing(entry)}`;
}

interface Column {
  title: string;
  /** Class of the heading and the cells. */
  look?: string;
  /** `runs` is what the junction runs now, `no` counts from 1. */
  cell(entry: ArchiveEntry, runs: OpResult<'qvRunsNow'>, no: number): Insertion;
}

/**
 * Headings, cells and the width of the empty row all come from this list, so a column is added or
 * moved here and nowhere else. Its order is the order on the page.
 */
const COLUMNS: readonly Column[] = [
  { title: '序号', look: 'no', cell: (_entry, _runs, no) => no },
  { title: '路口名', look: 'name', cell: nameCell },
  {
    title: '运行计划',
    cell: (_entry, { name }) =>
      name ? html`<b class="running" title="${name}">${name}</b>` : html`<span class="none">—</span>`,
  },
  { title: '子区', cell: cityOf },
  { title: '控制方式', cell: (entry) => modeTag(qv.archControlNow(entry)) },
  { title: '周期', look: 'num', cell: (_entry, { C }) => (C > 0 ? html`<b>${C}</b> <small>s</small>` : '—') },
  { title: '相位图', look: 'phases', cell: (entry, { phases }) => archPhaseCell(entry, undefined, phases) },
  { title: '创建时间', look: 'at', cell: (entry) => createdAt(entry) || '—' },
  { title: '操作', look: 'ops', cell: operations },
];

const lookOf = ({ look }: Column): Markup | undefined => (look ? html` class="${look}"` : undefined);

function row(entry: ArchiveEntry, no: number): Markup {
  // Asked once per row and handed to every cell, so that plan name, cycle and phases in a row all
  // come from the same answer.
  const runs = qv.qvRunsNow(entry);
  return html`<tr>${COLUMNS.map((column) => html`<td${lookOf(column)}>${column.cell(entry, runs, no)}</td>`)}</tr>`;
}

const empty = (): Markup =>
  html`<tr><td colspan="${COLUMNS.length}"><div class="empty">暂无路口档案，点击右上角「＋ 新建路口」开始建档${qv.qvCityScopeEmpty('spot')}</div></td></tr>`;

/** `first` is the place of the first entry among all that the filters leave, from 0. */
export function tableOf(entries: readonly ArchiveEntry[], first: number): Markup {
  const heads = COLUMNS.map((column) => html`<th${lookOf(column)}>${column.title}</th>`);
  // With 10 entries a page, page 3 has a first of 20, so its rows are numbered 21 to 30.
  const rows = entries.map((entry, i) => row(entry, first + i + 1));
  return html`<table class="table"><thead><tr>${heads}</tr></thead><tbody>${rows.length ? rows : empty()}</tbody></table>`;
}

const MOST_PAGES = 9;

/**
 * The page counts from 1, and there must be at least one page, which archListRender sees to. With
 * a single page both steps are disabled, as they would lead to 0 and 2.
 */
export function pagerOf(total: number, page: number, pages: number, size: number): Markup {
  const step = (label: string, to: number) =>
    html`<button type="button" class="btn small quiet"${flag('disabled', to < 1 || to > pages)}${on('click', 'archPageGo', to)}>${label}</button>`;
  // Number buttons run from 1 to 9 at most. With 12 pages, pages 10 to 12 are reached by the step
  // buttons, and no number is marked as current there.
  const numbers = Array.from({ length: Math.min(pages, MOST_PAGES) }, (_, i) => i + 1);
  return html`<span>共 ${total} 条</span>${step('上一页', page - 1)}${numbers.map(
    (n) =>
      html`<button type="button" class="btn small ${n === page ? 'main' : 'quiet'}"${n === page && html` aria-current="page"`}${on('click', 'archPageGo', n)}>${n}</button>`,
  )}${step('下一页', page + 1)}
  <select class="small" aria-label="每页条数"${on('change', 'archSizeGo', value)}>${[10, 20, 50].map(
    (n) => html`<option value="${n}"${flag('selected', n === size)}>${n} 条/页</option>`,
  )}</select>`;
}
