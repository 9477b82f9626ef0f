/*
 * Checks the path from timed phases to a grade: which phases give green to an approach's
 * movements, what delay and queue follow from that, and how delays are averaged up to the
 * junction. Most cases take a solved design and replace its phases and cycle by hand, so that the
 * figures can be worked out; the last one lets the solver time phases given by key.
 */
import { expect, test } from 'vitest';
import type { SpotDesign, SpotPhase, SpotSolveResult } from '../model/spot.ts';
import { hcmLos, spotGreenOf, spotHcm } from './delay.ts';
import { fourLanes, spotDefault } from './design.ts';
import { spotSolveOf } from './solver.ts';

const timed = (phases: Partial<SpotPhase>[], fields: Partial<SpotSolveResult> = {}): SpotSolveResult => ({
  ...spotSolveOf(spotDefault()),
  phases: phases as SpotPhase[],
  Cact: 90,
  ...fields,
});

test('greens of all phases that serve a movement add up', () => {
  const through = { mov: 'T', dir: 'ew', g: 30 } as const;
  const four = timed([
    through,
    { mov: 'L', dir: 'ew', g: 15 },
    { mov: 'T', dir: 'ns', g: 25 },
    { mov: 'L', dir: 'ns', g: 12 },
    { mov: 'single', dir: 'E', g: 8 },
  ]);
  // The phase for E alone serves all its movements: left 15 + 8, through 30 + 8, and right turns
  // go in every phase that serves the approach, 30 + 15 + 8.
  expect(spotGreenOf(four, 'E')).toEqual({ L: 23, T: 38, R: 53 });
  expect(spotGreenOf(four, 'N')).toEqual({ L: 12, T: 25, R: 37 });
  // With no phase meant for left turns they fall back to whatever serves the approach.
  expect(spotGreenOf(timed([through]), 'W')).toEqual({ L: 30, T: 30, R: 30 });
});

test('a nearly full movement waits for the red and for its own queue', () => {
  const eastWith = (...flows: number[]) => {
    const s = spotDefault();
    s.arms.E.lanes = flows.map((q) => ({ t: 'straight', q }));
    const phases = [{ mov: 'T', dir: 'ew', g: 30 } as SpotPhase];
    const { rows } = spotHcm({ ...spotSolveOf(s), phases, Cact: 90 });
    return rows.find((r) => r.ref === 'E')!.rows[0];
  };
  const row = eastWith(400);
  // Green is a third of the cycle. At 400 / 413.33 = 0.97 of capacity the uniform term gives about
  // 29.5 s and the incremental one about 36.9 s, which lands between 55 and 80, grade E.
  expect(row.c).toBeCloseTo(413.33, 2);
  expect(row.d).toBeCloseTo(66.42, 1);
  expect(row).toMatchObject({ mv: '直行', los: 'E' });
  // What arrives in the 60 s without green, at 6.5 m each.
  expect(row.q).toBeCloseTo((400 * 60 * 6.5) / 3600, 5);
  // The queue is per lane, so two lanes halve it while the flow stays 400.
  expect(eastWith(200, 200)).toMatchObject({ v: 400, q: row.q / 2 });
});

test('a busy approach counts for more in the delay of its junction', () => {
  const s = spotDefault();
  // Approaches without flow have no weight in the mean, which leaves 400 against 50.
  for (const [side, q] of Object.entries({ E: 400, W: 0, N: 50, S: 0 }))
    s.arms[side as 'E'].lanes = [{ t: 'straight', q }];
  const phases = [
    { mov: 'T', dir: 'ew', g: 30 },
    { mov: 'T', dir: 'ns', g: 50 },
  ] as SpotPhase[];
  const { delay, rows } = spotHcm({ ...spotSolveOf(s), phases, Cact: 90 });
  const [east, north] = ['E', 'N'].map((ref) => rows.find((row) => row.ref === ref)!.d);
  expect(east - north).toBeGreaterThan(30);
  // Eight of nine vehicles come from the east.
  expect(delay).toBeCloseTo((8 * east + north) / 9, 5);
});

test('each grade holds up to its bound', () => {
  // Bounds are inclusive, so 80 is still E. NaN fails every comparison and falls through to F.
  expect([10, 20, 35, 55, 80, 80.01, Number.NaN].map(hcmLos).join('')).toBe('ABCDEFF');
});

test('phases of an archive period reach their approaches by their keys', () => {
  const solved = (keys: string[], fields: Partial<SpotDesign> = {}) =>
    spotSolveOf(
      { ...spotDefault(), __archCustomPhases: keys.map((k) => ({ k, time: 35 })), ...fields },
      { archPhases: true },
    );
  const cross = solved(['ew_str', 'ew_left', 'n_tl', 's_str']);
  expect(spotGreenOf(cross, 'E')).toEqual({ L: 30, T: 30, R: 60 });
  expect(spotGreenOf(cross, 'N')).toEqual({ L: 30, T: 30, R: 30 });
  // The lamps hold left turns at red while the through traffic goes, if they can go at another time.
  const overlap = solved(['w_thru', 'ew_str', 'e_thru', 'ns_str', 's_left']);
  // E has its left turns in e_thru and not in ew_str, S has s_left, and N, with no such phase,
  // falls back to ns_str.
  expect(['E', 'S', 'N'].map((ref) => spotGreenOf(overlap, ref).L)).toEqual([30, 30, 30]);
  const arm = { name: '', crossLen: 20, lanes: fourLanes([55, 170, 160, 50]) };
  const carms = [10, 100].map((ang) => ({ ...arm, ang }));
  // The road at 100 degrees is served as E, the compass approach nearest to it.
  expect(spotGreenOf(solved(['e_thru'], { type: 'custom', carms }), 'c1').T).toBe(30);
  // Nobody who waits gets green: that is no grade A.
  expect(spotHcm(solved(['s_thru'], { type: 'custom', carms })).los).toBe('—');
  // With ew_str alone, the left and through traffic from north and south is stuck at 900 s, which
  // pulls the mean down to F.
  expect(['ew_str ns_str', 'ew_str'].map((keys) => spotHcm(solved(keys.split(' '))).los)).toEqual(['B', 'F']);
});
