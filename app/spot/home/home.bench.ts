/** The home view of the single-intersection tab in a real browser, with a city's junctions and with a province's. */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../../tests/bench-page.ts';
import { spotDefault } from '../../core/junction/design.ts';
import type { Registry } from '../../core/kit/registry.ts';

/**
 * Types only: the value is a global of the page, so it can be used just inside functions that the
 * page evaluates.
 */
declare const qv: Registry;

const RUNS = 15;

/**
 * Each line brings ten junctions, so 9 lines and 130 entries make 90 + 130 = 220. Names and places
 * all differ, which keeps junctions from being merged as duplicates.
 */
const workspace = (lines: number, entries: number): object => ({
  lines: Array.from({ length: lines }, (_, l) => ({
    id: `L${l}`,
    name: `干线${l + 1}`,
    city: '上海市',
    upDir: '东',
    intersections: Array.from({ length: 10 }, (_, i) => ({
      ...{ name: `路口${l + 1}-${i + 1}`, nameAuto: false, distance: i && 400 },
      ...{ roadWidth: 30, outSpeed: 40, inSpeed: 40, lat: 31.1 + l * 0.001, lng: 121.4 + i * 0.004 },
    })),
  })),
  spotLedger: Array.from({ length: entries }, (_, e) => ({
    ...{ id: `E${e}`, name: `档案路口${e + 1}`, city: '上海市', lat: 31.2, lng: 121.5 + e * 1e-4 },
    plan: { ...spotDefault(), lat: 31.2, lng: 121.5 + e * 1e-4 },
  })),
  city: '上海市',
});

/**
 * Gives the median, which a few slow runs hardly move: of 15 sorted times, 15 >> 1 picks index 7.
 * The count is passed in because the evaluated function can't see this module's constants.
 */
async function middle(page: Page): Promise<number> {
  return page.evaluate(async (runs) => {
    qv.switchTab('spot');
    // Lets the drawing that the tab switch sets off settle before the timing starts.
    await new Promise((done) => setTimeout(done, 500));
    const times: number[] = [];
    for (let n = 0; n < runs; n++) {
      const start = performance.now();
      qv.renderSpotHome();
      // Reading a box forces the pending layout, so that its cost falls within the measured time.
      document.body.getBoundingClientRect();
      times.push(performance.now() - start);
      await new Promise((done) => setTimeout(done, 20));
    }
    return times.sort((a, b) => a - b)[runs >> 1];
  }, RUNS);
}

await benchPages(async (open) => {
  const share = (ms: number) => ({
    ms: ms.toFixed(1),
    'of a frame': `${Math.round((100 * ms) / FRAME_MS)} %`,
  });
  console.table({
    '220 junctions': share(await open(workspace(9, 130), middle)),
    '4,000 junctions': share(await open(workspace(200, 2000), middle)),
  });
});
