/** Machines without a page, against the real service. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createDesktopServer, type DesktopServer } from '../../../host/server/index.ts';
import { type CloudClient, NimbrelCloud } from '../client.ts';
import type { TableClient } from '../table-client.ts';
import { sendOut, takeIn, type Work } from './exchange.ts';
import { type Account, enter, type Ledger, type Marks, NEW_LEDGER, noteEdits } from './ledger.ts';
import { RowCache } from './row-cache.ts';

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

type Owner = Account & { name: string };
interface Doc {
  text: string;
}

class Machine implements Work {
  ledger: Ledger = NEW_LEDGER;
  state = new Map<string, Doc>();
  private readonly cache = new RowCache();
  private owner: Owner | null = null;

  note(): Marks {
    const here = new Map([...this.state].map(([key, { text }]) => [key, text]));
    this.ledger = noteEdits(this.ledger, here, Date.now());
    return here;
  }
  noteLatest(): Marks {
    return this.note();
  }
  documents(keys: readonly string[]): ReturnType<Work['documents']> {
    const held = keys.filter((key) => this.state.has(key));
    return new Map(held.map((key) => [key, { name: key, doc: structuredClone(this.state.get(key)!) }]));
  }
  claim(): void {}
  replace(take: ReadonlyMap<string, object>, remove: readonly string[]): Marks {
    for (const key of remove) this.state.delete(key);
    for (const [key, doc] of take) this.state.set(key, doc as Doc);
    return new Map([...take].map(([key, doc]) => [key, (doc as Doc).text]));
  }

  signIn(owner: Owner): void {
    this.ledger = enter(this.ledger, owner, this.note(), (key) => this.state.get(key)!);
    this.owner = owner;
  }
  /** What a refresh and a save do. */
  async exchange(table: TableClient<'qv_data'>): Promise<void> {
    await this.cache.readOwn(table, this.owner!.key);
    takeIn(this, this.cache, this.owner!, true);
    await sendOut(this, this.cache, this.owner!, table);
  }
}

test('a lost answer, a lost request and work on two machines at once leave the newest versions', async () => {
  const han = { id: 'u_1', key: '韩', name: '韩志' };
  const [office, home] = [new Machine(), new Machine()];
  const table = cloud.database.from('qv_data');
  for (const machine of [office, home]) machine.signIn(han);
  for (let i = 0; i < 450; i++) office.state.set(`point|SL${i}`, { text: `路口${i}` });
  await office.exchange(table);
  await home.exchange(table);
  expect(home.state.size).toBe(450);

  const failing = (before: boolean) =>
    ({
      select: table.select.bind(table),
      upsert: async (...args: Parameters<typeof table.upsert>) => {
        if (!before) await table.upsert(...args);
        return { data: null, error: { message: 'cut' } };
      },
    }) as unknown as typeof table;
  for (const before of [true, false]) {
    office.state.set('point|SL1', { text: `办公室${before}` });
    office.state.delete(before ? 'point|SL2' : 'point|SL3');
    await expect(office.exchange(failing(before))).rejects.toThrow('cut');
    home.state.set('point|SL4', { text: `家${before}` });
    await home.exchange(table);
  }
  await office.exchange(table);
  await home.exchange(table);
  for (const machine of [office, home]) {
    expect(machine.state.size).toBe(448);
    expect(machine.state.get('point|SL1')?.text).toBe('办公室false');
    expect(machine.state.get('point|SL4')?.text).toBe('家false');
  }
});
