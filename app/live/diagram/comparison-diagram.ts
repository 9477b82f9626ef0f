/** A plan's time-space diagram for comparisons: several of them can share one time axis. */

import { textWidth } from '../../arterial/diagram/diagram-text.ts';
import { chainage } from '../../core/engine/index.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { junctionName } from '../../core/model/junction-list.ts';
import type { Line } from '../../core/model/line.ts';
import type { ComparedPlan, PlanRuns } from '../cars/baseline.ts';
import type { CarPlan } from '../cars/trip.ts';
import {
  type CarDiagram,
  type CarDiagramStyle,
  carDiagram,
  carWay,
  clipArea,
  greenBands,
  isTight,
  junctionTexts,
  lampBars,
  ON_PAGE,
  type Room,
  timeGrid,
} from './car-diagram.ts';

const ROOM: Room = { width: 1140, left: 68, right: 34, top: 30, plotHeight: 430, bottom: 78 };
const SMALL = { left: 58, right: 20, top: 8, bottom: 76 };
/** Width of a drawing and height of its plot. */
export type DrawingSize = readonly [width: number, plotHeight: number];
/** Also for what is laid over the diagram. */
export const roomOf = (size?: DrawingSize): Room =>
  size ? { ...SMALL, width: size[0], plotHeight: size[1] } : ROOM;
const NEAR = [-1, 0, 1];
const STEPS = [10, 20, 30, 60, 120, 300, 600, 1200];

interface ComparisonOptions {
  /** Seconds shown. */
  TOT?: number;
  showBand?: boolean;
  /** The plan whose bands are drawn; else the diagram's own. */
  bandSol?: Pick<CarPlan, 'bandUp' | 'bandDown'>;
  /** Tells apart the diagrams of one document. */
  tag?: string;
  /** About as large as it is shown, its texts can be read. */
  size?: DrawingSize;
  /** Pictures for other programs need `ON_PAPER`: they don't know the page's theme. */
  style?: CarDiagramStyle;
}

/** Seconds between two lines, far enough apart for their labels. */
function gridStep({ span, plotHeight, style }: CarDiagram): number {
  const least = span <= 150 ? 10 : span <= 300 ? 20 : span <= 600 ? 30 : 60;
  const room = (seconds: number) => (seconds / span) * plotHeight;
  return STEPS.find((step) => step >= least && room(step) >= 1.5 * style.textSize) ?? span;
}

/** Where the texts have little room, their units stand once, at the left. */
function texts(d: CarDiagram, plan: ComparedPlan, line: Line, cum: readonly number[]): Markup {
  const { nameSize, textSize, faint } = d.style;
  const first = nameSize + 8;
  const lines = [0, 1, 2, 3].map((k) => first + k * (textSize + 3.5));
  const names = plan.rows.map((row, i) => junctionName(row.it ?? line.intersections[i], i));
  const facts = plan.rows.map((row, i) => ({
    metres: i ? Math.round(cum[i] - cum[i - 1]) : 0,
    C: Math.round((plan.base && row.C) || plan.C),
    offset: Math.round(row.offsetShown),
  }));
  if (!isTight(d)) {
    const all = facts.map(({ metres, C }, i) => ({
      name: names[i],
      more: [i ? `${metres}m` : '起点', `周期 ${C}s`],
    }));
    return junctionTexts(d, all, lines, 9);
  }
  const all = facts.map(({ metres, C, offset }, i) => ({
    name: names[i],
    more: [i ? String(metres) : '起点', String(C), String(offset)],
  }));
  const foot = d.top + d.plotHeight;
  const heads = ['间距m', '周期s', '相位差s'];
  const from = Math.max(...heads.map((text) => textWidth(text, textSize))) + 4;
  return html`${junctionTexts(d, all, lines, 9, from)}<g font-size="${textSize}" fill="${faint}">${heads.map((text, k) => html`<text y="${foot + lines[k + 1]}">${text}</text>`)}</g>`;
}

export function qvBaDiagram(
  line: Line,
  plan: ComparedPlan,
  runs: Partial<PlanRuns>,
  options: ComparisonOptions = {},
): Markup {
  const { showBand, bandSol = plan, tag: id = 'x', style = ON_PAGE, size } = options;
  const span = options.TOT ?? Math.max(2 * plan.C, 120);
  const cum = runs.cum ?? chainage(line);
  const d = carDiagram(roomOf(size), plan, cum, span, style, `baClip${id}`);
  const strong = Math.max(30, Math.round(span / 8));
  const tag = { aside: 2.5 * style.textSize, height: style.textSize + 5 };
  const isReference = bandSol !== plan;
  return html`<svg class="qv-ba-svg" viewBox="0 0 ${d.width} ${d.height}" width="100%" preserveAspectRatio="xMidYMid meet" style="display:block"><rect width="${d.width}" height="${d.height}" fill="${style.ground}"/>${clipArea(d)}${timeGrid(d, gridStep(d), (t) => t % strong === 0)}${texts(d, plan, line, cum)}${lampBars(d)}${
    showBand &&
    html`<g${isReference && html` opacity=".55"`}>${greenBands(d, bandSol, { whole: NEAR, pairs: NEAR })}</g>`
  }${carWay(d, runs.up, tag)}${carWay(d, runs.dn, tag)}</svg>`;
}
