/*
 * Opens the program in a browser page under accounts with few rights and checks that what they may
 * not do leaves the work as it was. The steps go through visible controls and also straight
 * through qv, because a command or a direct call can get past a hidden button. Most tests read the
 * state, try something, compare the message and read the state again. Two of them change the
 * rights while a question is open, since the right has to hold when it is answered too. The two
 * broad tests share one routine that goes through the controls of the tabs and compares a snapshot
 * after each use.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { SKIP, TABS, useNext } from './controls.ts';
import { accounts, giveRights } from './sign-in.ts';
import { expect, type Opened, type OpenOptions, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/** With arterials, saved plans and archive entries. */
const STORED = JSON.parse(
  readFileSync(join(import.meta.dirname, 'stored', 'work-state-2026-12-23.json'), 'utf8'),
) as typeof WORK_STATE;
/**
 * Joins the stored work with the first arterial of WORK_STATE, so both are present in one run. The
 * ledger entries all get the same creator, the one that a later test gives to its own entry.
 */
const WORK = {
  ...STORED,
  lines: [...STORED.lines, WORK_STATE.lines[0]],
  spotLedger: STORED.spotLedger.map((entry) => ({ ...entry, __creator: '测试员' })),
};

/** Whoever opens a junction or one of its periods finds it in the design. */
const openedIn = (design = '{}'): string => {
  // Work without a design gives '{}' here, and four undefined values join to ',,,'. Two snapshots
  // without a design therefore count as the same one opened.
  const { name, __entry, __period, __scheme } = JSON.parse(design);
  return [name, __entry, __period, __scheme].join();
};

/** The work without what the program calculates, and without what is merely chosen. */
const workOf = (page: Page): Promise<Record<string, string>> =>
  page.evaluate(() => {
    // The payload is cloned first, so the deletions below don't reach the live state of the page.
    const {
      currentLineId: _,
      city,
      at,
      ...work
    } = structuredClone(qv.qvCloudPayload()) as {
      lines: Partial<Line>[];
      spot?: { __syncHidden?: boolean };
      [part: string]: unknown;
    };
    delete work.spot?.__syncHidden;
    for (const line of work.lines) {
      delete line.solution;
      delete line.history;
    }
    // Each part becomes a string of its own, so a failure names the part that changed, and
    // openedIn can parse the design alone.
    return Object.fromEntries(Object.entries(work).map(([part, value]) => [part, JSON.stringify(value)]));
  });

/** Uses every control that can be reached, and finds the work as it was after each. */
async function useEverything(
  who: OpenOptions,
  open: (options: OpenOptions) => Promise<Opened>,
): Promise<void> {
  // The caller's options come after map and may replace it. work and allow come last, so the
  // comparison starts from WORK whoever signs in.
  const { page } = await open({
    map: true,
    ...who,
    work: WORK,
    // Some controls make no sense at the moment at which they are used here.
    allow: [/./],
  });
  // A prompt gets this text and a confirmation gets a yes. A control that renames or deletes would
  // thus really go through if nothing refused it.
  page.on('dialog', (dialog) => dialog.accept('新名称'));
  if (who.signedOut) await page.getByRole('button', { name: '游客浏览' }).click();
  // A line that is looked at for the first time gets what it lacks.
  await page.evaluate(() => {
    // This has to happen before the first snapshot. Otherwise what opening an arterial fills in
    // would look like a change made by some control.
    for (const { id } of qv.state.lines) {
      qv.configShowDetail(id);
      qv.openLineDetail(id);
      qv.closeLineDetail();
    }
  });
  // A copy, because names are pushed onto it below. Pushing onto SKIP itself would make the second
  // test skip what the first one used.
  const used = [...SKIP];
  const before = await workOf(page);
  for (const tab of TABS) {
    await page.evaluate((name) => qv.switchTab(name), tab);
    // The next control is looked up after each use, so controls that appear through an earlier one
    // are reached as well. An empty result ends the tab.
    for (let name = await useNext(page, used); name; name = await useNext(page, used)) {
      used.push(name);
      const after = await workOf(page);
      // Opening another junction replaces the design, so the expectation moves along. If the name,
      // entry, period and scheme stay the same, the old design is kept, and a changed lane still
      // fails below.
      if (openedIn(after.spot) !== openedIn(before.spot)) before.spot = after.spot;
      expect(after, `after ${name}`).toEqual(before);
    }
  }
  // Finding no controls would let the loop pass without testing anything. The count includes the
  // names taken over from SKIP.
  expect(used.length).toBeGreaterThan(100);
}

test('who may only look changes nothing', async ({ open }) => {
  // Five minutes are allowed, as a snapshot of the whole work is taken after each of more than a
  // hundred controls.
  await useEverything({ account: { role: 'user', editPages: [], btnPages: [] } }, open);
}, 300_000);

test('a guest changes nothing', async ({ open }) => {
  await useEverything({ signedOut: true }, open);
}, 300_000);

test('a refused entry gives way to what counts, and a save times the lanes as they stand', async ({
  open,
}) => {
  const { page } = await open({ account: { role: 'user', editPages: ['spot'], btnPages: [] } });
  const toast = page.locator('#toast');

  await page.evaluate(() => qv.switchTab('config'));
  await page.evaluate(() => qv.configShowDetail('line-yanggao'));
  const speed = page.locator('[data-change="ldSetSpeed"]:visible, [data-change="schSetSeg"]:visible').first();
  // Read before typing, as this is the value the field must return to once 77 is refused.
  const shown = await speed.inputValue();
  await speed.fill('77');
  await speed.press('Enter');
  await expect.poll(() => toast.innerText()).toMatch(/^当前账号无「.+」编辑权限，请联系管理员$/);
  await expect.poll(() => speed.inputValue()).toBe(shown);

  const saved = await page.evaluate(() => {
    qv.switchTab('spot');
    qv.spotOpenCalc();
    const s = qv.spotEnsure();
    s.name = '杨高中路与金海路';
    const lanes = () => document.querySelectorAll('#spotDiagram .sp-lane-ic').length;
    const drawn = lanes();
    // Who may edit sees each edit, also without the right to calculate.
    qv.spotAddLane('N');
    // Solved before the cycle is set by hand, so that now differs from it. kept must then equal
    // now, which shows that saving uses the design as it stands and not an earlier result.
    const before = qv.spotSolveOf(s).Cact;
    s.manualC = 110;
    return { added: lanes() - drawn, before, now: qv.spotSolveOf(s).Cact, kept: qv.spotLedgerSave()?.C };
  });
  expect(saved.added).toBe(1);
  expect(saved.now).not.toBe(saved.before);
  expect(saved.kept).toBe(saved.now);

  // A page that is withdrawn closes, also over unsaved work.
  await page.evaluate(() => {
    qv.spotEnsure().phf = 0.7;
  });
  // The right to 单点优化 is taken away while the changed phf is unsaved. The page must move to the
  // one that is left, and the design still counts as unsaved.
  await giveRights(page, { pages: ['monitor'], edit_pages: [] });
  expect(await page.locator('.tab-btn.active').getAttribute('data-tab')).toBe('monitor');
  expect(await page.evaluate(() => qv.qvSpotDirty())).toBe(true);
});

test('a missing right is named before the work, and any page that has it is enough', async ({ open }) => {
  const { page } = await open({
    account: { role: 'user', editPages: ['solution', 'archive'], btnPages: ['config'] },
  });
  const toast = page.locator('#toastMsg');
  await page.evaluate(() => qv.switchTab('archive'));
  await page.getByRole('button', { name: '＋ 新建路口' }).click();
  expect(await toast.textContent()).toBe('当前账号无「单点优化」编辑权限，请联系管理员');

  await page.evaluate(() => qv.switchTab('config'));
  await page.evaluate(() => qv.openLineDetail());
  await page.getByRole('button', { name: '+ 添加路口' }).click();
  expect(await toast.textContent()).toBe('当前账号无「添加路口」编辑权限，请联系管理员');
  await page.evaluate(() => qv.closeLineDetail(true));

  // This account may edit solution but not config, and the plan is still saved from the config
  // page.
  await page.evaluate(() => qv.saveCurrentPlan(1));
  await page.getByRole('button', { name: '确定并保存' }).click();
  await expect.poll(() => page.evaluate(() => qv.state.savedPlans.length)).toBe(1);
});

test('every way to a new junction or arterial asks for what its button asks for', async ({ open }) => {
  const { page } = await open({ account: { role: 'user', editPages: ['config'], btnPages: ['spot'] } });
  const toast = page.locator('#toastMsg');
  const count = () => page.evaluate(() => [qv.state.lines.length, qv.qvCurLine().intersections.length]);
  const before = await count();
  // It would end in a design that can't be saved.
  await page.evaluate(() => qv.switchTab('spot'));
  await page.getByRole('button', { name: '＋ 新建单点路口' }).click();
  // The message ends in 编辑权限 where the right to edit is lacking, and below in 按键权限 where the right
  // to the button is lacking.
  expect(await toast.textContent()).toBe('当前账号无「新建单点路口」编辑权限，请联系管理员');
  await page.evaluate(() => qv.juncNewLine('cur', '', 0));
  expect(await toast.textContent()).toBe('当前账号无「新建干线」按键权限，请联系管理员');
  for (const [command, label] of [
    ['9个路口', '添加路口'],
    ['示例', '加载示例'],
  ]) {
    await page.evaluate((text) => qv.parseCommand(text), command);
    expect(await toast.textContent()).toBe(`当前账号无「${label}」按键权限，请联系管理员`);
  }
  expect(await count()).toEqual(before);
});

test('a question asks for its right again when it is answered', async ({ open }) => {
  const { page } = await open({
    account: { role: 'user', editPages: ['archive', 'spot'] },
    work: { spotLedger: [{ id: 'SL1', name: '东门路口', city: '上海市' }] },
  });
  for (const [operation, right] of [
    ['archiveDelete', 'archive'],
    ['spotLedgerDelete', 'spot'],
  ] as const) {
    await giveRights(page, { edit_pages: [right] });
    await page.evaluate((name) => qv[name]('SL1'), operation);
    // The right that opened the question is swapped for the other one before the answer. In the
    // first round archive opens it and spot alone is left when 删除 is pressed.
    await giveRights(page, { edit_pages: ['archive', 'spot'].filter((key) => key !== right) });
    await page.locator('#archDeleteModal').getByRole('button', { name: '删除' }).click();
    expect(await page.textContent('#toastMsg')).toBe('当前账号无「删除路口档案」编辑权限，请联系管理员');
    // The refused question stays open, so it is closed here before the next round opens it again.
    await page.locator('#archDeleteModal').getByRole('button', { name: '取消' }).click();
    expect(await page.locator('#archDeleteModal').isVisible()).toBe(false);
  }
  expect(await page.evaluate(() => qv.state.spotLedger.length)).toBe(1);
});

test('who may only look opens junctions and lanes without changing them, and loads no file', async ({
  open,
}) => {
  // Gives 07:00–08:00 and 08:00–09:00. The leading zero is fixed, so this works for hours of one
  // digit.
  const periods = ['早高峰', '晚高峰'].map((name, i) => ({
    name,
    start: `0${7 + i}:00`,
    end: `0${8 + i}:00`,
  }));
  const lanes = [{ t: 'straight', q: 300 }];
  const plan = { type: 'cross', arms: Object.fromEntries([...'NESW'].map((d) => [d, { lanes }])) };
  const entry = (id: string, more: object) => ({
    id,
    name: `路口${id}`,
    city: '上海市',
    plan,
    periods,
    ...more,
  });
  const { page } = await open({
    account: { role: 'user', editPages: [], btnPages: ['spot'] },
    work: { spotLedger: [entry('own', { __creator: '测试员' }), entry('other', { __creator: 'u_other' })] },
  });
  const toast = page.locator('#toast');
  const ledger = () => page.evaluate(() => JSON.stringify(qv.state.spotLedger));

  await page.evaluate(() => qv.switchTab('archive'));
  const before = await ledger();
  // The wizard would refuse only after its last step.
  await page.evaluate(() => qv.archiveOpenDetail('own'));
  const detail = page.locator('#archDetailModal');
  await detail.getByRole('button', { name: '编辑档案（5 步）' }).click();
  await expect.poll(() => toast.innerText()).toBe('当前账号无「单点优化」编辑权限，请联系管理员');
  expect(await page.locator('#archWizModal').isVisible()).toBe(false);
  await detail.getByRole('button', { name: '关闭', exact: true }).last().click();
  for (const id of ['own', 'other']) {
    await page.evaluate((entryId) => qv.archiveGoOptimize(entryId), id);
    await page.locator('#archOptPeriodModal .op-row').first().click();
    await expect.poll(() => page.locator('#spotCalcName').innerText()).toBe(`路口${id}`);
    expect(await ledger()).toBe(before);
  }

  const design = () => page.evaluate(() => JSON.stringify(qv.spotEnsure().arms));
  const arms = await design();
  // A dispatched event reaches the lane without the checks of a real click, such as whether
  // something covers it in the drawing.
  await page.locator('#spotDiagram [data-click="qvLaneClick"]').first().dispatchEvent('click');
  // Filling fires the input event at once, so the refusal comes without Enter, and the lane popup
  // has to close as well.
  await page.locator('#spotPopFlow').fill('999');
  await expect.poll(() => toast.innerText()).toContain('编辑权限');
  expect(await design()).toBe(arms);
  await expect.poll(() => page.locator('#spotLanePop').isVisible()).toBe(false);

  // Without a listener Playwright dismisses dialogs, and the import could then stop at a question
  // instead of at the right.
  page.on('dialog', (dialog) => dialog.accept());
  await page.evaluate(() => {
    const lines = [{ id: 'x', name: '外来干线', intersections: [] }];
    return qv.importConfigFile(new File([JSON.stringify({ lines })], 'a.json'));
  });
  expect(await page.evaluate(() => qv.state.lines.map(({ name }) => name))).toEqual(['杨高中路']);
});

test('nobody but an administrator changes accounts, whatever is called', async ({ open }) => {
  const [own] = accounts({ role: 'user' }).users;
  const other = { ...own, id: 'u_2', username: '同事', region: { province: '上海市', city: '上海市' } };
  const store = { users: [own, other], orgs: [{ id: 'o_1', name: '支队', parentId: null }] };
  const { page } = await open({
    account: { role: 'user' },
    storage: { quilvane_v2_platform: JSON.stringify(store) },
  });
  page.on('dialog', (dialog) => void dialog.accept());
  const held = () =>
    page.evaluate(() => JSON.stringify([qv.state.__platform!.users, qv.state.__platform!.orgs]));
  const before = await held();
  await page.evaluate(async () => {
    qv.qvUserEdit('u_1');
    // The form has to be there for this line, or it throws. What is refused is the saving, not the
    // opening.
    (document.getElementById('qvEdU') as HTMLInputElement).value = '站长';
    qv.qvUserSave('u_1');
    qv.qvUmPerm('u_1', 'usermgmt', 'edit', true);
    qv.qvUmUserMeta('u_1', 'role', 'admin');
    qv.qvUmUserToggle('u_2');
    qv.qvUmRegionClear('u_2');
    qv.qvUmResetPwd('u_2');
    qv.qvUmOrgDel('o_1');
    // Awaited, so that the comparison below doesn't run before the deletion had its chance.
    await qv.qvUmUserDelete('u_2');
  });
  expect(await held()).toBe(before);
});

test('the initial archive takes the place of arterials and plans only for those who may edit them', async ({
  open,
}) => {
  const { page } = await open({ account: { role: 'user', editPages: ['archive', 'config'] } });
  const refusal = '当前账号无「恢复初始档案」编辑权限，请联系管理员';
  await page.evaluate(() => qv.switchTab('archive'));
  await page.getByText('↺ 恢复初始档案').click();
  // The question was opened with both rights. Now config is gone, and the answer must be refused
  // although archive is still held.
  await giveRights(page, { edit_pages: ['archive'] });
  await page.locator('#archSeedModal').getByRole('button', { name: '恢复', exact: true }).click();
  await expect.poll(() => page.textContent('#toastMsg')).toBe(refusal);
  // The refusal has to come before anything is put aside, so no backup may exist.
  expect(await page.evaluate(() => localStorage.getItem('qv-seed-backup'))).toBeNull();
  await page.locator('#archSeedModal').getByRole('button', { name: '取消' }).click();
  await page.getByText('↺ 恢复初始档案').click();
  expect(await page.locator('#archSeedModal').isVisible()).toBe(false);
});

test('a file needs the right for every part of the work that it brings', async ({ open }) => {
  const { page } = await open({ account: { role: 'user', editPages: ['config'], btnPages: [] } });
  page.on('dialog', (dialog) => void dialog.accept());
  // Returns the names of the arterials and of the ledger entries, joined with commas. An empty
  // ledger gives ''.
  const load = (work: object) =>
    page.evaluate(async (text) => {
      await qv.importConfigFile(new File([text], 'a.json'));
      return [qv.state.lines, qv.state.spotLedger].map((list) => list.map(({ name }) => name).join());
    }, JSON.stringify(work));
  const lines = [{ id: 'x', name: '外来干线', intersections: [{ name: '甲' }, { name: '乙' }] }];
  // The account may edit arterials, but the ledger entry in the file refuses the whole file, so
  // 外来干线 doesn't arrive either.
  expect(await load({ lines, spotLedger: [{ id: 'e', name: '丙' }] })).toEqual(['杨高中路', '']);
  expect(await load({ lines, spot: { name: '丙', arms: {} } })).toEqual(['杨高中路', '']);
  // The same arterial alone is loaded, which shows that the two refusals came from the other
  // parts.
  expect(await load({ lines })).toEqual(['外来干线', '']);
});
