/** The program as users start it, in a real window on a virtual display. */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { findBrowser } from '../host/shell/find-browser.ts';
import { atRest } from './support.ts';

const program = join(import.meta.dirname, '..', 'build', 'main.js');
const home = mkdtempSync(join(tmpdir(), 'quilvane-'));
/**
 * In the order of their start, which the clean-up at the end walks backwards.
 */
const started: ChildProcess[] = [];
/**
 * Set in beforeAll, when the number of the display is known. Nothing may be started through start
 * before that.
 */
let env: NodeJS.ProcessEnv;

function start(command: string, args: string[], settings: NodeJS.ProcessEnv = {}): ChildProcess {
  const child = spawn(command, args, { env: { ...env, ...settings }, stdio: 'ignore' });
  started.push(child);
  return child;
}
/** A program that is expected to end by itself; without PATH it finds no message boxes of the system. */
async function complaint(settings: NodeJS.ProcessEnv) {
  const child = spawn(process.execPath, [program], { env: { ...env, PATH: '', ...settings } });
  started.push(child);
  let text = '';
  child.stderr.setEncoding('utf8').on('data', (piece: string) => {
    text += piece;
  });
  // 'close' comes after stderr has been read to its end; with 'exit' the last words could be
  // missing.
  const [code] = await once(child, 'close');
  return { code, text };
}
/**
 * Gives null while the program runs, and also when a signal ended it. Waiting for 0 therefore
 * means that it ended by itself and without an error.
 */
const ended = (child: ChildProcess) => child.exitCode;

/** Gives an empty text when there is no such window. */
function desktop(...args: string[]): string {
  // xdotool ends with an error when it finds no window, and execFileSync throws then. The empty
  // text lets the callers simply ask again.
  try {
    return execFileSync('xdotool', args, {
      env,
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
    }).trim();
  } catch {
    return '';
  }
}
const inFront = () => desktop('getactivewindow', 'getwindowname');
const shows = (title: string) => expect.poll(inFront, { timeout: 45_000 }).toContain(title);

beforeAll(async () => {
  // Xvfb chooses a free display by itself and writes its number to descriptor 3, which is the
  // fourth entry of stdio. Runs side by side don't compete for a fixed number that way.
  const display = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  started.push(display);
  // The number is written when the display can be used, so this also waits for its start.
  const number = await new Promise<string>((resolve) => {
    display.stdio[3]?.once('data', (text) => resolve(String(text).trim()));
  });
  env = {
    ...process.env,
    DISPLAY: `:${number}`,
    QUILVANE_HOME: home,
    QUILVANE_CONFIG: '{"onlineTileFallback":false}',
  };
  // Without a window manager there would be no active window to ask for, and nothing would
  // minimize or close one.
  start('openbox', []);
});

afterAll(async () => {
  // Backwards, so that the programs end before the window manager, and the display goes last.
  for (const child of started.reverse()) {
    // One that has ended already sends no second 'exit', and waiting for it would take forever.
    if (child.exitCode !== null || child.signalCode) continue;
    child.kill();
    await once(child, 'exit');
  }
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

test.skipIf(process.platform !== 'linux')('one window, from its start to its closing', async () => {
  const host = start(process.execPath, [program]);
  await shows('创建管理员');
  // A second start while the first waits for its administrator: it has to end with 0 and leave the
  // window that is there.
  const early = start(process.execPath, [program]);
  await expect.poll(() => ended(early)).toBe(0);
  await shows('创建管理员');
  // Name, password and the password again, each followed by Tab. The last Tab leaves the third
  // field, so shift+Tab goes back into it before Return sends the form.
  for (const text of ['han', 'green-1', 'green-1']) desktop('type', '--delay', '40', `${text}\t`);
  desktop('key', 'shift+Tab', 'Return');
  await shows('Quilvane');
  // The program leaves its port in a file of its home folder, so the test can ask the same server
  // as the window does.
  const origin = `http://127.0.0.1:${readFileSync(join(home, 'port'), 'utf8')}`;
  const accounts = await fetch(`${origin}/.cloud/database/qv_accounts?select=username,role`);
  expect(await accounts.json()).toEqual([{ username: 'han', role: 'admin' }]);
  const address = `${origin}/__qv/status`;
  expect(await (await fetch(address)).json()).toMatchObject({ desktop: true, amapConfigured: false });

  desktop('getactivewindow', 'windowminimize');
  await expect.poll(inFront).not.toContain('Quilvane');
  // With the window minimized, another start has to bring it back to the front and then end.
  const second = start(process.execPath, [program]);
  await shows('Quilvane');
  await expect.poll(() => ended(second)).toBe(0);

  // A key pressed while the window is still coming back is lost; a user presses it again.
  const pressed = () => {
    desktop('key', 'F10');
    return inFront();
  };
  await expect.poll(pressed, { timeout: 15_000, interval: 700 }).toContain('菜单');
  desktop('key', 'Up', 'Return');
  await shows('关于');
  desktop('key', 'Return');
  await shows('Quilvane');

  desktop('key', 'alt+F4');
  await expect.poll(() => ended(host), { timeout: 10_000 }).toBe(0);
  // Closing the window ends the server too: nothing answers at its address any more.
  await expect(fetch(address)).rejects.toThrow();
});

test.skipIf(process.platform !== 'linux')('a window that can not be opened is explained', async () => {
  // Looked up here and handed over in the settings, because complaint starts the program with an
  // empty PATH. What is missing then is the display and not the browser.
  const browser = findBrowser();
  expect(
    await complaint({ DISPLAY: '', WAYLAND_DISPLAY: '', QUILVANE_CONFIG: JSON.stringify({ browser }) }),
  ).toMatchObject({ code: 1, text: expect.stringContaining('没有图形显示环境') });
  // /bin/true ends at once with 0. Even this code counts as a failed start, and the message has to
  // name the file, the code and config.json, where the browser is set.
  expect(await complaint({ QUILVANE_CONFIG: '{"browser":"/bin/true"}' })).toMatchObject({
    code: 1,
    text: expect.stringMatching(/随即退出：\/bin\/true\n退出代码 0\n.*config\.json/),
  });
});

/** As an administrator's policy makes it: the window opens, and nobody reads what the program sends. */
const UNSTEERED = `#!/bin/bash
for one; do [ "$one" = --remote-debugging-pipe ] || flags+=("$one"); done
exec '${findBrowser()}' "\${flags[@]}"`;

test.skipIf(process.platform !== 'linux')('the first administrator needs no steered browser', async () => {
  const browser = join(home, 'unsteered');
  // The script leaves out one flag and then becomes the browser by exec, so the process the
  // program started is the browser itself and its end is noticed.
  writeFileSync(browser, UNSTEERED, { mode: 0o755 });
  // A home of its own: in the shared one an administrator may exist already, and the form would
  // not appear. It lies within home and is deleted with it.
  const own = mkdtempSync(join(home, 'own-'));
  const settings = JSON.stringify({ onlineTileFallback: false, browser });
  const host = start(process.execPath, [program], { QUILVANE_HOME: own, QUILVANE_CONFIG: settings });
  await shows('创建管理员');
  // The page's script makes the window small, and then it listens.
  const size = () => desktop('getactivewindow', 'getwindowgeometry', '--shell');
  // Typing starts when the window is 400 to 499 pixels wide, since keys sent earlier would reach a
  // page that does not listen yet.
  await expect.poll(size).toMatch(/WIDTH=4\d\d/);
  // The two passwords differ on purpose, so the first try is refused.
  for (const text of ['han', 'green-1', 'green-2']) desktop('type', '--delay', '40', `${text}\t`);
  desktop('key', 'shift+Tab', 'Return');
  // What is wrong has been marked: the second try replaces it.
  await atRest(async () => inFront());
  desktop('type', '--delay', '40', 'green-1');
  desktop('key', 'Return');
  await shows('Quilvane');
  // The small window of the form has to grow to its full size when the program opens.
  expect(desktop('getactivewindow', 'getwindowgeometry', '--shell')).toMatch(/WIDTH=1440\nHEIGHT=900/);
  const port = readFileSync(join(own, 'port'), 'utf8');
  const accounts = await fetch(`http://127.0.0.1:${port}/.cloud/database/qv_accounts?select=username,role`);
  expect(await accounts.json()).toEqual([{ username: 'han', role: 'admin' }]);
  desktop('key', 'alt+F4');
  await expect.poll(() => ended(host), { timeout: 10_000 }).toBe(0);
});

test.skipIf(process.platform !== 'linux')(
  'closing a window that can not be steered is no failure',
  async () => {
    const browser = join(home, 'unsteered');
    // Written again so that this test also runs by itself.
    writeFileSync(browser, UNSTEERED, { mode: 0o755 });
    const settings = JSON.stringify({ onlineTileFallback: false, browser });
    const own = mkdtempSync(join(home, 'own-'));
    const host = start(process.execPath, [program], { QUILVANE_HOME: own, QUILVANE_CONFIG: settings });
    await shows('Quilvane');
    // A browser that ends sooner has not started as it should.
    await new Promise((resolve) => setTimeout(resolve, 2500));
    // A window that is still busy loses the key; a user presses it again.
    const pressed = () => {
      desktop('key', 'alt+F4');
      return ended(host);
    };
    // The key is repeated every 700 ms until the program has ended. It has to end with 0: a
    // browser that closes later than just after its start is the user's doing.
    await expect.poll(pressed, { timeout: 15_000, interval: 700 }).toBe(0);
  },
);
