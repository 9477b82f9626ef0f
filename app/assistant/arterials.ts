/** Arterials in figures: evaluated in the page, never by a model. */
import { countJunctions } from '../archive/sync/same-junction.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { attempt, define, qv } from '../core/kit/registry.ts';
import { junctionName } from '../core/model/junction-list.ts';
import type { CoordMode, Line } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';
import { qvLineSolution } from '../core/work/line-solution.ts';
import { state } from '../core/work/state.ts';
import { hoursOfPlans, waveText } from '../live/timing/wave.ts';
import { type MonitorPlan, type PlanBand, planOfLine, widthText } from '../monitor/network/data.ts';
import { aiAddMsg, muted } from './panel.ts';

const EVALUATION = /评价|评估|汇总|列出|所有|每条|各条|全部|怎么样|质量|带宽占比/;
/** Reports, and questions about one line of a list, are the model's. */
const OTHERS = /报告|report|第\s*\d+\s*条/;

export function aiIsLineEvalAsk(question: string): boolean {
  return question.includes('干线') && EVALUATION.test(question) && !OTHERS.test(question);
}

const kilometres = ({ intersections }: Line): string =>
  (intersections.reduce((sum, { distance }) => sum + num(distance, 0), 0) / 1000).toFixed(2);

/** A band that ends on the way has no width. */
const metText = (met: number, band: PlanBand): string => widthText({ ...band, bandwidth: met }, 1);

/** One arterial in the figures that colour its corridor on the map. */
function block(line: Line, plan: MonitorPlan | undefined, i: number): Markup {
  const title = html`<b>${i + 1}. ${line.name || `干线${i + 1}`}</b>`;
  const failure = plan ? !qvLineSolution(line) && '绿波方案计算失败，请检查相位配置' : '方案计算异常';
  if (!plan || failure) return html`<section class="ai-line">${title} — 计算失败：${failure}</section>`;
  const { level, text, pct, outBand, inBand, band, coordMin } = qv.qvBandGrade(plan);
  const s = (seconds: number) => `${seconds.toFixed(1)}s`;
  return html`<section class="ai-line">${title} <span class="tag grade-${level}">${text}</span>
    <p>方向：${qv.qvDirText(plan.direction as CoordMode)} · 周期：${Math.round(plan.cycleTime)}s · 里程：${kilometres(line)}km</p>
    <p>正向带宽：${metText(outBand, plan.outBand)} · 反向带宽：${metText(inBand, plan.inBand)} · 带宽占比：<b>${pct.toFixed(1)}%</b>（${s(band)} ÷ 最小协调相位 ${s(coordMin)}）</p>${waveText(line)}</section>`;
}

/** Those that are placed as a whole. One that can't be evaluated doesn't hold up the others. */
function blocksOf(lines: readonly Line[]): Markup[] {
  return lines
    .map((line) => ({ line, plan: attempt('monitorPlanOf', line) }))
    .filter(({ plan }) => plan !== null)
    .map(({ line, plan }, i) => block(line, plan ?? undefined, i));
}

/** One arterial for the model: its green wave, and when each junction's cycle begins. */
export function arterialBlock(line: Line): string {
  const plan = planOfLine(line);
  const solution = qvLineSolution(line);
  const { intersections } = line;
  const head = `干线：${line.name}；路口数：${intersections.length}；里程：${kilometres(line)} km；设计速度：上行 ${plan.upSpeed} km/h、下行 ${plan.downSpeed} km/h`;
  if (!solution) return `${head}\n绿波方案：尚无（路口不足 2 个或相位未配置）`;
  const { text, pct, outBand, inBand } = qv.qvBandGrade(plan);
  const begins = intersections.map(
    (it, i) => `${junctionName(it, i)} ${Math.round(solution.rows[i].offsetShown)} s`,
  );
  const { text: ended, rests } = qv.qvWaveNow(line);
  return [
    head,
    `协调方向：${qv.qvDirText(plan.direction as CoordMode)}；公共周期：${Math.round(plan.cycleTime)} s`,
    `绿波带宽：上行 ${metText(outBand, plan.outBand)}、下行 ${metText(inBand, plan.inBand)}；带宽占比 ${pct.toFixed(1)}%（${text}）`,
    `相位差：${begins.join('、')}`,
    ...[hoursOfPlans(line), ended, rests].filter(Boolean),
  ].join('\n');
}

/** Some arterials, or the reason why there are no figures of any. */
export function evaluated(lines: readonly Line[]): Markup {
  const blocks = blocksOf(lines);
  return blocks.length
    ? html`<b>干线绿波评价（前端按真实方案计算）</b><br>${muted('带宽占比 = 较不利方向绿波带宽 ÷ 沿线最小协调相位；与监控页统计卡同源。')}
      ${blocks}${muted('评级：≥80% 优秀 · 50–80% 良好 · 20–50% 一般 · 10–20% 较差 · <10% 差。')}`
    : html`当前没有可评价的干线（需≥2个路口且坐标完整），请先在「干线优化」创建并绘制线路。`;
}

const operations = {
  /** Every arterial that is placed as a whole, whatever the question names. */
  qvRealLineEval(): void {
    aiAddMsg('ai', evaluated(state.lines));
  },

  /** The arterials that the map shows. */
  generateMonitorReport(): void {
    const plans = qv.monitorLinePlans();
    qv.addMonitorAiMessage(
      'ai',
      plans.length
        ? html`<b>路网监控综合报告</b><br>共 ${plans.length} 条线路，${countJunctions(plans)} 个路口（数据与干线配置实时联动）。
          ${blocksOf(qv.qvCityLines())}`
        : html`当前没有可监控的干线（需至少 2 个路口），请在「干线优化」中创建并绘制线路后再生成报告。`,
    );
  },
};
type ArterialOperations = typeof operations;
declare module '../core/kit/registry.ts' {
  interface Registry extends ArterialOperations {}
}

export function install(): void {
  define(operations);
}
