/**
 * The numbers of a time-space diagram: distance to the right, time upwards, in drawing units. Whatever is laid
 * over a diagram (live scan, run player, simulated cars) takes its positions from here.
 */
import { chainage, lineSpeed, segTravel } from '../../core/engine/index.ts';
import { type Band, DIRECTIONS, type Line, type Solution } from '../../core/model/line.ts';
import { clamp } from '../../core/model/numbers.ts';
import { bandPolygonPts } from './signal-bars.ts';

export interface DiagramLayout {
  width: number;
  height: number;
  left: number;
  right: number;
  top: number;
  bottom: number;
  plotWidth: number;
  plotHeight: number;
  /** Cycle length, the cycles shown, and the seconds that they cover. */
  C: number;
  cycles: number;
  span: number;
  barWidth: number;
  /** Horizontal position of every junction. */
  xs: number[];
}

/** Every diagram is as wide as this, whatever its line. */
export const DIAGRAM_WIDTH = 1150;
const LEFT = 66;
const RIGHT = 36;
const TOP = 56;
/** Lower, bars and bands can't be told apart. */
const LEAST_PLOT = 200;
/** Below the plot of a drawing that has to fit. */
const FOOT = 100;
/** A drawing that has to fit is never lower than this. */
export const LEAST_HEIGHT = TOP + LEAST_PLOT + FOOT;

/** The longest way along the line in seconds: segment by segment, or at a design speed over the drawn distance. */
function longestTravel(line: Line, drawnLength: number): number {
  const times = DIRECTIONS.flatMap((dir) => {
    let sum = 0;
    for (let i = 1; i < line.intersections.length; i++) sum += segTravel(line, i, dir);
    return [sum, drawnLength / (Math.max(5, lineSpeed(line, dir)) / 3.6)];
  });
  return Math.max(...times);
}

/** Narrower with more junctions, so that the bands stay in sight between the bars. */
function barWidth(junctions: number): number {
  if (junctions > 24) return 9;
  return junctions > 8 ? 14 : junctions > 5 ? 18 : 24;
}

/** When the last car of the bands that run through reaches its last junction. */
function lastArrival(bands: readonly (Band | undefined)[]): number {
  const ends = bands.map((band) => {
    const points = bandPolygonPts(band, () => 0) ?? [];
    return Math.max(0, ...points.map(([, t]) => t));
  });
  return Math.max(...ends);
}

/** `height` is that of the whole drawing where it has to fit; else it grows with the cycles shown. */
export function diagramLayout(
  line: Line,
  { C, bandUp, bandDown }: Pick<Solution, 'C' | 'bandUp' | 'bandDown'>,
  height = 0,
): DiagramLayout {
  const count = line.intersections.length;
  const along = chainage(line);
  const length = along[count - 1] ?? 0;
  const x0 = LEFT + 14;
  const x1 = DIAGRAM_WIDTH - RIGHT - 10;

  const shown = Math.max(longestTravel(line, length) + 0.15 * C, lastArrival([bandUp, bandDown]) + 1);
  const wanted = Math.ceil(shown / C);
  const cycles = Number.isFinite(wanted) ? clamp(wanted, 2, 40) : 2;
  const bottom = height ? FOOT : count > 6 ? 120 : 104;
  const plotHeight = height
    ? Math.max(LEAST_PLOT, height - TOP - bottom)
    : Math.min(760, 520 + 45 * (cycles - 2));
  return {
    width: DIAGRAM_WIDTH,
    height: TOP + plotHeight + bottom,
    left: LEFT,
    right: RIGHT,
    top: TOP,
    bottom,
    plotWidth: DIAGRAM_WIDTH - LEFT - RIGHT,
    plotHeight,
    C,
    cycles,
    span: cycles * C,
    barWidth: barWidth(count),
    xs: along.map((d) => x0 + (length ? d / length : 0) * (x1 - x0)),
  };
}

/** What it takes to place a time. */
export type TimeScale = Pick<DiagramLayout, 'top' | 'plotHeight' | 'span'>;

export function timeY(layout: TimeScale, t: number): number {
  return layout.top + layout.plotHeight * (1 - t / layout.span);
}

/** Seconds between two grid lines: fine enough to read, never so many that their labels touch. */
export function gridStep({ C, span, plotHeight }: DiagramLayout): number {
  let step = C <= 80 ? 10 : C <= 160 ? 20 : 30;
  const most = Math.max(9, Math.floor(plotHeight / 34));
  while (span / step > most && step < span) step *= 2;
  return step;
}
