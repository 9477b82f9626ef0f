/** 单点评价 in a large city: how long its first opening holds the page, and what later ones cost. */
import type { Page } from 'playwright-core';
import { benchPages, calm, FRAME_MS, longestTask } from '../../tests/bench-page.ts';
import { spotDefault } from '../core/junction/design.ts';
import type { Registry } from '../core/kit/registry.ts';

/**
 * Types only: the callbacks given to page.evaluate run in the browser, where the page's own qv
 * answers.
 */
declare const qv: Registry;

const ENTRIES = 3000;
/**
 * A grid of 60 junctions to a row, 0.002 degrees apart: e = 60 starts the second row at latitude
 * 31.152.
 */
const places = Array.from({ length: ENTRIES }, (_, e) => ({
  name: `路口${e + 1}`,
  lat: 31.15 + 0.002 * Math.floor(e / 60),
  lng: 121.4 + 0.002 * (e % 60),
}));
const workspace = {
  spotLedger: places.map(({ name, lat, lng }, e) => {
    // Cloned because the next line writes into a nested lane, which must not be shared between
    // entries. The flows run from 100 to 299 and then repeat.
    const plan = { ...structuredClone(spotDefault()), name };
    plan.arms.N.lanes[0].q = 100 + (e % 200);
    return { id: `E${e}`, name, city: '上海市', lat, lng, C: 90, plan, tplSeeded: true };
  }),
  lines: Array.from({ length: ENTRIES / 10 }, (_, l) => ({
    id: `L${l}`,
    name: `干线${l + 1}`,
    city: '上海市',
    intersections: places.slice(10 * l, 10 * l + 10).map((it, i) => ({ ...it, distance: i ? 200 : 0 })),
  })),
  city: '上海市',
};

/** How long the page takes to open and to be filled; and its longest task on the way, which holds everything else. */
async function opening(page: Page): Promise<{ longest: number; filled: number }> {
  // Filled counts as reached when the text of the figures has stood still for 800 ms. That wait is
  // left out of the result: with a last change at 1200 ms the loop ends near 2000 and gives 1200.
  let filled = 0;
  const longest = await longestTask(page, async () => {
    filled = await page.evaluate(async () => {
      const start = performance.now();
      const shown = () => document.getElementById('evalSpotKpis')?.textContent ?? '';
      qv.evalSwitchSub('spot');
      let [last, since] = ['', performance.now()];
      while (performance.now() - since < 800) {
        await new Promise(requestAnimationFrame);
        // Compared after the frame and before the loop looks at the clock, so a change that comes
        // out of a task longer than 800 ms still restarts the wait.
        if (shown() !== last) [last, since] = [shown(), performance.now()];
      }
      return since - start;
    });
  });
  return { longest, filled };
}

await benchPages(async (open) => {
  const rows = await open(workspace, async (page) => {
    await page.evaluate(() => qv.switchTab('evaluation'));
    await calm(page);
    const first = await opening(page);
    // Leaves the pane, so that the second opening has to switch to it again.
    await page.evaluate(() => qv.evalSwitchSub('line'));
    await page.waitForTimeout(1000);
    return { first, again: await opening(page) };
  });
  console.table(
    Object.fromEntries(
      Object.entries(rows).map(([name, { longest, filled }]) => [
        name,
        {
          'longest task': `${longest.toFixed(0)} ms`,
          frames: (longest / FRAME_MS).toFixed(1),
          'all figures after': `${filled.toFixed(0)} ms`,
        },
      ]),
    ),
  );
});
