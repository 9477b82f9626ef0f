/**
 * Green waves that the lamps keep. Where two arterials cross there is one set of lamps, so both have to count on the
 * same timing. The streets lie where they lie: cycle, speeds and phases that suit them are searched.
 */
import {
  applyOverlapPolicy,
  bandForDir,
  commitSolution,
  enteredTime,
  modC,
  qvScaleTimesToC,
  type SolveSettings,
  solveArterial,
  unifyCycle,
} from '../../app/core/engine/index.ts';
import type { Line, Phase, Solution } from '../../app/core/model/line.ts';
import { sum } from '../../app/core/model/numbers.ts';
import { wholeOffset } from '../../app/live/cars/line-cars.ts';

export type Speeds = [up: number, down: number];
/** The phases of crossings by name. */
export type Crossings = Map<string, Phase[]>;
interface Waves {
  C: number;
  speeds: Speeds[];
  crossings: Crossings;
}

interface Streets {
  arterials: number;
  /** Where two arterials cross, each on a cycle of its own. */
  crossings: Crossings;
  cycles: readonly number[];
  speeds: readonly Speeds[];
  settings: SolveSettings;
  lineOf(arterial: number, speeds: Speeds, crossings: Crossings): Line;
}

/** Left turns may go before or after the straight phase of their street. */
const ORDERS = [
  ['ew_str', 'ew_left', 'ns_str', 'ns_left'],
  ['ew_left', 'ew_str', 'ns_str', 'ns_left'],
  ['ew_str', 'ew_left', 'ns_left', 'ns_str'],
];
/** So many seconds a phase may get more or less than its traffic asks for. */
const LEEWAY = 6;
/** Narrower bands are hardly worth their name, s. */
const NARROW = 8;
/** Controllers count whole seconds, which costs a band no more than this, s. */
const ROUNDING = 1;

/** Chooses phases and offsets for a cycle. */
export function optimise(line: Line, C: number, settings: SolveSettings): Solution {
  unifyCycle(line, C);
  applyOverlapPolicy(line, settings);
  commitSolution(line, solveArterial(line, settings));
  line.solution = solveArterial(line, settings);
  return line.solution;
}

function startOf(phases: readonly Phase[], k: string): number {
  const before = phases.slice(
    0,
    phases.findIndex((p) => p.k === k),
  );
  return sum(before, 'time');
}

/** The phases in which the second street's green begins so long after the first one's, as near to those given as can be. */
function timedFor(phases: readonly Phase[], apart: number): Phase[] | null {
  const steps = Array.from({ length: 2 * LEEWAY + 1 }, (_, n) => n - LEEWAY);
  let best: Phase[] | null = null;
  let least = Number.POSITIVE_INFINITY;
  for (const order of ORDERS) {
    const own = order.map((k) => phases.find((p) => p.k === k)!);
    for (const a of steps) {
      for (const b of steps) {
        for (const c of steps) {
          const changes = [a, b, c, -a - b - c];
          const changed = changes.reduce((sum, x) => sum + x * x, 0);
          if (changed >= least || Math.abs(changes[3]) > LEEWAY) continue;
          const timed = own.map((p, n) => {
            const time = p.time + changes[n];
            return { ...p, time, formerTime: enteredTime(p), scaledTime: time };
          });
          if (startOf(timed, 'ns_str') - startOf(timed, 'ew_str') !== apart) continue;
          best = timed;
          least = changed;
        }
      }
    }
  }
  return best;
}

const nameOf = (line: Line, i: number): string => line.intersections[i].name;
const bandsOf = ({ bandUp, bandDown }: Solution): number[] => [bandUp!.width, bandDown!.width];

/** The bands that the lamps leave, when a crossing follows the first line that it stands in. */
function keptBands(lines: readonly Line[], line: Line): number[] {
  const { C, rows } = line.solution!;
  const offsets = rows.map((_, i) => {
    const first = lines.find((other) => other.intersections.some(({ name }) => name === nameOf(line, i)))!;
    const lamps = first.solution!.rows;
    return wholeOffset(lamps.find(({ it }) => it.name === nameOf(line, i))!, lamps, C);
  });
  return (['up', 'down'] as const).map(
    (dir) => bandForDir(line, C, offsets, dir, structuredClone(rows), 0).rawWidth,
  );
}

/** An arterial at some speeds, and when its greens at the crossings begin. */
interface Course {
  speeds: Speeds;
  eastward: boolean;
  greens: Map<string, number>;
}

export function searchWaves({ arterials, crossings, cycles, speeds, settings, lineOf }: Streets): Waves {
  let best: Waves | null = null;
  let most = 0;
  for (const C of cycles) {
    const usual: Crossings = structuredClone(crossings);
    for (const phases of usual.values()) qvScaleTimesToC(phases, C);
    const courses = Array.from({ length: arterials }, (_, l) =>
      speeds.flatMap((pair): Course[] => {
        const line = lineOf(l, pair, usual);
        const solution = optimise(line, C, settings);
        if (Math.min(...bandsOf(solution)) < NARROW) return [];
        const shared = solution.rows.filter(({ it }) => usual.has(it.name));
        const greens = shared.map(({ it, offset, upWin }) => [it.name, offset + upWin.start] as const);
        return [{ speeds: pair, eastward: line.upDir === '东', greens: new Map(greens) }];
      }),
    );

    const known = new Map<string, Phase[] | null>();
    const timing = (name: string, apart: number) => {
      const key = `${name} ${apart}`;
      if (!known.has(key)) known.set(key, timedFor(usual.get(name)!, apart));
      return known.get(key)!;
    };
    const judge = (chosen: readonly Course[], timed: Crossings) => {
      const lines = chosen.map((course, l) => lineOf(l, course.speeds, timed));
      for (const line of lines) optimise(line, C, settings);
      let sum = 0;
      for (const line of lines) {
        const claimed = bandsOf(line.solution!);
        const kept = keptBands(lines, line);
        if (kept.some((width, i) => width < Math.max(NARROW, claimed[i] - ROUNDING))) return;
        sum += Math.min(...kept);
      }
      if (sum > most) {
        most = sum;
        best = { C, speeds: chosen.map((course) => course.speeds), crossings: timed };
      }
    };
    /** Adds one arterial after the other, as long as a timing suits both at every crossing. */
    const choose = (chosen: readonly Course[], timed: Crossings) => {
      if (chosen.length === arterials) judge(chosen, timed);
      for (const course of courses[chosen.length] ?? []) {
        const more = new Map(timed);
        const fits = [...course.greens].every(([name, green]) => {
          const other = chosen.find(({ greens }) => greens.has(name));
          if (!other) return true;
          const later = green - other.greens.get(name)!;
          const phases = timing(name, Math.round(modC(course.eastward ? -later : later, C)));
          if (phases) more.set(name, phases);
          return !!phases;
        });
        if (fits) choose([...chosen, course], more);
      }
    };
    choose([], new Map());
  }
  if (!best) throw new Error('no waves that suit the streets');
  return best;
}
