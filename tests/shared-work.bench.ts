/**
 * What the data service costs the user: 20 accounts with 3,000 archive entries each. Printed are the times from an edit
 * to its picture while the page sends and reads, and the same without a service, in milliseconds; and how much the page
 * reads at its first sign-in and at the next.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { NimbrelCloud } from '../app/cloud/client.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { benchPages, workMeter } from './bench-page.ts';

declare const qv: Registry;

const ACCOUNTS = 20;
const ENTRIES = 3000;
const EDITS = 20;
/**
 * Three rounds of 20 edits make 60 measured times with the service and 60 without.
 */
const ROUNDS = 3;
const PAUSE_MS = 700;

const seed = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8'));
const { lines, spotLedger } = seed.storage.quilvane_v2_data;

async function fill(endpoint: string): Promise<void> {
  const cloud = NimbrelCloud.createNimbrelCloud({ endpoint, publishableKey: '', oauthRelayBaseUrl: '' });
  for (let account = 0; account < ACCOUNTS; account++) {
    const owner = account ? `user${account}` : '测试员';
    const rows = Array.from({ length: ENTRIES }, (_, n) => {
      // Entries repeat once the seed's ledger is used up, so the number n is added to id and name
      // to tell them apart. Periods and schemes are dropped from each entry.
      const { periods: _periods, schemes: _schemes, ...entry } = spotLedger[n % spotLedger.length];
      const id = `SL${account}-${n}`;
      return {
        ...{ pk: `${owner}|point|${id}`, owner, owner_name: owner, kind: 'point' as const, obj_key: id },
        ...{ name: `${entry.name}${n}`, doc: { ...entry, id, name: `${entry.name}${n}` } },
        ...{ updated_at: new Date(1e12 + n).toISOString(), deleted: false },
      };
    });
    // Because rows with an existing key are overwritten, filling the same service again does not
    // double them.
    const { error } = await cloud.database.from('qv_data').upsert(rows, { onConflict: 'pk' });
    if (error) throw new Error(error.message);
  }
}

/** Waits until everything has been read, and tells how many bytes that were. */
const readAll = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    // Browsers keep only a limited number of resource entries by default, and requests beyond that
    // would be missing from the sum.
    performance.setResourceTimingBufferSize(1e5);
    await new Promise((done) => setTimeout(done, 1000));
    await qv.qvDataSync.pull();
    const requests = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    return requests
      .filter(({ name }) => name.includes('qv_data'))
      .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0);
  });

/** From each edit to its picture. */
const editTimes = (page: Page): Promise<number[]> =>
  page.evaluate(
    async ([edits, pause]) => {
      const times: number[] = [];
      for (let n = 0; n < edits; n++) {
        // The pauses vary between 350 and 1610 ms in a fixed, mixed order: 350, 1330, 910 and so
        // on. Edits thus meet the sending and reading at different moments, yet each run has the
        // same pauses.
        await new Promise((done) => setTimeout(done, pause * (0.5 + ((n * 7) % 10) / 5)));
        const begin = performance.now();
        const line = qv.qvCurLine();
        // The time goes down and up by one in turn, so after an even number of edits it is back
        // where it began.
        line.intersections[0].phases[0].time += n % 2 ? 1 : -1;
        qv.selectLine(line.id);
        // A frame callback runs before the picture is painted. The timeout set inside it comes
        // after, so the measured time includes the drawing.
        await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
        times.push(performance.now() - begin);
      }
      return times;
    },
    [EDITS, PAUSE_MS],
  );

await benchPages(async (open) => {
  const work = { lines, currentLineId: lines[0].id, spotLedger: [] };
  const measure = async (page: Page) => {
    // The rows go to the address the page was served from, so a page must be open first. The
    // reload below then makes it start with the full service.
    await fill(new URL(page.url()).origin);
    for (const start of ['first', 'next']) {
      await page.reload();
      const begin = Date.now();
      const read = await readAll(page);
      const seconds = ((Date.now() - begin) / 1000).toFixed(1);
      console.log(`${start} sign-in: ${seconds} s, ${(read / 1e6).toFixed(1)} MB read`);
    }
    const meter = await workMeter(page);
    const times: Record<string, number[]> = { with: [], without: [] };
    const work: Record<string, number> = { with: 0, without: 0 };
    const edit = async (service: string) => {
      const before = await meter();
      times[service].push(...(await editTimes(page)));
      work[service] += (await meter()) - before;
    };
    // In turns, so that both suffer alike from whatever else runs here.
    for (let round = 0; round < ROUNDS; round++) {
      await edit('with');
      await page.route('**/.cloud/**', (route) => route.abort());
      await edit('without');
      await page.unroute('**/.cloud/**');
    }
    // Of 60 sorted times, the middle is the one at index 30 and the slowest tenth begins at index
    // 54.
    const share = (list: number[], part: number) =>
      `${list.sort((a, b) => a - b)[Math.floor(list.length * part)].toFixed(0)} ms`;
    console.table(
      Object.fromEntries(
        Object.entries(times).map(([service, list]) => [
          `${service} the service`,
          {
            'edit, middle': share(list, 0.5),
            'edit, slowest tenth': share(list, 0.9),
            'processor time an edit': `${(work[service] / list.length).toFixed(0)} ms`,
          },
        ]),
      ),
    );
  };
  await open(work, measure, { role: 'user' });
});
