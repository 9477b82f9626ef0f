/*
 * Checks how plans are kept as snapshots and brought back. Small builders make a line of five
 * junctions, solve it and take a snapshot at a time given in milliseconds, so merging and pruning
 * are tested without a real clock. The first tests compare the figures of a restored plan with
 * those of the solved one, also after the line has been turned round. The later ones cover
 * merging, the limit, the match between snapshot and line, damaged data and the wording of
 * changes.
 */
import { expect, test } from 'vitest';
import { type SolveSettings, solveArterial } from '../../core/engine/index.ts';
import { reverseJunctions } from '../../core/model/junction-list.ts';
import type { Line } from '../../core/model/line.ts';
import { changeOf, comparedFigures, sideOf } from '../compare/comparison.ts';
import {
  bandedPlan,
  FORMER,
  type HistorySnapshot,
  isOfLine,
  MAX_SNAPSHOTS,
  snapshotsOf,
  takeSnapshot,
  withSnapshot,
} from './snapshot.ts';

const SETTINGS: SolveSettings = {
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'sync',
  minOverlapTime: 15,
};

/**
 * The phases of every junction add up to the cycle: (15 + i) + (40 - i) + (cycle - 55), so for 100
 * the first has 15, 40 and 45. The cycle must be above 55, or the last phase has no time.
 */
function lineOf(cycle: number): Line {
  const junctions = [0, 420, 350, 610, 280].map((distance, i) => ({
    name: `人民路与${i + 1}号路`,
    distance,
    outSpeed: 40,
    inSpeed: 45,
    lat: 31,
    lng: 121,
    phases: [
      { k: 'ew_left', coord: false, time: 15 + i },
      { k: 'ew_str', coord: true, time: 40 - i },
      { k: 'ns_str', coord: false, time: cycle - 55 },
    ],
  }));
  // Cast by way of `unknown` because only some fields of a line are filled in; code that reads
  // another one gets undefined here.
  return {
    id: 'L1',
    name: '人民路',
    city: '上海市',
    upDir: '东',
    downDir: '西',
    upSpeed: 40,
    downSpeed: 45,
    commonCycle: cycle,
    intersections: junctions,
  } as unknown as Line;
}

/**
 * Builds a fresh line each time, so two shots share no objects, and the same cycle gives the same
 * plan. Different cycles stand for different plans in the tests below.
 */
function shot(cycle: number, now: number, tag: HistorySnapshot['tag'] = 'opt', note = '公共周期调整') {
  const line = lineOf(cycle);
  return takeSnapshot(line, solveArterial(line, SETTINGS), { tag, note, city: '上海市', now })!;
}

test('a plan taken from the history runs and looks as it did, and comparing leaves it alone', () => {
  const line = lineOf(100);
  const plan = solveArterial(line, SETTINGS);
  const snapshot = takeSnapshot(line, plan, { tag: 'opt', note: '', city: '', now: 1 })!;
  // Goes through JSON as stored data would; the comparison below fails if a snapshot holds
  // something that JSON loses.
  const stored = JSON.parse(JSON.stringify(snapshot)) as HistorySnapshot;
  const again = sideOf(line, bandedPlan(line, stored, 5));
  expect(stored).toEqual(snapshot);
  for (const { before, after } of comparedFigures(sideOf(line, plan), again))
    expect(after).toBeCloseTo(before);
  // The snapshot keeps its end times rounded, so the runs are rounded before they are compared.
  expect([snapshot.kpi?.upEnd, snapshot.kpi?.dnEnd]).toEqual(
    [again.runs.up, again.runs.dn].map((trip) => Math.round(trip!.end)),
  );
});

test('a line that is turned round keeps its street and its former plans, with up and down exchanged', () => {
  const line = lineOf(100);
  // Speeds differ by junction and direction: 40, 43, 46 and on one way, 58, 54, 50 and on the
  // other. On a symmetric line an exchange of up and down would not show.
  line.intersections.forEach((it, i) => {
    Object.assign(it, { outSpeed: 40 + 3 * i, inSpeed: 58 - 4 * i });
  });
  line.intersections[1].phases.splice(1, 0, { k: 'e_thru', coord: true, time: 12 });
  const plan = solveArterial(line, { ...SETTINGS, outWeight: 0.8, inWeight: 0.2 });
  line.history = [takeSnapshot(line, plan, { tag: 'opt', note: '', city: '', now: 1 })!];
  const stored = JSON.stringify(line.history);
  // A function, so that the history is read again after the turn, against the line as it is then.
  const fares = () => sideOf(line, bandedPlan(line, snapshotsOf(line)[0], 5));
  const before = fares();
  reverseJunctions(line);
  Object.assign(line, { upDir: '西', downDir: '东' });
  const after = fares();
  // Secures the premise: with equal bands the next check would pass even if nothing had been
  // exchanged.
  expect(before.band.up).toBeGreaterThan(before.band.dn + 1);
  expect([after.band.up, after.band.dn]).toEqual(
    [before.band.dn, before.band.up].map((w) => expect.closeTo(w)),
  );
  expect(after.up.time).toBeCloseTo(before.dn.time);
  expect(after.dn.stops).toBeCloseTo(before.up.stops);
  // The stored snapshots are not rewritten by the turn, so the exchange has to happen when they
  // are read.
  expect(JSON.stringify(line.history)).toBe(stored);
});

test('an unchanged plan takes the new time when it is solved or saved again, a burst of changes counts as one, and a pause begins anew', () => {
  const first = shot(100, 10_000);
  // The same plan optimised again keeps its id and takes the later time. The next check shows that
  // an edit which leaves the plan unchanged leaves the entry as it was.
  expect(withSnapshot([first], shot(100, 20_000))).toEqual([
    expect.objectContaining({ id: first.id, ts: 20_000 }),
  ]);
  expect(withSnapshot([first], shot(100, 20_000, 'edit', '载入方案前'))).toEqual([first]);
  // A line that is turned round knows its plan by the names of its ends.
  const renamed = shot(100, 20_000, 'edit', '路口参数修改');
  renamed.rows[0].name = '新名路口';
  // Only the rows are renewed; id, time, tag and note stay those of the first snapshot.
  expect(withSnapshot([first], renamed)).toEqual([{ ...first, rows: renamed.rows }]);
  const former = shot(100, 10_000, 'edit', FORMER);
  const saved = { tag: 'opt', note: '保存方案' } as const;
  // An entry noted as the former plan takes the tag and note of a later save of the same plan.
  expect(withSnapshot([former], shot(100, 20_000, saved.tag, saved.note))).toMatchObject([saved]);
  let history = [shot(90, 0, 'opt', '绿波优化')];
  // Fifty changes, 500 ms apart, from 5,000 to 29,500. Each replaces the one before, so only the
  // last cycle, 149, is left beside the 90 from 5 seconds before the burst.
  for (let k = 0; k < 50; k++) history = withSnapshot(history, shot(100 + k, 5000 + 500 * k));
  expect(history.map(({ C }) => C)).toEqual([90, 149]);
  // 30.5 seconds after the last change, so a third entry is added.
  expect(withSnapshot(history, shot(160, 60_000))).toHaveLength(3);
  // The clock was ahead, here or where the newest one was made.
  expect(withSnapshot(history, shot(160, 1000))).toHaveLength(3);
});

test('above the limit the oldest automatic snapshot goes, and one saved by hand stays', () => {
  let history = [shot(80, 0, 'manual', '手动保存')];
  for (let k = 0; k < MAX_SNAPSHOTS + 5; k++) history = withSnapshot(history, shot(90 + k, 5000 * (k + 1)));
  expect(history).toHaveLength(MAX_SNAPSHOTS);
  // The 39 places beside the manual snapshot go to the newest cycles: 134 is the last one made,
  // and 96 to 134 are 39 values. The six from 90 to 95 have gone, though the manual one is older
  // than all of them.
  expect([history[0].C, history[1].C, history.at(-1)?.C]).toEqual([80, 96, 134]);
});

// The last case keeps the count at five, which shows that comparing the number of junctions is not
// enough.
test.each<[change: string, change: (junctions: Line['intersections']) => void, isSame: boolean]>([
  ['a junction renamed', (list) => Object.assign(list[2], { name: '新名路口' }), true],
  ['one more', (list) => list.push(structuredClone(list[0])), false],
  [
    'one gone at an end, another new at the other',
    (list) => list.push({ ...list.shift()!, name: '新' }),
    false,
  ],
])('whether a former plan is still one of its line, after %s', (_case, change, isSame) => {
  const line = lineOf(100);
  change(line.intersections);
  expect(isOfLine(shot(100, 1), line)).toBe(isSame);
});

test('damaged snapshots are left out', () => {
  const sound = shot(100, 1);
  // In turn: no object at all, a number, no rows, a row without content, and an empty list of
  // rows. None may throw or displace the sound one after them.
  const damaged = [null, 7, { id: 'h1', ts: 1 }, { ...sound, rows: [{}] }, { ...sound, rows: [] }];
  expect(snapshotsOf({ ...lineOf(100), history: [...damaged, sound] })).toEqual([sound]);
});

// From 3 to 5 is a rise of two thirds, 67%, and bad where low is better. From 0 no percentage can
// be formed, so the change is called new. From 244 to 245 is about 0.4% and counts as level.
test.each([
  [100, 80, 'low', '▼20%', 'ok'],
  [0, 12, 'high', '▲ 新增', 'ok'],
  [3, 5, 'low', '▲67%', 'bad'],
  [7, 7, 'low', '持平', 'none'],
  [244, 245, 'low', '持平', 'none'],
] as const)('from %d to %d, %s being better, is %s', (before, after, better, text, tone) => {
  expect(changeOf(before, after, better)).toEqual({ text, tone });
});
