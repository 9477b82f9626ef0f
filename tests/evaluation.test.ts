/** What a plan brings: evaluated, compared, kept in the history and reported with one and the same figures. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Intersection, Phase, SavedPlan } from '../app/core/model/line.ts';
import { drivenAlone, drivenBand } from './drive.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/** Cycles of 90 to 120 s. */
const phasesOf = (i: number): Phase[] => [
  { k: 'ew_str', coord: true, time: 38 + 3 * i },
  { k: 'ew_left', coord: false, time: 14 },
  { k: 'ns_str', coord: false, time: 28 + ((7 * i) % 12) },
  { k: 'ns_left', coord: false, time: 12 },
];
const [LINE] = WORK_STATE.lines as { intersections: Intersection[] }[];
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
    for (const mask of document.querySelectorAll('.qv-modal-mask')) qv.qvCloseModal(mask.id);
  });
/** "400 → 207" of each figure of a comparison. */
const tiles = (page: Page) =>
  page
    .locator('.change-tiles > div')
    .evaluateAll((all) =>
      all.map((tile) => [...tile.querySelectorAll('b > i')].map((i) => Number(i.textContent))),
    );

test('one set of figures from the search for a cycle to the report, and a drive confirms it', async ({
  open,
}) => {
  const { page } = await open({ work });
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.toggleAdaptive();
    qv.applyAdaptive();
  });
  await expect
    .poll(() => page.evaluate(() => (qv.qvCurLine().history as { note: string }[] | undefined)?.[0]?.note))
    .toBe('周期寻优');

  await page.evaluate(() => qv.qvOpenBeforeAfter());
  const compared = await tiles(page);
  const plan = await page.evaluate((): SavedPlan => {
    const line = qv.qvCurLine();
    const { C, rows } = line.solution!;
    const offsets = rows.map((row) => row.offsetRel);
    return { ...line, cycleTime: C, offsets } as unknown as SavedPlan;
  });
  const road = LINE.intersections.map(({ distance }, i) => ({ metres: distance, phases: phasesOf(i) }));
  const back = road.toReversed().map((it, n, all) => ({ ...it, metres: n ? all[n - 1].metres : 0 }));
  const [up, down] = [drivenAlone(road, '东', 40), drivenAlone(back, '西', 40)];
  const [upTime, downTime, upStops, downStops, , , upBand, downBand] = compared;
  expect([upStops[0], downStops[0]]).toEqual([up.stops, down.stops]);
  for (const [shown, driven] of [
    [upTime[0], up.time],
    [downTime[0], down.time],
    [upBand[1], drivenBand(plan, 'up')],
    [downBand[1], drivenBand(plan, 'down')],
  ])
    expect(Math.abs(shown - driven)).toBeLessThan(1.2);

  await closeAll(page);
  await page.waitForTimeout(1200);
  await page.reload();
  await page.waitForFunction(() => !!(globalThis as { qv?: Registry }).qv?.qvCurLine().history?.length);
  await page.evaluate(() => qv.qvOpenHistory());
  const row = await page.locator('.history-table tbody td.num').allTextContents();
  expect(row.slice(1, 5)).toEqual([
    `${upTime[1]}s`,
    `${downTime[1]}s`,
    `${compared[4][1]}s`,
    `${upBand[1]}s`,
  ]);
  await closeAll(page);

  await page.evaluate(() => qv.switchTab('monitor'));
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: '导出 Word' }).click();
  const text = readFileSync(await (await download).path(), 'utf8')
    .replace(/<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ');
  const labels = ['上行行程时间(s)', '下行行程时间(s)', '上行停车次数(次)', '下行停车次数(次)'];
  for (const [i, label] of [
    ...labels,
    '上行等红灯(s)',
    '下行等红灯(s)',
    '上行绿波带宽(s)',
    '下行绿波带宽(s)',
  ].entries())
    expect(text).toContain(`${label} ${compared[i].join(' ')} `);
  expect(text).not.toContain('生成失败');
}, 90_000);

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
  expect(await rows.count()).toBe(3);
  for (const i of [0, 2]) await rows.nth(i).getByRole('checkbox').check();
  await rows.nth(1).getByRole('checkbox').click();
  expect(await rows.nth(1).getByRole('checkbox').isChecked()).toBe(false);
  const before = await page.evaluate(() => JSON.stringify(qv.qvCurLine().history));
  await page.getByRole('button', { name: /对比所选/ }).click();
  expect(await tiles(page)).toHaveLength(8);
  expect(await page.evaluate(() => JSON.stringify(qv.qvCurLine().history))).toBe(before);
  // Closed dialogs stay in the page, and each drawing is cut by a clip area of its own.
  await page.evaluate(() => qv.qvOpenBeforeAfter());
  const clips = await page.locator('clipPath[id]').evaluateAll((all) => all.map(({ id }) => id));
  expect(new Set(clips).size).toBe(clips.length);
  await page.evaluate(() => {
    qv.qvCloseModal('qvBeforeAfterModal');
    qv.qvCloseModal('qvHistCmpModal');
  });

  await page.getByRole('button', { name: /清空历史/ }).click();
  // An edit here, then another line: the snapshot stays with the line that was edited.
  const histories = await page.evaluate(() => {
    qv.ldSetSpeed('up', '60');
    qv.selectLine('other');
    qv.qvHistClear();
    qv.ldSetSpeed('up', '50');
    return qv.state.lines.map(({ history }) => history?.length ?? 0);
  });
  expect(histories).toEqual([4, 0]);
  await expect.poll(() => page.evaluate(() => qv.state.lines[1].history?.length), { timeout: 9000 }).toBe(1);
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
  const intersections = Array.from({ length: 240 }, (_, i) => ({
    name: `路口${i}`,
    distance: i ? 20 : 0,
    lat: lat + 0.0002 * Math.floor(i / 20),
    lng: lng + 0.0002 * (i % 20),
  }));
  const spotLedger = intersections.map((it, i) => ({ ...it, id: `E${i}` }));
  const { page } = await open({ work: { lines: [{ ...LINE, intersections }], spotLedger } });
  const grades = await page.evaluate(() => {
    const [first, , worst] = qv.state.spotLedger.slice(128);
    worst.plan = qv.spotDefault();
    for (const { lanes } of Object.values(worst.plan.arms)) for (const lane of lanes) lane.q = 2 * lane.q!;
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
    return [first, worst].map(qv.qvLosOfEntry);
  });
  expect(grades[0] < grades[1]).toBe(true);
  const discs = page.locator('#evalSpotMap .los-tag:visible');
  await expect.poll(async () => new Set(await discs.allTextContents())).toEqual(new Set(grades));
  expect(await discs.count()).toBeLessThan(100);
  const closer = async () => {
    await page.locator('#evalSpotMap').getByTitle('放大').click();
    return discs.count();
  };
  await expect.poll(closer, { interval: 700 }).toBeGreaterThan(150);
});
