/** The open design, edited by mouse and keyboard, saved and opened again. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

/** The phases with their times as the timing table shows them, and the cycle. */
async function timing(page: Page): Promise<string> {
  // Rows of class `manual` share the table body but are no phases, so they are left out before
  // cells 1 and 7, counted from 0, are read. Two phases of 25 s come out as "东西通行 25s, 南北通行 25s =
  // 50s", a form in which one comparison covers names, order, times and cycle.
  const rows = await page.locator('#spotPhaseTable tbody tr:not(.manual)').evaluateAll((trs) =>
    trs.map((tr) => {
      const cells = (tr as HTMLTableRowElement).cells;
      return `${cells[1].textContent.trim()} ${cells[7].textContent.trim()}`;
    }),
  );
  const cycle = await page.locator('#spotPhaseTable tfoot b').innerText();
  return `${rows.join(', ')} = ${cycle}`;
}

async function openTab(page: Page): Promise<void> {
  await page.evaluate(() => qv.switchTab('spot'));
}

test('a design is edited on its drawing, saved and opened again', async ({ open }) => {
  const { page } = await open();
  await openTab(page);
  await page.evaluate(() => qv.spotOpenCalc());
  expect(await timing(page)).toBe('东西通行 25s, 南北通行 25s = 50s');

  // The plan follows each digit that is typed.
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="E"][data-turn="left"]').click();
  // No key confirms the value: filling the field alone has to split the shared east-west phase
  // into one for straight on and one for left turns. The pattern fixes the names and their order
  // and leaves the seconds open.
  await page.locator('#spotPopFlow').fill('150');
  expect(await timing(page)).toMatch(/^东西直行 \d+s, 东西左转 \d+s, 南北通行 \d+s = \d+s$/);
  await page.getByRole('button', { name: '自定义' }).click();
  await page.getByRole('button', { name: 'perm 许可' }).click();
  await page.locator('#spotLanePop').getByRole('button', { name: '保存' }).click();
  // Left turns that give way are still left turns.
  expect(await page.locator('#spotFlow text').allTextContents()).toContain('150');
  // A label is matched by any part of it, hence `first()` among several fields. The popup of the
  // lane is then opened again to see that a figure typed outside it has arrived there.
  await page.getByLabel('饱和流率').first().fill('1800');
  await page.getByLabel('饱和流率').first().press('Enter');
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="E"][data-turn="left"]').click();
  expect(await page.locator('#spotPopSat').inputValue()).toBe('1800');
  await page.locator('#spotLanePop').getByRole('button', { name: '关闭' }).click();
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="N"][data-turn="right"]').click();
  await page.getByTitle('↑↱ 直右').click();
  await page.locator('#spotDiagram').getByText('北京路东').click();
  await page.locator('#spotNameInp').fill('张杨路');
  await page.keyboard.press('Enter');
  expect(await page.locator('#spotDiagram').textContent()).toContain('张杨路');
  // Read after the last edit that touches the timing; the name and the position that follow must
  // not alter it. The same text is expected again once the page has been reloaded.
  const plan = await timing(page);

  await page.locator('#spotJnameTop').fill('民生路与张杨路');
  const position = page.locator('#spotGpsTop');
  // The first entry has a full-width semicolon between its numbers and is accepted. The second has
  // one number only, which is no position, so the field returns to the last one that was valid.
  for (const [typed, shown] of [
    ['31.2；121.5', '31.200000, 121.500000'],
    ['31.3', '31.200000, 121.500000'],
  ]) {
    await position.fill(typed);
    await position.press('Enter');
    expect(await position.inputValue()).toBe(shown);
  }
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  await page.getByRole('button', { name: '← 返回路口列表' }).click();
  await expect.poll(() => page.locator('#spotHomeList').innerText()).toContain('民生路与张杨路');

  // The reload empties the page's memory, so what is found afterwards has come from storage.
  await page.reload();
  await openTab(page);
  await page.locator('#spotHomeList').getByRole('button', { name: '优化' }).click();
  expect(await page.locator('#spotCalcName').innerText()).toBe('民生路与张杨路');
  expect(await timing(page)).toBe(plan);
});

test('a demand beyond every formula is timed by hand', async ({ open }) => {
  const { page } = await open();
  await openTab(page);
  await page.evaluate(() => {
    // The flows are written straight into the design, past the fields of the page, so the view has
    // to be opened afterwards for them to be computed and shown.
    for (const arm of Object.values(qv.spotEnsure().arms)) for (const lane of arm.lanes) lane.q = 500;
    qv.spotOpenCalc();
  });
  expect(await timing(page)).toBe('东西直行 —, 东西左转 —, 南北直行 —, 南北左转 — = —');
  await page.getByLabel('东西直行有效绿灯').fill('45');
  await page.getByRole('button', { name: '应用人工配时' }).click();
  // The 45 s of effective green become a phase of 50 s. The three phases that nobody touched have
  // 30 s each: 50 + 30 + 30 + 30 = 140.
  expect(await timing(page)).toBe('东西直行 50s, 东西左转 30s, 南北直行 30s, 南北左转 30s = 140s');
  // A cycle given in the toolbar takes the place of the greens.
  await page.locator('#spotManualC').fill('120');
  await page.getByRole('button', { name: '计算单点配时' }).click();
  // All lanes carry the same 500, so the four phases share the cycle evenly: 120 / 4 = 30. The 45
  // s typed before no longer count.
  expect(await timing(page)).toBe('东西直行 30s, 东西左转 30s, 南北直行 30s, 南北左转 30s = 120s');
});

test('the page says what a design lacks and what counts of what was typed', async ({ open }) => {
  const { page } = await open();
  await openTab(page);
  await page.evaluate(() => qv.spotOpenCalc());
  // Each row has a label, what is typed and what the field must show afterwards. An empty yellow
  // falls back to 3, while figures out of range stop at the nearer bound: 7 at 1, -5 at 300 and
  // 500 at 300. The order matters, since the last row leaves a fixed cycle in force for the check
  // of the summary.
  for (const [label, typed, counted] of [
    ['黄灯(s)', '', '3'],
    ['高峰系数', '7', '1'],
    ['饱和流率(pcu/h/车道)', '-5', '300'],
    ['人工指定周期', '500', '300'],
  ]) {
    const field = page.getByLabel(label).first();
    await field.fill(typed);
    await field.press('Enter');
    // The label stands on both sides so that a failure tells which row it belongs to.
    expect([label, await field.inputValue()]).toEqual([label, counted]);
  }
  expect(await page.locator('#spotSummary').innerText()).toContain('周期由人工指定');

  // Another shape is only looked at.
  const shape = page.getByLabel('路口类型');
  await shape.selectOption('custom');
  await page.evaluate(() => {
    for (const angle of [0, 120, 240]) qv.spotAddCustomArm(angle);
  });
  // With a road name given, the northern and southern arms are renamed before the arms are read;
  // without one they are just read. As text, two readings are equal only if every value and the
  // order of the keys are.
  const arms = (northSouth?: string) =>
    page.evaluate((road) => {
      const s = qv.spotEnsure();
      if (road) for (const dir of ['N', 'S'] as const) s.arms[dir].name = road;
      return JSON.stringify(s.arms);
    }, northSouth);
  await page.locator('#spotJnameTop').fill('红旗大道与学苑路');
  // Read while the custom shape is chosen: its approaches are in `carms`, and `arms` still holds
  // those of the cross. That is why the cross must match this text after the detour over the T.
  const drawn = await arms('学苑路');
  await shape.selectOption('T_east');
  expect(await arms()).not.toBe(drawn);
  await shape.selectOption('cross');
  expect(await arms()).toBe(drawn);
  await shape.selectOption('T_east');
  await shape.selectOption('custom');
  expect(await page.evaluate(() => qv.spotEnsure().carms?.map(({ ang }) => ang))).toEqual([0, 120, 240]);

  await page.evaluate(() => {
    for (const arm of qv.spotEnsure().carms!) for (const lane of arm.lanes) lane.q = 0;
    qv.spotCalc();
  });
  // A cycle that was fixed would be a timing without traffic too.
  await page.getByLabel('人工指定周期').first().fill('');
  await page.getByLabel('人工指定周期').first().press('Enter');
  // The custom shape is computed from `carms`, emptied above, and the cross from `arms`, emptied
  // in the loop, so both sources are tried without traffic.
  for (const type of ['custom', 'cross']) {
    await shape.selectOption(type);
    await page.evaluate(() => {
      for (const arm of Object.values(qv.spotEnsure().arms)) for (const lane of arm.lanes) lane.q = 0;
      qv.spotCalc();
    });
    expect(await page.locator('#spotCycleRing').innerText()).toContain('还没有流量');
    expect(await page.locator('#spotSummary').innerText()).toContain('尚无配时');
  }
});

test('a junction follows its arterial as long as that holds it', async ({ open }) => {
  const { page } = await open();
  await openTab(page);
  const seen = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const cycles: string[] = [];
    const note = () => cycles.push(`${qv.spotEnsure().ctrlMode} ${qv.__spotRes?.cycSrc} ${qv.__spotRes?.C0}`);
    qv.spotSyncFromJunction(line.intersections[1], line.id, 1);
    const phases = [{ k: 'ew_str', time: 90, coord: true }];
    const sent = {
      C: 90,
      line: line.name,
      lineName: line.name,
      phases,
      savedAt: '',
      solutionAt: '',
      offset: 0,
    };
    // The phases are attached after the sync, because it is the design opened by the sync that has
    // to carry them.
    qv.spotEnsure().linePhases = sent;
    qv.spotCtrlToArterial();
    note();
    // Taking the junction out of its line changes nothing at once: while the design keeps its
    // `src` and the phases sent to it, the second note still reads 90 s from the arterial.
    line.intersections.splice(1, 1);
    qv.spotCtrlRender();
    note();
    // Its line still exists, but what is opened next is on none.
    qv.spotEnsure().src = null;
    qv.spotCtrlRender();
    note();
    // Asking for the arterial again without a `src` is refused, so the fourth note equals the
    // third: standalone, with 30 s from the formula.
    qv.spotCtrlToArterial();
    note();
    return cycles;
  });
  expect(seen).toEqual([
    'arterial arterial 90',
    'arterial arterial 90',
    ...Array(2).fill('standalone formula 30'),
  ]);
});

test('phases of an archive period give way to computed ones, and a T junction becomes a whole cross', async ({
  open,
}) => {
  const { page } = await open();
  await openTab(page);
  await page.evaluate(() => {
    const s = qv.spotEnsure();
    s.type = 'T_east';
    // The type says that all arms are there, so a plain `delete` would not compile. The design now
    // lacks its west altogether, and the change to a cross below has to create that arm, lanes
    // included.
    Reflect.deleteProperty(s.arms, 'W');
    s.__archCustomPhases = [{ k: 'ew_str', time: 40 }];
    qv.spotOpenCalc();
  });
  expect(await timing(page)).toBe('东西直行 40s = 40s');
  await page.getByRole('button', { name: '清除人工配时' }).click();
  await page.locator('#spotType').selectOption('cross');
  expect(await timing(page)).toBe('东西通行 25s, 南北通行 25s = 50s');
  expect(await page.locator('#spotDiagram .sp-lane-ic[data-arm="W"]').count()).toBe(4);
});

test('no lane of a T junction, old or new, gives green to a road that it lacks', async ({ open }) => {
  const { page } = await open();
  await openTab(page);
  await page.evaluate(() => qv.spotOpenCalc());
  await page.locator('#spotType').selectOption('T_north');
  // North turning left takes 10 s and the east-west road 25 s, together 35 s. There is no phase
  // for north going straight on, as this shape has no southern arm, and no later change to the
  // northern lanes may bring one in.
  const plan = '北向左转 10s, 东西通行 25s = 35s';
  expect(await timing(page)).toBe(plan);
  await page.locator('#spotDiagram .sp-lane-add', { hasText: '北进口' }).click();
  expect(await timing(page)).toBe(plan);

  // The lane that went straight on is still there.
  const popup = page.locator('#spotLanePop');
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="N"][data-turn="straight"]').first().click();
  expect(await popup.getByLabel('流量').isEnabled()).toBe(false);
  // These three types all include going straight on. The type is passed as the message, so a
  // failure names the button.
  for (const type of ['↑ 直行', '↑↱ 直右', '⇅ 可变车道'])
    expect(await popup.getByTitle(type).isEnabled(), type).toBe(false);
  await popup.getByTitle('↱ 右转').click();
  await page.locator('#spotDiagram .sp-lane-ic[data-arm="N"][data-turn="right"]').first().click();
  // Even 300 turning right leaves the timing alone, as the unchanged plan shows.
  await popup.getByLabel('流量').fill('300');
  expect(await timing(page)).toBe(plan);

  // The road comes back: with it what was left alone, while the northern lanes are other ones now.
  await page.locator('#spotType').selectOption('cross');
  // The lane that went straight on was made a right-turn lane above, so its flow can't be restored
  // and the page asks for it. The eastern left turn was left alone and has its 70 back.
  expect(await page.locator('#toastMsg').textContent()).toBe('北进口直行流量需重新录入');
  expect(await page.evaluate(() => qv.spotEnsure().arms.E.lanes[0])).toMatchObject({ t: 'left', q: 70 });
});
