/*
 * Checks which timing a junction's live context takes, and that the map lamp and the card's views
 * tell the same from it. Helpers solve small arterials, write them into the shared state and
 * announce the change; the tests then ask `qv` for contexts by line or by archive entry and
 * compare keys, offsets, clearance times or text. The parts behind `qv` are installed once, before
 * the first test. A test that alters state between two look-ups calls `changed` before the second.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import * as entriesNamed from '../../archive/entries/entries-named.ts';
import { type SolveSettings, solveArterial } from '../../core/engine/index.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { ensureLineShape } from '../../core/model/line-model.ts';
import * as phaseFigures from '../../core/phases/phase-icon.ts';
import { state } from '../../core/work/state.ts';
import * as calculations from '../calculations.ts';
import * as junctionViews from '../junction/junction-views.ts';
import * as status from '../junction/status.ts';
import * as contexts from '../timing/contexts.ts';
import * as lineTiming from '../timing/line-timing.ts';
import * as running from '../timing/running.ts';
import { lampIcon } from './lamp-icon.ts';

beforeAll(() => {
  // The stub drops its callback, so nothing that waits for an animation frame runs during these
  // tests.
  vi.stubGlobal('requestAnimationFrame', () => 0);
  const timing = [entriesNamed, lineTiming, running, contexts];
  for (const part of [phaseFigures, calculations, ...timing, status, junctionViews]) part.install();
});
// With fake timers the clock stands still between steps, so views read one after another are asked
// about the same second.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const settings: SolveSettings = {
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
};
const junction = (name: string, lat: number, more: Partial<Intersection> = {}) =>
  ({ name, lat, lng: 121, distance: 500, ...more }) as Intersection;

function solvedLine(name: string, upDir: '东' | '南', intersections: Intersection[]): Line {
  const line = ensureLineShape({ id: name, name, upDir, commonCycle: 80, intersections } as Line);
  line.solution = solveArterial(line, settings);
  return line;
}

/** Two roads that cross at 中心, each drawn through another corner of it. */
function town(entries: Partial<ArchiveEntry>[] = []): [Line, Line] {
  const first = solvedLine('长江路', '东', [
    junction('起点', 31),
    junction('中心', 31.01),
    junction('终点', 31.02),
  ]);
  // 中心 lies 0.0011° further north here than on the first road, some 120 m, so the roads share its
  // name but not its coordinates.
  const second = solvedLine('黄河路', '南', [junction('北门', 31.03), junction('中心', 31.0111)]);
  state.lines = [first, second];
  state.spotLedger = entries as ArchiveEntry[];
  changed('line', 'lines', 'archive');
  return [first, second];
}

/** Phase, colour and seconds, as a view tells them. */
const told = (text: string, pattern: RegExp) => pattern.exec(text)?.slice(1).join(' ');

test('for ten minutes, over midnight and a changed offset, every view of a junction shows the same', () => {
  // Midnight comes at loop second 300, a hundred seconds after the offset has changed.
  vi.setSystemTime(new Date('2026-03-05T23:55:00'));
  const [line] = town([{ id: 'a', name: '中心' }]);
  const it = line.intersections[1];
  let lamp = qv.qvLiveCtxOfJunction(it, line)!;
  let card = lamp;
  let glided = 0;
  for (let second = 0; second < 600; second++) {
    if (second === 200) {
      line.solution!.rows[1].offset += 31;
      changed('line');
      lamp = qv.qvLiveCtxOfJunction(it, line)!;
    }
    // Opened while the lamps are on their way.
    if (second === 260) card = qv.qvLiveCtxOfEntry(state.spotLedger[0])!;
    // From 200 to 259 `card` is still the context fetched before the change, so nothing is
    // compared until it has been fetched anew.
    if (second < 200 || second >= 260) {
      const now = qv.qvLiveState(lamp);
      // Each pattern picks phase, colour and seconds out of another view's text; four equal
      // readings leave a set of one.
      const seen = [
        told(lampIcon(lamp, now, {}, { zoom: 15, arrow: true, remain: true }).text, / · (\S+) (\S+) (\d+)s/),
        told(
          qv.qvLiveStatusHTML(card, qv.qvLiveState(card)).text,
          /当前：<b>(.+?)<\/b> <b.*?>(.+?)<\/b> 剩余 <b>(\d+)/,
        ),
        told(qv.qvLiveJuncInfoHTML(card, qv.qvLiveState(card)).text, /相位 · (.+?)<.*?>(\S+) (\d+)s</),
        told(qv.qvLiveJunctionSVG(card, qv.qvLiveState(card)).text, /fill="#fff">(.+?)<.*>(\S+) (\d+)s</),
      ];
      expect(new Set(seen).size, `${second}: ${seen}`).toBe(1);
      if (!qv.qvLiveTrProg(lamp)?.done) glided++;
    }
    vi.advanceTimersByTime(1000);
  }
  // Guards the test itself: with a glide over by second 260, the views would have been compared on
  // resting lamps only.
  expect(glided).toBeGreaterThan(30);
});

test('an arterial leaves a junction the yellow and all-red that it is designed with', () => {
  const plan = { ...spotDefault(), yellow: 4, allRed: 3 };
  const [line] = town([{ id: 'a', name: '中心', plan }]);
  const { time, green, yellow, red } = qv.qvLiveCtxOfJunction(line.intersections[1], line)!.phases[0];
  // The 7 is 4 s of yellow plus 3 s of all-red; the fallback of 3 and 2 would leave a green of
  // time - 5.
  expect([green, yellow, red]).toEqual([time - 7, 4, 3]);
});

test('where two arterials cross, the junction follows one of them', () => {
  const [first, second] = town();
  const keys = () =>
    [first, second].map(
      (line) => qv.qvLiveCtxOfJunction(line.intersections.find((it) => it.name === '中心')!, line)!.key,
    );
  // Glides are stored under this key, so contexts that have it in common move together.
  expect(keys()).toEqual(['jn:长江路:中心', 'jn:长江路:中心']);
  const linePhases = { line: '黄河路', phases: [{ k: 'ns_str' }] } as ArchiveEntry['linePhases'];
  state.spotLedger = [{ id: 'a', name: '中心', linePhases }];
  changed('archive');
  expect(keys()).toEqual(['jn:黄河路:中心', 'jn:黄河路:中心']);
});

test('junctions of one name run by their own rows', () => {
  const line = solvedLine('长江路', '东', [
    junction('路口', 31),
    junction('路口', 31.01),
    junction('路口', 31.02),
  ]);
  state.lines = [line];
  changed('lines');
  // The offsets are in place before the first context is asked for. A look-up by name alone would
  // give all three junctions one value.
  line.solution!.rows.forEach((row, i) => {
    row.offset = 10 * i;
  });
  expect(line.intersections.map((it) => qv.qvLiveCtxOfJunction(it, line)!.offset)).toEqual([0, 10, 20]);
});

test('without a solution the timing that was issued counts, best that of this line and cycle', () => {
  const record = (line: string, C: number, offset: number) =>
    ({ line, C, offset, phases: [{ k: 'ew_str', time: C, coord: true }] }) as ArchiveEntry['linePhases'];
  const alone = ensureLineShape({
    id: 'L',
    name: '长江路',
    commonCycle: 110,
    intersections: [junction('中心', 31)],
  } as Line);
  town([
    { name: '中心', linePhases: record('长江路', 110, 15) },
    { name: '中心', linePhases: record('黄河路', 180, 25) },
  ]);
  // The issued offset is shifted by the base: 15 + 40 = 55 in a cycle of 110. The record of 黄河路
  // would have given 25 + 40 = 65.
  const context = qv.qvLiveCtxOfJunction(alone.intersections[0], alone, { base: 40 })!;
  expect([context.C, context.offset, context.src]).toEqual([110, 55, '干线同步配时']);
  expect(qv.qvLiveCtxOfLedger(state.spotLedger[0])!.offset).toBe(15);
  // The same the other way round: the map holds 55 with its base of 40, and what is shown is 55 -
  // 40 = 15.
  const mapped = qv.qvLiveCtxOfJunction(alone.intersections[0], alone, {
    offMap: { 中心: 55, __base__: 40 },
    C: 110,
  })!;
  expect(qv.qvLiveShownOffset(mapped)).toBe(15);
});
