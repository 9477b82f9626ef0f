/** The fourth step: the periods of the day, each with its flows and phases. */

import { spotArmLabel, spotArmRef } from '../../core/junction/design.ts';
import { leadsNowhere } from '../../core/junction/open-turns.ts';
import { PROPOSED } from '../../core/junction/suggested-greens.ts';
import { on, value } from '../../core/kit/events.ts';
import { byId, flag, html, type Markup } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { segmented } from '../../core/kit/segmented.ts';
import { freeName } from '../../core/kit/texts.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import type { ArmRef, SpotLane } from '../../core/model/spot.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import { ARCH_WIZ_DAYS, archWizDaysLabel } from '../periods/coverage.ts';
import { BEYOND_FORMULA } from '../periods/period-phases.ts';
import { withTurns } from '../periods/period-plan.ts';
import { refusedTime, timeOfDay } from '../periods/times.ts';
import { midnightNote } from '../schemes/windows.ts';
import { editWizard, openWizard } from './open-wizard.ts';
import {
  addWizPeriod,
  armTotal,
  enterFlows,
  laneFlows,
  namesBeside,
  periodById,
  periodProblem,
  periodTotal,
  phasesIn,
  removeWizPeriod,
  solvePeriod,
  spreadTotal,
  timedBy,
  toCustomPhases,
  wholeDay,
} from './wizard-periods.ts';
import type { ArchWizPeriod, ArchWizState } from './wizard-state.ts';

/**
 * The keys that archWizPeriodSetBy may write. Flows and phases have operations of their own, as
 * they need more than a text that is put into the period.
 */
type Field = 'name' | 'days' | 'start' | 'end' | 'startDate' | 'endDate';
const MODES = [
  ['auto', '自适应相位'],
  ['custom', '自定义相位'],
] as const;
/**
 * Rounds for display only; the total itself keeps its fractions.
 */
const sumOf = (w: ArchWizState, id: string): Markup => html`Σ <b>${Math.round(periodTotal(w, id))}</b> pcu/h`;

/**
 * Takes the approach first and gives back a test of one lane, so that `every` in the form and
 * spreadTotal share one rule: a lane is closed when its turns lead nowhere from that approach in
 * this type of design.
 */
const isClosedIn =
  ({ design }: ArchWizState, ref: ArmRef) =>
  ({ t }: SpotLane): boolean =>
    leadsNowhere(design.type, ref, t);

/**
 * The form keeps nothing itself: each field shows what the period holds and writes back on change
 * by the period's id. An approach's total is disabled when each of its lanes is closed, which is
 * also so for one without lanes, since `every` holds for an empty list.
 */
export function periodForm(w: ArchWizState, p: ArchWizPeriod): Markup {
  // A field that is added here needs its key in Field. Unless archWizPeriodSetBy gets a rule for
  // that key, the trimmed text is stored as it stands.
  const input = (key: Field, label: string, hint = '', type = 'text') =>
    html`<label class="field">${label}<input type="${type}" value="${p[key]}" placeholder="${hint}"${on('change', 'archWizPeriodSetBy', p.id, key, value)}></label>`;
  const approaches = archPeriodArmList(w.design);
  const late = midnightNote(p);
  return html`<div class="aw-form">${input('name', '时段名', '如：早高峰')}
    <label class="field">适用日期<select${on('change', 'archWizPeriodSetBy', p.id, 'days', value)}>${ARCH_WIZ_DAYS.map(
      ([key, label]) =>
        html`<option value="${key}"${flag('selected', key === (p.days || 'all'))}>${label}</option>`,
    )}</select></label>
    ${p.days === 'custom' && html`<div class="aw-two">${input('startDate', '开始日期', '', 'date')}${input('endDate', '结束日期', '', 'date')}</div>`}
    <div class="aw-two">${input('start', '时段开始', 'HH:MM')}${input('end', '时段结束', 'HH:MM')}</div>
    ${late && html`<p class="hint">${late}</p>`}
    <p class="hint">各进口平均小时流量（pcu/h，按当前车道比例自动分摊）</p>
    ${
      approaches.length
        ? approaches.map(
            ({ ref, arm }) =>
              html`<label class="aw-arm">${spotArmLabel(w.design, ref)}<input type="number" min="0" max="${FIELD_MAX.flow}" step="10" value="${Math.round(armTotal(w, p.id, ref))}"${flag('disabled', arm.lanes.every(isClosedIn(w, ref)))}${on('change', 'archWizPeriodArmSet', p.id, ref, value)}><span class="unit">pcu/h</span></label>`,
          )
        : html`<p class="hint">暂无进口</p>`
    }</div>`;
}

/**
 * The svg comes out empty. archWizDrawFlow fills it later and finds it by `awFlow_` with the
 * period's id, so both spellings have to agree.
 */
export function flowFigure(w: ArchWizState, { id }: ArchWizPeriod): Markup {
  return html`<section><h4 class="section-title">流量图 <span class="tag">Σ ${Math.round(periodTotal(w, id))} pcu/h</span></h4>
    <div data-live="flow-${id}"><svg id="awFlow_${id}" viewBox="-40 -48 640 660"></svg></div></section>`;
}

/** The phases of a period as a bar and as a table, with the cycle. */
export function phaseBar(w: ArchWizState, p: ArchWizPeriod): Markup {
  // An empty list has two reasons, told apart by `beyond`: the flows can't be timed by the
  // formula, or there are none yet.
  const { list, C, custom, beyond, proposed } = phasesIn(w, p);
  if (!list.length)
    return html`<p class="banner warn">${beyond ? BEYOND_FORMULA : '该时段暂无流量，无法生成相位；请回第 3 步录入流量。'}</p>`;
  // False for automatic phases, which therefore open no popup. The index is looked up again in the
  // period's customPhases, so the list has to keep the order of that array.
  const clickable = custom && ((i: number) => on('click', 'archWizPeriodPhasePopOpen', p.id, i));
  const note = custom
    ? html`自定义相位 ${list.length} 个 · 点色块换导向 / 改时长 · <button type="button" class="text-btn"${on('click', 'archWizPeriodPhaseAdd', p.id)}>＋ 添加相位</button> · <button type="button" class="text-btn"${on('click', 'archWizPeriodPhaseMode', p.id, 'auto')}>恢复自适应</button>`
    : html`${proposed ? PROPOSED : `${timedBy(w, p)} 配时（结合本时段流量自适应生成）`} · 共 ${list.length} 个相位`;
  const bar = qv.renderPhaseBar(list, { h: 50, arrow: 22, mini: true, clickable });
  // The popup looks for its segment inside `awBar`, to stand under it and to give the focus back.
  // The table rounds each phase by itself, while the cycle is shown as phasesIn gives it.
  return html`<div id="awBar">${bar}</div><p class="hint">周期合计 <b>${C}s</b> · ${note}</p>
    <table class="table dense"><thead><tr><th>序</th><th>相位</th><th class="num">相位时间</th></tr></thead><tbody>${list.map(
      (phase, i) =>
        html`<tr><td>${i + 1}</td><td>${phase.name || spotPhaseLabel(phase)}</td><td class="num">${Math.round(phase.time)} s</td></tr>`,
    )}</tbody></table>`;
}

export function phaseFigure(w: ArchWizState, p: ArchWizPeriod): Markup {
  // Whatever isn't 'custom' counts as automatic, a missing mode too.
  const mode = p.phaseMode === 'custom' ? 'custom' : 'auto';
  return html`<section class="aw-phases"><h4 class="section-title">相位图 <span class="tag">${mode === 'custom' ? '自定义相位' : `自适应相位 · ${timedBy(w, p)}`}</span></h4>
    ${segmented(MODES, mode, (key) => on('click', 'archWizPeriodPhaseMode', p.id, key))}
    ${phaseBar(w, p)}</section>`;
}

/**
 * `openPeriod` holds one id, so a single card is unfolded at a time and fixed ids within it, such
 * as `awBar`, occur once. The button for removal is left out for the last period, which
 * removeWizPeriod would have to refuse.
 */
function card(w: ArchWizState, p: ArchWizPeriod, i: number): Markup {
  const open = p.id === w.openPeriod;
  return html`<li data-key="${p.id}"><div class="aw-card${open && ' on'}">
      <button type="button" class="aw-pick" aria-expanded="${String(open)}"${on('click', 'archWizPeriodPick', p.id)}><span>${i + 1}</span><b>${p.name}</b><span class="tag">${archWizDaysLabel(p)}</span><span>${p.start}–${p.end}</span><span class="tag">${p.phaseMode === 'custom' ? '自定义相位' : '自适应相位'}</span><span class="sum">${sumOf(w, p.id)}</span></button>
      <button type="button" class="btn tiny text"${on('click', 'archWizPeriodToggle', p.id)}>${open ? '收起' : '展开'}</button>
      ${w.periods.length > 1 && html`<button type="button" class="btn tiny text danger" aria-label="删除时段 ${p.name}"${on('click', 'archWizPeriodDel', p.id)}>删</button>`}</div>
    ${
      open && html`<div class="aw-open">${periodForm(w, p)}${flowFigure(w, p)}${phaseFigure(w, p)}</div>`
    }</li>`;
}

/** All periods, the open one with everything that belongs to it. */
export const periodCards = (w: ArchWizState): Markup => html`${w.periods.map((p, i) => card(w, p, i))}`;

export function periodStep(w: ArchWizState): Markup {
  return html`<div class="aw-head"><h4 class="section-title">时段列表（${w.periods.length}）</h4>
      <button type="button" class="btn small secondary"${on('click', 'archWizPeriodAdd')}>＋ 添加时段</button>
      <button type="button" class="btn small" title="清空为单个 00:00–23:59 的「全天」时段"${on('click', 'archWizPeriodAllDay')}>设为全天（只配一套）</button></div>
    <ol id="awPeriods">${periodCards(w)}</ol>`;
}

/**
 * An id that is no longer there changes nothing, but the wizard is still rendered, because
 * editWizard does that after whatever change it was given.
 */
function editPeriod(id: string, change: (p: ArchWizPeriod, w: ArchWizState) => unknown): void {
  editWizard((w) => {
    const period = periodById(w, id);
    if (period) change(period, w);
  });
}

const operations = {
  archWizDrawFlow(): void {
    // Reads through openWizard, as nothing changes here and editWizard would render again. Without
    // a wizard, an open period or a solution nothing is drawn.
    const w = openWizard();
    const period = w && periodById(w, w.openPeriod);
    const res = period && solvePeriod(w, period);
    if (res) qv.renderSpotFlow(withTurns(res), `awFlow_${period.id}`);
  },

  // Opens the card and makes its period the current one, which the tabs mark as well. Unlike the
  // toggle it leaves an open card open, so archWizFlowNext can rely on it.
  archWizPeriodPick(id: string): void {
    editPeriod(id, (_, w) => {
      [w.curPeriod, w.openPeriod] = [id, id];
    });
  },

  archWizPeriodToggle(id: string): void {
    editPeriod(id, (_, w) => {
      // Read before `openPeriod` is overwritten. Folding a card up leaves `curPeriod` alone, so
      // the tabs keep their choice.
      const isOpen = w.openPeriod === id;
      w.openPeriod = isOpen ? null : id;
      if (!isOpen) w.curPeriod = id;
    });
  },

  archWizPeriodAdd(): void {
    editWizard((w) => addWizPeriod(w));
  },

  archWizPeriodDel(id: string): void {
    editWizard(
      (w) =>
        removeWizPeriod(w, id) || qv.showToast('至少保留一个时段；只想跑一套时点「设为全天」即可', 'error'),
    );
  },

  archWizPeriodAllDay(): void {
    editWizard(
      (w) => wholeDay(w) && qv.showToast('已改为单个「全天」时段（00:00–23:59），只按这一套流量生成配时'),
    );
  },

  // Takes the text of one form field. What is refused leaves the old value in place and says so in
  // a toast. Dates have no check here and may become empty.
  archWizPeriodSetBy(id: string, field: Field, typed: string): void {
    const text = typed.trim();
    editPeriod(id, (p, w) => {
      // Names of the other periods only, so entering a period's own name again is no clash. A
      // blank name is replaced by a free one made from 未命名时段.
      const taken = namesBeside(w, id);
      if (field === 'name') {
        if (taken.has(text)) qv.showToast(`已有名为「${text}」的时段，请换一个名称`, 'error');
        else p.name = text || freeName('未命名时段', taken);
      } else if (field === 'days') p.days = (text || 'all') as ArchWizPeriod['days'];
      else if (field === 'start' || field === 'end') {
        // An emptied time is ignored without a message and the former one stays, so this never
        // leaves a period without start or end.
        const time = timeOfDay(text, field);
        if (time) p[field] = time;
        else if (text) qv.showToast(refusedTime(text, field), 'error');
      } else p[field] = text;
    });
  },

  // The form shows one total for an approach, but flows are kept by lane. The total is therefore
  // spread over the lanes, with their present flows and the closed ones given to spreadTotal.
  archWizPeriodArmSet(id: string, ref: ArmRef, total: string): void {
    editPeriod(id, (_, w) => {
      const lanes = spotArmRef(w.design, ref)?.lanes;
      // Without lanes there is nothing to spread the total over.
      if (!lanes?.length) return;
      const flows = spreadTotal(lanes, laneFlows(w, id, ref), total, isClosedIn(w, ref));
      enterFlows(w, id, { [ref]: flows });
    });
  },

  archWizPeriodPhaseMode(id: string, mode: 'auto' | 'custom'): void {
    // Going back to automatic changes the mode alone; the user's own phases stay in
    // `customPhases`.
    editPeriod(id, (p, w) => {
      if (mode === 'custom') toCustomPhases(w, p);
      else p.phaseMode = 'auto';
    });
  },

  archWizPeriodPhaseAdd(id: string): void {
    // Adds at the end, so the indexes of the phases before it still hold. The mode isn't touched:
    // the button is offered only while the phases are custom.
    editPeriod(id, (p) => p.customPhases.push({ k: 'ew_str', time: 25 }));
  },

  archWizFlowNext(): void {
    const w = openWizard();
    if (!w) return;
    // One problem is shown at a time; the step changes only when periodProblem finds none.
    const problem = periodProblem(w);
    if (!problem) {
      qv.archWizStep(5);
      return;
    }
    // Has to come before the scrolling: it opens the period in question, and the card that is open
    // is the one found by `.on`.
    qv.archWizPeriodPick(problem.id);
    byId('awPeriods')?.querySelector('.aw-card.on')?.scrollIntoView({ block: 'nearest' });
    qv.showToast(problem.text, 'error');
  },
};
type PeriodStepOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PeriodStepOperations {}
}

/**
 * The buttons call these operations by name, so this has to run before the step is used.
 */
export function install(): void {
  define(operations);
}
