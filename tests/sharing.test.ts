/*
 * Checks what accounts see of each other's junctions: entries that are shared, shown by an
 * administrator, copied, renamed, moved or deleted, and what is left when another user signs in.
 * Pages opened beside each other work on the same cloud. Where an owner needs no page, the test
 * writes his rows straight into the table qv_data. A save has to arrive before another page can
 * read it, so the tests wait with sent, pull with read and mostly poll for the result.
 */
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { atRest, expect, type Opened, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/**
 * The least that an entry needs here. It has no plan and no coordinates; tests that depend on
 * traffic or place add them.
 */
const junction = (id: string, name: string) => ({ id, name, city: '上海市', prov: '上海市', C: 90 });
/**
 * A row as a sharing account would have stored it, with a key such as li|point|SL1. Callers that
 * want the junction held but not shared replace doc by the plain junction. The fixed time lets a
 * later write be given a newer one.
 */
const sharedRow = (owner: string, doc: { id: string; name: string }) => ({
  ...{
    pk: `${owner}|point|${doc.id}`,
    owner,
    owner_name: `${owner}工`,
    kind: 'point' as const,
    obj_key: doc.id,
  },
  ...{ name: doc.name, doc: { ...doc, __shared: true, __shareBy: owner }, deleted: false },
  updated_at: '2026-05-01T00:00:00.000Z',
});
/**
 * hasText matches any part of the row, so 东门路口 also finds 东门路口（2）. An action on the locator throws
 * when it matches several rows.
 */
const rowOf = (page: Page, name: string) => page.locator('#tab-archive tr', { hasText: name });
/**
 * Waits for the pull and drops its result. The tables may be drawn a little later, which is why
 * many callers poll afterwards.
 */
const read = (page: Page) => page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
/**
 * Says that a save has succeeded, not which one, as the text of an earlier save matches too. It
 * therefore suits the first save after a page has been opened.
 */
const sent = (page: Page) =>
  expect.poll(() => page.locator('#cloudSyncTip').textContent()).toContain('已保存');

// boss is the administrator, li has two junctions of which he shares one, and wang starts with
// none, so all that wang lists belongs to others until he copies it.
test('colleagues see what is shared, make it their own, and nothing else', { timeout: 200_000 }, async ({
  open,
}) => {
  const boss = await open({ work: { lines: [], spotLedger: [junction('SL1', '人民广场口')] } });
  await sent(boss.page);
  const account = (id: string, username: string) =>
    ({ id, username, displayName: `${username}工`, role: 'user' }) as const;
  const li = await open({
    beside: boss,
    account: account('u_2', 'li'),
    work: { lines: [], spotLedger: [junction('SL2', '东门路口'), junction('SL3', '西门路口')] },
  });
  await sent(li.page);
  const wang = await open({
    beside: boss,
    account: account('u_3', 'wang'),
    work: { lines: [], spotLedger: [] },
  });

  // An administrator's entries are there for everybody, to look at.
  await wang.page.getByRole('button', { name: '路口档案', exact: true }).click();
  await expect.poll(() => rowOf(wang.page, '人民广场口').innerText()).toContain('示范·测试员');
  expect(await rowOf(wang.page, '东门路口').count()).toBe(0);
  await wang.page.getByRole('button', { name: '共享档案' }).click();
  const dialog = wang.page.locator('#qvSharedModal');
  // The administrator's entry is in wang's list but is not counted as shared. The dialog stays
  // open, so that further down it has to take in li's junction by itself.
  await expect.poll(() => dialog.innerText()).toContain('暂无共享档案');

  await li.page.getByRole('button', { name: '路口档案', exact: true }).click();
  // One button both shares and stops sharing. A double click must still end in the shared state,
  // so its second half may not undo the first.
  await rowOf(li.page, '东门路口').getByRole('button', { name: '共享', exact: true }).dblclick();
  await expect.poll(() => rowOf(li.page, '东门路口').innerText()).toContain('已共享');
  // The label could change before the mark is in the rows to be synchronised, so these are checked
  // as well before wang reads.
  await expect
    .poll(() => li.page.evaluate(() => qv.qvDataSync.rows().some(({ doc }) => '__shared' in doc)))
    .toBe(true);

  await read(wang.page);
  await expect.poll(() => dialog.innerText()).toContain('东门路口');
  await wang.page.keyboard.press('Escape');
  await expect.poll(() => rowOf(wang.page, '东门路口').innerText()).toContain('共享·li工');
  expect(await rowOf(wang.page, '西门路口').count()).toBe(0);
  await rowOf(wang.page, '东门路口').getByRole('button', { name: '另存为我的' }).click();
  // The button for editing marks the entry as wang's own; before the copy the row offered him
  // 另存为我的 instead.
  await expect.poll(() => rowOf(wang.page, '东门路口').getByRole('button', { name: '编辑' }).count()).toBe(1);
  const copies = () =>
    wang.page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('name');
      return data!.filter(({ name }) => name === '东门路口').length;
    });
  // Two rows in the table itself: the one of li and the copy of wang.
  await expect.poll(copies).toBe(2);

  // It stays his own when the other one shares it no longer, and on his next machine.
  await rowOf(li.page, '东门路口').getByRole('button', { name: '取消共享' }).click();
  const next = await open({ beside: boss, account: account('u_3', 'wang'), work: null });
  // It may still be on its way when the machine starts.
  const ownThere = async () => {
    await read(next.page);
    return next.page.evaluate(() =>
      qv.state.spotLedger.filter((e) => !e.__sharedRef).map(({ name }) => name),
    );
  };
  await expect.poll(ownThere).toEqual(['东门路口']);

  // The administrator finds everybody's work in the data centre.
  await boss.page.evaluate(() => qv.switchTab('usermgmt'));
  await read(boss.page);
  await boss.page.locator('[data-um=data]').click();
  await boss.page
    .locator('#umPaneData tr', { hasText: 'wang工' })
    .getByRole('button', { name: '查看' })
    .click();
  // Of all that wang has seen, only the copy counts as his.
  await expect.poll(() => boss.page.locator('#qvDataModal').innerText()).toContain('点位（1）');
});

test("looking at another's junction leaves nothing behind, and an administrator ends what a deleted account shares", {
  timeout: 100_000,
}, async ({ open }) => {
  const periods = ['早高峰', '平峰', '晚高峰'].map((name) => ({ name }));
  // An earlier version has left its traffic in the plan.
  const filed = { id: 'SC1_N', name: '晚高峰', snapshot: spotDefault(), fromNew: true, fromPeriod: true };
  // Three periods, but a filed plan for the evening peak only. The test can thus choose one period
  // with such a plan and one without.
  const day = { periods, plan: spotDefault(), schemes: [filed] };
  const rows = [
    sharedRow('li', { ...junction('SL1', '东门路口'), ...day }),
    sharedRow('__deleted__u_9', junction('SL2', '西门路口')),
  ];
  const { page } = await open({ work: { lines: [], spotLedger: [] } });
  await page.evaluate(async (sent) => {
    // Neither owner has a page in this test; their rows are put into the table as if their
    // machines had saved them.
    await qv.qvCloudData.table('qv_data').upsert(sent, { onConflict: 'pk' });
    qv.switchTab('archive');
  }, rows);
  await read(page);
  const own = () =>
    page.evaluate(() => qv.state.spotLedger.filter((e) => !e.__sharedRef).map(({ name }) => name));
  const optimise = () => rowOf(page, '东门路口').getByRole('button', { name: '去优化' }).first().click();
  await optimise();
  await page.getByRole('dialog').getByText('晚高峰').waitFor();
  expect(await page.getByRole('dialog').innerText()).toContain('Σ 1745 pcu/h');
  // Opening the choice of periods must not make a copy yet. That happens only once a period has
  // been chosen.
  expect(await own()).toEqual([]);
  // Writes the first row anew with some fields changed. The hour makes it newer each time: 01:00
  // for the deletion and 02:00 for the return, after the 00:00 that sharedRow sets.
  const write = (fields: object, hour: number) =>
    page.evaluate(
      ([row]) => qv.qvCloudData.table('qv_data').upsert([row], { onConflict: 'pk' }),
      [{ ...rows[0], ...fields, updated_at: `2026-05-01T0${hour}:00:00.000Z` }],
    );
  // His colleague deletes it, and makes it again.
  await write({ doc: {}, deleted: true }, 1);
  await read(page);
  await expect
    .poll(() => page.textContent('#toastMsg'))
    .toBe('路口「东门路口」已在其他窗口或设备上删除或取消共享');
  // The dialog was about an entry that no longer exists, so it has to go as well.
  expect(await page.getByRole('dialog').isVisible()).toBe(false);
  // With no fields to change, the original document comes back and deleted is false again.
  await write({}, 2);
  await read(page);
  // The first round makes the copy. The second finds it renamed and without its first period, and
  // must use it again instead of making another.
  for (const period of ['晚高峰', '平峰']) {
    // After a new start, the other's entry is in the list again.
    await page.evaluate(() => {
      qv.switchTab('archive');
      const [copy] = qv.state.spotLedger.filter((e) => e.__copyOf);
      if (copy) Object.assign(copy, { name: '东门（改）', periods: copy.periods!.slice(1) });
      qv.qvDataSync.applyShared(true);
    });
    // The copy is called 东门（改） by now, so this row can only be the colleague's entry.
    await optimise();
    await page.getByRole('dialog').getByText(period).click();
    await expect.poll(() => page.locator('#spotCalcTip b').innerText()).toBe(period);
    // Holds in both rounds: one copy after the first choice and still one after the second.
    expect((await own()).length).toBe(1);
  }
  // The name that was given to the copy has survived the second visit, so its content was not
  // replaced from the colleague's entry.
  expect(await own()).toEqual(['东门（改）']);

  await page.evaluate(() => qv.switchTab('archive'));
  // li's account still exists, so even an administrator gets no button to end his sharing. For the
  // row of the deleted account there is one.
  expect(await rowOf(page, '东门路口').getByRole('button', { name: '取消共享' }).count()).toBe(0);
  await rowOf(page, '西门路口').getByRole('button', { name: '取消共享' }).click();
  const shared = () => page.evaluate(() => qv.qvDataSync.shared().map(({ name }) => name));
  await expect.poll(shared).toEqual(['东门路口']);
});

test('a junction of a deleted account is shown as whoever has taken it over runs it', {
  timeout: 100_000,
}, async ({ open }) => {
  // SL1 is shared by one deleted account and held unshared by another and by wang. SL2 and SL4
  // have one name but two ids, as have SL6 and SL7. SL3 has nobody but the deleted account, and
  // SL5 is held by an and by wang, shared by neither.
  const rows = [
    sharedRow('__deleted__u_8', junction('SL1', '东门路口')),
    sharedRow('__deleted__u_9', junction('SL2', '西门路口')),
    sharedRow('__deleted__u_9', junction('SL3', '南门路口')),
    sharedRow('wang', junction('SL4', '西门路口')),
    ...['__deleted__u_9', 'wang'].map((owner) => ({
      ...sharedRow(owner, junction('SL1', '东门路口')),
      doc: junction('SL1', '东门路口'),
    })),
    // He has made a copy of his own.
    sharedRow('__deleted__u_9', junction('SL6', '中门路口')),
    { ...sharedRow('wang', junction('SL7', '中门路口')), doc: junction('SL7', '中门路口') },
    // The first of them has been disabled.
    ...['an', 'wang'].map((owner) => ({
      ...sharedRow(owner, junction('SL5', '北门路口')),
      doc: junction('SL5', '北门路口'),
    })),
  ];
  const boss = await open({ work: { lines: [], spotLedger: [] } });
  await boss.page.evaluate(async (sent) => {
    const { users } = qv.state.__platform!;
    // Copies the administrator's account and changes what matters: an exists but is not active. It
    // has to be in place before the lists are read.
    users.push({ ...users[0], id: 'u_5', username: 'an', role: 'user', active: false });
    qv.savePlatform();
    await qv.qvCloudData.table('qv_data').upsert(sent, { onConflict: 'pk' });
  }, rows);
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  const li = await open({ beside: boss, account, work: { lines: [], spotLedger: [] } });
  // Shortens each entry to the first character of its name and the account it is taken from, such
  // as 东 wang.
  const listed = async ({ page }: typeof li) => {
    await read(page);
    return page.evaluate(() => qv.state.spotLedger.map((e) => `${e.name[0]} ${e.__srcOwner}`).sort());
  };
  const [east, west, south, north] = ['东 wang', '西 wang', '南 __deleted__u_9', '北 an'];
  // An administrator sees each of the five junctions once. Where wang holds one that a deleted
  // account also has, wang's is shown; the south one has no other holder.
  const forBoss = [east, north, south, west, '中 wang'].sort();
  await expect.poll(() => listed(boss)).toEqual(forBoss);
  const left = ['东 __deleted__u_8', '中 __deleted__u_9'];
  // li sees only what is shared. In the west both rows are, and wang's goes before that of the
  // deleted account. In the east and the centre wang's is not shared, so the deleted account's
  // remains. The north one is missing.
  await expect.poll(() => listed(li)).toEqual([...left, south, west].sort());

  // Others still see them as the deleted accounts have shared them, until an administrator ends that.
  await boss.page.evaluate(() => qv.switchTab('archive'));
  expect(await rowOf(boss.page, '西门路口').getByRole('button', { name: '取消共享' }).count()).toBe(0);
  // In these two a deleted account shares what wang only holds, so there is something to end
  // although the administrator's list shows wang's entry.
  for (const name of ['东门路口', '中门路口'])
    await rowOf(boss.page, name).getByRole('button', { name: '取消共享' }).click();
  await expect.poll(() => listed(li)).toEqual([south, west].sort());
  // Ending the sharing changes what li sees, but takes nothing from the administrator's list.
  expect(await listed(boss)).toEqual(forBoss);
});

test("a colleague's junction is judged by the plans that an earlier version has filed, and so is what is optimised from there", async ({
  open,
}) => {
  const snapshot = spotDefault();
  // The filed plan has 500 on this lane while the entry's own plan keeps the default. The number
  // tells which of the two was used.
  snapshot.arms.N.lanes[1].q = 500;
  const filed = { id: 'SC1_N', name: '早高峰', start: '07:30', end: '09:30', days: 'workday', C: 100 };
  const schemes = [{ ...filed, snapshot, fromNew: true, fromPeriod: false }];
  const row = sharedRow('li', { ...junction('SL1', '东门路口'), ...{ schemes, plan: spotDefault() } });
  const { page } = await open({ work: { lines: [], spotLedger: [] } });
  await page.evaluate(
    ([sent]) => qv.qvCloudData.table('qv_data').upsert([sent], { onConflict: 'pk' }),
    [row],
  );
  await read(page);
  await page.evaluate(() => {
    qv.switchTab('evaluation');
    qv.evalSwitchSub('spot');
  });
  const listed = page.locator('#evalLedgerList li');
  await expect.poll(() => listed.innerText()).toContain('（早高峰流量）');
  await listed.getByText('载入到单点优化').click();
  // 500 comes from the filed morning plan; with the entry's own plan the default flow would be
  // here.
  expect(await page.evaluate(() => qv.spotEnsure().arms.N.lanes[1].q)).toBe(500);
  await page.locator('#spotManualC').fill('77');
  await page.getByRole('button', { name: '保存到路口台账' }).click();
  await page.evaluate(() => qv.switchTab('evaluation'));
  // The saved design has the cycle of 77 s that was typed in, and it is still judged by the
  // morning traffic.
  await expect.poll(() => listed.innerText()).toMatch(/周期 77s.*（早高峰流量）/);
});

// li and wang both hold SL1. First wang's never reaches the cloud, where li's is; then li's
// account gets another name. In both cases the owner must still be able to edit.
test('what an account holds stays its own, whoever else has it and whatever the account is called', {
  timeout: 200_000,
}, async ({ open }) => {
  // All workspaces begin with the same junctions.
  const work = { lines: [], spotLedger: [junction('SL1', '东门路口')] };
  const account = (id: string, username: string) => ({ id, username, role: 'user' }) as const;
  const li = await open({ account: account('u_2', 'li'), work });
  await sent(li.page);
  const boss = await open({ beside: li, account: { id: 'u_1' }, work: { lines: [], spotLedger: [] } });
  const wang = await open({
    ...{ beside: li, account: account('u_3', 'wang'), work },
    // Lets wang read but refuses each POST to the table. The route is set before the page starts,
    // so not even the first save gets through.
    before: (page) =>
      page.route('**/qv_data*', (route) =>
        route.request().method() === 'POST' ? route.abort() : route.continue(),
      ),
  });
  await read(wang.page);
  const edits = (page: Page) => rowOf(page, '东门路口').getByRole('button', { name: '编辑' }).count();
  await wang.page.getByRole('button', { name: '路口档案', exact: true }).click();
  // One button for editing: the entry counts as wang's although the only saved row with that id is
  // li's.
  expect(await edits(wang.page)).toBe(1);

  await li.page.getByRole('button', { name: '路口档案', exact: true }).click();
  await boss.page.evaluate(async () => {
    // The administrator's page must know li's account before its form can be opened, so the
    // accounts are fetched first.
    await qv.qvCloudPull();
    qv.switchTab('usermgmt');
    qv.qvUserEdit('u_2');
  });
  await boss.page.locator('#qvEdU').fill('lihua');
  await boss.page.locator('#qvUserEditModal').getByRole('button', { name: '保存' }).click();
  const renamed = () =>
    li.page.evaluate(() => qv.qvCloudPull().then(() => qv.qvCurrentUser()?.username === 'lihua'));
  // The rest is about the time after li's page has learned its new name, so the test waits for
  // that and draws the table anew.
  await expect.poll(renamed, { timeout: 20_000 }).toBe(true);
  await li.page.evaluate(() => qv.renderArchiveTab());
  expect(await edits(li.page)).toBe(1);
});

test('two who open each other’s files both have all junctions, each once, on all their computers', {
  timeout: 200_000,
}, async ({ open }) => {
  // Gives each junction a flow of its own, so that a list shows not just which entry is there but
  // also whether its traffic came along.
  const counted = (id: string, name: string, q: number) => {
    const plan = spotDefault();
    plan.arms.N.lanes[1].q = q;
    return { ...junction(id, name), plan: { ...plan, name } };
  };
  const boss = await open({
    work: { lines: [], spotLedger: [counted('SL1', '东门路口', 310), counted('SL2', '西门路口', 320)] },
  });
  await sent(boss.page);
  await boss.page.evaluate(() => qv.qvDataSync.toggleShare('SL2'));
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  const li = await open({
    ...{ beside: boss, account },
    work: { lines: [], spotLedger: [counted('SL3', '南门路口', 330)] },
  });
  await sent(li.page);
  /** The user's own junctions with their traffic, and the names of others'. */
  const listed = async ({ page }: typeof li) => {
    await read(page);
    return page.evaluate(() =>
      qv.state.spotLedger
        .map(({ id, name, plan, __sharedRef, __shared }) =>
          __sharedRef ? name : `${id} ${plan?.arms.N.lanes[1].q}${__shared ? ' 已共享' : ''}`,
        )
        .sort(),
    );
  };
  const [east, west, south] = ['SL1 310', 'SL2 320', 'SL3 330'];
  // li sees both of the administrator's junctions though only SL2 is shared. As others' entries
  // they show a name without id or flow.
  await expect.poll(() => listed(li)).toEqual([south, '东门路口', '西门路口']);
  await expect.poll(() => listed(boss)).toEqual([east, `${west} 已共享`, '南门路口']);

  const write = async ({ page }: typeof li) => {
    // The listener has to be there before the click, or a quick download could be missed.
    const download = page.waitForEvent('download');
    await page.getByRole('button', { name: '导出配置' }).click();
    return (await download).path();
  };
  // Both files are written before either is opened. Each holds what its user saw at first, not the
  // result of the exchange.
  const files = [await write(li), await write(boss)];
  // The order is crossed: boss opens files[0], written by li, and li opens files[1], written by
  // boss.
  for (const [i, { page }] of [boss, li].entries()) {
    // Registered before the click, because Playwright dismisses a dialog that nobody listens to,
    // and the file would not be loaded.
    page.once('dialog', (dialog) => dialog.accept());
    const chooser = page.waitForEvent('filechooser');
    await page.getByRole('button', { name: '打开文件' }).click();
    await (await chooser).setFiles(files[i]);
    await expect.poll(() => page.textContent('#toastMsg')).toContain('配置已加载');
    await expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  }
  await boss.page.reload();
  // Two more machines without work, one for each account. They show whether the outcome is in the
  // cloud or just in the pages that opened the files.
  const homes = [await open({ beside: boss, work: null }), await open({ beside: boss, account, work: null })];
  // The administrator now has li's junction as his own, and his SL2 is still marked as shared.
  for (const machine of [boss, homes[0]])
    await expect.poll(() => listed(machine)).toEqual([east, `${west} 已共享`, south]);
  // li has the same three as his own, but the mark on SL2 has not come along: taking a junction
  // over doesn't share it.
  for (const machine of [li, homes[1]]) await expect.poll(() => listed(machine)).toEqual([east, west, south]);
});

test('of the junctions that everybody begins with, a shared one reaches colleagues and a deleted one stays away', {
  timeout: 200_000,
}, async ({ open }) => {
  // All three accounts start with these two ids, names and places. That is how a junction
  // everybody began with differs from one that a user has added.
  const common = ['东门路口', '西门路口'].map((name, i) => ({
    ...junction(`SL176325660000${i}`, name),
    ...{ lat: 31.2 + i / 100, lng: 121.4 },
    plan: { ...spotDefault(), name },
  }));
  const work = { lines: [], spotLedger: common };
  const account = (id: string, username: string) =>
    ({ id, username, displayName: `${username}工`, role: 'user' }) as const;
  const boss = await open({ work });
  await sent(boss.page);
  const li = await open({ beside: boss, account: account('u_2', 'li'), work });
  await sent(li.page);
  const wang = await open({ beside: boss, account: account('u_3', 'wang'), work });
  await sent(wang.page);
  // Reads the rows as displayed and keeps the short name and the label of a colleague's entry,
  // such as 东门共享·li工. A suffix like （2） is lost, so a copy looks like its original here.
  const listed = async ({ page }: typeof li) => {
    await read(page);
    const rows = await page.locator('#tab-archive tr', { hasText: '门路口' }).allInnerTexts();
    return rows.map((row) => `${/.门/.exec(row)?.[0]}${/(共享|示范)·\S+/.exec(row)?.[0] ?? ''}`).sort();
  };

  // The table has to be on screen, as listed reads the text that is displayed.
  for (const { page } of [boss, li, wang])
    await page.getByRole('button', { name: '路口档案', exact: true }).click();
  // Under another name it is still the one that all have.
  await boss.page.evaluate((id) => {
    qv.openSpotFromLedger(id);
    qv.spotEnsure().name = '北门路口';
    qv.spotLedgerSave();
    qv.switchTab('archive');
  }, common[1].id);
  const renamed = () =>
    li.page.evaluate(() => qv.qvAdminVisibleRows().some(({ name }) => name === '北门路口'));
  // Makes sure that the new name has reached li. Without that, the list below could look right
  // merely because nothing had arrived.
  await expect.poll(() => read(li.page).then(renamed)).toBe(true);
  expect(await listed(li)).toEqual(['东门', '西门']);
  expect(await listed(boss)).toEqual(['东门', '北门']);

  // Opens the design before the entry is shared, so that the design was loaded without the mark.
  await li.page.evaluate((id) => qv.archiveGoOptimize(id), common[0].id);
  await li.page.getByRole('button', { name: '路口档案', exact: true }).click();
  await rowOf(li.page, '东门路口').getByRole('button', { name: '共享', exact: true }).click();
  await expect.poll(() => rowOf(li.page, '东门路口').innerText()).toContain('已共享');
  // The design that li had opened before belongs to the entry still.
  await li.page.evaluate(() => qv.spotLedgerSave());
  // Had saving the older design removed the mark, li's entry would be missing here. wang sees it
  // beside his own, although both began as the same junction.
  await expect.poll(() => listed(wang)).toEqual(['东门', '东门共享·li工', '西门']);
  expect(await listed(li)).toEqual(['东门', '西门']);

  // The deletion is made without a network. After the connection is back it must still hold, and
  // no other account's 西门 may take the place of the deleted one.
  await wang.page.context().setOffline(true);
  await rowOf(wang.page, '西门路口').getByRole('button', { name: '删除' }).click();
  await wang.page.locator('#archDeleteModal').getByRole('button', { name: '删除' }).click();
  await expect.poll(() => rowOf(wang.page, '西门路口').count()).toBe(0);
  await wang.page.context().setOffline(false);
  await expect.poll(() => listed(wang)).toEqual(['东门', '东门共享·li工']);

  // Taken over, it can be told from the one that wang has.
  await rowOf(wang.page, '共享·li工').getByRole('button', { name: '另存为我的' }).click();
  await expect.poll(() => rowOf(wang.page, '东门路口（2）').count()).toBe(1);
  // li's entry is no longer listed beside the copy that wang has made of it.
  expect(await listed(wang)).toEqual(['东门', '东门']);

  // Moved to another place, it is another junction.
  await boss.page.evaluate((id) => {
    qv.openSpotFromLedger(id);
    // From 31.21, 121.4 to 31.4, 121.6 is more than twenty kilometres, too far to be the same
    // junction with a corrected position.
    Object.assign(qv.spotEnsure(), { lat: 31.4, lng: 121.6 });
    qv.spotLedgerSave();
  }, common[1].id);
  // What li was not shown after the renaming appears after the move. His own 西门 stays, as his
  // account still has it at the old place.
  await expect.poll(() => listed(li)).toEqual(['东门', expect.stringContaining('北门示范'), '西门']);
  // Who has moved his own isn't shown it once more where colleagues have left theirs.
  const others = ['东门共享·li工', '东门共享·wang工'];
  await boss.page.evaluate(() => qv.switchTab('archive'));
  // li still has 西门 where the administrator's junction used to be, yet it is not listed for him:
  // 北门 is the same one, moved.
  expect(await listed(boss)).toEqual(['东门', ...others, '北门']);
  await wang.page.evaluate((id) => {
    const entry = qv.state.spotLedger.find((own) => own.id === id)!;
    // About 2.2 km to the north, since the latitude goes from 31.2 to 31.22. Now wang's first
    // junction is another one too and appears to the administrator beside wang's copy.
    qv.qvJunctionMoves(entry, { lat: 31.22, lng: 121.4 });
  }, common[0].id);
  await expect.poll(() => listed(boss)).toEqual(['东门', ...others, '东门共享·wang工', '北门']);
  expect(await listed(wang)).toEqual(['东门', '东门']);
});

test('who signs in after somebody else on one computer does not see that one’s junctions', {
  timeout: 100_000,
}, async ({ open }) => {
  const li = { id: 'u_2', username: 'li', role: 'user' } as const;
  const { page } = await open({ account: li, work: { spotLedger: [junction('SL1', '东门路口')] } });
  await sent(page);
  // Nor the design that he has left open, saved as it is.
  await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotEnsure().name = '东门路口';
    // With unsaved changes the open design would be a different case; here it is in step with its
    // entry and merely left open.
    qv.qvSpotMarkSaved();
    qv.spotOpenCalc();
  });
  await expect.poll(() => page.locator('#spotCalcName').innerText()).toBe('东门路口');
  await page.evaluate(() => {
    qv.qvLogout();
    // Only an administrator may do that for him.
    const [user] = qv.state.__platform!.users;
    // Spreading the account takes its password fields along, so the same password works for the
    // new name.
    qv.state.__platform!.users.push({ ...user, id: 'u_3', username: 'wang' });
    qv.savePlatform();
    qv.qvLogin('wang', 'green-wave');
  });
  await read(page);
  // Visits each tab and leaves it 100 ms to be drawn. textContent includes hidden elements, so a
  // name would be found even in a tab that is not in front by then.
  const seen = () =>
    page.evaluate(async () => {
      qv.switchTab('evaluation');
      qv.evalSwitchSub('spot');
      const tabs = ['archive', 'spot', 'evaluation'].map((tab) => document.getElementById(`tab-${tab}`));
      for (const tab of ['archive', 'spot', 'evaluation']) {
        qv.switchTab(tab);
        await new Promise((done) => setTimeout(done, 100));
      }
      return tabs.map((tab) => tab!.textContent!.includes('东门路口'));
    });
  await expect.poll(seen).toEqual([false, false, false]);
});

test('of two halves of a street with one name, each runs its own plans, and whoever shares a junction gets his back', {
  timeout: 200_000,
}, async ({ open }) => {
  const [street] = WORK_STATE.lines as { intersections: { name: string }[] }[];
  // The third of five junctions. A half from index 0 has the junctions 0 to 2 and one from index 2
  // has 2 to 4, so this is the one that both contain.
  const { name } = street.intersections[2];
  const account = (id: string, username: string) => ({ id, username, role: 'user' }) as const;
  const machine = (who: ReturnType<typeof account>, lineName: string, from: number, beside?: Opened) => {
    const line = { ...street, name: lineName, intersections: street.intersections.slice(from, from + 3) };
    // A Thursday at eight in the morning, set before the app starts. It lies within the hours
    // 07:00 to 09:00 that li's plans get.
    const before = (page: Page) => page.clock.install({ time: new Date('2026-12-24T08:00+08:00') });
    return open({ account: who, work: { lines: [line] }, beside, before });
  };
  // Goes the way of the user: hours and cycle are set, the confirmation is opened, and its text is
  // read while it is visible. The text is returned, so a test can check what was announced before
  // saving.
  const save = ({ page }: Opened, cycle: number, hours: { start: string; end: string }) =>
    page.evaluate(
      ([cycle, hours]) => {
        qv.switchTab('config');
        Object.assign(qv.qvLineSchedule(qv.qvCurLine()), hours);
        qv.onCommonCycleChange(cycle);
        qv.saveCurrentPlanConfirm();
        const told = document.getElementById('savePlanModal')!.innerText;
        qv.qvCloseModal('savePlanModal');
        qv.saveCurrentPlan();
        return told;
      },
      [cycle, hours] as const,
    );
  /** What the junction runs at eight and at noon; ends with * while it is a colleague's. */
  const runs = async ({ page }: Opened) => {
    await read(page);
    return page.evaluate((name) => {
      const entry = qv.state.spotLedger.find((own) => own.name === name);
      // Eight lies within the morning hours and noon outside, so a plan for the whole day gives
      // the same cycle twice. Without an entry both places stay empty, and a poll can go on.
      const cycles = ['08:00', '12:00'].map(
        (at) => entry && qv.qvRunsNow(entry, new Date(`2026-12-24T${at}`)).C,
      );
      return cycles.join(' ') + (entry?.__sharedRef ? '*' : '');
    }, name);
  };
  const [morning, day] = [
    { start: '07:00', end: '09:00' },
    { start: '00:00', end: '24:00' },
  ];
  const share = ({ page }: Opened) =>
    page.evaluate((name) => qv.qvDataSync.toggleShare(qv.spotLedgerFind(name)!.id), name);

  const li = await machine(account('u_2', 'li'), '扬子江路', 0);
  await save(li, 110, morning);
  await li.page.evaluate(() => {
    // Goes through a copy of the ledger, so that the loop is unaffected if sharing replaces or
    // reorders entries.
    for (const { id } of [...qv.state.spotLedger]) qv.qvDataSync.toggleShare(id);
  });
  await sent(li.page);
  // Kept as the measure for the others, who are to run exactly this after copying or issuing li's
  // plans.
  const ran = await runs(li);

  // By the colleague's arterial, which times the junction before anybody has copied it.
  const wang = await machine(account('u_3', 'wang'), '扬子江路', 2, li);
  await expect.poll(() => runs(wang)).toContain('*');
  expect(await save(wang, 90, day)).not.toContain('此前下发');
  await expect.poll(() => wang.page.textContent('#toastMsg')).toContain('方案已保存');
  expect(await wang.page.textContent('#toastMsg')).not.toContain('此前下发');
  // No asterisk: by saving, wang has got an entry of his own. His plan covers the whole day, so it
  // runs at noon as well as at eight.
  expect(await runs(wang)).toBe('90 90');

  // Who draws li's half again, with the same hours, issues them anew: those that the junctions have are li's.
  const chen = await machine(account('u_5', 'chen'), '扬子江路', 0, li);
  await expect.poll(() => runs(chen)).toBe(`${ran}*`);
  // 单点优化 offers none of li's to be edited: the copy in which that would be saved won't have them.
  const offered = (name: string) => {
    qv.spotLedgerLoad(qv.spotLedgerFind(name)!.id);
    return qv.state.spot!.schemes.map((scheme) => scheme.source);
  };
  // A plan from li offered here could be edited but would be missing from the copy in which the
  // edit is saved. Only the entry's own design is left.
  expect(await chen.page.evaluate(offered, name)).toEqual(['self']);
  await chen.page.evaluate((hours) => {
    const line = qv.qvCurLine();
    Object.assign(qv.qvLineSchedule(line), hours);
    qv.onCommonCycleChange(110);
    qv.applyLineDetail();
  }, morning);
  // The same cycles as li's, but without the asterisk: chen's arterial has issued the plans in an
  // entry of chen's own.
  expect(await runs(chen)).toBe(ran);

  // By hand, where no arterial has that name: the dialog shows what li runs, and all of it stays.
  const zhao = await machine(account('u_4', 'zhao'), '长江路', 2, li);
  // zhao's arterial has another name and times the junction at 100, while the dialog below tells
  // what li runs at this hour, 110.
  await expect.poll(() => runs(zhao)).toBe('100 100*');
  await zhao.page.getByRole('button', { name: '路口档案', exact: true }).click();
  await zhao.page.getByRole('button', { name: '共享档案' }).click();
  const row = zhao.page.locator('#qvSharedModal tr', { hasText: name });
  expect(await row.innerText()).toContain('周期 110s');
  await row.getByRole('button', { name: '另存为我的' }).click();
  const issuers = () =>
    zhao.page.evaluate((name) => qv.spotLedgerFind(name)!.schemes!.map((s) => s.fromLine), name);
  // The copy keeps the name of li's arterial on its plans, though zhao has no arterial called
  // that.
  expect(await issuers()).toContain('扬子江路');
  await share(zhao);
  await sent(zhao.page);

  // Li has another plan by now, loses his junction, and takes it back from zhao.
  await save(li, 120, morning);
  const own = await runs(li);
  expect(own).toMatch(/^120 /);
  await li.page.evaluate((name) => qv.archiveDeleteDo(qv.spotLedgerFind(name)!.id), name);
  // His own entry is gone and the one that zhao shares takes its place, hence the asterisk.
  await expect.poll(() => runs(li)).toContain('*');
  await li.page.evaluate((name) => qv.qvDataSync.adoptShared(qv.spotLedgerFind(name)!.id), name);
  // After taking it back li runs 120 again and not the 110 in zhao's copy, so the plans of his own
  // arterial win.
  expect(await runs(li)).toBe(own);
});
