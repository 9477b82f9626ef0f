/** Machines without a page, against the real service. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDesktopServer, type DesktopServer } from '../../../host/server/index.ts';
import { type CloudClient, NimbrelCloud } from '../client.ts';
import type { Known } from './align.ts';
import { recallBases, sendOut, sendWaiting, takeIn, type Work } from './exchange.ts';
import { type Account, enter, NEW_LEDGER, othersWaiting } from './ledger.ts';
import { memoryTable, playDays } from './random-days.testing.ts';
import { RowCache } from './row-cache.ts';
import { objectKey, rowOf } from './rows.ts';

/**
 * The server gets this folder both as its app directory and as its user data, so nothing outlives
 * the run.
 */
const folder = mkdtempSync(join(tmpdir(), 'quilvane-exchange-'));
let server: DesktopServer;
let cloud: CloudClient;

beforeAll(async () => {
  server = await createDesktopServer({ appDir: folder, userDataDir: folder, getConfig: () => ({}) });
  // The endpoint needs the port of the running server, so the client can't be made before that.
  cloud = NimbrelCloud.createNimbrelCloud({
    endpoint: `http://127.0.0.1:${server.port}`,
    publishableKey: '',
    oauthRelayBaseUrl: '',
  });
});
// The server closes first, since it works in the folder that is then removed.
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

test('random days leave the newest versions in the real service too', async () => {
  // The seeds run one after another on one table, and the time limit below covers all five
  // together.
  for (let seed = 1; seed <= 5; seed++) await playDays(cloud.database.from('qv_data'), seed, 500);
}, 120_000);

const owner = { id: 'u_1', key: 'han', name: 'Han' };

const workOf = (known: ReadonlyMap<string, Known>): Work => ({
  ledger: { ...NEW_LEDGER, owner, known },
  unclaimed: () => [],
  // These are the marks already known, so nothing counts as edited since. What is unsent shows
  // only by `at` being later than `there`.
  note: () => new Map([...known].map(([key, { mark }]) => [key, mark])),
  noteLatest: () => new Map(),
  documents: (keys) => new Map(keys.map((key) => [key, { name: '', doc: {} }])),
  claim: () => undefined,
  prepare: () => undefined,
  formerOf: () => undefined,
  replace: () => new Map(),
  settle: () => new Map(),
  tellLost: () => undefined,
  double: () => undefined,
});

test('what another window has sent is not sent again over what has come since', async () => {
  const version = (key: string, at: number) => rowOf(owner, key, { at, name: '', doc: { at } });
  const [table, cache] = [memoryTable(), new RowCache()];
  await table.upsert([version('point|P', 5)], { onConflict: 'pk' });
  await cache.readOwn(table, owner.key);
  // The other window's version, and then another machine's.
  const known = new Map([
    ['point|P', { at: 7, mark: 'p', there: 7 }],
    ['point|Q', { at: 8, mark: 'q', there: 0 }],
  ]);
  await table.upsert([version('point|P', 9)], { onConflict: 'pk' });
  // Only Q is read again, so the cache still has P at 5 while the table has 9. `headsOf` lifts
  // that 5 to the 7 in `there`, and 7 is not later than 7: P stays out. By the cached row alone, 7
  // would go out over 9.
  await cache.readSome(table, owner.key, ['han|point|Q']);
  await sendOut(workOf(known), cache, owner, table);
  const { data } = await table.select('*').in('owner', [owner.key]);
  expect(data!.map((row) => `${objectKey(row)} ${Date.parse(row.updated_at)}`)).toEqual([
    'point|P 9',
    'point|Q 8',
  ]);
});

test('what an earlier version of the program has not sent meets what was edited elsewhere', async () => {
  const [table, cache] = [memoryTable(), new RowCache()];
  const write = (at: number, doc: object) =>
    table.upsert([rowOf(owner, 'line|L', { at, name: '', doc })], { onConflict: 'pk' });
  await write(5, { id: 'L', name: '甲', note: '' });
  await cache.readOwn(table, owner.key);
  const work = workOf(new Map([['line|L', { at: 7, mark: 'l', there: 5 }]]));
  work.documents = () => new Map([['line|L', { name: '', doc: { id: 'L', name: '甲', note: '七点' } }]]);
  // `takeIn` compares twice, and the second meeting, which goes by these marks, is the one that
  // counts. With the same marks as before, the edit stays in it.
  work.noteLatest = work.note;
  const found: unknown[] = [];
  work.replace = (take) => {
    found.push(...take.values());
    return new Map();
  };
  // This must come before the row of 9 is read: a base is recalled only while the cached row is as
  // old as `there`, here 5.
  work.ledger = recallBases(work.ledger, cache, owner);
  await write(9, { id: 'L', name: '乙', note: '' });
  await cache.readOwn(table, owner.key);
  takeIn(work, cache, owner, true);
  // Against the base of 5, the other side changed only the name and this side only the note, so
  // both changes stay.
  expect(found).toMatchObject([{ name: '乙', note: '七点' }]);
});

test('an object that vanishes while it is being sent does not go out as deleted', async () => {
  const [table, cache] = [memoryTable(), new RowCache()];
  const kept = { at: 7, mark: 'p', there: 0 };
  const work = workOf(
    new Map([
      ['line|A', kept],
      ['line|B', kept],
    ]),
  );
  // B has a mark but no document. `rowsOf` leaves such a key out, where a row made without its
  // document would be marked as deleted.
  work.documents = () => new Map([['line|A', { name: '', doc: {} }]]);
  await cache.readOwn(table, owner.key);
  await sendOut(work, cache, owner, table);
  const { data } = await table.select('*').in('owner', [owner.key]);
  expect(data!.map(({ pk, deleted }) => [pk, deleted])).toEqual([['han|line|A', false]]);
  // It is told next time.
  expect(work.ledger.known.get('line|B')).toEqual(kept);
});

test('what an account could not send goes with whoever comes next, and never over later work', async () => {
  const table = memoryTable();
  const versions = ['line|A', 'line|B', 'line|C'].map((key): [string, Known] => [
    key,
    { at: 7, mark: key === 'line|C' ? '' : key, there: 0 },
  ]);
  // The empty mark makes C a deletion, while A and B still have content.
  const work = workOf(new Map(versions));
  const gone = { id: 'u_9', key: 'han', name: '' };
  // The newcomer has the same key but another id, so what waits must be told apart by id. The name
  // given here is the content that A has in its row later.
  work.ledger = enter(work.ledger, gone, new Map(), (key) => ({ name: key }));
  work.ledger = enter(
    { ...work.ledger, known: new Map([['line|D', { at: 7, mark: 'd', there: 0 }]]) },
    { id: 'u_2', key: 'li' },
    new Map(),
    () => ({}),
  );
  const later = rowOf({ ...owner, key: 'hanhua' }, 'line|B', { at: 9, name: '', doc: { name: 'later' } });
  // At 9 this is later than the waiting B of 7, so `sendWaiting` writes no row for B and notes
  // what the service has instead.
  await table.upsert([later], { onConflict: 'pk' });
  // He has been renamed since; and the account that had his name after him has been deleted.
  const ownerOf = ({ id }: Account) => (id === owner.id ? { ...owner, key: 'hanhua' } : null);
  await sendWaiting(work, table, ownerOf);
  // Both names are asked for, so a row sent under the old one would show up too.
  const { data } = await table.select('*').in('owner', ['han', 'hanhua']);
  const told = data!.map(({ pk, doc, deleted }) => [pk, deleted || (doc as { name: string }).name]);
  expect(told.sort()).toEqual([
    ['hanhua|line|A', 'line|A'],
    ['hanhua|line|B', 'later'],
    ['hanhua|line|C', true],
  ]);
  // The next time, it is seen to be there.
  await sendWaiting(work, table, ownerOf);
  // D waits for the account for which `ownerOf` gives null; its versions are passed over and stay.
  expect([...othersWaiting(work.ledger).values()].flat().map(({ key }) => key)).toEqual(['line|D']);
});
