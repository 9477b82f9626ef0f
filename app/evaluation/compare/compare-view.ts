/** What every comparison of two plans shows: the figures with their changes, and the plans beside each other. */
import './compare.css';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { Line } from '../../core/model/line.ts';
import type { ComparedRow } from '../../live/cars/baseline.ts';
import { longestGreen } from '../../live/cars/trip.ts';
import { type DrawingSize, qvBaDiagram } from '../../live/diagram/comparison-diagram.ts';
import {
  type ComparedFigure,
  type ComparedSide,
  departureText,
  sharedSpan,
  shownChange,
  shownValue,
} from './comparison.ts';

export function changeTiles(figures: readonly ComparedFigure[]): Markup {
  return html`<div class="figures change-tiles">${figures.map((figure) => {
    const { label, unit } = figure;
    const [a, b] = [figure.before, figure.after].map((value) => shownValue(figure, value));
    const { text, tone } = shownChange(figure);
    return html`<div><span>${label}</span><p><b><i class="before">${a}</i> → <i class="after">${b}</i> <small>${b !== figure.none && unit}</small></b><em class="${tone}">${text}</em></p></div>`;
  })}</div>`;
}

interface PlanPane {
  side: 'before' | 'after';
  /** Names its drawing: dialogs stay in the page when they are closed. */
  tag: string;
  title: Markup;
  /** How cars fare under it. */
  fate?: string;
  buttons: Markup;
  legend: string;
  shown: ComparedSide;
  /** The plan whose green bands are drawn; else its own. */
  bands?: ComparedSide;
}

/** As wide as half a dialog, or the whole, where its texts can be read. */
const SIZE: Record<'half' | 'whole', DrawingSize> = { half: [490, 224], whole: [1000, 260] };
/** Half a dialog has room for the names of so many junctions. */
const BESIDE = 10;

/** On one axis of time. */
export function planPanes(line: Line, panes: readonly PlanPane[]): Markup {
  const TOT = sharedSpan(...panes.map(({ shown }) => shown));
  const isLong = line.intersections.length > BESIDE;
  const size = SIZE[isLong ? 'whole' : 'half'];
  const diagram = ({ tag, shown: { plan, runs }, bands }: PlanPane) =>
    qvBaDiagram(line, plan, runs, { TOT, showBand: true, bandSol: bands?.plan, tag, size });
  return html`<div class="plan-panes${isLong && ' long'}">${panes.map((pane) => {
    const { side, title, fate, buttons } = pane;
    const legend = `${departureText(pane.shown)} · ${pane.legend}`;
    return html`<section><h4 class="section-title"><i class="swatch ${side}"></i>${title}</h4>${fate && html`<p class="hint">${fate}</p>`}<div class="pane-ops">${buttons}<span class="hint">${legend}</span></div>${diagram(pane)}</section>`;
  })}</div>`;
}

interface ComparedTiming {
  name: string;
  /** Cycle, offset and coordinated green, s. */
  before: readonly number[];
  after: readonly number[];
}

export function timingTable(head: readonly string[], rows: readonly ComparedTiming[]): Markup {
  const values = (list: readonly number[], side: string) =>
    list.map((value) => html`<td class="num ${side}">${Math.round(value)}s</td>`);
  return html`<table class="table"><thead><tr><th>#</th><th>路口</th>${head.map((text) => html`<th class="num">${text}</th>`)}</tr></thead><tbody>${rows.map(
    ({ name, before, after }, i) =>
      html`<tr><td>${i + 1}</td><td class="name">${name}</td>${values(before, 'before')}${values(after, 'after')}</tr>`,
  )}</tbody></table>`;
}

/** What a plan has a junction do, whatever that runs instead: cycle, offset as shown, green of the up direction. */
export function timingOf(met: ComparedRow, C: number): number[] {
  const row = (met.planned as ComparedRow | undefined) ?? met;
  return [row.C ?? C, row.offsetShown, longestGreen(row, 'up')];
}
