/** The colour that a direction sees at a junction: as the bars of time-space diagrams show it, and as its lamp does. */
import { type BarSeg, dirBarSegs } from '../arterial/diagram/signal-bars.ts';
import { modC } from '../core/engine/index.ts';
import { define, qv } from '../core/kit/registry.ts';
import type { Direction, Line, SolutionRow } from '../core/model/line.ts';
import type { LiveContext } from '../core/model/live.ts';
import type { ClockSec } from '../core/model/moments.ts';
import { num } from '../core/model/numbers.ts';
import { qvLineSolution } from '../core/work/line-solution.ts';
import { wholeOffset } from '../live/cars/line-cars.ts';
import { approachesOf } from '../live/signal/lamps.ts';
import { coordLamp, qvLiveCtx } from '../live/signal/signal.ts';

interface LampAt {
  c: BarSeg['c'];
  remain: number;
}
export const LAMP_WORD = { g: '绿', y: '黄', r: '红' } as const;

const TOUCH = 1e-9;
const RANK = ['g', 'y', 'r'] as const;

/** Where two colours meet, as when a green began in the cycle before, the bars draw the green on top. */
function colourAt(segs: readonly BarSeg[], at: number, C: number): LampAt['c'] {
  const found = segs.filter(({ t0, t1 }) =>
    [at, at - C, at + C].some((time) => time >= t0 - TOUCH && time < t1 - TOUCH),
  );
  return RANK.find((c) => found.some((seg) => seg.c === c)) ?? 'r';
}

export function qvRunSeg(
  row: Pick<SolutionRow, 'offset' | 'upWin' | 'downWin'>,
  dir: Direction,
  t: number,
  C: number,
): LampAt {
  const at = modC(t - num(row.offset), C);
  const segs = dirBarSegs(dir === 'up' ? row.upWin : row.downWin, C);
  const c = colourAt(segs, at, C);
  const changes = segs
    .flatMap(({ t0, t1 }) => [t0, t1])
    .map((time) => modC(time - at, C))
    .filter((wait) => wait > TOUCH && colourAt(segs, modC(at + wait, C), C) !== c);
  return { c, remain: changes.length ? Math.min(...changes) : C - at };
}

const COLOUR = { green: 'g', yellow: 'y', red: 'r' } as const;

/** What a line's plan has a junction show, whatever runs there. */
function plannedLamps(line: Line, i: number): LiveContext | null {
  const solution = qvLineSolution(line);
  const row = solution?.rows[i];
  if (!row) return null;
  const { C, rows } = solution;
  const plan = qv.qvEntryOf(row.it)?.plan;
  return qvLiveCtx({ phases: row.cand.phases, plan, C, offset: wholeOffset(row, rows, C) });
}

/**
 * The lamps along a line, by the clock of the day: those on the street, with a glide that goes on there. Where the wave
 * ends, and outside the line's hours, views show the plan and say so.
 */
export function lampsAlong(line: Line): (i: number, dir: Direction, second: ClockSec) => LampAt {
  const { ends, rests } = qv.qvWaveNow(line);
  const contexts = line.intersections.map((it, i) =>
    rests || ends.some((end) => end.i === i) ? plannedLamps(line, i) : qv.qvLiveCtxNow(it, line),
  );
  const approach = approachesOf(line);
  return (i, dir, second) => {
    const lamp = coordLamp(contexts[i], approach[dir], second);
    return lamp ? { c: COLOUR[lamp.seg], remain: lamp.remain } : { c: 'r', remain: 0 };
  };
}

const table = { qvRunSeg };
type LampTable = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends LampTable {}
}

export function install(): void {
  define(table);
}
