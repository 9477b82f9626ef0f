/** When an arterial's plans run: what is shown of it is what is issued, and what that ends is said. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { IntersectionSchedule } from '../app/core/model/line.ts';
import { exported } from './sheet.ts';
import { expect, seeded, test, WORK_STATE } from './support.ts';

/**
 * `qv` lives in the browser page, not in the test process. Callbacks given to `page.evaluate` are
 * serialised and run there, so they can use `qv` but no variable of the surrounding test; such
 * values have to go in through the second argument, as the cycles, names and hours do below.
 */
declare const qv: Registry;

/** Dates that have passed are not issued. */
const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T10:00') });

/**
 * Reads the toast as it stands at that moment and doesn't wait for a certain text. After an action
 * whose message may come late it is therefore polled first; a bare `not.toContain` could otherwise
 * pass on the text of an earlier action.
 */
const message = (page: Page) => page.locator('#toastMsg').textContent();
/**
 * Cards are counted from 0 in the order of the arterial's junctions, so the hours filled into card
 * 1 come back as the second item of `issued`.
 */
const card = (page: Page, i: number) => page.locator('#ldBody .ld-card').nth(i);
const save = (page: Page) =>
  page.locator('#lineDetailModal').getByRole('button', { name: '保存并关闭' }).click();

/** The hours that each junction has got from the arterial. */
const issued = (page: Page) =>
  page.evaluate(() =>
    qv.qvCurLine().intersections.map((it) => {
      // Schemes from other sources are left out, and a junction without an archive entry or
      // without arterial schemes yields an empty string. The array thus keeps one place for each
      // junction, and an index stays valid.
      const schemes = qv.qvEntryOf(it)?.schemes?.filter(({ source }) => source === 'arterial') ?? [];
      // One scheme becomes a text such as `17:00 19:00 custom 2026-12-25`, with the dates appended
      // when there are some. Sorting the texts makes the comparison independent of the order in
      // which the archive holds the schemes.
      const texts = schemes.map((s) => [s.start, s.end, s.dateMode, ...(s.dates ?? [])].join(' ')).sort();
      return texts.join(' | ');
    }),
  );

// Follows one arterial through two saves. First the total hours serve all five junctions. Then
// these are emptied and just two junctions get hours of their own, which shows what is issued,
// what ends, what stays, and what is still shown after a reload.
test('each card of 干线详情 shows the hours in which its junction is then run', async ({ open }) => {
  const { page } = await open({ before });
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail();
    qv.optimizeNow();
    qv.openLineDetail();
  });
  const total = page.locator('#qvSchedBoxLd');
  // Takes the first time field of the box as the start and the last as the end, so it fits the box
  // of the whole arterial as well as a single card, each of which has two such fields.
  const hours = async (box: ReturnType<Page['locator']>, start: string, end: string) => {
    await box.locator('input[type="time"]').first().fill(start);
    await box.locator('input[type="time"]').last().fill(end);
  };
  await hours(total, '07:00', '19:00');
  await total.getByLabel('生效日期').selectOption('workday');
  // Polled, because the card has to follow hours that were typed into another box. The card takes
  // the total hours and the kind of day as they are edited, before anything is saved.
  await expect
    .poll(() => card(page, 2).locator('.ld-run').textContent())
    .toContain('07:00–19:00 · 所有工作日');
  // Here the card merely states the hours in which the junction runs; it must not offer a second
  // place to edit them.
  expect(await card(page, 2).locator('.ld-run input').count()).toBe(0);
  await save(page);
  expect(await issued(page)).toEqual(Array(5).fill('07:00 19:00 workday'));

  // Emptied, they stay empty, and so is each junction until it gets its own.
  await page.evaluate(() => qv.openLineDetail());
  // A time input has an empty value as soon as one of its parts is missing. Deleting the part that
  // has the focus is therefore enough to empty the field, the way a user does it at the keyboard.
  for (const label of ['开始时间', '结束时间']) {
    await total.getByLabel(label).focus();
    await page.keyboard.press('Delete');
  }
  // Reads the fields in page order. The 12 values expected next are start and end for the arterial
  // as a whole, plus start and end for each of the five junctions.
  const shown = () =>
    page
      .locator('#ldBody input[type="time"]')
      .evaluateAll((all) => all.map((el) => (el as HTMLInputElement).value));
  expect(await shown()).toEqual(Array(12).fill(''));
  await hours(card(page, 0), '07:30', '09:00');
  await hours(card(page, 1), '17:00', '19:00');
  // In a card this field takes a date straight away, while in the box of the whole arterial it is
  // a list of choices. The junction's scheme then becomes `custom` with that one date, whereas the
  // first card, left without a date, is issued as `daily`.
  await card(page, 1).getByLabel('生效日期').fill('2026-12-25');
  const typed = await shown();
  await save(page);
  // Two junctions have hours and are written; the other three are named as getting none. The names
  // are matched loosely at the front because a junction's name also contains the crossing road.
  await expect
    .poll(() => message(page))
    .toMatch(
      /2 个运行时段已写入路口台账；「.*云台大道」「.*民生路」「.*源深路」没有有效的运行时段，不向其下发/,
    );
  // The first junction alone loses its former scheme, as its new daily hours from 07:30 to 09:00
  // take the place of the workday ones. The second keeps it beside a plan for a single date, and
  // the third gets nothing new, so nothing of it ends.
  expect(await message(page)).toContain(
    '此前下发的 工作日 07:00–19:00（周期 100s）（「杨高中路与中山路」）方案就此结束',
  );
  expect((await issued(page)).slice(0, 3)).toEqual([
    '07:30 09:00 daily',
    '07:00 19:00 workday | 17:00 19:00 custom 2026-12-25',
    '07:00 19:00 workday',
  ]);
  // No other save would have a junction run with the arterial outside its own hours.
  const sheet = await exported(page, '杨高中路');
  // With the junctions on different hours there is no continuous wave. Both the live text and the
  // exported sheet are checked, since either could still promise that another save would bring a
  // junction back to the arterial.
  const wave = await page.evaluate(() => qv.qvWaveNow(qv.qvCurLine()).text);
  expect(wave).toContain('中断');
  expect(wave + sheet).not.toContain('保存方案后随本干线运行');
  await page.reload();
  await page.evaluate(() => qv.openLineDetail());
  expect(await shown()).toEqual(typed);
});

// Builds up one arterial's plans step by step, each step relying on the archive that the former
// one left: 90s in the morning, 110s in the evening, then 120s on certain dates. The same junction
// is sampled after each save, so a changed order of steps changes the expected numbers.
test('a morning, an evening and a holiday plan outlast loading, new dates, and a date that is missing', {
  timeout: 180_000,
}, async ({ open }) => {
  const { page } = await open({ before });
  const panel = page.locator('#qvSchedBoxSol');
  const detail = () =>
    page.evaluate(() => {
      qv.switchTab('config');
      qv.configShowDetail();
    });
  const question = page.locator('#savePlanModal');
  // Saves through the form as a user does. The banners must be read before the confirmation,
  // because the form closes with it. Without `name` the offered name is kept. The result sets what
  // was announced beforehand (`warned`, `beside`) against what the toast says afterwards (`said`).
  const store = async (name?: string) => {
    await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
    const offered = await question.getByLabel('方案名称').inputValue();
    const warned = (await question.locator('.banner.warn').allInnerTexts()).join();
    const beside = (await question.locator('.banner.info').allInnerTexts()).join('；');
    if (name) await question.getByLabel('方案名称').fill(name);
    await question.getByRole('button', { name: '确定并保存' }).click();
    // The question about replacing a record comes up in some saves only. `isVisible` answers at
    // once without waiting, so a save without the question goes straight on.
    const replace = page.getByRole('button', { name: '仍要替换' });
    if (await replace.isVisible()) await replace.click();
    return { offered, warned, beside, said: await message(page) };
  };
  /** Another cycle makes another plan. */
  const plan = async (cycle: number, start: string, end: string, name: string) => {
    // The detail view has to be open before the cycle is set and the plan computed. The hours are
    // filled in last, and the whole is then saved under the given name.
    await detail();
    await page.evaluate((C) => {
      qv.onCommonCycleChange(C);
      qv.optimizeNow();
    }, cycle);
    await panel.getByLabel('开始时间').fill(start);
    await panel.getByLabel('结束时间').fill(end);
    return store(name);
  };
  // Gives the cycle in which the fourth junction runs at a moment, or 0 when it isn't the arterial
  // that runs it. 0 therefore means "on its own", not a cycle of no length.
  const runs = (moment: string) =>
    page.evaluate((at) => {
      const entry = qv.qvEntryOf(qv.qvCurLine().intersections[3])!;
      const { by, C } = qv.qvRunsNow(entry, new Date(at));
      return by === 'arterial' ? C : 0;
    }, moment);
  // Samples a date in the morning peak, between the peaks and in the evening peak. The explicit
  // offset pins the moment whatever time zone the test process has. `[90, 0, 110]` reads as 90s in
  // the morning, no arterial at noon, 110s in the evening.
  const day = async (date: string) => [
    await runs(`${date}T08:00+08:00`),
    await runs(`${date}T12:00+08:00`),
    await runs(`${date}T18:00+08:00`),
  ];
  await plan(90, '07:00', '09:00', '早高峰');
  // 17:00–19:00 doesn't touch 07:00–09:00, so the second plan must neither warn of an end nor
  // report one, and both go on side by side.
  const evening = await plan(110, '17:00', '19:00', '晚高峰');
  expect(evening.warned + evening.said).not.toContain('就此结束');
  expect(await day('2026-12-24')).toEqual([90, 0, 110]);

  // A loaded plan comes with its hours and its name, also after a reload.
  const load = (name: string) =>
    page.evaluate((wanted) => qv.applyPlan(qv.state.savedPlans.findIndex((p) => p.name === wanted)), name);
  await load('早高峰');
  await page.reload();
  await detail();
  const inPanel = () =>
    panel.locator('input[type="time"]').evaluateAll((all) => all.map((el) => (el as HTMLInputElement).value));
  await expect.poll(inPanel).toEqual(['07:00', '09:00']);
  // No name is typed here, so the offered one shows which plan the application takes for the open
  // one after the reload. Saving it unchanged has to leave the archive as it was.
  expect(await store()).toMatchObject({ offered: '早高峰', warned: '' });
  expect(await day('2026-12-24')).toEqual([90, 0, 110]);

  // Whoever gives it the hours of the other one is told before, and after.
  await detail();
  // The 90s plan is open, and now gets the hours of the 110s one. Its own former hours stay in
  // force too, so the day then reads `[90, 0, 90]`.
  await panel.getByLabel('开始时间').fill('17:00');
  await panel.getByLabel('结束时间').fill('19:00');
  const lost = await store('晚高峰（新）');
  // The optional `将` lets one pattern match both the announcement in the form and the report after
  // the save.
  for (const text of [lost.warned, lost.said])
    expect(text).toMatch(/17:00–19:00（周期 110s）方案将?就此结束/);
  expect(await day('2026-12-24')).toEqual([90, 0, 90]);

  // Without a day nothing is issued, and nothing ends.
  await detail();
  await panel.getByLabel('生效日期').selectOption('custom');
  // The plan is stored as a record although it has no date yet. The samples stay at `[90, 0, 90]`,
  // which proves that a save without valid days doesn't remove the former schemes either.
  const none = await store('节日');
  for (const text of [none.warned, none.said])
    expect(text).toContain('「自定义日期」还没有选择日期，不下发运行时段');
  expect(await day('2026-12-24')).toEqual([90, 0, 90]);

  const choose = async (date: string) => {
    // The exact match is needed because the label `生效日期` also contains `日期`.
    await panel.getByLabel('日期', { exact: true }).fill(date);
    await panel.getByRole('button', { name: '添加' }).click();
  };
  await detail();
  // The page's clock stands at 24 December, so this date lies one day back and is refused for
  // issuing.
  await choose('2026-12-23');
  expect((await store()).said).toContain('所选的日期都已过去，不下发运行时段');
  expect(await day('2026-12-24')).toEqual([90, 0, 90]);
  await detail();
  await panel.getByLabel('移除 2026-12-23').click();
  // The two dates are added before `plan` sets the cycle and the hours, so they must survive the
  // new computation. The samples for 1 and 2 January prove that they do.
  await choose('2027-01-01');
  await choose('2027-01-02');
  const holiday = await plan(120, '00:00', '23:59', '节日');
  // Both former schemes have 90s by now, since the evening was given to that plan above. They
  // aren't ended but merely give way on the two dates, hence an info banner and no warning.
  expect(holiday.beside).toBe(
    '本干线此前下发的 07:00–09:00（周期 90s）、17:00–19:00（周期 90s）方案只在其余日期继续有效',
  );
  expect(holiday.said).toContain(holiday.beside);
  expect([await day('2026-12-24'), await day('2027-01-01'), await day('2027-01-02')]).toEqual([
    [90, 0, 90],
    [120, 120, 120],
    [120, 120, 120],
  ]);
  // A day that is taken out gets its other plans back.
  await detail();
  // The record is saved again for 3 January instead of the first two days. 1 January falls back to
  // `[90, 0, 90]` because the daily schemes were only covered there and not deleted.
  await panel.getByLabel('移除 2027-01-01').click();
  await panel.getByLabel('移除 2027-01-02').click();
  await choose('2027-01-03');
  expect((await store()).said).toContain(
    '此前下发的 2027-01-01~2027-01-02 00:00–23:59（周期 120s）方案就此结束',
  );
  expect([await day('2027-01-01'), await day('2027-01-03')]).toEqual([
    [90, 0, 90],
    [120, 120, 120],
  ]);

  // A plan knows its hours also when a junction has moved since, which gives it other offsets.
  await page.evaluate(() => {
    // Shifting the third junction by 0.002 degrees of longitude changes its distances to its
    // neighbours and so the offsets. A plan that was recognised by its offsets would count as
    // another one from here on.
    const line = qv.qvCurLine();
    const it = line.intersections[2];
    qv.qvJunctionMoved(it, line, it.lat, it.lng + 0.002);
  });
  await load('早高峰');
  expect(await day('2027-01-03')).toEqual([120, 120, 120]);
  // What a save says goes on has days to come.
  await detail();
  expect((await store()).said).toContain('2027-01-03 00:00–23:59（周期 120s）方案继续有效');
  // Moves the page's clock past 3 January. The holiday scheme has no day left, so neither the form
  // nor the toast may speak of it as going on.
  await page.clock.setSystemTime(new Date('2027-01-04T10:00'));
  await detail();
  const after = await store();
  expect(after.beside + after.said).not.toContain('继续有效');
});

// Layers five plans on one arterial and checks which of them holds at which moment: in the form's
// banners, in the exported sheet and at the lamps. A plan for certain dates goes before a daily or
// workday one, and within the same kind of days the peak goes before the whole day.
test('a holiday plan and one for a festival take the place of the usual ones on their dates alone', async ({
  open,
}) => {
  const { page } = await open({ before });
  // From Monday, 28 December, to Saturday, 2 January. The workday peak is thus displaced on five
  // days only, which is why the sheet later excepts the days up to 1 January and not the second.
  const HOLIDAYS = ['2026-12-28', '2026-12-29', '2026-12-30', '2026-12-31', '2027-01-01', '2027-01-02'];
  type Hours = [start: string, end: string, mode?: string, dates?: string[]];
  /** Saves the open plan; tells what the form says of the arterial's others. */
  const save = (name: string, hours?: Hours, cycle?: number) =>
    page.evaluate(
      ([name, hours, C]) => {
        qv.switchTab('config');
        qv.configShowDetail();
        if (C) qv.onCommonCycleChange(C);
        // Without `hours` the defaults aren't used at all and the open plan keeps the schedule
        // that it was loaded with. That is how a plan is saved again unchanged further down.
        const [start, end, mode = 'daily', dates = []] = hours ?? [];
        if (hours) Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end, mode, dates });
        // Opens the form just to read its banners, then closes it and saves directly. The direct
        // call skips the question about replacing, which would otherwise have to be answered.
        qv.saveCurrentPlanConfirm();
        const told = [...document.querySelectorAll('#savePlanModal :is(.banner.warn, .banner.info)')];
        qv.qvCloseModal('savePlanModal');
        qv.saveCurrentPlanExec(0, name);
        return told.map(({ textContent }) => textContent).filter((text) => text?.includes('本干线'));
      },
      [name, hours, cycle] as const,
    );
  // Searches from the end, so that among records of the same name the one further down the list is
  // loaded.
  const load = (name: string) =>
    page.evaluate((name) => qv.applyPlan(qv.state.savedPlans.findLastIndex((p) => p.name === name)), name);
  await save('平峰', ['00:00', '23:59'], 90);
  await save('早高峰', ['07:00', '09:00', 'workday'], 120);
  await load('平峰');
  // The holiday plan is the 90s plan under a new name. The whole-day scheme is overlaid for two
  // hours only, so it goes on in the other hours; the 120s morning is fully covered on the dates,
  // so it goes on just on other dates.
  expect(await save('寒假', ['07:00', '09:00', 'custom', HOLIDAYS])).toEqual([
    '本干线此前下发的 00:00–23:59（周期 90s）方案在其余时段继续有效',
    '本干线此前下发的 工作日 07:00–09:00（周期 120s）方案只在其余日期继续有效',
  ]);
  await save('晚高峰', ['17:00', '19:00'], 110);
  // The festival from 18:00 to 22:00 cuts into the evening peak. On 1 January 110s holds from
  // 17:00 to 18:00, then 130s.
  expect(await save('灯会', ['18:00', '22:00', 'custom', ['2027-01-01']], 130)).toEqual([
    '本干线此前下发的 00:00–23:59（周期 90s）、17:00–19:00（周期 110s）方案在其余时段继续有效',
  ]);
  // Saved again, they leave those for certain dates alone.
  for (const name of ['晚高峰', '平峰']) {
    await load(name);
    // The lookahead at the start rejects a text that mentions an end anywhere, while the rest
    // demands that the festival is named as going on with priority. One pattern so checks both
    // sides.
    expect((await save(name)).join()).toMatch(
      /^(?!.*结束).*2027-01-01 18:00–22:00（周期 130s）.*方案继续有效，在其时段内优先运行/,
    );
  }

  // The sheet of the usual plan leads to the others, and says when it holds beside its own hours.
  const sheet = await exported(page, await page.evaluate(() => qv.qvCurLine().name));
  const other = (hours: string, C: number) =>
    `${hours} 按本干线周期 ${C}s 的另一方案运行，按该方案的配时信息表设置`;
  // Takes the sentence about the running hours up to its full stop and splits it at the
  // semicolons. Both sides are sorted, so the order of the parts in the sheet is free, but a part
  // too many or too few fails.
  expect(/运行时段：(.*?)。/.exec(sheet)![1].split('；').sort()).toEqual(
    [
      '00:00–23:59 · 每日',
      '2026-12-28~2027-01-02 07:00–09:00 也按本表运行',
      other('工作日 07:00–09:00（2026-12-28~2027-01-01 除外）', 120),
      other('2027-01-01 17:00–18:00、其他日期 17:00–19:00', 110),
      other('2027-01-01 18:00–22:00', 130),
    ].sort(),
  );

  // From here on the lamps depend on what was stored, not on what the saves left in the page's
  // memory.
  await page.reload();
  /** The cycle that the lamps of all junctions show as the day goes by. */
  const lamps = async (day: string) => {
    // The five times fall into the morning peak, noon, the evening peak before the festival, the
    // hour that both share, and the time after the peak. One digit group per time makes up the
    // result, as in `120 90 110 110 90`.
    const cycles = [];
    for (const time of ['08:00', '12:00', '17:30', '18:30', '20:00']) {
      await page.clock.setSystemTime(new Date(`${day}T${time}+08:00`));
      const shown = await page.evaluate(() => {
        const line = qv.qvCurLine();
        return line.intersections.map((it) => qv.qvLiveCtxNow(it, line)!.C);
      });
      // All junctions must show the same cycle, otherwise there is no wave. Once that is proven,
      // the first one can stand for the others. The message names day and time, as a bare size
      // wouldn't tell where it failed.
      expect(new Set(shown).size, `${day} ${time}: ${shown}`).toBe(1);
      cycles.push(shown[0]);
    }
    return cycles.join(' ');
  };
  const USUAL = { workday: '120 90 110 110 90', weekend: '90 90 110 110 90' };
  expect(await lamps('2026-12-25')).toBe(USUAL.workday);
  expect(await lamps('2026-12-27')).toBe(USUAL.weekend);
  // A Monday, on which the usual morning would give 120s. The holiday plan brings it down to 90s,
  // while the evening peak remains.
  expect(await lamps('2026-12-28')).toBe('90 90 110 110 90');
  expect(await lamps('2027-01-01')).toBe('90 90 110 130 130');
  expect(await lamps('2027-01-02')).toBe(USUAL.weekend);
  expect(await lamps('2027-01-04')).toBe(USUAL.workday);
});

test('a crossing keeps the plan that it got last for these hours, whatever is saved for others', async ({
  open,
}) => {
  const [first] = WORK_STATE.lines as { intersections: object[] }[];
  // The second arterial consists of the first one's junctions from the third on. Its junction with
  // index 1 is therefore the first one's with index 3, and a save on either arterial concerns the
  // same archive entry.
  const other = { ...first, id: 'other', name: '民生路', intersections: first.intersections.slice(2) };
  const { page } = await open({ work: { lines: [first, other] } });
  const save = (id: string, cycle: number, start: string, end: string) =>
    page.evaluate(
      ([id, C, start, end]) => {
        qv.switchTab('config');
        qv.configShowDetail(id);
        qv.onCommonCycleChange(C);
        qv.optimizeNow();
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
        qv.saveCurrentPlan();
      },
      [id, cycle, start, end] as const,
    );
  // Looks at the shared junction once in each peak. The result is `[morning, evening]`.
  const runs = () =>
    page.evaluate(() => {
      const entry = qv.qvEntryOf(qv.lineById('other')!.intersections[1])!;
      return ['08:00', '18:00'].map((time) => qv.qvRunsNow(entry, new Date(`2026-12-24T${time}`)).C);
    });
  await save('line-yanggao', 85, '07:00', '09:00');
  await save('other', 100, '07:00', '09:00');
  expect((await runs())[0]).toBe(100);
  // Saving the first arterial for the evening must not take back the morning, which the second got
  // last. So 100s stays and only the evening becomes 110s.
  await save('line-yanggao', 110, '17:00', '19:00');
  expect(await runs()).toEqual([100, 110]);
  await save('other', 95, '17:00', '19:00');
  expect(await runs()).toEqual([100, 95]);
  // In the hours of neither it runs by itself, also while somebody lays another arterial over it.
  const atNoon = await page.evaluate(() => {
    // The draft is a deep copy with empty `savedAt` and `solutionAt`, laid over the same
    // junctions. At noon neither saved plan holds, and an arterial that was never saved must not
    // step in there.
    const [line, other] = qv.state.lines;
    const draft = { ...structuredClone(line), id: 'draft', name: '新线', savedAt: '', solutionAt: '' };
    qv.state.lines.push(draft);
    qv.updateAll();
    return qv.qvRunsNow(qv.qvEntryOf(other.intersections[1])!, new Date('2026-12-24T12:00')).by;
  });
  expect(atNoon).not.toBe('arterial');
  await save('line-yanggao', 90, '07:00', '09:00');
  expect(await runs()).toEqual([90, 95]);
});

test('the peaks of an arterial stay at a crossing, whatever is done with the junction and the other arterial', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  const NAME = '芳华红旗路口';
  // While the page is still loading, `qv` may not exist and the evaluation throws. That counts as
  // "not yet", so the poll goes on until the seeded entry is there.
  const isThere = () => page.evaluate((name) => !!qv.spotLedgerFind(name), NAME).catch(() => false);
  await expect.poll(isThere, { timeout: 20_000 }).toBe(true);
  // Selects the arterial by name and saves its plan for the given hours. The last call closes the
  // dialog about replaced schemes, which would otherwise stay open over the following steps.
  const save = (name: string, C: number, start: string, end: string) =>
    page.evaluate(
      ([name, C, start, end]) => {
        qv.switchTab('config');
        qv.configShowDetail(qv.state.lines.find((line) => line.name === name)!.id);
        qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
        qv.saveCurrentPlan();
        qv.qvCloseModal('qvSchemeReplacedModal');
      },
      [name, C, start, end] as const,
    );
  const runs = () =>
    page.evaluate((name) => {
      const entry = qv.spotLedgerFind(name)!;
      const plans = ['08:00', '12:00', '18:00'].map((time) =>
        qv.qvRunsNow(entry, new Date(`2026-12-24T${time}`)),
      );
      // Names the arterial that the junction follows together with the cycle, as two arterials can
      // have the same one: `红旗大道 85` and `芳华大道 85` both occur below.
      return plans.map(({ place, scheme, C }) => `${place?.line.name ?? scheme?.fromLine} ${C}`);
    }, NAME);
  const ofTheRest = '此前全天运行，此后其余时间不再按本干线运行';
  // Before this save the arterial ran the whole day, so the message has to say that the rest of
  // the day is given up. With the second peak nothing of the kind happens any more, and the
  // sentence must be gone.
  await save('红旗大道', 85, '07:00', '09:00');
  await expect.poll(() => message(page)).toContain(ofTheRest);
  await save('红旗大道', 100, '17:00', '19:00');
  await expect
    .poll(() => message(page))
    .toContain(`「${NAME}」17:00–19:00 改随本干线运行，不再随「芳华大道」`);
  expect(await message(page)).not.toContain(ofTheRest);
  const peaks = ['红旗大道 85', '芳华大道 85', '红旗大道 100'];
  expect(await runs()).toEqual(peaks);
  // Three ways of working on the junction that could each overwrite its schemes: computing the
  // arterial anew, taking over its phases, and leaving the arterial and joining it again. They use
  // nothing but `qv`, because they are serialised into the page.
  const acts: (() => void)[] = [
    () => qv.optimizeNow(),
    () => qv.spotApplyLinePhases(),
    () => {
      qv.spotCtrlLeaveLine();
      qv.spotCtrlToArterial();
    },
  ];
  for (const act of acts) {
    await page.evaluate((name) => {
      // Replaces the browser's question by a yes. Without a listener for dialogs, Playwright
      // dismisses them, which would call off the action.
      globalThis.confirm = () => true;
      qv.configShowDetail(qv.state.lines.find((line) => line.name === '芳华大道')!.id);
      qv.openSpotFromLedger(qv.spotLedgerFind(name)!.id);
    }, NAME);
    await page.evaluate(act);
    expect(await runs()).toEqual(peaks);
  }
  await page.evaluate(() => {
    qv.spotSchemeAddOpen();
    qv.spotSchemeSave();
  });
  await expect.poll(() => message(page)).toContain('路口现随「芳华大道」「红旗大道」全天运行');
  // The other arterial now claims the whole day, including both peaks. The shorter hours win, so
  // it gets 90s at noon only, and the message names the two peaks that it doesn't get.
  await save('芳华大道', 90, '00:00', '23:59');
  await expect
    .poll(() => message(page))
    .toContain(`「${NAME}」07:00–09:00、17:00–19:00 仍随「红旗大道」运行`);
  expect(await runs()).toEqual(['红旗大道 85', '芳华大道 90', '红旗大道 100']);
  // Of the same hours, those issued last.
  await save('芳华大道', 95, '07:00', '09:00');
  await expect
    .poll(() => message(page))
    .toContain(`「${NAME}」07:00–09:00 改随本干线运行，不再随「红旗大道」`);
  // That ends a wave which the other arterial has by its former plan.
  expect(await message(page)).toContain(`「红旗大道」07:00–09:00（${NAME}）`);
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // Without its archive entry, it comes back with the plans of both.
  await page.evaluate((name) => {
    // Deletes the entry and has one arterial computed, which files the junction again. The plans
    // of the other arterial must come back as well, though that one isn't touched.
    qv.archiveDeleteDo(qv.spotLedgerFind(name)!.id);
    qv.configShowDetail(qv.state.lines.find((line) => line.name === '红旗大道')!.id);
    qv.optimizeNow();
  }, NAME);
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // The same when it comes in again from a file.
  await page.evaluate(async (name) => {
    // The city is read before the deletion, since the entry can't be found afterwards. The file
    // has just name and city, so the schemes can't come from it but have to come from the
    // arterials.
    const { city } = qv.spotLedgerFind(name)!;
    qv.archiveDeleteDo(qv.spotLedgerFind(name)!.id);
    await qv.archImportExcel(new File([`路口名,城市\n${name},${city}`], '路口.csv'));
  }, NAME);
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // And when the user files it anew.
  await page.evaluate((name) => {
    qv.archiveDeleteDo(qv.spotLedgerFind(name)!.id);
    const { id, intersections } = qv.state.lines.find((line) => line.name === '红旗大道')!;
    const at = intersections.findIndex((it) => it.name === name);
    qv.openIntersectionSpot(id, at);
    qv.spotLedgerSave();
  }, NAME);
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // Taken out of an arterial and put back, it has the plans again that it had.
  const takeOut = () =>
    page.evaluate((name) => {
      qv.openLineDetail(qv.state.lines.find((line) => line.name === '芳华大道')!.id);
      qv.ldDelIt(qv.qvCurLine().intersections.findIndex((it) => it.name === name));
      qv.gotoOptimize();
    }, NAME);
  const putBack = () =>
    page.evaluate((name) => {
      qv.archivePickApply(qv.spotLedgerFind(name)!.id, false);
      qv.configShowDetail(qv.state.currentLineId!);
      qv.optimizeNow();
    }, NAME);
  await takeOut();
  await putBack();
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // A plan that is renewed doesn't end.
  await save('芳华大道', 95, '07:00', '09:00');
  // The message of this save is awaited first; the negative check after it would otherwise say
  // nothing about this save.
  await expect.poll(() => message(page)).toContain('方案已保存');
  expect(await message(page)).not.toContain('就此结束');
  // All but the one that the user has deleted there.
  await page.evaluate((name) => {
    qv.openSpotFromLedger(qv.spotLedgerFind(name)!.id);
    // The morning scheme is found by arterial and cycle, as the same arterial has another one with
    // 90s. Once the user has deleted it, leaving and joining must not revive it, and the morning
    // falls back to `红旗大道 85`.
    const morning = qv.spotEnsure().schemes.find((s) => s.fromLine === '芳华大道' && s.C === 95)!;
    qv.spotSchemeDelete(morning.id!);
  }, NAME);
  await takeOut();
  await putBack();
  expect(await runs()).toEqual(['红旗大道 85', '芳华大道 90', '红旗大道 100']);
  // A file may correct its roads, and names all plans that it had.
  const plans = await page.evaluate(async (name) => {
    globalThis.confirm = () => true;
    // The junction is brought in twice, first with three roads, then corrected to four. In between
    // it is opened and saved, so the second import has to replace roads that were already in use.
    for (const type of ['T形路口（朝北）', '十字路口']) {
      const { id, city, schemes } = qv.spotLedgerFind(name)!;
      const flows = ['东', '南', '西', '北'].map((side) => `${side}进口_左转流量`);
      // The schemes are read from the entry before it is deleted and go into the file as text. In
      // the template below, arrays turn into comma-separated values, which gives the header and
      // the row of the CSV.
      const row = [name, city, type, ...flows.map(() => 90), qv.archSchemesToStr(schemes!)];
      qv.archiveDeleteDo(id);
      await qv.archImportExcel(new File([`路口名,城市,路口类型,${flows},时间计划\n${row}`], '路口.csv'));
      if (type === '十字路口') continue;
      qv.openSpotFromLedger(qv.spotLedgerFind(name)!.id);
      qv.spotLedgerSave();
    }
    return qv.spotLedgerFind(name)!.schemes!.map((scheme) => scheme.name);
  }, NAME);
  expect(await runs()).toEqual(['芳华大道 95', '芳华大道 90', '红旗大道 100']);
  // A set drops duplicates, so the lists are equal only if no scheme was added a second time under
  // the same name by the two imports.
  expect(plans).toEqual([...new Set(plans)]);
});

// Two arterials with 90s and 100s share a crossing. Whoever is saved as a plan last has it. The
// test then separates edits that leave it with the other arterial from those that take it: a new
// plan, a joining that is saved, and a changed speed.
test('who corrects something in 干线详情 takes no crossing, but who has it join or times the arterial anew does', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true, before });
  await seeded(page);
  const NAME = '解放红旗路口';
  const lineOf = (name: string) =>
    page.evaluate((name) => qv.state.lines.find((line) => line.name === name)!.id, name);
  const [jiefang, hongqi] = [await lineOf('解放大道'), await lineOf('红旗大道')];
  const time = (id: string, cycle: string) =>
    page.evaluate(
      ([id, cycle]) => {
        qv.switchTab('config');
        qv.configShowDetail(id);
        qv.onCommonCycleChange(cycle);
      },
      [id, cycle] as const,
    );
  const savePlan = () =>
    page.evaluate(() => {
      qv.saveCurrentPlan();
      qv.qvCloseModal('qvSchemeReplacedModal');
    });
  /** The lamps at the crossing, as both arterials show them. */
  const lamps = () =>
    page.evaluate(
      ([ids, name]) =>
        ids.map((id) => {
          const line = qv.lineById(id)!;
          const it = line.intersections.find((one) => one.name === name);
          const { C, phases } = (it && qv.qvLiveCtxNow(it, line)) ?? {};
          return `${C}: ${phases?.map(({ time }) => time)}`;
        }),
      [[jiefang, hongqi], NAME] as const,
    );
  /** What the sheet of each arterial says of the crossing. */
  const sheets = async () => {
    const texts = [await exported(page, '解放大道'), await exported(page, '红旗大道')];
    return texts.map((text) => /<p>「解放红旗路口」(.*?)<\/p>/.exec(text)?.[1] ?? '');
  };
  const all = async () => [await lamps(), await sheets()];
  const edit = async (change: () => unknown) => {
    await page.evaluate((id) => qv.openLineDetail(id), jiefang);
    await change();
    await save(page);
  };
  const runsWith = (name: string, C: number) =>
    `随「${name}」运行，按其运行时段为 00:00–23:59 的配时信息表（C=${C}s）设置，绿波在此中断，再次保存本方案后才改随本干线运行。`;

  await time(jiefang, '90');
  await savePlan();
  await time(hongqi, '100');
  await savePlan();
  const former = await all();
  // The second plan was saved last, so both arterials show 100s at the crossing, and just the
  // sheet of the first one has to explain the break in its wave.
  expect(former).toEqual([Array(2).fill(expect.stringMatching(/^100: /)), [runsWith('红旗大道', 100), '']]);
  await edit(async () => {
    await card(page, 0).getByLabel('路口宽度').fill('33');
    // Leaving the field with Tab triggers its change event; filling alone is only input.
    await card(page, 0).getByLabel('路口宽度').press('Tab');
  });
  await expect.poll(() => message(page)).toMatch(/^干线配置已保存/);
  expect(await message(page)).toContain(
    `「${NAME}」仍随「红旗大道」运行；绿波因此中断：「解放大道」（${NAME}）`,
  );
  expect(await message(page)).not.toContain('写入路口台账');
  expect(await all()).toEqual(former);
  // A design that follows its arterial goes by this.
  const sent = await page.evaluate((name) => qv.spotLedgerFind(name)!.linePhases, NAME);
  expect(sent).toMatchObject({ line: '红旗大道', C: 100 });

  // What the sheet says of another save of the plan is true.
  await page.evaluate((id) => qv.configShowDetail(id), jiefang);
  await savePlan();
  const taken = [Array(2).fill(expect.stringMatching(/^90: /)), ['', runsWith('解放大道', 90)]];
  expect(await all()).toEqual(taken);

  // It leaves the arterial, and comes back while the others go on as they were.
  await edit(() =>
    page.evaluate(
      (name) => qv.ldDelIt(qv.qvCurLine().intersections.findIndex((it) => it.name === name)),
      NAME,
    ),
  );
  // The first arterial no longer contains the crossing, so just the second text is compared. It is
  // back at 100s because the plan that displaced it has gone.
  expect((await lamps())[1]).toMatch(/^100: /);
  await page.evaluate(
    ([id, name]) => {
      qv.selectLine(id);
      qv.archivePickApply(qv.spotLedgerFind(name)!.id, false, true);
    },
    [jiefang, NAME] as const,
  );
  expect(await all()).toEqual(former);
  // Nothing is edited here. The joining alone left the crossing with the other arterial; the save
  // of the detail form is what makes it follow this one.
  await edit(() => {});
  expect(await all()).toEqual(taken);

  await time(hongqi, '100');
  await savePlan();
  expect(await all()).toEqual(former);
  // Another speed times the whole arterial anew, so unlike the width of one junction this edit
  // takes the crossing.
  await edit(() => page.evaluate(() => qv.ldSetSpeed('up', '46')));
  expect(await all()).toEqual([taken[0], ['', expect.stringContaining('随「解放大道」运行')]]);
});

test('who changes a green by 保存并关闭 hears which record still has the former one, unless it is for other hours', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (question) => void question.accept());
  // Sets the hours of the arterial and, for each junction, its own. Left out, `own` is undefined
  // and clears what an earlier call had set, so the arterial's hours count again.
  const hours = (start: string, end: string, own?: IntersectionSchedule) =>
    page.evaluate(
      ([line, own]) => {
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), line);
        for (const it of qv.qvCurLine().intersections) it.schedule = own;
      },
      [{ start, end }, own] as const,
    );
  const plan = (name: string, cycle: number) =>
    page.evaluate(
      ([name, C]) => {
        qv.onCommonCycleChange(C);
        qv.saveCurrentPlanExec(0, name);
      },
      [name, cycle] as const,
    );
  const act = (what: 'applyPlan' | 'deletePlan', name: string) =>
    page.evaluate(([what, name]) => qv[what](qv.state.savedPlans.findIndex((plan) => plan.name === name)), [
      what,
      name,
    ] as const);
  // The phase mode must be `custom` before the green of the second junction can be typed in. The
  // result is the name of the record that the message points to, or undefined when the message has
  // no such hint.
  const edit = async (field: '路口宽度' | '相位时间', value: number) => {
    await page.evaluate(() => {
      qv.openLineDetail();
      qv.ldSetPhaseMode(1, 'custom');
    });
    await card(page, 1).getByLabel(field).first().fill(String(value));
    await save(page);
    return /方案记录「(.+)」仍是原来的配时，要一并更新请在干线「详情」中点「保存方案」/.exec(
      (await message(page))!,
    )?.[1];
  };

  await page.evaluate(() => qv.autoDetectDirs(qv.qvCurLine(), true));
  await hours('17:00', '19:00');
  await plan('晚高峰', 110);
  await hours('07:00', '09:00');
  await plan('早高峰', 90);
  await act('applyPlan', '晚高峰');
  // A width leaves the greens as they are, so there is nothing that the record lacks.
  expect(await edit('路口宽度', 33)).toBeUndefined();
  expect(await edit('相位时间', 41)).toBe('晚高峰');
  // Whoever loads it finds the former green. Once that is changed again, the junctions have nothing new to get.
  await act('applyPlan', '晚高峰');
  expect(await edit('相位时间', 41)).toBe('晚高峰');
  // The junctions got 41 by the save before. Loading the record brought back the former green in
  // the form, and changing it to 41 again matches what was issued.
  expect(await message(page)).not.toContain('运行时段已写入');

  // The open timing is now for noon, and the record for the evening isn't meant for that. No hint
  // may send the user there to overwrite it.
  await hours('12:00', '14:00');
  expect(await edit('相位时间', 43)).toBeUndefined();
  // The one that is left is another plan, though it is for these hours.
  await act('deletePlan', '晚高峰');
  await hours('07:00', '09:00');
  expect(await edit('相位时间', 45)).toBeUndefined();
  // Deleting the record that was saved last leaves the open timing without one, and an older
  // record must not be taken for its own.
  await plan('试算', 95);
  await act('deletePlan', '试算');
  expect(await edit('相位时间', 46)).toBeUndefined();

  // The arterial's own hours are empty, so the comparison has to go by those of the junctions:
  // 06:00–07:00 fits the record, 20:00–22:00 doesn't.
  await hours('', '', { start: '06:00', end: '07:00' });
  await plan('清晨', 100);
  expect(await edit('相位时间', 47)).toBe('清晨');
  await hours('', '', { start: '20:00', end: '22:00' });
  expect(await edit('相位时间', 49)).toBeUndefined();
});

test('who sends greens from 单点优化 hears which records lack them, but for those whose save would take a crossing', async ({
  open,
}) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const plan = (line: string, start: string, end: string) =>
    page.evaluate(
      ([name, start, end]) => {
        qv.selectLine(qv.state.lines.find((line) => line.name === name)!.id);
        const line = qv.qvCurLine();
        Object.assign(qv.qvLineSchedule(line), { start, end });
        // Moves six seconds from the second phase to the first. The cycle stays the same, but the
        // greens at the crossing differ from one plan to the next.
        const [first, second] = line.intersections.find((it) => it.name === '解放创新路口')!.phases;
        first.time += 6;
        second.time -= 6;
        qv.saveCurrentPlanExec(0, `${name} ${start}`);
        qv.qvCloseModal('qvSchemeReplacedModal');
      },
      [line, start, end] as const,
    );
  const sent = async (period?: string) => {
    await page.evaluate((period) => {
      const entry = qv.spotLedgerFind('解放创新路口')!;
      qv.openSpotFromLedger(
        entry.id,
        entry.periods!.find(({ name }) => name === period),
      );
    }, period);
    await page.getByRole('button', { name: '⇄ 同步到干线' }).click();
    const text = await message(page);
    // The message has two kinds of hints. The first names a record with the former greens, the
    // second an arterial whose plan has other hours than the timing sent. Each match fills one of
    // the two groups, and the result keeps the order of the message.
    return [...text!.matchAll(/方案记录「([^」]+)」仍是|「([^」]+)」当前方案的运行时段是/g)].map(
      ([, record, line]) => record ?? line,
    );
  };

  await plan('创新大道', '00:00', '23:59');
  await plan('解放大道', '00:00', '23:59');
  // Both are for the whole day and the second was saved last. Saving the first again would take
  // the crossing from it, so it isn't named.
  expect(await sent()).toEqual(['解放大道 00:00']);
  // The morning of one begins while the other's is running.
  await plan('创新大道', '07:00', '09:00');
  await plan('解放大道', '07:30', '09:30');
  expect(await sent()).toEqual(['解放大道 07:30']);
  // For the rest of the day, the junction runs with the other one.
  await plan('创新大道', '00:00', '23:59');
  await plan('解放大道', '07:00', '09:00');
  expect(await sent()).toEqual(['解放大道 07:00', '创新大道 00:00']);
  // The timing is sent for the morning peak this time. The whole-day plan isn't the place for it,
  // so that arterial appears by its bare name, from the hint about other hours.
  expect(await sent('早高峰')).toEqual(['解放大道 07:00', '创新大道']);
  // Once it is saved, the record has them.
  await page.evaluate(() => qv.saveCurrentPlanExec(0, '早高峰'));
  expect(await sent('早高峰')).toEqual(['创新大道']);
  await plan('解放大道', '00:00', '12:00');
  await plan('解放大道', '12:00', '23:59');
  // The two halves cover the whole day, which leaves the other arterial no time at the crossing.
  // Of the two records, the one that is open is named.
  expect(await sent()).toEqual(['解放大道 12:00']);
});

test('a deleted arterial comes back with the hours of the plan that is loaded, and names its others', async ({
  open,
}) => {
  const [first] = WORK_STATE.lines as { intersections: object[] }[];
  // The second arterial has no junctions. It remains when the first is deleted, and can't be what
  // runs them.
  const { page } = await open({ work: { lines: [first, { ...first, id: 'other', intersections: [] }] } });
  const save = (name: string, cycle: number, start: string, end: string) =>
    page.evaluate(
      ([name, C, start, end]) => {
        qv.switchTab('config');
        qv.configShowDetail('line-yanggao');
        qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end, mode: 'workday' });
        qv.saveCurrentPlanExec(0, name);
      },
      [name, cycle, start, end] as const,
    );
  const runs = () =>
    page.evaluate(() =>
      ['08:00', '12:00', '18:00'].map((time) => {
        // Goes through the archive and not through the arterial, because the arterial doesn't
        // exist for a part of the test.
        const { by, C } = qv.qvRunsNow(qv.state.spotLedger[1], new Date(`2026-12-24T${time}`));
        return by === 'arterial' ? C : 0;
      }),
    );
  await save('早高峰', 90, '07:00', '09:00');
  await save('晚高峰', 110, '17:00', '19:00');
  expect(await runs()).toEqual([90, 0, 110]);
  // One that leaves the arterial and comes back has both again.
  await page.evaluate(() => {
    const { id } = qv.state.spotLedger[1];
    qv.openLineDetail('line-yanggao');
    qv.ldDelIt(1);
    qv.applyLineDetail();
    qv.openLineDetail('line-yanggao');
    qv.archivePickApply(id, false);
    qv.applyLineDetail();
  });
  expect(await runs()).toEqual([90, 0, 110]);
  const question = await page.evaluate(() => {
    // Catches the text of the question and agrees to it, so the deletion is carried out and its
    // announcement can be checked against the samples that follow.
    let asked = '';
    globalThis.confirm = (text) => {
      asked = text ?? '';
      return true;
    };
    qv.deleteLine('line-yanggao');
    return asked;
  });
  expect(question).toContain('工作日 07:00–09:00（周期 90s）、工作日 17:00–19:00（周期 110s）方案就此结束');
  expect(await runs()).toEqual([0, 0, 0]);
  // Loading a record of a deleted arterial creates this again and issues the hours of that record,
  // but of no other. The evening therefore stays at 0 and the message says that it needs loading
  // and saving.
  await page.evaluate(() => qv.applyPlan(0));
  expect(await runs()).toEqual([90, 0, 0]);
  await expect
    .poll(() => message(page))
    .toMatch(
      /5 个路口在 工作日 07:00–09:00 改随其运行；其余时段 工作日 17:00–19:00（「晚高峰」）在载入并保存/,
    );
  // Until it is saved, the plan for the evening leaves the morning alone.
  await page.evaluate(() => qv.applyPlan(1));
  // Now the arterial exists, and loading alone no longer issues anything. Only the save in the
  // next step brings the evening to 110s.
  expect(await runs()).toEqual([90, 0, 0]);
  await expect.poll(() => message(page)).toContain('本方案尚未下发，保存后按 17:00–19:00');
  await page.evaluate(() => qv.saveCurrentPlanExec(0, '晚高峰'));
  expect(await runs()).toEqual([90, 0, 110]);
});

test('who recounts one junction for a peak is led to the plan that runs then, and all others keep their greens', {
  timeout: 180_000,
}, async ({ open }) => {
  const { page } = await open({ work: null, seed: true });
  await seeded(page);
  const ID = await page.evaluate(() => qv.state.lines.find(({ name }) => name === '创新大道')!.id);
  const COUNTED = '东门创新路口';
  const detail = () =>
    page.evaluate((id) => {
      qv.switchTab('config');
      qv.configShowDetail(id);
    }, ID);
  await detail();
  await page.evaluate(() => {
    // The morning is saved first and the whole day second, so the whole-day plan is the open one.
    // The hint tested below depends on that, as it points from the open plan to another one.
    for (const [C, start, end, name] of [
      [110, '07:00', '09:00', '早高峰'],
      [85, '00:00', '23:59', '全天'],
    ] as const) {
      qv.onCommonCycleChange(C);
      Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end });
      qv.saveCurrentPlanExec(0, name);
      qv.qvCloseModal('qvSchemeReplacedModal');
    }
  });
  // Gives the greens of the junctions at that time on a Monday, leaving out the one that is
  // recounted, since that one is supposed to change.
  const greens = (time: string) =>
    page.evaluate(
      ([id, counted, time]) =>
        qv
          .lineById(id)!
          .intersections.filter(({ name }) => name !== counted)
          .map((it) => {
            const { phases } = qv.qvRunsNow(qv.qvEntryOf(it)!, new Date(`2026-12-28T${time}`));
            return phases.list.map((phase) => `${phase.k} ${phase.time}`).join();
          }),
      [ID, COUNTED, time] as const,
    );
  const [morning, noon] = [await greens('08:00'), await greens('12:00')];
  // Makes sure that the two plans differ. Were they equal, the comparison at the end would hold
  // even if the wrong plan had been changed.
  expect(morning).not.toEqual(noon);

  const card = page.locator('#qvSchedBoxSol');
  const note = card.getByText('该时段已有方案「早高峰」，修改它请先载入，再同步路口配时');
  const setMorning = async () => {
    // With the whole-day hours still set there must be no hint, so it is the new hours that bring
    // it up.
    expect(await note.count()).toBe(0);
    await card.getByLabel('开始时间').fill('07:00');
    await card.getByLabel('结束时间').fill('09:00');
  };
  const send = async () => {
    await page.evaluate((name) => {
      qv.switchTab('archive');
      qv.archiveGoOptimize(qv.spotLedgerFind(name)!.id);
    }, COUNTED);
    await page.getByRole('button', { name: /早高峰/ }).click();
    await page.getByRole('button', { name: '⇄ 同步到干线' }).click();
    await expect.poll(() => message(page)).toContain('已把');
  };
  await setMorning();
  await note.waitFor();
  // Whoever has sent a timing all the same would lose it by loading that plan.
  await send();
  await page.reload();
  await detail();
  // Waits until the panel is drawn. Before that the hint couldn't be there either, and the count
  // of 0 would mean nothing.
  await card.getByLabel('开始时间').waitFor();
  expect(await note.count()).toBe(0);
  expect(await greens('08:00')).not.toEqual(morning);

  await page.evaluate(() => qv.applyPlan(qv.state.savedPlans.findIndex(({ name }) => name === '全天')));
  await setMorning();
  await card.getByRole('button', { name: '载入' }).click();
  await expect.poll(() => note.count()).toBe(0);
  await send();
  await detail();
  await page.getByRole('button', { name: '最优计算' }).click();
  await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
  await page.getByRole('button', { name: '确定并保存' }).click();
  await page.getByRole('button', { name: '仍要替换' }).click();
  // The recounted timing went into the morning plan after this was loaded. The other junctions
  // have the same greens as at the start, in the morning as well as at noon.
  expect([await greens('08:00'), await greens('12:00')]).toEqual([morning, noon]);

  // Of two plans for the same hours, whoever has loaded the older one isn't sent to the other.
  const shown = await page.evaluate(() => {
    qv.saveCurrentPlanExec(0, '早高峰二');
    qv.applyPlan(qv.state.savedPlans.findIndex(({ name }) => name === '早高峰'));
    return qv.qvSchedHTML('solution').text;
  });
  expect(shown).not.toContain('该时段已有方案');

  // Where each junction has hours of its own, no earlier plan is told of in two ways.
  const goesOn = await page.evaluate(() => {
    const line = qv.qvCurLine();
    // The first junction gets 06:00–10:00, the others 07:30–08:30. An earlier plan is thus
    // overlapped in different ways, yet the form must list the whole day and the morning once
    // each.
    for (const [i, it] of line.intersections.entries())
      it.schedule = i ? { start: '07:30', end: '08:30' } : { start: '06:00', end: '10:00' };
    Object.assign(qv.qvLineSchedule(line), { start: '', end: '' });
    qv.onCommonCycleChange(95);
    qv.saveCurrentPlanConfirm();
    return [...document.querySelectorAll('#savePlanModal .banner.info')].map((told) => told.textContent);
  });
  expect(goesOn.join().match(/0\d:\d\d–\d\d:\d\d/g)).toEqual(['00:00–23:59', '07:00–09:00']);
});

test('who replaces a peak plan by one for longer hours is told how to end the former one, and that does it', async ({
  open,
}) => {
  const { page } = await open({ before });
  const form = page.locator('#savePlanModal');
  const question = page.locator('#savePlanReplaceModal');
  /** Saves the open plan for these hours; tells how the question says that the former one is ended. */
  const save = async (start: string, end: string, mode: string, cycle?: number, name?: string) => {
    await page.evaluate(
      ([start, end, mode, C]) => {
        qv.switchTab('config');
        qv.configShowDetail();
        if (C) qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start, end, mode });
      },
      [start, end, mode, cycle] as const,
    );
    await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
    if (name) await form.getByLabel('方案名称').fill(name);
    await form.getByRole('button', { name: '确定并保存' }).click();
    // No question means that nothing is replaced, and the result is undefined. It is also
    // undefined when the question comes without advice on how to end the former plan, as the
    // pattern then finds nothing.
    if (!(await question.isVisible())) return undefined;
    const asked = await question.innerText();
    await question.getByRole('button', { name: '仍要替换' }).click();
    return /原方案在其原有时段继续运行；要由新方案取代，请先把「总运行时段」设为 (.+保存一次)，再改回来保存；/.exec(
      asked,
    )?.[1];
  };
  /** The cycles that the lamps show on a Thursday, then on a Saturday. */
  const lamps = async () => {
    const cycles = [];
    for (const time of ['24T06:45', '24T08:00', '24T18:00', '26T08:00']) {
      await page.clock.setSystemTime(new Date(`2026-12-${time}+08:00`));
      cycles.push(await page.evaluate(() => qv.qvLiveCtxNow(qv.qvCurLine().intersections[2])!.C));
    }
    return cycles.join(' ');
  };
  await save('00:00', '23:59', 'daily', 80, '全天');
  await save('07:00', '09:00', 'workday', 90, '早高峰');
  expect(await save('06:30', '09:30', 'workday', 100)).toBe('工作日 07:00–09:00 保存一次');
  // The new 100s plan holds at 06:45, but at 08:00 the former 90s scheme with its shorter hours
  // still goes first. Following the advice, saving once for 07:00–09:00 and then for the longer
  // hours, brings 100s to both.
  expect(await lamps()).toBe('100 90 80 80');
  expect(await save('07:00', '09:00', 'workday')).toBeUndefined();
  expect(await save('06:30', '09:30', 'workday')).toBeUndefined();
  expect(await lamps()).toBe('100 100 80 80');

  // One that serves both peaks is ended in both.
  await save('17:00', '19:00', 'workday');
  expect(await save('06:00', '22:00', 'daily', 110)).toBe(
    '工作日 06:30–09:30、工作日 17:00–19:00 各保存一次',
  );

  // The record being replaced is now the 110s one, so the advice names its hours and not those of
  // the peaks.
  expect(await save('05:00', '23:00', 'daily', 115)).toBe('每日 06:00–22:00 保存一次');

  // No save ends anything while none reaches the archive.
  const setIssued = (autoLedger: boolean) =>
    page.evaluate((on) => Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { autoLedger: on }), autoLedger);
  await setIssued(false);
  expect(await save('00:00', '23:59', 'daily', 120)).toBeUndefined();
  await setIssued(true);

  // Where each junction has hours of its own, there are none to set for all.
  const own = (start: string, end: string) =>
    page.evaluate(
      (hours) => {
        for (const it of qv.qvCurLine().intersections) it.schedule = { ...hours };
      },
      { start, end },
    );
  // With the arterial's hours empty, advice to set them for a moment would lead nowhere. The
  // longer hours from 22:30 to 23:59 must therefore bring no such text.
  await own('23:00', '23:30');
  await save('', '', 'daily', 120, '夜间');
  await own('22:30', '23:59');
  expect(await save('', '', 'daily', 130)).toBeUndefined();
});

test('an arterial that was issued for the whole day is cut to its peaks as the message about its deleted record says', async ({
  open,
}) => {
  const { page } = await open({ before });
  page.on('dialog', (question) => void question.accept());
  /** Tells the cycles that the arterial has its junctions run in the morning, at noon and in the evening. */
  const save = (name: string, start: string, end: string, cycle?: number) =>
    page.evaluate(
      ([name, start, end, C]) => {
        const line = qv.qvCurLine();
        if (C) qv.onCommonCycleChange(C);
        Object.assign(qv.qvLineSchedule(line), { start, end });
        qv.saveCurrentPlanExec(0, name);
        return ['08:00', '12:00', '18:00'].map((time) => {
          // This `C` is the cycle that really runs and hides the outer one, which is the cycle
          // asked for. As above, 0 stands for a junction that the arterial doesn't run.
          const { by, C } = qv.qvRunsNow(
            qv.qvEntryOf(line.intersections[3])!,
            new Date(`2026-12-24T${time}`),
          );
          return by === 'arterial' ? C : 0;
        });
      },
      [name, start, end, cycle] as const,
    );
  expect(await save('全天', '00:00', '23:59', 90)).toEqual([90, 90, 90]);
  // Removes the record only. What was issued goes on, and the message has to tell how it can still
  // be shortened.
  await page.evaluate(() => qv.deletePlan(0));
  expect(await message(page)).toContain(
    '已下发到路口的时段照常执行，要缩短请把同一方案先按原来、再按新的「总运行时段」各保存一次',
  );
  // It may be another plan than the one that was issued.
  await save('早高峰', '00:00', '23:59', 100);
  // The same plan, saved first for the whole day and then for the morning, is cut to the morning:
  // noon and evening drop from 100 to 0. The evening plan then adds its own hours without touching
  // the morning.
  expect(await save('早高峰', '07:00', '09:00')).toEqual([100, 0, 0]);
  expect(await save('晚高峰', '17:00', '19:00', 110)).toEqual([100, 0, 110]);
});
