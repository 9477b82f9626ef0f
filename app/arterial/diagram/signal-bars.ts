/**
 * What every time-space diagram of the system shares: the colours, the one-cycle signal bar of a direction
 * and the outline of a band. Colours of lamps and bands carry a meaning and never follow the theme.
 */
import type { Band, GreenWindow } from '../../core/model/line.ts';

export const SIG = { g: '#22a45d', y: '#f2c53d', r: '#e5484d' } as const;
export const BAND = {
  up: { fill: 'rgba(34,164,93,.28)', stroke: '#16a34a' },
  down: { fill: 'rgba(59,130,246,.28)', stroke: '#2563eb' },
} as const;
/** Grounds of the labels on the bands, deep enough for white text. */
export const BAND_LABEL = { up: '#15803d', down: '#2563eb' } as const;
/** Seconds of yellow drawn after the end of every green window. */
export const YEL_CLEAR = 3;

/** A piece of a one-cycle signal bar, in seconds of the junction's own clock. */
export interface BarSeg {
  t0: number;
  t1: number;
  c: keyof typeof SIG;
}

const TINY = 1e-6;
const TOUCH = 1e-9;

/**
 * The colours of one direction over one cycle: sorted, without gaps, ending at `C`. It starts below 0 when
 * the first green began in the cycle before.
 */
export function dirBarSegs(win: { segs?: GreenWindow['segs'] } | null | undefined, C: number): BarSeg[] {
  const pieces: BarSeg[] = [];
  const add = (t0: number, t1: number, c: BarSeg['c']) => {
    if (t1 - t0 > TINY) pieces.push({ t0, t1, c });
  };
  for (const [start, end] of win?.segs ?? []) {
    add(start, end, 'g');
    const over = end + YEL_CLEAR - C;
    add(end, over > TOUCH ? C : end + YEL_CLEAR, 'y');
    if (over > TOUCH) add(0, over, 'y');
  }
  pieces.sort((a, b) => a.t0 - b.t0);

  const bar: BarSeg[] = [];
  let covered = 0;
  for (const piece of pieces) {
    const last = bar.at(-1);
    if (last && piece.t0 < last.t1 - TOUCH) {
      // A clearance that runs into the next green is part of that green.
      last.t1 = Math.max(last.t1, piece.t1);
      if (piece.c === 'g') last.c = 'g';
    } else {
      if (piece.t0 - covered > TOUCH) bar.push({ t0: covered, t1: piece.t0, c: 'r' });
      bar.push({ ...piece });
    }
    covered = Math.max(covered, bar.at(-1)!.t1);
  }
  if (covered < C - TOUCH) bar.push({ t0: covered, t1: C, c: 'r' });
  return bar;
}

export type BandPoint = [x: number, t: number];

/** By how much a band's times are lowered so that its earliest point falls into the first cycle. */
export function bandShift(band: Band): number {
  const C = band.C || 1;
  const first = Math.min(...band.segs.map((s) => s.start));
  return Math.floor(first / C) * C;
}

/** The outline of a band that runs through without a gap; nothing when there is none. */
export function bandPolygonPts(
  band: Band | null | undefined,
  xOf: (junction: number) => number,
  dx = 0,
): BandPoint[] | null {
  if (!band || !(band.segs?.length >= 2) || !(band.rawWidth > 0.5)) return null;
  const shift = bandShift(band);
  const lower = band.segs.map((s): BandPoint => [xOf(s.i) + dx, s.start - shift]);
  const upper = band.segs.map((s): BandPoint => [xOf(s.i) + dx, s.start + s.width - shift]);
  return [...lower, ...upper.reverse()];
}
