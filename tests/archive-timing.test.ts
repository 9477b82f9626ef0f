/** The dialogs of an entry's periods: each drawing edits the period that it shows, for as long as it is shown. */

import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

test('a drawing edits its own period, by mouse and by keyboard, until its dialog closes', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
  const flows = () => page.evaluate(() => structuredClone(qv.state.spotLedger[0].periodFlow));
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveOpenTiming(qv.state.spotLedger[0].id);
  });
  const [first, second] = await page.evaluate(() => qv.state.spotLedger[0].periods!.map(({ name }) => name));
  const dialog = page.locator('#archiveTimingModal');
  const view = page.getByRole('dialog', { name: `查看时段 · ${second}` });
  const before = (await flows()) as NonNullable<ArchiveEntry['periodFlow']>;

  // Lanes can't be edited where a period is only looked at; its flows can.
  await dialog.getByRole('button', { name: '查看' }).nth(1).click();
  await view.locator('.sp-lane-ic').first().click();
  expect(await page.locator('.point-popup:visible').count()).toBe(0);
  const total = view.locator('.flow-edit[data-ref="E"][data-mv="*"]');
  await total.press('Enter');
  await page.keyboard.type('900');
  await page.keyboard.press('Escape');
  expect(await flows()).toEqual(before);
  await total.press('Enter');
  await page.keyboard.type('900');
  await page.keyboard.press('Enter');
  await expect.poll(() => total.textContent()).toBe('900');
  const after = (await flows()) as typeof before;
  const east = ['E.L', 'E.T', 'E.R'].map((key) => Number(after[second][key] ?? 0));
  expect(east.reduce((sum, flow) => sum + flow)).toBe(900);
  expect(after[first]).toEqual(before[first]);

  // From there into the editor; Escape closes the popup, then the dialog, and the design has its clicks back.
  await view.getByRole('button', { name: '编辑该时段' }).click();
  await dialog.locator('#aeDiag .sp-lane-ic').first().click();
  const popup = page.locator('#archLanePop');
  await expect.poll(() => popup.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  expect([await popup.isVisible(), await dialog.isVisible()]).toEqual([false, true]);
  await page.keyboard.press('Escape');
  expect(await dialog.isVisible()).toBe(false);
  await page.evaluate(() => qv.openSpotFromLedger(qv.state.spotLedger[1].id));
  await page.locator('#spotDiagram .sp-lane-ic').first().click();
  expect(await page.locator('#spotLanePop').isVisible()).toBe(true);

  // A design that is open for a period stays with it when that is renamed.
  const opened = await page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    qv.openSpotFromLedger(entry.id, entry.periods![0]);
    qv.archiveOpenTiming(entry.id);
    qv.archPeriodSet(0, 'name', '早间');
    return [qv.state.spot!.__period, Object.keys(entry.periodFlow!).includes('早间')];
  });
  expect(opened).toEqual(['早间', true]);
}, 60_000);
