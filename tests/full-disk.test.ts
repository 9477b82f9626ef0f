/** The browser's storage and the user folder on a disk that is full, as far as this system lets one be mounted. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import type { Registry } from '../app/core/kit/registry.ts';
import { kill, killAll, said, start, startBrowser } from './processes.ts';

declare const qv: Registry;

const root = join(import.meta.dirname, '..');
const disk = mkdtempSync(join(tmpdir(), 'quilvane-disk-'));

function mount(): boolean {
  try {
    execFileSync('mount', ['-t', 'tmpfs', '-o', 'size=300m', 'none', disk], { stdio: 'ignore' });
    return true;
  } catch {
    return false;
  }
}
const isMounted = mount();

afterAll(async () => {
  await killAll();
  if (isMounted) execFileSync('umount', ['--lazy', disk]);
  rmdirSync(disk);
});

test.skipIf(!isMounted)(
  'a full disk is told until there is room again, and then nothing is lost',
  {
    timeout: 180_000,
  },
  async () => {
    const env = {
      QUILVANE_HOME: join(disk, 'home'),
      PORT: '',
      QUILVANE_CONFIG: '{"onlineTileFallback":false}',
    };
    const address = await said(start(process.execPath, [join(root, 'build', 'serve.js')], env), /http:\S+/);
    const open = async () => {
      const opened = await startBrowser(join(disk, 'profile'), address);
      await opened.page.waitForFunction(() => typeof qv === 'object' && qv.state?.lines.length > 1);
      return opened;
    };
    const { page, child } = await open();
    const rename = (name: string) =>
      page.evaluate((name) => {
        qv.qvCurLine().name = name;
      }, name);
    await rename('有空间');
    await page.waitForTimeout(2000);

    const filler = join(disk, 'filler');
    const { bavail, bsize } = statfsSync(disk);
    expect(() => writeFileSync(filler, Buffer.alloc(bavail * bsize + bsize))).toThrow('ENOSPC');
    await rename('磁盘已满');
    const notice = page.locator('#storageNotice');
    await notice.getByText('无法保存').waitFor();
    await page.waitForTimeout(5000);
    expect(await notice.isVisible()).toBe(true);

    rmSync(filler);
    await notice.waitFor({ state: 'hidden' });
    await kill(child);
    const again = await open();
    await expect.poll(() => again.page.evaluate(() => qv.qvCurLine().name)).toBe('磁盘已满');
  },
);
