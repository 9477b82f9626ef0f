import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

const question = (page: Page) => page.locator('#qvAskSaveModal .qv-modal');
const answer = (page: Page, label: string) => question(page).getByRole('button', { name: label }).click();

test('closing the line editor without saving takes the changes back, and only those', async ({ open }) => {
  const { page } = await open();
  const [name, junctions] = await page.evaluate(() => {
    const before = qv.qvCurLine();
    return [before.name, before.intersections.length] as const;
  });
  const line = () =>
    page.evaluate(() => {
      const { name: now, intersections, history } = qv.qvCurLine();
      return [now, intersections.length, history, qv.qvLineDirty()];
    });
  await page.evaluate(() => {
    const current = qv.qvCurLine();
    qv.qvLineMarkSaved();
    current.history = ['快照'];
    current.name = '<i>改名</i>';
    current.intersections.pop();
    qv.qvGuardLineClose(
      current,
      () => document.body.append('saved'),
      () => document.body.append('closed'),
    );
  });
  expect(await line()).toEqual(['<i>改名</i>', junctions - 1, ['快照'], true]);
  expect(await question(page).textContent()).toContain(
    `干线「<i>改名</i>」（${junctions - 1} 个路口）的配置已修改但还没保存。`,
  );
  await answer(page, '不保存关闭');
  expect(await line()).toEqual([name, junctions, ['快照'], false]);
  expect(await page.locator('body').textContent()).toMatch(/closed$/);
});

test('an unsaved design holds back the switch of tabs and the end of the page', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    // The marks of two tabs are enough here.
    for (const button of document.querySelectorAll('.tab-btn')) button.remove();
    for (const tab of ['spot', 'archive']) {
      const button = document.createElement('button');
      button.className = 'tab-btn';
      button.dataset.tab = tab;
      document.body.append(button);
    }
    const design = Object.assign(qv.spotEnsure(), { name: '甲路口' });
    const saves = [undefined, { id: 'a', name: '甲路口' }];
    Object.assign(qv, {
      spotLedgerSave: () => {
        const saved = saves.shift();
        if (saved) qv.qvSpotMarkSaved();
        return saved;
      },
      design,
    });
    qv.qvSpotMarkSaved();
  });
  const change = (fields: object) =>
    page.evaluate((f) => Object.assign((qv as unknown as { design: object }).design, f), fields);
  const tab = () => page.locator('.tab-btn.active').getAttribute('data-tab');
  const leave = () => page.evaluate(() => qv.switchTab('archive'));

  await page.evaluate(() => qv.switchTab('spot'));
  await change({ ctrlMode: 'arterial' });
  expect(await leave()).toBe(true);

  await page.evaluate(() => qv.switchTab('spot'));
  await change({ satFlow: 1600 });
  expect([await leave(), await tab()]).toEqual([false, 'spot']);
  await question(page).locator('.qv-modal-x').click();
  expect(await tab()).toBe('spot');

  const asked = page.waitForEvent('dialog');
  await page.close({ runBeforeUnload: true });
  const dialog = await asked;
  expect(dialog.type()).toBe('beforeunload');
  await dialog.dismiss();

  for (const [label, ends] of [
    ['不保存离开', 'archive'],
    ['保存并离开', 'spot'],
    ['保存并离开', 'archive'],
  ]) {
    await page.evaluate(() => qv.switchTab('spot'));
    await leave();
    await answer(page, label);
    expect([label, await tab()]).toEqual([label, ends]);
  }
  expect(await page.evaluate(() => qv.anyDirty())).toBe(false);
});

test('no way to another junction gives up an unsaved design unasked', async ({ open }) => {
  const entries = ['甲路口', '乙路口'].map((name, i) => ({
    id: `e${i}`,
    name,
    city: '上海市',
    plan: spotDefault(),
  }));
  const { page } = await open({ work: { spotLedger: entries } });
  await page.evaluate(() => {
    qv.openSpotFromLedger('e0');
    qv.spotEnsure().satFlow = 1234;
  });
  const ways: Record<string, () => unknown> = {
    openSpotFromLedger: () => qv.openSpotFromLedger('e1'),
    spotLedgerLoad: () => qv.spotLedgerLoad('e1'),
    archiveGoOptimize: () => qv.archiveGoOptimize('e1'),
    openIntersectionSpot: () => qv.openIntersectionSpot('line-yanggao', 1),
    spotMapJunctionCalc: () => qv.spotMapJunctionCalc(0),
    juncOpenSpot: () => qv.juncOpenSpot('line', 'line-yanggao', 1),
    spotPickStart: () => qv.spotPickStart(),
  };
  for (const [name, way] of Object.entries(ways)) {
    await page.evaluate(way);
    await expect.poll(() => question(page).isVisible(), { message: name }).toBe(true);
    await answer(page, '取消');
    const design = await page.evaluate(() => [qv.spotEnsure().name, qv.spotEnsure().satFlow]);
    expect(design, name).toEqual(['甲路口', 1234]);
  }
});
