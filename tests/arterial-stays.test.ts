/** What an engineer has set on an arterial stays as it was set, whatever else is done. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { storedParts } from './stored-parts.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * `qv` lives in the browser page, not in the test process; this line only gives it a type. It can
 * be used only inside functions handed to `evaluate` or `waitForFunction`. Those run in the page
 * and can't see variables of the test, so values have to go in as arguments.
 */
declare const qv: Registry;

const [first] = WORK_STATE.lines as { intersections: object[] }[];
/**
 * The spread and `slice` are shallow: the second arterial has its own id, name and list, but its
 * three junctions are the same objects as the first three of `first`.
 */
const other = {
  ...first,
  id: 'line-other',
  name: '世纪大道',
  intersections: first.intersections.slice(0, 3),
};

/** What was set on the arterial, and what follows from it. */
const facts = (page: Page) =>
  page.evaluate(() => {
    // The arterial is looked up by its id, so the facts can still be read while another arterial
    // is open.
    const line = qv.lineById('line-yanggao')!;
    // Plain numbers and strings come back, so snapshots can be compared with `toEqual`. `times`
    // holds what each junction stores, `running` what `itEffPhases` makes of it; a junction
    // without an overlap gives an empty string.
    return {
      cycle: line.commonCycle,
      spacings: line.intersections.map((it) => it.distance),
      times: line.intersections.map((it) => it.phases.map((p) => `${p.k} ${p.time}`)),
      running: line.intersections.map((it) => qv.itEffPhases(it).map((p) => `${p.k} ${p.time}`)),
      overlaps: line.intersections.map((it) => it.overlapArrangement?.label ?? ''),
    };
  });
/**
 * Offsets are read apart from `facts`, because they are compared only from the move onwards, while
 * `facts` is also compared across the move.
 */
const offsets = (page: Page) =>
  page.evaluate(() => qv.lineById('line-yanggao')!.solution!.rows.map((row) => row.offsetShown));

// One long story whose steps build on each other: `set` is the state after typing, `moved` the
// state after the drag, and each later step has to come back to `moved`.
test('typed spacings, times, overlap and cycle outlast moves, other settings, a reload and 载入', {
  timeout: 90_000,
}, async ({ open }) => {
  const { page } = await open({ work: { lines: [first, other] } });
  const enter = async (field: ReturnType<Page['locator']>, text: string) => {
    await field.fill(text);
    await field.press('Enter');
  };
  // The detected directions are marked as chosen by hand, so that they count as a setting like the
  // typed values.
  await page.evaluate(() => {
    const line = qv.qvCurLine();
    qv.autoDetectDirs(line, true);
    line.dirManuallySet = true;
  });
  await page.locator('.tab-btn[data-tab="config"]').click();

  // A junction's own times, typed in the editor. They add up to another cycle, which becomes the common one. The click that
  // saves ends the typing.
  await page.evaluate(() => qv.openLineDetail());
  // The four phases add up to 48 + 18 + 30 + 14 = 110 s at each of the five junctions, which is
  // the cycle that the message and `set` have to show.
  for (const junction of [0, 1, 2, 3, 4]) {
    const card = page.locator('#ldBody .ld-card').nth(junction);
    await card.getByRole('button', { name: '自定义' }).click();
    for (const [row, time] of [48, 18, 30, 14].entries())
      await card.locator('tbody tr').nth(row).locator('input[type="number"]').fill(String(time));
  }
  await page.getByRole('button', { name: '保存并关闭' }).click();
  const message = await page.locator('#toastMsg').textContent();
  expect(message).toMatch(/^干线配置已保存.*；各路口周期都是 110s，公共周期随之改为 110s$/);
  await page.evaluate(() => qv.qvGotoConfigOptimize());
  // Spacing i is the way from junction i - 1 to junction i. The first junction has none, so field
  // 0 belongs to junction 1.
  const spacing = (i: number) =>
    page
      .locator('#schematicBody')
      .getByLabel('间距')
      .nth(i - 1);
  for (const [i, metres] of [620, 455, 710, 530].entries()) await enter(spacing(i + 1), String(metres));
  // An emptied field keeps what it held.
  await enter(spacing(2), '');
  expect(await spacing(2).inputValue()).toBe('455');

  // Phases that were set by hand run as they were set, until an overlap is asked for.
  expect((await facts(page)).overlaps).toEqual(['', '', '', '', '']);
  // The third junction alone gets an overlap, so the other four labels must stay empty. The radio
  // button is reached through the parent of the element that bears the title.
  const junction = page.locator('#cfgSolOverlap .ol-junction').nth(2);
  await junction.getByTitle('上行搭接·通行在前').locator('..').getByRole('radio').click();
  const set = await facts(page);
  // Each junction must still have four phases, the first with 48 s. The other three only have to
  // be there; later comparisons with `set` pin their exact values.
  expect(set).toMatchObject({
    cycle: 110,
    spacings: [0, 620, 455, 710, 530],
    times: Array(5).fill([expect.stringMatching(/ 48$/), ...Array(3).fill(expect.anything())]),
    overlaps: ['', '', '上行搭接·通行在前', '', ''],
  });

  // The plan is saved before the drag. Loading it at the end therefore shows whether a plan leaves
  // a junction that has moved since in its new place.
  await page.getByRole('button', { name: '保存方案' }).first().click();
  const issued = await page.locator('#savePlanModal .tip b').last().textContent();
  await page.getByRole('button', { name: '确定并保存' }).click();
  expect(issued).toBe('00:00–23:59 · 每日');
  expect(await page.locator('#toastMsg').textContent()).toContain(`已按 ${issued} 写入路口台账`);

  // A move changes the way to the neighbours alone, by as much as on the map.
  await expect.poll(() => page.locator('#mapContainer .leaflet-marker-icon').count()).toBeGreaterThan(4);
  // The map comes to rest after the way back to it.
  const marker = (await atRest(() =>
    page.locator('#mapContainer .leaflet-marker-icon').nth(1).boundingBox(),
  ))!;
  // The pointer takes the marker at the middle of its width, 14 pixels below its top edge.
  const [x, y] = [marker.x + marker.width / 2, marker.y + 14];
  await page.mouse.move(x, y);
  await page.mouse.down();
  // The drag goes 12 pixels to the right in two legs of four steps, so the map gets a series of
  // mouse moves between press and release.
  await page.mouse.move(x + 6, y, { steps: 4 });
  await page.mouse.move(x + 12, y, { steps: 4 });
  await page.mouse.up();
  // The spacings that the dialog promises are read before it is confirmed, to be compared with
  // those that really result.
  const promised = await page.locator('#qvMovePtModal dd b').allTextContents();
  await page.getByRole('button', { name: '确认移动' }).click();
  const moved = await facts(page);
  // The first entry is skipped, as it is the 0 of the first junction. The next two are the ways on
  // either side of the moved one.
  const [, before, after] = moved.spacings;
  expect(promised).toEqual(expect.arrayContaining([`${before} m`, `${after} m`]));
  // The way before the junction must change, but by less than 60 m. What it gains the way after it
  // loses: their sum stays within 3 m of 620 + 455 = 1075.
  expect(Math.abs(before - 620)).toBeLessThan(60);
  expect(before).not.toBe(620);
  expect(Math.abs(before + after - 620 - 455)).toBeLessThan(3);
  // Spacings are blanked on both sides, so that everything else is compared exactly with the state
  // before the move.
  expect({ ...moved, spacings: 0 }).toEqual({ ...set, spacings: 0 });
  expect(moved.spacings.slice(3)).toEqual([710, 530]);
  const offsetsMoved = await offsets(page);

  // Settings are changed for another arterial, which is then optimised with them.
  await page.locator('#lineList .at-label', { hasText: '世纪大道' }).locator('..').click();
  await page.evaluate(() => qv.configShowDetail('line-other'));
  // The 3 that is typed reads back as 5.
  await enter(page.locator('#minOverlapTime'), '3');
  expect(await page.locator('#minOverlapTime').inputValue()).toBe('5');
  await page.locator('#selDirection').selectOption('outbound');
  await page.locator('#selPhaseScheme').selectOption('sync');
  await page.getByRole('button', { name: '最优计算' }).first().click();
  // The direction, phase scheme and calculation of the other arterial must leave no trace in this
  // one.
  expect(await facts(page)).toEqual(moved);

  await page.reload();
  expect(await facts(page)).toEqual(moved);
  expect(await offsets(page)).toEqual(offsetsMoved);

  // A plan brings back what was typed since, but no junction to where it doesn't lie, and no name that it had before it was
  // renamed on another computer.
  const place = () =>
    page.evaluate(() => {
      const { lng, name } = qv.lineById('line-yanggao')!.intersections[1];
      return [lng, name];
    });
  // Only the longitude is kept for later. The name is changed in the next step, and the new one
  // has to survive the loading.
  const [lng] = await place();
  await page.evaluate(() => {
    qv.lineById('line-yanggao')!.intersections[1].name = '东站路口';
    // The arterial is selected first, since `schSetSeg` and `ldSetSpeed` are not told which one
    // they act on. The last spacing goes from 530 to 700 and both speeds from 40 to 45, the very
    // changes that the message must report as taken back.
    qv.selectLine('line-yanggao');
    qv.schSetSeg(4, 'dist', '700');
    for (const way of ['up', 'down']) qv.ldSetSpeed(way, '45');
    // Plans of earlier versions lack what then has the usual value.
    for (const it of qv.state.savedPlans[0].intersections!) Object.assign(it, { inSpeed: undefined });
  });

  await page.evaluate(() => {
    qv.switchTab('solution');
    qv.openSchemeListPop();
  });
  await page.locator('#schemeListModal').getByRole('button', { name: '载入' }).first().click();
  // The typed 700 gives way to the plan's 530, yet the spacings beside the moved junction stay as
  // the drag left them.
  expect(await facts(page)).toEqual(moved);
  expect(await offsets(page)).toEqual(offsetsMoved);
  expect(await place()).toEqual([lng, '东站路口']);
  await expect
    .poll(() => page.locator('#toastMsg').textContent())
    .toMatch(/700 → 530 m；设计速度随方案改回：上行 45 → 40、下行 45 → 40 km\/h/);
});

// Two plans with different junctions and opposite directions are loaded in turn. A question must
// come up when loading would change the junctions or a chosen direction, and the loading waits for
// the answer.
test('a plan from before a street was rebuilt says what it takes back, and is loaded only then', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [first, { ...other, intersections: [] }] } });
  const names = () => page.evaluate(() => qv.qvCurLine().intersections.map(({ name }) => name));
  // Cycle and hours are set before the save, because the plan takes them from the current
  // arterial. `as const` keeps the tuple's types apart, so that `C` stays a number in the page.
  const save = (name: string, C: number, start: string, end: string) =>
    page.evaluate(
      ([name, C, start, end]) => {
        qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
        qv.saveCurrentPlanExec(0, name);
      },
      [name, C, start, end] as const,
    );
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail('line-yanggao');
    qv.autoDetectDirs(qv.qvCurLine(), true);
    // Each side of the street keeps its speed, whichever way is up.
    qv.ldSetSpeed('up', '50');
  });
  await save('早高峰', 90, '07:00', '09:00');
  const before = await names();
  await page.evaluate(() => {
    qv.openLineDetail();
    // One of five junctions goes and one is added at the end, so the new one has index 4. Nothing
    // counts until `applyLineDetail`.
    qv.ldDelIt(1);
    qv.ldAddIt();
    qv.ldSetIt(4, 'name', '新桥路口');
    qv.ldSetUpDir('西');
    qv.applyLineDetail();
    qv.configShowDetail('line-yanggao');
  });
  await save('平峰', 110, '09:00', '17:00');
  const rebuilt = await names();
  // With the upward direction turned to the west the list runs the other way round, which puts the
  // junction that was added last in front.
  expect(rebuilt).toEqual(['新桥路口', ...before.toSpliced(1, 1).reverse()]);

  // The advice to load the plan of these hours holds all the same.
  const card = page.locator('#qvSchedBoxSol');
  // The hours are set to those of 「早高峰」, so that the card offers to load that plan.
  await card.getByLabel('开始时间').fill('07:00');
  await card.getByLabel('结束时间').fill('09:00');
  await card.getByRole('button', { name: '载入' }).click();
  const question = page.locator('#planLoadModal');
  expect(await question.locator('p').allTextContents()).toEqual([
    `方案「早高峰」的路口或方向与干线现在的不同。载入方案会用它覆盖干线现在的配置：移除「新桥路口」，加入「${before[1]}」，上行方向改为东。`,
    '要保留现在的路口和方向，请在载入后改回来，再保存方案。干线现在的方案会留在「历史方案」中。',
  ]);
  await question.getByRole('button', { name: '取消' }).click();
  expect(await names()).toEqual(rebuilt);

  // An empty `asked` means that no question is expected and the plan loads at once. Otherwise the
  // question must contain that text and is confirmed. The arterial then bears the name of the
  // plan.
  const load = async (name: string, asked: string) => {
    await page.evaluate(() => qv.openSchemeListPop());
    const item = page.locator('#schemeListModal .plan-item', { hasText: name });
    await item.getByRole('button', { name: '载入' }).click();
    if (asked) expect(await question.locator('p').first().textContent()).toContain(asked);
    if (asked) await question.getByRole('button', { name: '载入方案' }).click();
    expect(await page.evaluate(() => qv.qvCurLine().name)).toBe(name);
  };
  await load('平峰', '');
  await load('早高峰', '上行方向改为东');
  expect(await names()).toEqual(before);
  await load('早高峰', '');
  // Directions that nobody has chosen follow the street by themselves.
  await page.evaluate(() => {
    // With the mark gone, the question may speak of junctions only: the full stop at the end of
    // the text expected next leaves no room for a change of direction.
    qv.qvCurLine().dirManuallySet = false;
  });
  await load('平峰', `移除「${before[1]}」，加入「新桥路口」。`);

  // Its junctions go on with a trial that was saved in its place, though nothing else is left of that.
  const message = page.locator('#toastMsg');
  const LACKING = '已载入方案：平峰；该时段已下发的配时与本方案不同，保存会用本方案取代它';
  expect(await message.textContent()).toBe('已载入方案：平峰；干线「早高峰」随方案改名为「平峰」');
  // The trial takes the same hours with 92 s instead of 110 s. It becomes the third plan, hence
  // index 2 for the deletion, and `confirm` is replaced because an unanswered dialog would count
  // as a refusal.
  await save('试算', 92, '09:00', '17:00');
  await page.evaluate(() => {
    globalThis.confirm = () => true;
    qv.deletePlan(2);
  });
  await load('平峰', '');
  expect(await message.textContent()).toBe(LACKING);
  await load('早高峰', '加入');
  // Noon lies within 09:00–17:00, so this gives the cycle that the first junction runs in the
  // hours of 「平峰」, whichever plan is loaded in the editor.
  const atNoon = () =>
    page.evaluate(() => {
      const entry = qv.qvEntryOf(qv.qvCurLine().intersections[0])!;
      return qv.qvRunsNow(entry, new Date('2026-12-24T12:00')).C;
    });
  expect(await atNoon()).toBe(92);
  await load('平峰', '加入');
  // Saving 「平峰」 again issues its 110 s in place of the trial's 92 s. The older plan of that name
  // is then deleted, and the junctions must keep the new times all the same.
  await save('平峰', 110, '09:00', '17:00');
  await page.evaluate(() => qv.deletePlan(1));
  await load('早高峰', '加入');
  expect(await atNoon()).toBe(110);
  await load('平峰', '加入');
  expect(await message.textContent()).not.toContain('已下发的配时');

  // Whose plan it is stands there, also once the arterial has gone elsewhere, and when it was to run. Plans of earlier versions
  // don't know that.
  const told = () => page.locator('#schemeListModal .plan-item small:last-child').allTextContents();
  await page.evaluate(() => {
    qv.saveCurrentPlanExec(0, '平峰 · 方案3', '全天');
    // Without its schedule this plan looks like one of an earlier version, so its line of figures
    // must end without any hours.
    delete qv.state.savedPlans[1].schedule;
    qv.openSchemeListPop();
  });
  const [from, to] = [before[0], before.at(-1)];
  const saved = expect.stringMatching(/^20\d\d/);
  expect((await told()).map((text) => text.split(' · '))).toEqual([
    [`${from} – ${to}`, saved],
    [`新桥路口 – ${from}`, saved],
    [saved, '备注：时间段 全天'],
  ]);
  const figures = await page.locator('#schemeListModal .plan-item b + small').allTextContents();
  // The text is cut after the downward seconds, so the calculated figures themselves don't matter
  // here.
  expect(figures.map((text) => text.split(/ \/ 下行 \d+s/)[1])).toEqual([
    ' · 保存时下发 07:00–09:00',
    '',
    ' · 保存时下发 09:00–17:00',
  ]);
  await page.evaluate(() => qv.deleteLine('line-yanggao'));
  await expect
    .poll(async () => (await told()).filter((text) => text.includes('干线已不存在 · ')).length)
    .toBe(3);
});

test('a direction that was chosen for an arterial waits for its calculation, there alone', async ({
  open,
}) => {
  const { page } = await open({ work: { lines: [first, other] } });
  // The direction and weights that are set stand beside those of the last solution, so a choice
  // that still waits for its calculation shows as a difference. The second window can be passed in
  // place of `page`.
  const shown = (window = page) =>
    window.evaluate(() => {
      const { mode, wUp } = qv.qvCurLine().solution ?? {};
      return `${qv.state.direction} ${qv.weightText()}, solved ${mode} ${Math.round((wUp ?? 0) * 100)}`;
    });
  // Assigning `value` fires no event, so the handler is called by hand.
  const choose = (mode: string) =>
    page.evaluate((mode) => {
      qv.switchTab('config');
      qv.configShowDetail('line-yanggao');
      Object.assign(document.querySelector('#selDirection')!, { value: mode });
      qv.onDirectionChange();
    }, mode);
  // Both arterials start with a two-way solution, which later steps can tell from a direction that
  // was merely chosen.
  await page.evaluate(() => {
    for (const id of ['line-other', 'line-yanggao']) {
      qv.selectLine(id);
      qv.optimizeNow();
    }
  });
  await choose('outbound');
  // The choice has to reach the storage before the reload, or it could be lost with the page.
  await expect.poll(async () => (await storedParts(page)).get('view')).toContain('outbound');
  await page.reload();
  await page.waitForFunction(() => (globalThis as { qv?: Registry }).qv?.state.lines.length === 2);
  await page.evaluate(() => {
    qv.onMinBandChange(6);
    qv.selectLine('line-other');
  });
  await expect.poll(() => shown()).toBe('two-way 50:50, solved two-way 50');
  await page.evaluate(() => {
    // That chooses no direction.
    qv.onMinOverlapChange();
    qv.selectLine('line-yanggao');
  });
  // The choice has survived the reload and the visit to the other arterial, but the solution is
  // still the old one.
  await expect.poll(() => shown()).toBe('outbound 100:0, solved two-way 50');

  // Another window looks at another arterial.
  const beside = await page.context().newPage();
  // A page of the same context shares its storage with the first, so both windows work on the same
  // data.
  await beside.goto(page.url());
  await beside.waitForFunction(() => (globalThis as { qv?: Registry }).qv?.state.lines.length === 2);
  await beside.evaluate(() => qv.selectLine('line-other'));
  await expect.poll(() => shown(beside)).toBe('two-way 50:50, solved two-way 50');
  await beside.evaluate(() => {
    Object.assign(document.querySelector('#selDirection')!, { value: 'inbound' });
    qv.onDirectionChange();
    qv.optimizeNow();
  });
  // The solution from the second window arrives here, while the arterial that is open in this one
  // keeps its own waiting choice.
  await expect.poll(() => page.evaluate(() => qv.lineById('line-other')!.solution!.mode)).toBe('inbound');
  expect(await shown()).toBe('outbound 100:0, solved two-way 50');
  await page.evaluate(() => qv.selectLine('line-other'));
  await expect.poll(() => shown()).toBe('inbound 0:100, solved inbound 0');
  await page.evaluate(() => qv.selectLine('line-yanggao'));
  await expect.poll(() => shown()).toBe('outbound 100:0, solved two-way 50');
  await page.evaluate(() => qv.optimizeNow());
  expect(await shown()).toMatch(/^outbound 100:0, solved outbound/);
  await beside.close();

  // A file brings its own, for an arterial that was never solved too.
  const load = (settings: object) =>
    page.evaluate(
      async ([lines, settings]) => {
        globalThis.confirm = () => true;
        const text = JSON.stringify({ lines, ...settings });
        await qv.importConfigFile(new File([text], '配置.json'));
        qv.switchTab('solution');
      },
      [[first], settings] as const,
    );
  // Weights of 0.8 and 0.2 show as 80:20. A one-way direction without weights gives 0:100, and a
  // file without settings gives 50:50 instead of keeping the inbound of the file before it.
  await load({ direction: 'two-way', outWeight: 0.8, inWeight: 0.2 });
  expect(await shown()).toBe('two-way 80:20, solved two-way 80');
  await load({ direction: 'inbound' });
  expect(await shown()).toMatch(/^inbound 0:100, solved inbound/);
  await load({});
  expect(await shown()).toBe('two-way 50:50, solved two-way 50');
});

test('whoever signs in next finds his own arterial and city, and no direction that was chosen before him', async ({
  open,
}) => {
  const isSaved = (page: Page) =>
    expect.poll(() => page.locator('#cloudSyncTip').textContent()).toContain('已保存');
  const li = await open({ account: { id: 'u_2', username: 'li', role: 'user' } });
  await li.page.evaluate(() => qv.optimizeNow());
  await isSaved(li.page);

  // Another arterial of the same id lies in another city, and is open when its user leaves.
  const intersections = first.intersections.map((it, i) => ({ ...it, lat: 31.3, lng: 120.6 + i / 200 }));
  const line = { ...first, name: '人民路', city: '苏州市', prov: '江苏省', intersections };
  const { page } = await open({ beside: li, work: { lines: [line], city: '苏州市' } });
  // The other user must be known in this window before he can sign in here.
  await expect.poll(() => page.evaluate(() => qv.qvUserById('u_2')?.username)).toBe('li');
  await page.evaluate(() => {
    qv.onCityChange('苏州市');
    qv.optimizeNow();
    qv.switchTab('config');
    qv.configShowDetail('line-yanggao');
  });
  await page.locator('#selDirection').selectOption('outbound');
  await isSaved(page);
  // Both arterials have the id `line-yanggao`, so a direction kept by id alone would pass from one
  // user to the next. City, name and direction must all be those of li.
  await page.evaluate(() => {
    qv.qvLogout();
    qv.qvLogin('li', 'green-wave');
  });
  const shown = () => page.evaluate(() => [qv.state.city, qv.qvCurLine().name, qv.state.direction]);
  await expect.poll(shown).toEqual(['上海市', '杨高中路', 'two-way']);
  await page.evaluate(() => qv.optimizeNow());
  expect(await page.evaluate(() => qv.qvCurLine().solution!.mode)).toBe('two-way');
});
