/*
 * Checks how takeNews merges edits of one design made in two places. A helper clones a common
 * starting design, applies one edit as the user's and one as other people's, and passes the
 * results through takeNews. That changes the user's design in place, so the tests read the merged
 * lanes, settings and approaches from it, and the names of what both sides changed from the
 * returned list.
 */
import { expect, test } from 'vitest';
import { addApproach, editApproaches, removeApproach } from '../../core/junction/approaches.ts';
import { normaliseDesign, spotDefault } from '../../core/junction/design.ts';
import type { LaneType, SpotDesign } from '../../core/model/spot.ts';
import { takeNews } from './design-arrival.ts';

type Edit = (s: SpotDesign) => unknown;
const lane = (t: LaneType, q: number) => ({ t, q, taper: 0 });

/** What becomes of a design that the user has edited when others have edited its entry. */
function meet(was: SpotDesign, typed: Edit, theirs: Edit) {
  // Both sides need clones of their own: the edits mutate their argument, and `was` must stay the
  // common origin that the merge compares with.
  const [s, now] = [was, was].map((design) => structuredClone(design));
  typed(s);
  theirs(now);
  const { saved, both } = takeNews(s, structuredClone(was), was, now);
  // By itself it is no unsaved edit.
  expect(saved).toEqual(now);
  return { s, both: both.join() };
}

const flow: Edit = (s) => {
  s.arms.N.lanes[1].q = 300;
};
const north = ({ s, both }: ReturnType<typeof meet>) => [
  both,
  ...s.arms.N.lanes.map(({ t, q }) => `${t} ${q}`),
];
// Each row holds the user's edit, the others' edit, and the result. The approach is named as soon
// as both have changed it, even where their lanes merge without a conflict.
test.each<[string, Edit, Edit, string[]]>([
  [
    'a lane that brings its own traffic',
    flow,
    (s) => s.arms.N.lanes.push(lane('right', 40)),
    ['「北进口」', 'left 55', 'straight 300', 'straight 145', 'right 50', 'right 40'],
  ],
  [
    'a lane that shares what was there',
    flow,
    (s) => {
      // The typed 300 stays in its lane. The straight total becomes 305 + 445 − 305 − 300 = 145
      // for the two other straight lanes, hence 73 and 72.
      s.arms.N.lanes = [
        lane('left', 55),
        lane('straight', 105),
        lane('straight', 100),
        lane('straight', 100),
        lane('right', 50),
      ];
    },
    // 305 went straight on, and 140 more were typed.
    ['「北进口」', 'left 55', 'straight 300', 'straight 73', 'straight 72', 'right 50'],
  ],
  [
    'a lane added here, and a flow entered there',
    (s) => s.arms.N.lanes.push(lane('right', 40)),
    flow,
    ['「北进口」', 'left 55', 'straight 300', 'straight 145', 'right 50', 'right 40'],
  ],
  [
    'other approaches and settings',
    flow,
    (s) => {
      s.arms.E.lanes.pop();
      s.yellow = 4;
    },
    ['', 'left 55', 'straight 300', 'straight 145', 'right 50'],
  ],
])('what others have changed comes in, and what was typed stays: %s', (_, typed, theirs, expected) => {
  const met = meet(normaliseDesign(spotDefault()), typed, theirs);
  expect(north(met)).toEqual(expected);
});

test('of what both have changed, the value that was typed here counts', () => {
  const { s, both } = meet(
    normaliseDesign({ ...spotDefault(), __manualGreen: { 东西通行: 30 } }),
    (own) => Object.assign(own, { yellow: 5, allRed: 1, __manualGreen: { 东西通行: 44 } }),
    (own) => Object.assign(own, { yellow: 4, phf: 0.9, allRed: 1, __manualGreen: { 东西通行: 55 } }),
  );
  expect(s).toMatchObject({ yellow: 5, allRed: 1, phf: 0.9, __manualGreen: { 东西通行: 44 } });
  // Both set allRed to the same 1, and phf came from one side only, so neither is named.
  expect(both).toBe('黄灯,人工配时');
});

test("who comes back to his design keeps what he typed, also where it is what the former user's entry has", () => {
  const own = normaliseDesign(spotDefault());
  const others = { ...structuredClone(own), yellow: 4, phf: 0.9 };
  others.arms.N.lanes[1].q = 300;
  const s = { ...structuredClone(own), yellow: 4 };
  flow(s);
  const typed = structuredClone(s);
  // The saved design overrides `others` as the starting point, so yellow 4 and flow 300 count as
  // typed although `others` has the same values.
  expect(takeNews(s, structuredClone(own), others, own)).toEqual({ saved: own, both: [] });
  expect(s).toEqual(typed);
});

test('custom approaches come and go on both sides', () => {
  const carms = [0, 90, 180, 270].map((ang, i) => ({
    ...{ ang, name: `${'甲乙丙丁'[i]}路`, crossLen: 20 },
    lanes: [lane('straight', 100 * i)],
  }));
  const was = normaliseDesign({ ...spotDefault(), type: 'custom', carms });
  was.__manualGreen = { 甲路通行: 10, 乙路通行: 11, 丙路通行: 12, 丁路通行: 13 };
  const { s, both } = meet(
    was,
    (own) => {
      own.carms![2].lanes[0].q = 222;
      removeApproach(own, 'c3');
      editApproaches(own, () => Object.assign(own.carms![2], { name: '中路' }));
    },
    (own) => {
      // This moves the remaining approaches down by one: 丙路 is c1 here but c2 on the user's side,
      // so they have to be matched by approachId, not by position.
      removeApproach(own, 'c0');
      addApproach(own, { ...carms[0], name: '戊路', ang: 45 });
    },
  );
  expect(s.carms!.map(({ name, lanes }) => `${name} ${lanes[0].q}`)).toEqual([
    '乙路 100',
    '中路 222',
    '戊路 0',
  ]);
  // The green of 丙路, 12, has moved to the new name, while those of the two removed approaches are
  // gone.
  expect(s.__manualGreen).toEqual({ 乙路通行: 11, 中路通行: 12 });
  expect(both).toBe('');
});
