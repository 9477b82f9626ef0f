/** The tab 路口档案: the organisation tree, and the table of the archive's entries. */
import './list/archive.css';
import { file, on, value } from '../core/kit/events.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { CONTROL_MODES } from './entries/entry-facts.ts';

/**
 * The icon, the counter and `archTree` are empty in this markup and carry ids by which they can be
 * filled. The search field hands its text to `archTreeFilter` on each input.
 */
const tree = html`<aside class="panel column">
  <header><span id="archTreeIco"></span><h2 class="panel-title">组织资源</h2><span id="archTreeCnt" class="hint"></span></header>
  <input type="search" id="archTreeSearch" placeholder="搜索路口 / 子区" aria-label="搜索路口 / 子区"${on('input', 'archTreeFilter', value)}>
  <div id="archTree" class="column-body rows" role="tree" aria-label="组织资源"></div>
</aside>`;

/**
 * One handler shared by the sub-area and control-mode selects. It passes no value, so the list has
 * to read the filter fields itself.
 */
const LIST = on('change', 'archListRender');

/**
 * An empty option value means no restriction. Choosing a source goes through `archPageGo` with 1
 * instead of redrawing in place, since the page being looked at may not exist in the new
 * selection. The control modes serve as both value and text, so rewording one also changes the
 * value that is filtered by.
 */
const filters = html`<input type="search" id="archFName" class="small" placeholder="请输入路口名" aria-label="路口名"${on('input', 'archListRender')}>
  <select id="archFSub" class="small" aria-label="子区"${LIST}><option value="">全部子区</option></select>
  <select id="archFCtrl" class="small" aria-label="控制方式"${LIST}><option value="">全部控制方式</option>${CONTROL_MODES.map(
    (mode) => html`<option value="${mode}">${mode}</option>`,
  )}</select>
  <select id="archFSrc" class="small" aria-label="来源" title="按档案来源筛选：我的 / 管理员示范与其它用户共享"${on('change', 'archPageGo', 1)}>
    <option value="">全部来源</option><option value="mine">仅我的档案</option><option value="shared">共享 / 示范</option></select>`;

/**
 * Import takes two steps: the visible button calls `archImportExcelClick`, while the hidden file
 * input passes the chosen file to `archImportExcel` when it changes. `accept` only narrows the
 * file picker, so the handler can still be given another type. The undo button starts hidden and
 * has an id by which it can be revealed.
 */
const actions = html`<button type="button" class="btn small quiet" title="将当前路口档案导出为 Excel(.xlsx)，空列表时导出的是带表头的模板"${on('click', 'archExportExcel')}>⬇ 导出Excel</button>
  <button type="button" class="btn small quiet" title="从 Excel(.xlsx) 或 CSV 批量导入路口：名称/子区(省市)/类型/各进口左直右车道数与流量/时间计划；位置默认不配置，导入后逐个移动定位"${on('click', 'archImportExcelClick')}>⬆ 导入Excel</button>
  <input type="file" id="archExcelFile" accept=".xlsx,.xls,.csv" hidden${on('change', 'archImportExcel', file)}>
  <button type="button" class="btn small quiet" title="从线上初始档案包恢复 6 条干线 / 30 个路口台账 / 35 套方案。覆盖前会自动备份，可用「撤销恢复」找回。"${on('click', 'qvArchiveRestoreSeed')}>↺ 恢复初始档案</button>
  <button type="button" id="qvSeedUndoBtn" class="btn small quiet" title="撤销上一次「恢复初始档案」，还原恢复前的业务数据" hidden${on('click', 'qvArchiveSeedUndo')}>↶ 撤销恢复</button>
  <button type="button" class="btn small"${on('click', 'qvSharedOpen')}>共享档案</button>
  <button type="button" class="btn small main"${on('click', 'archiveNew')}>＋ 新建路口</button>`;

/**
 * Built once, when the module loads; table and pager are empty containers to be filled by id. A
 * later change to the control modes would not reach the filter.
 */
export const archiveTab: Markup = html`<div class="arch">${tree}
  <section class="panel column arch-list">
    <header><div class="arch-filters">${filters}</div><div class="arch-actions">${actions}</div></header>
    <div id="archTable" class="column-body"></div>
    <footer id="archPager" class="pager"></footer>
  </section>
</div>`;
