/** 干线评价: the arterial's key figures, its indicators and the table of its sections. */

import { delayText, flowText } from '../../archive/entries/entry-figures.ts';
import { on } from '../../core/kit/events.ts';
import { byId, html, join, type Markup, nothing, put, setText, show } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { shows } from '../../core/kit/views.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { type WaveNow, waveText } from '../../live/timing/wave.ts';
import { type ChartSeries, chartSVG, kpiCard, metricBlock, qvMapSum } from '../chart.ts';
import { nameCity } from '../eval-city.ts';
import { losBadge } from '../grades.ts';
import { type EvalWindow, evalWindow } from '../window.ts';
import {
  type CurveName,
  type LineEvalResult,
  lineEval,
  type SolvedEval,
  type UnsolvedEval,
} from './line-eval.ts';
import {
  type BandSegmentRow,
  bandGradeOf,
  onlyDirection,
  type SegmentGrade,
  segmentRows,
} from './segment-grades.ts';

/**
 * Turns the evaluation of the current line into the arterial page: cards of key figures, two
 * columns of indicators, the line under the map and the graded table of road sections. An
 * evaluation is either solved or not, and `optimized` decides which set of builders draws it. The
 * builders only return markup; the operations fetch the line, its solution and the present state
 * of its wave through `qv` and put the result into the page. No results are kept between draws, so
 * each one evaluates again.
 */
const DOT = '　·　';
const percent = (share: number): string => `${Math.round(share * 100)}%`;
const heading = (text: string, title?: string): Markup =>
  html`<h3 class="section-title"${title && html` title="${title}"`}>▶ ${text}</h3>`;

/**
 * For a two-way plan the pass rate is that of the weaker side; otherwise it belongs to the one
 * coordinated direction.
 */
const SIDE = { 'two-way': '双向取较小侧', outbound: '上行', inbound: '下行' } as const;

/** Where the band doesn't run through, the share rests on the sections by themselves. */
function passNote({ dir, bUpFull, bDnFull }: SolvedEval): string {
  // A direction that isn't coordinated needn't run through. With `outbound`, `bUpFull` alone
  // decides, and a broken inbound band adds no note.
  const through = (dir === 'inbound' || bUpFull) && (dir === 'outbound' || bDnFull);
  return through ? '' : '按单个路段计，未全长贯通';
}

/**
 * Takes the place of the usual notes once the wave is broken somewhere, as the figures are then
 * estimates for random arrivals.
 */
const ENDED = '绿波中断处按随机到达估算';

function solvedKpis(e: SolvedEval, now: WaveNow): Markup {
  const band = (label: string, width: number, full: boolean, holds: boolean) => {
    const name = `绿波带宽（${label}）`;
    // The plan has a band here but it doesn't hold at present. Its width stays on the card, marked
    // as the plan's, with the reason in brief below. A width of 0 has nothing to lose and is never
    // marked.
    const isOver = width > 0 && !holds;
    // Without a band through the whole line, `width` is the mean over neighbouring junctions, so
    // it goes into the note instead of standing as the card's value.
    if (!full) {
      const sections = width ? `两两路口均值 ${width.toFixed(1)}s` : '未形成绿波带';
      return kpiCard(name, '未贯通', '', isOver ? now.brief : sections);
    }
    // A band of 30 s in a cycle of 120 s reads 25%.
    const share = `${((width / e.C) * 100).toFixed(0)}% 周期 · 全长贯通`;
    return kpiCard(name, width.toFixed(1), isOver ? 's 方案' : 's', isOver ? now.brief : share);
  };
  const note = passNote(e);
  return html`${kpiCard('干线长度', (e.L / 1000).toFixed(2), 'km', `${e.n} 个路口 · 公共周期 ${e.C}s`)}${band('上行', e.bandUp, e.bUpFull, now.up)}${band('下行', e.bandDown, e.bDnFull, now.down)}${kpiCard(
    '协调方向不停车通过率',
    e.cur.bandRatio.toFixed(0),
    '%',
    e.ended ? ENDED : SIDE[e.dir] + (note && ` · ${note}`),
  )}${kpiCard('绿灯利用率', e.cur.gu.toFixed(0), '%', e.ended ? ENDED : `绿波带 ÷ 协调相位绿灯 ${e.gAvg.toFixed(0)}s`)}${kpiCard('干线通行效率', e.cur.eff.toFixed(0), '%', e.ended ? ENDED : '自由流 ÷ 协调后行程时间')}`;
}

/**
 * Without a solution only the line's own data can be shown. A missing cycle or schedule gives a
 * card that tells the user where to set it, so the number of cards stays the same.
 */
function unsolvedKpis({ L, n, C, win }: UnsolvedEval): Markup {
  return html`${kpiCard('干线长度', (L / 1000).toFixed(2), 'km', `${n} 个路口`)}${kpiCard('路口数', n, '个', '来自干线配置')}${
    C
      ? kpiCard('公共周期', C, 's', '各路口相位汇总')
      : kpiCard('公共周期', '—', 's', '请先在「干线优化」中设定相位')
  }${kpiCard('生效日期', win.desc, '', '与干线配置一致')}${
    win.hasSched
      ? kpiCard('总运行时段', `${win.start} – ${win.end}`, '', '与干线配置 / 绿波方案一致')
      : kpiCard('总运行时段', '未设置', '', '请在「干线优化」中设定')
  }`;
}

/** An indicator under the green wave and without it. */
function indicator(
  e: SolvedEval,
  key: CurveName,
  name: string,
  unit: string,
  decimals: number,
  better: 'high' | 'low',
): Markup {
  // One key picks the same indicator from four places: the two curves over the hours here, and the
  // single values `cur` and `base` below. A new indicator needs all four.
  const series: ChartSeries[] = [
    { name: '绿波协调后', color: 'blue', vals: e.cs[key] },
    { name: '无协调基准', color: 'amber', vals: e.bs[key] },
  ];
  const chart = chartSVG({ title: name, unit, xs: e.win.xs, xlabels: e.win.labels, series, decimals });
  // The sections by themselves let nobody through the whole line.
  const apart = key === 'pass' && !!passNote(e);
  return metricBlock(
    { name, value: e.cur[key], baseline: e.base[key], unit, decimals, better, apart },
    chart,
  );
}

/**
 * Shown as the tooltip of both headings, because the before-and-after comparison follows cars from
 * the first junction and gets other numbers for the same plan.
 */
const AVERAGE =
  '按平均车辆估算：车辆随机到达，带内不停车。「优化前后对比」按首个路口绿灯期间驶出的车辆逐路口行驶计算，数值因此不同。';

function solvedColumns(e: SolvedEval): [left: Markup, right: Markup] {
  return [
    html`${heading('通行状态指标（整条绿波带）', AVERAGE)}${indicator(e, 'speed', '平均行程速度', 'km/h', 1, 'high')}${indicator(e, 'ttr', '行程时间比', '', 2, 'low')}${indicator(e, 'dr', '延误时间比', '', 2, 'low')}`,
    html`${heading('控制效益指标（整条绿波带）', AVERAGE)}${indicator(e, 'pass', '不停车通过率', '%', 1, 'high')}${indicator(e, 'stops', '平均停车次数', '次', 2, 'low')}<p class="hint">${e.ended ? ENDED : '平均车辆估算，随机到达'}</p>`,
  ];
}

const NOT_SOLVED = html`<p class="hint">尚未计算绿波方案：在「干线优化」页点击<b>最优计算</b>并保存后，此处显示优化前（无协调基准）与优化后的对比评价。</p>`;

function summary(e: LineEvalResult): [markup: Markup, title?: string] {
  const name = html`<b>${e.lineName}</b>`;
  if (!e.optimized) return [join([name, '未计算方案', `生效 ${e.win.desc || e.win.label || '—'}`], DOT)];
  // Travel times are kept as ratios to the free-flow time `t0` in seconds. With `t0` = 300 a ratio
  // of 1.2 gives 360 s, shown as 6.00min; a ratio of 1 is free flow itself.
  const minutes = (ratio: number) => `${((e.t0 * ratio) / 60).toFixed(2)}min`;
  const lam = `${(e.lam * 100).toFixed(0)}%`;
  return [
    join(
      [
        name,
        html`平均绿灯 <b>${e.gAvg.toFixed(1)}s</b>`,
        html`行程 <b>${minutes(e.cur.ttr)}</b>`,
        html`λ=<b>${lam}</b>`,
        ...(e.win.label ? [e.win.label] : []),
      ],
      DOT,
    ),
    [
      `绿波带：${e.lineName}`,
      `协调相位平均绿灯 ${e.gAvg.toFixed(1)}s`,
      `自由流行程时间 ${minutes(1)}`,
      `协调后行程 ${minutes(e.cur.ttr)}`,
      `无协调基准 ${minutes(e.base.ttr)}`,
      ...(e.ended ? [ENDED] : []),
      `绿信比 λ=${lam}`,
      ...(e.savedAt ? [`方案保存于 ${e.savedAt}`] : []),
      e.win.label,
    ].join(DOT),
  ];
}

const grade = ({ g, key }: SegmentGrade): Markup => html`<span class="tag grade-${key}">${g}</span>`;
/**
 * Both the cells and the counts above the table use this text, so a section is counted under the
 * word its row shows.
 */
const OVER = '中断';

function segmentRow(row: BandSegmentRow, i: number): Markup {
  // Cells of one direction. Not calculated goes before interrupted, and interrupted before a
  // grade; the overall column and `countsOf` keep the same order. An interrupted side still shows
  // its planned width, marked as such.
  const side = (width: number, green: number, ratio: number, graded: SegmentGrade, isOver: boolean) =>
    html`<td class="num">${isOver && html`<small class="hint">方案</small> `}${Math.round(width)}s</td><td class="num">${Math.round(green)}s</td><td class="num">${
      row.noCalc
        ? html`<span class="hint">—</span>`
        : isOver
          ? html`<span class="tag bad">${OVER}</span>`
          : html`<b>${percent(ratio)}</b> ${grade(graded)}`
    }</td>`;
  const { upBw, upMin, upR, upG, dnBw, dnMin, dnR, dnG } = row;
  // The verdict goes by `row.ended`; `upEnded` and `dnEnded` affect only the cells of their own
  // direction.
  return html`<tr><td>${i + 1}</td><td class="name">${row.from} → ${row.to}</td>${side(upBw, upMin, upR, upG, row.upEnded)}${side(dnBw, dnMin, dnR, dnG, row.dnEnded)}<td class="num">${
    row.noCalc
      ? html`<span class="hint">未计算</span>`
      : row.ended
        ? html`<b class="lamp-red">${OVER}</b>`
        : html`<b class="grade-${row.key} grade-text">${row.g}</b> <small class="hint">${percent(row.r)}</small>`
  }</td></tr>`;
}

/**
 * Sets the order of the counts, best first. The texts must equal the `g` of the rows: a grade
 * missing here would be in the total but in none of the counts.
 */
const GRADES = ['优秀', '良好', '一般', '较差', '差'];

function countsOf(rows: readonly BandSegmentRow[]): string {
  // Each row falls into exactly one group. Two sections graded 优秀 and one interrupted give a total
  // of 3, then 优秀 2 and 中断 1; empty groups are left out.
  const found = rows.map(({ noCalc, ended, g }) => (noCalc ? '未计算' : ended ? OVER : g));
  const counts = [...GRADES, OVER, '未计算']
    .map((g) => [g, found.filter((other) => other === g).length] as const)
    .filter(([, count]) => count)
    .map(([g, count]) => `${g} ${count} 段`);
  return `· 共 ${rows.length} 段：${counts.join('　')}`;
}

/**
 * Three headings for each direction, in the order in which `side` in `segmentRow` writes its
 * cells, up before down.
 */
const HEAD = [
  '上行带宽',
  '上行协调绿灯(较小)',
  '上行占比 / 等级',
  '下行带宽',
  '下行协调绿灯(较小)',
  '下行占比 / 等级',
];

const operations = {
  /** The hours and days in which the current line's plan runs. */
  qvEvalWindow(): EvalWindow {
    const line = qv.qvCurLine();
    // Asked for a line's schedule, the line editor writes the default one into the line.
    return evalWindow(qv.qvLineSchedule({ ...line, schedule: structuredClone(line.schedule) }));
  },

  qvLineEval(): LineEvalResult | null {
    const line = qv.qvCurLine();
    return lineEval(line, qvLineSolution(line), state.direction, qv.qvEvalWindow(), qv.qvWaveNow(line).ends);
  },

  qvRenderLineDash(): void {
    const e = qv.qvLineEval();
    // Three cases: dashes without an evaluation, the indicators with a solved plan, and otherwise
    // the measured junctions beside a hint on how to get a plan.
    const [left, right] = !e
      ? [html`—`, html`—`]
      : e.optimized
        ? solvedColumns(e)
        : [
            html`${heading('路口评价（路口台账实测）')}${qv.qvLineRealRows()}`,
            html`${heading('优化前后对比')}${NOT_SOLVED}`,
          ];
    put(
      byId('evalLineKpis'),
      !e ? nothing : e.optimized ? solvedKpis(e, qv.qvWaveNow(qv.qvCurLine())) : unsolvedKpis(e),
    );
    put(byId('evalLineLeft'), left);
    put(byId('evalLineRight'), right);
    // Without an evaluation the foot is emptied, so that no facts of an earlier line remain under
    // the map.
    const [facts, title] = e ? summary(e) : [nothing, ''];
    qvMapSum(byId('evalLineMapFoot'), facts, title);
  },

  /** Grade, flow and delay of each junction of the current line. */
  qvLineRealRows(): Markup {
    // A junction without a record still gets its row, with a text in place of the flow. Empty
    // delay texts and missing phases are filtered out before joining, so no separator stands
    // alone.
    return html`${qv.qvCurLine().intersections.map((it, i) => {
      const entry = qv.qvEntryOf(it);
      const figures = qv.qvItHcmOf(entry);
      const facts = [
        (entry && flowText(entry)) || '无台账流量',
        delayText(figures),
        it.phases.length > 0 && `${it.phases.length} 相位`,
      ].filter(Boolean);
      return html`<div class="real-row">${losBadge(qv.qvLosOfEntry(entry))}<b>${junctionName(it, i)}</b><span>${facts.join(' · ')}</span></div>`;
    })}`;
  },

  bandGradeOf,

  bandGradeRows(): BandSegmentRow[] {
    const line = qv.qvCurLine();
    return segmentRows(line, qvLineSolution(line), qv.qvWaveNow(line).lost);
  },

  renderBandGrade(): void {
    const rows = qv.bandGradeRows();
    put(
      byId('evalBandGrade'),
      rows.length
        ? html`${waveText(qv.qvCurLine())}<table class="table dense"><thead><tr><th>#</th><th>路段</th>${HEAD.map((text) => html`<th class="num">${text}</th>`)}<th class="num">综合评价</th></tr></thead><tbody>${rows.map(segmentRow)}</tbody></table>`
        : html`<p class="empty">当前干线不足 2 个路口，无法进行分路段绿波带效果评价。</p>`,
    );
    // `onlyDirection` reads a plan's mode and widths, so a line without a solution hands in an
    // empty mode and zero widths.
    const only = onlyDirection(qvLineSolution(qv.qvCurLine()) ?? { mode: '', wUp: 0, wDn: 0 });
    const side = only && `（单向绿波：综合评价取${only === 'up' ? '上行' : '下行'}）`;
    setText('evalBandSum', rows.length ? countsOf(rows) + (side ?? '') : '');
  },

  renderEvaluationTab(): void {
    const hasLine = !!qv.qvLineHere();
    const none = byId('evalLineNone');
    // The notice and its siblings exclude each other: with a line the notice is hidden and the
    // rest shown, without one the reverse.
    for (const part of none?.parentElement?.children ?? [])
      show(part as HTMLElement, (part === none) !== hasLine);
    if (!hasLine) {
      put(none, qv.qvCityNone('line'));
      nameCity(state.city, false);
      return;
    }
    // Reached only with a line, after its containers have been shown again.
    qv.renderEvaluationMap();
    qv.qvRenderLineDash();
    qv.renderBandGrade();
    nameCity(qv.qvCurLine().city || state.city, false);
  },

  /** The arterial is judged as a whole: there is no list of its junctions. */
  renderEvaluationList(): void {},
};
/**
 * `qvMapSum` comes from the chart module and is registered along with the operations here; the
 * registry's type is taken from this joined table.
 */
const table = { ...operations, qvMapSum };
type LineDashOperations = typeof table;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LineDashOperations {}
}

export const trafficButton = html`<button type="button" id="trafficBtnEval" class="btn small" aria-pressed="false" title="显示/隐藏实时路况图层"${on('click', 'toggleTrafficLayer', 'eval')}>路况</button>`;

export function install(): void {
  define(table);
  shows(['entry', 'line', 'lines', 'archive', 'city', 'moment'], 'evalPaneLine', 'renderEvaluationTab');
  // The label rests on the line and its schedule alone, so it is tied to fewer kinds of change
  // than the page, and it is cleared when there is no line.
  shows(['line', 'lines', 'city'], 'evalWindowLabel', () =>
    setText('evalWindowLabel', qv.qvLineHere() ? qv.qvEvalWindow().label : ''),
  );
}
