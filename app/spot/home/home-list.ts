/** The list of the archive's junctions beside the home map. */

import { qvHasLL } from '../../core/junction/positions.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, join, type Markup, put, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { longList } from '../../shell/long-list.ts';
import { matchesPlace } from '../../shell/org-tree.ts';
import { spotTreeKey } from '../../shell/spot-tree.ts';

/**
 * The non-null assertions below hold only because qvHasLL has checked both values first. The text
 * for a missing position has no handler of its own: the cell that row puts around it takes the
 * click.
 */
function position({ lat, lng }: ArchiveEntry): Markup {
  return qvHasLL(lat, lng)
    ? html`<span class="coords">📍 ${lat!.toFixed(5)}, ${lng!.toFixed(5)}</span>`
    : html`<span class="coords missing">📍 未记录坐标 · 点击补录</span>`;
}

/**
 * The index counts through the whole filtered list, not through the slice being drawn, so that the
 * numbers run on from one slice to the next. One edit handler serves the name, the area and the
 * last-but-one button.
 */
function row(entry: ArchiveEntry, index: number): Markup {
  const { id, name, sub, schemes, plan } = entry;
  const edit = on('click', 'spotGotoArchiveEdit', id);
  const cell = html`${edit} role="button" tabindex="0"`;
  // An entry with a plan but an absent or empty scheme list counts as one scheme; with neither it
  // shows 0.
  return html`<div class="sh-row">
    <span class="no">${index + 1}</span>
    <div class="sh-name" title="GPS 坐标（点击到路口档案修改）"${cell}><b>${name || '未命名'}</b>${position(entry)}</div>
    <div class="sh-sub" title="点击到路口档案修改：名称 / 所属区域 / GPS 定位"${cell}><span>${sub?.trim() || '默认子区'}</span><span>${schemes?.length || (plan ? 1 : 0)} 套</span></div>
    <div class="sh-ops">
      <button type="button" class="btn small secondary"${on('click', 'archiveGoOptimize', id)}>优化</button>
      <button type="button" class="btn small text" title="查看该路口已归档的配时方案"${on('click', 'spotLedgerView', id)}>查看</button>
      <button type="button" class="btn small text" title="到路口档案修改名称 / 区域 / 定位"${edit}>档案</button>
      <button type="button" class="btn small text danger"${on('click', 'spotLedgerDelete', id)}>删除</button>
    </div>
  </div>`;
}

/**
 * Takes the number of entries before filtering: above 0 the selection or search left none, at 0
 * the city has none yet. Only then, and only with edit permission, is the hint on creating one
 * given.
 */
function empty(inScope: number): Markup {
  return inScope
    ? html`<p class="empty">未匹配到符合条件的单点路口。</p>`
    : html`<div class="empty"><span>暂无已建立单点路口。${
        qv.qvPermOk('spot', 'edit') &&
        html`<br>点击右上角「＋ 新建单点路口」开始设计，或在路网监控中右键路口选择「单点路口优化」。`
      }</span>${qv.qvCityScopeEmpty('spot')}</div>`;
}

/** An open design that is not saved yet: the way back to it. */
function draft(): Markup | false {
  if (!qv.qvSpotDirty()) return false;
  return html`<div class="sh-draft"><span><b>${qv.spotEnsure().name.trim() || '未命名路口'}</b>还没保存到路口台账</span>
    <button type="button" class="btn small secondary"${on('click', 'spotOpenCalc')}>继续配时</button></div>`;
}

const operations = {
  /** The entries in the city scope that the tree's selection and search text leave. */
  renderSpotHomeList(): void {
    const inScope = qv.qvCityLedger();
    const key = spotTreeKey();
    // The tree's selection narrows the list first, then the search text. The unfiltered list is
    // kept for the choice of the empty message.
    const entries = qv.spotTreeLedgerBySel(inScope).filter((entry) => matchesPlace(entry, key));
    setText('spotHomeCount', entries.length);
    const list = byId('spotHomeList');
    // Slices restart i at 0, hence the offset: for from = 200 the first row gets index 200 and
    // shows 201.
    const draw = (from: number, to: number) =>
      join(entries.slice(from, to).map((entry, i) => row(entry, from + i)));
    const rows = entries.length
      ? longList(list, 'spotHomeList', entries.length, draw)
      : empty(inScope.length);
    // The draft stands above the empty message too, so an unsaved design can be reached even when
    // no entry matches.
    put(list, html`${draft()}${rows}`);
  },
};
type HomeListOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HomeListOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive', 'lines', 'city'], 'spotHomeList', 'renderSpotHomeList');
}
