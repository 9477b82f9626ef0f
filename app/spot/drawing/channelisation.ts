/**
 * The channelisation diagram: a junction seen from above, in a frame of 560 × 560. Other views draw it too and
 * recolour or hide its parts afterwards. They know them by these marks:
 *
 * - `sp-lane-ic` with `data-arm` and `data-turn`: a lane's arrow, by approach and lane type; a variable lane has
 *   the class alone. In the arrow's paths the colour stands in the style, beside "fill:none" or "stroke:none".
 * - `sp-lane-q` the load of a lane, `sp-lane-m` the figure that a view has put in its place
 * - `sp-lane-add`, `sp-center-name`, `sp-sat-legend`
 * - `sp-arm-rot` and `sp-arm-del-btn` with `data-i`, `sp-protractor`, `sp-protractor-line`: custom junctions only
 */

import { flowColour, spotSatColor } from '../../core/junction/lane-colours.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import {
  type Approach,
  approachesOf,
  control,
  type Drawing,
  isControl,
  laneMiddle,
  type SpotDiagramOptions,
} from './approach.ts';
import { junctionMarkings, roadMarkings } from './approach-markings.ts';
import { cornerOf, roadName } from './approach-names.ts';
import { approachRing, deleteButtons, protractor, turningHandle } from './custom-controls.ts';
import {
  type Corner,
  cornersOf,
  kerbLine,
  meeting,
  pavedGround,
  pointAt,
  short,
  treesAlong,
} from './kerbs.ts';
import { addLaneButton, laneFigures } from './lane-figures.ts';
import { qvDimRgb } from './palette.ts';
import type { LaneLoad } from './result-loads.ts';

/** Roads end at this distance from the centre. Where there is more room than the frame takes, they go on. */
const reachOf = (custom: boolean): number => (custom ? 280 : 600);
/** From the kerb outwards: the middle of the footway, and of the verge with its trees. */
const FOOTWAY = -3;
const VERGE = -14;
const BED = -33;

/** A round bed behind the verge, in the middle of the space between two approaches. */
function greens({ palette }: Drawing, corner: Corner): Markup | false {
  const { from, to, gap } = corner;
  if (gap < 55 || gap >= 360) return false;
  const r = short(Math.min(30, 9 + 0.22 * gap));
  const along = meeting(corner, BED)?.[0];
  const [x, y] = along
    ? pointAt(from.angle, along, from.half - BED)
    : pointAt(from.angle + gap / 2, (from.half + to.half) / 2 + 24);
  const flower = (dx: number, dy: number, radius: number, colour: string) =>
    html`<circle cx="${short(x + dx * r)}" cy="${short(y + dy * r)}" r="${radius}" fill="${colour}"/>`;
  return html`<circle cx="${x}" cy="${y}" r="${r}" fill="${palette.verge}"/>${flower(-0.3, -0.25, 2.6, palette.flowerA)}${flower(0.32, 0.2, 2.2, palette.flowerB)}`;
}

function ground(drawing: Drawing): Markup {
  const { palette, approaches, s } = drawing;
  const corners = cornersOf(approaches);
  const custom = s.type === 'custom';
  const reach = reachOf(custom);
  const along = (inset: number) => corners.map((c) => kerbLine(c, inset, reach)).join('');
  return html`${!custom && approaches.length > 1 && corners.map((c) => greens(drawing, c))}
    <g fill="none"><path d="${along(VERGE)}" stroke="${palette.verge}" stroke-width="16"/><path d="${along(FOOTWAY)}" stroke="${palette.sidewalk}" stroke-width="6"/></g>
    <path d="${corners
      .flatMap((c) => treesAlong(c, VERGE, reach))
      .map(([x, y]) => `M${x} ${y}h0`)
      .join('')}" stroke="${palette.tree}" stroke-width="6.8" stroke-linecap="round"/>
    ${approaches.length > 0 && html`<path d="${pavedGround(corners, reach)}" fill="${palette.road}"/>`}
    ${
      custom
        ? html`<circle cx="280" cy="280" r="75" fill="${palette.juncFill}" stroke="${palette.juncStroke}"/>`
        : html`<rect x="205" y="205" width="150" height="150" rx="7" fill="${palette.juncFill}" stroke="${palette.juncStroke}" stroke-opacity=".5"/>`
    }${s.type === 'ring' && html`<circle cx="280" cy="280" r="38" fill="${palette.median}" stroke="#fff" stroke-width="2.5"/>`}
    <g fill="none"><path d="${along(6.5)}" stroke="${palette.bike}" stroke-width="7"/><path d="${along(2.5)}" stroke="#fff" stroke-width="2"/></g>`;
}

function markings(drawing: Drawing, approach: Approach): Markup {
  return html`<g transform="rotate(${approach.angle} 280 280)">${roadMarkings(drawing, approach)}${laneFigures(drawing, approach)}${addLaneButton(drawing, approach)}${
    approach.custom < 0 ? junctionMarkings(drawing, approach) : turningHandle(drawing, approach)
  }</g>`;
}

function junctionName(drawing: Drawing): Markup | false {
  const { s, palette } = drawing;
  const chars = [...(s.name ?? '').trim()];
  if (!chars.length) return false;
  const half = Math.ceil(chars.length / 2);
  const lines = chars.length > 8 ? [chars.slice(0, half), chars.slice(half)] : [chars];
  const top = lines.length > 1 ? 277 : 285;
  return html`<g class="sp-center-name legible" text-anchor="middle" font-weight="700" fill="${palette.centerText}" stroke="${palette.juncFill}" stroke-width="3" paint-order="stroke"${control(drawing, 'nameFn', 'J', 280, 280)}>${isControl(drawing, 'nameFn') && html`<title>点击修改路口名称</title>`}${lines.map(
    (line, i) => html`<text x="280" y="${top + 16 * i}">${line.slice(0, 10).join('')}</text>`,
  )}</g>`;
}

const CORNERS = [
  [14, 515],
  [330, 515],
  [14, 32],
  [330, 32],
] as const;

/**
 * The corner in which the legend hides the fewest lanes and names; those of a custom junction may lie anywhere. Elsewhere
 * only a long name of the southern road reaches it, and goes below.
 */
function legendPlace({ s, approaches }: Drawing): readonly [number, number] {
  if (s.type !== 'custom') {
    const [x, y] = CORNERS[0];
    const south = approaches.find(({ ref }) => ref === 'S');
    const [left, top] = south ? cornerOf(south) : [560, 560];
    return left < x + 226 ? [x, top - 40] : [x, y];
  }
  const shown = approaches.flatMap(({ angle, lanes }) => [
    pointAt(angle, 252, 30),
    ...lanes.flatMap((_, i) => [200, 231].map((along) => pointAt(angle, along, laneMiddle(i) - 280))),
  ]);
  const hidden = ([left, top]: readonly [number, number]) =>
    shown.filter(([x, y]) => x > left - 20 && x < left + 236 && y > top - 36 && y < top + 50).length;
  return CORNERS.reduce((best, corner) => (hidden(corner) < hidden(best) ? corner : best));
}

function legend(drawing: Drawing): Markup {
  const { palette, options } = drawing;
  const length = 216;
  const [title, ...figures] = options.flowMode
    ? ['车道流量（pcu/h）', '0', '350', '≥700']
    : ['车道饱和度（未计绿信比）', '0', '0.6', '≥1.2 超饱和'];
  const colour = (k: number) =>
    options.flowMode ? flowColour((700 * k) / 120) : qvDimRgb(spotSatColor((1.2 * k) / 120), palette.satDim);
  return html`<g class="sp-sat-legend legible" pointer-events="none" transform="translate(${legendPlace(drawing).join(' ')})"><rect x="-8" y="-24" width="${length + 16}" height="62" rx="6" fill="${palette.bg}" opacity=".9"/><text y="-7" font-weight="600" fill="${palette.label}">${title}</text>
    <g shape-rendering="crispEdges">${Array.from({ length: 120 }, (_, k) => html`<rect x="${(k * length) / 120}" width="${length / 120}" height="9" fill="${colour(k)}"/>`)}</g>
    <g fill="${palette.sub}"><text y="26">${figures[0]}</text><text x="${length / 2}" y="26" text-anchor="middle">${figures[1]}</text><text x="${length}" y="26" text-anchor="end">${figures[2]}</text></g></g>`;
}

/**
 * The drawing's content, for an element with the view box 0 0 560 560. Only where the approaches of a custom
 * junction may be edited do its controls call anything.
 */
export function channelisation(
  s: SpotDesign,
  palette: Drawing['palette'],
  options: SpotDiagramOptions = {},
  editable = false,
  loadOf: LaneLoad = () => 0,
): Markup {
  const drawing: Drawing = { s, palette, options, editable, loadOf, approaches: approachesOf(s) };
  const { approaches } = drawing;
  const custom = s.type === 'custom';
  return html`<rect width="560" height="560" fill="${palette.bg}"/>${custom && protractor(drawing)}
    <g>${ground(drawing)}</g>${custom && approachRing(drawing)}
    ${approaches.map((a) => markings(drawing, a))}${custom && deleteButtons(drawing)}
    ${approaches.map((a) => roadName(drawing, a))}${junctionName(drawing)}${legend(drawing)}`;
}
