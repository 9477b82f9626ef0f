/**
 * What a redraw costs with 300 rows in sight, in a real browser: nothing new, new lamps in a third of the rows, one row
 * more at the top. Beside it, writing all rows anew.
 */
import { benchPages, FRAME_MS } from '../../tests/bench-page.ts';
import type { Markup } from '../core/kit/markup.ts';
import type { Registry } from '../core/kit/registry.ts';

/**
 * Only a type for the callbacks that run inside the page, where the global exists; this process
 * has no such value.
 */
declare const qv: Registry;

const RUNS = 25;
const ROWS = 300;
const CASES = ['nothing new', 'new lamps', 'one row more'] as const;

/**
 * With 'new lamps' the red moves up one row per run: rows 0, 3, 6 in run 0, rows 2, 5, 8 in run 1.
 */
function rows(change: string, run: number): string {
  const row = (i: number) =>
    `<div data-key="${i}" style="display:flex"><b>路口 ${i}</b><input type="number" value="${i}" data-change="ldSetSpeed">
      <i class="lamp ${change === 'new lamps' && (i + run) % 3 === 0 ? 'red' : 'green'}"></i><span>周期 100 s</span></div>`;
  // Odd runs begin at key -1 and have 301 rows, even runs have 300 again, so the top row comes and
  // goes while the other keys stay.
  const first = change === 'one row more' && run % 2 ? -1 : 0;
  return Array.from({ length: ROWS - first }, (_, i) => row(i + first)).join('');
}

await benchPages(async (open) => {
  const table = await open({ lines: [], city: '上海市' }, async (page) => {
    const found: Record<string, Record<string, string>> = {};
    for (const change of CASES) {
      // Built before the measurement, so that making the strings isn't timed.
      const pictures = Array.from({ length: RUNS }, (_, run) => rows(change, run));
      const [put, anew] = await page.evaluate(async (texts) => {
        // The import above is only a type, so the class is taken from a value that the page itself
        // has made.
        const MarkupOfPage = qv.qvTrafficErrHtml('').constructor as typeof Markup;
        const middle = async (draw: (text: string) => void): Promise<number> => {
          const times: number[] = [];
          for (const text of texts) {
            const start = performance.now();
            draw(text);
            // Forces the layout now, so that its cost falls within the measured time.
            document.body.getBoundingClientRect();
            times.push(performance.now() - start);
            await new Promise((done) => setTimeout(done, 10));
          }
          // Of 25 sorted times this is index 12, so a slow first draw hardly counts.
          return times.sort((a, b) => a - b)[times.length >> 1];
        };
        const put = await middle((text) => qv.qvModal('rows', '路口', new MarkupOfPage(text)));
        // Found only after the modal has been drawn; the second measurement then writes the same
        // texts into its body.
        const body = document.querySelector('#rows .qv-modal-b')!;
        return [put, await middle((text) => (body.innerHTML = text))];
      }, pictures);
      found[change] = {
        put: `${put.toFixed(1)} ms`,
        'of a frame': `${Math.round((100 * put) / FRAME_MS)} %`,
        'written anew': `${anew.toFixed(1)} ms`,
        share: `${Math.round((100 * put) / anew)} %`,
      };
    }
    return found;
  });
  console.table(table);
});
