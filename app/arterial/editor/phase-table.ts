/** A junction's phase plan as a table: in its dialog 路口相位方案 and as a spreadsheet. */
import { junctionNow, placeInLine } from '../../archive/sync/looked-up.ts';
import { isCoordPhase } from '../../core/engine/index.ts';
import { on, tellGone } from '../../core/kit/events.ts';
import { byId, html, type Markup, put, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { follow } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { fileNamePart, sheetDownload } from '../plans/html-sheet.ts';

/**
 * One phase, ready to display, shared by the dialog and the spreadsheet. The ratio is a percentage
 * as text with one decimal and no sign; each output adds its own unit.
 */
interface PhaseRow {
  no: number;
  label: string;
  coord: boolean;
  serve: string;
  time: number;
  ratio: string;
}

/** Those that run: an overlap that was chosen takes the place of the junction's own. */
function rowsOf(it: Intersection, line: Line): PhaseRow[] {
  // The position in this list, not in it.phases, is what isCoordPhase is asked about. A missing
  // time becomes 0, 27.6 s becomes 28, and a green ratio of 0.375 becomes "37.5".
  return qv.qvNamedPhases(it).map((phase, i) => ({
    no: i + 1,
    label: qv.spotPhaseLabel(phase) + (phase.overlap ? '（搭接）' : ''),
    coord: isCoordPhase(it, i, line),
    serve: qv.serveText(phase.k, line, phase.coord),
    time: Math.round(phase.time || 0),
    ratio: (qv.greenRatio(it, phase) * 100).toFixed(1),
  }));
}

const coordText = (row: PhaseRow): string => (row.coord ? '协调' : '非协调');

const operations = {
  qvItPhaseTableHTML(it: Intersection, line: Line): Markup {
    // The foot takes the cycle from itCycle instead of adding up the rows, because rounded times
    // can miss it: 20.4, 20.4 and 39.2 make 80, but are shown as 20, 20 and 39, which add up to
    // 79.
    return html`<table class="table">
      <thead><tr><th>序</th><th>相位类型</th><th>协调</th><th>服务方向</th><th class="num">相位时间</th><th class="num">绿信比</th></tr></thead>
      <tbody>${rowsOf(it, line).map(
        (row) => html`<tr><td>${row.no}</td><td><b>${row.label}</b></td>
          <td><span class="tag${row.coord ? ' ok' : ''}">${coordText(row)}</span></td><td>${row.serve}</td>
          <td class="num">${row.time} s</td><td class="num"><b class="${row.coord ? 'ratio-on' : 'ratio-off'}">${row.ratio}%</b></td></tr>`,
      )}</tbody>
      <tfoot><tr><td colspan="4">合计（路口周期）</td><td class="num">${qv.itCycle(it)} s</td><td class="num">—</td></tr></tfoot>
    </table>`;
  },

  openItPhaseDetail(index: number): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) return;
    // The dialog is built at the first opening and then reused; later calls refill its title, body
    // and foot. It has to be in the page before those are filled, as they are found by id.
    if (!byId('itPhaseModal')) {
      const markup = html`<div class="modal" id="itPhaseModal" role="dialog" aria-modal="true" aria-labelledby="itPhaseTitle">
        <div class="modal-content">
          <div class="modal-header"><h3 id="itPhaseTitle">路口相位方案</h3>
            <button type="button" class="close-btn" aria-label="关闭"${on('click', 'closeItPhaseDetail')}>×</button></div>
          <div class="modal-body" id="itPhaseBody"></div>
          <div class="modal-foot" id="itPhaseFoot"></div>
        </div>
      </div>`;
      document.body.insertAdjacentHTML('beforeend', markup.text);
    }
    setText('itPhaseTitle', `路口相位方案 · ${junctionName(it, index)}（周期 ${qv.itCycle(it)}s）`);
    put(byId('itPhaseBody'), qv.qvItPhaseTableHTML(it, line));
    put(
      byId('itPhaseFoot'),
      html`<button type="button" class="btn"${on('click', 'exportItPhasesXls', junctionNow(line.id, it))}>⬇ 导出 Excel</button>
        <button type="button" class="btn main"${on('click', 'closeItPhaseDetail')}>关闭</button>`,
    );
    byId('itPhaseModal')!.classList.add('open');
    // The junction is looked up again at a change, since its index may have shifted: if the one
    // before it is deleted, index 2 becomes 1 and the dialog is refilled from there. When another
    // line is current or the junction is gone, the dialog closes, and the notice appears only if
    // the callback's flag is set.
    follow(['line', 'lines'], 'itPhaseBody', (arrived) => {
      const at = qv.qvCurLine().id === line.id ? placeInLine(line.id, it) : -1;
      if (at >= 0) qv.openItPhaseDetail(at);
      else qv.closeItPhaseDetail();
      if (at < 0 && arrived) tellGone(`路口「${it.name}」`);
    });
  },

  closeItPhaseDetail(): void {
    // The element stays in the page for the next opening; without one this does nothing.
    byId('itPhaseModal')?.classList.remove('open');
  },

  exportItPhasesXls(index: number): void {
    // Reads the line afresh, so the sheet holds the phases as they are at the click, not as they
    // were when the dialog was drawn.
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) return;
    const head = ['序号', '相位类型', '是否协调', '服务方向', '相位时间(s)', '绿信比(%)'];
    const rows = rowsOf(it, line).map((r) => [r.no, r.label, coordText(r), r.serve, r.time, r.ratio]);
    // Padded to the six columns of the head, so that the cycle lands under the phase time.
    rows.push(['合计', '', '', '', qv.itCycle(it), '周期']);
    sheetDownload(`${fileNamePart(junctionName(it, index))}_相位方案.xls`, head, rows);
  },
};
type PhaseTableOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PhaseTableOperations {}
}

export function install(): void {
  define(operations);
}
