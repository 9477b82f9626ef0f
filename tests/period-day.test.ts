/** A day's work on the periods of one junction: what is set for one stays with it, by every way and after a restart. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

const NAME = '芳华红旗路口';
const OTHER = '春晓红旗路口';

/** The other periods with their flows and plans, and what the arterials hold of the junction. */
const untouched = (page: Page): Promise<unknown> =>
  page.evaluate((name) => {
    const { periods, periodFlow, schemes } = qv.spotLedgerFind(name)!;
    const { 早高峰: _, ...flows } = periodFlow!;
    const own = ({ name }: { name?: string }) => name !== '早高峰';
    const lines = qv.state.lines.map((line) => line.intersections.find((it) => it.name === name)?.phases);
    return structuredClone([periods!.filter(own), flows, schemes!.filter(own), lines]);
  }, NAME);

async function optimise(page: Page, name: string, period: string): Promise<void> {
  await page.evaluate((name) => {
    qv.switchTab('archive');
    qv.archiveGoOptimize(qv.spotLedgerFind(name)!.id);
  }, name);
  await page.getByRole('dialog', { name: '选择优化时段' }).getByRole('button', { name: period }).click();
}

/** What the design page shows of the morning's settings. */
const shown = (page: Page): Promise<string> =>
  page.evaluate(() => {
    const value = (id: string) => (document.getElementById(id) as HTMLInputElement).value;
    const [{ q }] = qv.spotEnsure().arms.N.lanes;
    return `黄 ${value('spotYellow')} 周期 ${value('spotManualC')} 左转 ${q}`;
  });

test('the morning peak keeps what it was given, and the rest of the day is as it was', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
  page.on('dialog', (dialog) => void dialog.accept());
  const before = await untouched(page);

  // Set in the dialog 档案配时.
  const timing = async () => {
    await page.evaluate((name) => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(qv.spotLedgerFind(name)!.id);
    }, NAME);
    await page.locator('.pt-card').first().getByRole('button', { name: '编辑' }).click();
    return page.locator('#archiveTimingModal');
  };
  let dialog = await timing();
  await dialog.getByLabel('黄灯(s)').fill('5');
  await page.keyboard.press('Tab');
  await dialog.getByLabel('周期算法').selectOption('manual');
  await dialog.getByLabel('周期 C(s)').fill('90');
  await page.keyboard.press('Tab');
  await dialog.getByRole('button', { name: '保存档案配时' }).click();
  expect(await untouched(page)).toEqual(before);

  // Gone on with on the design page.
  await optimise(page, NAME, '早高峰');
  expect(await shown(page)).toMatch(/^黄 5 周期 90/);
  await page.locator('#spotYellow').fill('4');
  await page.keyboard.press('Tab');
  await page.evaluate(() => {
    qv.spotEnsure().arms.N.lanes[0].q = 111;
    qv.spotShow();
  });
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  const given = '黄 4 周期 90 左转 111';
  expect(await shown(page)).toBe(given);
  expect(await untouched(page)).toEqual(before);

  // Another junction, and back, from the list of plans too.
  await optimise(page, OTHER, '夜间');
  expect(await shown(page)).not.toBe(given);
  await optimise(page, NAME, '夜间');
  expect(await shown(page)).toMatch(/^黄 3 周期 {2}左转/);
  await page.locator('.scheme-open').filter({ hasText: '早高峰' }).click();
  expect(await shown(page)).toBe(given);
  await page.getByRole('button', { name: '保存该时段' }).click();

  // 取消 takes back what was tried.
  dialog = await timing();
  await dialog.getByLabel('黄灯(s)').fill('9');
  await page.keyboard.press('Tab');
  await dialog.getByRole('button', { name: '取消' }).click();

  await page.waitForTimeout(800);
  await page.reload();
  await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
  await optimise(page, NAME, '早高峰');
  expect(await shown(page)).toBe(given);
  expect(await untouched(page)).toEqual(before);
}, 120_000);
