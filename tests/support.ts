/**
 * The page in a real browser, for tests of whole flows:
 *
 *     import { expect, test } from './support.ts';
 *
 *     test('the theme is remembered', async ({ open }) => {
 *       const { page } = await open({ theme: 'dark' });
 *       …
 *     });
 *
 * Each `open` starts a server with its own user folder and a free port, so that tests never meet. When the test
 * ends, every console error, uncaught exception and entry of `qv.failures` that it did not allow fails it.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { type Browser, type BrowserContext, chromium, type Page } from 'playwright-core';
import { test as base, expect } from 'vitest';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import type { LatLng } from '../app/core/model/place.ts';
import { qvKm } from '../app/geo/distance.ts';
import { DEFAULT_CONFIG, type DesktopConfig } from '../host/config.ts';
import { createDesktopServer } from '../host/server/index.ts';
import { findBrowser } from '../host/shell/find-browser.ts';
import { type MapService, startMapService } from '../services/map-service.ts';
import { arterialNear, type Crossing } from '../services/street-plan.ts';
import { accounts, staySignedIn } from './sign-in.ts';

export { expect };

declare const qv: Registry;

const root = join(import.meta.dirname, '..');

const toPoint = (crossing: Crossing): LatLng => [crossing.lat, crossing.lng];
const arterial = arterialNear(31.2304, 121.4737, 'east', 5);

/** A small arterial, so that the page neither fetches the seed archive nor starts empty. */
export const WORK_STATE = {
  lines: [
    {
      id: 'line-yanggao',
      name: '杨高中路',
      city: '上海市',
      prov: '上海市',
      intersections: arterial.crossings.map(({ lat, lng, street }, i) => ({
        name: `杨高中路与${street}`,
        distance: i ? Math.round(qvKm([lat, lng], toPoint(arterial.crossings[i - 1])) * 1000) : 0,
        lat,
        lng,
        roadWidth: 30,
        outSpeed: 40,
        inSpeed: 40,
      })),
    },
  ] as object[],
  currentLineId: 'line-yanggao' as string | null,
  savedPlans: [] as object[],
  city: '上海市',
  spotLedger: [] as object[],
  spotVer: '3.11',
  at: 0,
};

export interface OpenOptions {
  /** True begins before the login gate, with nobody signed in and without accounts. */
  signedOut?: boolean;
  /** Laid over the account that is signed in. */
  account?: Partial<UserAccount>;
  theme?: 'light' | 'dark';
  /** Width and height of the window; 1440 × 900 unless given. */
  size?: [width: number, height: number];
  /** Laid over `WORK_STATE`; null starts with an empty workspace. */
  work?: Partial<typeof WORK_STATE> | null;
  /** Offers the shipped seed archive, which fills an empty workspace. Without it there is none to load. */
  seed?: boolean;
  /** Further entries of local storage. */
  storage?: Record<string, string>;
  /**
   * Starts the map service's stand-in: real tiles, districts, addresses and traffic. Without it maps are blank
   * and the service answers that no key is configured.
   */
  map?: boolean;
  /** The desktop configuration. Nothing is fetched from outside unless it says so. */
  config?: Partial<DesktopConfig>;
  /** Another machine on the same service: its storage is its own. */
  beside?: Opened;
  /** Path with query; the page's start document unless given. */
  path?: string;
  /** Failures that belong to the test. */
  allow?: RegExp[];
  /** Runs before the page is loaded: install a clock, answer requests. */
  before?: (page: Page) => Promise<unknown>;
}

export interface Opened {
  page: Page;
  /** The server's address without a closing slash. */
  url: string;
  userDir: string;
  /** What the server goes by, also when a test changes it. */
  config: DesktopConfig;
  /** The map service, where it was asked for: its switches bring errors, delays and empty answers. */
  map: MapService | null;
  /** What has gone wrong in the page so far. */
  problems: string[];
  /** From here on, failures that match belong to the test. */
  allow(pattern: RegExp): void;
}

/** Lets failures outlive a reload of the page: its own list ends with the document. */
function reportFailures(): void {
  addEventListener('pagehide', () => {
    const { qv } = globalThis as { qv?: { failures?: { name: string; error: unknown }[] } };
    for (const { name, error } of qv?.failures ?? []) console.error(`survived in ${name}: ${error}`);
  });
}

/** What a test has started, to be ended in the reverse order. */
type Ending = (() => Promise<unknown>)[];

async function serve(config: DesktopConfig, userDataDir: string, ending: Ending): Promise<string> {
  const server = await createDesktopServer({
    appDir: join(root, 'build', 'app'),
    userDataDir,
    getAmapKey: () => config.amapKey,
    getConfig: () => config,
  });
  ending.push(() => server.close());
  return `http://127.0.0.1:${server.port}`;
}

/** What local storage holds when the page begins. */
function storageOf(options: OpenOptions): { name: string; value: string }[] {
  const storage: Record<string, string> = { 'qv-theme': options.theme ?? 'light', ...options.storage };
  if (!options.signedOut && !options.path)
    storage.quilvane_v2_platform ??= JSON.stringify(accounts(options.account));
  if (options.work !== null)
    storage.quilvane_v2_data = JSON.stringify({ ...WORK_STATE, at: Date.now(), ...options.work });
  return Object.entries(storage).map(([name, value]) => ({ name, value }));
}

/** Nothing outside this machine is reached. */
function closeOff(context: BrowserContext): Promise<unknown> {
  return context.route(
    (target) => /^https?:$/.test(target.protocol) && target.hostname !== '127.0.0.1',
    // A test may end before its last tiles have been asked for.
    (route) => route.abort().catch(() => {}),
  );
}

/** Collects what goes wrong in a page; the test fails when it ends with something that it has not allowed. */
function watch(page: Page, url: string, allowed: readonly RegExp[], ending: Ending): string[] {
  const problems: string[] = [];
  page.on('pageerror', (error) => problems.push(`uncaught: ${error.stack ?? error}`));
  page.on('console', (message) => {
    if (message.type() !== 'error') return;
    const from = message.location().url;
    // The world outside and the cloud are out of reach here, and the page has to live with that.
    if (
      message.text().startsWith('Failed to load resource') &&
      (!from.startsWith(url) || from.includes('/.cloud/'))
    )
      return;
    problems.push(`console: ${message.text()}${from ? ` (${from.replace(url, '')})` : ''}`);
  });
  ending.push(async () => {
    if (page.isClosed()) return;
    const survived = await page.evaluate(() => {
      const { qv } = globalThis as { qv?: { failures?: { name: string; error: unknown }[] } };
      return (qv?.failures ?? []).map(
        ({ name, error }) => `survived in ${name}: ${error instanceof Error ? error.stack : error}`,
      );
    });
    const unexpected = [...problems, ...survived].filter((p) => !allowed.some((pattern) => pattern.test(p)));
    if (unexpected.length) throw new Error(`The page reported failures:\n${unexpected.join('\n')}`);
  });
  return problems;
}

async function openPage(browser: Browser, options: OpenOptions, ending: Ending): Promise<Opened> {
  const { beside } = options;
  const userDir = beside?.userDir ?? mkdtempSync(join(tmpdir(), 'quilvane-'));
  if (!beside) ending.push(async () => rmSync(userDir, { recursive: true, force: true }));
  const map = options.map ? await startMapService() : null;
  if (map) ending.push(() => map.close());
  const config = beside?.config ?? {
    ...DEFAULT_CONFIG,
    onlineTileFallback: map !== null,
    ...map?.config,
    ...options.config,
  };
  const url = beside?.url ?? (await serve(config, userDir, ending));

  const [width, height] = options.size ?? [1440, 900];
  const context = await browser.newContext({
    viewport: { width, height },
    locale: 'zh-CN',
    timezoneId: 'Asia/Shanghai',
    reducedMotion: 'reduce',
    storageState: { cookies: [], origins: [{ origin: url, localStorage: storageOf(options) }] },
  });
  ending.push(() => context.close());
  await context.addInitScript(reportFailures);
  await closeOff(context);
  if (!options.seed)
    await context.route('**/data/initial_state.json*', (route) => route.fulfill({ json: {} }));
  if (!options.signedOut && !options.path) {
    const seeded = options.seed && options.work === null;
    context.on('page', (page) => staySignedIn(page, { username: options.account?.username, seeded }));
  }

  const page = await context.newPage();
  const allowed = [...(options.allow ?? [])];
  const problems = watch(page, url, allowed, ending);
  await options.before?.(page);
  await page.goto(url + (options.path ?? '/'));
  return { page, url, userDir, config, map, problems, allow: (pattern) => allowed.push(pattern) };
}

/** Picture of the page, for looking at it: `build/shots/NAME.png`. */
export async function shot(page: Page, name: string): Promise<void> {
  await page.screenshot({ path: join(root, 'build', 'shots', `${name}.png`) });
}

/** Waits until an empty workspace has taken in the demonstration city. */
export async function seeded(page: Page): Promise<void> {
  const lines = () => page.evaluate(() => qv.state.lines.length).catch(() => 0);
  await expect.poll(lines, { timeout: 20_000 }).toBe(6);
}

/** What `read` gives once it has come to rest, however long a busy machine takes for that. */
export async function atRest<T>(read: () => Promise<T>): Promise<T> {
  for (let last = await read(); ; ) {
    await new Promise((done) => setTimeout(done, 400));
    const next = await read();
    if (isDeepStrictEqual(next, last)) return next;
    last = next;
  }
}

/** Debian's Chromium for pages alone: it draws the same ones without the windows, and takes a third less time. */
function findHeadlessShell(): string | undefined {
  const folders = (process.env.PATH ?? '').split(delimiter).filter(Boolean);
  return folders.map((folder) => join(folder, 'chromium-headless-shell')).find((path) => existsSync(path));
}

/** Some browsers never finish closing; they end with the process that started them. */
const CLOSING_MS = 20_000;

async function inTime(work: Promise<unknown>): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise((resolve) => {
    timer = setTimeout(resolve, CLOSING_MS);
  });
  await Promise.race([work, late]).finally(() => clearTimeout(timer));
}

export const test = base.extend<{ browser: Browser; open: (options?: OpenOptions) => Promise<Opened> }>({
  browser: [
    // biome-ignore lint/correctness/noEmptyPattern: vitest reads the wanted fixtures from the pattern
    async ({}, use) => {
      const executablePath = findHeadlessShell() ?? findBrowser();
      if (!executablePath) throw new Error('no Chromium, Chrome or Edge found; `npm test` installs one');
      // Users see scroll bars. Without a UTF-8 locale the browser drops the Chinese names of saved files.
      const env = { ...process.env, LC_ALL: 'C.UTF-8' } as Record<string, string>;
      const browser = await chromium.launch({
        executablePath,
        env,
        ignoreDefaultArgs: ['--hide-scrollbars'],
      });
      await use(browser);
      await inTime(browser.close());
    },
    { scope: 'worker' },
  ],
  open: async ({ browser, task }, use) => {
    const ending: Ending = [];
    const pages: Page[] = [];
    await use(async (options = {}) => {
      const opened = await openPage(browser, options, ending);
      pages.push(opened.page);
      return opened;
    });
    if (task.result?.state === 'fail')
      for (const page of pages)
        if (!page.isClosed())
          await shot(page, `failed ${task.name}`.replace(/[^\p{L}\p{N}]+/gu, '-')).catch(() => undefined);
    const errors: unknown[] = [];
    for (const end of ending.reverse()) await inTime(end()).catch((error) => errors.push(error));
    if (errors.length) throw errors[0];
  },
});
