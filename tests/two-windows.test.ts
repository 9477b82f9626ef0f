/**
 * Two windows of one account: something is open in one, the other deletes or adds records before it, and the first goes
 * on. The act hits what the user sees, or nothing, and the user is told.
 */
import type { Page } from 'playwright-core';
import type { ArchWizState } from '../app/archive/wizard/wizard-state.ts';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import { storedParts } from './stored-parts.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * Exists in the page alone. Functions handed to `evaluate` travel as source text, so they may use
 * this global and their arguments, but no helper or constant of this file.
 */
declare const qv: Registry;

const HOURS = [
  ['早高峰', '07:00', '09:00'],
  ['平峰', '09:00', '17:00'],
  ['晚高峰', '17:00', '19:00'],
] as const;

/** A junction with three periods and their plans. */
function entry(name: string, at: number): ArchiveEntry {
  // The position grows by 0.01° of latitude, about 1.1 km, per step of `at`, so that the junctions
  // don't lie on one another.
  const plan = { ...spotDefault(), name, lat: 31.2 + at / 100, lng: 121.4 };
  // At no hour of the test does one of them run.
  const days = { days: 'custom' as const, startDate: '2099-01-01', endDate: '2099-12-31' };
  const periods = HOURS.map(([period, start, end]) => ({ name: period, start, end, ...days }));
  // The plans have the order and names of the periods, cycles of 60, 61 and 62 s, and ids made of
  // the junction's name and the index, by which one of the rows loads and deletes a plan.
  const schemes = periods.map((period, i) => ({ ...period, id: `${name}${i}`, C: 60 + i, fromPeriod: true }));
  const { lat, lng } = plan;
  return { id: name, name, city: '上海市', lat, lng, plan, periods, schemes, tplSeeded: true };
}

/** The yellow times of a junction's periods. */
const timings = (id: string): string => {
  const { periods } = qv.state.spotLedger.find((e) => e.id === id)!;
  return periods!.map(({ name, timing }) => `${name} ${timing?.yellow ?? 3}`).join();
};

/**
 * One case of the table. The first window opens something, the other changes the records, the
 * first goes on, and then the message and `result` are compared. `elsewhere` and `result` run
 * inside a page, `open` and `act` in the test process.
 */
interface Row {
  /** Names the junction, too. */
  what: string;
  open(page: Page, id: string): Promise<unknown>;
  /** In the other window. */
  elsewhere: (id: string) => void;
  act(page: Page): Promise<unknown>;
  /** Part of the message. */
  told: string;
  result: (id: string) => unknown;
  expected: unknown;
}

/** Which records a window has, with what it may have filled in when it opened one. */
const records = (): string => {
  // Compared as text between windows to learn when a change has arrived. Distances, periods and
  // names are in it because the rows change them; a design that is merely being edited isn't.
  const { lines, savedPlans, spotLedger } = qv.state;
  const names = (list: readonly { name?: string }[] = []) => list.map(({ name }) => name);
  return JSON.stringify([
    lines.map((line) => [line.id, line.intersections.map(({ name, distance }) => [name, distance])]),
    savedPlans.map(({ id }) => id),
    spotLedger.map(({ id, periods, schemes }) => [id, periods, names(schemes)]),
  ]);
};

/** An arterial of three junctions that no other has. */
function line(id: string, at: number): object {
  // At this latitude 0.01° of longitude is about 950 m, so the stored distances agree with the
  // coordinates. The first junction has no stretch before it and gets 0.
  const intersections = [1, 2, 3].map((i) => ({
    ...{ name: `${id}${i}号路`, nameAuto: false, distance: i > 1 ? 950 : 0 },
    ...{ lat: 31.3 + at / 50, lng: 121.4 + i / 100, roadWidth: 30, outSpeed: 40, inSpeed: 40 },
  }));
  return { id, name: id, city: '上海市', intersections };
}
/**
 * Ids of arterials, equal to the `what` of their rows. 先删 has no row: it stands before the others
 * so that deleting it shifts what follows.
 */
const LINES = ['先删', '保存', '移动', '查看', '离开', '评价', '周期'];

/**
 * Removes 早高峰, the first period, so that the others move up by one. Whoever still uses an old
 * index then hits the period after the one that was meant.
 */
const deletePeriod = (id: string): void => {
  qv.archiveOpenTiming(id);
  qv.archPeriodDel(0);
  qv.archiveTimingSave(id);
};
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name });

/**
 * The order matters: the test creates junctions for the first eight rows alone, and later rows
 * build on what earlier ones left, such as the number of saved plans or an unsaved design.
 */
const ROWS: Row[] = [
  {
    what: '启用',
    open: (page, id) => page.evaluate((id) => qv.archiveOpenDetail(id), id),
    elsewhere: deletePeriod,
    act: (page) => page.locator('#archDetailModal tr', { hasText: '晚高峰' }).getByText('启用').click(),
    told: '已启用「晚高峰」',
    result: (id) => qv.state.spotLedger.find((e) => e.id === id)!.manualScheme!.name,
    expected: '晚高峰',
  },
  {
    what: '档案配时',
    open: (page, id) =>
      page.evaluate((id) => {
        // Index 1 is 平峰 when the editor opens and 晚高峰 after the deletion. A save by index would
        // give the 5 s of yellow to the wrong period.
        qv.archiveOpenTiming(id);
        qv.archPeriodEdit(1);
      }, id),
    elsewhere: deletePeriod,
    async act(page) {
      await page.locator('#archiveTimingModal').getByLabel('黄灯(s)').fill('5');
      await button(page, '保存档案配时').click();
    },
    told: '已保存路口档案配时',
    result: timings,
    expected: '平峰 5,晚高峰 3',
  },
  {
    what: '档案配时，时段已改名',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.archiveOpenTiming(id);
        qv.archPeriodEdit(1);
      }, id),
    elsewhere(id) {
      qv.archiveOpenTiming(id);
      // Renamed before the deletion, while index 1 is still 平峰. Afterwards neither the old name
      // nor the old index leads to the period, yet the 5 s must arrive at 午间.
      qv.archPeriodSet(1, 'name', '午间');
      qv.archPeriodDel(0);
      qv.archiveTimingSave(id);
    },
    async act(page) {
      await page.locator('#archiveTimingModal').getByLabel('黄灯(s)').fill('5');
      await button(page, '保存档案配时').click();
    },
    told: '已保存路口档案配时',
    result: timings,
    expected: '午间 5,晚高峰 3',
  },
  {
    what: '档案配时，时段已删除',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.archiveOpenTiming(id);
        qv.archPeriodEdit(0);
      }, id),
    elsewhere: deletePeriod,
    // Nothing is clicked: the message has to come once the deletion arrives. The wait is for the
    // second of the two cards that remain.
    act: (page) => page.locator('.pt-card').nth(1).waitFor(),
    told: '时段「早高峰」已在其他窗口或设备上删除',
    result: timings,
    expected: '平峰 3,晚高峰 3',
  },
  {
    what: '编辑档案',
    open: (page, id) => page.evaluate((id) => qv.archiveEditWizard(id), id),
    elsewhere(id) {
      qv.archiveOpenTiming(id);
      qv.archPeriodDel(0);
      qv.archPeriodAdd();
      qv.archiveTimingSave(id);
    },
    act: (page) =>
      page.evaluate(() => {
        const { __archWiz: w } = qv as unknown as { __archWiz: ArchWizState };
        // One edit here meets a deletion and an addition from the other window, and the saved list
        // has to show all three.
        w.periods.find(({ name }) => name === '平峰')!.start = '09:30';
        qv.archWizSaveDo();
      }),
    told: '已更新路口档案',
    result: (id) =>
      qv.state.spotLedger
        .find((e) => e.id === id)!
        .periods!.map(({ name, start }) => `${name} ${start}`)
        .join(),
    expected: '平峰 09:30,晚高峰 17:00,新时段 00:00',
  },
  {
    what: '去优化',
    open: (page, id) => page.evaluate((id) => qv.archiveGoOptimize(id), id),
    elsewhere: deletePeriod,
    act: (page) => page.locator('#archOptPeriodModal').getByText('晚高峰').click(),
    told: '已按「晚高峰」时段',
    result: () => qv.state.spot!.__period,
    expected: '晚高峰',
  },
  {
    what: '时段方案',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.openSpotFromLedger(id);
        qv.spotSchemeLoad(`${id}0`);
        // Stays unsaved on purpose: the plan it was loaded from is deleted next, and the
        // junction's own yellow must still be 3 after the attempt to save.
        qv.spotEnsure().yellow = 5;
      }, id),
    elsewhere(id) {
      qv.openSpotFromLedger(id);
      qv.spotSchemeDelete(`${id}0`);
    },
    act: (page) => button(page, '保存到路口台账').click(),
    told: '已不存在，未保存',
    result: (id) => qv.state.spotLedger.find((e) => e.id === id)!.plan!.yellow,
    expected: 3,
  },
  {
    what: '单点优化',
    open: (page, id) =>
      page.evaluate((id) => {
        // The row before leaves an unsaved design. Marked as saved, it doesn't make the page ask
        // before it opens the next junction.
        qv.qvSpotMarkSaved();
        qv.openSpotFromLedger(id);
        qv.spotEnsure().yellow = 5;
      }, id),
    elsewhere: (id) => qv.archiveDeleteDo(id),
    async act(page) {
      // The listener is set up before the click, and the click isn't awaited until the question is
      // answered: an open dialog holds up the click, so awaiting it first would never end.
      const asked = page.waitForEvent('dialog');
      const click = button(page, '保存到路口台账').click();
      const question = await asked;
      expect(question.message()).toContain('它的时段和各时段流量也已一并删除');
      await question.dismiss();
      await click;
    },
    told: '已取消保存',
    result: (id) => qv.state.spotLedger.some((e) => e.id === id),
    expected: false,
  },
  {
    what: '方案记录',
    open: (page) => page.evaluate(() => qv.openSchemeListPop()),
    // Removes 方案甲, so 方案丙 moves from index 2 to 1. The question must still name it, and 方案乙 must
    // be what remains.
    elsewhere: () => qv.deletePlan(0),
    async act(page) {
      const asked = page.waitForEvent('dialog');
      const item = page.locator('#schemeListModal .plan-item', { hasText: '方案丙' });
      const click = item.getByText('删除').click();
      const question = await asked;
      expect(question.message()).toContain('「方案丙」');
      await question.accept();
      await click;
    },
    told: '方案已删除',
    result: () => qv.state.savedPlans.map(({ name }) => name),
    expected: ['方案乙'],
  },
  {
    what: '查看',
    async open(page, id) {
      await page.evaluate((id) => {
        qv.qvSpotMarkSaved();
        qv.switchTab('spot');
        qv.renderSpotHome();
        const places = qv as unknown as { __spotMapIdx: { name: string }[] };
        qv.spotJunctionViewFromMap(places.__spotMapIdx.findIndex(({ name }) => name === `${id}2号路`));
      }, id);
    },
    // Takes three junctions from before those of this arterial, so an index from the map that was
    // opened earlier no longer fits.
    elsewhere: () => qv.deleteLine('先删'),
    act: (page) => button(page, '进入配时').click(),
    told: '路口「查看2号路」已切换到单点路口配置',
    result: () => qv.state.spot!.name,
    expected: '查看2号路',
  },
  {
    what: '离开',
    open: (page, id) =>
      page.evaluate((id) => {
        // An unsaved change makes the page ask before it goes to the junction. While the question
        // is open, the other window deletes the first junction, and index 1 comes to mean 离开3号路.
        qv.spotEnsure().satFlow = 1234;
        qv.openIntersectionSpot(id, 1);
      }, id),
    elsewhere(id) {
      qv.selectLine(id);
      qv.ldDelIt(0);
    },
    act: (page) => button(page, '不保存离开').click(),
    told: '路口「离开2号路」已切换到单点路口配置',
    result: () => qv.state.spot!.name,
    expected: '离开2号路',
  },
  {
    what: '评价',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.switchTab('evaluation');
        qv.selectLine(id);
        qv.qvOpenItEval(1);
      }, id),
    elsewhere(id) {
      qv.selectLine(id);
      qv.ldDelIt(1);
    },
    act: (page) => page.locator('#qvItEvalModal').waitFor({ state: 'hidden' }),
    told: '路口「评价2号路」已在其他窗口或设备上删除',
    result: (id) => qv.lineById(id)!.intersections.length,
    expected: 2,
  },
  {
    what: '移动',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.switchTab('config');
        qv.selectLine(id);
        const line = qv.lineById(id)!;
        const [, it] = line.intersections;
        qv.qvAskMovePoint(1, it, { lat: it.lat + 0.001, lng: it.lng }, null, line);
      }, id),
    elsewhere(id) {
      qv.selectLine(id);
      qv.ldSetIt(2, 'distance', '900');
    },
    act: (page) => button(page, '确认移动').click(),
    told: '位置已保存',
    // The move of 0.001° gives 10 after scaling. Measured from the new place, the third distance
    // would be about 957 m, so a value under 950 shows that the 900 entered in the other window
    // still counts.
    result(id) {
      const [first, second, third] = qv.lineById(id)!.intersections;
      return [Math.round((second.lat - first.lat) * 1e4), third.distance < 950];
    },
    expected: [10, true],
  },
  {
    what: '周期',
    async open(page, id) {
      await page.evaluate((id) => {
        // Marks the arterial that is current after the deletion. The 123 typed for the deleted
        // one, without Enter, must not land here, so 96 has to remain.
        qv.lineById('line-yanggao')!.commonCycle = 96;
        qv.selectLine(id);
        qv.configShowDetail();
      }, id);
      await page.locator('#cycleSingle').click();
      await page.keyboard.type('123');
    },
    elsewhere: (id) => qv.deleteLine(id),
    act: (page) => page.locator('#cycleSingle').waitFor({ state: 'hidden' }),
    told: '干线「周期」已在其他窗口或设备上删除',
    result: () => qv.qvCurLine().commonCycle,
    expected: 96,
  },
  {
    what: '保存',
    open: (page, id) =>
      page.evaluate((id) => {
        qv.selectLine(id);
        qv.configShowDetail();
        qv.saveCurrentPlanConfirm();
      }, id),
    elsewhere: (id) => qv.deleteLine(id),
    act: (page) => page.locator('#savePlanModal').waitFor({ state: 'hidden' }),
    told: '干线「保存」已在其他窗口或设备上删除',
    // One plan is left from the row 方案记录, so a length of 1 means that nothing was saved for the
    // deleted arterial. The detail view has to be gone as well.
    result: () => [qv.state.savedPlans.length, qv.configIsDetail()],
    expected: [1, false],
  },
];

test('what is done in one window hits what it shows, whatever another has deleted or added', {
  timeout: 180_000,
}, async ({ open }) => {
  const { page, url } = await open({
    work: {
      spotLedger: ROWS.slice(0, 8).map(({ what }, i) => entry(what, i)),
      lines: [...WORK_STATE.lines, ...LINES.map(line)],
    },
  });
  await page.evaluate(() => {
    for (const name of ['方案甲', '方案乙', '方案丙']) qv.saveCurrentPlanExec(0, name);
  });
  await page.waitForTimeout(1000);
  const other = await page.context().newPage();
  await other.goto(url);
  // Deletions may ask for confirmation, and an unanswered dialog would halt this window.
  other.on('dialog', (dialog) => void dialog.accept());
  await page.evaluate(() => qv.switchTab('archive'));
  const meet = () =>
    expect.poll(async () => (await page.evaluate(records)) === (await other.evaluate(records))).toBe(true);
  const found: Record<string, unknown> = {};
  // The windows are compared twice: after opening, since that may fill in records, and after the
  // other window's change, so that the act meets a state in which this change has already arrived.
  for (const { what, open, elsewhere, act, result, told } of ROWS) {
    await open(page, what);
    await meet();
    await other.evaluate(elsewhere, what);
    await meet();
    await act(page);
    const message = await page.locator('#toast').innerText();
    // Keeps the expected part if it was found and otherwise the whole message, so one comparison
    // at the end shows all rows that differ, with what was really said.
    found[what] = [message.includes(told) ? told : message, await page.evaluate(result, what)];
    await page.evaluate(() => {
      // Closes what a row left open, so that it doesn't cover the buttons of the next row.
      for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
    });
  }
  expect(found).toEqual(Object.fromEntries(ROWS.map(({ what, told, expected }) => [what, [told, expected]])));

  // At the same moment.
  const [{ what: id }] = ROWS;
  const add = (id: string): void => {
    qv.archiveOpenTiming(id);
    qv.archPeriodAdd();
    qv.archiveTimingSave(id);
  };
  // 早高峰 went in the first row, so 平峰 is now the first period and is deleted while 新时段 is added.
  // Neither save may overwrite the other: 晚高峰 and 新时段 remain in both windows.
  await Promise.all([page.evaluate(add, id), other.evaluate(deletePeriod, id)]);
  await meet();
  const periods = (id: string) =>
    qv.state.spotLedger.find((e) => e.id === id)!.periods!.map(({ name }) => name);
  await expect.poll(() => page.evaluate(periods, id)).toEqual(['晚高峰', '新时段']);
  await meet();
});

test('edits that were given up in one window come back from no other', async ({ open }) => {
  const { page, url } = await open({ work: { spotLedger: [entry('红旗路口', 0), entry('民生路口', 1)] } });
  const windows = [page];
  const openWindow = async (): Promise<void> => {
    const other = await page.context().newPage();
    await other.goto(url);
    windows.push(other);
  };
  const optimise = (window: Page, id: string) => window.evaluate((id) => qv.openSpotFromLedger(id), id);
  const shown = (window: Page): Promise<unknown[]> =>
    window.evaluate(() => {
      const { name, manualC, yellow, arms } = qv.spotEnsure();
      return [name, manualC, yellow, arms.E.lanes[0].q];
    });
  // Each window that is open at the time must show the design, including those opened later in the
  // test.
  const show = async (...design: unknown[]): Promise<void> => {
    for (const window of windows) await expect.poll(() => shown(window)).toEqual(design);
  };
  const type = async (label: string, value: string): Promise<void> => {
    await page.getByLabel(label).first().fill(value);
    await page.getByLabel(label).first().press('Enter');
  };

  await openWindow();
  for (const window of windows) await optimise(window, '红旗路口');
  const saved = await shown(page);
  await type('人工指定周期', '111');
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="E"]').first().click();
  await page.locator('#spotPopFlow').fill('777');
  await page.locator('#spotLanePop').getByRole('button', { name: '保存' }).click();
  await show('红旗路口', 111, 3, 777);
  await button(page, '← 返回路口列表').click();
  await button(page, '不保存离开').click();
  await show(...saved);
  // The design is looked at again after things have settled, because a late message from the other
  // window could bring the abandoned numbers back.
  await atRest(() => Promise.all(windows.map(shown)));
  await show(...saved);

  // By way of another junction, also where a window has opened meanwhile.
  await optimise(page, '红旗路口');
  await type('人工指定周期', '112');
  // This window opens while 112 is still unsaved, and has to take over the edit along with the
  // others.
  await openWindow();
  await show('红旗路口', 112, 3, 70);
  await optimise(page, '民生路口');
  await button(page, '不保存离开').click();
  await atRest(() => Promise.all(windows.map(shown)));
  // A new edit in the second window, made after the first gave up its 112. It must survive there,
  // while the cycle goes back to 0.
  await windows[1].evaluate(() => {
    qv.spotEnsure().yellow = 4;
  });
  await optimise(page, '红旗路口');
  // What is typed there stays.
  await show('红旗路口', 0, 4, 70);
  await optimise(page, '红旗路口');
  await button(page, '不保存离开').click();
  await show(...saved);
  await atRest(() => Promise.all(windows.map(shown)));
  await show(...saved);

  // Nobody has given up what is left of a window that was closed.
  await optimise(windows[1], '民生路口');
  // Windows hear of the design that was stored last: the other one must not come between.
  await expect.poll(async () => (await storedParts(page)).get('design')).toContain('民生路口');
  await atRest(async () => [...(await storedParts(page))]);
  await type('人工指定周期', '113');
  await expect.poll(() => shown(windows[2])).toEqual(['红旗路口', 113, 3, 70]);
  await page.close();
  // The closed page has to leave the list, or `show` would ask it. The window that was second is
  // `windows[0]` from here on.
  windows.shift();
  await optimise(windows[0], '红旗路口');
  await show('红旗路口', 113, 3, 70);
  await atRest(() => Promise.all(windows.map(shown)));
  await show('红旗路口', 113, 3, 70);
});

test('what is typed in one window stays while another opens a namesake of the junction, and then the junction', async ({
  open,
}) => {
  const far = { ...entry('红旗路口', 100), id: 'far', city: '盐城市' };
  const { page, url } = await open({ work: { spotLedger: [entry('红旗路口', 0), far] } });
  const other = await page.context().newPage();
  await other.goto(url);
  // Checks twice, so that a design which appears and is then replaced by a later message doesn't
  // pass.
  const show = async (window: Page, ...design: unknown[]): Promise<void> => {
    const shown = () => window.evaluate(() => [qv.spotEnsure().__entry, qv.spotEnsure().manualC]);
    await expect.poll(shown).toEqual(design);
    await atRest(shown);
    expect(await shown()).toEqual(design);
  };
  await other.evaluate(() => {
    qv.openSpotFromLedger('far');
    qv.spotEnsure().manualC = 111;
  });
  await show(other, 'far', 111);
  // A junction of the same name but another id. Were designs matched by name, this would replace
  // the 111 typed in the other window.
  await page.evaluate(() => qv.openSpotFromLedger('红旗路口'));
  await show(page, '红旗路口', 0);
  await page.evaluate(() => qv.openSpotFromLedger('far'));
  for (const window of [page, other]) await show(window, 'far', 111);

  // Nor does the other window bring back a former number where the junction gets another name as well.
  await page.evaluate(() => {
    // The name changes and the id stays, so both windows have to recognise the junction by `far`
    // and show 112 instead of the earlier 111.
    qv.spotSetJname('新民路口');
    qv.spotEnsure().manualC = 112;
    qv.spotLedgerSave();
  });
  for (const window of [page, other]) await show(window, 'far', 112);

  // The other window follows a save, and what was opened after that is still open when the first is loaded anew.
  await page.evaluate(() => {
    qv.spotEnsure().manualC = 113;
    qv.spotLedgerSave();
    qv.openSpotFromLedger('红旗路口');
  });
  await show(other, 'far', 113);
  await page.reload();
  await show(page, '红旗路口', 0);
});

test('a design that is open in one window goes on with the entry that another has made of two', async ({
  open,
}) => {
  const own = { ...entry('红旗路口', 0), id: 'SLA2' };
  const { page, url } = await open({ work: { spotLedger: [own] } });
  const other = await page.context().newPage();
  await other.goto(url);
  await other.evaluate(() => {
    qv.openSpotFromLedger('SLA2');
    qv.spotEnsure().arms.S.lanes[0].q = 113;
  });
  await page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    // A copy, so that the new id and the 111 don't alter the old entry. The open design must move
    // to SLA1, take over this 111, and keep its own unsaved 113.
    const united = { ...structuredClone(entry), id: 'SLA1' };
    united.plan!.arms.N.lanes[0].q = 111;
    qv.state.spotLedger = [united];
  });
  const shown = () =>
    other.evaluate(() => {
      const { __entry, arms } = qv.spotEnsure();
      return [__entry, arms.N.lanes[0].q, arms.S.lanes[0].q];
    });
  await expect.poll(shown).toEqual(['SLA1', 111, 113]);
});

/** Gives a window a log of its own, whose writing is held up until `goOn`: before that it writes nothing else. */
const holdLog = (page: Page, name: string) =>
  page.addInitScript((name) => {
    const { open, deleteDatabase } = IDBFactory.prototype;
    // Names that end in `-log` get the suffix, so quilvane-log becomes quilvane-log1. Other
    // databases stay shared between the windows.
    const own = (database: string) => (database.endsWith('-log') ? database + name : database);
    IDBFactory.prototype.open = function (database, version) {
      return open.call(this, own(database), version);
    };
    IDBFactory.prototype.deleteDatabase = function (database) {
      return deleteDatabase.call(this, own(database));
    };
    // IndexedDB lets a deletion, or an opening with a higher version, wait while another
    // connection is open. This one stays open until `goOn` closes it. It goes through the replaced
    // `open` and so holds the window's own log.
    const held = indexedDB.open('quilvane-log', 1);
    Object.assign(globalThis, { goOn: () => held.result.close() });
  }, name);
const goOn = (page: Page) => page.evaluate(() => (globalThis as unknown as { goOn(): void }).goOn());

test('a window that opens while another one begins leaves the account its work, and adds what was done there', {
  timeout: 120_000,
}, async ({ open }) => {
  const office = await open();
  await expect.poll(() => office.page.locator('#cloudSyncTip').textContent()).toContain('已保存');

  const isAtGate = (page: Page) =>
    page.waitForFunction(
      () => document.documentElement.dataset.ready !== undefined && qv.qvCloudState().pulled,
    );
  const before = (page: Page) => holdLog(page, '1');
  const { page: first } = await open({ beside: office, signedOut: true, work: null, seed: true, before });
  await isAtGate(first);
  const second = await first.context().newPage();
  await holdLog(second, '2');
  // As soon as it begins to compare its work, it is left for a moment.
  await second.addInitScript(() => {
    // The replacement has to be in place before the page's scripts run. Once the page creates a
    // channel, the timeout reports a `pagehide`, after the code that is running has finished,
    // though the window isn't really left.
    globalThis.BroadcastChannel = class extends BroadcastChannel {
      constructor(name: string) {
        super(name);
        setTimeout(() => dispatchEvent(new Event('pagehide')));
      }
    };
  });
  await second.goto(office.url);
  await isAtGate(second);

  const work = (page: Page) =>
    page.evaluate(() => [
      qv.state.lines.map(({ name }) => name).join(),
      qv.state.spotLedger.length,
      qv.state.spotLedger[0].sub,
    ]);
  const [, count] = await work(second);
  await goOn(first);
  await first.fill('#qvGateU', '测试员');
  await first.fill('#qvGateP', 'green-wave');
  await first.press('#qvGateP', 'Enter');
  // The first value joins the names of all arterials, so it equals this one only when the seeded
  // ones have given way to the account's.
  await expect.poll(() => work(first)).toContain('杨高中路');
  await atRest(() => work(first));

  // Done while this window's log is still held up. Once it is released, one junction fewer and the
  // new `sub` must reach both windows, without bringing the seeded arterials back.
  await second.evaluate(() => {
    qv.state.spotLedger.pop();
    qv.state.spotLedger[0].sub = '一区';
  });
  await goOn(second);
  const both = ['杨高中路', Number(count) - 1, '一区'];
  for (const page of [first, second]) await expect.poll(() => work(page)).toEqual(both);
});

test('a window that is hidden while another one adds something finds that when it comes back', async ({
  open,
}) => {
  const { page, url } = await open();
  const other = await page.context().newPage();
  await other.goto(url);
  await atRest(async () => [...(await storedParts(page))]);
  // Deliberately not awaited: the other window has to act while this one is busy.
  const isHidden = page.evaluate(() => {
    qv.state.lines[0].intersections[0].roadWidth = 44;
    const end = performance.now() + 1500;
    // A busy loop, since a timer would let the page handle messages in between. Blocked for 1.5 s,
    // it can't hear of the new arterial before `pagehide` is dispatched in the same run of code.
    while (performance.now() < end);
    dispatchEvent(new Event('pagehide'));
  });
  await other.evaluate(() => {
    const [line] = qv.state.lines;
    qv.state.lines.push({ ...structuredClone(line), id: 'b', name: '金科路' });
  });
  await isHidden;
  const work = (window: Page) =>
    window.evaluate(() => {
      const { lines } = qv.state;
      return [lines[0].intersections[0].roadWidth, ...lines.map(({ name }) => name)];
    });
  // Both changes have to be in both windows: the width of 44 stored on leaving, and the arterial
  // added meanwhile.
  for (const window of [page, other])
    await expect.poll(() => work(window)).toEqual([44, '杨高中路', '金科路']);
});
