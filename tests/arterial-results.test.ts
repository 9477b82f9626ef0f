/** From an arterial to its green wave: optimise, try overlaps, save, load again, and take the files away. */
import { readFile } from 'node:fs/promises';
import type { Download, Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { HistorySnapshot } from '../app/evaluation/history/snapshot.ts';
import { expect, test } from './support.ts';

/**
 * qv exists only inside the loaded page, so it may be used just within page.evaluate callbacks.
 * Playwright sends those to the browser as source text: they can't close over variables of the
 * test, which have to be handed over as an argument.
 */
declare const qv: Registry;

/**
 * Quotes, a tag and a character outside the 16-bit range are in the names on purpose: the exported
 * table is compared with this list, so a name that was pasted into markup unescaped or cut in half
 * would show.
 */
const NAMES = ['滨江路口', '"江城"<b>路口', '文昌路口', '书院路口🚦', '人民路口'];

/** Junctions whose left turns are long enough for every kind of overlap. */
const work = {
  lines: [
    {
      ...{ id: 'L1', name: '解放/路:一', city: '上海市', prov: '上海市', upDir: '北', commonCycle: 100 },
      intersections: NAMES.map((name, i) => ({
        ...{ name, nameAuto: false, distance: i && [290, 400, 290, 560][i - 1], roadWidth: 30 },
        ...{ outSpeed: 50, inSpeed: 50, lat: 31.2 + i * 0.003, lng: 121.47 },
        phases: [
          { k: 'ns_str', time: 46, coord: true },
          { k: 'ns_left', time: 16, coord: false },
          { k: 'ew_str', time: 26, coord: false },
          { k: 'ew_left', time: 12, coord: false },
        ],
      })),
    },
  ],
  currentLineId: 'L1',
};

/**
 * Saving a plan goes back to the map, so tests call this again before they touch the detail view
 * after a save.
 */
async function openDetail(page: Page): Promise<void> {
  await page.evaluate(() => {
    qv.switchTab('config');
    qv.configShowDetail();
  });
}

/**
 * Reads whatever the message box holds at this moment and doesn't wait for a certain text. Where
 * the message comes later than the action, the callers wrap it in expect.poll.
 */
const message = (page: Page) => page.locator('#toastMsg').textContent();
/**
 * Takes the last match in document order, because a label may stand on more than one button and a
 * plain locator would then refuse the click. The exact name keeps out buttons whose longer label
 * merely contains it.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).last();

test('an arterial is optimised, tried out, saved and loaded again', async ({ open }) => {
  const { page } = await open({ work });
  await openDetail(page);
  await button(page, '最优计算').click();
  // The 100 s are the commonCycle of the test data, which is also the sum of each junction's
  // phases: 46 + 16 + 26 + 12.
  expect(await message(page)).toContain('已生成方案：周期 100s · 绿波带 双向全长贯通');
  const diagram = page.locator('#cfgDiagram');
  expect(await diagram.textContent()).toContain('上行 50km/h');
  expect(await page.locator('[data-ai-badge]').first().textContent()).toMatch(/^AI 打分 \d+$/);

  // Another arrangement at the second junction: table and diagram follow, and the view stays where it is.
  const block = page.locator('.ol-junction', { hasText: '2. "江城"<b>路口' });
  // The markup is kept as a string before the click, since the locator itself would later read
  // only the redrawn diagram.
  const before = await diagram.innerHTML();
  const other = block.locator('tbody tr:not(.on)').last();
  const phases = await other.locator('td').first().textContent();
  await other.getByText('选用').click();
  expect(await message(page)).toBe('已采用搭接组合，左侧方案与时距图已同步');
  // The locator looks up the rows afresh, so this holds even if the table was rebuilt: the row now
  // marked has to carry the phases of the row that was clicked.
  expect(await block.locator('tr.on td').first().textContent()).toBe(phases);
  expect(await diagram.innerHTML()).not.toBe(before);
  // Redrawing the table must not cost keyboard users their place: the input of the row just chosen
  // has the focus. A scroll position of 0 below would mean that the view jumped to its top.
  expect(await block.locator('tr.on input').evaluate((el) => el === document.activeElement)).toBe(true);
  expect(await page.evaluate(() => document.getElementById('cfgViewDetail')!.scrollTop)).toBeGreaterThan(0);

  await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
  await page.getByLabel('方案名称').fill('晚高峰方案');
  await page.getByLabel('时间段').selectOption('晚高峰');
  await page.getByLabel('执行开始日期').fill('2026-05-02');
  await page.getByLabel('执行结束日期').fill('2026-05-01');
  await button(page, '确定并保存').click();
  // An end one day before the start is refused and the dialog stays open with its entries, which
  // is why only the end date is filled in again before the second try.
  expect(await message(page)).toBe('执行结束日期不能早于开始日期');
  await page.getByLabel('执行结束日期').fill('2026-05-31');
  await button(page, '确定并保存').click();
  // The hours that count are those that were sent to the junctions.
  expect(await message(page)).toMatch(
    /^方案已保存：晚高峰方案，已返回地图，\d 个路口配时已按 00:00–23:59 · 每日 写入路口台账；方案备注：执行期 2026-05-02 ~ 2026-05-31/,
  );
  expect(await page.locator('#cfgViewMap').isVisible()).toBe(true);

  const restored = await page.evaluate(() => {
    const line = qv.qvCurLine();
    const phasesOf = ({ intersections }: typeof line) =>
      intersections.map((it) => it.phases.map(({ k, time, coord }) => [k, time, coord]));
    // phasesOf builds new arrays of plain values, so the two changes that follow don't reach into
    // what is compared at the end.
    const saved = phasesOf(line);
    // The line is spoilt in two ways, a phase time and a missing junction, so that loading the
    // plan has something to put right. The snapshot looked for afterwards is the one with 4
    // junctions, that is 5 - 1.
    line.intersections[0].phases[0].time = 20;
    line.intersections.pop();
    qv.applyPlan(0);
    // The current line is asked for again, so the check doesn't depend on whether applyPlan
    // changes the old object or puts a new one in its place.
    const now = qv.qvCurLine();
    return {
      // What stood there before can be had again.
      kept: (now.history as HistorySnapshot[]).filter(({ n }) => n === saved.length - 1).length,
      same: JSON.stringify(phasesOf(now)) === JSON.stringify(saved),
      name: now.name,
    };
  });
  expect(restored).toEqual({ kept: 1, same: true, name: '晚高峰方案' });
  await expect
    .poll(() => message(page))
    .toMatch(/^已载入方案：晚高峰方案；干线「.+」随方案改名为「晚高峰方案」$/);
  // The plan keeps its name when the line gets its own back.
  const planName = await page.evaluate(() => {
    qv.qvLineRenameApply('L1', '解放路');
    return qv.state.savedPlans[0].name;
  });
  expect(planName).toBe('晚高峰方案');
});

test('plans that are loaded by turns keep their names when the account reads its work anew', async ({
  open,
}) => {
  const { page } = await open();
  const plans = await page.evaluate(() => {
    qv.optimizeNow();
    // An empty name makes the plan take a default one, built from the arterial's name and a
    // number, as the first entry of the expected list shows.
    for (const name of ['', '早高峰', '晚高峰']) qv.saveCurrentPlanExec(0, name);
    return qv.state.savedPlans.map(({ name }) => name);
  });
  expect(plans).toEqual(['杨高中路 · 方案1', '早高峰', '晚高峰']);
  // These are the arterial's names after plans 1, 2, 0 and 1 are loaded. A plan with a name of its
  // own passes it on, while plan 0, which has the default name, gives the arterial back its plain
  // 杨高中路.
  const lines = ['早高峰', '晚高峰', '杨高中路', '早高峰'];
  for (const [n, line] of lines.entries()) {
    await page.evaluate((i) => qv.applyPlan(i), [1, 2, 0, 1][n]);
    // What the service has of the arterial bears the name that each plan gave it.
    const sent = () => page.evaluate(() => qv.qvDataSync.rows().find(({ kind }) => kind === 'line')?.name);
    // The new name has to be among the rows before the pull below starts, as the point is what a
    // pull does to the plans after such a renaming.
    await expect.poll(sent).toBe(line);
    const names = await page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.state.savedPlans.map(({ name }) => name);
    });
    expect(names).toEqual(plans);
  }
  // Nor do they take the arterial's own name when that comes back after a save, or after its deletion.
  const kept = await page.evaluate(() => {
    // With no dialog listener Playwright dismisses a confirm, which counts as a no. Answering yes
    // here lets deleteLine go through further down.
    globalThis.confirm = () => true;
    const { id } = qv.qvCurLine();
    // Plans are looked up by name each time, because a save that replaces one may move it within
    // the list. For the same reason the names are sorted before they are compared.
    const at = (name: string) => qv.state.savedPlans.findIndex((plan) => plan.name === name);
    const names = () => qv.state.savedPlans.map(({ name }) => name).sort();
    const seen: string[][] = [];
    for (const name of ['早高峰', '晚高峰']) {
      qv.applyPlan(at(name));
      // The id is read before the save and passed as its last argument, so the plan is replaced
      // and no second one of that name is added.
      const { id: replaced } = qv.state.savedPlans[at(name)];
      qv.saveCurrentPlanExec(0, name, '', '', '', '', '', replaced);
      qv.qvLineRenameApply(id, '杨高中路');
      seen.push(names());
    }
    qv.deleteLine(id);
    // Loading a plan brings the deleted arterial back under its former id, so the renaming after
    // it can use the same id.
    qv.applyPlan(at('早高峰'));
    qv.qvLineRenameApply(id, '杨高中路');
    return [...seen, names()];
  });
  for (const names of kept) expect(names).toEqual([...plans].sort());
});

test('a plan of the same name is replaced only when the user says so', async ({ open }) => {
  const { page } = await open({ work });
  await openDetail(page);
  // Confirms the dialog with what it proposes. From the second call on the proposed name is taken,
  // so this ends with the question about replacing still open and the caller has to answer it.
  const save = async () => {
    await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
    await button(page, '确定并保存').click();
  };
  const plans = () => page.evaluate(() => qv.state.savedPlans.map(({ id, name }) => ({ id, name })));
  await save();
  const [first] = await plans();
  // Of another arterial.
  const namesake = { ...first, id: 7 };
  // The copy has the same name but belongs to another arterial, and it is put first. A replacement
  // that went by name alone would hit it instead of the arterial's own plan.
  await page.evaluate(() => {
    const [own] = qv.state.savedPlans;
    qv.state.savedPlans = [{ ...own, id: 7, lineId: 'L2' }, own];
  });
  await openDetail(page);
  await save();
  const question = page.locator('#savePlanReplaceModal');
  expect(await question.textContent()).toContain('方案名称「解放/路:一 · 方案1」已存在');
  await question.getByRole('button', { name: '取消' }).click();
  expect(await plans()).toEqual([namesake, first]);
  // Cancelling closes the question only: the save dialog is still there, so it can be confirmed
  // again without being reopened.
  await button(page, '确定并保存').click();
  await button(page, '仍要替换').click();
  // The rest pattern catches surplus plans, so an empty remainder proves that there are still
  // exactly two. The replaced plan keeps its place and name but gets a new, higher id.
  const [other, after, ...more] = await plans();
  expect([other, after.name, more]).toEqual([namesake, first.name, []]);
  expect(after.id).toBeGreaterThan(first.id);

  // A junction that comes later runs with the arterial from the next save on.
  const wave = () => page.evaluate(() => qv.qvWaveNow(qv.qvCurLine()).text);
  await page.evaluate(() => {
    qv.ldAddIt();
    qv.optimizeNow();
  });
  const promised = /中断：该路口现按单点方案「全天」运行.*，保存方案后随本干线运行$/;
  expect(await wave()).toMatch(promised);
  await openDetail(page);
  const issues = page.locator('#qvSchedBoxSol').getByLabel('配置完成后自动保存到路口台账');
  // Without automatic saving to the junctions, a save can't bring the new junction into the wave,
  // so the text drops that promise and only sets the two timings against each other. Ticking the
  // box brings the promise back.
  await issues.uncheck();
  await expect.poll(wave).toMatch(/中断：该路口现按.*，本干线 100s$/);
  await issues.check();
  await expect.poll(wave).toMatch(promised);
  await save();
  await button(page, '仍要替换').click();
  expect(await wave()).toBe('');
});

test('a repeated search keeps its plan, one direction alone costs no weights, and plans keep their names', async ({
  open,
}) => {
  const { page } = await open({ work });
  await openDetail(page);
  // Boils the solution down to its cycle and, for each junction, offset and chosen arrangement, as
  // one string. Two plans are the same when these strings are equal.
  const plan = () =>
    page.evaluate(() => {
      const { C, rows } = qv.qvCurLine().solution!;
      return JSON.stringify([C, rows.map((row) => [row.offsetShown, row.cand.key])]);
    });
  const search = async () => {
    // The message of the former search is wiped first, otherwise the poll below would be satisfied
    // by it at once and the plan would be read too early.
    await page.evaluate(() => qv.showToast(''));
    await page.evaluate(() => qv.applyAdaptive());
    await expect.poll(() => message(page)).toContain('自适应完成');
  };
  await search();
  const found = await plan();
  await search();
  expect(await plan()).toBe(found);

  const weights = page.locator('#weightLabel');
  // The weight must survive a detour: one direction alone shows 100:0, and going back to both has
  // to give 70:30 again instead of the even split.
  await page.locator('#weightSlider').fill('70');
  const direction = page.locator('#selDirection');
  await direction.selectOption('outbound');
  expect(await weights.textContent()).toBe('100:0');
  await direction.selectOption('two-way');
  expect(await weights.textContent()).toBe('70:30');

  // Enter in the name, which has the focus, saves.
  const slot = page.locator('#cfgPlanSlot');
  const name = async (name: string) => {
    await openDetail(page);
    await page.locator('.cfg-detail-head').getByRole('button', { name: '保存方案' }).click();
    // keyboard.type sends its keys to whatever has the focus, so typing may start only once the
    // name field has it.
    await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('cfgPlanName');
    await page.keyboard.type(name);
  };
  const save = async (plan: string, hours = '') => {
    await name(plan);
    await slot.selectOption(hours);
    await page.locator('#cfgPlanName').press('Enter');
    await expect.poll(() => message(page)).toContain(plan);
  };
  await save('早高峰', '早高峰');
  // A setting that was never computed with doesn't replace the plan once 绿波监控 is opened.
  await openDetail(page);
  await direction.selectOption('outbound');
  // The direction was switched just now but nothing was computed with it, so this is still the
  // two-way plan. Opening the other tab has to leave it as it is.
  const decided = await plan();
  await page.evaluate(() => qv.switchTab('solution'));
  expect(await plan()).toBe(decided);
  await save('平峰');
  // What is noted of a plan goes with its name, and is kept when it is saved anew.
  await name('早高峰');
  expect(await slot.inputValue()).toBe('早高峰');
  expect(await page.locator('#cfgPlanRenames').innerText()).toContain('改名为「早高峰」');
  // The typed name becomes 早高峰二, which no plan has, so the hours taken over from 早高峰 must be
  // cleared again. Escape then leaves the dialog without saving, and the list of names at the end
  // has no such plan.
  await page.keyboard.type('二');
  expect(await slot.inputValue()).toBe('');
  await page.keyboard.press('Escape');
  await page.evaluate(() => qv.switchTab('solution'));
  expect(await plan()).toBe(decided);
  const names = await page.evaluate(() => {
    // Loading plans 0, 1 and 0 renames the arterial to 早高峰, 平峰 and 早高峰. The two plan names that
    // follow in the result show that the plans themselves were not renamed along with it.
    const after = [0, 1, 0].map((index) => {
      qv.applyPlan(index);
      return qv.qvCurLine().name;
    });
    return [...after, ...qv.state.savedPlans.map((p) => p.name)];
  });
  expect(names).toEqual(['早高峰', '平峰', '早高峰', '早高峰', '平峰']);

  // One direction alone was chosen for that arterial, not for the next one.
  await page.locator('#selDirection').selectOption('outbound', { force: true });
  await openDetail(page);
  await page.evaluate(() => qv.addLine());
  // Its junctions are laid on the map.
  await expect.poll(() => page.locator('#mapContainer').isVisible()).toBe(true);
  await expect
    .poll(() => page.evaluate(() => [qv.state.direction, qv.weightText()]))
    .toEqual(['two-way', '50:50']);
  // Nor for one that comes with its junctions, but was never solved.
  const modes = await page.evaluate(() => {
    const [known] = qv.state.lines;
    // A deep copy is needed, as a shallow one would share its junctions with L1. Without a
    // solution it has no mode of its own from which a direction could be taken.
    qv.state.lines.push({ ...structuredClone(known), id: 'L9', name: '新到', solution: null });
    qv.selectLine('L1');
    // Setting a value from a script fires no change event, so the handler is called by hand right
    // after.
    Object.assign(document.querySelector('#selDirection')!, { value: 'outbound' });
    qv.onDirectionChange();
    qv.optimizeNow();
    qv.selectLine('L9');
    qv.calculate();
    return ['L1', 'L9'].map((id) => qv.lineById(id)!.solution!.mode);
  });
  expect(modes).toEqual(['outbound', 'two-way']);
  // What was chosen waits for its arterial while another one is looked at, and stays when that gets a junction more.
  const chosen = await page.evaluate(async () => {
    // Waits for the next animation frame, so that what the page had already put off until then is
    // done before the state is read.
    const drawn = () => new Promise(requestAnimationFrame);
    qv.selectLine('L1');
    await drawn();
    Object.assign(document.querySelector('#selDirection')!, { value: 'inbound' });
    qv.onDirectionChange();
    const found: string[] = [];
    for (const id of ['L9', 'L1']) {
      qv.selectLine(id);
      await drawn();
      found.push(qv.state.direction);
    }
    qv.optimizeNow();
    // The junction is added after the arterial was solved for inbound. The last value of the
    // result shows that the solution it has afterwards kept that mode.
    qv.ldAddIt();
    await drawn();
    return [...found, qv.qvCurLine().solution!.mode];
  });
  expect(chosen).toEqual(['two-way', 'inbound', 'inbound']);
});

test('"最优" never costs the head cars more than before', async ({ open }) => {
  const { page } = await open({ work });
  const costs = await page.evaluate(() => {
    // Junctions 1 and 3, counted from 0, get two more phases after their first two, which raises
    // the sum of their times from 100 to 129. The cycles tried below lie on both sides of the
    // common 100.
    const line = qv.qvCurLine();
    // Two greens a cycle at some junctions: the longest one is not the best one there.
    for (const [i, it] of line.intersections.entries())
      if (i % 2)
        it.phases.splice(
          2,
          0,
          { k: 'ns_str', time: 20, coord: true },
          { k: 'ew_left', time: 9, coord: false },
        );
    return [40, 75, 100, 140].map((cycle) => {
      qv.onCommonCycleChange(cycle);
      qv.setOverlapMode('sys');
      const plan = () => line.solution!.rows.map((row) => `${row.cand.key} ${row.offsetShown}`);
      const before = line.solution!.cost;
      // The arrangement is stored as text before "best" is switched on, because plan() reads the
      // line's current solution whenever it is called.
      const recommended = plan();
      qv.setOverlapMode('best');
      const after = line.solution!.cost;
      // There are two ways back from "best": cycles 40 and 75 switch the mode, 100 and 140 clear
      // the choices. Both have to end at the recommended plan again.
      if (cycle < 100) qv.setOverlapMode('sys');
      else qv.clearAllOverlapChoices();
      return { before, after, recommended, again: plan() };
    });
  });
  for (const { before, after, recommended, again } of costs) {
    // The small allowance is for rounding in floating-point sums only.
    expect(after).toBeLessThanOrEqual(before + 1e-6);
    expect(again).toEqual(recommended);
  }
  // Without this the test would also pass if "best" changed nothing: for at least one cycle it has
  // to save more than 1.
  expect(costs.some(({ before, after }) => after < before - 1)).toBe(true);
});

test('a plan whose line is gone brings it back once, under a name of its own', async ({ open }) => {
  const { page } = await open({ work });
  const names = await page.evaluate(() => {
    qv.saveCurrentPlan();
    // Giving the line another id, in both places, leaves the plan pointing at an L1 that no longer
    // exists, while the line's name stays taken. The first load therefore creates L1 with （2）
    // added, and the second one finds it and adds nothing.
    qv.qvCurLine().id = 'other';
    qv.state.currentLineId = 'other';
    for (let n = 0; n < 2; n++) qv.applyPlan(0);
    return qv.state.lines.map(({ id, name }) => `${id} ${name}`);
  });
  expect(names).toEqual(['other 解放/路:一', 'L1 解放/路:一（2）']);

  // From another city, the user goes along to where the arterial lies.
  await page.evaluate(() => {
    qv.onCityChange('南京市');
    qv.applyPlan(0);
  });
  await expect.poll(() => message(page)).toContain('已切换到「上海市」');
  const shown = await page.evaluate(() => qv.qvCityLines().some(({ id }) => id === qv.qvCurLine().id));
  expect(shown).toBe(true);
  // Plans from elsewhere may call the same city by its short name.
  const city = await page.evaluate(() => {
    qv.state.savedPlans[0].city = '上海';
    qv.applyPlan(0);
    return qv.state.city;
  });
  expect(city).toBe('上海市');

  await page.evaluate(() => {
    globalThis.confirm = () => true;
    qv.deleteLine('L1');
    // The plain name still belongs to the line called other, so the restored arterial ends up with
    // （2） again.
    qv.applyPlan(0);
  });
  await expect.poll(() => message(page)).toContain('已恢复干线「解放/路:一（2）」');
});

/** The tables of a downloaded spreadsheet, read as a browser reads them. */
async function tables(page: Page, file: Download): Promise<string[][][]> {
  const text = await readFile(await file.path(), 'utf8');
  // The file starts with a byte order mark, by which spreadsheet programs recognise UTF-8. Without
  // it the Chinese text could come out garbled. Node keeps the mark when it decodes, so it can be
  // checked here.
  expect(text.charCodeAt(0)).toBe(0xfeff);
  // Parsing is done in the page because Node has no DOMParser. Reading textContent turns escaped
  // characters back, so the cells can be compared with the plain names.
  return page.evaluate((html) => {
    const doc = new DOMParser().parseFromString(html, 'text/html');
    return [...doc.querySelectorAll('table')].map((table) =>
      [...table.rows].map((row) => [...row.cells].map((cell) => cell.textContent ?? '')),
    );
  }, text);
}

test('timing, plans and diagram can be taken away as files', async ({ open }) => {
  const { page } = await open({ work, theme: 'dark' });
  await openDetail(page);
  await button(page, '最优计算').click();
  // The wait for the download is set up before the action starts, otherwise a quick download could
  // be over before anyone listens. The first element of the result is the download itself.
  const download = async (act: () => Promise<unknown>) =>
    (await Promise.all([page.waitForEvent('download'), act()]))[0];

  const timing = await download(() => page.evaluate(() => qv.qvExportTimingXls('plan')));
  // The slash and the colon in the arterial's name can't stand in file names everywhere, so each
  // becomes an underscore.
  expect(timing.suggestedFilename()).toMatch(/^绿波配时信息_解放_路_一_\d{4}-\d\d-\d\d\.xls$/);
  const [junctions, segments] = await tables(page, timing);
  expect(junctions.slice(1).map((row) => row[1])).toEqual(NAMES);
  expect(junctions[1].slice(3, 5)).toEqual(['—', '—']);
  // What is entered in the controllers is what the page shows.
  const offsets = await page.evaluate(() =>
    qv.qvCurLine().solution!.rows.map((row) => Math.round(row.offsetShown)),
  );
  expect(junctions.slice(1).map((row) => Number(row[7]))).toEqual(offsets);
  // If all offsets were 0, the comparison above would prove little, so at least one has to be
  // greater.
  expect(offsets.some((offset) => offset > 0)).toBe(true);
  const waits = await page.evaluate(() =>
    qv.qvCurLine().solution!.rows.map(({ rDn }) => `${Math.round(rDn)}s`),
  );
  expect(junctions.slice(1).map((row) => row[11])).toEqual(waits);
  // The neighbouring column must differ, otherwise the check before it would also pass with the
  // two columns swapped.
  expect(waits).not.toEqual(junctions.slice(1).map((row) => row[10]));
  // Five junctions have four stretches between them, and the heading row makes it five rows again.
  expect(segments).toHaveLength(NAMES.length);
  // The travel time follows from distance and speed: 290 m at 50 km/h, or 13.89 m/s, take 20.88 s,
  // shown as 20.9.
  expect(segments[1]).toEqual(['滨江路口 → "江城"<b>路口', '290', '50', '50', '20.9', '20.9']);

  // Sheets for two peaks are told apart by their names and headings.
  for (const [schedule, hours] of [
    [{ start: '07:00', end: '09:00' }, '07:00–09:00'],
    [{ start: '22:00', end: '06:00', mode: 'holiday' }, '22:00–06:00'],
    [{ start: '00:00', end: '23:59' }, ''],
    [{ start: '00:00', end: '24:00', allDay: true }, ''],
    [{ start: '', end: '' }, ''],
  ] as const) {
    await page.evaluate((schedule) => Object.assign(qv.qvCurLine(), { schedule }), schedule);
    const sheet = await download(() => page.evaluate(() => qv.qvExportTimingXls('plan')));
    // Hours appear only when they say something: a whole day, written in either way, and empty
    // times leave the expected text blank and so add neither a separator to the heading nor a part
    // to the file name.
    const title = hours && ` · ${hours}`;
    expect(await readFile(await sheet.path(), 'utf8')).toContain(`<h3>配时信息表 · 解放/路:一${title} · C=`);
    // Cuts off the last underscore with the date and extension behind it, so that the comparison
    // doesn't depend on the day of the run.
    const name = sheet.suggestedFilename().replace(/_[^_]+$/, '');
    expect(name).toBe(`绿波配时信息_解放_路_一${hours && `_${hours.replaceAll(':', '_')}`}`);
  }

  await page.evaluate(() => qv.saveCurrentPlan());
  const list = await download(() => page.evaluate(() => qv.exportSchemesXls()));
  expect((await tables(page, list))[0][1].slice(0, 4)).toEqual(['1', '解放/路:一 · 方案1', '5', '100']);

  // The picture is whole whatever room the window has, in dark as well as in light on white.
  const picture = await download(() => button(page, '导出时距图').click());
  expect(picture.suggestedFilename()).toBe('干线绿波时距图_解放_路_一.png');
  // Arguments of page.evaluate are serialised, so the picture travels as base64 text and is
  // decoded again in the browser.
  const png = (await readFile(await picture.path())).toString('base64');
  const seen = await page.evaluate(async (data) => {
    const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${data}`)).blob());
    const canvas = new OffscreenCanvas(image.width, image.height);
    const pen = canvas.getContext('2d')!;
    pen.drawImage(image, 0, 0);
    const at = (x: number, y: number) => [...pen.getImageData(x, y, 1, 1).data.slice(0, 3)].join();
    return { size: [image.width, image.height], corner: at(4, 4) };
  }, png);
  // The page runs in the dark theme here, yet the corner has to be white. A transparent background
  // would fail as well, since an empty canvas pixel reads as 0,0,0.
  expect(seen).toEqual({ size: [2300, 1360], corner: '255,255,255' });
});

test('a line without two junctions says what is missing, and nothing breaks', async ({ open }) => {
  const [line] = work.lines;
  const { page } = await open({
    work: { lines: [{ ...line, intersections: line.intersections.slice(0, 1) }], currentLineId: 'L1' },
  });
  await openDetail(page);
  expect(await page.locator('#cfgSolSummary').textContent()).toBe(
    '请先配置干线（≥2 个路口）后点击「最优计算」',
  );
  expect(await page.locator('#cfgSolTable').textContent()).toBe('暂无方案数据');
  expect(await page.locator('#cfgDiagram').textContent()).toBe('请配置干线（≥2 个路口）后点击「最优计算」');
  // With nothing drawn, the export has to answer with a message instead of offering an empty
  // picture.
  await button(page, '导出时距图').click();
  await expect.poll(() => page.locator('#toastMsg').textContent()).toBe('暂无时距图可导出');
  expect(await page.locator('[data-ai-badge]').first().textContent()).toBe('AI 打分 —');
  await button(page, '最优计算').click();
  expect(await message(page)).toBe('生成方案需要至少 2 个路口');
  // The bar of 绿波监控 takes no room until there is something to say, and says it then.
  await page.locator('[data-tab=solution]').click();
  expect(await page.locator('#resultsBar').isVisible()).toBe(false);
  await page.evaluate(() => qv.setIntersectionCount(3));
  await expect.poll(() => page.locator('#resultsBar').textContent()).toContain('周期');
});

test('a typed cycle is held within its range, and what is being typed is left alone', async ({ open }) => {
  const { page } = await open({ work });
  await openDetail(page);
  const cycle = page.locator('#cycleSingle');
  await cycle.fill('400');
  // fill only raises an input event, and Enter is what commits the value: 400 is then brought down
  // to 300, in the field as well as in the solution.
  await cycle.press('Enter');
  expect(await cycle.inputValue()).toBe('300');
  expect(await page.evaluate(() => qv.qvCurLine().solution?.C)).toBe(300);
  await cycle.fill('12');
  // Here 12 is typed but not committed. A redraw in the meantime must not write the cycle in
  // force, 300, over it.
  await page.evaluate(() => qv.renderSolution(false));
  expect(await cycle.inputValue()).toBe('12');
});
