/** A plan's time-space diagram for comparisons: several of them can share one time axis. */
import { chainage } from '../core/engine/index.ts';
import { html, type Markup } from '../core/kit/markup.ts';
import { junctionName } from '../core/model/junction-list.ts';
import type { Line } from '../core/model/line.ts';
import type { ComparedPlan, PlanRuns } from './baseline.ts';
import {
  type CarDiagramStyle,
  carDiagram,
  carWay,
  clipArea,
  greenBands,
  isTight,
  junctionTexts,
  lampBars,
  ON_PAGE,
  timeGrid,
} from './car-diagram.ts';
import type { CarPlan } from './trip.ts';

const ROOM = { width: 1140, left: 68, right: 34, top: 30, plotHeight: 430, bottom: 78 };
const TAG = { aside: 28, height: 15 };
const NEAR = [-1, 0, 1];

export interface ComparisonOptions {
  /** Seconds shown. */
  TOT?: number;
  showBand?: boolean;
  /** The plan whose bands are drawn; else the diagram's own. */
  bandSol?: Pick<CarPlan, 'bandUp' | 'bandDown'>;
  /** Tells apart the diagrams of one document. */
  tag?: string;
  /** Width of the drawing and height of its plot: about as large as it is shown, its texts can be read. */
  size?: [width: number, plotHeight: number];
  /** Pictures for other programs need `ON_PAPER`: they don't know the page's theme. */
  style?: CarDiagramStyle;
}

const gridStep = (span: number): number => (span <= 150 ? 10 : span <= 300 ? 20 : span <= 600 ? 30 : 60);

export function qvBaDiagram(
  line: Line,
  plan: ComparedPlan,
  runs: Partial<PlanRuns>,
  options: ComparisonOptions = {},
): Markup {
  const { showBand, bandSol = plan, tag = 'x', style = ON_PAGE } = options;
  const [width, plotHeight] = options.size ?? [ROOM.width, ROOM.plotHeight];
  const span = options.TOT ?? Math.max(2 * plan.C, 120);
  const cum = runs.cum ?? chainage(line);
  const d = carDiagram({ ...ROOM, width, plotHeight }, plan, cum, span, style, `baClip${tag}`);
  const strong = Math.max(30, Math.round(span / 8));
  const tight = isTight(d);
  const texts = plan.rows.map((row, i) => {
    const metres = Math.round(cum[i] - (cum[i - 1] ?? 0));
    const C = Math.round((plan.base && row.C) || plan.C);
    const more = [i ? `${metres}${tight ? '' : 'm'}` : '起点', tight ? String(C) : `周期 ${C}s`];
    return { name: junctionName(row.it ?? line.intersections[i], i), more };
  });
  // What the bare figures are stands once, at their left.
  const foot = d.top + d.plotHeight;
  const heads =
    tight &&
    html`<g font-size="10.5" fill="${style.faint}"><text y="${foot + 33}">间距m</text><text y="${foot + 47}">周期s</text></g>`;
  return html`<svg class="qv-ba-svg" viewBox="0 0 ${d.width} ${d.height}" width="100%" preserveAspectRatio="xMidYMid meet" style="display:block"><rect width="${d.width}" height="${d.height}" fill="${style.ground}"/>${clipArea(d)}${timeGrid(d, gridStep(span), (t) => t % strong === 0)}${junctionTexts(d, texts, [18, 33, 47], 9)}${heads}${lampBars(d)}${
    showBand && greenBands(d, bandSol, { whole: NEAR, pairs: NEAR })
  }${carWay(d, runs.up, TAG)}${carWay(d, runs.dn, TAG)}</svg>`;
}
