/*
 * Checks spotSolveOf by feeding it whole junction designs and comparing the timing that comes
 * back. Most situations are rows of one table: design builds the input, summary squeezes the
 * result into a line, and a single parameterised test compares it with the expected text. The
 * tests after the table cover what such a line can't show: fairness between phases over many
 * generated flows, archive totals, what solving may change in the design, and the wording of
 * notes. Solving can delete manual greens from its input, so each test builds designs of its own.
 */
import { expect, test } from 'vitest';
import type { LineSyncRecord } from '../model/archive.ts';
import type { Compass, SpotDesign, SpotLane, SpotSolveResult } from '../model/spot.ts';
import { spotHcm } from './delay.ts';
import { fourLanes, spotDefault } from './design.ts';
import { type SolveOptions, spotSolveOf } from './solver.ts';

type Flows = Partial<Record<Compass, number[]>>;

/** The default cross with other fields, and with other flows from the centre line to the kerb. */
function design(fields: Partial<SpotDesign> = {}, flows: Flows = {}): SpotDesign {
  // The merge is shallow: arms passed in fields replace all four, which is why cases that change
  // one arm spread the default arms first. The loop below then writes lanes into the arms object
  // itself, so that object must not be shared with another design. Flows are applied last and win
  // over lanes given in fields.
  const s = { ...spotDefault(), ...fields };
  for (const [dir, q] of Object.entries(flows)) s.arms[dir as Compass].lanes = fourLanes(q);
  return s;
}

/** Cycle source, calculated and actual cycle; each phase with its displayed green and time; the notes' leads. */
function summary(r: SpotSolveResult): string {
  // Green is what the signal displays, time the whole phase. In the default cross 20/25 twice adds
  // up to the actual cycle of 50.
  const phases = r.phases.map((p) => `${p.key} ${p.green}/${p.time}`).join(', ');
  // Tags go first, then the text is cut at the full-width colon or at "＞0.9". The lead thus keeps
  // a computed value such as Y=0.927 but not the explanation, so rewording the latter leaves the
  // table intact.
  const notes = r.notes.map((n) => n.text.replace(/<[^>]*>/g, '').split(/：|＞0\.9/)[0]);
  // An exclamation mark means that no timing could be worked out. The two cycles differ where
  // phases need more than the cycle found: 30→50 is the formula's lower limit of 30 s, stretched
  // by pedestrian minimums. Because of trim, a result without notes ends in a bare bar.
  return `${r.cycSrc}${r.noCalc ? '!' : ''} ${r.C0}→${r.Cact} | ${phases} | ${notes.join(', ')}`.trim();
}

/**
 * All approaches get the same lanes, so differences between their phases come from the angles. An
 * empty list leaves a junction that has no phases at all.
 */
const custom = (angles: number[]): Partial<SpotDesign> => ({
  type: 'custom',
  carms: angles.map((ang) => ({ ang, name: '', crossLen: 20, lanes: fourLanes([55, 170, 160, 50]) })),
});
/**
 * The cast is enough because settingsOf reads just the cycle and the line's name from this record.
 * The cycle takes effect only in arterial mode and only if it exceeds the total lost time;
 * otherwise the junction keeps its own timing.
 */
const synced = (C: number): Partial<SpotDesign> => ({ linePhases: { C, line: '学府路' } as LineSyncRecord });
/** Both turns of the side road have lanes, and its left turns go with the rest of its traffic. */
const sideRoad: SpotLane[] = [
  { t: 'left', q: 150, ltMode: 'perm' },
  { t: 'right', q: 100 },
];
/**
 * Put on both east and west, this leaves the axis without a left-turn phase. The arterial's 27 s
 * and 22 s then both go to ew_perm, which lasts 49 s.
 */
const sideArm = { name: '', crossLen: 20, lanes: sideRoad };
/**
 * East carries far more than west, both straight on (500 against 200 per lane) and turning left
 * (300 against 100), which is what calls for an overlap phase on this axis.
 */
const busy: Flows = { E: [300, 500, 500, 65], W: [100, 200, 200, 55] };
/**
 * The critical flow ratios add up to 1.121 here, so no formula gives a cycle. Cases that need a
 * sum just below 1 lower the north flows.
 */
const full: Flows = { E: [260, 700, 700, 60], W: [250, 690, 690, 60], N: [55, 430, 430, 50] };

/**
 * Notes are expected in the order in which solve lists them, with the control note first and the
 * withdrawn overlap last. In the "shortest cycle" row the first solution had too short an overlap
 * phase, so the design was solved again without it: 44 + 28 + 25 = 97 s, though the formula gave
 * 65.
 */
const cases: [name: string, design: SpotDesign, expected: string, options?: SolveOptions][] = [
  [
    'default cross',
    design(),
    'formula 30→50 | ew_perm 20/25, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'people cross the wide road while the other one has green, also where it has no lane for through traffic',
    design({
      arms: {
        ...spotDefault().arms,
        E: { name: '', crossLen: 28, lanes: sideRoad },
        W: { name: '', crossLen: 24, lanes: fourLanes([55, 170, 160, 50]) },
      },
    }),
    'formula 30→58 | ew_perm 20/25, ns_perm 28/33 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'ring, timed like the cross',
    design({ type: 'ring' }),
    'formula 30→50 | ew_perm 20/25, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'T with two stem phases',
    design({ type: 'T_east' }),
    'formula 42→47 | e_str 7/12, e_left 5/10, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'T whose side road releases its left turns with the rest',
    design({
      type: 'T_east',
      arms: { ...spotDefault().arms, E: { name: '', crossLen: 20, lanes: sideRoad } },
    }),
    'formula 30→35 | e_thru 5/10, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'T that was a cross: nobody turns left from the west any more',
    design({ type: 'T_south' }, { E: [160, 300, 300, 0], W: [0, 300, 300, 60] }),
    'formula 72→72 | s_str 10/15, s_left 5/10, ew_T 24/29, ew_L 13/18 | 搭接判定',
  ],
  [
    'T, approach by approach',
    design({ type: 'T_west', mode: 'one' }),
    'formula 36→36 | one_W 8/13, one_S 6/11, one_N 7/12 |',
  ],
  [
    'cross, approach by approach',
    design({ mode: 'one' }),
    'formula 54→54 | one_E 10/15, one_W 9/14, one_S 7/12, one_N 8/13 |',
  ],
  [
    'custom approaches at odd angles',
    design(custom([37, 44.5, 135, 315])),
    'formula 54→54 | c_0 8/13, c_1 8/13, c_2 9/14, c_3 9/14 | 自定义路口, 搭接判定',
  ],
  ['custom junction without approaches', design(custom([])), 'none 0→0 |  | 自定义路口'],
  [
    'overlap phase',
    design({}, busy),
    'formula 89→89 | ew_T 20/25, ew_L 7/12, ew_ol 22/27, ns_perm 20/25 | 最小行人过街强制调整, 搭接判定',
  ],
  [
    'overlap phase too short',
    design({}, { E: [250, 400, 400, 65], W: [60, 150, 150, 55] }),
    'formula 78→78 | ew_T 27/32, ew_L 16/21, ns_perm 20/25 | 最小行人过街强制调整, 搭接判定, 搭接撤销',
  ],
  [
    'overlap not allowed',
    design({ allowOverlap: false }, busy),
    'formula 119→119 | ew_T 53/58, ew_L 31/36, ns_perm 20/25 | 最小行人过街强制调整',
  ],
  [
    'shortest cycle',
    design({ algo: 'shortest' }, busy),
    'formula 65→97 | ew_T 39/44, ew_L 23/28, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定, 搭接撤销',
  ],
  [
    'shortest cycle by its archive name',
    design({ algo: 'min' }, busy),
    'formula 65→97 | ew_T 39/44, ew_L 23/28, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定, 搭接撤销',
  ],
  [
    'cycle with stop penalty',
    design({ algo: 'akcelik', k: '0.4' }, busy),
    'formula 107→107 | ew_T 22/27, ew_L 11/16, ew_ol 34/39, ns_perm 20/25 | 最小行人过街强制调整, 搭接判定',
  ],
  ['manual cycle', design({ manualC: 100 }), 'manual 100→100 | ew_perm 51/56, ns_perm 39/44 | 搭接判定'],
  [
    'manual cycle that the lost time fills',
    design({ manualC: 20, mode: 'one' }),
    'formula 54→54 | one_E 10/15, one_W 9/14, one_S 7/12, one_N 8/13 |',
  ],
  [
    'near saturation',
    design({}, { ...full, N: [55, 250, 250, 50] }),
    'formula 200→200 | ew_T 107/112, ew_L 40/45, ns_perm 38/43 | 过饱和警告, 搭接判定',
  ],
  [
    'beyond the Webster formula',
    design({}, { ...full, N: [55, 190, 190, 50] }),
    'formula 200→200 | ew_T 113/118, ew_L 42/47, ns_perm 30/35 | 总流量比 Y=0.927, 搭接判定',
  ],
  [
    'over-saturated',
    design({}, full),
    'none! 0→0 | ew_T 0/0, ew_L 0/0, ns_perm 0/0 | 总流量比 Y=1.121 ≥ 1, 搭接判定',
  ],
  [
    'over-saturated, manual cycle',
    design({ manualC: 320 }, full),
    'manual 300→300 | ew_T 144/149, ew_L 53/58, ns_perm 88/93 | 总流量比 Y=1.121 ≥ 1, 搭接判定',
  ],
  [
    'over-saturated, manual greens',
    design({ __manualGreen: { 东西直行: 60, 东西左转: 25, 南北通行: 12 } }, full),
    'manual 120→120 | ew_T 60/65, ew_L 25/30, ns_perm 20/25 | 总流量比 Y=1.121 ≥ 1, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'over-saturated, a manual green missing',
    design({ __manualGreen: { 东西直行: 60, 东西左转: 25 } }, full),
    'none! 0→0 | ew_T 0/0, ew_L 0/0, ns_perm 0/0 | 总流量比 Y=1.121 ≥ 1, 搭接判定',
  ],
  [
    'locked to the arterial',
    design({ ctrlMode: 'arterial', manualC: 70, ...synced(90) }, busy),
    'arterial 90→90 | ew_T 20/25, ew_L 7/12, ew_ol 23/28, ns_perm 20/25 | 控制模式 · 干线协调, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'arterial cycle too short',
    design({ ctrlMode: 'arterial', ...synced(15) }, busy),
    'formula 89→89 | ew_T 20/25, ew_L 7/12, ew_ol 22/27, ns_perm 20/25 | 控制模式 · 干线协调（待同步）, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'arterial timing not in use',
    design(synced(90), busy),
    'formula 89→89 | ew_T 20/25, ew_L 7/12, ew_ol 22/27, ns_perm 20/25 | 控制模式 · 单点独立运行, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'arterial phase times',
    design({ ctrlMode: 'arterial', lineTimeMap: { ew_T: 40, ew_L: 20 }, ...synced(90) }, busy),
    'line 90→90 | ew_T 35/40, ew_L 15/20, ns_perm 25/30 | 控制模式 · 干线协调, 干线同步配时, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'an arterial that lets one side go on',
    design({ ctrlMode: 'arterial', lineTimeMap: { ew_T: 35, ew_L: 12, one_E: 13 }, ...synced(90) }, busy),
    'line 90→90 | ew_T 30/35, ew_L 7/12, ew_ol 8/13, ns_perm 25/30 | 控制模式 · 干线协调, 干线同步配时, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'an arterial whose phases are others',
    design(
      { ctrlMode: 'arterial', lineTimeMap: { one_W: 18, ew_T: 23, one_E: 18, ns_T: 35 }, ...synced(112) },
      full,
    ),
    'line 112→112 | ew_T 18/23, ew_L 29/34, ns_perm 50/55 | 控制模式 · 干线协调, 总流量比 Y=1.121 ≥ 1, 干线同步配时, 搭接判定',
  ],
  [
    'an arterial with left-turn phases, which light left turns take as well',
    design({ ctrlMode: 'arterial', lineTimeMap: { ew_T: 27, ew_L: 22, ns_perm: 61 }, ...synced(110) }),
    'line 110→110 | ew_T 22/27, ew_L 17/22, ns_perm 56/61 | 控制模式 · 干线协调, 干线同步配时, 搭接判定',
  ],
  [
    'the same where all left turns give way',
    design({
      ctrlMode: 'arterial',
      lineTimeMap: { ew_T: 27, ew_L: 22, ns_perm: 61 },
      ...synced(110),
      arms: { ...spotDefault().arms, E: sideArm, W: sideArm },
    }),
    'line 110→110 | ew_perm 44/49, ns_perm 56/61 | 控制模式 · 干线协调, 干线同步配时, 搭接判定',
  ],
  [
    'an arterial that leaves people no time to cross one of the roads',
    design({ ctrlMode: 'arterial', lineTimeMap: { ns_perm: 17 }, ...synced(50) }),
    'line 50→50 | ew_perm 28/33, ns_perm 12/17 | 控制模式 · 干线协调, 干线同步配时, 搭接判定',
  ],
  [
    'over-saturated, all times from the arterial',
    design(
      { ctrlMode: 'arterial', mode: 'one', lineTimeMap: { one_E: 40, one_W: 35, one_S: 20, one_N: 25 } },
      { ...full, N: [55, 800, 800, 50] },
    ),
    'line 120→120 | one_E 35/40, one_W 30/35, one_S 15/20, one_N 20/25 | 控制模式 · 干线协调（待同步）, 总流量比 Y=1.102 ≥ 1, 干线同步配时',
  ],
  [
    'over-saturated, some times from the arterial',
    design({ ctrlMode: 'arterial', lineTimeMap: { ew_T: 40 } }, full),
    'none! 0→0 | ew_T 0/0, ew_L 0/0, ns_perm 0/0 | 控制模式 · 干线协调（待同步）, 总流量比 Y=1.121 ≥ 1, 搭接判定',
  ],
  [
    'phases of an archive period',
    design({
      __archCustomPhases: [
        { k: 'ew_str', time: 40 },
        { k: 'n_tl', time: 30 },
      ],
    }),
    'arch 70→70 | ew_str 35/40, n_tl 25/30 | 台账自定义相位',
    { archPhases: true },
  ],
  [
    'the same as a copy',
    design({ __archCustomPhases: [{ k: 'ew_str', time: 40 }] }),
    'formula 30→50 | ew_perm 20/25, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'only left turns on an axis',
    design({}, { N: [60, 0, 0, 0], S: [40, 0, 0, 0] }),
    'formula 30→50 | ew_perm 20/25, ns_perm 20/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
  [
    'text in number fields',
    design(
      {
        yellow: '4s',
        lost: 'x',
        allRed: '',
        satFlow: '1600 pcu',
      } as unknown as SpotDesign,
      {},
    ),
    'formula 30→50 | ew_perm 19/25, ns_perm 19/25 | 周期延长, 最小行人过街强制调整, 搭接判定',
  ],
];

test.each(cases)('%s', (_name, s, expected, options) => {
  expect(summary(spotSolveOf(s, options))).toBe(expected);
});

test('no phase lacks green for its traffic while another has some to spare, or the cycle may grow', () => {
  // A sine stands in for random numbers: it spreads flows between 0 and the given maximum, yet the
  // same i and k give the same flow, so a failure can be repeated.
  const flow = (most: number, i: number, k: number) =>
    Math.round(most * ((Math.sin(i * 12.9 + k * 78.2) + 1) / 2));
  for (let i = 0; i < 500; i++) {
    // Each arm uses k to k + 2, and the arms start four apart, so no two lanes share an index
    // within a design.
    const lanes = (k: number) => [flow(300, i, k), flow(600, i, k + 1), flow(600, i, k + 2), 50];
    const flows = { N: lanes(1), E: lanes(5), S: lanes(9), W: lanes(13) };
    // Every third design has a fixed cycle of 80 s, which can't grow. For the others 0 means that
    // no cycle is set by hand.
    const { phases, Cact, cycSrc } = spotSolveOf(design({ manualC: i % 3 ? 0 : 80 }, flows));
    // Seconds of effective green beyond what the critical flow needs: with y = 0.3 and a cycle of
    // 80 s, 24 s are needed, so a green of 26 s has 2 to spare.
    const spare = phases.map((p) => p.g - p.y * Cact);
    const lacks = phases.some((p, k) => !p.overlap && spare[k] < -0.5);
    // A phase can give green away only while it stays above 5 s and above its own minimum, so a
    // surplus below those floors doesn't count.
    const gives = phases.some((p, k) => spare[k] >= 1 && p.g > Math.max(5, p.gMin));
    // A shortage is accepted when no phase can give and the cycle is fixed or has reached 200 s.
    // Designs without a timing pass as well, since a cycle of 0 makes every need 0.
    expect(lacks && (gives || (cycSrc === 'formula' && Cact < 200)), JSON.stringify(flows)).toBe(false);
  }
});

test('the totals of an archive period’s phases are those of its table', () => {
  const __archCustomPhases = ['ew_perm', 'ns_perm'].map((k) => ({ k, time: 40 }));
  // Without archPhases the stored table would be ignored and the junction timed by its own phases.
  const { phases, Y, L, sumG, Cact, overY } = spotSolveOf(design({ __archCustomPhases }, full), {
    archPhases: true,
  });
  expect(Y).toBeCloseTo(phases[0].y + phases[1].y);
  expect([L + sumG, overY]).toEqual([Cact, Y >= 1]);
});

test('an archive period’s phase for an approach that has been turned releases its present direction', () => {
  const carms = [0, 180].map((ang) => ({
    name: '',
    ang,
    crossLen: 20,
    lanes: [{ t: 'straight' as const, q: 100 }],
  }));
  // The second approach was stored as an eastern one but now stands at 180 degrees. The dir "c1"
  // links the entry to the approach, so k is derived anew from the angle and becomes s_thru.
  const __archCustomPhases = ['n_thru', 'e_thru'].map((k, i) => ({ k, dir: `c${i}`, time: 40 }));
  const { phases } = spotSolveOf(design({ type: 'custom', carms, __archCustomPhases }), { archPhases: true });
  expect(phases.map(({ k }) => k)).toEqual(['n_thru', 's_thru']);
});

test('a solved design stays as it was, but for manual greens that are no longer needed', () => {
  const s = design({ ...synced(90), __manualGreen: { 东西通行: 30 } }, busy);
  // The copy is taken before solving, so changes made in place to arms or lanes would show up too.
  const { __manualGreen, ...rest } = structuredClone(s);
  spotSolveOf(s);
  // The strict comparison also fails on a key left behind with the value undefined, so the greens
  // must really be deleted.
  expect(s).toStrictEqual(rest);
});

test('manual greens last as long as no cycle can be worked out', () => {
  const greens = { 东西直行: 60, 东西左转: 25, 南北通行: 12 };
  const s = design({ __manualGreen: greens }, full);
  spotSolveOf(s);
  // North and south need more than the 12 s typed for them, and the solver raises that green in
  // its phases. The typed value in the design must stay 12.
  expect(s.__manualGreen).toEqual(greens);
  // Without its short overlap phase this one could be calculated; the phases that were timed by hand stay.
  const typed = { 东西直行: 40, 东西左转: 20, '东向通行（搭接）': 5, 南北通行: 60 };
  const overlapping = design({ __manualGreen: typed });
  const flows = { E: [210, 310, 310], W: [100, 300], N: [0, 700], S: [0, 700] };
  for (const [dir, [left, ...straight]] of Object.entries(flows))
    overlapping.arms[dir as Compass].lanes = [
      { t: 'left', q: left },
      ...straight.map((q) => ({ t: 'straight' as const, q })),
    ];
  // Order matters as well as values, since both sides are lists of pairs. Greens typed by hand are
  // not checked for weak overlaps, so no second solution without the overlap phase replaces this
  // one.
  expect(spotSolveOf(overlapping).phases.map(({ name, g }) => [name, g])).toEqual(Object.entries(typed));
  expect(overlapping.__manualGreen).toEqual(typed);
});

test('two approaches on one road have greens of their own; those stored before count for both', () => {
  // The flows are high enough to rule out a calculated cycle; otherwise the typed greens would be
  // dropped and not used.
  const carms = [0, 120, 240].map((ang, i) => ({
    ...{ ang, name: i ? '解放路' : '北京路', crossLen: 20 },
    lanes: fourLanes([400, 650, 650, 60]),
  }));
  const timed = (__manualGreen: Record<string, number>) =>
    spotSolveOf({ ...spotDefault(), type: 'custom', carms, __manualGreen }).phases.map((p) => p.g);
  expect(timed({ 北京路通行: 40, 解放路通行: 30, '解放路通行（2）': 20 })).toEqual([40, 30, 20]);
  // With no entry for "（2）", the second approach falls back on the green stored under the plain
  // road name.
  expect(timed({ 北京路通行: 40, 解放路通行: 30 })).toEqual([40, 30, 30]);
});

test('names in notes are text, not markup', () => {
  const s = design({ ctrlMode: 'arterial', linePhases: { C: 90, line: '<img src=x>' } as LineSyncRecord });
  // The locked cycle puts the control note first, and that note quotes the line's name.
  expect(spotSolveOf(s).notes[0].text).toContain('「&lt;img src=x&gt;」');
});

test('the overlap note speaks of the flows per lane that it compares', () => {
  const s = design({}, busy);
  // West keeps one through lane of 200. Per lane, east still has 500 against 200, or 150% more;
  // whole-approach totals would give 1000 against 200, or 400%.
  s.arms.W.lanes.splice(2, 1);
  expect(spotSolveOf(s).notes.join()).toContain('直行多 150%、左转多 200%');
});

test('a fixed cycle is a timing also where nothing flows', () => {
  const s = spotDefault();
  for (const arm of Object.values(s.arms)) for (const lane of arm.lanes) lane.q = 0;
  // Phases without flow are dropped, and with no fixed cycle nothing remains to be timed.
  expect(spotSolveOf(s).phases).toEqual([]);
  const res = spotSolveOf({ ...s, manualC: 90 });
  // The fixed cycle keeps the idle phases, and with no flow ratios to weigh them by they share it
  // equally.
  expect(res.phases.map((p) => p.time)).toEqual([45, 45]);
  expect(res).toMatchObject({ Cact: 90, cycSrc: 'manual', noCalc: false, Y: 0 });
  // A delay that is absent counts as 0, but NaN or infinity from dividing by zero flow would fail
  // here.
  expect(spotHcm(res).delay ?? 0).toBeLessThan(100);
});
