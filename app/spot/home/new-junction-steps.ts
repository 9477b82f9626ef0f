/** The three steps of the new-junction wizard as markup. */

import { archTypeLabel } from '../../archive/entries/regions.ts';
import { SPOT_DIR_LABEL, spotArmsOf } from '../../core/junction/design.ts';
import { missingIn } from '../../core/junction/solver-notes.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { FIELD_MAX } from '../../core/model/limits.ts';
import type { Compass, SpotShape, SpotSolveResult } from '../../core/model/spot.ts';

/**
 * One approach as the wizard's second step asks for it. The flow, in pcu/h, is that of the whole
 * approach; `spotWizMakeArm` divides it among the lanes.
 */
export interface WizardArm {
  lanes: number;
  flow: number;
}

/**
 * The buttons appear in this order. The key is what a click hands to `spotWizSetType`.
 */
const SHAPES: readonly [shape: SpotShape, button: string][] = [
  ['cross', '十字路口'],
  ['T_east', 'T形·朝东'],
  ['T_west', 'T形·朝西'],
  ['T_south', 'T形·朝南'],
  ['T_north', 'T形·朝北'],
  ['ring', '环形交叉口'],
  ['custom', '自定义路口'],
];

/**
 * Each road runs from the centre (20, 20) of a 40 by 40 box to 4 units from its edge; y grows
 * downwards, so north ends at 4. Every path begins with its own absolute move, so they can be
 * joined into one: east and west give `M20 20H36M20 20H4`.
 */
const ARM_PATHS: Record<Compass, string> = { N: 'M20 20V4', E: 'M20 20H36', S: 'M20 20V36', W: 'M20 20H4' };

/** The roads that the shape has. */
function thumbnail(shape: SpotShape): Markup {
  const roads = spotArmsOf(shape).map((dir) => ARM_PATHS[dir]);
  const drawing =
    shape === 'custom'
      ? html`<path d="M12 6h16l8 14l-8 14H12L4 20z" stroke-width="2" stroke-dasharray="4 3"/>`
      : shape === 'ring'
        ? html`<circle cx="20" cy="20" r="10" stroke-width="5"/><path d="M20 10V3M30 20h7M20 30v7M10 20H3" stroke-width="5"/><circle cx="20" cy="20" r="2.5" fill="currentColor" stroke="none"/>`
        : html`<path d="${roads.join('')}" stroke-width="8"/>`;
  return html`<svg width="40" height="40" viewBox="0 0 40 40" fill="none" stroke="currentColor" aria-hidden="true">${drawing}</svg>`;
}

/**
 * The class counts on `html` leaving out a false value, while `aria-pressed` has to carry the word
 * itself, hence `String`.
 */
export function shapeStep(current: SpotShape): Markup {
  return html`<p class="tip">第 1 / 3 步：选择路口形状，将写入 <code>s.type</code>。点击图形即进入下一步。</p>
    <div class="wiz-shapes">${SHAPES.map(
      ([shape, button]) =>
        html`<button type="button" class="wiz-shape${shape === current && ' on'}" aria-pressed="${String(shape === current)}"${on('click', 'spotWizSetType', shape)}>${thumbnail(shape)}${button}</button>`,
    )}</div>
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'spotWizTryClose')}>取消</button></div>`;
}

/**
 * The wizard's `readArms` finds the fields by their ids, such as `sw_lane_N` and `sw_flow_N`, so
 * the two must change together. A custom shape shows no fields, and `readArms` then passes over
 * its approaches. The limits on the fields do not bind typed text, so the wizard brings the lanes
 * into 1 to 8 again.
 */
export function lanesStep(shape: SpotShape, arms: Partial<Record<Compass, WizardArm>>): Markup {
  const rows = spotArmsOf(shape).map((dir) => {
    // Stands in for an approach without values yet. The numbers equal the wizard's `DEFAULT_ARM`,
    // from which it builds an approach that is missing; were they to differ, the junction would
    // not match what was shown.
    const { lanes, flow } = arms[dir] ?? { lanes: 3, flow: 800 };
    return html`<div class="wiz-arm"><b>${SPOT_DIR_LABEL[dir]}</b>
      <label>车道数 <input type="number" id="sw_lane_${dir}" min="1" max="8" value="${lanes}"></label>
      <label>进口流量 <input type="number" id="sw_flow_${dir}" min="0" max="${FIELD_MAX.flow}" step="10" value="${flow}"> <span class="unit">pcu/h</span></label></div>`;
  });
  return html`<p class="tip">第 2 / 3 步：配置各进口车道数与进口流量（pcu/h），将写入 <code>s.arms</code>。已预填默认，可修改。</p>
    ${shape === 'custom' ? html`<p class="tip">自定义路口的进口在下一步「配时视图」底图中点击刻度添加，此处跳过车道录入。</p>` : rows}
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'spotWizStep1')}>← 上一步</button><button type="button" class="btn main"${on('click', 'spotWizGoStep3')}>下一步：生成配时 →</button></div>`;
}

/** What a new junction without timing needs next. */
export const NEXT = {
  approaches: '请在配时视图的底图上点击刻度添加进口',
  lanes: '请先为各进口添加车道',
  flows: '各进口流量均为 0，请填写流量',
} as const;

/**
 * `res` is null when the solving failed. The figures then show dashes, and the hint sends the user
 * back instead of naming what is missing.
 */
export function resultStep(shape: SpotShape, res: SpotSolveResult | null): Markup {
  // The cycle is a dash without a result, without phases or with `noCalc`. Otherwise `Cact`
  // counts, and `C0` only where that is 0 or absent.
  const figures = [
    ['路口类型', archTypeLabel(shape)],
    [
      '信号周期 C',
      res?.noCalc || !res?.phases.length
        ? '—'
        : html`${res?.Cact || res?.C0 || 0} <span class="unit">s</span>`,
    ],
    ['总流量比 Y', res ? res.Y.toFixed(3) : '—'],
    ['相位数', res ? res.phases.length : '—'],
  ] as const;
  // No phases leave 0 here and no result leaves undefined. Both are falsy, so the hint below takes
  // the place of the table. A ratio that is not finite shows as a dash.
  const table =
    res?.phases.length &&
    html`<table class="table"><thead><tr><th>#</th><th>相位</th><th class="num">关键流量比 y</th></tr></thead><tbody>${res.phases.map(
      ({ name, y }, i) =>
        html`<tr><td>${i + 1}</td><td>${name}</td><td class="num">${Number.isFinite(y) ? y.toFixed(3) : '—'}</td></tr>`,
    )}</tbody></table>`;
  // The warning for Y ≥ 1 mentions a provisional cycle only without `noCalc`.
  return html`<p class="tip">第 3 / 3 步：已调用 <code>spotCalcFromUI()</code> 解算，完整结果同时展示在下方「配时视图」。</p>
    <div class="figures">${figures.map(([label, value]) => html`<div><span>${label}</span><b>${value}</b></div>`)}</div>
    ${res?.overY && html`<p class="banner warn">总流量比 Y ≥ 1：流量超出通行能力，公式得不出周期${!res.noCalc && `，暂按 ${res.Cact} s 配时`}。请返回增加车道或减少流量，或完成后在配时视图中调整。</p>`}
    ${table || html`<p class="tip">尚无配时：${res ? NEXT[missingIn(res.s)] : '该路口无法计算，请返回修改'}。</p>`}
    <div class="dialog-foot"><button type="button" class="btn"${on('click', 'spotWizStep2')}>← 返回修改</button><button type="button" class="btn main"${on('click', 'spotWizFinish')}>完成并保存</button></div>`;
}
