/** The page in a real browser for benchmarks: one server, and a fresh browser for each workspace. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { DEFAULT_CONFIG } from '../host/config.ts';
import { createDesktopServer } from '../host/server/index.ts';
import { findBrowser } from '../host/shell/find-browser.ts';

export const FRAME_MS = 1000 / 60;

/** Gives `measure` a function that opens the page with a work state, and clears up behind it. */
export async function benchPages(
  measure: (open: <T>(work: object, run: (page: Page) => Promise<T>) => Promise<T>) => Promise<void>,
): Promise<void> {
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
    await measure(async (work, run) => {
      const browser = await chromium.launch({
        executablePath: findBrowser() ?? undefined,
        ignoreDefaultArgs: ['--hide-scrollbars'],
      });
      try {
        const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
        const page = await context.newPage();
        const text = JSON.stringify({ savedPlans: [], spotLedger: [], spotVer: '3.11', at: 0, ...work });
        await page.addInitScript((stored) => localStorage.setItem('quilvane_v2_data', stored), text);
        // The example archive would take the place of a workspace without junctions.
        await page.route('**/data/initial_state.json*', (route) => route.fulfill({ json: {} }));
        await page.goto(`http://127.0.0.1:${server.port}`);
        return await run(page);
      } finally {
        await browser.close();
      }
    });
  } finally {
    await server.close();
    rmSync(userDataDir, { recursive: true, force: true });
  }
}
