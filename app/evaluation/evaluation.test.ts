/*
 * Pins the figures and grades of arterials and single junctions to numbers that can be worked out
 * by hand. For arterials, a small line is solved and the bands of its plan are then replaced by
 * invented ones, so the expected values follow from the chosen widths and not from what the solver
 * finds. Those plans go through lineEval and segmentRows, archive entries through spotEval. The
 * remaining tests call the grading, time window and chart functions directly with values at their
 * limits.
 */
import { expect, test } from 'vitest';
import { figuresOf, isOverloaded } from '../archive/entries/entry-figures.ts';
import { solveArterial } from '../core/engine/index.ts';
import { spotDefault } from '../core/junction/design.ts';
import type { ArchiveEntry } from '../core/model/archive.ts';
import type { Band, Direction, Line, Solution } from '../core/model/line.ts';
import { chartSVG } from './chart.ts';
import { lineEval, type SolvedEval } from './line/line-eval.ts';
import { bandGradeOf, segmentRows } from './line/segment-grades.ts';
import { spotEval } from './spot/spot-eval.ts';
import { losOf } from './standards.ts';
import { evalWindow } from './window.ts';

/**
 * The two phases fill a cycle of 100 s whatever the green, so a green of 45 s is a share of 0.45.
 */
const junction = (name: string, distance: number, green: number) => ({
  name,
  distance,
  roadWidth: 30,
  outSpeed: 40,
  inSpeed: 40,
  lat: 31,
  lng: 121,
  phases: [
    { k: 'ew_str', coord: true, time: green },
    { k: 'ns_str', coord: false, time: 100 - green },
  ],
});
const line = {
  id: 'L1',
  name: '人民路',
  upDir: '东',
  downDir: '西',
  upSpeed: 40,
  downSpeed: 40,
  commonCycle: 100,
  intersections: [junction('甲', 0, 45), junction('乙', 400, 45), junction('丙', 600, 45)],
} as unknown as Line;

/**
 * `width` is that of the band through the whole line, `pairs` those section by section; a width of
 * 0 with wide pairs is a band that does not run through.
 */
const band = (width: number, pairs: number[]) => ({ width, pairs: pairs.map((w, i) => ({ i, width: w })) });
/**
 * The line is cloned so that solving can't alter the fixture that the tests share. Mode and bands
 * are overwritten afterwards, which is why `mode` may differ from the direction that was solved.
 */
function planWith(bandUp: object, bandDown: object, mode = 'two-way', of = line): Solution {
  const plan = solveArterial(structuredClone(of), {
    direction: 'two-way',
    outWeight: 0.5,
    inWeight: 0.5,
    phaseScheme: 'sync',
    minOverlapTime: 15,
  });
  return { ...plan, mode, bandUp: bandUp as Band, bandDown: bandDown as Band };
}
const day = evalWindow(null);

test('a corridor is compared with random arrivals, as worked out by hand', () => {
  const plan = planWith(band(30, [30, 30]), band(0, [20, 0.4]));
  // Down, only one section has a band worth the name.
  const { cur, base, t0, lam, ...e } = lineEval(line, plan, 'two-way', day) as SolvedEval;
  // Down, no band runs through, so the sections stand in: 20 is the first one alone, as counting
  // the 0.4 would give a mean of 10.2.
  expect([e.bandUp, e.bUpFull, e.bandDown, e.bDnFull]).toEqual([30, true, 20, false]);
  // 400 m and 600 m at 40 km/h take 90 s, and 45 s of green in 100 s are 0.45.
  expect([t0, lam]).toEqual([expect.closeTo(90), 0.45]);
  const more = lineEval(line, planWith(band(30, []), band(0, [20, 24])), 'two-way', day) as SolvedEval;
  expect(more.cur).toMatchObject({
    speed: expect.closeTo(28.71, 1),
    ttr: expect.closeTo(1.393, 2),
    stops: expect.closeTo(1.287, 2),
    pass: expect.closeTo(22),
    gu: expect.closeTo(48.9, 1),
  });
  // 45 s × 0.45 × 0.45 = 9.11: the green of the first junction, cut by the chance of green at the
  // two that follow.
  expect(base.pass).toBeCloseTo(9.11, 1);
  expect(cur.stops).toBeLessThan(base.stops);
});

test('one direction alone decides where only one is coordinated', () => {
  // Against greens of 45 s, up fills 36/45 = 0.8 and 9/45 = 0.2, down 0 and 1. Two-way takes the
  // lower of each section, hence 0 and 0.2.
  const widths = [band(0, [36, 9]), band(0, [0, 45])] as const;
  const grades = (mode: string) => segmentRows(line, planWith(...widths, mode)).map(({ g, r }) => [g, r]);
  expect(grades('outbound')).toEqual([
    ['优秀', 0.8],
    ['一般', 0.2],
  ]);
  expect(grades('two-way')).toEqual([
    ['差', 0],
    ['一般', 0.2],
  ]);
  // Of two directions, one may weigh nothing.
  const weighed = { ...planWith(...widths), wUp: 1, wDn: 0 };
  expect(segmentRows(line, weighed).map(({ g, r }) => [g, r])).toEqual(grades('outbound'));
});

test('a section is graded by the shorter green of its two junctions', () => {
  const uneven = {
    ...line,
    intersections: [junction('甲', 0, 60), junction('乙', 400, 30), junction('丙', 600, 60)],
  };
  const both = band(24, [24, 24]);
  const rows = segmentRows(
    uneven as unknown as Line,
    planWith(both, both, 'two-way', uneven as unknown as Line),
  );
  // 24 s of band over the 30 s of the middle junction give 0.8 in both sections; over the 60 s of
  // the outer ones it would be 0.4.
  expect(rows.map(({ upMin, dnMin, r }) => [upMin, dnMin, r])).toEqual(Array(2).fill([30, 30, 0.8]));
});

test('a wave that ends on the way is neither graded nor compared there', () => {
  const plan = (mode: string) => planWith(band(30, [36, 36]), band(0, [36, 36]), mode);
  // The last argument lists, by direction, the indexes of the sections in which the wave has
  // ended: here the second one, up.
  const rows = (mode: string) => segmentRows(line, plan(mode), { up: [1], down: [] });
  expect(rows('two-way').map(({ upEnded, dnEnded, ended }) => [upEnded, dnEnded, ended])).toEqual([
    [false, false, false],
    [true, false, true],
  ]);
  // Inbound leaves the up direction out of account, so its end marks no section.
  expect(rows('inbound').map(({ ended }) => ended)).toEqual([false, false]);

  const evaluated = (mode: string, ...dirs: Direction[][]) =>
    lineEval(
      line,
      plan(mode),
      'two-way',
      day,
      dirs.map((d) => ({ dirs: d })),
    ) as SolvedEval;
  // Where it ends, as many get through as find green by chance.
  expect(evaluated('two-way', ['up']).cur.pass).toBeCloseTo(evaluated('two-way').cur.pass * 0.45);
  // With two ends up and one down, nothing of the wave's gain is left: speed and stops equal those
  // of random arrivals.
  const all = evaluated('two-way', ['up'], ['up'], ['down']);
  expect([all.cur.speed, all.cur.stops]).toEqual([all.base.speed, all.base.stops]);
  expect(evaluated('inbound', ['up']).cur).toEqual(evaluated('inbound').cur);
});

test('an overloaded junction counts as congested, and makes no mean better', () => {
  // The stored grade 'A' differs from both that gradeOf can give, so the counts of B and F below
  // show that spotEval uses the function it is handed.
  const entry = (q: number, los = 'A') => {
    const plan = spotDefault();
    for (const { lanes } of Object.values(plan.arms)) for (const lane of lanes) lane.q = q;
    return { id: String(q), name: '', los, delay: 1, plan } as ArchiveEntry;
  };
  const [calm, full] = [entry(100), entry(900)];
  const gradeOf = (one: ArchiveEntry) => (isOverloaded(one) ? 'F' : 'B');
  const judged = (...entries: ArchiveEntry[]) => {
    entries.forEach(figuresOf);
    return spotEval(entries, gradeOf)!;
  };
  const alone = judged(calm);
  // The overloaded junction enters the flow, (1600 + 14400) / 2 = 8000, and the grade counts, but
  // delay and stops stay those of the calm one.
  expect(judged(calm, full)).toMatchObject({
    ...{ overloaded: 1, delay: alone.delay, stops: alone.stops, flow: (16 * 100 + 16 * 900) / 2 },
    losCnt: { B: 1, F: 1 },
  });
  // With no junction left to average, the means are null and not 0, which would read as no delay
  // at all.
  expect(judged(full)).toMatchObject({ delay: null, stops: null });
});

// The limits belong to the better grade, and a ratio that is no number falls to the lowest.
test.each([
  [0.8, '优秀'],
  [0.5, '良好'],
  [0.2, '一般'],
  [0.1, '较差'],
  [0.0999, '差'],
  [Number.NaN, '差'],
])('a band that fills %d of the green is %s', (ratio, grade) => {
  expect(bandGradeOf(ratio).g).toBe(grade);
});

// Two hours in steps of 10 min make 13 points, both ends included. A window may pass midnight,
// equal ends mean the whole day, and 24:00 is labelled 00:00.
test.each([
  ['07:00', '09:00', 13, ['07:00', '07:10', '09:00']],
  ['22:00', '02:00', 17, ['22:00', '22:15', '02:00']],
  ['00:00', '23:59', 25, ['00:00', '01:00', '23:59']],
  ['18:00', '24:00', 25, ['18:00', '18:15', '00:00']],
  ['00:00', '24:00', 25, ['00:00', '01:00', '00:00']],
  ['07:00', '07:05', 3, ['07:00', '07:03', '07:05']],
  ['07:00', '19:01', 13, ['07:00', '08:00', '19:01']],
  ['07:00', '07:00', 25, ['00:00', '01:00', '00:00']],
])('from %s to %s the window has %d points', (start, end, count, [first, second, last]) => {
  const { xs, labels } = evalWindow({ start, end });
  expect([labels.length, labels[0], labels[1], labels.at(-1)]).toEqual([count, first, second, last]);
  // The positions must keep rising past midnight, where the labels start again from 00:00.
  expect(xs.every((x, i) => !i || x > xs[i - 1])).toBe(true);
});

test('a plan that runs to the end of the day says so', () => {
  expect(evalWindow({ start: '18:00', end: '24:00' }).label).toBe('生效日期：每日 · 评价时段 18:00–24:00');
  expect(evalWindow({ start: '00:00', end: '24:00', allDay: true })).toMatchObject({
    hasSched: true,
    label: '生效日期：每日 · 评价时段 00:00–24:00',
  });
});

// A delay of exactly 10 s is still A. By 'sat', the same v/c of 0.86 gives B at 12 s but E at 0 s,
// so a delay of zero does not earn a good grade; a missing v/c gives '?' even where the delay is
// known.
test.each([
  ['delay', 10, 0.9, 'A'],
  ['delay', 10.01, null, 'B'],
  ['delay', 80.5, null, 'F'],
  ['delay', null, 0.5, '?'],
  ['sat', 60, 0.85, 'D'],
  ['sat', 12, 0.86, 'B'],
  ['sat', 0, 0.86, 'E'],
  ['sat', 12, undefined, '?'],
] as const)('by %s, %s s and v/c %s are %s', (standard, delay, saturation, los) => {
  expect(losOf(standard, delay, saturation)).toBe(los);
});

test('a level curve lies just above the bottom of its chart, whatever its size', () => {
  // Equal values leave the series no span of its own from which to scale the axis.
  const series = [{ name: '流量', color: 'blue' as const, vals: [4454.8, 4454.8] }];
  const { text } = chartSVG({ title: '流量', unit: 'pcu/h', xs: [7, 9], xlabels: [], series });
  // `top` is measured from the upper edge, so more than 85% lies near the bottom. Without an
  // element of class "level" the match is null and the test fails here.
  expect(Number(/class="level" style="top:([\d.]+)%/.exec(text)![1])).toBeGreaterThan(85);
});
