/** Real kills: the browser, the host, or both end at any moment while the user works, and start again. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import type { Registry } from '../app/core/kit/registry.ts';
import { findBrowser } from '../host/shell/find-browser.ts';

declare const qv: Registry;

const root = join(import.meta.dirname, '..');
const home = mkdtempSync(join(tmpdir(), 'quilvane-'));
const profile = join(home, 'profile');
const running: ChildProcess[] = [];

/** In a process group of its own, so that the browser's helpers end with it. */
function start(command: string, args: string[]): ChildProcess {
  const env = {
    ...process.env,
    QUILVANE_HOME: home,
    PORT: '',
    QUILVANE_CONFIG: '{"onlineTileFallback":false}',
  };
  const child = spawn(command, args, { env, detached: true, stdio: ['ignore', 'pipe', 'pipe'] });
  running.push(child);
  return child;
}

async function kill(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode) return;
  const ended = once(child, 'exit');
  process.kill(-child.pid!, 'SIGKILL');
  await ended;
}

afterEach(async () => {
  for (const child of running.splice(0)) await kill(child);
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** What a process says once it matches. */
async function said(child: ChildProcess, pattern: RegExp): Promise<string> {
  let text = '';
  for await (const piece of (pattern.source.includes('ws:') ? child.stderr : child.stdout)!) {
    text += piece;
    const match = pattern.exec(text);
    if (match) return match[0];
  }
  throw new Error(`ended after: ${text}`);
}

async function startBrowser(address: string): Promise<{ child: ChildProcess; browser: Browser; page: Page }> {
  const child = start(findBrowser()!, [
    ...['--headless=new', '--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`],
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    address,
  ]);
  const browser = await chromium.connectOverCDP(await said(child, /ws:\S+/));
  const page = browser.contexts()[0].pages()[0];
  await page.waitForFunction(() => typeof qv === 'object' && qv.state?.lines.length > 1);
  return { child, browser, page };
}

const EDITS_A_SECOND = 50;

/** The user never pauses: the line's name counts the changes. A slow machine makes fewer of them. */
const typeOn = (page: Page) =>
  page.evaluate((ms) => {
    let count = 0;
    setInterval(() => {
      qv.qvCurLine().name = `${++count}`;
    }, ms);
  }, 1000 / EDITS_A_SECOND);
const lastEdit = async (page: Page) => Number(await page.evaluate(() => qv.qvCurLine().name));

test('a kill at any moment costs at most the last second', async () => {
  const startHost = async () => {
    const host = start(process.execPath, [join(root, 'build', 'serve.js')]);
    return { host, address: await said(host, /http:\S+/) };
  };
  let { host, address } = await startHost();
  let work = await startBrowser(address);
  for (const victims of ['browser', 'both', 'host first']) {
    await typeOn(work.page);
    await new Promise((done) => setTimeout(done, 1000 + Math.random() * 1000));
    if (victims === 'host first') await kill(host);
    const made = await lastEdit(work.page);
    await Promise.all([kill(work.child), victims === 'both' && kill(host)]);
    if (victims !== 'browser') ({ host, address } = await startHost());
    work = await startBrowser(address);
    // Local storage may have fallen back to an old copy, which is corrected a moment after the start.
    const lost = async () => made - (await lastEdit(work.page));
    await expect
      .poll(lost, { message: `lost edits, killed: ${victims}`, timeout: 10_000 })
      .toBeLessThan(EDITS_A_SECOND);
  }
}, 180_000);
