/** The seed archive: when it is installed, and the way there and back by hand. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, type OpenOptions, test, WORK_STATE } from './support.ts';

const WORK = 'quilvane_v2_data';
/**
 * The name in the test's own workspace. It differs from the seed's 示范大道, so one look at the
 * arterials tells which data the page holds.
 */
const NAME = (WORK_STATE.lines[0] as { name: string }).name;

declare const qv: Registry;
/**
 * An evaluation fails when the page is loaded anew beneath it. The placeholder lets a poll go on
 * until the new page answers.
 */
const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => qv.state.lines.map((line) => line.name)).catch(() => ['(reloading)']);

/** Answers the seed request with an archive of one arterial. */
const seeded = (options: OpenOptions = {}): OpenOptions => ({
  ...options,
  // Replaces a before that the options may hold; a test that needs both has to call this one from
  // its own.
  before: (page) =>
    page.route('**/data/initial_state.json*', (route) =>
      route.fulfill({
        json: {
          version: 4,
          storage: {
            [WORK]: { ...WORK_STATE, lines: [{ ...WORK_STATE.lines[0], name: '示范大道' }] },
            'qv-theme': 'dark',
            'qv-layer-vis': { lamps: true },
          },
        },
      }),
    ),
});

test('a new workspace gets the seed, once, and keeps the preferences that it has', async ({ open }) => {
  const { page } = await open(seeded({ work: null }));
  await expect.poll(() => lineNames(page)).toEqual(['示范大道']);
  const stored = () =>
    page.evaluate(() => ['qv-seed-ver', 'qv-theme', 'qv-layer-vis'].map((key) => localStorage.getItem(key)));
  // The seed's version is noted. Its dark theme gives way to the light one that was there, while
  // the layer setting, which the workspace lacked, comes from the seed.
  expect(await stored()).toEqual(['4', 'light', '{"lamps":true}']);

  await page.evaluate(() => {
    qv.state.lines[0].name = '我的大道';
    qv.qvPersist();
  });
  // The route still offers the seed, and waiting for the network to fall quiet gives a second
  // installation time to show itself.
  await page.reload({ waitUntil: 'networkidle' });
  expect(await lineNames(page)).toEqual(['我的大道']);
});

test('a page that may yet be loaded anew with the seed answers nobody who drives it', async ({ open }) => {
  const isReady = (page: Page) => page.evaluate(() => 'ready' in document.documentElement.dataset);
  const early: boolean[] = [];
  const { page } = await open({
    work: null,
    before: async (page) => {
      await seeded().before?.(page);
      // Playwright asks the route registered last first, so this handler holds the request back
      // until the welcome text is there, notes whether the page calls itself ready, and then falls
      // back to the seeded answer.
      await page.route('**/data/initial_state.json*', async (route) => {
        await page.waitForFunction(() => document.body?.textContent?.includes('欢迎使用Quilvane'));
        early.push(await isReady(page));
        await route.fallback();
      });
    },
  });
  await expect.poll(() => isReady(page).catch(() => false)).toBe(true);
  expect(await lineNames(page)).toEqual(['示范大道']);
  // The seed is requested twice, and on neither occasion may the page have declared itself ready.
  expect(early).toEqual([false, false]);
});

test('the shipped archive is the demonstration city that the texts announce', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  const counts = () =>
    page
      .evaluate(() => {
        const { lines, spotLedger, savedPlans } = qv.state;
        // Junctions are counted by name, so one that stands on several arterials counts once, in
        // line with its single archive entry.
        const names = new Set(lines.flatMap((line) => line.intersections.map((it) => it.name)));
        return [lines.length, names.size, spotLedger.length, savedPlans.length];
      })
      .catch(() => []);
  await expect.poll(counts, { timeout: 15_000 }).toEqual([6, 30, 30, 35]);
});

test("a restore keeps the user's data for the undo, which can be repeated, and is nobody else's", async ({
  open,
}) => {
  const { page } = await open(seeded());
  const signedIn = () => expect.poll(() => page.evaluate(() => qv.qvCurrentUser()?.username)).toBe('测试员');
  await signedIn();
  expect(await page.evaluate(() => qv.qvSeedHasBackup())).toBe(false);
  // The wait begins before the restore, or a quick load could be missed. The restore's promise is
  // dropped with void, because the reload would break an evaluation that waited for it.
  const reloaded = page.waitForEvent('load');
  await page.evaluate(() => void qv.qvSeedRestore());
  await reloaded;
  await expect.poll(() => lineNames(page)).toEqual(['示范大道']);
  for (let n = 0; n < 2; n++) {
    const undone = page.waitForEvent('load');
    await page.evaluate(() => setTimeout(() => qv.qvSeedUndo()));
    await undone;
    await expect.poll(() => lineNames(page)).toEqual([NAME]);
  }
  // The page has just begun anew, and its accounts come a moment later.
  const signIn = () =>
    page.evaluate(() => {
      const { users } = qv.state.__platform!;
      // Returning false makes the poll ask again until the accounts are there. The check for u_2
      // keeps a repeated attempt from adding the colleague twice.
      if (!users.length) return false;
      if (!users.some(({ id }) => id === 'u_2'))
        users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', salt: '' }, 'red-wave'));
      return qv.qvLogin('李岚', 'red-wave');
    });
  await expect.poll(signIn).toBe(true);
  const seen = await page.evaluate(() => {
    const others = qv.qvSeedHasBackup();
    qv.qvLogin('测试员', 'green-wave');
    return [others, qv.qvSeedHasBackup()];
  });
  // The colleague sees no backup, and its owner still has it after signing in again.
  expect(seen).toEqual([false, true]);
});

test('each undo goes back by one restore', async ({ open }) => {
  const { page } = await open(seeded());
  const step = async (operation: 'qvSeedRestore' | 'qvSeedUndo', name: string) => {
    const reloaded = page.waitForEvent('load');
    await page.evaluate((op) => {
      // The timer lets the evaluation return before the reload destroys its context.
      setTimeout(() => {
        qv[op]();
        // While the archive is on its way, the user may press the button again.
        if (op === 'qvSeedRestore') qv[op]();
      });
    }, operation);
    await reloaded;
    await expect.poll(() => lineNames(page), { timeout: 10_000 }).toEqual([name]);
  };
  await step('qvSeedRestore', '示范大道');
  await page.evaluate(() => {
    qv.state.lines[0].name = '改过的大道';
    qv.qvPersist();
  });
  // The next restore must back up the changed name, so the test waits until that has reached the
  // storage.
  await expect
    .poll(() => page.evaluate((key) => localStorage.getItem(key), WORK), { timeout: 10_000 })
    .toContain('改过的大道');
  await step('qvSeedRestore', '示范大道');
  // Two restores have left two backups, the changed name on top of the original one. The doubled
  // calls in step must not have added more, or an undo would bring 示范大道 too early.
  await step('qvSeedUndo', '改过的大道');
  await step('qvSeedUndo', NAME);
  // What an undo replaces comes back in its turn.
  await step('qvSeedUndo', '示范大道');
}, 90_000);

test('a restore that can keep no backup replaces nothing', async ({ open }) => {
  const { page } = await open(seeded());
  const outcome = await page.evaluate(
    async ([key, name]) => {
      const { setItem } = Storage.prototype;
      // Only the backup's key fails, as if the storage were full. Other writes go through, so a
      // restore that went on regardless would really replace the data and be noticed.
      Storage.prototype.setItem = function (entry: string, value: string) {
        if (entry === 'qv-seed-backup') throw new DOMException('full', 'QuotaExceededError');
        setItem.call(this, entry, value);
      };
      const message = await qv.qvSeedRestore().catch((error: Error) => error.message);
      return [message, localStorage.getItem(key)?.includes(name), sessionStorage.getItem('qv-seed-skip')];
    },
    [WORK, NAME],
  );
  // The user is told, his arterial is still stored, and no skip mark remains in the session.
  expect(outcome).toEqual([expect.stringContaining('无法备份'), true, null]);
});
