/**
 * An arterial as one corridor: what the average vehicle meets under its green wave, and what it would meet if the
 * junctions knew nothing of each other and it arrived at any moment.
 */
import { timedAt } from '../../archive/sync/line-timing.ts';
import { bandStat, coordinatedMode, lineCycle, lineSpeed, lineTotalDist } from '../../core/engine/index.ts';
import type { Band, CoordMode, Direction, Line, Solution } from '../../core/model/line.ts';
import { clamp, mean, num } from '../../core/model/numbers.ts';
import type { WaveEnd } from '../../live/timing/wave.ts';
import type { EvalWindow } from '../window.ts';
import { coordinatedGreens } from './segment-grades.ts';

interface LineEvalFigures {
  /** km/h. */
  speed: number;
  /** Travel time and delay by the time of a free road. */
  ttr: number;
  dr: number;
  /** Over the whole line. */
  stops: number;
  /** Share of vehicles that never stop, %. */
  pass: number;
  /** Share of the coordinated green that the band fills, %. */
  gu: number;
  /** s. */
  band: number;
  bandRatio: number;
  /** Time of a free road by travel time, %. */
  eff: number;
}
export type CurveName = 'speed' | 'ttr' | 'dr' | 'stops' | 'pass';
type Curves = Record<CurveName, number[]>;

interface LineFacts {
  ok: true;
  n: number;
  /** Length, m. */
  L: number;
  C: number;
  lineName: string;
  savedAt: string;
  win: EvalWindow;
}

export interface UnsolvedEval extends LineFacts {
  optimized: false;
}

export interface SolvedEval extends LineFacts {
  optimized: true;
  v: number;
  dir: CoordMode;
  two: boolean;
  bandUp: number;
  bandDown: number;
  /** Whether the band runs through; else the width is the mean of its sections. */
  bUpFull: boolean;
  bDnFull: boolean;
  /** At so many junctions the wave ends, in a direction that counts: cars arrive there as without coordination. */
  ended: number;
  gAvg: number;
  /** Time over the free road, s. */
  t0: number;
  lam: number;
  cur: LineEvalFigures;
  base: LineEvalFigures;
  cs: Curves;
  bs: Curves;
}
export type LineEvalResult = UnsolvedEval | SolvedEval;

const CURVES: readonly CurveName[] = ['speed', 'ttr', 'dr', 'stops', 'pass'];

/** Within the window no flow changes: every curve is level. */
function curvesOf(figures: LineEvalFigures, win: EvalWindow): Curves {
  return Object.fromEntries(CURVES.map((name) => [name, win.xs.map(() => figures[name])])) as Curves;
}

function widthOf(band: Band | null | undefined): { width: number; full: boolean } {
  const { full, avg } = bandStat(band);
  return full > 0 ? { width: full, full: true } : { width: avg, full: false };
}

/** The figure of the direction that counts; of both, what `join` makes of the two. */
function ofMode(
  mode: CoordMode,
  up: number,
  down: number,
  join: (up: number, down: number) => number,
): number {
  if (mode === 'outbound') return up;
  return mode === 'inbound' ? down : join(up, down);
}

function meanGreen(line: Line, plan: Solution, mode: CoordMode): number {
  const down = coordinatedGreens(line, plan, 'down');
  const greens = coordinatedGreens(line, plan, 'up').map((green, i) =>
    ofMode(mode, green, down[i], Math.max),
  );
  const found = greens.filter((green) => green > 0);
  return mean(found);
}

interface Corridor {
  junctions: number;
  /** Of these, so many where the wave ends. */
  ended: number;
  cycle: number;
  /** Mean coordinated green, s. */
  green: number;
  /** Band by cycle. */
  ratio: number;
  /** Length, m. */
  length: number;
  /** Time over the free road, s. */
  free: number;
}

/** The corridor with its green wave, and without one. */
function drive({ junctions: n, ended, cycle: C, green, ratio, length, free }: Corridor) {
  const lam = clamp(green / C, 0.05, 0.95);
  // Inside the band nobody stops; outside it arrivals stay random.
  const randomDelay = (C * (1 - lam) ** 2) / 2;
  const onGreen = clamp(ratio + (1 - ratio) * lam, lam, 0.999);
  const progression = clamp((1 - onGreen) / (1 - lam), 0.05, 1);
  const figures = (delay: number, stops: number, pass: number): LineEvalFigures => {
    const T = free + delay;
    return {
      speed: (length / T) * 3.6,
      ttr: T / free,
      dr: (T - free) / free,
      stops,
      pass,
      gu: 0,
      band: 0,
      bandRatio: pass,
      eff: (free / T) * 100,
    };
  };
  const base = figures(n * randomDelay, n * (1 - lam), lam ** n * 100);
  const met = n - ended;
  // Of the cars inside the band, those go on that find green where it ends.
  const share = ratio * lam ** ended;
  const cur: LineEvalFigures = {
    ...figures(
      randomDelay * (met * progression + ended),
      (met * (1 - ratio) + ended) * (1 - lam),
      share * 100,
    ),
    gu: clamp((share * C) / green, 0, 1) * 100,
    band: share * C,
  };
  return { lam, cur, base };
}

export function lineEval(
  line: Line,
  plan: Solution | null,
  direction: CoordMode,
  win: EvalWindow,
  ends: readonly Pick<WaveEnd, 'dirs'>[] = [],
): LineEvalResult | null {
  const n = line.intersections.length;
  if (n < 2) return null;
  const L = lineTotalDist({ intersections: line.intersections.slice(1) });
  const facts = { ok: true as const, n, L, lineName: line.name || '', win };
  if (!plan?.ok)
    return { ...facts, optimized: false, C: num(line.commonCycle) || lineCycle(line), savedAt: '' };
  const C = num(plan.C, num(line.commonCycle)) || 100;
  if (L <= 0) return null;

  const dir = (coordinatedMode(plan) as CoordMode) || direction;
  const v = ofMode(dir, lineSpeed(line, 'up'), lineSpeed(line, 'down'), (up, down) => (up + down) / 2);
  const [up, down] = [widthOf(plan.bandUp), widthOf(plan.bandDown)];
  const ratio = ofMode(dir, clamp(up.width / C, 0, 1), clamp(down.width / C, 0, 1), Math.min);
  const gAvg = meanGreen(line, plan, dir) || 0.45 * C;
  const t0 = L / (v / 3.6);
  const counts = (of: Direction) => dir !== (of === 'up' ? 'inbound' : 'outbound');
  const ended = ends.filter(({ dirs }) => dirs.some(counts)).length;
  const driven = drive({ junctions: n, ended, cycle: C, green: gAvg, ratio, length: L, free: t0 });
  return {
    ...facts,
    optimized: true,
    C,
    v,
    dir,
    two: dir === 'two-way',
    bandUp: up.width,
    bandDown: down.width,
    bUpFull: up.full,
    bDnFull: down.full,
    ended,
    gAvg,
    t0,
    ...driven,
    cs: curvesOf(driven.cur, win),
    bs: curvesOf(driven.base, win),
    savedAt: timedAt(line) || '',
  };
}
