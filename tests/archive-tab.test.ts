/** The tab 路口档案: finding entries, looking at them, choosing what runs, and the way out to a spreadsheet and back. */
import { readFileSync } from 'node:fs';
import { readWorkbook } from '../app/archive/workbook/workbook-read.ts';
import { spotDefault } from '../app/core/junction/design.ts';
import { buildZip, xmlPart } from '../app/core/kit/office-file.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test, WORK_STATE } from './support.ts';

/**
 * Declared for the type checker alone: nothing in Node holds a value for it. It exists in the
 * page, so the name works just inside functions that `page.evaluate` and its like carry over
 * there.
 */
declare const qv: Registry;

const LIBREOFFICE = 'app/archive/workbook/from-libreoffice.xlsx';
/**
 * Goes to `page.evaluate` with the tab's name beside it. The function is sent to the page as
 * source text, so it may lean on its parameter and on the page's globals, but on no constant of
 * this module.
 */
const show = (tab: string): boolean => qv.switchTab(tab);

test('a workbook comes in, its junctions are found, timed and go out again', async ({ open }) => {
  const { page } = await open({
    work: { city: '全国' },
    // 2026-03-04 is a Wednesday, and 08:30 lies within 7:00-9:00 on a workday. That is why the row
    // has to show 早高峰 with its 150 s further down.
    before: (p) => p.clock.install({ time: '2026-03-04T08:30+08:00' }),
  });
  await page.evaluate(show, 'archive');
  const table = page.locator('#archTable');
  await expect.poll(() => table.textContent()).toContain('暂无路口档案');
  await page.locator('#archExcelFile').setInputFiles(LIBREOFFICE);
  const failed = page.getByRole('dialog', { name: '导入结果 · 部分失败' });
  await expect.poll(() => failed.textContent()).toContain('第5行「错列路口」');
  await failed.getByRole('button', { name: '我知道了' }).click();

  // The plan that the clock asks for runs on: the other one has no timing.
  const first = table.locator('tbody tr').first();
  await expect.poll(() => first.textContent()).toContain('早高峰');
  expect(await first.textContent()).toContain('150 s');
  await first.getByRole('button', { name: '八一大道与中山路' }).click();
  const detail = page.getByRole('dialog', { name: '路口档案 · 八一大道与中山路' });
  await detail.getByRole('button', { name: '启用' }).click();
  await expect.poll(() => page.locator('#toast').innerText()).toContain('「平峰」无法启用：尚未配时');
  await detail.getByRole('button', { name: '关闭', exact: true }).last().click();
  expect(await first.textContent()).toContain('早高峰');

  await page.locator('#archFName').fill('人民路');
  await expect.poll(() => table.locator('tbody tr').count()).toBe(1);
  // The two filters apply together: the one row that 人民路 leaves lies outside 江西省, so nothing
  // remains.
  await page.locator('#archTree').getByText('江西省').click();
  await expect.poll(() => table.textContent()).toContain('暂无路口档案');
  await page.locator('#archFName').fill('');
  const search = page.locator('#archTreeSearch');
  await search.fill('人民路');
  await expect.poll(() => page.locator('#archTreeCnt').textContent()).toBe('1');
  await search.fill('');

  // The wait has to be set up before the click. If the click were awaited first, the download
  // could begin unheard and the wait would run into its timeout.
  const [download] = await Promise.all([
    page.waitForEvent('download'),
    page.getByRole('button', { name: '⬇ 导出Excel' }).click(),
  ]);
  const sheet = readFileSync(await download.path());
  // Copying into a new Uint8Array gives an ArrayBuffer with exactly the file's bytes. The `buffer`
  // of a Node Buffer may be a larger pool that holds other data too.
  const [headings, stem, cross] = await readWorkbook(new Uint8Array(sheet).buffer);
  // Pairs heading i with cell i, so the checks go by the column's heading and survive a change in
  // the order of columns.
  const cells = Object.fromEntries(headings.map((heading, i) => [heading, stem[i]]));
  expect(cells).toMatchObject({
    路口名: '八一大道与中山路',
    省份: '江西省',
    路口类型: 'T形路口（朝东）',
    控制方式: '单点定时控制',
    北进口_直行车道数: '2',
    时间计划: '早高峰|7:00-9:00|workday|C=150 / 平峰|09:00-17:00|all|',
  });
  // The junction outside 江西省 is in the workbook as well, although that province was clicked in the
  // tree earlier.
  expect(cross[0]).toBe('人民路与滏河大街');
});

test('the phase table of an entry shows what runs, whatever phases were stored before', async ({ open }) => {
  // The stored figures contradict each other: greens of 81 and 96 against a scheme with a cycle of
  // 60. The checks therefore compare what the dialog shows with itself: the times of the table
  // must add up to the cycle beside it, and the bar needs one segment for each row.
  const plan = {
    ...spotDefault(),
    phases: [
      { k: 'ew_str', time: 81 },
      { k: 'ns_str', time: 96 },
    ],
  };
  const schemes = [{ name: '全天', start: '00:00', end: '23:59', C: 60 }];
  // No period bears the plan's name: the chart shows the traffic of the one at this moment.
  const periods = [
    { name: '未用', start: '09:00', end: '09:00' },
    { name: '整日', start: '00:00', end: '23:59' },
  ];
  const entry = { id: 'a', name: '甲', city: '上海市', plan, schemes, periods, tplSeeded: true };
  const { page } = await open({ work: { spotLedger: [entry] } });
  await page.evaluate(show, 'archive');
  await page.locator('#archTable').getByRole('button', { name: '甲' }).click();
  const detail = page.locator('#archDetailModal');
  const times = await detail.locator('.ad-tables > :first-child tbody td:nth-child(3)').allInnerTexts();
  const C = times.reduce((sum, time) => sum + Number.parseInt(time, 10), 0);
  expect(await detail.locator('.ad-figures').innerText()).toContain(`${C} s`);
  expect(await detail.locator('.arch-bar .ph-seg').count()).toBe(times.length);
  // No clock is installed here, so the answer must hold at whatever hour the test runs: 整日 spans
  // 00:00 to 23:59, while 未用 begins and ends at 09:00.
  expect(await detail.locator('#archDetailPeriod').innerText()).toBe('整日');
});

test('an entry is deleted only after a question', async ({ open }) => {
  const named = (id: string, name: string) => ({ id, name, city: '上海市' });
  // The tags in the name must come out as plain characters. Were they parsed as markup,
  // `textContent` would yield a bare 甲 and the search for the full name would fail.
  const junction = { name: '<b>甲</b>', lat: 31.2, lng: 121.5 };
  const lines = [
    { ...WORK_STATE.lines[0], intersections: [junction, { ...junction, name: '丙', lng: 121.51 }] },
  ];
  const { page } = await open({ work: { lines, spotLedger: [named('a', '<b>甲</b>'), named('b', '乙')] } });
  await page.evaluate(show, 'archive');
  const rows = page.locator('#archTable tbody tr');
  const question = page.getByRole('dialog', { name: '删除路口档案' });
  // The first round answers with 取消. That the same question can be asked of the first row again
  // shows that nothing was removed by it; the second round then leaves 乙 alone in the table.
  for (const answer of ['取消', '删除']) {
    await rows.first().getByRole('button', { name: '删除' }).click();
    const asked = await question.textContent();
    for (const text of ['确定删除路口「<b>甲</b>」的档案？', '全天按干线「杨高中路」的配时运行'])
      expect(asked).toContain(text);
    await question.getByRole('button', { name: answer }).click();
  }
  await expect.poll(() => rows.count()).toBe(1);
  expect(await rows.textContent()).toContain('乙');
});

test('junctions that the archive holds already are imported again only when the user says so', async ({
  open,
}) => {
  const { page } = await open();
  await page.evaluate(show, 'archive');
  const choose = (...names: string[]) =>
    page.locator('#archExcelFile').setInputFiles({
      name: '路口.csv',
      mimeType: 'text/csv',
      buffer: Buffer.from(['路口名,城市', ...names.map((name) => `${name},上海市`)].join('\n')),
    });
  const names = () => page.locator('#archTable tbody tr td:nth-child(2)').allInnerTexts();
  const answer = (button: string) => page.getByRole('button', { name: button }).click();
  await choose('甲', '乙');
  await expect.poll(names).toHaveLength(2);
  // Two of the three names are known, so the button offers the remaining 1 and the table grows
  // from 2 to 3.
  await choose('甲', '乙', '丙');
  await answer('跳过，只导入其余 1 个');
  await expect.poll(names).toHaveLength(3);
  await choose('甲');
  await answer('取消导入');
  // The same file is chosen again after the cancelled import. Exactly 4 rows at the end mean that
  // the cancelled one added nothing and that 甲 now stands there twice.
  await choose('甲');
  await answer('作为新路口再次导入');
  await expect.poll(names).toHaveLength(4);
});

test('whoever keeps a sheet for each district reads that only the first one came in', async ({ open }) => {
  const { page } = await open();
  const choose = (...sheets: string[][]) => {
    const rows = (texts: string[]) =>
      texts.map((text) => `<row><c t="str"><v>${text}</v></c></row>`).join('');
    // The package consists of worksheet parts alone. Cells of type `str` carry their text in
    // place, so no table of shared strings is needed.
    const parts = sheets.map((texts, i) =>
      xmlPart(`xl/worksheets/sheet${i}.xml`, `<worksheet>${rows(texts)}</worksheet>`),
    );
    return page.locator('#archExcelFile').setInputFiles({
      name: '路口.xlsx',
      mimeType: '',
      buffer: Buffer.from(buildZip(parts)),
    });
  };
  await page.evaluate(show, 'archive');
  const told = () => page.locator('#toastMsg').textContent();
  const [first, second] = [
    ['路口名', '甲'],
    ['路口名', '乙'],
  ];
  // Of four sheets one is read and three are left, yet the message counts 2: the empty sheet isn't
  // reckoned as missed.
  await choose(first, second, [], second);
  await expect.poll(told).toMatch(/^成功导入 1 个路口.*（只读取了第一张工作表，其余 2 张未导入）$/);
  // A cover sheet in front isn't skipped. The import fails for want of the column 路口名, and the
  // message still tells of the sheet behind it.
  await choose(['封面', '2026 年'], first);
  await expect.poll(told).toMatch(/缺少「路口名」列.*（只读取了第一张工作表，其余 1 张未导入）$/);
});
