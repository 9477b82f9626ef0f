/** The browser's storage and the user folder on a disk that is full, as far as this system lets one be mounted. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readdirSync, rmdirSync, rmSync, statfsSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, test } from 'vitest';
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

afterEach(killAll);
afterAll(() => {
  if (isMounted) execFileSync('umount', ['--lazy', disk]);
  rmdirSync(disk);
});

describe.skipIf(!isMounted)('on a disk that gets full', { timeout: 180_000 }, () => {
  let address = '';
  const open = async () => {
    const opened = await startBrowser(join(disk, 'profile'), address);
    const { page } = opened;
    await page.waitForFunction(() => typeof qv === 'object' && qv.state?.lines.length > 1);
    const rename = (name: string) =>
      page.evaluate((name) => {
        qv.qvCurLine().name = name;
      }, name);
    return { ...opened, rename, notice: page.locator('#storageNotice') };
  };
  const expectNextStart = async (name: string) => {
    const { page } = await open();
    await expect.poll(() => page.evaluate(() => qv.qvCurLine().name)).toBe(name);
  };
  const filler = join(disk, 'filler');
  const fill = () => {
    const { bavail, bsize } = statfsSync(disk);
    expect(() => writeFileSync(filler, Buffer.alloc(bavail * bsize + bsize))).toThrow('ENOSPC');
  };

  beforeEach(async () => {
    for (const entry of readdirSync(disk)) rmSync(join(disk, entry), { recursive: true });
    const env = {
      QUILVANE_HOME: join(disk, 'home'),
      PORT: '',
      QUILVANE_CONFIG: '{"onlineTileFallback":false}',
    };
    address = await said(start(process.execPath, [join(root, 'build', 'serve.js')], env), /http:\S+/);
  });

  test('that is told until there is room again, and then nothing is lost', async () => {
    const { page, child, rename, notice } = await open();
    await rename('有空间');
    await page.waitForTimeout(2000);
    fill();
    await rename('磁盘已满');
    await notice.getByText('无法保存').waitFor();
    await page.waitForTimeout(5000);
    expect(await notice.isVisible()).toBe(true);
    rmSync(filler);
    await notice.waitFor({ state: 'hidden' });
    await kill(child);
    await expectNextStart('磁盘已满');
  });

  test('a program that ends then keeps what was stored before, and what comes later', async () => {
    const first = await open();
    await first.rename('有空间');
    await first.page.waitForTimeout(2000);
    fill();
    await first.rename('磁盘已满');
    await first.notice.getByText('无法保存').waitFor();
    await kill(first.child);
    rmSync(filler);

    const second = await open();
    await expect.poll(() => second.page.evaluate(() => qv.qvCurLine().name)).toBe('有空间');
    await second.rename('又有空间');
    await second.page.waitForTimeout(2000);
    await kill(second.child);
    await expectNextStart('又有空间');
  });
});
