/** The browser's storage and the user folder on a disk that is full, as far as this system lets one be mounted. */
import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmdirSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { Registry } from '../app/core/kit/registry.ts';
import { kill, killAll, said, start, startBrowser } from './processes.ts';
import { storedParts } from './stored-parts.ts';

declare const qv: Registry;

const root = join(import.meta.dirname, '..');
const disk = mkdtempSync(join(tmpdir(), 'quilvane-disk-'));

/**
 * Mounting needs rights that a user rarely has. A refusal is no failure: the tests below are
 * skipped then.
 */
function mount(): boolean {
  try {
    // A file system in memory with 300 MB: large enough for a browser profile, and small enough to
    // be filled quickly.
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=300m', 'none', disk], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
/**
 * Done while the file is loaded, because skipIf needs the answer when the tests are collected,
 * before any hook runs.
 */
const isMounted = mount();

afterEach(killAll);
afterAll(() => {
  // Lazy unmounting works even if something still holds a file there. rmdirSync removes an empty
  // folder and nothing more, so it can't delete contents by mistake.
  if (isMounted) execFileSync('umount', ['--lazy', disk]);
  rmdirSync(disk);
});

describe.skipIf(!isMounted)('on a disk that gets full', { timeout: 180_000 }, () => {
  let address = '';
  const open = async () => {
    const opened = await startBrowser(join(disk, 'profile'), address);
    const { page } = opened;
    // The page has its registry before its data. Reading or renaming the current line makes sense
    // once the lines are there.
    await page.waitForFunction(() => typeof qv === 'object' && qv.state?.lines.length > 1);
    const rename = (name: string) =>
      page.evaluate((name) => {
        qv.qvCurLine().name = name;
      }, name);
    const isStored = async (name: string) =>
      [...(await storedParts(page)).values()].some((text) => text.includes(name));
    return {
      ...opened,
      rename,
      isStored,
      notice: page.locator('#storageNotice').getByText('无法保存'),
      async store(name: string) {
        await rename(name);
        // Returns after the name has been found in the stored parts, so a disk filled afterwards
        // can't take it back.
        await expect.poll(() => isStored(name)).toBe(true);
      },
    };
  };
  const expectNextStart = async (name: string) => {
    const { page } = await open();
    await expect.poll(() => page.evaluate(() => qv.qvCurLine().name)).toBe(name);
  };
  const filler = join(disk, 'filler');
  let filling: NodeJS.Timeout;
  /** What the browser frees meanwhile is taken too. */
  const fill = () => {
    const take = () => {
      try {
        // Each turn appends 16 MiB (1 << 24 bytes) until the system refuses. On an empty disk 18
        // blocks fit whole and the 19th in part, so no room is left over. An error other than
        // ENOSPC fails the test.
        for (;;) appendFileSync(filler, Buffer.alloc(1 << 24));
      } catch (error) {
        expect(error).toMatchObject({ code: 'ENOSPC' });
      }
    };
    take();
    filling = setInterval(take, 20);
  };
  const free = () => {
    // Without this the next turn, at most 20 ms later, would create the file again and fill the
    // disk anew.
    clearInterval(filling);
    rmSync(filler, { force: true });
  };
  // For a test that fails before it calls free: its timer would go on filling the disk of the next
  // one.
  afterEach(() => clearInterval(filling));

  beforeEach(async () => {
    // The entries are deleted one by one because the folder itself is the mount point and has to
    // stay.
    for (const entry of readdirSync(disk)) rmSync(join(disk, entry), { recursive: true });
    const env = {
      QUILVANE_HOME: join(disk, 'home'),
      PORT: '',
      QUILVANE_CONFIG: '{"onlineTileFallback":false}',
    };
    address = await said(start(process.execPath, [join(root, 'build', 'serve.js')], env), /http:\S+/);
  });

  test('that is told until there is room again, and then nothing is lost', async () => {
    const { child, rename, store, isStored, notice } = await open();
    await store('有空间');
    fill();
    await rename('磁盘已满');
    await notice.waitFor();
    // Looks for about five seconds. The notice may vanish in that time, but just when the change
    // has really been stored.
    for (let look = 0; look < 50; look++) {
      // A moment's room may have been enough.
      if (!(await notice.isVisible())) expect(await isStored('磁盘已满')).toBe(true);
      await new Promise((done) => setTimeout(done, 100));
    }
    free();
    await notice.waitFor({ state: 'hidden' });
    // Killed right after the notice has gone, so the program gets no chance to save at its end: a
    // hidden notice has to mean that the change is stored already.
    await kill(child);
    await expectNextStart('磁盘已满');
  });

  test('a program that ends then keeps what was stored before, and what comes later', async () => {
    const first = await open();
    await first.store('有空间');
    fill();
    await first.rename('磁盘已满');
    await first.notice.waitFor();
    // The order matters: with room again while the browser still runs, the second name could be
    // stored after all. As it is, the next start has to show the first one.
    await kill(first.child);
    free();

    const second = await open();
    await expect.poll(() => second.page.evaluate(() => qv.qvCurLine().name)).toBe('有空间');
    await second.store('又有空间');
    await kill(second.child);
    await expectNextStart('又有空间');
  });

  test('the data service makes its key at the next start, and never does without', async () => {
    const home = join(disk, 'service');
    mkdirSync(home);
    writeFileSync(join(home, 'config.json'), '{"servicePort":0}');
    const begin = () =>
      said(start(process.execPath, [join(root, 'build', 'cloud.js')], { QUILVANE_HOME: home }), /http:\S+/);
    // The folder and its settings were written before, so the failure can come from nothing but
    // what the service itself has to write.
    fill();
    await expect(begin()).rejects.toThrow('ENOSPC');
    free();
    const reply = await fetch(`${await begin()}/.cloud/database/qv_accounts`);
    // The service runs now, and it refuses a request that brings no proof of an account.
    expect(reply.status).toBe(401);
  });
});
