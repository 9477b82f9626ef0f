/** Offsets that suit both directions, and the green bands that the offsets of a line leave. */
import type { Band, BandPair, BandStat, Direction, GreenWindow, Line, SolutionRow } from '../model/line.ts';
import { intervalsOf, modC, normSigned, segTravel } from './windows.ts';

/** A band must be wider than this to be one. */
const NO_BAND = 0.5;
const EDGE = 1e-3;
const SAME = 1e-6;
const TIE = 1e-9;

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
  if (B - A > C / 2) B -= C;
  else if (A - B > C / 2) A -= C;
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

/** The departures that meet green everywhere, for one chosen interval a junction. */
function spanOf(stops: readonly Stop[], choice: readonly number[], C: number): [lo: number, hi: number] {
  let lo = stops[0].lo[choice[0]];
  let hi = lo + stops[0].intervals[choice[0]][1];
  for (let n = 1; n < stops.length; n++) {
    const len = stops[n].intervals[choice[n]][1];
    let start = stops[n].lo[choice[n]];
    const tooEarly = lo + EDGE - (start + len);
    if (tooEarly >= 0) start += (Math.floor(tooEarly / C) + 1) * C;
    const tooLate = start - (hi - EDGE);
    if (tooLate >= 0) start -= (Math.floor(tooLate / C) + 1) * C;
    lo = Math.max(lo, start);
    hi = Math.min(hi, start + len);
  }
  return [lo, hi];
}

function longestInterval({ intervals }: Stop): number {
  let best = 0;
  for (let k = 1; k < intervals.length; k++) if (intervals[k][1] > intervals[best][1] + TIE) best = k;
  return best;
}

/** Chooses the green interval of every junction so that the band becomes wide. */
function chooseIntervals(stops: readonly Stop[], C: number): number[] {
  const choice = stops.map(longestInterval);
  const width = () => {
    const [lo, hi] = spanOf(stops, choice, C);
    return hi - lo;
  };
  const tryAt = (n: number, k: number): number => {
    const kept = choice[n];
    choice[n] = k;
    const w = width();
    choice[n] = kept;
    return w;
  };
  if (width() <= NO_BAND) {
    let best = { n: -1, k: 0, w: SAME };
    stops.forEach((stop, n) => {
      for (let k = 0; k < stop.intervals.length; k++) {
        if (k === choice[n]) continue;
        const w = tryAt(n, k);
        if (best.n < 0 ? w > SAME : w > best.w + TIE) best = { n, k, w };
      }
    });
    if (best.n >= 0) choice[best.n] = best.k;
  }
  for (let pass = 0, changed = true; pass < 8 && changed; pass++) {
    changed = false;
    stops.forEach((stop, n) => {
      if (stop.intervals.length < 2) return;
      const now = width();
      let best = { k: -1, gain: SAME };
      for (let k = 0; k < stop.intervals.length; k++) {
        if (k === choice[n]) continue;
        const gain = tryAt(n, k) - now;
        if (gain > best.gain) best = { k, gain };
      }
      if (best.k < 0) return;
      choice[n] = best.k;
      changed = true;
    });
  }
  return choice;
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

  let rawWidth = 0;
  const segs: Band['segs'] = [];
  if (stops.every((stop) => stop.intervals.length)) {
    const choice = chooseIntervals(stops, C);
    const [lo, hi] = spanOf(stops, choice, C);
    if (hi - lo > NO_BAND) {
      rawWidth = hi - lo;
      stops.forEach((stop, order) => {
        segs.push({ i: stop.i, start: lo + stop.t, width: rawWidth });
        const [start, len] = stop.intervals[choice[order]];
        const win = wins[stop.i];
        if (Math.abs(win.start - start) > TIE || Math.abs(win.len - len) > TIE)
          Object.assign(win, { start, len });
      });
    }
  }
  const pairs = Array.from({ length: Math.max(0, n - 1) }, (_, i) =>
    pairBand(line, C, offsets, dir, wins, i),
  );
  const ok = rawWidth > NO_BAND && rawWidth >= Math.max(0, minBandWidth);
  return { ok, dir, segs, pairs, width: ok ? rawWidth : 0, rawWidth, C };
}

export function bandStat(band: Band | null | undefined): BandStat {
  if (!band) return { full: 0, min: 0, avg: 0, pairs: [], ok: false };
  const widths = band.pairs.map((p) => p.width).filter((w) => w > NO_BAND);
  const sum = widths.reduce((a, b) => a + b, 0);
  return {
    full: band.width || 0,
    min: widths.length ? Math.min(...widths) : 0,
    avg: widths.length ? sum / widths.length : 0,
    pairs: band.pairs,
    ok: band.ok,
  };
}
