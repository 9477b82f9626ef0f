/*
 * Plays a dialog's edits and changes from elsewhere against one entry, then checks what is left
 * once the edits are taken back. Order decides who counts as the author: beginEdits takes the
 * snapshot, what is in the entry at noteEdit is the dialog's work, and what changes after that
 * until noteOthers or takeBack came from elsewhere. The snapshots live in the tested module and
 * are shared by the tests, so each test starts with its own beginEdits.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { addPeriod, removePeriod, renamePeriod } from '../periods/period-edits.ts';
import { newPeriod } from '../periods/periods.ts';
import { beginEdits, hasEdits, hasTyped, noteEdit, noteOthers, takeBack } from './taken-back.ts';

test('what came from elsewhere while periods were edited stays when the edits are taken back', () => {
  const periods = [newPeriod('平峰'), newPeriod('早高峰'), newPeriod('夜间')];
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault(), periods };
  entry.periodFlow = { 早高峰: { N: 5 }, constructor: { N: 6 } };
  entry.schemes = [{ id: 'SC1', name: '早高峰', fromPeriod: true, C: 80 }];
  // Cloned before the first edit, since the lines below change the entry's own periods, lanes and
  // schemes in place.
  const opened = structuredClone(entry);
  beginEdits(entry);
  entry.periods![1].start = '07:00';
  entry.periodFlow.早高峰.N = 900;
  // The entry had no typedLast before, so taking back sets it to undefined, which toEqual counts
  // as equal to a missing key.
  entry.typedLast = { for: 'periods', at: '' };
  entry.plan!.arms.N.lanes[0].sat = 1800;
  entry.schemes[0].name = '早峰';
  noteEdit(entry);
  expect(hasEdits()).toBe(true);

  // C of the entry is not part of the snapshots, so takeBack never touches it; the C of a period,
  // next, is part of them.
  entry.C = 112;
  entry.periods![2].C = 60;
  entry.plan!.arms.N.lanes[1].q = 7;
  // Without fromPeriod this plan is not tracked either; takeBack passes it through and it keeps
  // its first place.
  entry.schemes.unshift({ id: 'SC2', source: 'arterial' });
  // Another window has deleted one period and added another.
  entry.periods = [...entry.periods!.slice(1), newPeriod('周末')];
  noteOthers(entry);
  entry.periods!.push(newPeriod('新时段'));
  // Drops the flows filed under "constructor", which no period bears. They are tracked by that
  // bare name and have to come back.
  entry.periodFlow = { 早高峰: entry.periodFlow.早高峰 };
  noteEdit(entry);
  takeBack(entry);

  opened.C = 112;
  opened.periods = [...opened.periods!.slice(1), newPeriod('周末')];
  // 夜间 was at index 2; with 平峰 gone from the front it is at index 1.
  opened.periods[1].C = 60;
  opened.plan!.arms.N.lanes[1].q = 7;
  opened.schemes!.unshift({ id: 'SC2', source: 'arterial' });
  expect(entry).toEqual(opened);
  expect(hasEdits()).toBe(false);
});

// A plan without arms has no approaches to compare, so withoutEdits skips that step while the
// periods are still restored.
test('the periods of a junction that nobody has drawn yet can be edited and taken back', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: {} as SpotDesign, periods: [newPeriod('早高峰')] };
  beginEdits(entry);
  entry.periods![0].start = '07:00';
  noteEdit(entry);
  noteOthers(entry);
  takeBack(entry);
  expect(entry.periods).toEqual([newPeriod('早高峰')]);
});

test('a period edited and a lane added elsewhere stay when a period added and a lane edited here are taken back', () => {
  const plan = spotDefault();
  const entry: ArchiveEntry = {
    id: '1',
    name: '甲',
    plan,
    periods: [newPeriod('早高峰'), newPeriod('平峰')],
  };
  beginEdits(entry);
  // Read before the edit, as the next line overwrites it in the same plan object that the entry
  // holds.
  const { sat } = plan.arms.N.lanes[0];
  plan.arms.N.lanes[0].sat = 1800;
  removePeriod(entry, 1);
  addPeriod(entry);
  noteEdit(entry);

  Object.assign(entry.periods![0], { start: '06:30', end: '08:45' });
  plan.arms.N.lanes.push({ t: 'right', q: 40 });
  // Whoever saves it there gives each period a plan.
  entry.schemes = entry.periods!.map(({ name }, i) => ({ id: `SC${i}`, name, fromPeriod: true }));
  // Two plans arrive, one for 早高峰 and one for the added period. Taking back removes the added
  // period, its key then finds no name, and its plan is dropped with it.
  noteOthers(entry);
  takeBack(entry);
  expect(entry.schemes.map(({ name }) => name)).toEqual(['早高峰']);
  expect(entry.periods!.map(({ name, start }) => [name, start])).toEqual([
    ['早高峰', '06:30'],
    ['平峰', '00:00'],
  ]);
  // Read through the entry, because takeBack has put another plan object in place of the local
  // one.
  expect(entry.plan!.arms.N.lanes[0].sat).toBe(sat);
  expect(entry.plan!.arms.N.lanes.at(-1)).toEqual({ t: 'right', q: 40 });

  // As it comes from another machine.
  beginEdits(entry);
  // The same fields in reverse order must still compare as equal, or a mere reload would count as
  // an edit.
  entry.periods = entry.periods!.map(
    (period) => Object.fromEntries(Object.entries(period).reverse()) as never,
  );
  noteOthers(entry);
  expect(hasEdits()).toBe(false);
});

test('what came for a period that was renamed here stays with it under its former name', () => {
  const periods = [newPeriod('早高峰'), newPeriod('平峰')];
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault(), periods, schemes: [] };
  entry.periodFlow = { 早高峰: { N: 5 } };
  beginEdits(entry);
  renamePeriod(entry, entry.periods![0], '早市');
  noteEdit(entry);
  // Renaming has moved the flows to 早市. The snapshots file them under the period's key instead, so
  // N = 77 finds its way back to 早高峰.
  entry.periodFlow!.早市.N = 77;
  entry.schemes!.push({ id: 'SC1', name: '早市', fromPeriod: true });
  noteOthers(entry);
  takeBack(entry);
  expect(entry.periods!.map(({ name }) => name)).toEqual(['早高峰', '平峰']);
  expect([entry.periodFlow, entry.schemes![0].name]).toEqual([{ 早高峰: { N: 77 } }, '早高峰']);
});

test('a plan that another window has taken out with its deleted period comes back with that', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault() };
  entry.periods = [newPeriod('早高峰'), newPeriod('夜间')];
  const filed = { id: 'SC1_N', name: '夜间', fromPeriod: true, fromNew: true, C: 50 };
  // A copy, so that nothing done to the entry's plan can alter the expected one.
  entry.schemes = [structuredClone(filed)];
  beginEdits(entry);
  removePeriod(entry, 1);
  noteEdit(entry);
  // An empty list, not a missing one: takeBack adds lost plans only to a list that exists.
  entry.schemes = [];
  noteOthers(entry);
  takeBack(entry);
  expect(entry.schemes).toEqual([filed]);
});

test('periods that are deleted, added or renamed bring no new traffic', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: spotDefault(), schemes: [] };
  entry.periods = [newPeriod('早高峰'), newPeriod('平峰'), newPeriod('夜间')];
  entry.periodFlow = { 早高峰: { N: 900 }, 平峰: { N: 500 } };
  beginEdits(entry);
  removePeriod(entry, 0);
  // With 早高峰 removed, 平峰 is at index 0 and 夜间 at index 1.
  renamePeriod(entry, entry.periods[0], '白天');
  renamePeriod(entry, entry.periods[1], '晚上');
  addPeriod(entry);
  noteEdit(entry);
  // Flows are compared by period key: the 500 of 平峰 is found unchanged under 白天, and the deleted
  // 900 is not looked for.
  expect(hasTyped()).toBe(false);
  // This period had no flows at the start, so N = 5 is compared with an empty object and counts as
  // typed.
  entry.periodFlow!.晚上 = { N: 5 };
  noteEdit(entry);
  expect(hasTyped()).toBe(true);
});
