/** 历史方案: the plans that a line has had, each to be looked at, exported, compared or deleted. */
import { leastBand } from '../../core/engine/index.ts';
import { element, on } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup, setText } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import type { Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import type { RunFigures } from '../../live/cars/baseline.ts';
import { icon } from '../../shell/icons.ts';
import { allowed } from '../../shell/rights.ts';
import { amendLine } from '../../shell/unsaved.ts';
import { formerPlan } from '../compare/before-after.ts';
import { type ComparedSide, lampsText, shownValue, sideOf, WHOSE } from '../compare/comparison.ts';
import {
  copyRecord,
  offerRecord,
  type RecordRow,
  recordRow,
  recordTable,
  recordText,
} from '../compare/plan-record.ts';
import {
  type HistorySnapshot,
  isOfLine,
  MAX_SNAPSHOTS,
  snapshotsOf,
  storedSnapshots,
  tagText,
} from './snapshot.ts';

const DIALOG = 'qvHistoryModal';
const RECORD = 'qvHistViewModal';
const NONE = '—';
/**
 * Has a tone for each of the three tags that a row looks up; a new tag needs an entry here.
 */
const TAG_TONE = { opt: 'info', edit: 'todo', manual: 'ok' } as const;

/** What is ticked, and the button that waits for its second click: an id, or "all". Both belong to one line. */
let view = { line: '', picked: [] as string[], armed: '' };

/**
 * Makes the shared state fit the line before it is used: another line starts with nothing ticked
 * or armed, and ticks of snapshots that are gone are dropped. With a and b ticked and a deleted, b
 * is left. It returns the shared object itself, so a caller that sets `armed` on the result
 * changes the state of the dialog.
 */
function viewOf(line: Line): typeof view {
  if (view.line !== line.id) view = { line: line.id, picked: [], armed: '' };
  const ids = new Set(snapshotsOf(line).map(({ id }) => id));
  view.picked = view.picked.filter((id) => ids.has(id));
  return view;
}

/** What cars meet under a snapshot's plan on the line as it is; none when that has other junctions now. */
function fareOf(line: Line, snapshot: HistorySnapshot): ComparedSide | null {
  // Without a fare the figures and bands are written as a dash, while the snapshot's own facts,
  // such as cycle and note, are still shown.
  if (!isOfLine(snapshot, line) || line.intersections.length < 2) return null;
  return sideOf(line, formerPlan(line, snapshot), leastBand(state));
}

type Side = 'up' | 'dn';
/**
 * Whether there is a figure is judged by the travel time of that direction, not by the figure
 * asked for: 0 stops on a trip that has a time is shown as 0, while a trip without a time gives a
 * dash for everything.
 */
const figure = (fare: ComparedSide | null, side: Side, key: keyof RunFigures): string =>
  fare?.[side].time ? shownValue({ unit: key === 'stops' ? '次' : 's' }, fare[side][key]) + UNIT[key] : NONE;
/**
 * Declared after the function that reads it, which works because `figure` is first called after
 * the module has loaded.
 */
const UNIT = { time: 's', stops: ' 次', wait: 's' } as const;
/**
 * Three cases: no fare gives a dash, a band of 0 says that no green wave gets through, and any
 * other is rounded, so 12.4 becomes 12s.
 */
const bandText = (fare: ComparedSide | null, side: Side): string =>
  fare ? (fare.band[side] ? `${Math.round(fare.band[side])}s` : '未贯通') : NONE;

/**
 * Asked first by the operations that save, delete, arm or clear. Looking, ticking, comparing,
 * exporting and copying go without it.
 */
const mayChange = (): boolean => allowed('config', 'edit', '修改历史方案');

function historyRow(
  line: Line,
  snapshot: HistorySnapshot,
  i: number,
  picked: boolean,
  armed: boolean,
): Markup {
  const { id, at, tag, C, n, note, lineName } = snapshot;
  // Worked out anew for every row at every drawing, so the figures follow the line's present
  // distances and speeds and not those at the time of saving.
  const fare = fareOf(line, snapshot);
  const action = (label: string, control: Markup) =>
    html`<button type="button" class="text-btn"${control}>${label}</button>`;
  return html`<tr data-key="${id}"${picked && html` class="on qv-hist-sel"`}>
    <td><input type="checkbox" value="${id}" aria-label="选择 ${at}"${flag('checked', picked)}${on('change', 'qvHistPick', element)}></td>
    <td>${i + 1}</td><td class="name">${at}</td><td><span class="tag ${TAG_TONE[tag]}">${tagText(tag)}</span></td>
    <td class="num">${Math.round(C)}s</td><td class="num">${figure(fare, 'up', 'time')}</td><td class="num">${figure(fare, 'dn', 'time')}</td><td class="num">${figure(fare, 'up', 'wait')}</td><td class="num">${bandText(fare, 'up')}</td><td class="num">${n || 0}</td>
    <td class="note" title="${note} · ${lineName}">${note || NONE}</td>
    <td class="ops">${action('📋 查看', on('click', 'qvHistView', id))}${action('⚖ 与当前对比', on('click', 'qvHistCompareCurrent', id))}${
      armed
        ? html`<button type="button" class="btn tiny danger armed"${on('click', 'qvHistDel', id)}>⚠ 确认删除</button>`
        : html`<button type="button" class="text-btn danger" title="删除该历史方案" aria-label="删除 ${at}"${on('click', 'qvHistDel', id)}>🗑</button>`
    }</td></tr>`;
}

/**
 * Must keep the order and number of the cells in `historyRow`. The dialog aligns columns 4 to 9,
 * counted from 0, as numbers, which is from the cycle to the count of junctions; a column put in
 * before them moves that range.
 */
const HEAD = [
  '✓',
  '#',
  '保存时间',
  '类型',
  '公共周期',
  '上行行程',
  '下行行程',
  '上行等红灯',
  '上行带宽',
  '路口',
  '备注',
  '操作',
];
const EMPTY =
  '暂无历史方案。每次「最优计算」或修改配时（周期 / 相位 / 搭接 / 速度等）后会自动留存一条方案快照，也可以点上方「＋ 保存当前方案」手动留档。';

const rowsOf = ({ rows }: HistorySnapshot): RecordRow[] => rows.map(recordRow);
/**
 * Looks only in the history of the current line, so an id from another line is not found.
 */
const find = (id: string): HistorySnapshot | null => qv.qvHistFind(qv.qvCurLine(), id);

/**
 * Tells the user when the snapshot is gone; callers only have to stop on null.
 */
function found(id: string): HistorySnapshot | null {
  const snapshot = find(id);
  if (!snapshot) qv.showToast('未找到该历史方案', 'error');
  return snapshot;
}

function directionText(name: string, fare: ComparedSide, side: Side): string {
  return `${name}行程 ${figure(fare, side, 'time')}（等红灯 ${figure(fare, side, 'wait')} / 停车 ${figure(fare, side, 'stops')}）`;
}

const operations = {
  // Serves as the redraw too: saving, deleting, arming and clearing end by calling it, and it
  // builds everything from `view` and the line's history. Those steps therefore have to be
  // finished before the call.
  qvOpenHistory(): void {
    const line = qv.qvCurLine();
    if (!line) {
      qv.showToast('请先选择干线', 'error');
      return;
    }
    const { picked, armed } = viewOf(line);
    // Newest first, so the number in a row is its place by age and shifts with each new snapshot.
    // Operations go by id and never by that number.
    const list = snapshotsOf(line).sort((a, b) => b.ts - a.ts);
    // With fewer than two ticks the compare button only looks inactive; it can still be clicked,
    // and `qvHistCompareSel` then answers with a message. As `armed` is a single field, either one
    // row or the clearing of all waits for its confirmation, not both.
    qv.qvModal(
      DIALOG,
      `历史方案 · ${line.name}`,
      html`<p class="hint">每次「最优计算（绿波优化）」「公共周期 / 搭接调整」「人工修改配时」后，系统都会自动留存一条方案快照；勾选 <b>2 条</b> 可互相比对，或把任一条作为「优化前后对比」的<b>优化前基准</b>与当前方案比较。${WHOSE}各方案均按干线现在的间距和设计速度计算。${lampsText(line, qv.qvWaveNow(line), '', '各方案')}</p>
        <div class="history-tools"><button type="button" class="btn small main${picked.length < 2 && ' waits'}"${on('click', 'qvHistCompareSel')}><span>⚖ 对比所选（<span id="qvHistSelN">${picked.length}</span>）</span></button>
          <button type="button" class="btn small secondary"${on('click', 'qvHistSaveNow')}>＋ 保存当前方案</button>${
            armed === 'all'
              ? html`<button type="button" class="btn small danger armed"${on('click', 'qvHistClear')}>⚠ 确认清空全部</button>`
              : html`<button type="button" class="btn small text danger"${on('click', 'qvHistClearArm')}>🗑 清空历史</button>`
          }<span class="hint">共 ${list.length} 条</span></div>${
            list.length
              ? html`<table class="table history-table"><thead><tr>${HEAD.map((text, k) => html`<th${k > 3 && k < 10 && html` class="num"`}>${text}</th>`)}</tr></thead><tbody>${list.map((snapshot, i) => historyRow(line, snapshot, i, picked.includes(snapshot.id), armed === snapshot.id))}</tbody></table>`
              : html`<p class="empty">${EMPTY}</p>`
          }<div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>关闭</button></div>`,
      { width: 'wide', line, front: true },
    );
  },

  // Changes the open dialog in place instead of drawing it again, so the count, the button and the
  // row each have to be brought up to date here.
  qvHistPick(box: HTMLElement): void {
    const { value: id, checked } = box as HTMLInputElement;
    const { picked } = viewOf(qv.qvCurLine());
    if (checked && picked.length >= 2) {
      // The browser has already ticked the box when the change event comes, so a third tick must
      // be taken back by hand. `picked` stays as it was.
      (box as HTMLInputElement).checked = false;
      qv.showToast('最多勾选 2 条做对比，请先取消一条', 'error');
      return;
    }
    // Ids are kept in the order of ticking, which is the order in which `qvHistCompareSel` passes
    // them on.
    view.picked = checked ? [...picked, id] : picked.filter((other) => other !== id);
    setText('qvHistSelN', view.picked.length);
    byId('qvHistSelN')
      ?.closest('button')
      ?.classList.toggle('waits', view.picked.length < 2);
    const row = box.closest('tr');
    // The same two classes that `historyRow` writes for a ticked row, so that a later redraw looks
    // no different.
    for (const name of ['on', 'qv-hist-sel']) row?.classList.toggle(name, checked);
  },

  qvHistSaveNow(): void {
    if (!mayChange()) return;
    // The last argument forces the save, where an automatic one may be merged into the snapshot
    // before it. The result is null when no snapshot could be taken.
    const saved = qv.qvHistSave('manual', '手动保存', true);
    if (saved) qv.showToast(`已保存当前方案到历史（${saved.at}）`);
    else qv.showToast('保存失败，请检查干线配置', 'error');
    qv.qvOpenHistory();
  },

  /** The first click arms the button, the second deletes. */
  qvHistDel(id: string): void {
    if (!mayChange()) return;
    const line = qv.qvCurLine();
    const { armed } = viewOf(line);
    // `armed` still holds the state before this click. With nothing armed, a click on a arms a; a
    // second click on a disarms it and goes on to delete; a click on b instead moves the arming to
    // b and deletes nothing.
    view.armed = armed === id ? '' : id;
    if (armed === id) {
      line.history = storedSnapshots(line).filter((snapshot) => snapshot.id !== id);
      // The ids of deleted snapshots are remembered on the line apart from the history itself. The
      // list is cut to the last MAX_SNAPSHOTS, so the oldest ids drop out first.
      const historyDeleted = [...(line.historyDeleted ?? []), id].slice(-MAX_SNAPSHOTS);
      amendLine(line, (own) => Object.assign(own, { historyDeleted }));
      qv.showToast('已删除该历史方案');
    }
    qv.qvOpenHistory();
  },

  qvHistClearArm(): void {
    if (!mayChange()) return;
    // Replaces whatever row was armed, whose button goes back to its first state with the redraw.
    viewOf(qv.qvCurLine()).armed = 'all';
    qv.qvOpenHistory();
  },

  qvHistClear(): void {
    if (!mayChange()) return;
    const line = qv.qvCurLine();
    // `viewOf` disarms when the current line has changed since the first click, so a confirmation
    // meant for one line cannot empty another. Unarmed, the call only redraws.
    if (viewOf(line).armed === 'all') {
      line.history = [];
      const historyCleared = serviceTime();
      // One moment of clearing takes the place of the single ids, which are dropped.
      amendLine(line, (own) => Object.assign(own, { historyCleared, historyDeleted: undefined }));
      // Has to come before the redraw below, or the emptied dialog would still show the button for
      // confirming.
      view.armed = '';
      qv.showToast('已清空该干线的历史方案');
    }
    qv.qvOpenHistory();
  },

  qvHistCompareCurrent(id: string): void {
    qv.qvOpenBeforeAfter(id);
  },

  qvHistView(id: string): void {
    const snapshot = found(id);
    if (!snapshot) return;
    const { at, tag, C, coord, n, note, lineName } = snapshot;
    // The cycle, note and rows come from the snapshot, but travel figures and bands are worked out
    // on the current line. When its junctions no longer match, the eight figures from 上行行程 to 下行带宽
    // are dashes.
    const fare = fareOf(qv.qvCurLine(), snapshot);
    const facts = [
      ['保存时间', at],
      ['类型', tagText(tag)],
      ['公共周期', `${Math.round(C)}s`],
      ['协调方式', coord ? '绿波协调（含相位差）' : '无协调（现状配时）'],
      ['路口数', n || 0],
      ['上行行程', figure(fare, 'up', 'time')],
      ['下行行程', figure(fare, 'dn', 'time')],
      ['上行等红灯', figure(fare, 'up', 'wait')],
      ['下行等红灯', figure(fare, 'dn', 'wait')],
      ['上行停车', figure(fare, 'up', 'stops')],
      ['下行停车', figure(fare, 'dn', 'stops')],
      ['上行带宽', bandText(fare, 'up')],
      ['下行带宽', bandText(fare, 'dn')],
    ];
    qv.qvModal(
      RECORD,
      `历史方案记录 · ${at}`,
      html`<div class="compare"><div class="figures record-figures">${facts.map(([label, text]) => html`<div><span>${label}</span><b>${text}</b></div>`)}</div>
        <h4 class="section-title">逐路口配时快照<span class="hint compare-note">${note}${lineName && ` · 干线：${lineName}`}</span></h4>${recordTable(rowsOf(snapshot), '周期')}
        <div class="dialog-foot"><button type="button" class="btn"${on('click', 'qvHistExport', id)}>⬇ 导出 Excel</button><button type="button" class="btn"${on('click', 'qvHistCopy', id)}>${icon('copy', 16)} 复制文本</button><button type="button" class="btn"${on('click', 'qvCloseModal', RECORD)}>关闭</button><button type="button" class="btn main"${on('click', 'qvHistCompareCurrent', id)}>⚖ 与当前方案对比</button></div></div>`,
      { width: 'wide', line: qv.qvCurLine(), front: true },
    );
  },

  qvHistExport(id: string): void {
    const snapshot = found(id);
    if (!snapshot) return;
    const { at, tag, C, lineName, rows } = snapshot;
    // The file name takes the saving time without its dashes, colons and spaces, as a colon is not
    // allowed in file names on Windows. The title keeps the time as it is written in the list.
    offerRecord(rowsOf(snapshot), {
      file: `历史方案_${at.replace(/[-: ]/g, '')}.xls`,
      title: `干线：${lineName} · 历史方案（${tagText(tag)}） · 保存时间 ${at} · 公共周期 ${Math.round(C)}s · 导出时间 ${new Date().toLocaleString('zh-CN')}`,
      cycle: '周期',
      green: '协调绿灯',
      done: `已导出该历史方案（${rows.length} 个路口）`,
    });
  },

  qvHistCopy(id: string): void {
    // Unlike `found`, this says nothing when the snapshot is missing.
    const snapshot = find(id);
    if (!snapshot) return;
    const { tag, lineName, at, C } = snapshot;
    const fare = fareOf(qv.qvCurLine(), snapshot);
    const facts = [`干线：${lineName}`, `保存时间：${at}`, `公共周期：${Math.round(C)}s`].join('　');
    // The travel line is added only when the upward trip has a time. The empty string before it
    // sets it off from the table.
    const figures = fare?.up.time
      ? ['', `${directionText('上行', fare, 'up')}；${directionText('下行', fare, 'dn')}`]
      : [];
    void copyRecord(
      recordText([`历史方案（${tagText(tag)}）`, facts], rowsOf(snapshot), figures),
      '该历史方案',
    );
  },

  qvHistCompareSel(): void {
    // Going through `viewOf` first drops ticks of snapshots deleted since, so both ids passed on
    // are still in the history.
    const { picked } = viewOf(qv.qvCurLine());
    if (picked.length === 2) qv.qvHistComparePair(picked[0], picked[1]);
    else qv.showToast('请先勾选 2 条历史方案再做对比', 'error');
  },
};
type HistoryDialogOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends HistoryDialogOperations {}
}

/**
 * The markup names its handlers by string, so they have to be defined before anything in the
 * dialog is clicked.
 */
export function install(): void {
  define(operations);
}
