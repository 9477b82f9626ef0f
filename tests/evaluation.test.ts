/** What a plan brings: evaluated, compared, kept in the history and reported with one and the same figures. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Intersection, Phase, SavedPlan } from '../app/core/model/line.ts';
import { drivenBand, drivenHour } from './drive.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

/**
 * Exists only in the browser. Callbacks given to page.evaluate are sent there as source, so they
 * may use qv but no variable of the test; whatever else they need goes in as an argument.
 */
declare const qv: Registry;

/** Cycles of 90 to 120 s. */
const phasesOf = (i: number): Phase[] => [
  { k: 'ew_str', coord: true, time: 38 + 3 * i },
  { k: 'ew_left', coord: false, time: 14 },
  { k: 'ns_str', coord: false, time: 28 + ((7 * i) % 12) },
  { k: 'ns_left', coord: false, time: 12 },
];
/**
 * Shared by the tests below, which spread it into new objects and leave the fixture itself as it
 * is.
 */
const [LINE] = WORK_STATE.lines as { intersections: Intersection[] }[];
/**
 * The five junctions get cycles of 92, 102, 100, 110 and 108 s: for i = 1 it is 41 + 14 + 35 + 12
 * = 102. Because they differ, no band can run through before a plan is made.
 */
const work = {
  lines: [
    {
      ...LINE,
      upDir: '东',
      intersections: LINE.intersections.map((it, i) => ({ ...it, phases: phasesOf(i) })),
    },
  ],
};

const closeAll = (page: Page) =>
  page.evaluate(() => {
    // Masks of dialogs that are already closed are still in the page and get the call as well.
    for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
  });
/** "400 → 207" of each figure of a comparison. */
const tiles = (page: Page) =>
  page
    .locator('.change-tiles > div')
    .evaluateAll((all) => all.map((tile) => [...tile.querySelectorAll('b > i')].map((i) => i.textContent!)));
/**
 * The order matters: upward and downward alternate within each figure, so the tile of figure k in
 * direction d has index 2k + d. The downward wait is 2 · 2 + 1 = 5, the upward band 6. The tests
 * read the comparison by these indexes.
 */
const LABELS = ['行程时间(s)', '停车次数(次)', '等红灯(s)', '绿波带宽(s)'].flatMap((label) => [
  `上行${label}`,
  `下行${label}`,
]);

test.for(['two-way', 'outbound'] as const)(
  'what a %s plan brings is the same from the comparison to the report, and a drive confirms it',
  { timeout: 90_000 },
  async (direction, { open }) => {
    const { page } = await open({ work });
    await page.evaluate((mode) => {
      // The direction has to stand before the plan is computed, as the plan is made for it.
      qv.state.direction = mode;
      qv.switchTab('config');
      qv.toggleAdaptive();
      qv.applyAdaptive();
    }, direction);
    const notes = () =>
      page.evaluate(() =>
        (qv.qvCurLine().history as { note: string }[] | undefined)?.map(({ note }) => note),
      );
    // The oldest entry comes first in the array: what ran before, then the plan that replaced it.
    await expect.poll(notes).toEqual(['修改前的方案', '周期寻优']);

    await page.evaluate(() => qv.qvOpenBeforeAfter());
    const compared = await tiles(page);
    // Puts the solution on screen into the form of a saved plan, which is what drivenBand takes:
    // the common cycle, and one offset per junction in the order of the line.
    const plan = await page.evaluate((): SavedPlan => {
      const line = qv.qvCurLine();
      const { C, rows } = line.solution!;
      const offsets = rows.map((row) => row.offsetRel);
      return { ...line, cycleTime: C, offsets } as unknown as SavedPlan;
    });
    // Both sides of the comparison as they are on the street. Before, each junction runs its typed
    // phases from offset 0; after, an overlap arrangement takes precedence over the plain phases
    // if the junction has one.
    const road = plan.intersections.map((it, i) => ({
      metres: it.distance,
      before: { phases: phasesOf(i), offset: 0 },
      after: { phases: it.overlapArrangement?.phases ?? it.phases, offset: plan.offsets[i] },
    }));
    // A distance belongs to the stretch before its junction, so on the way back each junction
    // takes that of the one passed just before it. Distances 0, 300, 500 become 0, 500, 300.
    const back = road.toReversed().map((it, n, all) => ({ ...it, metres: n ? all[n - 1].metres : 0 }));
    for (const [d, [way, heading, dir]] of (
      [
        [road, '东', 'up'],
        [back, '西', 'down'],
      ] as const
    ).entries()) {
      // The index s is also the place of the figure in a tile: 0 before the arrow, 1 after it.
      for (const [s, side] of (['before', 'after'] as const).entries()) {
        const { time, stops, wait } = drivenHour(
          way.map((it) => ({ metres: it.metres, ...it[side] })),
          heading,
          40,
        );
        // For the way back after the change (d = 1, s = 1) these are the second figures of tiles
        // 1, 3 and 5.
        const shown = [0, 2, 4].map((k) => Number(compared[k + d][s]));
        const apart = [time, stops, wait].map((value, k) => Math.abs(value - shown[k]));
        // Side and direction stand on both sides only so that a failure says which of the four
        // drives went astray. Times may differ by less than 1.5 s, stops by less than 0.12.
        expect([side, dir, apart[0] < 1.5, apart[1] < 0.12, apart[2] < 1.5]).toEqual([
          side,
          dir,
          true,
          true,
          true,
        ]);
      }
      // Before, the junctions share no cycle.
      expect(compared[6 + d][0]).toBe('未贯通');
      // The band is measured independently from phases and offsets. Where the page says there is
      // none, a remnant below 6 s is still accepted.
      const width = drivenBand(plan, dir);
      if (compared[6 + d][1] === '未贯通') expect(width).toBeLessThan(6);
      else expect(Math.abs(Number(compared[6 + d][1]) - width)).toBeLessThan(1.2);
      // The upward band has to exist in both runs, the downward one only when the plan was made
      // for both directions.
      if (!d || direction === 'two-way') expect(compared[6 + d][1]).not.toBe('未贯通');
    }

    await closeAll(page);
    // The reload brings back only what has been stored by then, so the page gets time before it.
    await page.waitForTimeout(1200);
    await page.reload();
    // While the page loads, qv may not be defined yet, and naming it directly would throw. Read as
    // a property of globalThis it is merely undefined, and the wait goes on.
    await page.waitForFunction(() => !!(globalThis as { qv?: Registry }).qv?.qvCurLine().history?.length);
    await page.evaluate(() => qv.qvOpenHistory());
    // The table has the newest entry on top, the reverse of the array, so the first row is the
    // plan just made.
    const row = await page.locator('.history-table tbody tr').first().locator('td.num').allTextContents();
    const seconds = (text: string) => (text === '未贯通' ? text : `${text}s`);
    // The cells hold upward time, downward time, upward wait and upward band, each as the
    // comparison shows it after the change. The history adds the unit, except where there is no
    // band.
    expect(row.slice(1, 5)).toEqual([0, 1, 4, 6].map((k) => seconds(compared[k][1])));
    await closeAll(page);

    await page.evaluate(() => qv.switchTab('monitor'));
    // Listening starts before the click, or a quick download could be missed.
    const download = page.waitForEvent('download');
    await page.getByRole('button', { name: '导出 Word' }).click();
    // With each tag turned into a blank and blanks merged, neighbouring cells read as "label 400
    // 207 ". The blank at the end of the expected text keeps 20 from passing for the start of 207.
    const text = readFileSync(await (await download).path(), 'utf8')
      .replace(/<[^>]+>/g, ' ')
      .replace(/\s+/g, ' ');
    for (const [i, label] of LABELS.entries()) expect(text).toContain(`${label} ${compared[i].join(' ')} `);
    expect(text).not.toContain('生成失败');

    // Only a plan for both directions is sure to have two widths to compare with the assistant's
    // answer.
    if (direction !== 'two-way') return;
    await page.evaluate(() => void qv.aiSend('评价各条干线'));
    const told = await page.locator('#monitorAiMessages .ai-line').last().innerText();
    const widths = /正向带宽：([\d.]+).*反向带宽：([\d.]+)/.exec(told)!.slice(1);
    for (const [d, width] of widths.entries())
      expect(Math.abs(Number(width) - Number(compared[6 + d][1]))).toBeLessThan(1);
    // The two directions have bands of different width here, so one width told twice would be
    // noticed.
    expect(widths[0]).not.toBe(widths[1]);
  },
);

test('the title of 导出 Word tells how far the report is, to its own user alone', async ({ open }) => {
  // Three arterials make three steps, enough to interrupt the report in the middle.
  const lines = [1, 2, 3].map((k) => ({ ...LINE, id: `${k}`, name: `${k}路` }));
  const { page } = await open({ work: { lines } });
  const download = page.waitForEvent('download');
  // In the middle of a report its user signs out, and the next one asks for another.
  await page.evaluate(() => {
    const titles: string[] = [];
    Object.assign(globalThis, { titles });
    const next = () => {
      qv.qvLogout();
      qv.qvGateGuest();
      void qv.exportWordReport();
    };
    // An own property on the button hides the title of its prototype, so each assignment is
    // recorded, in order, and none can slip by between two polls.
    Object.defineProperty(document.getElementById('aiWordBtn'), 'title', {
      set(title: string) {
        // push returns the new length, so the second recorded title triggers the change of user.
        // The general title without a count is left out. The microtask lets the running assignment
        // end before the user signs out.
        if (title !== '正在生成报告' && titles.push(title) === 2) queueMicrotask(next);
      },
    });
    void qv.exportWordReport();
  });
  await download;
  const titles = () => page.evaluate(() => (globalThis as unknown as { titles: string[] }).titles);
  const steps = lines.map((_, k) => `正在生成报告（${k + 1}/3）`);
  const usual = '全部干线的绿波协调优化效果评估报告';
  // The first report stops after 2/3 and the usual title returns at once. The second counts from
  // 1/3 to 3/3 with nothing of the first in between.
  await expect.poll(titles).toEqual([...steps.slice(0, 2), usual, ...steps, usual]);
});

/** What may happen to an arterial after the street's timing has been typed there. */
const LATER: [act: string, act: () => unknown][] = [
  ['优化', () => qv.onCommonCycleChange(100)],
  ['保存方案', () => qv.saveCurrentPlanExec()],
  ["台账配时 that is the arterial's own", () => qv.spotLedgerApplyToLine('', 1)],
  [
    '⇄ 同步到干线',
    () => {
      qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null);
      qv.spotCtrlLeaveLine();
      qv.spotToLineSync();
    },
  ],
  [
    'a road that goes',
    () => {
      qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[3])!.id, null);
      qv.onSpotTypeChange('T_south');
      qv.spotLedgerSave();
    },
  ],
  [
    'junctions taken out and put back',
    () => {
      // The ids are read first, since a junction that has been taken out can no longer be reached
      // through the line.
      const ids = qv.qvCurLine().intersections.map((it) => qv.qvEntryOf(it)!.id);
      qv.openLineDetail();
      // From the back, so that index 3 still means the same junction after 4 has gone.
      for (const index of [4, 3]) qv.ldDelIt(index);
      for (const id of ids.slice(3)) qv.archivePickApply(id, false);
      qv.gotoOptimize();
    },
  ],
  ['another cycle', () => qv.onCommonCycleChange(120)],
  ['another plan', () => qv.saveCurrentPlanExec()],
  ['载入', () => qv.applyPlan(0)],
  ['载入 of the other plan', () => qv.applyPlan(1)],
  [
    '系统(默认)',
    () => {
      for (const i of qv.qvCurLine().intersections.keys()) qv.ldSetPhaseMode(i, 'system');
      qv.optimizeNow();
    },
  ],
  ['载入 after that', () => qv.applyPlan(0)],
];

test('现状 is what was last typed in 干线详情, whatever becomes of the arterial', async ({ open }) => {
  const { page } = await open();
  // Playwright dismisses dialogs unless someone listens, and the steps that ask a question would
  // then be called off.
  page.on('dialog', (question) => void question.accept());
  // The first junction gets 40, 16, 28 and 12, a cycle of 96 s; the second 43, 16, 35 and 13,
  // which is 107 s.
  const typed = [0, 1, 2, 3, 4].map((i) => [40 + 3 * i, 16, 28 + ((7 * i) % 12), 12 + i]);
  // Types times from the first phase on and returns all phase times as they stand before the
  // dialog is applied. With fewer times than phases, the rest are left alone.
  const type = (junction: number, times: number[]) =>
    page.evaluate(
      ([junction, times]) => {
        qv.openLineDetail();
        qv.ldSetPhaseMode(junction, 'custom');
        for (const [i, time] of times.entries()) qv.ldPhaseTime(junction, i, String(time));
        const shown = qv.qvCurLine().intersections[junction].phases.map(({ time }) => time);
        qv.applyLineDetail();
        return shown;
      },
      [junction, times] as const,
    );
  // Reads the times from the dialog and not from the state, one list of numbers per junction.
  const today = async () => {
    await page.evaluate(() => qv.qvBaViewBase());
    const phases = await page.locator('#qvBaBaseViewModal tbody td:last-child').allTextContents();
    return phases.map((text) => text.match(/\d+/g)!.map(Number));
  };
  for (const [i, times] of typed.entries()) await type(i, times);
  expect(await today()).toEqual(typed);
  // All steps run on one page, each on what the last one left. The order counts: both loads need
  // the two plans that were saved earlier in the list.
  for (const [what, act] of LATER) {
    await page.evaluate(act);
    expect([what, await today()]).toEqual([what, typed]);
  }
  // The first sum is 40 + 16 + 28 + 12, shown as "96s".
  const cycles = typed.map((times) => `${times.reduce((sum, time) => sum + time)}s`);
  // The tables have other times by now.
  await page.evaluate(() => qv.openLineDetail());
  expect(await page.locator('.ld-card > .hint').allTextContents()).toEqual(
    typed.map((times, i) => `现状（最后在此填写的时间）${times.join('+')} = ${cycles[i]}`),
  );
  await page.evaluate(() => qv.closeLineDetail(true));
  await page.evaluate(() => qv.qvOpenBeforeAfter());
  const table = page.locator('#qvBeforeAfterModal tbody');
  expect(await table.locator('td:nth-child(3)').allTextContents()).toEqual(cycles);

  // Of a timing that was sent, one time is typed: the others count as they stand.
  await page.evaluate(() => qv.applyPlan(1));
  const shown = await type(1, [44]);
  // What counts as typed is now the whole set of the junction: the new 44 and the three times that
  // were sent with the plan.
  expect([shown[0], (await today())[1]]).toEqual([44, shown]);
  // The junction's own timing takes the place of what was typed.
  await page.evaluate(() => qv.spotLedgerApplyToLine('', 1));
  expect((await today())[1]).not.toEqual(shown);
});

test('a snapshot is ticked, compared and deleted for its own line', async ({ open }) => {
  const other = { ...work.lines[0], id: 'other', name: '云台路' };
  const { page } = await open({ work: { lines: [...work.lines, other] } });
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.optimizeNow();
    qv.onCommonCycleChange(120);
    qv.qvHistSaveNow();
  });
  const rows = page.locator('.history-table tbody tr');
  expect(await rows.count()).toBe(4);
  const compare = page.getByRole('button', { name: /对比所选/ });
  // The button is only dimmed and not disabled: a click must still get through and bring the
  // message.
  const isDimmed = () => compare.evaluate((el) => Number(getComputedStyle(el).opacity) < 1);
  // Goes through none and one ticked; after the second tick the button is no longer dimmed.
  for (const i of [0, 2]) {
    expect(await isDimmed()).toBe(true);
    await compare.click();
    expect(await page.textContent('#toastMsg')).toBe('请先勾选 2 条历史方案再做对比');
    await rows.nth(i).getByRole('checkbox').check();
  }
  expect(await isDimmed()).toBe(false);
  // A third tick is refused. Playwright's check() would fail on a box that stays empty, so this is
  // a plain click.
  await rows.nth(1).getByRole('checkbox').click();
  expect(await rows.nth(1).getByRole('checkbox').isChecked()).toBe(false);
  // Kept as text, since comparing must not alter the snapshots themselves.
  const before = await page.evaluate(() => JSON.stringify(qv.qvCurLine().history));
  await compare.click();
  // Four figures in two directions.
  expect(await tiles(page)).toHaveLength(8);
  expect(await page.evaluate(() => JSON.stringify(qv.qvCurLine().history))).toBe(before);
  // Closed dialogs stay in the page, and each drawing is cut by a clip area of its own.
  await page.evaluate(() => qv.qvOpenBeforeAfter());
  const clips = await page.locator('clipPath[id]').evaluateAll((all) => all.map(({ id }) => id));
  // A reference to an id finds the first element that has it, so with a shared id one drawing
  // would be cut by the area of another.
  expect(new Set(clips).size).toBe(clips.length);
  // These dialogs lead to each other: the one that was asked for lies above.
  const dialog = page.locator('#qvBeforeAfterModal');
  // Two rounds, as each dialog must come out on top even when it has been opened before.
  // Playwright doesn't click what lies under something else.
  for (let round = 0; round < 2; round++) {
    await dialog.locator('.dialog-foot').getByRole('button', { name: '历史方案' }).last().click();
    await rows.first().getByText('与当前对比').click();
  }
  const base = dialog.locator('.compare-base select');
  expect(await base.inputValue()).not.toBe('__base__');
  // A former plan may have had a band at the speeds of its time.
  const introduction = dialog.locator('.compare > p').first();
  const AS_NOW = '各方案均按干线现在的间距和设计速度计算。';
  expect(await introduction.textContent()).toContain(AS_NOW);
  await base.selectOption('__base__');
  expect(await introduction.textContent()).not.toContain(AS_NOW);
  await closeAll(page);
  await page.evaluate(() => qv.qvOpenHistory());

  // The first press only arms the button. The arming must not carry over to the arterial that is
  // chosen next.
  await page.getByRole('button', { name: /清空历史/ }).click();
  // An edit here, then another line: the snapshot stays with the line that was edited.
  const histories = await page.evaluate(() => {
    // Leaving the line writes its pending snapshot at once: 4 entries and this one make the 5
    // below.
    qv.ldSetSpeed('up', '60');
    qv.selectLine('other');
    qv.qvHistClear();
    qv.ldSetSpeed('up', '50');
    return qv.state.lines.map(({ history }) => history?.length ?? 0);
  });
  expect(histories).toEqual([5, 0]);
  // No change of line hurries this snapshot, so it comes with its delay and has to be waited for.
  await expect.poll(() => page.evaluate(() => qv.state.lines[1].history?.length), { timeout: 9000 }).toBe(1);
});

test('the history has the plans of the wizard, what ran before them, and what they replace', async ({
  open,
}) => {
  const { page } = await open({ work });
  const notes = () =>
    page.evaluate(() => (qv.qvCurLine().history as { note: string }[] | undefined)?.map(({ note }) => note));
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.qvWizOpen(3);
    qv.qvWizSetSpeed('up', '45');
  });
  // As long as a burst of edits lasts, and longer.
  await page.waitForTimeout(1600);
  // Edits in the wizard are no plan yet: the history isn't even begun until the wizard calculates.
  expect(await notes()).toBeUndefined();
  await page.evaluate(() => qv.qvWizCalc());
  expect(await notes()).toEqual(['修改前的方案', '保存方案']);

  await page.evaluate(() => {
    qv.qvWizClose();
    const [{ id, name }] = qv.state.savedPlans;
    // Clearing takes two calls, one to arm and one to clear.
    qv.qvHistClearArm();
    qv.qvHistClear();
    qv.onCommonCycleChange(130);
    qv.qvHistClearArm();
    qv.qvHistClear();
    // Saving under the id of an existing plan replaces it, and the history then gets the replaced
    // plan ahead of the new one. The clearing just above removes what the change of cycle had
    // added.
    qv.saveCurrentPlanExec(0, name, '', '', '', '', '', id);
  });
  expect(await notes()).toEqual([expect.stringContaining('被替换的方案'), '保存方案']);

  await page.evaluate(() => {
    qv.qvHistClearArm();
    qv.qvHistClear();
    qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null);
    qv.spotClearLinePhases();
    qv.spotToLineSync();
  });
  expect(await notes()).toEqual(['修改前的方案']);

  // A save of 编辑 that also moves the junction, while the user looks at another arterial.
  const coordinated = await page.evaluate(() => {
    // Held by reference, because the current line is another one by the time the save happens.
    const line = qv.qvCurLine();
    const entry = qv.qvEntryOf(line.intersections[2])!;
    Object.assign(entry.plan!, { ctrlMode: 'standalone' });
    // Emptied so that only entries of the save below are looked at.
    line.history = [];
    const other = { ...structuredClone(line), id: 'other', name: '民生路', intersections: [] };
    qv.state.lines.push(other);
    qv.selectLine(other.id);
    globalThis.confirm = () => true;
    qv.archiveEditWizard(entry.id);
    qv.archWizPickSync(entry.lat!, entry.lng! + 0.001);
    qv.archWizLaneSet('E', 1, 'sat', '1000');
    qv.archWizFinalAsk();
    return (line.history as { coord: boolean }[]).map(({ coord }) => coord);
  });
  expect(coordinated).not.toContain(false);
});

test('what was refused leaves nothing in the history', async ({ open }) => {
  const { page } = await open({ work, account: { role: 'user', editPages: [], btnPages: [] } });
  const history = await page.evaluate(async () => {
    qv.optimizeNow();
    qv.ldPhaseTime(0, 0, '60');
    qv.applyLineDetail();
    // Up to here the account lacked the rights. From here on it has them, and the refusals come
    // from the data: a single junction can't be coordinated or removed, and both directions can't
    // have the same name.
    Object.assign(qv.qvCurrentUser()!, { role: 'admin' });
    const line = qv.qvCurLine();
    const [first, ...others] = line.intersections;
    line.intersections = [first];
    qv.optimizeNow();
    qv.applyAdaptive();
    qv.ldDelIt(0);
    qv.ldSetDownDir(line.upDir);
    line.intersections = [first, ...others];
    // Longer than the delay of a snapshot, so that one wrongly scheduled would have arrived.
    await new Promise((done) => setTimeout(done, 1600));
    return line.history;
  });
  expect(history).toBeUndefined();
});

test('a junction is judged by lane, by another standard, and opened in its design', async ({ open }) => {
  const { page } = await open({ work });
  const id = await page.evaluate(() => {
    qv.switchTab('config');
    qv.optimizeNow();
    qv.switchTab('evaluation');
    return qv.state.spotLedger[1].id;
  });
  expect(await page.locator('#evalBandGrade tbody tr').count()).toBe(4);
  await page.locator('#evalMap .los-tag').nth(1).click();
  await page.getByRole('dialog').getByText('实时运行状态').waitFor();
  await page.getByRole('button', { name: '同步到单点评价' }).click();
  // The second disc on the map has to lead to the second entry of the ledger.
  expect(await page.evaluate(() => qv.__evalSpotSel)).toBe(id);
  await page.getByRole('button', { name: '流量', exact: true }).click();
  expect(await page.locator('#evalSpotMetricHint').textContent()).toContain('流量（pcu/h）');
  await page.getByLabel('饱和度（v/c）').check();
  expect(await page.locator('#evalSpotDetailKpis').textContent()).toContain('当前标准：饱和度');
  await page.getByRole('button', { name: '同步到单点优化' }).click();
  await page.locator('#spotCalc').waitFor();
  expect(await page.evaluate(() => qv.spotEnsure().name)).toBe(LINE.intersections[1].name);
});

test('of many discs on one spot the worst is in sight, and the others from nearby', async ({ open }) => {
  const [{ lat, lng }] = LINE.intersections as { lat: number; lng: number }[];
  // Twelve rows of twenty, 0.0002° apart, which is about 22 m from row to row: far too close for
  // 240 discs at the first zoom.
  const intersections = Array.from({ length: 240 }, (_, i) => ({
    name: `路口${i}`,
    distance: i ? 20 : 0,
    lat: lat + 0.0002 * Math.floor(i / 20),
    lng: lng + 0.0002 * (i % 20),
  }));
  // The design is made anew for each entry, so doubling the flows of number 130 leaves the other
  // 239 alone.
  const spotLedger = intersections.map((it, i) => ({ ...it, id: `E${i}`, plan: spotDefault() }));
  for (const { lanes } of Object.values(spotLedger[130].plan.arms)) for (const lane of lanes) lane.q *= 2;
  const { page } = await open({ work: { lines: [{ ...LINE, intersections }], spotLedger } });
  const grades = await page.evaluate(() => {
    // The slice begins at 128, so its third entry is the overloaded number 130 and its first an
    // ordinary one to compare with.
    const [first, , worst] = qv.state.spotLedger.slice(128);
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
    return [first, worst].map(qv.qvLosOfEntry);
  });
  // Grades are letters, and a later letter is a worse grade.
  expect(grades[0] < grades[1]).toBe(true);
  const discs = page.locator('#evalSpotMap .los-tag:visible');
  // Both grades are on show though fewer than 100 of the 240 discs are, so the single bad junction
  // isn't hidden by its neighbours.
  await expect.poll(async () => new Set(await discs.allTextContents())).toEqual(new Set(grades));
  expect(await discs.count()).toBeLessThan(100);
  const count = () => atRest(() => discs.count());
  const closer = async () => {
    const before = await count();
    await page.locator('#evalSpotMap').getByTitle('放大').click();
    // Only one step shows them all: a busy machine needs its time to draw it.
    await expect.poll(count).not.toBe(before);
    return count();
  };
  // Each poll zooms in one step further until more than 150 discs are visible.
  await expect.poll(closer, { timeout: 40_000 }).toBeGreaterThan(150);
});

test('单点评价 counts, lists and maps the junctions of the city that it names', async ({ open }) => {
  const plan = spotDefault();
  const here = LINE.intersections.map((it) => ({ ...it, city: '上海市' }));
  const there = here.slice(0, 2).map((it, i) => {
    return { ...it, name: `洪城路口${i}`, city: '南昌市', lat: 28.68 + 0.004 * i, lng: 115.89 };
  });
  const far = { ...LINE, id: 'far', name: '洪城路', city: '南昌市', intersections: there };
  // Seven entries: five in the first city and two in the other.
  const spotLedger = [...here, ...there].map((it, i) => ({ ...it, id: `E${i}`, plan }));
  const { page } = await open({ work: { lines: [LINE, far], spotLedger } });
  // City label, number evaluated, rows of the list and discs on the map, read in one go so that
  // they belong to the same moment.
  const shows = () =>
    page.evaluate(() => {
      const count = (selector: string) => document.querySelectorAll(selector).length;
      const city = document.getElementById('evalCityLabel')!.textContent;
      return [city, qv.qvSpotEval()!.cnt, count('#evalLedgerList li'), count('#evalSpotMap .los-tag')];
    });
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
  });
  await expect.poll(shows).toEqual(['上海市', 5, 5, 5]);
  // Chooses anew at each poll, since a single choice could be undone while the page is still
  // opening.
  const choose = async () => {
    await page.evaluate(() => qv.qvEvalCitySet('南昌市'));
    return shows();
  };
  // While the page opens, it pulls its maps into the header's city.
  await expect.poll(choose, { interval: 500 }).toEqual(['南昌市', 2, 2, 2]);
  await page.evaluate(() => qv.onCityChange('全国'));
  // The number of discs is left out here; only label, count and list have to cover both cities.
  await expect.poll(async () => (await shows()).slice(0, 3)).toEqual(['全国', 7, 7]);
});

test('junctions that stand alone are on the map of 单点评价, which opens on an arterial once there is one', async ({
  open,
}) => {
  const entry = (id: string, lat: number) => {
    const at = { name: '人民路口', lat, lng: 119.42 };
    return { ...at, id, city: '扬州市', plan: { ...spotDefault(), ...at } };
  };
  const spotLedger = [entry('south', 32.39), entry('north', 32.393)];
  const { page } = await open({ work: { city: '扬州市', spotLedger } });
  const sub = page.getByRole('button', { name: '单点评价', exact: true });
  await page.locator('.tab-btn[data-tab="evaluation"]').click();
  await sub.click();
  // Counts the discs that lie wholly between the upper and lower edge of the map; being in the
  // page is not enough.
  const inSight = () =>
    page.locator('#evalSpotMap .los-tag').evaluateAll((discs) => {
      const map = document.getElementById('evalSpotMap')!.getBoundingClientRect();
      const boxes = discs.map((disc) => disc.getBoundingClientRect());
      return boxes.filter(({ top, bottom }) => top > map.top && bottom < map.bottom).length;
    });
  await expect.poll(inSight).toBe(2);
  // Two of one name: each disc opens its own.
  for (const [i, { id }] of spotLedger.entries()) {
    await page.locator('#evalSpotMap .los-tag').nth(i).click();
    expect(await page.evaluate(() => qv.__evalSpotSel)).toBe(id);
  }

  // About 15 km south of the two lone junctions, so the map has to move to show them.
  const intersections = LINE.intersections.map((it, i) => ({
    ...it,
    ...{ name: `文昌路${i}`, lat: 32.25, lng: 119.41 + i / 200 },
  }));
  // Replaces the line of the same id, so that one arterial grows from 1 to 4 to 5 junctions.
  const begin = (length: number) =>
    page.evaluate(
      (line) => {
        qv.state.lines = [...qv.state.lines.filter(({ id }) => id !== line.id), line as never];
        qv.renderEvalSpotPane();
      },
      { ...LINE, id: 'first', name: '文昌路', city: '扬州市', intersections: intersections.slice(0, length) },
    );
  await begin(1);
  await expect.poll(inSight).toBe(1);
  await begin(4);
  await expect.poll(inSight).toBe(4);

  // Whoever has moved the map himself finds it so.
  for (const _ of 'in') await page.locator('#evalSpotMap').getByTitle('放大').click();
  // The place of one disc on the screen, once it rests, stands for the view: any shift or zoom of
  // the map would move it.
  const view = () => atRest(() => page.locator('#evalSpotMap .los-tag').first().boundingBox());
  const before = await view();
  await begin(5);
  expect(await view()).toEqual(before);
});

test('who is held to a city gets a Word report of its arterials alone', async ({ open }) => {
  const intersections = LINE.intersections.map((it, i) => ({
    ...it,
    ...{ name: `文昌路${i}`, lat: 32.39, lng: 119.41 + i / 200 },
  }));
  const own = { ...LINE, id: 'own', name: '文昌路', city: '扬州市', prov: '江苏省', intersections };
  const region = { province: '江苏省', city: '扬州市' };
  // Both arterials are in the work, but the account's region covers only one of them.
  const { page } = await open({ account: { role: 'user', region }, work: { lines: [LINE, own] } });
  const button = page.getByRole('button', { name: '导出 Word' });
  const download = page.waitForEvent('download');
  await button.click();
  const text = readFileSync(await (await download).path(), 'utf8');
  expect(text).toContain('文昌路');
  expect(text).not.toContain('杨高中路');

  await page.evaluate(() => {
    // An arterial outside the region is still there, yet for this user there is nothing to report
    // on.
    qv.state.lines = qv.state.lines.filter(({ id }) => id !== 'own');
  });
  await button.click();
  await expect.poll(() => page.textContent('#toastMsg')).toContain('暂无可生成报告的干线');
});
