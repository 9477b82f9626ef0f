/**
 * Turns a line into a plan: a common cycle, for every junction a phase sequence and an offset, and the green
 * bands of both directions. Time 0 of a solve is the moment at which the up head car leaves the first junction.
 */
import { ensureLineShape, lineCycle } from '../line-model.ts';
import type {
  GreenWindow,
  Intersection,
  Line,
  OverlapCandidate,
  Solution,
  SolutionRow,
} from '../model/line.ts';
import type { AppState } from '../model/state.ts';
import { num } from '../numbers.ts';
import { bandForDir, mergePair, type OffsetMerge } from './bands.ts';
import { overlapCandidates } from './overlap.ts';
import { phaseTime, qvNormalizeLinePhases } from './scaling.ts';
import { greenWindowOfPhases, intervalsOf, modC, segTravel } from './windows.ts';

export type SolveSettings = Pick<
  AppState,
  'direction' | 'outWeight' | 'inWeight' | 'phaseScheme' | 'minOverlapTime' | 'minBandWidth'
>;

const TIE = 1e-9;
export const MIN_CYCLE = 40;

/** A cycle as the engine takes it: whole seconds, at least 40. */
export const soundCycle = (value: unknown, line: Line): number =>
  Math.max(MIN_CYCLE, Math.floor(num(value, lineCycle(line) || 100) + 0.5));

export function weightsOf({ direction, outWeight, inWeight }: SolveSettings): [wUp: number, wDn: number] {
  if (direction === 'two-way') return [num(outWeight, 0.5), num(inWeight, 0.5)];
  return String(direction).startsWith('outbound') ? [1, 0] : [0, 1];
}

/** A candidate at one pair of green intervals. */
export interface Trial extends OffsetMerge {
  cand: OverlapCandidate;
  upWin: GreenWindow;
  downWin: GreenWindow;
}

/**
 * The cheapest way to run a candidate: over every pair of its green intervals, the lowest cost; of equal ones
 * the pair with more green, then the earlier. None when a direction has no green.
 */
export function bestTrial(
  line: Line,
  cand: OverlapCandidate,
  aUp: number,
  aDn: number,
  C: number,
  wUp: number,
  wDn: number,
): Trial | null {
  const upWin = greenWindowOfPhases(cand.phases, line, 'up');
  const downWin = greenWindowOfPhases(cand.phases, line, 'down');
  const downs = intervalsOf(downWin);
  let best: { merge: OffsetMerge; up: [number, number]; down: [number, number] } | null = null;
  for (const up of intervalsOf(upWin)) {
    for (const down of downs) {
      const merge = mergePair(aUp - up[0], aDn - down[0], C, wUp, wDn);
      if (!best || isBetter(merge.cost, up[1] + down[1], best.merge.cost, best.up[1] + best.down[1])) {
        best = { merge, up, down };
      }
    }
  }
  if (!best) return null;
  return {
    ...best.merge,
    cand,
    upWin: { ...upWin, start: best.up[0], len: best.up[1] },
    downWin: { ...downWin, start: best.down[0], len: best.down[1] },
  };
}

function isBetter(cost: number, green: number, keptCost: number, keptGreen: number): boolean {
  if (cost < keptCost - TIE) return true;
  return Math.abs(cost - keptCost) <= TIE && green > keptGreen;
}

/** Without green in one direction there is nothing to merge: the other direction gets its ideal offset. */
function loneTrial(line: Line, cand: OverlapCandidate, aUp: number, aDn: number, C: number): Trial {
  const upWin = greenWindowOfPhases(cand.phases, line, 'up');
  const downWin = greenWindowOfPhases(cand.phases, line, 'down');
  const f = upWin.len > 0 ? modC(aUp - upWin.start, C) : downWin.len > 0 ? modC(aDn - downWin.start, C) : 0;
  return { A: f, B: f, f, rUp: 0, rDn: 0, cost: 0, cand, upWin, downWin };
}

function allowed(it: Intersection, line: Line, minOverlapTime: number): OverlapCandidate[] {
  if (!it.overlapChoice && !it.overlap) {
    return [{ key: 'none', label: '不搭接', phases: it.phases.map((p) => ({ ...p })) }];
  }
  const all = overlapCandidates(it, line, minOverlapTime);
  return it.overlapChoice ? [all.find((c) => c.key === it.overlapChoice) ?? all[0]] : all;
}

/** When the head cars reach every junction. */
function arrivals(line: Line): { aUp: number[]; aDn: number[]; travelUp: number; travelDown: number } {
  const n = line.intersections.length;
  const aUp = [0];
  for (let i = 1; i < n; i++) aUp[i] = aUp[i - 1] + segTravel(line, i, 'up');
  const aDn: number[] = [];
  aDn[n - 1] = aUp[n - 1];
  for (let i = n - 2; i >= 0; i--) aDn[i] = aDn[i + 1] + segTravel(line, i + 1, 'down');
  return { aUp, aDn, travelUp: aUp[n - 1], travelDown: aDn[0] - aDn[n - 1] };
}

function solveJunction(
  line: Line,
  i: number,
  aUp: number,
  aDn: number,
  C: number,
  weights: [number, number],
  minOverlap: number,
): SolutionRow {
  const it = line.intersections[i];
  const candidates = allowed(it, line, minOverlap);
  let best: Trial | null = null;
  for (const cand of candidates) {
    const trial = bestTrial(line, cand, aUp, aDn, C, ...weights);
    if (!trial) continue;
    const green = trial.upWin.len + trial.downWin.len;
    if (!best || isBetter(trial.cost, green, best.cost, best.upWin.len + best.downWin.len)) best = trial;
  }
  const chosen =
    best ?? loneTrial(line, overlapCandidates({ phases: it.phases }, line, minOverlap)[0], aUp, aDn, C);
  const own = (['up', 'down'] as const).map((dir) => greenWindowOfPhases(it.phases, line, dir).start);
  const { rUp, rDn, cost } = mergePair(aUp - own[0], aDn - own[1], C, ...weights);
  return {
    i,
    it,
    cand: chosen.cand,
    cost: chosen.cost,
    offset: chosen.f,
    offsetRel: 0,
    offsetShown: 0,
    rUp: chosen.rUp,
    rDn: chosen.rDn,
    upWin: chosen.upWin,
    downWin: chosen.downWin,
    aUp,
    aDn,
    overlapApplied: chosen.cand.key !== 'none',
    manualChoice: !!it.overlapChoice,
    base: { rUp, rDn, cost },
  };
}

function noSolution(mode: string): Solution {
  const none = {
    fullBandUp: false,
    fullBandDown: false,
    fullBand: false,
    travelUp: 0,
    travelDown: 0,
    cost: 0,
  };
  return { ok: false, C: 0, rows: [], wUp: 0.5, wDn: 0.5, mode, ...none };
}

/** Solves a line. The line itself is only normalised and its phase times scaled to the common cycle. */
export function solveArterial(line: Line, settings: SolveSettings): Solution {
  ensureLineShape(line);
  const mode = settings.direction;
  if (line.intersections.length < 2) return noSolution(mode);
  const weights = weightsOf(settings);
  const [wUp, wDn] = weights;
  const C = soundCycle(line.commonCycle, line);
  qvNormalizeLinePhases(line, C);
  const { aUp, aDn, travelUp, travelDown } = arrivals(line);
  const minOverlap = num(settings.minOverlapTime, 15);
  const rows = line.intersections.map((_, i) =>
    solveJunction(line, i, aUp[i], aDn[i], C, weights, minOverlap),
  );
  for (const row of rows) {
    row.offsetRel = modC(row.offset - rows[0].offset, C);
    const shown = Math.floor(row.offsetRel + 0.5);
    row.offsetShown = shown >= C ? 0 : shown;
  }
  const offsets = rows.map((row) => row.offsetRel);
  const minBand = num(settings.minBandWidth, 5);
  const bandUp = bandForDir(line, C, offsets, 'up', rows, minBand);
  const bandDown = bandForDir(line, C, offsets, 'down', rows, minBand);
  return {
    ok: true,
    C,
    rows,
    bandUp,
    bandDown,
    wUp,
    wDn,
    mode,
    fullBandUp: bandUp.ok,
    fullBandDown: bandDown.ok,
    fullBand: wUp > 0 && wDn > 0 ? bandUp.ok && bandDown.ok : wUp > 0 ? bandUp.ok : bandDown.ok,
    travelUp,
    travelDown,
    cost: rows.reduce((sum, row) => sum + row.cost, 0),
  };
}

/** Stores the chosen sequences on the junctions. Their own phases stay as they are. */
export function commitSolution(line: Line, solution: Solution): void {
  for (const row of solution.rows) {
    const it = line.intersections[row.i];
    if (!it) continue;
    const { key, label, phases } = row.cand;
    if (key === 'none' || !Array.isArray(phases)) {
      delete it.overlapArrangement;
      continue;
    }
    it.overlapArrangement = {
      key,
      label,
      phases: phases.map((p) => ({ k: p.k, coord: !!p.coord, time: phaseTime(p), overlap: !!p.overlap })),
    };
  }
}
