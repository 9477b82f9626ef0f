/** One account's work follows it from one machine to the next. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { junctions, lineNames, onEach, pull, rename, tip, twoComputers } from './computers.ts';
import { expect, test, WORK_STATE } from './support.ts';

/**
 * The browser provides qv, not Node. It can be used only inside functions that run in the page,
 * such as those given to evaluate; this declaration just gives them types.
 */
declare const qv: Registry;

// Three machines take part: office saves, home joins and both go on apart, and fresh joins last
// with nothing of its own, so what it shows is what the account holds.
test('work goes from the office to home and back, though the network fails on the way', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await expect.poll(() => tip(office.page)).toContain('云端同步：已保存');

  // Home starts without work, so the arterial that it lists next can only have come from what the
  // office has saved. That is why the office is awaited first.
  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  await expect.poll(() => tip(home.page)).toContain('已加载 1 条干线');

  // The office goes on without a network, and its page is closed before that is back.
  await office.page.context().setOffline(true);
  await rename(office.page, 'line-yanggao', '杨高中路（办公室）');
  // With void the function returns undefined, so evaluate neither waits for a promise nor has to
  // serialise a result.
  await office.page.evaluate(() => void qv.qvBeginLine('上海市'));
  // The failed attempt has to be over before home adds its own line. Otherwise the two would not
  // be known to have worked apart.
  await expect.poll(() => tip(office.page)).toContain('云端同步失败');
  await home.page.evaluate(() => void qv.qvBeginLine('上海市'));
  await expect.poll(() => tip(home.page)).toContain('已保存 1 条');

  await office.page.context().setOffline(false);
  // The reload throws away the page's memory. The new name and the new line, made without a
  // network, must have been kept elsewhere on that machine to appear below.
  await office.page.reload();
  // Both have made a first line of that name; which of them keeps it is the same everywhere.
  const all = ['干线1', '干线2', '杨高中路（办公室）'];
  await expect.poll(() => lineNames(office.page)).toEqual(all);
  // Pairs each id with its name. The names alone would agree even if two machines had given 干线1
  // and 干线2 to opposite lines; sorting takes the order of the list out of the comparison.
  const named = (page: Page) =>
    page.evaluate(() => qv.state.lines.map(({ id, name }) => `${id} ${name}`).sort());
  // Each attempt pulls again, since the office's rows may reach the cloud only after the first
  // pull.
  await expect.poll(() => pull(home).then(() => lineNames(home.page))).toEqual(all);
  const fresh = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(fresh.page)).toEqual(all);
  for (const { page } of [office, home]) expect(await named(page)).toEqual(await named(fresh.page));

  // Saved, closed, and gone home. A long plan history is more than a page can send while it closes.
  const pulled = async (): Promise<unknown[]> => {
    await pull(home);
    // The history may still be absent; the count is then undefined, which doesn't match 40, and
    // the poll goes on instead of throwing.
    const count = await home.page.evaluate(() => qv.lineById('line-yanggao')!.history?.length);
    return [...(await lineNames(home.page)), count];
  };
  await fresh.page.evaluate(() => {
    // 40 entries of 3000 characters are 120,000 characters. At three bytes each in UTF-8 that
    // makes 360,000 bytes, well over the 64 KiB that browsers allow for requests outliving their
    // page.
    const note = '。'.repeat(3000);
    qv.lineById('line-yanggao')!.history = Array.from({ length: 40 }, (_, n) => ({
      id: `h${n}`,
      ts: n,
      note,
    }));
    qv.selectLine('line-yanggao');
  });
  // The long history has to be at home before the page closes, so that the name is the one change
  // still under way.
  await expect.poll(pulled).toEqual([...all, 40]);
  await rename(fresh.page, 'line-yanggao', '杨高中路（最后）');
  // Leaves the page right after the renaming, with no wait for a save in between. Waiting here
  // would take away the case that is tested.
  await fresh.page.evaluate(() => location.assign('about:blank'));
  // The 40 must still be there: a last save that brought the name but dropped the history would
  // fail here.
  await expect.poll(pulled).toEqual(['干线1', '干线2', '杨高中路（最后）', 40]);
});

test('the later edit counts although a clock is a day ahead, and after a lost answer the line tells that all is well', {
  timeout: 100_000,
}, async ({ open }) => {
  const ahead = await open({
    // An init script runs before the scripts of the page itself, so the app reads the shifted
    // clock from its start.
    before: (page) =>
      page.addInitScript(() => {
        // The real function is taken out first; a replacement that called Date.now itself would
        // recurse without end. The shift is 24 × 60 × 60 × 1000 = 86,400,000 ms.
        const { now } = Date;
        Date.now = () => now() + 86_400_000;
      }),
  });
  await expect.poll(() => tip(ahead.page)).toContain('已保存');
  const home = await open({ beside: ahead, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  // This text says 已保存 already, so looking for that word would not show that the renaming has been
  // saved. Only a text that differs from this one does.
  const saved = await tip(ahead.page);
  await rename(ahead.page, 'line-yanggao', '杨高中路（早）');
  await expect.poll(() => tip(ahead.page)).not.toBe(saved);
  // Puts the second edit at least 1.5 s after the first in real time, while by the clocks of the
  // two machines it is nearly a day earlier.
  await home.page.waitForTimeout(1500);

  // It arrives, but nobody hears of it.
  let isLost = false;
  await home.page.route('**/qv_data*', async (route) => {
    if (!isLost && route.request().method() === 'POST') {
      // Set before the first await, so that another POST that comes meanwhile passes. Exactly one
      // answer gets lost.
      isLost = true;
      // route.fetch really sends the request, so the row is stored; the abort that follows lets
      // the page see nothing but a network failure.
      await route.fetch();
      await route.abort();
    } else await route.continue();
  });
  await rename(home.page, 'line-yanggao', '杨高中路（晚）');
  await expect.poll(() => tip(home.page)).toContain('云端同步失败');
  // Nothing in the test asks for another attempt. The longer limit leaves the page time to recover
  // by itself.
  await expect.poll(() => tip(home.page), { timeout: 20_000 }).toContain('已加载 1 条干线');
  for (const { page } of [ahead, home]) {
    // Drops whatever pull resolves to, so that it need not be serialised on its way out of the
    // page.
    await page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
    expect(await lineNames(page)).toEqual(['杨高中路（晚）']);
  }
});

test('what is open follows the other machine, and neither looking at work nor receiving it is an edit', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines;
  // Same content under another id and name, so one arterial can be looked at and edited while the
  // other stays as it was.
  const office = await open({ work: { lines: [line, { ...line, id: 'line-2', name: '张杨路' }] } });
  const id = await office.page.evaluate(() => {
    qv.openLineDetail('line-2');
    qv.closeLineDetail();
    // As lines come that nobody has looked at.
    const { intersections } = qv.qvCurLine();
    // The junctions above were taken from the line that was current until here. Their green times
    // go after the switch, so they are missing from a line that is no longer the current one.
    qv.selectLine('line-yanggao');
    for (const it of intersections) delete it.greenTime;
    qv.lineToSpotSync(qv.qvCurLine());
    const [entry] = qv.state.spotLedger;
    qv.openSpotFromLedger(entry.id);
    return entry.id;
  });
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['张杨路', '杨高中路']);
  // Reads the table itself, not what the page keeps of it. Any write that renews updated_at shows;
  // the order by pk makes two readings comparable, and configuration rows don't count.
  const versions = () =>
    home.page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('pk,updated_at').order('pk');
      return data!.filter(({ pk }) => !pk!.includes('config'));
    });

  await expect.poll(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  let before = await versions();
  // Each attempt replaces before with a newer reading, and the poll ends when two readings 1.5 s
  // apart are equal. What before holds then is the settled state that the next check compares
  // with.
  const isQuiet = async () => {
    const last = JSON.stringify(before);
    await home.page.waitForTimeout(1500);
    before = await versions();
    return JSON.stringify(before) === last;
  };
  await expect.poll(isQuiet).toBe(true);
  await home.page.evaluate(() => {
    qv.openLineDetail('line-2');
    qv.closeLineDetail();
  });
  // A save that should not happen needs time to show. Compared at once, the versions would be
  // equal even if looking had caused one.
  await home.page.waitForTimeout(1500);
  expect(await versions()).toEqual(before);

  // The id goes in as an argument, because a function given to evaluate is sent as source text and
  // loses the variables around it.
  await home.page.evaluate((id) => {
    qv.ldPhaseTime(0, 0, '41');
    qv.openSpotFromLedger(id);
    qv.state.spot!.yellow = 4;
    qv.spotLedgerSave();
  }, id);
  // The plan history notes a change a moment later.
  await home.page.waitForTimeout(3500);
  const edited = await versions();
  await pull(office);
  // The office has the new yellow time, yet its open design doesn't count as changed by the user.
  expect(await office.page.evaluate(() => [qv.spotEnsure().yellow, qv.qvSpotDirty()])).toEqual([4, false]);
  // As long as the wait after the edit itself, so that a plan history noted by the receiving
  // machine would be in the table by now.
  await office.page.waitForTimeout(3500);
  expect(await versions()).toEqual(edited);

  // Whoever is in the middle of an edit hears that a later one has taken its place.
  const widen = ({ page }: typeof office, width: string) =>
    page.evaluate((width) => {
      qv.openLineDetail('line-2');
      qv.ldSetIt(0, 'roadWidth', width);
    }, width);
  await widen(office, '33');
  // 33 must be stored before home writes 35. Only then is home's edit surely the later one, which
  // the office has to be told about.
  await expect.poll(versions).not.toEqual(edited);
  await widen(home, '35');
  const told = async () => {
    await pull(office);
    return office.page.textContent('#toastMsg');
  };
  await expect.poll(told, { timeout: 10_000 }).toContain('「张杨路」刚在其他设备上保存');

  // What is typed there stays unsaved: leaving it takes that back, and nothing that has come.
  const widths = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.lineById('line-2')!.intersections.map(({ roadWidth }) => roadWidth);
    });
  // The two edits are in different junctions of one arterial, indexes 2 and 3, so neither has a
  // reason to displace the other.
  await office.page.evaluate(() => qv.ldSetIt(2, 'roadWidth', '37'));
  await home.page.evaluate(() => qv.ldSetIt(3, 'roadWidth', '39'));
  // Where both have written at the same moment, the one whose edit was covered tells it once more when it next reads.
  await expect.poll(() => widths(home).then(() => widths(office))).toEqual([35, 30, 37, 39, 30]);
  await office.page.locator('#lineDetailModal .close-btn').click();
  await office.page.getByRole('button', { name: '不保存关闭' }).click();
  // Only index 2 goes back, from 37 to 30. The 35 and the 39 came from home and have to survive
  // the discarding.
  const left = [35, 30, 30, 39, 30];
  await expect.poll(() => onEach([office, home], widths)).toEqual([left, left]);
});

test.for([
  ['干线详情', () => qv.openLineDetail('line-yanggao')],
  [
    '计算确认',
    () => {
      qv.selectLine('line-yanggao');
      qv.configShowDetail();
    },
  ],
] as const)(
  "an arterial stays current that is open in %s while the account's work comes",
  async ([, begin], { open }) => {
    const [line] = WORK_STATE.lines;
    // The arterial that gets opened stands second. If the arriving work made the page fall back to
    // the first in the list, the name would be 张杨路.
    const work = { lines: [{ ...line, id: 'line-1', name: '张杨路' }, line] };
    const office = await open({ work });
    await expect.poll(() => tip(office.page)).toContain('已保存');
    // Takes the resolve function out of the promise. A promise runs its executor at once, so the
    // empty function has been replaced before anybody calls it.
    let answer = () => {};
    const patience = new Promise<void>((done) => {
      answer = done;
    });
    const { page } = await open({
      ...{ beside: office, work },
      // Holds back each request for the account's rows until answer() is called; the arterial can
      // thus be opened while none of them has arrived.
      before: (page) => page.route('**/qv_data*', (route) => patience.then(() => route.continue())),
    });
    await page.evaluate(begin);
    answer();
    await expect.poll(() => tip(page)).toContain('已加载 2 条干线');
    expect(await page.evaluate(() => qv.qvCurLine().name)).toBe('杨高中路');
  },
);

test('a design that is being edited takes in what another computer saves of its junction, and saves both', {
  timeout: 100_000,
}, async ({ open }) => {
  const office = await open();
  const id = await office.page.evaluate(() => {
    qv.optimizeNow();
    return qv.state.spotLedger[0].id;
  });
  await expect.poll(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  const home = await open({ beside: office, work: null });
  await expect
    .poll(() => pull(home).then(() => home.page.evaluate(() => qv.state.spotLedger.length)))
    .toBeGreaterThan(0);
  // These changes stay unsaved in the office's open design while home edits the same junction and
  // saves.
  await office.page.evaluate((id) => {
    qv.openSpotFromLedger(id);
    const s = qv.spotEnsure();
    Object.assign(s.arms.N.lanes[1], { q: 321 });
    s.yellow = 5;
    qv.spotShow();
  }, id);
  await home.page.evaluate((id) => {
    qv.openSpotFromLedger(id);
    qv.spotAddLane('N');
    qv.spotAddLane('E');
    Object.assign(qv.spotEnsure(), { yellow: 4, allRed: 1 });
    qv.spotLedgerSave();
  }, id);
  const design = () => {
    const { arms, yellow, allRed } = qv.spotEnsure();
    return [arms.N.lanes.length, arms.N.lanes[1].q, arms.E.lanes.length, yellow, allRed];
  };
  // Home's extra lanes make five in the north and in the east, and its all-red time is 1; the
  // office's flow of 321 stays. Yellow was changed on both, 5 here and 4 there, and the open
  // design keeps its own 5.
  const both = [5, 321, 5, 5, 1];
  const timings = () =>
    JSON.stringify(qv.state.lines.map((line) => line.intersections.map((it) => it.phases)));
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(design)), { timeout: 20_000 })
    .toEqual(both);
  // The message names where the two have met: the north approach, changed by both in different
  // ways, and the yellow time.
  expect(await office.page.textContent('#toastMsg')).toContain('「北进口」、黄灯');
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(timings)))
    .toBe(await home.page.evaluate(timings));
  // Until now the merged design is only in the office. Saving it has to bring home the same five
  // values.
  await office.page.evaluate(() => void qv.spotLedgerSave());
  const arrived = () => pull(home).then(() => home.page.evaluate(design));
  await expect.poll(arrived, { timeout: 20_000 }).toEqual(both);
});

test('an open junction follows what another computer saves of it, also when that takes another one out of its arterial', async ({
  open,
}) => {
  const { office, home } = await twoComputers(open);
  await office.page.evaluate(() => {
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
  });
  const look = () =>
    home.page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return [qv.qvCurLine().intersections.length, qv.state.spotLedger.length, qv.spotEnsure().leftTh];
    });
  await expect.poll(look).toEqual([5, 5, 100]);
  // Opens the fifth junction, so the one that is taken out at index 1 lies before it and moves it
  // to index 3. The open design has to follow its entry, not its position.
  await home.page.evaluate(() => qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[4])!.id));
  await office.page.evaluate(() => {
    qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[4])!.id);
    qv.spotEnsure().leftTh = 94;
    qv.spotLedgerSave();
    qv.ldDelIt(1);
  });
  // The arterial loses a junction, but the ledger keeps all five entries, and the new threshold of
  // 94 is in the open design.
  await expect.poll(look).toEqual([4, 5, 94]);
});

test('an account finds its city and its theme on a new machine, and its work in sight', async ({ open }) => {
  const [line] = WORK_STATE.lines;
  // Hides the imported helper of that name within this test. A hundredth of a degree of latitude
  // is about 1.1 km, which fits the distances 0 and 1100.
  const junctions = [31.3, 31.31].map((lat, i) => ({
    name: `人民路${i}`,
    distance: i * 1100,
    lat,
    lng: 120.62,
  }));
  const work = {
    lines: [{ ...line, prov: '江苏省', city: '苏州市', intersections: junctions }],
    city: '苏州市',
  };
  const office = await open({ work });
  await office.page.evaluate(() => {
    qv.onCityChange('苏州市');
    qv.setTheme('dark');
  });
  await expect.poll(() => tip(office.page)).toContain('已保存');
  // The text may stem from the first save, so city and theme get some time to go out before the
  // next machine starts.
  await office.page.waitForTimeout(1500);

  const { page } = await open({ beside: office, work: null });
  await expect.poll(() => page.locator('#cityPickLabel').textContent()).toBe('苏州市');
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  expect(await page.evaluate(() => qv.qvCityLines().map(({ name }) => name))).toEqual(['杨高中路']);
});

test('rows of an old form are read once and for all', async ({ open }) => {
  const work = { lines: [], currentLineId: null };
  const { page } = await open({ signedOut: true, work });
  await page.waitForSelector('html[data-ready]');
  await expect.poll(() => page.evaluate(() => qv.qvCloudState().pulled)).toBe(true);
  const row = {
    owner: '测试员',
    owner_name: '',
    name: '',
    updated_at: '2026-01-01T00:00:00.000Z',
    deleted: false,
  };
  // Neither document has an id, and that of the line is empty. What identifies them is in obj_key
  // and in the last part of pk.
  const rows = [
    { ...row, pk: '测试员|point|pt_甲', kind: 'point', obj_key: 'pt_甲', doc: { name: '甲' } },
    { ...row, pk: '测试员|line|L1', kind: 'line', obj_key: 'L1', doc: {} },
  ];
  const keys = (): Promise<string[]> =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('pk').order('pk');
      return data!.map(({ pk }) => pk!).filter((pk) => !pk.includes('config'));
    });
  await page.evaluate(async (found) => {
    await qv.qvCloudData.table('qv_data').upsert(found as never, { onConflict: 'pk' });
    const rights = { pages: ['all'], editPages: ['all'], btnPages: ['all'], canEdit: true, active: true };
    qv.state.__platform!.users = [
      qv.qvSetPwd({ id: 'u_1', username: '测试员', role: 'admin', ...rights }, 'green-wave'),
    ];
    await qv.qvCloudPull();
    qv.qvLogin('测试员', 'green-wave');
  }, rows);
  // The id pt_甲 is not in the document, so it must have been taken from the row. The empty line
  // doesn't count in the 1 that is saved.
  await expect.poll(() => junctions(page)).toEqual(['pt_甲 甲']);
  await expect.poll(() => tip(page)).toContain('已保存 1 条');
  await page.waitForTimeout(1500);
  // The same two keys as before: reading has neither written the rows again under other keys nor
  // removed the empty one.
  expect(await keys()).toEqual(rows.map(({ pk }) => pk).sort());
});

test('a renamed account keeps its work, also what its open page saves under the old name', async ({
  open,
}) => {
  const work = { lines: [], currentLineId: null };
  const admin = await open({ work });
  /** As the console does it. */
  const account = (username: string) =>
    admin.page.evaluate((name) => {
      const users = qv.state.__platform!.users;
      const user = users.find(({ id }) => id === 'u_2');
      // Has to run before username is overwritten below, as it needs the old name beside the new
      // one. On the first call there is no u_2 yet, and the account is made instead.
      if (user) qv.qvRenameMark(user.id, user.username, name);
      else users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', role: 'user', salt: '' }, 'red-wave'));
      users.find(({ id }) => id === 'u_2')!.username = name;
      qv.savePlatform();
      return qv.qvCloudPush();
    }, username);
  const signIn = (page: Page, username: string) =>
    page.evaluate(async (name) => {
      // The account was made or renamed on another page, so this one has to fetch the accounts
      // before it can sign in.
      await qv.qvCloudPull();
      if (!qv.qvLogin(name, 'red-wave')) throw new Error(`${name} is not let in`);
    }, username);
  const save = (page: Page, name: string) =>
    page.evaluate((text) => {
      // Replaces the whole ledger by one entry with a fixed id. With an empty ledger the first
      // entry is undefined, and spreading that adds nothing.
      qv.state.spotLedger = [{ ...qv.state.spotLedger[0], id: 'SL1', name: text }];
    }, name);
  // Asks by key and not by owner, so a row left behind under an earlier name would appear as a
  // second one.
  const rows = () =>
    admin.page.evaluate(async () =>
      (await qv.qvCloudData.table('qv_data').select('*').in('obj_key', ['SL1'])).data!.map(
        ({ owner, doc }) =>
          `${owner} ${(doc as { name?: string }).name} ${(doc as { __creator?: string }).__creator}`,
      ),
    );

  await account('李岚');
  const { page } = await open({ beside: admin, work });
  await signIn(page, '李岚');
  await expect.poll(() => tip(page)).not.toContain('正在加载');
  await save(page, '甲');
  await expect.poll(rows).toEqual(['李岚 甲 李岚']);
  // From here on it is told what held just before the renaming.
  await page.route('**/qv_accounts*', async (route) => {
    const response = await route.fetch();
    // Puts the old name back into each answer about accounts, which keeps this page unaware of the
    // renaming while the table already has the new name.
    await route.fulfill({ response, body: (await response.text()).replaceAll('李澜', '李岚') });
  });
  await account('李澜');
  await expect.poll(rows).toEqual(['李澜 甲 李澜']);
  await save(page, '乙');
  // Only asks that the row be there, since the one under the new name may stand beside it. Once
  // the page learns its name, a single row must remain.
  await expect.poll(rows).toContain('李岚 乙 李岚');
  await page.unroute('**/qv_accounts*');
  await save(page, '丙');
  await expect.poll(rows).toEqual(['李澜 丙 李澜']);
  // Renamed once more, it finds that on any machine.
  await account('李蓝');
  // The administrator's page has held none of this work. Signing in there shows that the move
  // doesn't depend on the machine where the work was made.
  await signIn(admin.page, '李蓝');
  await expect.poll(rows).toEqual(['李蓝 丙 李蓝']);
  await signIn(page, '李蓝');
  await expect
    .poll(() => page.evaluate(() => qv.state.spotLedger.map((e) => `${e.name} ${e.__creator}`)))
    .toEqual(['丙 李蓝']);
});
