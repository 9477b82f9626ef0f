/** What a junction runs now: every view gives the same answer, and goes along when a minute brings another one. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;
const NAME = '芳华红旗路口';
const LINE = '红旗大道';
/** It crosses there, and runs the junction outside the hours of the other. */
const CROSSING = '芳华大道';

/**
 * Members that are read through a cast of qv. The places take their type from the parameter of
 * qvMonOvOpenAt, so one that is found can be handed straight to it.
 */
interface MapsInPage {
  spotHomeMap: Registry['monitorMap'];
  monitorMap: Registry['monitorMap'];
  __spotHomeMarkers: Registry['monitorMarkers'];
  __qvMonOvTargets: Parameters<Registry['qvMonOvOpenAt']>;
}

/** Opens the popup of the junction's lamp. */
async function popupOn(page: Page, map: 'spotHomeMap' | 'monitorMap'): Promise<void> {
  const junction = [NAME, map] as const;
  await page.evaluate(([name, key]) => {
    const { lat, lng } = qv.state.spotLedger.find((entry) => entry.name === name)!;
    // Without animation the map is at the lamp at once, and no movement is under way when the
    // popup opens.
    (qv as unknown as MapsInPage)[key]!.setView([lat!, lng!], 16, { animate: false });
  }, junction);
  // The tests that come here have paused the clock, so timers of the page run only when they are
  // told to. The markers are looked up after this second, in case moving the map draws them anew.
  await page.clock.runFor(1000);
  await page.evaluate(([name, key]) => {
    const { __spotHomeMarkers, monitorMarkers } = qv as unknown as MapsInPage & Registry;
    const markers = key === 'monitorMap' ? monitorMarkers : __spotHomeMarkers;
    markers.find((m) => m.options.alt === name)!.openPopup();
  }, junction);
}

/**
 * One entry in cycles or lamps means that all views which told a number agree. Two entries mean
 * that they differ. A view without a number adds nothing.
 */
interface Answer {
  /** All cycles that were told, s, and all countdowns of its lamps. */
  cycles: string[];
  lamps: string[];
  /** Views that don't name the plan. */
  silent: string[];
}

/** What all views together say of the junction. */
async function answers(page: Page, moment: string, plan: string): Promise<Answer> {
  const [cycles, lamps, silent] = [new Set<string>(), new Set<string>(), [] as string[]];
  // Opens a view, lets it settle, sets the time back to the moment and then reads. A view whose
  // text lacks the name of the plan goes into silent instead of failing here, so the test can
  // state which ones may do so.
  const read = async (view: string, selectors: string[], open: () => Promise<unknown>): Promise<void> => {
    await open();
    await page.clock.runFor(600);
    // All views are read at the same second.
    await page.clock.setSystemTime(moment);
    // Setting the time fires no timers. Running 1100 ms lets a tick of one second come round,
    // whenever it was due, so the texts belong to about one second after the moment.
    await page.clock.runFor(1100);
    const texts = await Promise.all(
      selectors.map((selector) => page.locator(selector).first().textContent()),
    );
    // Several elements make up one text, with runs of white space reduced to one blank, as the
    // patterns below allow for one at most.
    const text = texts.join(' ').replace(/\s+/g, ' ');
    // Takes the first cycle in any of the wordings that the views use. Both '周期：120 s' and
    // 'C=120s' give 120.
    const C = /(?:周期[:：]? ?|C=|干线绿波 |」 |(?:控制|优化) )(\d+) ?s/.exec(text);
    if (C) cycles.add(C[1]);
    // Takes the seconds left of the light: '绿灯 剩余 12s' gives 12, and '黄灯 3s' gives 3.
    const lamp = /(?:绿灯|黄灯|全红) (?:剩余 )?(\d+)s/.exec(text);
    if (lamp) lamps.add(lamp[1]);
    if (!text.includes(plan)) silent.push(view);
  };
  const id = await page.evaluate((name) => qv.state.spotLedger.find((e) => e.name === name)!.id, NAME);
  const show = async (tab: string): Promise<void> => {
    await page.evaluate((key) => qv.switchTab(key), tab);
    await page.clock.runFor(300);
  };
  const closing = async (dialog: string) => page.evaluate((key) => qv.qvCloseModal(key), dialog);

  await read('list', [`#archTable tr:has-text("${NAME}")`], () => show('archive'));
  // The figures, the status and the hint of the dialog are read together, so the plan may be named
  // in any of them.
  const detail = ['.ad-figures', '#archDetailStStat', '.ad-tables .hint'].map(
    (part) => `#archDetailModal ${part}`,
  );
  await read('detail', detail, () => page.evaluate((entry) => qv.archiveOpenDetail(entry), id));
  await closing('archDetailModal');
  await read('status', ['#qvLedgerViewModal .entry-view > .hint', '#qvLedgerStat'], () =>
    page.evaluate((entry) => qv.spotLedgerView(entry), id),
  );
  await closing('qvLedgerViewModal');
  await read('simulation', [`#qvSimModal .sm-card:has-text("${NAME}") .sm-body`], () =>
    page.evaluate(() => qv.qvSimOpen()),
  );
  await closing('qvSimModal');
  await read('home map', ['#spotHomeMap .leaflet-popup-content'], async () => {
    await show('spot');
    await popupOn(page, 'spotHomeMap');
  });
  await read('plans', ['#spotLiveStatus'], () => page.evaluate((entry) => qv.openSpotFromLedger(entry), id));
  // This view and the next are on the page that the plans view opened, so nothing has to be opened
  // for them. They must stay between it and the way back.
  await read('control mode', ['#spotCtrlTip'], async () => {});
  await read('note', ['#spotLineSyncTip b'], async () => {});
  await page.evaluate(() => qv.spotHomeBack());
  await read('evaluation', [`#evalLedgerList li:has-text("${NAME}") .tag:has-text("生效")`], async () => {
    await show('evaluation');
    await page.evaluate(() => qv.evalSwitchSub('spot'));
  });
  await read('monitor', ['#monitorMap .leaflet-popup-content'], async () => {
    await show('monitor');
    await popupOn(page, 'monitorMap');
  });
  // Needs the monitor page that the step before has left open.
  await read('card', ['#monitorMap [data-ovopen] .qv-ov-status'], () =>
    page.evaluate((name) => {
      qv.qvMonOvOpenAt((qv as unknown as MapsInPage).__qvMonOvTargets.find((place) => place.name === name)!);
    }, NAME),
  );
  await read('assistant', ['#monitorAiMessages > :last-child'], () => page.evaluate(() => qv.aiQuickEval()));
  return { cycles: [...cycles], lamps: [...lamps], silent };
}

test('every view tells the same of what a junction runs, and goes along with the clock', async ({ open }) => {
  // The clock starts 40 seconds before the time at which it is paused below. pauseAt can only go
  // forward, and loading the initial data takes real seconds, for which the poll alone allows 20.
  const before = (p: Page) => p.clock.install({ time: new Date('2026-12-25T07:28:50+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  // While the page is still loading, qv may not be there and the call fails. That counts as 0, so
  // the poll goes on.
  const count = () => page.evaluate(() => qv.state.spotLedger.length).catch(() => 0);
  await expect.poll(count, { timeout: 20_000 }).toBe(30);
  await page.clock.pauseAt('2026-12-25T07:29:30+08:00');
  const [coordinated, night, allDay] = await page.evaluate(
    ([name, line]) => {
      const { schemes = [] } = qv.state.spotLedger.find((entry) => entry.name === name)!;
      const own = (plan: string) => schemes.find((scheme) => scheme.name === plan)!.C;
      const { solution } = qv.state.lines.find((known) => known.name === line)!;
      // Turned into strings, because the cycles are cut out of texts and are compared with these.
      return [solution!.C, own('夜间'), own('单点全天方案')].map(String);
    },
    [NAME, LINE],
  );
  // The countdown itself isn't fixed, but there must be exactly one for all views.
  const one = [expect.any(String)];
  // These speak of the arterial, of who is in force, and of the timing alone.
  const silent = ['control mode', 'note', 'evaluation', 'assistant'];
  const first = await answers(page, '2026-12-25T07:30:00+08:00', `干线同步配时 · ${LINE}`);
  expect(first).toEqual({ cycles: [coordinated], lamps: one, silent });

  // The arterials keep the day, and leave night and weekend to their junctions.
  for (const arterial of [CROSSING, LINE])
    await page.evaluate((name) => {
      const line = qv.state.lines.find((known) => known.name === name)!;
      qv.openLineDetail(line.id);
      qv.applyLineDetail();
      qv.openLineDetail(line.id);
      // The other settings of the schedule are kept. Both arterials get the same hours on working
      // days, so after 19:00 and on Saturday neither of them holds the junction.
      line.schedule = { ...qv.qvLineSchedule(line), mode: 'workday', start: '07:00', end: '19:00' };
      qv.applyLineDetail();
      qv.qvCloseModal('qvSchemeReplacedModal');
    }, arterial);
  await page.clock.setSystemTime('2026-12-25T18:59:50+08:00');
  // Brings the clock to 18:59:53, still within the hours of the arterial, and the dialog is opened
  // at that point.
  await page.clock.runFor(3000);
  await page.evaluate((name) => {
    qv.archiveOpenDetail(qv.state.spotLedger.find((entry) => entry.name === name)!.id);
  }, NAME);
  const detail = page.locator('#archDetailModal');
  const running = detail.locator('tr.running .name');
  expect(await running.textContent()).toBe(`${LINE} 07:00–19:00（干线下发）`);
  // Now it is 19:00:03. The dialog was not opened again, so the running row must have moved by
  // itself.
  await page.clock.runFor(10_000);
  expect(await running.textContent()).toBe('夜间');
  expect(await detail.locator('#archDetailStStat').textContent()).toContain(`C=${night}s`);
  await page.evaluate(() => qv.qvCloseModal('archDetailModal'));

  const own = { lamps: one, silent: ['assistant'] };
  expect(await answers(page, '2026-12-25T19:00:00+08:00', '夜间')).toEqual({ ...own, cycles: [night] });
  // The same time of day as in the first round, but a Saturday. The day has to be set before the
  // first view opens, as answers sets the moment only after opening it.
  await page.clock.setSystemTime('2026-12-26T07:30:00+08:00');
  const saturday = await answers(page, '2026-12-26T07:30:00+08:00', '单点全天方案');
  expect(saturday).toEqual({ ...own, cycles: [allDay] });
}, 120_000);

test('an arterial timed for one peak after the other runs each plan in its hours', async ({ open }) => {
  const before = (p: Page) => p.clock.install({ time: new Date('2026-12-25T12:00:00+08:00') });
  const work = { lines: [{ ...WORK_STATE.lines[0], upDir: '东', downDir: '西' }] };
  const { page } = await open({ work, before });
  const button = (name: string) => page.getByRole('button', { name, exact: true }).last();
  const peaks = [
    { name: '早高峰', start: '07:00', end: '09:00', C: '120' },
    { name: '晚高峰', start: '17:00', end: '19:00', C: '140' },
  ];
  // Goes the way of a user: hours, cycle, calculation, then saving under a name. Tab leaves the
  // cycle field, so that its entry counts before the calculation starts.
  const saved = async ({ name, start, end, C }: (typeof peaks)[number]): Promise<void> => {
    await page.evaluate(() => {
      qv.switchTab('config');
      qv.configShowDetail();
    });
    const hours = page.locator('#qvSchedBoxSol');
    await hours.getByLabel('开始时间').fill(start);
    await hours.getByLabel('结束时间').fill(end);
    await hours.locator('select').selectOption('workday');
    await page.locator('#cycleSingle').fill(C);
    await page.locator('#cycleSingle').press('Tab');
    await button('最优计算').click();
    await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
    await page.getByLabel('方案名称').fill(name);
    await button('确定并保存').click();
  };
  // One after the other, since timing takes the first saved plan for the morning and the second
  // for the evening.
  for (const peak of peaks) await saved(peak);
  // It runs from west to east, though its name comes first in those of its junctions.
  const roads = () => page.evaluate(() => qv.state.spotLedger.map(({ plan }) => plan!.arms.E!.name));
  expect(new Set(await roads())).toEqual(new Set(['杨高中路']));

  // Sets what the ledger runs at 07:30 and at 17:30 on a Monday beside what the saved plan for
  // that peak says. Both sides have the same shape, so check can compare them whole.
  const timing = () =>
    page.evaluate(
      (moments) =>
        moments.map((moment, n) => {
          const { intersections, offsets, cycleTime } = qv.state.savedPlans[n];
          const running = intersections.map((it) => {
            const entry = qv.state.spotLedger.find(({ name }) => name === it.name)!;
            const { C, offset, phases } = qv.qvRunsNow(entry, new Date(moment));
            return { C, offset, times: phases.list.map(({ time }) => time) };
          });
          const planned = intersections.map((it, i) => {
            // Where phases overlap, the arrangement holds the times that count. Otherwise the
            // plain phases do.
            const times = (it.overlapArrangement?.phases ?? it.phases).map(({ time }) => Math.round(time));
            return {
              C: cycleTime,
              offset: Math.round(offsets[i] - offsets[0] + cycleTime) % cycleTime,
              times,
            };
          });
          return { running, planned, rests: qv.qvWaveNow(qv.qvCurLine(), new Date(moment)).rests };
        }),
      ['2026-12-28T07:30:00+08:00', '2026-12-28T17:30:00+08:00'],
    );
  // Takes one text for each moment, in order. An empty one means that the open plan is itself in
  // force then.
  const check = async (...rests: string[]) => {
    const peaksNow = await timing();
    for (const { running, planned } of peaksNow) expect(running).toEqual(planned);
    expect(peaksNow.map(({ running }) => running[0].C)).toEqual([120, 140]);
    expect(peaksNow.map((peak) => peak.rests)).toEqual(rests);
  };
  // The evening plan was saved last and is still open, so at 07:30 it rests until 17:00 and at
  // 17:30 it has nothing to say.
  await check('本方案 17:00 起按绿波运行，现在按 07:00–09:00 下发的方案运行，周期 120s', '');
  // The plan that is looked at again is the one of its own hours.
  const hours = await page.evaluate(() => {
    qv.applyPlan(0);
    const { start, end } = qv.qvLineSchedule(qv.qvCurLine());
    return `${start}–${end}`;
  });
  expect(hours).toBe('07:00–09:00');
  // With the morning plan open, its next start after Monday 17:30 is on the day after, so the text
  // names the date as well.
  await check('', '本方案 12月29日 07:00 起按绿波运行，现在按 17:00–19:00 下发的方案运行，周期 140s');
  // Whoever wants to see one run is told when another is open, and what the street runs.
  const seen = await page.evaluate(() => {
    const play = (plan: number) => {
      // Emptied first, so that '' afterwards means that this call said nothing, and no older
      // message is taken for its answer.
      qv.showToast('');
      qv.qvRunFromPlan(plan);
      return document.getElementById('toastMsg')!.textContent;
    };
    const said = [play(0), play(1)];
    // The same junctions and cycle, but made for the other direction.
    const [plan] = qv.state.savedPlans;
    const { outWeight, inWeight } = plan;
    // Nothing but the weights changes, so matching the name, the junctions and the cycle isn't
    // enough to call it the same run. They are put back below, as later steps use the plan.
    Object.assign(plan, { outWeight: 0.9, inWeight: 0.1 });
    said.push(play(0));
    Object.assign(plan, { outWeight, inWeight });
    qv.qvCloseModal('qvRunModal');
    qv.openPhaseGridPop();
    const grid = document.getElementById('phaseGridModal')!.innerText;
    qv.qvCloseModal('phaseGridModal');
    return [...said, grid.includes(qv.qvWaveNow(qv.qvCurLine()).rests)];
  });
  expect(seen).toEqual([
    '',
    '图中是「早高峰」现在打开的配时，不是「晚高峰」',
    '图中是干线「早高峰」现在打开的配时，不是方案「早高峰」',
    true,
  ]);
  // What is tried out on it leaves the other peak alone.
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail();
  });
  await page.locator('#cycleSingle').fill('130');
  await page.locator('#cycleSingle').press('Tab');
  // The morning plan is open and follows the entry of 130 without being saved, while the evening
  // stays at 140.
  expect((await timing()).map(({ running }) => running[0].C)).toEqual([130, 140]);
  // Meant for other hours, it is no plan of the ones that were issued before.
  const box = page.locator('#qvSchedBoxSol');
  await box.getByLabel('开始时间').fill('11:00');
  await box.getByLabel('结束时间').fill('13:00');
  // Leaving the field makes the last entry count. The new hours, 11:00–13:00, touch neither peak.
  await box.getByLabel('结束时间').press('Tab');
  await expect
    .poll(() => page.evaluate(() => qv.qvWaveNow(qv.qvCurLine()).rests))
    .toMatch(/^本方案尚未下发，保存后按 11:00–13:00 .* 运行；现在各路口按各自方案运行$/);

  // A plan for the whole working day leaves those of its peaks in force.
  await saved({ name: '日间', start: '06:00', end: '22:00', C: '100' });
  // The new plan spans both peaks, yet both are listed as still valid. The morning is told with
  // the 120 that was issued, not with the 130 that was tried.
  expect(await page.locator('#toastMsg').textContent()).toContain(
    '本干线此前下发的 工作日 07:00–09:00（周期 120s）、工作日 17:00–19:00（周期 140s）方案继续有效，在其时段内优先运行',
  );
  // The plan for the day is open now. At 07:30 it waits for the end of the morning peak, so it
  // starts at 09:00 and not at its own 06:00. The evening text differs in its hours and cycle
  // alone.
  const during = '本方案 09:00 起按绿波运行，现在按 07:00–09:00 下发的方案运行，周期 120s';
  await check(
    during,
    during.replace('09:00 起', '19:00 起').replace('07:00–09:00', '17:00–19:00').replace('120', '140'),
  );

  // 单点优化 tells what was issued for each hour, and leaves it to the arterial.
  const issued = await page.evaluate(() => {
    const { name } = qv.state.savedPlans[0].intersections[2];
    const { id, schemes } = qv.spotLedgerFind(name)!;
    // Earlier versions filed a design there.
    Object.assign(schemes!.find(({ start }) => start === '17:00')!, { C: 96 });
    qv.switchTab('spot');
    qv.openSpotFromLedger(id);
    return qv.archSchemesToStr(schemes!);
  });
  for (const [i, { start, end, C }] of peaks.entries()) {
    const name = `${start}–${end}（干线下发）`;
    // The evening scheme in the ledger was just given C=96, but 140 is expected. The text must
    // therefore come from the plan that was issued.
    expect(issued).toContain(`${name}|${start}-${end}|workday|C=${C}`);
    const row = page.locator('.scheme-open').filter({ hasText: name });
    expect(await row.innerText()).toContain(`C=${C}s`);
    await row.click();
    // The greens are built from the saved plan, with the same choice of phases as in timing, and
    // the message for the row must repeat them.
    const greens = await page.evaluate((n) => {
      const it = qv.state.savedPlans[n].intersections[2];
      const phases = it.overlapArrangement?.phases ?? it.phases;
      return phases.map((p) => `${qv.spotPhaseLabel(p)} ${Math.round(p.time)}s`).join('、');
    }, i);
    const told = `${name}：周期 ${C}s（${greens}），请在「干线优化」中修改`;
    expect(await page.locator('#toastMsg').textContent()).toContain(told);
  }
  expect(await page.getByRole('button', { name: '保存该时段' }).isVisible()).toBe(false);

  // A plan that was never issued takes the hours of another one, and says so.
  await page.evaluate(() => {
    // Turned off before saving, so that the plan is stored without being issued to the junctions.
    qv.qvLineSchedule(qv.qvCurLine()).autoLedger = false;
    qv.onCommonCycleChange('110');
    qv.saveCurrentPlanExec(0, '试算');
    // A newly saved plan is the last in the list. The schedule still has the hours of 日间, which is
    // why 06:00–22:00 is expected in the message.
    qv.applyPlan(qv.state.savedPlans.length - 1);
  });
  await expect
    .poll(() => page.locator('#toastMsg').textContent())
    .toMatch(/在已下发的 .*06:00–22:00 时段内改按本方案运行/);
});
