/**
 * Turns a line into a plan: a common cycle, for every junction a phase sequence and an offset, and the green
 * bands of both directions. Time 0 of a solve is the moment at which the up head car leaves the first junction.
 */

import {
  type Band,
  DIRECTIONS,
  type GreenWindow,
  type Intersection,
  type Line,
  type OverlapCandidate,
  type Phase,
  type Solution,
  type SolutionRow,
} from '../model/line.ts';
import { ensureLineShape, segTravel } from '../model/line-model.ts';
import { loneApproach } from '../model/lone-approach.ts';
import { num, sum } from '../model/numbers.ts';
import type { AppState } from '../model/state.ts';
import { bandForDir, countsAsThrough, leastBand, mergePair, type OffsetMerge } from './bands.ts';
import { candidateSource } from './overlap.ts';
import { phaseTime, qvNormalizeLinePhases, soundCycle } from './scaling.ts';
import { solvedFrom } from './solved-from.ts';
import { greenWindowOfPhases, intervalsOf, modC } from './windows.ts';

export type SolveSettings = Pick<
  AppState,
  'direction' | 'outWeight' | 'inWeight' | 'phaseScheme' | 'minOverlapTime' | 'minBandWidth'
>;

export const TIE = 1e-9;

export function weightsOf({ direction, outWeight, inWeight }: SolveSettings): [wUp: number, wDn: number] {
  if (direction === 'two-way') return [num(outWeight, 0.5), num(inWeight, 0.5)];
  return String(direction).startsWith('outbound') ? [1, 0] : [0, 1];
}

/** The directions that a solution coordinates. One that weighs nothing is left to chance, as with one direction alone. */
export function coordinatedMode({ mode, wUp, wDn }: Pick<Solution, 'mode' | 'wUp' | 'wDn'>): string {
  if (wUp > 0 === wDn > 0) return mode;
  return wUp > 0 ? 'outbound' : 'inbound';
}

/** A candidate at one pair of green intervals. */
export interface Trial extends OffsetMerge {
  cand: OverlapCandidate;
  upWin: GreenWindow;
  downWin: GreenWindow;
}

/** The lower cost is better; of equal ones, more green. */
export function isBetter(cost: number, green: number, keptCost: number, keptGreen: number): boolean {
  return cost < keptCost - TIE || (Math.abs(cost - keptCost) <= TIE && green > keptGreen + TIE);
}

/**
 * The best way to run a candidate, over every pair of its green intervals; of equally good ones the earlier.
 * None when a direction has no green.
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
  let best: OffsetMerge | null = null;
  let green = 0;
  for (const [upStart, upLen] of intervalsOf(upWin)) {
    for (const [downStart, downLen] of downs) {
      const merge = mergePair(aUp - upStart, aDn - downStart, C, wUp, wDn);
      if (best && !isBetter(merge.cost, upLen + downLen, best.cost, green)) continue;
      best = merge;
      green = upLen + downLen;
      upWin.start = upStart;
      upWin.len = upLen;
      downWin.start = downStart;
      downWin.len = downLen;
    }
  }
  if (!best) return null;
  const { A, B, f, rUp, rDn, cost } = best;
  return { A, B, f, rUp, rDn, cost, cand, upWin, downWin };
}

/** Without green in one direction there is nothing to merge: the other direction gets its ideal offset. */
function loneTrial(line: Line, cand: OverlapCandidate, aUp: number, aDn: number, C: number): Trial {
  const upWin = greenWindowOfPhases(cand.phases, line, 'up');
  const downWin = greenWindowOfPhases(cand.phases, line, 'down');
  const f = upWin.len > 0 ? modC(aUp - upWin.start, C) : downWin.len > 0 ? modC(aDn - downWin.start, C) : 0;
  return { A: f, B: f, f, rUp: 0, rDn: 0, cost: 0, cand, upWin, downWin };
}

/** How far the head cars are off when a junction runs its own phases. */
type Base = SolutionRow['base'];
/** Whether overlaps are tried at a junction. */
type OverlapRule = (it: Intersection, base: Base, C: number) => boolean;
/** Phases that were set by hand get an overlap only where the user has asked for one. */
const asMarked: OverlapRule = (it) => !!it.overlap && (it.phaseMode !== 'custom' || !!it.overlapTouched);

/** At which junctions the best phases are searched. The others run those that are stored. */
export type Searched = (i: number) => boolean;
const everywhere: Searched = () => true;

/** Where the strategy in the settings tries overlaps. What the user decided stays under "auto". */
export function overlapRule({ phaseScheme, minOverlapTime }: SolveSettings): OverlapRule {
  if (phaseScheme === 'single-side' || phaseScheme === 'sync') return () => phaseScheme === 'single-side';
  const least = num(minOverlapTime, 15) - TIE;
  return (it, base, C) => {
    if (it.overlapTouched) return !!it.overlap;
    if (it.phaseMode === 'custom') return false;
    const conflict = modC(base.rUp - base.rDn, C);
    return Math.min(conflict, C - conflict) >= least;
  };
}

/** A junction as the solver sees it: when the head cars reach it, and what it may run. */
interface Stop {
  it: Intersection;
  aUp: number;
  aDn: number;
  /** Its own sequence, and the others where overlaps may be tried or one was chosen. */
  candidates: () => OverlapCandidate[];
  searched: boolean;
}

/** The overlap that a junction runs, whatever it would be offered today. */
function runningOverlap({ overlapArrangement }: Intersection): OverlapCandidate | undefined {
  if (!overlapArrangement) return undefined;
  const { key, label, phases } = overlapArrangement;
  return {
    key,
    label,
    phases: phases.map(({ formerTime, scaledTime, cycleFrom, cycleTo, ...phase }) => phase),
  };
}

function stopsOf(
  line: Line,
  minOverlapTime: number,
  rule: OverlapRule,
  searchedAt: Searched,
): { stops: Stop[]; up: number; down: number } {
  const n = line.intersections.length;
  const aUp = [0];
  for (let i = 1; i < n; i++) aUp[i] = aUp[i - 1] + segTravel(line, i, 'up');
  const aDn: number[] = [];
  aDn[n - 1] = aUp[n - 1];
  let down = 0;
  for (let i = n - 2; i >= 0; i--) {
    const way = segTravel(line, i + 1, 'down');
    aDn[i] = aDn[i + 1] + way;
    down += way;
  }
  const stops = line.intersections.map((it, i) => {
    const searched = searchedAt(i);
    const onlyOwn = !searched || (rule === asMarked && !it.overlap && !it.overlapChoice);
    return {
      searched,
      it,
      aUp: aUp[i],
      aDn: aDn[i],
      candidates: candidateSource(it.phases, line, minOverlapTime, onlyOwn),
    };
  });
  return { stops, up: aUp[n - 1], down };
}

/** The sequences among which a junction's best one is looked for; the first of `all` is its own. */
function allowedAt(
  { it, searched }: Stop,
  all: OverlapCandidate[],
  isTried: () => boolean,
): OverlapCandidate[] {
  const running = runningOverlap(it);
  if (!searched) return [running ?? all[0]];
  const { overlapChoice } = it;
  if (!overlapChoice) return isTried() ? all : [all[0]];
  const chosen = all.find(({ key }) => key === overlapChoice);
  return [chosen ?? (running?.key === overlapChoice ? running : all[0])];
}

/** What the head cars meet at a junction that runs one phase list, at its best offset for both. */
export function plainRun(
  line: Line,
  phases: readonly Phase[],
  { aUp, aDn }: Pick<Stop, 'aUp' | 'aDn'>,
  C: number,
  wUp: number,
  wDn: number,
): Base {
  const [up, down] = DIRECTIONS.map((dir) => greenWindowOfPhases(phases, line, dir).start);
  const { rUp, rDn, cost } = mergePair(aUp - up, aDn - down, C, wUp, wDn);
  return { rUp, rDn, cost };
}

function solveStop(
  line: Line,
  i: number,
  stop: Stop,
  C: number,
  wUp: number,
  wDn: number,
  rule: OverlapRule,
): SolutionRow {
  const { it, aUp, aDn } = stop;
  const all = stop.candidates();
  const base = plainRun(line, all[0].phases, stop, C, wUp, wDn);
  const allowed = allowedAt(stop, all, () => rule(it, base, C));
  let best: Trial | null = null;
  for (const cand of allowed) {
    const trial = bestTrial(line, cand, aUp, aDn, C, wUp, wDn);
    if (!trial) continue;
    const green = trial.upWin.len + trial.downWin.len;
    if (!best || isBetter(trial.cost, green, best.cost, best.upWin.len + best.downWin.len)) best = trial;
  }
  const { cand, cost, f, rUp, rDn, upWin, downWin } = best ?? loneTrial(line, allowed[0], aUp, aDn, C);
  return {
    i,
    it,
    cand,
    cost,
    offset: f,
    offsetRel: 0,
    offsetShown: 0,
    rUp,
    rDn,
    upWin,
    downWin,
    aUp,
    aDn,
    overlapApplied: cand.key !== 'none',
    manualChoice: !!it.overlapChoice,
    base,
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

export const withBands = (bandUp: Band, bandDown: Band, wUp: number, wDn: number) => ({
  bandUp,
  bandDown,
  fullBandUp: bandUp.ok,
  fullBandDown: bandDown.ok,
  fullBand: wUp > 0 && wDn > 0 ? bandUp.ok && bandDown.ok : wUp > 0 ? bandUp.ok : bandDown.ok,
});

/**
 * A solution under another minimum band width. The same one when that changes nothing. The width is this page's choice
 * alone: written as JSON, the bands are judged by the usual one.
 */
export function judgedBy(solution: Solution, settings: Pick<SolveSettings, 'minBandWidth'>): Solution {
  const { bandUp, bandDown, wUp, wDn } = solution;
  if (!bandUp || !bandDown) return solution;
  const judge = (band: Band): Band => {
    const ok = countsAsThrough(band.rawWidth, leastBand(settings));
    return ok === band.ok ? band : { ...band, ok, width: ok ? band.rawWidth : 0 };
  };
  const [up, down] = [judge(bandUp), judge(bandDown)];
  if (up === bandUp && down === bandDown) return solution;
  const judged = { ...solution, ...withBands(up, down, wUp, wDn) };
  return writtenAs(judged, solution.toJSON ?? (() => judgedBy(judged, {})));
}

/** What the page alone makes of a solution is no edit: stored and sent is what was solved. */
export const writtenAs = (solution: Solution, toJSON: () => Solution): Solution =>
  Object.defineProperty(solution, 'toJSON', { value: toJSON });

/**
 * Prepares what stays the same from cycle to cycle. Each call of the function returned solves the line, which
 * must be normalised and have two junctions, for its common cycle and phase times of that moment. The phase
 * records in a solution are used again by the next call.
 */
export function arterialSolver(
  line: Line,
  settings: SolveSettings,
  rule: OverlapRule = asMarked,
  searched: Searched = everywhere,
): () => Solution {
  const [wUp, wDn] = weightsOf(settings);
  const { stops, up: travelUp, down: travelDown } = stopsOf(line, settings.minOverlapTime, rule, searched);
  const minBand = leastBand(settings);
  return () => {
    const C = soundCycle(line.commonCycle, line);
    qvNormalizeLinePhases(line, C);
    const rows = stops.map((stop, i) => solveStop(line, i, stop, C, wUp, wDn, rule));
    for (const row of rows) {
      row.offsetRel = modC(row.offset - rows[0].offset, C);
      const shown = Math.floor(row.offsetRel + 0.5);
      row.offsetShown = shown >= C ? 0 : shown;
    }
    const offsets = rows.map((row) => row.offsetRel);
    const bandUp = bandForDir(line, C, offsets, 'up', rows, minBand);
    const bandDown = bandForDir(line, C, offsets, 'down', rows, minBand);
    return {
      ok: true,
      C,
      rows,
      ...withBands(bandUp, bandDown, wUp, wDn),
      wUp,
      wDn,
      mode: settings.direction,
      travelUp,
      travelDown,
      cost: sum(rows, 'cost'),
    };
  };
}

/** Solves a line. The line itself is only normalised and its phase times scaled to the common cycle. */
export function solveArterial(line: Line, settings: SolveSettings, searched?: Searched): Solution {
  ensureLineShape(line);
  if (line.intersections.length < 2) return noSolution(settings.direction);
  const solution = arterialSolver(line, settings, asMarked, searched)();
  solution.from = solvedFrom(line);
  return solution;
}

/** Solves a line for the phases that its junctions run, in place of choosing new ones. */
export function solveRunning(line: Line, settings: SolveSettings): Solution {
  return solveArterial(line, settings, () => false);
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
      phases: phases.map((p) => ({
        k: p.k,
        ...loneApproach(p),
        coord: !!p.coord,
        time: phaseTime(p),
        overlap: !!p.overlap,
      })),
    };
  }
}
