/**
 * What is known of a plan that was solved earlier: its phases and offsets stand, while greens, waits and bands are
 * counted anew. Until the end of 2026 a phase key that names one direction stood on arterials for the traffic that
 * travels there, not for its approach, and plans stored then hold the greens of their directions the wrong way round.
 * To solve them again would shift offsets that were issued.
 */
import {
  type Band,
  DIRECTIONS,
  type Direction,
  type GreenWindow,
  type Line,
  type Phase,
  type SavedPlan,
  type Solution,
} from '../model/line.ts';
import { num, sum } from '../model/numbers.ts';
import { type Headed, itEffPhases } from '../model/phase-serve.ts';
import { bandForDir, leastBand } from './bands.ts';
import { plainRun, type SolveSettings, solveRunning, withBands, writtenAs } from './solver.ts';
import { greenWindowOfPhases, intervalsOf, itWindows, modC, normSigned } from './windows.ts';

type Greens = Pick<GreenWindow, 'start' | 'len' | 'segs'>;
interface GreenRow<W> {
  upWin: W;
  downWin: W;
}

const SAME = 1e-6;
const sameGreens = (a: Greens, b: Greens): boolean =>
  a.segs.length === b.segs.length &&
  a.segs.every((seg, i) => seg.every((time, end) => Math.abs(time - b.segs[i][end]) < SAME));

/** Whether a stored row holds for each direction the greens of the other one. */
export function isCrossed(row: GreenRow<Greens>, phases: readonly Phase[], line: Headed): boolean {
  const [up, down] = DIRECTIONS.map((dir) => greenWindowOfPhases(phases, line, dir));
  return !sameGreens(up, down) && sameGreens(row.upWin, down) && sameGreens(row.downWin, up);
}

export const uncrossed = <R extends GreenRow<unknown>>(row: R): R => ({
  ...row,
  upWin: row.downWin,
  downWin: row.upWin,
});

/** The green that a head car meets with the least deviation, and that deviation. */
function metBy(window: GreenWindow, arrives: number, offset: number): [window: GreenWindow, off: number] {
  const met = intervalsOf(window).map(([start, len]): [GreenWindow, number] => [
    { ...window, start, len },
    normSigned(offset + start - arrives, window.C),
  ]);
  return met.sort(([, a], [, b]) => Math.abs(a) - Math.abs(b))[0] ?? [{ ...window }, 0];
}

type Judged = Pick<SolveSettings, 'minBandWidth'>;

/** The same phases and offsets, with the waits and bands that they bring. */
function recounted(line: Line, solution: Solution, settings: Judged): Solution {
  const { C, wUp, wDn } = solution;
  const rows = solution.rows.map((row) => {
    const [upWin, rUp] = metBy(row.upWin, row.aUp, row.offset);
    const [downWin, rDn] = metBy(row.downWin, row.aDn, row.offset);
    const cost = wUp * Math.abs(rUp) + wDn * Math.abs(rDn);
    return { ...row, upWin, downWin, rUp, rDn, cost, base: plainRun(line, row.it.phases, row, C, wUp, wDn) };
  });
  const offsets = rows.map(({ offsetRel }) => offsetRel);
  const [up, down] = DIRECTIONS.map((dir) => bandForDir(line, C, offsets, dir, rows, leastBand(settings)));
  return { ...solution, rows, ...withBands(up, down, wUp, wDn), cost: sum(rows, 'cost') };
}

/** A stored solution as its junctions release the traffic. It is written as it was stored. */
export function asReleased(line: Line, solution: Solution, settings: Judged): Solution {
  let crossed = false;
  const rows = solution.rows.map((row) => {
    if (!isCrossed(row, row.cand.phases, line)) return row;
    crossed = true;
    return uncrossed(row);
  });
  if (!crossed) return solution;
  return writtenAs(recounted(line, { ...solution, rows }, settings), () => solution);
}

/** Offsets are saved in whole seconds. */
const ROUNDING = 1;

/**
 * Solves a line for the phases that its junctions run, and for offsets that were saved with them: where solving gives
 * others, the saved ones are those that were issued.
 */
export function solvedWithOffsets(
  line: Line,
  offsets: readonly number[] | undefined,
  settings: SolveSettings,
) {
  const solution = solveRunning(line, settings);
  const { C, rows } = solution;
  if (!offsets || offsets.length !== rows.length) return solution;
  if (rows.every((row, i) => Math.abs(normSigned(row.offsetRel - offsets[i], C)) <= ROUNDING))
    return solution;
  const kept = rows.map((row, i) => {
    const offsetRel = modC(num(offsets[i]), C);
    return {
      ...row,
      offset: modC(rows[0].offset + offsetRel, C),
      offsetRel,
      offsetShown: Math.round(offsetRel) % C,
    };
  });
  return recounted(line, { ...solution, rows: kept }, settings);
}

/**
 * How much later a junction's cycle begins when its phases have been put into another order and each direction keeps its
 * greens; nothing where that can't be.
 */
function laterBy(greens: readonly (readonly [former: Greens, now: Greens])[], C: number): number | undefined {
  const isSame = ([former, now]: (typeof greens)[number], later: number): boolean =>
    former.segs.length === now.segs.length &&
    now.segs.every(([from, to]) =>
      former.segs.some(
        ([start, end]) =>
          Math.abs(normSigned(from + later - start, C)) < SAME && Math.abs(to - from - end + start) < SAME,
      ),
    );
  const [former, now] = greens.find(([, { segs }]) => segs.length) ?? [];
  const shifts = former && now ? former.segs.map(([start]) => start - now.segs[0][0]) : [0];
  return shifts.find((later) => greens.every((pair) => isSame(pair, later)));
}

/**
 * Solves a line whose junctions have been put in reverse order, as `former` solved it before. Where both directions weigh the
 * same, nothing changes on the street. Else the one that is 上行 now gets what it weighs, and the junction at the end keeps
 * its time of day: arterials that cross count on that.
 */
export function solvedTurned(line: Line, former: Solution, settings: SolveSettings): Solution {
  const { C, wUp, wDn } = former;
  const rows = former.rows.toReversed();
  const shifts = rows.map(({ upWin, downWin }, i) => {
    const { up, down } = itWindows(line.intersections[i], line);
    return laterBy(
      [
        [downWin, up],
        [upWin, down],
      ],
      C,
    );
  });
  const isKept = wUp === wDn && !shifts.includes(undefined);
  const begins = rows.map(({ offset }, i) => offset + (shifts[i] ?? 0));
  const [begin] = begins;
  const offsets = begins.map((time) => modC(time - begin, C));
  const solution = solvedWithOffsets(line, isKept ? offsets : undefined, settings);
  const later = begin - solution.rows[0].offset;
  for (const row of solution.rows) {
    row.offset = modC(row.offset + later, solution.C);
    row.aUp += later;
    row.aDn += later;
  }
  return solution;
}

interface GivenTiming {
  phases: readonly Phase[];
  /** After the first junction's cycle, s. */
  offset: number;
}

/** The bands of a line by the phases and offsets that its junctions were given. One without phases ends them. */
export function bandsAsGiven(
  line: Line,
  C: number,
  given: readonly GivenTiming[],
  settings: Judged,
): Record<Direction, Band> {
  const offsets = given.map(({ offset }) => offset);
  const rows = given.map(({ phases }) => ({
    upWin: greenWindowOfPhases(phases, line, 'up'),
    downWin: greenWindowOfPhases(phases, line, 'down'),
  }));
  const band = (dir: Direction) => bandForDir(line, C, offsets, dir, rows, leastBand(settings));
  return { up: band('up'), down: band('down') };
}

/** How wide the bands of a saved plan are: as saved, unless its phases and offsets tell another width. */
export function savedBands(plan: SavedPlan, settings: Judged): Record<Direction, number> {
  const { intersections = [], offsets = [], cycleTime: C } = plan;
  const saved = { up: num(plan.outBand?.bandwidth), down: num(plan.inBand?.bandwidth) };
  if (!(C > 0) || intersections.length < 2 || offsets.length !== intersections.length) return saved;
  const given = intersections.map((it, i) => ({ phases: itEffPhases(it), offset: offsets[i] }));
  const bands = bandsAsGiven(plan as unknown as Line, C, given, settings);
  const width = (dir: Direction): number => {
    const { width, rawWidth } = bands[dir];
    const isSaved =
      Math.abs(rawWidth - saved[dir]) <= ROUNDING ||
      (!saved[dir] && rawWidth <= leastBand(settings) + ROUNDING);
    return isSaved ? saved[dir] : width;
  };
  return { up: width('up'), down: width('down') };
}
