/**
 * The page update after an edit, in a real browser: with the workspace of a district and with that of a city,
 * each on the two tabs that differ most. Printed in milliseconds and as a share of a display frame.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { DEFAULT_CONFIG } from '../../host/config.ts';
import { createDesktopServer } from '../../host/server/index.ts';
import { findBrowser } from '../../host/shell/find-browser.ts';

/**
 * About 16.7 ms, so an update of 8.3 ms counts as half a frame.
 */
const FRAME_MS = 1000 / 60;
/**
 * An odd number leaves one middle value: 25 >> 1 is index 12, with twelve times on either side.
 */
const RUNS = 25;

/**
 * The first junction of a line has nothing before it, so `i && 400` gives it distance 0 and the
 * others 400.
 */
function workspace(lines: number, junctions: number): string {
  return JSON.stringify({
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
    savedPlans: [],
    spotLedger: [],
    city: '上海市',
    spotVer: '3.11',
    at: 0,
  });
}

interface InPage {
  qv: {
    state: { lines: { intersections: { distance: number }[] }[] };
    switchTab(tab: string): void;
    updateAll(): void;
  };
}

/** The middle of the times that an edit with its update and the new layout take. */
async function measure(url: string, work: string, tab: string): Promise<number> {
  // A browser of its own for each measurement keeps storage and warmed-up code from one workspace
  // out of the next.
  const browser = await chromium.launch({ executablePath: findBrowser() ?? undefined });
  try {
    const page = await browser.newPage({ viewport: { width: 1440, height: 900 } });
    // Must come before `goto`: the script runs in the new document ahead of the page's own
    // scripts, so the app finds the workspace when it starts.
    await page.addInitScript((text) => localStorage.setItem('quilvane_v2_data', text), work);
    await page.goto(url);
    // The function is sent to the page as text and can't see variables of this module, hence `tab`
    // and `RUNS` go in as arguments.
    return await page.evaluate(
      async ([tab, runs]) => {
        const { qv } = globalThis as unknown as InPage;
        qv.switchTab(tab);
        // Gives the work that the tab switch sets off time to finish before the clock starts.
        await new Promise((done) => setTimeout(done, 1000));
        const times: number[] = [];
        for (let n = 0; n < runs; n++) {
          const start = performance.now();
          // The distance differs from run to run, 400 to 424, so that an update has something new
          // to work out.
          qv.state.lines[0].intersections[1].distance = 400 + n;
          qv.updateAll();
          // Asking for a box makes the browser lay out the page at once. Without it the layout
          // would happen after the clock has stopped.
          document.body.getBoundingClientRect();
          times.push(performance.now() - start);
          // Lets the page paint and run waiting tasks between two timed runs.
          await new Promise((done) => setTimeout(done, 20));
        }
        // The comparison is needed because a plain `sort` orders numbers as text, with 10 before
        // 9.
        return times.sort((a, b) => a - b)[runs >> 1];
      },
      [tab, RUNS] as const,
    );
  } finally {
    await browser.close();
  }
}

// The server below serves `build/app`, so the build has to be finished first. Both paths are
// relative to the working directory.
execFileSync(process.execPath, ['scripts/build.mjs']);
const userDataDir = mkdtempSync(join(tmpdir(), 'quilvane-'));
const config = { ...DEFAULT_CONFIG, onlineTileFallback: false };
const server = await createDesktopServer({
  appDir: join('build', 'app'),
  userDataDir,
  getAmapKey: () => '',
  getConfig: () => config,
});
try {
  const rows: Record<string, Record<string, string>> = {};
  for (const tab of ['monitor', 'config']) {
    const times: number[] = [];
    for (const lines of [6, 60])
      times.push(await measure(`http://127.0.0.1:${server.port}`, workspace(lines, 10), tab));
    // With 4 ms and 20 ms the growth is × 5.0 and the larger workspace takes 120 % of a frame.
    rows[tab] = {
      '6 lines, 60 junctions': `${times[0].toFixed(1)} ms`,
      '60 lines, 600 junctions': `${times[1].toFixed(1)} ms`,
      growth: `× ${(times[1] / times[0]).toFixed(1)}`,
      'of a frame': `${Math.round((100 * times[1]) / FRAME_MS)} %`,
    };
  }
  console.table(rows);
} finally {
  // The server closes before the folder that it was given is deleted, also when a measurement
  // fails.
  await server.close();
  rmSync(userDataDir, { recursive: true, force: true });
}
