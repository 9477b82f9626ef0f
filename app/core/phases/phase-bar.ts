/**
 * The merged phase bar: the one strip in which every view shows a junction's phases over a cycle. Segments are
 * as wide as their phases are long; labels that don't fit are shrunk once the bar is on the page.
 */
import './phase-bar.css';
import { html, type Markup, nothing } from '../kit/markup.ts';
import { define, qv } from '../kit/registry.ts';
import { oncePerFrame } from '../kit/time.ts';
import { num } from '../model/numbers.ts';
import { phaseBarArrowMini } from './phase-icon.ts';
import type { AnyPhase } from './phase-key.ts';
import { phaseLabel, SPOT_BAR_COLOR } from './phase-names.ts';

interface BarPhase extends AnyPhase {
  time?: unknown;
  green?: unknown;
  yellow?: unknown;
  red?: unknown;
  /** Approaches for the junction figure. */
  arms?: readonly string[];
}

export interface BarOptions {
  /** Heights in pixels; an icon size of 0 draws none. */
  h?: number;
  arrow?: number;
  mini?: boolean;
  /** Makes the segments buttons. As a function it gives what a click on the phase of this index does. */
  clickable?: boolean | ((index: number) => Markup);
  /** Junction figures in place of the standard icons. */
  chipFig?: boolean;
  arms?: readonly string[];
  uniformColor?: string;
}

/** Height of a label. */
const LABEL = 13;
/** The label keeps clear of the yellow and red slices, but never gives up more than this share. */
const MOST_FREE = 0.42;

function slices(green: number, yellow: number, red: number, time: number): Markup {
  if (!(yellow > 0 || red > 0)) return nothing;
  const parts: [string, number][] = [
    ['green', green],
    ['yellow', yellow],
    ['red', red],
    ['rest', time - green - yellow - red],
  ];
  return html`<span class="ph-slices">${parts.map(
    ([name, weight]) => weight > 0 && html`<i class="${name}" style="flex-grow:${weight}"></i>`,
  )}</span>`;
}

function segment(phase: BarPhase, index: number, options: BarOptions, icon: Markup | undefined): Markup {
  const [time, green, yellow, red] = [phase.time, phase.green, phase.yellow, phase.red].map((v) => num(v));
  const key = phase.key || phase.k || '';
  const free = time > 0 ? Math.min(MOST_FREE, (yellow + red) / time) : 0;
  const tip = `${phase.name || phaseLabel(key)}：绿 ${green}s · 黄 ${yellow}s · 全红 ${red}s · 共 ${time}s`;
  const click = typeof options.clickable === 'function' && options.clickable(index);
  const clickable = options.clickable && html` role="button" tabindex="0"${click}`;
  return html`<div class="ph-seg" data-ph="${index}" data-phk="${key}" title="${tip}"${clickable} style="flex-grow:${time};background:${options.uniformColor || SPOT_BAR_COLOR}">${slices(green, yellow, red, time)}<span class="ph-face" style="right:${(free * 100).toFixed(2)}%">${icon}<span data-fit><i>P${index + 1} </i>${Math.round(time * 10) / 10}s</span></span></div>`;
}

const fitSoon = oncePerFrame(() => qv.qvFitPhaseText());
let followsWindow = false;

const operations = {
  renderPhaseBar(phases: readonly BarPhase[] | null | undefined, options: BarOptions = {}): Markup {
    if (!phases?.length) return nothing;
    const { h = 62, arrow = 38 } = options;
    const size = arrow && Math.max(10, Math.min(arrow, h - LABEL));
    const icon = (phase: BarPhase) => {
      if (!size) return undefined;
      const figure = options.chipFig && qv.spotPhaseChip(phase, phase.arms ?? options.arms, size);
      return figure || phaseBarArrowMini(phase, size);
    };
    qv.qvFitPhaseTextSoon();
    return html`<div class="pbv-bar${options.mini && ' mini'}" style="height:${h}px">${phases.map(
      (phase, i) => segment(phase, i, options, icon(phase)),
    )}</div>`;
  },

  /** Shrinks the labels of every segment under `root` to the room that they have, down to half their size. */
  qvFitPhaseText(root: ParentNode = document): void {
    // All widths are read before anything is written: one layout for the whole page.
    const fitted = [...root.querySelectorAll<HTMLElement>('.pbv-bar .ph-seg')].map((seg) => {
      const labels = [...seg.querySelectorAll<HTMLElement>('[data-fit]')];
      let factor = 1;
      for (const label of labels) {
        const room = label.parentElement!.clientWidth;
        if (label.offsetWidth > room + 1) factor = Math.min(factor, room / label.offsetWidth);
      }
      return { labels, scale: factor < 0.999 ? `scale(${Math.max(0.5, factor).toFixed(3)})` : '' };
    });
    for (const { labels, scale } of fitted) for (const label of labels) label.style.transform = scale;
  },

  /** One fitting of the whole page on the next display frame, however many bars ask for it. */
  qvFitPhaseTextSoon(): void {
    if (!followsWindow) addEventListener('resize', () => qv.qvFitPhaseTextSoon());
    followsWindow = true;
    fitSoon();
  },
};
type PhaseBarOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends PhaseBarOperations {}
}

export function install(): void {
  define(operations);
}
