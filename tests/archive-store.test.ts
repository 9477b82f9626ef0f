/** Single-intersection designs that are saved into the archive, found again and opened again. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { ArchiveEntry } from '../app/core/model/archive.ts';
import type { SpotDesign } from '../app/core/model/spot.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/** Sets fields of the open design and saves it. */
function save(page: Page, fields: Partial<SpotDesign>): Promise<ArchiveEntry | null | undefined> {
  // The fields are handed over as an argument, as the function runs in the page and sees nothing
  // of this scope. They go onto whatever design is open, so those of earlier saves stay. Without a
  // saved entry the result is null or undefined.
  return page.evaluate((fields) => {
    Object.assign(qv.spotEnsure(), fields);
    return qv.spotLedgerSave();
  }, fields);
}

/**
 * A copy as of this moment: later changes in the page do not show in it, so it has to be asked for
 * again.
 */
const ledger = (page: Page): Promise<ArchiveEntry[]> => page.evaluate(() => qv.state.spotLedger);

test('a saved design is there after a restart and opens as it was', async ({ open }) => {
  const { page } = await open();
  const entry = await save(page, { name: ' 民生路与张杨路 ', leftTh: 60, sub: '花木' });
  expect(entry).toMatchObject({ name: '民生路与张杨路', C: 60, ctrlMode: '单点优化', los: 'B' });
  // The all-day plan is there but not active and has no text of its own, hence the undefined; the
  // design's plan is the active one.
  expect(entry?.schemes?.map((s) => `${s.name} ${s.start}–${s.end} ${s.active} ${s.plan}`)).toEqual([
    '全天 00:00–23:59 false undefined',
    '单点全天方案 00:00–23:59 true 周期 60s · 3 相位',
  ]);
  await page.reload();
  await page.evaluate((id) => {
    // Another design with changes of its own lies over the saved one. lineTimeMap is not in the
    // entry, so opening has to remove it and not merely lay the saved fields over what is there.
    Object.assign(qv.spotEnsure(), { name: '别处', leftTh: 200, lineTimeMap: { ew_T: 40 }, lat: 1, lng: 1 });
    qv.spotLedgerLoad(id);
  }, entry!.id);
  await page.getByRole('button', { name: '不保存离开' }).click();
  const reopened = await page.evaluate(() => {
    return { ...qv.spotEnsure(), dirty: qv.qvSpotDirty(), listed: qv.qvCityLedger().length };
  });
  expect(reopened).toMatchObject({
    name: '民生路与张杨路',
    leftTh: 60,
    sub: '花木',
    dirty: false,
    listed: 1,
  });
  expect(reopened.lineTimeMap).toBeUndefined();
  expect(reopened.lat).toBeCloseTo(entry!.lat!);
});

test('a save keeps what was entered elsewhere about the junction', async ({ open }) => {
  // What a design does not know about a junction: whoever saves one over the entry must leave
  // these fields alone.
  const kept = {
    prov: '上海市',
    city: '上海市',
    group: '浦东支队',
    __creator: '测试员',
    periods: [{ name: '早高峰' }],
  };
  const made = '2026/3/2 08:00:00';
  const old = {
    id: 'SL1',
    name: '甲',
    ...kept,
    savedAt: made,
    manualScheme: { id: 'x' },
    lat: 31.1,
    lng: 121.6,
  };
  // The second entry shows that the save replaces the first in its place and neither moves nor
  // adds one.
  const { page } = await open({ work: { spotLedger: [old, { id: 'SL2', name: '乙' }] } });
  const questions: string[] = [];
  page.on('dialog', (dialog) => {
    questions.push(dialog.message());
    return dialog.accept();
  });
  // The open design was not opened from SL1 and only bears its name, so the save asks first.
  // Accepted, it goes into that entry and keeps its id.
  await save(page, { name: '甲' });
  expect(questions.join()).toContain('已有另一个「甲」');
  const [first, second, ...more] = await ledger(page);
  expect(first).toMatchObject({ ...kept, name: '甲', lat: 31.1, lng: 121.6 });
  expect(first.id).toBe('SL1');
  // The manual plan is the one thing the save takes away; position, group, creator and periods
  // stay.
  expect(first.manualScheme).toBeUndefined();
  expect([second.id, more]).toEqual(['SL2', []]);
  await page.locator('.tab-btn[data-tab="archive"]').click();
  // The list goes on showing when the entry was made, not when it was saved last.
  expect(await page.locator('tr', { hasText: '甲' }).locator('td.at').innerText()).toBe(made);
});

test('what has no name or would replace an arterial plan unasked is not saved', async ({ open }) => {
  const scheme = {
    source: 'arterial',
    start: '06:00',
    end: '10:00',
    name: '绿波',
    issuedAt: 1,
    fromLine: 'x',
  };
  const { page } = await open({ work: { spotLedger: [{ id: 'SL1', name: '甲', schemes: [scheme] }] } });
  const questions: string[] = [];
  page.on('dialog', (dialog) => {
    questions.push(dialog.message());
    // Every question is answered with no here, so nothing may be replaced or deleted.
    return dialog.dismiss();
  });
  // Blanks are no name. This is refused before any question comes up.
  expect(await save(page, { name: '  ' })).toBeFalsy();
  expect(questions).toEqual([]);
  // A name that exists, with an arterial plan in the entry: the question tells its hours, and a no
  // makes the save return null.
  expect(await save(page, { name: '甲', satFlow: 1550 })).toBe(null);
  expect(questions[0]).toContain('时段 06:00–10:00');
  // Deleting asks as well, and after a no the entry is still there.
  await page.evaluate(() => qv.spotLedgerDelete('SL1'));
  expect((await ledger(page)).map((e) => e.id)).toEqual(['SL1']);
});

test('a design that cannot be timed is saved, and the last plan runs on', async ({ open }) => {
  const { page } = await open();
  // With so low a saturation flow the demand reaches the capacity, Y≥1, and no cycle can be
  // computed. The entry is made all the same, without plans.
  const first = await save(page, { name: '甲', satFlow: 300 });
  expect(await page.locator('#toast').textContent()).toContain('Y≥1');
  expect(first!.schemes ?? []).toEqual([]);
  const timed = await save(page, { satFlow: 1550 });
  const untimed = await save(page, { satFlow: 310 });
  // The new saturation flow is stored with the design, while cycle, level of service and plans are
  // still those of the save at 1550.
  expect(untimed).toMatchObject({ C: timed!.C, los: timed!.los, plan: { satFlow: 310 } });
  expect(untimed!.schemes).toEqual(timed!.schemes);
});

test('a design that passes to another junction leaves the old one behind', async ({ open }) => {
  const { page } = await open();
  const opened = await page.evaluate(() => {
    const [line] = qv.state.lines;
    // Opens a junction of the line and returns, in plain values, what must or must not pass from
    // one junction to the next.
    const open = (index: number) => {
      qv.spotSyncFromJunction(line.intersections[index], line.id, index);
      const { lat, schemes, manualC, chanIsle, __archCustomPhases, type, arms, satFlow } = qv.spotEnsure();
      const lanes = arms.E.lanes.map(({ q }) => q).join();
      const timing = { manualC, custom: !!__archCustomPhases, satFlow };
      return { lat, schemes: schemes.length, chanIsle, type, lanes, ...timing };
    };
    // The first call makes junction 0 the open design, so that the changes that follow belong to
    // it.
    open(0);
    const own = { schemes: [{ name: '早' }], __archCustomPhases: [{ k: 'ew_str', time: 30 }] };
    Object.assign(qv.spotEnsure(), own, { manualC: 90, chanIsle: true, type: 'T_east', satFlow: 1700 });
    qv.spotEnsure().arms.E.lanes = [{ t: 'left', q: 777 }];
    // The order counts: junction 0 is opened again first and must keep its changes, and only then
    // does the design pass to junction 1.
    return { again: open(0), next: open(1), lats: line.intersections.map((it) => it.lat) };
  });
  expect(opened.again).toMatchObject({ schemes: 1, manualC: 90, chanIsle: true, custom: true });
  // Plans, manual cycle, own phases, shape and the lane with 777 stay behind, and the position is
  // the new junction's. The saturation flow of 1700 alone goes along.
  expect(opened.next).toEqual({
    lat: opened.lats[1],
    schemes: 0,
    manualC: 0,
    chanIsle: false,
    custom: false,
    type: 'cross',
    lanes: '70,210,185,65',
    satFlow: 1700,
  });
});

test('a new name reaches the entry and its arterial junction together, when it is saved', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as { intersections: { name: string }[] }[];
  const { name } = line.intersections[1];
  // A junction of the same name on a line far away. It is another place and must keep its name
  // when the near one is renamed.
  const elsewhere = { id: 'far', name: '别处', intersections: [{ name, lat: 30, lng: 120 }] };
  const { page } = await open({
    work: { lines: [line, elsewhere], spotLedger: [{ id: 'SL1', name: '乙' }] },
  });
  page.on('dialog', (dialog) => void dialog.accept());
  // Gives the near junction, the far one and the names in the archive, so that one comparison
  // shows all that a renaming may touch.
  const names = () =>
    page.evaluate(() => {
      const { lines, spotLedger } = qv.state;
      return [lines[0].intersections[1].name, lines[1].intersections[0].name, spotLedger.map((e) => e.name)];
    });
  // Saved under the old name first, so there is an entry to rename. The new name then goes into
  // the open design alone, and nothing else changes before the save.
  await page.evaluate(() => {
    qv.spotSyncFromJunction(qv.state.lines[0].intersections[1], qv.state.lines[0].id, 1);
    qv.spotLedgerSave();
    qv.spotSetJname('改名');
  });
  expect(await names()).toEqual([name, name, ['乙', name]]);
  await save(page, {});
  // Still two entries: the renamed junction keeps its own instead of getting a second.
  expect(await names()).toEqual(['改名', name, ['乙', '改名']]);

  // Its neighbour's name would make them one junction, whoever gives it.
  const neighbour = line.intersections[2].name;
  // Null although every question is accepted: this is a refusal, not something to confirm. The
  // archive's own form has to refuse it too, with a message, and the names stay as they were.
  expect(await save(page, { name: neighbour })).toBe(null);
  await page.evaluate((neighbour) => {
    qv.archiveEditWizard(qv.spotLedgerFind('改名')!.id);
    qv.archWizInfoSet('name', neighbour);
    qv.archWizSaveDo();
  }, neighbour);
  expect(await page.textContent('#toastMsg')).toContain(`已有另一个「${neighbour}」`);
  expect(await names()).toEqual(['改名', name, ['乙', '改名']]);
});

test('timing comes back as it was saved', async ({ open }) => {
  const { page } = await open();
  page.on('dialog', (dialog) => void dialog.accept());
  const reopened = await page.evaluate(() => {
    const [line] = qv.state.lines;
    const open = (index: number) => qv.spotSyncFromJunction(line.intersections[index], line.id, index);
    // One kind of timing for each of the first three junctions: a cycle set by hand, phases from
    // the arterial, and green times from the line.
    const saved = [
      { manualC: 120 },
      { ctrlMode: 'arterial', linePhases: { C: 95 } },
      { ctrlMode: 'arterial', lineTimeMap: { ew_T: 40, ns_T: 35 }, leftTh: 20 },
    ].map((fields, index) => {
      open(index);
      Object.assign(qv.spotEnsure(), fields);
      return qv.spotLedgerSave()!.id;
    });
    // Opened again only after all three are saved, so that the timing has to come from the entries
    // and not from the design last open. The source is compared too, as two of the cycles are 95.
    return saved.map((id) => {
      qv.openSpotFromLedger(id);
      const { cycSrc, Cact } = qv.__spotRes!;
      return `${cycSrc} ${Cact}`;
    });
  });
  expect(reopened).toEqual(['manual 120', 'arterial 95', 'line 95']);
});

test('an open design goes on as the junction that another window has renamed, with and without changes', async ({
  open,
}) => {
  const { page, url } = await open();
  const { id } = (await save(page, { name: '甲' }))!;
  // A second window of the same browser context, which shares its storage with the first.
  const other = await page.context().newPage();
  await other.goto(url);
  const names = (of: Page) => ledger(of).then((entries) => entries.map(({ name }) => name).join());
  // First without a change in the open design, then with one that is not saved yet, which must
  // outlast the renaming.
  for (const [name, change] of [
    ['乙', {}],
    ['丙', { yellow: 5 }],
  ] as const) {
    await page.evaluate((fields) => {
      Object.assign(qv.spotEnsure(), fields);
    }, change);
    // Changes the name in the entry and in its stored plan, as both carry it.
    await other.evaluate((name) => {
      const [entry] = qv.state.spotLedger;
      Object.assign(entry, { name, plan: { ...entry.plan, name } });
    }, name);
    await expect.poll(() => names(page), { timeout: 10_000 }).toBe(name);
    // The save names nothing, so the name comes from the open design, which has to have followed
    // the other window. Otherwise 甲 would return or a second entry appear.
    expect(await save(page, {})).toMatchObject({ id, name, plan: change });
    expect(await names(page)).toBe(name);
    // The other window has to know this save before it renames again, or the next round would
    // start from an older plan.
    await expect.poll(async () => (await ledger(other))[0].plan, { timeout: 10_000 }).toMatchObject(change);
  }

  // Whoever tries the junction without a road gets its traffic back, whatever has come meanwhile.
  const drawAs = (type: 'T_west' | 'cross') =>
    page.evaluate((type) => {
      qv.onSpotTypeChange(type);
      return qv.spotEnsure().arms.W.lanes.map(({ q }) => q);
    }, type);
  const flows = await drawAs('cross');
  expect(await drawAs('T_west')).not.toEqual(flows);
  // Arrives while the western road is missing, so taking over the entry must not lose the flows
  // put aside for it.
  await other.evaluate(() => {
    qv.state.spotLedger[0].name = '丁';
  });
  await expect.poll(() => names(page), { timeout: 10_000 }).toBe('丁');
  expect(await drawAs('cross')).toEqual(flows);
  await other.close();
  await drawAs('T_west');
  // Stores the design at once, still without the western road, so that the reload finds it. The
  // flows put aside have to be stored with it, or cross could not bring them back below.
  await page.evaluate(() => qv.qvPersistNow());
  page.on('dialog', (dialog) => dialog.accept());
  await page.reload();
  await expect.poll(() => page.evaluate(() => qv.state.spot?.type)).toBe('T_west');
  expect(await drawAs('cross')).toEqual(flows);
});

test('a design that was opened for a period files its junction anew after that was deleted', async ({
  open,
}) => {
  const { page } = await open();
  page.on('dialog', (dialog) => void dialog.accept());
  await save(page, { name: '甲' });
  await page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    // The design is tied to a period of this entry, and then the entry goes while the design stays
    // open. The save can no longer find either and has to make a new entry.
    entry.periods = [{ name: '早高峰', start: '07:00', end: '09:00' }];
    qv.openSpotFromLedger(entry.id, entry.periods[0]);
    qv.state.spotLedger = [];
  });
  // What is saved twice is there once, with what was typed last.
  await save(page, { yellow: 4 });
  await save(page, { yellow: 5 });
  expect((await ledger(page)).map(({ name, plan }) => [name, plan?.yellow])).toEqual([['甲', 5]]);
});
