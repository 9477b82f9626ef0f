/**
 * How smoothly the monitor map of a large city moves, beside the same map without arterials: the share of frames that
 * came within 20 ms, and the work of the page's thread a frame.
 */
import type { Page } from 'playwright-core';
import { benchPages, workMeter } from '../../tests/bench-page.ts';
import type { Registry } from '../core/kit/registry.ts';

declare const qv: Registry;

const FRAMES = 160;

/** Arterials of 17 junctions, side by side. */
const city = (lines: number): object => ({
  lines: Array.from({ length: lines }, (_, l) => ({
    ...{ id: `L${l}`, name: `干线${l + 1}`, city: '上海市', upDir: '东' },
    intersections: Array.from({ length: 17 }, (_, i) => ({
      ...{ name: `路口${l + 1}-${i + 1}`, nameAuto: false, distance: i && 400, roadWidth: 30 },
      ...{ outSpeed: 40, inSpeed: 40 },
      lat: 31.13 + Math.floor(l / 3) * 0.01,
      lng: 121.3 + (l % 3) * 0.08 + i * 0.0042,
    })),
  })),
  city: '上海市',
});

/** Pans the map frame by frame and zooms now and then. */
async function move(page: Page, zoom: number): Promise<{ 'within 20 ms': string; 'work a frame': string }> {
  await page.evaluate((level) => {
    qv.monitorMap!.setView([31.23, 121.42], level, { animate: false });
  }, zoom);
  await page.waitForTimeout(3000);
  const worked = await workMeter(page);
  const before = await worked();
  const times = await page.evaluate(
    ([frames, level]) =>
      new Promise<number[]>((done) => {
        const map = qv.monitorMap!;
        const took: number[] = [];
        let last = performance.now();
        const step = (now: number): void => {
          took.push(now - last);
          last = now;
          if (took.length === frames) {
            done(took);
            return;
          }
          if (took.length % 40 === 0) map.setZoom(level + ((took.length / 40) % 2), { animate: false });
          else map.panBy([took.length % 80 < 40 ? 12 : -12, 4], { animate: false });
          requestAnimationFrame(step);
        };
        requestAnimationFrame(step);
      }),
    [FRAMES, zoom] as const,
  );
  const smooth = times.filter((ms) => ms <= 20).length / times.length;
  return {
    'within 20 ms': `${(100 * smooth).toFixed(0)} %`,
    'work a frame': `${(((await worked()) - before) / FRAMES).toFixed(1)} ms`,
  };
}

await benchPages(async (open) => {
  const rows: Record<string, object> = {};
  for (const zoom of [12, 15]) {
    rows[`zoom ${zoom}, empty`] = await open(city(0), (page) => move(page, zoom));
    rows[`zoom ${zoom}, 60 arterials`] = await open(city(60), (page) => move(page, zoom));
  }
  console.table(rows);
});
