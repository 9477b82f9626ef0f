/** 绿波带清单: the arterials in scope, each with its current plan. */
import { planNow } from '../../archive/sync/looked-up.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, put, setText } from '../../core/kit/markup.ts';
import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { cityOf, provinceOf } from '../../geo/regions.ts';
import {
  ORG_ICO_LINE,
  ORG_ICO_PLAN,
  type OrgTreeNode,
  type OrgTreeOpen,
  placeTree,
} from '../../shell/org-tree.ts';
import { picked } from './selection.ts';

/**
 * Open or closed by node key, kept across redraws of the tree. Only an explicit `false` counts as
 * closed when toggling.
 */
const __solOpen: OrgTreeOpen = { root: true };
/**
 * Kept trimmed and in lower case, because `matches` lowers only the text it searches.
 */
let __solKey = '';

/**
 * An arterial with what the tree needs to place, name and find it; `plan` is null while none is
 * saved.
 */
interface Item {
  line: Line;
  name: string;
  /** A line that names no place lies where its plan says. */
  city: string;
  prov?: string;
  plan: { idx: number; p: SavedPlan } | null;
}

function itemOf(line: Line, plan: Item['plan']): Item {
  const { city = '', sub = '' } = line as Line & { sub?: string };
  // The first of these that is filled wins: the line's city, its `sub`, then the city of its plan.
  const own = city || sub;
  return {
    line,
    name: line.name || `干线 ${line.id}`,
    city: own || plan?.p.city || '',
    prov: line.prov,
    plan,
  };
}

/**
 * A plain substring search over the joined fields, so the name of a plan finds its arterial too.
 */
const matches = (item: Item, text: string): boolean =>
  `${item.name} ${provinceOf(item)} ${cityOf(item)} ${item.plan?.p.name ?? ''}`.toLowerCase().includes(text);

/**
 * An arterial's node, with its current plan as the only child. Without a saved plan it has no
 * child, and tag and title tell a computed but unsaved solution from none at all.
 */
function nodeOf({ line, name, plan }: Item): OrgTreeNode {
  const on_ = picked.lineId === line.id;
  const node: OrgTreeNode = {
    key: `L:${line.id}`,
    cls: 'at-l3',
    ico: ORG_ICO_LINE,
    label: name,
    title: name,
    on: on_,
    onClick: on('click', 'solmonSelectLine', line.id),
  };
  if (!plan) {
    const [tag, why] = line.solution?.ok
      ? ['待保存', '（已算过方案但还没保存，保存后地图上才有绿波带）']
      : ['未方案', '（还没有生成绿波方案）'];
    return { ...node, tag, title: name + why };
  }
  const { idx, p } = plan;
  // Indexes start at 0, so a nameless plan at index 2 is called 方案3.
  const label = p.name || `方案${idx + 1}`;
  const child: OrgTreeNode = {
    key: `P:${line.id}/${idx}`,
    cls: 'at-l4',
    ico: ORG_ICO_PLAN,
    label,
    title: label,
    tag: '当前',
    tagCls: 'cur',
    on: on_ && picked.plan === idx,
    onClick: on('click', 'solmonOpenRecord', line.id, planNow(p)),
  };
  return { ...node, tag: '已保存', tagCls: 'ok', children: [child] };
}

/** After another choice the map and the tree follow. */
function pick(lineId: string | null, plan = -1): void {
  // To pick nothing, the diagram must close first: while open it makes its arterial the picked
  // one, and closing writes that id back. Only then does the null below hold.
  if (!lineId) qv.solmonCloseTsdp();
  picked.lineId = lineId;
  picked.plan = plan;
  // An error while drawing the map must not keep the tree from following.
  tolerate('renderSolutionTab', () => qv.renderSolutionTab());
  qv.renderSolmonList();
}

const operations = {
  renderSolmonList(): void {
    const tree = byId('solmonList');
    if (!tree) return;
    tolerate('qvGeoRepairAll', () => qv.qvGeoRepairAll());
    const groups = qv.solmonGroupPlans();
    const items = qv.qvCityLines().map((line) => itemOf(line, groups.get(line.id)?.current ?? null));
    // The count shows what passes the search, while the two empty messages tell a city without
    // arterials from a search without hits.
    const shown = __solKey ? items.filter((item) => matches(item, __solKey)) : items;
    setText('solmonCount', shown.length);
    if (!items.length) {
      put(tree, qv.qvCityNone('line'));
    } else if (!shown.length) put(tree, html`<p class="empty">未匹配到「${__solKey}」</p>`);
    else {
      const branch = (key: string, city = '') => ({
        on: key === 'root' && !picked.lineId,
        onClick:
          key === 'root' ? on('click', 'solmonSelectRoot') : on('click', 'solmonPickRegion', key, city),
      });
      const root = placeTree(shown, branch, nodeOf);
      put(tree, qv.orgRenderNode(tree, [root], __solOpen, 'solmonTreeToggle'));
    }
  },

  solmonTreeToggle(key: string): void {
    // A key not yet recorded becomes `false`, so its first toggle closes it; the next one sets
    // `true`.
    __solOpen[key] = __solOpen[key] === false;
    qv.renderSolmonList();
  },
  solmonTreeFilter(text: string): void {
    __solKey = text.trim().toLowerCase();
    qv.renderSolmonList();
  },

  solmonSelectRoot(): void {
    __solOpen.root = true;
    pick(null);
  },
  solmonPickRegion(key: string, city = ''): void {
    __solOpen[key] = true;
    if (city) qv.qvTreeFocusCity(city);
    pick(null);
  },
  solmonSelectLine(lineId: string): void {
    // Without a saved plan the index is undefined and `pick` falls back to -1. The arterial is
    // picked all the same, and the map shows its dashed shape beside the message.
    const current = qv.solmonGroupPlans().get(lineId)?.current;
    pick(lineId, current?.idx);
    const name = qv.lineById(lineId)?.name || '该干线';
    if (!current)
      qv.showToast(`「${name}」还没有绿波方案：在「干线优化」生成并保存后，这里就会出现绿波带`, 'error');
  },
  solmonOpenRecord(lineId: string, plan: number): void {
    // Picks first, so that map and tree already show the arterial when the diagram or its question
    // appears.
    pick(lineId, plan);
    qv.solmonOpenTsdp(plan);
  },

  solmonToggleQv(): void {
    const body = byId('solmonQvBody');
    if (!body) return;
    // `aria-expanded` is the opposite of `hidden`, so both it and the arrow are set from the value
    // after the flip.
    body.hidden = !body.hidden;
    byId('solmonQvHead')?.setAttribute('aria-expanded', String(!body.hidden));
    setText('solmonQvArrow', body.hidden ? '▸' : '▾');
  },
};
type TreeOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends TreeOperations {}
}

export function install(): void {
  define(operations);
  shows(['line', 'lines', 'plans', 'city'], 'solmonList', 'renderSolmonList');
}
