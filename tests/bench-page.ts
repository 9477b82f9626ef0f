/** The page in a real browser for benchmarks: one server, and a fresh browser for each workspace. */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import { DEFAULT_CONFIG } from '../host/config.ts';
import { createDesktopServer } from '../host/server/index.ts';
import { findBrowser } from '../host/shell/find-browser.ts';
import { accounts, staySignedIn } from './sign-in.ts';

declare const qv: Registry;

export const FRAME_MS = 1000 / 60;

/** The work state of the demonstration city. */
export const demonstration = (): object =>
  JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage.quilvane_v2_data;

/**
 * Makes a whole city of the demonstration, from copies of its districts side by side: 60 arterials of 10 junctions with
 * their saved plans and 40 more in the history of each, and 3,000 archive entries.
 */
export const enlarge = (page: Page): Promise<void> =>
  page.evaluate(() => {
    type Place = { name: string; lat?: number | null; lng?: number | null };
    const move = <T extends Place>(place: T, district: number): T => {
      place.name += district;
      if (place.lat) place.lat += 0.022 * (Math.floor(district / 10) - 5);
      if (place.lng) place.lng += 0.034 * ((district % 10) - 5);
      return place;
    };
    const { lines, savedPlans, spotLedger } = qv.state;
    const many = <T extends { id: string }>(
      records: T[],
      count: number,
      edit: (copy: T, n: number) => void,
    ) =>
      Array.from({ length: count }, (_, n) => {
        const copy = structuredClone(records[n % records.length]);
        copy.id += `-${n}`;
        edit(copy, Math.floor(n / records.length));
        return copy;
      });
    const cities = many(lines, 60, (line, district) => {
      delete line.solution;
      line.name += district;
      const last = line.intersections.at(-1)!;
      for (let more = 1; line.intersections.length < 10; more++)
        line.intersections.push({
          ...structuredClone(last),
          ...{ name: `${last.name}东${more}`, distance: 300, lng: last.lng + 0.003 * more },
        });
      for (const it of line.intersections) move(it, district);
      const rows = line.intersections.map((it, i) => ({
        ...{ i, name: it.name, C: 100, offset: 12.5, offsetShown: 13, phases: it.phases },
        ...{ upWin: { start: 0, len: 30, segs: [[0, 30]] }, downWin: { start: 0, len: 30, segs: [[0, 30]] } },
      }));
      line.history = Array.from({ length: 40 }, (_, n) => ({
        ...{ id: `h${n}`, ts: n, at: '2026-03-05 07:09', tag: 'edit', note: '修改配时', C: 100, rows },
        ...{ coord: true, n: rows.length, band: { up: 0, dn: 0 }, kpi: null, lineName: line.name },
      }));
    });
    qv.state.spotLedger = many(spotLedger, 3000, (entry, district) => {
      move(entry, district);
      if (entry.plan) move(entry.plan, district);
      for (const key of ['line', 'lineName'] as const)
        if (entry.linePhases?.[key]) entry.linePhases[key] += district;
    });
    qv.state.savedPlans = cities.flatMap((line, n) => {
      const { id } = lines[n % lines.length];
      const district = Math.floor(n / lines.length);
      return savedPlans
        .filter(({ lineId }) => lineId === id)
        .map((saved) => {
          const { __k, ...plan } = structuredClone(saved);
          for (const it of plan.intersections) move(it, district);
          for (const row of plan.rows) row.name += district;
          const name = plan.name.replace(lines[n % lines.length].name, line.name);
          return { ...plan, id: plan.id + n, lineId: line.id, name };
        });
    });
    qv.state.lines = cities;
    for (const { id } of cities) {
      qv.state.currentLineId = id;
      qv.calculate();
    }
    qv.state.currentLineId = cities[0].id;
    qv.updateAll();
  });

interface TraceEvent {
  name: string;
  pid: number;
  tid: number;
  /** Processor time, µs: other programs on the machine don't count. */
  tdur?: number;
  args?: { name?: string };
}

/** The longest task of the page during `work`, in milliseconds of processor time. */
export async function longestTask(page: Page, work: () => Promise<unknown>): Promise<number> {
  const browser = page.context().browser()!;
  await browser.startTracing(page, { categories: ['toplevel', '__metadata'] });
  await work();
  const { traceEvents } = JSON.parse((await browser.stopTracing()).toString()) as {
    traceEvents: TraceEvent[];
  };
  const main = new Set(
    traceEvents.filter((e) => e.args?.name === 'CrRendererMain').map((e) => `${e.pid} ${e.tid}`),
  );
  return Math.max(
    0,
    ...traceEvents.filter((e) => main.has(`${e.pid} ${e.tid}`)).map((e) => (e.tdur ?? 0) / 1000),
  );
}

/** Reads how many milliseconds the page's thread has worked so far, whatever else the machine does. */
export async function workMeter(page: Page): Promise<() => Promise<number>> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Performance.enable', { timeDomain: 'threadTicks' });
  return async () => {
    const { metrics } = await devTools.send('Performance.getMetrics');
    return 1000 * metrics.find(({ name }) => name === 'TaskDuration')!.value;
  };
}

/** Waits until the page has little left to do: storing and sending much for the first time goes on for a while. */
export async function calm(page: Page): Promise<void> {
  const worked = await workMeter(page);
  for (let busy = Number.POSITIVE_INFINITY; busy > 150; ) {
    const before = await worked();
    await page.waitForTimeout(1000);
    busy = (await worked()) - before;
  }
}

/**
 * Gives `measure` a function that opens the page with a work state and an account, and clears up behind it. Each page
 * has a server of its own: through a common one, the pages of an account would take over each other's work. `beside`
 * opens a browser that has never been there on the same server.
 */
export async function benchPages(
  measure: (
    open: <T>(
      work: object,
      run: (page: Page, beside: () => Promise<Page>) => Promise<T>,
      rights?: Partial<UserAccount>,
    ) => Promise<T>,
  ) => Promise<void>,
): Promise<void> {
  execFileSync(process.execPath, ['scripts/build.mjs']);
  const config = { ...DEFAULT_CONFIG, onlineTileFallback: false };
  await measure(async (work, run, rights) => {
    const userDataDir = mkdtempSync(join(tmpdir(), 'quilvane-'));
    const server = await createDesktopServer({
      appDir: join('build', 'app'),
      userDataDir,
      getAmapKey: () => '',
      getConfig: () => config,
    });
    const browser = await chromium.launch({
      executablePath: findBrowser() ?? undefined,
      ignoreDefaultArgs: ['--hide-scrollbars'],
    });
    try {
      const text = JSON.stringify({ savedPlans: [], spotLedger: [], spotVer: '3.11', at: 0, ...work });
      const openPage = async (): Promise<Page> => {
        const context = await browser.newContext({ viewport: { width: 1440, height: 900 } });
        context.on('page', (page) => staySignedIn(page));
        const page = await context.newPage();
        await page.addInitScript(
          ([stored, platform]) => {
            localStorage.setItem('quilvane_v2_data', stored);
            localStorage.setItem('quilvane_v2_platform', platform);
          },
          [text, JSON.stringify(accounts(rights))],
        );
        // The example archive would take the place of a workspace without junctions.
        await page.route('**/data/initial_state.json*', (route) => route.fulfill({ json: {} }));
        await page.goto(`http://127.0.0.1:${server.port}`);
        return page;
      };
      return await run(await openPage(), openPage);
    } finally {
      await browser.close();
      await server.close();
      rmSync(userDataDir, { recursive: true, force: true });
    }
  });
}
