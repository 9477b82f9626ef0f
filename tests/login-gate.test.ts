/*
 * Drives the sign-in gate in a real page and checks what a guest, a user and the next user may
 * see, change or leave behind. Most tests open the page through `atGate`, which puts two accounts
 * into local storage before the start, and then enter with `signIn` or the guest button. `told`
 * waits for the message line, while `guest` and `city` read the page's present state. Within a
 * test the order counts: sign-outs and reloads act on the storage and page that the earlier steps
 * have left.
 */
import type { Page } from 'playwright-core';
import { qvHashPwd } from '../app/accounts/password.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, type OpenOptions, test } from './support.ts';

declare const qv: Registry;

/**
 * The id doubles as the salt, and the hash must be made with the same value that stands in `salt`,
 * or no password would fit. `rights` is spread last, so it can override the defaults, as the
 * administrator's role does.
 */
const account = (id: string, username: string, rights: object) => ({
  id,
  username,
  role: 'user',
  active: true,
  pages: ['all'],
  editPages: [],
  btnPages: [],
  canEdit: false,
  salt: id,
  pwdHash: qvHashPwd('green-wave', id),
  ...rights,
});
const users = [account('u_1', '陆文涛', { role: 'admin' }), account('u_2', 'Wang', {})];
/**
 * `storage` is built after `more` is spread, so a caller's entries join the accounts instead of
 * replacing them: with "qv-city" given, both keys are there. The other options in `more` override
 * `signedOut` if they name it.
 */
const atGate = (more: OpenOptions = {}): OpenOptions => ({
  signedOut: true,
  ...more,
  storage: { quilvane_v2_platform: JSON.stringify({ users }), ...more.storage },
});

const signIn = async (page: Page, name: string, password = 'green-wave') => {
  await page.fill('#qvGateU', name);
  await page.fill('#qvGateP', password);
  await page.press('#qvGateP', 'Enter');
};

/** The message line may be hidden again by now. */
const told = (page: Page, text: string) => expect.poll(() => page.textContent('#toastMsg')).toContain(text);
/**
 * The class marks anyone who isn't signed in, so it is also there after a sign-out, before the
 * guest button is pressed.
 */
const guest = (page: Page) => page.evaluate(() => document.body.classList.contains('qv-guest'));
const city = (page: Page) => page.locator('#cityPickLabel').textContent();

test('every start begins at the gate, and the keyboard stays in it', async ({ open }) => {
  const { page } = await open(atGate());
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('qvGateU');
  // Six steps forward and six back are collected as ids. Focus on anything without an id adds an
  // empty string, so a seventh entry would show that the keyboard had left the gate.
  const reached = new Set<string>();
  for (let i = 0; i < 12; i++) {
    await page.keyboard.press(i < 6 ? 'Tab' : 'Shift+Tab');
    reached.add(await page.evaluate(() => document.activeElement?.id ?? ''));
  }
  expect([...reached]).toEqual(
    expect.arrayContaining(['qvGateU', 'qvGateP', 'qvGateEye', 'qvGateRem', 'qvGateBtn', 'qvGateGuestBtn']),
  );
  expect(reached.size).toBe(6);

  // Full-width capitals have to find the account "Wang", so names are compared regardless of width
  // and case.
  await signIn(page, 'ＷＡＮＧ', 'wrong');
  await page.getByText('用户名或密码错误，请重试').waitFor();
  expect(await page.inputValue('#qvGateP')).toBe('');
  // Typing goes to whatever has the focus. That the sign-in now succeeds shows that the failure
  // left the name in place and the cursor in the emptied password field.
  await page.keyboard.type('green-wave');
  await page.keyboard.press('Enter');
  // By default `waitFor` wants a visible element, which a hidden gate is not; "attached" asks
  // merely that it is in the document.
  await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
  expect(await page.locator('#qvUserBar').innerText()).toContain('Wang');
  expect(await guest(page)).toBe(false);

  await page.click('#qvUserBar >> text=退出');
  await page.locator('#qvGate:not(.hide)').waitFor();
  expect(await guest(page)).toBe(true);
  await page.reload();
  await page.locator('#qvGate:not(.hide)').waitFor();
});

test('the gate shows its form in a window of 729 × 367', async ({ open }) => {
  const { page } = await open(atGate({ size: [729, 367] }));
  for (const id of ['#qvGateU', '#qvGateP', '#qvGateBtn']) {
    const { x, y, width, height } = (await page.locator(id).boundingBox())!;
    // The lower limit is 355, which keeps 12 pixels free above the window's edge at 367: a button
    // from 320 to 356 would fail.
    expect([x > 0, x + width < 729, y > 0, y + height < 355]).toEqual([true, true, true, true]);
  }
});

test('where the service has never answered, the gate says why, and doesn’t blame the password alone', async ({
  open,
}) => {
  const { page } = await open({ signedOut: true, config: { cloudUpstream: 'http://signals.example' } });
  await expect.poll(() => page.textContent('#qvGateNotice')).toContain('cloudUpstream 必须以 https 开头');
  // The page may still be loading, so the function is called only if it is there. Signing in
  // before the first pull has ended could give a different message.
  await page.waitForFunction(() => qv.qvCloudState?.().pulled);
  await signIn(page, 'Zhao');
  await expect.poll(() => page.textContent('#qvGateErr')).toContain('云端账号库暂不可用');
});

test('a guest’s city is not remembered, nor stored with the work', async ({ open }) => {
  const chosen = JSON.stringify({ city: '苏州市', at: Date.now() + 1000, real: '苏州市' });
  const { page } = await open(atGate({ storage: { 'qv-city': chosen }, work: { city: '苏州市' } }));
  await page.click('#qvGateGuestBtn');
  await told(page, '已进入游客只读模式');
  // Both the storage and the work name 苏州市, yet the guest starts with 上海市.
  expect(await city(page)).toBe('上海市');
  await page.evaluate(() => qv.onCityChange('福州市'));
  expect(await city(page)).toBe('福州市');
  // The guest's choice changes what is shown, but the payload for the service keeps the city of
  // the work.
  expect(await page.evaluate(() => qv.qvCloudPayload().city)).toBe('苏州市');

  await page.reload();
  await page.click('#qvGateGuestBtn');
  await page.click('.qv-gb-btn');
  await page.fill('#qvLoginU', 'wang');
  await page.fill('#qvLoginP', 'green-wave');
  await page.press('#qvLoginP', 'Enter');
  await page.locator('#qvUserBar >> text=退出').waitFor();
  // The city chosen before comes back with the sign-in, so the guest's visit hasn't overwritten
  // it.
  expect(await city(page)).toBe('苏州市');
});

test('a remembered password comes back and can’t be read in storage', async ({ open }) => {
  // As earlier versions kept it.
  const old = Buffer.from(JSON.stringify({ u: '陆文涛', p: 'green-wave' })).toString('base64');
  const { page } = await open(atGate({ storage: { 'qv.gate.rem': old } }));
  const stored = () => page.evaluate(() => localStorage.getItem('qv.gate.rem') ?? '');
  expect(await page.inputValue('#qvGateP')).toBe('green-wave');
  // The entry is rewritten after the form has been filled, hence the polling.
  await expect.poll(stored).not.toBe(old);
  // The rewritten entry has exactly these two fields: the plain `p` is gone, and `c` takes its
  // place.
  expect(JSON.parse(await stored())).toEqual({ u: '陆文涛', c: expect.any(String) });
  // Undoing the Base64 alone must not bring back a piece of the password.
  expect(atob(JSON.parse(await stored()).c)).not.toContain('green');

  await page.reload();
  await expect.poll(() => page.inputValue('#qvGateP')).toBe('green-wave');
  await page.uncheck('#qvGateRem');
  await page.click('#qvGateBtn');
  await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
  // `stored` turns a missing entry into an empty string, so this means that signing in with the
  // box unchecked has removed it.
  expect(await stored()).toBe('');
});

test('who signs out leaves the keyboard to the gate, with the password that he has now', async ({ open }) => {
  const { page } = await open(atGate());
  // The gate fades away, and must not fade in.
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await page.check('#qvGateRem');
  await signIn(page, '陆文涛');
  await page.locator('#qvUserBar >> text=退出').waitFor();
  await page.evaluate(() => {
    qv.switchTab('config');
    // The wizard stays open beneath the password dialog, so that the sign-out has something to
    // close.
    qv.qvWizOpen(3);
    qv.qvChangePwd();
  });
  await page.fill('#qvPwdOld', 'green-wave');
  for (const id of ['#qvPwdNew', '#qvPwdNew2']) await page.fill(id, 'second-wave');
  await page.press('#qvPwdNew2', 'Enter');
  await told(page, '密码已修改');
  await page.click('#qvUserBar >> text=退出');
  // The focus is read right after the click, without polling. It belongs in the password field, as
  // the name is remembered.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('qvGateP');
  expect(await page.locator('#qvWiz').isVisible()).toBe(false);
  // Changing the password has to renew the remembered one too, or the gate would offer
  // "green-wave", which no longer fits.
  await expect.poll(() => page.inputValue('#qvGateP')).toBe('second-wave');
  await page.keyboard.press('Enter');
  await page.locator('#qvUserBar >> text=退出').waitFor();
  // The class `hide` comes at the start of the fade; this waits until the gate can't be seen any
  // more.
  await page.locator('#qvGate').waitFor({ state: 'hidden' });
});

test('a guest can look everywhere, and the fields that the lock took come back with the sign-in', async ({
  open,
}) => {
  const { page } = await open(
    atGate({ work: { spotLedger: [{ id: 'SL1', name: '东门路口', city: '上海市' }] } }),
  );
  await page.click('#qvGateGuestBtn');
  await page.click('.tab-btn[data-tab="spot"]');
  await page.evaluate(() => qv.spotHomeBack());
  await page.click('.tab-btn[data-tab="config"]');
  // The time stamp is set to 0, since it could make two payloads differ although the work is the
  // same.
  const work = () => page.evaluate(() => JSON.stringify({ ...qv.qvCloudPayload(), at: 0 }));
  const before = await work();
  const lock = page.locator('[data-qv-guest-lock]');
  await lock.first().waitFor({ state: 'attached' });
  await page.locator('.ll-toolbar button:visible').first().click();
  await told(page, '游客模式仅可浏览');
  // There is no such link while no contact is set.
  expect(await page.textContent('#toastMsg')).not.toContain('联系管理员');
  // The keyboard gets past what the lock holds.
  await page.locator('.ll-toolbar button:visible').first().focus();
  await page.keyboard.press('Tab');
  expect(await page.evaluate(() => !!document.activeElement?.closest('.ll-toolbar button'))).toBe(false);
  await page.click('.tab-btn[data-tab="archive"]');
  const remove = page.getByRole('button', { name: '删除', exact: true }).first();
  // The button is dimmed but still takes the click, so that the guest is told which action needs a
  // sign-in.
  expect(await remove.evaluate((el) => Number(getComputedStyle(el).opacity))).toBeLessThan(1);
  await remove.click();
  await told(page, '「删除路口档案」需登录');
  await page.getByRole('button', { name: '＋ 新建路口', exact: true }).click();
  await told(page, '「新建路口」需登录');
  expect(await page.textContent('#cloudSyncTip')).toBe('云端同步：登录后可用');
  // A dialog that opens later is locked too, but for its "×".
  await page.evaluate(() => {
    document.body.insertAdjacentHTML(
      'beforeend',
      '<div id="late" class="param-group"><input id="free"><input id="off" disabled></div>',
    );
  });
  // These fields were added after the lock was set, so it has to notice changes in the document.
  // The state is "attached" because the test doesn't depend on the fields being in view.
  await page.locator('#free:disabled').waitFor({ state: 'attached' });
  expect(await work()).toBe(before);

  await page.evaluate(() => qv.qvLogin('陆文涛', 'green-wave'));
  expect(await lock.count()).toBe(0);
  expect(await page.isEnabled('#free')).toBe(true);
  // `off` was disabled before the lock came. Unlocking may give back just what the lock itself
  // took, so this field stays disabled while `free` is usable again.
  expect(await page.isEnabled('#off')).toBe(false);
});

test('a user changes the own password, and binds an address that no later account of the name gets', async ({
  open,
}) => {
  const { page } = await open(atGate());
  await signIn(page, 'Wang');
  await page.click('#qvUserBar >> text=修改密码');
  // Left out, `again` repeats the new password, so a mismatch has to be asked for. The message is
  // read once after Enter, so the dialog must answer by then.
  const change = async (old: string, fresh: string, again = fresh) => {
    for (const [id, text] of Object.entries({ qvPwdOld: old, qvPwdNew: fresh, qvPwdNew2: again }))
      await page.fill(`#${id}`, text);
    await page.press('#qvPwdNew2', 'Enter');
    return page.locator('#toastMsg').textContent();
  };
  // The old password is checked first: "1" is too short as well, but that isn't mentioned.
  expect(await change('wrong', '1')).toBe('原密码不正确');
  // Six spaces have the required length and are still refused, so blanks don't count towards it.
  expect(await change('green-wave', '      ')).toBe('新密码至少 6 位');
  expect(await change('green-wave', 'PassWord')).toBe('该密码过于简单，请更换');
  expect(await change('green-wave', 'blue-wave', 'blue')).toBe('两次输入的新密码不一致');
  // Full-width and ordinary letters count as the same password, which is why the repetition
  // matches and the later sign-in with plain "blue-wave" works.
  expect(await change('green-wave', 'ｂｌｕｅ－ｗａｖｅ', 'blue-wave')).toBe('密码已修改，请牢记新密码');

  await page.click('#qvUserBar >> text=绑定邮箱');
  await page.fill('#qvBindEmail', 'wang@signals.example');
  await page.click('#qvSendEmailBtn');
  await page.fill('#qvBindCode', (await page.textContent('.own-code')) ?? '');
  // The code was sent to another address, so it must not confirm this one. Afterwards it still
  // works for the address that asked for it.
  await page.fill('#qvBindEmail', 'li@signals.example');
  await page.click('text=绑定确认');
  await told(page, '请先向该邮箱获取验证码');
  await page.fill('#qvBindEmail', 'wang@signals.example');
  await page.click('text=绑定确认');
  await told(page, '邮箱已绑定并验证：wang@signals.example');

  await page.click('#qvUserBar >> text=退出');
  await signIn(page, 'wang', 'green-wave');
  await page.getByText('用户名或密码错误，请重试').waitFor();
  await signIn(page, 'wang', 'blue-wave');
  await page.locator('#qvGate.hide').waitFor({ state: 'attached' });

  // What comes from the service carries no address; the administrator has renamed one account and made another.
  const bound = await page.evaluate(() => {
    const user = qv.qvCurrentUser()!;
    // The first keeps the id under a new name, the second takes the name under a new id. The
    // address has to follow the id, so just the first gets it back.
    const others = [
      { ...user, username: 'Wang Li', email: undefined },
      { ...user, id: 'u_3', email: undefined },
    ];
    return others.map((other) => qv.qvRestoreLocalEmail(other).email);
  });
  expect(bound).toEqual(['wang@signals.example', undefined]);
});

test('an unsaved design outlives a start, a guest and the sign-in, and is still unsaved', async ({
  open,
}) => {
  const { page } = await open(atGate());
  await signIn(page, '陆文涛');
  await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
  await page.evaluate(() => {
    // Marking the design as saved sets the point of comparison; the change of `phf` after it is
    // what makes the design unsaved.
    qv.qvSpotMarkSaved();
    qv.spotEnsure().phf = 0.81;
  });
  await page.reload();
  await page.click('#qvGateGuestBtn');
  await told(page, '已进入游客只读模式');
  // Opening another junction would put its design in place of the unsaved one, so the guest is
  // refused.
  await page.evaluate(() => qv.openIntersectionSpot('line-yanggao', 0));
  await told(page, '「打开其他路口」需登录');
  await page.evaluate(() => qv.qvLogin('陆文涛', 'green-wave'));
  expect(await page.evaluate(() => [qv.spotEnsure().phf, qv.qvSpotDirty()])).toEqual([0.81, true]);
});

test('whoever signs in next finds nothing that the other has written or loaded', async ({ open }) => {
  const { page } = await open(atGate());
  await signIn(page, '陆文涛');
  await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
  await page.evaluate(() => {
    qv.qvVaLoadDemo();
    qv.addMessage('user', '周期多少');
    // The answer isn't awaited, so the sign-out may come while it is still under way.
    void qv.aiSend('周期多少');
  });
  const left = () =>
    page.evaluate(() => {
      const text = (selector: string) => document.querySelector(selector)!.textContent!;
      return [
        text('#chatPanel').includes('周期多少'),
        text('#tab-monitor').includes('周期多少'),
        text('#vaSrc'),
      ];
    });
  // The same user comes back first and must find everything, which shows that the data outlasts a
  // sign-out. Wang comes second, so there is something that he could wrongly find.
  for (const [name, found] of [
    ['陆文涛', [true, true, '栖峦样例 · analysis.json']],
    ['Wang', [false, false, '未载入数据']],
  ] as const) {
    await page.click('#qvUserBar >> text=退出');
    await signIn(page, name);
    await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
    expect(await left()).toEqual(found);
  }
});

test('whoever leaves, or is signed out from elsewhere, leaves no password in the page', async ({ open }) => {
  const { page } = await open(atGate());
  await page.click('#qvGateGuestBtn');
  await page.click('.qv-gb-btn');
  await page.fill('#qvLoginU', '陆文涛');
  await page.fill('#qvLoginP', 'green-wave');
  await page.press('#qvLoginP', 'Enter');
  await page.locator('#qvUserBar >> text=退出').waitFor();
  await page.evaluate(() => qv.qvUserAdd());
  await page.fill('#qvEdP', 'green-wave');
  await page.click('#qvUserEditModal >> text=取消');
  await page.evaluate(() => qv.qvChangePwd());
  await page.fill('#qvPwdOld', 'green-wave');
  // The session ends while the password dialog is still open and filled in, after one dialog was
  // sent and another cancelled.
  await page.evaluate(() => qv.qvEndSession('该账号已被停用'));
  // Hidden dialogs stay in the document, so all inputs are read, whether visible or not.
  const fields = await page.evaluate(() => [...document.querySelectorAll('input')].map(({ value }) => value));
  expect(fields).not.toContain('green-wave');
});

test('the login dialog leaves the keyboard to who already types the password', async ({ open }) => {
  const { page } = await open(atGate());
  await page.click('#qvGateGuestBtn');
  // Opening and focusing happen in one turn of the page, before any timer of the dialog can fire.
  // The 200 ms then leave time for a delayed focus that would pull the cursor away.
  const focused = await page.evaluate(async () => {
    qv.qvOpenLogin();
    document.getElementById('qvLoginP')!.focus();
    await new Promise((done) => setTimeout(done, 200));
    return document.activeElement?.id;
  });
  expect(focused).toBe('qvLoginP');
});
