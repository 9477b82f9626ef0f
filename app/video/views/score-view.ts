/*
 * Shows how a trip scores. The view passes the summary to driveScore and only formats what comes
 * back; without a trip it asks for data instead.
 */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Trip } from '../drive/read-analysis.ts';
import { driveScore } from '../drive/score.ts';

export function scoreView(trip: Trip | null): Markup {
  if (!trip) return html`<p class="empty">载入数据后给出干线运行评价</p>`;
  // The score's trip speed is renamed, as trip already names the parameter. The loss is a
  // fraction: 0.25 is shown as 25%.
  const { score, grade, trip: kmh, moving, loss, stopsPerKm, waitPerKm, advice } = driveScore(trip.summary);
  return html`<div class="va-score"><b style="background:${grade.colour}">${score}<small>分</small></b>
      <div><h3 class="section-title">干线运行评价：${grade.name}</h3><p class="hint">基于行程速度、停车频率与等灯损失</p></div></div>
    <p><b>行程速度</b> ${kmh.toFixed(1)} km/h（含等灯） · <b>行驶速度</b> ${moving.toFixed(1)} km/h（不含等灯） · <b>等灯损失</b> ${(loss * 100).toFixed(0)}% · <b>每公里停车</b> ${stopsPerKm.toFixed(1)} 次 · <b>每公里等灯</b> ${waitPerKm.toFixed(0)} 秒</p>
    ${advice.map((text) => html`<p>· ${text}</p>`)}
    <p class="hint">说明：停车段由连续低速自动识别，可能包含拥堵、右转让行与红灯等待；只有结合原始录像画面核对后才能认定为「该路口等红灯」。本评价为辅助参考，不改变任何配时方案，也不写入云端。</p>`;
}
