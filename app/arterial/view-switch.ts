/** The two views of 干线优化: the route map, and the detail view in which a line is optimised. */
import { byId, html, put, show } from '../core/kit/markup.ts';
import { define, qv } from '../core/kit/registry.ts';
import { after } from '../core/kit/time.ts';
import { drawNow, shows } from '../core/kit/views.ts';
import { state } from '../core/work/state.ts';

const operations = {
  /** True while the detail view is in force, whichever tab is active. */
  configIsDetail(): boolean {
    const detail = byId('cfgViewDetail');
    return !!detail && !detail.hidden && detail.style.display !== 'none';
  },

  configShowDetail(lineId?: string): void {
    if (lineId) qv.selectLine(lineId);
    // Its second step belongs to the map.
    qv.qvWizLeaveMap();
    const fromMap = !qv.configIsDetail();
    show(byId('cfgViewMap'), false);
    show(byId('cfgViewDetail'), true);
    drawNow();
    // It stands where the last arterial was left, often far below the diagram.
    if (fromMap) byId('cfgViewDetail')?.scrollTo(0, 0);
  },

  configBackToMap(): void {
    show(byId('cfgViewDetail'), false);
    show(byId('cfgViewMap'), true);
    // A map that was hidden has lost its size.
    qv.qvRequestMapResize();
    qv.drawRouteMap();
  },

  qvGotoConfigOptimize(lineId?: string): void {
    const id = lineId || qv.qvCurLine().id || state.currentLineId || state.lines[0]?.id;
    qv.solmonCloseTsdp();
    if (id) qv.selectLine(id);
    qv.switchTab('config');
    after(160, () => {
      qv.configShowDetail();
      const detail = byId('cfgViewDetail');
      if (!detail) return;
      const trial = byId('cfgTrial');
      const gap = trial ? trial.getBoundingClientRect().top - detail.getBoundingClientRect().top : 0;
      detail.scrollTop = trial ? Math.max(0, detail.scrollTop + gap - 8) : 0;
    });
  },

  qvCardMonitor(lineId: string): void {
    qv.selectLine(lineId);
    qv.switchTab('solution');
  },
};
type ViewSwitchOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ViewSwitchOperations {}
}

export function install(): void {
  define(operations);
  shows(['line', 'lines'], 'cfgDetailTitle', () =>
    put(byId('cfgDetailTitle'), html`<small>步骤 2/2 · 计算确认 · </small>${qv.qvCurLine().name}`),
  );
}
