/*
 * Checks what becomes of edits when machines, accounts and windows take turns at the same work.
 * Random days look for lost edits over many seeds; the other tests walk single cases with small
 * numbers as times, so that one can see which version is later. Most walk a ledger through
 * sign-ins, edits and meetings with the rows of the service, then compare what is to be taken,
 * removed, sent or merged. The ledger functions give new ledgers, so tests can start from one
 * shared ledger and branch off without disturbing each other.
 */
import { describe, expect, test } from 'vitest';
import { align, type Known, type RowHead } from './align.ts';
import {
  type Account,
  deletedAt,
  enter,
  identify,
  type Ledger,
  leave,
  type Marks,
  meet,
  mergeLedgers,
  NEW_LEDGER,
  noteEdits,
  taken,
  waitAgain,
  wake,
} from './ledger.ts';
import { memoryTable, playDays } from './random-days.testing.ts';

test('no edit is lost, and all machines end with the same, whatever happened on the way', async () => {
  // Each seed plays on a table of its own, so no run sees the rows of another. They run one after
  // the other and share the three minutes given below.
  for (let seed = 1; seed <= 400; seed++) await playDays(memoryTable(), seed, 500);
}, 180_000);

describe('what an account finds when it signs in', () => {
  const han: Account = { id: 'u_1', key: 'han' };
  const li: Account = { id: 'u_2', key: 'li' };
  const here = new Map([
    ['line|A', 'a'],
    ['line|B', 'b'],
    ['point|P', 'p'],
  ]);
  const docOf = (key: string) => ({ text: here.get(key) });
  const fresh = { now: 50, fresh: true };
  const row = (at: number, deleted = false) => ({ at, deleted });
  const meeting = (ledger: Ledger, rows: [string, RowHead][], objects: Marks = here) => {
    const { take, remove, send } = meet(ledger, objects, new Map(rows), fresh);
    return { take, remove, send };
  };
  // Nobody owned the ledger and nothing in it was edited, so this arrival has `claims: true`: han
  // may send what he finds here as his own.
  const first = enter(NEW_LEDGER, han, here, docOf);

  // A row for line|C, which is not here, clears the lines that are here and leaves point|P alone,
  // neither sent nor removed. A row for line|A, which is here, leaves line|B and point|P to be
  // sent.
  test.each<[what: string, rows: [string, RowHead][], expected: ReturnType<typeof meeting>]>([
    ["nobody's work is its first data", [], { take: [], remove: [], send: [...here.keys()] }],
    [
      'of each kind that it has, its own objects alone',
      [['line|C', row(7)]],
      { take: ['line|C'], remove: ['line|A', 'line|B'], send: [] },
    ],
    [
      'the rest of its first data, which a closed window has not sent',
      [['line|A', row(7)]],
      { take: ['line|A'], remove: [], send: ['line|B', 'point|P'] },
    ],
    [
      'what it has deleted stays away',
      [['point|P', row(7, true)]],
      { take: [], remove: ['point|P'], send: ['line|A', 'line|B'] },
    ],
  ])('%s', (_, rows, expected) => {
    expect(meeting(first, rows)).toEqual(expected);
  });

  test('what it has deleted of its first data before the service answered is said', () => {
    const left = new Map([...here].filter(([key]) => key !== 'line|B'));
    // The service has answered, and then gets it.
    const answered = meet(noteEdits(first, left, 40), left, new Map(), fresh);
    // The first fresh answer has ended the arrival. As `sent` was not called, this second meeting
    // has to ask for the same keys again, the deletion of line|B among them.
    const { send, ledger } = meet(answered.ledger, left, new Map(), fresh);
    expect([send.sort(), deletedAt(ledger, 'line|B') > 0]).toEqual([[...here.keys()], true]);
    // The account's own version of it, made elsewhere, is another matter.
    expect(meeting(noteEdits(first, left, 40), [['line|B', row(7)]], left).take).toEqual(['line|B']);
  });

  test("a predecessor's work is sent only as far as the account has edited it", () => {
    // han's fresh meeting has set his arrival to null, so `enter` gives li `claims: false`, and
    // nothing that li finds here is sent unedited.
    const second = enter(meet(first, here, new Map(), fresh).ledger, li, here, docOf);
    expect(meeting(second, [])).toEqual({ take: [], remove: [], send: [] });
    // line|B and point|P are absent from these marks, yet the outcome must not send them as li's
    // deletions.
    const edited = new Map([['line|A', 'b']]);
    expect(meeting(noteEdits(second, edited, 60), [], edited)).toEqual({
      take: [],
      remove: [],
      send: ['line|A'],
    });
  });

  test('its unsent work stays whole when it edits and leaves before that has come back', () => {
    const marks = (text: string) => new Map([['point|P', text]]);
    const doc = (fields: object) => ({ id: 'P', name: 'P', ...fields });
    const former = (text: string, fields: object) => () => ({ mark: text, doc: doc(fields) });
    const sent = meet(enter(NEW_LEDGER, han, marks('a'), docOf), marks('a'), new Map(), fresh).ledger;
    const edited = noteEdits(sent, marks('b'), 60, former('a', {}));
    const left = enter(edited, li, marks('b'), () => doc({ sub: 'han' }));
    // Nothing has come in yet: li's version stands here.
    const back = noteEdits(
      enter(left, han, marks('c'), () => doc({})),
      marks('d'),
      70,
      former('c', {}),
    );
    // han's second edit was made from li's version, which has no time of its own, so `unsent`
    // gives its base UNKNOWN_TIME. That makes `withOwn` merge it into the version that waits:
    // `sub` comes from there, `group` from the edit.
    const { waiting } = enter(back, li, marks('d'), () => doc({ group: 'new' }));
    // Comparing by identity works because `unsent` passes on the very object that signed in as
    // owner.
    expect(waiting.filter(({ of }) => of === han).map(({ doc }) => doc)).toEqual([
      expect.objectContaining({ sub: 'han', group: 'new' }),
    ]);
  });

  test('what it has saved last waits for it, though another window still holds an earlier version as waiting', () => {
    const marks = (text: string) => new Map([['line|A', text]]);
    const doc = (fields: object) => ({ id: 'A', name: 'A', ...fields });
    const former = (text: string, fields: object) => () => ({ mark: text, doc: doc(fields) });
    const sent = meet(enter(NEW_LEDGER, han, marks('a'), docOf), marks('a'), new Map(), fresh).ledger;
    const edited = noteEdits(sent, marks('b'), 60, former('a', { roadWidth: 30 }));
    const left = enter(edited, li, marks('b'), () => doc({ roadWidth: 34 }));
    // Back again, it has saved 52 since.
    const row = { at: 70, deleted: false, doc: doc({ roadWidth: 52 }), isTold: true };
    const back = enter(left, han, marks('b'), docOf);
    // The row of 70 is later than the edit of 60 that waited, so 52 stands and 34 gives way. The
    // meeting also takes han's version out of `waiting`.
    const { ledger } = meet(back, marks('b'), new Map([['line|A', row]]), fresh);
    const again = noteEdits(taken(ledger, marks('c')), marks('d'), 80, former('c', { roadWidth: 52 }));
    const last = doc({ roadWidth: 52, outSpeed: 45 });
    // `waitAgain` brings the version with 34 back, as the other window would. The new edit has a
    // base with a real time, so it isn't merged with that one, and `latest` picks it as the later
    // of the two.
    const { waiting } = enter(waitAgain(again, left.waiting), li, marks('d'), () => last);
    expect(waiting.map(({ doc }) => doc)).toEqual([expect.objectContaining(last)]);
    // What waits stays as it is when another's record has taken its place here before the account leaves once more.
    const kept = leave({ ...again, waiting }, () => doc({ roadWidth: 20 })).waiting;
    // The edit and the version that waits have the same time, so `withOwn` keeps the waiting
    // document with 52 rather than the 20 that stands here now.
    expect(kept.map(({ doc }) => doc)).toEqual([expect.objectContaining(last)]);
  });

  test('what it has never edited on a machine of its own gives way to its work in the unit’s service', () => {
    const alone = meet(first, here, new Map(), fresh).ledger;
    const edited = new Map([...here, ['line|B', 'mine']]);
    // The id differs, the key is the same and the old id exists no more, so the work passes to the
    // new id. Unedited versions fall back to UNKNOWN_TIME: the row of 20 beats line|A, but not
    // line|B, edited at 60. point|P has no row and is sent.
    const joined = identify(noteEdits(alone, edited, 60), { id: 'u_9', key: 'han' }, () => false);
    const rows: [string, RowHead][] = [...here.keys()].slice(0, 2).map((key) => [key, row(20)]);
    expect(meeting(joined, rows, edited)).toEqual({
      take: ['line|A'],
      remove: [],
      send: ['line|B', 'point|P'],
    });
  });

  test('an edit is later than what it was made from, though the clock is behind', () => {
    const { ledger } = meet(first, here, new Map([['line|A', row(9000)]]), fresh);
    const edited = new Map([...here, ['line|A', 'b']]);
    const rows: [string, RowHead][] = [['line|A', row(9000)]];
    // By the clock the edit has time 60 and would lose to the row of 9000. It is sent only if
    // noting it puts it after the version that it was made from.
    expect(meeting(noteEdits(taken(ledger, here), edited, 60), rows, edited).send).toContain('line|A');
  });

  test('objects that could not be read are fetched again, not deleted', () => {
    const { ledger } = meet(first, here, new Map(), fresh);
    const rows: [string, RowHead][] = [...here.keys()].map((key) => [key, row(50)]);
    const damaged = new Map([
      ['line|A', 'in a newer form'],
      ['line|B', 'b'],
    ]);
    // `wake` forgets point|P because it is absent, so its row brings it back. line|A gets its new
    // mark but keeps its times, so the difference doesn't count as an edit.
    expect(meeting(wake(ledger, damaged), rows, damaged)).toEqual({
      take: ['point|P'],
      remove: [],
      send: [],
    });
  });
});

test('an edit that has gone with its object stays away when that is made anew, whether or not it was read back before', () => {
  const doc = { name: 'a' };
  const row = { at: 30, deleted: false, doc, madeAfter: 20, isTold: true };
  // The edit has time 10: `there` 10 says that the service had it, 5 that it had only the version
  // before.
  const outcome = (there: number) =>
    align({
      here: new Map([['point|1', 'edited']]),
      known: new Map([['point|1', { at: 10, mark: 'edited', there, base: { at: 5, doc } }]]),
      rows: new Map([['point|1', row]]),
      fresh: true,
      now: 40,
    });
  expect(outcome(10)).toMatchObject({ take: ['point|1'], merge: [] });
  // The service never had it: nobody has decided about it.
  expect(outcome(5)).toMatchObject({ take: [], merge: ['point|1'] });
});

/** What both sides had before the version here, and that version as an edit that others may not have read. */
const last = { at: 5, doc: { name: 'a' } };
/**
 * Against `now` 40, `since` 30 is 10 ago and the edit is kept; 30 - 200_000 = -199970 is 200010
 * ago and it is dropped.
 */
const heldSince = (since: number) => ({ held: [{ at: 10, base: last, since }] });

test.each<[what: string, mark: string, before: Partial<Known>, after: Partial<Known>]>([
  ['what it held when it became one with another is remembered', '', { given: last }, { given: last }],
  ['an edit that a third machine may still write over is remembered', 'mine', heldSince(30), heldSince(30)],
  ['an edit that everybody has read by now is forgotten', 'mine', heldSince(30 - 200_000), {}],
  [
    'what the version here was made from is forgotten once the other has read that version',
    'mine',
    { base: last },
    {},
  ],
])('where somebody has gone on from the version here, %s', (_, mark, before, after) => {
  // `seen` equals the time of the version here, 10: whoever wrote this row had read that version.
  const row = { at: 20, deleted: false, doc: { name: 'theirs' }, seen: 10, isTold: true };
  const { known } = align({
    here: new Map([['point|1', mark]]),
    known: new Map([['point|1', { at: 10, mark, there: 5, ...before }]]),
    rows: new Map([['point|1', row]]),
    fresh: true,
    now: 40,
  });
  // `toEqual` fails on a leftover `base` or `held`, so an empty `after` shows that they are gone.
  expect(known.get('point|1')).toEqual({ at: 20, mark: '', there: 20, came: row.doc, ...after });
});

test('an edit that another window has made is merged here, though an earlier one has gone out since the last look', () => {
  const of = (version: Known): Ledger => ({ ...NEW_LEDGER, known: new Map([['point|1', version]]) });
  const here = new Map([['point|1', 'later']]);
  const sent = { at: 10, doc: { name: 'a', sub: 'first' } };
  const before = of({ at: 10, mark: 'first', there: 0, base: { at: 1, doc: { name: 'a' } }, sent });
  // The parts that the other has written meanwhile: what it was made from is still the same.
  const ledger = mergeLedgers(before, of({ at: 30, mark: 'later', there: 10 }));
  // `mergeLedgers` has kept `base` and `sent` from before, since 30 > 10 means that the later edit
  // is not in the service. This row was made from version 10, the one in `sent`, so both sides
  // went on from there and have to be merged.
  const row = { at: 20, deleted: false, doc: { name: 'b' }, isTold: true, seen: 10 };
  const { merge, send } = meet(ledger, here, new Map([['point|1', row]]), { now: 40, fresh: true });
  expect([merge, send]).toEqual([['point|1'], []]);
});
