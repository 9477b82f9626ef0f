/** The arrow and the figure of each lane: the parts of the channelisation drawing that a click edits. */

import { defaultSatFlow, laneRatio, laneSatFlow, spotLaneName } from '../../core/junction/design.ts';
import { flowColour, spotSatColor } from '../../core/junction/lane-colours.ts';
import { inkOn } from '../../core/kit/colours.ts';
import { on } from '../../core/kit/events.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { num } from '../../core/model/numbers.ts';
import type { SpotLane } from '../../core/model/spot.ts';
import {
  type Approach,
  control,
  type Drawing,
  isControl,
  LANE,
  laneEdge,
  laneMiddle,
  type SpotLaneMark,
} from './approach.ts';
import { pointAt, short } from './kerbs.ts';
import { spotArrowIcon } from './lane-glyphs.ts';
import { type DiagramPalette, inked, qvDimRgb } from './palette.ts';

const ARROW_Y = 80;
const FIGURE_Y = 49;
/** Some arrows are wider than a lane or lie beside their shaft: their extent across the lane. */
const EXTENT: Record<string, [from: number, to: number]> = {
  left: [-16, 6],
  right: [-6, 14],
  leftU: [-14, 6],
  sl: [-16, 8],
  sr: [-8, 16],
  lr: [-16, 16],
  usturn: [-12, 8],
};
/** The clickable band of a variable lane. */
const BAND = { top: 56, height: 67 };

/** Figures stay upright however their approach is turned. */
const upright = (angle: number, x: number, y: number): string => `rotate(${-angle} ${x} ${y})`;

/** Where lanes lie side by side, a figure is as wide as its lane, else as the room between arrow and add-lane button. */
function figureText(text: string, x: number, angle: number, colour: string, palette: DiagramPalette): Markup {
  const beside = Math.abs(Math.cos((angle * Math.PI) / 180)) > 0.5;
  const y = beside ? FIGURE_Y : FIGURE_Y + 2;
  const width = beside ? LANE - 3 : 25;
  const squeezed = text.length > 2 && html` textLength="${width}" lengthAdjust="spacingAndGlyphs"`;
  return html`<text x="${x}" y="${y}" dy=".36em" transform="${upright(angle, x, y)}"${squeezed} fill="${inked(colour, palette)}" stroke="${palette.labelHalo}" stroke-width="3" paint-order="stroke">${text}</text>`;
}

function markFigure(mark: SpotLaneMark, x: number, angle: number, palette: DiagramPalette): Markup {
  const { txt = '', col = palette.label, badge, tip } = mark;
  return html`${tip && html`<title>${tip}</title>`}${
    badge
      ? html`<circle cx="${x}" cy="${FIGURE_Y}" r="9.6" fill="${col}" stroke="${palette.labelHalo}" stroke-width="1.2"/><text x="${x}" y="${FIGURE_Y}" dy=".36em" transform="${upright(angle, x, FIGURE_Y)}" fill="${inkOn(col)}">${txt}</text>`
      : figureText(txt, x, angle, col, palette)
  }`;
}

/** Puts an arrow into its lane, pointing to the junction; a wide one is made to fit between the lines. */
function arrowPlace(type: string, x: number): string {
  const [from, to] = EXTENT[type] ?? [-4, 4];
  const scale = Math.min(1.15, 21.5 / (to - from));
  const aside = Math.max(0, -from * scale - LANE / 2) - Math.max(0, to * scale - LANE / 2);
  return `translate(${short(x - aside)} ${ARROW_Y}) rotate(180) scale(${short(scale)})`;
}

/** The characters stand upright and read to the right or downwards, whichever way their lane runs. */
function variableSign(x: number, angle: number): Markup {
  const rad = (angle * Math.PI) / 180;
  const chars = [...'可变车道'];
  if (Math.cos(rad) - Math.sin(rad) < 0) chars.reverse();
  return html`${chars.map((char, row) => {
    const y = 64.5 + 16.5 * row;
    return html`<text x="${x}" y="${y}" dy=".36em" transform="${upright(angle, x, y)}">${char}</text>`;
  })}`;
}

function lane(drawing: Drawing, approach: Approach, item: SpotLane, i: number): Markup {
  const { s, palette, options, loadOf } = drawing;
  const { ref, angle, label } = approach;
  const x = laneMiddle(i);
  const q = num(item.q);
  const ratio = laneRatio(s, item);
  // However little a lane carries, its green may not be enough.
  const vc = loadOf(ref, item);
  const over = vc >= 1;
  const load = qvDimRgb(spotSatColor(over ? vc : ratio), palette.satDim);
  const sat = laneSatFlow(item, defaultSatFlow(s));
  const tip = `${label} · ${spotLaneName(item.t)} · 流量 ${Math.round(q)} pcu/h · 饱和流率 ${Math.round(sat)} · 饱和度 ${ratio.toFixed(2)}${over ? `，按配时 v/c ${vc.toFixed(2)}` : ''}${isControl(drawing, 'clickFn') ? '（点击修改转向/流量/饱和流率）' : ''}`;
  const [px, py] = pointAt(angle, 280 - ARROW_Y, x - 280);
  const click = on('click', (options.clickFn ?? 'qvLaneClick') as 'qvLaneClick', ref, i, px, py);
  const main = control(drawing, 'clickFn', ref, i, px, py);

  const variable = item.t === 'variable';
  const arrow = variable
    ? html`<g class="sp-lane-ic"${main}><title>${tip}</title><rect x="${laneEdge(i + 1)}" y="${BAND.top}" width="${LANE}" height="${BAND.height}" fill="transparent"/></g>
      <g class="legible" font-weight="700" fill="#fff" text-anchor="middle"${click}>${variableSign(x, angle)}</g>`
    : html`<g class="sp-lane-ic" data-arm="${ref}" data-turn="${item.t}"${main}><title>${tip}</title><rect x="${x - 14}" y="${ARROW_Y - 15}" width="28" height="30" fill="transparent"/><g transform="${arrowPlace(item.t, x)}">${spotArrowIcon(item.t, options.flowMode ? flowColour(q) : load)}</g></g>`;

  const mark = options.laneMap?.[ref]?.[i];
  const figure = mark?.txt
    ? html`<g class="sp-lane-m" text-anchor="middle" font-weight="700"${click}>${markFigure(mark, x, angle, palette)}</g>`
    : html`<g class="sp-lane-q" text-anchor="middle" font-weight="700"${click}>${figureText(ratio.toFixed(2), x, angle, spotSatColor(over ? vc : ratio), palette)}</g>`;
  return html`${arrow}${figure}`;
}

export function laneFigures(drawing: Drawing, approach: Approach): Markup {
  return html`${approach.lanes.map((item, i) => lane(drawing, approach, item, i))}`;
}

/** Clear of the road's name on the centre line; beside a custom approach's first lanes also of its other buttons. */
export const addLaneX = ({ lanes, custom }: Approach): number =>
  278 - 12 * Math.max(lanes.length, custom < 0 ? 2 : 3);

export function addLaneButton(drawing: Drawing, approach: Approach): Markup | false {
  const { ref, label, lanes } = approach;
  const x = addLaneX(approach);
  return (
    lanes.length < 8 &&
    html`<g class="sp-lane-add"${control(drawing, 'addFn', ref)}><title>${label}：添加车道</title><circle cx="${x}" cy="26" r="16" fill="transparent" stroke="none"/><circle cx="${x}" cy="29" r="9.3" fill="#fff" stroke="#409eff" stroke-width="1.5"/><path d="M${x - 5} 29H${x + 5}M${x} 24V34" stroke="#409eff" stroke-width="2" stroke-linecap="round"/></g>`
  );
}
