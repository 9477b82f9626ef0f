/** The archive's list with its filters, and the organisation tree beside it. */
import { on } from '../../core/kit/events.ts';
import { byId, html, put, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { cityOf } from '../../geo/regions.ts';
import { icon } from '../../shell/icons.ts';
import {
  ARCH_ICO_ROOT,
  matchesPlace,
  type OrgTreeNode,
  type OrgTreeOpen,
  placeTree,
} from '../../shell/org-tree.ts';
import { isForeign } from '../entries/own-entries.ts';
import { filterEntries, readFilters, refreshPick, type TreePick, view } from './list-state.ts';
import { pagerOf, tableOf } from './list-view.ts';
import { archPhaseCell } from './phase-cell.ts';

/**
 * Open or closed by row key, shared by all draws of the tree. A key that isn't in it counts as
 * open for archTreeToggle.
 */
const __archTreeOpen: OrgTreeOpen = { root: true };

/** What a row of the tree stands for, by its key. */
function pickOf(key: string): TreePick {
  if (key.startsWith('p:')) return { kind: 'prov', val: key.slice(2) };
  // A city's key can carry more before its last slash: c:A/B gives the city B.
  if (key.startsWith('c:')) return { kind: 'city', val: key.slice(key.lastIndexOf('/') + 1) };
  return { kind: 'all', val: '' };
}

/**
 * No pick and a pick of everything look the same: both light the row whose kind is all and whose
 * value is empty.
 */
const isOn = ({ kind, val }: TreePick): boolean =>
  kind === (view.pick?.kind ?? 'all') && val === (view.pick?.val ?? '');

function branch(key: string, city?: string) {
  const pick = pickOf(key);
  return { on: isOn(pick), onClick: on('click', 'archTreePick', pick.kind, pick.val, city ?? '') };
}

/** The cities that the filter offers: those of all entries in scope. */
function offerCities(entries: readonly ArchiveEntry[]): void {
  const select = byId<HTMLSelectElement>('archFSub');
  if (!select) return;
  const chosen = select.value;
  const cities = [...new Set(entries.map(cityOf))];
  const options = cities.map((city) => html`<option value="${city}">${city}</option>`);
  put(select, html`<option value="">全部子区</option>${options}`);
  // Replacing the options loses the selection, so it is set again if the city is still there;
  // otherwise the filter falls back to all cities.
  select.value = cities.includes(chosen) ? chosen : '';
}

const operations = {
  renderArchiveTab(): void {
    qv.archTreeRender();
    qv.archListRender();
  },

  archTreeRender(): void {
    const tree = byId('archTree');
    if (!tree) return;
    const inScope = qv.qvCityLedger();
    refreshPick(inScope);
    // The search narrows the tree and its count. The table stays as it is, since readFilters
    // doesn't take the tree's search text.
    const found = inScope.filter((entry) => matchesPlace(entry, view.treeKey));
    const isPicked = ({ id }: ArchiveEntry): boolean => view.pick?.kind === 'junc' && view.pick.val === id;
    const nodeOf = (entry: ArchiveEntry): OrgTreeNode => ({
      key: `i:${entry.id}`,
      cls: 'at-l3',
      ico: icon('spot', 14),
      label: entry.name || '未命名路口',
      title: entry.name,
      on: isPicked(entry),
      onClick: on('click', 'archTreePick', 'junc', entry.id, ''),
    });
    const root = placeTree(found, branch, nodeOf, isPicked);
    setText('archTreeCnt', found.length);
    put(byId('archTreeIco'), ARCH_ICO_ROOT);
    const rows = qv.orgRenderNode(tree, [root], __archTreeOpen, 'archTreeToggle');
    put(tree, html`${rows}${!found.length && html`<p class="empty">暂无路口档案</p>`}`);
  },

  archTreeFilter(text: string): void {
    view.treeKey = text.trim().toLowerCase();
    qv.archTreeRender();
  },

  archTreeToggle(key: string): void {
    // A missing key is not equal to false and so becomes false: the first click closes a row, the
    // second opens it again.
    __archTreeOpen[key] = __archTreeOpen[key] === false;
    qv.archTreeRender();
  },

  /** Picks a part of the tree, or lets go of it. A city takes the whole page there. */
  archTreePick(kind: TreePick['kind'], val: string, city?: string): void {
    view.pick = view.pick?.kind === kind && view.pick.val === val ? null : { kind, val };
    // The old page number says nothing about the newly filtered list.
    view.page = 1;
    if (city) qv.qvTreeFocusCity(city);
    qv.renderArchiveTab();
  },

  archListRender(): void {
    qv.qvArchiveSeedBtnCheck();
    const inScope = qv.qvCityLedger();
    refreshPick(inScope);
    // Must come before readFilters: it may reset the city field, and a city that is gone would
    // otherwise still filter everything out.
    offerCities(inScope);
    const entries = filterEntries(inScope, readFilters(), isForeign, qv.archControlNow);
    const pages = Math.max(1, Math.ceil(entries.length / view.size));
    // Deleting or filtering can leave the page past the end. With 43 entries at 10 a page there
    // are 5 pages: page 7 becomes 5, first is 40, and the rows are 41 to 43.
    view.page = Math.min(view.page, pages);
    const first = (view.page - 1) * view.size;
    put(byId('archTable'), tableOf(entries.slice(first, first + view.size), first));
    put(byId('archPager'), pagerOf(entries.length, view.page, pages, view.size));
  },

  archPageGo(page: number): void {
    // Just the lower bound is kept here; archListRender caps the page, as it knows how many there
    // are.
    view.page = Math.max(1, page);
    qv.archListRender();
  },

  archSizeGo(size: string | number): void {
    // The select hands over text; whatever gives no number, or 0, becomes 10.
    view.size = Number(size) || 10;
    qv.archPageGo(1);
  },
};
/**
 * The phase cell goes into the registry too, so that the same bar can be drawn through qv
 * elsewhere.
 */
const table = { ...operations, archPhaseCell };
type ArchiveListOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ArchiveListOperations {}
}

export function install(): void {
  define(table);
  shows(['archive', 'city'], 'archTree', 'archTreeRender');
  shows(['entry', 'archive', 'line', 'lines', 'city', 'moment'], 'archTable', 'archListRender');
}
