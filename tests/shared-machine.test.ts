/** Several accounts work on one machine, one after the other. */
import type { Page } from 'playwright-core';
import { spotDefault } from '../app/core/junction/design.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { junctions, lineNames, rename, tip } from './computers.ts';
import { storedParts } from './stored-parts.ts';
import { atRest, expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

test('what an account could not send when it left goes with whoever signs in next on that machine', {
  timeout: 100_000,
}, async ({ open }) => {
  // The six lines differ only in id and name. Their order from a to f counts, because the stored
  // keys and the names shown at home are both compared as ordered lists.
  const lines = [...'abcdef'].map((id) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` }));
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  let hasBegun = false;
  const { page, ...first } = await open({
    ...{ account, work: { lines } },
    before: (page) =>
      page.route('**/qv_data*', async (route) => {
        if (route.request().method() !== 'POST') return route.continue();
        const rows = (route.request().postDataJSON() as unknown[]).slice(0, 3);
        // The first POST does reach the service, but with three rows at most, and the abort below
        // still reports it to the page as failed. So the service holds a part of the work while
        // the page has been told of none.
        if (!hasBegun) await route.fetch({ postData: JSON.stringify(rows) });
        hasBegun = true;
        return route.abort();
      }),
  });
  await expect.poll(() => tip(page)).toContain('云端同步失败');
  await page.evaluate(() => {
    qv.qvLogout();
    // Only an administrator may do that for him.
    const [user] = qv.state.__platform!.users;
    // The copy keeps all fields of the first user except id and username, so wang signs in with
    // the same password, green-wave.
    qv.state.__platform!.users.push({ ...user, id: 'u_3', username: 'wang' });
    qv.savePlatform();
  });
  // The block has to end before wang signs in, since it is his session that must deliver the rows.
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvLogin('wang', 'green-wave'));
  const there = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('pk').order('pk');
      return data!.map(({ pk }) => pk).filter((pk) => pk!.includes('line'));
    });
  // The keys read owner, kind and object key, so li must stand in each of them although wang is
  // the one signed in. All six are expected, including those the cut-down POST had already stored.
  await expect.poll(there, { timeout: 20_000 }).toEqual(lines.map(({ id }) => `li|line|${id}`));
  const home = await open({ beside: { page, ...first }, account, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(lines.map(({ name }) => name));
});

test('who comes back to a shared machine finds his unsent work at once, however long the service takes to answer', async ({
  open,
}) => {
  const { page } = await open();
  await expect.poll(() => tip(page)).toContain('已保存');
  let answer = () => {};
  const patience = new Promise<void>((done) => {
    answer = done;
  });
  // All requests to the service wait on one promise. Once it is resolved, later requests pass
  // without delay as well.
  await page.route('**/.cloud/**', (route) => patience.then(() => route.continue()));
  // Within this test this hides the imported function of the same name. It renames whichever line
  // is open, so the same call edits the work of whoever is signed in at that moment.
  const rename = (name: string) =>
    page.evaluate((text) => {
      qv.qvLineRenameApply(qv.qvCurLine().id, text);
    }, name);
  await rename('世纪大道');
  await page.evaluate(() => {
    const { users } = qv.state.__platform!;
    users.push({ ...users[0], id: 'u_2', username: '李岚' });
    qv.savePlatform();
    qv.qvLogin('李岚', 'green-wave');
  });
  await rename('张杨路');
  await page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  // This is checked while the service is still held back, so the name can only come from what the
  // machine itself kept. 张杨路, which the other account typed in between, must not show.
  await expect.poll(() => lineNames(page)).toEqual(['世纪大道']);
  answer();
});

test('what a colleague leaves on a shared machine stays his, whatever the program changes in it before others have work there', {
  timeout: 100_000,
}, async ({ open }) => {
  const account = (id: string, username: string) => ({ account: { id, username, role: 'user' } as const });
  const li = await open({ ...account('u_2', 'li'), map: true });
  await expect.poll(() => tip(li.page)).toContain('已保存');
  const zhao = await open({ ...account('u_4', 'zhao'), beside: li, work: null });
  let answer = () => {};
  const patience = new Promise<void>((done) => {
    answer = done;
  });
  const { page } = await open({
    ...{ ...account('u_3', 'wang'), beside: zhao },
    // Answers about junction names are held back, so that they arrive only after another account
    // has signed in on this page.
    before: (page) => page.route('**/geocode/regeo*', (route) => patience.then(() => route.continue())),
  });
  // The page must know both accounts before it can sign in as either of them further down.
  await expect.poll(() => page.evaluate(() => !!qv.qvUserById('u_2') && !!qv.qvUserById('u_4'))).toBe(true);
  await page.evaluate(() => {
    // Everybody begins with the same arterials, and may call them otherwise.
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
    qv.addLine();
    // The points lie 0.005 degrees of latitude apart: 31.305, 31.31 and 31.315, all on the same
    // longitude.
    for (const n of [1, 2, 3]) qv.qvDoAddPoint({ lat: 31.3 + n / 200, lng: 121.4 }, 'add', `路口${n}`);
  });
  await expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);

  // One who has no work yet looks at that, while the map still tells the names of its junctions.
  await page.evaluate(() => {
    qv.qvLogin('zhao', 'green-wave');
    // Opening both tabs and selecting each line gives the program every occasion here to fill in
    // or adjust data while zhao, who has no work of his own, is signed in.
    for (const tab of ['monitor', 'config']) qv.switchTab(tab);
    for (const { id } of qv.state.lines) qv.selectLine(id);
  });
  answer();
  // The second line may not be there at the first polls, hence the optional access. The points
  // were added as 路口1 to 路口3, so a name with 交叉口 is one the program has put in since.
  const name = () => page.evaluate(() => qv.state.lines[1]?.intersections[0].name);
  await expect.poll(name).toContain('交叉口');
  const rows = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('*').in('owner', ['li', 'zhao']);
      // Settings rows are left out, as they say nothing about whose work it is. Any line, plan or
      // junction wrongly filed under li or zhao would remain as an extra entry and fail the
      // comparison below.
      const work = data!.filter(({ kind }) => kind !== 'config');
      return work.map(({ pk, doc }) => [pk, (doc as Partial<Line>).intersections?.[0].roadWidth]);
    });
  await page.evaluate(() => qv.qvLogin('li', 'green-wave'));
  await expect.poll(() => lineNames(page)).toEqual(['杨高中路']);
  // Whatever counts as somebody's own goes out with the next edit at the latest.
  await page.evaluate(() => qv.ldSetIt(0, 'roadWidth', '37'));
  await expect.poll(() => atRest(rows)).toEqual([['li|line|line-yanggao', 37]]);
});

test('who renames what a colleague has left on a shared machine finds it at home with its plans and junctions', async ({
  open,
}) => {
  const { page, ...shared } = await open();
  await page.evaluate(() => {
    // Optimising and saving leaves a plan and junction entries behind, which the renamed line has
    // to take along later.
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
    const { users } = qv.state.__platform!;
    users.push({ ...users[0], id: 'u_2', username: 'li' });
    qv.savePlatform();
    // Returning the promise makes the evaluation wait for the push to end before the test goes on.
    return qv.qvCloudPush();
  });
  await expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  await page.evaluate(() => {
    qv.qvLogin('li', 'green-wave');
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
  });
  await expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  const account = { id: 'u_2', username: 'li' };
  const home = await open({ beside: { page, ...shared }, account, work: null });
  // Names of lines come first, then those of plans, then the number of junction entries that are
  // not marked as shared references.
  const found = () =>
    home.page.evaluate(() => [
      ...[...qv.state.lines, ...qv.state.savedPlans].map(({ name }) => name),
      qv.state.spotLedger.filter((entry) => !entry.__sharedRef).length,
    ]);
  // The plan's name must begin with the new line name too, so the renaming has to reach the plan
  // as well as the line. A second copy of either would lengthen the list.
  await expect.poll(found).toEqual(['杨高南路', expect.stringMatching('^杨高南路 · '), 5]);
});

test('who optimises junctions that every workspace begins with, as a colleague has left them, finds them once at home', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines as Line[];
  // Each entry repeats the name and position of a junction on the line, so that optimising the
  // line concerns entries already on file. The ids are fixed: the junction at index 2 gets
  // SL1763256600002, in both workspaces alike.
  const spotLedger = line.intersections.map(({ name, lat, lng }, i) => ({
    ...{ id: `SL176325660000${i}`, name, lat, lng, city: '上海市', C: 90 },
    plan: { ...spotDefault(), name, lat, lng },
  }));
  const { page, ...shared } = await open({ work: { spotLedger } });
  const isSent = () =>
    expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  const timings = (machine: Page) =>
    machine.evaluate(() => qv.state.spotLedger.map(({ id, linePhases }) => [id, linePhases?.C]));
  const run = async (cycle: number) => {
    await page.evaluate((cycle) => {
      qv.onCommonCycleChange(cycle);
      qv.saveCurrentPlanExec();
    }, cycle);
    // Comparing the whole list proves two things at once: each entry has taken the new cycle, and
    // none has been filed a second time under another id.
    await expect.poll(() => timings(page)).toEqual(timed(cycle));
  };
  // The function above may use this constant although it is declared later, because its first call
  // comes after this line.
  const timed = (cycle: number) => spotLedger.map(({ id }) => [id, cycle]);
  await run(90);
  await page.evaluate(() => {
    const { users } = qv.state.__platform!;
    users.push({ ...users[0], id: 'u_2', username: 'li', role: 'user' });
    qv.savePlatform();
    return qv.qvCloudPush();
  });
  await isSent();
  await page.evaluate(() => qv.qvLogin('li', 'green-wave'));
  // The cycle differs from the 90 of the first account, so that each result below shows whose
  // optimisation it came from.
  await run(110);
  await isSent();
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  // Home starts with the same ids as the shared machine, but without timings. The 110 must
  // therefore reach the existing entries and not arrive as additional ones.
  const home = await open({ beside: { page, ...shared }, account, work: { spotLedger } });
  await expect.poll(() => timings(home.page)).toEqual(timed(110));
  // The colleague's are as he left them.
  await page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  await expect.poll(() => timings(page)).toEqual(timed(90));
});

test('a file that is opened on a shared machine is its user’s, though a colleague has left the same there', {
  timeout: 100_000,
}, async ({ open }) => {
  const lines = ['a', 'b'].map((id) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` }));
  const { page, ...shared } = await open({ work: { lines } });
  // Playwright dismisses a dialog when nobody listens for it, so a question asked during the
  // import would otherwise be answered with no.
  page.on('dialog', (dialog) => dialog.accept());
  await expect.poll(() => tip(page)).toContain('已保存');
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  const own = { ...WORK_STATE.lines[0], id: 'c', name: 'c路' };
  const home = await open({ beside: { page, ...shared }, account, work: { lines: [own] } });
  await expect.poll(() => tip(home.page)).toContain('已保存');
  // The office knows him once his account has arrived.
  const isKnown = () => page.evaluate(() => qv.qvCloudPull().then(() => !!qv.qvUserById('u_2')));
  await expect.poll(isKnown).toBe(true);
  const write = () =>
    page.evaluate(async () => {
      const { lines, savedPlans, spotLedger } = qv.state;
      return JSON.stringify({ version: 2, lines, savedPlans, spotLedger });
    });
  const load = (text: string) =>
    page.evaluate((file) => qv.importConfigFile(new File([file], '配置.json')), text);

  // His own work is still on its way when he opens the file, and closes the window.
  const text = await write();
  // With each of these requests failing, c cannot arrive before the file is opened. The import
  // thus meets a workspace that hasn't been read yet.
  await page.route('**/qv_data*', (route) => route.abort());
  await page.evaluate(() => qv.qvLogin('li', 'green-wave'));
  await load(text);
  await expect.poll(() => tip(page)).toContain('失败');
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvDataSync.pull());
  // Lines a and b come from the file, and c from the service. If the import had replaced li's
  // stored work, c would be gone from both computers.
  const all = ['a路', 'b路', 'c路'];
  await expect.poll(() => lineNames(page)).toEqual(all);
  await expect
    .poll(() => home.page.evaluate(() => qv.qvDataSync.pull()).then(() => lineNames(home.page)))
    .toEqual(all);

  // A file that changes nothing takes nothing back that another computer has saved.
  await expect.poll(() => page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  // Cutting this page off keeps it from learning of the new name, so the file it writes next still
  // says a路.
  await page.route('**/qv_data*', (route) => route.abort());
  await rename(home.page, 'a', '世纪大道');
  await expect.poll(() => atRest(() => home.page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  await load(await write());
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvDataSync.pull());
  // Had the reloaded file counted as an edit, a路 would have been sent with a later time and
  // replaced 世纪大道.
  await expect.poll(() => lineNames(page)).toEqual(['b路', 'c路', '世纪大道']);
});

test('two who share a machine each find their own city and theme there', async ({ open }) => {
  const look = (page: Page) => page.evaluate(() => [qv.state.city, document.documentElement.dataset.theme]);
  const li = await open({ account: { id: 'u_2', username: 'li', role: 'user' } });
  await expect.poll(() => tip(li.page)).toContain('已保存');
  const { page } = await open({ beside: li });
  await expect.poll(() => page.evaluate(() => qv.qvUserById('u_2')?.username)).toBe('li');
  await page.evaluate(() => {
    qv.setTheme('dark');
    qv.onCityChange('苏州市');
  });
  const isSent = () =>
    page.evaluate(() =>
      qv.qvDataSync.rows().some(({ doc }) => (doc as { 'qv-theme'?: string })['qv-theme'] === 'dark'),
    );
  await expect.poll(isSent).toBe(true);
  // Signing in as li first shows that the settings just made do not pass to him. His second turn
  // shows that the visit of 测试员 in between has left nothing behind either.
  for (const [name, city, theme] of [
    ['li', '上海市', 'light'],
    ['测试员', '苏州市', 'dark'],
    ['li', '上海市', 'light'],
  ]) {
    await page.evaluate((name) => {
      qv.qvLogout();
      qv.qvLogin(name, 'green-wave');
    }, name);
    await expect.poll(() => look(page)).toEqual([city, theme]);
  }
});

test('a colleague’s arterial that was open gives way to the work of whoever signs in, and only a deletion is told as one', {
  timeout: 100_000,
}, async ({ open }) => {
  const account = (id: string, username: string) => ({ account: { id, username, role: 'user' } as const });
  const work = (...names: string[]) => ({
    work: {
      lines: names.map((name) => ({ ...WORK_STATE.lines[0], id: name, name })),
      currentLineId: names[0],
    },
  });
  const li = await open({ ...account('u_2', 'li'), ...work('滨江大道') });
  await expect.poll(() => tip(li.page)).toContain('已保存');
  const home = await open({ ...account('u_3', 'wang'), ...work('世纪大道', '张杨路'), beside: li });
  await expect.poll(() => tip(home.page)).toContain('已保存');
  const { page } = li;
  await expect
    .poll(() => page.evaluate(() => qv.qvCloudPull().then(() => !!qv.qvUserById('u_3'))))
    .toBe(true);
  // The last value tells whether the cycle 123, typed during the change of accounts, has ended up
  // in the line that is open now.
  const found = () =>
    page.evaluate(() => [
      document.getElementById('toastMsg')!.textContent,
      qv.configIsDetail(),
      qv.qvCurLine().commonCycle === 123,
    ]);
  const openDetail = () =>
    page.evaluate(() => {
      qv.switchTab('config');
      qv.configShowDetail();
    });

  await openDetail();
  let answer = () => {};
  const patience = new Promise<void>((done) => {
    answer = done;
  });
  // The hold begins before the sign-out, so wang is signed in for a while with none of his lines
  // read from the service.
  await page.route('**/qv_data*', (route) => patience.then(() => route.continue()));
  await page.getByRole('button', { name: '退出' }).click();
  await page.locator('#qvGateU').fill('wang');
  await page.locator('#qvGateP').fill('green-wave');
  await page.locator('#qvGateP').press('Enter');
  // His own work is still on its way.
  await page.locator('#cycleSingle').click();
  await page.keyboard.type('123');
  answer();
  await expect.poll(() => lineNames(page)).toEqual(['世纪大道', '张杨路']);
  // By now the lines of li have given way to those of wang. The message must still be the
  // greeting, because a change of owner must not be announced as a deletion.
  expect(await found()).toEqual(['欢迎回来，wang', false, false]);

  await openDetail();
  home.page.on('dialog', (dialog) => void dialog.accept());
  await home.page.evaluate(() => qv.deleteLine('世纪大道'));
  const read = () => page.evaluate(() => qv.qvDataSync.pull()).then(() => lineNames(page));
  await expect.poll(read).toEqual(['张杨路']);
  // Here a line of his own has really been deleted elsewhere, so the message names it, and the
  // detail view that showed it is closed.
  expect(await found()).toEqual(['干线「世纪大道」已在其他窗口或设备上删除', false, false]);
});

test('who comes back to an unsaved design finds the plans of his own junction there, and follows his arterial', async ({
  open,
}) => {
  const { page } = await open();
  const sent = (text: string) => {
    // The text is looked for anywhere in the JSON of the rows, whatever their kind. In the first
    // call the quotation marks are part of it, so that only a complete string value matches.
    const isSent = () =>
      page.evaluate(
        (text) => qv.qvDataSync.rows().some(({ doc }) => JSON.stringify(doc).includes(text)),
        text,
      );
    return expect.poll(isSent).toBe(true);
  };
  // It files the junctions.
  await page.evaluate(() => qv.optimizeNow());
  await sent('"全天"');
  await page.evaluate(() => {
    qv.openSpotFromLedger(qv.state.spotLedger[0].id);
    // This value is set on the open design without saving it to the ledger. It is what must be
    // found again after the other account's turn.
    qv.spotEnsure().leftTh = 133;
    const { users } = qv.state.__platform!;
    // The copied user gets a password of his own here, unlike the copies in the tests above, which
    // keep green-wave.
    users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', salt: '' }, 'red-wave'));
    qv.qvLogin('李岚', 'red-wave');
    // Nothing is awaited after the sign-in, so these edits land in the state that the sign-in has
    // set up by the time it returns. Both accounts now have a scheme in the same place under
    // different names.
    qv.state.spotLedger[0].schemes![0].name = '李岚的方案';
    for (const it of qv.state.lines[0].intersections) it.name += '（滨江）';
    qv.qvDataSync.sync();
  });
  await sent('李岚的方案');
  await page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  const found = () =>
    page.evaluate(() => {
      const { leftTh, schemes, ctrlMode } = qv.spotEnsure();
      // The expected 133 is the unsaved value, and 全天 is the scheme's name before the other
      // account changed it. With 李岚的方案 here, the design would have taken up a colleague's entry.
      return [leftTh, schemes[0]?.name, ctrlMode];
    });
  await expect.poll(found).toEqual([133, '全天', 'arterial']);
  await page.evaluate(() => qv.spotLedgerSave());
  expect(await page.textContent('#toastMsg')).toContain('沿用干线配时，未写入干线');
});

test('a window leaves the work to another account that signs in beside it, and deletes nothing', async ({
  open,
}) => {
  const work = { lines: [], currentLineId: null, spotLedger: [{ id: 'SL1', name: '甲' }] };
  const { page, url } = await open({ work });
  await expect.poll(() => tip(page)).toContain('已保存');
  // Pages of one browser context share their storage, as two windows of the same browser do. That
  // is how the first window can notice the sign-in in the second.
  const other = await page.context().newPage();
  await other.goto(url);
  await other.evaluate(async () => {
    const { users } = qv.state.__platform!;
    users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', role: 'user', salt: '' }, 'red-wave'));
    const row = {
      pk: '李岚|point|SL2',
      owner: '李岚',
      kind: 'point' as const,
      obj_key: 'SL2',
      deleted: false,
    };
    const doc = { id: 'SL2', name: '乙' };
    await qv.qvCloudData
      .table('qv_data')
      .upsert([{ ...row, doc, updated_at: new Date().toISOString() }], { onConflict: 'pk' });
    qv.qvLogin('李岚', 'red-wave');
  });
  await expect.poll(() => junctions(other)).toEqual(['SL2 乙']);
  await expect.poll(() => page.evaluate(() => qv.qvCurrentUser())).toBeNull();
  // That nothing gets deleted cannot be polled for, as it holds from the start. The pause gives
  // the first window time in which a wrong deletion would be sent.
  await page.waitForTimeout(2500);
  const rows = await other.evaluate(async () => {
    // The rows are chosen by object key and not by owner, so a copy of SL1 filed under 李岚 would
    // show up as well.
    const { data } = await qv.qvCloudData.table('qv_data').select('*').in('obj_key', ['SL1', 'SL2']);
    return data!.map(({ pk, deleted }) => `${pk} ${deleted}`).sort();
  });
  expect(rows).toEqual(['李岚|point|SL2 false', '测试员|point|SL1 false'].sort());
});

test('two who share a browser keep their own work, and all of it, also what one edits while the other signs in', {
  timeout: 100_000,
}, async ({ open }) => {
  const road = (id: string) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` });
  const { page, url } = await open({ work: { lines: [...'abcd'].map(road), currentLineId: 'a' } });
  await expect.poll(() => tip(page)).toContain('已保存');
  const other = await page.context().newPage();
  await other.goto(url);
  await atRest(async () => [...(await storedParts(page))]);

  // It has just read who has signed in, and edits aren't written yet, while the other window stores its own arterials.
  await page.evaluate(() => {
    const { getAll } = IDBIndex.prototype;
    IDBIndex.prototype.getAll = function (...range) {
      const request = getAll.apply(this, range);
      // This listener is attached before the caller receives the request, so it runs ahead of any
      // handler the caller adds. The edits below therefore happen after the data was read but
      // before the program sees it.
      request.addEventListener('success', () => {
        const rows: { key: string; bytes: Uint8Array }[] = request.result;
        // Other reads pass untouched. Only the one whose part with the key cloud already mentions
        // 李岚, stored by the other window, sets off the edits.
        if (
          !rows.some(({ key, bytes }) => key === 'cloud' && new TextDecoder().decode(bytes).includes('李岚'))
        )
          return;
        // Putting the original method back first makes this happen only once.
        IDBIndex.prototype.getAll = getAll;
        qv.state.lines[1].intersections[0].roadWidth = 44;
        qv.saveCurrentPlanExec(0, '早高峰');
        // The loop blocks the page's only script thread for two seconds, so no timer or handler
        // can store the edits meanwhile. That is longer than the half second by which the other
        // window's reads are delayed.
        const end = performance.now() + 2000;
        while (performance.now() < end);
      });
      return request;
    };
  });
  await other.route('**/qv_data*', async (route) => {
    // The account is stored before its arterials have come.
    if (route.request().method() === 'GET') await new Promise((done) => setTimeout(done, 500));
    await route.continue();
  });
  await other.evaluate(
    async (lines) => {
      const { users } = qv.state.__platform!;
      users.push(
        qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', role: 'user', salt: '' }, 'red-wave'),
      );
      const row = {
        owner: '李岚',
        kind: 'line' as const,
        deleted: false,
        updated_at: new Date().toISOString(),
      };
      const rows = lines.map((doc) => ({ ...row, pk: `李岚|line|${doc.id}`, obj_key: doc.id, doc }));
      await qv.qvCloudData.table('qv_data').upsert(rows, { onConflict: 'pk' });
      qv.qvLogin('李岚', 'red-wave');
    },
    [...'xyz'].map(road),
  );
  const work = (window: Page) =>
    atRest(() =>
      window.evaluate(() => {
        const { lines, savedPlans } = qv.state;
        const names = [...lines, ...savedPlans].map(({ name }) => name).sort();
        // An absent username joins as an empty text, so a window without a user yields a string
        // that starts with a space. The first check below relies on this.
        return [qv.qvCurrentUser()?.username, ...names].join(' ');
      }),
    );
  await expect.poll(() => work(page)).toMatch(/^ /);
  await expect.poll(() => work(other)).toBe('李岚 x路 y路 z路');

  // Now the first comes back, and the other saves a plan before that is stored.
  const isBack = page.evaluate(() => {
    qv.qvLogin('测试员', 'green-wave');
    const end = performance.now() + 1500;
    while (performance.now() < end);
  });
  await other.evaluate(() => qv.saveCurrentPlanExec(0, '晚高峰'));
  await isBack;
  const mine = '测试员 a路 b路 c路 d路 早高峰';
  await expect.poll(() => work(page)).toBe(mine);
  // The road width was changed directly in the state just before the account was switched, so it
  // is the edit most easily lost. The names compared above would not reveal that.
  expect(await page.evaluate(() => qv.lineById('b')!.intersections[0].roadWidth)).toBe(44);
  await page.reload();
  await expect.poll(() => work(page)).toBe(mine);
  await expect.poll(() => page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);

  await other.evaluate(() => qv.qvLogin('李岚', 'red-wave'));
  await expect.poll(() => work(other)).toBe('李岚 x路 y路 z路 晚高峰');
  const stored = await other.evaluate(async () => {
    const { data } = await qv.qvCloudData.table('qv_data').select('*');
    const own = data!.filter(({ kind, deleted }) => !deleted && (kind === 'line' || kind === 'plan'));
    return own.map(({ owner, doc }) => `${owner} ${(doc as Partial<Line>).name}`).sort();
  });
  // Each name gets its owner in front: 李岚 with x路 y路 becomes 李岚 x路 and 李岚 y路. Work filed under the
  // wrong account would thus differ even if all names were present.
  const names = (owner: string, all: string) => all.split(' ').map((name) => `${owner} ${name}`);
  expect(stored).toEqual(
    [...names('测试员', 'a路 b路 c路 d路 早高峰'), ...names('李岚', 'x路 y路 z路 晚高峰')].sort(),
  );
});

// The first value only completes the title. The second chooses the moment at which the other
// window is stalled.
test.for([
  ['has just come', false],
  ['is about to be stored', true],
] as const)(
  'who signs in beside a colleague whose own work %s gets none of it, nor what a third one had left',
  {
    timeout: 100_000,
  },
  async ([, isCompared], { open }) => {
    const road = (id: string) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` });
    const { page, url } = await open({ work: { lines: [road('a')], currentLineId: 'a' } });
    await expect.poll(() => tip(page)).toContain('已保存');
    const other = await page.context().newPage();
    await other.goto(url);
    await expect.poll(() => atRest(() => other.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);

    let [hasLeft, hasCome] = [() => {}, () => {}];
    // Each window has a promise of its own, so their reads can be released one after the other.
    // Promise executors run at once, so both callbacks are already the resolving ones when the
    // routes are set.
    const patience = new Map([
      [other, new Promise<void>((done) => (hasLeft = done))],
      [page, new Promise<void>((done) => (hasCome = done))],
    ]);
    for (const [window, answer] of patience)
      await window.route('**/qv_data*', async (route) => {
        // Only reads wait. The rows for both colleagues can therefore be written below while
        // neither window is able to fetch them.
        if (route.request().method() === 'GET') await answer;
        await route.continue();
      });
    // Listening has to begin before the script is started, or the message could pass unnoticed.
    const isHeld = other.waitForEvent('console', (message) => message.text() === 'held');
    await other.evaluate(
      async ([isCompared, ...work]) => {
        const { users } = qv.state.__platform!;
        const { transaction } = IDBDatabase.prototype;
        const rows = work.map((doc, i) => {
          // Index 0 gives u_2, 李岚 with line x, and index 1 gives u_3, 王芳 with line y.
          const [id, owner] = [`u_${i + 2}`, ['李岚', '王芳'][i]];
          users.push(qv.qvSetPwd({ ...users[0], id, username: owner, role: 'user', salt: '' }, 'red-wave'));
          const row = { owner, kind: 'line' as const, obj_key: doc.id, doc, deleted: false };
          return { ...row, pk: `${owner}|line|${doc.id}`, updated_at: new Date().toISOString() };
        });
        qv.savePlatform();
        await qv.qvCloudData.table('qv_data').upsert(rows, { onConflict: 'pk' });
        const hold = () => {
          // Until line x is in the state there is nothing to stall for. After that the timer and
          // the replaced method are both undone, so the stall happens once.
          if (!qv.lineById('x')) return;
          clearInterval(timer);
          IDBDatabase.prototype.transaction = transaction;
          console.log('held');
          const end = performance.now() + 2500;
          while (performance.now() < end);
        };
        // Without a comparison, a repeated check catches x soon after it has entered the state.
        // Otherwise the stall waits for the next writing transaction, just before it is opened.
        const timer = isCompared ? 0 : setInterval(hold);
        if (isCompared)
          IDBDatabase.prototype.transaction = function (...args) {
            if (args[1] === 'readwrite') hold();
            return transaction.apply(this, args);
          };
        qv.qvLogin('李岚', 'red-wave');
      },
      [isCompared, road('x'), road('y')] as const,
    );
    const user = (window: Page) => window.evaluate(() => qv.qvCurrentUser()?.username);
    await expect.poll(() => user(page)).toBeUndefined();
    // The order matters: the other window receives x and stalls, 王芳 signs in here during the
    // stall, and only when storage has settled may this window read her line.
    hasLeft();
    await isHeld;
    await page.evaluate(() => qv.qvLogin('王芳', 'red-wave'));
    await expect.poll(() => user(other)).toBeUndefined();
    await atRest(async () => [...(await storedParts(page))]);
    hasCome();
    await expect.poll(() => lineNames(page)).toEqual(['y路']);
    // The names are read once more at rest, since a line of 李岚 or the first account could still
    // slip in after the poll has succeeded.
    expect(await atRest(() => lineNames(page))).toEqual(['y路']);
  },
);

test('what is deleted just before somebody else signs in stays deleted, also when something has taken its place', async ({
  open,
}) => {
  const spotLedger = ['甲', '乙'].map((name) => ({ id: name, name }));
  const { page } = await open({ work: { spotLedger } });
  await expect.poll(() => tip(page)).toContain('已保存');
  await page.evaluate(() => {
    // 丙 takes the position of 乙 and the list keeps its length of two, so neither the count nor the
    // index gives the deletion away.
    qv.state.spotLedger = [qv.state.spotLedger[0], { id: '丙', name: '丙' }];
    qv.qvDataSync.sync();
    const { users } = qv.state.__platform!;
    users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', salt: '' }, 'red-wave'));
    // Both sign-ins follow in the same run of the script, leaving no pause in which the deletion
    // could be sent before the state is exchanged.
    qv.qvLogin('李岚', 'red-wave');
    qv.qvLogin('测试员', 'green-wave');
  });
  const rows = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('*').in('obj_key', ['甲', '乙', '丙']);
      return data!.map(({ obj_key, deleted }) => `${obj_key} ${deleted}`).sort();
    });
  // A deleted row remains in the table with its mark set. The order is that of the character
  // codes, as the rows are sorted as text.
  await expect.poll(rows).toEqual(['丙 false', '乙 true', '甲 false']);
});
