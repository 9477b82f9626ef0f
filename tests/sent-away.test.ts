/**
 * What comes back with a machine that was away while the unit has withdrawn the account that worked on it: a service and
 * desktops in processes of their own, and networks that are cut.
 */
import { afterEach, expect, test } from 'vitest';
import { dice } from '../app/cloud/work/random-days.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import { endMachines, Machine, Service, USERS, wait } from './machines.ts';
import { prepare } from './random-acts.ts';

declare const qv: Registry;

afterEach(endMachines);

/** The office with the administrator, and a colleague's laptop. */
async function unit() {
  const service = new Service();
  await service.addUsers();
  await service.start();
  const [office, laptop] = ['office', 'laptop'].map((name) => new Machine(name, service));
  await Promise.all([office.start(prepare), laptop.start(prepare)]);
  await office.signIn(0);
  return { service, office, laptop };
}

/** Changes an account as the console does, and waits until the service has it. */
const edit = (
  { page }: Machine,
  id: string,
  { password = '', ...fields }: Partial<UserAccount> & { password?: string },
) =>
  page.evaluate(
    ([key, secret, changes]) => {
      const { users } = qv.state.__platform!;
      const rights = { pages: ['all'], editPages: ['all'], btnPages: ['all'], canEdit: true };
      if (!qv.qvUserById(key)) users.push({ id: key, username: key, role: 'user', active: true, ...rights });
      const user = qv.qvUserById(key)!;
      Object.assign(user, changes);
      if (secret) qv.qvSetPwd(user, secret);
      qv.savePlatform();
      return qv.qvCloudPush();
    },
    [id, password, fields] as const,
  );
const remove = ({ page }: Machine, id: string) =>
  page.evaluate((key) => {
    globalThis.confirm = () => true;
    return qv.qvUmUserDelete(key);
  }, id);
const pull = ({ page }: Machine) => page.evaluate(() => qv.qvCloudPull());
const user = ({ page }: Machine) => page.evaluate(() => qv.qvCurrentUser()?.username ?? null);

/** What stands under a name in the service: the texts that `type` has left. */
const worksOf = async (service: Service, owner: string) =>
  (await service.rows('qv_data')).flatMap((row) =>
    row.owner === owner && row.kind === 'line' ? [row.name] : [],
  );
const type = ({ page }: Machine, name: string) =>
  page.evaluate((text) => qv.qvLineRenameApply(qv.qvCurLine().id, text), name);

test('a demoted administrator goes on working, but changes no more accounts', async () => {
  const { service, office, laptop } = await unit();
  await edit(office, USERS[1], { role: 'admin' });
  await pull(laptop);
  await laptop.signIn(1);
  await edit(office, USERS[1], { role: 'user' });
  // Nobody has told his computer yet.
  await edit(laptop, USERS[2], { role: 'admin', displayName: '小王' });
  expect(await laptop.page.textContent('#toastMsg')).toContain('已无权修改账号');
  const [row] = (await service.rows('qv_accounts')).filter(({ id }) => id === USERS[2]);
  expect(row).toMatchObject({ role: 'user', display_name: null });
  const here = await laptop.page.evaluate((id) => qv.qvUserById(id), USERS[2]);
  expect(here).toMatchObject({ role: 'user', displayName: '' });
  await type(laptop, '解放路');
  await expect.poll(() => worksOf(service, '李工')).toEqual(['解放路']);
  expect(await user(laptop)).toBe('李工');
}, 90_000);

test('a dismissed administrator’s changes stay on his laptop, and end there', async () => {
  const { service, office, laptop } = await unit();
  await edit(office, USERS[1], { role: 'admin' });
  await pull(laptop);
  await laptop.signIn(1);
  laptop.isCut = true;
  await remove(office, USERS[1]);
  await edit(laptop, 'u_9', { role: 'admin', password: 'mine-99' });
  await edit(laptop, USERS[0], { password: 'mine-99', displayName: '老韩' });
  await remove(laptop, USERS[2]);
  const accounts = async () =>
    (await service.rows('qv_accounts')).filter(({ id }) => !id.startsWith('__audit__'));
  const before = await accounts();

  laptop.isCut = false;
  await pull(laptop);
  await expect.poll(() => user(laptop)).toBeNull();
  expect(await laptop.page.textContent('#qvGateErr')).toMatch(/永久删除.*账号修改未生效/);
  await laptop.settle();
  expect(await accounts()).toEqual(before);
  // The log comes through, and nobody takes it for a deletion.
  const deletions = () =>
    office.page.evaluate(async () => {
      await qv.qvCloudPull();
      return qv.qvAuditAll().filter(({ act }) => act === '删除账号').length;
    });
  await expect.poll(deletions).toBe(2);
  await office.settle();
  expect(await accounts()).toEqual(before);
  for (const { page } of [office, laptop]) {
    const ids = () => page.evaluate(() => qv.state.__platform?.users.map(({ id }) => id));
    expect(await ids()).toEqual([USERS[0], USERS[2]]);
  }
}, 90_000);

test('a deleted user’s work goes neither to a later user of his name nor over that one’s', async () => {
  const { service, office, laptop } = await unit();
  await laptop.signIn(1);
  await type(laptop, '解放路');
  await expect.poll(() => worksOf(service, '李工')).toEqual(['解放路']);
  laptop.isCut = true;
  await type(laptop, '人民路');
  await remove(office, USERS[1]);
  await edit(office, 'u_9', { username: '李工', password: 'second-2' });

  laptop.isCut = false;
  // Or at its next refresh, which may be a minute away.
  await pull(laptop);
  await expect.poll(() => worksOf(service, '__deleted__u_2'), { timeout: 30_000 }).toEqual(['人民路']);
  expect(await user(laptop)).toBeNull();
  await laptop.settle();
  expect(await worksOf(service, '李工')).toEqual([]);
}, 90_000);

test.each([
  ['disabled', { active: false }, '停用', undefined, null],
  ['given another password', { password: 'second-2' }, '密码已在别处修改', 'second-2', '小王'],
])(
  'the work of an account that was %s waits for its next sign-in',
  async (_how, change, reason, password, name) => {
    const { service, office, laptop } = await unit();
    await laptop.signIn(2);
    await type(laptop, '解放路');
    await expect.poll(() => worksOf(service, '王工')).toEqual(['解放路']);
    laptop.isCut = true;
    await type(laptop, '人民路');
    await edit(laptop, USERS[2], { displayName: '小王' });
    const nameThere = async () =>
      (await service.rows('qv_accounts')).find(({ id }) => id === USERS[2])?.display_name;
    await edit(office, USERS[2], change);
    laptop.isCut = false;
    await expect.poll(() => user(laptop), { timeout: 30_000 }).toBeNull();
    expect(await laptop.page.textContent('#qvGateErr')).toContain(reason);
    // Nor does it go with whoever comes next.
    await laptop.signIn(1);
    await type(laptop, '建设路');
    await expect.poll(() => worksOf(service, '李工')).toContain('建设路');
    expect(await worksOf(service, '王工')).toEqual(['解放路']);
    expect(await nameThere()).toBeNull();

    await edit(office, USERS[2], { active: true });
    await pull(laptop);
    await laptop.signIn(2, password);
    await expect.poll(() => worksOf(service, '王工')).toEqual(['人民路']);
    // What he has changed of his account waits as well, unless it was disabled.
    await laptop.settle();
    expect(await nameThere()).toBe(name);
  },
  90_000,
);

test('a kill at any moment brings no former state of an account back', async () => {
  const { service, office } = await unit();
  const roll = dice(Number(process.env.SEED) || 5);
  for (let round = 1; round <= 3; round++) {
    let last = {};
    for (const role of ['admin', 'user'] as const) {
      last = { role, displayName: `${role} ${round}` };
      await edit(office, USERS[1], last);
      await wait(roll(2500));
    }
    // The browser writes its local storage to disk at some moment of these.
    await wait(roll(9000));
    // Made without a network and not sent: it must not get lost either.
    office.isCut = round === 3;
    if (office.isCut) await edit(office, USERS[1], { displayName: 'unsent' });
    await wait(300);
    await office.kill();
    // Accounts are at hand without local storage and without a network, too.
    if (round === 2) office.loseLocalStorage();
    office.isCut = round === 2;
    await office.start(prepare);
    await office.signIn(0);
    expect(office.isCut).toBe(round === 2);
    office.isCut = false;
    await office.page.evaluate(() => qv.qvCloudPush());
    await office.settle();
    const [row] = (await service.rows('qv_accounts')).filter(({ id }) => id === USERS[1]);
    const expected = round === 3 ? { ...last, displayName: 'unsent' } : last;
    expect({ role: row.role, displayName: row.display_name }).toEqual(expected);
    expect(await office.page.evaluate((id) => qv.qvUserById(id), USERS[1])).toMatchObject(expected);
  }
}, 180_000);
