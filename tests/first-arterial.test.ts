/** The first task of a new user: an arterial from the empty map to a plan whose green waves are there on the street. */
import type { Registry } from '../app/core/kit/registry.ts';
import { drivenBand } from './drive.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

test('an arterial laid with the wizard ends in the green wave that it claims', async ({ open }) => {
  const { page } = await open({ work: { lines: [], currentLineId: null }, map: true });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const tile = (name: string) => page.locator('#qvWizBody .figures div', { hasText: name }).locator('b');
  await page.locator('.tab-btn[data-tab="config"]').click();
  await button('+ 新建干线').dblclick();
  const begun = () => page.evaluate(() => qv.state.lines.filter((line) => !line.intersections.length).length);
  expect(await begun()).toBe(1);

  // Four junctions from west to east, on the part of the map that the open wizard leaves free.
  const map = (await page.locator('#mapContainer').boundingBox())!;
  for (const x of [0.12, 0.33, 0.58, 0.81]) {
    await page.mouse.dblclick(map.x + map.width * x, map.y + map.height * 0.75);
    await page.locator('#qvAddPtName').press('Enter');
    // The wizard covers none of those that are there.
    await expect
      .poll(() =>
        page.evaluate(() => {
          const wizard = document.getElementById('qvWiz')!.getBoundingClientRect();
          return [...document.querySelectorAll('#mapContainer .leaflet-marker-icon')].some((marker) => {
            const { left, right, top, bottom } = marker.getBoundingClientRect();
            const [x, y] = [(left + right) / 2, (top + bottom) / 2];
            return x > wizard.left && x < wizard.right && y > wizard.top && y < wizard.bottom;
          });
        }),
      )
      .toBe(false);
  }
  await expect.poll(() => tile('已添加路口').innerText()).toBe('4');
  // Checking them leaves the map in sight, and the wizard at hand.
  await button('在地图上核对').click();
  expect(await page.locator('#mapContainer').isVisible()).toBe(true);
  await page.locator('#qvWizHd').getByText('配置向导').click();
  await button('下一步').click();
  expect(await page.locator('#qvWizBody select').inputValue()).toBe('东');
  await button('下一步').click();
  await button('下一步').click();
  const shown = await Promise.all(['上行带宽', '下行带宽', '周期'].map((name) => tile(name).innerText()));
  expect(Math.min(...shown.map(Number.parseFloat))).toBeGreaterThan(10);
  // Its junctions run 100 s. Nobody waits longer for a wider band without having asked for it.
  expect(shown[2]).toBe('100 s');
  await button('完成配置').click();
  expect(await page.locator('.tab-btn.active').getAttribute('data-tab')).toBe('solution');
  expect(await page.locator('#solLegendFocus').isVisible()).toBe(true);

  await page.reload();
  const { plan, line } = await page.evaluate(() => ({
    plan: qv.state.savedPlans[0],
    line: qv.qvCurLine().id,
  }));
  expect(plan.lineId).toBe(line);
  const claimed = [plan.outBand.bandwidth, plan.inBand.bandwidth];
  expect([...claimed, plan.cycleTime].map((n) => `${Math.round(n)} s`)).toEqual(shown);
  // Offsets are issued in whole seconds, which may cost a second of the band.
  (['up', 'down'] as const).forEach((dir, i) => {
    expect(Math.abs(drivenBand(plan, dir) - claimed[i])).toBeLessThan(1.3);
  });
});
