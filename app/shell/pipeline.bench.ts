/**
 * The page update after an edit, in a real browser: with the workspace of a district and with that of a city,
 * each on the two tabs that differ most. Printed in milliseconds and as a share of a display frame.
 */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../tests/bench-page.ts';

const RUNS = 25;

const workspace = (lines: number, junctions: number): object => ({
  lines: Array.from({ length: lines }, (_, l) => ({
    id: `L${l}`,
    name: `干线${l + 1}`,
    city: '上海市',
    prov: '上海市',
    upDir: '东',
    intersections: Array.from({ length: junctions }, (_, i) => ({
      name: `路口${l + 1}-${i + 1}`,
      nameAuto: false,
      distance: i && 400,
      roadWidth: 30,
      outSpeed: 40,
      inSpeed: 40,
      lat: 31.1 + l * 0.004,
      lng: 121.4 + i * 0.004,
    })),
  })),
  city: '上海市',
});

interface InPage {
  qv: {
    state: { lines: { intersections: { distance: number }[] }[] };
    switchTab(tab: string): void;
    updateAll(): void;
  };
}

/** The middle of the times that an edit with its update and the new layout take. */
const measure = (page: Page, tab: string): Promise<number> =>
  page.evaluate(
    async ([tab, runs]) => {
      const { qv } = globalThis as unknown as InPage;
      qv.switchTab(tab);
      await new Promise((done) => setTimeout(done, 1000));
      const times: number[] = [];
      for (let n = 0; n < runs; n++) {
        const start = performance.now();
        qv.state.lines[0].intersections[1].distance = 400 + n;
        qv.updateAll();
        document.body.getBoundingClientRect();
        times.push(performance.now() - start);
        await new Promise((done) => setTimeout(done, 20));
      }
      return times.sort((a, b) => a - b)[runs >> 1];
    },
    [tab, RUNS] as const,
  );

await benchPages(async (open) => {
  const rows: Record<string, Record<string, string>> = {};
  for (const tab of ['monitor', 'config']) {
    const times: number[] = [];
    for (const lines of [6, 60]) times.push(await open(workspace(lines, 10), (page) => measure(page, tab)));
    rows[tab] = {
      '6 lines, 60 junctions': `${times[0].toFixed(1)} ms`,
      '60 lines, 600 junctions': `${times[1].toFixed(1)} ms`,
      growth: `× ${(times[1] / times[0]).toFixed(1)}`,
      'of a frame': `${Math.round((100 * times[1]) / FRAME_MS)} %`,
    };
  }
  console.table(rows);
});
