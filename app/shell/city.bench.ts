/**
 * How fast the page follows the user from city to city, and the picker his typing, in a real browser with 600
 * lines and 3,000 archive entries all over the country.
 */
import type { Page } from 'playwright-core';
import { benchPages, FRAME_MS } from '../../tests/bench-page.ts';
import type { Registry } from '../core/kit/registry.ts';
import { __QV_CITY_EXTRA } from '../geo/city-centers.ts';

declare const qv: Registry;

const RUNS = 15;
const CITIES = ['乌鲁木齐市', '上海市', '全国'];
/**
 * Adding 上海市 here makes sure that the city on which the page opens has lines and entries of its
 * own.
 */
const centers = Object.entries({ ...__QV_CITY_EXTRA, 上海市: [31.23, 121.47] });

const work = {
  lines: Array.from({ length: 600 }, (_, l) => {
    const [city, [lat, lng]] = centers[l % centers.length];
    // Each line lies 0.00001° (about 1 m) north of the one before, so two lines of a city don't
    // coincide, and the last is still within 0.7 km of its centre. A step of 0.004° east is about
    // 380 m at the latitude of Shanghai, near the stated 400.
    const at = (i: number) => ({ lat: lat + l * 1e-5, lng: lng + i * 0.004 });
    return {
      id: `L${l}`,
      name: `干线${l + 1}`,
      city,
      upDir: '东',
      intersections: Array.from({ length: 10 }, (_, i) => ({
        ...{ name: `路口${l + 1}-${i + 1}`, nameAuto: false, distance: i && 400 },
        ...{ roadWidth: 30, outSpeed: 40, inSpeed: 40, ...at(i) },
      })),
    };
  }),
  spotLedger: Array.from({ length: 3000 }, (_, e) => {
    const [city, [lat, lng]] = centers[e % centers.length];
    return { id: `E${e}`, name: `路口${e + 1}`, city, lat: lat + e * 1e-5, lng };
  }),
  city: '上海市',
};

/** The middle and the longest time of `act`, each with the new layout. */
const time = (
  page: Page,
  act: 'switch' | 'type',
  args: string[],
): Promise<[middle: number, longest: number]> =>
  page.evaluate(
    async ([act, args, runs]) => {
      // The page gets a second to finish what opening it or its tab has started, so that this
      // isn't timed too. This function runs in the browser and can't see the constants above,
      // hence `runs` as an argument.
      await new Promise((done) => setTimeout(done, 1000));
      // Without an open panel `onCitySearch` would find no lists to draw, and next to nothing
      // would be timed.
      if (act === 'type') qv.openHeaderCityPicker();
      const times: number[] = [];
      // The arguments take turns, so each switch goes to another city than the one before: 15 runs
      // of 3 cities give 45 times.
      for (let n = 0; n < runs * args.length; n++) {
        const start = performance.now();
        if (act === 'type') qv.onCitySearch(args[n % args.length]);
        else qv.onCityChange(args[n % args.length]);
        // Reading a box makes the browser do the layout now, within the measured time.
        document.body.getBoundingClientRect();
        times.push(performance.now() - start);
        await new Promise((done) => setTimeout(done, 20));
      }
      // Without the comparison, numbers would be sorted as text. Of 45 times, index 22 is then the
      // middle one, with 22 on either side.
      times.sort((a, b) => a - b);
      return [times[times.length >> 1], times[times.length - 1]];
    },
    [act, args, RUNS] as const,
  );

await benchPages(async (open) => {
  const rows: Record<string, Record<string, string>> = {};
  const row = (name: string, [middle, longest]: [number, number], limit: number): void => {
    rows[name] = {
      middle: `${middle.toFixed(1)} ms`,
      longest: `${longest.toFixed(1)} ms`,
      'of the limit': `${Math.round((100 * middle) / limit)} %`,
    };
  };
  await open(work, async (page) => {
    for (const tab of ['monitor', 'archive', 'spot', 'config']) {
      await page.evaluate((name) => qv.switchTab(name), tab);
      row(`switch the city on ${tab}`, await time(page, 'switch', CITIES), 100);
    }
    row('type in the picker', await time(page, 'type', ['市', '江', '江苏', '苏州', '']), FRAME_MS);
  });
  console.table(rows);
});
