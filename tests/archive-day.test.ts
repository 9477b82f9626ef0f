/** A day in the life of an archive entry: in from a spreadsheet, timed for each part of the day, and out again. */

import { execFileSync, spawnSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Locator, Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { readWorkbook } from '../app/archive/workbook/workbook-read.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { expect, test, WORK_STATE } from './support.ts';

/**
 * Exists only in the page. The type is enough here, because the functions that use it are sent
 * there by evaluate.
 */
declare const qv: Registry;

const LIBREOFFICE = 'app/archive/workbook/from-libreoffice.xlsx';
const NAME = '人民路与滏河大街';

/**
 * The copy has a buffer of exactly its own length, while the one behind a Node Buffer can be a
 * larger pool with other data in it.
 */
const cellsOf = async (path: string): Promise<string[][]> =>
  readWorkbook(new Uint8Array(readFileSync(path)).buffer);

/**
 * A missing program does not throw here: status is null then, and the answer false.
 */
const hasLibreOffice = (): boolean => spawnSync('soffice', ['--version']).status === 0;

/** The workbook as that program writes it after reading it. */
function throughLibreOffice(path: string): string {
  // The directory holds a user profile of its own, apart from that of a LibreOffice already
  // running. The result goes to out, since it bears the same name as its source. Call this only
  // from a running test, which removes the directory at its end.
  const dir = mkdtempSync(join(tmpdir(), 'quilvane-office-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const own = `-env:UserInstallation=${pathToFileURL(join(dir, 'user'))}`;
  copyFileSync(path, join(dir, 'archive.xlsx'));
  const to = ['--convert-to', 'xlsx:Calc MS Excel 2007 XML', '--outdir', join(dir, 'out')];
  execFileSync('soffice', [own, '--headless', ...to, join(dir, 'archive.xlsx')], { stdio: 'ignore' });
  return join(dir, 'out', 'archive.xlsx');
}

const show = (tab: string): boolean => qv.switchTab(tab);

/**
 * Goes from the archive through the entry's dialog to its timing. What comes back is a locator,
 * which stays usable while the dialog redraws itself.
 */
async function timingOf(page: Page): Promise<Locator> {
  await page.evaluate(show, 'archive');
  await page.locator('#archTable').getByRole('button', { name: NAME }).click();
  await page
    .getByRole('dialog', { name: `路口档案 · ${NAME}` })
    .getByRole('button', { name: '编辑配时' })
    .click();
  return page.getByRole('dialog', { name: `档案配时 · ${NAME}` });
}

test('a day in the life of an entry', async ({ open }) => {
  // Cloned, because WORK_STATE is shared with other tests and the line is changed here. Its second
  // junction gets the name of the archive entry, so that the arterial's schedule reaches that
  // entry later.
  const [line] = structuredClone(WORK_STATE.lines) as Line[];
  line.city = '邯郸市';
  for (const it of line.intersections) Object.assign(it, { lat: it.lat! + 5.38, lng: it.lng! - 6.95 });
  line.intersections[1].name = NAME;
  // The clock is set before the page loads: half past seven on a Wednesday, a workday.
  const { page } = await open({
    work: { city: '全国', lines: [line] },
    before: (p) => p.clock.install({ time: '2026-03-04T07:30+08:00' }),
  });
  await page.evaluate(show, 'archive');
  page.setDefaultTimeout(8000);
  await page.locator('#archExcelFile').setInputFiles(LIBREOFFICE);
  await page
    .getByRole('dialog', { name: /导入结果/ })
    .getByRole('button', { name: '我知道了' })
    .click();

  // The periods of its day. A name that another period bears is refused.
  const dialog = await timingOf(page);
  const cards = dialog.locator('.pt-card');
  const name = (i: number) => cards.nth(i).getByLabel('时段名');
  await name(1).fill('早高峰');
  // Leaving the field hands the name over. It is taken by the first period already, so 平峰 returns.
  await name(1).press('Tab');
  await expect.poll(() => name(1).inputValue()).toBe('平峰');
  await cards.nth(0).getByLabel('日期').selectOption('workday');
  await dialog.getByRole('button', { name: '＋ 添加时段' }).click();
  await name(4).fill('午间');
  await cards.nth(4).getByLabel('起').fill('12:00');
  await cards.nth(4).getByLabel('止').fill('13:00');
  // The new card is filled before this one goes, since deleting the third moves the fifth to index
  // 3.
  await cards.nth(2).getByRole('button', { name: '删' }).click();
  await expect.poll(() => cards.count()).toBe(4);

  // Flows are entered on the drawing, a lane's turn beside the lane, and a phase at its place in the bar.
  await cards.nth(0).getByRole('button', { name: '编辑' }).click();
  const figure = dialog.locator('#aeFlow .flow-edit[data-ref="N"][data-mv="T"]');
  await figure.click();
  await page.keyboard.type('640');
  await page.keyboard.press('Enter');
  await expect.poll(() => figure.textContent()).toBe('640');
  await expect.poll(() => cards.textContent()).toContain('有流量');
  await dialog.locator('#aeDiag .sp-lane-ic[data-arm="N"][data-turn="left"]').first().click();
  const lane = page.locator('#archLanePop');
  await lane.getByRole('button', { name: '自定义' }).click();
  await page.keyboard.press('Escape');
  const phases = dialog.locator('#aeBar .ph-seg');
  await phases.nth(1).press('Enter');
  const phase = page.locator('#archPhasePop');
  await phase.getByRole('button', { name: '东西左转' }).click();
  // More than a phase may last: 200 is cut to 180, as the bar shows.
  await phase.getByLabel('相位时长').fill('200');
  await phase.getByLabel('相位时长').press('Enter');
  await expect.poll(() => phases.nth(1).textContent()).toContain('P2 180s');
  await page.keyboard.press('Escape');
  await dialog.getByRole('button', { name: '保存档案配时' }).click();
  await expect.poll(() => page.locator('#toast').textContent()).toContain('4 个时段已同步到时段方案');
  // Runs the page's timers on for two seconds, as a reload would drop what still waits in one.
  await page.clock.runFor(2000);
  await page.reload();

  // One period is optimised for itself.
  await page.evaluate(show, 'archive');
  await page.locator('#archTable tr', { hasText: NAME }).getByRole('button', { name: '去优化' }).click();
  await page.getByRole('dialog', { name: '选择优化时段' }).getByRole('button', { name: '早高峰' }).click();
  await page.locator('#spotDiagram .sp-lane-ic').first().click();
  expect(await page.locator('#spotLanePop').isVisible()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  await expect.poll(() => page.locator('#toast').textContent()).toContain('已保存到路口台账');

  // The arterial takes over from eight on workdays.
  const running = await page.evaluate((name) => {
    const [line] = qv.state.lines;
    qv.optimizeNow();
    Object.assign(qv.qvLineSchedule(line), { start: '08:00', end: '20:00', mode: 'workday', allDay: false });
    qv.qvSyncLineScheduleToLedger(line);
    const entry = qv.state.spotLedger.find((e) => e.name === name)!;
    // A time without a zone is read in the page's own zone, like the hours of the plans.
    const at = (moment: string) => qv.archiveActiveScheme(entry, new Date(moment))?.name;
    return ['2026-03-04', '2026-03-08'].map((day) =>
      ['07:59', '08:00', '23:59'].map((clock) => at(`${day}T${clock}`)),
    );
  }, NAME);
  // One row for the Wednesday and one for the Sunday. At 08:00 the arterial goes before 早高峰, which
  // would last until 09:00; on Sunday neither applies, as both are for workdays, and 全天 remains.
  expect(running).toEqual([
    ['早高峰', '杨高中路 08:00–20:00（干线下发）', '全天'],
    ['全天', '全天', '全天'],
  ]);

  // From half past seven to after half past eight, into the arterial's hours, so that the list and
  // the export both show its control below.
  await page.clock.fastForward('01:00:00');
  await page.evaluate(show, 'archive');
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: '⬇ 导出Excel' }).click(),
  ]);
  const exported = await download.path();
  const rows = await cellsOf(exported);
  const row = rows.find(([name]) => name === NAME)!;
  const listed = page.locator('#archTable tr', { hasText: NAME }).locator('td');
  // Columns are found by their headings, so the order in the workbook may change. The mode has two
  // wordings, 干线绿波 in the file and 干线协调控制 in the list, while the cycle has to agree.
  const [mode, C] = ['控制方式', '周期(s)'].map((heading) => row[rows[0].indexOf(heading)]);
  expect([mode, `${C} s`]).toEqual(['干线绿波', await listed.nth(5).innerText()]);
  expect(await listed.nth(4).innerText()).toBe('干线协调控制');
  // Plans are parted by slashes and their fields by bars; name, hours and days are compared. The
  // deleted third period is missing, and the arterial's plan stands last.
  const plans = row[rows[0].indexOf('时间计划')].split(' / ');
  expect(plans.map((plan) => plan.split('|').slice(0, 3).join())).toEqual([
    ...['全天,00:00-23:59,all', '早高峰,07:00-09:00,workday', '平峰,09:00-17:00,all', '夜间,19:00-07:00,all'],
    ...['午间,12:00-13:00,all', '杨高中路 08:00–20:00（干线下发）,08:00-20:00,workday'],
  ]);
  if (hasLibreOffice()) expect(await cellsOf(throughLibreOffice(exported))).toEqual(rows);
}, 120_000);
