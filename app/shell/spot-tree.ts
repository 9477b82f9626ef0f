/** The tree 单点路口: the archive entries in scope. Its selection filters the list beside it and moves its map. */
import { positionOf, positionsOf } from '../core/junction/positions.ts';
import { on } from '../core/kit/events.ts';
import { byId, put, setText } from '../core/kit/markup.ts';
import { define, expose, qv, tolerate } from '../core/kit/registry.ts';
import { shows } from '../core/kit/views.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import { state } from '../core/work/state.ts';
import { cityOf, provinceOf } from '../geo/regions.ts';
import { cityMap, openPopupsWith } from './maps.ts';
import {
  ARCH_ICO_ROOT,
  matchesPlace,
  ORG_ICO_LINE,
  type OrgTreeNode,
  type OrgTreeOpen,
  placeTree,
} from './org-tree.ts';

/** An entry is picked with its city, which takes its place when it is deleted. */
type SpotTreeSelection = { kind: 'prov' | 'city'; val: string } | { kind: 'id'; id: string; city: string };

const __spotTreeOpen: OrgTreeOpen = { root: true };
/** The search text, in lower case, and the selection: the list of single intersections applies both too. */
let __spotTreeKey = '';
let __spotTreeSel: SpotTreeSelection | null = null;
/** The city scope in which it was made. */
let selectedIn = '';
export const spotTreeKey = (): string => __spotTreeKey;

/** Lets go of a selection that has nothing left to show: the list must not look empty while there are junctions. */
function refreshSelection(entries: readonly ArchiveEntry[]): void {
  const sel = __spotTreeSel;
  if (sel?.kind === 'id' && !entries.some(({ id }) => id === sel.id))
    __spotTreeSel = { kind: 'city', val: sel.city };
  if (state.city !== selectedIn || !qv.spotTreeLedgerBySel(entries).length) __spotTreeSel = null;
}

function treeOf(entries: readonly ArchiveEntry[]): OrgTreeNode {
  const sel = __spotTreeSel;
  const branch = (key: string, city = '') => ({
    // Cities of one name count as one, under whatever province.
    on: JSON.stringify(selectionOf(key)) === JSON.stringify(sel),
    onClick: on('click', 'spotTreeSelect', key, city),
  });
  const isSelected = ({ id }: ArchiveEntry): boolean => sel?.kind === 'id' && sel.id === id;
  const nodeOf = (entry: ArchiveEntry): OrgTreeNode => ({
    key: `i:${entry.id}`,
    cls: 'at-l3',
    ico: ORG_ICO_LINE,
    label: entry.name || '未命名',
    title: entry.name,
    on: isSelected(entry),
    onClick: on('click', 'spotTreeSelect', `i:${entry.id}`),
  });
  return placeTree(entries, branch, nodeOf, isSelected);
}

function selectionOf(key: string): SpotTreeSelection | null {
  if (!key || key === 'root') return null;
  const rest = key.slice(2);
  if (key.startsWith('p:')) return { kind: 'prov', val: rest };
  if (key.startsWith('c:')) return { kind: 'city', val: rest.slice(rest.lastIndexOf('/') + 1) };
  if (!key.startsWith('i:')) return __spotTreeSel;
  const entry = state.spotLedger.find(({ id }) => id === rest);
  return { kind: 'id', id: rest, city: entry ? cityOf(entry) : '' };
}

const operations = {
  renderSpotTree(): void {
    const tree = byId('spotTree');
    if (!tree) return;
    qv.qvGeoRepairAll();
    const inScope = qv.qvCityLedger();
    refreshSelection(inScope);
    const entries = inScope.filter((entry) => matchesPlace(entry, __spotTreeKey));
    setText('spotTreeCnt', entries.length);
    put(byId('spotTreeIco'), ARCH_ICO_ROOT);
    put(tree, qv.orgRenderNode(tree, [treeOf(entries)], __spotTreeOpen, 'spotTreeToggle'));
  },

  spotTreeToggle(key: string): void {
    __spotTreeOpen[key] = __spotTreeOpen[key] === false;
    qv.renderSpotTree();
  },

  spotTreeFilter(text: string): void {
    __spotTreeKey = text.trim().toLowerCase();
    // The list shows what the tree finds.
    if (__spotTreeKey) __spotTreeSel = null;
    qv.renderSpotTree();
    qv.renderSpotHomeList();
  },

  /** Picking a city moves the whole page there; a province or an entry only narrows the list. */
  spotTreeSelect(key: string, city?: string): void {
    __spotTreeSel = selectionOf(key);
    const place = city || (key.startsWith('c:') && __spotTreeSel?.kind === 'city' ? __spotTreeSel.val : '');
    if (place) qv.qvTreeFocusCity(place);
    selectedIn = state.city;
    qv.renderSpotTree();
    qv.renderSpotHomeList();
    qv.spotTreeLocate(__spotTreeSel);
  },

  spotTreeLedgerBySel(entries: readonly ArchiveEntry[]): ArchiveEntry[] {
    const sel = __spotTreeSel;
    return entries.filter((entry) => {
      if (sel?.kind === 'prov') return provinceOf(entry) === sel.val;
      if (sel?.kind === 'city') return cityOf(entry) === sel.val;
      return sel?.kind !== 'id' || entry.id === sel.id;
    });
  },

  /** Shows the selection on the home map. */
  spotTreeLocate(sel: SpotTreeSelection | null): void {
    const map = cityMap('spotHome');
    if (!map) return;
    if (sel?.kind !== 'id') {
      const points = positionsOf(qv.spotTreeLedgerBySel(state.spotLedger).map(({ plan }) => plan));
      if (points.length) qv.qvMapFit(map, points, { maxZoom: 15, rise: 50, zoom: 12 });
      return;
    }
    const entry = state.spotLedger.findLast((e) => e.id === sel.id);
    const position = positionOf(entry?.plan);
    if (!entry || !position) return;
    tolerate('spotTreeLocate', () => map.setView(position, Math.max(map.getZoom() || 12, 14)));
    qv.spotHomeCall(entry.name);
    openPopupsWith(map, entry.name);
  },
};
type SpotTreeOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends SpotTreeOperations {}
}

export function install(): void {
  define(operations);
  shows(['archive', 'city'], 'spotTree', 'renderSpotTree');
  expose('__spotTreeOpen', () => __spotTreeOpen);
  expose('__spotTreeKey', () => __spotTreeKey);
  expose('__spotTreeSel', () => __spotTreeSel);
}
