/*
 * Checks in a browser that long lists keep few rows in the document and still behave as if all
 * were there. The first two tests fill the ledger with 1200 junctions and look at scrolling,
 * selection, keys and a list that is hidden while its content changes. The last one has 60
 * arterials and checks that a selection made elsewhere scrolls the list once, after which the
 * user's own scroll position holds.
 */
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

test('a long tree draws its rows as they come into sight, and is walked by keys', async ({ open }) => {
  const spotLedger = Array.from({ length: 1200 }, (_, i) => ({
    id: `e${i}`,
    name: `路口 ${i}`,
    city: '上海市',
  }));
  const { page } = await open({ size: [1100, 680], work: { spotLedger } });
  await page.evaluate(() => {
    document.querySelector('#spotTree')?.remove();
    // A tree fixed over the left edge, 240 px wide and as high as the window, gives the points
    // probed below a known place, with nothing in front of the rows.
    document.body.insertAdjacentHTML(
      'afterbegin',
      '<div id="spotTree" style="position:fixed;inset:0 auto 0 0;width:240px;overflow:auto;z-index:9999"></div>',
    );
    qv.renderSpotTree();
  });
  const tree = page.locator('#spotTree');
  expect(await tree.locator('.at-row').count()).toBeLessThan(200);
  await tree.evaluate((el) => el.scrollTo(0, el.scrollHeight));
  await tree.getByText('路口 1199').click();
  expect(await tree.locator('.at-row.on').textContent()).toBe('路口 1199');
  // Fewer than 200 rows are drawn, yet the scroll range has to fit all 1200: at 20000 px that is
  // about 17 px a row.
  expect(await tree.evaluate((el) => el.scrollTop)).toBeGreaterThan(20_000);
  // The keys go on from the clicked row: one up from 1199 is 1198, and Enter selects it.
  await page.keyboard.press('ArrowUp');
  await page.keyboard.press('Enter');
  expect(await tree.locator('.at-row.on').textContent()).toBe('路口 1198');

  // Rows in sight stay when another one is selected.
  await tree.evaluate((el) => el.scrollTo(0, 12_000));
  const inSight = () =>
    tree.evaluate((el) => document.elementFromPoint(99, el.clientHeight / 2)?.textContent ?? '');
  await expect.poll(inSight).toContain('路口');
  const seen = await inSight();
  await page.evaluate(() => qv.renderSpotTree());
  expect(await inSight()).toBe(seen);

  await tree.evaluate((el) => el.scrollTo(0, 0));
  await tree.locator('.at-root').focus();
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('ArrowLeft');
  // From the root, ArrowDown goes to the city and ArrowLeft folds it, which leaves two rows, each
  // with its count of 1200 behind the name.
  expect(await tree.locator('.at-row').allTextContents()).toEqual(['主控中心1200', '上海市1200']);
  await page.keyboard.press('ArrowRight');
  await expect.poll(() => tree.locator('.at-row').count()).toBeGreaterThan(30);
});

test('a long list that nobody sees draws no rows', async ({ open }) => {
  const spotLedger = Array.from({ length: 1200 }, (_, i) => ({
    id: `e${i}`,
    name: `路口 ${i}`,
    city: '上海市',
  }));
  const { page } = await open({ work: { spotLedger } });
  const rows = page.locator('#spotTree .at-row');
  await page.evaluate(() => qv.switchTab('archive'));
  await page.evaluate(() => qv.openSpotFromLedger('e7'));
  expect(await rows.count()).toBe(0);
  await page.evaluate(() => qv.spotHomeBack());
  await expect.poll(() => rows.count()).toBeGreaterThan(40);
  await page.evaluate(() => qv.openSpotFromLedger('e8'));
  // Gives rows that are drawn late the time to appear; without the wait the count could pass too
  // early.
  await page.waitForTimeout(500);
  expect(await rows.count()).toBeLessThan(200);
  // They still come with the list.
  await page.evaluate(() => qv.spotHomeBack());
  await page.locator('#spotTree').evaluate((tree) => tree.scrollTo(0, tree.scrollHeight));
  await page.locator('#spotTree').getByText('路口 1199').waitFor();
});

test('what is selected elsewhere comes into sight in a long list, and then leaves the list to the user', async ({
  open,
}) => {
  const lines = Array.from({ length: 60 }, (_, i) => ({
    ...WORK_STATE.lines[0],
    id: `l${i}`,
    name: `干线${i}`,
  }));
  const { page } = await open({ work: { lines, currentLineId: 'l0' } });
  await page.evaluate(() => qv.switchTab('config'));
  const selected = page.locator('#lineList .at-row.on');
  const isInSight = () =>
    selected.evaluate((row) => {
      const { x, y } = row.getBoundingClientRect();
      // The row's box alone doesn't tell whether the list clips it. The point 60 px right and 12
      // px down from its corner has to hit the row itself.
      return row.contains(document.elementFromPoint(x + 60, y + 12));
    });
  await page.getByRole('button', { name: '+ 新建干线' }).click();
  await expect.poll(isInSight).toBe(true);
  await page.evaluate(() => qv.qvGotoConfigOptimize('l30'));
  await expect.poll(() => selected.getAttribute('title')).toBe('干线30');
  await expect.poll(isInSight).toBe(true);

  await page.locator('#lineList').evaluate((list) => list.scrollTo(0, 0));
  await page.evaluate(() => qv.updateAll());
  // A scroll that follows the update late would bring the row back within this time and fail the
  // next line.
  await page.waitForTimeout(200);
  expect(await isInSight()).toBe(false);

  await page.evaluate(() => qv.qvOpenQuilvaneRun());
  expect(await page.locator('.rp-lines').evaluate((list) => list.scrollTop)).toBeGreaterThan(500);
});
