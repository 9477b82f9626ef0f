/** What the solver tells the engineer about its result: short texts, each led in by a word in its kind's colour. */
import { html, type Markup } from '../kit/markup.ts';
import type { Axis, Compass, SpotDesign, SpotMove, SpotPhase, SpotSolveResult } from '../model/spot.ts';
import { armRefs, SPOT_DIR_NAME, SPOT_OPP_DIR, spotArmRef } from './design.ts';
import { spotOvAvg } from './movements.ts';

/** `info` adopted or archive timing, `lock` the arterial's cycle, `off` arterial timing that is not in use. */
type Kind = 'info' | 'lock' | 'caution' | 'off' | 'alarm' | 'overlap';

function note(kind: Kind, lead: string, body: Markup | string): Markup {
  return html`<b class="spot-note-${kind}">${lead}</b>${body}`;
}

/** What a junction without any phase lacks. */
export function missingIn(s: SpotDesign): 'approaches' | 'lanes' | 'flows' {
  const arms = armRefs(s).flatMap((ref) => spotArmRef(s, ref) ?? []);
  if (s.type === 'custom' && !arms.length) return 'approaches';
  return arms.some((arm) => arm.lanes?.length) ? 'flows' : 'lanes';
}

export const EMPTY_FORMULAS = {
  approaches: '请点击量角器刻度环添加进口后再计算',
  lanes: '请先为各进口添加车道',
  flows: '各进口流量均为 0，请先填写车道流量',
} as const;
export const emptyNote = html`自定义路口：先点击刻度环逐个添加进口（默认命名「方向1/2/…」，每进口 4 条车道，可在底图点击车道箭头修改），拖动进口端部手柄微调方向。`;

export const archiveNote = (phases: number, cycle: number): Markup =>
  note(
    'info',
    '台账自定义相位：',
    `本时段相位结构与相位时长取自「路口档案」自定义相位（${phases} 个相位，Σ相位时长 ${cycle}s）。周期固定为 Σ相位时长，按档案顺序展示相位条，不按流量比重新分配绿信比；如需回到自动配时，请在路口档案里把该时段切为「自适应相位」。`,
  );

export const lockedNote = (C0: number, line: string, idleManualC: number, adopted: boolean): Markup =>
  note(
    'lock',
    '控制模式 · 干线协调：',
    html`周期锁定为干线周期 <b>${C0}s</b>（来自「${line}」），不按公式重算，${
      adopted ? '相位时间沿用干线配时' : '仅按各相位流量比重新分配绿信比'
    }；干线后续优化同步周期时本路口周期会随之重置。${
      idleManualC > 0 &&
      `（当前「人工指定周期 ${idleManualC}s」暂不生效，周期由干线决定；切回单点独立运行后恢复。）`
    }`,
  );

/** Where a timing comes from; `greens` were typed phase by phase. */
type Source = SpotSolveResult['cycSrc'] | 'greens';
const CYCLES: Partial<Record<Source, string>> = { formula: '最优周期', manual: '人工指定周期' };
const WITHOUT_CYCLE: Partial<Record<Source, string>> = {
  greens: '各相位绿灯由人工指定',
  line: '各相位时间取自干线',
  none: '尚无周期',
};

export const waitingNote = (how: Source): Markup =>
  note(
    'caution',
    '控制模式 · 干线协调（待同步）：',
    html`干线尚未对本路口同步配时，当前${
      CYCLES[how] ? html`仍按<b>${CYCLES[how]}</b>生成` : WITHOUT_CYCLE[how]
    }；待干线优化同步周期后，本路口周期会自动重置为干线周期，届时只需重新分配绿信比。`,
  );

/** `follows`: the junction runs with its arterial, whatever is worked out here. */
export const disabledNote = (lineC: number, how: Source, follows: boolean): Markup =>
  note(
    'off',
    follows ? '单点配时：' : '控制模式 · 单点独立运行：',
    `干线同步配时（周期 ${lineC}s）未用于此结果，此处${
      CYCLES[how] ? `按${CYCLES[how]}独立生成` : WITHOUT_CYCLE[how]
    }；如需跟随干线周期，请在「控制模式」中切回干线协调控制。`,
  );

const beyondFormula = {
  open: html`<b>无法自动计算周期</b>——请先增加车道数 / 减少流量 / 压缩相位数，或在工具栏「人工指定周期」中自行配置周期（配置后按各相位流量比等比分配绿灯）。`,
  adopted: null,
  fixed: (C0: number) =>
    html`已按人工指定周期 <b>${C0}s</b> 配置绿灯（按流量比等比分配）；该路口处于过饱和状态，请配合渠化、信号协调与需求管理综合评估。`,
};

/** `how`: no cycle at all, all times adopted from the arterial, or the cycle that was fixed. */
export const oversaturatedNote = (Y: number, how: 'open' | 'adopted' | number): Markup =>
  note(
    'alarm',
    `总流量比 Y=${Y.toFixed(3)} ≥ 1：`,
    html`饱和配时理论要求 <b>${'Y < 1'}</b>（1−Y 为富余通行能力系数），当前公式已失效。${
      typeof how === 'number' ? beyondFormula.fixed(how) : beyondFormula[how]
    }`,
  );

export const customNote = html`自定义路口：各进口按<b>单口放行</b>逐一计算相位（进口方向可在底图拖拽旋转，饱和流率按车道设置）。`;

export const nearSaturationNote = (Y: number): Markup =>
  note('alarm', `过饱和警告：总流量比 Y=${Y.toFixed(3)}≥0.95，建议增加车道或压缩相位。`, '');

export const websterNote = (Y: number): Markup =>
  html`总流量比 Y=${Y.toFixed(3)}＞0.9，Webster 公式适用性下降，建议改用阿克塞立克公式。`;

/** Left turns that have a phase of their own in the design, and none in the arterial. */
export const permittedText = (phases: readonly Pick<SpotPhase, 'name'>[]): string =>
  phases.length
    ? `${phases.map(({ name }) => `「${name}」`).join('、')}在干线中没有专用相位，只随直行放行`
    : '';

interface Adopted {
  /** The other phases take what the arterial's leave of its cycle. */
  othersShare: boolean;
  adjusted: boolean;
  permitted: readonly SpotPhase[];
}

export const adoptedNote = (count: number, { othersShare, adjusted, permitted }: Adopted): Markup => {
  const parts = [
    `${count} 个相位时间已按干线方案覆写`,
    othersShare && '其余相位分配干线周期的剩余时间',
    adjusted && '并按干线周期作了调整',
    permittedText(permitted),
  ];
  return note('info', '干线同步配时：', `${parts.filter(Boolean).join('，')}。`);
};

export const cycleCheckNote = (Cact: number, C0: number): Markup =>
  note(
    'caution',
    '周期核对：',
    `干线方案各相位时间合计 ${Cact}s，与干线周期 ${C0}s 不一致，请核对干线配时。`,
  );

export const extensionNote = (sumG: number, available: number, C0: number, Cext: number): Markup =>
  note(
    'caution',
    '周期延长：',
    `受最小绿灯与流量约束（行人过街下限 / 最小绿灯 5s / 各相位流量所需绿灯）后 Σ有效绿灯 ${sumG}s ＞ C0 − L = ${available}s，周期由 ${C0}s 延长至 ${Cext}s（C = Σg + L）。`,
  );

export const pedestrianText = (name: string, g: number, gMin: number): string =>
  `${name}：有效绿灯 ${g}s ＜ 最小行人过街 ${gMin}s，已强制调整为 ${gMin}s`;

export const pedestrianNote = (texts: readonly string[]): Markup =>
  note('caution', '最小行人过街强制调整：', texts.join('；'));

export const withdrawnNote = (axes: readonly Axis[]): Markup =>
  note('overlap', '搭接判定：', `${axes.join('、')} 轴不追加单边放行相位，对称相位按该轴重流量方向计算。`);

/** By how many percent more flow a lane has on the heavy side. */
function excess(heavy: number, light: number): string {
  return light ? String(Math.round(((heavy - light) / light) * 100)) : '∞';
}

export const overlapNote = (
  heavySides: readonly Compass[],
  moves: Readonly<Record<string, SpotMove>>,
  minDiff: number,
): Markup => {
  const texts = heavySides.map((a) => {
    const sides = [moves[a], moves[SPOT_OPP_DIR[a]]];
    const [aT, bT] = sides.map((move) => spotOvAvg(move, 'T', 'tLanes'));
    const [aL, bL] = sides.map((move) => spotOvAvg(move, 'L', 'lLanes'));
    const [heavy, light] = [SPOT_DIR_NAME[a], SPOT_DIR_NAME[SPOT_OPP_DIR[a]]];
    return `${heavy}向直行、左转单车道平均流量均多于${light}向（直行多 ${excess(aT, bT)}%、左转多 ${excess(aL, bL)}%），且至少一个流向差值 ≥ ${minDiff} pcu/h/车道 并多出＞25%，对称放行后追加「${heavy}向通行」单边搭接相位；该相位按扣除对称相位已放行量后的剩余流量计算。`;
  });
  return note('overlap', '搭接判定：', texts.join(' '));
};

export const noOverlapNote = (minDiff: number): Markup =>
  note(
    'overlap',
    '搭接判定：',
    `未同时满足「重侧直行与左转单车道平均流量均多于对向」「至少一个流向差值 ≥ ${minDiff} pcu/h/车道 且多出＞25%」，不追加单边放行相位，对称相位按重流量方向计算。`,
  );

export const weakOverlapNote = (weak: readonly SpotPhase[], axes: readonly Axis[], minTime: number): Markup =>
  note(
    'caution',
    '搭接撤销：',
    `${weak.map((p) => `${p.name} ${p.time}s`).join('、')} ＜ 最小搭接相位时间 ${minTime}s，已撤销 ${axes.join('、')} 轴搭接相位，相位结构回落为对称放行，该轴相位流量比改按重流量方向重新确定。`,
  );

/** How the cycle was found, as plain text. */
export const formulaText = {
  arterial: (C0: number, line: string): string =>
    `干线协调控制：周期锁定为干线同步配时 ${C0}s（来自「${line}」，不按公式重算，仅按各相位流量比重新分配绿信比）`,
  manual: (C0: number, Y: number): string =>
    `${Y >= 1 ? `Y = ${Y.toFixed(3)} ≥ 1，公式失效（1−Y ≤ 0）→ 已按人工指定周期 ` : '按人工指定周期 '}${C0}s 配置绿灯（按各相位流量比等比分配）`,
  open: (Y: number): string =>
    `Y = ${Y.toFixed(3)} ≥ 1，公式失效（1−Y ≤ 0）→ 无法计算周期，请人工指定周期或先调整车道/流量/相位`,
  shortest: 'Cm = L/(1−Y)（最短周期 · 通行能力下限）',
  akcelik: (K: number): string => `C0 = ((1.4+K)·L+6)/(1−Y)，K=${K}`,
  webster: 'C0 = (1.5L+5)/(1−Y)',
  manualGreens: (Y: number): string =>
    `Y = ${Y.toFixed(3)} ≥ 1，公式失效（1−Y ≤ 0）→ 已按人工指定配时（各相位有效绿灯由您设定，周期 = Σ相位时间）`,
  line: (line: string, count: number): string =>
    `干线协调控制：各相位时间已按干线方案「${line}」覆写（${count} 个相位）`,
  archive: (cycle: number): string =>
    `台账自定义相位：周期 = Σ相位时长 = ${cycle}s（相位名 / 顺序 / 时长以档案配置为准）`,
} as const;

/** The cycle formulas by the name that the status bar uses. The archive calls the shortest cycle `min`. */
export function spotCtrlAlgoName(algo: SpotDesign['algo'] | string): string {
  if (algo === 'shortest' || algo === 'min') return '最短周期';
  return algo === 'akcelik' ? '阿克塞立克' : 'Webster';
}
