/** The administrator's console: a week of work with a unit's accounts, and what each step means for their users. */
import { readFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

/**
 * Functions given to evaluate run in the browser, where qv hangs on globalThis; this type lets
 * them reach it there and does nothing at run time.
 */
type Host = typeof globalThis & { qv: Registry };

/**
 * Looks only inside the navigation, so a button with the same label in a pane is not hit.
 */
const pane = (page: Page, label: string): Promise<void> =>
  page.locator('.um-nav').getByRole('button', { name: label }).click();
/**
 * The panes that are hidden stay in the document, so they have to be left out. The text matches as
 * a part: 李岚 also finds 李岚(东), and user15 would find user150. The locator is looked up anew at
 * each use and so survives a redraw of the table.
 */
const rowOf = (page: Page, name: string): Locator =>
  page.locator('.um-pane:not([hidden]) tr').filter({ hasText: name });
/**
 * Without exact a name matches as a part, so 删除 would also find 批量删除, and Playwright throws when a
 * click has more than one target.
 */
const press = (place: Page | Locator, name: string): Promise<void> =>
  place.getByRole('button', { name, exact: true }).click();

/** Answers the questions that come, and tells what they were. */
function answer(page: Page): string[] {
  // The caller gets this same array while it is still empty. It fills as questions come, so it has
  // to be read after the steps that ask them.
  const asked: string[] = [];
  // Once a listener is there, Playwright leaves the answer to it, and a dialog without an answer
  // would block the page.
  page.on('dialog', (dialog) => {
    asked.push(dialog.message());
    void dialog.accept();
  });
  return asked;
}

/** What somebody may see who signs in elsewhere, or why he can't. */
function tryOut(page: Page, name: string, password: string): Promise<string[] | string> {
  // Pulls first, so that the login is tried against what the service holds now. The keys come back
  // in the order of QV_TABS, not in that of the grants, and the expected lists have to follow it.
  return page.evaluate(
    async ([username, secret]) => {
      const { qv } = globalThis as Host & { qv: { __qvLoginFailReason: string } };
      await qv.qvCloudPull();
      if (!qv.qvLogin(username, secret)) return qv.__qvLoginFailReason;
      return qv.QV_TABS.map(([key]) => key).filter((key) => qv.qvCanView(key));
    },
    [name, password],
  );
}

test('a week of administration', async ({ open }) => {
  const machine = await open();
  const { page } = machine;
  const { page: other } = await open({ beside: machine });
  await other.evaluate(() => (globalThis as Host).qv.qvLogout());
  /** What he can do on the other machine, once that has heard of it. */
  const finds = (name: string, password: string, expected: string[] | string) =>
    expect.poll(() => tryOut(other, name, password), { timeout: 20_000 }).toEqual(expected);
  const asked = answer(page);
  await page.evaluate(() => (globalThis as Host).qv.switchTab('usermgmt'));

  // Without a password of its own an account needs the initial one; blanks are none.
  await press(page, '＋ 新增用户');
  // Looked up again at each use: filling the name a second time works only because a refused save
  // leaves the dialog open.
  const name = page.getByRole('dialog', { name: '新增用户' }).getByLabel('用户名');
  await name.fill('__李岚');
  await press(page, '保存');
  expect(await page.locator('#toastMsg').innerText()).toContain('不能以 __ 开头');
  await name.fill('李岚');
  await page.getByPlaceholder('留空=使用初始密码').fill('      ');
  await press(page, '保存');
  expect(await page.locator('#toastMsg').innerText()).toContain('初始密码');
  await press(page.locator('#qvUserEditModal'), '取消');
  await pane(page, '权限管理');
  await page.getByRole('button', { name: '初始密码 未设置' }).click();
  // Typed with blanks around it, while all logins below use first1 without them.
  await page.getByRole('textbox', { name: '初始密码' }).fill(' first1 ');
  await page.keyboard.press('Enter');
  await page.getByRole('button', { name: '初始密码 已设置' }).waitFor();

  // The organisation has to exist before the account, whose dialog offers it for selection.
  await pane(page, '组织管理');
  await press(page, '＋ 新增组织');
  await page.getByLabel('组织名称').fill('城东大队');
  await page.keyboard.press('Enter');
  await pane(page, '用户管理');
  await press(page, '＋ 新增用户');
  // Blanks around the name and full-width brackets: the account is found below as 李岚(东) as well as
  // 李岚（东）, so both spellings have to lead to one account.
  await page.getByRole('dialog', { name: '新增用户' }).getByLabel('用户名').fill(' 李岚（东） ');
  await page.getByRole('dialog').getByLabel('所属组织').selectOption({ label: '城东大队' });
  // Only this box is clicked, yet three pages are expected: monitor and spot come with a new
  // account, config with the right to edit it.
  await page.getByRole('dialog').getByLabel('干线优化 编辑').click();
  await press(page, '保存');
  await rowOf(page, '李岚').getByText('城东大队').waitFor();
  await finds('李岚(东)', 'first1', ['monitor', 'spot', 'config']);

  await pane(page, '权限管理');
  const rights = rowOf(page, '李岚');
  // The right to operate a page brings the right to see it, which is checked two steps on.
  // Together with the click that takes the monitor away, monitor, spot, config becomes spot,
  // config, evaluation.
  await rights.getByLabel('交通评价 操作').click();
  await rights.getByLabel('路网监控 查看').click();
  expect(await rights.getByLabel('交通评价 查看').isChecked()).toBe(true);
  await finds('李岚（东）', 'first1', ['spot', 'config', 'evaluation']);

  await pane(page, '组织管理');
  // Taken by its place, counted from 0, because the name stands in a text box here and hasText
  // does not look at what is typed into one.
  const naming = page.locator('.um-rows tr').nth(2);
  await naming.getByRole('textbox').fill('李澜');
  await naming.getByRole('combobox').selectOption({ label: '未分配' });
  // Choosing the organisation must not throw away the name that was typed before and is not saved
  // yet.
  expect(await naming.getByRole('textbox').inputValue()).toBe('李澜');
  await press(naming, '保存');
  await expect.poll(() => page.locator('#toastMsg').innerText()).toContain('城东大队 → 未分配');
  // An old name gives the same reason as a wrong password or a deleted account further down; only
  // a disabled account is told apart, as inactive.
  await finds('李岚（东）', 'first1', 'bad_credential');
  await finds('李澜', 'first1', ['spot', 'config', 'evaluation']);

  await pane(page, '用户管理');
  await press(rowOf(page, '李澜'), '编辑');
  // Another administrator's changes arrive while the dialog is open. Who may work on a page goes on seeing it.
  await page.evaluate(() => {
    // Changed in the page's own state, behind the open dialog. The save has to merge: the name 李工
    // was not touched in the dialog and must remain, while the edit right clicked there must be
    // added.
    const { users } = (globalThis as Host).qv.state.__platform!;
    const changes = { displayName: '李工', pages: ['spot'], editPages: [], btnPages: [] };
    for (const user of users) if (user.username === '李澜') Object.assign(user, changes);
  });
  await page.getByRole('dialog').getByLabel('单点优化 编辑').click();
  await page.getByLabel('密码（留空不改）').fill('second2');
  await press(page, '保存');
  await rowOf(page, '李澜').getByText('李工').waitFor();
  // Waits until the new password is in force on the other machine. Only then does a login with
  // first1 show that the reset has worked.
  await finds('李澜', 'first1', 'bad_credential');
  await press(rowOf(page, '李澜'), '重置密码');
  // What is left of both administrators' work: evaluation went with the other one's change, while
  // spot and config have their edit boxes ticked in the dialog and stay visible.
  await finds('李澜', 'first1', ['spot', 'config']);
  // The second click must not switch the account on again: it has to end as inactive, and the log
  // below holds 停用账号 once.
  await rowOf(page, '李澜').getByRole('button', { name: '停用' }).dblclick();
  await finds('李澜', 'first1', 'inactive');
  await press(rowOf(page, '李澜'), '删除');
  await rowOf(page, '李澜').waitFor({ state: 'detached' });
  await finds('李澜', 'first1', 'bad_credential');
  // Only the first line of each question is compared, but the list is complete: renaming, moving,
  // changing rights and disabling asked nothing.
  expect(asked.map((text) => text.split('\n', 1)[0])).toEqual([
    '确认把账号「李澜」的登录密码重置为初始密码？',
    '确认删除账号「李澜」？',
  ]);

  await pane(page, '操作日志');
  // Brings the entries onto one page, which the count of rows against the lines of the file relies
  // on.
  await page.getByLabel('每页显示条数').first().selectOption('50');
  await page.getByLabel('用户', { exact: true }).selectOption('测试员');
  const acts = page.locator('.log-view td:nth-child(6)');
  // Newest first, so the week reads from the end. The one save under 组织管理 leaves two entries, 修改账号
  // and after it 调整归属, and a deletion is followed by that of the account on the service.
  const told = [
    ...['同步删除云端账号', '删除账号', '停用账号', '重置密码', '修改账号', '调整归属', '修改账号'],
    ...['收回权限', '授予权限', '新增账号', '新增组织', '设置初始密码'],
  ];
  // That the page was opened is told a moment later, between whatever was done by then.
  const done = (await acts.allInnerTexts()).filter((act) => act !== '打开系统');
  expect(done.slice(0, told.length)).toEqual(told);
  await page.getByLabel('类别').selectOption('账号');
  // The wait starts before the click, or a quick download could be over before anybody listens.
  // The file follows the filter: a heading and one line for each row shown.
  const [file] = await Promise.all([page.waitForEvent('download'), press(page, '导出 CSV')]);
  const lines = readFileSync(await file.path(), 'utf8')
    .trimEnd()
    .split('\r\n');
  expect(lines).toHaveLength(1 + (await acts.count()));
  expect(lines[2]).toMatch(
    /"测试员","","管理员","","账号","删除账号","「李澜」及其权限配置被删除.*\[id=u_\d+\]/,
  );

  // The other machine's entries are shown and not stored: a unit's logs would fill the storage.
  await page.getByLabel('类别').selectOption('');
  const user = page.getByLabel('用户', { exact: true });
  // The text of a select is that of all its options, so this tells whose entries can be chosen,
  // not who is chosen.
  const refreshed = async () => {
    await press(page, '刷新同步');
    return user.textContent();
  };
  // They are sent a moment after they were written.
  await expect.poll(refreshed, { timeout: 20_000, interval: 2000 }).toContain('李澜');
  await user.selectOption('李澜');
  const stored = await page.evaluate(() => JSON.parse(localStorage.quilvane_v2_platform).__auditRows);
  expect(stored.map(({ displayName }: { displayName: string }) => displayName)).toEqual(['测试员']);
});

test('several accounts at once, across searches, with the caret where it was', async ({ open }) => {
  const rights = { active: true, pages: ['all'], editPages: [], btnPages: [], canEdit: false };
  // Makes user1 to user199. The last active overrides the one from the rights, so that user19, at
  // index 18, is disabled from the start.
  const users = Array.from({ length: 199 }, (_, i) => ({
    ...{ id: `u_${i + 2}`, username: `user${i + 1}`, role: 'user', salt: 'a', pwdHash: 'b', ...rights },
    active: i !== 18,
  }));
  const { page } = await open();
  await page.evaluate((more) => {
    const { qv } = globalThis as Host;
    qv.state.__platform?.users.push(...(more as never[]));
    qv.switchTab('usermgmt');
  }, users);
  const asked = answer(page);
  const search = page.getByPlaceholder('搜索账号 / 姓名 / 组织');
  // Typed key by key, so the table is redrawn while the box has the focus. If a redraw moved the
  // caret to the end, the later s would give uER19s instead of usER19.
  await search.pressSequentially('uER19');
  await page.keyboard.press('Home');
  await page.keyboard.press('ArrowRight');
  await page.keyboard.type('s');
  expect(await search.inputValue()).toBe('usER19');
  await press(page, '☑ 一键多选');
  // In either case of letters the search finds user19 and user190 to user199, which makes 11.
  expect(await page.locator('#umSelBar').innerText()).toContain('已选 11 个账号');

  await search.fill('');
  const table = page.locator('.um-table');
  await table.hover();
  await page.mouse.wheel(0, 3000);
  await expect.poll(() => table.evaluate((box) => box.scrollTop)).toBeGreaterThan(1000);
  const [head, box] = await Promise.all([table.locator('th').first().boundingBox(), table.boundingBox()]);
  // The table is scrolled by more than 1000 pixels, and its heading still stands at the top edge.
  expect(head?.y).toBe(box?.y);
  // The twelfth account. The selection has to outlast the next search, which shows none of the
  // twelve, and the batch buttons act on all of them.
  await rowOf(page, 'user150').getByRole('checkbox').click();
  await search.fill('user42');
  expect(await page.locator('#umSelBar').innerText()).toContain('当前筛选内 0 个');
  await press(page, '批量停用');
  // One of them was disabled before.
  const told = await page.evaluate(() => (globalThis as Host).qv.qvAuditAll()[0].detail);
  expect(told).toMatch(/^11 个账号被停用：user150、/);
  await page.context().setOffline(true);
  await press(page, '批量删除');
  // Three questions over both batch actions. The second names eight accounts and then the number,
  // 12, as user19 counts for deletion although it was left out of the disabling.
  expect(asked).toHaveLength(3);
  // In which order depends on whether the service has told them meanwhile.
  expect(asked[1]).toMatch(/(user\d+、){7}user\d+ 等 12 个/);
  await expect.poll(() => page.textContent('#toastMsg')).toContain('云端暂未连通');
  // One administrator and 199 users less 12 make 188: the accounts go here even while the service
  // is out of reach.
  expect(await page.evaluate(() => (globalThis as Host).qv.state.__platform?.users.length)).toBe(188);
});

test('a user is held to a city, or to a province', async ({ open }) => {
  const { page } = await open();
  // Signs in as the administrator first, since the call before left 李岚 signed in. The list is
  // rebuilt from the administrator and a new 李岚, so there is one of her, with the region asked
  // for.
  const hold = (province: string, city: string) =>
    page.evaluate(
      (region) => {
        const { qv } = globalThis as Host;
        qv.qvLogin('测试员', 'green-wave');
        const { users } = qv.state.__platform!;
        const rights = { active: true, pages: ['all'], editPages: [], btnPages: [], canEdit: false };
        const user = { id: 'u_9', username: '李岚', role: 'user' as const, region, ...rights };
        qv.state.__platform!.users = [users[0], qv.qvSetPwd(user, 'first1')];
        qv.savePlatform();
        qv.qvLogin('李岚', 'first1');
        return qv.state.city;
      },
      { province, city },
    );
  // A city that is not offered is not clicked, and the label then shows what was there before.
  // count does not wait, so its absence is no timeout.
  const choose = async (city: string): Promise<string> => {
    await page.locator('#cityPickBtn').click();
    await page.locator('#cityPickerSearch').fill(city);
    const found = page.locator('.city-picker').getByRole('button', { name: city });
    if (await found.count()) await found.first().click();
    await page.keyboard.press('Escape');
    return page.locator('#cityPickLabel').innerText();
  };
  const remembered = () => page.evaluate(() => JSON.parse(localStorage['qv-city'] ?? '{}').city);

  expect(await hold('江苏省', '苏州市')).toBe('苏州市');
  expect(await choose('无锡市')).toBe('苏州市');
  // With a province and no city he starts in 南京市. 上海市 and 全国 are out of reach, but 无锡市 in the same
  // province can be chosen.
  expect(await hold('江苏省', '')).toBe('南京市');
  expect(await choose('上海市')).toBe('南京市');
  expect(await choose('全国')).toBe('南京市');
  // A city that somebody is merely held to is not remembered. Only his own choice replaces 上海市,
  // and without a region he then starts with that choice.
  expect(await remembered()).toBe('上海市');
  expect(await choose('无锡市')).toBe('无锡市');
  expect(await remembered()).toBe('无锡市');
  expect(await hold('', '')).toBe('无锡市');
  expect(await choose('上海市')).toBe('上海市');
});

test('all that can be done with an account is in sight, however long the names are', async ({ open }) => {
  const { page } = await open({ size: [1280, 800] });
  await page.evaluate(() => {
    const { qv } = globalThis as Host;
    const { users, orgs } = qv.state.__platform!;
    const unit = '上海市公安局浦东分局交通警察支队'.repeat(2);
    orgs.push({ id: 'o', name: unit, parentId: null });
    const pages = qv.QV_TABS.map(([key]) => key);
    const names = { username: 'traffic.engineer@pudong.example.com', displayName: unit, orgId: 'o' };
    // A copy of the administrator with other names and each page granted for viewing and editing,
    // so that the row is as full as it gets.
    users.push({ ...users[0], ...names, id: 'u_2', role: 'user', pages, editPages: pages });
    qv.switchTab('usermgmt');
  });
  for (const [width, height] of [
    [1280, 800],
    [1100, 680],
  ]) {
    await page.setViewportSize({ width, height });
    for (const [label, last] of [
      ['用户管理', '删除'],
      ['权限管理', '的密码重置为初始密码'],
    ]) {
      await pane(page, label);
      const row = rowOf(page, 'traffic.engineer');
      // Nothing lies over it, and nothing has to be scrolled for it.
      for (const part of [row.getByText('正常'), row.getByRole('button', { name: last })])
        expect(
          await part.evaluate((el) => {
            // Takes the topmost element at the middle of the part. Outside the window that is
            // null, which contains turns into false, so a part that is covered and one that is
            // scrolled away both fail.
            const { x, y, width, height } = el.getBoundingClientRect();
            return el.contains(document.elementFromPoint(x + width / 2, y + height / 2));
          }),
        ).toBe(true);
    }
  }
});
