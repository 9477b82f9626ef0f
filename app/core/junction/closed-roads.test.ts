import { expect, test } from 'vitest';
import type { LaneType } from '../model/spot.ts';
import { lostWith, reopened, stillLost, type Traffic } from './closed-roads.ts';

const lane = (t: LaneType, peak: number, night: number) => ({ t, q: { peak, night } });
const names = { peak: '早高峰', night: '夜间', noon: '午间' };

/** From the north: nobody goes straight on at night, and the road ahead is closed. */
function closed(phases: Traffic['phases'] = { peak: 0, night: 0 }) {
  const before: Traffic = {
    lanes: { N: [lane('left', 85, 20), lane('straight', 270, 0), lane('sr', 200, 60)] },
    phases: { peak: 0, night: 0 },
  };
  const after: Traffic = {
    lanes: { N: [lane('left', 85, 20), lane('straight', 0, 0), lane('right', 100, 30)] },
    phases,
  };
  return { before, after, lost: lostWith('T_north', before) };
}

const back = (change: (now: Traffic) => void) => {
  const roads = closed();
  const now = structuredClone(roads.after);
  change(now);
  const open = reopened(now, roads);
  const lanes = open.lanes.N!.map(({ t, q }) => `${t} ${Object.values(q).join('/')}`).join(', ');
  return [lanes, stillLost('cross', open, roads.lost, names)];
};

test.each<[string, (now: Traffic) => void, string, string]>([
  ['nothing', () => {}, 'left 85/20, straight 270/0, sr 200/60', ''],
  [
    'a flow elsewhere',
    ({ lanes }) => Object.assign(lanes.N![0].q, { peak: 99 }),
    'left 99/20, straight 270/0, sr 200/60',
    '',
  ],
  [
    'a lane that had lost a turn, in one period',
    ({ lanes }) => Object.assign(lanes.N![2].q, { night: 44 }),
    'left 85/20, straight 270/0, right 100/44',
    '时段「夜间」的北进口直行流量需重新录入',
  ],
  [
    'the number of lanes',
    ({ lanes }) => lanes.N!.splice(1, 1),
    'left 85/20, right 100/30',
    '北进口直行流量需重新录入',
  ],
  [
    'a period more',
    ({ lanes, phases }) => {
      phases.noon = 0;
      for (const { q } of lanes.N!) Object.assign(q, { noon: q.peak });
    },
    'left 85/20/85, straight 270/0/0, sr 200/60/100',
    '',
  ],
  [
    'a lane that had lost a turn, in a period more',
    ({ lanes, phases }) => {
      phases.noon = 0;
      for (const { q } of lanes.N!) Object.assign(q, { noon: q.peak });
      lanes.N![2].q.noon = 44;
    },
    'left 85/20/85, straight 270/0/0, right 100/30/44',
    '时段「夜间」「午间」的北进口直行流量需重新录入',
  ],
])('a road comes back after an edit of %s', (_, change, lanes, missing) => {
  expect(back(change)).toEqual([lanes, missing]);
});

test('what a second closed road keeps from a turn is named once the turn has both', () => {
  const { after, lost } = closed();
  expect(stillLost('T_north', after, lost, names)).toBe('');
  const later = lostWith('T_south', after, lost);
  expect(stillLost('cross', after, later, names)).toBe('北进口直行流量需重新录入');
});

test('phases come back where nothing was edited, and what was cut of them never stays', () => {
  const roads = closed({ peak: 'cut', night: 0 });
  expect(reopened(structuredClone(roads.after), roads).phases).toEqual({ peak: 0, night: 0 });
  const edited = structuredClone(roads.after);
  edited.lanes.N![0].q.peak = 99;
  expect(reopened(edited, roads).phases).toEqual({ peak: undefined, night: 0 });
  edited.phases.peak = 'own';
  expect(reopened(edited, roads).phases.peak).toBe('own');
});
