/**
 * How long the user's usual acts hold the page: in the demonstration city and, at the same time, in a whole one of 60
 * arterials with 600 junctions and 3,000 archive entries. Counted is the page's work from the operation to the next
 * picture, in milliseconds of processor time; beside it, the longest task of the second that follows.
 */
import type { JSHandle, Page } from 'playwright-core';
import {
  benchPages,
  calm,
  demonstration,
  enlarge,
  FRAME_MS,
  longestTask,
  workMeter,
} from '../../tests/bench-page.ts';
import type { Registry } from '../core/kit/registry.ts';

/**
 * Only a type for the compiler. The functions given to `evaluate` run in the page and find `qv`
 * there as a global; code that runs in Node must not touch it.
 */
declare const qv: Registry;

/**
 * Odd, so that the median is a measured time: 7 >> 1 is 3, the fourth of seven sorted values.
 */
const RUNS = 7;

interface Act {
  /** Brings the page to where the act happens, before each run. */
  from: (n: number) => unknown;
  /**
   * `n` grows with each run, so that an act which sets a value can set another one than the run
   * before. Its result isn't awaited.
   */
  act: (n: number) => unknown;
}

/**
 * Functions can't be sent between page and Node, so the table stays in the page and Node holds a
 * handle to it.
 */
type Acts = JSHandle<Record<string, Act>>;

/** The acts, in the page. */
const actsIn = (page: Page): Promise<Acts> =>
  page.evaluateHandle(() => {
    // Does nothing on a tab that is already open. An act that enters a tab therefore needs a
    // `from` that has left it.
    const tab = (name: string) => () => {
      if (!document.getElementById(`tab-${name}`)?.classList.contains('active')) qv.switchTab(name);
    };
    const editor = () => {
      tab('config')();
      if (!document.querySelector('#lineDetailModal.open')) qv.openLineDetail();
    };
    const detail = () => {
      if (document.querySelector('#lineDetailModal.open')) qv.closeLineDetail(true);
      tab('config')();
      qv.configShowDetail();
    };
    const design = () => {
      tab('spot')();
      if (!document.getElementById('spotCalc')?.checkVisibility())
        qv.openSpotFromLedger(qv.state.spotLedger[3].id);
    };
    // `from` picks another city first; otherwise the second run would choose the city already
    // shown.
    const changing = (name: string): Act => ({
      from: () => {
        tab(name)();
        qv.onCityChange('苏州市');
      },
      act: () => qv.onCityChange('上海市'),
    });
    const entering = (name: string): Act => ({ from: tab('videoanalysis'), act: tab(name) });
    return {
      'open the detail of a line': {
        from: () => {
          tab('config')();
          qv.configBackToMap();
        },
        act: () => qv.qvGotoConfigOptimize(qv.state.lines[0].id),
      },
      'open 干线详情': {
        from: () => {
          tab('config')();
          qv.closeLineDetail(true);
        },
        act: () => qv.openLineDetail(qv.state.lines[0].id),
      },
      'a phase time in 干线详情': { from: editor, act: (n) => qv.ldPhaseTime(1, 0, String(30 + (n % 5))) },
      'a distance beside the diagram': { from: detail, act: (n) => qv.schSetSeg(1, 'dist', String(400 + n)) },
      'select a line': { from: tab('config'), act: (n) => qv.selectLine(qv.state.lines[n % 2].id) },
      'rename a line': {
        from: tab('config'),
        act: (n) => qv.qvLineRenameApply(qv.state.lines[0].id, `干线 ${n}`),
      },
      'enter 路网监控': entering('monitor'),
      'enter 绿波监控': entering('solution'),
      'enter 路口档案': entering('archive'),
      'enter 干线优化': entering('config'),
      'enter 交通评价': entering('evaluation'),
      'enter 单点优化': {
        from: () => {
          qv.renderSpotHome();
          tab('videoanalysis')();
        },
        act: tab('spot'),
      },
      'change the city on 路网监控': changing('monitor'),
      'change the city on 单点优化': changing('spot'),
      'change the city on 路口档案': changing('archive'),
      'zoom 路网监控 to its lamps': {
        // Without going back to 12, later runs would find the map at 14 already. Animation is off
        // so that the zoom isn't spread over many frames.
        from: () => {
          tab('monitor')();
          qv.monitorMap!.setView([31.123, 121.4], 12, { animate: false });
        },
        act: () => qv.monitorMap!.setZoom(14, { animate: false }),
      },
      'a lane in a design': {
        from: design,
        // Odd and even runs differ, so the lane really changes each time.
        act: (n) => qv.spotSetLaneType('N', 1, n % 2 ? 'straight' : 'sr'),
      },
    };
  });

const until = (acts: Acts, name: string, n: number): Promise<unknown> =>
  acts.evaluate(
    async (table, [name, n]) => {
      await table[name].from(n);
      // Lets work that `from` put off, such as the delayed map step of `switchTab`, end before the
      // measuring starts.
      await new Promise((done) => setTimeout(done, 500));
      await new Promise(requestAnimationFrame);
    },
    [name, n] as const,
  );

/** Ends when the picture after the act is drawn. */
const run = (acts: Acts, name: string, n: number): Promise<unknown> =>
  acts.evaluate(
    async (table, [name, n]) => {
      table[name].act(n);
      await new Promise(requestAnimationFrame);
      // A frame callback runs before its picture is painted. The timeout queued in it comes later,
      // so layout and painting are normally counted too.
      await new Promise((done) => setTimeout(done));
    },
    [name, n] as const,
  );

/**
 * Sorts the given array in place, and by number, since the default order compares as text.
 */
const median = (times: number[]): number => times.sort((a, b) => a - b)[times.length >> 1];

await benchPages((open) =>
  open(demonstration(), (small) =>
    open(demonstration(), async (whole) => {
      await enlarge(whole);
      // The order small, whole is relied on below: `times[i]`, `cities[0]`, `cities[1]` and the
      // pair of medians all go by it.
      const cities = await Promise.all(
        [small, whole].map(async (page) => ({
          page,
          acts: await actsIn(page),
          worked: await workMeter(page),
        })),
      );
      for (const { page } of cities) await calm(page);
      const rows: Record<string, Record<string, string>> = {};
      for (const name of await small.evaluate((table) => Object.keys(table), cities[0].acts)) {
        const times: number[][] = [[], []];
        // In turns, so that whatever else the machine does counts for both.
        for (let n = 0; n < RUNS; n++)
          for (const [i, { acts, worked }] of cities.entries()) {
            await until(acts, name, n);
            // Read after `until`, so that the preparation isn't counted. The meter is a running
            // total: 120 before and 150 after make 30 ms.
            const before = await worked();
            await run(acts, name, n);
            times[i].push((await worked()) - before);
          }
        const [demo, city] = times.map(median);
        // One more run, with `n` = 7, which is outside the medians and differs from the last
        // measured one, 6.
        await until(cities[1].acts, name, RUNS);
        const longest = await longestTask(whole, async () => {
          await run(cities[1].acts, name, RUNS);
          await whole.waitForTimeout(1000);
        });
        // The medians of both pages, while the longest task comes from the extra run in the whole
        // city alone. The difference in frames is negative when the whole city was quicker.
        rows[name] = {
          demonstration: `${demo.toFixed(1)} ms`,
          'whole city': `${city.toFixed(1)} ms`,
          'frames more': ((city - demo) / FRAME_MS).toFixed(1),
          'longest task': `${longest.toFixed(1)} ms`,
        };
      }
      console.table(rows);
    }),
  ),
);
