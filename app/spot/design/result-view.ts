/** The timing result of the open design: key figures, the solver's notes, the phases and the timing table. */
import './result-view.css';
import { spotArmsOf, spotNearestDir } from '../../core/junction/design.ts';
import { isProposed, suggestedGreen } from '../../core/junction/suggested-greens.ts';
import { blockedLeftTurns } from '../../core/junction/yielding-left.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, join, type Markup, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotDesign, SpotPhase, SpotSolveResult } from '../../core/model/spot.ts';
import { spotPhaseMini } from '../../core/phases/phase-figures.ts';

/**
 * Marks a time that has no value yet, so that no zero or leftover number is read as a result.
 */
const NONE = html`<span class="text-quiet">—</span>`;

/**
 * Speaks only of an oversaturated result, and picks its advice by where the cycle came from. The
 * last case is what remains when no other holds, and tells of a cycle that the user has set.
 */
function saturationAlert(res: SpotSolveResult): Markup | false {
  if (!res.overY) return false;
  let advice: Markup;
  // The order of the cases counts. A cycle held by the arterial comes first, whatever else the
  // result says. `noCalc` comes next, because the texts after it quote a cycle.
  if (res.cycSrc === 'arterial' || res.cycSrc === 'line')
    advice = html`当前为<b>干线协调控制</b>，周期由干线锁定为 <b>${res.C0}s</b>（不按公式重算），已按各相位流量比重新分配绿信比。该路口已过饱和，绿灯分配只是在本周期内重新切分——请通过渠化、需求管理或在干线优化中调整周期/绿波方案综合处理。`;
  else if (res.noCalc)
    advice = html`配时公式（Webster / 最短周期 / 阿克塞立克）均含分母 1−Y，当前 1−Y ≤ 0 <b>公式失效、无法计算周期</b>。请先增加车道数 / 减少流量 / 压缩相位数，或在工具栏「<b>人工指定周期</b>」中自行配置周期后按流量比分配绿灯；也可在下方「相位配时表」中直接填入各相位绿灯时长并点「应用人工配时」。`;
  else if (isProposed(res))
    advice = html`暂按<b>建议绿灯</b>配时（Y ≥ 1 过饱和，按各相位流量比分配，未做通行能力校验）。周期 = Σ相位时间 = ${res.Cact}s。该路口已处于过饱和状态，请增加车道或减少流量，或在工具栏「<b>人工指定周期</b>」中自行配置。`;
  else if (res.manualTiming)
    advice = html`已按<b>人工指定配时</b>（Y ≥ 1 过饱和，配时由您直接设定，未做通行能力校验）。周期 = Σ相位时间 = ${res.Cact}s。该路口已处于过饱和状态，请结合实际排队、渠化与信号协调综合评估。`;
  else
    advice = html`已按<b>人工指定周期 ${res.C0}s</b> 配置绿灯（按各相位流量比等比分配）。该路口已处于过饱和状态，周期需结合实际排队与协调控制自行评估，建议同步考虑渠化与需求管理。`;
  return html`<div class="banner bad" role="status"><b>⚠ 总流量比 Y = ${res.Y.toFixed(3)} ≥ 1，超出饱和配时适用范围</b><br>${advice}</div>`;
}

/**
 * Under arterial control the line's cycle is named once there is one, that is with `lineC` above
 * 0. Until then the source in use is given, marked as waiting for synchronisation.
 */
function controlLine(res: SpotSolveResult): Markup {
  const line = res.lineName || '干线';
  // Sources without a text of their own fall through to the `??` defaults. These differ: under
  // arterial control the cycle is called provisional, otherwise the optimum of the single
  // junction.
  const sources: Partial<Record<SpotSolveResult['cycSrc'], Markup | string>> = {
    arch: html`按<b>台账自定义相位</b>配时（周期 = Σ相位时长）`,
    manual: isProposed(res)
      ? '各相位绿灯暂按建议值'
      : res.manualTiming
        ? '各相位绿灯由人工指定'
        : '周期由人工指定',
    none: '尚无周期',
  };
  if (res.ctrlMode === 'arterial') {
    const split = res.cycSrc === 'line' ? ' · 相位时间按干线覆写' : ' · 仅重分绿信比';
    return html`<span class="tag ok">干线协调控制</span> ${
      res.lineC > 0
        ? `周期锁定 ${res.lineC} s · ${line}${split}`
        : html`干线尚未同步配时 · ${sources[res.cycSrc] ?? '暂按最优周期生成'}（待同步）`
    }`;
  }
  const how = sources[res.cycSrc] ?? '周期由单点最优生成';
  // An arterial cycle that exists but isn't applied is mentioned, lest it be taken for the one in
  // this result.
  return html`<span class="tag">${qv.spotFollows() ? '单点配时' : '单点独立运行'}</span> ${how}${
    res.lineC > 0 && ` · 干线同步配时 ${res.lineC} s 未用于此结果`
  }`;
}

type Tone = 'good' | 'bad' | 'fair' | 'info' | '';

/** What the first card calls the cycle, by where it came from. */
const CYCLE_CARD: Record<SpotSolveResult['cycSrc'], [label: string, below: string]> = {
  line: ['干线同步周期', '按干线相位时间覆写'],
  arterial: ['干线周期（锁定）', '干线协调 · 不按公式重算'],
  arch: ['台账自定义相位周期', '绿波设计基准周期'],
  manual: ['人工指定周期', '由用户指定'],
  formula: ['计算周期 C0', '绿波设计基准周期'],
  none: ['计算周期 C0', '绿波设计基准周期'],
};

function cards(res: SpotSolveResult): Markup {
  const empty = !res.phases.length;
  // Times stay open in two states: phases without a cycle, and no phases at all. Y, L and the
  // number of phases are shown in both.
  const open = res.noCalc || empty;
  const card = (
    label: string,
    value: Markup | string | number,
    unit: string,
    below: string,
    tone: Tone = '',
  ) =>
    html`<div><span class="label">${label}</span><b class="value" data-tone="${tone}">${value}${unit && html` <small>${unit}</small>`}</b><span class="hint">${below}</span></div>`;
  // A card for a figure that needs a cycle. With phases but no cycle it shows a dash without a
  // unit, over `openBelow`. Without phases it says that there is no timing yet, and drops the tone
  // too, as there is nothing to rate.
  const timed = (label: string, value: number, below: string, openBelow: string, tone: Tone = '') =>
    card(
      label,
      open ? NONE : value,
      open ? '' : 's',
      open ? (empty ? '尚无配时' : openBelow) : below,
      empty ? '' : tone,
    );
  // Suggested greens override the label of the source. `CYCLE_CARD` has to name each source, so a
  // new one fails to compile there, while `controlLine` would quietly give it a default text.
  const [cycleLabel, cycleBelow] = isProposed(res) ? ['暂定周期', '按建议绿灯'] : CYCLE_CARD[res.cycSrc];
  const followsLine = res.cycSrc === 'arterial' || res.cycSrc === 'line';
  const release = res.s.mode === 'sym' ? '对称放行' : '单口放行';
  // The tones follow different rules. A cycle from the arterial stays good even with `overY`. Y
  // turns bad from 0.95, so 0.96 already warns. The actual cycle turns fair when `Cext` exceeds
  // `C0`, say 96 against 90.
  return html`<div class="spot-cards">
    ${timed(cycleLabel, res.C0, cycleBelow, '未指定周期', followsLine ? 'good' : res.overY ? 'bad' : 'info')}
    ${card('总流量比 Y', res.Y.toFixed(3), '', res.noCalc ? 'Y ≥ 1（须<1 才能计算）' : '各相位关键流量比之和', res.Y >= 0.95 ? 'bad' : '')}
    ${card('总损失时间 L', res.L, 's', '各相位启动损失与全红之和')}
    ${timed('总有效绿灯 Σg', res.sumG, '有效绿灯时长合计', '待指定周期后分配')}
    ${timed('周期 C', res.Cact, '各相位配时之和', '未指定周期', open ? 'bad' : res.Cext > res.C0 ? 'fair' : 'good')}
    ${card('相位数', res.phases.length, '个', res.s.type === 'custom' ? '自定义路口 · 单口放行' : release)}
  </div>`;
}

/** The approaches that phase figures show roads for. */
function presentApproaches(s: SpotDesign): string[] {
  // The arms of a custom junction lie at free angles and are mapped to their nearest direction.
  // Two that share one count once; without arms the list is empty.
  if (s.type !== 'custom') return spotArmsOf(s.type);
  return [...new Set((s.carms ?? []).map((arm) => spotNearestDir(arm.ang)))];
}

function phaseCard(p: SpotPhase, i: number, res: SpotSolveResult, present: readonly string[]): Markup {
  // The widths use rounded seconds, while the tooltips quote yellow and all-red as they are set.
  const lamps = [
    ['green', p.green, `绿灯显示 ${p.green}s`],
    ['yellow', Math.round(num(res.s.yellow)), `黄灯 ${res.s.yellow}s`],
    ['red', Math.round(num(res.s.allRed)), `全红 ${res.s.allRed}s`],
  ] as const;
  // The lamps share the free width by their seconds: 30, 3 and 2 give 30:3:2. The least share of 1
  // keeps an all-red of 0 s in sight.
  return html`<div class="phase-card">${spotPhaseMini(p, present)}
    <span class="badge">${i + 1}</span><span class="name">${p.name}</span><b>${res.noCalc ? NONE : `${p.time}s`}</b>
    <span class="lamps${res.noCalc && ' open'}">${lamps.map(
      ([lamp, seconds, tip]) =>
        html`<i class="${lamp}" style="flex-grow:${Math.max(1, seconds)}" title="${tip}"></i>`,
    )}</span></div>`;
}

function phaseBand(res: SpotSolveResult): Markup {
  const { phases, s } = res;
  const present = presentApproaches(s);
  if (!phases.length) return html`<p class="hint">暂无相位</p>`;
  const open = phases.map((p, i) => `${i + 1}. ${p.name}（y=${p.y.toFixed(3)}）`).join('　');
  // Each phase is copied before the lamp times are added, because the same result is also kept on
  // the page and drawn by other views. Here `red` carries the all-red time.
  const bar = res.noCalc
    ? html`<div class="banner bad">总流量比 Y ≥ 1 且未指定周期，相位配时待定：${open}</div>`
    : html`<div class="phase-bar"><span class="hint">方案相位条</span>${qv.renderPhaseBar(
        phases.map((p) => ({ ...p, yellow: s.yellow, red: s.allRed })),
        { h: 66, arrow: 48, chipFig: true, arms: present },
      )}</div>`;
  return html`${bar}<div class="phase-cards">${phases.map((p, i) => phaseCard(p, i, res, present))}</div>`;
}

function timingRow(p: SpotPhase, i: number, res: SpotSolveResult, editable: boolean): Markup {
  const time = (seconds: number) => (res.noCalc ? NONE : `${seconds}s`);
  // The field takes the effective green, not the displayed green of the next column, and is tied
  // to its phase by name.
  const green = editable
    ? html`<input type="number" min="0" max="300" step="1" value="${suggestedGreen(res, p)}" data-phase="${p.name}" aria-label="${p.name}有效绿灯" title="直接填入该相位有效绿灯时长（秒）">`
    : time(p.g);
  // Too short a green outranks the note that the minimum was forced: 18 s against a minimum of 22
  // s reads 不足. Without a cycle the cell shows a dash, so the remark is never seen then.
  const remark = p.g < p.gMin ? '不足' : p.forcedPed && '已强制';
  const walk = remark
    ? html`<span class="text-warn">${p.gMin}s<wbr><small>（${remark}）</small></span>`
    : `${p.gMin}s`;
  // Nine cells, as in `COLUMNS`. The spans of the manual row and of the foot add up to nine as
  // well, so a new column has to be added in all four places.
  return html`<tr class="${p.overlap && 'overlap'}"><td>${i + 1}</td><td class="name">${p.name}${p.overlap && html` <span class="tag">搭接</span>`}</td><td>${p.y.toFixed(3)}</td><td>${green}</td><td>${time(p.green)}</td><td>${res.s.yellow}s</td><td>${res.s.allRed}s</td><td><b>${time(p.time)}</b></td><td class="text-quiet">${res.noCalc || !p.gMin ? '—' : walk}</td></tr>`;
}

function manualRow(res: SpotSolveResult, editable: boolean): Markup | false {
  if (editable)
    return html`<tr class="manual"><td colspan="9">Y ≥ 1：请在「有效绿灯」列直接填入各相位时长（或点「按建议填充」微调），再点「应用人工配时」生成周期；也可在工具栏「人工指定周期」填入周期后自动分配。
      <button type="button" class="btn small"${on('click', 'spotFillSuggest')}>按建议填充</button>
      <button type="button" class="btn small main"${on('click', 'spotApplyManualTiming')}>应用人工配时</button></td></tr>`;
  // Entering and clearing never appear together, since `isEditable` rules out a result that
  // already has manual timing.
  return (
    res.manualTiming &&
    html`<tr class="manual"><td colspan="9"><button type="button" class="btn small"${on('click', 'spotClearManualTiming')}>清除人工配时（恢复自动 / 公式）</button></td></tr>`
  );
}

/** A bar marks where a narrow heading may break. */
const COLUMNS = [
  '#',
  '相位',
  '关键流|量比\u00a0y',
  '有效|绿灯',
  '绿灯|显示',
  '黄灯',
  '全红',
  '相位|时间',
  '最小行|人过街',
].map((name) => html`<th>${join(name.split('|'), html`<wbr>`)}</th>`);

/** Without a cycle the user gives the greens. */
const isEditable = (res: SpotSolveResult): boolean => res.noCalc && !res.manualTiming;

function timingTable(res: SpotSolveResult): Markup {
  const editable = isEditable(res);
  // Without a cycle the totals stay dashes, also while greens are being typed; they come with the
  // next result.
  const sum = (seconds: number) => (res.noCalc ? NONE : `${seconds}s`);
  return html`<table class="table dense cfg-table" data-key="${res.s.name}">
    <thead><tr>${COLUMNS}</tr></thead>
    <tbody>${res.phases.map((p, i) => timingRow(p, i, res, editable))}${manualRow(res, editable)}</tbody>
    <tfoot><tr><td colspan="3">合计</td><td>${sum(res.sumG)}</td><td colspan="3" class="hint">${
      res.noCalc ? '待填入各相位绿灯并应用人工配时' : '有效绿灯与损失时间之和'
    }</td><td><b>${sum(res.Cact)}</b></td><td>周期</td></tr></tfoot>
  </table>`;
}

const HINT =
  '车道流量单位 pcu/h；点击车道箭头可设置转向标志、流量与饱和流率，勾选「允许搭接」可启用搭接相位。';

const operations = {
  renderSpotResult(res: SpotSolveResult): void {
    // Left turns that can't discharge get a banner of their own, apart from the saturation alert,
    // as either can occur without the other.
    const blocked = blockedLeftTurns(res);
    put(
      byId('spotSummary'),
      html`${saturationAlert(res)}<p class="control">${controlLine(res)}</p>${blocked && html`<p class="banner warn">${blocked}</p>`}${cards(res)}`,
    );
    put(byId('spotTip'), html`${HINT}${res.notes.length > 0 && html`　${join(res.notes, html`<br>`)}`}`);
    put(byId('spotPhaseBand'), phaseBand(res));
    qv.renderSpotRing(res);
    put(byId('spotPhaseTable'), timingTable(res));
  },
};
type ResultViewOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ResultViewOperations {}
}

/**
 * Importing the module registers nothing. This has to run before `spotShow` first calls
 * `qv.renderSpotResult`.
 */
export function install(): void {
  define(operations);
}
