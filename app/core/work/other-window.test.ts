/*
 * Simulates two windows that start from the same work state, edit it separately and then exchange
 * it as texts. The pattern is a three-way merge: `before` holds the texts both started from,
 * `theirs` those of the other window, and `takeOver` changes this window's state in place. A
 * change made on one side only should survive, and where both changed the same field this window's
 * value stays. Later tests cover designs being opened or edited, the junctions inside a line, and
 * the saved copy that a line's editor returns to.
 */
import { expect, test } from 'vitest';
import type { AppState } from '../model/state.ts';
import * as lineNames from './line-names.ts';
import { takeOver } from './other-window.ts';
import { partsOf, type Texts } from './parts.ts';
import { keepAsSaved, savedLines } from './saved-lines.ts';
import { readWork, type WorkspacePayload } from './work-state.ts';

lineNames.install();

/** A window's own copy of the work state. */
const open = (): AppState =>
  readWork({
    lines: [
      { id: 'a', name: '甲', history: [{ id: 'h1', ts: 1 }] },
      { id: 'b', name: '乙' },
    ],
    spotLedger: Array.from({ length: 300 }, (_, i) => ({ id: `E${i}`, name: `路口${i}` })),
    savedPlans: [],
    spot: { name: '路口1', yellow: 3, arms: { N: {} } },
    currentLineId: 'a',
    direction: 'two-way',
    outWeight: 0.5,
    minOverlapTime: 15,
  }) as AppState;

const textsOf = (state: AppState): Texts =>
  new Map(partsOf(state as unknown as WorkspacePayload).map((part) => [part.key, part.text()]));

test('a window takes over what another has changed, and keeps what it has changed itself', () => {
  // Has to be taken before either window edits: it is the base that tells a change made here from
  // one made there.
  const before = textsOf(open());
  const [one, two] = [open(), open()];

  one.lines[0].name = '世纪大道';
  one.lines[0].history!.push({ id: 'h2', ts: 2 });
  one.lines[1].name = '一号路';
  one.lines.push({ ...structuredClone(one.lines[0]), id: 'c', name: '丙' });
  // E7 is left alone there, so its 二区 meets no competing edit, while E8 is changed in both
  // windows.
  for (const entry of one.spotLedger) if (entry.id !== 'E7') entry.sub = '一区';
  one.spotLedger = one.spotLedger.filter(({ id }) => id !== 'E5');
  Object.assign(one, { currentLineId: 'c', minOverlapTime: 20, direction: 'inbound' });
  one.spot!.yellow = 4;

  const [first] = two.lines;
  first.upSpeed = 55;
  first.history!.push({ id: 'h3', ts: 3 });
  two.lines[1].name = '二号路';
  two.spotLedger[7].sub = '二区';
  two.spotLedger[8].sub = '二区';
  two.spotLedger = two.spotLedger.filter(({ id }) => id !== 'E6');
  two.spotLedger.push({ id: 'E999', name: '新路口' });
  two.direction = 'outbound';

  // Hands over only the parts whose text differs from the common start.
  const theirs = [...textsOf(one)].filter(([key, text]) => before.get(key) !== text);
  takeOver(two, before, new Map(theirs));

  expect(two.lines.map(({ id, name }) => `${id} ${name}`)).toEqual(['a 世纪大道', 'b 二号路', 'c 丙']);
  // Views hold on to the record, so the merge has to fill in the same object rather than replace
  // it.
  expect(two.lines[0]).toBe(first);
  expect(first).toMatchObject({ upSpeed: 55, history: [{ id: 'h1' }, { id: 'h2' }, { id: 'h3' }] });
  const subs = new Map(two.spotLedger.map(({ id, sub }) => [id, sub]));
  // `null` stands for an entry that is gone, an empty string for one without `sub`. E6 stays
  // deleted although the other window edited it, and E8 keeps the value given here.
  expect(
    ['E5', 'E6', 'E7', 'E8', 'E9', 'E999'].map((id) => (subs.has(id) ? (subs.get(id) ?? '') : null)),
  ).toEqual([null, null, '二区', '二区', '一区', '']);
  // The current line is this window's own affair and stays 'a', while `minOverlapTime`, untouched
  // here, becomes 20.
  expect(two).toMatchObject({
    currentLineId: 'a',
    minOverlapTime: 20,
    direction: 'outbound',
    spot: { yellow: 4 },
  });
});

test('a database that can only be read later loses nothing to what was done meanwhile', () => {
  const late = { ...open(), lines: readWork({ lines: [{ id: 'new', name: '新干线' }] }).lines! };
  late.spotLedger = [];
  // With an empty `before` there is no former order, so the entries missing here don't count as
  // deleted and all 300 come in. Their lines come first, then the one made here.
  takeOver(late, new Map(), textsOf(open()));
  expect(late.lines.map(({ name }) => name)).toEqual(['甲', '乙', '新干线']);
  expect(late.spotLedger).toHaveLength(300);
});

test('windows agree on the text of a record that one of them has made anew', () => {
  const before = textsOf(open());
  const [one, two] = [open(), open()];
  const { id, name, ...rest } = one.spotLedger[7];
  // The same entry with its fields in another order. The merge also takes over that order;
  // otherwise the texts would keep differing and each window would go on storing its own.
  one.spotLedger[7] = { savedAt: '2026-12-23 09:00', name, id, ...rest };
  const theirs = [...textsOf(one)].filter(([key, text]) => before.get(key) !== text);
  takeOver(two, before, new Map(theirs));
  expect(textsOf(two)).toEqual(textsOf(one));
});

test('a period that another window has opened leaves the design of this one alone', () => {
  const [mine, theirs] = [open(), open()];
  Object.assign(mine.spot!, { __period: '早高峰' });
  // Taken after the period is set, so the design open here counts as known to both. Only the
  // differing `__period` then keeps the other design out.
  const before = textsOf(mine);
  Object.assign(theirs.spot!, { __period: '晚高峰', yellow: 4 });
  takeOver(mine, before, textsOf(theirs));
  expect(mine.spot).toMatchObject({ __period: '早高峰', yellow: 3 });
});

test('opening a design in another window takes back nothing that is typed in it here, editing it there does', () => {
  const arm = (q: number) => ({ lanes: [{ t: 'T', q }] });
  const designOf = (N: number, S: number) =>
    readWork({ spot: { ...open().spot, lost: 3, arms: { N: arm(N), S: arm(S) } } }).spot!;
  const opened = () => {
    const spot = designOf(100, 100);
    // Without `__savedSig` the design would count as never saved, and typed values would not be
    // protected when the other window opens it.
    return { ...open(), spot: { ...spot, __savedSig: JSON.stringify(spot) } };
  };
  const [mine, theirs] = [opened(), opened()];
  Object.assign(mine.spot, { yellow: 4, lost: 5, arms: designOf(300, 100).arms });
  const edit = (changes: object, ...more: [key: string, text: string][]) => {
    Object.assign(theirs.spot, changes);
    // The base is this window's present text, so typed values don't count as changes against it.
    // Only an 'opening' part makes `takeOver` compare them with what was saved.
    takeOver(mine, textsOf(mine), new Map([...textsOf(theirs), ...more]));
    takeOver(theirs, textsOf(theirs), textsOf(mine));
    const { yellow, lost, arms } = theirs.spot;
    return [yellow, lost, arms.N.lanes[0].q, arms.S.lanes[0].q];
  };
  // Saved were 3, 3, 100 and 100. Typed here are 4, 5 and 300 for N; the other window changed only
  // S to 200, so all four edits meet.
  expect(edit({ arms: designOf(100, 200).arms }, ['opening', '["1"]'])).toEqual([4, 5, 300, 200]);
  // No opening this time: `lost` returns to its saved value of 3 as a real edit, and so replaces
  // the 5.
  expect(edit({ lost: 3, yellow: 6 })).toEqual([6, 3, 300, 200]);
  expect(textsOf(mine)).toEqual(textsOf(theirs));
});

test("two windows keep each other's edits of one arterial's junctions", () => {
  // Two junctions share a name, so the name alone can't tell which one was edited.
  const junctions = ['一路口', '二路口', '二路口', '三路口'].map((name, i) => ({ name, distance: i * 100 }));
  const lines = [{ id: 'a', name: '甲', intersections: junctions }];
  const start = () => readWork(structuredClone({ lines, savedPlans: [], spotLedger: [] })) as AppState;
  const told = (state: AppState) =>
    state.lines[0].intersections.map(({ name, distance }) => [name, distance]);
  const [mine, theirs] = [start(), start()];
  const meet = (edit: () => void) => {
    const before = textsOf(mine);
    edit();
    takeOver(mine, before, textsOf(theirs));
    // Gives both windows the same lines again, so that the next round starts from a common base.
    Object.assign(theirs, structuredClone({ lines: mine.lines }));
    return told(mine);
  };

  const edited = meet(() => {
    mine.lines[0].intersections[1].distance = 150;
    theirs.lines[0].intersections[2].distance = 250;
  });
  expect(edited.map(([, distance]) => distance)).toEqual([0, 150, 250, 300]);

  const longer = meet(() => {
    // Only a distance changes here, not which junctions there are, so the other window's list is
    // used and the 10 is kept within it.
    mine.lines[0].intersections[0].distance = 10;
    theirs.lines[0].intersections.splice(1, 1);
    theirs.lines[0].intersections.push({
      ...theirs.lines[0].intersections[0],
      name: '四路口',
      distance: 400,
    });
  });
  expect(longer.map(([name]) => name)).toEqual(['一路口', '二路口', '三路口', '四路口']);
  expect(longer[0][1]).toBe(10);

  const [first] = meet(() => {
    // Both sides now remove a junction, so this window's list wins: 四路口 stays although it was
    // removed there, yet the distance of 20 still arrives.
    mine.lines[0].intersections.splice(2, 1);
    theirs.lines[0].intersections[0].distance = 20;
    theirs.lines[0].intersections.pop();
  });
  expect([
    first,
    ...told(mine)
      .slice(1)
      .map(([name]) => name),
  ]).toEqual([['一路口', 20], '二路口', '四路口']);
});

test("a line's open editor goes back to what another window has made of the line meanwhile", () => {
  const [mine, theirs] = [open(), open()];
  keepAsSaved(mine.lines[0]);
  const edit = (change: () => void) => {
    const before = textsOf(theirs);
    change();
    takeOver(mine, before, textsOf(theirs));
    return savedLines.get('a');
  };
  mine.lines[0].upSpeed = 55;
  const renamed = edit(() => Object.assign(theirs.lines[0], { name: '世纪大道' }));
  // `savedAt` is unchanged, so only the new name reaches the saved copy; the 55 typed here stays
  // out of it.
  expect(renamed).toMatchObject({ name: '世纪大道', upSpeed: 40 });
  // Saving there saves what had come from here as well.
  const saved = edit(() => Object.assign(theirs.lines[0], { upSpeed: 55, savedAt: '2026/12/23 09:00:00' }));
  // A new `savedAt` means the line was saved there, so that version replaces the saved copy as a
  // whole.
  expect(saved).toMatchObject({ name: '世纪大道', upSpeed: 55 });
});
