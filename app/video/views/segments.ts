/*
 * Lists the stretches between stops, with two bars per row that compare moving speed and trip
 * speed on one scale.
 */
import { html, type Markup } from '../../core/kit/markup.ts';
import { clamp } from '../../core/model/numbers.ts';
import type { Trip } from '../drive/read-analysis.ts';
import { clockText, figureText } from '../texts.ts';

/** This speed fills a comparison bar. */
const FULL_KMH = 80;

/**
 * A speed of 40 gives 50.0%, and 80 or more fills the bar. A missing one gives an empty bar.
 */
const bar = (kmh = 0): string => `width:${clamp((kmh / FULL_KMH) * 100, 0, 100).toFixed(1)}%`;

export function segmentTable(trip: Trip | null): Markup {
  // Tells three empty cases apart: no trip, a trip with distance but no segment rows, and one with
  // no distance at all.
  if (!trip?.segments.length)
    return html`<p class="empty">${!trip ? '载入 analysis.json 后显示区间段速度' : trip.summary.totalKm ? '数据中没有区间段明细' : '全程没有行驶的区间段'}</p>`;
  // 0 stands for the beginning of the trip; behind the last stop the trip ends.
  const from = (stop: number | undefined) => (stop === 0 ? '起点' : `停车 ${figureText(stop)}`);
  // With three stops, 3 reads as that stop, while 4, 0 or a missing number reads as the end of the
  // trip.
  const to = (stop = 0) => (stop === 0 || stop > trip.stops.length ? '终点' : `停车 ${stop}`);
  const speed = (kmh: number | undefined) => html`${figureText(kmh, 1)} km/h`;
  return html`<table class="table dense va-segments">
    <thead><tr><th>段</th><th>区间</th><th class="num">里程(km)</th><th class="num">行驶时间</th><th class="num">行驶速度<br>只计行驶</th><th class="num">行程时间</th><th class="num">行程速度<br>不含停车</th><th>对比</th></tr></thead>
    <tbody>${trip.segments.map(
      ({ idx, fromStop, toStop, km, movingSec, movingAvgKmh, tripSec, tripAvgKmh }) =>
        html`<tr><td>${idx}</td><td>${from(fromStop)} → ${to(toStop)}</td><td class="num">${figureText(km, 3)}</td><td class="num">${clockText(movingSec)}</td><td class="num moving">${speed(movingAvgKmh)}</td><td class="num">${clockText(tripSec)}</td><td class="num trip">${speed(tripAvgKmh)}</td><td><div class="va-bars"><i style="${bar(movingAvgKmh)}"></i><i style="${bar(tripAvgKmh)}"></i></div></td></tr>`,
    )}</tbody>
  </table>`;
}
