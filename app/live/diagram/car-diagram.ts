/**
 * Time-space diagrams with the ways of cars: distance to the right, time upwards, each junction's lamps, the green
 * bands across them and a dashed line for each car. Lines stand upright where a car waits.
 */
import { sameWindow, signalBar } from '../../arterial/diagram/diagram-bars.ts';
import { type TimeScale, timeY } from '../../arterial/diagram/diagram-layout.ts';
import { cut, fix, spread, textWidth } from '../../arterial/diagram/diagram-text.ts';
import { shortNames } from '../../arterial/diagram/short-names.ts';
import { BAND, type BandPoint, bandPolygonPts } from '../../arterial/diagram/signal-bars.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { type Band, DIRECTIONS, type Direction } from '../../core/model/line.ts';
import { isStop } from '../cars/baseline.ts';
import type { CarPlan, PlanRow, Trip, TripStop } from '../cars/trip.ts';

/** Colours are written into the drawing; on the page they are roles of the theme. */
export interface CarDiagramStyle {
  ground: string;
  ink: string;
  soft: string;
  faint: string;
  grid: string;
  gridStrong: string;
  /** Text and cars' lines of each direction. */
  up: string;
  down: string;
  /** Under small labels. */
  plate: string;
  /** Type of junction names, and of all else. */
  nameSize: number;
  textSize: number;
}

export const ON_PAGE: CarDiagramStyle = {
  ground: 'none',
  ink: 'var(--ink)',
  soft: 'var(--ink-2)',
  faint: 'var(--ink-3)',
  grid: 'var(--line)',
  gridStrong: 'var(--edge)',
  up: 'var(--up-text)',
  down: 'var(--down-text)',
  plate: 'var(--float)',
  nameSize: 12,
  textSize: 11.5,
};

export const ON_PAPER: CarDiagramStyle = {
  ground: '#fff',
  ink: '#303133',
  soft: '#7a8b9a',
  faint: '#909399',
  grid: '#f1f4f8',
  gridStrong: '#dfe5ec',
  up: '#15803d',
  down: '#1d4ed8',
  plate: '#fff',
  nameSize: 17,
  textSize: 15,
};

export interface CarDiagram extends TimeScale {
  width: number;
  height: number;
  left: number;
  right: number;
  /** Cycle of the plan, and the horizontal place of every junction. */
  C: number;
  xs: number[];
  plan: CarPlan;
  style: CarDiagramStyle;
  /** Names the drawing's clip area: it must differ from those of other drawings in one document. */
  clip: string;
}

/** Room around the plot, in drawing units. */
export type Room = Pick<CarDiagram, 'width' | 'left' | 'right' | 'top' | 'plotHeight'> & { bottom: number };

export function carDiagram(
  room: Room,
  plan: CarPlan,
  cum: readonly number[],
  span: number,
  style: CarDiagramStyle,
  clip: string,
): CarDiagram {
  const { width, left, right, top, plotHeight, bottom } = room;
  const length = cum[cum.length - 1] || 1;
  const xs = cum.map((along) => left + (along / length) * (width - left - right));
  const height = top + plotHeight + bottom;
  return { width, height, left, right, top, plotHeight, span, C: plan.C, xs, plan, style, clip };
}

const barWidth = ({ xs }: CarDiagram): number => (xs.length > 8 ? 12 : xs.length > 5 ? 16 : 22);

/** Where one bar can't tell both directions, up stands left of the junction's line and down right of it. */
const shiftOf = (d: CarDiagram, dir: Direction): number => (dir === 'up' ? -barWidth(d) / 2 - 1 : 1);

const isOneBar = ({ upWin, downWin }: PlanRow): boolean => !upWin || !downWin || sameWindow(upWin, downWin);

export function timeGrid(d: CarDiagram, step: number, isStrong: (time: number) => boolean): Markup {
  const { left, right, width, style } = d;
  const paths = { strong: '', weak: '' };
  const labels: Markup[] = [];
  for (let t = 0; t <= d.span + 1e-6; t += step) {
    const y = fix(timeY(d, t));
    paths[isStrong(t) ? 'strong' : 'weak'] += `M${left} ${y}H${width - right}`;
    labels.push(html`<text x="${left - 24}" y="${fix(y + style.textSize / 3)}">${Math.round(t)}s</text>`);
  }
  return html`<path d="${paths.weak}" stroke="${style.grid}" stroke-dasharray="3 3" fill="none"/><path d="${paths.strong}" stroke="${style.gridStrong}" fill="none"/><g font-size="${style.textSize}" text-anchor="end" fill="${style.faint}">${labels}</g>`;
}

/** Room for the texts of a junction, were all equally far apart. */
const roomFor = ({ width, left, right, xs }: CarDiagram): number =>
  (width - left - right) / Math.max(1, xs.length - 1);

/** Where neighbours are this close, their texts must be short. */
export const isTight = (d: CarDiagram): boolean => roomFor(d) < 76;

/** How many characters of a junction's name there is room for, beside its number where that is written too. */
const nameChars = (d: CarDiagram): number =>
  Math.max(isTight(d) ? 1 : 3, Math.floor((roomFor(d) - (isTight(d) ? 4 : 26)) / d.style.nameSize));

/** The name of each junction, where there is room with its number. */
function namesOf(d: CarDiagram, names: readonly string[], most: number): string[] {
  const limit = Math.min(most, nameChars(d));
  const short = shortNames(names, limit);
  return isTight(d)
    ? short.map((name) => [...name].slice(0, limit).join(''))
    : short.map((name, i) => `${i + 1}. ${cut(name, limit)}`);
}

/** Under each junction its name, and further lines, at these distances from the plot; nothing left of `from`. */
export function junctionTexts(
  d: CarDiagram,
  texts: readonly { name: string; more: readonly string[] }[],
  lines: readonly number[],
  mostChars: number,
  from = 0,
): Markup {
  const foot = d.top + d.plotHeight;
  const whole = texts.map(({ name }) => name);
  const names = namesOf(d, whole, mostChars);
  const widths = texts.map(({ more }, i) => {
    const lines = more.map((text) => textWidth(text, d.style.textSize));
    return Math.max(textWidth(names[i], d.style.nameSize), ...lines) + (isTight(d) ? 4 : 8);
  });
  const centres = spread(d.xs, widths, from, d.width);
  const labels = texts.map(({ more }, i) => {
    const line = (text: string, k: number) =>
      html`<text x="${fix(centres[i])}" y="${foot + lines[k + 1]}">${text}</text>`;
    return html`<text x="${fix(centres[i])}" y="${foot + lines[0]}" font-size="${d.style.nameSize}" font-weight="600" fill="${d.style.ink}"><title>${texts[i].name}</title>${names[i]}</text>${more.map(line)}`;
  });
  const upright = d.xs.map((x) => `M${fix(x)} ${d.top - 5}V${foot}`).join('');
  return html`<path d="${upright}" stroke="${d.style.gridStrong}" stroke-dasharray="4 4" fill="none"/><g text-anchor="middle" font-size="${d.style.textSize}" fill="${d.style.faint}">${labels}</g>`;
}

export function lampBars(d: CarDiagram): Markup {
  const width = barWidth(d);
  const bars = d.plan.rows.map((row, i) => {
    const scale = { ...d, C: (d.plan.base && row.C) || d.C };
    const offset = row.offsetRel ?? row.offset ?? 0;
    if (isOneBar(row)) return signalBar(scale, row.upWin ?? row.downWin, offset, d.xs[i], width);
    return [
      signalBar(scale, row.upWin, offset, d.xs[i] + shiftOf(d, 'up'), width - 4),
      signalBar(scale, row.downWin, offset, d.xs[i] + shiftOf(d, 'down'), width - 4),
    ];
  });
  return html`<g stroke="#fff" stroke-width=".5">${bars}</g>`;
}

/** The faces of a band: whole, or section by section, moved by each of the cycles given. */
function bandShapes(
  d: CarDiagram,
  band: Band,
  dx: number,
  cycles: { whole: number[]; pairs: number[] },
): BandPoint[][] {
  const shapes = (points: BandPoint[], ks: number[]) =>
    ks.map((k) => points.map(([x, t]): BandPoint => [x, t + k * (band.C || d.C)]));
  const whole = bandPolygonPts(band, (i) => d.xs[i], dx);
  if (whole) return shapes(whole, cycles.whole);
  return (band.pairs ?? [])
    .filter(({ width }) => isStop(width))
    .flatMap(({ i, width, start = 0, tt = 0 }) => {
      const [from, to] = band.dir === 'down' ? [i + 1, i] : [i, i + 1];
      const [x0, x1] = [d.xs[from] + dx, d.xs[to] + dx];
      const corners: BandPoint[] = [
        [x0, start - tt],
        [x1, start],
        [x1, start + width],
        [x0, start - tt + width],
      ];
      return shapes(corners, cycles.pairs);
    });
}

export function greenBands(
  d: CarDiagram,
  bands: Pick<CarPlan, 'bandUp' | 'bandDown'>,
  cycles: { whole: number[]; pairs: number[] },
): Markup {
  const split = d.plan.rows.some((row) => !isOneBar(row));
  const sides = DIRECTIONS.map((dir) => {
    const band = dir === 'up' ? bands.bandUp : bands.bandDown;
    if (!band) return false;
    const outline = bandShapes(d, band, split ? shiftOf(d, dir) : 0, cycles)
      .map((points) => `M${points.map(([x, t]) => `${fix(x)} ${fix(timeY(d, t))}`).join('L')}Z`)
      .join('');
    return html`<path d="${outline}" fill="${BAND[dir].fill}" stroke="${BAND[dir].stroke}" stroke-width="1.1"/>`;
  });
  return html`<g clip-path="url(#${d.clip})">${sides}</g>`;
}

interface TagKind {
  /** Distance of its middle from the junction's line. */
  aside: number;
  height: number;
}

export function tagBox(
  d: CarDiagram,
  text: string,
  x: number,
  y: number,
  colour: string,
  height: number,
  width = Math.max(32, 0.7 * d.style.textSize * [...text].length + 12),
): Markup {
  const left = Math.min(d.width - d.right - 2 - width, Math.max(d.left + 2, x - width / 2));
  return html`<rect x="${fix(left)}" y="${fix(y - height / 2)}" width="${fix(width)}" height="${height}" rx="4" fill="${d.style.plate}" stroke="${colour}"/><text x="${fix(left + width / 2)}" y="${fix(y + 0.35 * d.style.textSize)}" fill="${colour}">${text}</text>`;
}

/** The dashed line of a car, with a tag wherever it waits. */
export function carWay(d: CarDiagram, trip: Trip | null | undefined, tag: TagKind): Markup | false {
  if (!trip) return false;
  const up = trip.dir === 'up';
  const colour = d.style[trip.dir];
  const y = (time: number) => fix(timeY(d, time));
  const points = trip.stops.flatMap(({ idx, arr, leave, wait }: TripStop) => {
    const x = fix(d.xs[idx]);
    return isStop(wait) ? [`${x} ${y(arr)}`, `${x} ${y(leave)}`] : [`${x} ${y(arr)}`];
  });
  const tags = trip.stops
    .filter(({ wait }) => isStop(wait))
    .map(({ idx, arr, leave, wait }) => {
      const x = d.xs[idx] + (up ? tag.aside : -tag.aside);
      return tagBox(d, `等${Math.round(wait)}s`, x, timeY(d, (arr + leave) / 2), colour, tag.height);
    });
  return html`<g clip-path="url(#${d.clip})">${
    points.length > 1 &&
    html`<path d="M${points.join('L')}" stroke="${colour}" stroke-width="2" stroke-dasharray="6 4" fill="none"/>`
  }<g font-size="${d.style.textSize}" font-weight="700" text-anchor="middle">${tags}</g></g>`;
}

export function clipArea({ clip, left, top, width, right, plotHeight }: CarDiagram): Markup {
  return html`<clipPath id="${clip}"><rect x="${left}" y="${top}" width="${width - left - right}" height="${plotHeight}"/></clipPath>`;
}
