/** Computers with the program on them and the data service that they share, all of which can be killed. */
import type { ChildProcess } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect } from 'vitest';
import { qvHashPwd } from '../app/accounts/password.ts';
import { NimbrelCloud } from '../app/cloud/client.ts';
import type { CloudRows, TableName } from '../app/cloud/tables.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { DEFAULT_CONFIG } from '../host/config.ts';
import { createDesktopServer, type DesktopServer } from '../host/server/index.ts';
import { createAdministrator } from '../services/cloud/administrator.ts';
import { CloudDatabase } from '../services/cloud/database.ts';
import { kill, killAll, type OwnBrowser, said, start, startBrowser } from './processes.ts';

declare const qv: Registry;

const root = join(import.meta.dirname, '..');
const folder = mkdtempSync(join(tmpdir(), 'quilvane-'));
const servers: DesktopServer[] = [];

export async function endMachines(): Promise<void> {
  await killAll();
  for (const server of servers.splice(0)) await server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
}

export const wait = (ms: number) => new Promise((done) => setTimeout(done, ms));

const PASSWORD = 'green-wave';
/** An administrator and two colleagues. */
export const USERS = ['u_1', 'u_2', 'u_3'] as const;

/** Nobody listens on port 9. */
const NOWHERE = 'http://127.0.0.1:9';

/** The data service in a process of its own: always the same database. */
export class Service {
  /** Where it answers. While it is down, its port may be another program's. */
  url = NOWHERE;
  private child: ChildProcess | null = null;
  private readonly home = join(folder, 'service');

  get isUp(): boolean {
    return this.child !== null;
  }

  async addUsers(): Promise<void> {
    mkdirSync(this.home, { recursive: true });
    const database = await CloudDatabase.open(join(this.home, 'cloud.db'));
    createAdministrator(database, { name: '韩工', password: PASSWORD }, USERS[0]);
    const pages = ['all'];
    const colleague = {
      ...{ role: 'user', active: true, pages, edit_pages: pages, btn_pages: pages, can_edit: true },
      ...{ salt: 'test', pwd_hash: qvHashPwd(PASSWORD, 'test') },
    };
    database.upsert('qv_accounts', [
      { id: USERS[1], username: '李工', ...colleague },
      { id: USERS[2], username: '王工', ...colleague },
    ]);
    database.close();
  }

  async start(): Promise<void> {
    const env = { QUILVANE_HOME: this.home, PORT: '0' };
    this.child = start(process.execPath, [join(root, 'build', 'serve.js')], env);
    this.url = new URL(await said(this.child, /http:\S+/)).origin;
  }
  async kill(): Promise<void> {
    this.url = NOWHERE;
    await kill(this.child!);
    this.child = null;
  }

  /** What it holds. */
  async rows<N extends TableName>(table: N): Promise<CloudRows[N][]> {
    const config = { endpoint: this.url, publishableKey: '', oauthRelayBaseUrl: '' };
    const { data } = await NimbrelCloud.createNimbrelCloud(config).database.from(table).select('*');
    return data ?? [];
  }
}

/** A computer with a browser process and a storage of its own, and a network that can be cut. */
export class Machine {
  /** Who is signed in: a place in `USERS`. */
  user = 0;
  isCut = false;
  /** What has gone wrong in its pages. */
  readonly problems: string[] = [];
  readonly name: string;
  private readonly service: Service;
  private server: DesktopServer | null = null;
  private work!: OwnBrowser;
  /** When a page last asked for the service. */
  private askedAt = 0;

  constructor(name: string, service: Service) {
    this.name = name;
    this.service = service;
  }

  get page(): OwnBrowser['page'] {
    return this.work.page;
  }

  /** `prepare` runs in each page before it is loaded. */
  async start(prepare: () => void): Promise<void> {
    const home = join(folder, this.name);
    mkdirSync(home, { recursive: true });
    if (!this.server) {
      const upstream = () => {
        this.askedAt = Date.now();
        return this.isCut ? NOWHERE : this.service.url;
      };
      this.server = await createDesktopServer({
        appDir: join(root, 'build', 'app'),
        userDataDir: home,
        getConfig: () => ({ ...DEFAULT_CONFIG, onlineTileFallback: false, cloudUpstream: upstream() }),
      });
      servers.push(this.server);
    }
    this.work = await startBrowser(join(home, 'profile'));
    const { page } = this;
    page.on('pageerror', (error) => this.problems.push(`${error.stack ?? error}`));
    page.on('console', (message) => {
      if (message.type() === 'error' && !message.text().startsWith('Failed to load resource'))
        this.problems.push(message.text());
    });
    await page.context().route('**/data/initial_state.json*', (route) => route.fulfill({ json: {} }));
    await page.context().addInitScript(prepare);
    await this.load();
  }

  async load(): Promise<void> {
    await this.page.goto(`http://127.0.0.1:${this.server!.port}`);
    await this.page.waitForFunction(
      () => document.documentElement.dataset.ready !== undefined && qv.qvCloudState().pulled,
    );
  }

  /** The browser ends without a chance to do anything. */
  kill(): Promise<void> {
    return kill(this.work.child);
  }

  /** Between a kill and the next start: the browser may drop it all. */
  loseLocalStorage(): void {
    const place = join(folder, this.name, 'profile', 'Default', 'Local Storage');
    rmSync(place, { recursive: true });
  }

  async signIn(user: number, password = PASSWORD): Promise<void> {
    this.user = user;
    const enter = () =>
      this.page.evaluate(
        ({ id, password }) => {
          const account = qv.qvUserById(id);
          if (account && qv.qvLogin(account.username, password)) return true;
          void qv.qvCloudPull();
          return false;
        },
        { id: USERS[user], password },
      );
    if (await enter()) return;
    // A computer that has lost its list of accounts needs the service to let anybody in.
    this.isCut = false;
    if (!this.service.isUp) await this.service.start();
    await expect.poll(enter, { timeout: 30_000 }).toBe(true);
  }

  /** Reads what is new, and waits until nothing more goes to the service. */
  async settle(): Promise<void> {
    await this.page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
    while (Date.now() - this.askedAt < 1200) await wait(100);
  }
}
