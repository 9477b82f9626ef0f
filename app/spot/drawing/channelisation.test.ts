/*
 * Draws junctions from the default design and checks the resulting markup as text, by counting or
 * matching class names, colours and click data. The draw helper changes a fresh design through a
 * callback, so nothing leaks from one call to the next. Counts cover the whole drawing, so
 * approaches left at their defaults add to them. Two tests go past the helper: one passes in
 * solved loads, the other reads the stop line's position alone.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { spotSatColor } from '../../core/junction/lane-colours.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import type { SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { approachesOf, crossingOf } from './approach.ts';
import { channelisation } from './channelisation.ts';
import { inked, paletteOf } from './palette.ts';
import { resultLoads } from './result-loads.ts';

const palette = paletteOf(true);
const draw = (change: (s: SpotDesign) => void, options = {}) => {
  const s = spotDefault();
  change(s);
  return channelisation(s, palette, options).text;
};
const lanes = (...types: string[]) => types.map((t) => ({ t, q: 100, wa: true }) as SpotLane);
const count = (text: string, part: string | RegExp) => text.split(part).length - 1;

test('other views find every lane by approach and type, and learn where it was clicked', () => {
  const text = draw((s) => {
    s.arms.E.lanes = lanes('left', 'variable');
  });
  // The default's 16 lanes, less the four in the east, plus the two set here.
  expect(count(text, 'class="sp-lane-ic"')).toBe(14);
  expect(text.match(/data-arm="E" data-turn="\w+"/g)).toEqual(['data-arm="E" data-turn="left"']);
  // The place is the arrow's after the turn: lane 0 has its middle at x 264 in the north frame,
  // and a quarter turn makes that the y.
  expect(text).toContain('data-click="qvLaneClick" data-click-args="[&quot;E&quot;,0,480,264]"');
  expect(draw(() => {}, { clickFn: 'awLaneClick' })).toContain('data-click="awLaneClick"');
});

test('a mark takes the place of a lane’s load only when it says something', () => {
  const text = draw(() => {}, { laneMap: { N: [{ txt: '<b>' }, { txt: '' }] } });
  // An empty text keeps the load, so 15 of the 16 lanes still show theirs.
  expect([count(text, 'class="sp-lane-m"'), count(text, 'class="sp-lane-q"')]).toEqual([1, 15]);
  expect(text).toContain('&lt;b&gt;');
});

test('lanes whose green is not enough are red, however little they carry', () => {
  const s = spotDefault();
  for (const arm of Object.values(s.arms))
    arm.lanes = [
      { t: 'left', q: 10 },
      { t: 'straight', q: 700 },
    ];
  const colours = (manualC: number) => {
    const loadOf = resultLoads(spotSolveOf({ ...s, mode: 'one', manualC }));
    const text = channelisation(s, palette, {}, false, loadOf).text;
    return [...text.matchAll(/class="sp-lane-q".*?fill="(.*?)"/g)].map(([, colour]) => colour);
  };
  // The colour at saturation 1, put through the same palette as the drawing. Four of the eight
  // lane figures must have it.
  const red = inked(spotSatColor(1), palette);
  // With a cycle, and with the greens that would be proposed.
  for (const manualC of [120, 0]) expect(colours(manualC).filter((c) => c === red)).toHaveLength(4);
});

const eight = Array(8).fill('straight');

// Each row gives the title, changes to the design, the north lanes, the text to count and its
// count. Three add buttons mean that only the north has lost its own.
test.each<[string, Partial<SpotDesign>, string[], string, number]>([
  ['eight lanes leave no room for another', {}, eight, 'sp-lane-add', 3],
  ['a through lane waits in the junction', {}, ['sl'], palette.waFill, 1],
  ['a variable lane waits like a left turn', {}, ['variable', 'sr'], palette.waFill, 2],
  ['right-turn lanes have no waiting area', {}, ['right'], palette.waFill, 0],
  ['islands need two lanes', { chanIsle: true }, ['right'], palette.median, 3],
  [
    'islands need a road to turn into',
    { chanIsle: true, type: 'T_east' },
    ['left', 'right'],
    palette.median,
    2,
  ],
])('%s', (_, design, north, part, times) => {
  const text = draw((s) => {
    Object.assign(s, design);
    s.arms.N.lanes = lanes(...north);
  });
  expect(count(text, part)).toBe(times);
});

test('the legend hides no name of the southern road', () => {
  const legendFoot = (name: string) => {
    const text = draw((s) => {
      s.arms.S.name = name;
    });
    // The legend's box starts at -24 and is 62 high, so it ends 38 below the translated origin:
    // 515 + 38 = 553 in its usual place.
    return 38 + Number(/sp-sat-legend.*?translate\(14 (\d+)\)/.exec(text)?.[1]);
  };
  const nameTop = (lines: number) => 540 - 16 * lines;
  expect(legendFoot('南环路')).toBe(553);
  expect(legendFoot('人民南路高架辅道东侧')).toBeLessThan(nameTop(1));
  // Two lines start at 540 - 32 = 508; the legend moves to 468 and ends at 506.
  expect(legendFoot('自由贸易试验区临港新片区环湖西一路')).toBeLessThan(nameTop(2));
});

test('names of any kind stay text', () => {
  const text = draw((s) => {
    s.name = '<script>';
    s.type = 'custom';
    s.carms = [{ ...s.arms.N, name: '"><img src=x>', ang: 30 }];
  });
  expect(text).not.toMatch(/<script|<img/);
});

test('a wide cross road pushes the stop line back, but never into the arrows of the lanes', () => {
  const s = spotDefault();
  const stopLine = (own: number, cross: number) => {
    s.arms.N.lanes = lanes(...Array(own).fill('straight'));
    for (const ref of ['E', 'W'] as const) s.arms[ref].lanes = lanes(...Array(cross).fill('straight'));
    return crossingOf(approachesOf(s)[0]).stopLine;
  };
  for (const own of [1, 4, 8]) {
    // Five cross lanes have a half width of 134, which gives a setback of 23 and a stop line at
    // 131 - 23 = 108. With eight, the setback stops at 42 and the crossing shrinks to 16, hence
    // 103.
    expect([1, 4, 5, 8].map((cross) => stopLine(own, cross))).toEqual([131, 131, 108, 103]);
  }
});

test('approaches of one direction are drawn without lines of a negative length', () => {
  const text = draw((s) => {
    s.type = 'custom';
    // Equal, nearly equal and opposite angles together, where kerbs hardly meet or do not meet at
    // all.
    s.carms = [0, 0, 3, 180].map((ang) => ({ ...s.arms.N, name: String(ang), ang }));
  });
  expect(text).not.toMatch(/(width|height)="-/);
});
