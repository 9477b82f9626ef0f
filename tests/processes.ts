/** Programs and browsers in processes of their own, for tests that kill them. */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type Browser, chromium, type Page } from 'playwright-core';
import { findBrowser } from '../host/shell/find-browser.ts';

const running: ChildProcess[] = [];

/** In a process group of its own, so that a browser's helpers end with it. */
export function start(command: string, args: string[], env: NodeJS.ProcessEnv = {}): ChildProcess {
  const child = spawn(command, args, {
    env: { ...process.env, ...env },
    detached: true,
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  running.push(child);
  return child;
}

export async function kill(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode) return;
  const ended = once(child, 'exit');
  process.kill(-child.pid!, 'SIGKILL');
  await ended;
}

export async function killAll(): Promise<void> {
  for (const child of running.splice(0)) await kill(child);
}

/** What a process says once it matches. It may go on talking: nobody closes its ears. */
export function said(child: ChildProcess, pattern: RegExp): Promise<string> {
  return new Promise((resolve, reject) => {
    let text = '';
    for (const stream of [child.stdout!, child.stderr!])
      stream.setEncoding('utf8').on('data', (piece: string) => {
        text = (text + piece).slice(-10_000);
        const match = pattern.exec(text);
        if (match) resolve(match[0]);
      });
    child.once('exit', () => reject(new Error(`ended after: ${text}`)));
  });
}

export interface OwnBrowser {
  child: ChildProcess;
  browser: Browser;
  page: Page;
}

/** A browser that keeps what it stores in the folder `profile`. */
export async function startBrowser(profile: string, address = 'about:blank'): Promise<OwnBrowser> {
  const child = start(findBrowser()!, [
    ...['--headless=new', '--no-first-run', '--remote-debugging-port=0', `--user-data-dir=${profile}`],
    // A page is loaded only once the world outside has answered or refused each of its pictures.
    '--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1',
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    address,
  ]);
  const browser = await chromium.connectOverCDP(await said(child, /ws:\S+/));
  return { child, browser, page: browser.contexts()[0].pages()[0] };
}
