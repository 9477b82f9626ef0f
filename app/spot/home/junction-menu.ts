/** The menu of a junction on the arterial maps: into the single-intersection design, or the start of a new line. */
import { junctionNow } from '../../archive/sync/looked-up.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { allowed } from '../../shell/rights.ts';
import { openJunction } from './open-junction.ts';

/** `cur` means the current line, whatever line id comes with it. */
type JunctionScope = 'cur' | 'line';

/**
 * The size, in px, that placing the menu reckons with. The position is set before the menu is in
 * the document, when it cannot be measured yet.
 */
const WIDTH = 232;
const HEIGHT = 124;
const LABEL = 18;
/**
 * Keeps the menu 6 px from the near edge and 8 px from the far one: x = 1190 in a window 1200 wide
 * gives min(1190, 960) = 960. In a window too small for both, the outer `max` wins and the menu
 * starts at 6.
 */
const inside = (at: number, size: number, room: number): number => Math.max(6, Math.min(at, room - size - 8));

const operations = {
  // An unknown id gives no line at all, not the current one; only an empty id falls back to that.
  // An index outside the line gives a null junction beside a valid line, while a junction found
  // implies that its line was found too.
  juncResolve(
    scope: JunctionScope,
    lineId: string,
    index: number,
  ): { junction: Intersection | null; line: Line | null } {
    const line =
      scope === 'line' && lineId ? (state.lines.find(({ id }) => id === lineId) ?? null) : qv.qvCurLine();
    return { junction: line?.intersections[index] ?? null, line };
  },

  qvCloseMapMenu(): void {
    byId('qvJuncMenu')?.remove();
  },

  openJunctionMenu(scope: JunctionScope, lineId: string, index: number, x = 200, y = 200): void {
    // Goes first so that the id `qvJuncMenu` stays unique. An old menu closes even when the new
    // junction cannot be found.
    qv.qvCloseMapMenu();
    const { junction, line } = qv.juncResolve(scope, lineId, index);
    if (!junction || !line) return;
    // The buttons name the line by its own id, even when the menu was opened for `cur`, so they
    // keep their target if another line becomes current meanwhile.
    const at = junctionNow(line.id, junction);
    // Spreading splits by code point, so the cut at 18 cannot halve a surrogate pair.
    const name = [...(junction.name || `第${index + 1}个路口`)];
    const label = name.slice(0, LABEL).join('') + (name.length > LABEL ? '…' : '');
    const menu = document.createElement('div');
    menu.id = 'qvJuncMenu';
    menu.setAttribute('role', 'menu');
    menu.style.left = `${inside(x, WIDTH, innerWidth || 1200)}px`;
    menu.style.top = `${inside(y, HEIGHT, innerHeight || 800)}px`;
    put(
      menu,
      html`<div class="jm-head">📍 ${label}</div>
        <button type="button" role="menuitem"${on('click', 'juncOpenSpot', 'line', line.id, at)}>🚦 单点路口优化<small>同步路口名称 → 单点配时设计</small></button>
        <button type="button" role="menuitem"${on('click', 'juncNewLine', 'line', line.id, at)}>🛣 新建干线绿波带<small>以该路口为起点新建干线</small></button>`,
    );
    document.body.append(menu);
  },

  juncOpenSpot(scope: JunctionScope, lineId: string, index: number): void {
    qv.qvCloseMapMenu();
    const { junction, line } = qv.juncResolve(scope, lineId, index);
    if (line && junction) openJunction(line, junction, '已同步到单点路口优化，名称可在此修改保存');
    else qv.showToast('未找到该路口数据', 'error');
  },

  juncNewLine(scope: JunctionScope, lineId: string, index: number): void {
    qv.qvCloseMapMenu();
    const { junction } = qv.juncResolve(scope, lineId, index);
    if (!junction) {
      qv.showToast('未找到该路口数据', 'error');
      return;
    }
    if (!allowed('config', 'btn', '新建干线')) return;
    const line = qv.qvBeginLine();
    // The new line gets a deep copy, so later changes to it do not reach the junction it came
    // from. As the first of its line it has no distance to a predecessor.
    const { overlapArrangement: _, ...start } = structuredClone(junction);
    line.intersections = [{ ...start, pointType: 'start', distance: 0 }];
    qv.ensureLineShape(line);
    qv.autoCoordFlags(line.intersections[0], line);
    qv.switchTab('config');
    qv.showToast(`已以路口「${junction.name}」为起点新建干线绿波带「${line.name}」，继续点击地图添加路口`);
  },
};
type JunctionMenuOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionMenuOperations {}
}

export function install(): void {
  define(operations);
  document.addEventListener('click', () => qv.qvCloseMapMenu());
  addEventListener('resize', () => qv.qvCloseMapMenu());
  // Captures, so the old menu is gone before a handler further down opens a new one. A right click
  // inside the menu leaves it open.
  document.addEventListener(
    'contextmenu',
    (e) => {
      if (!(e.target instanceof Element && e.target.closest('#qvJuncMenu'))) qv.qvCloseMapMenu();
    },
    true,
  );
}
