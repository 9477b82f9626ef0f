/**
 * The phase sequences that a junction may run instead of its own, so that one direction of the line keeps green
 * while the other has stopped or not yet started.
 */
import {
  DIRECTIONS,
  type Direction,
  type Heading,
  type Intersection,
  type OverlapCandidate,
  type Phase,
} from '../model/line.ts';
import { num } from '../model/numbers.ts';
import type { Headed } from '../model/phase-serve.ts';
import { phaseType } from '../model/phase-types.ts';
import { type AxisPhases, axisPhasesOf, thruKeyFor } from './windows.ts';

/**
 * What a phase of a candidate lasts, as a place in the list that `timesOf` gives: a part of the straight and
 * the left-turn time, or (from OWN on) as long as the junction's own phase.
 */
const REST = 0;
const LEFT = 1;
const LARGER_HALF = 2;
const SMALLER_HALF = 3;
const OWN = 4;

const round = (x: number): number => Math.floor(x + 0.5);

function timesOf(base: readonly Phase[], G: number, L: number): number[] {
  const half = (G + L) / 2;
  const even = Math.abs(half - Math.round(half)) <= 1e-9;
  const smaller = even ? half : Math.floor(half);
  return [round(G - L), round(L), even ? half : smaller + 1, smaller, ...base.map((p) => p.time)];
}

type Part = [phase: Phase, time: number];

/** A candidate without its times. */
interface Layout {
  cand: OverlapCandidate;
  times: number[];
  /** The straight phase is long enough to be split, or too short to be more than merged with the left turn. */
  needs: 'split' | 'merge' | null;
}

const WORD = { up: '上行', down: '下行' } as const;
const keysOf = ({ phases }: { readonly phases: readonly Phase[] }): string => phases.map((p) => p.k).join();
const added = (k: string, time: number): Part => [{ k, coord: true, time: 0, overlap: true }, time];
const ownParts = (base: readonly Phase[]): Part[] => base.map((p, i) => [p, OWN + i]);

function layout(key: string, label: string, needs: Layout['needs'], parts: readonly Part[]): Layout {
  const phases = parts.map(([{ formerTime, scaledTime, cycleFrom, cycleTo, ...phase }]) => phase);
  return { cand: { key, label, phases }, times: parts.map(([, time]) => time), needs };
}

/** One release next to the straight phase; the other direction gets its release in the old left turn's place. */
function oneRelease(
  base: readonly Phase[],
  line: Headed,
  { straightIdx, leftIdx }: AxisPhases,
  dir: Direction,
  first: boolean,
): Layout {
  const [own, other] = dir === 'up' ? [line.upDir, line.downDir] : [line.downDir, line.upDir];
  const parts = ownParts(base);
  parts[leftIdx][0] = { ...base[leftIdx], k: thruKeyFor(other), coord: true, overlap: true };
  parts[straightIdx][1] = REST;
  parts.splice(first ? straightIdx : straightIdx + 1, 0, added(thruKeyFor(own), LEFT));
  const label = `${WORD[dir]}搭接·${first ? '通行在前' : '直行在前'}`;
  return layout(`${dir}_${first ? 'before' : 'after'}`, label, 'split', parts);
}

/** Puts other phases in the straight phase's place and leaves out the left turn. */
function replaceAxis(base: readonly Phase[], axis: AxisPhases, instead: readonly Part[]): Part[] {
  return ownParts(base).flatMap((part, i) =>
    i === axis.straightIdx ? instead : i === axis.leftIdx ? [] : [part],
  );
}

/** Straight and left turn of each approach together, one approach after the other. */
function mergedLeft(base: readonly Phase[], line: Headed, axis: AxisPhases, dir: Direction): Layout {
  const keys = [line.upDir, line.downDir].map((heading) => `${thruKeyFor(heading)[0]}_tl`);
  if (dir === 'down') keys.reverse();
  return layout(
    `tl_${dir}`,
    `${WORD[dir]}单边放·直左合并（${phaseType(keys[0]).n}在前）`,
    'merge',
    replaceAxis(base, axis, [added(keys[0], LARGER_HALF), added(keys[1], SMALLER_HALF)]),
  );
}

const ORDERS = ['SEW', 'SWE', 'ESW', 'WSE', 'EWS', 'WES'] as const;

/** Two releases and the straight phase between them, in every order. */
function twoReleases(base: readonly Phase[], line: Headed, axis: AxisPhases): Layout[] {
  const straight: Phase = { k: base[axis.straightIdx].k, coord: true, time: 0, overlap: false };
  const release = (heading: Heading): { part: Part; name: string } => {
    const key = thruKeyFor(heading);
    return { part: added(key, LEFT), name: `${phaseType(key).dir}通行` };
  };
  const parts: Record<string, { part: Part; name: string }> = {
    S: { part: [straight, REST], name: '直行' },
    E: release(line.upDir),
    W: release(line.downDir),
  };
  return ORDERS.map((order, i) => {
    const segments = [...order].map((c) => parts[c]);
    const place = ['在前', '居中', '在后'][order.indexOf('S')];
    return layout(
      `bisplit_${i}`,
      `分向双搭接·直行${place}（${segments.map((s) => s.name).join('→')}）`,
      'split',
      replaceAxis(
        base,
        axis,
        segments.map((s) => s.part),
      ),
    );
  });
}

function layoutsOf(base: readonly Phase[], line: Headed, axis: AxisPhases): Layout[] {
  if (axis.straightIdx < 0 || axis.leftIdx < 0) return [];
  const single = DIRECTIONS.flatMap((dir) =>
    [true, false].map((first) => oneRelease(base, line, axis, dir, first)),
  );
  const merged = DIRECTIONS.map((dir) => mergedLeft(base, line, axis, dir));
  const known = new Set(single.map(({ cand }) => keysOf(cand)));
  const double = twoReleases(base, line, axis).filter(({ cand }) => !known.has(keysOf(cand)));
  return [...single, ...merged, ...double];
}

/**
 * Makes the candidates of a phase list once. Each call of the function returned gives those that the phase times
 * allow at that moment, in the same records timed anew; the first is always the list itself.
 */
export function candidateSource(
  base: readonly Phase[],
  line: Headed,
  minOverlapTime: number,
  onlyOwn = false,
): () => OverlapCandidate[] {
  const own = layout('none', '不搭接', null, ownParts(base));
  const axis = axisPhasesOf({ phases: base }, line);
  const layouts = onlyOwn ? [own] : [own, ...layoutsOf(base, line, axis)];
  const short = Math.max(5, num(minOverlapTime, 15));
  return () => {
    const G = num(base[axis.straightIdx]?.time, 0);
    const L = num(base[axis.leftIdx]?.time, 0);
    const fits = { split: L >= 5 && G - L >= 5, merge: G >= 5 && L >= 5 && G - L < short };
    const times = timesOf(base, G, L);
    const list: OverlapCandidate[] = [];
    for (const { cand, times: places, needs } of layouts) {
      if (needs && !fits[needs]) continue;
      for (let i = 0; i < places.length; i++) cand.phases[i].time = times[places[i]];
      list.push(cand);
    }
    return list;
  };
}

/**
 * The key and label under which an arrangement is offered. It is known by the order of its phases: times change, and what
 * was stored long ago may bear another one's key.
 */
export function offeredAs(
  { phases }: Pick<Intersection, 'phases'>,
  line: Headed,
  running: OverlapCandidate,
): Pick<OverlapCandidate, 'key' | 'label'> {
  const order = keysOf(running);
  const found = layoutsOf(phases, line, axisPhasesOf({ phases }, line)).find((l) => keysOf(l.cand) === order);
  const { key, label } = found?.cand ?? running;
  return { key, label };
}

/** All candidates; the first is always the junction's own sequence. Nothing given is changed. */
export function overlapCandidates(
  it: Pick<Intersection, 'phases'>,
  line: Headed,
  minOverlapTime: number,
): OverlapCandidate[] {
  return candidateSource(it.phases ?? [], line, minOverlapTime)();
}
