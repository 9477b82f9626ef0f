/** The timing of the current line as a spreadsheet for the control room. */

import { coversWindow } from '../../archive/schemes/windows.ts';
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
import { segmentCells } from '../solve/summary-view.ts';
import { planNotes, runningNotes } from './controller-notes.ts';
import { type Cell, offerSheet, type SheetTable, sheetText } from './html-sheet.ts';

function qvPhaseSeqCn(phases: readonly Phase[] | null | undefined): string {
  return (phases ?? []).map((p) => `${qvPhaseCnName(p)} ${Math.round(num(p.time))}s`).join(' + ');
}

const share = (len: number | undefined, C: number): string => (len ? greenShare(len, C) : '0');
const wait = (seconds: number | undefined): string =>
  Number.isFinite(seconds) ? `${Math.round(seconds!)}s` : '—';

/** A plan of a line junction by junction; any that is shown, whether the line runs it or not. */
export interface TimedPlan {
  C: number;
  rows: readonly {
    C: number;
    phases: readonly Phase[];
    offset: number;
    upWin?: { len: number } | null;
    downWin?: { len: number } | null;
    /** What the head cars meet there, s: before their green when negative. */
    up?: number;
    down?: number;
  }[];
}

const runningPlan = (line: Line, { C, rows }: Solution): TimedPlan => ({
  C,
  rows: rows.map(({ upWin, downWin, offsetShown, offsetRel, rUp, rDn }, i) => ({
    C,
    phases: qv.qvNamedPhases(line.intersections[i]),
    offset: offsetShown ?? offsetRel ?? 0,
    upWin,
    downWin,
    up: waitAt(upWin, rUp),
    down: waitAt(downWin, rDn),
  })),
});

function timingTables(line: Line, plan: TimedPlan): SheetTable[] {
  const junctions = plan.rows.map(({ C, phases, offset, upWin, downWin, up, down }, i): Cell[] => {
    const it = line.intersections[i];
    return [
      i + 1,
      junctionName(it, i),
      Math.round(num(it.distance)),
      i ? qvSegSpeedTxt(line, i, 'up') : '—',
      i ? qvSegSpeedTxt(line, i, 'down') : '—',
      C,
      qvPhaseSeqCn(phases),
      Math.round(offset),
      share(upWin?.len, C),
      share(downWin?.len, C),
      wait(up),
      wait(down),
    ];
  });
  return [
    {
      head: [
        '#',
        '路口',
        '间距(m)',
        '上行速度(km/h)',
        '下行速度(km/h)',
        '周期(s)',
        '相位序列',
        '相位差(s)',
        '上行绿信比(%)',
        '下行绿信比(%)',
        '上行头车',
        '下行头车',
      ],
      rows: junctions,
    },
    {
      head: ['路段', '间距(m)', '上行速度(km/h)', '下行速度(km/h)', '上行行程(s)', '下行行程(s)'],
      rows: segmentCells(line),
    },
  ];
}

/** The date in export names is that of universal time. */
export const exportDate = (): string => new Date().toISOString().slice(0, 10);

function offerTiming(line: Line, plan: TimedPlan, notesOf: typeof planNotes, title = ''): void {
  const name = line.name || '干线';
  const file = [name, title].filter(Boolean).map(fileNamePart).join('_');
  offerSheet(
    `绿波配时信息_${file}_${exportDate()}.xls`,
    () =>
      sheetText(
        timingTables(line, plan),
        ['配时信息表', name, title, `C=${plan.C}s`].filter(Boolean).join(' · '),
        notesOf(line, plan.C),
      ),
    '配时信息已导出 Excel',
  );
}

/** The hours that a line has for all its junctions: its sheets for two peaks would look alike without them. */
function hoursOfSheet(line: Line): string {
  const { start, end } = qv.qvLineSchedule(line);
  const isAllDay = coversWindow({ start, end }, { start: '00:00', end: '24:00' });
  return start && end && !isAllDay ? `${start}–${end}` : '';
}

const operations = {
  qvPhaseSeqCn,

  /** `kind` tells which dialog asked: the head-car test may show another plan than the one that the line runs. */
  qvExportTimingXls(kind?: 'plan' | 'headcar'): void {
    const shown = kind === 'headcar' ? qv.qvHcOtherPlan() : null;
    if (shown) {
      offerTiming(shown.line, shown.plan, planNotes, shown.title);
      return;
    }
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
    offerTiming(line, runningPlan(line, solution), runningNotes, hoursOfSheet(line));
  },
};
type TimingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends TimingOperations {}
}

export function install(): void {
  define(operations);
}
