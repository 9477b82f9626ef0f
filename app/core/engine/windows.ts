/** When a direction of a line has green at a junction, and how long the road to the next one takes. */
import type { Direction, GreenWindow, Heading, Intersection, Phase } from '../model/line.ts';
import { num } from '../model/numbers.ts';
import { type Headed, itEffPhases, phaseServe } from '../model/phase-serve.ts';
import { lineAxis, phaseType } from '../model/phase-types.ts';
import { phaseTime } from './scaling.ts';

const SAME = 1e-6;

/** `x` within [0, C). */
export function modC(x: number, C: number): number {
  const r = x % C;
  if (r > 0) return r;
  // A value just below 0 may round up to C itself.
  return r + C < C ? r + C : 0;
}

/** `x` within (-C/2, C/2]. */
export function normSigned(x: number, C: number): number {
  const r = modC(x, C);
  return r > C / 2 + SAME ? r - C : r;
}

/** The phase that releases the approach from which a direction enters. */
export function thruKeyFor(dir: Heading | string): string {
  return { 东: 'w_thru', 西: 'e_thru', 南: 'n_thru' }[dir as '东' | '西' | '南'] ?? 's_thru';
}

const serves = ({ k, coord }: Phase, line: Headed, dir: Direction): boolean =>
  coord !== false && phaseServe(k, line, coord)[dir];

/** The green of one direction in one phase list, in seconds after its first phase begins. */
export function greenWindowOfPhases(phases: readonly Phase[], line: Headed, dir: Direction): GreenWindow {
  const segs: [number, number][] = [];
  let t = 0;
  for (const phase of phases) {
    const end = t + phaseTime(phase);
    if (serves(phase, line, dir)) {
      const last = segs.at(-1);
      if (last && Math.abs(last[1] - t) <= SAME) last[1] = end;
      else segs.push([t, end]);
    }
    t = end;
  }
  const C = t;
  if (segs.length > 1 && Math.abs(segs.at(-1)![1] - C) <= SAME && Math.abs(segs[0][0]) <= SAME) {
    segs[0][0] = segs.pop()![0] - C;
  }
  let main: readonly [number, number] = [0, 0];
  for (const seg of segs) if (seg[1] - seg[0] > main[1] - main[0]) main = seg;
  return { start: main[0], len: main[1] - main[0], C, segs };
}

export function itWindows(it: Intersection, line: Headed): { up: GreenWindow; down: GreenWindow } {
  const phases = itEffPhases(it);
  return { up: greenWindowOfPhases(phases, line, 'up'), down: greenWindowOfPhases(phases, line, 'down') };
}

/** Every usable green interval as start and length; the window's own where it lists none. */
export function intervalsOf(window: GreenWindow): [start: number, len: number][] {
  const list = window.segs
    .map(([start, end]): [number, number] => [start, end - start])
    .filter(([, len]) => len > SAME);
  return list.length || window.len <= SAME ? list : [[window.start, window.len]];
}

/** The straight and the left-turn phase of the line's own road among a junction's own phases. */
export interface AxisPhases {
  straightIdx: number;
  straightTime: number;
  leftIdx: number;
  leftTime: number;
}

export function axisPhasesOf(it: { readonly phases: readonly Phase[] }, line: Headed): AxisPhases {
  const axis = lineAxis(line);
  const types = it.phases.map((p) => phaseType(p.k));
  const straightIdx = types.findIndex((t) => t.axis === axis && !t.left && !t.dir);
  const leftIdx = types.findIndex((t) => t.axis === axis && t.left);
  const timeAt = (i: number) => (i < 0 ? 0 : num(it.phases[i].time, 0));
  return { straightIdx, straightTime: timeAt(straightIdx), leftIdx, leftTime: timeAt(leftIdx) };
}
