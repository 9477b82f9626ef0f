/** The dialogs of an entry's periods as markup: the cards of all of them, one being edited, one looked at. */
import { on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { periodKey } from '../../core/model/identity.ts';
import { archPeriodHasFlow, archPeriodSum } from '../periods/flows.ts';
import { archPhaseListOf } from '../periods/period-phases.ts';
import { planOfPeriod } from '../periods/period-plan.ts';
import { archPeriodHasBaseTiming, archTimingOf, fixedCycle } from '../periods/periods.ts';
import { midnightNote } from '../schemes/windows.ts';
import { here } from './open-periods.ts';
import { archStageHTML } from './stage-view.ts';

/**
 * The keys are the values kept in a period's `days`; the order is that of the select. `datesOf`
 * takes its labels from here as well.
 */
const DAYS = [
  ['all', '全部日期'],
  ['workday', '工作日'],
  ['holiday', '节假日'],
  ['custom', '自定义'],
] as const;

/**
 * A constant, because the tag depends on nothing but whether it is shown.
 */
export const OUTDATED = html`<span class="tag bad" title="流量、车道或放行方式已更改，仍按原方案运行；编辑并保存该时段后更新">配时已过期</span>`;

/** What a period has and lacks. */
export function archPeriodTagHTML(entry: ArchiveEntry, period: ArchivePeriod, compact = false): Markup {
  // `compact` only shortens the flow tag: the cards use the short form, the view dialog the long
  // one with its unit.
  const sum = archPeriodSum(entry, period);
  const flow = archPeriodHasFlow(entry, period)
    ? html`<span class="tag ok" title="本时段已录入流量">${compact ? `有流量 ${sum}` : `已录流量 ${sum} pcu/h`}</span>`
    : html`<span class="tag" title="本时段未录入流量：表格与流量图先按路口车道流量显示，点数字即可录入">无流量</span>`;
  const timing = archPeriodHasBaseTiming(period)
    ? html`<span class="tag ok" title="本时段已配置基础配时">已有基础配时</span>`
    : html`<span class="tag bad" title="本时段未配置基础配时，请到「编辑」里填写基础配时时间或在图表上录入流量">无基础配时</span>`;
  // The outdated mark needs both the flag and an existing plan: without a plan, no old scheme is
  // there to be run.
  const plan = period.outdated && planOfPeriod(entry, period);
  return html`${flow} ${timing}${plan && html` ${OUTDATED}`}`;
}

/**
 * Each name is used three times: to read the period, as a CSS class, and as the field name given
 * to `archPeriodSet`. Renaming one affects all three.
 */
type Field = 'name' | 'startDate' | 'endDate' | 'start' | 'end';

function input(period: ArchivePeriod, field: Field, label: string, type = 'text'): Markup {
  // `here` finds the period by its key, so the control still reaches the right one after others
  // were added or removed before it.
  return html`<input type="${type}" class="small ${field}" value="${period[field]}" placeholder="${label}" aria-label="${label}"${on('change', 'archPeriodSet', here(period), field, value)}>`;
}

/**
 * `i` is used only for the id of the tags; the controls and `data-key` go by the period's key.
 */
function card(entry: ArchiveEntry, period: ArchivePeriod, i: number, edited: boolean): Markup {
  // A period without `days` counts as running on all dates, so the select has a matching option.
  const days = period.days || 'all';
  const late = midnightNote(period);
  // Start and end dates appear only for the custom choice. Delete is disabled while fewer than two
  // periods exist, so an entry keeps at least one. The assertion on `entry.periods` holds because
  // cards are made from that very list.
  return html`<div class="pt-card${edited && ' on'}" data-key="period-${periodKey(period)}">
    ${input(period, 'name', '时段名')}
    <label>日期 <select class="small"${on('change', 'archPeriodSet', here(period), 'days', value)}>${DAYS.map(
      ([key, label]) => html`<option value="${key}"${flag('selected', key === days)}>${label}</option>`,
    )}</select></label>
    ${days === 'custom' && html`<span class="span">${input(period, 'startDate', '开始日期', 'date')} ~ ${input(period, 'endDate', '结束日期', 'date')}</span>`}
    <span class="span">时间 ${input(period, 'start', '起')} – ${input(period, 'end', '止')}</span>
    ${late && html`<span class="hint">${late}</span>`}
    <span id="archPcTags${i}" class="pt-tags">${archPeriodTagHTML(entry, period, true)}</span>
    <span class="pt-ops"><button type="button" class="btn small quiet"${on('click', 'archPeriodView', here(period))}>查看</button>
      <button type="button" class="btn small secondary" aria-expanded="${String(edited)}"${on('click', 'archPeriodEdit', here(period))}>编辑</button>
      <button type="button" class="btn small quiet danger"${flag('disabled', entry.periods!.length < 2)}${on('click', 'archPeriodDel', here(period))}>删</button></span>
  </div>`;
}

function detail(entry: ArchiveEntry, period: ArchivePeriod, i: number): Markup {
  // With `flowsOnly` false the stage gets ids beginning with `ae`, which `editedStage` and the
  // lane and phase popups look for.
  return html`<div data-key="detail-${periodKey(period)}" class="pt-detail">
    <div class="pt-back"><span>正在编辑「<b>${period.name || '时段'}</b>」 —— 流量、导向属性、相位都在这三张图上改（与「查看」同一套图）</span>
      <button type="button" class="btn small"${on('click', 'archPeriodEditBack')}>← 返回全部时段</button></div>
    ${archStageHTML({ e: entry, pr: period, i, flowsOnly: false })}</div>`;
}

/** All periods, or the one that is being edited with what belongs to it. */
export function timingDialog(entry: ArchiveEntry, edited: number): Markup {
  const periods = entry.periods ?? [];
  // A negative `edited` shows all cards. Otherwise the others become false instead of being
  // filtered out, so the remaining card keeps its true place: with `edited` 1 of three periods the
  // result is false, card, false, and the tags keep the id `archPcTags1`.
  const cards = periods.map((p, i) => (edited < 0 || i === edited) && card(entry, p, i, i === edited));
  // `edited` must be negative or a valid place, since `detail` reads that period without a check.
  // Saving is given the entry's id, while adding and cancelling take no argument.
  return html`<h4 class="section-title">① 时间计划 <span class="hint">（可增删；无流量的时段不生成配时计划）</span></h4>
    <div id="archPeriods">${cards}${edited >= 0 && detail(entry, periods[edited], edited)}</div>
    <div class="dialog-foot pt-foot">
      <button type="button" class="btn secondary"${on('click', 'archPeriodAdd')}>＋ 添加时段</button>
      <button type="button" class="btn"${on('click', 'archTimingCancel')}>取消</button>
      <button type="button" class="btn main"${on('click', 'archiveTimingSave', entry.id)}>保存档案配时</button>
    </div>`;
}

function datesOf({ days = 'all', startDate, endDate }: ArchivePeriod): string {
  // Both keys occur in `DAYS`, so the lookup cannot fail.
  if (days === 'workday' || days === 'holiday') return DAYS.find(([key]) => key === days)![1];
  // Other choices are described by their dates, and an absent bound reads as the whole year. A
  // period with neither gives 全年 ~ 全年.
  return `${startDate || '全年'} ~ ${endDate || '全年'}`;
}

/** The cycle that a period runs, and who chose it. */
function cycleText(entry: ArchiveEntry, period: ArchivePeriod): string {
  const fixed = fixedCycle(period);
  const custom = period.phaseMode === 'custom';
  // Phases are worked out only when the cycle is the user's: through own phases or a fixed length.
  // If the phase list yields no cycle, the typed length is shown. In the adaptive case C stays 0,
  // which leads to the next line.
  const C = custom || fixed ? archPhaseListOf(entry, period).C || fixed : 0;
  if (!C) return '自适应';
  // Own phases take precedence over a fixed length, because their durations add up to the cycle.
  if (custom) return `${C}s（相位时长之和）`;
  // The cycle can exceed what was typed. With 60 fixed and 72 needed by the minimum greens, the
  // text gives 72s and names the 60 that did not fit; if both are 60, it just says 自定义.
  return `${C}s（${C > fixed ? `自定义 ${fixed}s，最短绿灯放不下` : '自定义'}）`;
}

export function periodView(entry: ArchiveEntry, period: ArchivePeriod, i: number): Markup {
  // The period's timing with the plan as second source, the same call that the editor's head uses,
  // so both show equal figures.
  const { yellow, allRed, lost, phf, satFlow, leftTh } = archTimingOf(period, entry.plan);
  const { start, end, phaseMode, customPhases } = period;
  const custom = phaseMode === 'custom';
  // Label and content of each line, in display order. The status tags have an id of their own, so
  // they can be reached without redrawing the dialog.
  const rows: [string, Markup | string][] = [
    ['时段名称', period.name],
    ['日期区间', [datesOf(period), midnightNote(period)].filter(Boolean).join('；')],
    ['时间', `${start} – ${end}`],
    ['状态', html`<span id="archViewTags">${archPeriodTagHTML(entry, period)}</span>`],
    ['相位配置', custom ? `自定义（${customPhases?.length ?? 0} 相位）` : '自适应'],
    ['周期', cycleText(entry, period)],
    ['基础配时', `黄 ${yellow}s · 全红 ${allRed}s · 损失 ${lost}s · PHF ${phf}`],
    ['饱和流 / 左转阈值', `${satFlow} pcu/h/车道 · ${leftTh} pcu/h`],
  ];
  // `flowsOnly` gives this stage ids beginning with `av`. The view dialog can lie over the editor,
  // and equal ids would make lookups hit the wrong drawing.
  return html`<dl class="pt-facts">${rows.map(([label, text]) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`)}</dl>
    ${archStageHTML({ e: entry, pr: period, i, flowsOnly: true })}
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'archViewEditFrom')}>编辑该时段</button>
      <button type="button" class="btn main"${on('click', 'archViewClose')}>关闭</button></div>`;
}
