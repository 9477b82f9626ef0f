/*
 * Moves a pointer over the page to check that a title, or a text cut off by its box, shows in the
 * page's own bubble. The first test visits a button and a label in an SVG drawing: while the
 * pointer rests on one of them, its title is out of the document, and it has to be back
 * afterwards. The second test uses a name too long for a list row and for an input.
 */
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

test('a title shows in the look of the page, and is back when the pointer leaves', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail('line-yanggao');
  });
  const bubble = page.locator('.tooltip');
  const title = '返回干线地图，本次计算保留';
  const button = page.getByRole('button', { name: '← 返回地图' });
  await button.hover();
  await expect.poll(() => bubble.textContent()).toBe(title);
  // A title attribute left in place would let the browser show its native tooltip beside the
  // bubble, so it has to be gone during the hover.
  expect([await bubble.isVisible(), await button.getAttribute('title')]).toEqual([true, null]);
  const [above, below] = [(await bubble.boundingBox())!, (await button.boundingBox())!];
  // The bubble may stand over or under the button, but mustn't cover it.
  expect(above.y + above.height < below.y || above.y > below.y + below.height).toBe(true);

  // In a drawing that is drawn anew meanwhile.
  const titles = page.locator('#cfgDiagram title');
  const before = await titles.count();
  const label = page.locator('#cfgDiagram text').filter({ hasText: '中山路' }).last();
  await label.scrollIntoViewIfNeeded();
  const at = (await label.boundingBox())!;
  await page.mouse.move(at.x + at.width / 2, at.y + at.height / 2);
  await expect.poll(() => bubble.textContent()).toContain('杨高中路与中山路');
  expect(await titles.count()).toBe(before - 1);
  await page.evaluate(() => qv.renderSolution(false));
  // A redraw could bring all titles back. One fewer than before means that the label under the
  // resting pointer has lost its title again.
  expect([await titles.count(), await bubble.isVisible()]).toEqual([before - 1, true]);
  await page.mouse.move(2, 2);
  await expect.poll(() => bubble.isVisible()).toBe(false);
  expect([await titles.count(), await button.getAttribute('title')]).toEqual([before, title]);
});

test('a name that is cut off shows as a whole, in lists and fields', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  const name = await page.evaluate(() => {
    const [line] = qv.state.lines;
    qv.qvJunctionRename(line.intersections[0], '杨高中路与很长很长很长的中山东一路交叉口');
    qv.switchTab('solution');
    qv.qvOpenQuilvaneRun();
    return line.intersections[0].name;
  });
  const bubble = page.locator('.tooltip');
  await page.locator('#qvrList li span').first().hover();
  await expect.poll(() => bubble.textContent()).toContain(name);

  await page.evaluate(() => {
    qv.qvCloseModal('qvRunModal');
    qv.switchTab('monitor');
  });
  const question = page.locator('#monitorAiInput');
  await question.fill(name.repeat(3));
  await question.hover();
  await expect.poll(() => bubble.textContent()).toBe(name.repeat(3));
});
