/**
 * Charts and figures of the evaluation pages. Texts are of the page and keep their size; only the plot is stretched to
 * the room that its column has.
 */
import { fix } from '../arterial/diagram/diagram-text.ts';
import { html, type Markup, put } from '../core/kit/markup.ts';
import { changeOf } from './compare/comparison.ts';

export interface ChartSeries {
  name: string;
  color: 'blue' | 'amber' | 'orange';
  vals: number[];
}

interface ChartRequest {
  title: string;
  unit: string;
  /** Hours. */
  xs: number[];
  xlabels: string[];
  series: ChartSeries[];
  /** Of the values that the curves themselves are named with. */
  decimals?: number;
}

/** Room above the highest and below the lowest value. */
const MARGIN = 0.12;
const GRID = [0, 1 / 3, 2 / 3, 1];
const MOST_LABELS = 6;

/** As many decimals as keep the labels apart. */
function axisLabels(
  values: readonly number[],
  least = Math.abs(values[values.length - 1]) >= 100 ? 0 : 1,
): string[] {
  for (let digits = least; digits < 4; digits++) {
    const texts = values.map((value) => value.toFixed(digits));
    if (new Set(texts).size === texts.length) return texts;
  }
  return values.map((value) => value.toFixed(4));
}

/** The first, every k-th and the last; a column has room for three, wider charts for all. */
function timeLabels(xs: readonly number[], labels: readonly string[]): Markup | false {
  const last = labels.length - 1;
  if (labels.length !== xs.length || last < 1) return false;
  const step = Math.max(1, Math.ceil(labels.length / MOST_LABELS));
  const shown = labels.map((_, i) => i).filter((i) => i % step === 0 || i === last);
  const middle = shown[Math.floor((shown.length - 1) / 2)];
  const share = (i: number) => fix(((xs[i] - xs[0]) / (xs[last] - xs[0])) * 100);
  return html`<div class="chart-times">${shown.map(
    (i) =>
      html`<span${i !== 0 && i !== last && i !== middle && html` class="more"`} style="left:${share(i)}%">${labels[i]}</span>`,
  )}</div>`;
}

export function chartSVG({ title, unit, xs, xlabels, series, decimals }: ChartRequest): Markup {
  const values = series.flatMap(({ vals }) => vals.filter(Number.isFinite));
  if (!values.length) return html`<p class="hint">暂无数据</p>`;
  const lowest = Math.min(...values);
  const highest = Math.max(...values);
  const span = highest === lowest ? 1 : highest - lowest;
  // No share is below nothing or above all.
  const bottom = lowest < 0 ? lowest - MARGIN * span : Math.max(0, lowest - MARGIN * span);
  // A level line lies just above the bottom.
  const top = (highest === lowest ? highest + span : highest) + MARGIN * span;
  const range = (unit === '%' && highest <= 100 ? Math.min(100, top) : top) - bottom;
  const y = (value: number) => fix(100 - ((value - bottom) / range) * 100);
  const x = (i: number) => fix(((xs[i] - xs[0]) / (xs[xs.length - 1] - xs[0] || 1)) * 100);
  const grid = GRID.map((share) => bottom + share * range);
  const levels = series.map(({ vals }) => vals[vals.length - 1]);
  const levelTexts = axisLabels([...new Set(levels)], decimals);
  const levelText = (value: number) => levelTexts[[...new Set(levels)].indexOf(value)];

  const lines = series.map(({ color, vals }) => {
    const points = vals.map((value, i) => `${x(i)} ${y(value)}`);
    return html`<path class="${color}" d="M${points.join('L')}"/><path class="${color} dots" d="${points.map((p) => `M${p}h0`).join('')}"/>`;
  });
  // Where two curves lie on each other, one is named at each end.
  const names = series.map(
    ({ name, color }, k) =>
      html`<b class="${color}${k > 0 && levels[k] === levels[0] && ' twin'}" style="top:${y(levels[k])}%">${name}</b>`,
  );
  const texts = axisLabels(grid);
  const isWide = [...texts, ...levelTexts].some((text) => text.length > 5);
  return html`<div class="chart${isWide && ' wide'}" role="img" aria-label="${title}${unit && `（${unit}）`}：${series
    .map(({ name }, k) => `${name} ${levelText(levels[k])}`)
    .join('，')}">
    <div class="chart-plot"><svg viewBox="0 0 100 100" preserveAspectRatio="none" aria-hidden="true"><path class="grid" d="${grid.map((value) => `M0 ${y(value)}H100`).join('')}"/>${lines}</svg>${texts.map(
      (text, k) => html`<span class="axis" style="top:${y(grid[k])}%">${text}</span>`,
    )}${[...new Set(levels)].map((value) => html`<span class="level" style="top:${y(value)}%">${levelText(value)}</span>`)}${names}</div>${timeLabels(xs, xlabels)}</div>`;
}

export function kpiCard(
  label: string,
  value: string | number,
  unit = '',
  sub = '',
  state?: 'ok' | 'warn' | 'bad',
): Markup {
  return html`<div><span>${label}</span><b${state && html` class="text-${state}"`}>${value}${unit && html` <small>${unit}</small>`}</b>${sub && html`<em>${sub}</em>`}</div>`;
}

interface MetricBlock {
  name: string;
  value: number;
  baseline?: number | null;
  unit?: string;
  decimals?: number;
  better: 'high' | 'low';
  /** Beside the name, where there is no baseline. */
  note?: string;
  /** The two values don't measure the same. */
  apart?: boolean;
}

function changeChip(value: number, baseline: number, better: 'high' | 'low'): Markup {
  const { text, tone } = changeOf(baseline, value, better);
  if (tone === 'none') return html`<span class="tag">${text}</span>`;
  return html`<span class="tag ${tone}">${text[0]} ${text.slice(1).trim()}</span>`;
}

/** One indicator: its value, the change against the baseline, and its curve. */
export function metricBlock(
  { name, value, baseline, unit = '', decimals = 1, better, note, apart }: MetricBlock,
  chart: Markup,
): Markup {
  const compared = typeof baseline === 'number' && Number.isFinite(baseline);
  const text = (n: number) => (Number.isFinite(n) ? n : 0).toFixed(decimals);
  // Against a baseline that is shown as 0, the value is new.
  return html`<section class="metric"><header><b>${text(value)}<small>${unit}</small></b>${
    compared && !apart && changeChip(value, Number(text(baseline)) && baseline, better)
  }</header>
    <p>${name}<i>　</i><span>${compared ? `基准 ${text(baseline)}${unit}` : note}</span></p>${chart}</section>`;
}

/** A line of facts that may be cut at its end, whole in its tooltip. */
export function qvMapSum(el: HTMLElement | null, markup: Markup, title?: string): void {
  if (!el) return;
  put(el, markup);
  el.title = (title ?? el.textContent ?? '').replace(/\s+/g, ' ').trim();
}
