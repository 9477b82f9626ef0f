/*
 * Checks what a junction gets back when a closed road reopens, on one northern approach whose
 * lanes are given before and after the closing. The tests edit a copy of the state after closing
 * and hand it to `reopened` along with the untouched pair. `stillLost` then turns the record of
 * missing traffic into the message for the user.
 */
import { expect, test } from 'vitest';
import type { LaneType, SpotShape } from '../model/spot.ts';
import { copyLost, reopened, stillLost, type Traffic } from './closed-roads.ts';

const lane = (t: LaneType, peak: number, night: number) => ({ t, q: { peak, night } });
const names = { peak: '早高峰', night: '夜间', noon: '午间' };

/** From the north: nobody goes straight on at night, and the road ahead is closed. The last lane had to lead elsewhere. */
function closed(phases: Traffic['phases'] = { peak: 0, night: 0 }) {
  const before: Traffic = {
    lanes: {
      N: [lane('left', 85, 20), lane('straight', 270, 0), lane('sr', 200, 60), lane('straight', 50, 0)],
    },
    phases: { peak: 0, night: 0 },
  };
  // T_north has no southern road, so the straight lane is empty, the sr lane turns right with 100
  // of its 200 at peak, and the last lane leads right instead.
  const after: Traffic = {
    lanes: {
      N: [lane('left', 85, 20), lane('straight', 0, 0), lane('right', 100, 30), lane('right', 50, 0)],
    },
    phases,
  };
  return { before, after, lost: {} };
}

const back = (change: (now: Traffic, roads: ReturnType<typeof closed>) => void) => {
  const roads = closed();
  // Without the clone an edit would change `roads.after` as well, and `reopened` would find no
  // difference and return `before`.
  const now = structuredClone(roads.after);
  change(now, roads);
  const open = reopened('T_north', now, roads);
  const lanes = open.lanes.N!.map(({ t, q }) => `${t} ${Object.values(q).join('/')}`).join(', ');
  return [lanes, stillLost('cross', open, open.lost, names)];
};

// A lane that regains its turns gets the entered flow plus what the closing took: 44 + 60 - 30 =
// 74 at night. One that doesn't keeps its edited state, and its former straight flow is asked for
// in the periods that had any; the message names periods only if some lack nothing.
test.each<[string, Parameters<typeof back>[0], string, string]>([
  ['nothing', () => {}, 'left 85/20, straight 270/0, sr 200/60, straight 50/0', ''],
  [
    'a flow elsewhere',
    ({ lanes }) => Object.assign(lanes.N![0].q, { peak: 99 }),
    'left 99/20, straight 270/0, sr 200/60, straight 50/0',
    '',
  ],
  [
    'a lane that had lost a turn, in one period',
    ({ lanes }) => Object.assign(lanes.N![2].q, { night: 44 }),
    'left 85/20, straight 270/0, sr 200/74, straight 50/0',
    '',
  ],
  [
    'the turn of that lane',
    ({ lanes }) => Object.assign(lanes.N![2], { t: 'lr' }),
    'left 85/20, straight 270/0, lr 100/30, straight 50/0',
    '北进口直行流量需重新录入',
  ],
  [
    'a lane that had to lead elsewhere',
    ({ lanes }) => Object.assign(lanes.N![3].q, { peak: 70 }),
    'left 85/20, straight 270/0, sr 200/60, right 70/0',
    '时段「早高峰」的北进口直行流量需重新录入',
  ],
  [
    'the number of lanes',
    ({ lanes }) => lanes.N!.splice(1, 1),
    'left 85/20, right 100/30, right 50/0',
    '北进口直行流量需重新录入',
  ],
  [
    'a period more, and of the lane that had lost a turn',
    ({ lanes, phases }, roads) => {
      phases.noon = 0;
      for (const { q } of lanes.N!) Object.assign(q, { noon: q.peak });
      // Gives `before` and `after` a noon too, without which there would be nothing to refill noon
      // from. The third lane then comes to 44 + 200 - 100 = 144.
      copyLost(roads, 'peak', 'noon');
      lanes.N![2].q.noon = 44;
    },
    'left 85/20/85, straight 270/0/270, sr 200/60/144, straight 50/0/50',
    '',
  ],
])('a road comes back after an edit of %s', (_, change, lanes, missing) => {
  expect(back(change)).toEqual([lanes, missing]);
});

test('what a road has lost is named whenever that is open, until something was entered for it', () => {
  const roads = closed();
  const edited = structuredClone(roads.after);
  edited.lanes.N![2].t = 'lr';
  // The third lane keeps its new type, so `lost` records what the other lanes carry straight on:
  // 270 + 50 = 320 at peak, 0 at night.
  const open = reopened('T_north', edited, roads);
  const missing = (shape: SpotShape, now: Traffic) => stillLost(shape, now, open.lost, names);
  expect([missing('T_north', open), missing('T_east', open)]).toEqual(['', '北进口直行流量需重新录入']);
  // Another road is closed meanwhile, and nothing else changes.
  const again = reopened('T_east', open, { before: open, after: open, lost: open.lost });
  expect(missing('cross', again)).toBe('北进口直行流量需重新录入');
  // Peak now carries 420, more than the recorded 320, and counts as entered. Night still has no
  // more than its 0.
  again.lanes.N![1].q.peak += 100;
  expect(missing('cross', again)).toBe('时段「夜间」的北进口直行流量需重新录入');
});

test('phases come back where nothing was edited, and what was cut of them never stays', () => {
  const roads = closed({ peak: 'cut', night: 0 });
  expect(reopened('T_north', structuredClone(roads.after), roads).phases).toEqual({ peak: 0, night: 0 });
  const edited = structuredClone(roads.after);
  edited.lanes.N![0].q.peak = 99;
  // Peak still holds what the closing left there, so it is dropped; night was the same before and
  // after, so it stays.
  expect(reopened('T_north', edited, roads).phases).toEqual({ peak: undefined, night: 0 });
  edited.phases.peak = 'own';
  expect(reopened('T_north', edited, roads).phases.peak).toBe('own');
});
