/*
 * Exercises creating, naming, normalising and deleting lines against the one shared `state`
 * object. Before each test the real operations are installed, stubs for toasts, the audit log and
 * the surrounding page are defined, and the workspace is emptied. The tests then call the
 * operations through `qv` and read the outcome from `state` and from the recorded calls. Where
 * lines are needed, bare records with just an id and a name do.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { define, qv } from '../kit/registry.ts';
import type { Line } from '../model/line.ts';
import { defaultPhases, ensureLineShape } from '../model/line-model.ts';
import * as lineNames from './line-names.ts';
import * as lines from './lines.ts';
import { state } from './state.ts';

const told = { showToast: vi.fn(), qvAudit: vi.fn() };
/** What belongs to the page around the lines. */
const around = {
  qvCityCenterOf: () => [31.2304, 121.4737],
  qvLineRenameFixPlanNames: () => 0,
  qvLineRenameOwnRefs: () => 0,
  qvLineGoverned: () => [],
  qvLineIssuedHours: () => '',
  qvLineRelease: () => {},
  qvFollowCity: () => {},
};

beforeEach(() => {
  // Without this, the exactly-once check on the audit would also count calls made by earlier
  // tests.
  vi.clearAllMocks();
  for (const part of [lineNames, lines]) part.install();
  define({ ...told, ...around, defaultPhases });
  Object.assign(state, { lines: [], savedPlans: [], currentLineId: null, __cfgSelLine: null });
});
afterEach(() => vi.unstubAllGlobals());

const named = (...names: string[]): Line[] => names.map((name, i) => ({ id: `L${i}`, name }) as Line);

test('an empty workspace gets the example line, timed by its greens', () => {
  const line = qv.qvCurLine();
  expect([line.name, line.upDir, line.downDir, state.currentLineId]).toEqual(['干线1', '东', '西', line.id]);
  const straight = line.intersections.map((it) => it.phases.filter((p) => p.coord));
  // The greens come from the example junctions' `greenTime`, which `firstLine` rounds and accepts
  // only from 15 to 150. As the line heads 东, its coordinated phase is `ew_str`.
  expect(straight.map((list) => list.map((p) => [p.k, p.time]))).toEqual(
    [49, 49, 38, 28, 31].map((green) => [['ew_str', green]]),
  );
  expect(state.intersections).toBe(line.intersections);
});

test('lines of any age come into their normal form', () => {
  const line = ensureLineShape({
    upDir: '东',
    downDir: '东',
    intersections: [
      { upSpeed: 50, phases: [{ k: 'ns_str', time: '40' }, { k: 'e_str' }] },
      {
        phases: [
          { k: 'ew_str', time: 30 },
          { k: 'e_thru', overlap: true },
        ],
        overlapArrangement: {},
      },
      {},
    ],
  } as unknown as Line);
  // `upDir` wins over a `downDir` that equals it, and missing speeds become 40.
  expect(line).toMatchObject({ downDir: '西', upSpeed: 40, downSpeed: 40 });
  const [old, overlapping, bare] = line.intersections;
  // A junction's old `upSpeed` of 50 lives on as `outSpeed`.
  expect(old).toMatchObject({ outSpeed: 50, inSpeed: 40 });
  expect(old.phases).toEqual([
    { k: 'ns_str', time: 40, coord: false },
    { k: 'e_str', time: 25, coord: true },
  ]);
  expect(overlapping.phases.map((p) => p.k)).toEqual(['ew_str']);
  expect(overlapping).not.toHaveProperty('overlapArrangement');
  expect(bare.phases.map((p) => p.coord)).toEqual([true, false, false, false]);
});

// A trailing number counts up past those taken, so 干线1 gives 干线4; other names get a bracketed
// suffix. The long number lies beyond what a double holds exactly, so adding one to it would be
// unreliable.
test.each([
  ['干线1', '干线4'],
  ['主干道', '主干道（3）'],
  ['  主  干  道 ', '主 干 道'],
  ['', '干线'],
  ['线9007199254740993', '线9007199254740993（2）'],
])('a line called “%s” is named %s', (wanted, name) => {
  state.lines = named('干线1', '干线2', '干线3', '主干道', '主干道（2）', '线9007199254740993');
  expect(qv.qvLineUniqueName(wanted)).toBe(name);
  expect(qv.newLine().name).toBe('干线4');
});

test('of lines with one name the first keeps it', () => {
  // The leading blank doesn't make the second name a different one.
  state.lines = named('主干道', ' 主干道', '干线1', '主干道');
  expect(qv.qvDedupeLineNames()).toBe(2);
  expect(state.lines.map((line) => line.name)).toEqual(['主干道', '主干道（2）', '干线1', '主干道（3）']);
  expect(told.qvAudit).toHaveBeenCalledExactlyOnceWith(
    '干线',
    '名称去重',
    '同名干线自动改为唯一名称：主干道 → 主干道（2）；主干道 → 主干道（3）',
  );
});

// The lowest id counts as first: within L0, id 1 keeps 方案1, and id 3 moves to 方案3 because id 4
// holds 方案2. L1 numbers its plans separately.
test('of the plans of a line with one name the first keeps it, in whatever order they stand', () => {
  state.savedPlans = [
    { id: 3, lineId: 'L0', name: '甲 · 方案1' },
    { id: 2, lineId: 'L1', name: '甲 · 方案1' },
    { id: 1, lineId: 'L0', name: '甲 · 方案1' },
    { id: 4, lineId: 'L0', name: '甲 · 方案2' },
  ] as typeof state.savedPlans;
  qv.qvDedupePlanNames();
  expect(state.savedPlans.map(({ name }) => name.slice(-1)).join('')).toBe('3112');
});

test('deleting a line asks first, keeps its plans and never takes the last one', () => {
  const confirm = vi.fn(() => false);
  vi.stubGlobal('confirm', confirm);
  Object.assign(state, { lines: named('甲', '乙'), currentLineId: 'L0', __cfgSelLine: 'L0' });
  state.savedPlans = [{ lineId: 'L0' }, { lineId: 'L1' }] as typeof state.savedPlans;
  qv.deleteLine('L0');
  expect(state.lines).toHaveLength(2);
  expect(confirm).toHaveBeenCalledWith(expect.stringContaining('该干线下的 1 条绿波方案档案'));
  confirm.mockReturnValue(true);
  qv.deleteLine('L0');
  expect([state.currentLineId, state.__cfgSelLine, state.savedPlans.length]).toEqual(['L1', null, 2]);
  expect(told.qvAudit).toHaveBeenLastCalledWith('干线', '删除干线', '干线 id=L0「甲」');
  // The last line is refused before any question is asked, even though `confirm` would agree.
  qv.deleteLine('L1');
  expect(state.lines).toHaveLength(1);
  expect(told.showToast).toHaveBeenLastCalledWith('至少保留一条干线', 'error');
});
