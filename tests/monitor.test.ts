/** 路网监控: what shows at which zoom, and where it leads. */
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/**
 * Centres the map on one junction of the first line. Without animation the view is in place when
 * setView returns, and the level of detail is applied by hand in the same call, so the counts can
 * be read straight afterwards.
 */
const zoomTo = (page: Page, zoom: number, i = 2) =>
  page.evaluate(
    ([z, at]) => {
      const { lat, lng } = qv.state.lines[0].intersections[at];
      qv.monitorMap!.setView([lat, lng], z, { animate: false });
      qv.qvMonLODApply();
    },
    [zoom, i],
  );
/**
 * Counts elements in the page, whether they can be seen or not. A zero therefore means that
 * nothing was drawn, not that it was hidden.
 */
const counts = async (page: Page) => ({
  lamps: await page.locator('#monitorMap .qv-sig-live').count(),
  cars: await page.locator('#monitorMap .qv-car-ic').count(),
  cards: await page.locator('#monitorMap .qv-ov-card').count(),
});

test('the map shows corridors from afar, then lamps and cars, then cards that open at a lamp', async ({
  open,
}) => {
  const { page } = await open();
  expect(await page.locator('#monitorMap .mon-label').textContent()).toBe('杨高中路');
  expect(await counts(page)).toEqual({ lamps: 0, cars: 0, cards: 0 });
  await zoomTo(page, 14);
  expect(await counts(page)).toEqual({ lamps: 5, cars: 2, cards: 0 });
  // The cars belong to this layer and go with it, while the five lamps stay. Ticking 全选 afterwards
  // brings the layer back for the steps below.
  await page.getByRole('checkbox', { name: '干线绿波带 / 仿真车道线' }).uncheck();
  expect(await counts(page)).toEqual({ lamps: 5, cars: 0, cards: 0 });
  await page.getByRole('checkbox', { name: '全选' }).check();

  // Out of view is out of the page.
  await zoomTo(page, 19, 0);
  // Centred on the first junction at zoom 19, the map has room for one of the five lamps. Cars are
  // left out of the comparison.
  expect(await counts(page)).toMatchObject({ lamps: 1, cards: 1 });
  await page.locator('#monitorMap .qv-sig-live').hover();
  const card = page.locator('[data-ovopen]');
  // Moving from the lamp onto its card must not close the card, because its text is read next.
  await card.hover();
  // Lamp and card are read in one call within the page, so no second can pass between the two
  // readings.
  const same = await page.evaluate(() => {
    const lamp = document.querySelector('#monitorMap .qv-sig-live')?.getAttribute('title') ?? '';
    const status = document.querySelector('[data-ovopen] .lv-now')?.textContent ?? '';
    // Takes three words from the status line: "：A B 剩余 12s" gives A, B and 12, and the title of
    // the lamp must then end in "· A B 12s". If the line doesn't match, all three are undefined
    // and the comparison fails.
    const [, phase, word, seconds] = /：(\S+) (\S+) 剩余 (\d+)s/.exec(status) ?? [];
    return lamp.endsWith(`· ${phase} ${word} ${seconds}s`);
  });
  expect(same).toBe(true);
  // Wherever the lamp stands, its card opens inside the map and leaves it free, with its seconds.
  for (const [x, y] of [
    [0.08, 0.5],
    [0.95, 0.15],
    [0.5, 0.97],
  ]) {
    // Pans until the junction stands at the given fractions of the map. With a map 1000 px wide, a
    // junction at 500 and x = 0.08, panning by 500 − 80 = 420 brings it to 80. The point returned
    // lies 30 px higher, since the lamp stands above its coordinates, and is counted from the
    // window's corner, as the mouse needs it.
    const lamp = await page.evaluate(
      ([x, y]) => {
        const box = document.getElementById('monitorMap')!.getBoundingClientRect();
        const [{ lat, lng }] = qv.qvMonitorOverlayTargets();
        const foot = qv.monitorMap!.latLngToContainerPoint([lat, lng]);
        qv.monitorMap!.panBy([foot.x - x * box.width, foot.y - y * box.height], { animate: false });
        return { x: box.left + x * box.width, y: box.top + y * box.height - 30 };
      },
      [x, y],
    );
    // The card from the previous position has to be gone first, or the wait below would be met by
    // it and its old place would be measured.
    await page.mouse.move(5, 5);
    await expect.poll(() => card.count()).toBe(0);
    await page.mouse.move(lamp.x, lamp.y);
    // A card that still has the class passing doesn't count as open, so its place is measured only
    // once that class is gone.
    await page.locator('[data-ovopen]:not(.passing)').waitFor();
    const seen = await page.evaluate(() => {
      const box = (selector: string) => document.querySelector(selector)!.getBoundingClientRect();
      const [map, body, lamp] = [
        box('#monitorMap'),
        box('[data-ovopen] .qv-ov-body'),
        box('.qv-sig-live svg'),
      ];
      // The second result asks that card and lamp don't overlap sideways: with a lamp from 100 to
      // 130, the card must begin at 130 or later, or end at 100 or earlier.
      const isInside = body.left >= map.left && body.right <= map.right && body.bottom <= map.bottom;
      return [isInside, body.left >= lamp.right || body.right <= lamp.left];
    });
    expect(seen).toEqual([true, true]);
  }
  await card.hover();
  await card.getByRole('button', { name: '状态图' }).click();
  expect(await page.locator('#qvMonOvStatusModal').textContent()).toContain('干线协调路口');
  await page.getByRole('button', { name: '关闭' }).last().click();
  // With the dialog closed and the pointer in the corner the card must close too; the next step
  // needs a map without one.
  await page.mouse.move(5, 5);
  await expect.poll(() => card.count()).toBe(0);

  // The pointer that goes on to the next lamp finds it under the card of the first.
  await zoomTo(page, 15);
  // Takes the second and third junctions, which are neighbours on the line. Both points are worked
  // out before the pointer moves, again 30 px above the coordinates and in window terms.
  const [first, next] = await page.evaluate(() => {
    const box = document.getElementById('monitorMap')!.getBoundingClientRect();
    return qv.state.lines[0].intersections.slice(1, 3).map(({ name, lat, lng }) => {
      const foot = qv.monitorMap!.latLngToContainerPoint([lat!, lng!]);
      return { name, x: box.left + foot.x, y: box.top + foot.y - 30 };
    });
  });
  await page.mouse.move(first.x, first.y);
  // Follows the first move without a pause, so the card of the first lamp gets no time to close by
  // itself. The card that is open in the end must bear the name of the second junction.
  await page.mouse.move(next.x, next.y);
  await expect.poll(() => card.locator('.qv-ov-chip b').textContent()).toBe(next.name);
});

test('what arrives while the whole city is shown is in sight, and a map that was moved stays', async ({
  open,
}) => {
  const { page } = await open();
  // Adds a copy of the first line, moved north by so many degrees, draws the map again and tells
  // whether the first junction of the copy is in view. The junctions get new names as well, so
  // that they don't pass for those of the original.
  const arrives = (id: string, north: number) =>
    page.evaluate(
      ([id, north]) => {
        // A deep copy, because the loop below changes the junctions in place and would otherwise
        // move the original line too.
        const line = structuredClone(qv.state.lines[0]);
        for (const it of line.intersections) {
          it.name += id;
          it.lat! += north;
        }
        qv.state.lines.push({ ...line, id, name: id });
        qv.qvMonRerender();
        const { lat, lng } = line.intersections[0];
        return qv.monitorMap!.getBounds().contains([lat!, lng!]);
      },
      [id, north] as const,
    );
  // Nobody has moved the map yet, so it may widen its view to take in the newcomer, a tenth of a
  // degree or about 11 km to the north.
  expect(await arrives('北路', 0.1)).toBe(true);
  // From here on the view is the user's own choice. The line that arrives in the south must stay
  // out of sight rather than pull the map towards it.
  await page.evaluate(() => qv.monitorMap!.panBy([0, 200], { animate: false }));
  expect(await arrives('南路', -0.15)).toBe(false);
});

test('a town without arterials opens on its lamps, also once there are two', async ({ open }) => {
  // Name and position go into the entry and into its plan, after the defaults, so that the two
  // agree.
  const entry = (name: string, lat: number) => {
    const at = { name, lat, lng: 119.42 };
    return { ...at, id: name, city: '扬州市', plan: { ...spotDefault(), ...at } };
  };
  // The junctions lie 0.004 degrees apart, some 440 m. The opening view has to be near enough to
  // draw lamps and wide enough to hold both.
  const spotLedger = [entry('南门路口', 32.39), entry('北门路口', 32.394)];
  const { page } = await open({ work: { city: '扬州市', spotLedger } });
  await expect.poll(() => page.locator('#monitorMap .qv-sig-live svg').count()).toBe(2);
});

test('the popup of a lamp leads into the design, and says so when its junction is gone', async ({ open }) => {
  const { page } = await open();
  const toast = () => page.locator('#toastMsg').textContent();
  // The whole design as one string, so that any change to it shows. The saved signature is
  // blanked, because a difference there alone is no change of the design.
  const design = () => page.evaluate(() => JSON.stringify({ ...qv.state.spot, __savedSig: '' }));
  const before = await design();
  // The line has no junction at position 9. The call must end in the message and leave the design
  // on the page untouched.
  await page.evaluate(() => qv.openIntersectionSpot('line-yanggao', 9));
  expect(await toast()).toContain('打开单点配置失败');
  expect(await design()).toBe(before);
  await zoomTo(page, 16);
  await page.locator('#monitorMap .qv-sig-live').first().click();
  await page.getByRole('button', { name: '单点路口配置' }).click();
  expect(await toast()).toMatch(/路口「杨高中路与.+」已切换到单点路口配置/);
});

test('the reminder speaks of current plans only, and of junctions without timing', async ({ open }) => {
  // Both directions get the same bandwidth. As the cycle is 100 s, the width is also the
  // percentage: 15 shows as 15%.
  const plan = (id: number, lineId: string, width: number) => ({
    ...{ id, lineId, name: `${lineId} · 方案${id}`, city: '上海市', cycleTime: 100, intersections: [] },
    ...{ outBand: { bandwidth: width }, inBand: { bandwidth: width } },
  });
  const entry = (id: string, los: string) => ({ id, name: id, los, city: '上海市', plan: { name: id } });
  // The arms are taken out of the defaults so that each lane can be given a flow of 900. That is
  // enough for the F which 差路口 gets below, although it was filed with a B.
  const { arms, ...timing } = spotDefault();
  for (const { lanes } of Object.values(arms)) for (const lane of lanes) lane.q = 900;
  /** Was graded well when it was saved, with less traffic or by another rule. */
  const busy = (id: string) => ({ ...entry(id, 'B'), plan: { ...timing, name: id, arms } });
  const peak = { name: '早高峰', start: '07:00', end: '09:00', C: 150, los: 'E', fromPeriod: true };
  // The same period, but with a good plan. It settles the morning peak and says nothing of other
  // periods.
  const morning = { schemes: [{ ...peak, los: 'B' }] };
  // A junction that also stands on the arterial, for the last entry of the ledger. Its name and
  // position are copied so that the two are recognised as one.
  const [{ intersections }] = WORK_STATE.lines as Line[];
  const { name, lat, lng } = intersections[1];
  const onLine = { name, lat, lng };
  const { page } = await open({
    work: {
      lines: [...WORK_STATE.lines, { id: 'b', name: '二路', city: '上海市', intersections: [] }],
      // What an arterial runs counts, not what it has saved. The second has no timing: its later plan counts,
      // wherever it stands. The arterial of the last is deleted.
      savedPlans: [plan(1, 'line-yanggao', 60), plan(3, 'b', 15), plan(2, 'b', 60), plan(5, 'gone', 1)],
      spotLedger: [
        entry('好路口', 'B'),
        busy('差路口'),
        entry('新路口', ''),
        { ...entry('忙路口', 'B'), schemes: [peak] },
        // An earlier version has filed it.
        { ...entry('旧路口', 'B'), schemes: [{ ...peak, fromPeriod: false, fromNew: true }] },
        // All its periods have been optimised since.
        { ...busy('改好路口'), periods: [{ name: '早高峰' }], ...morning },
        { ...busy('半好路口'), periods: ['早高峰', '平峰', '夜间'].map((name) => ({ name })), ...morning },
        // Its arterial keeps a plan that serves it badly from running.
        { ...busy(onLine.name), ...onLine, periods: [{ name: '早高峰' }], schemes: [peak] },
      ],
    },
  });
  const rows = await page.locator('#congestionList .side-row').allTextContents();
  // Arterials come first, then junctions in the order of the ledger. 好路口 is missing because its B
  // stands, 改好路口 because its only period has a good plan. 半好路口 has a plan for one of three
  // periods, so the first one without is named. Line b shows 15%, from plan 3, although plan 2
  // stands after it in the list. The plan of the deleted arterial gives no row.
  expect(rows).toEqual([
    'line-yanggao较差干线绿波 · 带宽占比 0%去优化',
    'b较差干线绿波 · 带宽占比 15%去优化',
    '差路口需配时单点路口 · 服务水平 F去优化',
    '新路口需配时单点路口去优化',
    '忙路口需配时单点路口 · 早高峰服务水平 E去优化',
    '旧路口需配时单点路口 · 早高峰服务水平 E去优化',
    '半好路口需配时单点路口 · 平峰待优化去优化',
    `${name}需配时单点路口 · 早高峰服务水平 E去优化`,
  ]);
});

test('a long list of reminders stays drawn where the user has scrolled to', async ({ open }) => {
  const names = Array.from({ length: 200 }, (_, i) => `路口${i}`);
  const spotLedger = names.map((name) => ({ id: name, name, city: '上海市', plan: { name } }));
  const { page } = await open({ work: { spotLedger } });
  // The text is matched as a part, so the number has to be chosen with care: 路口15 would also find
  // 路口150 to 路口159, while 路口150 finds a single row.
  const row = page.locator('#congestionList .side-row', { hasText: '路口150' });
  // At about 55 px a row, 150 rows make 8250 px, which brings row 150 into view.
  await page.locator('#congestionList').evaluate((list) => list.scrollTo(0, 150 * 55));
  await row.waitFor();
  await page.getByRole('button', { name: '刷新提醒' }).click();
  // The refresh builds the list anew. The row is there again only if the rows are drawn for the
  // place scrolled to, not for the top.
  await expect.poll(() => row.count()).toBe(1);
});

test('looking at a saved plan leaves its arterial as it is; loading one asks first', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.selectLine('line-yanggao');
    const line = qv.qvCurLine();
    const plan = { id: 1, name: '杨高中路 · 方案1', lineId: line.id, city: '上海市', upDir: line.upDir };
    const copy = { ...plan, downDir: line.downDir, cycleTime: line.solution!.C, savedAt: '' };
    // A copy of its own, so that the changes made to the arterial further down don't reach the
    // saved plan. Otherwise the two could never differ.
    const intersections = structuredClone(line.intersections);
    // Belongs to no arterial, as its lineId is empty. Loading it later has to create one, named 老路
    // after the part of the plan's name before the dot.
    const lost = {
      ...copy,
      id: 2,
      lineId: '',
      name: '老路 · 方案1',
      intersections: structuredClone(intersections),
    };
    qv.state.savedPlans.push({ ...copy, intersections } as never, lost as never);
    qv.updateAll();
    qv.switchTab('solution');
  });
  const question = page.locator('#solmonLoadModal');
  const diagram = page.locator('#solmonTsdp');
  // Plan and arterial are still the same, so there is nothing to ask and the diagram opens at
  // once.
  await page.getByRole('treeitem', { name: '杨高中路 · 方案1' }).click();
  expect([await diagram.isVisible(), await question.isVisible()]).toEqual([true, false]);
  const time = () => page.locator('#solLiveT').textContent();
  const before = await time();
  // The time in the diagram has to run on by itself, so any other text than the first will do.
  await expect.poll(time, { timeout: 3000 }).not.toBe(before);
  const scrolled = () => diagram.locator('.sol-body').evaluate((body) => body.scrollTop);
  await diagram.locator('#schemeList').scrollIntoViewIfNeeded();
  // Leaves the diagram scrolled down on purpose: when it is opened again below, it must start at
  // the top.
  expect(await scrolled()).toBeGreaterThan(0);
  await diagram.getByRole('button', { name: '关闭' }).click();

  // The arterial has been changed since.
  const speed = () => page.evaluate(() => qv.state.lines[0].intersections[1].distance);
  await page.evaluate(() => {
    // One changed distance is enough to make plan and arterial differ, and the same click now
    // brings up the question.
    qv.state.lines[0].intersections[1].distance = 777;
    qv.updateAll();
  });
  await page.getByRole('treeitem', { name: '杨高中路 · 方案1' }).click();
  await question.getByRole('button', { name: '查看干线现状' }).click();
  // 777 is still there, so looking at the arterial as it stands has not loaded the plan over it.
  expect([await speed(), await diagram.isVisible()]).toEqual([777, true]);
  expect(await scrolled()).toBe(0);
  await diagram.getByRole('button', { name: '关闭' }).click();

  // The map has the junctions of the arterial, whatever plans were saved for before.
  const junctions = () => page.evaluate(() => qv.state.lines[0].intersections.map(({ name }) => name));
  // The saved plans still hold the second junction. The map must go by the arterial and draw one
  // lamp fewer.
  await page.evaluate(() => qv.ldDelIt(1));
  const lamps = page.locator('#solutionMap .qv-live-icon');
  await expect.poll(() => lamps.count()).toBe((await junctions()).length);
  // The event goes straight to the lamp, so it doesn't matter whether something covers it or it
  // lies out of view.
  await lamps.nth(1).dispatchEvent('click');
  expect(await page.locator('#solutionMap .mon-popup > b').textContent()).toBe((await junctions())[1]);

  // A plan without an arterial makes one, once.
  await page.evaluate(() => qv.solmonOpenTsdp(1));
  await question.getByRole('button', { name: '载入方案' }).click();
  // Opening the plan a second time finds the arterial made by the first: no second 老路 is added,
  // and no question appears.
  await page.evaluate(() => qv.solmonOpenTsdp(1));
  expect(await page.evaluate(() => qv.state.lines.map(({ name }) => name))).toEqual(['杨高中路', '老路']);
  expect(await question.isVisible()).toBe(false);
  // Once it is deleted, none is picked in its place.
  page.once('dialog', (dialog) => dialog.accept());
  // The deletion asks for confirmation. The handler above must be in place before this call, since
  // Playwright dismisses a dialog that nobody listens for.
  await page.evaluate(() => qv.deleteLine(qv.qvCurLine().id));
  await expect
    .poll(() => page.evaluate(() => !!document.querySelector('#solLegendFocus:not([hidden])')))
    .toBe(false);
  expect(await diagram.isVisible()).toBe(false);
});

test('the run player plays from the present moment, and compares one to four green waves', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as { id: string; name: string }[];
  // All run through the same junctions, so that the wave of one ends at the lamps of another.
  const lines = ['a', 'b', 'c', 'd', 'e'].map((id, i) => ({
    ...{ ...line, id, name: `${id}路`, commonCycle: i === 2 ? 120 : 90 },
  }));
  const { page } = await open({ work: { lines, currentLineId: 'b' } });
  await page.evaluate(() => qv.qvOpenQuilvaneRun());
  const chosen = () => page.locator('.rp-line.on > b').allTextContents();
  expect(await chosen()).toEqual(['b路 绿波带']);
  // Seconds by which the player is behind the program's clock: a player at 08:00:05 has 28805. The
  // margin of three seconds allows for the time between opening and reading.
  const late = await page.evaluate(() => {
    const [h, m, s] = document.getElementById('qvrClock')!.textContent.split(':').map(Number);
    return qv.qvClockSec() - (h * 3600 + m * 60 + s);
  });
  expect(Math.abs(late)).toBeLessThan(3);
  const ticked = () => page.locator('.rp-line input:checked').count();
  // Line b is the only one ticked. Taking its tick away is refused, and the count stays at one.
  await page.locator('.rp-line input').nth(1).click();
  expect(await page.locator('#toastMsg').textContent()).toBe('至少保留一条绿波带');
  expect(await ticked()).toBe(1);
  await page.getByRole('button', { name: '全选' }).click();
  // There are five lines but room for four. 全选 stops at four, and ticking the fifth is refused,
  // too.
  await page.locator('.rp-line input').nth(4).click();
  expect(await page.locator('#toastMsg').textContent()).toBe('同屏最多对比 4 条绿波带');
  expect(await ticked()).toBe(4);
  const widths = await page
    .locator('#qvrPanes svg.qv-ba-svg')
    .evaluateAll((diagrams) => diagrams.map((diagram) => Math.round(diagram.getBoundingClientRect().width)));
  // One comparison checks two things: that there are four diagrams, and that all are as wide as
  // the first.
  expect([(await chosen()).length, widths]).toEqual([4, Array(4).fill(widths[0])]);
  expect(await page.locator('#qvrPanes .wave-end').count()).toBeGreaterThan(0);
});

test('picking a city ranks its junctions by the live traffic; a failure leaves everything else alone', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as { intersections: { lat: number }[] }[];
  // The third junction lies on both lines. The five of the first line and the two of the crossing
  // therefore make six rows, not seven, and the shared row names both lines.
  const [, , shared] = line.intersections;
  const end = { ...shared, name: '金桥路口', lat: shared.lat + 0.004 };
  const crossing = { ...line, id: 'line-crossing', name: '金桥路', intersections: [shared, end] };
  const { page, map } = await open({ map: true, work: { lines: [line, crossing] } });
  const title = page.locator('#monitorSideTitle');
  expect(await title.textContent()).toBe('待优化提醒');
  await page.evaluate(() => qv.onCityChange('上海市'));
  await expect.poll(() => title.textContent(), { timeout: 10_000 }).toBe('拥堵预警');
  const rows = page.locator('.jam-row');
  expect(await rows.count()).toBe(6);
  expect(await rows.getByText('所属：杨高中路、金桥路').count()).toBe(1);
  await rows.first().click();
  expect(await page.evaluate(() => qv.monitorMap!.getZoom())).toBe(17);

  // The answers still arrive, but with a body that can't be read. This must end in a message, and
  // the earlier ranking must not stay on as if it were current.
  await page.route('**/.amap/**', (route) => route.fulfill({ body: 'rubbish' }));
  await page.getByRole('button', { name: '刷新拥堵' }).click();
  await page.getByText('实时路况服务连接超时').waitFor();
  expect([await rows.count(), map !== null]).toEqual([0, true]);
  await page.evaluate(() => qv.switchTab('monitor'));
  expect(await title.textContent()).toBe('待优化提醒');
});

test('a congested junction is ringed and listed for ten minutes, with the time of its reading', async ({
  open,
}) => {
  // The clock is under the test's control, because the age of a reading is measured in minutes.
  const { page } = await open({
    before: (p) => p.clock.install({ time: new Date('2026-12-24T08:15:30+08:00') }),
  });
  const rings = () => page.evaluate(() => [qv.congestionMarkers.length, qv.congestionData.length]);
  const told = await page.evaluate(() => {
    const [{ name, lat, lng }] = qv.qvCurLine().intersections;
    const road = {
      polyline: [
        [lng, lat],
        [lng + 0.001, lat],
      ],
      status: 3,
      speed: 9,
    };
    // Hands over a reading directly, without asking a service: one junction and one road that
    // starts at it.
    qv.finishCongestion([{ name, lat, lng, lineName: '' }], [road as never], null);
    return String(qv.congestionMarkers[0].getPopup()?.getContent());
  });
  expect(told).toContain('路况读取于 08:15');
  // The list names the junctions as they are now.
  const list = page.locator('#congestionList');
  await page.evaluate(() => qv.qvLineRenameApply('line-yanggao', '杨高大道'));
  // Gives the list a moment of the page's clock to be drawn again after the renaming.
  await page.clock.runFor(100);
  expect(await list.innerText()).toContain('所属：杨高大道');
  // Nine minutes after the reading it still counts, and drawing the map again must not remove the
  // rings.
  await page.clock.fastForward('09:00');
  await page.evaluate(() => qv.qvMonRerender());
  expect(await rings()).toEqual([2, 5]);
  // Together 10 minutes 30 seconds, past the limit. The markers go, while the five entries stay in
  // memory; the list shows a notice in their place.
  await page.clock.fastForward('01:30');
  expect(await rings()).toEqual([0, 5]);
  expect(await list.innerText()).toBe('路况读取于 08:15，已超过 10 分钟\n重新读取');
});

test('live traffic that comes late or not at all leaves the reminders where they are', async ({ open }) => {
  const { page, map, allow } = await open({ map: true });
  const title = page.locator('#monitorSideTitle');
  const asked = () => map!.requests.filter((request) => request.includes('/traffic/status')).length;
  const pickCity = () => page.evaluate(() => qv.onCityChange('上海市'));
  map!.switches.push({ path: '/v3/traffic', delayMs: 3000 });
  await pickCity();
  // The first request must be on its way with its delay of three seconds before the next switch is
  // set and the city is picked again.
  await expect.poll(asked).toBe(1);
  map!.switches.push({ path: '/v3/traffic' });
  await pickCity();
  await expect.poll(() => title.textContent()).toBe('拥堵预警');
  await page.evaluate(() => qv.switchTab('monitor'));
  // Longer than the delay of 3000 ms, so the late answer has come by now. It must not turn the
  // list back to congestion after the tab was opened anew.
  await page.waitForTimeout(3200);
  expect(await title.textContent()).toBe('待优化提醒');

  // The browser itself reports each answer with status 503 as an error, so the test has to expect
  // that message.
  allow(/Failed to load resource/);
  for (const path of ['/v3/traffic', '/trafficengine']) map!.switches.push({ path, status: 503 });
  await pickCity();
  await page.getByText('实时路况未取到').waitFor();
  expect(await title.textContent()).toBe('待优化提醒');
  await page.evaluate(() => qv.refreshTrafficLayers());
  await expect.poll(() => page.locator('#trafficBtnMonitor').getAttribute('class')).toContain('missing');
  await page.getByRole('button', { name: '重新读取' }).click();
  await page.getByText('实时路况服务连接超时').waitFor();
});
