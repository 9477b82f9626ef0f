/** Machines without a page, against the real service. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDesktopServer, type DesktopServer } from '../../../host/server/index.ts';
import { type CloudClient, NimbrelCloud } from '../client.ts';
import { sendOut, type Work } from './exchange.ts';
import { NEW_LEDGER } from './ledger.ts';
import { memoryTable, playDays } from './random-days.ts';
import { RowCache } from './row-cache.ts';
import { objectKey, rowOf } from './rows.ts';

const folder = mkdtempSync(join(tmpdir(), 'quilvane-exchange-'));
let server: DesktopServer;
let cloud: CloudClient;

beforeAll(async () => {
  server = await createDesktopServer({ appDir: folder, userDataDir: folder, getConfig: () => ({}) });
  cloud = NimbrelCloud.createNimbrelCloud({
    endpoint: `http://127.0.0.1:${server.port}`,
    publishableKey: '',
    oauthRelayBaseUrl: '',
  });
});
afterAll(async () => {
  await server.close();
  rmSync(folder, { recursive: true, force: true });
});

test('random days leave the newest versions in the real service too', async () => {
  for (let seed = 1; seed <= 5; seed++) await playDays(cloud.database.from('qv_data'), seed, 500);
}, 120_000);

test('what another window has sent is not sent again over what has come since', async () => {
  const owner = { id: 'u_1', key: 'han', name: 'Han' };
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
  const work: Work = {
    ledger: { ...NEW_LEDGER, owner, known },
    note: () => new Map([...known].map(([key, { mark }]) => [key, mark])),
    noteLatest: () => new Map(),
    documents: (keys) => new Map(keys.map((key) => [key, { name: '', doc: {} }])),
    claim: () => undefined,
    replace: () => new Map(),
  };
  await cache.readSome(table, owner.key, ['han|point|Q']);
  await sendOut(work, cache, owner, table);
  const { data } = await table.select('*').in('owner', [owner.key]);
  expect(data!.map((row) => `${objectKey(row)} ${Date.parse(row.updated_at)}`)).toEqual([
    'point|P 9',
    'point|Q 8',
  ]);
});
