/** Saving the current line's timing as a plan: the dialog, the question before a plan is replaced, the save. */

import { timingOfPlan } from '../../archive/sync/catch-up.ts';
import { tellUnfit } from '../../archive/sync/fitting-phases.ts';
import { lineRecords, timingKey } from '../../archive/sync/line-timing.ts';
import { hoursKept, hoursSet } from '../../archive/sync/plans-beside.ts';
import { endOfAllDay, issueOutlook } from '../../archive/sync/schedule-issue.ts';
import { on, value } from '../../core/kit/events.ts';
import { localDateTime } from '../../core/kit/local-time.ts';
import { byId, html, join, type Markup, setText, show } from '../../core/kit/markup.ts';
import { attempt, define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import { changed } from '../../core/kit/views.ts';
import type { Line, SavedPlan } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { issuedWindow, ownHours, tellTakenHours } from '../editor/line-schedule.ts';
import { settleLine } from '../solve/optimise.ts';
import { openPlan } from './open-plan.ts';
import {
  CUSTOM_SLOT,
  defaultPlanName,
  entryFault,
  noted,
  type PlanEntry,
  planLineName,
  planRecord,
  planRemark,
} from './plan-record.ts';

/**
 * The replace dialog opens while this one stays open, so cancelling there leaves the typed form in
 * place; `saveCurrentPlanReplaceDo` then closes both.
 */
const DIALOG = 'savePlanModal';
const REPLACE_DIALOG = 'savePlanReplaceModal';

/**
 * Each pair is the value kept in the plan entry and the label shown. The hours in a label are
 * display text; choosing `CUSTOM_SLOT` is what reveals the two time inputs.
 */
const SLOTS = [
  ['', '全部日期（不选）'],
  ['早高峰', '早高峰 07:00–09:00'],
  ['平峰', '平峰 09:00–17:00'],
  ['晚高峰', '晚高峰 17:00–19:00'],
  ['夜间', '夜间 19:00–07:00'],
  ['全天', '全天 00:00–24:00'],
  [CUSTOM_SLOT, '自定义时段…'],
] as const;

/** A save that waits for the answer whether it may replace a plan. */
interface PendingSave {
  back: boolean;
  entry: PlanEntry;
  replaces: SavedPlan;
}
/**
 * Set by `saveCurrentPlanConfirmOk` when the name is taken and cleared by
 * `saveCurrentPlanReplaceDo`. The entry is held here, so the answer applies to what was typed when
 * the question came up.
 */
let pending: PendingSave | null = null;

/** The button "保存方案" passes 1: save, then back to the map. */
type BackFlag = boolean | number | undefined;

/**
 * Tells the user itself and returns true, so a caller has nothing left to do but return.
 */
function tooFew(line: Line): boolean {
  if (line.intersections.length >= 2) return false;
  qv.showToast('需要至少 2 个路口才能保存方案', 'error');
  return true;
}

function archiveNote(line: Line): Markup {
  // A junction counts as missing when `qvEntryOf` finds no archive entry for it; these are listed
  // by name so that the user knows what the save will create.
  const missing = line.intersections.filter((it) => !qv.qvEntryOf(it));
  if (!missing.length)
    return html`<p class="banner ok">✓ 全部 ${line.intersections.length} 个路口均已在路口档案中，无需新建档案。</p>`;
  const names = join(
    missing.map((it) => html`<b>${it.name}</b>`),
    '、',
  );
  return html`<div class="banner warn"><span>⚠ 以下 ${missing.length} 个路口不在路口档案中，保存时将自动生成其单点档案：<br>${names}</span></div>`;
}

/** What the archive will be told, whatever is noted of the plan. */
function issueNote(line: Line): Markup {
  // An empty window means that the line doesn't issue its hours, so the outlook below has nothing
  // to add and one tip is enough.
  const issued = issuedWindow(line);
  if (!issued)
    return html`<p class="tip">干线已关闭「配置完成后自动保存到路口台账」，本次不下发运行时段。</p>`;
  const { issues, lacks, ends, beside } = issueOutlook(line);
  // Each part may be empty, and `filter(Boolean)` drops those, so no blank banner appears. The
  // notice about an all-day schedule ending counts just when something is issued.
  const warnings = [
    lacks,
    ends && `本干线此前下发的 ${ends}方案将就此结束`,
    issues && endOfAllDay(line),
  ].filter(Boolean);
  return html`${issues && html`<p class="tip">配时将按以下运行时段下发到路口台账：<b>${issued}</b>。如需改动，请先在「优化参数」或「干线详情」中设置。</p>`}
    ${warnings.map((text) => html`<p class="banner warn">⚠ ${text}</p>`)}
    ${beside.map((text) => html`<p class="banner info">${text}</p>`)}`;
}

/**
 * `back` goes into the handlers as a number, 0 or 1, and the Enter key and the main button pass
 * the same one. `DIALOG` must be open before `offerRemark` and `tellRename` can find these fields.
 */
function form(line: Line, name: string, back: number): Markup {
  return html`<button type="button" class="btn secondary"${on('click', 'qvExportTimingXls', 'plan')}>⬇ 导出 Excel（配时信息 / 两两速度 / 头车等待）</button>
    <p class="tip">确认绿波方案的名称后保存；时间段与执行日期是方案的备注。不在路口档案中的路口将自动生成其单点档案。</p>
    <div class="plan-form"${on('enterkey', 'saveCurrentPlanConfirmOk', back)}>
      <label class="field wide">方案名称<input id="cfgPlanName" type="text" value="${name}"${on('input', 'cfgPlanNameTyped', value)}></label>
      <p class="tip wide" id="cfgPlanRenames" hidden></p>
      <label class="field">时间段<select id="cfgPlanSlot"${on('change', 'cfgPlanSlotChange')}>${SLOTS.map(
        ([value, label]) => html`<option value="${value}">${label}</option>`,
      )}</select></label>
      <div class="field" id="cfgPlanSlotCustom" hidden>自定义时段
        <span class="time-pair"><input id="cfgPlanSlotStart" type="time" value="07:00" aria-label="开始时间">–<input id="cfgPlanSlotEnd" type="time" value="09:00" aria-label="结束时间"></span>
      </div>
      <label class="field start">执行开始日期<input id="cfgPlanStart" type="date"></label>
      <label class="field">执行结束日期<input id="cfgPlanEnd" type="date"></label>
    </div>
    ${issueNote(line)}${archiveNote(line)}
    <div class="dialog-foot">
      <button type="button" class="btn"${on('click', 'qvCloseModal', DIALOG)}>取消</button>
      <button type="button" class="btn main"${on('click', 'saveCurrentPlanConfirmOk', back)}>确定并保存</button>
    </div>`;
}

/**
 * A field that isn't on the page reads as an empty string. The name is trimmed here, so the later
 * comparison with the names of saved plans ignores surrounding blanks.
 */
function readForm(): PlanEntry {
  const typed = (id: string) => byId<HTMLInputElement>(id)?.value ?? '';
  return {
    name: typed('cfgPlanName').trim(),
    slot: typed('cfgPlanSlot'),
    slotStart: typed('cfgPlanSlotStart'),
    slotEnd: typed('cfgPlanSlotEnd'),
    execStart: typed('cfgPlanStart'),
    execEnd: typed('cfgPlanEnd'),
  };
}

/** The remark that the form offers with the plan's name, as it reads back. */
let offered = '';
/**
 * The name is left out of the key: typing a new name must not look like a change to the remark.
 */
const remarkKey = ({ name, ...remark }: PlanEntry): string => JSON.stringify(remark);

/** Saving a plan anew keeps what is noted of it, unless the user changes that. */
function offerRemark(plan?: SavedPlan): void {
  // Called without a plan, when the typed name matches none, it fills in what `noted` gives for no
  // plan, which takes back the remark of the plan offered before.
  const { slot, slotStart, slotEnd, execStart, execEnd } = noted(plan);
  const fields = {
    cfgPlanSlot: slot,
    cfgPlanSlotStart: slotStart,
    cfgPlanSlotEnd: slotEnd,
    cfgPlanStart: execStart,
    cfgPlanEnd: execEnd,
  };
  for (const [id, text] of Object.entries(fields)) {
    const field = byId<HTMLInputElement>(id);
    if (field) field.value = text;
  }
  // Setting a select's value from code fires no change event, so the custom time fields have to be
  // shown or hidden by hand.
  qv.cfgPlanSlotChange();
  // Read back from the form instead of being built from `fields`, because date and time inputs
  // turn a text they can't parse into an empty one; comparing with the raw values could then
  // report a change that nobody made.
  offered = remarkKey(readForm());
}

/** Whoever loads a plan gives the arterial its name. */
function tellRename(line: Line, planName: string): void {
  // The hint stays hidden when the resulting name is blank or is the one that the line already
  // has.
  const name = planLineName(planName.trim()).trim();
  setText('cfgPlanRenames', `以后载入这个方案时，干线会随它改名为「${name}」。`);
  show(byId('cfgPlanRenames'), !!name && name !== line.name);
}

/** The saved plan whose timing a line has. */
function planOf(line: Line): SavedPlan | undefined {
  // The open plan counts only while its records match the line's present ones, key by key and in
  // the same order. After any change that alters a key the result is undefined.
  const plan = openPlan(line);
  const now = `${lineRecords(line).map(timingKey)}`;
  return plan && `${timingOfPlan(line, plan).records.map(timingKey)}` === now ? plan : undefined;
}

/** Tells the hours of a line or of its plan from others; those of each junction where it has none for all. */
const hoursMark = (line: Line, { schedule, intersections }: Line | SavedPlan): string =>
  schedule?.start ? hoursSet(line, schedule) : `${intersections.map(ownHours)}`;

/**
 * Issues the times at which the plan runs to the junctions' archive entries; tells to how many. The plan keeps them, also for
 * the time after its arterial. `isIssued`: all of them have these already.
 */
export function issueSchedule(line: Line, plan = planOf(line), isIssued = false): number {
  // A result of -1 hands the work to `syncLineSchedulesToSpot`, whose count is then used instead.
  // With `isIssued` nothing is sent, and the count returned is 0 although the plan still receives
  // the hours.
  const issued = isIssued ? 0 : qv.qvSyncLineScheduleToLedger(line);
  const count = issued === -1 ? qv.syncLineSchedulesToSpot(line) : issued;
  const { autoLedger: _, ...hours } = qv.qvLineSchedule(line);
  // A deep copy without the `autoLedger` switch: later edits to the line's hours must not reach
  // into a saved plan. If nothing was issued and nothing had been before, the plan keeps the
  // schedule it had.
  if ((count || isIssued) && plan) plan.schedule = structuredClone(hours);
  if (isIssued) qv.toastAlso(issueOutlook(line).lacks);
  else if (!count) tellTakenHours(line);
  attempt('qvTellStaying', line, isIssued);
  if (!plan) qv.qvTellKeptRecord(line);
  return count;
}

/**
 * Takes the id, not the line, because the check runs 180 ms later, when another line may be
 * current. `selectLine` is skipped if this line is already the selected one.
 */
function returnToMap(lineId: string): void {
  qv.qvRunStop();
  qv.configBackToMap();
  after(180, () => {
    // Unless the user has gone on to another one meanwhile.
    if (state.currentLineId === lineId && state.__cfgSelLine !== lineId) qv.selectLine(lineId);
    changed('line');
  });
}

/**
 * `issued` is the ready-made clause on the hours written, or empty when none were; in that case
 * `planRemark` is told so through its second argument.
 */
function savedMessage(plan: SavedPlan, back: boolean, issued: string): string {
  const saved = `方案已保存：${plan.name}${back ? '，已返回地图' : '（可在绿波监控页查看）'}`;
  const remark = planRemark(plan, !issued);
  return saved + issued + (remark && `；方案备注：${remark}`);
}

const operations = {
  /** Whoever loads the open plan once more would take back what its junctions have got since, unless he saves that, too. */
  qvTellKeptRecord(line: Line): void {
    // The hint needs four things together: the plan has issued hours, it is the one loaded (or
    // none is marked as loaded), its timing differs from the line's, and its hours are the same.
    // With other hours it is taken for a plan of another period, which is not out of date.
    const plan = openPlan(line);
    // Where the one that was loaded has been deleted, it is another.
    const isOpen = !line.loadedPlan || plan?.id === line.loadedPlan;
    if (plan?.schedule && isOpen && !planOf(line) && hoursMark(line, plan) === hoursMark(line, line))
      qv.toastAlso(`方案记录「${plan.name}」仍是原来的配时，要一并更新请在干线「详情」中点「保存方案」`);
  },

  saveCurrentPlan(back?: BackFlag): void {
    // With the flag set the dialog asks for name and remark first; without it the plan is saved at
    // once under the default name and with no remark.
    if (back) qv.saveCurrentPlanConfirm(back);
    else qv.saveCurrentPlanExec(back);
  },

  saveCurrentPlanConfirm(back?: BackFlag): void {
    const line = qv.qvCurLine();
    if (tooFew(line)) return;
    const crossing = qv.qvLineCrossCityTip(line);
    if (crossing) {
      qv.showToast(crossing, 'error');
      return;
    }
    settleLine(line);
    const known = openPlan(line);
    const name = known?.name ?? defaultPlanName(line, state.savedPlans);
    // `Number(back) || 0` turns true into 1 and both false and undefined into 0. The two calls
    // after this one read and write the dialog's fields, so the order matters.
    qv.qvModal(DIALOG, '保存绿波方案', form(line, name, Number(back) || 0), { line });
    offerRemark(known);
    tellRename(line, name);
    after(60, () => byId<HTMLInputElement>('cfgPlanName')?.select());
  },

  cfgPlanNameTyped(name: string): void {
    const line = qv.qvCurLine();
    const { id } = line;
    tellRename(line, name);
    const isNamed = (plan: SavedPlan) => plan.lineId === id && plan.name === name.trim();
    // The remark follows the name only while the user hasn't touched it. Typing the name of a
    // saved plan of this line brings up that plan's remark; once a date has been changed by hand,
    // the keys differ and the form is left alone.
    if (remarkKey(readForm()) === offered) offerRemark(state.savedPlans.find(isNamed));
  },

  cfgPlanSlotChange(): void {
    show(byId('cfgPlanSlotCustom'), byId<HTMLSelectElement>('cfgPlanSlot')?.value === CUSTOM_SLOT);
  },

  saveCurrentPlanConfirmOk(back?: BackFlag): void {
    const entry = readForm();
    const fault = entryFault(entry);
    if (fault) {
      qv.showToast(fault, 'error');
      return;
    }
    const line = qv.qvCurLine();
    // Names need to be unique within one line only, so a plan of another line with the same name
    // raises no question.
    const namesake = state.savedPlans.find((plan) => plan.lineId === line.id && plan.name === entry.name);
    if (namesake) {
      pending = { back: !!back, entry, replaces: namesake };
      qv.saveCurrentPlanReplaceWarn();
      return;
    }
    qv.qvCloseModal(DIALOG);
    save(back, entry);
  },

  saveCurrentPlanReplaceWarn(): void {
    if (!pending) return;
    const { back, entry, replaces } = pending;
    const line = qv.qvCurLine();
    // If the old plan's hours go on in some form, the warning says so and suggests another name,
    // since replacing removes the record from which its timing sheet could be made.
    const kept = hoursKept(line, replaces);
    const goesOn = kept && `原方案在${kept}；如需其配时信息表，请改名保存。`;
    qv.qvModal(
      REPLACE_DIALOG,
      '替换确认',
      html`<p class="tip">发现同名方案，保存将<b>替换</b>原有方案。</p>
        <div class="banner warn"><span>⚠ 方案名称「${entry.name}」已存在${replaces.savedAt && `（原方案保存于 ${replaces.savedAt}）`}。<br>点击「仍要替换」将覆盖原方案；若想保留原方案，请<b>修改方案名称</b>（改名即视为新增，不会提醒）。${goesOn && html`<br>${goesOn}`}</span></div>
        <div class="dialog-foot">
          <button type="button" class="btn"${on('click', 'qvCloseModal', REPLACE_DIALOG)}>取消</button>
          <button type="button" class="btn main"${on('click', 'saveCurrentPlanReplaceDo', Number(back))}>仍要替换</button>
        </div>`,
      { line },
    );
  },

  saveCurrentPlanReplaceDo(back?: BackFlag): void {
    if (!pending) return;
    const { entry, replaces } = pending;
    // Cleared before saving, so a second click on the button finds nothing pending and does
    // nothing.
    pending = null;
    qv.qvCloseModal(REPLACE_DIALOG);
    qv.qvCloseModal(DIALOG);
    save(back, entry, replaces.id);
  },

  saveCurrentPlanExec(
    back?: BackFlag,
    name?: string,
    slot?: string,
    slotStart?: string,
    slotEnd?: string,
    execStart?: string,
    execEnd?: string,
    replacedId?: number,
  ): void {
    const line = qv.qvCurLine();
    // Checked again because the direct route from `saveCurrentPlan` doesn't pass through the
    // dialog.
    if (tooFew(line)) return;
    const solution = settleLine(line);
    // One reading of the clock serves both the id and `savedAt`. The id is the larger of the
    // present time and the highest saved id plus one: at 1000 with ids 1000 and 1004 the new one
    // is 1005.
    const now = new Date();
    // Two plans saved within a millisecond must not share an id.
    const id = Math.max(now.getTime(), ...state.savedPlans.map((plan) => plan.id + 1));
    const plan = planRecord(
      line,
      solution,
      state,
      {
        name: name || defaultPlanName(line, state.savedPlans),
        slot,
        slotStart,
        slotEnd,
        execStart,
        execEnd,
      },
      { id, savedAt: localDateTime(now) },
    );
    // Read before anything is issued, so that the closing message describes the state that the
    // save found.
    const ended = endOfAllDay(line);
    // The timing first: schedules are issued with the cycle that the archive entries hold.
    attempt('lineToSpotSync', line, solution);
    // The plan is passed explicitly because it isn't in `state.savedPlans` yet. A failure counts
    // as 0 junctions, and the plan is saved all the same.
    const issued = tolerate('issueSchedule', () => issueSchedule(line, plan)) ?? 0;
    // Without `replacedId`, or when that plan has gone meanwhile, this is undefined; the filter
    // below then removes nothing and the new plan is simply appended.
    const replaced = state.savedPlans.find((p) => p.id === replacedId);
    state.savedPlans = [...state.savedPlans.filter((p) => p !== replaced), plan];
    delete line.loadedPlan;
    delete line.sentFor;
    attempt('qvHistSave', 'opt', '保存方案', false, line);
    if (replaced) attempt('qvHistReplaced', replaced);

    // The audit entry and the toast mention junctions only when the count is above zero.
    const schedule = issued > 0 ? `，${issued} 个路口按运行时段写入台账` : '';
    qv.qvAudit(
      '干线',
      '保存绿波方案',
      `「${line.name}」${plan.name}：周期 ${plan.cycleTime}s、绿波带 ${Math.round(plan.outBand.bandwidth)}s${schedule}`,
    );
    // Views are told after the list and the line are up to date, as they may read both.
    changed('plans');
    tellUnfit(line);
    const hours = `，${issued} 个路口配时已按 ${issuedWindow(line)} 写入路口台账${ended && `；${ended}`}`;
    qv.showToast(savedMessage(plan, !!back, issued > 0 ? hours : ''));
    if (back) returnToMap(line.id);
  },
};

/**
 * Spreads the entry into the positional arguments of `saveCurrentPlanExec`; their order must match
 * its signature, as nearly all are strings and the compiler wouldn't notice a swap.
 */
function save(back: BackFlag, entry: PlanEntry, replacedId?: number): void {
  const { name, slot, slotStart, slotEnd, execStart, execEnd } = entry;
  qv.saveCurrentPlanExec(back, name, slot, slotStart, slotEnd, execStart, execEnd, replacedId);
}

type PlanSaveOperations = typeof operations;
/**
 * Merging these types into `Registry` is what lets other modules call the operations through `qv`
 * with type checking; `install` has to run before such a call.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends PlanSaveOperations {}
}

export function install(): void {
  define(operations);
  expose('__savePlanPending', () => pending);
}
