/** The green bands of a time-space diagram and their labels. */
import { html, type Markup } from '../../core/kit/markup.ts';
import {
  type Band,
  type BandPair,
  DIRECTIONS,
  type Direction,
  type Line,
  type Solution,
} from '../../core/model/line.ts';
import { lineSpeed } from '../../core/model/line-model.ts';
import type { DiagramStyle } from './diagram-frame.ts';
import { type DiagramLayout, timeY } from './diagram-layout.ts';
import { type Box, isFree, PAIR_PILL, pill, pillBox, WIDTH_PILL } from './diagram-pill.ts';
import { fix, textWidth } from './diagram-text.ts';
import { BAND, BAND_LABEL, bandPolygonPts, bandShift } from './signal-bars.ts';

const NAMES: Record<Direction, string> = { up: '上行', down: '下行' };

/** What is drawn of both bands. Faces lie under the signal bars, labels over them. */
interface BandsDrawing {
  faces: Markup[];
  labels: Markup[];
}

/** What is told of a band in place of its claim. */
export type WavesEnded = Partial<Record<Direction, string>>;

/** One direction of a diagram being drawn. */
interface Side {
  l: DiagramLayout;
  dir: Direction;
  up: boolean;
  fill: string;
  stroke: string;
  /** Shift of the band to the middle of its own direction's bars, and half the room that the bars take. */
  dx: number;
  barReach: number;
  style: DiagramStyle;
  speed: string;
  /** Where labels stand already. */
  taken: Box[];
  out: BandsDrawing;
  /** Why the band isn't met on the street, if it isn't. */
  ended?: string;
}

export function drawBands(
  l: DiagramLayout,
  line: Line,
  solution: Solution,
  twoBars: boolean,
  style: DiagramStyle,
  ended: WavesEnded = {},
): BandsDrawing {
  const out: BandsDrawing = { faces: [], labels: [] };
  const taken: Box[] = [];
  const sides = DIRECTIONS.map((dir): [Side, Band | undefined] => {
    const up = dir === 'up';
    const speed = `${NAMES[dir]} ${lineSpeed(line, dir)}km/h`;
    const dx = twoBars ? (up ? -l.barWidth / 2 - 1.5 : 1.5) : 0;
    const barReach = twoBars && !up ? l.barWidth : l.barWidth / 2;
    return [
      { l, dir, up, ...BAND[dir], dx, barReach, style, speed, taken, out, ended: ended[dir] },
      up ? solution.bandUp : solution.bandDown,
    ];
  });
  // Bands along the whole line first: their labels have one place only, the others can move.
  const through = sides.filter(([side, band]) => band && drawThroughBand(side, band));
  for (const entry of sides) {
    const [side, band] = entry;
    if (band && !band.ok && !through.includes(entry)) drawPairs(side, band.pairs);
  }
  return out;
}

/** Moves a time by whole cycles until it can be seen. */
function visibleTime(l: DiagramLayout, time: number): number {
  let t = time;
  for (let k = 0; k < 8 && t > l.span - 1; k++) t -= l.C;
  for (let k = 0; k < 8 && t < 1; k++) t += l.C;
  return t;
}

/** A vertical measure with ticks at both ends. */
function measure(l: DiagramLayout, x: number, centre: number, width: number, tick: number): Markup {
  const a = fix(timeY(l, centre - width / 2));
  const b = fix(timeY(l, centre + width / 2));
  return html`<path d="M${fix(x - tick)} ${a}h${2 * tick}M${fix(x - tick)} ${b}h${2 * tick}M${fix(x)} ${a}V${b}" fill="none"/>`;
}

function speedText(
  { style, dir, speed }: Side,
  x: number,
  y: number,
  anchor: 'start' | 'middle' | 'end',
  size: number,
  angle = 0,
): Markup {
  const turned = angle !== 0 && html` transform="rotate(${fix(angle)} ${fix(x)} ${fix(y)})"`;
  return html`<text x="${fix(x)}" y="${fix(y)}" dy="0.36em"${turned} font-size="${fix(size)}" font-weight="700" text-anchor="${anchor}" fill="${style[dir]}" stroke="${style.ground}" stroke-width="3" stroke-linejoin="round" paint-order="stroke">${speed}</text>`;
}

const labelSize = (style: DiagramStyle): number => Math.max(10.5, style.minText);

/** A band without a gap from end to end, however narrow; false when there is none. */
function drawThroughBand(side: Side, band: Band): boolean {
  const { l, dir, up, fill, stroke, dx, style, out, taken, ended } = side;
  const points = bandPolygonPts(band, (i) => l.xs[i], dx);
  if (!points) return false;
  const at = ([x, t]: [number, number]) => `${fix(x)} ${fix(timeY(l, t))}`;
  const outline = points.map(at).join('L');
  const headCar = points.slice(0, band.segs.length).map(at).join('L');
  out.faces.push(
    html`<g fill="none" stroke="${stroke}"${!!ended && html` opacity="0.45" stroke-dasharray="5 4"`}><path d="M${outline}Z" fill="${fill}" stroke="none"><title>${NAMES[dir]}绿波带宽 ${band.rawWidth.toFixed(1)}s：${ended || '带内这段绿灯时间里，车辆可以一路绿灯通过整条干线'}</title></path><path d="M${outline}Z" stroke-width="1.4" opacity="0.9"/><path d="M${headCar}" stroke-width="2.2"/></g>`,
  );

  const shift = bandShift(band);
  const { width } = band.segs[0];
  const centreAt = (start: number) => start - shift + width / 2;

  const tag = `${ended ? '方案' : ''}带宽 ${width.toFixed(1)}s`;
  const byPlace = [...band.segs].sort((a, b) => a.i - b.i);
  // Both bands share the only way that two junctions have.
  const share = byPlace.length > 2 ? 1 / 2 : up ? 1 / 3 : 2 / 3;
  const between = (a: number, b: number) => a + (b - a) * share;
  const places = byPlace.slice(1).map((to, k) => {
    const from = byPlace[k];
    const x = between(l.xs[from.i], l.xs[to.i]) + dx;
    const time = visibleTime(l, centreAt(between(from.start, to.start)));
    return { i: from.i, time, box: pillBox(tag, x, timeY(l, time), WIDTH_PILL, style.minText) };
  });
  // A third of the line from where each begins, the two stand apart, unless one band begins later.
  const wanted = Math.floor(((up ? 1 : 2) * (l.xs.length - 1)) / 3);
  places.sort((a, b) => Math.abs(a.i - wanted) - Math.abs(b.i - wanted));
  const { time: tagTime, box } = places.find((place) => isFree(taken, place.box)) ?? places[0];
  taken.push(box);

  // The bracket at the far end, outside the bars, unless the band leaves the shown time before it gets there.
  const last = band.segs.at(-1)!;
  const endCentre = centreAt(last.start);
  const endX = up
    ? l.xs[last.i] + l.barWidth / 2 + 8
    : Math.max(l.left - 13, l.xs[last.i] - side.barReach - 8);
  out.labels.push(
    html`<g stroke="${stroke}" stroke-width="1.6">${endCentre <= l.span && measure(l, endX, endCentre, width, 4)}${measure(l, box.x, tagTime, width, 4.5)}</g>${pill(tag, BAND_LABEL[dir], box)}`,
    speedAlongBand(side, band, centreAt),
  );
  return true;
}

/** The speed follows the band from the first bar in travel order behind which it has room. */
function speedAlongBand(side: Side, band: Band, centreAt: (start: number) => number): Markup {
  const { l, up, dx, style, taken, speed } = side;
  const size = labelSize(style);
  const length = textWidth(speed, size);
  const towards = up ? 1 : -1;
  // On a band thinner than the text it would hide the band: then it stands above it.
  const thickness = (band.rawWidth / l.span) * l.plotHeight;
  const lift = thickness < size + 2 ? thickness / 2 + size * 0.75 : 0;
  const places = band.segs.slice(0, -1).map((seg, k) => {
    const next = band.segs[k + 1];
    const slope = (timeY(l, next.start) - timeY(l, seg.start)) / (l.xs[next.i] - l.xs[seg.i]);
    const x = l.xs[seg.i] + towards * (side.barReach + 6);
    const y = timeY(l, centreAt(seg.start)) + slope * (x - l.xs[seg.i] - dx) - lift;
    const box = {
      x: x + (towards * length) / 2,
      y: y + (slope * towards * length) / 2,
      w: length,
      h: size + Math.abs(slope) * length,
    };
    const room = Math.abs(l.xs[next.i] - x) - side.barReach - 4;
    return { x, y, slope, box, fits: room >= length && box.y > l.top && isFree(taken, box) };
  });
  const { x, y, slope, box } =
    places.find((p) => p.fits) ?? places.find((p) => isFree(taken, p.box)) ?? places[0];
  taken.push(box);
  return speedText(side, x, y, up ? 'start' : 'end', size, (Math.atan(slope) * 180) / Math.PI);
}

/** Without a band along the whole line: what runs through from each junction to the next. */
function drawPairs(side: Side, all: readonly BandPair[]): void {
  const { l, up, fill, stroke, dx, style, out, taken } = side;
  const cycles = Math.ceil(l.span / l.C);
  const pairs = all.filter((p) => p.width > 0.5).map((p) => ({ ...p, start: p.start ?? 0, tt: p.tt ?? 0 }));
  const y = (t: number) => fix(timeY(l, t));
  let faces = '';
  for (const { i, width, start, tt } of pairs) {
    const [x0, x1] = (up ? [i, i + 1] : [i + 1, i]).map((j) => fix(l.xs[j] + dx));
    for (let k = -2; k <= cycles + 1; k++) {
      const t0 = start - tt + k * l.C;
      const t1 = start + k * l.C;
      if (t1 + width < 0 || t0 > l.span) continue;
      faces += `M${x0} ${y(t0)}L${x1} ${y(t1)}V${y(t1 + width)}L${x0} ${y(t0 + width)}Z`;
    }
  }
  out.faces.push(html`<path d="${faces}" fill="${fill}" stroke="${stroke}"/>`);

  const middle = (p: BandPair) => (l.xs[p.i] + l.xs[p.i + 1]) / 2 + dx;
  // Every cycle shows the same band, so a label goes to the first copy on which it hides no other.
  const copies = (t: number) => {
    const shown = visibleTime(l, t);
    const others = Array.from({ length: 2 * cycles + 1 }, (_, k) => shown + (k - cycles) * l.C);
    return [shown, ...others.filter((c) => c !== shown && c >= 1 && c < l.span - 2)];
  };
  for (const p of pairs) {
    const text = `${Math.round(p.width)}s`;
    const boxes = copies(p.start - p.tt / 2 + p.width / 2 + (up ? 4 : -3)).map((t) =>
      pillBox(text, middle(p), timeY(l, t), PAIR_PILL, style.minText),
    );
    const box = boxes.find((b) => isFree(taken, b)) ?? boxes[0];
    taken.push(box);
    out.labels.push(pill(text, BAND_LABEL[side.dir], box));
  }

  const gap = (p: BandPair) => l.xs[p.i + 1] - l.xs[p.i] - 2 * side.barReach;
  const size = labelSize(style);
  const length = textWidth(side.speed, size);
  // The speed stands once, on a band that has room for it (or the most); where widths leave none, above or below one.
  const wide = pairs.filter((p) => gap(p) > length);
  const bands = wide.length ? wide : pairs.toSorted((a, b) => gap(b) - gap(a));
  const placesAt = (lift: (p: BandPair) => number) =>
    bands.flatMap((p) => {
      const x = Math.max(l.left + length / 2, middle(p));
      return copies(p.start - p.tt / 2).map(
        (t): Box => ({ x, y: timeY(l, t) - lift(p), w: length, h: size }),
      );
    });
  const places = [
    ...placesAt(() => 6),
    ...placesAt((p) => (p.width / l.span) * l.plotHeight + size),
    ...placesAt(() => -size),
  ];
  const place = places.find((box) => isFree(taken, box) && box.y > l.top) ?? places[0];
  if (!place) return;
  taken.push(place);
  out.labels.push(speedText(side, place.x, place.y, 'middle', size));
}
