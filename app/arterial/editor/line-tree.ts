/** The sidebar 干线清单: the tree of lines by province and city, its filter and its foot. */
import { event, on } from '../../core/kit/events.ts';
import { byId, html, join, type Markup, nothing, put, setText, show } from '../../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { matchesPlace, ORG_ICO_LINE, type OrgTreeNode, placeTree } from '../../shell/org-tree.ts';
import { isRenaming } from './line-rename.ts';

/**
 * Maps a branch key to whether it is unfolded. A key that is missing counts as unfolded when
 * cfgTreeToggle flips it. The object is changed in place, so the getter behind __cfgOpen keeps
 * handing out the same one.
 */
const open: Record<string, boolean> = { root: true };
/**
 * Trimmed and in lower case, as cfgTreeFilter leaves it; the empty string means that nothing is
 * filtered.
 */
let filter = '';

function lineRow(line: Line): OrgTreeNode {
  const { id, name } = line;
  // A solution without its time, or one that is not ok, earns no tag.
  const optimised = !!line.solution?.ok && !!line.solutionAt;
  return {
    key: `l:${id}`,
    cls: 'at-l3',
    ico: ORG_ICO_LINE,
    label: name,
    title: name,
    num: line.intersections.length,
    on: state.__cfgSelLine === id,
    onClick: on('click', 'selectLine', id),
    // Others select the line with a click on its name as well.
    rename: qv.qvPermOk('config', 'edit') ? on('click', 'qvLineRenameStart', event, id) : undefined,
    tag: optimised ? '已优化' : undefined,
    tagCls: 'ok',
    ops: html`<button type="button" title="详情（优化与相位）"${on('click', 'configShowDetail', id)}>详情</button>
      <button type="button" title="编辑干线（相位配置 / 批量设置均在详情页）"${on('click', 'openLineDetail', id)}>编辑</button>
      <button type="button" title="去绿波监控"${on('click', 'qvCardMonitor', id)}>去监控</button>
      <button type="button" class="danger" title="删除干线" aria-label="删除干线"${on('click', 'deleteLine', id)}>×</button>`,
  };
}

/** Arterials that no list shows, because they run through several cities: their editor is where that is put right. */
function crossingLines(): Markup {
  // Goes through state.lines and not the scoped list, since these lines are missing there. One
  // city in scope is enough: with home A and cities [B], the banner shows for A and for B alike. A
  // line without a home is judged by its cities alone.
  const rows = state.lines.flatMap((line) => {
    const { bad, home, cities } = qv.qvLineCrossCity(line);
    const through = home ? [home, ...cities] : cities;
    return bad && matchesPlace(line, filter) && through.some((city) => qv.qvEntityInCity({ city }))
      ? [{ line, through }]
      : [];
  });
  return join(
    rows.map(
      ({ line, through }) =>
        html`<p class="banner warn"><span>「${line.name}」跨${through.join('、')}，清单和路网监控都不列出它。请删除外市路口。</span><button type="button" class="text-btn"${on('click', 'openLineDetail', line.id)}>编辑</button></p>`,
    ),
  );
}

function treeOf(lines: Line[]): OrgTreeNode {
  // A selected line takes the highlight, so no branch is lit then; with neither a line nor a
  // branch chosen, the root is.
  const picked = state.__cfgSelLine ? null : state.__cfgNodeSel || 'root';
  const branch = (key: string, city?: string) => ({
    on: picked === key,
    onClick: on('click', 'cfgTreePick', key, ...(city === undefined ? [] : [city])),
  });
  return placeTree(lines, branch, lineRow);
}

const operations = {
  renderLineList(): void {
    // Redrawing would replace the row whose name is being typed. Count, active name and foot wait
    // as well.
    if (isRenaming()) return;
    const list = byId('lineList');
    if (!list) return;
    qv.qvGeoRepairAll();
    // When the city scope yields null or undefined, all lines are listed, from a copy of the
    // array.
    let lines = (tolerate('qvCityLines', () => qv.qvCityLines()) ?? [...state.lines]).map((l) =>
      qv.ensureLineShape(l),
    );
    if (filter) lines = lines.filter((line) => matchesPlace(line, filter));
    setText('lineCount', lines.length);
    setText('activeLineName', qv.qvCurLine().name);
    const tree = lines.length
      ? html`${qv.orgRenderNode(list, [treeOf(lines)], open, 'cfgTreeToggle')}${qv.sharedEntryHTML()}`
      : html`<div class="empty"><p>暂无干线，点击「+ 新建干线」开始</p>${qv.qvCityScopeEmpty('干线') ?? nothing}</div>`;
    // The banners stand outside the choice above, so a city whose single line crosses its border
    // still shows them under the empty text.
    put(list, html`${tree}${crossingLines()}`);
    qv.cfgFootShow(!!state.__cfgSelLine);
  },

  cfgTreePick(key: string, city?: string): void {
    // Has to be cleared before the redraw: while a line is selected, treeOf lights no branch and
    // the foot stays visible.
    state.__cfgSelLine = null;
    state.__cfgNodeSel = key;
    if (city) qv.qvTreeFocusCity(city);
    qv.renderLineList();
  },

  cfgTreeToggle(key: string): void {
    // Missing or true becomes false, and false becomes true, so the first click on an untouched
    // branch folds it.
    open[key] = open[key] === false;
    qv.renderLineList();
  },

  cfgTreeFilter(text: string): void {
    filter = String(text ?? '')
      .trim()
      .toLowerCase();
    qv.renderLineList();
  },

  /** A new line has to be in sight. */
  cfgTreeFilterClear(): void {
    // Does not redraw: the list follows the cleared filter at the next renderLineList, which is
    // left to the caller.
    filter = '';
    const field = byId<HTMLInputElement>('cfgTreeSearch');
    if (field) field.value = '';
  },

  cfgFootShow(on: boolean): void {
    show(byId('cfgSidebarFoot'), on);
  },

  /** The strip that leads to what other users share; empty while nobody shares anything. */
  sharedEntryHTML(): Markup {
    const rows = qv.qvDataSync.shared();
    if (!rows.length) return nothing;
    // Two points and one line read "2 个路口 · 1 条干线 · 0 份方案"; a row of another kind keeps the strip
    // visible but is not counted in it.
    const count = (kind: string) => rows.filter((row) => row.kind === kind).length;
    const parts = [`${count('point')} 个路口`, `${count('line')} 条干线`, `${count('plan')} 份方案`];
    return html`<button type="button" class="shared-entry"${on('click', 'qvSharedOpen')}>
      <span>共享 / 示范档案</span><em>点击查看</em><small>${join(parts, ' · ')}</small>
    </button>`;
  },

  renderSharedEntry(): void {
    // The strip is drawn as part of the list, so refreshing it means drawing the whole list.
    tolerate('renderSharedEntry', () => qv.renderLineList());
  },
};
type LineTreeOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineTreeOperations {}
}

export function install(): void {
  define(operations);
  shows(['lines', 'line', 'city'], 'lineList', 'renderLineList');
  expose('__cfgOpen', () => open);
  // A getter, because the variable is reassigned with each filter and a plain value would go
  // stale.
  expose('__cfgKey', () => filter);
}
