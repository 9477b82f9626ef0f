/** Offsets that suit both directions, and the green bands that the offsets of a line leave. */
import type { Band, BandPair, BandStat, Direction, GreenWindow, Line, SolutionRow } from '../model/line.ts';
import { segTravel } from '../model/line-model.ts';
import { mean, num } from '../model/numbers.ts';
import { intervalsOf, modC, normSigned } from './windows.ts';

/** A band must be wider than this to be one. */
const NO_BAND = 0.5;
const SAME = 1e-6;
const isBand = (width: number): boolean => width > NO_BAND + SAME;
/** The narrowest band that counts, s. */
export const leastBand = ({ minBandWidth }: { minBandWidth?: number }): number => num(minBandWidth, 5);
/** Whether a band of this width counts as running through the line. */
export const countsAsThrough = (rawWidth: number, minBandWidth: number): boolean =>
  isBand(rawWidth) && rawWidth >= minBandWidth - SAME;

export interface OffsetMerge {
  A: number;
  B: number;
  /** The merged offset. */
  f: number;
  rUp: number;
  rDn: number;
  cost: number;
}

export function mergePair(up: number, down: number, C: number, wUp: number, wDn: number): OffsetMerge {
  let A = modC(up, C);
  let B = modC(down, C);
  if (B - A > C / 2 + SAME) B -= C;
  else if (A - B > C / 2 + SAME) A -= C;
  const f = modC(A * wUp + B * wDn, C);
  const rUp = normSigned(f - A, C);
  const rDn = normSigned(f - B, C);
  return { A, B, f, rUp, rDn, cost: wUp * Math.abs(rUp) + wDn * Math.abs(rDn) };
}

/** The widest overlap of an interval with a window that repeats every cycle. */
export function bestOverlap(
  [aStart, aEnd]: readonly [number, number],
  [gStart, gEnd]: readonly [number, number],
  C: number,
): { start: number; end: number; width: number } | null {
  let best: { start: number; end: number; width: number } | null = null;
  const first = Math.max(-2, Math.floor((aStart - gEnd) / C));
  for (let k = first; C > 0 && gStart + k * C < aEnd; k++) {
    const start = Math.max(aStart, gStart + k * C);
    const end = Math.min(aEnd, gEnd + k * C);
    const width = end - start;
    if (width > (best?.width ?? 0)) best = { start, end, width };
  }
  return best;
}

/** Green intervals of one junction as departures from the first junction of the direction. */
interface Stop {
  i: number;
  t: number;
  intervals: [start: number, len: number][];
  /** Begin of each interval seen from the first junction. */
  lo: number[];
}
type Span = [lo: number, hi: number];

/** The parts of the spans that meet green at one more junction. */
function meet(spans: readonly Span[], { intervals, lo }: Stop, C: number): Span[] {
  const met: Span[] = [];
  for (const [from, to] of spans) {
    for (let k = 0; k < intervals.length; k++) {
      const len = intervals[k][1];
      // Its first green that ends after the span begins, and those that follow a cycle later each.
      for (let n = Math.floor((from - lo[k] - len) / C) + 1; lo[k] + n * C < to; n++) {
        const start = lo[k] + n * C;
        const span: Span = [Math.max(from, start), Math.min(to, start + len)];
        if (span[1] - span[0] > SAME) met.push(span);
      }
    }
  }
  return met;
}

/** The longest time in which every departure from the first junction meets green everywhere; of equal ones the first. */
function widestSpan(stops: readonly Stop[], C: number): Span {
  const first = stops[0].lo[0] ?? 0;
  let spans: Span[] = [[first, first + C]];
  const switching = stops.filter((stop) => !stop.intervals.some(([, len]) => len >= C - SAME));
  if (switching.length) {
    // A green is never cut in two by the cycle's end when the first junction that has a red begins.
    const [{ intervals, lo }, ...others] = switching;
    spans = intervals.map(([, len], k) => [lo[k], lo[k] + len]);
    for (const stop of others) spans = meet(spans, stop, C);
  }
  let best: Span = [0, 0];
  for (const span of spans) if (span[1] - span[0] > best[1] - best[0] + SAME) best = span;
  // Departures count within the cycle that begins with the first junction's green.
  const shift = switching[0] === stops[0] ? 0 : Math.floor((best[0] - first + SAME) / C) * C;
  return [best[0] - shift, best[1] - shift];
}

/** The green interval in which a departure passes a junction. */
function intervalAt({ intervals, lo }: Stop, departure: number, C: number): [start: number, len: number] {
  return intervals.find(([, len], k) => modC(departure - lo[k], C) <= len) ?? intervals[0];
}

type Row = Pick<SolutionRow, 'upWin' | 'downWin'>;

function pairBand(
  line: Line,
  C: number,
  offsets: readonly number[],
  dir: Direction,
  wins: GreenWindow[],
  i: number,
): BandPair {
  const [from, to] = dir === 'up' ? [i, i + 1] : [i + 1, i];
  if (wins[from].len <= 0 || wins[to].len <= 0) return { i, seg: i + 1, width: 0 };
  const tt = segTravel(line, i + 1, dir);
  const leave = offsets[from] + wins[from].start + tt;
  const green = offsets[to] + wins[to].start;
  const overlap = bestOverlap([leave, leave + wins[from].len], [green, green + wins[to].len], C);
  return { i, seg: i + 1, width: overlap?.width ?? 0, start: overlap?.start ?? 0, tt };
}

/**
 * The green band of one direction. Where it runs through, the rows' windows of that direction take the green
 * interval that the band uses.
 */
export function bandForDir(
  line: Line,
  C: number,
  offsets: readonly number[],
  dir: Direction,
  rows: readonly Row[],
  minBandWidth: number,
): Band {
  const n = line.intersections.length;
  const wins = rows.map((row) => (dir === 'up' ? row.upWin : row.downWin));
  let t = 0;
  const stops = Array.from({ length: n }, (_, order): Stop => {
    const i = dir === 'up' ? order : n - 1 - order;
    if (order) t += segTravel(line, dir === 'up' ? i : i + 1, dir);
    const intervals = intervalsOf(wins[i]);
    return { i, t, intervals, lo: intervals.map(([start]) => offsets[i] + start - t) };
  });

  // A line may begin at a cross road, from which traffic only turns in: its band begins at the next junction.
  if (n > 2 && !stops[0].intervals.length) stops.shift();
  let rawWidth = 0;
  const segs: Band['segs'] = [];
  if (stops.every((stop) => stop.intervals.length)) {
    const [lo, hi] = widestSpan(stops, C);
    if (isBand(hi - lo)) {
      rawWidth = hi - lo;
      for (const stop of stops) {
        segs.push({ i: stop.i, start: lo + stop.t, width: rawWidth });
        const [start, len] = intervalAt(stop, (lo + hi) / 2, C);
        wins[stop.i].start = start;
        wins[stop.i].len = len;
      }
    }
  }
  const pairs = Array.from({ length: Math.max(0, n - 1) }, (_, i) =>
    pairBand(line, C, offsets, dir, wins, i),
  );
  const ok = countsAsThrough(rawWidth, minBandWidth);
  return { ok, dir, segs, pairs, width: ok ? rawWidth : 0, rawWidth, C };
}

export function bandStat(band: Band | null | undefined): BandStat {
  if (!band) return { full: 0, min: 0, avg: 0, pairs: [], ok: false };
  const widths = band.pairs.map((p) => p.width).filter(isBand);
  return {
    full: band.width || 0,
    min: widths.length ? Math.min(...widths) : 0,
    avg: mean(widths),
    pairs: band.pairs,
    ok: band.ok,
  };
}
