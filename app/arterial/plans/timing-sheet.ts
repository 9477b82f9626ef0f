/** The timing of the current line as a spreadsheet for the control room. */

import { waitAt } from '../../core/engine/index.ts';
import { fileNamePart } from '../../core/kit/download.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line, Phase, Solution } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { qvPhaseCnName } from '../../core/phases/phase-names.ts';
import { greenShare } from '../solve/offset-table.ts';
import { settleLine } from '../solve/optimise.ts';
import { qvSegSpeedTxt } from '../solve/segment-speed.ts';
import { segmentRows } from '../solve/summary-view.ts';
import { type Cell, offerSheet, type SheetTable, sheetText } from './html-sheet.ts';

function qvPhaseSeqCn(phases: readonly Phase[] | null | undefined): string {
  return (phases ?? []).map((p) => `${qvPhaseCnName(p)} ${Math.round(num(p.time))}s`).join(' + ');
}

const share = (len: number | undefined, C: number): string => (len ? greenShare(len, C) : '0');
const wait = (seconds: number | undefined): string =>
  Number.isFinite(seconds) ? `${Math.round(seconds!)}s` : '—';

function timingTables(line: Line, solution: Solution): SheetTable[] {
  const { C } = solution;
  const junctions = solution.rows.map((row, i): Cell[] => {
    const it = line.intersections[i];
    return [
      i + 1,
      junctionName(it, i),
      Math.round(num(it.distance)),
      i ? qvSegSpeedTxt(line, i, 'up') : '—',
      i ? qvSegSpeedTxt(line, i, 'down') : '—',
      C,
      qvPhaseSeqCn(qv.qvNamedPhases(it)),
      Math.round(row.offsetShown ?? row.offsetRel ?? 0),
      share(row.upWin?.len, C),
      share(row.downWin?.len, C),
      wait(waitAt(row.upWin, row.rUp)),
      wait(waitAt(row.downWin, row.rDn)),
    ];
  });
  return [
    {
      head: [
        ...['#', '路口', '间距(m)', '上行速度(km/h)', '下行速度(km/h)', '周期(s)', '相位序列', '相位差(s)'],
        ...['上行绿信比(%)', '下行绿信比(%)', '上行头车', '下行头车'],
      ],
      rows: junctions,
    },
    {
      head: ['路段', '间距(m)', '上行速度(km/h)', '下行速度(km/h)', '上行行程(s)', '下行行程(s)'],
      rows: segmentRows(line),
    },
  ];
}

/** The date in export names is that of universal time. */
export const exportDate = (): string => new Date().toISOString().slice(0, 10);

const operations = {
  qvPhaseSeqCn,

  /** `kind` tells which dialog asked; the file is the same. */
  qvExportTimingXls(_kind?: 'plan' | 'headcar'): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      qv.showToast('请先配置干线（≥2 个路口）', 'error');
      return;
    }
    const solution = settleLine(line);
    if (!solution.ok || !solution.rows.length) {
      qv.showToast('请先点击「最优计算」生成绿波方案', 'error');
      return;
    }
    const name = line.name || '干线';
    offerSheet(
      `绿波配时信息_${fileNamePart(name)}_${exportDate()}.xls`,
      () => sheetText(timingTables(line, solution), `配时信息表 · ${name} · C=${solution.C}s`),
      '配时信息已导出 Excel',
    );
  },
};
type TimingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends TimingOperations {}
}

export function install(): void {
  define(operations);
}
