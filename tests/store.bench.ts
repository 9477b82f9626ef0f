/**
 * What storing costs the user, with the demonstration city and with a whole one: 60 arterials of 10 junctions, 40 plans
 * in the history of each, 3,000 archive entries. Printed are the page's longest tasks after a change, in milliseconds
 * of processor time and as a share of a frame, and how long the start takes.
 */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { benchPages, demonstration, enlarge, FRAME_MS, longestTask } from './bench-page.ts';

declare const qv: Registry;

const RUNS = 3;

/** How much is in the database, in millions of bytes, once it holds so many archive entries. */
const storedOf = (page: Page, entries: number): Promise<number> =>
  page.evaluate(async (entries) => {
    const answer = <T>(request: IDBRequest<T>) =>
      new Promise<T>((done) => {
        request.onsuccess = () => done(request.result);
      });
    const db = await answer(indexedDB.open('quilvane'));
    for (;;) {
      const rows: { key: string; bytes: Uint8Array }[] = await answer(
        db.transaction('parts').objectStore('parts').getAll(),
      );
      const order = rows.find(({ key }) => key === 'order');
      const ids = order && JSON.parse(new TextDecoder().decode(order.bytes)).spotLedger;
      if (ids?.length === entries) {
        db.close();
        return rows.reduce((sum, { bytes }) => sum + bytes.length, 0) / 1e6;
      }
      await new Promise((done) => setTimeout(done, 200));
    }
  }, entries);

const ACTS = ['nothing', 'a phase time', 'an archive entry', 'all archive entries'] as const;
type Act = (typeof ACTS)[number];

/** The longest task of the page in the time after `act`, in milliseconds of processor time. */
const afterAct = (page: Page, act: Act): Promise<number> =>
  longestTask(page, async () => {
    await page.evaluate((act) => {
      const { spotLedger } = qv.state;
      const saved = (entry: (typeof spotLedger)[0]) => ({ ...entry, savedAt: `${performance.now()}` });
      if (act === 'a phase time') qv.qvCurLine().intersections[0].phases[0].time++;
      if (act === 'an archive entry') spotLedger[1] = saved(spotLedger[1]);
      if (act === 'all archive entries') qv.state.spotLedger = spotLedger.map(saved);
    }, act);
    await page.waitForTimeout(3000);
  });

/** From the request for the page to its first picture, and to all lines. */
async function startTimes(page: Page): Promise<number[]> {
  const lines = await page.evaluate(() => qv.state.lines.length);
  const next = await page.context().newPage();
  await next.goto(page.url());
  const times = await next.evaluate(
    (lines) =>
      new Promise<number[]>((done) => {
        const look = () => {
          const [paint] = performance.getEntriesByType('paint');
          if (paint && qv.state?.lines.length === lines) done([paint.startTime, performance.now()]);
          else requestAnimationFrame(look);
        };
        look();
      }),
    lines,
  );
  await next.close();
  return times;
}

await benchPages(async (open) => {
  await open(demonstration(), async (page) => {
    const table: Record<string, Record<string, string>> = {};
    for (const city of ['demonstration', 'whole city']) {
      if (city === 'whole city') await enlarge(page);
      const entries = await page.evaluate(() => qv.state.spotLedger.length);
      const size = await storedOf(page, entries);
      await page.waitForTimeout(3000);
      const row: Record<string, string> = { size: `${size.toFixed(1)} MB` };
      for (const act of ACTS) {
        const times: number[] = [];
        for (let n = 0; n < RUNS; n++) times.push(await afterAct(page, act));
        const time = times.sort((a, b) => a - b)[RUNS >> 1];
        row[act] = `${time.toFixed(1)} ms, ${Math.round((100 * time) / FRAME_MS)} %`;
      }
      const [picture, ready] = await startTimes(page);
      row['first picture, all lines'] = `${Math.round(picture)}, ${Math.round(ready)} ms`;
      table[city] = row;
    }
    console.table(table);
  });
});
