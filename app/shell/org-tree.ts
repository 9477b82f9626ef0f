/**
 * The navigation tree of the tabs' left columns: 主控中心, provinces, cities and their items. A builder makes the
 * nodes; this draws them as one list of rows and gives them a keyboard.
 */
import { on } from '../core/kit/events.ts';
import { groupBy } from '../core/kit/groups.ts';
import { html, join, type Markup, trusted } from '../core/kit/markup.ts';
import { define } from '../core/kit/registry.ts';
import { afterFrame } from '../core/kit/time.ts';
import { whenReady } from '../core/work/page.ts';
import { cityOf, type Owned, provinceOf } from '../geo/regions.ts';
import { longList } from './long-list.ts';

export interface OrgTreeNode {
  /** Known by it within its tree: `root`, "p:" and a province, "c:" and province "/" city, or an item's own. */
  key: string;
  /** `at-root`, or `at-l1` to `at-l4`. */
  cls: string;
  ico: Markup;
  label: string;
  /** Shown also when it is 0. */
  num?: number | null;
  on?: boolean;
  /** The row's control: `on('click', …)`. */
  onClick?: Markup;
  title?: string;
  tag?: string;
  tagCls?: string;
  /** Buttons, shown while the row is selected. */
  ops?: Markup;
  /** The control of the label, where that can be edited in place. */
  rename?: Markup;
  children?: OrgTreeNode[];
  /** Items below it, in place of children where there may be many: their nodes are made as they are drawn. */
  items?: readonly OrgTreeItem[];
}
type OrgTreeItem = { on: boolean; node: () => OrgTreeNode };

/** A node is open unless its entry is false. */
export type OrgTreeOpen = Record<string, boolean>;
const icon = (size: number, drawing: string): Markup =>
  trusted(
    `<svg width="${size}" height="${size}" viewBox="0 0 16 16" fill="none" stroke="currentColor" stroke-width="1.4" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${drawing}</svg>`,
  );

const icons = {
  ARCH_ICO_ROOT: icon(
    15,
    '<path d="M2 14h12M3.5 14V5.5L8 2.5l4.5 3V14M6 7.5h.01M10 7.5h.01M6.5 14v-3.5h3V14"/>',
  ),
  ARCH_ICO_PROV: icon(14, '<path d="M2 4l4-1.5 4 1.5 4-1.5v9.5L10 13.5 6 12l-4 1.5zM6 2.5V12M10 4v9.5"/>'),
  ARCH_ICO_CITY: icon(
    14,
    '<path d="M8 14.5S3.2 10.2 3.2 6.4a4.8 4.8 0 0 1 9.6 0c0 3.8-4.8 8.1-4.8 8.1z"/><circle cx="8" cy="6.4" r="1.7"/>',
  ),
  ARCH_ICO_CARE_D: icon(12, '<path d="M4 6l4 4 4-4"/>'),
  ORG_ICO_LINE: icon(
    14,
    '<circle cx="3" cy="8" r="1.7"/><circle cx="13" cy="8" r="1.7"/><path d="M4.7 8h6.6"/>',
  ),
  ORG_ICO_PLAN: icon(13, '<circle cx="8" cy="8" r="3" fill="currentColor" fill-opacity=".25"/>'),
};
export const { ARCH_ICO_ROOT, ARCH_ICO_PROV, ARCH_ICO_CITY, ARCH_ICO_CARE_D, ORG_ICO_LINE, ORG_ICO_PLAN } =
  icons;

/** Whether an item's name, city or province contains a search text, which is in lower case. */
export const matchesPlace = (item: Owned & { name?: string }, text: string): boolean =>
  !text || `${item.name} ${cityOf(item)} ${provinceOf(item)}`.toLowerCase().includes(text);

/**
 * The tree 主控中心 › province › city › item. `branch` says of each node above the items whether it is selected
 * and what a click on it does. With `isOn`, which says it of an item, there may be any number of items.
 */
export function placeTree<T extends Owned>(
  items: readonly T[],
  branch: (key: string, city?: string) => Pick<OrgTreeNode, 'on' | 'onClick'>,
  item: (item: T) => OrgTreeNode,
  isOn?: (item: T) => boolean,
): OrgTreeNode {
  const below = (inCity: readonly T[]): Pick<OrgTreeNode, 'children' | 'items'> =>
    isOn
      ? { items: inCity.map((one) => ({ on: isOn(one), node: () => item(one) })) }
      : { children: inCity.map(item) };
  const provinces = [...groupBy(items, provinceOf)].map(([province, inProvince]): OrgTreeNode => {
    const key = `p:${province}`;
    const cities = [...groupBy(inProvince, cityOf)].map(([city, inCity]): OrgTreeNode => {
      const cityKey = `c:${province}/${city}`;
      const look = { cls: 'at-l2', ico: ARCH_ICO_CITY, label: city, num: inCity.length };
      return { key: cityKey, ...look, ...branch(cityKey, city), ...below(inCity) };
    });
    const look = { cls: 'at-l1', ico: ARCH_ICO_PROV, label: province, num: inProvince.length };
    return { key, ...look, ...branch(key), children: cities };
  });
  const look = { cls: 'at-root', ico: ARCH_ICO_ROOT, label: '主控中心', num: items.length };
  return { key: 'root', ...look, ...branch('root'), children: provinces };
}

function row(node: OrgTreeNode, open: boolean, reachable: boolean, toggle: string): Markup {
  const { key, cls, label, num, title, tag, tagCls = '', ops, rename } = node;
  const parent = !!(node.children ?? node.items)?.length;
  const caret = parent
    ? html`<button type="button" class="at-caret" tabindex="-1" aria-label="${open ? '收起' : '展开'}"${on('click', toggle as 'spotTreeToggle', key)}>${ARCH_ICO_CARE_D}</button>`
    : html`<span class="at-caret"></span>`;
  const name = rename
    ? html`<span class="at-label editable" title="点击可修改名称"${rename}>${label}</span>`
    : html`<span class="at-label">${label}</span>`;
  const state = [
    node.on && html` aria-selected="true"`,
    parent && html` aria-expanded="${String(open)}"`,
    title && html` title="${title}"`,
  ];
  return html`<div class="at-row ${cls}${node.on && ' on'}" data-key="${key}" role="treeitem" tabindex="${reachable ? 0 : -1}"${state}${node.onClick}>${caret}<span class="at-ico">${node.ico}</span>${name}${
    tag && html`<span class="at-tag ${tagCls}">${tag}</span>`
  }${typeof num === 'number' && html`<span class="at-num">${num}</span>`}${node.on && ops && html`<span class="at-ops">${ops}</span>`}</div>`;
}

/** The item that each tree, known by its element, showed as selected. */
const selections = new WeakMap<Element, string>();

/** An item that was selected elsewhere, on a map or by a new record, may lie far down in the list. */
function bringIntoSight(tree: Element, key: string): void {
  if (selections.get(tree) === key) return;
  selections.set(tree, key);
  afterFrame(() =>
    tree.querySelector('.at-row:is(.at-l3, .at-l4).on')?.scrollIntoView({ block: 'nearest' }),
  )();
}

/**
 * The rows of the nodes and of all that is open below them, for the caller to put into the tree's element.
 * `toggle` names the operation that opens and closes a node of this tree by its key.
 */
function orgRenderNode(
  container: Element | null,
  nodes: readonly OrgTreeNode[],
  open: OrgTreeOpen,
  toggle: string,
): Markup {
  const shown: OrgTreeItem[] = [];
  const isOpen = ({ key }: OrgTreeNode): boolean => open[key] !== false;
  const walk = (list: readonly OrgTreeNode[]): void => {
    for (const node of list) {
      shown.push({ on: !!node.on, node: () => node });
      if (isOpen(node) && node.children) walk(node.children);
      if (isOpen(node) && node.items) for (const item of node.items) shown.push(item);
    }
  };
  walk(nodes);
  const selected = shown.some((item) => item.on);
  const draw = (from: number, to: number): Markup =>
    join(
      shown.slice(from, to).map((item, i) => {
        const node = item.node();
        return row(node, isOpen(node), selected ? item.on : from + i === 0, toggle);
      }),
    );
  if (container) bringIntoSight(container, shown.find((item) => item.on)?.node().key ?? '');
  const hasSelected = (from: number, to: number) => selected && shown.slice(from, to).some((item) => item.on);
  return longList(container, toggle, shown.length, draw, hasSelected);
}

/** Arrow keys walk through a tree, open and close its nodes. One row at a time can be reached by Tab. */
function walkByKeys(e: KeyboardEvent): void {
  const at = e.target instanceof HTMLElement && e.target.matches('.at-row') ? e.target : null;
  const tree = (at?.closest('.chunk') ?? at)?.parentElement;
  if (!at || !tree) return;
  const rows = [...tree.querySelectorAll<HTMLElement>('.at-row')];
  const i = rows.indexOf(at);
  const next = { ArrowDown: i + 1, ArrowUp: i - 1, Home: 0, End: rows.length - 1 }[e.key];
  const expanded = at.getAttribute('aria-expanded');
  if (next !== undefined) rows[next]?.focus();
  else if ((e.key === 'ArrowRight' && expanded === 'false') || (e.key === 'ArrowLeft' && expanded === 'true'))
    at.querySelector<HTMLElement>('.at-caret')?.click();
  else return;
  e.preventDefault();
}

const table = { ...icons, orgRenderNode };
type OrgTreeTable = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends OrgTreeTable {}
}

export function install(): void {
  define(table);
  whenReady('trees', () => {
    document.addEventListener('keydown', walkByKeys);
  });
}
