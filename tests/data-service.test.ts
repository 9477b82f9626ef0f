/** The data service as it is run: real processes, killed and started again, for a unit and for one desktop. */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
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
/**
 * One temporary folder serves all the tests here. Each process gets a subfolder as its home, so
 * two starts share data only when they are given the same home name.
 */
const folder = mkdtempSync(join(tmpdir(), 'quilvane-'));
const started: ChildProcess[] = [];

afterAll(async () => {
  for (const child of started) {
    // A child that has ended holds either an exit code or a signal. Its exit event has already
    // fired, so waiting for it here would never finish.
    if (child.exitCode !== null || child.signalCode) continue;
    child.kill('SIGKILL');
    await once(child, 'exit');
  }
  // The folder goes last, once the processes that hold files in it have ended. The retries cover a
  // system that lets go of those files late.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts `cloud` or `serve` on a folder of its own and waits for the address that it prints. */
async function start(program: 'cloud' | 'serve', home: string, config: Partial<DesktopConfig>, typed = '') {
  // A home may be used again: its other files stay, and only config.json is written anew. The
  // restart tests rely on this.
  mkdirSync(join(folder, home), { recursive: true });
  writeFileSync(join(folder, home, 'config.json'), JSON.stringify(config));
  const child = spawn(process.execPath, [join(root, 'build', `${program}.js`)], {
    env: { ...process.env, QUILVANE_HOME: join(folder, home), PORT: '0' },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  started.push(child);
  // All answers are sent at once and the input is closed, so a program that asks for more meets
  // the end of input instead of waiting for it.
  child.stdin.end(typed);
  let printed = '';
  child.stdout.setEncoding('utf8').on('data', (piece: string) => {
    printed += piece;
  });
  // With a port of 0 the system picks a free one, so the address can be learnt only from the
  // output.
  await expect.poll(() => printed, { timeout: 15_000 }).toMatch(/https?:\/\/\S+:\d+/);
  // `printed` is handed out as a function because output goes on arriving after the address;
  // callers poll it for later lines.
  return { child, printed: () => printed, url: /https?:\/\/[\w.]+:\d+/.exec(printed)?.[0] ?? '' };
}

const client = (endpoint: string, publishableKey = ''): CloudClient =>
  NimbrelCloud.createNimbrelCloud({ endpoint, publishableKey, oauthRelayBaseUrl: '' });

const fixtures = join(root, 'services', 'cloud', 'fixtures');
const service: Partial<DesktopConfig> = {
  servicePort: 0,
  serviceCertificate: join(fixtures, 'test-cert.pem'),
  servicePrivateKey: join(fixtures, 'test-key.pem'),
};

/** A desktop of the unit, and the client as its page has it. */
async function desktop(home: string, unit: Awaited<ReturnType<typeof start>>): Promise<CloudClient> {
  // The service prints its key after its address.
  await expect.poll(unit.printed).toMatch(/qv_\w+"/);
  // The quote that the poll requires after the key shows that the key has arrived whole, since
  // output comes in pieces.
  const publishableKey = /qv_\w+/.exec(unit.printed())?.[0];
  mkdirSync(join(folder, home), { recursive: true });
  copyFileSync(join(fixtures, 'test-cert.pem'), join(folder, home, 'unit.pem'));
  const config = { cloudUpstream: unit.url, cloudCertificate: 'unit.pem', publishableKey };
  // The client talks to the desktop's own process, which is told of the unit through
  // `cloudUpstream`.
  return client((await start('serve', home, config)).url, publishableKey);
}

test('a unit’s service makes its first administrator, and every desktop finds him', async () => {
  // The name is typed with a full-width letter and a trailing space and must come out as plain
  // "Han". The first password is refused as too simple, so a second pair follows.
  const unit = await start('cloud', 'unit', service, 'Ｈan \n123456\n123456\ngreen-1\ngreen-1\n');
  await expect.poll(unit.printed, { timeout: 15_000 }).toContain('管理员「Han」已创建');
  expect(unit.printed()).toContain('该密码过于简单');

  const { data, error } = await (await desktop('desk', unit)).database.from('qv_accounts').select('*');
  expect(error).toBeNull();
  expect(data).toMatchObject([{ username: 'Han', role: 'admin', active: true, pages: ['all'] }]);
  // Hashing with the stored salt shows that the second password was kept, not the refused one.
  expect(data?.[0].pwd_hash).toBe(qvHashPwd('green-1', data?.[0].salt ?? ''));

  unit.child.kill();
  await once(unit.child, 'exit');
  // The same home with nothing typed: the administrator exists already, so the service must not
  // ask for a user name.
  const again = await start('cloud', 'unit', service);
  expect(again.printed()).not.toContain('用户名');

  const { serviceCertificate, servicePrivateKey } = service;
  const env = { ...process.env, QUILVANE_HOME: join(folder, 'unit') };
  // Each config must stop the service with status 1 and a message that names the fault. The first
  // is given as text, because `JSON.stringify` can't produce JSON without its closing brace.
  for (const [config, complaint] of [
    ['{"servicePort": 0', 'config.json 第 1 行有误'],
    [{ servicePort: 84430 }, 'servicePort 须是'],
    [{ serviceCertificate }, '缺少 servicePrivateKey'],
    [{ serviceCertificate: 'C:/gone.pem', servicePrivateKey }, 'serviceCertificate 所指的文件不存在'],
    [{ serviceCertificate, servicePrivateKey: serviceCertificate }, '须是同一证书的 PEM 文件'],
    [{ serviceCertificate: join(fixtures, 'ip-as-name.pem'), servicePrivateKey }, 'IP:192.168.1.20'],
  ] as const) {
    const text = typeof config === 'string' ? config : JSON.stringify(config);
    writeFileSync(join(folder, 'unit', 'config.json'), text);
    const broken = spawnSync(process.execPath, [join(root, 'build', 'cloud.js')], { env, encoding: 'utf8' });
    expect([broken.status, broken.stderr]).toEqual([1, expect.stringContaining(complaint)]);
  }
});

test('a service killed at random moments loses no row that it confirmed to a desktop', {
  timeout: 90_000,
}, async () => {
  let unit = await start('cloud', 'killed', service);
  // The desktops keep the address of the first start in their configs, so every restart has to
  // take the same port.
  const servicePort = Number(new URL(unit.url).port);
  const desktops = [await desktop('office', unit), await desktop('home', unit)];
  // Holds the newest confirmed count for each key. A key belongs to one writer, which waits for
  // each answer, so its counts only rise.
  const confirmed = new Map<string, number>();
  let writes = 0;
  for (let round = 0; round < 8; round++) {
    let alive = true;
    const write = async ({ database }: CloudClient, owner: number) => {
      while (alive) {
        const count = ++writes;
        // Batches overlap, so rows are overwritten as well as added: count 90 writes the keys 90
        // to 96 and then 0 to 12.
        const rows = Array.from({ length: 20 }, (_, i) => ({
          pk: `${owner}|point|${(count + i) % 97}`,
          name: String(count),
          doc: { text: '路口'.repeat(500) },
        }));
        const { error } = await database.from('qv_data').upsert(rows, { onConflict: 'pk' });
        // A write that failed may or may not have been stored, so it proves nothing and isn't
        // noted.
        if (!error) for (const { pk } of rows) confirmed.set(pk, count);
      }
    };
    const writers = [0, 1, 2, 3].map((owner) => write(desktops[owner % 2], owner));
    await new Promise((resolve) => setTimeout(resolve, 100 + Math.random() * 500));
    unit.child.kill('SIGKILL');
    await once(unit.child, 'exit');
    // The writers stop only after the process has gone, so the kill falls amid their writes.
    // Waiting for them keeps this round's writes out of the restarted service.
    alive = false;
    await Promise.all(writers);

    unit = await start('cloud', 'killed', { ...service, servicePort });
    const [office, home] = await Promise.all(
      desktops.map(({ database }) => database.from('qv_data').select('pk, name')),
    );
    expect(office.error).toBeNull();
    expect(home).toEqual(office);
    const stored = new Map(office.data?.map(({ pk, name }) => [pk, Number(name)]));
    // What was on its way at the end may have arrived all the same, but nothing older may come back.
    expect([...confirmed].filter(([pk, count]) => !((stored.get(pk) ?? 0) >= count))).toEqual([]);
  }
  // Guards against a run in which hardly any write was confirmed and the comparison had nothing to
  // find.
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

pageTest('a data file that can’t be opened is said as such at the gate', async ({ open }) => {
  // A folder stands where the data file belongs, so opening it as a file must fail on any system.
  mkdirSync(join(folder, 'blocked', 'cloud.db'), { recursive: true });
  const { url } = await start('serve', 'blocked', {});
  const { page } = await open({ signedOut: true, config: { cloudUpstream: url } });
  await expect
    .poll(() => page.locator('#qvGateNotice').innerText())
    .toContain('数据文件无法打开，' + join(folder, 'blocked', 'cloud.db'));
});
