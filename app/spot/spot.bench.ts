/**
 * A flow typed into the lane popup: the design solved and every drawing of it redrawn and laid out, for each shape
 * of junction. Printed in milliseconds and as a share of a display frame, beside the solver alone.
 */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../tests/bench-page.ts';
import { fourLanes } from '../core/junction/design.ts';
import type { Registry } from '../core/kit/registry.ts';
import type { SpotDesign } from '../core/model/spot.ts';

declare const qv: Registry;

const custom = (approaches: number): Partial<SpotDesign> => ({
  type: 'custom',
  carms: Array.from({ length: approaches }, (_, i) => ({
    ang: (360 / approaches) * i,
    name: `方向${i + 1}`,
    crossLen: 20,
    lanes: fourLanes([55, 170, 160, 50]),
  })),
});
const DESIGNS: Record<string, [fields: Partial<SpotDesign>, arm: string]> = {
  'cross, 16 lanes': [{}, 'E'],
  'T, 12 lanes': [{ type: 'T_east' }, 'E'],
  'custom, 5 approaches, 20 lanes': [custom(5), 'c0'],
  'custom, 8 approaches, 32 lanes': [custom(8), 'c0'],
};

/** The middle of the times that a digit takes, and that the solver takes of it. */
const measure = (
  page: Page,
  fields: Partial<SpotDesign>,
  arm: string,
): Promise<[typed: number, solved: number]> =>
  page.evaluate(
    async ([fields, arm]) => {
      qv.switchTab('spot');
      qv.state.spot = { ...qv.spotDefault(), ...fields };
      qv.spotOpenCalc();
      qv.spotOpenLanePop(arm, 0);
      const field = document.getElementById('spotPopFlow') as HTMLInputElement;
      const middle = async (work: (n: number) => void): Promise<number> => {
        const times: number[] = [];
        for (let n = 0; n < 41; n++) {
          await new Promise((done) => requestAnimationFrame(done));
          const start = performance.now();
          work(n);
          times.push(performance.now() - start);
        }
        return times.sort((a, b) => a - b)[20];
      };
      const typed = await middle((n) => {
        field.value = String(100 + 3 * n);
        field.dispatchEvent(new Event('input', { bubbles: true }));
        document.body.getBoundingClientRect();
      });
      return [typed, await middle(() => qv.spotSolve())];
    },
    [fields, arm] as const,
  );

await benchPages(async (open) => {
  const rows: Record<string, Record<string, string>> = {};
  for (const [name, [fields, arm]] of Object.entries(DESIGNS)) {
    const [typed, solved] = await open({ lines: [{ id: 'L1', name: '干线1', intersections: [] }] }, (page) =>
      measure(page, fields, arm),
    );
    rows[name] = {
      'a digit typed': `${typed.toFixed(1)} ms`,
      'solver alone': `${solved.toFixed(2)} ms`,
      'of a frame': `${Math.round((100 * typed) / FRAME_MS)} %`,
    };
  }
  console.table(rows);
});
