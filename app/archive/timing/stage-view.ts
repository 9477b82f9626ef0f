/** The one surface on which a period is edited or shown: timing, lanes, flows and phases, as markup. */
import { type Arg, on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { segmented } from '../../core/kit/segmented.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import { archiveArmRefs, hasLanes } from '../periods/approaches.ts';
import { archPeriodSum } from '../periods/flows.ts';
import type { CycleChoice } from '../periods/period-edits.ts';
import { archPhaseListOf } from '../periods/period-phases.ts';
import { phasesOfPeriod } from '../periods/period-plan.ts';
import { archTimingOf, type Timing } from '../periods/periods.ts';
import { here, idpOfStage, type Stage } from './open-periods.ts';

const MODES = [
  ['sym', '对称放行（东西→南北）'],
  ['one', '单口放行（逐向通行）'],
] as const;
/**
 * `manual` is no algorithm but a cycle typed by the user; it is kept as `cycleMode` and not as
 * `algo`.
 */
const ALGORITHMS: readonly (readonly [CycleChoice, string])[] = [
  ['webster', 'Webster 最佳周期'],
  ['min', '最小周期'],
  ['akcelik', '阿克塞立克'],
  ['manual', '自定义周期'],
];
/**
 * The order is that of the fields; the keys are passed to `archHeadTiming` with the new value.
 */
const TIMING: readonly (readonly [keyof Timing, string])[] = [
  ['yellow', '黄灯(s)'],
  ['allRed', '全红(s)'],
  ['lost', '启动损失(s)'],
  ['phf', '高峰系数 PHF'],
  ['satFlow', '饱和流率(pcu/h/车道)'],
  ['leftTh', '左转阈值(pcu/h)'],
];
/**
 * Upper limits of the fields that are not seconds; those not listed take the general limit for
 * seconds.
 */
const MOST: Partial<Record<keyof Timing, number>> = { satFlow: FIELD_MAX.saturation, leftTh: FIELD_MAX.flow };
const PHASE_MODES = [
  ['auto', '自适应相位'],
  ['custom', '自定义相位'],
] as const;

/** Phases of the period's own last what they last: no cycle can be fixed beside them. */
const hasOwnPhases = ({ pr }: Stage): boolean => !!phasesOfPeriod(pr);

/** What chooses the cycle. Designs call the shortest cycle by another name. */
function cycleChoice(stage: Stage): string {
  const { e, pr } = stage;
  // The period's own choice comes before the plan's, and Webster is used if neither has one.
  const algo: string = pr.algo || e.plan?.algo || 'webster';
  // A fixed cycle counts only while the period has no phases of its own; otherwise the algorithm
  // is shown, as `manual` is not among the options then.
  if (pr.cycleMode === 'custom' && !hasOwnPhases(stage)) return 'manual';
  return algo === 'shortest' ? 'min' : algo;
}

export function archHeadSel(
  i: Arg<number>,
  key: 'mode' | 'algo',
  chosen: string,
  options: readonly (readonly [string, string])[],
  flowsOnly: boolean,
): Markup {
  // A select has no read-only state, so it is disabled in the view, whereas the number fields are
  // made read-only.
  return html`<select class="small"${flag('disabled', flowsOnly)}${on('change', 'archHeadSet', i, key, value)}>${options.map(
    ([option, text]) =>
      html`<option value="${option}"${flag('selected', option === chosen)}>${text}</option>`,
  )}</select>`;
}

function head(stage: Stage): Markup {
  const { e, pr, flowsOnly } = stage;
  const at = here(pr);
  const algo = cycleChoice(stage);
  const timing = archTimingOf(pr, e.plan);
  // Leaves out the typed cycle under the same condition as `cycleChoice`, so the chosen value is
  // always offered.
  const choices = ALGORITHMS.filter(([choice]) => choice !== 'manual' || !hasOwnPhases(stage));
  // Minimum greens may need more than was typed.
  const C = (flowsOnly && algo === 'manual' && archPhaseListOf(e, pr).C) || pr.C;
  // Any mode of the plan other than `one` is shown as symmetric. The cycle field appears only for
  // a typed cycle. The peak-hour factor steps by 0.05, the other values by 1.
  return html`<div class="pt-head">
    <label class="field">放行方式${archHeadSel(at, 'mode', e.plan?.mode === 'one' ? 'one' : 'sym', MODES, flowsOnly)}</label>
    <label class="field">周期算法${archHeadSel(at, 'algo', algo, choices, flowsOnly)}</label>
    ${
      algo === 'manual' &&
      html`<label class="field">周期 C(s)<input type="number" class="small" min="30" max="300" value="${C}"${flag('readonly', flowsOnly)}${on('change', 'archHeadSet', at, 'C', value)}></label>`
    }
    ${TIMING.map(
      ([key, label]) =>
        html`<label class="field">${label}<input type="number" class="small" min="0" max="${MOST[key] ?? FIELD_MAX.seconds}" step="${key === 'phf' ? 0.05 : 1}" value="${timing[key]}"${flag('readonly', flowsOnly)}${on('change', 'archHeadTiming', at, key, value)}></label>`,
    )}</div>`;
}

function figures(stage: Stage): Markup {
  const { e, pr, flowsOnly } = stage;
  const idp = idpOfStage(stage);
  // Without lanes, a placeholder takes the same `Diag` id as the drawing. `editedStage` tests the
  // visibility of that element, so the period stays editable even though nothing is drawn. The
  // flow diagram is replaced by a notice as soon as one approach is only a fallback.
  return html`<div class="pt-pair">
    <section><h4 class="section-title">路口渠化图 <span class="hint">${flowsOnly ? '车道箭头按饱和度着色' : '点车道箭头 → 流量 / 导向属性'}</span><span id="${idp}Sum" class="tag">合计 ${archPeriodSum(e, pr)} pcu/h</span></h4>
      ${
        hasLanes(e.plan)
          ? html`<div class="pt-drawing" data-live="${idp}Lanes"><svg id="${idp}Diag" viewBox="0 0 560 560"></svg></div>`
          : html`<div id="${idp}Diag" class="pt-drawing empty"><b>该路口档案还没有渠化</b><span class="hint">请先在「去优化」里画好路口形状与车道，再回来看三图</span></div>`
      }</section>
    <section><h4 class="section-title">流量流向图 <span class="hint">${flowsOnly ? '单位 pcu/h' : '点图上数字直接改流量'}</span></h4>
      ${
        archiveArmRefs(e).some((approach) => approach.fallback)
          ? html`<div class="pt-drawing empty"><b>暂无流量流向图</b></div>`
          : html`<div class="pt-drawing" data-live="${idp}Flows"><svg id="${idp}Flow" viewBox="-16 -18 608 592"></svg></div>`
      }</section>
  </div>`;
}

function barSize(count: number): { h: number; arrow: number } {
  if (count <= 2) return { h: 38, arrow: 25 };
  // Arrows shrink as phases share the width: two phases get 25, four get 22 and five get 18.
  return { h: 37, arrow: count <= 4 ? 22 : 18 };
}

function phaseModes({ pr, flowsOnly }: Stage): Markup {
  // A period without a mode counts as adaptive.
  const own = pr.phaseMode === 'custom' ? 'custom' : 'auto';
  if (flowsOnly) return html`<span class="tag">${own === 'custom' ? '自定义相位' : '自适应相位'}</span>`;
  return segmented(PHASE_MODES, own, (mode) => on('click', 'archPhaseModeSet', here(pr), mode));
}

function phases(stage: Stage): Markup {
  const { e, pr, flowsOnly } = stage;
  const idp = idpOfStage(stage);
  const { list, C, auto, note } = archPhaseListOf(e, pr);
  // With no phases the notice takes over the bar's id and gives the reason, if there is one. The
  // hints for editing are left out with it.
  if (!list.length) return html`<p id="${idp}Bar" class="banner">${note || '暂无可生成的相位'}</p>`;
  // False in the view, so the segments there get no click handler.
  const clickable = !flowsOnly && ((index: number) => on('click', 'archPhaseOpen', here(pr), index));
  const bar = qv.renderPhaseBar(list, { ...barSize(list.length), clickable, mini: true });
  // `auto` comes from the phase list. While it is true, the button turns the solved phases into
  // the period's own; otherwise it goes back to solving them.
  const edits = html` · ${auto ? '点相位块可换导向' : '点相位块可换导向 / 改时长'} ·
    <button type="button" class="text-btn"${on('click', 'archPhaseAddAt', here(pr))}>＋ 追加相位</button> ·
    <button type="button" class="text-btn"${on('click', 'archPhaseModeSet', here(pr), auto ? 'custom' : 'auto')}>${auto ? '转为自定义' : '恢复自适应'}</button>`;
  // The cycle is rounded for display only. The editing controls are added only where more than
  // flows can be edited.
  return html`<div id="${idp}Bar">${bar}</div>
    <p id="${idp}BarNote" class="hint">周期合计 <b>${Math.round(C)}s</b> · ${auto ? '自适应相位（按本时段流量实时生成）' : `自定义相位 ${list.length} 个`}${!flowsOnly && edits}</p>`;
}

export function archStageHTML(stage: Stage): Markup {
  // Editor and view share this markup; the ids and the enabled controls differ through `flowsOnly`
  // alone.
  return html`${head(stage)}${figures(stage)}
    <div class="pt-phases"><h4 class="section-title">方案相位条 <span class="hint">${stage.flowsOnly ? '相位导向与相位时长' : '点相位块 → 选择相位导向'}</span></h4>${phaseModes(stage)}</div>
    ${phases(stage)}`;
}
