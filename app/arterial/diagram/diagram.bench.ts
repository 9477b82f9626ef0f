/**
 * How fast the time-space diagram follows an edit, in a real browser with the detail view open: a phase time, the
 * weight slider and the common cycle, each with everything that is redrawn along with the diagram.
 */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../../tests/bench-page.ts';
import type { Registry } from '../../core/kit/registry.ts';

/**
 * Only the type is needed here: the function given to page.evaluate goes to the browser as source
 * text, where qv has to be a global of the page.
 */
declare const qv: Registry;

const RUNS = 25;

/**
 * Each plan fills the common cycle: 44 − i % 4 + 16 + 26 + i % 4 + 14 = 100. Distances follow from
 * the index, so runs stay comparable: 0, then 417, 554, 391 m.
 */
const workspace = (junctions: number) => ({
  lines: [
    {
      id: 'L1',
      name: '解放路',
      city: '上海市',
      upDir: '东',
      commonCycle: 100,
      intersections: Array.from({ length: junctions }, (_, i) => ({
        ...{ name: `解放路与第${i + 1}大道`, nameAuto: false, distance: i && 280 + ((i * 137) % 300) },
        ...{ roadWidth: 30, outSpeed: 45, inSpeed: 45, lat: 31.2, lng: 121.4 + i * 0.004 },
        phases: [
          { k: 'ew_str', time: 44 - (i % 4), coord: true },
          { k: 'ew_left', time: 16, coord: false },
          { k: 'ns_str', time: 26 + (i % 4), coord: false },
          { k: 'ns_left', time: 14, coord: false },
        ],
      })),
    },
  ],
  currentLineId: 'L1',
});

const EDITS = ['phase time', 'weight', 'cycle', 'diagram alone'] as const;

/** The middle of the times that an edit takes until the new page is laid out. */
const measure = (page: Page, edit: (typeof EDITS)[number]): Promise<number> =>
  page.evaluate(
    async ([edit, runs]) => {
      qv.switchTab('config');
      qv.configShowDetail('L1');
      await new Promise((done) => setTimeout(done, 600));
      const line = qv.qvCurLine();
      const slider = document.getElementById('weightSlider') as HTMLInputElement;
      const times: number[] = [];
      for (let n = 0; n < runs; n++) {
        const start = performance.now();
        if (edit === 'phase time') {
          // Takes 2 s away and gives them back in turn, so the phase doesn't drift over the runs.
          // Index 3 needs at least four junctions.
          line.intersections[3].phases[0].time += n % 2 ? 2 : -2;
          qv.updateAll();
        } else if (edit === 'weight') {
          slider.value = String(30 + n);
          qv.onWeightChange();
        } else if (edit === 'cycle') qv.onCommonCycleChange(90 + n);
        else qv.renderDiagramV2(line, line.solution ?? null, 'cfgDiagram');
        // Asking for a box forces the layout at once; without it, that work would fall after the
        // clock has stopped.
        document.body.getBoundingClientRect();
        times.push(performance.now() - start);
        await new Promise((done) => setTimeout(done, 10));
      }
      // Without a comparator, sort would order the times as strings. 25 >> 1 is 12, the middle of
      // 0 to 24.
      return times.sort((a, b) => a - b)[runs >> 1];
    },
    [edit, RUNS] as const,
  );

await benchPages(async (open) => {
  const rows: Record<string, Record<string, string>> = {};
  for (const edit of EDITS) {
    const times: number[] = [];
    for (const junctions of [5, 20, 40])
      times.push(await open(workspace(junctions), (page) => measure(page, edit)));
    const [few, some, many] = times;
    // From 5 to 40 the junctions grow eightfold, so a growth near × 8 means time proportional to
    // their number.
    rows[edit] = {
      '5 junctions': `${few.toFixed(1)} ms`,
      '20 junctions': `${some.toFixed(1)} ms`,
      'of a frame': `${Math.round((100 * some) / FRAME_MS)} %`,
      '40 junctions': `${many.toFixed(1)} ms`,
      growth: `× ${(many / few).toFixed(1)}`,
    };
  }
  console.table(rows);
});
