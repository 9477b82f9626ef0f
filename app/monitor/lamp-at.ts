/** The colour that a direction sees at a junction, as the bars of time-space diagrams show it. */
import { type BarSeg, dirBarSegs } from '../arterial/diagram/signal-bars.ts';
import { modC } from '../core/engine/index.ts';
import { define } from '../core/kit/registry.ts';
import type { Direction, SolutionRow } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';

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

const table = { qvRunSeg };
type LampTable = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends LampTable {}
}

export function install(): void {
  define(table);
}
