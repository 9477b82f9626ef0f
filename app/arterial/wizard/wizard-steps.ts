/** What the five steps of the arterial wizard say and show. */
import { choice, on, value } from '../../core/kit/events.ts';
import { flag, html, type Markup, nothing } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { DESIGN_SPEED } from '../../core/model/limits.ts';
import type { Line, PhaseScheme } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { headingOptions } from '../editor/line-editor-view.ts';

/**
 * The cycle and the bandwidths in seconds, not yet rounded; `result` rounds them for display. It
 * also casts what `qv.qvWizPreview` returns to this shape, so the two have to change together.
 */
export interface Preview {
  C: number;
  up: number;
  down: number;
}

/**
 * The same choices as `SCHEMES` in tab.ts, here with keys checked against `PhaseScheme`. Keep both
 * lists alike.
 */
const PHASE_SCHEMES: readonly [PhaseScheme, string][] = [
  ['auto', '自动检测（按路口勾选）'],
  ['single-side', '全部开启试算'],
  ['sync', '全部关闭'],
];

/**
 * The value is repeated as a tooltip, so that a long line name can still be read in full where its
 * box cuts it off.
 */
const figures = (...items: [value: string | number, label: string][]): Markup =>
  html`<div class="figures">${items.map(([v, label]) => html`<div><b title="${v}">${v}</b><span>${label}</span></div>`)}</div>`;
const heading = (title: string, text: Markup | string): Markup => html`<h4>${title}</h4><p>${text}</p>`;
const good = (text: string): Markup => html`<p class="banner ok">${text}</p>`;
const warning = (text: string): Markup => html`<p class="banner warn">${text}</p>`;

/**
 * The button for the details passes the line's id, so `configShowDetail` selects this very line
 * before it opens the view.
 */
function choose(line: Line, count: number, saved: boolean): Markup {
  return html`${heading('① 选择要配置的干线', '左侧「干线清单」点一条干线即可选中；没有就从这里新建一条。干线就是一条要拉绿波的连续路段。')}
    ${figures([line.name, '当前干线'], [count, '路口数'], [saved ? '已保存' : '未保存', '方案'])}
    <div class="wiz-ops">
      <button type="button" class="btn secondary"${on('click', 'addLine')}>+ 新建干线</button>
      <button type="button" class="btn"${on('click', 'configShowDetail', line.id)}>打开详细配置</button>
    </div>`;
}

/**
 * Two junctions are the least that make a segment. With 0 the warning asks for 2 more, with 1 for
 * 1 more, and from 2 on the good news takes its place.
 */
function place(count: number): Markup {
  return html`${heading('② 在地图上添加路口', html`在地图上<b>双击</b>每个路口的位置，逐个添加（单击不会添加）；拖动标记可微调位置。至少 2 个路口才能算绿波。`)}
    ${figures([count, '已添加路口'], [2, '最少要求'])}
    ${count < 2 ? warning(`还差 ${2 - count} 个路口。`) : good('路口数量已满足，可以继续下一步。')}
    <div class="wiz-ops">
      <button type="button" class="btn secondary"${on('click', 'qvWizAddPoint')}>＋ 路口（进入添加模式）</button>
      <button type="button" class="btn"${on('click', 'qvWizCheckMap')}>在地图上核对</button>
    </div>`;
}

function direct(line: Line): Markup {
  // The direction is bound ahead of the field's value, so one operation serves both fields and can
  // tell them apart by its first argument.
  const speed = (which: 'up' | 'down', label: string, current: number) =>
    html`<label>${label}<span><input type="number" class="small" min="${DESIGN_SPEED.least}" max="${DESIGN_SPEED.most}" value="${current}"${on('change', 'qvWizSetSpeed', which, value)} /> km/h</span></label>`;
  return html`${heading('③ 走向与设计速度', '上行方向决定绿波主方向；速度用来把路口间距换算成行程时间，按实际限速填。')}
    <div class="wiz-rows param-group">
      <label>上行方向<select class="small"${on('change', 'qvWizSetDir', choice)}>${headingOptions(line.upDir, (d) => `上行 → ${d}`)}</select></label>
      <div>周期范围<span>
        <input type="number" class="small" min="30" max="180" aria-label="最小周期" value="${line.cycleMin}"${on('change', 'qvWizSetCycle', 'min', value)} /> ～
        <input type="number" class="small" min="60" max="300" aria-label="最大周期" value="${line.cycleMax}"${on('change', 'qvWizSetCycle', 'max', value)} /> s</span></div>
      ${speed('up', '上行速度', line.upSpeed)}${speed('down', '下行速度', line.downSpeed)}
    </div>`;
}

/**
 * It takes no line, unlike the other steps that show settings: scheme and least overlap live in
 * the shared `state`, and the fields read the same whichever line is chosen.
 */
function phases(): Markup {
  // An unset scheme shows as "auto". The overlap below falls back to 15 in the same way, also when
  // it is 0.
  const scheme = state.phaseScheme || 'auto';
  return html`${heading('④ 相位与配时', '相位方案决定各路口左转怎么放行。不确定就保持「自动检测」，由工具按路口勾选逐个判断。')}
    <div class="wiz-rows param-group">
      <label>相位方案<select class="small"${on('change', 'qvWizSetScheme', choice)}>${PHASE_SCHEMES.map(
        ([key, label]) => html`<option value="${key}"${flag('selected', key === scheme)}>${label}</option>`,
      )}</select></label>
      <label>最小搭接<span><input type="number" class="small" min="5" max="60" value="${state.minOverlapTime || 15}"${on('change', 'qvWizSetOverlap', value)} /> s</span></label>
    </div>
    <div class="wiz-ops">
      <button type="button" class="btn"${on('click', 'qvWizEditLine')}>逐路口调相位</button>
      <button type="button" class="btn"${on('click', 'qvWizEditLine')}>批量设置参数（在配置页内）</button>
    </div>`;
}

/**
 * The trial is calculated anew each time this step is drawn, so it reflects changes made in the
 * earlier steps. `saved` only adds a banner and doesn't replace the trial.
 */
function result(line: Line, saved: boolean): Markup {
  const trial = qv.qvWizPreview(line) as Preview | null;
  // No trial means that the line can't be calculated yet, and only the warning appears. With a
  // trial the figures are always shown; the hint about coordinated phases joins them only if both
  // directions are without a band. Up 24 and down 0 is a valid one-way result and gives no hint.
  const shown = trial
    ? html`${figures([`${Math.round(trial.up)} s`, '上行带宽'], [`${Math.round(trial.down)} s`, '下行带宽'], [`${Math.round(trial.C)} s`, '周期'])}
        ${trial.up > 0 || trial.down > 0 ? nothing : warning('带宽算成了 0：多半是各路口的主方向相位没标成「协调相位」，回第④步换相位方案，或点「逐路口调相位」把主方向勾上协调。')}`
    : warning('还不能试算：先补齐路口（至少 2 个）。');
  return html`${heading('⑤ 试算并保存', '按当前走向、速度与相位算一遍带宽，保存后就能在「绿波监控」看时距图。')}
    ${shown}${saved ? good('该干线已有保存的方案，直接点「完成配置」即可。') : nothing}
    <div class="wiz-ops">
      <button type="button" class="btn secondary"${on('click', 'qvWizCalc')}>计算并保存方案</button>
      <button type="button" class="btn"${on('click', 'configShowDetail', line.id)}>看详细结果</button>
    </div>`;
}

/**
 * `step` runs from 1 to 5 and is the position in the list plus one; any other number yields
 * undefined.
 */
export function stepBody(step: number, line: Line, saved: boolean): Markup {
  const count = line.intersections.length;
  // The whole list is built for every call, whichever entry is wanted. The first four are plain
  // markup, but the fifth runs a trial calculation, so it is made only when asked for.
  return [
    choose(line, count, saved),
    place(count),
    direct(line),
    phases(),
    step === 5 ? result(line, saved) : nothing,
  ][step - 1];
}
