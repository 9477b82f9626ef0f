/** Figures before and after, as bars: each pair by its own greatest value. For print. */
import { html, type Markup } from '../../core/kit/markup.ts';
import type { BarGroup } from './line-report.ts';

const W = 1100;
const H = 470;
/**
 * The top holds the title, the legend down to 57 and the figure above a full bar, whose baseline
 * is at 92 - 7 = 85.
 */
const ROOM = { left: 64, right: 24, top: 92, bottom: 84 };
const BEFORE = { bar: '#e6a23c', text: '#a8650f' };
const AFTER = { bar: '#2f7fd1', text: '#1d4f8f' };
const NOTE =
  '注：柱高按各指标自身最大值归一化（仅比较同一指标优化前后相对高低），具体数值见上方标注与对比表。';

export function qvReportBarChartSVG(groups: readonly BarGroup[]): Markup {
  // Each group gets an equal slice: four groups get (1100 - 64 - 24) / 4 = 253 each, with bars
  // about 86 wide. Without groups the divisor is 1.
  const slice = (W - ROOM.left - ROOM.right) / Math.max(1, groups.length);
  const foot = H - ROOM.bottom;
  const width = 0.34 * slice;
  const legend = (x: number, color: string, text: string) =>
    html`<rect x="${x}" y="43" width="16" height="14" fill="${color}"/><text x="${x + 22}" y="56" font-size="17" fill="#333">${text}</text>`;
  const bars = groups.map(({ label, before, after, digits = 0 }, i) => {
    const middle = ROOM.left + (i + 0.5) * slice;
    // The tiny floor keeps the division below from dividing by zero when neither value is
    // positive.
    const most = Math.max(before, after, 1e-9);
    const bar = (value: number, x: number, { bar: fill, text }: typeof BEFORE) => {
      // The greater value of a pair fills the whole height, 386 - 92 = 294; with 30 before and 45
      // after, the bars are 196 and 294 high. Zero or less gets neither bar nor figure.
      const height = (Math.max(0, value) / most) * (foot - ROOM.top);
      return (
        value > 0 &&
        html`<rect x="${x.toFixed(1)}" y="${(foot - height).toFixed(1)}" width="${width.toFixed(1)}" height="${height.toFixed(1)}" fill="${fill}"/><text x="${(x + width / 2).toFixed(1)}" y="${(foot - height - 7).toFixed(1)}" font-size="17" font-weight="600" fill="${text}" text-anchor="middle">${value.toFixed(digits)}</text>`
      );
    };
    // The bars start 2 units to either side of the middle, which leaves a gap of 4.
    return html`${bar(before, middle - 2 - width, BEFORE)}${bar(after, middle + 2, AFTER)}<text x="${middle.toFixed(1)}" y="${foot + 24}" font-size="17" fill="#333" text-anchor="middle">${label}</text>`;
  });
  return html`<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${W} ${H}" width="${W}" height="${H}"><rect width="${W}" height="${H}" fill="#fff"/><text x="${W / 2}" y="28" font-size="22" font-weight="700" fill="#1F4E79" text-anchor="middle">优化前后关键指标对比</text>${legend(W / 2 - 110, BEFORE.bar, '优化前')}${legend(W / 2 + 24, AFTER.bar, '优化后')}<path d="M${ROOM.left} ${foot}H${W - ROOM.right}" stroke="#888"/>${bars}<text x="${ROOM.left}" y="${H - 16}" font-size="15" fill="#666">${NOTE}</text></svg>`;
}
