/** Machines without a page, against the real service. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, test } from 'vitest';
import { createDesktopServer, type DesktopServer } from '../../../host/server/index.ts';
import { type CloudClient, NimbrelCloud } from '../client.ts';
import { playDays } from './random-days.ts';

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
