/** The dialog 干线详情, step 1 of configuring an arterial: opening, closing, saving, and the edits of its own. */
import { tellUnfit } from '../../archive/sync/fitting-phases.ts';
import { isIssuedToAll } from '../../archive/sync/plans-beside.ts';
import { endOfAllDay } from '../../archive/sync/schedule-issue.ts';
import { on } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, html, put, setText } from '../../core/kit/markup.ts';
import { attempt, define, qv, tolerate } from '../../core/kit/registry.ts';
import { after, afterFrame } from '../../core/kit/time.ts';
import { followCourse } from '../../core/model/course.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Intersection } from '../../core/model/line.ts';
import { makeCurrent } from '../../core/work/state.ts';
import { issueSchedule } from '../plans/plan-save.ts';
import { settleLine } from '../solve/optimise.ts';
import { orderOnce } from './directions.ts';
import { hasRefusedName, mayEdit } from './junction-edit.ts';
import { lineEditorBody, phaseOptionsHTML } from './line-editor-view.ts';
import './line-editor.css';
import { changed, shows } from '../../core/kit/views.ts';

/** The line that the dialog was opened for. */
let opened = '';

/**
 * The phases are complete: the line is solved for them before anything else reads it. That gives them the common cycle,
 * and what was typed may be other times by then.
 */
function hide(): void {
  const { intersections } = qv.qvCurLine();
  const cycles = intersections.map((it) => qv.itCycle(it));
  byId('lineDetailModal')?.classList.remove('open');
  const { C } = qv.calculate();
  const fitted = intersections.flatMap((it, i) =>
    qv.itCycle(it) === cycles[i] ? [] : [`「${junctionName(it, i)}」`],
  );
  if (fitted.length) qv.toastAlso(`${fitted.join('')}的相位时间已归一到公共周期 ${C}s`);
  changed('line');
}

/** So many junctions stand in the first picture of the dialog; the others join one by one until all in reach are there. */
const [FIRST, LAST] = [2, 6];
const showMore = afterFrame(() => {
  const dialog = byId('lineDetailModal');
  const shown = Number(dialog?.dataset.shown) + 1;
  if (!dialog || !shown) return;
  if (shown > LAST) delete dialog.dataset.shown;
  else {
    dialog.dataset.shown = String(shown);
    showMore();
  }
});

const junction = (index: number): Intersection | undefined => qv.qvCurLine().intersections[index];

const operations = {
  phaseOptionsHTML,

  openLineDetail(id?: string): void {
    if (id) makeCurrent(id);
    const line = qv.qvCurLine();
    const isAnother = line.id !== opened;
    opened = line.id;
    followCourse(line);
    orderOnce(line);
    qv.calculate();
    const dialog = qv.ensureLineDetailModal();
    qv.renderLineDetail();
    dialog.dataset.shown = String(FIRST);
    dialog.classList.add('open');
    if (isAnother) byId('ldBody')?.scrollTo(0, 0);
    showMore();
    qv.qvLineMarkSaved(line);
  },

  ensureLineDetailModal(): HTMLElement {
    const existing = byId('lineDetailModal');
    if (existing) return existing;
    const markup = html`<div class="modal" id="lineDetailModal" role="dialog" aria-modal="true" aria-labelledby="ldTitle">
      <div class="modal-content">
        <div class="modal-header"><h3 id="ldTitle"></h3>
          <button type="button" class="close-btn" aria-label="关闭"${on('click', 'closeLineDetail')}>×</button></div>
        <div class="modal-body" id="ldBody"></div>
        <div class="modal-foot">
          <button type="button" class="btn"${on('click', 'closeLineDetail')}>关闭</button>
          <button type="button" class="btn secondary"${on('click', 'applyLineDetail')}>保存并关闭</button>
          <button type="button" class="btn main"${on('click', 'gotoOptimize')}>下一步 → 计算</button>
        </div>
      </div>
    </div>`;
    document.body.insertAdjacentHTML('beforeend', markup.text);
    return byId('lineDetailModal')!;
  },

  renderLineDetail(): void {
    const body = byId('ldBody');
    if (!body) return;
    const line = qv.qvCurLine();
    // What is typed next must not go into another line.
    if (line.id !== opened && !qv.lineById(opened)) {
      after(0, () => qv.closeLineDetail(true));
      qv.showToast('该干线已在其他窗口或设备上删除', 'error');
      return;
    }
    setText('ldTitle', `步骤 1/2 · 干线详情 · ${line.name}`);
    put(body, lineEditorBody(line));
  },

  /** The current line has come from another machine. */
  ldTellArrival(): void {
    if (byId('lineDetailModal')?.classList.contains('open'))
      qv.showToast(
        `「${qv.qvCurLine().name}」刚在其他设备上保存，已并入那边的改动，请核对正在编辑的内容`,
        'error',
      );
  },

  closeLineDetail(force?: boolean): void {
    const line = qv.qvCurLine();
    if (!force && qv.qvLineDirty(line)) {
      qv.qvGuardLineClose(
        line,
        () => qv.applyLineDetail(),
        () => qv.closeLineDetail(true),
      );
      return;
    }
    hide();
    qv.qvLineMarkSaved(line);
  },

  applyLineDetail(): void {
    // Its message is still to be read, and another name to be typed.
    if (hasRefusedName()) return;
    const line = qv.qvCurLine();
    const refusal = qv.qvLineCrossCityTip(line);
    if (refusal) {
      qv.showToast(refusal, 'error');
      return;
    }
    hide();
    settleLine(line);
    line.savedAt = localDateTime();
    const ended = endOfAllDay(line);
    // Who only corrects a name takes no crossing from another arterial. One that has just joined is still taken.
    const isIssued = isIssuedToAll(line);
    const timed = attempt('lineToSpotSync', line, undefined, isIssued) ?? 0;
    const windows = tolerate('issueSchedule', () => issueSchedule(line, undefined, isIssued)) ?? 0;
    const C = line.commonCycle || (line.intersections[0] ? qv.itCycle(line.intersections[0]) : 0);
    const detail =
      `「${line.name}」${line.intersections.length} 个路口，周期 ${C}s` +
      (timed > 0 ? `，${timed} 个路口配时写入台账` : '') +
      (windows > 0 ? `，${windows} 个运行时段写入台账` : '');
    qv.qvAudit('干线', '保存干线配置', detail);
    qv.qvLineMarkSaved(line);
    qv.closeLineDetail(true);
    tellUnfit(line);
    qv.showToast(
      `干线配置已保存（${line.savedAt}）` +
        (timed > 0 ? `，已同步 ${timed} 个路口台账` : '') +
        (windows > 0 ? `，${windows} 个运行时段已写入路口台账${ended && `；${ended}`}` : ''),
    );
  },

  /** Step 2. The edits stay in the line. */
  gotoOptimize(): void {
    hide();
    // Junctions that were taken out may run their own plans.
    attempt('qvLineRelease', qv.qvCurLine());
    qv.qvGotoConfigOptimize();
  },

  /** Takes effect at once, also in the archive; closing without saving doesn't undo it. */
  ldSetName(name: string): void {
    if (mayEdit('edit', '修改干线名称')) qv.qvLineRenameApply(qv.qvCurLine().id, name.trim() || '干线');
    changed('line');
  },

  ldSetPhaseMode(index: number, mode: 'system' | 'custom'): void {
    const it = junction(index);
    if (!it) return;
    it.phaseMode = mode;
    changed('line');
    qv.showToast(
      mode === 'custom' ? '已切换到「自定义」：可修改相位与相位时间' : '已切换到「系统(默认)」：相位已锁定',
    );
  },

  ldSetItSchedule(index: number, field: 'start' | 'end' | 'date', text: string): void {
    const it = junction(index);
    if (!it) return;
    it.schedule ??= {};
    it.schedule[field] = text;
    changed('line');
  },

  ldSetItAllDay(index: number, on: boolean): void {
    const it = junction(index);
    if (!it) return;
    it.schedule ??= {};
    it.schedule.allDay = on;
    if (on) Object.assign(it.schedule, { start: '00:00', end: '24:00' });
    changed('line');
  },
};
type LineEditorOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineEditorOperations {}
}

export function install(): void {
  define(operations);
  shows(['line'], 'ldBody', 'renderLineDetail');
}
