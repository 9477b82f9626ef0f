/** The dialogs of an entry's periods: each drawing edits the period that it shows, for as long as it is shown. */

import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

test('a drawing edits its own period, by mouse and by keyboard, until its dialog closes', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  // `qv.state` may still be undefined at the first polls, hence the optional chaining; undefined
  // isn't greater than 1, so the poll goes on. Two entries are needed because the second one is
  // opened at the end of the test.
  await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
  const flows = () => page.evaluate(() => structuredClone(qv.state.spotLedger[0].periodFlow));
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveOpenTiming(qv.state.spotLedger[0].id);
  });
  // Flows are stored under the name of their period, so these two names serve as keys for the
  // comparisons below.
  const [first, second] = await page.evaluate(() => qv.state.spotLedger[0].periods!.map(({ name }) => name));
  const dialog = page.locator('#archiveTimingModal');
  const view = page.getByRole('dialog', { name: `查看时段 · ${second}` });
  const before = (await flows()) as NonNullable<ArchiveEntry['periodFlow']>;

  // Lanes can't be edited where a period is only looked at; its flows can.
  await dialog.getByRole('button', { name: '查看' }).nth(1).click();
  await view.locator('.sp-lane-ic').first().click();
  expect(await page.locator('.point-popup:visible').count()).toBe(0);
  const total = view.locator('.flow-edit[data-ref="E"][data-mv="*"]');
  // Enter opens the figure for typing. The first round ends with Escape and must leave the stored
  // flows untouched; the second ends with Enter and must write them.
  await total.press('Enter');
  await page.keyboard.type('900');
  await page.keyboard.press('Escape');
  expect(await flows()).toEqual(before);
  await total.press('Enter');
  await page.keyboard.type('900');
  await page.keyboard.press('Enter');
  await expect.poll(() => total.textContent()).toBe('900');
  const after = (await flows()) as typeof before;
  // The total that was typed is spread over left, through and right. A movement without a key
  // counts as 0, and the sum must be exactly 900, so rounding may not lose or add a vehicle.
  const east = ['E.L', 'E.T', 'E.R'].map((key) => Number(after[second][key] ?? 0));
  expect(east.reduce((sum, flow) => sum + flow)).toBe(900);
  expect(after[first]).toEqual(before[first]);

  // From there into the editor; Escape closes the popup, then the dialog, and the design has its clicks back.
  await view.getByRole('button', { name: '编辑该时段' }).click();
  await dialog.locator('#aeDiag .sp-lane-ic').first().click();
  const popup = page.locator('#archLanePop');
  await expect.poll(() => popup.isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  // One press of Escape may close one layer: the popup goes and the dialog around it stays.
  expect([await popup.isVisible(), await dialog.isVisible()]).toEqual([false, true]);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '不保存关闭' }).click();
  // The 900 had been accepted in the view and stood in the stored flows. Closing without saving
  // has to take back that too, not just what was done in the editor.
  expect([await dialog.isVisible(), await flows()]).toEqual([false, before]);
  // Another entry's design is opened now. A click on one of its lanes has to bring up the popup of
  // that design, which fails if the closed dialog still handled the clicks on lanes.
  await page.evaluate(() => qv.openSpotFromLedger(qv.state.spotLedger[1].id));
  await page.locator('#spotDiagram .sp-lane-ic').first().click();
  expect(await page.locator('#spotLanePop').isVisible()).toBe(true);

  // A design that is open for a period stays with it when that is renamed.
  const opened = await page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    // The design is opened for the first period before the dialog is. The rename must then reach
    // two places: the period that the open design remembers, and the key under which the flows are
    // stored.
    qv.openSpotFromLedger(entry.id, entry.periods![0]);
    qv.archiveOpenTiming(entry.id);
    qv.archPeriodSet(0, 'name', '早间');
    return [qv.state.spot!.__period, Object.keys(entry.periodFlow!).includes('早间')];
  });
  expect(opened).toEqual(['早间', true]);
  // Cancelling has to undo the rename in both the entry and the open design; otherwise the design
  // would point to a period that no longer exists under that name.
  const back = await page.evaluate(() => {
    qv.archTimingCancel();
    return [qv.state.spot!.__period, qv.state.spotLedger[0].periods![0].name];
  });
  expect(back).toEqual([first, first]);
  expect(await page.locator('#spotCalcTip').textContent()).toContain(first);
}, 60_000);

test('what is typed for the periods is there after a crash, and gone after 取消', async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  // Runs once at the start and again after the reload, when the entries have to be waited for
  // anew.
  const begin = async () => {
    await expect.poll(() => page.evaluate(() => qv.state?.spotLedger.length)).toBeGreaterThan(1);
    await page.evaluate(() => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(qv.state.spotLedger[0].id);
    });
  };
  // A snapshot of what 取消 must bring back. It includes the arms and the median, which belong to
  // the plan of the entry and not to one period.
  const day = () =>
    page.evaluate(() => {
      const { periods, periodFlow, plan } = qv.state.spotLedger[0];
      return structuredClone({ periods, periodFlow, arms: plan!.arms, median: plan!.median });
    });
  await begin();
  const dialog = page.locator('#archiveTimingModal');
  const times = dialog.locator('.pt-card').first().locator('input.start, input.end');
  const type = async (i: number, text: string) => {
    await times.nth(i).fill(text);
    await times.nth(i).press('Enter');
    return times.nth(i).inputValue();
  };
  // 630 is read as 06:30, and the full-width colon in 09：15 counts as a colon. 9.30 isn't
  // accepted: the field falls back to the 09:15 that it held.
  expect([await type(0, '630'), await type(1, '09：15'), await type(1, '9.30')]).toEqual([
    '06:30',
    '09:15',
    '09:15',
  ]);
  // The work is stored within half a second.
  await page.waitForTimeout(1000);
  // Nothing has pressed a save button up to here, so the 06:30 that shows after the reload can
  // come just from the automatic storing.
  await page.reload();
  await begin();
  expect(await times.first().inputValue()).toBe('06:30');
  // Taken after the dialog has been opened again. Cancelling returns to this opening, not to the
  // state before the first one.
  const before = await day();

  const asked: string[] = [];
  page.on('dialog', (question) => {
    asked.push(question.message());
    // The message is pushed before the length is tested, so the first question is dismissed and
    // those after it are accepted. With a listener in place Playwright no longer answers by
    // itself, and an unanswered question would block the page.
    void (asked.length > 1 ? question.accept() : question.dismiss());
  });
  const cards = dialog.locator('.pt-card');
  const count = await cards.count();
  // Dismissed, the question leaves the number of cards alone; asked again and accepted, it takes
  // one away.
  await cards.nth(1).getByRole('button', { name: '删' }).click();
  expect(await cards.count()).toBe(count);
  await cards.nth(1).getByRole('button', { name: '删' }).click();
  expect(await cards.count()).toBe(count - 1);
  expect(asked[0]).toContain('流量');

  await cards.first().getByRole('button', { name: '编辑' }).click();
  await dialog.locator('#aeDiag .sp-lane-ic').first().click();
  const popup = page.locator('#archLanePop');
  await popup.getByLabel('中央分隔带').check();
  await popup.getByLabel('饱和流率').fill('1700');
  await popup.getByLabel('饱和流率').press('Enter');
  await page.keyboard.press('Escape');
  // A movement without traffic can get some again.
  const total = dialog.locator('.flow-edit[data-ref="E"][data-mv="*"]');
  // At 0 the movements have no shares left by which a new total could be scaled, and 640 must be
  // reached all the same.
  for (const flow of ['0', '640']) {
    await total.press('Enter');
    await page.keyboard.type(flow);
    await page.keyboard.press('Enter');
    await expect.poll(() => total.textContent()).toBe(flow);
  }
  expect((await day()).median).toBe(true);
  // Written past the dialog while that is open, as other code might do. Cancelling may restore
  // what the dialog edits but not put an old copy in place of the whole entry, or the 12.5 would
  // be gone.
  await page.evaluate(() => {
    qv.state.spotLedger[0].delay = 12.5;
  });
  await dialog.getByRole('button', { name: '取消' }).click();
  expect(await dialog.isVisible()).toBe(false);
  expect(await day()).toEqual(before);
  expect(await page.evaluate(() => qv.state.spotLedger[0].delay)).toBe(12.5);
}, 60_000);

test('a peak judges its junction whether its flows or its hours are typed first', async ({ open }) => {
  const plan = spotDefault();
  // The plan and the flows of 全天 agree on 222, so the whole-day period starts out with the traffic
  // of the design.
  plan.arms.N.lanes[0].q = 222;
  const day = { name: '全天', start: '00:00', end: '23:59', days: 'all' };
  const entry = { plan, periods: [day], periodFlow: { 全天: { 'N.L': 222 } }, city: '上海市' };
  const names = ['流量在先', '时间在先'];
  // Both entries are alike except for id and name, so a difference in the result can come just
  // from the order of typing.
  const { page } = await open({ work: { spotLedger: names.map((name) => ({ ...entry, id: name, name })) } });
  const dialog = page.locator('#archiveTimingModal');
  const card = dialog.locator('.pt-card').last();
  const typeFlow = async () => {
    await card.getByRole('button', { name: '编辑' }).click();
    await dialog.locator('#aeFlow .flow-edit[data-ref="E"][data-mv="*"]').press('Enter');
    await page.keyboard.type('1500');
    await page.keyboard.press('Enter');
    await dialog.getByRole('button', { name: '← 返回全部时段' }).click();
  };
  const typeHours = async () => {
    await card.getByLabel('起').fill('07:00');
    await card.getByLabel('止').fill('09:00');
    // Tab leaves the last field, so that its value is taken over before the next action.
    await page.keyboard.press('Tab');
  };
  for (const name of names) {
    await page.evaluate((id) => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(id);
    }, name);
    await dialog.getByRole('button', { name: '＋ 添加时段' }).click();
    // The same two actions run in opposite order for the two entries. The new period is found as
    // the last card in either case.
    for (const type of name === '流量在先' ? [typeFlow, typeHours] : [typeHours, typeFlow]) await type();
    await dialog.getByRole('button', { name: '保存档案配时' }).click();
  }
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
  });
  const list = page.locator('#evalLedgerList');
  // The list must name the flow of the new period as its basis, although 全天 covers those hours too
  // and has flows of its own.
  for (const name of names)
    await expect.poll(() => list.locator(`li:has-text("${name}")`).innerText()).toContain('新时段流量');
});
