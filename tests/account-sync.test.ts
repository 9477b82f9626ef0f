/** Two computers of a unit and one data service: what an administrator does on one counts on the other. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import { expect, type Opened, test } from './support.ts';

/**
 * For the callbacks given to `evaluate`: they run inside the page, where the program is found as
 * the global `qv`.
 */
type Host = typeof globalThis & { qv: Registry };

/** Changes an account as the console does, and sends it. */
function edit(
  page: Page,
  id: string,
  changes: Partial<UserAccount> & { password?: string },
): Promise<boolean> {
  // The callback is sent to the page as text and can't see the variables around it, so the id and
  // the changes travel as an argument.
  return page.evaluate(
    ([key, { password, ...fields }]) => {
      const { qv } = globalThis as Host;
      const { users } = qv.state.__platform!;
      let user = users.find((account) => account.id === key);
      if (!user) {
        // A new account may view all pages and edit none. The changes are laid over this below, so
        // a test that names no `pages` later counts all six tabs.
        const rights = { pages: ['all'], editPages: [], btnPages: [], canEdit: false };
        user = { id: key, username: key, role: 'user', active: true, ...rights };
        users.push(user);
      } else if (fields.username) qv.qvRenameMark(key, user.username, fields.username);
      // Has to follow the rename mark, which needs the old name that this line overwrites. The
      // password was taken out of `fields`, so it never lands in the account as plain text from
      // here.
      Object.assign(user, fields);
      if (password) qv.qvSetPwd(user, password);
      // The change is saved on the machine before it is sent. Without a network the push gives
      // false, but the saved change is still there after a reload.
      qv.savePlatform();
      return qv.qvCloudPush();
    },
    [id, changes] as const,
  );
}

const pull = (page: Page): Promise<boolean> => page.evaluate(() => (globalThis as Host).qv.qvCloudPull());

/** Reads the accounts, and tries to sign in; tells what the account may see then, or why not. */
async function tryOut({ page }: Opened, name: string, password: string): Promise<string[] | string> {
  // Without this pull the sign-in would be judged by what the machine knew before, not by what the
  // service holds now.
  await pull(page);
  return page.evaluate(
    ([username, secret]) => {
      const { qv } = globalThis as Host & { qv: { __qvLoginFailReason: string } };
      if (!qv.qvLogin(username, secret)) return qv.__qvLoginFailReason;
      // The keys come in the order of `QV_TABS`, so expected lists must follow that order. The
      // page stays signed in as this account afterwards, which later steps of some tests build on.
      return qv.QV_TABS.map(([key]) => key).filter((key) => qv.qvCanView(key));
    },
    [name, password],
  );
}

/**
 * Reads only what the page holds at the moment; pull first where the service's state is meant.
 */
const fieldsOf = (page: Page, id: string): Promise<UserAccount | undefined> =>
  page.evaluate((key) => (globalThis as Host).qv.state.__platform?.users.find((user) => user.id === key), id);

test('what an administrator does with an account counts on the next machine', async ({ open }) => {
  const a = await open();
  const b = await open({ beside: a });

  await edit(a.page, 'u_2', { username: '李岚', password: 'first-1', pages: ['monitor', 'spot'] });
  // No pull is called here: the row of the new account has to reach the open console by the page's
  // own doing.
  await b.page.evaluate(() => (globalThis as Host).qv.switchTab('usermgmt'));
  await b.page.getByRole('row', { name: '李岚' }).waitFor();
  expect(await tryOut(b, '李岚', 'first-1')).toEqual(['monitor', 'spot']);
  await edit(a.page, 'u_2', { username: '李澜', displayName: '李工' });
  expect(await tryOut(b, '李岚', 'first-1')).toBe('bad_credential');
  // The old name is tried with the right password and with a wrong one. Only the right one may
  // bring the message that gives away the new name.
  const refusals = (name: string) =>
    ['first-1', 'wrong'].map((password) => (globalThis as Host).qv.qvCloudDropped(name, password));
  expect(await b.page.evaluate(refusals, '李岚')).toEqual(['你的账号已改名为「李澜」，请用新用户名登录', '']);
  expect(await tryOut(b, '李澜', 'first-1')).toEqual(['monitor', 'spot']);
  await edit(a.page, 'u_2', { password: 'second-2' });
  expect(await tryOut(b, '李澜', 'first-1')).toBe('bad_credential');
  expect(await tryOut(b, '李澜', 'second-2')).toEqual(['monitor', 'spot']);
  await edit(a.page, 'u_2', { pages: ['monitor'] });
  expect(await tryOut(b, '李澜', 'second-2')).toEqual(['monitor']);

  // He is signed in on the other machine, and is out with the next pull.
  await edit(a.page, 'u_2', { active: false });
  // The last `tryOut` left b signed in as this account, so the pull has to end a running session,
  // not just refuse a new one.
  await pull(b.page);
  expect(await b.page.evaluate(() => (globalThis as Host).qv.qvCurrentUser())).toBeNull();
  expect(await tryOut(b, '李澜', 'second-2')).toBe('inactive');
  await a.page.evaluate(() => {
    const { qv } = globalThis as Host;
    const store = qv.state.__platform!;
    // Deleting takes two steps: the id is marked as deliberately deleted, then the account leaves
    // the list. Both go out with the same push.
    qv.qvExplicitDelMark('u_2');
    store.users = store.users.filter(({ id }) => id !== 'u_2');
    qv.savePlatform();
    return qv.qvCloudPush();
  });
  // A deleted account is refused like an unknown name, no longer as `inactive`.
  expect(await tryOut(b, '李澜', 'second-2')).toBe('bad_credential');
  expect(await fieldsOf(b.page, 'u_2')).toBeUndefined();
});

test('edits of two machines on one account meet, and those made without a network come later', async ({
  open,
}) => {
  const a = await open();
  const b = await open({ beside: a });
  const start = { pages: ['monitor', 'spot'], editPages: ['spot'], canEdit: true };
  await edit(a.page, 'u_2', { username: '李岚', password: 'first-1', ...start });
  // Gives b the common starting point from which both machines now change the account separately.
  await pull(b.page);

  await b.page.context().setOffline(true);
  // False means not sent. The edit waits on the machine, and the reload below must still find and
  // deliver it.
  expect(await edit(b.page, 'u_2', { displayName: '李工', pages: ['monitor', 'spot', 'config'] })).toBe(
    false,
  );
  expect(await edit(b.page, 'u_3', { username: '方辰', password: 'third-3' })).toBe(false);
  await edit(a.page, 'u_2', { pages: ['spot'], editPages: [], canEdit: false, password: 'second-2' });
  await b.page.context().setOffline(false);
  await b.page.reload();

  await expect.poll(() => tryOut(a, '方辰', 'third-3')).toHaveLength(6);
  for (const { page } of [a, b]) {
    await pull(page);
    // Both changes to `pages` count: from monitor and spot, a took away monitor and b added
    // config, which leaves spot and config. The withdrawn edit rights stay withdrawn, although b's
    // copy still had them.
    const both = { displayName: '李工', pages: ['spot', 'config'], editPages: [], canEdit: false };
    expect(await fieldsOf(page, 'u_2')).toMatchObject(both);
  }
  // b never changed the password itself, so its older copy must not replace the one set on a.
  expect(await tryOut(b, '李岚', 'first-1')).toBe('bad_credential');
  expect(await tryOut(b, '李岚', 'second-2')).toEqual(['spot', 'config']);
});

test('a machine that was away brings back neither rights nor passwords, only accounts of its own', async ({
  open,
}) => {
  const a = await open();
  await edit(a.page, 'u_2', { username: '李岚', password: 'first-1', editPages: ['spot'], canEdit: true });
  // Builds the saved state of a machine that was away, without touching a's own storage. It holds
  // u_2 as it is now, and a copy of it as u_3, an account the service has never seen.
  const stored = await a.page.evaluate(() => {
    const text = localStorage.getItem('quilvane_v2_platform') ?? '';
    const { users, ...rest } = JSON.parse(text);
    // `edit` appends new accounts, so the last one is u_2. The copy keeps its password, which is
    // why 方辰 signs in with `first-1` below.
    const own = { ...users.at(-1), id: 'u_3', username: '方辰' };
    return JSON.stringify({ ...rest, users: [...users, own] });
  });
  // From here on the copy is out of date: it still has the old password and the edit rights.
  await edit(a.page, 'u_2', { password: 'second-2', editPages: [], canEdit: false });

  const b = await open({ beside: a, storage: { quilvane_v2_platform: stored } });
  // This push starts from the outdated copy. Only the display name and the account u_3 may come
  // through.
  await edit(b.page, 'u_2', { displayName: '李工' });
  await expect.poll(() => tryOut(a, '方辰', 'first-1')).toHaveLength(6);
  expect(await fieldsOf(a.page, 'u_2')).toMatchObject({ displayName: '李工', editPages: [], canEdit: false });
  for (const machine of [a, b]) {
    expect(await tryOut(machine, '李岚', 'first-1')).toBe('bad_credential');
    expect(await tryOut(machine, '李岚', 'second-2')).toHaveLength(6);
  }
});

test('rights withdrawn elsewhere count while the page is open, and the bar tells the truth', async ({
  open,
}) => {
  const a = await open();
  await edit(a.page, 'u_2', { username: '李岚', password: 'first-1', pages: ['monitor', 'spot'] });
  // The clock must be replaced before the page loads, so that the page's timers run on it and can
  // be wound forward below.
  const b = await open({ beside: a, before: (page) => page.clock.install() });
  expect(await tryOut(b, '李岚', 'first-1')).toEqual(['monitor', 'spot']);
  await edit(a.page, 'u_2', { pages: ['monitor'] });
  // An upload is an administrator's, whoever calls it.
  await b.page.evaluate(() => (globalThis as Host).qv.qvCloudUploadAll());
  // b is signed in as 李岚, whose role is `user`, so the call is turned down.
  expect(await b.page.textContent('#toastMsg')).toContain('仅管理员');
  const mayView = () => b.page.evaluate(() => (globalThis as Host).qv.qvCanView('spot'));
  // Still allowed, because b has not yet fetched what a withdrew.
  expect(await mayView()).toBe(true);
  // Lets 91 seconds pass on the page's clock at once, so that its own timers fetch the change. The
  // answer still takes real time, hence the polling.
  await b.page.clock.runFor(91_000);
  await expect.poll(mayView).toBe(false);

  const told = () => a.page.locator('#qvCloudBar').textContent();
  const summary = () => a.page.evaluate(() => (globalThis as Host).qv.qvCloudSummary());
  await expect.poll(summary).toEqual({ local: 2, remote: 2, missing: 0, conflict: 0 });
  expect(await told()).toContain('已同步');
  await a.page.context().setOffline(true);
  await edit(a.page, 'u_3', { username: '方辰', password: 'third-3' });
  // u_1, u_2 and the new u_3 make three here, against two on the service, so one waits for upload.
  expect(await told()).toMatch(/云端同步失败：无法连接数据服务\S*\s+本机 3 个 · 云端 2 个 · 待上传 1/);
  await a.page.context().setOffline(false);

  // Has to be in place before the click: Playwright dismisses a dialog that nobody listens for,
  // and the upload would not be confirmed.
  a.page.once('dialog', (dialog) => dialog.accept());
  await a.page.getByText('上传本机账号').evaluate((button: HTMLElement) => button.click());
  await expect.poll(() => tryOut(b, '方辰', 'third-3')).toHaveLength(6);
});

test('a password set just before the window closes counts elsewhere, and each machine adds to the log', async ({
  open,
}) => {
  const a = await open();
  const b = await open({ beside: a });
  await edit(a.page, 'u_2', { username: '李岚', password: 'first-1' });
  const note = (page: Page, act: string) =>
    page.evaluate((text) => {
      const { qv } = globalThis as Host;
      qv.qvAudit('系统', text);
      return qv.qvCloudPush();
    }, act);
  // One after the other, so that the order is certain. The second entry from a follows one from b
  // and must not overwrite it.
  for (const [machine, act] of [[a, '一'] as const, [b, '二'] as const, [a, '三'] as const])
    await note(machine.page, act);
  const acts = await b.page.evaluate(async () => {
    const rows = await (globalThis as Host).qv.qvCloudData
      .table('qv_accounts')
      .select('*')
      .in('id', ['__audit__u_1']);
    const { audit } = rows.data![0].region as { audit: { act: string }[] };
    // Leaves just the entries of this test, whose texts are one character long; the log holds
    // others too.
    return audit.map(({ act }) => act).filter((act) => act.length === 1);
  });
  expect(acts).toEqual(['一', '二', '三']);
  // The other administrator sees them without asking.
  await b.page.evaluate(() => dispatchEvent(new Event('online')));
  // The third entry was written after b's last push, so b can only have it by fetching it anew.
  const seen = () =>
    b.page.evaluate(() => (globalThis as Host).qv.qvAuditAll().some(({ act }) => act === '三'));
  await expect.poll(seen).toBe(true);

  // Starts listening before the save, or a quick answer could be missed.
  const confirmed = a.page.waitForResponse((reply) => reply.url().includes('__tomb__u_1'));
  await a.page.evaluate(() => {
    const { qv } = globalThis as Host;
    qv.qvSetPwd(qv.qvUserById('u_2')!, 'second-2');
    // No push is called: saving alone has to send the new password.
    qv.savePlatform();
  });
  // Nobody closes the window faster than the service tells that he may still do this.
  await confirmed;
  // A request that still waits for its route would end with the page.
  await a.page.context().unrouteAll();
  await a.page.close();
  await b.page.evaluate(() => (globalThis as Host).qv.qvLogout());
  await b.page.locator('#qvGateU').fill('李岚');
  await b.page.locator('#qvGateP').fill('second-2');
  await b.page.keyboard.press('Enter');
  // The gate is hidden by then, and waiting for it in the usual way, until visible, would never
  // end.
  await b.page.locator('#qvGate.hide').waitFor({ state: 'attached' });
});

test('a service that has lost its tables gets them back, without deleted accounts', async ({ open }) => {
  const a = await open();
  const b = await open({ beside: a });
  await a.page.evaluate(() => {
    const { qv } = globalThis as Host;
    // Only put into the page's state here; the next `edit` saves and sends them along with the
    // account.
    for (const id of ['o_1', 'o_2']) qv.state.__platform!.orgs.push({ id, name: id, parentId: null });
  });
  for (const id of ['u_2', 'u_3']) await edit(a.page, id, { username: id, password: 'first-1' });
  // Now b holds u_3 and both units, and it does not pull again before the tables are emptied.
  await pull(b.page);
  const remove = () => {
    const { qv } = globalThis as Host;
    const store = qv.state.__platform!;
    qv.qvExplicitDelMark('u_3');
    store.users = store.users.filter(({ id }) => id !== 'u_3');
    qv.savePlatform();
    return qv.qvCloudPush();
  };
  await a.page.evaluate(remove);
  // Asks the tables themselves, not the page's state, and leaves out the service's own rows, whose
  // ids begin with two underscores.
  const service = (page: Page) =>
    page.evaluate(async () => {
      const { qvCloudData } = (globalThis as Host).qv;
      const [accounts, orgs] = [qvCloudData.table('qv_accounts'), qvCloudData.table('qv_orgs')];
      const ids = async (table: typeof accounts | typeof orgs) =>
        ((await table.select('id')).data ?? [])
          .map(({ id }) => id ?? '')
          .filter((id) => !id.startsWith('__'));
      return { accounts: await ids(accounts), orgs: await ids(orgs) };
    });
  // It would tell the service what it knows.
  a.allow(/ERR_INTERNET_DISCONNECTED/);
  await a.page.context().setOffline(true);
  await b.page.evaluate(async () => {
    const { qvCloudData } = (globalThis as Host).qv;
    const accounts = qvCloudData.table('qv_accounts');
    // Takes all ids, those of the `__` rows included, so these are lost as well.
    const rows = (await accounts.select('id')).data ?? [];
    await accounts.delete().in(
      'id',
      rows.map(({ id }) => id ?? ''),
    );
    await qvCloudData.table('qv_orgs').delete().in('id', ['o_1', 'o_2']);
  });

  // This one has not heard of the deletion.
  await b.page.reload();
  // b restores everything it knows, and so u_3 returns for the time being.
  await expect.poll(() => service(b.page)).toEqual({ accounts: ['u_1', 'u_2', 'u_3'], orgs: ['o_1', 'o_2'] });
  await a.page.context().setOffline(false);
  await a.page.reload();
  // Once a is back, its knowledge of the deletion has to win over the account that b restored.
  await expect.poll(() => service(a.page)).toEqual({ accounts: ['u_1', 'u_2'], orgs: ['o_1', 'o_2'] });
  expect(await tryOut(b, 'u_3', 'first-1')).toBe('bad_credential');
});
