/** What the smallest window shows, and what follows when a window changes its size. */
import type { Locator, Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { atRest, expect, test } from './support.ts';

/**
 * This name exists in the page alone, so it can be used in callbacks handed to `page.evaluate`,
 * not in code on the test's side. Such callbacks travel as source text and can't see variables
 * declared out here, which is why indexes, ids and tab names are passed as arguments.
 */
declare const qv: Registry;

const SMALLEST: [number, number] = [1100, 680];
const city = { work: null, seed: true } as const;
/**
 * To be awaited before anything indexes into the lists of the city: until they are filled,
 * `qv.state.lines[4]` and the like would be undefined.
 */
const cityIsThere = (page: Page) => page.waitForFunction(() => qv.state.lines.length > 1);
/**
 * Playwright answers null for a part that isn't visible. The `!` quiets the type checker alone, so
 * reading a coordinate of a hidden part throws.
 */
const boxOf = async (part: Locator) => (await part.boundingBox())!;
/** Whether a click on its middle meets it. */
const isHit = (part: Locator) =>
  part.evaluate((el) => {
    // Both calls count from the corner of the window. A middle outside the window yields null, and
    // `contains(null)` is false, so a part out of sight counts as not hit. A child of the part
    // counts as the part itself.
    const { left, right, top, bottom } = el.getBoundingClientRect();
    return el.contains(document.elementFromPoint((left + right) / 2, (top + bottom) / 2));
  });

test('the whole time-space diagram is in sight, and in a higher window the first junctions too', async ({
  open,
}) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail(qv.state.lines[4].id);
  });
  // Room between the lower edge of a part and that of the detail view, negative once the part is
  // cut off. A view from 100 with height 500 and a part from 150 with height 430 leave 600 - 580 =
  // 20. Both boxes are measured anew at each call, so it can be polled.
  const foot = async (selector: string) => {
    const [part, view] = [await boxOf(page.locator(selector)), await boxOf(page.locator('#cfgViewDetail'))];
    return view.y + view.height - part.y - part.height;
  };
  expect(await foot('#cfgDiagram')).toBeGreaterThanOrEqual(0);
  await page.setViewportSize({ width: 1440, height: 900 });
  await expect.poll(() => foot('#cfgSolTable tbody tr:nth-child(3)')).toBeGreaterThanOrEqual(0);

  // Also under a wave that three arterials have ended.
  await page.setViewportSize({ width: SMALLEST[0], height: SMALLEST[1] });
  // The cycle and the optimization name no arterial, so the selection has to come first in each
  // round. The first arterial is selected again at the end, as the diagram measured below is to be
  // its own.
  await page.evaluate(() => {
    for (const i of [1, 3, 5]) {
      qv.selectLine(qv.state.lines[i].id);
      qv.onCommonCycleChange('100');
      qv.optimizeNow();
    }
    qv.selectLine(qv.state.lines[0].id);
  });
  const ended = page.locator('#cfgSolSummary .wave-end');
  // Three times the word, for the three arterials optimized above. The dot matches no line break,
  // so all three have to stand in one line of the text.
  await expect.poll(() => ended.innerText()).toMatch(/中断.*中断.*中断/);
  expect(await foot('#cfgDiagram')).toBeGreaterThanOrEqual(0);

  // The reminder says it to the last word.
  await page.evaluate(() => qv.switchTab('monitor'));
  const reasons = page.locator('#congestionList small', { hasText: '中断' });
  // `evaluateAll` doesn't wait, and with no reminder in the list it would count 0 clipped ones and
  // the test would pass on nothing.
  await reasons.first().waitFor();
  const cut = reasons.evaluateAll((all) => all.filter((el) => el.scrollWidth > el.clientWidth).length);
  expect(await cut).toBe(0);
});

test('no lamp on the map of 单点优化 covers another one or its seconds', async ({ open }) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => qv.switchTab('spot'));
  const lamps = page.locator('#spotHomeMap .qv-sig-live:visible');
  await expect.poll(() => lamps.count()).toBeGreaterThan(3);
  // The coordinates of a DOMRect are getters of its prototype and would be lost on the way out of
  // the page; `toJSON` makes a plain object of them.
  const parts = await lamps.evaluateAll((all) =>
    all.map((lamp) => lamp.querySelector('svg')!.getBoundingClientRect().toJSON() as DOMRect),
  );
  // Within its drawing, a lamp begins 9 from the left and ends with its seconds.
  const covers = (a: DOMRect, b: DOMRect) => Math.abs(a.x - b.x) < 46 && Math.abs(a.bottom - b.bottom) < 50;
  // Comparing with the later ones alone takes each pair once and no lamp with itself. Lamps 40
  // apart sideways and 30 in height collide; 46 apart sideways they are clear at any height. What
  // remains in the list is the earlier lamp of a colliding pair.
  expect(parts.filter((a, i) => parts.slice(i + 1).some((b) => covers(a, b)))).toEqual([]);
});

test('the pop-up of a junction opens beside the buttons and panels over its map', async ({ open }) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => qv.switchTab('config'));
  for (const i of [0, 5]) {
    const name = await page.evaluate((i) => qv.qvCurLine().intersections[i].name, i);
    await page.locator(`#mapContainer .qv-live-icon:has([title^="${name}"])`).click();
    const covered = () =>
      page.evaluate(() => {
        const box = (part: Element) => part.getBoundingClientRect();
        const popup = document.querySelector('#mapContainer .leaflet-popup');
        // An empty list means success, so a missing pop-up has to return something, or the check
        // would pass before it opened.
        if (!popup) return ['no pop-up'];
        const { left, right, top, bottom } = box(popup);
        // Two boxes overlap if they do so both sideways and in height. Mere touching is allowed: a
        // control that ends at 40 doesn't cover a pop-up that begins at 40.
        return [...document.querySelectorAll('#mapContainer .leaflet-control-zoom, #qvCarHud')]
          .filter((part) => box(part).left < right && box(part).right > left)
          .filter((part) => box(part).top < bottom && box(part).bottom > top)
          .map((part) => part.className || part.id);
      });
    // The former one is still fading out.
    await expect.poll(() => page.locator('#mapContainer .leaflet-popup').count()).toBe(1);
    await expect.poll(covered).toEqual([]);
    // Closed before the next round, so that the count of one there can't be met by this pop-up
    // staying open.
    await page.locator('#mapContainer .leaflet-popup-close-button').click();
  }
});

test.for([
  ['spot', 'spotHomeMap'],
  ['config', 'mapContainer'],
] as const)(
  'the map of %s keeps its middle in a window that changes, in sight and behind another tab',
  async ([tab, id], { open }) => {
    const { page } = await open({ ...city, size: SMALLEST });
    await cityIsThere(page);
    /** Where the middle of the lamps lies, seen from that of the map. */
    const middle = () =>
      page.evaluate((container) => {
        const { map } = qv.qvCityMaps().find((shown) => shown.map.getContainer().id === container)!;
        // The two maps are measured by different junctions: the one of the whole network by all of
        // them, the other by those of the current arterial.
        const junctions =
          container === 'spotHomeMap' ? qv.allNetworkIntersections() : qv.qvCurLine().intersections;
        const feet = junctions.map(({ lat, lng }) => map.latLngToContainerPoint([lat, lng]));
        // Halfway between the outermost places, not their average: 100, 300 and 700 give 400.
        // However many junctions crowd on one side, they don't shift it.
        const half = (places: number[]) => (Math.min(...places) + Math.max(...places)) / 2;
        const { clientWidth, clientHeight } = map.getContainer();
        // Offsets from the middle of the container rather than places in it, so that values from
        // windows of different sizes compare. A middle of 400 in a map 1000 wide gives -100.
        return [
          half(feet.map(({ x }) => x)) - clientWidth / 2,
          half(feet.map(({ y }) => y)) - clientHeight / 2,
        ];
      }, id);
    await page.evaluate((name) => qv.switchTab(name), tab);
    const [x, y] = await atRest(middle);
    // The first change of size happens while the map is behind another tab, the second one below
    // while it is in sight.
    await page.evaluate(() => qv.switchTab('archive'));
    await page.setViewportSize({ width: 1800, height: 1000 });
    // A fixed wait, as the hidden map offers nothing to poll; the page gets time to react to the
    // new size before the tab returns.
    await page.waitForTimeout(300);
    await page.evaluate((name) => qv.switchTab(name), tab);
    const moved = async () => {
      const [toX, toY] = await middle();
      return Math.hypot(toX - x, toY - y);
    };
    // Both checks measure from the offset taken at the start, so small shifts can't add up
    // unnoticed from one size to the next.
    expect(await atRest(moved)).toBeLessThan(40);
    await page.setViewportSize({ width: 1400, height: 760 });
    expect(await atRest(moved)).toBeLessThan(40);
  },
);

test('green waves keep clear of the legend when the window shrinks, and zooming keeps their middle', async ({
  open,
}) => {
  const { page } = await open(city);
  await cityIsThere(page);
  const places = () =>
    page.evaluate(() => {
      const map = qv.monitorMap!;
      const { left, top } = map.getContainer().getBoundingClientRect();
      // The map counts from its own corner. Adding the container's place turns that into window
      // coordinates, the same that `boxOf` gives for the legend and the map.
      return qv.state.lines.flatMap(({ intersections }) =>
        intersections.map((at) => {
          const { x, y } = map.latLngToContainerPoint([at.lat, at.lng]);
          return [left + x, top + y];
        }),
      );
    });
  const covered = async () => {
    const legend = await boxOf(page.locator('.monitor-map-legend'));
    const map = await boxOf(page.locator('#monitorMap'));
    // The legend is taken to reach to the lower right corner of the map, so right of its left edge
    // and below its upper one is covered. With a legend from (800, 500), a junction at (850, 560)
    // is reported and one at (850, 400) isn't. Junctions beyond the edges of the map are reported
    // too.
    return (await places()).filter(
      ([x, y]) =>
        x < map.x ||
        x > map.x + map.width ||
        y < map.y ||
        (x > legend.x && y > legend.y) ||
        y > map.y + map.height,
    );
  };
  await expect.poll(covered).toEqual([]);
  await page.setViewportSize({ width: SMALLEST[0], height: SMALLEST[1] });
  await expect.poll(covered).toEqual([]);

  const middle = async () => {
    const all = await places();
    const half = (axis: 0 | 1) => {
      const values = all.map((at) => at[axis]);
      return (Math.min(...values) + Math.max(...values)) / 2;
    };
    return [half(0), half(1)];
  };
  const [x, y] = await middle();
  await page.getByRole('button', { name: '放大' }).first().click();
  // Has to come before the distance is checked: until the zoom has changed, the middle is still in
  // its old place, and the check would pass at once.
  await expect.poll(() => page.evaluate(() => qv.monitorMap!.getZoom())).toBe(14);
  await expect
    .poll(async () => {
      const [toX, toY] = await middle();
      return Math.hypot(toX - x, toY - y);
    })
    .toBeLessThan(40);
});

test('small panels stay in sight when they grow and when the window shrinks', async ({ open }) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  // Returns a function, to be polled, for the pixels by which a part hangs over the lower edge of
  // the window: 500 + 230 in a window 680 high gives 50. A part that fits gives 0, however much
  // room is left.
  const below = (selector: string) => async () => {
    const { y, height } = await boxOf(page.locator(selector));
    return Math.max(0, y + height - page.viewportSize()!.height);
  };
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.qvWizOpen(3);
    qv.qvWizPlace(200, innerHeight);
  });
  // The growth has to be seen before the place is checked; otherwise the check could pass on the
  // panel in its former, lower height.
  const before = await boxOf(page.locator('#qvWiz'));
  await page.locator('#qvWizPrev').click();
  await expect.poll(async () => (await boxOf(page.locator('#qvWiz'))).height).toBeGreaterThan(before.height);
  await expect.poll(below('#qvWiz')).toBe(0);

  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotLedgerLoad(qv.state.spotLedger[3].id);
  });
  await page.locator('#spotDiagram .sp-lane-ic').first().click();
  await page.getByLabel('拓展车道').click();
  // The field comes with the ticked box and makes the pop-up higher, so measuring waits for it.
  await page.getByLabel('渐变段长度').waitFor();
  await expect.poll(below('#spotLanePop')).toBe(0);

  // The picker is opened in a wide window and the window shrunk afterwards, so that it has to
  // follow the edge rather than merely open in the right place.
  await page.setViewportSize({ width: 1920, height: 1080 });
  await page.evaluate(() => qv.spotLocPick());
  await page.locator('#spotLocPickCity').click();
  await page.setViewportSize({ width: SMALLEST[0], height: SMALLEST[1] });
  await expect
    .poll(async () => {
      const { x, width } = await boxOf(page.locator('.city-picker'));
      return x + width;
    })
    .toBeLessThan(SMALLEST[0]);
});

test('lanes, their button and road names are worked by keyboard', async ({ open }) => {
  const { page } = await open(city);
  await cityIsThere(page);
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotLedgerLoad(qv.state.spotLedger[3].id);
  });
  const lane = page.locator('#spotDiagram .sp-lane-ic[tabindex]').first();
  const flow = page.locator('#spotPopFlow');
  // The browser takes the focus for the keyboard's once a key was pressed.
  await page.keyboard.press('Tab');
  await lane.focus();
  await page.keyboard.press('Enter');
  // Enter has to move the focus into the pop-up, not just show it; otherwise the keys that follow
  // would still go to the lane.
  await expect.poll(() => flow.evaluate((el) => el === document.activeElement)).toBe(true);
  await page.keyboard.press('Escape');
  expect(await flow.isVisible()).toBe(false);
  // The locator looks the lane up again at each try, so this holds also if the drawing was built
  // anew in the meantime.
  await expect.poll(() => lane.evaluate((el) => el === document.activeElement)).toBe(true);

  const lanes = () => page.locator('#spotDiagram .sp-lane-ic').count();
  const before = await lanes();
  await page.locator('#spotDiagram .sp-lane-add').first().focus();
  await page.keyboard.press('Enter');
  await expect.poll(lanes).toBe(before + 1);

  await page.locator('#spotDiagram g[role="button"]', { hasText: '大道' }).first().focus();
  await page.keyboard.press('Enter');
  await page.locator('#spotNameInp').fill('新名路');
  await page.keyboard.press('Enter');
  expect(await page.locator('#spotDiagram').textContent()).toContain('新名路');
});

test('lists of a large city tell its arterials and junctions apart by the ends of their names', async ({
  open,
}) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => {
    // The sum is formed before it is appended: the first name gets 10, the fourth 13. The names
    // thus grow at their ends, which is the part that must not be cut off.
    for (const [i, line] of qv.state.lines.entries()) line.name += 10 + i;
    for (const [i, entry] of qv.state.spotLedger.entries()) entry.name += 10 + i;
    for (const plan of qv.state.savedPlans) plan.name = `工作日早高峰${plan.name}`;
    qv.updateAll();
  });
  // Content wider than its box is cut off or has to be scrolled. The texts themselves are
  // returned, so that a failure shows which names are concerned.
  const cut = (selector: string) =>
    page
      .locator(selector)
      .evaluateAll((all) => all.filter((e) => e.scrollWidth > e.clientWidth).map((e) => e.textContent));
  for (const tab of ['config', 'solution', 'archive', 'spot']) {
    await page.evaluate((name) => qv.switchTab(name), tab);
    // The check below reads the labels that are there at that moment, and an empty list would pass
    // it.
    await expect.poll(() => page.locator(`#tab-${tab} .at-l3 .at-label`).count()).toBeGreaterThan(5);
    expect(await cut(`#tab-${tab} :is(.at-l3, .at-l4) .at-label`)).toEqual([]);
  }
  await page.evaluate(() => qv.switchTab('archive'));
  // Here it is the table itself that is measured: its content must fit its own width.
  expect(await cut('#archTable')).toEqual([]);
});

test('hours of issued plans, the way out of an arterial, and the key of a comparison are seen whole', async ({
  open,
}) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => {
    const [line] = qv.state.lines;
    line.schedule = { start: '00:00', end: '23:59', mode: 'daily' };
    qv.selectLine(line.id);
    qv.openLineDetail();
  });
  await page.locator('#lineDetailModal').getByRole('button', { name: '保存并关闭' }).click();
  await page.getByRole('button', { name: '我知道了' }).click();
  await page.evaluate(() => qv.switchTab('archive'));
  const plan = page.locator('#archTable .running', { hasText: '红旗大道 00:00–23:59' }).first();
  // The room that the hours take, with the sign that something follows.
  const hours = () =>
    plan.evaluate((el) => {
      const text = el.firstChild!;
      // The cell holds more text than the hours, so a range measures these alone. Its offsets
      // count characters, which takes the text node, not the element around it.
      const range = document.createRange();
      const start = text.textContent!.indexOf('00:00');
      range.setStart(text, start);
      // Eleven characters: two times of five and the dash between them.
      range.setEnd(text, start + 11);
      const [box, cell] = [range.getBoundingClientRect(), el.getBoundingClientRect()];
      // The font size stands for the width of the dots. In a cell that ends at 300 with a font of
      // 12, the hours have to end by 288. The first value tells whether their line is in sight,
      // the second whether the dots still fit behind them.
      const dots = Number.parseFloat(getComputedStyle(el).fontSize);
      return [box.bottom <= cell.bottom, box.right + dots <= cell.right];
    });
  await expect.poll(hours).toEqual([true, true]);

  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotLedgerLoad(qv.state.spotLedger[3].id);
  });
  const button = page.locator('#spotCtrlTip button');
  expect(await button.innerText()).toBe('单点独立运行');
  expect(await isHit(button)).toBe(true);

  await page.evaluate(() => qv.qvOpenBeforeAfter());
  const cut = page
    .locator('.plan-panes .hint')
    .evaluateAll((all) => all.filter((el) => el.scrollWidth > el.clientWidth).map((el) => el.textContent));
  expect(await cut).toEqual([]);
});

test('a small laptop needs no scroll bars, and zoomed further every tab and the lists stay in reach', async ({
  open,
}) => {
  const { page } = await open({
    ...city,
    size: [1093, 533],
    config: { clientDownload: 'https://example.com/' },
  });
  await cityIsThere(page);
  await page.evaluate(() => qv.switchTab('usermgmt'));
  for (const entry of await page.locator('.um-nav button').all()) expect(await isHit(entry)).toBe(true);
  // The scroll size of a document is at least that of its window and grows with what sticks out,
  // so equality means that there is nothing to scroll either way.
  expect(
    await page.evaluate(() => [document.documentElement.scrollWidth, document.documentElement.scrollHeight]),
  ).toEqual([1093, 533]);

  // Zooming in leaves a page fewer CSS pixels, so smaller windows stand in for higher zoom here.
  for (const [width, height] of [
    [911, 460],
    [729, 367],
  ]) {
    await page.setViewportSize({ width, height });
    const chat = await boxOf(page.locator('#chatToggle'));
    const dock = await boxOf(page.locator('.tab-bar'));
    expect(dock.x).toBeGreaterThan(0);
    expect(dock.x + dock.width).toBeLessThan(chat.x);
    for (const [tab, list, first] of [
      ['spot', '#spotHomeList', '优化'],
      ['config', '#lineList', '红旗大道'],
    ]) {
      await page.locator(`.tab-btn[data-tab="${tab}"]`).click();
      const row = page.locator(list).getByText(first, { exact: true }).first();
      // `isHit` doesn't scroll, so the row is brought into its list first: in height no further
      // than needed, sideways to the middle. What is tested is that it can be reached and that
      // nothing lies over it then.
      await row.evaluate((el) => el.scrollIntoView({ block: 'nearest', inline: 'center' }));
      await expect.poll(() => isHit(row)).toBe(true);
    }
  }
});

test('in a low window 配置向导 makes room for the junctions that are being added', async ({ open }) => {
  const { page } = await open({ ...city, size: [1093, 533] });
  await cityIsThere(page);
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.qvWizOpen(2);
  });
  const cars = page.locator('#qvCarHud');
  const steps = page.locator('#qvWizBody .figures');
  // Measured while the panel is still shown; once it is hidden, it has no box.
  const covered = await boxOf(cars);
  await page.getByRole('button', { name: '＋ 路口（进入添加模式）' }).click();
  await expect.poll(() => steps.isVisible()).toBe(false);
  // A double click where the panel was has to reach the map beneath. If something still lay there,
  // the dialog wouldn't open and the click on its button below would time out.
  await page.mouse.dblclick(covered.x + covered.width / 2, covered.y + covered.height / 2);
  await page.locator('#qvAddPtModal').getByRole('button', { name: '取消' }).click();

  // The panel of the cars is back in the next step and gone again on return to this one, so the
  // adding mode outlasts the change of steps. The button after that ends it, and both parts show
  // again.
  await page.locator('#qvWizNext').click();
  await expect.poll(() => cars.isVisible()).toBe(true);
  await page.locator('#qvWizPrev').click();
  await expect.poll(() => cars.isVisible()).toBe(false);
  await page.locator('#addPtBtn').click();
  expect([await cars.isVisible(), await steps.isVisible()]).toEqual([true, true]);
});

test('the next junction opens at its drawing, and the same one where it was left', async ({ open }) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  const view = page.locator('#spotCalc');
  const top = () => view.evaluate((el) => el.scrollTop);
  const load = (i: number) => page.evaluate((i) => qv.spotLedgerLoad(qv.state.spotLedger[i].id), i);
  const goDown = () => view.evaluate((el) => el.scrollTo(0, 400));
  await page.evaluate(() => qv.switchTab('spot'));
  await load(3);
  await goDown();
  await load(4);
  expect(await top()).toBe(0);
  await goDown();
  await load(4);
  expect(await top()).toBe(400);

  // A new name makes it no other junction.
  await page.evaluate(() => {
    qv.spotSetJname('新名路口');
    qv.spotLedgerSave();
  });
  // The saved state is awaited before scrolling, so that the entry clicked next is opened with
  // nothing unsaved.
  await expect.poll(() => page.evaluate(() => qv.qvSpotDirty())).toBe(false);
  await goDown();
  await page.locator('#spotSchemeList').getByRole('button').first().click();
  // Less strict than the 400 above: it is enough that the view doesn't jump back to the drawing.
  expect(await top()).toBeGreaterThan(0);

  // Two that were never saved are two all the same, and a typed name makes of one no other.
  const design = (name: string) =>
    page.evaluate((name) => {
      // Started and finished without a save, so two such designs can't be told apart by an entry
      // in the ledger.
      qv.spotWizStart(name);
      qv.spotWizFinish();
    }, name);
  await design('新路口甲');
  await goDown();
  await design('新路口乙');
  expect(await top()).toBe(0);
  await page.evaluate(() => qv.spotSetJname('新路口丙'));
  await goDown();
  // Left by the real tab button, as the way out includes the question about unsaved work that is
  // answered next. The place has to survive both that and the return.
  await page.locator('.tab-btn[data-tab="monitor"]').click();
  await page.getByRole('button', { name: '不保存离开' }).click();
  await page.locator('.tab-btn[data-tab="spot"]').click();
  await page.getByRole('button', { name: '继续配时' }).click();
  expect(await top()).toBe(400);
});

test('every text of drawings and phase bars can be read, and no name is too long', async ({ open }) => {
  const { page } = await open({ ...city, size: SMALLEST });
  await cityIsThere(page);
  await page.evaluate(() => {
    // Two kinds of excess: 2000 letters without a place to break, and 2100 characters (7 × 300) of
    // a script that may break between almost any two.
    qv.state.spotLedger[0].name = 'W'.repeat(2000);
    qv.state.lines[0].intersections[1].name = '很长的路口名称'.repeat(300);
    qv.updateAll();
  });
  // These functions are written here but run in the page, where they arrive as text, so they may
  // use nothing of this file but the global `qv`. The keys name the view in the message of a
  // failure.
  const views: Record<string, () => unknown> = {
    archive: () => qv.switchTab('archive'),
    detail: () => qv.archiveOpenDetail(qv.state.spotLedger[3].id),
    timing: () => {
      qv.archiveOpenTiming(qv.state.spotLedger[3].id);
      qv.archPeriodEdit(0);
    },
    status: () => qv.spotLedgerView(qv.state.spotLedger[0].id),
    player: () => qv.qvOpenQuilvaneRun(),
    comparison: () => qv.qvOpenBeforeAfter(),
    evaluation: () => qv.switchTab('evaluation'),
    junctions: () => qv.evalSwitchSub('spot'),
  };
  for (const [name, show] of Object.entries(views)) {
    // The template turns the function into its source and calls it: `(() =>
    // qv.switchTab('archive'))()`.
    await page.evaluate(`(${show})()`);
    const found = () =>
      page.evaluate(() => {
        const small = [...document.querySelectorAll('svg text, .ph-face > span')].flatMap((text) => {
          if (!text.checkVisibility() || !text.textContent.trim() || text.closest('.leaflet-container'))
            return [];
          // Text in a drawing is scaled along with it, so its font size alone says little. Other
          // elements get the identity matrix, which leaves their size as it is.
          const matrix = text instanceof SVGGraphicsElement ? text.getScreenCTM()! : new DOMMatrix();
          // The length of (a, b) is the scale along the line of text, even if it is turned. A font
          // of 14 in a drawing scaled to 0.75 is seen at 10.5 and reported; at 0.8 it is 11.2 and
          // passes.
          const size = Number.parseFloat(getComputedStyle(text).fontSize) * Math.hypot(matrix.a, matrix.b);
          return size < 10.9 ? [`${text.textContent.slice(0, 20)} ${size.toFixed(1)}`] : [];
        });
        // Wider than the window is too wide wherever the element begins. Just the start of its
        // markup is reported, as the names planted above would flood the message.
        const wide = [...document.querySelectorAll('.tab-content.active *, .qv-modal *')].filter(
          (el) => el.checkVisibility() && el.clientWidth > 0 && el.getBoundingClientRect().width > innerWidth,
        );
        return [...small, ...wide.map((el) => el.outerHTML.slice(0, 80))];
      });
    await expect.poll(found, { message: name }).toEqual([]);
    // Dialogs left open would lie over the next view and be measured again with it.
    // `querySelectorAll` returns a fixed list, so closing them on the way skips none.
    await page.evaluate(() => {
      for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
    });
  }
});
