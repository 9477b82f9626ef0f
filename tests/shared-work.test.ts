/** One account's work on several machines, which share nothing but the data service. */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { whyUnfitFromLine } from '../app/core/junction/phases-fit.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { atRest, expect, type Opened, type OpenOptions, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

const tip = (page: Page): Promise<string | null> => page.locator('#cloudSyncTip').textContent();
const junctions = (page: Page): Promise<string[]> =>
  page.evaluate(() =>
    qv.state.spotLedger
      .filter((entry) => !entry.__sharedRef)
      .map(({ id, name }) => `${id} ${name}`)
      .sort(),
  );
const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => qv.state.lines.map(({ name }) => name).sort());

/** Two computers on which an account has the same work. */
async function twoComputers(
  open: (options?: OpenOptions) => Promise<Opened>,
): Promise<{ office: Opened; home: Opened }> {
  const office = await open();
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  return { office, home };
}
const isOffline = ({ page }: Opened, is: boolean): Promise<void> => page.context().setOffline(is);

/** What a save does: the record changes, the keeper finds it. */
const rename = (page: Page, id: string, name: string): Promise<void> =>
  page.evaluate(
    ([id, name]) => {
      qv.lineById(id)!.name = name;
      qv.selectLine(id);
    },
    [id, name],
  );

test('work goes from the office to home and back, though the network fails on the way', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await expect.poll(() => tip(office.page)).toContain('云端同步：已保存');

  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  await expect.poll(() => tip(home.page)).toContain('已加载 1 条干线');

  // The office goes on without a network, and its page is closed before that is back.
  await office.page.context().setOffline(true);
  await rename(office.page, 'line-yanggao', '杨高中路（办公室）');
  await office.page.evaluate(() => void qv.qvBeginLine('上海市'));
  await expect.poll(() => tip(office.page)).toContain('云端同步失败');
  await home.page.evaluate(() => void qv.qvBeginLine('上海市'));
  await expect.poll(() => tip(home.page)).toContain('已保存 1 条');

  await office.page.context().setOffline(false);
  await office.page.reload();
  // Both have made a first line of that name; which of them keeps it is the same everywhere.
  const all = ['干线1', '干线2', '杨高中路（办公室）'];
  await expect.poll(() => lineNames(office.page)).toEqual(all);
  const pull = (page: Page) => page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
  const named = (page: Page) =>
    page.evaluate(() => qv.state.lines.map(({ id, name }) => `${id} ${name}`).sort());
  await expect.poll(() => pull(home.page).then(() => lineNames(home.page))).toEqual(all);
  const fresh = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(fresh.page)).toEqual(all);
  for (const { page } of [office, home]) expect(await named(page)).toEqual(await named(fresh.page));

  // Saved, closed, and gone home. A long plan history is more than a page can send while it closes.
  const pulled = async (): Promise<unknown[]> => {
    await pull(home.page);
    const count = await home.page.evaluate(() => qv.lineById('line-yanggao')!.history?.length);
    return [...(await lineNames(home.page)), count];
  };
  await fresh.page.evaluate(() => {
    const note = '。'.repeat(3000);
    qv.lineById('line-yanggao')!.history = Array.from({ length: 40 }, (_, n) => ({
      id: `h${n}`,
      ts: n,
      note,
    }));
    qv.selectLine('line-yanggao');
  });
  await expect.poll(pulled).toEqual([...all, 40]);
  await rename(fresh.page, 'line-yanggao', '杨高中路（最后）');
  await fresh.page.evaluate(() => location.assign('about:blank'));
  await expect.poll(pulled).toEqual(['干线1', '干线2', '杨高中路（最后）', 40]);
});

test('the later edit counts although a clock is a day ahead, and after a lost answer the line tells that all is well', {
  timeout: 100_000,
}, async ({ open }) => {
  const ahead = await open({
    before: (page) =>
      page.addInitScript(() => {
        const { now } = Date;
        Date.now = () => now() + 86_400_000;
      }),
  });
  await expect.poll(() => tip(ahead.page)).toContain('已保存');
  const home = await open({ beside: ahead, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  const saved = await tip(ahead.page);
  await rename(ahead.page, 'line-yanggao', '杨高中路（早）');
  await expect.poll(() => tip(ahead.page)).not.toBe(saved);
  await home.page.waitForTimeout(1500);

  // It arrives, but nobody hears of it.
  let isLost = false;
  await home.page.route('**/qv_data*', async (route) => {
    if (!isLost && route.request().method() === 'POST') {
      isLost = true;
      await route.fetch();
      await route.abort();
    } else await route.continue();
  });
  await rename(home.page, 'line-yanggao', '杨高中路（晚）');
  await expect.poll(() => tip(home.page)).toContain('云端同步失败');
  await expect.poll(() => tip(home.page), { timeout: 20_000 }).toContain('已加载 1 条干线');
  for (const { page } of [ahead, home]) {
    await page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
    expect(await lineNames(page)).toEqual(['杨高中路（晚）']);
  }
});

test('what an account could not send when it left goes with whoever signs in next on that machine', {
  timeout: 100_000,
}, async ({ open }) => {
  const lines = [...'abcdef'].map((id) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` }));
  const account = { id: 'u_2', username: 'li', role: 'user' } as const;
  let hasBegun = false;
  const { page, ...first } = await open({
    ...{ account, work: { lines } },
    before: (page) =>
      page.route('**/qv_data*', async (route) => {
        if (route.request().method() !== 'POST') return route.continue();
        const rows = (route.request().postDataJSON() as unknown[]).slice(0, 3);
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
    qv.state.__platform!.users.push({ ...user, id: 'u_3', username: 'wang' });
    qv.savePlatform();
  });
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvLogin('wang', 'green-wave'));
  const there = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('pk').order('pk');
      return data!.map(({ pk }) => pk).filter((pk) => pk!.includes('line'));
    });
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
  await page.route('**/.cloud/**', (route) => patience.then(() => route.continue()));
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
    before: (page) => page.route('**/geocode/regeo*', (route) => patience.then(() => route.continue())),
  });
  await expect.poll(() => page.evaluate(() => !!qv.qvUserById('u_2') && !!qv.qvUserById('u_4'))).toBe(true);
  await page.evaluate(() => {
    // Everybody begins with the same arterials, and may call them otherwise.
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
    qv.addLine();
    for (const n of [1, 2, 3]) qv.qvDoAddPoint({ lat: 31.3 + n / 200, lng: 121.4 }, 'add', `路口${n}`);
  });
  await expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);

  // One who has no work yet looks at that, while the map still tells the names of its junctions.
  await page.evaluate(() => {
    qv.qvLogin('zhao', 'green-wave');
    for (const tab of ['monitor', 'config']) qv.switchTab(tab);
    for (const { id } of qv.state.lines) qv.selectLine(id);
  });
  answer();
  const name = () => page.evaluate(() => qv.state.lines[1]?.intersections[0].name);
  await expect.poll(name).toContain('交叉口');
  const rows = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('*').in('owner', ['li', 'zhao']);
      const work = data!.filter(({ kind }) => kind !== 'config');
      return work.map(({ pk, doc }) => [pk, (doc as Partial<Line>).intersections?.[0].roadWidth]);
    });
  await page.evaluate(() => qv.qvLogin('li', 'green-wave'));
  await expect.poll(() => lineNames(page)).toEqual(['杨高中路']);
  // Whatever counts as somebody's own goes out with the next edit at the latest.
  await page.evaluate(() => qv.ldSetIt(0, 'roadWidth', '37'));
  await expect.poll(() => atRest(rows)).toEqual([['li|line|line-yanggao', 37]]);
});

test('a file that is opened on a shared machine is its user’s, though a colleague has left the same there', {
  timeout: 100_000,
}, async ({ open }) => {
  const lines = ['a', 'b'].map((id) => ({ ...WORK_STATE.lines[0], id, name: `${id}路` }));
  const { page, ...shared } = await open({ work: { lines } });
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
  await page.route('**/qv_data*', (route) => route.abort());
  await page.evaluate(() => qv.qvLogin('li', 'green-wave'));
  await load(text);
  await expect.poll(() => tip(page)).toContain('失败');
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvDataSync.pull());
  const all = ['a路', 'b路', 'c路'];
  await expect.poll(() => lineNames(page)).toEqual(all);
  await expect
    .poll(() => home.page.evaluate(() => qv.qvDataSync.pull()).then(() => lineNames(home.page)))
    .toEqual(all);

  // A file that changes nothing takes nothing back that another computer has saved.
  await expect.poll(() => page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  await page.route('**/qv_data*', (route) => route.abort());
  await rename(home.page, 'a', '世纪大道');
  await expect.poll(() => atRest(() => home.page.evaluate(() => qv.qvDataSync.holdsAll()))).toBe(true);
  await load(await write());
  await page.unroute('**/qv_data*');
  await page.evaluate(() => qv.qvDataSync.pull());
  await expect.poll(() => lineNames(page)).toEqual(['b路', 'c路', '世纪大道']);
});

test('what is open follows the other machine, and neither looking at work nor receiving it is an edit', async ({
  open,
}) => {
  const [line] = WORK_STATE.lines;
  const office = await open({ work: { lines: [line, { ...line, id: 'line-2', name: '张杨路' }] } });
  const id = await office.page.evaluate(() => {
    qv.openLineDetail('line-2');
    qv.closeLineDetail();
    // As lines come that nobody has looked at.
    const { intersections } = qv.qvCurLine();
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
  const versions = () =>
    home.page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('pk,updated_at').order('pk');
      return data!.filter(({ pk }) => !pk!.includes('config'));
    });

  // The office may still have something to send.
  let before = await versions();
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
  await home.page.waitForTimeout(1500);
  expect(await versions()).toEqual(before);

  await home.page.evaluate((id) => {
    qv.ldPhaseTime(0, 0, '41');
    qv.openSpotFromLedger(id);
    qv.state.spot!.yellow = 4;
    qv.spotLedgerSave();
  }, id);
  // The plan history notes a change a moment later.
  await home.page.waitForTimeout(3500);
  const edited = await versions();
  await office.page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
  expect(await office.page.evaluate(() => [qv.spotEnsure().yellow, qv.qvSpotDirty()])).toEqual([4, false]);
  await office.page.waitForTimeout(3500);
  expect(await versions()).toEqual(edited);

  // Whoever is in the middle of an edit hears that a later one has taken its place.
  const widen = ({ page }: typeof office, width: string) =>
    page.evaluate((width) => {
      qv.openLineDetail('line-2');
      qv.ldSetIt(0, 'roadWidth', width);
    }, width);
  await widen(office, '33');
  await expect.poll(versions).not.toEqual(edited);
  await widen(home, '35');
  const told = async () => {
    await office.page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
    return office.page.textContent('#toastMsg');
  };
  await expect.poll(told, { timeout: 10_000 }).toContain('「张杨路」刚在其他设备上保存');

  // What is typed there stays unsaved: leaving it takes that back, and nothing that has come.
  const widths = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.lineById('line-2')!.intersections.map(({ roadWidth }) => roadWidth);
    });
  await office.page.evaluate(() => qv.ldSetIt(2, 'roadWidth', '37'));
  await home.page.evaluate(() => qv.ldSetIt(3, 'roadWidth', '39'));
  // Where both have written at the same moment, the one whose edit was covered tells it once more when it next reads.
  await expect.poll(() => widths(home).then(() => widths(office))).toEqual([35, 30, 37, 39, 30]);
  await office.page.locator('#lineDetailModal .close-btn').click();
  await office.page.getByRole('button', { name: '不保存关闭' }).click();
  for (const machine of [office, home])
    await expect.poll(() => widths(machine)).toEqual([35, 30, 30, 39, 30]);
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
    const work = { lines: [{ ...line, id: 'line-1', name: '张杨路' }, line] };
    const office = await open({ work });
    await expect.poll(() => tip(office.page)).toContain('已保存');
    let answer = () => {};
    const patience = new Promise<void>((done) => {
      answer = done;
    });
    const { page } = await open({
      ...{ beside: office, work },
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
  const pull = ({ page }: typeof office) => page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
  await expect
    .poll(() => pull(home).then(() => home.page.evaluate(() => qv.state.spotLedger.length)))
    .toBeGreaterThan(0);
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
  const both = [5, 321, 5, 5, 1];
  const timings = () =>
    JSON.stringify(qv.state.lines.map((line) => line.intersections.map((it) => it.phases)));
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(design)), { timeout: 20_000 })
    .toEqual(both);
  expect(await office.page.textContent('#toastMsg')).toContain('「北进口」、黄灯');
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(timings)))
    .toBe(await home.page.evaluate(timings));
  await office.page.evaluate(() => void qv.spotLedgerSave());
  const arrived = () => pull(home).then(() => home.page.evaluate(design));
  await expect.poll(arrived, { timeout: 20_000 }).toEqual(both);
});

test('arterials that got one name on two computers keep their junctions, whichever is renamed', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  const machines = [office, home];
  for (const [i, machine] of machines.entries()) {
    machine.allow(/INTERNET_DISCONNECTED/);
    await machine.page.context().setOffline(true);
    await machine.page.evaluate((i) => {
      qv.addLine();
      for (const n of [0, 1, 2])
        qv.qvDoAddPoint({ lat: 31.3 + i / 10 + n / 200, lng: 121.4 }, 'add', `${'甲乙'[i]}${n}路口`);
      Object.assign(qv.qvLineSchedule(qv.qvCurLine()), { start: '07:00', end: '09:00' });
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
    }, i);
  }
  for (const { page } of machines) await page.context().setOffline(false);
  const issuers = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return ['甲1路口', '乙1路口'].map((name) => {
        const entry = qv.spotLedgerFind(name);
        const line = qv.state.lines.find((own) => own.intersections.some((it) => it.name === name));
        const issued = entry?.schemes?.find(({ source }) => source === 'arterial')?.fromLine;
        return !!line && issued === line.name && entry!.linePhases!.line === line.name;
      });
    });
  for (const machine of [...machines, office])
    await expect.poll(() => issuers(machine), { timeout: 30_000, interval: 1500 }).toEqual([true, true]);
  const names = await lineNames(office.page);
  expect(new Set(names).size).toBe(3);
  await expect.poll(() => lineNames(home.page)).toEqual(names);
});

test('what is renamed or deleted on one computer stays so, though another gives it a new name because an arterial of the same has come', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  for (const machine of [office, home]) machine.allow(/INTERNET_DISCONNECTED/);
  const begin = ({ page }: typeof office, i: number) =>
    page.evaluate((i) => {
      qv.addLine();
      for (const n of [0, 1, 2])
        qv.qvDoAddPoint({ lat: 31.3 + i / 10 + n / 200, lng: 121.4 }, 'add', `${'甲乙'[i]}${n}路口`);
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
      return qv.qvCurLine().id;
    }, i);
  const names = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { lines, savedPlans, spotLedger } = qv.state;
      return [lines, savedPlans, spotLedger].map((all) => all.map(({ name }) => name).sort());
    });
  // Reading all the time would hold up what is to be sent.
  const calmly = { timeout: 30_000, interval: 1500 };
  const isSent = ({ page }: typeof office) =>
    expect.poll(() => atRest(() => page.evaluate(() => qv.qvDataSync.holdsAll())), calmly).toBe(true);

  // The first one comes last to the computer at home.
  await isOffline(office, true);
  await begin(office, 0);
  const id = await begin(home, 1);
  await isSent(home);
  await isOffline(home, true);
  await isOffline(office, false);
  const both = ['干线1', '干线2', '杨高中路'];
  await expect.poll(() => names(office).then(([lines]) => lines), calmly).toEqual(both);
  await isSent(office);
  await isOffline(office, true);
  await office.page.evaluate((id) => {
    globalThis.confirm = () => true;
    qv.deletePlan(qv.state.savedPlans.findIndex((plan) => plan.lineId === id));
    qv.archiveDeleteDo(qv.spotLedgerFind('乙2路口')!.id);
    qv.qvLineRenameApply(id, '人民大道');
  }, id);
  await isOffline(home, false);
  await expect.poll(() => names(home).then(([lines]) => lines), calmly).toEqual(both);
  await isSent(home);
  await isOffline(office, false);
  const left = [
    ['人民大道', '干线1', '杨高中路'],
    ['干线1 · 方案1'],
    ['乙0路口', '乙1路口', '甲0路口', '甲1路口', '甲2路口'],
  ];
  for (const machine of [office, home, office]) await expect.poll(() => names(machine), calmly).toEqual(left);
});

test('a plan deleted on one computer stays deleted, though another gives it the new name of its arterial meanwhile', async ({
  open,
}) => {
  const { office, home } = await twoComputers(open);
  for (const machine of [office, home]) machine.allow(/INTERNET_DISCONNECTED/);
  const plans = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.state.savedPlans.map(({ name }) => name);
    });

  const sent = ({ page }: typeof office) =>
    page.evaluate(() => qv.qvDataSync.rows().flatMap(({ kind, name }) => (kind === 'plan' ? name : [])));

  await isOffline(office, true);
  await office.page.evaluate(() => qv.qvLineRenameApply('line-yanggao', '杨高南路'));
  await home.page.evaluate(() => qv.saveCurrentPlanExec(0, '杨高中路 · 早高峰'));
  await expect.poll(() => sent(home)).toEqual(['杨高中路 · 早高峰']);
  await isOffline(home, true);
  await home.page.evaluate(() => {
    globalThis.confirm = () => true;
    qv.deletePlan(0);
  });
  await isOffline(office, false);
  await expect.poll(() => plans(office), { interval: 1000 }).toEqual(['杨高南路 · 早高峰']);
  await expect.poll(() => sent(office)).toEqual(['杨高南路 · 早高峰']);
  await isOffline(home, false);
  await expect.poll(() => plans(home).then(() => plans(office)), { interval: 1000 }).toEqual([]);
  expect(await plans(home)).toEqual([]);
});

test('what is edited on several computers of an account comes together, also before its work has come to a new one', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await office.page.evaluate(() => qv.optimizeNow());
  const work = await office.page.evaluate(() => {
    const { lines, spotLedger } = qv.state;
    return structuredClone({ lines: lines.map((line) => ({ ...line, solution: null })), spotLedger });
  });
  const home = await open({ beside: office, work: null });
  const pull = ({ page }: typeof office) => page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
  const count = () => pull(home).then(() => home.page.evaluate(() => qv.state.spotLedger.length));
  await expect.poll(count).toBe(5);

  // Flows are typed at home, and the arterial and a junction get other names, while the office measures and optimises it,
  // and saves the plan.
  home.allow(/INTERNET_DISCONNECTED/);
  await home.page.context().setOffline(true);
  await home.page.evaluate(() => {
    qv.openSpotFromLedger(qv.state.spotLedger[0].id);
    qv.spotEnsure().arms.N.lanes[0].q = 321;
    qv.spotLedgerSave();
    qv.qvLineRenameApply('line-yanggao', '杨高南路');
    qv.qvJunctionRename(qv.qvCurLine().intersections[3], '东站路口');
  });
  await office.page.evaluate(() => {
    qv.qvCurLine().intersections[1].distance = 512;
    qv.onCommonCycleChange(130);
    qv.optimizeNow();
    qv.saveCurrentPlanExec();
  });
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())))
    .toBe(true);
  await home.page.context().setOffline(false);
  const stateOf = ({ page }: typeof office) =>
    page.evaluate(() => {
      const { lines, savedPlans, spotLedger } = qv.state;
      const [{ plan, linePhases }] = spotLedger;
      const tidy = (value: unknown): unknown => {
        if (Array.isArray(value)) return value.map(tidy);
        if (!value || typeof value !== 'object') return value;
        return Object.fromEntries(
          Object.entries(value)
            // An arterial that gives its junctions the same as before tells only them when.
            .filter(([name]) => name !== 'solutionAt')
            .sort()
            .map(([name, part]) => [name, tidy(part)]),
        );
      };
      return {
        facts: [
          ...[plan!.arms.N.lanes[0].q, linePhases!.C, linePhases!.line, lines[0].intersections[1].distance],
          savedPlans[0]?.intersections[3].name,
        ],
        texts: [...lines, ...spotLedger].flatMap((record) =>
          Object.entries(tidy(record) as object).map(([name, part]) => `${name}: ${JSON.stringify(part)}`),
        ),
      };
    });
  const both = async () => {
    for (const machine of [home, office, home]) await pull(machine);
    const [here, there] = [await stateOf(home), await stateOf(office)];
    return [here.facts, there.facts, here.texts.filter((text) => !there.texts.includes(text))];
  };
  const facts = [321, 130, '杨高南路', 512, '东站路口'];
  // Reading all the time would hold up what is to be sent.
  await expect.poll(both, { timeout: 60_000, interval: 1500 }).toEqual([facts, facts, []]);

  // A new computer begins with copies of old. What is edited there before the account's own have come changes no more.
  let answer = () => {};
  const patience = new Promise<void>((done) => {
    answer = done;
  });
  const fresh = await open({
    ...{ beside: office, work },
    before: (page) => page.route('**/qv_data*', (route) => patience.then(() => route.continue())),
  });
  await fresh.page.evaluate(() => {
    const [entry] = qv.state.spotLedger;
    entry.group = '第九组';
    entry.plan!.arms.N.lanes[0].q = 7;
    qv.archListRender();
  });
  await fresh.page.waitForTimeout(1000);
  answer();
  await expect.poll(() => stateOf(fresh).then((state) => state.facts), { timeout: 20_000 }).toEqual(facts);
  expect(await fresh.page.textContent('#toastMsg')).toContain('已以账号中的为准');
  const group = () => pull(office).then(() => office.page.evaluate(() => qv.state.spotLedger[0].group));
  await expect.poll(group, { timeout: 20_000 }).toBe('第九组');
  expect((await stateOf(office)).facts).toEqual(facts);
});

test('junctions that two computers file when they optimise their arterial apart are one each, with what was typed on both', {
  timeout: 100_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  for (const [i, { page, allow }] of [office, home].entries()) {
    allow(/INTERNET_DISCONNECTED/);
    page.on('dialog', (dialog) => void dialog.accept());
    await page.context().setOffline(true);
    await page.evaluate(() => qv.optimizeNow());
    await page.waitForTimeout(1000);
    await page.evaluate((i) => {
      qv.openSpotFromLedger(qv.state.spotLedger[1].id);
      qv.spotEnsure().arms[i ? 'E' : 'N'].lanes[0].q = 111 + i;
      qv.spotLedgerSave();
    }, i);
  }
  for (const { page } of [office, home]) await page.context().setOffline(false);
  const flows = ({ page }: typeof office) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { N, E } = qv.qvEntryOf(qv.qvCurLine().intersections[1])!.plan!.arms;
      return [qv.state.spotLedger.length, N.lanes[0].q, E.lanes[0].q];
    });
  for (const machine of [office, home, office])
    await expect.poll(() => flows(machine), { timeout: 30_000, interval: 1500 }).toEqual([5, 111, 112]);
});

test('a junction that one computer renames keeps its entry on another, which saves its arterial before it has heard of it', async ({
  open,
}) => {
  const office = await open();
  await office.page.evaluate(() => qv.lineToSpotSync(qv.qvCurLine()));
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page)).toHaveLength(5);
  const saved = await tip(office.page);
  await office.page.evaluate(() => qv.qvJunctionRename(qv.qvCurLine().intersections[0], '世纪广场'));
  await expect.poll(() => tip(office.page)).not.toBe(saved);
  await home.page.evaluate(() => qv.ldSetIt(1, 'roadWidth', '33'));
  const names = () =>
    home.page.evaluate(() => {
      const [it] = qv.qvCurLine().intersections;
      return [it.name, qv.qvEntryOf(it)?.name];
    });
  await expect.poll(names).toEqual(['世纪广场', '世纪广场']);
});

test('two junctions that got one name on two computers both stay, each with its entry and its saved plan', {
  timeout: 200_000,
}, async ({ open }) => {
  const { office, home } = await twoComputers(open);
  for (const [i, { page, allow }] of [office, home].entries()) {
    allow(/INTERNET_DISCONNECTED/);
    await page.context().setOffline(true);
    // Plans of one arterial go by the second in which they were saved.
    await page.waitForTimeout(i * 1000);
    await page.evaluate((i) => {
      const { lat, lng } = qv.qvCurLine().intersections.at(-1)!;
      qv.qvDoAddPoint({ lat, lng: lng + 0.006 + i * 0.0137 }, 'add', '路口6');
      qv.optimizeNow();
      qv.saveCurrentPlanExec();
    }, i);
  }
  for (const { page } of [office, home]) await page.context().setOffline(false);
  const added = ({ page }: Opened) =>
    page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const { intersections } = qv.qvCurLine();
      const planned = qv.state.savedPlans.map((plan) => plan.intersections.at(-1)!.name).sort();
      return [...intersections.slice(5).map((it) => `${it.name} ${qv.qvEntryOf(it)?.name}`), ...planned];
    });
  const expected = ['路口6 路口6', '路口7 路口7', '路口6', '路口7'];
  for (const machine of [office, home, office])
    await expect.poll(() => added(machine), { timeout: 60_000, interval: 1500 }).toEqual(expected);
});

test('two computers that save a demonstration junction, and move or time a crossing, keep both edits in one record each', {
  timeout: 200_000,
}, async ({ open }) => {
  const { lines, spotLedger } = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8')).storage
    .quilvane_v2_data;
  const names = lines[0].intersections.map(({ name }: { name: string }) => name);
  const held = spotLedger.filter(({ name }: { name: string }) => names.includes(name));
  const work = { lines: [lines[0]], spotLedger: held };
  // Everybody begins with these.
  const other = await open({ work, account: { id: 'u_2', username: 'li', role: 'user' } });
  await expect.poll(() => tip(other.page)).toContain('已保存');
  const office = await open({ beside: other, work });
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page).then((list) => list.length)).toBe(held.length);

  for (const { page, allow } of [office, home]) {
    allow(/INTERNET_DISCONNECTED/);
    page.on('dialog', (dialog) => void dialog.accept());
    await page.context().setOffline(true);
  }
  const save = (page: Page, side: 'N' | 'E', q: number) =>
    page.evaluate(
      ([side, q]) => {
        qv.openSpotFromLedger(qv.state.spotLedger[0].id);
        qv.spotEnsure().arms[side].lanes[0].q = q;
        qv.spotLedgerSave();
      },
      [side, q] as const,
    );
  await save(office.page, 'N', 321);
  await save(home.page, 'E', 222);
  await office.page.evaluate(() => {
    for (const i of [0, 1]) qv.ldPhaseTime(2, i, `${44 + i}`);
  });
  await home.page.evaluate(() => {
    const it = qv.qvCurLine().intersections[2];
    const to = { lat: it.lat + 0.001, lng: it.lng + 0.001 };
    qv.qvAskMovePoint(2, it, to, null);
    qv.qvMovePointConfirm();
    qv.qvJunctionRename(it, '东站路口');
  });
  for (const { page } of [office, home]) await page.context().setOffline(false);
  const stateOf = ({ page }: typeof office) =>
    page.evaluate(async (id) => {
      await qv.qvDataSync.pull();
      const entries = qv.state.spotLedger.filter((entry) => !entry.__sharedRef);
      const { N, E } = entries.find((entry) => entry.id === id)!.plan!.arms;
      const { name, phases } = qv.qvCurLine().intersections[2];
      const typed = phases.slice(0, 2).map(({ time, formerTime = time }) => formerTime);
      return [entries.length, N!.lanes[0].q, E!.lanes[0].q, name, ...typed];
    }, held[0].id);
  const both = [held.length, 321, 222, '东站路口', 44, 45];
  for (const machine of [office, home, office])
    await expect.poll(() => stateOf(machine), { timeout: 30_000, interval: 1500 }).toEqual(both);
});

test('a junction whose roads one computer changes, while another times it in its arterial, gets phases that fit it', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await office.page.evaluate(() => qv.optimizeNow());
  await expect.poll(() => tip(office.page)).toContain('已保存');
  const home = await open({ beside: office, work: null });
  await expect.poll(() => junctions(home.page).then((list) => list.length)).toBe(5);
  for (const { page, allow } of [office, home]) {
    allow(/INTERNET_DISCONNECTED/);
    page.on('dialog', (dialog) => void dialog.accept());
    await page.context().setOffline(true);
  }
  await office.page.evaluate(() => {
    qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null);
    qv.onSpotTypeChange('custom');
    for (const angle of [0, 90, 180, 270, 45]) qv.spotAddCustomArm(angle);
    qv.spotLedgerSave();
  });
  // The later edit.
  await home.page.waitForTimeout(1500);
  await home.page.evaluate(() => {
    qv.ldPhaseTime(1, 0, '44');
    qv.ldPhaseTime(2, 0, '45');
  });
  await office.page.context().setOffline(false);
  // Reading all the time would hold up what is to be sent.
  const calmly = { timeout: 30_000, interval: 1500 };
  const pull = ({ page }: typeof office) => page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
  await expect
    .poll(() => pull(office).then(() => office.page.evaluate(() => qv.qvDataSync.holdsAll())), calmly)
    .toBe(true);
  await home.page.context().setOffline(false);
  await expect
    .poll(() => pull(home).then(() => home.page.locator('#toastMsg').textContent()), calmly)
    .toContain('已改用路口自身的相位');
  const timed = async ({ page }: typeof office) => {
    await pull(page === home.page ? home : office);
    const { plan, phases, typed } = await page.evaluate(() => {
      const [, it, next] = qv.qvCurLine().intersections;
      const [{ time, formerTime = time }] = next.phases;
      return structuredClone({ plan: qv.qvEntryOf(it)!.plan!, phases: it.phases, typed: formerTime });
    });
    return [
      plan.carms?.length,
      phases.map(({ k, dir }) => `${k} ${dir}`),
      typed,
      whyUnfitFromLine(plan, phases),
    ];
  };
  const expected = await timed(home);
  expect(expected).toEqual([5, expect.anything(), 45, '']);
  await expect.poll(() => timed(office), calmly).toEqual(expected);

  // One takes a road out, the other adds one: the approaches get other numbers than either had.
  for (const { page } of [office, home]) await page.context().setOffline(true);
  const redraw = async ({ page }: typeof office, change: () => void) => {
    await page.evaluate(() => qv.openSpotFromLedger(qv.qvEntryOf(qv.qvCurLine().intersections[1])!.id, null));
    await page.evaluate(change);
    await page.evaluate(() => void qv.spotLedgerSave());
  };
  await redraw(office, () => qv.spotDelCustomArm(1));
  await home.page.waitForTimeout(1500);
  await redraw(home, () => qv.spotAddCustomArm(135));
  for (const { page } of [office, home]) await page.context().setOffline(false);
  const phases = expect.toSatisfy((list: string[]) => list.length === 5);
  for (const machine of [office, home, office])
    await expect.poll(() => timed(machine), calmly).toEqual([5, phases, 45, '']);
});

test('an account finds its city and its theme on a new machine, and its work in sight', async ({ open }) => {
  const [line] = WORK_STATE.lines;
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
  await office.page.waitForTimeout(1500);

  const { page } = await open({ beside: office, work: null });
  await expect.poll(() => page.locator('#cityPickLabel').textContent()).toBe('苏州市');
  expect(await page.evaluate(() => document.documentElement.dataset.theme)).toBe('dark');
  expect(await page.evaluate(() => qv.qvCityLines().map(({ name }) => name))).toEqual(['杨高中路']);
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

test('who comes back to an unsaved design finds the plans of his own junction there', async ({ open }) => {
  const { page } = await open();
  const sent = (text: string) => {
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
    qv.spotEnsure().leftTh = 133;
    const { users } = qv.state.__platform!;
    users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', salt: '' }, 'red-wave'));
    qv.qvLogin('李岚', 'red-wave');
    qv.state.spotLedger[0].schemes![0].name = '李岚的方案';
    qv.qvDataSync.sync();
  });
  await sent('李岚的方案');
  await page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  const found = () => page.evaluate(() => [qv.spotEnsure().leftTh, qv.spotEnsure().schemes[0]?.name]);
  await expect.poll(found).toEqual([133, '全天']);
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
  await expect.poll(() => junctions(page)).toEqual(['pt_甲 甲']);
  await expect.poll(() => tip(page)).toContain('已保存 1 条');
  await page.waitForTimeout(1500);
  expect(await keys()).toEqual(rows.map(({ pk }) => pk).sort());
});

test('a window leaves the work to another account that signs in beside it, and deletes nothing', async ({
  open,
}) => {
  const work = { lines: [], currentLineId: null, spotLedger: [{ id: 'SL1', name: '甲' }] };
  const { page, url } = await open({ work });
  await expect.poll(() => tip(page)).toContain('已保存');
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
  await page.waitForTimeout(2500);
  const rows = await other.evaluate(async () => {
    const { data } = await qv.qvCloudData.table('qv_data').select('*').in('obj_key', ['SL1', 'SL2']);
    return data!.map(({ pk, deleted }) => `${pk} ${deleted}`).sort();
  });
  expect(rows).toEqual(['李岚|point|SL2 false', '测试员|point|SL1 false'].sort());
});

test('what is deleted just before somebody else signs in stays deleted, also when something has taken its place', async ({
  open,
}) => {
  const spotLedger = ['甲', '乙'].map((name) => ({ id: name, name }));
  const { page } = await open({ work: { spotLedger } });
  await expect.poll(() => tip(page)).toContain('已保存');
  await page.evaluate(() => {
    qv.state.spotLedger = [qv.state.spotLedger[0], { id: '丙', name: '丙' }];
    qv.qvDataSync.sync();
    const { users } = qv.state.__platform!;
    users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', username: '李岚', salt: '' }, 'red-wave'));
    qv.qvLogin('李岚', 'red-wave');
    qv.qvLogin('测试员', 'green-wave');
  });
  const rows = () =>
    page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('*').in('obj_key', ['甲', '乙', '丙']);
      return data!.map(({ obj_key, deleted }) => `${obj_key} ${deleted}`).sort();
    });
  await expect.poll(rows).toEqual(['丙 false', '乙 true', '甲 false']);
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
      if (user) qv.qvRenameMark(user.id, user.username, name);
      else users.push(qv.qvSetPwd({ ...users[0], id: 'u_2', role: 'user', salt: '' }, 'red-wave'));
      users.find(({ id }) => id === 'u_2')!.username = name;
      qv.savePlatform();
      return qv.qvCloudPush();
    }, username);
  const signIn = (page: Page, username: string) =>
    page.evaluate(async (name) => {
      await qv.qvCloudPull();
      if (!qv.qvLogin(name, 'red-wave')) throw new Error(`${name} is not let in`);
    }, username);
  const save = (page: Page, name: string) =>
    page.evaluate((text) => {
      qv.state.spotLedger = [{ ...qv.state.spotLedger[0], id: 'SL1', name: text }];
    }, name);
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
  await account('李澜');
  await expect.poll(rows).toEqual(['李澜 甲 李澜']);
  // What it was told of its account just before the renaming.
  await page.route('**/qv_accounts*', async (route) => {
    const response = await route.fetch();
    await route.fulfill({ response, body: (await response.text()).replaceAll('李澜', '李岚') });
  });
  await save(page, '乙');
  await expect.poll(rows).toContain('李岚 乙 李岚');
  await page.unroute('**/qv_accounts*');
  await save(page, '丙');
  await expect.poll(rows).toEqual(['李澜 丙 李澜']);
  // Renamed once more, it finds that on any machine.
  await account('李蓝');
  await signIn(admin.page, '李蓝');
  await expect.poll(rows).toEqual(['李蓝 丙 李蓝']);
  await signIn(page, '李蓝');
  await expect
    .poll(() => page.evaluate(() => qv.state.spotLedger.map((e) => `${e.name} ${e.__creator}`)))
    .toEqual(['丙 李蓝']);
});
