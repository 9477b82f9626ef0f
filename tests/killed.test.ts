/** Real kills: the browser, the host, or both end at any moment while the user works, and start again. */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, expect, test } from 'vitest';
import type { Registry } from '../app/core/kit/registry.ts';
import { kill, killAll, type OwnBrowser, said, start, startBrowser } from './processes.ts';
import { storedParts } from './stored-parts.ts';

declare const qv: Registry;

const root = join(import.meta.dirname, '..');
const home = mkdtempSync(join(tmpdir(), 'quilvane-'));
/**
 * The home folder is the same at each start within a test, so what a killed program stored is
 * found by the next one.
 */
const env = { QUILVANE_HOME: home, PORT: '', QUILVANE_CONFIG: '{"onlineTileFallback":false}' };

afterEach(async () => {
  await killAll();
  // Deleted after the processes have ended, since a running browser would go on writing into its
  // profile. The next test begins without stored work.
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

async function openBrowser(address: string): Promise<OwnBrowser> {
  const opened = await startBrowser(join(home, 'profile'), address);
  await opened.page.waitForFunction(() => typeof qv === 'object' && qv.state?.lines.length > 1);
  return opened;
}

async function startHost(): Promise<{ host: ChildProcess; address: string }> {
  const host = start(process.execPath, [join(root, 'build', 'serve.js')], env);
  // The address is read from what the server says, so each new host hands out its own, and a
  // browser has to be opened with the latest.
  return { host, address: await said(host, /http:\S+/) };
}

/**
 * Also the limit of what may be lost: one second's worth. The timer below fires every 20 ms (1000
 * / 50).
 */
const EDITS_A_SECOND = 50;

/** The user never pauses: the line's name counts the changes. A slow machine makes fewer of them. */
const typeOn = (page: Page) =>
  page.evaluate((ms) => {
    let count = 0;
    setInterval(() => {
      qv.qvCurLine().name = `${++count}`;
    }, ms);
  }, 1000 / EDITS_A_SECOND);
/**
 * A name that is no number gives NaN, which is not below the limit, so lost work of that kind
 * fails as well.
 */
const lastEdit = async (page: Page) => Number(await page.evaluate(() => qv.qvCurLine().name));

test('a kill at any moment costs at most the last second', async () => {
  let { host, address } = await startHost();
  let work = await openBrowser(address);
  for (const victims of ['browser', 'both', 'host first']) {
    await typeOn(work.page);
    // One to two seconds at random, so the kill falls at a different moment of saving in each run.
    await new Promise((done) => setTimeout(done, 1000 + Math.random() * 1000));
    // Here the browser goes on for a while without its host, and the changes made meanwhile count
    // too.
    if (victims === 'host first') await kill(host);
    // Read before the browser ends, as nobody could ask it afterwards. With 80 made and 45 found
    // again, 35 are lost, which passes; 30 found would be 50 lost and fail.
    const made = await lastEdit(work.page);
    await Promise.all([kill(work.child), victims === 'both' && kill(host)]);
    // When just the browser was killed, the host goes on and its address stays valid.
    if (victims !== 'browser') ({ host, address } = await startHost());
    work = await openBrowser(address);
    // Local storage may have fallen back to an old copy, which is corrected a moment after the start.
    const lost = async () => made - (await lastEdit(work.page));
    await expect
      .poll(lost, { message: `lost edits, killed: ${victims}`, timeout: 10_000 })
      .toBeLessThan(EDITS_A_SECOND);
  }
}, 180_000);

test.each([
  ['has gone back', false],
  ['is gone', true],
])(
  'the city, the times and an unsaved junction are as the user left them when local storage %s',
  async (_how, isDropped) => {
    const { address } = await startHost();
    const first = await openBrowser(address);
    // Listens before the browser is told to close, or its end could be missed.
    const ended = once(first.child, 'exit');
    // Local storage is on disk when a browser ends by itself, and else minutes later.
    await (await first.browser.newBrowserCDPSession()).send('Browser.close');
    await ended;

    const { page, child } = await openBrowser(address);
    await page.evaluate(() => {
      qv.onCityChange('福州市');
      qv.state.spotLedger[0].plan!.yellow = 2;
      dispatchEvent(new KeyboardEvent('keyup'));
      qv.archiveNew();
      qv.archWizStep(3);
      qv.archWizLaneSet('N', 0, 'q', '333');
    });
    // The kill has to wait until both changes have reached the stored parts; otherwise the test
    // would measure how quickly they are saved.
    const stored = async () => [...(await storedParts(page)).values()].join();
    await expect.poll(stored).toMatch(/"yellow":2\b/);
    await expect.poll(stored).toContain('福州市');
    // Killed and not closed, so local storage on disk may still be as the first browser left it.
    // In the second case it is removed altogether, and the work has to come from elsewhere.
    await kill(child);
    if (isDropped) rmSync(join(home, 'profile', 'Default', 'Local Storage'), { recursive: true });

    const next = await openBrowser(address);
    const seen = () => next.page.evaluate(() => [qv.state.city, qv.state.spotLedger[0]?.plan?.yellow]);
    await expect.poll(seen).toEqual(['福州市', 2]);
    await next.page.evaluate(() => qv.archiveNew());
    await next.page.getByRole('button', { name: '继续填写' }).dispatchEvent('click');
    // Lane 0 of 'N' above is the first lane of the north approach here. Its flow was never saved
    // as a junction, so it must come from the stored draft.
    expect(await next.page.getByLabel('北进口第1车道流量').inputValue()).toBe('333');
  },
  90_000,
);
