/** 单点评价: the figures of the archive entries in scope. */

import { evaluating } from '../../archive/entries/entry-figures.ts';
import { byId, html, type Markup, nothing, put } from '../../core/kit/markup.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { type ChartSeries, chartSVG, kpiCard, metricBlock } from '../chart.ts';
import { gradeSoFar, standard } from '../grades.ts';
import { STANDARD_NAME } from '../standards.ts';
import type { EvalWindow } from '../window.ts';
import { type SpotEvalFigures, spotEval } from './spot-eval.ts';

interface SpotEvalResult extends SpotEvalFigures {
  ok: true;
  /**
   * The grade of the whole, taken from the mean figures and not from the junctions' single grades.
   */
  los: string;
  win: EvalWindow;
}

/** One traffic counts at every hour: the curve is level. */
function indicator(
  win: EvalWindow,
  name: string,
  unit: string,
  value: number | null,
  decimals: number,
  color: ChartSeries['color'] = 'orange',
): Markup {
  // Delay and stops are null when every counted junction is overloaded, as no timed one is left to
  // average. Flow and queue are plain numbers and don't take this way.
  if (value === null) return html`<p class="empty">${name}：全部路口过饱和，无法计算</p>`;
  const series = [{ name, color, vals: win.xs.map(() => value) }];
  const chart = chartSVG({ title: name, unit, xs: win.xs, xlabels: win.labels, series, decimals });
  return metricBlock({ name, value, unit, decimals, better: 'low', note: '按各路口录入的流量' }, chart);
}

function keyFigures(e: SpotEvalResult): Markup {
  // spotEval starts all six letters at zero, so these sums can't become NaN. A junction graded '?'
  // is in none of them, so the three counts may add up to less than e.cnt.
  const { A, B, C, D, E, F } = e.losCnt;
  const counts = `${A + B} 通畅 / ${C} 可接受 / ${D + E + F} 拥堵`;
  const model = `${e.overloaded ? `另有 ${e.overloaded} 个过饱和 · ` : ''}HCM 模型（台账配时+流量）`;
  // C ends up as 'warn', and so does '?', which is in neither group.
  const tone = 'AB'.includes(e.los) ? 'ok' : 'DEF'.includes(e.los) ? 'bad' : 'warn';
  return html`${kpiCard('已评价路口', e.cnt, '个', '来自路口台账实测')}${kpiCard('平均控制延误', e.delay?.toFixed(1) ?? '—', 's/pcu', model)}${kpiCard('整体服务水平', e.los, '级', `${counts} · ${STANDARD_NAME[standard()]}标准`, tone)}${kpiCard('最大排队长度', e.queue.toFixed(0), 'm', '6.5 m/pcu 折算（台账实测）')}${kpiCard('平均饱和度 v/c', e.sat?.toFixed(2) ?? '—', '', '按流量加权')}${kpiCard('平均进口流量', e.flow.toFixed(0), 'pcu/h', '各路口台账流量均值')}`;
}

const heading = (text: string): Markup => html`<h3 class="section-title">▶ ${text}（全部台账路口均值）</h3>`;

/**
 * Looks the method up when it is called, not when the module loads: the operations are defined
 * only in install.
 */
const drawAgain = (): void => qv.qvRenderSpotDash();

const operations = {
  // Null when no entry of the city has traffic. A null delay means that all the counted junctions
  // are overloaded; that is an F outright, without asking for a grade.
  qvSpotEval(): SpotEvalResult | null {
    const figures = spotEval(qv.qvCityLedger(qv.qvEvalCityGet()), gradeSoFar);
    return (
      figures && {
        ...figures,
        ok: true,
        los: figures.delay === null ? 'F' : qv.qvLosOf(figures.delay, figures.sat),
        win: qv.qvEvalWindow(),
      }
    );
  },

  qvRenderSpotDash(): void {
    // Until then it shows what is known so far.
    const city = qv.qvEvalCityGet();
    const entries = qv.qvCityLedger(city);
    // Hands over the whole redraw as the callback and ignores the return value, so drawing goes on
    // with partial figures. evalSpotRefreshMarkers does the opposite and stops when this call
    // returns something truthy.
    evaluating(entries, drawAgain);
    const e = qv.qvSpotEval();
    // Two kinds of empty: entries exist but none has traffic, or the city has no entries. It is
    // put on the page only when e is null.
    const none = entries.length
      ? html`<div class="empty"><b>「${city}」的路口都还没有录入流量</b><span>在单点优化页录入各车道流量并保存后，这里显示服务水平和延误。</span></div>`
      : qv.qvCityNone('spot', city);
    // Entries that the evaluation left out for want of traffic: with 12 in the city and 9 counted,
    // the foot names 3.
    const left = entries.length - (e?.cnt ?? 0);
    put(byId('evalSpotKpis'), e ? keyFigures(e) : nothing);
    put(
      byId('evalSpotLeft'),
      e
        ? html`${heading('运行状态指标')}${indicator(e.win, '平均控制延误', 's/pcu', e.delay, 1)}${indicator(e.win, '最大排队长度', 'm', e.queue, 0)}`
        : none,
    );
    put(
      byId('evalSpotRight'),
      e
        ? html`${heading('控制效益指标')}${indicator(e.win, '平均停车次数', '次', e.stops, 2)}${indicator(e.win, '平均进口流量', 'pcu/h', e.flow, 0, 'blue')}`
        : html`<p class="empty">暂无台账配时</p>`,
    );
    put(
      byId('evalSpotMapFoot'),
      e
        ? html`<span>城市：<b>${city}</b>　·　共 <b>${e.cnt}</b> 个路口纳入评价${left > 0 && `，${left} 个未录入流量`}</span><span class="tag">${e.win.label}</span>`
        : nothing,
    );
  },
};
type SpotDashOperations = typeof operations;
/**
 * Gives qv the types of these methods; the methods themselves arrive through install. Each is
 * needed: types alone would compile and then fail at run time.
 */
declare module '../../core/kit/registry.ts' {
  interface Registry extends SpotDashOperations {}
}

export function install(): void {
  define(operations);
}
