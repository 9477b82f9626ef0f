/** Laying an arterial on the map, naming, moving and editing it, by mouse and by keyboard. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Intersection } from '../app/core/model/line.ts';
import { qvKm } from '../app/geo/distance.ts';
import { drivenBand } from './drive.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * The name exists in the page, not in the test process. Functions handed to page.evaluate run in
 * the browser and find it there, while a use outside of them would type-check and then fail with a
 * ReferenceError.
 */
declare const qv: Registry;

/**
 * Reads the toast's text without asking whether the toast is still visible or whether its text is
 * new. Where the message arrives later, the caller has to poll.
 */
const message = (page: Page) => page.locator('#toastMsg').textContent();
const names = (page: Page) => page.evaluate(() => qv.qvCurLine().intersections.map((it) => it.name));

/** Window position of a point given by its shares of the map's width and height. */
async function onMap(page: Page, x: number, y: number): Promise<[number, number]> {
  // The box is measured at each call, so a layout that has changed in between does no harm. A map
  // that isn't visible has no box, and the next line then throws.
  const box = (await page.locator('#mapContainer').boundingBox())!;
  return [box.x + box.width * x, box.y + box.height * y];
}

/**
 * Without a name, or with an empty one, the dialog's own content is confirmed as it stands. The
 * function returns after the click and doesn't wait for a name that is fetched, so callers poll
 * for names of that kind.
 */
async function placeJunction(page: Page, x: number, y: number, name?: string): Promise<void> {
  await page.mouse.dblclick(...(await onMap(page, x, y)));
  if (name) await page.locator('#qvAddPtName').fill(name);
  await page.locator('#qvAddPtModal .btn.main').click();
}

test('a new arterial is laid on the map, named by its crossings, and saved through the wizard', async ({
  open,
}) => {
  const { page } = await open({ map: true });
  await page.locator('.tab-btn[data-tab="config"]').click();
  await page.getByRole('button', { name: '+ 新建干线' }).first().click();
  await expect.poll(() => page.locator('#qvWizStep').textContent()).toBe('2/5');
  await page.getByRole('button', { name: '下一步', exact: true }).click();
  // The step before has just been left with no junction on the line, and the refusal has to give
  // the minimum of two.
  expect(await message(page)).toContain('至少要有 2 个路口才能算绿波');
  await page.locator('#qvWiz [data-click="qvWizClose"]').click();

  await placeJunction(page, 0.3, 0.6);
  // Quotes, a tag and an emoji in one name show whether it is kept as plain text. It is compared
  // letter by letter here and again after the move.
  await placeJunction(page, 0.5, 0.6, '"我的" <b>路口🚦');
  await placeJunction(page, 0.7, 0.6);
  await expect
    .poll(() => names(page))
    .toEqual([expect.stringMatching(/交叉口$/), '"我的" <b>路口🚦', expect.stringMatching(/交叉口$/)]);
  // A spacing is the distance in metres to the junction before, so the first entry is 0 and three
  // junctions yield two real distances.
  const spacing = await page.evaluate(() => qv.qvCurLine().intersections.map((it) => it.distance));
  expect(spacing[0]).toBe(0);
  expect(Math.min(spacing[1], spacing[2])).toBeGreaterThan(100);

  // A cancelled double-click and a cancelled drag leave the line alone; a confirmed drag moves its spacings.
  await page.mouse.dblclick(...(await onMap(page, 0.4, 0.3)));
  // Of a double click here, the second one hits the map.
  await page.getByRole('button', { name: '取消', exact: true }).dblclick();
  // Drags the second marker 60 pixels to the right, in small steps so that the map sees a movement
  // and not a click. The marker is measured anew each time, because the first drag is taken back
  // and the second must start from where the marker then stands.
  const drag = async () => {
    const marker = (await page.locator('#mapContainer .leaflet-marker-icon').nth(1).boundingBox())!;
    const [x, y] = [marker.x + marker.width / 2, marker.y + 14];
    await page.mouse.move(x, y);
    await page.mouse.down();
    await page.mouse.move(x + 30, y, { steps: 4 });
    await page.mouse.move(x + 60, y, { steps: 4 });
    await page.mouse.up();
  };
  const second = page.locator('#mapContainer .leaflet-marker-icon').nth(1);
  // Leaflet positions a marker through its CSS transform, so an equal string after Escape means
  // that the marker is back on the same pixel.
  const place = await second.evaluate((el) => el.style.transform);
  await drag();
  await page.keyboard.press('Escape');
  expect(await second.evaluate((el) => el.style.transform)).toBe(place);
  expect(await page.evaluate(() => qv.qvCurLine().intersections.map((it) => it.distance))).toEqual(spacing);
  await drag();
  await page.getByRole('button', { name: '确认移动' }).click();
  const moved = await page.evaluate(() => qv.qvCurLine().intersections.map((it) => it.distance));
  // The three junctions lie on one horizontal line. Moving the middle one to the right therefore
  // lengthens the distance to the first and shortens the one to the third.
  expect(moved[1]).toBeGreaterThan(spacing[1]);
  expect(moved[2]).toBeLessThan(spacing[2]);
  expect((await names(page))[1]).toBe('"我的" <b>路口🚦');

  // What is changed after a plan was saved gets a plan of its own, and what isn't gets none.
  for (const [speed, plans] of [
    ['40', 1],
    ['55', 2],
    ['55', 2],
  ] as const) {
    // The wizard is entered at its third of five steps, which is why two clicks on 下一步 and one on
    // 完成配置 bring it to its end. The three rounds save speed 40 as plan 1, 55 as plan 2, and 55
    // again without a further plan.
    await page.evaluate(() => {
      qv.switchTab('config');
      qv.qvWizOpen(3);
    });
    await page.locator('#qvWizBody select').selectOption('西');
    await page.locator('#qvWizBody').getByLabel('上行速度').fill(speed);
    for (const name of ['下一步', '下一步', '完成配置'])
      await page.getByRole('button', { name, exact: true }).click();
    // Plan count and direction are polled as one pair, so both must hold at the same moment before
    // the next round opens the wizard again.
    await expect
      .poll(() => page.evaluate(() => [qv.state.savedPlans.length, qv.qvCurLine().upDir]))
      .toEqual([plans, '西']);
  }
  await page.reload();
  expect(await names(page)).toHaveLength(3);

  // The street goes on: the map stays where its next junctions are laid.
  await page.locator('.tab-btn[data-tab="config"]').click();
  // Centre and zoom are joined into a string, since a map object can't be compared across the
  // browser boundary but text can.
  const view = () => page.evaluate(() => `${qv.configMap?.getCenter()} ${qv.configMap?.getZoom()}`);
  await atRest(view);
  // Without animation the new centre stands at once and can be read in the next line. The void
  // drops the map that panBy returns, which evaluate would otherwise try to send back to the test.
  await page.evaluate(() => void qv.configMap!.panBy([700, 0], { animate: false }));
  const there = await view();
  for (const x of [0.35, 0.55]) {
    await placeJunction(page, x, 0.6);
    expect(await atRest(view)).toBe(there);
  }
  expect(await names(page)).toHaveLength(5);
});

test('a failing or slow naming service costs no name', async ({ open }) => {
  const { page, map } = await open({ map: true });
  const naming = { path: '/v3/geocode/regeo' };
  map!.switches.push({ ...naming, answer: 'error' });
  // The line starts with five junctions, so the added one has index 5 and gets the name 路口6.
  // Asking for its name is refused until it has been placed on the map.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail();
    qv.ldAddIt();
    // Where the program has put it, the map would name it after a stranger.
    qv.qvItRename(5);
  });
  expect(await message(page)).toBe('该路口还没有地图坐标，请先在地图上选点');
  // A shift of 0.001 degrees counts as placing the junction by hand. The second attempt therefore
  // reaches the naming service, which is set to fail, and the old name has to survive that.
  await page.evaluate(() => {
    const it = qv.qvCurLine().intersections[5];
    qv.qvJunctionMoved(it, qv.qvCurLine(), it.lat, it.lng - 0.001);
    qv.qvItRename(5);
  });
  await expect.poll(() => message(page)).toBe('该位置未取到道路名，请手工填写');
  expect((await names(page))[5]).toBe('路口6');

  // Nobody waits for a name any more who types one, or closes the editor without saving.
  map!.switches.length = 0;
  // Holds the release of the request that is being kept back. It is undefined while none is
  // waiting.
  let answer: (() => void) | undefined;
  // Each naming request stops here until the test calls answer, so the test decides what happens
  // in the page between question and reply.
  await page.route(/geocode\/regeo/, async (route) => {
    await new Promise<void>((go) => {
      answer = go;
    });
    await route.continue();
  });
  // Runs the given work while a naming request is pending, then lets the reply through. Resetting
  // answer first matters: a release left over from an earlier round would pass for the new
  // request, and the work could run too early.
  const whileAsked = async (work: () => Promise<unknown>) => {
    answer = undefined;
    await page.locator('[data-click="qvItRename"]').last().click();
    await expect.poll(() => answer).toBeDefined();
    await work();
    // The wait is set up before the request is released, otherwise a quick reply could pass
    // unnoticed and the test would hang until its timeout.
    const answered = page.waitForResponse(/geocode\/regeo/);
    answer!();
    await (await answered).finished();
    // The reply has arrived, but the page still needs a moment to handle it. A name wrongly
    // written by the late reply would show up within this pause.
    await page.waitForTimeout(100);
  };
  const field = page.locator('.ld-it-name').last();
  await whileAsked(() => field.fill('人民广场'));
  await field.press('Tab');
  expect((await names(page))[5]).toBe('人民广场');
  // Saving makes 人民广场 the stored name, so closing the reopened editor without saving has a known
  // name to return to.
  await page.evaluate(() => {
    qv.applyLineDetail();
    qv.openLineDetail();
  });
  await whileAsked(async () => {
    // An unrelated edit gives the editor something unsaved, so that closing it raises the question
    // answered below.
    await page.evaluate(() => qv.ldSetIt(0, 'roadWidth', '44'));
    await page.locator('#lineDetailModal .close-btn').click();
    await page.getByRole('button', { name: '不保存关闭' }).click();
  });
  // The toast still shows the text from the start of the request. The late reply has thus changed
  // neither the name nor the message.
  expect([(await names(page))[5], await message(page)]).toEqual(['人民广场', '正在按地图位置取名…']);
});

test('phases are edited by keyboard alone, and closing without saving takes them back', async ({ open }) => {
  const { page } = await open({ size: [1100, 680] });
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail();
    qv.ldSetPhaseMode(0, 'custom');
  });
  // A locator is looked up again at each use, so it finds the current input even after the table
  // has been redrawn. It counts rows in the first junction's card.
  const time = (row: number) =>
    page.locator('#ldBody .ld-card').first().locator('tbody tr').nth(row).locator('input[type="number"]');
  // This is the input's text, which is why the stored number is turned into a string for the
  // comparison after closing.
  const before = await time(0).inputValue();
  await time(0).focus();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('60');
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => qv.qvCurLine().intersections[0].phases[0].time)).toBe(60);
  // The redraw after the change keeps the place that Tab has reached.
  const focused = () => page.evaluate(() => document.activeElement?.getAttribute('data-click'));
  expect(await focused()).toBe('ldPhaseMove');
  // The first Tab has reached one move button and this one reaches the next. Enter there moves the
  // row down: the 60 typed into row 0 is afterwards found in row 1.
  await page.keyboard.press('Tab');
  await page.keyboard.press('Enter');
  await expect.poll(() => time(1).inputValue()).toBe('60');

  // A button that is pressed right after typing is not lost in the redraw that the typing causes.
  await time(2).fill('33');
  await page
    .locator('#ldBody .ld-card')
    .first()
    .locator('tbody tr')
    .nth(2)
    .getByRole('button', { name: '上移' })
    .click();
  await expect.poll(() => time(1).inputValue()).toBe('33');

  await page.locator('#lineDetailModal .close-btn').click();
  await page.getByRole('button', { name: '不保存关闭' }).click();
  expect(await page.evaluate(() => String(qv.qvCurLine().intersections[0].phases[0].time))).toBe(before);

  // What was typed right before Escape is an edit as well, and not taken over without a question.
  await page.evaluate(() => qv.openLineDetail());
  // The field still has the focus when Escape is pressed. Were the editor to close without asking,
  // the button in the next step would not appear and the test would fail there.
  await page.locator('.ld-card').first().getByLabel('路口宽度').fill('44');
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '不保存关闭' }).click();
  expect(await page.evaluate(() => qv.qvCurLine().intersections[0].roadWidth)).toBe(30);

  // Saved, the phases share the common cycle: whoever has typed other times is told, and has time to read it.
  const shownFor = await page.evaluate(async () => {
    qv.openLineDetail();
    qv.ldPhaseTime(0, 0, '60');
    // Empties the toast, so that the message read further down can't stem from an earlier action.
    qv.showToast('');
    qv.applyLineDetail();
    const since = performance.now();
    const toast = document.getElementById('toast')!;
    // Visibility is checked every 50 ms, so the measured time may be slightly longer than the real
    // one. The clock runs in the page and is free of delays between test and browser.
    while (toast.checkVisibility()) await new Promise((next) => setTimeout(next, 50));
    return performance.now() - since;
  });
  expect(shownFor).toBeGreaterThan(2600);
  const name = await page.evaluate(() => qv.qvCurLine().intersections[0].name);
  expect(await message(page)).toContain(`「${name}」的相位时间已归一到公共周期`);
  // Drawn anew, the map still names its junctions.
  const labels = page.locator('#mapContainer .rt-name');
  // One visible label is enough here. Others may be hidden without failing the test.
  expect(await labels.evaluateAll((all) => all.map((label) => getComputedStyle(label).visibility))).toContain(
    'visible',
  );
});

test('干线详情 stays open with the reason why a name is refused, and saves at the next click', async ({
  open,
}) => {
  // A junction of the same name in another city's archive is what makes 中山路口 a refused name in the
  // first round.
  const elsewhere = { id: 'SL1', name: '中山路口', city: '苏州市', lat: 31.3, lng: 120.6 };
  const { page } = await open({ work: { spotLedger: [elsewhere] } });
  await page.evaluate(() => qv.switchTab('config'));
  const before = await names(page);
  const save = page.getByRole('button', { name: '保存并关闭' });
  const savedAt = () => page.evaluate(() => qv.qvCurLine().savedAt);
  for (const [name, why] of [
    ['中山路口', '苏州市已有名为「中山路口」的另一个路口，请换一个名称'],
    ['', '路口名称不能为空'],
  ]) {
    await page.evaluate(() => {
      // With the time of saving emptied, any save in this round would leave a trace. It must still
      // be empty after the double click.
      qv.qvCurLine().savedAt = '';
      qv.openLineDetail();
    });
    await page.locator('.ld-it-name').nth(1).fill(name);
    // The first click takes the typed name out of the field and is refused. The second belongs to
    // the same double click and must not count as consent, so the editor stays open until the
    // separate click below.
    await save.dblclick({ delay: 50 });
    expect([await message(page), await save.isVisible(), await savedAt()]).toEqual([why, true, '']);
    await save.click();
    expect([await message(page), await save.isVisible()]).toEqual([
      expect.stringContaining('干线配置已保存'),
      false,
    ]);
    // The line was saved without the refused name, and the junction has its former one.
    expect(await names(page)).toEqual(before);
  }
});

test('undoing the phase order finds its junctions after others were added and deleted', async ({ open }) => {
  const { page } = await open();
  const phases = await page.evaluate(() => {
    const line = qv.qvCurLine();
    // The first phase's time marks its junction: 30 for the first, 31 for the second and so on.
    // After index 1 is deleted, a backup matched by position would give 31 to the junction that
    // should have 32.
    line.intersections.forEach((it, i) => {
      it.phases = [
        { k: 'ns_str', time: 30 + i, coord: false },
        { k: 'ew_str', time: 40, coord: true },
      ];
    });
    qv.ldAutoOrderAll();
    qv.ldDelIt(1);
    // A second call undoes the first, as the expected order with ns_str in front shows.
    qv.ldAutoOrderAll();
    return line.intersections.map((it) => it.phases.map((p) => p.time));
  });
  expect(phases.slice(0, 3)).toEqual([
    [30, 40],
    [32, 40],
    [33, 40],
  ]);
  // What was undone stays undone, also when the line is saved and opened again.
  const order = await page.evaluate(() => {
    qv.openLineDetail();
    qv.applyLineDetail();
    qv.openLineDetail();
    return qv.qvCurLine().intersections[0].phases.map((p) => p.k);
  });
  expect(order).toEqual(['ns_str', 'ew_str']);
  // The phases of a loaded plan stand as they were saved.
  const kept = await page.evaluate(() => {
    // The clone keeps the plan's junctions apart from the line's, so reordering the line's phases
    // can't alter the saved ones.
    const { id, name, intersections } = structuredClone(qv.qvCurLine());
    qv.state.savedPlans = [{ id: 1, name, lineId: id, intersections }] as never;
    qv.ldAutoOrderAll();
    qv.applyPlan(0);
    // A backup still on the line would belong to phases that the plan has replaced, and undoing
    // would put those back over it.
    return '__phaseOrderBackup' in qv.qvCurLine();
  });
  expect(kept).toBe(false);
});

test('a new end of the street leaves the typed spacings, and a double click removes one thing', async ({
  open,
}) => {
  const { page } = await open();
  const spacings = await page.evaluate(() => {
    const line = qv.qvCurLine();
    line.intersections.forEach((it, i) => {
      // The first junction keeps 0, since 0 && anything is 0, and the others get 601, 602 and so
      // on. Such values are easy to recognise after insertions.
      it.distance = i && 600 + i;
    });
    const { lat, lng } = line.intersections[0];
    const add = (mode: 'start' | 'end' | 'waypoint', east: number) => {
      qv.qvDoAddPoint({ lat, lng: lng + east }, mode, `新${mode}`);
      return line.intersections.map((it) => it.distance);
    };
    // The calls build on each other. The first puts a new start 0.005 degrees to the west, about
    // 476 m here, and gives [0, 476, 601, 602, 603, 604]. The next two append beyond the last
    // junction, and the fourth replaces the start, so the length stays 8.
    return [add('start', -0.005), add('waypoint', 0.05), add('end', 0.055), add('start', -0.006)];
  });
  const typed = [601, 602, 603, 604];
  for (const list of spacings) expect(list.slice(2, 6)).toEqual(typed);
  expect(Math.abs(spacings[0][1] - 476)).toBeLessThan(5);
  // The former start gave way to the new one.
  expect(spacings.map((list) => list.length)).toEqual([6, 7, 8, 8]);

  await page.evaluate(() => {
    qv.switchTab('config');
    qv.openLineDetail();
  });
  // Eight junctions are left from the calls above. A double click that hit the button twice would
  // leave six.
  await page.getByRole('button', { name: '删除路口' }).nth(1).dblclick();
  expect(await names(page)).toHaveLength(7);
  await page.evaluate(() => {
    qv.closeLineDetail(true);
    // Makes sure that the history has an entry, as the comparison below would prove nothing with
    // an empty one.
    qv.qvHistSave('edit', '', true);
    qv.qvOpenHistory();
  });
  const kept = () => page.evaluate(() => qv.qvCurLine().history?.length);
  const before = await kept();
  expect(before).toBeGreaterThan(0);
  await page.locator('#qvHistoryModal').getByRole('button', { name: '删除' }).first().focus();
  // Repeated down without up is how a held key looks to the page. The repeats must not go on to
  // confirm the deletion, and the count below has to stay the same.
  for (let i = 0; i < 4; i++) await page.keyboard.down('Enter');
  await page.keyboard.up('Enter');
  await page.getByRole('button', { name: '清空历史' }).dblclick();
  expect(await kept()).toBe(before);

  // Batch values that no street has are named, not taken.
  const batch = await page.evaluate(() => {
    qv.openLineDetail();
    // Ticks the rows named in values, unticks and empties the others, applies the batch and
    // returns the toast. Each call thus starts without leftovers from the one before.
    const said = (values: Record<string, string>) => {
      for (const row of ['RoadWidth', 'OutSpeed', 'InSpeed', 'GreenTime']) {
        (document.getElementById(`ldBatchChk${row}`) as HTMLInputElement).checked = row in values;
        (document.getElementById(`ldBatch${row}`) as HTMLInputElement).value = values[row] ?? '';
      }
      qv.applyBatchSettingsV2();
      return document.getElementById('toastMsg')!.textContent;
    };
    const before = qv.qvCurLine().intersections.map((it) => [it.roadWidth, it.outSpeed]);
    const replies = [said({ RoadWidth: '-5', OutSpeed: '0' }), said({})];
    qv.ldSetSpeed('up', '0');
    const after = qv.qvCurLine().intersections.map((it) => [it.roadWidth, it.outSpeed]);
    // Valid values go in last, because the comparison of before and after must see the refused
    // ones alone. A single entry in the set of speeds means that the whole line took them.
    said({ OutSpeed: '44', InSpeed: '55' });
    const speeds = qv.qvCurLine().intersections.map((it) => [it.outSpeed, it.inSpeed].join());
    return {
      replies,
      isKept: JSON.stringify(before) === JSON.stringify(after),
      speeds: [...new Set(speeds)],
    };
  });
  expect(batch.speeds).toEqual(['44,55']);
  expect(batch.isKept).toBe(true);
  expect(batch.replies[0]).toContain('路口宽度、正向速度须大于 0，未采用');
  expect(batch.replies.join()).not.toContain('已应用');
});

test('a line is renamed in its row, and what refers to it follows', async ({ open }) => {
  const line = (id: string, name: string) => ({ id, name, city: '上海市', intersections: [] });
  const plan = (id: number, lineId: string, name: string) => ({ id, lineId, name, intersections: [] });
  const { page } = await open({
    work: {
      lines: [line('A', '干线1'), line('B', '主线')],
      currentLineId: 'A',
      savedPlans: [plan(1, 'A', '干线1 · 方案2'), plan(2, 'B', '干线1 · 方案2')],
    },
  });
  await page.locator('.tab-btn[data-tab="config"]').click();
  const rename = async (from: string, to: string, key: string) => {
    // A click on the label turns it into an input field. The given key then decides whether the
    // text is taken over or dropped.
    await page.locator('#lineList .at-label', { hasText: from }).click();
    await page.locator('.at-inp-edit').fill(to);
    await page.keyboard.press(key);
  };
  await rename('干线1', '放弃', 'Escape');
  expect(await page.evaluate(() => qv.state.lines[0].name)).toBe('干线1');
  // The blanks around the name are cut off first. What remains belongs to line B already, so a
  // number is added.
  await rename('干线1', '  主线  ', 'Enter');
  expect(await message(page)).toBe('已存在同名干线，本次自动改名为「主线（2）」');
  // Both plans had the same name, but the second belongs to line B. Renaming goes by the plan's
  // line and not by matching text, so that one stays as it was.
  expect(await page.evaluate(() => qv.state.savedPlans.map((p) => p.name))).toEqual([
    '主线（2） · 方案2',
    '干线1 · 方案2',
  ]);
});

test('distances are measured until they are cleared', async ({ open }) => {
  const { page } = await open();
  await page.locator('.tab-btn[data-tab="config"]').click();
  await page.waitForTimeout(300);
  await page.getByRole('button', { name: '测距' }).click();
  await page.mouse.click(...(await onMap(page, 0.3, 0.8)));
  // The pause keeps this click from running together with the double click that ends the
  // measurement.
  await page.waitForTimeout(400);
  await page.mouse.dblclick(...(await onMap(page, 0.5, 0.8)));
  expect(await message(page)).toMatch(/^测距完成，总长 [\d.]+k?m（点「清除」可删除）$/);
  // The closing double click counts as one point although it consists of two clicks, which makes
  // two together with the first.
  expect(await page.evaluate(() => qv.state.measurePoints.length)).toBe(2);
  await page.locator('#qvMeasurePanel').getByRole('button', { name: '清除' }).click();
  expect(await page.locator('.qv-measure-label').count()).toBe(0);
});

test('no arterial is lost to a city: each lies in one, and is found there', async ({ open }) => {
  // An older version stored the way of looking with the record.
  const { page } = await open({ work: { lines: [{ ...WORK_STATE.lines[0], city: '全国' }] } });
  const button = (name: string) => page.getByRole('button', { name, exact: true }).first();
  // One pair of city and junction count for each line, in stored order. New lines are appended, so
  // the indexes 2 and 3 used below are the third and fourth line.
  const cities = () =>
    page.evaluate(() => qv.state.lines.map((line) => [line.city, line.intersections.length]));
  const inTree = (name: string) => page.locator('#lineList .at-label', { hasText: name }).count();
  await page.locator('.tab-btn[data-tab="config"]').click();

  // All cities in sight: a new line takes the city of its first junction.
  await page.evaluate(() => qv.onCityChange('全国'));
  await button('+ 新建干线').click();
  await placeJunction(page, 0.6, 0.8);
  expect(await cities()).toEqual([
    ['上海市', 5],
    ['上海市', 1],
  ]);

  // In a city without lines, a double-click begins one there and leaves the current line alone.
  await page.evaluate(() => qv.onCityChange('杭州市'));
  await page.locator('#qvWiz [data-click="qvWizClose"]').click();
  await page.mouse.dblclick(...(await onMap(page, 0.4, 0.6)));
  expect(await page.locator('#qvAddPtModal').innerText()).toContain('将在落点处新建一条干线');
  await page.locator('#qvAddPtName').press('Enter');
  // Adding goes to the current line. The count of 2 for 杭州市 thus shows that the line just begun
  // has become the current one.
  await page.evaluate(() => qv.ldAddIt());
  expect((await cities())[2]).toEqual(['杭州市', 2]);
  await expect.poll(() => inTree('干线2')).toBe(1);

  // The example makes a line of its own, where its streets are.
  await page.evaluate(() => qv.loadExample());
  // 杭州市 was the chosen city, yet the example's line is filed under 上海市.
  expect((await cities())[3]).toEqual(['上海市', 5]);
  await expect.poll(() => inTree('干线3')).toBe(1);
  expect(await inTree('杨高中路')).toBe(1);
});

test('a forgotten junction joins its neighbours, and one of another city stays out', async ({ open }) => {
  const { page } = await open();
  const line = () => page.evaluate(() => structuredClone(qv.qvCurLine()));
  // Writes phases as text such as "ns_str 30,ew_str 40", so that both order and times enter the
  // comparison.
  const keys = ({ phases }: Intersection) => phases.map(({ k, time }) => `${k} ${time}`).join();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.locator('.tab-btn[data-tab="config"]').click();
  await page.evaluate(() => {
    for (const it of qv.qvCurLine().intersections) Object.assign(it, { overlap: true, overlapTouched: true });
    qv.optimizeNow();
    const [entry] = qv.state.spotLedger;
    const place = { city: '南昌市', sub: '南昌市', lat: 28.682, lng: 115.858 };
    // Copies an existing archive entry and its plan to another place. Later spreads win, so the
    // coordinates in at replace those of place; 洪都路口 has 0, 0 and can be told apart by its city
    // alone.
    const file = (name: string, at: object) => {
      const plan = { ...entry.plan!, ...place, ...at, name };
      qv.state.spotLedger.push({ ...entry, ...place, ...at, id: name, name, plan });
    };
    file('八一路口', {});
    file('洪都路口', { lat: 0, lng: 0 });
    const [first, second] = qv.qvCurLine().intersections;
    // Four different speeds make it visible which neighbour a value came from. The junction
    // inserted later must take 36 from the first and 44 from the second, not 99 or 98.
    Object.assign(first, { outSpeed: 36, inSpeed: 99 });
    Object.assign(second, { outSpeed: 98, inSpeed: 44 });
    qv.switchTab('config');
    qv.openLineDetail();
  });
  // Taken before anything is deleted, this copy provides the order, names and phases for the
  // comparisons below.
  const built = await line();

  // Back after construction.
  await button('删除路口').nth(2).click();
  await button('从路口档案选取').click();
  const rows = page.locator('.pick-rows button');
  expect(await rows.filter({ hasText: '南昌市' }).count()).toBe(2);
  for (const name of ['八一路口', '洪都路口']) {
    await rows.filter({ hasText: name }).click();
    expect(await message(page)).toContain(`${name}（南昌市） 不在本市`);
  }
  await rows.filter({ hasText: built.intersections[2].name }).click();
  expect(await message(page)).toContain(
    `，位于「${built.intersections[1].name}」与「${built.intersections[3].name}」之间`,
  );
  // Not as an overlap has parted them.
  expect(keys((await line()).intersections[2])).toBe(keys(built.intersections[2]));
  await button('保存并关闭').click();

  // A little off the street, between the first two.
  const [from, to] = built.intersections;
  await button('途径').click();
  const lamp = async (i: number) =>
    (await page.locator('#mapContainer .leaflet-marker-icon').nth(i).boundingBox())!;
  const [here, there] = [await lamp(0), await lamp(1)];
  // Aims halfway between the two markers, 10 pixels above the mean of their lower edges. With
  // boxes at x 100 and 200 and a width of 30, the click lands at 165, midway between the centres
  // 115 and 215.
  await page.mouse.dblclick((here.x + there.x + here.width) / 2, (here.y + there.y) / 2 + here.height - 10);
  expect(await page.locator('#qvAddPtModal').innerText()).toContain(
    `添加为途径点　干线「杨高中路」，位于「${from.name}」与「${to.name}」之间`,
  );
  await page.locator('#qvAddPtName').fill('被遗忘的路口');
  await page.locator('#qvAddPtName').press('Enter');

  const { intersections } = await line();
  const order = built.intersections.map(({ name }) => name);
  expect(intersections.map(({ name }) => name)).toEqual([order[0], '被遗忘的路口', ...order.slice(1)]);
  // Since the first junction is cut off, index i in the full list is the one before. Each spacing
  // must match the straight distance to it within a metre, including the two that replace the
  // divided one.
  intersections.slice(1).forEach((it, i) => {
    const { lat, lng } = intersections[i];
    expect(Math.abs(it.distance - qvKm([lat, lng], [it.lat, it.lng]) * 1000)).toBeLessThan(1);
  });
  expect(intersections[1]).toMatchObject({ outSpeed: 36, inSpeed: 44 });

  // What is claimed of the wave is what cars meet that drive along the street.
  const { plan, bands } = await page.evaluate(() => {
    qv.optimizeNow();
    const { bandUp, bandDown } = qv.qvCurLine().solution!;
    qv.saveCurrentPlanExec(0, '含新路口');
    return { plan: qv.state.savedPlans[0], bands: [bandUp!.width, bandDown!.width] };
  });
  // Without this lower limit, two bands of zero width would agree perfectly and the comparison
  // below would pass.
  expect(Math.min(...bands)).toBeGreaterThan(5);
  // Offsets are issued in whole seconds, which may cost a second of the band.
  (['up', 'down'] as const).forEach((dir, i) => {
    expect(Math.abs(drivenBand(plan, dir) - bands[i])).toBeLessThan(1.3);
  });

  // An arterial without junctions goes where its first one lies.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.addLine();
    qv.openLineDetail();
  });
  // The order matters. 洪都路口 comes first and brings the empty line to 南昌市, after which 八一路口 is of
  // the same city and is accepted, though both were turned away by the other line.
  for (const [name, told] of [
    ['洪都路口', '归入「南昌市」'],
    ['八一路口', '加入干线'],
  ]) {
    await button('从路口档案选取').click();
    await rows.filter({ hasText: name }).click();
    expect(await message(page)).toContain(told);
  }
  await expect.poll(() => page.locator('#lineList').innerText()).toContain((await line()).name);
});

test('a redraw neither ends nor applies a renaming that is still being typed', async ({ open }) => {
  const { page } = await open();
  await page.locator('.tab-btn[data-tab="config"]').click();
  await page.locator('#lineList .at-label', { hasText: '杨高中路' }).click();
  await page.locator('.at-inp-edit').fill('杨高');
  // Redraws the names while the input is open with 杨高 in it. The stored name must remain the old
  // one.
  await page.evaluate(() => qv.qvNameRefreshUI());
  expect(await page.evaluate(() => qv.qvCurLine().name)).toBe('杨高中路');
  // Typed without clicking the field again, so this works if focus and caret survived the redraw:
  // 杨高 followed by 路 gives 杨高路.
  await page.keyboard.type('路');
  await page.keyboard.press('Enter');
  await expect.poll(() => page.locator('#lineList .at-label', { hasText: '杨高路' }).count()).toBe(1);
});
