/** Lamps, cars and the head-car test, as the clock moves them. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { LeafletMap } from '../app/shell/maps.ts';
import { expect, test } from './support.ts';

declare const qv: Registry & { spotHomeMap: LeafletMap | null };

const lamp = (page: Page) => page.locator('#spotHomeMap .qv-sig-icon').first();
const places = (page: Page) => page.evaluate(() => qv.state.lines[0].intersections.map((it) => it.lng));

test('a lamp on the map follows the clock with its popup, and moves only after a click and a question', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('spot'));
  const title = () => lamp(page).getAttribute('title');
  const before = await title();
  await expect.poll(title).not.toBe(before);

  await lamp(page).click();
  expect(await page.locator('#toastMsg').textContent()).toContain('已进入移动模式');
  // Its tooltip has the lamp's title while the pointer rests on it.
  await page.mouse.move(5, 5);
  // Something else changes in the meantime.
  await page.evaluate(() => qv.spotHomeInitMap());
  // Popup and lamp change in one turn: whenever they are looked at, they tell the same.
  const told = await page.evaluate(async () => {
    const seen: boolean[] = [];
    for (let n = 0; n < 50; n++) {
      const popup = document.querySelector('#qvSpotPopStatus .lv-now')?.textContent ?? '';
      const icon = document.querySelector<HTMLElement>('#spotHomeMap .qv-sig-movable .qv-sig-icon')?.title;
      const [, phase, word, seconds] = /：(\S+) (\S+) 剩余 (\d+)s/.exec(popup) ?? [];
      if (icon && phase) seen.push(icon.endsWith(`· ${phase} ${word} ${seconds}s`));
      await new Promise((next) => setTimeout(next, 50));
    }
    return [seen.length > 0, seen.every((same) => same)];
  });
  expect(told).toEqual([true, true]);

  const from = await places(page);
  const box = (await page.locator('#spotHomeMap .qv-sig-movable').boundingBox())!;
  const [x, y] = [box.x + 20, box.y + 55];
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.move(x + 30, y + 20, { steps: 4 });
  await page.mouse.up();
  await page.getByRole('button', { name: '取消并还原' }).click();
  // Letting it go was no click: the lamp stays where it is until the next one.
  expect(await page.locator('#spotHomeMap .qv-sig-movable').count()).toBe(0);
  expect(await places(page)).toEqual(from);

  // The map stays where the user has put it, whatever changes, until he comes back to the tab.
  const centre = () => page.evaluate(() => String(qv.spotHomeMap!.getCenter()));
  const fitted = await centre();
  await page.evaluate(() => void qv.spotHomeMap!.panBy([90, 40], { animate: false }));
  const moved = await centre();
  await page.evaluate(() => {
    qv.state.lines[0].intersections[0].lng += 0.0001;
    qv.updateAll();
  });
  expect(await centre()).toBe(moved);
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.switchTab('spot');
  });
  await expect.poll(centre).not.toBe(moved);
  expect((await centre()).slice(0, 12)).toBe(fitted.slice(0, 12));
});

test('cars drive the green wave on the map, and the head-car test shows where they stop', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('config'));
  expect(await page.locator('#mapContainer .qv-car-ic').count()).toBe(2);
  const clock = () => page.locator('#qvCarHudClock').textContent();
  const before = await clock();
  await expect.poll(clock, { timeout: 3000 }).not.toBe(before);
  await page.getByRole('button', { name: '暂停 / 继续' }).click();
  const still = await clock();
  await page.waitForTimeout(1500);
  expect([await clock(), await page.locator('#qvCarHudHead').textContent()]).toEqual([still, '⏸ 已暂停']);

  expect(await page.evaluate(() => qv.qvHeadcarTest())).toBe(true);
  await page.getByRole('button', { name: '8×' }).click();
  await page.locator('#qvHcResult').waitFor();
  expect(await page.locator('#qvHcResult').textContent()).toMatch(/↑上行：行程 \d+s.*↓下行：行程 \d+s/);
  expect((await page.evaluate(() => qv.qvHcParallelCheck()))?.pass).toBe(true);
});

test('of two approaches to the south, only the one whose phase it is shows green', async ({ open }) => {
  const { page } = await open();
  const lit = await page.evaluate(() => {
    const carms = [0, 150, 210].map((ang) => ({
      ...{ name: '', ang, crossLen: 20 },
      lanes: [
        { t: 'left' as const, q: 200 },
        { t: 'straight' as const, q: 200 },
      ],
    }));
    const result = qv.spotSolveOf({ ...qv.spotDefault(), type: 'custom', carms });
    document.body.insertAdjacentHTML('beforeend', '<svg id="fork" viewBox="0 0 560 560"></svg>');
    qv.renderSpotDiagram(result, 'fork');
    const { phases } = qv.qvLiveCtx({ phases: result.phases })!;
    return phases.map((phase) => {
      qv.qvLivePaintDiagram('fork', { seg: 'green', remain: 5, phase });
      const green = document.createElement('i').style;
      green.color = qv.qvDiagPal().liveG;
      const lanes = [...document.querySelectorAll<SVGElement>('#fork .sp-lane-ic')];
      const isLit = (lane: SVGElement) => lane.querySelector('path')!.style.stroke === green.color;
      return lanes.flatMap((lane) => (isLit(lane) ? lane.dataset.arm : [])).join();
    });
  });
  expect(lit).toEqual(['c0,c0', 'c1,c1', 'c2,c2']);
});
