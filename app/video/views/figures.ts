/*
 * Draws the summary of a trip as labelled figures. Without a trip each value is undefined, which
 * the text helpers turn into a dash, so the empty and the filled card share one layout.
 */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Trip } from '../drive/read-analysis.ts';
import { clockText, figureText } from '../texts.ts';

/** The key figures of a trip. */
export function tripFigures(trip: Trip | null): Markup {
  const { totalKm, elapsedSec, movingAvgKmh, tripAvgKmh, maxKmh, stopTotalSec, stopCount } =
    trip?.summary ?? {};
  // The tone applies only with a trip, so dashes stay uncoloured.
  const figure = (label: string, value: string, unit = '', below = '', tone = '') =>
    html`<div class="${trip && tone}"><span>${label}${below && html`<small>${below}</small>`}</span><b>${value}${unit && html` <small>${unit}</small>`}</b></div>`;
  // A trip without a stop count shows 0, no trip a dash.
  return html`${figure('全程里程', figureText(totalKm, 3), 'km')}
    ${figure('行程耗时', clockText(elapsedSec))}
    ${figure('行驶平均速度', figureText(movingAvgKmh, 1), 'km/h', '不含等灯', 'good')}
    ${figure('行程平均速度', figureText(tripAvgKmh, 1), 'km/h', '含等灯')}
    ${figure('最高速度', figureText(maxKmh), 'km/h')}
    ${figure('停车 / 等灯合计', clockText(stopTotalSec), '', '', 'warning')}
    ${figure('停车次数', figureText(stopCount ?? (trip ? 0 : undefined)), '次', '', 'warning')}`;
}
