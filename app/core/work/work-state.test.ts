/*
 * Follows a package from raw parsed data through readWork, which repairs or drops what is
 * unusable, and through takeIn, which writes the rest into the shared `state`. Tests of readWork
 * look at the returned package, those of takeIn at `state` afterwards. Because `state` is one
 * object for the whole module, its lists are emptied before each test. Line names are installed
 * before the tests run, since takeIn ends with a registry call that makes them distinct.
 */
import { beforeEach, expect, test } from 'vitest';
import { solveArterial } from '../engine/solver.ts';
import type { Line, Solution } from '../model/line.ts';
import * as lineNames from './line-names.ts';
import { state } from './state.ts';
import { readWork, takeIn } from './work-state.ts';

lineNames.install();
// Settings such as the weights and the direction are not reset here, so what one test takes in is
// still there for the next.
beforeEach(() => {
  Object.assign(state, { lines: [], savedPlans: [], spotLedger: [], spot: undefined, currentLineId: null });
});

const junction = (name: string) => ({
  name,
  distance: 300,
  phases: [{ k: 'ew_str', time: 40, coord: true }],
});
// Both lines claim the id 7, once as a number and once as text: the first keeps it as '7' and the
// second gets another. The same holds for the two plans with the id 1.
test('a package made by hand comes in with usable records, and nothing that can be kept is lost', () => {
  const { lines, savedPlans, spotLedger, spot } = readWork({
    lines: [
      null,
      {
        id: 7,
        name: '世纪大道',
        upSpeed: '50',
        myNote: 'x',
        solution: { C: 90, rows: [], mode: 3 },
        ints: [{ name: 5, lat: '31.2', phases: [null, {}] }],
      },
      { id: '7', upDir: 'north', intersections: 'none', solution: [], cycleMin: null },
    ],
    savedPlans: [{ id: 1 }, 'plan', { id: 1, rows: 3 }],
    spotLedger: [{ name: '路口' }, { name: '路口', lat: 'x' }],
    spot: { arms: { N: { name: '北', lanes: [null, { t: 'left' }] }, E: 'x' } },
  });
  const [first, second] = lines as (Line & { myNote?: string })[];
  expect(first).toMatchObject({ id: '7', upSpeed: 50, myNote: 'x' });
  expect(first.solution).toBeUndefined();
  // Junctions under the older key `ints` arrive as `intersections`, with numeric text turned into
  // numbers and a missing distance into 0.
  expect(first.intersections).toMatchObject([{ name: '5', lat: 31.2, distance: 0, phases: { length: 4 } }]);
  expect(second).toMatchObject({ name: '干线', cycleMin: 60, intersections: [] });
  expect(second.upDir).not.toBe('north');
  expect(second.id).not.toBe('7');
  expect(new Set(savedPlans?.map((plan) => plan.id)).size).toBe(2);
  expect(spot?.arms).toMatchObject({ N: { name: '北', lanes: [{ t: 'left' }] }, E: { lanes: [] } });
  expect(new Set(spotLedger?.map((entry) => entry.id)).size).toBe(2);
});

// The damage is graded: an unknown lane type falls back to 'straight' with no flow, an unreadable
// list becomes empty, and a plan that is no record at all disappears.
test('whatever an archive entry holds, its design, schemes, periods and flows can be read', () => {
  const [entry, bare] = readWork({
    spotLedger: [
      {
        name: 5,
        lat: null,
        plan: {
          type: 'star',
          arms: { N: { name: 7, lanes: [{ t: 'left', q: '120' }, { t: '?' }] } },
          schemes: 'x',
        },
        schemes: [null, { name: 3, C: '90', snapshot: {}, phases: [{ k: 'ew_str', time: '30' }, 4] }],
        periods: [{ start: '07:00', timing: { yellow: '3' }, customPhases: 'none' }],
        periodFlow: { 早高峰: { 'N.L': 12 }, 平峰: 4 },
      },
      { name: '路口', plan: 3, schemes: 0, periodFlow: [] },
    ],
  }).spotLedger!;
  expect(entry).toMatchObject({
    name: '5',
    lat: null,
    plan: {
      arms: {
        N: {
          name: '7',
          lanes: [
            { t: 'left', q: 120 },
            { t: 'straight', q: 0 },
          ],
        },
      },
      schemes: [],
    },
    schemes: [{ name: '3', C: 90, snapshot: null, phases: [{ k: 'ew_str', time: 30 }] }],
    periods: [{ name: '新时段', timing: { yellow: 3 }, customPhases: [] }],
    periodFlow: { 早高峰: { 'N.L': 12 } },
  });
  expect(entry.plan?.type).toBeUndefined();
  expect(bare).toMatchObject({ schemes: [], periodFlow: {} });
  expect(bare.plan).toBeUndefined();
});

// The comparison is by JSON text, so it also fails on reordered keys, added defaults or a
// converted type: `k: '0'` must stay text and the arms must keep the order S, E, N.
test('a design comes back as it was, so that a saved one still counts as saved', () => {
  const arm = (name: string) => ({ name, crossLen: 20, lanes: [{ t: 'straight', q: 300, taper: 0 }] });
  const [S, E, N] = ['南', '东', '北'].map(arm);
  for (const design of [
    { type: 'T_east', k: 0.2, arms: { S, E, N } },
    { type: 'cross', k: '0', arms: { N, E, S, W: arm('西') } },
  ]) {
    // readWork may change what it is given, so it gets a copy and `design` stays fit for
    // comparison.
    const spot = structuredClone(design);
    expect(JSON.stringify(readWork({ spot }).spot)).toBe(JSON.stringify(design));
  }
});

test("a stored solution speaks of the line's own junctions again, or goes", () => {
  // Solves a line of two junctions, lets `change` spoil the solution, and sends the line through
  // JSON as storage would.
  const read = (change: (solution: Solution) => void) => {
    const line = { id: 'a', upDir: '东', intersections: [junction('甲'), junction('乙')] } as unknown as Line;
    line.solution = solveArterial(line, state);
    change(line.solution);
    return readWork(JSON.parse(JSON.stringify({ lines: [line] }))).lines![0];
  };
  const kept = read(() => {});
  // Parsed JSON shares no objects, so this identity holds only if reading has tied the row to the
  // line's junction again.
  expect(kept.solution?.rows[1].it).toBe(kept.intersections[1]);
  // One row for two junctions no longer fits the line, so the whole solution is dropped.
  expect(read((s) => s.rows.pop()).solution).toBeUndefined();
  // Whether a band runs through is told by the least width in force, which isn't stored.
  takeIn({ lines: [read((s) => Object.assign(s.bandUp!, { ok: false, width: 0 }))] });
  // The stored verdict was falsified to a failed band of width 0, yet the result equals the
  // untouched one, because reading judges the band anew.
  expect(state.lines[0].solution?.bandUp).toEqual(kept.solution?.bandUp);
  // Without this, the comparison above would also pass if both bands had failed.
  expect(kept.solution?.bandUp?.ok).toBe(true);
  expect(read((s) => Object.assign(s.rows[0].upWin.segs, [[null]])).solution).toBeUndefined();
});

test('taking in keeps what a package does not hold', () => {
  takeIn(
    readWork({ lines: [{ id: 'a', name: '甲' }], savedPlans: [{ id: 1 }], outWeight: 0.7, spotVer: '3.11' }),
  );
  // No current line was named, so the first one is taken; the missing inward weight is 1 - 0.7,
  // rounded here because of floating point.
  expect([state.currentLineId, state.outWeight, state.inWeight.toFixed(1)]).toEqual(['a', 0.7, '0.3']);

  takeIn(readWork({ lines: [], savedPlans: [], minOverlapTime: 0, direction: 'inbound-rel' }), {
    keepWhenEmpty: true,
  });
  // An overlap of 0 is not usable and counts as absent, so the 15 already in `state` stays.
  expect([state.lines.length, state.savedPlans.length, state.minOverlapTime]).toEqual([1, 1, 15]);
  expect(state.direction).toBe('inbound');

  // The line picked in the tree is the current one, whatever was picked before.
  state.__cfgSelLine = 'a';
  // Without `keepWhenEmpty` the empty list of plans does replace the one held.
  takeIn(readWork({ lines: [{ id: 'b', name: '乙' }], savedPlans: [] }));
  expect([state.savedPlans.length, state.currentLineId, state.__cfgSelLine]).toEqual([0, 'b', 'b']);
});

test('custom approaches of another format version are cleared, and only those', () => {
  const spot = (type: string) => ({ type, arms: {}, carms: [{ ang: 30 }] });
  // takeIn clears the approaches on the same design object that it has put into `state`, so the
  // count can be read there.
  const taken = (type: string, spotVer?: string) => {
    takeIn(readWork({ lines: [], spot: spot(type), spotVer }));
    return state.spot?.carms?.length;
  };
  // A missing version counts as a different one for a custom design, while a cross keeps its
  // approaches even without a version.
  expect([taken('custom', '3.11'), taken('custom', '3.10'), taken('custom'), taken('cross')]).toEqual([
    1, 0, 0, 1,
  ]);
});
