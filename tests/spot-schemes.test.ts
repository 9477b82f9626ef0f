/** The day's schemes of a junction: saving, editing and leaving them on the design, and what the archive keeps. */
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

/**
 * The yellow time serves these tests as a mark: a new design has 3, and a test that types 5 or 6
 * can tell from this one field which design is loaded.
 */
const yellow = (page: Page): Promise<string> => page.locator('#spotYellow').inputValue();

/**
 * Filling the field only enters the text; Tab leaves the field, which is when a change is reported
 * to the page.
 */
async function setYellow(page: Page, seconds: string): Promise<void> {
  await page.locator('#spotYellow').fill(seconds);
  await page.keyboard.press('Tab');
}

/**
 * The name is matched as part of the row's text, so 早高峰 would also find a row 早高峰（2）. A click
 * needs a name that fits one row alone.
 */
const row = (page: Page, name: string) => page.locator('.scheme-open').filter({ hasText: name });

/** The schemes of the junction's entry, each with the yellow time of its design. */
const stored = (page: Page): Promise<string> =>
  page.evaluate(() => {
    // The junction's own plan comes first, under 档案, then the schemes in their stored order; those
    // without a design of their own are dropped. A result reads "档案 3, 单点全天方案 3, 早高峰 5".
    const entry = qv.spotLedgerFind('民生路')!;
    const schemes = entry.schemes!.flatMap(({ name, snapshot }) =>
      snapshot ? `${name} ${snapshot.yellow}` : [],
    );
    return [`档案 ${entry.plan!.yellow}`, ...schemes].join(', ');
  });

test('a scheme is saved, edited and left, and the junction keeps its own timing', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('spot'));
  await page.evaluate(() => qv.spotOpenCalc());
  await page.locator('#spotJnameTop').fill('民生路');
  // Saving creates the entry together with its whole-day scheme 单点全天方案, to which the test returns
  // below.
  await page.getByRole('button', { name: '保存到路口台账' }).click();

  await page.getByRole('button', { name: '存为新时段方案' }).click();
  await page.locator('#schName').fill('早高峰');
  await page.locator('#schStart').fill('07:00');
  await page.locator('#schEnd').fill('09:00');
  await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();

  // Edited, then another row is clicked: the question saves the scheme, not the junction.
  await row(page, '早高峰').click();
  await setYellow(page, '5');
  await row(page, '单点全天方案').click();
  const question = page.locator('#qvAskSaveModal');
  expect(await question.innerText()).toContain('时段方案「早高峰」的配时改动还没保存');
  await question.getByRole('button', { name: '保存并离开' }).click();
  // Two outcomes are checked: the design on screen is the whole-day one that was clicked, and the
  // 5 went into the scheme that was left, with the junction's own plan still at 3.
  expect(await yellow(page)).toBe('3');
  expect(await stored(page)).toBe('档案 3, 单点全天方案 3, 早高峰 5');

  // After a reload the design still is that of the scheme.
  await row(page, '早高峰').click();
  await setYellow(page, '6');
  // The 6 has not been saved to the scheme. It has to reach storage as part of the open design
  // before the reload, or there would be nothing left to save afterwards.
  await page.waitForTimeout(700);
  const asked: string[] = [];
  // Once a listener is attached, a dialog blocks the page until it is answered, so each one is
  // accepted at once. A dialog raised by the reload would be recorded too, which is why only the
  // last message is looked at below.
  page.on('dialog', (dialog) => {
    asked.push(dialog.message());
    void dialog.accept();
  });
  await page.reload();
  await page.evaluate(() => qv.switchTab('spot'));
  await page.evaluate(() => qv.spotOpenCalc());
  await page.getByRole('button', { name: '保存该时段' }).click();
  expect(await stored(page)).toBe('档案 3, 单点全天方案 3, 早高峰 6');
  await page.getByRole('button', { name: '退出时段编辑' }).click();
  expect(await yellow(page)).toBe('3');
  // Leaving the scheme loads the junction's own design again, and that alone must not count as an
  // unsaved change.
  expect(await page.evaluate(() => qv.qvSpotDirty())).toBe(false);

  await page.getByRole('button', { name: '删除时段方案 早高峰' }).click();
  expect(asked.at(-1)).toContain('的流量会从「编辑配时」中一并删除，是否继续？');
  expect(await stored(page)).toBe('档案 3, 单点全天方案 3');
});

test('what was typed for a new plan is that plan alone, and one that would never run is refused', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => qv.switchTab('spot'));
  await page.evaluate(() => qv.spotOpenCalc());
  await page.locator('#spotJnameTop').fill('民生路');
  await page.getByRole('button', { name: '保存到路口台账' }).click();

  // This 5 is typed into the junction's own design and never saved there. It has to end up in the
  // new plan alone, with the junction back at 3.
  await setYellow(page, '5');
  await page.getByRole('button', { name: '存为新时段方案' }).click();
  await page.locator('#schName').fill('夜间');
  // Fills the given fields by their ids, presses save and returns what the page says. A refused
  // form stays open with its contents, so each further call names just what changes, and an empty
  // object sends the form as it stands.
  const save = async (fields: Record<string, string>) => {
    for (const [id, text] of Object.entries(fields)) await page.locator(`#${id}`).fill(text);
    await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
    return page.locator('#toastMsg').textContent();
  };
  // Equal start and end would give a plan of no length.
  expect(await save({ schStart: '07:00', schEnd: '07:00' })).toContain('「夜间」的开始与结束时间相同');
  await page.locator('#schDays').selectOption('custom');
  // The end lies six days before the start. The hours from 22:00 to 06:00 are no error, since a
  // plan may run past midnight, and the same hours are accepted below.
  const dates = { schStartDate: '2026-10-07', schEndDate: '2026-10-01' };
  expect(await save({ schStart: '22:00', schEnd: '06:00', ...dates })).toContain('结束日期早于开始日期');
  // With all days chosen the reversed dates no longer matter, so the same form can be saved
  // without clearing them.
  await page.locator('#schDays').selectOption('all');
  expect(await save({})).toContain('已新增时段方案：夜间（全部 22:00–06:00');

  expect(await row(page, '夜间').getAttribute('aria-pressed')).toBe('true');
  await row(page, '单点全天方案').click();
  expect(await yellow(page)).toBe('3');
  await row(page, '夜间').click();
  expect(await yellow(page)).toBe('5');
  await page.getByRole('button', { name: '退出时段编辑' }).click();
  expect(await yellow(page)).toBe('3');
  expect(await stored(page)).toBe('档案 3, 单点全天方案 3, 夜间 5');

  // The only plan of its own isn't all that can be optimised, nor is it where it was filed for the whole day.
  for (const hours of [{}, { start: '00:00', end: '23:59' }]) {
    await page.evaluate((own) => {
      const entry = qv.spotLedgerFind('民生路')!;
      Object.assign(entry.periods![0], own);
      qv.archiveGoOptimize(entry.id);
    }, hours);
    await page.locator('#archOptPeriodModal').getByText('直接打开').click();
    const opened = await page.evaluate(() => [qv.spotEnsure().__period, qv.spotEnsure().yellow]);
    expect(opened).toEqual([undefined, 3]);
  }
});

test('plans that are filed one after another keep their hours and their traffic, and are judged by it', {
  timeout: 60_000,
}, async ({ open }) => {
  // The clock is set before the page starts, so no part of it has seen another time. The day is a
  // Wednesday, on which plans for workdays run, and 10:30 falls into 平峰.
  const { page } = await open({ before: (p) => p.clock.install({ time: '2026-03-04T10:30+08:00' }) });
  const design = () =>
    page.evaluate(() => {
      qv.switchTab('spot');
      qv.spotOpenCalc();
    });
  // Opens the periods of the junction in the archive, closes them with the given button and
  // returns to the design. After the second plan this ends in a cancel and after the last in a
  // save; neither may disturb what has been filed.
  const periods = async (end: '取消' | '保存档案配时') => {
    await page.evaluate(() => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(qv.spotLedgerFind('民生路')!.id);
    });
    await page.locator('#archiveTimingModal').getByRole('button', { name: end }).click();
    await design();
  };
  await design();
  await page.locator('#spotJnameTop').fill('民生路');
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  // The order isn't that of the day, and the first plan runs past midnight. An empty `C` stands
  // for no fixed cycle: it is typed as 0 and expected back as an empty field.
  const plans = [
    { name: '夜间', schStart: '22:00', schEnd: '06:00', flow: 40, C: '' },
    { name: '早高峰', schStart: '07:30', schEnd: '09:30', flow: 500, C: '111' },
    { name: '平峰', schStart: '09:30', schEnd: '16:30', flow: 200, C: '' },
    { name: '晚高峰', schStart: '16:30', schEnd: '19:00', flow: 450, C: '' },
  ];
  // What is left in `hours` after the other fields are taken out is `schStart` and `schEnd`. Their
  // keys are also the ids of the form fields, so the loop below can fill them by key.
  for (const { name, flow, C, ...hours } of plans) {
    await page.locator('#spotDiagram .sp-lane-ic[data-arm="N"]').nth(1).click();
    await page.locator('#spotPopFlow').fill(String(flow));
    await page.locator('#spotPopFlow').press('Enter');
    await page.locator('#spotManualC').fill(C || '0');
    await page.keyboard.press('Tab');
    await page.getByRole('button', { name: '存为新时段方案' }).click();
    for (const [id, text] of Object.entries({ schName: name, ...hours }))
      await page.locator(`#${id}`).fill(text);
    await page.locator('#schDays').selectOption('workday');
    await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
    if (name === '早高峰') await periods('取消');
  }
  await periods('保存档案配时');

  // The sum of all lanes of a new design without the one lane that the plans change. Each row must
  // then show `others` plus its own flow, which proves that no plan has taken over the traffic of
  // another.
  const others = await page.evaluate(() => {
    const lanes = Object.values(qv.spotDefault().arms).flatMap(({ lanes }) => lanes);
    return lanes.reduce((sum, { q = 0 }) => sum + q, 0) - qv.spotDefault().arms.N.lanes[1].q!;
  });
  for (const { name, schStart, schEnd, flow, C } of plans) {
    await row(page, name).click();
    const text = await row(page, name).innerText();
    for (const part of [`${schStart}–${schEnd}`, '工作日', `Σ${others + flow} pcu/h`])
      expect(text).toContain(part);
    const loaded = await page.evaluate(() => qv.spotEnsure().arms.N.lanes[1].q);
    expect([loaded, await page.locator('#spotManualC').inputValue()]).toEqual([flow, C]);
  }
  const judged = await page.evaluate(() => {
    const entry = qv.spotLedgerFind('民生路')!;
    // Nobody has entered anything for it, and it has no plan.
    entry.periods!.push({ name: '空时段', days: 'workday', start: '10:00', end: '11:00' });
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
    qv.qvEvalSpotPick(entry.id);
    return qv.qvServiceLevel(entry);
  });
  expect(judged).toMatch(/^[A-F]（平峰流量）$/);
  // The card and the level answer different questions. The level goes by the clock and names 平峰,
  // while the card names 早高峰, whose flow of 500 is the highest of the four. Loading from there
  // brings 500 and the cycle of 111.
  await expect.poll(() => page.locator('#evalSpotDetailCard').innerText()).toContain('民生路（早高峰流量');
  await page.locator('#evalLedgerList').getByText('载入到单点优化').click();
  const opened = await page.evaluate(() => qv.spotEnsure().arms.N.lanes[1].q);
  expect([opened, await page.locator('#spotManualC').inputValue()]).toEqual([500, '111']);

  // The junction's own design runs only in the hours that they leave, and its save says so.
  const saveWhole = async (time: string) => {
    await page.clock.setSystemTime(`2026-03-04T${time}+08:00`);
    await page.evaluate(() => qv.archiveGoOptimize(qv.spotLedgerFind('民生路')!.id));
    await page.locator('#archOptPeriodModal').getByText('直接打开').click();
    await page.locator('#spotManualC').fill('105');
    await page.keyboard.press('Tab');
    await page.getByRole('button', { name: '保存到路口台账' }).click();
    return page.locator('#toastMsg').textContent();
  };
  const C = await page.evaluate(
    () => qv.spotLedgerFind('民生路')!.schemes!.find((s) => s.name === '平峰')!.C,
  );
  expect(await saveWhole('10:30')).toMatch(`路口现按时段方案「平峰」运行（周期 ${C}s）`);
  // At 20:00 the evening peak has ended and the night plan starts at 22:00, so the junction's own
  // design runs. The lookahead makes the match fail if the message still names a running plan
  // anywhere.
  expect(await saveWhole('20:00')).toMatch(/^已保存到路口台账：民生路（周期 105s(?!.*路口现按)/);
});

/** Opens 民生路 in 单点优化, types the through traffic from the north and the east, and files a plan of that. */
async function file(
  page: Page,
  flows: [north: number, east: number],
  fields: Record<string, string>,
): Promise<void> {
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotOpenCalc();
  });
  // The index pairs the arms with `flows`: north takes the first figure, east the second. The
  // popup is closed after each so that it can't cover the next lane.
  for (const [i, arm] of ['N', 'E'].entries()) {
    await page.locator(`#spotDiagram .sp-lane-ic[data-arm="${arm}"]`).nth(1).click();
    await page.locator('#spotPopFlow').fill(String(flows[i]));
    await page.locator('#spotPopFlow').press('Enter');
    await page.keyboard.press('Escape');
  }
  await page.getByRole('button', { name: '存为新时段方案' }).click();
  // The days are a list to choose from, not a text to fill, so they are split off. They are chosen
  // first because the date fields go with `custom`. Fields that the caller leaves out keep what
  // the form proposes.
  const { schDays = 'all', ...texts } = fields;
  await page.locator('#schDays').selectOption(schDays);
  for (const [id, text] of Object.entries(texts)) await page.locator(`#${id}`).fill(text);
  await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
}

/** What 单点评价 says of 民生路, and 查看 of what it runs now. */
async function judged(page: Page): Promise<string[]> {
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
  });
  const list = page.locator('#evalLedgerList');
  await expect.poll(() => list.innerText()).toMatch(/服务水平 [A-F]/);
  // The second group is there only when the level rests on a plan's traffic; for the junction's
  // own it is undefined and becomes an empty string. "服务水平 E 级（早高峰流量）" gives "E（早高峰流量）", the same
  // form in which qvServiceLevel answers, so both can be compared directly.
  const own = /服务水平 ([A-F]) 级(（.+流量）)?/.exec(await list.innerText())!;
  const now = await page.evaluate(() => qv.qvServiceLevel(qv.spotLedgerFind('民生路')!));
  return [`${own[1]}${own[2] ?? ''}`, now];
}

test('who counts a peak once more is judged by that, also where it is too much to be timed', async ({
  open,
}) => {
  const { page } = await open({ before: (p) => p.clock.install({ time: '2026-03-04T08:00+08:00' }) });
  await page.evaluate(() => {
    qv.spotEnsure().name = '民生路';
    qv.spotLedgerSave();
  });
  // One name and one set of hours for all three counts; the page itself has to tell them apart by
  // adding （2） and （3）.
  const peak = { schName: '早高峰', schStart: '07:00', schEnd: '09:00' };
  await file(page, [1000, 1000], peak);
  expect(await judged(page)).toEqual(['E（早高峰流量）', 'E（早高峰流量）']);
  // The recount is lower, and the level goes from E to B. The latest count decides, not the
  // heaviest, and the reminder list below has nothing to report.
  await file(page, [600, 200], peak);
  expect(await page.locator('#toastMsg').textContent()).toContain('已新增时段方案：早高峰（2）');
  expect(await judged(page)).toEqual(['B（早高峰（2）流量）', 'B（早高峰（2）流量）']);
  await page.evaluate(() => qv.switchTab('monitor'));
  await expect.poll(() => page.locator('#congestionList').innerText()).toContain('暂无待优化项');
  await file(page, [1500, 1500], peak);
  expect(await judged(page)).toEqual(['F（早高峰（3）流量）', 'F（早高峰（3）流量）']);
  // The third count is too much for a timing, so it judges the junction without replacing what
  // runs: the level names （3）, the running plan is still （2）.
  expect(await page.evaluate(() => qv.archRunningName(qv.spotLedgerFind('民生路')!))).toBe('早高峰（2）');
});

test('a recount that is filed from a period belongs to the new plan alone, with which the work goes on', async ({
  open,
}) => {
  const day = { name: '全天', start: '00:00', end: '23:59', days: 'all' };
  const entry = {
    id: '1',
    name: '民生路',
    plan: spotDefault(),
    periods: [day],
    periodFlow: { 全天: { 'N.L': 222 } },
  };
  const { page } = await open({ work: { spotLedger: [entry] } });
  // Gathers the three places that describe the whole-day period: the period, its typed traffic and
  // the scheme of its name. Filing the holiday plan must leave all of them as they were.
  const ofDay = () =>
    page.evaluate(() => {
      const { periods, periodFlow, schemes } = qv.state.spotLedger[0];
      return structuredClone([periods![0], periodFlow!.全天, schemes!.find(({ name }) => name === '全天')]);
    });
  // The entry starts without schemes, and `ofDay` looks for one named 全天, so the timing is saved
  // once before the first reading.
  await page.evaluate(() => {
    qv.archiveOpenTiming('1');
    qv.archiveTimingSave('1');
    qv.archiveGoOptimize('1');
  });
  const before = await ofDay();
  const dates = { schDays: 'custom', schStartDate: '2026-10-01', schEndDate: '2026-10-07' };
  await file(page, [700, 800], { schName: '国庆', schStart: '07:30', schEnd: '21:00', ...dates });
  expect(await row(page, '国庆').getAttribute('aria-pressed')).toBe('true');
  // Gives the work on the new plan time to be stored, since the steps after the reload rely on it
  // being still open.
  await page.waitForTimeout(700);
  await page.reload();

  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotOpenCalc();
  });
  await page.getByRole('button', { name: '存为新时段方案' }).click();
  // A new form takes its days and dates from the plan being edited. Finding those of 国庆 after the
  // reload shows that the work went on with that plan and not with the whole-day period.
  const proposed = ['schDays', 'schStartDate', 'schEndDate'].map((id) => page.locator(`#${id}`).inputValue());
  expect(await Promise.all(proposed)).toEqual(['custom', '2026-10-01', '2026-10-07']);
  await page.getByRole('button', { name: '← 返回路口列表' }).click();
  expect(await page.locator('#qvAskSaveModal').isVisible()).toBe(false);
  expect(await ofDay()).toEqual(before);
});

test('who changes what a junction runs stands in the log, once for each save', async ({ open }) => {
  const day = { name: '全天', start: '00:00', end: '23:59', days: 'all' };
  // One of those that every workspace begins with: saved, it hides what colleagues share of it.
  const entry = { id: 'SL1763256600000', name: '民生路', plan: spotDefault(), periods: [day] };
  const { page } = await open({ work: { spotLedger: [entry] } });
  const timing = page.locator('#archiveTimingModal');
  // `createdAt` tells whether the entry has become one of the workspace's own. Saving the timing
  // with nothing changed must leave it unset; renaming the period and saving again must set it.
  const made = () => page.evaluate(() => !!qv.state.spotLedger[0].createdAt);
  await page.evaluate(() => {
    qv.switchTab('archive');
    qv.archiveOpenTiming(qv.state.spotLedger[0].id);
  });
  await timing.getByRole('button', { name: '保存档案配时' }).click();
  expect(await made()).toBe(false);
  await page.evaluate(() => qv.archiveOpenTiming(qv.state.spotLedger[0].id));
  await timing.getByLabel('时段名').fill('平时');
  await timing.getByRole('button', { name: '保存档案配时' }).click();
  expect(await made()).toBe(true);

  await page.evaluate(() => qv.archiveGoOptimize(qv.state.spotLedger[0].id));
  // Equal hours make this first attempt fail. The form stays open, just the end is corrected, and
  // the log below has a single entry for the new plan: the refused save left none.
  await file(page, [700, 800], { schName: '早高峰', schStart: '07:00', schEnd: '07:00' });
  await page.locator('#schEnd').fill('09:00');
  await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
  await setYellow(page, '4');
  await page.getByRole('button', { name: '保存该时段' }).click();
  await setYellow(page, '5');
  // The plan is still being edited, so this button saves the plan and not the junction. That is
  // why the log has two equal entries for 早高峰, one for 4 and one for 5.
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  page.on('dialog', (dialog) => void dialog.accept());
  await page.getByRole('button', { name: '删除时段方案 早高峰' }).click();
  // Keeps the entries of the ledger and cuts each detail at its first opening bracket, where the
  // particulars begin. The log has the newest first; it is reversed below to read in the order of
  // the steps.
  const log = await page.evaluate(() =>
    qv
      .qvAuditAll()
      .flatMap(({ cat, act, detail }) => (cat === '台账' ? `${act} ${detail.split('（')[0]}` : [])),
  );
  expect(log.reverse()).toEqual([
    '保存单点配时 路口「民生路」档案配时：全天 00:00–23:59 50s',
    '保存单点配时 路口「民生路」档案配时：平时 00:00–23:59 50s',
    '保存单点配时 路口「民生路」新增时段方案「早高峰」',
    '保存单点配时 路口「民生路」时段「早高峰」',
    '保存单点配时 路口「民生路」时段「早高峰」',
    '删除时段方案 路口「民生路」时段方案「早高峰」',
  ]);
});

test('who closes a lane for the morning hears which other plans run on as they were, until each is saved', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.spotEnsure().name = '民生路';
    qv.spotLedgerSave();
  });
  await file(page, [160, 210], { schName: '早高峰', schStart: '07:00', schEnd: '09:00' });
  await file(page, [160, 210], { schName: '晚高峰', schStart: '17:00', schEnd: '19:00' });
  /** Saves a plan after a change of the lanes from the north; tells what is out of date then. */
  const save = async (name: string, change?: '−' | '+') => {
    await row(page, name).click();
    await page.evaluate((change) => {
      if (change === '−') qv.spotDelLane('N', 2);
      // The new lane becomes a right-turn lane at index 2, the same place from which the other
      // change takes one away.
      if (change === '+') qv.spotAddLane('N');
      if (change === '+') qv.spotSetLaneType('N', 2, 'right');
    }, change);
    await page.getByRole('button', { name: '保存该时段' }).click();
    const told = await page.locator('#toastMsg').textContent();
    expect(told).toContain(`已保存时段方案：${name}`);
    // Takes out the part of the message that names the outdated plans. If the message has no such
    // part, the result is undefined, which is the expected answer once all plans are up to date.
    return /；(.*)配时已过期，编辑并保存后更新/.exec(told!)?.[1];
  };
  // One plan after another is brought up to date. Closing the lane leaves the other period and the
  // whole day behind; saving the evening leaves the whole day, and saving that leaves nothing.
  expect(await save('早高峰', '−')).toBe('1 个时段和「单点全天方案」');
  expect(await save('晚高峰')).toBe('「单点全天方案」');
  expect(await save('单点全天方案')).toBeUndefined();
  // What is closed for one and opened again for another leaves the rest of the day as it was timed.
  expect(await save('晚高峰', '−')).toBe('1 个时段和「单点全天方案」');
  // The lane that was closed for the evening is open again here, so the morning agrees once more
  // with the whole-day plan as last saved. Just the evening is out of date.
  expect(await save('早高峰', '+')).toBe('1 个时段');
});

test('a plan takes traffic along that stands nowhere else only after a question', async ({ open }) => {
  const { page } = await open();
  await page.evaluate(() => {
    qv.spotEnsure().name = '民生路';
    qv.spotLedgerSave();
  });
  const asked: string[] = [];
  page.on('dialog', (question) => {
    asked.push(question.message());
    // Every question is answered with no, so a plan about which the page asks is kept. The first
    // removal below therefore changes nothing, and the plan is there to be removed again.
    void question.dismiss();
  });
  const remove = (name: string) => page.getByRole('button', { name: `删除时段方案 ${name}` }).click();
  await file(page, [600, 200], { schName: '早高峰', schStart: '17:00', schEnd: '19:00' });
  await remove('早高峰');
  expect(asked).toEqual(['时段方案「早高峰」（17:00–19:00）的流量会从「编辑配时」中一并删除，是否继续？']);
  // The recount is filed once more, and the junction's own traffic for the night.
  await file(page, [600, 200], { schName: '晚高峰', schStart: '17:00', schEnd: '19:00' });
  await remove('早高峰');
  // Leaving the plan brings back the junction's own traffic, which the night plan then takes
  // along. It stands in the junction too, so that plan can also go unasked.
  await page.getByRole('button', { name: '退出时段编辑' }).click();
  await page.getByRole('button', { name: '存为新时段方案' }).click();
  await page.locator('#schName').fill('夜间');
  await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
  await remove('夜间');
  const left = await page.evaluate(() => qv.spotLedgerFind('民生路')!.periods!.map(({ name }) => name));
  // Two checks in one: the evening plan alone is left, and the first question was the only one. A
  // second question would have been declined, leaving another name in the list.
  expect([left, asked.length]).toEqual([['晚高峰'], 1]);
});

test('a holiday’s traffic judges a junction on its dates, and its own on all others', {
  timeout: 60_000,
}, async ({ open }) => {
  const { page } = await open({ before: (p) => p.clock.install({ time: '2026-01-14T10:00+08:00' }) });
  await page.evaluate(() => {
    const s = qv.spotEnsure();
    s.name = '民生路';
    // A figure of its own for the junction, so that it has traffic to be judged by outside the
    // holiday.
    s.arms.N.lanes[1].q = 333;
    qv.spotLedgerSave();
  });
  const dates = { schDays: 'custom', schStartDate: '2026-02-06', schEndDate: '2026-02-12' };
  await file(page, [1000, 1000], { schName: '春节', schStart: '00:00', schEnd: '23:59', ...dates });
  const own = ['B', 'B'];
  const holiday = ['E（春节流量）', 'E（春节流量）'];
  // One date before the holiday, one within it and one after. Levels without a name in brackets
  // rest on the junction's own traffic, so the last row shows that it comes back when the dates
  // have passed.
  for (const [day, levels] of [
    ['2026-01-14T10:01', own],
    ['2026-02-08T10:02', holiday],
    ['2026-03-08T10:03', own],
  ] as const) {
    await page.clock.setSystemTime(new Date(`${day}+08:00`));
    // Setting the time fires no timers. Running the clock on for two seconds lets those that fall
    // due in that span do their work under the new date.
    await page.clock.runFor(2000);
    expect([day, ...(await judged(page))]).toEqual([day, ...levels]);
    await page.evaluate(() => {
      qv.switchTab('monitor');
      qv.renderOptimizeReminder();
    });
    const reminder = page.locator('#congestionList');
    // The comparison is by identity: the rows of the table hold the very arrays `own` and
    // `holiday`.
    await expect
      .poll(() => reminder.innerText())
      .toContain(levels === own ? '暂无待优化项' : '春节服务水平 E');
  }
});

test('two plans of one name, of which an earlier version has told one alone, are judged alike before and after they are opened', async ({
  open,
}) => {
  const hours = { name: '早高峰', start: '07:00', end: '09:00', days: 'all' };
  // Each call starts from a new default design, so the two plans share no lanes. They differ in
  // id, in the flow of the second northern lane and in `issuedAt`, where the higher number is the
  // later plan.
  const plan = (id: string, q: number, issuedAt: number) => {
    const snapshot = spotDefault();
    snapshot.arms.N.lanes[1].q = q;
    return { ...hours, id, C: 90, source: 'self', los: 'B', snapshot, issuedAt, fromNew: true };
  };
  // The period and its 400 carry the id of the first plan, so nothing is on record for the second
  // but its own design. `second` is spread last and can replace the hours, which gives one entry
  // plans of equal hours and the other 07:30 to 08:30. At 08:00 both run.
  const entry = (id: string, second: object) => ({
    ...{ id, name: id, plan: spotDefault(), tplSeeded: true },
    periods: [{ ...hours, id: 'SC1_N' }],
    periodFlow: { 早高峰: { 'N.T': 400 } },
    schemes: [
      { ...plan('SC1_N', 250, 1), fromPeriod: true },
      { ...plan('SC2_N', 900, 2), ...second },
    ],
  });
  const spotLedger = [entry('甲路口', {}), entry('乙路口', { start: '07:30', end: '08:30' })];
  const { page } = await open({
    work: { spotLedger },
    before: (p) => p.clock.install({ time: '2026-03-04T08:00+08:00' }),
  });
  // Collects what four places say of one junction: the level, the traffic in force, the charts of
  // the archive and the lanes of the ledger view. Each dialog is closed again so that the next
  // reading starts from the same page.
  const told = (name: string) =>
    page.evaluate((id) => {
      const entry = qv.spotLedgerFind(id)!;
      const textOf = (place: string) => document.querySelector<HTMLElement>(place)!.innerText;
      qv.archiveOpenDetail(id);
      const chart =
        textOf('#archDetailPeriod') + document.getElementById('archDetailPeriodFlow')!.textContent;
      qv.qvCloseModal('archDetailModal');
      qv.spotLedgerView(id);
      // Cuts out the text between the two headings, so that the list of periods, which may well
      // grow, has no part in the comparison.
      const lanes = textOf('.entry-view').split('进口车道与流量')[1].split('时段配时档案')[0];
      qv.qvCloseModal('qvLedgerViewModal');
      return [qv.qvServiceLevel(entry), qv.qvFaresNow(entry)!.design.arms.N.lanes[1].q, chart, lanes];
    }, name);
  for (const { id } of spotLedger) {
    const before = await told(id);
    // The later plan decides, with its 900, and it is already shown as 早高峰（2） although both are
    // stored under one name.
    expect(before.slice(0, 2)).toEqual([expect.stringContaining('早高峰（2）'), 900]);
    await page.evaluate((id) => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(id);
    }, id);
    await page.locator('#archiveTimingModal').getByRole('button', { name: '取消' }).click();
    // Opening the periods has given the second plan one of its own, even though the dialog was
    // cancelled. What the places say of the junction must stay the same, word for word.
    expect(await page.evaluate((id) => qv.spotLedgerFind(id)!.periods!.length, id)).toBe(2);
    expect(await told(id)).toEqual(before);
  }
});

test('traffic that is typed for an imported plan judges what that runs, and so does that of an earlier version’s plan', async ({
  open,
}) => {
  // The imported plan has a cycle but no design, and its hours have one digit: compared as plain
  // text, "7:00" would come after "08:30". The clock stands at 08:30 on a Wednesday, so it runs.
  const imported = { id: 'SC1_1', name: '早高峰', start: '7:00', end: '9:00', days: 'workday', C: 100 };
  const snapshot = spotDefault();
  snapshot.arms.N.lanes[0].q = 222;
  const filed = { ...imported, id: 'SC2_N', name: '早市', snapshot, fromNew: true };
  const spotLedger = [
    { id: '1', name: '民生路', plan: spotDefault(), schemes: [imported], tplSeeded: true },
    { id: '2', name: '张杨路', plan: spotDefault(), schemes: [filed], tplSeeded: true },
  ];
  const { page } = await open({
    work: { spotLedger },
    before: (p) => p.clock.install({ time: '2026-03-04T08:30+08:00' }),
  });
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.openSpotFromLedger('1');
  });
  await row(page, '早高峰').click();
  await page.locator('#spotDiagram .sp-lane-ic').first().click();
  await page.locator('#spotPopFlow').fill('300');
  await page.locator('#spotPopFlow').press('Enter');
  await page.getByRole('button', { name: '保存该时段' }).click();
  const judged = await page.evaluate(() =>
    qv.state.spotLedger.map((entry) => {
      const { design, traffic } = qv.qvFaresNow(entry)!;
      return [traffic, design.arms.N.lanes[0].q, design.manualC];
    }),
  );
  // The imported plan is judged with the 300 just typed and keeps its cycle of 100 as a fixed one.
  // The other has a design of its own, which brings 222 and no fixed cycle.
  expect(judged).toEqual([
    ['早高峰', 300, 100],
    ['早市', 222, 0],
  ]);
});

test('a plan of an earlier version is shown and opened with the traffic that was typed for it', async ({
  open,
}) => {
  const snapshot = spotDefault();
  snapshot.arms.N.lanes[0].q = 222;
  const hours = { name: '早市', start: '7:00', end: '9:00', days: 'all' };
  const filed = { ...hours, id: 'SC2_N', C: 100, snapshot, fromNew: true, fromPeriod: true };
  const other = { ...hours, name: '平峰', start: '9:00', end: '17:00' };
  // 编辑配时 had given it to an empty period of its name.
  const uncounted = { plan: spotDefault(), autoFromLine: '世纪大道' };
  // The period 早市 is there without any recorded traffic; the 222 exists solely in the design of
  // the plan. Each view has to find it there instead of reporting that nothing was entered.
  const entry = { ...uncounted, schemes: [filed], periods: [other, hours] };
  const { page } = await open({
    work: {
      spotLedger: [
        { ...entry, id: '1', name: '民生路' },
        { ...uncounted, id: '2', name: '源深路' },
      ],
    },
    before: (p) => p.clock.install({ time: '2026-03-04T08:30+08:00' }),
  });
  await page.evaluate(() => qv.archiveOpenDetail('1'));
  expect(await page.locator('#archDetailPeriodFlow').textContent()).toContain('222');
  const shown = await page.locator('#archDetailModal').innerText();
  expect(shown).not.toContain('尚未录入流量');
  // Its lamps stand in a drawing of its own design.
  expect(shown).toContain('图中饱和度按初始流量计算');
  const status = (id: string) =>
    page.evaluate((id) => {
      qv.spotLedgerView(id);
      const lanes = document.querySelector<HTMLElement>('#qvLedgerViewModal .entry-view')!.innerText;
      qv.qvCloseModal('qvLedgerViewModal');
      return lanes.split('进口车道与流量')[1];
    }, id);
  expect(await status('1')).not.toContain('尚未录入流量');
  // The second junction has neither plans nor periods and serves as the counterpart: here the
  // notice has to appear, so its absence for the first one means something.
  expect(await status('2')).toContain('尚未录入流量');

  await page.locator('#archDetailModal').getByRole('button', { name: '去优化' }).click();
  const northLeft = () => page.evaluate(() => qv.spotEnsure().arms.N.lanes[0].q);
  // Opened directly, the junction comes with its own traffic. The 222 must appear by both other
  // ways, through the row of the plan and through the period in the dialog.
  await page.locator('#archOptPeriodModal').getByText('直接打开').click();
  expect(await northLeft()).not.toBe(222);
  await row(page, '早市').click();
  expect(await northLeft()).toBe(222);
  await page.evaluate(() => qv.archiveGoOptimize('1'));
  await page.locator('#archOptPeriodModal .op-row').filter({ hasText: '早市' }).click();
  expect(await northLeft()).toBe(222);
});

test('the design is that of the period which judges the junction, and leaves that when its plan is deleted', async ({
  open,
}) => {
  const plan = spotDefault();
  plan.arms.N.lanes[0].q = 900;
  const hours = { start: '00:00', end: '23:59', days: 'all' };
  const filed = { ...hours, id: 'SC2_N', name: '试算', C: 100, snapshot: spotDefault(), fromNew: true };
  const periods = [{ ...hours, name: '早高峰' }];
  const entry = { plan, tplSeeded: true, typedLast: { for: 'periods', at: '2026/3/4 10:00:00' } };
  const spotLedger = [
    // Its plan has no traffic but that of the lanes.
    {
      ...{ ...entry, id: '1', name: '民生路', periods, periodFlow: { 早高峰: { 'N.L': 333 } } },
      schemes: [{ ...hours, id: 'SC1_1', name: '全天', C: 84 }],
    },
    { ...entry, id: '2', name: '张杨路', schemes: [{ ...filed, snapshot: { ...plan, yellow: 4 } }] },
  ];
  const { page } = await open({ work: { spotLedger } });
  const load = (id: string) =>
    page.evaluate((own) => {
      qv.switchTab('spot');
      qv.spotLedgerLoad(own);
      return [qv.spotEnsure().__period, qv.spotEnsure().yellow];
    }, id);
  expect(await load('1')).toEqual(['早高峰', 3]);
  expect(await load('2')).toEqual(['试算', 4]);
  // No listener is attached here, and Playwright then dismisses dialogs by itself. A question
  // would thus keep the plan, so the result below also shows that none was asked.
  await page.locator('#spotSchemeList').getByRole('button', { name: '删' }).click();
  const left = () => [qv.spotEnsure().__period, qv.spotEnsure().yellow, qv.state.spotLedger[1].periods];
  // With its plan gone the design belongs to no period, and the yellow time is the junction's 3
  // again.
  expect(await page.evaluate(left)).toEqual([undefined, 3, []]);
});

test('a deleted plan stays away, and a name typed while a plan is edited is saved with it', async ({
  open,
}) => {
  const { page } = await open();
  // Leaves the design and opens it anew from the ledger, so the list of schemes is built again
  // from the entry and a plan that crept back would show.
  const reopen = () =>
    page.evaluate(() => {
      qv.spotHomeBack();
      qv.openSpotFromLedger(qv.state.spotLedger[0].id);
    });
  // Opening and saving the timing once fills the entry with its periods and their plans, among
  // them the 夜间 and 平峰 used below.
  await page.evaluate(() => {
    qv.spotEnsure().name = '民生路';
    const { id } = qv.spotLedgerSave()!;
    qv.archiveOpenTiming(id);
    qv.archiveTimingSave(id);
  });
  await reopen();
  await page.getByRole('button', { name: '删除时段方案 夜间' }).click();
  await reopen();
  expect(await page.locator('#spotSchemeList').innerText()).not.toContain('夜间');
  // Who has opened its period and files it anew goes on with the new hours.
  await page.evaluate(() => qv.archOptPeriodPick(qv.state.spotLedger[0].id, 3));
  await page.getByRole('button', { name: '存为新时段方案' }).click();
  for (const [id, text] of Object.entries({ schName: '夜间', schStart: '23:00', schEnd: '05:00' }))
    await page.locator(`#${id}`).fill(text);
  await page.locator('#spotSchemeForm').getByRole('button', { name: '保存' }).click();
  expect(await page.locator('.scheme-period').innerText()).toContain('夜间 23:00–05:00');

  await row(page, '平峰').click();
  // The name belongs to the junction, but what is open is a plan. Saving just the plan has to
  // carry the name to the entry as well and leave nothing unsaved.
  await page.locator('#spotJnameTop').fill('民生东路');
  await page.keyboard.press('Tab');
  await page.getByRole('button', { name: '保存该时段' }).click();
  const saved = () => page.evaluate(() => [qv.state.spotLedger[0].name, qv.qvSpotDirty()]);
  expect(await saved()).toEqual(['民生东路', false]);
});

test('a plan for certain dates has those of the period that it was made for, and none without any', async ({
  open,
}) => {
  const { page } = await open();
  // The first period gets dates in the archive and is then opened for design, so the form for a
  // new plan has dates to propose.
  await page.evaluate(() => {
    qv.spotEnsure().name = '民生路';
    const { id } = qv.spotLedgerSave()!;
    qv.archiveOpenTiming(id);
    qv.archPeriodSet(0, 'days', 'custom');
    qv.archPeriodSet(0, 'startDate', '2026-10-01');
    qv.archPeriodSet(0, 'endDate', '2026-10-07');
    qv.archiveTimingSave(id);
    qv.archiveGoOptimize(id);
    qv.archOptPeriodPick(id, 0);
  });
  const add = page.getByRole('button', { name: '存为新时段方案' });
  const save = page.locator('#spotSchemeForm').getByRole('button', { name: '保存' });
  const dates = () =>
    page.evaluate(() =>
      qv
        .spotLedgerFind('民生路')!
        .schemes!.flatMap((s) => (s.fromNew ? `${s.days} ${s.startDate}~${s.endDate}` : [])),
    );
  // The form is saved untouched, so the dates found afterwards are those that it proposed from the
  // period.
  await add.click();
  await save.click();
  expect(await dates()).toEqual(['custom 2026-10-01~2026-10-07']);

  await add.click();
  await page.locator('#schName').fill('国庆');
  await page.locator('#schStartDate').fill('');
  await page.locator('#schEndDate').fill('');
  await save.click();
  const told = page.locator('#toastMsg');
  await expect.poll(() => told.textContent()).toBe('时段「国庆」选了自定义日期，请填写日期区间');
  // The refused plan must not have been stored: there is still the one from before.
  expect(await dates()).toHaveLength(1);
  // One date is enough. With the start left empty the plan is accepted, and its range reads
  // "~2026-10-07".
  await page.locator('#schEndDate').fill('2026-10-07');
  await save.click();
  expect(await dates()).toEqual(['custom 2026-10-01~2026-10-07', 'custom ~2026-10-07']);
});

test('junctions of the archive are added to an arterial from the list and from the map', {
  timeout: 60_000,
}, async ({ open }) => {
  // The second junction lies 0.009 degrees north of the first. A degree of latitude is about 111.2
  // km, which makes roughly 1001 m, the distance expected at the end. The third has no position at
  // all.
  const [lat, lng] = [31.25, 121.5];
  const entry = (id: string, fields: object) => ({ id, name: id, plan: { type: 'cross' }, ...fields });
  const spotLedger = [
    entry('甲口', { lat, lng, C: 90 }),
    entry('乙口', { lat: lat + 0.009, lng }),
    entry('丙口', {}),
  ];
  const { page } = await open({ work: { spotLedger }, map: true });
  const added = () =>
    page.evaluate(() =>
      qv
        .qvCurLine()
        .intersections.slice(5)
        .map((it) => `${it.name} ${it.distance}`),
    );
  await page.evaluate(() => qv.switchTab('config'));
  await page.evaluate(() => qv.openLineDetail('line-yanggao'));
  const pick = page.getByRole('button', { name: '从路口档案选取' });

  await pick.click();
  await page.locator('.pick-rows').getByText('甲口').click();
  // The same junction is picked a second time and has to be refused with a message, not added
  // twice.
  await pick.click();
  await page.locator('.pick-rows').getByText('甲口').click();
  expect(await page.locator('#toast').innerText()).toContain('「甲口」已在当前干线中');
  // The map offers two junctions, those with a position, while the list offers all three.
  await page.getByRole('button', { name: '本地地图选取（2）' }).click();
  await page.getByRole('button', { name: '乙口' }).click();
  await page.getByRole('button', { name: '加入干线' }).click();
  expect(await page.locator('.pick-popup').innerText()).toContain('已在当前干线');
  await page.getByRole('button', { name: '路口档案清单（3）' }).click();
  await page.locator('.pick-rows').getByText('丙口').click();
  // The first of the added ones is left out, as its distance isn't the point here. The second has
  // the distance measured between the two positions; the third, without a position, gets 400.
  expect((await added()).slice(1)).toEqual(['乙口 1001', '丙口 400']);
});
