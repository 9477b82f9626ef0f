/** The data service as it is run: real processes, killed and started again, for a unit and for one desktop. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { qvHashPwd } from '../app/accounts/password.ts';
import { type CloudClient, NimbrelCloud } from '../app/cloud/client.ts';
import type { DesktopConfig } from '../host/config.ts';
import { test as pageTest } from './support.ts';

const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'quilvane-'));
const started: ChildProcess[] = [];

afterAll(async () => {
  for (const child of started) {
    if (child.exitCode !== null || child.signalCode) continue;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts `cloud` or `serve` on a folder of its own and waits for the address that it prints. */
async function start(program: 'cloud' | 'serve', home: string, config: Partial<DesktopConfig>, typed = '') {
  mkdirSync(join(folder, home), { recursive: true });
  writeFileSync(join(folder, home, 'config.json'), JSON.stringify(config));
  const child = spawn(process.execPath, [join(root, 'build', `${program}.js`)], {
    env: { ...process.env, QUILVANE_HOME: join(folder, home), PORT: '0' },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  started.push(child);
  child.stdin.end(typed);
  let printed = '';
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    printed += piece;
  });
  await expect.poll(() => printed, { timeout: 15_000 }).toMatch(/https?:\/\/\S+:\d+/);
  return { child, printed: () => printed, url: /https?:\/\/[\w.]+:\d+/.exec(printed)?.[0] ?? '' };
}

const client = (endpoint: string, publishableKey = ''): CloudClient =>
  NimbrelCloud.createNimbrelCloud({ endpoint, publishableKey, oauthRelayBaseUrl: '' });

test('a unit’s service makes its first administrator, and every desktop finds him', async () => {
  const fixtures = join(root, 'services', 'cloud', 'fixtures');
  const service: Partial<DesktopConfig> = {
    servicePort: 0,
    serviceCertificate: join(fixtures, 'test-cert.pem'),
    servicePrivateKey: join(fixtures, 'test-key.pem'),
  };
  const typed = 'Ｈan \n123456\n123456\ngreen-1\ngreen-1\n';
  const unit = await start('cloud', 'unit', service, typed);
  await expect.poll(unit.printed, { timeout: 15_000 }).toContain('管理员「Han」已创建');
  expect(unit.printed()).toContain('该密码过于简单');

  const publishableKey = /qv_\w+/.exec(unit.printed())?.[0];
  mkdirSync(join(folder, 'desk'));
  copyFileSync(join(fixtures, 'test-cert.pem'), join(folder, 'desk', 'unit.pem'));
  const cloudUpstream = unit.url;
  const desk = await start('serve', 'desk', { cloudUpstream, cloudCertificate: 'unit.pem', publishableKey });
  const { data, error } = await client(desk.url, publishableKey).database.from('qv_accounts').select('*');
  expect(error).toBeNull();
  expect(data).toMatchObject([{ username: 'Han', role: 'admin', active: true, pages: ['all'] }]);
  expect(data?.[0].pwd_hash).toBe(qvHashPwd('green-1', data?.[0].salt ?? ''));

  // It hands out tables only, and asks for no second administrator.
  unit.child.kill();
  await once(unit.child, 'exit');
  const again = await start('cloud', 'unit', service);
  expect(again.printed()).not.toContain('用户名');
});

test('a service killed at random moments loses no confirmed row', { timeout: 90_000 }, async () => {
  const confirmed = new Map<string, string>();
  let writes = 0;
  for (let round = 0; round < 8; round++) {
    const { child, url } = await start('serve', 'killed', {});
    const data = client(url).database.from('qv_data');
    const stored = await data.select('pk, name');
    const names = new Map(stored.data?.map(({ pk, name }) => [pk, name]));
    // What was on its way at the end may have arrived all the same, but nothing older may come back.
    for (const [pk, name] of confirmed) expect(Number(names.get(pk))).toBeGreaterThanOrEqual(Number(name));

    let alive = true;
    const writer = async (owner: number) => {
      while (alive) {
        const name = String(++writes);
        const rows = Array.from({ length: 20 }, (_, i) => ({
          pk: `${owner}|point|${(writes + i) % 97}`,
          name,
          doc: { text: '路口'.repeat(500) },
        }));
        const { error } = await data.upsert(rows, { onConflict: 'pk' });
        if (!error) for (const { pk } of rows) confirmed.set(pk, name);
      }
    };
    const writers = [1, 2, 3, 4].map(writer);
    await new Promise((resolve) => setTimeout(resolve, 100 + Math.random() * 500));
    child.kill('SIGKILL');
    await once(child, 'exit');
    alive = false;
    await Promise.all(writers);
  }
  expect(confirmed.size).toBeGreaterThan(100);
});

pageTest('the page reaches the tables from its first start', async ({ open }) => {
  const { page } = await open({ config: { publishableKey: 'k' } });
  const rows = await page.evaluate(async () => {
    const { qvCloudData } = (globalThis as never as { qv: typeof import('../app/core/kit/registry.ts').qv })
      .qv;
    const orgs = qvCloudData.table('qv_orgs');
    await orgs.upsert([{ id: 'o_1', name: '交警支队' }], { onConflict: 'id' });
    return (await orgs.select('name')).data;
  });
  expect(rows).toEqual([{ name: '交警支队' }]);
});
