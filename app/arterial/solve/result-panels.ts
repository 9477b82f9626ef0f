/** The one place where a line's solution reaches the screen: trial section and time-space popup show the same. */
import './results.css';
import { leastBand } from '../../core/engine/index.ts';
import { byId, html, put, setField, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { after, afterFrame } from '../../core/kit/time.ts';
import { shows } from '../../core/kit/views.ts';
import type { Line, Solution } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { offsetTable } from './offset-table.ts';
import { solveAndCommit } from './optimise.ts';
import { overlapPanel } from './overlap-view.ts';
import { showCycles } from './parameters.ts';
import { qvSegSpeedTxt } from './segment-speed.ts';
import { segmentTable, summaryCards } from './summary-view.ts';

const NOT_SOLVED = '请先配置干线（≥2 个路口）后点击「最优计算」';

function fillControls(line: Line, solution: Solution): void {
  showCycles(line, solution.C || line.commonCycle || 100);
  setField('minBandWidth', leastBand(state));
  qv.qvSyncAdaptiveBtn(!!line.adaptive);
  setText('weightLabel', qv.weightText());
}

/**
 * The panels stand twice: in 绿波监控, and with the prefix `cfg` in the detail view of 干线优化. Only those in sight
 * are drawn; entering a tab or the detail view draws them.
 */
function panelsInSight(): ('' | 'cfg')[] {
  const inTab = (id: string) => byId(id)?.closest('.tab-content')?.classList.contains('active') ?? false;
  const found: ('' | 'cfg')[] = [];
  if (inTab('diagram')) found.push('');
  if (inTab('cfgDiagram') && qv.configIsDetail()) found.push('cfg');
  return found;
}

const named = (prefix: '' | 'cfg', id: string): string =>
  prefix + (prefix ? id[0].toUpperCase() + id.slice(1) : id);

/** The long tables. They follow a frame after the diagram, which thus keeps up with every edit. */
function drawTables(): void {
  const line = qv.qvCurLine();
  const solution = line.solution ?? null;
  for (const prefix of panelsInSight()) {
    qv.renderSolTable(line, solution, named(prefix, 'solTable'));
    qv.renderOverlapPanel(line, solution, named(prefix, 'solOverlap'));
    if (!prefix) qv.renderPhaseGridV2(line);
  }
}
const drawTablesSoon = afterFrame(drawTables);

/** A refused choice leaves its tick where the user put it: then it returns to what holds. */
function showWhatHolds(panel: HTMLElement): void {
  if (panel.onchange) return;
  panel.onchange = () =>
    void after(0, () => {
      for (const input of panel.querySelectorAll('input')) input.checked = input.defaultChecked;
    });
}

const operations = {
  qvSegSpeedTxt,

  /** With `recompute`, the line is solved for the settings on the panel, whatever changed. */
  renderSolution(recompute: boolean): void {
    const line = qv.qvCurLine();
    if (recompute) solveAndCommit(line);
    const solution = qv.calculate();

    fillControls(line, solution);
    for (const prefix of panelsInSight()) {
      qv.renderSolSummary(line, solution, named(prefix, 'solSummary'));
      qv.renderDiagramV2(line, solution, named(prefix, 'diagram'));
      if (byId(named(prefix, 'solOverlap'))?.contains(document.activeElement)) drawTables();
      else drawTablesSoon();
    }
    qv.qvAiScoreRefresh(line, solution);
  },

  renderSolSummary(line: Line, solution: Solution | null, id = 'solSummary'): void {
    const box = byId(id);
    if (!box) return;
    // The bar below says the same of the same line.
    if (id === 'solSummary') qv.solmonResults();
    if (!solution?.ok || line.intersections.length < 2) {
      put(box, html`<p class="empty">${NOT_SOLVED}</p>`);
      return;
    }
    const score = qv.qvAiScoreCardHTML(qv.qvAiScoreFromSolution(line, solution));
    put(box, html`${summaryCards(line, solution, score)}${segmentTable(line)}`);
  },

  renderSolTable(line: Line, solution: Solution | null, id = 'solTable'): void {
    const box = byId(id);
    if (!box) return;
    const rows = solution?.ok && solution.rows.length;
    put(box, rows ? offsetTable(line, solution) : html`<p class="empty">暂无方案数据</p>`);
  },

  renderOverlapPanel(line: Line, solution: Solution | null, id = 'solOverlap'): void {
    const panel = byId(id);
    if (!panel) return;
    const rows = solution?.ok && solution.rows.length;
    put(
      panel,
      rows
        ? overlapPanel(line, solution, state.minOverlapTime || 15)
        : html`<p class="empty">暂无搭接试算数据</p>`,
    );
    showWhatHolds(panel);
  },
};
type ResultOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ResultOperations {}
}

export function install(): void {
  define(operations);
  // One solution, shown in two places.
  for (const place of ['diagram', 'cfgDiagram'])
    shows(['line', 'archive', 'moment', 'theme'], place, () => qv.renderSolution(false));
}
