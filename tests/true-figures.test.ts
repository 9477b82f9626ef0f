/** No figure of a junction travels without its timing: each is worked out again from the one that stands beside it. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { readWorkbook } from '../app/archive/workbook/workbook-read.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import { expect, seeded, test } from './support.ts';

declare const qv: Registry;
const NAME = '芳华红旗路口';
const LINE = '红旗大道';
/**
 * The order matters to the imported table below, whose headings run 北, 东, 南, 西 and whose flows are
 * built from the index in this list.
 */
const SIDES = ['N', 'E', 'S', 'W'] as const;

/**
 * What judge needs of a timing: the cycle and the phase times in seconds. The key of a phase is an
 * axis or a side with a kind, as in ns_str or n_left.
 */
interface Timing {
  C: number;
  phases: { k: string; time: number }[];
}
/**
 * The figures that one view tells. The cycle and the grade are in every view read here; the others
 * are left out where a view doesn't tell them.
 */
interface Told {
  C: number;
  los: string;
  /** s/pcu; the largest saturation, and the mean by flow. */
  delay?: number;
  vc?: number;
  mean?: number;
}

/** Control delay by the handbook, for crosses whose turns have lanes of their own or share that to the right. */
function judge({ plan, periodFlow }: ArchiveEntry, { C, phases }: Timing, period = ''): Required<Told> {
  const { arms, phf = 0.8, satFlow = 0, lost = 0, allRed = 0 } = plan!;
  // One item for each movement that has traffic and lanes, over all four sides. The means and the
  // maximum below are taken from this list, so it mustn't be empty.
  const all = SIDES.flatMap((side) => {
    const lanes = arms[side]!.lanes;
    const axis = side === 'N' || side === 'S' ? 'ns' : 'ew';
    // Sums the effective green of the phases that serve this side with one of the kinds. Lost time
    // and all-red come off each phase: with 3 s and 2 s, a phase of 30 s counts as 25 s.
    const released = (kinds: string[]) =>
      phases
        .filter(({ k }) =>
          kinds.some((kind) => [`${axis}_${kind}`, `${side.toLowerCase()}_${kind}`].includes(k)),
        )
        .reduce((sum, { time }) => sum + time - lost - allRed, 0);
    const left = released(['left', 'thru', 'tl', 'perm']);
    const straight = released(['str', 'thru', 'tl', 'perm']);
    const any = released(['str', 'left', 'thru', 'tl', 'perm']);
    return (['L', 'T', 'R'] as const).flatMap((movement) => {
      const own = { L: 'left', T: 'straight', R: 'right' }[movement];
      // A lane of the movement's own counts fully. A lane shared by straight and right gives half
      // of its flow and of its saturation flow to each, and nothing to the left turn.
      const shares = lanes.map(({ t }): number => (t === own ? 1 : t === 'sr' && movement !== 'L' ? 0.5 : 0));
      const carried = lanes.reduce((sum, { q = 0 }, i) => sum + shares[i] * q, 0);
      // With a period, its traffic counts by keys such as N.L; without one, the flows drawn on the
      // lanes of the design do.
      const flow = period ? Number(periodFlow![period][`${side}.${movement}`]) : carried;
      const sat = shares.reduce((sum, share) => sum + share * satFlow, 0);
      // Right turns have no phase of their own, so their 0 falls through to the green of any phase
      // that serves the side. The same happens to a left or straight movement that gets none.
      const green = { L: left, T: straight, R: 0 }[movement] || any;
      // A movement without traffic or lanes would divide by zero or pull the means, so it is left
      // out.
      if (!(flow > 0.5 && sat > 0)) return [];
      const [share, capacity] = [green / C, (phf * sat * green) / C];
      const x = Math.min(1.8, flow / capacity);
      // With a cycle of 100 s, 40 s of green, a saturation flow of 1800 and a factor of 0.8, the
      // capacity is 576. A flow of 288 gives x = 0.5, a uniform delay of 18 / 0.8 = 22.5 s and
      // about 3.1 s more from the next term, so 25.6 s in all.
      const uniform = (C * (1 - share) ** 2) / 2 / (1 - share * Math.min(1, x));
      const more = 225 * (x - 1 + Math.sqrt((x - 1) ** 2 + (16 * x) / capacity));
      return [{ flow, x, delay: uniform + more }];
    });
  });
  const total = all.reduce((sum, { flow }) => sum + flow, 0);
  const mean = (key: 'x' | 'delay') => all.reduce((sum, m) => sum + m.flow * m[key], 0) / total;
  const delay = mean('delay');
  // Counts the limits that the delay exceeds: 25.6 s is over 10 and 20, which gives C. A delay
  // equal to a limit keeps the better grade.
  const grade = (d: number) => 'ABCDEF'[[10, 20, 35, 55, 80].filter((limit) => d > limit).length];
  // Half a vehicle more in a lane may tip the balance.
  const los = grade(delay - 0.05) + grade(delay + 0.05);
  return { C, los, delay, vc: Math.max(...all.map(({ x }) => x)), mean: mean('x') };
}

/** The timings as the page names them: what runs now, and what 单点优化 makes of the junction's own design. */
const timings = (page: Page, name: string) =>
  page.evaluate((name) => {
    const entry = qv.state.spotLedger.find((one) => one.name === name)!;
    const { C, phases } = qv.qvRunsNow(entry);
    const now = { C, phases: phases.list.map(({ k, time }) => ({ k, time })) };
    qv.switchTab('spot');
    qv.openSpotFromLedger(entry.id);
    const own = qv.__spotRes!;
    const solved = { C: own.Cact, phases: own.phases.map(({ k, time }) => ({ k, time })) };
    qv.spotHomeBack();
    return { entry: structuredClone(entry), now, solved };
  }, name);

/**
 * Gives the first group of each pattern, in the order of the patterns. Null keeps a place empty,
 * so that later figures don't move up. A pattern that isn't found gives the text searched, which
 * then shows in the failed comparison of the grade.
 */
const figureOf = (text: string, ...patterns: (RegExp | null)[]): string[] =>
  patterns.map((pattern) => (pattern ? (pattern.exec(text)?.[1] ?? `none in ${text}`) : ''));

/** What all views tell of the junction, each with the cycle that it names. */
async function told(
  page: Page,
  name: string,
): Promise<{ now: Record<string, Told>; own: Record<string, Told> }> {
  const id = await page.evaluate((name) => qv.state.spotLedger.find((one) => one.name === name)!.id, name);
  // Opens a view, reads its first match and closes the dialogs again, so that none stays open over
  // the next view. Runs of white space become one space, which the patterns below rely on.
  const textOf = async (selector: string, open: () => Promise<unknown>) => {
    await open();
    const view = page.locator(selector).first();
    // What lies below the end of a long list isn't laid out.
    const text = (await view.innerText()) || (await view.textContent())!.trim();
    await page.evaluate(() => {
      for (const id of ['archDetailModal', 'qvLedgerViewModal', 'qvItEvalModal']) qv.qvCloseModal(id);
    });
    return text.replace(/\s+/g, ' ');
  };
  const read = (text: string, ...patterns: (RegExp | null)[]): Told => {
    const [C, los, ...rest] = figureOf(text, ...patterns);
    const [delay, vc, mean] = rest.map(Number);
    // Figures that a view has no pattern for get no key at all, and hold then compares just the
    // keys that are there.
    return { C: Number(C), los, ...(delay && { delay }), ...(vc && { vc }), ...(mean && { mean }) };
  };
  const detail = await textOf('#archDetailModal .ad-figures', () =>
    page.evaluate((id) => qv.archiveOpenDetail(id), id),
  );
  const status = await textOf('#qvLedgerViewModal .sv-figures', () =>
    page.evaluate((id) => qv.spotLedgerView(id), id),
  );
  const assistant = await textOf('#monitorAiMessages > :last-child', () =>
    page.evaluate((name) => qv.aiSend(`评价「${name}」`), name),
  );
  // These three tell of the timing that runs now. The null stands in the place of the delay, which
  // the assistant's answer isn't searched for.
  const now = {
    detail: read(detail, /周期 (\d+) s/, /LOS ([A-F])/),
    status: read(status, /周期 (\d+) s/, /服务水平 ([A-F])/),
    assistant: read(assistant, /周期 (\d+) s/, /服务水平 ([A-F])/, null, /v\/c ([\d.]+)/),
  };

  // The views from here on tell of the junction's own timing. The list and the side panel are read
  // as they stand once this tab is open, so they need no step to open them.
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
  });
  const list = await textOf(`#evalLedgerList li:has-text("${name}")`, async () => {});
  const title = await textOf('#evalSpotDetailCard', () => page.evaluate((id) => qv.qvEvalSpotPick(id), id));
  const side = await textOf(`#evalSpotSide [data-key="${id}"]`, async () => {});
  const card = /延误（s\/pcu） ([\d.]+)/;
  const own: Record<string, Told> = {
    list: read(list, /单点配时周期 (\d+)s/, /服务水平 ([A-F])/, /延误 ([\d.]+) s/),
    card: read(
      title,
      /周期 C（s） (\d+)/,
      /服务水平 ([A-F])）/,
      card,
      /关键流向饱和度 v\/c ([\d.]+)/,
      /平均饱和度 v\/c（按流量加权） ([\d.]+)/,
    ),
    side: read(side, /周期 (\d+)s/, /^([A-F])/, /延误 ([\d.]+)s/),
  };
  const at = await page.evaluate(
    (name) => qv.qvCurLine().intersections.findIndex((it) => it.name === name),
    name,
  );
  // The dialog belongs to the current arterial and is opened by the junction's index there. A
  // junction that isn't on it has no such dialog, and the other views are enough.
  if (at < 0) return { now, own };
  const dialog = await textOf('#qvItEvalModal .figures', () =>
    page.evaluate((i) => {
      qv.evalSwitchSub('line');
      qv.qvOpenItEval(i);
    }, at),
  );
  own.dialog = read(
    dialog,
    /延误（单点配时 (\d+)s/,
    /服务水平（单点配时[^）]+） ([A-F])/,
    /） ([\d.]+) s\/pcu/,
  );
  return { now, own };
}

/** Holds what views tell against what it should be. */
function hold(after: string, told: Record<string, Told>, expected: Required<Told>): void {
  for (const [view, figures] of Object.entries(told)) {
    const { C, los, delay, vc, mean } = expected;
    // Views show whole seconds for the cycle. closeTo with 0 digits allows a difference below 0.5
    // for the delay, and with 1 digit one below 0.05 for the saturations.
    const near = {
      C: Math.round(C),
      los: expect.stringMatching(`[${los}]`),
      ...('delay' in figures && { delay: expect.closeTo(delay, 0) }),
      ...('vc' in figures && { vc: expect.closeTo(vc, 1) }),
      ...('mean' in figures && { mean: expect.closeTo(mean, 1) }),
    };
    // The step and the view stand on both sides, so that a failure names them.
    expect({ after, view, ...figures }).toEqual({ after, view, ...near });
  }
}

test('every view tells the figures of the timing that it names', { timeout: 240_000 }, async ({ open }) => {
  // In the morning peak, whose traffic is another than that of the design.
  const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T08:00:00+08:00') });
  const { page } = await open({ work: null, seed: true, before });
  // Once a listener is set, a dialog holds the page until it is answered. An answer that comes too
  // late is ignored.
  page.on('dialog', (dialog) => dialog.accept().catch(() => {}));
  await seeded(page);

  // The running timing is judged with the traffic of the given period, the junction's own with
  // that of its design. The two cycles go back to the caller.
  const check = async (after: string, name: string, period: string) => {
    const { entry, now, solved } = await timings(page, name);
    const views = await told(page, name);
    hold(after, views.now, judge(entry, now, period));
    hold(after, views.own, judge(entry, solved));
    return [now.C, Math.round(solved.C)];
  };
  const optimise = (C: string) =>
    page.evaluate(
      ([name, cycle]) => {
        qv.switchTab('config');
        qv.configShowDetail(qv.state.lines.find((line) => line.name === name)!.id);
        qv.onCommonCycleChange(cycle);
        qv.optimizeNow();
      },
      [LINE, C],
    );

  await optimise('110');
  expect((await check('optimised', NAME, '早高峰'))[0]).toBe(110);
  await page.evaluate((name) => {
    qv.switchTab('spot');
    qv.openSpotFromLedger(qv.state.spotLedger.find((one) => one.name === name)!.id);
    qv.spotApplyLinePhases();
    qv.spotLedgerSave();
    qv.spotHomeBack();
  }, NAME);
  await optimise('100');
  // The junction took over the phases while the arterial ran at 110 s. After the arterial is
  // solved again at 100 s, both cycles have to be 100, so the adopted design follows the arterial.
  expect(await check('adopted', NAME, '早高峰')).toEqual([100, 100]);

  // 数据中心 has it in both arterials that cross there, and among the junctions.
  const listed = () =>
    page.evaluate((name) => {
      qv.qvUmDataDetail(qv.qvDataSync.owner()!.key);
      const rows = [...document.querySelectorAll('#qvDataModal p')].map((row) => row.textContent!);
      qv.qvCloseModal('qvDataModal');
      const its = rows.filter((row) => row.startsWith(name));
      // Adds up the numbers before an s, which are the phase times of a row: 40s, 25s and 35s
      // would make 100. The sum has to be the cycle in all three rows.
      return its.map((row) => row.match(/\d+(?=s)/g)!.reduce((sum, time) => sum + Number(time), 0));
    }, NAME);
  await expect.poll(listed, { timeout: 15_000 }).toEqual([100, 100, 100]);

  // Six values a side, lanes and flow in turn for left, straight and right: the north has 1 lane
  // with 150, 2 with 420 and 1 with 60. The order has to match the headings built next.
  const flows = SIDES.flatMap((_, i) => [1, 150 + 10 * i, 2, 420 + 30 * i, 1, 60]);
  const head = ['北', '东', '南', '西'].flatMap((side) =>
    ['左转', '直行', '右转'].flatMap((turn) => [`${side}进口_${turn}车道数`, `${side}进口_${turn}流量`]),
  );
  await page.evaluate(() => qv.switchTab('archive'));
  await page.locator('#archExcelFile').setInputFiles({
    name: '路口.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from(`路口名,城市,周期(s),${head}\n导入路口,上海市,150,${flows}`),
  });
  // The import is over when the ledger has grown to 31 entries; checking sooner could miss the new
  // junction.
  await expect.poll(() => page.evaluate(() => qv.state.spotLedger.length)).toBe(31);
  await check('imported', '导入路口', '');

  // Nobody has entered any traffic for the junctions of a new arterial.
  const counted = () => page.evaluate(() => qv.qvSpotEval()!.cnt);
  const known = await counted();
  // The copy keeps the ledger fields but gets the default design and no period traffic. It mustn't
  // add to the count of judged junctions, and its grade has to be a question mark.
  await page.evaluate((name) => {
    const entry = qv.state.spotLedger.find((one) => one.name === name)!;
    qv.state.spotLedger.push({
      ...entry,
      id: 'new',
      name: '新路口',
      autoFromLine: '新干线',
      plan: qv.spotDefault(),
      periodFlow: {},
    });
  }, NAME);
  expect([await counted(), await page.evaluate(() => qv.qvLosOfEntry(qv.state.spotLedger.at(-1)))]).toEqual([
    known,
    '?',
  ]);
});

test('the traffic typed last judges a junction, and stands in the workbook', {
  timeout: 120_000,
}, async ({ open }) => {
  const { page } = await open();
  const [first, second] = await page.evaluate(() => {
    qv.switchTab('config');
    qv.optimizeNow();
    return qv.state.spotLedger.map(({ name }) => name);
  });
  const idOf = (name: string) =>
    page.evaluate((name) => qv.state.spotLedger.find((one) => one.name === name)!.id, name);
  const dialog = page.locator('#archiveTimingModal');
  // Types the total of an approach into its field marked with a star. The turns share it out, so
  // after 420 for N the three northern flows in the workbook have to add up to 420.
  const typeTotals = async (period: number, totals: Record<string, number>) => {
    await dialog.getByRole('button', { name: '编辑', exact: true }).nth(period).click();
    for (const [ref, flow] of Object.entries(totals)) {
      await dialog.locator(`#aeFlow .flow-edit[data-ref="${ref}"][data-mv="*"]`).press('Enter');
      await page.keyboard.type(String(flow));
      await page.keyboard.press('Enter');
    }
    await dialog.getByRole('button', { name: '← 返回全部时段' }).click();
  };
  const openPeriods = async (name: string) => {
    const id = await idOf(name);
    await page.evaluate((id) => {
      qv.switchTab('archive');
      qv.archiveOpenTiming(id);
    }, id);
  };
  const typeLane = async (name: string, flow: number) => {
    const id = await idOf(name);
    await page.evaluate((id) => {
      qv.switchTab('spot');
      qv.openSpotFromLedger(id);
    }, id);
    await page.locator('#spotDiagram .sp-lane-ic').nth(1).click();
    await page.locator('#spotPopFlow').fill(String(flow));
    await page.locator('#spotPopFlow').press('Enter');
    // The void keeps the result of the call from being sent back out of the page.
    await page.evaluate(() => void qv.spotLedgerSave());
  };
  const addLane = async (name: string) => {
    await page.evaluate(
      (id) => {
        qv.archiveEditWizard(id);
        qv.archWizStep(3);
      },
      await idOf(name),
    );
    await page.getByRole('button', { name: '北进口添加车道' }).click();
    await page.evaluate(() => qv.archWizSaveDo());
  };
  /** What comes from the north and the east, as the workbook has it. */
  const exported = async (name: string) => {
    await page.evaluate(() => qv.switchTab('archive'));
    // The wait for the download starts before the click, as the event could otherwise be missed.
    const [download] = await Promise.all([
      page.waitForEvent('download'),
      page.getByRole('button', { name: '⬇ 导出Excel' }).click(),
    ]);
    // A Buffer may be a slice of a larger block of memory. The copy has a buffer of exactly the
    // file's bytes.
    const rows = await readWorkbook(new Uint8Array(readFileSync(await download.path())).buffer);
    const row = rows.find(([own]) => own === name)!;
    return ['北', '东'].map((side) =>
      ['左转', '直行', '右转']
        .map((turn) => Number(row[rows[0].indexOf(`${side}进口_${turn}流量`)]))
        .reduce((sum, flow) => sum + flow),
    );
  };
  const check = async (after: string, name: string, period: string, flows: number[]) => {
    // This has to come first: it picks the junction in the evaluation, and __evalSpotCtx, read
    // next, then holds the result for it.
    const { own } = await told(page, name);
    const { entry, timing } = await page.evaluate((name) => {
      const entry = qv.state.spotLedger.find((one) => one.name === name)!;
      const { Cact: C, phases } = qv.__evalSpotCtx!.res;
      return structuredClone({ entry, timing: { C, phases: phases.map(({ k, time }) => ({ k, time })) } });
    }, name);
    hold(after, own, judge(entry, timing, period));
    // With an empty period the text sought is just 流量, so a title for the design's traffic mustn't
    // contain that word.
    expect((await page.locator('#evalSpotDetailTitle').textContent())!.includes(`${period}流量`)).toBe(
      !!period,
    );
    expect(await exported(name)).toEqual(flows);
    return own.card.C;
  };

  await openPeriods(first);
  await typeTotals(0, { E: 700, W: 650 });
  await typeTotals(2, { N: 420, E: 800, W: 700 });
  await dialog.getByRole('button', { name: '保存档案配时' }).click();
  const judged = await check('periods typed', first, '晚高峰', [420, 800]);
  // What is judged opens from there, and what is saved then is judged next.
  await page.evaluate(() => qv.switchTab('evaluation'));
  await page.locator(`#evalLedgerList li:has-text("${first}")`).getByText('载入到单点优化').click();
  expect(await page.evaluate(() => qv.__spotRes!.Cact)).toBe(judged);
  await page.locator('#spotManualC').fill('130');
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  expect(await check('optimised from there', first, '晚高峰', [420, 800])).toBe(130);
  await typeLane(second, 200);
  await check('design typed', second, '', [450, 530]);
  expect(await page.evaluate(() => qv.qvSpotEval()!.cnt)).toBe(2);

  await typeLane(first, 250);
  // The second lane now carries 250 in place of its former flow, which makes 500 for the north.
  // The design was typed last, so it is judged although the periods still have traffic.
  await check('design typed after the periods', first, '', [500, 530]);
  await addLane(first);
  await page.evaluate((name) => {
    const { id, periods } = qv.spotLedgerFind(name)!;
    qv.openSpotFromLedger(id, periods![2]);
    qv.spotAddLane('E');
    qv.spotLedgerSave();
    qv.openSpotFromLedger(id);
    qv.spotAddLane('S');
    qv.spotSchemeAddOpen();
    qv.spotSchemeSave();
  }, first);
  // Adding lanes isn't typing traffic: the design stays the one judged, and its totals stay 500
  // and 530.
  await check('lanes added in two periods and for a new plan', first, '', [500, 530]);
  // The wizard gives it one period, with the traffic that it has by then.
  await addLane(second);
  await typeLane(second, 250);
  await addLane(second);
  await check('lanes added to a junction with one period', second, '', [900, 530]);
  await openPeriods(first);
  await typeTotals(2, { E: 900 });
  await page.evaluate(() => qv.archTimingCancel());
  // Cancelling drops the 900 typed, so the design is still the last traffic entered.
  await check('taken back', first, '', [500, 530]);
  await openPeriods(first);
  await typeTotals(2, { E: 900 });
  await dialog.getByRole('button', { name: '保存档案配时' }).click();
  // Saved this time, the period is judged again. The north wasn't typed anew and keeps the 420
  // from the first round.
  await check('periods typed again', first, '晚高峰', [420, 900]);
});
