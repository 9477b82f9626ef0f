/**
 * The phase sequences that a junction may run instead of its own, so that one direction of the line keeps green
 * while the other has stopped or not yet started.
 */
import type { Direction, Intersection, OverlapCandidate, Phase } from '../model/line.ts';
import { num } from '../numbers.ts';
import type { Headed } from '../phase-serve.ts';
import { lineAxis, phaseType } from '../phase-types.ts';
import { type AxisPhases, axisPhasesOf, thruKeyFor } from './windows.ts';

const WORD = { up: '上行', down: '下行' } as const;
const DIRECTIONS = ['up', 'down'] as const;
const round = (x: number): number => Math.floor(x + 0.5);
const copy = (phases: readonly Phase[]): Phase[] => phases.map((p) => ({ ...p }));
const overlapPhase = (k: string, time: number): Phase => ({ k, coord: true, time, overlap: true });
const keysOf = (phases: readonly Phase[]): string => phases.map((p) => p.k).join();

/** One release next to the straight phase; the other direction gets its release in the old left turn's place. */
function oneRelease(
  base: readonly Phase[],
  line: Headed,
  { straightIdx, straightTime, leftTime }: AxisPhases,
  dir: Direction,
  first: boolean,
): OverlapCandidate {
  const phases = copy(base);
  const own = dir === 'up' ? line.upDir : line.downDir;
  const other = dir === 'up' ? line.downDir : line.upDir;
  const left = phases.find((p) => ((t) => t.axis === lineAxis(line) && t.left)(phaseType(p.k)));
  if (left) Object.assign(left, { k: thruKeyFor(other), coord: true, overlap: true });
  phases[straightIdx].time = round(straightTime - leftTime);
  phases.splice(first ? straightIdx : straightIdx + 1, 0, overlapPhase(thruKeyFor(own), round(leftTime)));
  return {
    key: `${dir}_${first ? 'before' : 'after'}`,
    label: `${WORD[dir]}搭接·${first ? '通行在前' : '直行在前'}`,
    phases,
  };
}

/** Puts other phases in the straight phase's place and leaves out the left turn. */
function replaceAxis(base: readonly Phase[], axis: AxisPhases, instead: readonly Phase[]): Phase[] {
  return base.flatMap((p, i) =>
    i === axis.straightIdx ? copy(instead) : i === axis.leftIdx ? [] : [{ ...p }],
  );
}

/** Straight and left turn of each heading together, one heading after the other. */
function mergedLeft(
  base: readonly Phase[],
  line: Headed,
  axis: AxisPhases,
  dir: Direction,
): OverlapCandidate {
  const sum = axis.straightTime + axis.leftTime;
  const half = sum / 2;
  const even = Math.abs(half - Math.round(half)) <= 1e-9;
  const times = even ? [half, half] : [Math.floor(half) + 1, Math.floor(half)];
  const keys = [line.upDir, line.downDir].map((d) => `${thruKeyFor(d)[0]}_tl`);
  if (dir === 'down') keys.reverse();
  const heading = { e: '东', w: '西', s: '南' }[keys[0][0] as 'e' | 'w' | 's'] ?? '北';
  return {
    key: `tl_${dir}`,
    label: `${WORD[dir]}单边放·直左合并（${heading}直左在前）`,
    phases: replaceAxis(
      base,
      axis,
      keys.map((k, i) => overlapPhase(k, times[i])),
    ),
  };
}

const ORDERS = ['SEW', 'SWE', 'ESW', 'WSE', 'EWS', 'WES'] as const;

/** Two releases and the straight phase between them, in every order. */
function twoReleases(base: readonly Phase[], line: Headed, axis: AxisPhases): OverlapCandidate[] {
  const left = round(axis.leftTime);
  const parts: Record<string, { phase: Phase; name: string }> = {
    S: {
      phase: {
        k: base[axis.straightIdx].k,
        coord: true,
        time: round(axis.straightTime - axis.leftTime),
        overlap: false,
      },
      name: '直行',
    },
    E: { phase: overlapPhase(thruKeyFor(line.upDir), left), name: `${line.upDir}通行` },
    W: { phase: overlapPhase(thruKeyFor(line.downDir), left), name: `${line.downDir}通行` },
  };
  return ORDERS.map((order, i) => {
    const segments = [...order].map((c) => parts[c]);
    const place = { 0: '在前', 1: '居中', 2: '在后' }[order.indexOf('S') as 0 | 1 | 2];
    return {
      key: `bisplit_${i}`,
      label: `分向双搭接·直行${place}（${segments.map((s) => s.name).join('→')}）`,
      phases: replaceAxis(
        base,
        axis,
        segments.map((s) => s.phase),
      ),
    };
  });
}

/** All candidates; the first is always the junction's own sequence. Nothing given is changed. */
export function overlapCandidates(
  it: Pick<Intersection, 'phases'>,
  line: Headed,
  minOverlapTime: number,
): OverlapCandidate[] {
  const base = it.phases ?? [];
  const list: OverlapCandidate[] = [{ key: 'none', label: '不搭接', phases: copy(base) }];
  const axis = axisPhasesOf({ phases: base }, line);
  if (axis.straightIdx < 0) return list;
  const { straightTime: G, leftTime: L } = axis;
  const split = L >= 5 && G - L >= 5;
  if (split) {
    for (const dir of DIRECTIONS) {
      for (const first of [true, false]) list.push(oneRelease(base, line, axis, dir, first));
    }
  }
  if (G >= 5 && L >= 5 && G - L < Math.max(5, num(minOverlapTime, 15))) {
    for (const dir of DIRECTIONS) list.push(mergedLeft(base, line, axis, dir));
  }
  if (split) {
    const known = new Set(list.map((c) => keysOf(c.phases)));
    list.push(...twoReleases(base, line, axis).filter((c) => !known.has(keysOf(c.phases))));
  }
  return list;
}
