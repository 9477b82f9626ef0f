/**
 * Speed over time, with the stops behind it. The drawing is stretched to the card; its texts stand over it, so that
 * they keep their shape.
 */
import { html, type Markup } from '../../core/kit/markup.ts';
import { clamp } from '../../core/model/numbers.ts';
import type { Trip } from '../drive/read-analysis.ts';
import { clockText } from '../texts.ts';

/**
 * Units of the viewBox, not pixels: the drawing is stretched from 900 by 180 to whatever size the
 * card has.
 */
const [WIDTH, HEIGHT] = [900, 180];
const PLOT = { left: 42, right: WIDTH - 12, top: 12, bottom: HEIGHT - 26 };
const TOP_KMH = 80;
const MOST_POINTS = 240;

/**
 * Speed 0 lies at 154, 40 at 83, and 80 or more at 12, the top edge. A missing speed counts as 0.
 */
const y = (kmh = 0): number => PLOT.bottom - (clamp(kmh, 0, TOP_KMH) / TOP_KMH) * (PLOT.bottom - PLOT.top);

/** Every n-th point and the last one. */
function thinned<T>(points: readonly T[]): T[] {
  // Up to 240 points all stay. With 1000 the step is 5, which keeps 200 and adds the last, so the
  // line still reaches the end of the trip.
  const step = Math.max(1, Math.ceil(points.length / MOST_POINTS));
  return points.filter((_, i) => i % step === 0 || i === points.length - 1);
}

export function speedChart(trip: Trip | null): Markup {
  if (!trip?.points.length) return html`<p class="empty">载入 analysis.json 后显示速度曲线</p>`;
  const { points, stops, summary } = trip;
  // A zero or missing duration falls back to the time of the last point, then to 1, so that x
  // never divides by 0.
  const duration = Math.max(1, summary.elapsedSec || points[points.length - 1].t || 1);
  const x = (t = 0) => PLOT.left + (t / duration) * (PLOT.right - PLOT.left);
  // Percentages make the texts follow the stretched drawing: a left of 42 becomes 4.67%.
  const place = (left: number, top: number) => `left:${(left / WIDTH) * 100}%;top:${(top / HEIGHT) * 100}%`;
  const speeds = [0, 20, 40, 60, 80];
  const times = [0, 0.25, 0.5, 0.75, 1].map((part) => part * duration);
  // Whole minutes would tell a short trip's quarters wrong, or alike.
  const timeText = (t: number) => (duration < 600 ? clockText(t) : `${Math.round(t / 60)}min`);
  const height = PLOT.bottom - PLOT.top;
  const line = thinned(points).map(({ t, kmh }) => `${x(t).toFixed(1)},${y(kmh).toFixed(1)}`);
  // Stops are drawn before the line, which stays on top. A width of at least 2 keeps short ones
  // visible: 5 seconds of an hour would be 1.2 units wide. It also prevents a negative width when
  // the end is missing.
  return html`<div class="va-plot">
    <svg viewBox="0 0 ${WIDTH} ${HEIGHT}" preserveAspectRatio="none" role="img" aria-label="速度曲线">
      ${speeds.map((v) => html`<path class="grid" d="M${PLOT.left} ${y(v)}H${PLOT.right}"/>`)}
      ${stops.map(({ startSec, endSec }) => html`<rect x="${x(startSec)}" y="${PLOT.top}" width="${Math.max(2, x(endSec) - x(startSec))}" height="${height}"/>`)}
      ${stops.map(({ startSec }) => html`<path class="stop" d="M${x(startSec)} ${PLOT.top}v${height}"/>`)}
      <polyline points="${line.join(' ')}"/>
    </svg>
    ${speeds.map((v) => html`<i class="speed" style="${place(PLOT.left, y(v))}">${v}</i>`)}
    ${times.map((t) => html`<i class="time" style="${place(x(t), HEIGHT - 7)}">${timeText(t)}</i>`)}
  </div>`;
}
