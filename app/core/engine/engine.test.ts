/*
 * Checks the engine from single helpers up to whole lines: results worked out by hand, randomly
 * built lines compared with a slower independent calculation, and stored demonstration data that
 * must solve to what was stored. Most cases build a line with `arterial` and solve it with
 * variants of the shared `settings`. Solving, unifying and committing change the line in place, so
 * the order of these calls is part of what is checked, and cases clone or rebuild a line where two
 * runs must not influence each other. The random numbers are seeded, so a failing round can be
 * repeated.
 */
import { readFileSync } from 'node:fs';
import { describe, expect, test } from 'vitest';
import { reverseJunctions } from '../model/junction-list.ts';
import type { Direction, Intersection, Line, Phase, Solution } from '../model/line.ts';
import type { AppState } from '../model/state.ts';
import { mergePair } from './bands.ts';
import {
  applyOverlapPolicy,
  arterialSolver,
  autoCoordFlags,
  bandForDir,
  bandStat,
  bestOverlap,
  bestTrial,
  commitSolution,
  delayPlain,
  ensureLineShape,
  enteredPhases,
  greenWindowOfPhases,
  itEffPhases,
  judgedBy,
  modC,
  overlapCandidates,
  planGradeOf,
  qvScaleTimesToC,
  type SolveSettings,
  searchAdaptiveCycle,
  segTravel,
  solutionFits,
  solveArterial,
  solvedTurned,
  solveRunning,
  unifyCycle,
} from './index.ts';

const settings: SolveSettings = {
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
  minBandWidth: 5,
};

/**
 * A phase without a third entry gets `coord: false` instead of a missing flag.
 */
const phases = (...list: [k: string, time: number, coord?: boolean][]): Phase[] =>
  list.map(([k, time, coord]) => ({ k, time, coord: coord ?? false }));

/** East-west junctions with 30 s between neighbours at 40 km/h. */
function arterial(count: number, more: Partial<Line> = {}, own?: () => Phase[]): Line {
  // `own` is called once per junction, so random phases differ from junction to junction and no
  // two junctions share phase objects. `more` is spread last and can replace the cycle or the
  // junctions themselves.
  const its = Array.from({ length: count }, (_, i): Intersection => {
    // These phases add up to 100 s, the default common cycle, so hand-worked cases start from
    // times that need no scaling.
    const straight =
      own?.() ?? phases(['ew_str', 50, true], ['ew_left', 20], ['ns_str', 20], ['ns_left', 10]);
    const base = { roadWidth: 30, outSpeed: 40, inSpeed: 40, lat: 31, lng: 121, phases: straight };
    return { ...base, name: `路口${i + 1}`, distance: i ? 1000 / 3 : 0 };
  });
  return ensureLineShape({
    ...({ id: 'L', name: '干线' } as Line),
    upDir: '东',
    commonCycle: 100,
    intersections: its,
    ...more,
  });
}
/**
 * Removes floating-point dust at the sixth decimal. The added 0 turns −0 into 0, which toEqual
 * would otherwise tell apart.
 */
const close = (values: number[]) => values.map((v) => Math.round(v * 1e6) / 1e6 + 0);

// In the second case 24 and 25 of 124 s become 12.77 and 13.31 s of 66. Both round to 13, the sum
// is 65, and the second left over makes the first phase 14. The floor of 5 s outranks the cycle:
// three phases asked to fill 10 s end at 15. Only times that are all zero are shared out below it.
test.each([
  ['already fits', [50, 50], 100, [50, 50], false],
  ['the surplus goes to the first of the longest', [24, 25, 25, 25, 25], 66, [14, 13, 13, 13, 13], true],
  ['short phases are raised to 5 s', [2, 100], 50, [5, 45], true],
  ['never below 5 s', [1, 1, 1], 10, [5, 5, 5], true],
  ['nothing to share by', [0, 0, 0], 10, [4, 3, 3], true],
])('scaling: %s', (_case, times, C, expected, changed) => {
  const list = times.map((time) => ({ k: 'ew_str', time }));
  expect(qvScaleTimesToC(list, C)).toBe(changed);
  expect(list.map((p) => p.time)).toEqual(expected);
  // Scaling its own result must change nothing, even for 5, 5, 5, whose sum still misses the 10 s
  // asked for.
  expect(qvScaleTimesToC(list, C)).toBe(false);
});

test('a green that runs through the end of the cycle is one interval that starts before 0', () => {
  const list = phases(['ew_str', 30, true], ['ns_str', 40], ['w_thru', 30, true]);
  // w_thru is green from 70 to 100 and ew_str from 0 to 30. Joined across the cycle's end they
  // begin at 70 − 100 = −30 and last 60 s.
  expect(greenWindowOfPhases(list, { upDir: '东', downDir: '西' }, 'up')).toEqual({
    start: -30,
    len: 60,
    C: 100,
    segs: [[-30, 30]],
  });
  expect(greenWindowOfPhases(phases(['ns_str', 30]), { upDir: '东', downDir: '西' }, 'down').len).toBe(0);
});

/**
 * Gives the keys offered for a straight green G and a left turn L, with the cross phases fixed.
 * The calls stand inside the table below, so they run while the cases are collected, before a test
 * starts.
 */
const keys = (G: number, L: number, min = 15) =>
  overlapCandidates(
    { phases: phases(['ew_str', G], ['ew_left', L], ['ns_str', 20], ['ns_left', 10]) },
    { upDir: '西', downDir: '东' },
    min,
  ).map((c) => c.key);
const A = ['up_before', 'up_after', 'down_before', 'down_after'];
const B = ['tl_up', 'tl_down'];
const C = ['bisplit_4', 'bisplit_5'];

// What changes is how far the straight green exceeds the left turn. With a minimum of 15 s, an
// excess of 20 s offers no merging, 10 s offers both kinds, and −10 s merging alone. In the last
// case the excess is 5 s, which is enough once the minimum of 3 counts as 5, so merging is not
// offered.
test.each([
  ['a left turn of 4 s is too short', keys(40, 4), ['none']],
  ['room for releases, none to merge', keys(40, 20), ['none', ...A, ...C]],
  ['all kinds', keys(25, 15), ['none', ...A, ...B, ...C]],
  ['a long left turn can only be merged', keys(20, 30), ['none', ...B]],
  ['a minimum below 5 s counts 5', keys(20, 15, 3), ['none', ...A, ...C]],
])('overlap candidates: %s', (_case, found, expected) => expect(found).toEqual(expected));

test('a line that ends at cross roads keeps its wave: there all of its traffic turns', () => {
  // Takes off the flag that phases() writes, so these phases reach autoCoordFlags without a preset
  // value.
  const cross = (left: string): Phase[] => [
    ...phases([left, 35], ['ns_perm', 65]).map(({ coord, ...phase }) => phase as Phase),
  ];
  const line = arterial(5);
  Object.assign(line.intersections[0], { phases: cross('e_left') });
  Object.assign(line.intersections[4], { phases: cross('w_left') });
  for (const it of line.intersections) autoCoordFlags(it, line);
  const { bandUp, bandDown, rows } = solveArterial(line, settings);
  // Who enters from the side without a road is nobody's traffic: each direction begins at its second junction.
  expect([bandUp, bandDown].map((band) => band!.segs.map(({ i }) => i))).toEqual([
    [1, 2, 3, 4],
    [3, 2, 1, 0],
  ]);
  expect([bandUp!.ok, bandDown!.ok, rows[4].downWin.len, rows[4].upWin.len]).toEqual([true, true, 0, 35]);
  // Elsewhere a junction without green ends the wave.
  Object.assign(line.intersections[2], { phases: phases(['ns_perm', 100]) });
  // bandForDir drops a stop without green only at the head of a direction. Junction 2 stays among
  // the stops, so no common span is looked for and the segments remain empty.
  expect(solveArterial(line, settings).bandUp!.segs).toEqual([]);
});

test('merged left turns split an odd sum with the larger part first', () => {
  const base = phases(['ew_str', 28], ['ew_left', 15], ['ns_str', 20]);
  const merged = overlapCandidates({ phases: base }, { upDir: '东', downDir: '西' }, 15).find(
    (c) => c.key === 'tl_down',
  )!;
  // 28 + 15 = 43 s is shared as 22 and 21, so no second of the cycle is lost to halving.
  expect(merged.phases.map((p) => [p.k, p.time])).toEqual([
    ['e_tl', 22],
    ['w_tl', 21],
    ['ns_str', 20],
  ]);
  expect(merged.label).toBe('下行单边放·直左合并（东直左在前）');
  // Building candidates must leave the phases they are built from alone, since other candidates
  // start from the same list.
  expect(base).toHaveLength(3);
});

describe('solving a line', () => {
  test('of three junctions, worked out by hand', () => {
    const s = solveArterial(arterial(3), settings);
    // Upward traffic wants offsets 0, 30 and 60. Counted back from the last junction at 60,
    // downward traffic wants 120, which is 20, then 90 and 60. Equal weights merge 0 and 20 to 10.
    // 30 and 90 lie more than half a cycle apart, so 90 is taken as −10 and the middle is again
    // 10.
    expect(close(s.rows.map((r) => r.offset))).toEqual([10, 10, 60]);
    expect(s.rows.map((r) => r.offsetShown)).toEqual([0, 0, 50]);
    expect(close(s.rows.flatMap((r) => [r.rUp, r.rDn]))).toEqual([10, -10, -20, 20, 0, 0]);
    // The cost is half of each pair of deviations: 10 + 20 + 0 = 30.
    expect(close([s.cost, s.travelUp, s.travelDown, s.bandUp!.width, s.bandDown!.width])).toEqual([
      30, 60, 60, 20, 20,
    ]);
    // Seen from the first junction, with offsets counted from its own, the upward greens are 0 to
    // 50, −30 to 20 and −10 to 40. They share 0 to 20, and each later segment starts 30 s after
    // the one before.
    expect(close(s.bandUp!.segs.map((g) => g.start))).toEqual([0, 30, 60]);
    expect(close(s.bandDown!.segs.map((g) => g.start))).toEqual([70, 100, 130]);
    // A pair looks at two neighbours alone and can be wider than the band: from the second
    // junction cars arrive from 30 to 80 and meet green from 50 to 100, which leaves 30 s.
    expect(close(s.bandUp!.pairs.map((p) => p.width))).toEqual([20, 30]);
    expect([s.fullBandUp, s.fullBandDown, s.fullBand]).toEqual([true, true, true]);
  });

  test('with overlaps where they pay', () => {
    const line = arterial(3);
    // The policy just decides where candidates may be tried; the solve below picks one of them.
    // The weighted width rises from 20 to 30 s and the cost falls from 30 to 5.
    applyOverlapPolicy(line, settings);
    expect(line.intersections.map((it) => it.overlap)).toEqual([true, true, false]);
    const s = solveArterial(line, settings);
    expect(s.rows.map((r) => r.cand.key)).toEqual(['up_before', 'up_after', 'none']);
    expect(close([s.cost, s.bandUp!.width, s.bandDown!.width])).toEqual([5, 45, 15]);
    commitSolution(line, s);
    expect(line.intersections.map((it) => it.overlapArrangement?.key)).toEqual([
      'up_before',
      'up_after',
      undefined,
    ]);
    // The chosen sequence is stored beside the phases, so those of the junction keep their times
    // after committing.
    expect(line.intersections[0].phases.map((p) => p.time)).toEqual([50, 20, 20, 10]);
  });

  test('with overlaps tried again after they were all off, but not where phases were set by hand', () => {
    const line = arterial(3);
    line.intersections[1].phaseMode = 'custom';
    // Works on the same line each time, so a step starts with the flags that the step before left
    // behind.
    const triedWith = (phaseScheme: SolveSettings['phaseScheme']) => {
      applyOverlapPolicy(line, { ...settings, phaseScheme });
      return line.intersections.map((it) => !!it.overlap);
    };
    expect(triedWith('auto')).toEqual([true, false, false]);
    expect(triedWith('sync')).toEqual([false, false, false]);
    expect(triedWith('auto')).toEqual([true, false, false]);
    // Asked for at all junctions, it stays where only the user's word counts.
    expect(triedWith('single-side')).toEqual([true, true, true]);
    // 'single-side' marks overlapTouched only where the phases are custom, here at the middle
    // junction. That keeps it on, while the last junction is decided anew and goes off. The 'sync'
    // step before had deleted the mark.
    expect(triedWith('auto')).toEqual([true, true, false]);
  });

  test('with a chosen sequence that the junction no longer offers', () => {
    const line = arterial(2);
    // With 50 s straight and 20 s left, merging is not on offer. The solve falls back to the plain
    // sequence but still reports that a choice was made by hand.
    Object.assign(line.intersections[0], { overlap: true, overlapChoice: 'tl_up' });
    expect(solveArterial(line, settings).rows[0]).toMatchObject({
      cand: { key: 'none' },
      manualChoice: true,
    });
  });

  test('a band under the minimum width is drawn but does not count', () => {
    const { bandUp } = solveArterial(arterial(3), { ...settings, minBandWidth: 25 });
    // The minimum of 25 s clears `width` alone. rawWidth stays 20, and the statistics still use
    // the pairs of 20 and 30 s, hence a least of 20 and a mean of 25.
    expect(close([bandUp!.width, bandUp!.rawWidth, bandStat(bandUp).min, bandStat(bandUp).avg])).toEqual([
      0, 20, 20, 25,
    ]);
    expect(bandUp!.ok).toBe(false);
    expect(bandUp!.segs).toHaveLength(3);

    // Another minimum gives what a new solve would, there and back.
    const wide = solveArterial(arterial(3), settings);
    const narrow = judgedBy(wide, { minBandWidth: 25 });
    expect(narrow).toEqual(solveArterial(arterial(3), { ...settings, minBandWidth: 25 }));
    // Going back works only because the raw width and the segments outlast a verdict that the band
    // does not count.
    expect(judgedBy(narrow, settings)).toEqual(wide);
    // `toBe` asks for the very same object: an unchanged verdict makes no copy.
    expect(judgedBy(wide, settings)).toBe(wide);
    // It is stored and sent as it was.
    expect(JSON.stringify(narrow)).toBe(JSON.stringify(wide));
  });

  test.each([9, 10, 20, 40])(
    'a one-way band of %i junctions runs through, however many cycles the way takes',
    (count) => {
      const line = arterial(count);
      // 1000 m take 90 s at 40 km/h, so the 39 ways of the longest line last 3510 s, more than 35
      // cycles. Looking for overlaps within a few cycles of zero would lose the band.
      for (const it of line.intersections.slice(1)) it.distance = 1000;
      // One solve per direction, because a one-way solve lines up the greens of its own direction
      // only and leaves the other band to chance.
      const { bandUp } = solveArterial(line, { ...settings, direction: 'outbound' });
      const { bandDown } = solveArterial(line, { ...settings, direction: 'inbound' });
      for (const band of [bandUp!, bandDown!]) {
        expect(close([band.width])).toEqual([50]);
        expect(close(band.pairs.map((p) => p.width))).toEqual(Array(count - 1).fill(50));
      }
    },
  );

  test('a junction without green for the line still gets its row', () => {
    const line = arterial(3);
    line.intersections[1].phases = phases(['ns_str', 60], ['ns_left', 40]);
    const s = solveArterial(line, settings);
    expect(s.rows).toHaveLength(3);
    expect(s.rows[1]).toMatchObject({ cand: { key: 'none' }, rUp: 0, rDn: 0, upWin: { len: 0 } });
    expect(s.bandUp).toMatchObject({ ok: false, pairs: [{ width: 0 }, { width: 0 }] });
    // pairBand returns before it works out the travel time when one of its two junctions has no
    // green.
    expect(s.bandUp!.pairs[0].tt).toBeUndefined();
  });

  test('of fewer than two junctions gives nothing, and its cycle search a cycle within the range', () => {
    expect(solveArterial(arterial(1), settings)).toMatchObject({ ok: false, C: 0, rows: [] });
    // With a single junction nothing is solved: the cycle of 30 s is just clamped into the range
    // of 60 to 180.
    expect(searchAdaptiveCycle(arterial(1, { commonCycle: 30, cycleMin: 60, cycleMax: 180 }), settings)).toBe(
      60,
    );
  });
});

test('a band takes a shorter green where the longest one would break it', () => {
  const line = arterial(3);
  // Intervals are given as start and end. Taking the first end as the length holds only because
  // each first interval here starts at 0.
  const window = (...segs: [number, number][]) => ({ start: segs[0][0], len: segs[0][1], C: 100, segs });
  const rows = [window([0, 50]), window([0, 40], [60, 90]), window([0, 50])].map((upWin) => ({
    upWin,
    downWin: upWin,
  }));
  // As departures from the first junction the greens are 0 to 50, then −30 to 10 and 30 to 60,
  // then 30 to 80. The longer green of the middle junction leaves 0 to 10, which the third cuts
  // off; the shorter one leaves 30 to 50 throughout.
  const band = bandForDir(line, 100, [0, 0, 90], 'up', rows, 5);
  expect(close(band.segs.map((seg) => seg.start))).toEqual([30, 60, 90]);
  expect(close(band.pairs.map((pair) => pair.width))).toEqual([20, 30]);
  // bandForDir writes the interval it used back into the window it was given, replacing the 40 s
  // that stood there.
  expect(rows[1].upWin).toMatchObject({ start: 60, len: 30 });
});

test('a moment just before a cycle begins belongs to that cycle, not to the end of the last', () => {
  // −1e−17 + 100 is exactly 100 in floating point, so adding a cycle once would give C itself,
  // outside the range from 0 up to but not including C. −100 must also come out as 0 and not as
  // −0.
  expect([modC(-1e-17, 100), modC(-100, 100), modC(-0.5, 100)]).toEqual([0, 0, 99.5]);
});

test('a window is found on however late a cycle it meets the interval', () => {
  // The window returns from 910 to 950 and shares 930 to 950 with the interval. The search starts
  // at floor((930 − 50) / 100) = 8 cycles, not at zero.
  expect(bestOverlap([930, 960], [10, 50], 100)).toEqual({ start: 930, end: 950, width: 20 });
  expect(bestOverlap([0, 10], [40, 50], 100)).toBeNull();
});

/** Whole numbers between two others, the same in every run. */
function randoms(seed: number): (from: number, to: number) => number {
  // Both bounds are included. The products stay far below 2^53, so they are exact; a seed of 0
  // would stay 0 for good. The state belongs to the returned function, so adding or moving a call
  // changes all the numbers drawn after it.
  return (from, to) => {
    seed = (seed * 48271) % 2147483647;
    return from + (seed % (to - from + 1));
  };
}

/** The widest band: of all departures with which a green begins somewhere, the one that lasts longest. */
function widestBand(line: Line, { C, rows }: Solution, dir: Direction): number {
  const order = dir === 'up' ? rows : rows.toReversed();
  let way = 0;
  const greens = order.map((row, n) => {
    // A way carries the higher index of its two junctions, whichever direction is driven.
    if (n) way += segTravel(line, Math.max(row.i, order[n - 1].i), dir);
    const { segs } = dir === 'up' ? row.upWin : row.downWin;
    return segs.map(([start, end]) => [modC(row.offsetRel + start - way, C), end - start] as const);
  });
  // Tells how long departures from this moment on keep meeting green: at each junction the longest
  // rest of a green that is running, and of these the shortest. A junction without green gives 0.
  // The shift of 1e-7 keeps a departure that rounding puts just before a green from being taken
  // for one almost a cycle late.
  const lasts = (departure: number) =>
    Math.min(
      ...greens.map((green) =>
        Math.max(
          0,
          ...green.map(([start, len]) =>
            len > C - 1e-6 ? C : len - (modC(departure - start + 1e-7, C) - 1e-7),
          ),
        ),
      ),
    );
  // Trying the beginnings of greens is enough: a band that starts later than the greens it uses
  // could start earlier and only grow, until one of them begins.
  return Math.max(0, ...greens.flat().map(([start]) => lasts(start)));
}

test('every green wave that the offsets leave is found in full', () => {
  const random = randoms(11);
  // The coordinated ew_str is always there, so no junction lacks green. The slices drop up to two
  // phases from the front of each further list, which gives junctions with one, two or more
  // separate greens.
  const own = () => {
    const list = phases(['ew_str', random(8, 60), true], ['ns_str', random(0, 30)]);
    const more = phases(['ew_left', random(5, 40), random(0, 1) > 0], ['e_thru', random(5, 30), true]);
    const rest = phases(['w_str', random(5, 30), true], ['ns_left', random(5, 20)]);
    return [...list, ...more.slice(random(0, 2)), ...rest.slice(random(0, 2))];
  };
  let through = 0;
  for (let round = 0; round < 300; round++) {
    const line = arterial(random(2, 9), { commonCycle: random(50, 160) }, own);
    for (const it of line.intersections) {
      it.distance = random(80, 1500);
      it.overlap = random(0, 1) > 0;
    }
    const solution = solveArterial(line, settings);
    for (const band of [solution.bandUp!, solution.bandDown!]) {
      const widest = widestBand(line, solution, band.dir);
      // Bands up to half a second count as none in the engine, so the reference is cut to 0 at the
      // same place.
      expect(band.rawWidth, `line ${round}, ${band.dir}`).toBeCloseTo(widest > 0.5001 ? widest : 0, 4);
      if (band.rawWidth) through++;
    }
  }
  // Guards against an empty proof: if nearly all of the 600 bands were 0, the comparisons above
  // would say little.
  expect(through).toBeGreaterThan(100);
});

test('what was entered outlasts every scaling, until a time is set anew', () => {
  const line = arterial(2, {}, () => phases(['ew_str', 40, true], ['ew_left', 11], ['ns_str', 29]));
  const [it] = line.intersections;
  const entered = () => enteredPhases(it).map((p) => p.time);
  for (const cycle of [133, 60, 97]) {
    unifyCycle(line, cycle);
    solveArterial(line, settings);
    expect(entered()).toEqual([40, 11, 29]);
  }
  // One edited time must be taken as newly entered, while the other two, now scaled to 97 s, still
  // lead back to 40 and 29.
  it.phases[1].time = 25;
  expect(entered()).toEqual([40, 25, 29]);
  solveArterial(line, settings);
  // The entered times now add up to 94 s and are stretched to the cycle of 97 s, so the running
  // time moves away from the entry.
  expect(it.phases[1].time).not.toBe(25);
  expect(entered()).toEqual([40, 25, 29]);
});

test.each<[edit: string, change: (line: Line) => void, fits: boolean]>([
  ['a phase time', (line) => line.intersections[1].phases[0].time++, false],
  ['the order of phases', (line) => line.intersections[0].phases.reverse(), false],
  ['a coordination flag', (line) => Object.assign(line.intersections[0].phases[0], { coord: false }), false],
  ['a spacing', (line) => line.intersections[1].distance++, false],
  ['a speed', (line) => line.intersections[0].outSpeed++, false],
  ['the direction', (line) => Object.assign(line, { upDir: '西' }), false],
  ['the common cycle', (line) => Object.assign(line, { commonCycle: 110 }), false],
  ['the overlap that runs', (line) => delete line.intersections[0].overlapArrangement, false],
  ['a junction', (line) => line.intersections.pop(), false],
  [
    'a name, and a solution stored as text',
    (line) => Object.assign(line, JSON.parse(JSON.stringify({ ...line, name: 'x' }))),
    true,
  ],
])('a solution knows whether it still fits its line after a change of %s', (_edit, change, fits) => {
  const line = arterial(3);
  applyOverlapPolicy(line, settings);
  line.solution = solveArterial(line, settings);
  // The solution picked overlaps that the line does not run yet. Only after committing them and
  // solving again do line and solution describe the same state.
  expect(solutionFits(line)).toBe(false);
  commitSolution(line, line.solution);
  line.solution = solveArterial(line, settings);
  expect(solutionFits(line)).toBe(true);
  change(line);
  expect(solutionFits(line)).toBe(fits);
});

test('the cycle search, which prepares a line once, finds the cycle that optimising at each one would', () => {
  const random = randoms(7);
  const own = () =>
    phases(['ew_str', random(20, 60), true], ['ew_left', random(0, 30)], ['ns_str', 30], ['e_str', 10, true]);
  for (let round = 0; round < 8; round++) {
    const line = arterial(random(2, 7), { cycleMin: random(70, 95), cycleMax: 110 }, own);
    for (const it of line.intersections) {
      it.distance = random(100, 1500);
      it.overlap = random(0, 3) > 0;
      if (random(0, 5) === 0) it.overlapChoice = 'tl_up';
    }
    if (round % 2) commitSolution(line, solveArterial(line, settings));

    // This copy keeps its scaled times from one cycle to the next, and the solver prepared for it
    // is reused. It must therefore read the phases as they are at each call, not as they were when
    // it was made.
    const steady = structuredClone(line);
    const prepared = arterialSolver(steady, settings);
    let best = { C: 0, score: Number.NEGATIVE_INFINITY };
    for (let C = line.cycleMin; C <= 110; C += 2) {
      unifyCycle(steady, C);
      const fresh = solveArterial(structuredClone(steady), settings);
      // Comparing as text demands exactly equal numbers. `from` is taken over from the fresh
      // solution, which leaves it out of the comparison.
      expect(JSON.stringify({ ...prepared(), from: fresh.from })).toBe(JSON.stringify(fresh));

      // Each cycle starts from the untouched line, as the search does by restoring the times;
      // rounding would otherwise pile up from cycle to cycle.
      const trial = structuredClone(line);
      unifyCycle(trial, C);
      applyOverlapPolicy(trial, settings);
      const anew = solveArterial(trial, settings);
      const score = (anew.bandUp!.width + anew.bandDown!.width) / 2 - 0.02 * anew.cost;
      if (score > best.score + 1e-9) best = { C, score };
    }
    expect(searchAdaptiveCycle(line, settings)).toBe(best.C);
  }
});

test('waiting counts against a cycle, and the offset against the direction that weighs less', () => {
  const line = arterial(2, { cycleMin: 60, cycleMax: 120 });
  line.intersections[1].distance = 500;
  // Were waiting a merit, 120 s would win.
  expect(searchAdaptiveCycle(line, settings)).toBe(112);
  // 0 × 0.7 + 20 × 0.3 = 6, so the heavier direction is off by 6 s and the lighter by 14.
  expect(mergePair(0, 20, 100, 0.7, 0.3)).toMatchObject({ f: 6, rUp: 6, rDn: -14 });
  expect(mergePair(0, 20, 100, 0.7, 0.3).cost).toBeCloseTo(0.7 * 6 + 0.3 * 14);
});

test('the cycle search leaves the line as it was and prefers the shorter of equal cycles', () => {
  const line = arterial(4, { cycleMin: 60, cycleMax: 120 });
  line.intersections[1].overlap = true;
  const before = structuredClone(line);
  const best = searchAdaptiveCycle(line, settings);
  expect(line).toEqual(before);
  // The search goes from 60 in steps of 2, so an odd result would mean that it had left its grid.
  expect(best % 2).toBe(0);
  expect(best).toBeGreaterThanOrEqual(60);
  unifyCycle(line, 90);
  expect(line.intersections[0].phases.reduce((sum, p) => sum + p.time, 0)).toBe(90);
});

test('unifying shares by green ratio and lets the longest phase take the rest', () => {
  const line = arterial(2, {}, () =>
    phases(['ew_str', 25, true], ['ew_left', 25], ['ns_str', 25], ['ns_left', 25]),
  );
  unifyCycle(line, 90);
  // Each share is 22.5 s and rounds to 23, which makes 92. The first of the equally long phases
  // gives back the 2 s too many.
  expect(line.intersections[0].phases.map((p) => p.time)).toEqual([21, 23, 23, 23]);
});

test('trying other cycles and going back leaves times and bands as they were, and keeps a green typed on the way', () => {
  const random = randoms(11);
  // Runs the steps in the order that optimising needs: the cycle first, then where overlaps may be
  // tried, then the choice. The second solve measures the bands on the line as committed.
  const optimised = (line: Line, C: number) => {
    unifyCycle(line, C);
    applyOverlapPolicy(line, settings);
    commitSolution(line, solveArterial(line, settings));
    const { bandUp, bandDown } = solveArterial(line, settings);
    return [
      line.intersections.map((it) => it.phases.map((p) => p.time)),
      bandUp!.rawWidth,
      bandDown!.rawWidth,
    ];
  };
  for (let round = 0; round < 40; round++) {
    const own = () =>
      phases(['ew_str', random(20, 60), true], ['ew_left', random(5, 30)], ['ns_str', random(15, 40)]);
    const line = arterial(random(2, 6), {}, own);
    for (const it of line.intersections) it.distance = random(100, 900);
    const C = random(70, 130);
    const before = optimised(line, C);
    const others = Array.from({ length: random(1, 4) }, () => random(40, 180));
    for (const other of others) optimised(line, other);
    expect(optimised(line, C), `${C} → ${others}`).toEqual(before);

    optimised(line, 80);
    const [first] = line.intersections;
    first.phases[0].time = 40;
    first.phases[1].time = 15;
    first.phases[2].time = 25;
    optimised(line, others[0]);
    optimised(line, 160);
    // The typed times fill the cycle of 80 s, so at 160 s each has exactly doubled, whatever cycle
    // came between.
    expect(first.phases.map((p) => p.time)).toEqual([80, 30, 50]);
  }
});

test.each([0.5, 0.7])('the lamps of a line that is turned round, where 上行 weighs %d', (outWeight) => {
  const weighed = { ...settings, outWeight, inWeight: 1 - outWeight };
  const line = arterial(5, {}, () => phases(['ew_str', 45, true], ['ew_left', 20], ['ns_str', 35]));
  line.intersections.forEach((it, i) => {
    Object.assign(it, { distance: i && 250 + 130 * ((i * i) % 5), outSpeed: 35 + 4 * i, overlap: i % 2 > 0 });
  });
  commitSolution(line, solveArterial(line, weighed));
  const before = solveRunning(line, weighed);
  const offsets = before.rows.map(({ offset }) => offset).reverse();
  reverseJunctions(line);
  Object.assign(line, { upDir: '西', downDir: '东' });
  // Its phases are put into another order, and stay where they were on the street.
  const [first, ...others] = line.intersections[2].phases;
  line.intersections[2].phases = [...others, first];
  // With its first phase moved to the end, the junction's cycle begins that phase's length later.
  // The expected offset moves by as much, so the lamps change when they did before.
  offsets[2] = modC(offsets[2] + first.time, before.C);
  const after = solvedTurned(line, before, weighed);
  expect(after.rows[0].offset).toBeCloseTo(offsets[0]);
  // At 0.7 the heavier weight now falls on what used to be the downward direction. Its deviations
  // must shrink, so the offsets may move and the checks for an unchanged street below do not
  // apply.
  if (outWeight > 0.5) {
    const off = (rows: number[]) => rows.reduce((sum, r) => sum + Math.abs(r), 0);
    expect(off(after.rows.map((row) => row.rUp))).toBeLessThan(off(before.rows.map((row) => row.rDn)));
    return;
  }
  expect(after.rows.map(({ offset }) => offset)).toEqual(offsets.map((offset) => expect.closeTo(offset, 0)));
  expect(after.bandUp!.rawWidth).toBeCloseTo(before.bandDown!.rawWidth, 0);
  expect(after.bandDown!.rawWidth).toBeCloseTo(before.bandUp!.rawWidth, 0);
});

test('the best trial of a candidate looks at all of its green intervals', () => {
  const line = arterial(2);
  const cand = {
    key: 'x',
    label: '',
    phases: phases(['ew_str', 40, true], ['ns_str', 20], ['ew_str', 30, true], ['ns_left', 10]),
  };
  // The candidate is green from 0 to 40 and from 60 to 90; the trial expected costs nothing and
  // takes the longer green.
  expect(bestTrial(line, cand, 60, 60, 100, 0.5, 0.5)).toMatchObject({
    cost: 0,
    upWin: { start: 0, len: 40 },
  });
  expect(bestTrial(line, { ...cand, phases: phases(['ns_str', 50]) }, 0, 0, 100, 0.5, 0.5)).toBeNull();
});

// The ratio is the band over the 50 s of straight green: 15 / 50 = 0.3 and 40 / 50 = 0.8. With
// 'outbound' the downward band of 6 s is ignored, while 'two-way' lets a missing band pull the
// grade to 0.
test.each<[string, number, number, object, string?]>([
  ['the worse direction decides', 24, 15, { ratio: 0.3, dir: 'down', text: '一般' }],
  ['chance bands of the other direction', 40, 6, { ratio: 0.8, dir: 'up', text: '优秀' }, 'outbound'],
  ['a coordinated direction without a band', 26, 0, { ratio: 0, dir: 'down', text: '差' }, 'two-way'],
  ['a one-way plan is graded by its one band', 0, 40, { ratio: 0.8, dir: 'down', text: '优秀' }],
  ['no band', 0, 0, { ratio: 0, text: '差' }],
])('band grade: %s', (_case, up, down, expected, direction) => {
  const { intersections } = arterial(3);
  const plan = { intersections, outBand: { bandwidth: up }, inBand: { bandwidth: down }, cycleTime: 100 };
  expect(planGradeOf({ ...plan, direction })).toMatchObject(expected);
});

test('a mean of sections is no band', () => {
  const { intersections } = arterial(3);
  const plan = { intersections, inBand: { bandwidth: 40, through: true }, direction: 'two-way' };
  // Both widths stay at 40 s and only the flag of the outward band changes, so the drop in grade
  // comes from the flag alone.
  const grade = (through: boolean) => planGradeOf({ ...plan, outBand: { bandwidth: 40, through } }).text;
  expect([grade(true), grade(false)]).toEqual(['优秀', '差']);
});

test('head-car deviations in words', () => {
  expect([0.2, 0.5, -12.6, Number.NaN].map(delayPlain)).toEqual(['0s', '等红灯 1s', '提前放行 13s', '—']);
});

/**
 * The path is relative to the working directory, so the tests must be started from the project's
 * root. Reading happens while the module loads.
 */
const demonstration = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage
  .quilvane_v2_data as Pick<AppState, 'lines' | 'savedPlans' | 'direction' | 'outWeight' | 'inWeight'>;
const FOREIGN: [string, Partial<SolveSettings>][] = [
  ['a low least overlap', { minOverlapTime: 5 }],
  ['a high one', { minOverlapTime: 60 }],
  ['all overlaps off', { phaseScheme: 'sync' }],
];

test.each(FOREIGN)('what is stored runs as it was stored, whatever the panel says: %s', (_case, panel) => {
  const runningTimes = ({ intersections }: Pick<Line, 'intersections'>) =>
    intersections.map((it) => itEffPhases(it).map((p) => [p.k, p.time]));
  // The cases share the data read above and solving may change a line, so each case works on its
  // own copy.
  const { lines, savedPlans } = structuredClone(demonstration);
  for (const line of lines) {
    const solution = line.solution!;
    const before = runningTimes(line);
    // Weights and mode come from the stored solution; just the overlap settings are those of the
    // panel, which must not alter a sequence that already runs.
    const again = solveRunning(line, {
      ...{ ...settings, ...panel, outWeight: solution.wUp, inWeight: solution.wDn },
      direction: solution.mode as SolveSettings['direction'],
    });
    const offsets = ({ rows }: Solution) => rows.map((row) => [row.offset, row.cand.key]);
    expect([line.name, offsets(again)]).toEqual([line.name, offsets(solution)]);
    expect([again.bandUp, again.bandDown]).toEqual([solution.bandUp, solution.bandDown]);
    expect(runningTimes(line)).toEqual(before);
  }
  for (const plan of savedPlans) {
    const { direction, outWeight, inWeight, outBand, inBand } = plan;
    const before = runningTimes(plan);
    // A plan keeps its cycle as `cycleTime`, whereas the solver reads `commonCycle`.
    const line = { ...plan, id: '', commonCycle: plan.cycleTime } as unknown as Line;
    const again = solveRunning(line, { ...settings, ...panel, direction, outWeight, inWeight });
    expect([plan.name, again.rows.map((row) => Math.round(row.offsetRel))]).toEqual([
      plan.name,
      plan.offsets,
    ]);
    expect([again.bandUp!.width, again.bandDown!.width]).toEqual([outBand.bandwidth, inBand.bandwidth]);
    expect(runningTimes(plan)).toEqual(before);
  }
  const overlaps = savedPlans.flatMap(({ intersections }) =>
    intersections.filter((it) => it.overlapArrangement),
  );
  // Without a stored overlap among the plans, the panel's overlap settings would have nothing to
  // disturb there.
  expect(overlaps.length).toBeGreaterThan(0);
});
