/** What 1,000 live lamps cost, as a share of one core: the page's task time over 20 s, with all of them in sight. */
import type { Page } from 'playwright-core';
import { benchPages, workMeter } from '../../../tests/bench-page.ts';
import type { Registry } from '../../core/kit/registry.ts';
import type { LeafletMap } from '../../shell/maps.ts';

declare const qv: Registry;

const SECONDS = 20;

/** Arterials of ten junctions each, spread over a city. */
const city = (lines: number): object => ({
  lines: Array.from({ length: lines }, (_, l) => ({
    id: `L${l}`,
    name: `干线${l + 1}`,
    city: '上海市',
    upDir: '东',
    intersections: Array.from({ length: 10 }, (_, i) => ({
      ...{ name: `路口${l + 1}-${i + 1}`, nameAuto: false, distance: i && 400, roadWidth: 30 },
      ...{ outSpeed: 40, inSpeed: 40 },
      lat: 31.1 + Math.floor(l / 4) * 0.008,
      lng: 121.3 + (l % 4) * 0.1 + i * 0.008,
    })),
  })),
  city: '上海市',
});

async function share(page: Page, zoom?: number): Promise<string> {
  // The callback runs inside the page and can't see this function's variables, so the zoom is
  // handed over as its argument.
  await page.evaluate((level) => {
    qv.switchTab('spot');
    if (level) (qv as unknown as { spotHomeMap: LeafletMap }).spotHomeMap.setZoom(level, { animate: false });
  }, zoom);
  // Opening the tab and zooming are work too; these five seconds keep them out of the first
  // reading.
  await page.waitForTimeout(5000);
  const worked = await workMeter(page);
  const before = await worked();
  await page.waitForTimeout(SECONDS * 1000);
  // Read as milliseconds, one percent of 20 s is 200 ms, which is 10 * SECONDS: 500 ms of work
  // gives 2.5 %.
  return `${(((await worked()) - before) / (10 * SECONDS)).toFixed(1)} %`;
}

// `city(0)` gives what the page costs by itself, the figure to hold the other two against;
// `city(100)` has 100 lines of ten junctions.
await benchPages(async (open) => {
  console.table({
    'no lamps': { 'of one core': await open(city(0), (page) => share(page)) },
    '1,000 lamps, all in sight': { 'of one core': await open(city(100), (page) => share(page)) },
    '1,000 lamps, zoomed in on some': { 'of one core': await open(city(100), (page) => share(page, 15)) },
  });
});
