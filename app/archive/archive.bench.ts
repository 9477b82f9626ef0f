/** The archive of a large city: its list, one entry in full, and its way out to a spreadsheet and back. */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../tests/bench-page.ts';
import { spotDefault } from '../core/junction/design.ts';
import type { Registry } from '../core/kit/registry.ts';

/**
 * A type only, without a value in this process: `qv` is a global of the browser page, where the
 * function given to `page.evaluate` runs.
 */
declare const qv: Registry;

const RUNS = 15;
const ENTRIES = 3000;

/**
 * The longitudes grow by 0.0001 from entry to entry, so no two share a place: the last of 3000
 * stands at 121.7999.
 */
const workspace = {
  spotLedger: Array.from({ length: ENTRIES }, (_, e) => ({
    ...{ id: `E${e}`, name: `档案路口${e + 1}`, city: '上海市', lat: 31.2, lng: 121.5 + e * 1e-4, C: 90 },
    plan: { ...spotDefault(), name: `档案路口${e + 1}` },
    schemes: [{ id: `S${e}`, name: '全天', start: '00:00', end: '23:59', C: 90 }],
    tplSeeded: true,
  })),
  city: '上海市',
};

async function measure(page: Page): Promise<Record<string, number>> {
  // The function is sent to the browser as text and can't reach this module's constants, hence the
  // two numbers as arguments.
  return page.evaluate(
    async ([runs, count]) => {
      qv.switchTab('archive');
      await new Promise((done) => setTimeout(done, 500));
      // Reading the body's box forces the layout, so its cost is counted with the work. The pause
      // comes after the clock is read and isn't.
      const middle = async (work: (n: number) => unknown): Promise<number> => {
        const times: number[] = [];
        for (let n = 0; n < runs; n++) {
          const start = performance.now();
          await work(n);
          document.body.getBoundingClientRect();
          times.push(performance.now() - start);
          await new Promise((done) => setTimeout(done, 20));
        }
        // The median: of 15 sorted times the one at index 7, so a single slow run doesn't shift
        // the result.
        return times.sort((a, b) => a - b)[runs >> 1];
      };
      const name = document.getElementById('archFName') as HTMLInputElement;
      const result = {
        'another page': await middle((n) => qv.archPageGo(n + 1)),
        'a letter in the filter': await middle((n) => {
          name.value = String(n % 10);
          qv.archListRender();
        }),
        'one entry in full': await middle((n) => qv.archiveOpenDetail(`E${n}`)),
      };
      // What the export offers for download is what the import gets.
      const offered: Blob[] = [];
      const { createObjectURL } = URL;
      // Keeps each file and still hands it on, so the download goes its usual way.
      URL.createObjectURL = (file: Blob) => {
        offered.push(file);
        return createObjectURL(file);
      };
      const start = performance.now();
      await qv.archExportExcel();
      const out = performance.now() - start;
      const imported = qv.archImportExcel(new File(offered, 'x.xlsx'));
      // It asks about junctions that are there already.
      while (!document.getElementById('archImportHeldModal')) await new Promise((done) => setTimeout(done));
      // The import is awaited only after this answer; awaited earlier, it would wait for a reply
      // that never comes.
      qv.archImportTake('all');
      await imported;
      const back = performance.now() - start - out;
      // The 3000 entries that were there and the 3000 taken in again make 6000; the time of a
      // partial import would tell nothing.
      if (qv.qvCityLedger().length !== 2 * count) throw new Error('not all rows came back');
      return { ...result, 'all entries out': out, 'all rows in': back };
    },
    [RUNS, ENTRIES],
  );
}

await benchPages(async (open) => {
  const times = await open(workspace, measure);
  console.table(
    Object.fromEntries(
      Object.entries(times).map(([name, ms]) => [
        name,
        { ms: ms.toFixed(1), frames: (ms / FRAME_MS).toFixed(1) },
      ]),
    ),
  );
});
