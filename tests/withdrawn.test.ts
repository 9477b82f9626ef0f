/** Who may no longer sign in, or no longer by that password, on a machine that has known him. */
import type { Page } from 'playwright-core';
import { qvHashPwd } from '../app/accounts/password.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import { accounts } from './sign-in.ts';
import { expect, type Opened, type OpenOptions, test, WORK_STATE } from './support.ts';

/**
 * The page's own global, declared here for its type alone. Callbacks given to evaluate run in the
 * browser, where qv exists but this module's constants don't, so values from a test have to be
 * passed along as arguments.
 */
declare const qv: Registry;

/** Changes an account at the administrator's, and sends it. */
const edit = ({ page }: Opened, id: string, changes: Partial<UserAccount> & { password?: string }) =>
  page.evaluate(
    ([key, { password, ...fields }]) => {
      // Asserted, not checked: the page must have loaded its accounts before edit is called on it.
      const { users } = qv.state.__platform!;
      const rights = { pages: ['all'], editPages: ['all'], btnPages: ['all'], canEdit: true };
      // An unknown id is created first, with full page rights, the role "user" and the id as its
      // name. The fields assigned next overwrite these, so the same call creates or changes an
      // account. One that exists keeps whatever isn't passed.
      if (!qv.qvUserById(key)) users.push({ id: key, username: key, role: 'user', active: true, ...rights });
      const user = qv.qvUserById(key)!;
      Object.assign(user, fields);
      // The password was split off from the fields above, so its plain text isn't assigned to the
      // account. It is set after the other fields, when a new name is already in place.
      if (password) qv.qvSetPwd(user, password);
      qv.savePlatform();
      // Returning the push makes evaluate wait for it, so a test goes on once the attempt is over.
      // That doesn't mean the service has the change: some tests call edit while the page is
      // offline.
      return qv.qvCloudPush();
    },
    [id, changes] as const,
  );

/**
 * Submits the gate's form and doesn't wait for the outcome. Callers follow with isIn for an
 * admission or with told for a refusal.
 */
const signIn = async (page: Page, name: string, password: string) => {
  await page.fill('#qvGateU', name);
  await page.fill('#qvGateP', password);
  await page.press('#qvGateP', 'Enter');
};
/**
 * Waits for "attached" because the gate is expected to be hidden by then, and the locator's
 * default of waiting for a visible element would time out.
 */
const isIn = (page: Page) => page.locator('#qvGate.hide').waitFor({ state: 'attached' });
/**
 * Polls, since the message may come later than the key press or the network change that causes it,
 * and compares a part of the text.
 */
const told = (page: Page, text: string) =>
  expect.poll(() => page.locator('#qvGateErr').textContent()).toContain(text);
/**
 * Gives null when nobody is signed in, which the tests compare with toBeNull.
 */
const user = (page: Page) => page.evaluate(() => qv.qvCurrentUser()?.username ?? null);
const pull = (page: Page) => page.evaluate(() => qv.qvCloudPull());

/** An administrator's machine, and one at whose gate an account stands that it knows. */
async function twoMachines(open: (options?: OpenOptions) => Promise<Opened>) {
  const a = await open();
  await edit(a, 'u_2', { username: '李岚', password: 'first-1' });
  const b = await open({ beside: a, signedOut: true });
  // The tests start from an account that the second machine already holds. Without this wait a
  // sign-in could be refused there merely because u_2 hadn't arrived yet.
  await expect.poll(() => b.page.evaluate(() => !!qv.qvUserById('u_2'))).toBe(true);
  return { a, b };
}

test('a reset, disabled or deleted account is refused where it was known, at the gate and in the dialog', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  // Nothing here makes b pull between the reset and the sign-in, so the old password has to be
  // refused although b got to know the account with it.
  await edit(a, 'u_2', { password: 'second-2' });
  await signIn(b.page, '李岚', 'first-1');
  await told(b.page, '用户名或密码错误');
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);

  // The user's own change ends no session, also once the service has it.
  await b.page.evaluate(() => {
    qv.qvSetPwd(qv.qvCurrentUser()!, 'third-3');
    qv.savePlatform();
    return qv.qvCloudPush();
  });
  // Brings the changed password back to the machine that set it. The session must not take its own
  // change for a reset made elsewhere.
  await pull(b.page);
  expect(await user(b.page)).toBe('李岚');
  await edit(a, 'u_2', { active: false });
  // What he edits next tells it, and doesn't go out.
  await b.page.evaluate(() => {
    // The session is still open here when the account is disabled. This edit is the occasion on
    // which b finds out, and the line's new name is what is looked for at the service afterwards.
    qv.qvLineRenameApply(qv.qvCurLine().id, '世纪大道');
  });
  await told(b.page, '该账号已被停用');
  // Read through a, straight from the service's table, so that a row which b holds only locally
  // can't be mistaken for one that was sent.
  const { data } = await a.page.evaluate(() => qv.qvCloudData.table('qv_data').select('owner,name'));
  expect(data?.filter(({ owner, name }) => owner === '李岚' && name === '世纪大道')).toEqual([]);

  // Enabled again before the deletion, so that the last refusal is due to the missing account and
  // not to the disabled state. The guest button then leaves the gate, and the sign-in goes through
  // the dialog, which has fields of its own.
  await edit(a, 'u_2', { active: true });
  await b.page.click('#qvGateGuestBtn');
  await b.page.click('.qv-gb-btn');
  await a.page.evaluate(() => {
    // The id is marked as deleted in addition to being taken out of the list, and both are done
    // before the save and the push that carry them.
    qv.qvExplicitDelMark('u_2');
    qv.state.__platform!.users = qv.state.__platform!.users.filter(({ id }) => id !== 'u_2');
    qv.savePlatform();
    return qv.qvCloudPush();
  });
  await b.page.fill('#qvLoginU', '李岚');
  await b.page.fill('#qvLoginP', 'third-3');
  await b.page.press('#qvLoginP', 'Enter');
  await expect.poll(() => b.page.textContent('#toastMsg')).toContain('用户名或密码错误');
  expect(await user(b.page)).toBeNull();
});

test('a password changed without a network undoes no reset, and unsaved work waits for its user', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  // The browser may ask late for the page's own icon.
  b.allow(/ERR_INTERNET_DISCONNECTED/);
  // From here b has just its own copy of the accounts to go by, and first-1 still opens u_2 there.
  await b.page.context().setOffline(true);
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  await b.page.evaluate(() => {
    // Marking the design as saved has to come before the change: 0.81 then differs from the saved
    // state and counts as unsaved. In the reverse order there would be no unsaved work to follow.
    qv.qvSpotMarkSaved();
    qv.spotEnsure().phf = 0.81;
    const own = qv.qvCurrentUser()!;
    // Two offline changes with different fates: the password must lose against the reset made
    // meanwhile, while the display name must still reach the administrator's machine.
    qv.qvSetPwd(own, 'mine-99');
    own.displayName = '李工';
    qv.savePlatform();
    qv.qvOpenBindEmail();
  });
  // A half-filled dialog is left open on purpose. It has to be there with its text after the
  // session has ended and the same user has signed in again.
  await b.page.fill('#qvBindEmail', 'li@signals.example');
  await edit(a, 'u_2', { password: 'second-2' });
  await b.page.context().setOffline(false);
  await told(b.page, '离线修改的密码未生效');
  // The offline password is refused a second time with the same explanation, so the user learns
  // why mine-99 fails instead of reading of a wrong password.
  await signIn(b.page, '李岚', 'mine-99');
  await told(b.page, '离线修改的密码未生效');

  const design = () => b.page.evaluate(() => [qv.spotEnsure().phf, qv.qvSpotDirty()]);
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
  expect(await b.page.inputValue('#qvBindEmail')).toBe('li@signals.example');
  expect(await design()).toEqual([0.81, true]);
  // Each attempt pulls again at a, because the display name leaves b at some moment after the
  // sign-in.
  await expect
    .poll(() => pull(a.page).then(() => a.page.evaluate(() => qv.qvUserById('u_2')?.displayName)))
    .toBe('李工');

  // Somebody else works here meanwhile.
  await b.page.evaluate(() => qv.qvLogout());
  await edit(a, 'u_3', { username: '方辰', password: 'third-3' });
  await signIn(b.page, '方辰', 'third-3');
  await isIn(b.page);
  // With its default of two digits closeTo allows a difference below 0.005, so another user's
  // design must be clearly off 0.81, and it must not count as unsaved.
  await expect.poll(design).toEqual([expect.not.closeTo(0.81), false]);
  expect(await b.page.isVisible('#qvBindEmail')).toBe(false);
  // The reload drops what the page had in memory. If 0.81 and its unsaved mark are there for u_2
  // afterwards, they were stored for him and not just left over.
  await b.page.reload();
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
  await expect.poll(design).toEqual([0.81, true]);
});

test('a service that is slow to answer counts as none, and its answer counts when it comes', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  await edit(a, 'u_2', { password: 'second-2' });
  // The empty function satisfies the compiler until the promise is made. A promise runs its
  // executor at once, so answer is the real resolver before the route is set up.
  let answer = (): void => undefined;
  const held = new Promise<void>((done) => {
    answer = done;
  });
  // Requests to the service hang until answer is called, and those that come later pass straight
  // through because the promise stays resolved. The route must stand before the reload, so that
  // the page starts with a silent service.
  await b.page.route('**/.cloud/**', (route) => held.then(() => route.continue()));
  await b.page.reload();
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  // The sign-in with the old password went through on the local copy. Now the held answers arrive
  // with the reset, and the open session has to end.
  answer();
  await told(b.page, '密码已在别处修改');
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
});

test('no two accounts get one name, with a network or without', async ({ open }) => {
  const a = await open();
  await edit(a, 'u_2', { username: '李岚', password: 'first-1' });
  const b = await open({ beside: a });
  b.allow(/ERR_INTERNET_DISCONNECTED/);
  // Reads names from the service and leaves out rows whose name begins with two underscores. The
  // sorting matches that of the expected lists, which are sorted in the same way and so can be
  // written in any order.
  const names = () =>
    a.page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_accounts').select('username');
      return data!.flatMap(({ username = '' }) => (username.startsWith('__') ? [] : [username])).sort();
    });
  for (const [isOffline, name] of [
    [false, '方辰'],
    [true, '何工'],
  ] as const) {
    // In the second round this waits until the refused rename of the first has been taken back, so
    // that both begin with the same name.
    await expect.poll(() => b.page.evaluate(() => qv.qvUserById('u_2')?.username)).toBe('李岚');
    await b.page.context().setOffline(isOffline);
    await b.page.evaluate(() => qv.qvUserEdit('u_2'));
    // The form is filled in before a takes the name and sent afterwards. In the second round b is
    // offline throughout and can't have heard of the other account.
    await b.page.fill('#qvEdU', name);
    await edit(a, `u_${name}`, { username: name, password: 'second-2' });
    await b.page.press('#qvEdU', 'Enter');
    // The rename first takes effect on b in both rounds. The clash shows later, when the toast
    // says that it has been undone.
    await expect.poll(() => b.page.evaluate(() => qv.qvUserById('u_2')?.username)).toBe(name);
    await b.page.context().setOffline(false);
    await expect
      .poll(() => b.page.textContent('#toastMsg'))
      .toBe(`用户名「${name}」已属于其他账号，「李岚」的改名未生效`);
  }
  // Nor does one that was made there.
  await edit(a, 'u_4', { username: '王工', password: 'second-2' });
  // Here the clash concerns a new account and not a rename, so there is no former name to return
  // to: u_5 is dropped, and the ids below lack it.
  await edit(b, 'u_5', { username: '王工', password: 'third-3' });
  expect(await b.page.textContent('#toastMsg')).toContain('本机新建的同名账号未保留');
  expect(await b.page.evaluate(() => qv.state.__platform!.users.map(({ id }) => id).sort())).toEqual(
    ['u_1', 'u_2', 'u_4', 'u_何工', 'u_方辰'].sort(),
  );
  expect(await names()).toEqual(['何工', '李岚', '方辰', '测试员', '王工'].sort());
  // When two are sent at the same moment, neither machine can know of the other's.
  let isSent = false;
  await b.page.route(/\/qv_accounts/, async (route) => {
    if (!isSent && route.request().method() === 'POST') {
      // Set before the wait, so that another request arriving while a's edit is under way doesn't
      // start a second one. The edit slips in between b's decision to send u_7 and the sending
      // itself.
      isSent = true;
      await edit(a, 'u_6', { username: '梁静', password: 'second-2' });
    }
    await route.continue();
  });
  await edit(b, 'u_7', { username: '梁静', password: 'third-3' });
  // Both accounts survive this race, and the later one gets a number: u_6 keeps the name, and u_7
  // has it with a 2 at its end, which a learns with its next pull.
  await expect.poll(names).toEqual(['何工', '李岚', '方辰', '测试员', '王工', '梁静', '梁静2'].sort());
  await pull(a.page);
  expect(await a.page.evaluate(() => qv.qvUserById('u_7')?.username)).toBe('梁静2');
});

// Each row gives the kind of change, the id that takes the disputed name offline, and the name it
// ends up with. The renamed account gets its old name back; the new one has none and gets a
// number.
test.for([
  ['renamed', 'u_2', '李岚'],
  ['made', 'u_5', '方辰2'],
] as const)(
  'an account %s without a network keeps its work, and meets none of the one that got its name before',
  async ([_, id, name], { open }) => {
    const { a, b } = await twoMachines(open);
    b.allow(/ERR_INTERNET_DISCONNECTED/);
    await edit(a, 'u_2', { role: 'admin' });
    await signIn(b.page, '李岚', 'first-1');
    await isIn(b.page);
    // The work has to be on b before the network goes, as the rest of the test is about what
    // becomes of it.
    await expect.poll(() => b.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
    await b.page.context().setOffline(true);
    await edit(b, id, { username: '方辰', password: 'first-1' });
    await b.page.evaluate((key) => {
      // A renamed account needs its old and new name recorded, since edit merely changes the
      // field. An account made under the name has no earlier one to record.
      if (key === 'u_2') qv.qvRenameMark(key, '李岚', '方辰');
      qv.qvLogin('方辰', 'first-1');
      qv.qvLineRenameApply(qv.qvCurLine().id, '世纪大道');
    }, id);

    await edit(a, 'u_3', { username: '方辰', password: 'third-3' });
    const [line] = WORK_STATE.lines;
    // The rightful bearer's line gets an id of its own, so that the two accounts' lines can't be
    // confused by an equal id.
    const work = { lines: [{ ...line, id: 'line-3', name: '张杨路' }] };
    const c = await open({ beside: a, signedOut: true, work });
    await signIn(c.page, '方辰', 'third-3');
    await isIn(c.page);
    await expect.poll(() => c.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);

    await b.page.context().setOffline(false);
    await expect.poll(() => b.page.textContent('#toastMsg')).toContain('用户名「方辰」已属于其他账号');
    await expect.poll(() => user(b.page)).toBe(name);
    const works = () =>
      a.page.evaluate(async () => {
        const { data } = await qv.qvCloudData.table('qv_data').select('owner,kind,name');
        return data!.flatMap(({ owner, kind, name }) => (kind === 'line' ? [`${owner} ${name}`] : [])).sort();
      });
    // Renamed, u_2 has turned his own line into 世纪大道, which leaves three lines at the service.
    // With u_5 made instead, u_2 still has his 杨高中路 as well, which makes four.
    const others = id === 'u_2' ? [] : ['李岚 杨高中路'];
    const all = ['方辰 张杨路', `${name} 世纪大道`, '测试员 杨高中路', ...others].sort();
    await expect.poll(works).toEqual(all);
    const lines = () => b.page.evaluate(() => qv.state.lines.map((held) => held.name));
    await b.page.evaluate(() => qv.qvDataSync.pull());
    expect(await lines()).toEqual(['世纪大道']);

    // The other one comes to this computer, too.
    await b.page.evaluate(() => qv.qvLogout());
    // The account made on b is known to its user by a name that now belongs to somebody else. His
    // old sign-in has to tell him the new name instead of just failing.
    if (id === 'u_5') {
      await signIn(b.page, '方辰', 'first-1');
      await told(b.page, '你的账号已改名为「方辰2」');
    }
    await signIn(b.page, '方辰', 'third-3');
    await isIn(b.page);
    await expect.poll(lines).toEqual(['张杨路']);
    await b.page.evaluate(() => qv.qvDataSync.pull());
    expect(await works()).toEqual(all);
    if (id === 'u_2') return;
    // One password, as that which a unit begins with, opens the other one's account.
    await edit(a, 'u_3', { password: 'first-1' });
    await b.page.evaluate(() => qv.qvLogout());
    await signIn(b.page, '方辰', 'first-1');
    await expect.poll(() => b.page.textContent('#toastMsg')).toMatch(/欢迎回来.*已改名为「方辰2」/);
  },
);

test('an account that had a name on one computer alone gets none of the work that its bearer has still to take along', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  // Records the rename and leaves the account's name alone; edit does that part. The names travel
  // as one tuple and are spread inside the page.
  const rename = (at: Opened, id: string, from: string, to: string) =>
    at.page.evaluate((names) => qv.qvRenameMark(...names), [id, from, to] as const);
  const work = async ({ page }: Opened, password: string, line: string) => {
    await page.evaluate(
      ([secret, name]) => {
        qv.qvLogin('方辰', secret);
        qv.qvLineRenameApply(qv.qvCurLine().id, name);
      },
      [password, line] as const,
    );
  };
  // Cuts b off from the service while its network stays up, so that u_5 can take two names in turn
  // that the service doesn't hear of.
  await b.page.route('**/.cloud/**', (route) => route.abort());
  await edit(b, 'u_5', { username: '何工', password: 'first-1' });
  await b.page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  await rename(b, 'u_5', '何工', '方辰');
  await edit(b, 'u_5', { username: '方辰' });
  await work(b, 'first-1', '世纪大道');
  await b.page.evaluate(() => qv.qvLogout());

  // At the service the same name goes to u_3, whose line 张杨路 must not end up with u_5.
  await edit(a, 'u_3', { username: '方辰', password: 'third-3' });
  await work(a, 'third-3', '张杨路');
  await expect.poll(() => a.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  // The pattern has to be the same as at the start for this to lift the block. The pull then shows
  // b that the name is taken, and u_5 continues with a 2 at its end.
  await b.page.unroute('**/.cloud/**');
  await pull(b.page);
  // The administrator renames him, and closes the window before his work has followed.
  await a.page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  // Blocks the table of work but not that of the accounts. The service thus knows u_3 by his new
  // name while his line still stands under the old one, which u_5 has also borne on b.
  await a.page.route('**/qv_data*', (route) => route.abort());
  await rename(a, 'u_3', '方辰', '方工');
  await edit(a, 'u_3', { username: '方工' });
  await a.page.close();

  await pull(b.page);
  await signIn(b.page, '方辰2', 'first-1');
  await isIn(b.page);
  await expect.poll(() => b.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  const lines = () => b.page.evaluate(() => qv.state.lines.map(({ name }) => name));
  // Each of the two must get just his own line on this computer: 世纪大道 for u_5, and for u_3 the 张杨路
  // that the closed window left under his former name.
  expect(await lines()).toEqual(['世纪大道']);
  await b.page.evaluate(() => qv.qvLogout());
  await signIn(b.page, '方工', 'third-3');
  await isIn(b.page);
  await expect.poll(lines).toEqual(['张杨路']);
});

test('a dismissed administrator does nothing through another one whose password he has set', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  b.allow(/ERR_INTERNET_DISCONNECTED/);
  await edit(a, 'u_2', { role: 'admin' });
  await edit(a, 'u_3', { username: '方辰', password: 'third-3' });
  await pull(b.page);
  await b.page.context().setOffline(true);
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  // The password of u_1 is set offline by u_2, who signs in with it next. Whatever u_1 then does
  // on b rests on a password that u_2 chose.
  await edit(b, 'u_1', { password: 'mine-99' });
  await b.page.evaluate(() => qv.qvLogout());
  b.page.on('dialog', (dialog) => dialog.accept());
  await b.page.evaluate(() => qv.qvLogin('测试员', 'mine-99'));
  expect(await user(b.page)).toBe('测试员');
  // A further password is no more his own than the first.
  await edit(b, 'u_1', { password: 'mine-98' });
  // A new administrator and the deletion of u_3 are both done in the name of u_1, and neither may
  // reach the service.
  await edit(b, 'u_9', { username: '何工', role: 'admin', password: 'mine-99' });
  await b.page.evaluate(() => qv.qvUmUserDelete('u_3'));

  a.page.on('dialog', (dialog) => dialog.accept());
  await a.page.evaluate(() => qv.qvUmUserDelete('u_2'));
  await b.page.context().setOffline(false);
  // Back online, b has to end the session of u_1 as well, although that account itself was never
  // deleted.
  await expect.poll(() => user(b.page)).toBeNull();
  await b.page.reload();
  await signIn(b.page, '测试员', 'green-wave');
  await isIn(b.page);
  // A proper session of u_1 now pushes and pulls, which would send anything still waiting. That
  // u_3 remains and u_9 is absent on both machines shows that the changes were dropped and not
  // merely delayed.
  await b.page.evaluate(() => qv.qvCloudPush().then(() => qv.qvCloudPull()));
  await pull(a.page);
  for (const { page } of [a, b])
    expect(await page.evaluate(() => qv.state.__platform!.users.map(({ id }) => id).sort())).toEqual([
      'u_1',
      'u_3',
    ]);
});

test('whom one computer shuts out, an upload from another one brings back neither to the unit nor to his rights', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  await edit(a, 'u_3', { username: '方辰', role: 'admin', password: 'third-3' });
  // The copy of the accounts that is kept for a service that has lost them.
  const kept = () =>
    a.page.evaluate(() => {
      qv.savePlatform();
      return localStorage.getItem('qv_local_accounts_bak_v1');
    });
  await expect.poll(kept, { timeout: 10_000 }).toContain('u_3');
  await pull(b.page);
  await signIn(b.page, '方辰', 'third-3');
  await isIn(b.page);
  await edit(b, 'u_2', { active: false, pages: ['monitor'] });
  // u_3 is signed in on b himself, so another administrator takes over before his role is lowered.
  await b.page.evaluate(() => qv.qvLogin('测试员', 'green-wave'));
  await edit(b, 'u_3', { role: 'user' });

  // What an administrator does right after looking at the service counts as well.
  await a.page.evaluate(() => qv.switchTab('usermgmt'));
  await pull(a.page);
  await edit(a, 'u_2', { displayName: '李工' });
  const questions: string[] = [];
  a.page.on('dialog', (dialog) => {
    questions.push(dialog.message());
    return dialog.accept();
  });
  // The upload starts from a, whose stored copy may still show u_2 as active and u_3 as
  // administrator. The three accounts in the toast are u_1, u_2 and u_3.
  await a.page.click('.qv-cloud-btn-up');
  await expect.poll(() => a.page.textContent('#toastMsg')).toContain('已上传 3 个账号');
  expect(questions).toEqual([expect.stringContaining('区域和状态以本页最新内容为准，密码不变')]);
  expect(await a.page.evaluate(() => qv.qvAuditAll()[0].act)).toBe('上传本机账号');
  await pull(b.page);
  // The changes made on b must outlast the upload, together with the display name that a gave u_2
  // just before it.
  for (const { page } of [a, b])
    expect(await page.evaluate(() => ['u_2', 'u_3'].map((id) => qv.qvUserById(id)))).toMatchObject([
      { active: false, pages: ['monitor'], displayName: '李工' },
      { active: true, role: 'user' },
    ]);
});

/** Accounts as a desktop has them that has worked by itself. */
const ownAccounts = (...users: (Partial<UserAccount> & { password: string })[]) =>
  JSON.stringify({
    users: users.flatMap(({ password, ...fields }) => {
      // The hash is made with the same salt that is stored beside it, so the password works at the
      // gate. The fields given by a test are spread last and can replace these values.
      const made = { salt: 'test', pwdHash: qvHashPwd(password, 'test'), updated_at: '2026-01-05T08:00:00Z' };
      return accounts({ ...made, ...fields }).users;
    }),
  });
/**
 * Asks the service and not the page's own state. Ids that begin with two underscores are left out,
 * and since each row starts with its id, the sorting goes by that.
 */
const accountsAt = ({ page }: Opened) =>
  page.evaluate(async () => {
    const { data } = await qv.qvCloudData.table('qv_accounts').select('*');
    const people = data!.filter(({ id = '' }) => !id.startsWith('__'));
    return people.map(({ id, username, role, active }) => [id, username, role, active]).sort();
  });
const linesAt = ({ page }: Opened) =>
  page.evaluate(async () => {
    const { data } = await qv.qvCloudData.table('qv_data').select('owner,kind,name');
    return data!.flatMap(({ owner, kind, name }) => (kind === 'line' ? [`${owner} ${name}`] : [])).sort();
  });

test('two desktops with an administrator of one name join a service: both keep their work, and neither comes back once he is gone', async ({
  open,
}) => {
  const unit = await open({ signedOut: true, work: null });
  // Signs in, waits until the data is complete, and returns the names of the lines that the user
  // then sees.
  const work = async (at: Opened, name: string, password: string) => {
    await signIn(at.page, name, password);
    await isIn(at.page);
    await expect.poll(() => at.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
    return at.page.evaluate(() => qv.state.lines.map((line) => line.name));
  };
  const alone = async (id: string, password: string, name: string) => {
    const stored = ownAccounts({ id, username: 'admin', password });
    // Both desktops start from the same line with another name, so their lines share an id.
    // Joining must keep them apart by their owners.
    const lines = [{ ...WORK_STATE.lines[0], name }];
    const opened = await open({
      signedOut: true,
      work: { lines },
      storage: { quilvane_v2_platform: stored },
    });
    expect(await work(opened, 'admin', password)).toEqual([name]);
    return opened;
  };
  const a = await alone('u_a', 'first-1', '世纪大道');
  const b = await alone('u_b', 'second-2', '张杨路');
  // There somebody else works, too, and what he has sent stands in that desktop's own service.
  await edit(b, 'u_c', { username: '方辰', password: 'third-3' });
  await b.page.evaluate(() => qv.qvLogout());
  await signIn(b.page, '方辰', 'third-3');
  await isIn(b.page);
  await b.page.evaluate(() => void qv.qvLineRenameApply(qv.qvCurLine().id, '浦东大道'));
  await expect.poll(() => linesAt(b)).toEqual(['admin 张杨路', '方辰 浦东大道']);
  await b.page.evaluate(() => qv.qvDataSync.pull().then(() => qv.qvLogout()));
  await work(b, 'admin', 'second-2');

  // The first desktop to join keeps the name admin. Its reload follows the changed setting, so
  // that the page starts against the common service.
  a.config.cloudUpstream = unit.url;
  await a.page.reload();
  expect(await work(a, 'admin', 'first-1')).toEqual(['世纪大道']);
  // The program is still open while its settings are changed, and reads the other one's rows.
  b.config.cloudUpstream = unit.url;
  await b.page.evaluate(() => qv.qvDataSync.pull());
  await b.page.reload();
  await signIn(b.page, 'admin', 'second-2');
  await told(b.page, '你的账号已改名为「admin2」');
  await b.page.evaluate(() => {
    const line = document.getElementById('cloudSyncTip')!;
    // Collects the texts of the status line in an attribute, so that a message shown for a moment
    // is caught too. The observer watches children and text but not attributes, so this writing
    // doesn't set it off again.
    const note = () => Object.assign(line.dataset, { said: `${line.dataset.said ?? ''}${line.textContent}` });
    new MutationObserver(note).observe(line, { childList: true, characterData: true, subtree: true });
  });
  expect(await work(b, 'admin2', 'second-2')).toEqual(['张杨路']);
  expect(await b.page.locator('#cloudSyncTip').getAttribute('data-said')).not.toContain('属于账号');
  // u_b was an administrator on his own desktop, but comes in as an ordinary user because the name
  // he brought belongs to u_a.
  expect(await accountsAt(unit)).toEqual([
    ['u_a', 'admin', 'admin', true],
    ['u_b', 'admin2', 'user', true],
    ['u_c', '方辰', 'user', true],
  ]);
  await expect.poll(() => linesAt(unit)).toEqual(['admin 世纪大道', 'admin2 张杨路', '方辰 浦东大道']);

  a.page.on('dialog', (dialog) => dialog.accept());
  // Frees the name admin before u_b is deleted. An older copy that holds an account of this name
  // would then meet no bearer who keeps it out.
  await a.page.evaluate(() => qv.qvRenameMark('u_a', 'admin', '韩工'));
  await edit(a, 'u_a', { username: '韩工' });
  await a.page.evaluate(() => qv.qvUmUserDelete('u_b'));
  // Earlier versions have left the one who had to make room in the copy that is kept for a service without accounts.
  const copy = ownAccounts({ id: 'u_0', username: 'admin', password: 'zero-0' });
  for (const { page } of [a, b])
    await page.evaluate((text) => localStorage.setItem('qv_local_accounts_bak_v1', text), copy);
  await a.page.evaluate(() => qv.qvCloudUploadAll());
  await b.page.reload();
  await expect
    .poll(() => b.page.evaluate(() => qv.state.__platform?.users.map(({ id }) => id)))
    .toEqual(['u_a', 'u_c']);
  // The push comes from the desktop where u_b used to live, the likeliest place to bring him back.
  // Neither he nor u_0 from the planted copy may appear.
  await b.page.evaluate(() => qv.qvCloudPush());
  expect(await accountsAt(unit)).toEqual([
    ['u_a', '韩工', 'admin', true],
    ['u_c', '方辰', 'user', true],
  ]);
});

test('a desktop that is closed while it joins a service goes on with the next start: names stay apart, and no work is left behind', async ({
  open,
}) => {
  const a = await open();
  const stored = ownAccounts(
    { id: 'u_b', username: 'admin', password: 'second-2' },
    { id: 'u_c', username: '方辰', role: 'user', password: 'third-3' },
  );
  const b = await open({ signedOut: true, storage: { quilvane_v2_platform: stored } });
  await signIn(b.page, '方辰', 'third-3');
  await isIn(b.page);
  await b.page.evaluate(() => void qv.qvLineRenameApply(qv.qvCurLine().id, '浦东大道'));
  await expect.poll(() => linesAt(b)).toEqual(['方辰 浦东大道']);
  await b.page.evaluate(() => qv.qvDataSync.pull().then(() => qv.qvLogout()));

  // Somebody else sends the same name at that moment, and the work is still being looked for when the window closes.
  let isSent = false;
  // Lets a store the name admin just before b's first write of accounts goes through, so b has
  // chosen its names without knowing of the clash.
  await b.page.route(/\/qv_accounts/, async (route) => {
    if (!isSent && route.request().method() === 'POST') {
      isSent = true;
      await edit(a, 'u_a', { username: 'admin', password: 'first-1' });
    }
    await route.continue();
  });
  await b.page.addInitScript(() => {
    const open = indexedDB.open.bind(indexedDB);
    // A request that swallows its listeners: opening this one database neither succeeds nor fails,
    // and the search for work stays unfinished. The prototype keeps it recognisable as a database
    // request.
    const silent = Object.assign(Object.create(IDBRequest.prototype), { addEventListener: () => undefined });
    indexedDB.open = (name, version) => (name === 'quilvane-rows' ? silent : open(name, version));
  });
  b.config.cloudUpstream = a.url;
  await b.page.reload();
  // Four accounts stand at the service once those of b have arrived: u_1 and u_a from there, u_b
  // and u_c from the desktop. The window closes at this point, with the work still to come.
  await expect.poll(async () => (await accountsAt(a)).length).toBe(4);
  await b.page.close();

  // The new page shares the storage of the closed one through the context. The route and the start
  // script belonged to the old page, so the database opens normally now.
  const page = await b.page.context().newPage();
  await page.goto(b.url);
  await expect.poll(() => accountsAt(a)).toContainEqual(['u_b', 'admin2', 'user', true]);
  await signIn(page, 'admin2', 'second-2');
  await isIn(page);
  // The line belongs to u_c, yet u_b is the one who signs in. Work of others on the desktop has to
  // follow without their signing in again.
  await expect.poll(() => linesAt(a)).toContain('方辰 浦东大道');
});

test('whoever joins a service where his name is taken has no more rights there than its bearer', async ({
  open,
}) => {
  const a = await open();
  // Sets the service up with admin and its first numbered name both taken, and with a disabled
  // u_4. u_9 is deleted below, after which u_5 gets his name.
  for (const [id, fields] of [
    ['u_2', { username: 'admin' }],
    ['u_3', { username: 'admin2' }],
    ['u_4', { username: '李岚', active: false }],
    ['u_9', { username: '王工' }],
  ] as const)
    await edit(a, id, { ...fields, password: 'first-1' });
  a.page.on('dialog', (dialog) => dialog.accept());
  await a.page.evaluate(() => qv.qvUmUserDelete('u_9'));
  await edit(a, 'u_5', { username: '王工', password: 'first-1' });

  const password = 'second-2';
  const stored = ownAccounts(
    { id: 'u_12', username: 'Admin', password },
    { id: 'u_14', username: '李岚', role: 'user', password },
    { id: 'u_16', username: '方辰', password },
    // Somebody has brought back an older state of this computer.
    { id: 'u_9', username: '王工', password },
  );
  const config = { cloudUpstream: a.url };
  const b = await open({ signedOut: true, config, storage: { quilvane_v2_platform: stored } });
  // Capitals don't make a name different: Admin clashes with admin, finds the 2 taken and gets the
  // 3. The exact text also shows that no rename is announced for u_9 or u_16.
  await expect
    .poll(() => b.page.textContent('#toastMsg'))
    .toBe(
      '用户名「Admin」已属于其他账号，本机的同名账号已改名为「Admin3」；用户名「李岚」已属于其他账号，本机的同名账号已改名为「李岚2」',
    );
  await b.page.evaluate(() => qv.qvCloudPush());
  // Keeps ids of more than three characters, that is the two-digit ones from the desktop. u_14
  // becomes disabled like the bearer of his name, u_12 loses his administrator's role, and u_16,
  // whose name was free, keeps his.
  expect((await accountsAt(a)).filter(([id]) => `${id}`.length > 3)).toEqual([
    ['u_12', 'Admin3', 'user', true],
    ['u_14', '李岚2', 'user', false],
    ['u_16', '方辰', 'admin', true],
  ]);
});

test('an administrator who came and went while the service was away holds nothing up', async ({ open }) => {
  const a = await open();
  a.allow(/ERR_INTERNET_DISCONNECTED/);
  await a.page.context().setOffline(true);
  await edit(a, 'u_2', { username: '李岚', role: 'admin', password: 'first-1' });
  a.page.on('dialog', (dialog) => dialog.accept());
  await a.page.evaluate(async () => {
    qv.qvLogin('李岚', 'first-1');
    // This change is made by u_2, who is deleted again before the service has heard of him. The
    // push must still come through, although its author is not to be found there.
    qv.qvUserById('u_1')!.displayName = '小测';
    qv.savePlatform();
    qv.qvLogin('测试员', 'green-wave');
    await qv.qvUmUserDelete('u_2');
  });
  await a.page.context().setOffline(false);
  await expect.poll(() => a.page.evaluate(() => qv.qvCloudPush())).toBe(true);
});

test('a deletion that waits for its author is not said to be done, and the log tells of it afterwards', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  await edit(a, 'u_2', { role: 'admin' });
  await edit(a, 'u_3', { username: '方辰', password: 'third-3' });
  await pull(b.page);
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  // The reset reaches the service while u_2 is still signed in on b with his old password. The
  // deletion he starts next therefore has to wait until he has proved himself anew.
  await edit(a, 'u_2', { password: 'second-2' });
  b.page.on('dialog', (dialog) => dialog.accept());
  await b.page.evaluate(() => qv.qvUmUserDelete('u_3'));
  expect(await b.page.textContent('#toastMsg')).toContain('云端账号尚未删除');
  await told(b.page, '尚未同步的账号修改将在登录后同步');
  // Pulls at a and reports two things together: whether u_3 still exists and what the log says of
  // a deletion. They have to change together, from present without an entry to gone with one.
  const heard = () =>
    a.page.evaluate(async () => {
      await qv.qvCloudPull();
      const told = qv.qvAuditAll().find(({ act }) => act === '删除账号');
      return [!!qv.qvUserById('u_3'), told?.detail];
    });
  // A push without a signed-in user must not send the waiting deletion, nor an entry in the log
  // that claims it.
  await b.page.evaluate(() => qv.qvCloudPush());
  expect(await heard()).toEqual([true, undefined]);
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
  await expect.poll(heard).toEqual([false, expect.stringContaining('[id=u_3]')]);
});

test('who gets a deleted account’s name and its computer gets none of its work', async ({ open }) => {
  const { a, b } = await twoMachines(open);
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  await b.page.evaluate(() => void qv.qvLineRenameApply(qv.qvCurLine().id, '世纪大道'));
  await expect.poll(() => b.page.evaluate(() => qv.qvDataSync.holdsAll())).toBe(true);
  await b.page.evaluate(() => qv.qvLogout());
  a.page.on('dialog', (dialog) => dialog.accept());
  await a.page.evaluate(() => qv.qvUmUserDelete('u_2'));
  // The same name under a new id and with a new password. What b still keeps under this name
  // belongs to the old id and must not pass to this one.
  await edit(a, 'u_9', { username: '李岚', password: 'second-2' });

  await b.page.reload();
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
  // His preferences go out behind all work.
  const kinds = async () => {
    const { data } = await a.page.evaluate(() => qv.qvCloudData.table('qv_data').select('owner,kind'));
    return data?.flatMap(({ owner, kind }) => (owner === '李岚' ? [kind] : []));
  };
  await expect.poll(kinds).toContain('config');
  // By now the work would have gone out, so a list with nothing but the preferences shows that
  // none was taken over.
  expect(await kinds()).toEqual(['config']);
});

test('a later account gets a deleted one’s name, but not its work, which the administrator still finds', async ({
  open,
}) => {
  const { a, b } = await twoMachines(open);
  await signIn(b.page, '李岚', 'first-1');
  await isIn(b.page);
  const owners = () =>
    a.page.evaluate(async () => {
      const { data } = await qv.qvCloudData.table('qv_data').select('owner,kind');
      return [...new Set(data?.flatMap(({ owner, kind }) => (kind === 'line' ? [owner] : [])))].sort();
    });
  await expect.poll(owners).toContain('李岚');
  a.page.on('dialog', (dialog) => dialog.accept());
  await a.page.evaluate(() => qv.qvUmUserDelete('u_2'));
  // The lines outlive the account: the service files them under an owner formed from the deleted
  // id, which sets the name free without giving its work away.
  await expect.poll(owners).toEqual(['__deleted__u_2', '测试员']);

  // He is still at work where nobody has heard of it.
  await b.page.evaluate(() => {
    // Changes the line directly, without the function that applies a rename, so the edit is still
    // lying unsent on b when the pull brings the news of the deletion.
    qv.qvCurLine().name = '世纪大道';
  });
  await pull(b.page);
  await told(b.page, '永久删除');
  const found = () =>
    a.page.evaluate(async () => {
      await qv.qvDataSync.pull();
      return qv.qvDataSync.overview().find(({ owner }) => owner === '__deleted__u_2');
    });
  // The last edit made before the news must not be lost: it arrives under the deleted owner, where
  // the administrator's overview finds it.
  await expect.poll(async () => (await found())?.lines[0]?.name).toBe('世纪大道');
  expect((await found())?.owner_name).toBe('李岚（已删除）');

  await edit(a, 'u_9', { username: '李岚', password: 'second-2' });
  // First a computer that starts without work, where the lines could come from the service alone.
  // Further down the same account signs in on b, where the old user's data may still lie.
  const c = await open({ beside: a, signedOut: true, work: null });
  await signIn(c.page, '李岚', 'second-2');
  await isIn(c.page);
  await c.page.evaluate(() => qv.qvDataSync.pull());
  expect(await c.page.evaluate(() => qv.state.lines.map(({ name }) => name))).not.toContain('世纪大道');

  // Nor does it become his where the other one has worked.
  await signIn(b.page, '李岚', 'second-2');
  await isIn(b.page);
  await b.page.evaluate(() => {
    // Causes a row of the new user's own to be sent. Once it has arrived, any other row under his
    // name would show beside it in the comparison.
    qv.setTheme('dark');
    qv.qvPrefSync();
  });
  const prefs = () =>
    a.page.evaluate(() => qv.qvCloudData.table('qv_data').select('kind').in('owner', ['李岚']));
  await expect.poll(async () => (await prefs()).data).toEqual([{ kind: 'config' }]);
});
