/** 路口详情评价: what a junction of the current line does now, in its green wave and by itself. */

import { isOverloaded, solvedEntry, trafficOf, trafficText } from '../../archive/entries/entry-figures.ts';
import { placeInLine } from '../../archive/sync/looked-up.ts';
import { spotHcm } from '../../core/junction/delay.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { define, expose, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotSolveResult } from '../../core/model/spot.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { followRecord } from '../../shell/dialogs.ts';
import { losText } from '../grades.ts';

const DIALOG = 'qvItEvalModal';

interface ItEvalContext {
  idx: number;
  name: string;
  ledId: string | null;
}
let __qvItEval: ItEvalContext | null = null;

const tile = (label: string, value: string | number, unit: string, tone = ''): Markup =>
  html`<div><span>${label}</span><b${tone && html` class="text-${tone}"`}>${value} <small>${unit}</small></b></div>`;

/** A table of phases; the second column is text. */
function phaseTable(title: string, head: readonly string[], rows: (string | number)[][]): Markup {
  const isText = (k: number) => k < 2 || head[k] === '协调';
  const cell = (tag: 'th' | 'td') => (text: string | number, k: number) =>
    tag === 'th'
      ? html`<th${!isText(k) && html` class="num"`}>${text}</th>`
      : html`<td class="${k === 1 ? 'name' : isText(k) ? '' : 'num'}">${text}</td>`;
  return html`<h4 class="section-title">${title}</h4><table class="table dense"><thead><tr>${head.map(cell('th'))}</tr></thead><tbody>${rows.map((row) => html`<tr>${row.map(cell('td'))}</tr>`)}</tbody></table>`;
}

/** Those that run: an overlap that the plan has chosen takes the place of the junction's own. */
function linePhases(it: Intersection, C: number, line: string): Markup | false {
  const phases = qv.qvNamedPhases(it);
  if (!phases.length) return false;
  return phaseTable(
    `「${line}」相位方案（${phases.length} 个相位）`,
    ['序', '相位类型', '协调', '相位时间(s)', '绿信比(%)'],
    phases.map((phase, i) => {
      const time = num(phase.time);
      return [
        i + 1,
        qv.spotPhaseLabel(phase),
        phase.coord ? '✔' : '—',
        time,
        C ? ((time / C) * 100).toFixed(1) : '—',
      ];
    }),
  );
}

const archiveTiming = ({ phases, noCalc }: SpotSolveResult): Markup | false =>
  phases.length > 0 &&
  !noCalc &&
  phaseTable(
    '单点台账配时（绿灯 / 黄灯 / 全红 分解）',
    ['序', '相位', '绿灯(s)', '显示(s)', '相位时间(s)'],
    phases.map(({ name, green, disp, time }, i) => [
      i + 1,
      name,
      ...[green, disp, time].map((seconds) => Math.round(seconds)),
    ]),
  );

function solved(entry: ArchiveEntry | null) {
  const res = entry && trafficOf(entry) && solvedEntry(entry);
  return res ? { res, hcm: spotHcm(res) } : null;
}

const operations = {
  qvOpenItEval(index: number): void {
    const line = qv.qvCurLine();
    const it = line.intersections[index];
    if (!it) {
      qv.showToast('路口不存在', 'error');
      return;
    }
    const name = junctionName(it, index);
    const entry = qv.qvEntryOf(it);
    const plan = qvLineSolution(line);
    const row = plan?.rows[index];
    const C = plan?.C || qv.lineCycle(line);
    const own = solved(entry);
    const seconds = (value: number | undefined) => value?.toFixed(1) ?? '—';
    const los = qv.qvLosOfEntry(entry);
    const former = !!entry?.los && !!own?.hcm.invalid && !isOverloaded(entry) && '（此前的结果）';
    // Another arterial may time the junction: the status beside these is its.
    const ofLine = `（${line.name}）`;
    // Whatever runs, these belong to the junction's own timing.
    const timed = own && !own.hcm.invalid && `单点配时 ${Math.round(own.hcm.C)}s`;
    const ownC = timed ? `（${[timed, trafficText(entry!)].filter(Boolean).join(' · ')}）` : '';
    const live = {
      prefix: 'qvItEval',
      skipKpis: true,
      noPhaseTable: true,
      context: qv.qvLiveCtxNow(it, line),
      beside: html`${linePhases(it, C, line.name)}`,
    };
    const record = entry ?? { id: '', name };
    qv.qvModal(
      DIALOG,
      `路口详情评价 · ${name}`,
      html`<div class="it-eval"><div class="figures">${tile('路口名称', name, '')}${tile(`公共周期${ofLine}`, C, 's')}${tile(`相位差${ofLine}`, seconds(row?.offsetShown), 's')}${tile(`上行协调窗口${ofLine}`, seconds(row?.upWin.len), 's')}${tile(`下行协调窗口${ofLine}`, seconds(row?.downWin.len), 's')}${
        entry ? tile(`服务水平${former || ownC}`, los, '级', losText(los)) : tile('服务水平', '无台账', '')
      }${ownC && tile(`平均控制延误${ownC}`, own!.hcm.delay?.toFixed(1) ?? '0.0', 's/pcu')}</div>
        ${qv.qvSpotStatusBlocks(record, live)}${own && archiveTiming(own.res)}${
          !entry &&
          html`<p class="banner info">该路口暂无台账配时：在「单点优化」页配置同名单点路口后点「💾 保存到路口台账」，此处即可显示服务水平与延误等单点指标，并可同步到单点评价。</p>`
        }<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button>${
          entry &&
          html`<button type="button" class="btn main"${on('click', 'qvItEvalToSpot')}>同步到单点评价</button>`
        }</div></div>`,
      { width: 'mid' },
    );
    qv.qvSpotStatusBind(record, live);
    __qvItEval = { idx: index, name, ledId: entry?.id ?? null };
    if (entry) qv.qvItEvalToSpot(true);
    const at = (): number => (qv.qvCurLine().id === line.id ? placeInLine(line.id, it) : -1);
    followRecord(
      DIALOG,
      `路口「${name}」`,
      () => at() >= 0,
      () => qv.qvOpenItEval(at()),
    );
  },

  /** Shows the dialog's junction in 单点评价. */
  qvItEvalToSpot(silent = false): boolean {
    const id = __qvItEval?.ledId;
    if (!id) {
      if (!silent) qv.showToast('该路口暂无台账配时，无法同步到单点评价', 'error');
      return false;
    }
    const entry = state.spotLedger.find((e) => e.id === id);
    if (!entry) return false;
    qv.evalSwitchSub('spot');
    qv.evalSpotShowDetail(entry);
    if (!silent) {
      qv.qvCloseModal(DIALOG);
      qv.showToast(`已把「${entry.name}」同步到单点评价`);
    }
    return true;
  },
};
type JunctionDialogOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends JunctionDialogOperations {}
}

export function install(): void {
  define(operations);
  expose('__qvItEval', () => __qvItEval);
}
