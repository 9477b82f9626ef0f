/**
 * Two colleagues' laptops are without a network much of the time, and killed now and then, while the administrator makes
 * their users administrators, demotes, disables and deletes them. Nothing may come from whoever was withdrawn meanwhile,
 * and all else has to. `SEED=7` before the command plays other days.
 */
import { afterEach, expect, test } from 'vitest';
import { dice } from '../app/cloud/work/random-days.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import type { UserAccount } from '../app/core/model/accounts.ts';
import { endMachines, Machine, Service, USERS } from './machines.ts';
import { prepare } from './random-acts.ts';

declare const qv: Registry;

const SEED = Number(process.env.SEED) || 2;
const STEPS = Number(process.env.STEPS) || 110;
const PASSWORD = 'green-wave';
const [CHIEF, ...COLLEAGUES] = USERS;

/** Something that a user has written on a laptop; nobody else writes the same. */
interface Mark {
  text: string;
  by: string;
  machine: Machine;
  /** Of an account rather than of his work. */
  isAccount: boolean;
  /** The account that it makes. */
  made?: string;
  /** Who had let him in there by another password, which the service had not got, and who had let those in. */
  through?: readonly string[];
}

afterEach(endMachines);

const change = ({ page }: Machine, id: string, fields: Partial<UserAccount>) =>
  page.evaluate(
    ([key, changes, password]) => {
      const { users } = qv.state.__platform!;
      const rights = { pages: ['all'], editPages: ['all'], btnPages: ['all'], canEdit: true };
      if (!qv.qvUserById(key)) {
        const user = { id: key, username: key, role: 'user', active: true, ...rights } as const;
        users.push(qv.qvSetPwd(user, password));
      }
      Object.assign(qv.qvUserById(key)!, changes);
      qv.savePlatform();
      return qv.qvCloudPush();
    },
    [id, fields, PASSWORD] as const,
  );
const remove = ({ page }: Machine, id: string) =>
  page.evaluate((key) => {
    globalThis.confirm = () => true;
    return qv.qvUmUserDelete(key);
  }, id);
/** Gives an account another password, with which it is entered by the same text. */
const renewPassword = ({ page }: Machine, id: string) =>
  page.evaluate(
    ([key, password]) => {
      const user = qv.qvUserById(key)!;
      user.salt = qv.qvNewSalt();
      qv.qvSetPwd(user, password);
      qv.savePlatform();
    },
    [id, PASSWORD],
  );
/** As the console does: names that are taken by what the machine knows are refused. */
const rename = ({ page }: Machine, id: string, name: string) =>
  page.evaluate(
    ([key, to]) => {
      const user = qv.qvUserById(key)!;
      if (qv.state.__platform!.users.some(({ username }) => username === to)) return;
      qv.qvRenameMark(key, user.username, to);
      user.username = to;
      qv.savePlatform();
    },
    [id, name],
  );
/** Who is signed in on a machine, and whether he may change accounts by what that has heard. */
const whoIs = ({ page }: Machine) =>
  page.evaluate(() => ({ id: qv.qvCurrentUser()?.id ?? '', isAdmin: qv.qvIsAdmin() }));

test('nothing comes from accounts that were withdrawn while their machines were away', {
  timeout: 900_000,
}, async () => {
  const roll = dice(SEED);
  const one = <T>(list: readonly T[]): T => list[roll(list.length)];
  const service = new Service();
  await service.addUsers();
  await service.start();
  const office = new Machine('office', service);
  const laptops = ['a', 'b'].map((name) => new Machine(name, service));
  await Promise.all([office, ...laptops].map((machine) => machine.start(prepare)));
  await office.signIn(0);

  const marks: Mark[] = [];
  /** Who may no longer work, or no longer change accounts, and what must not arrive because of that. */
  const withdrawn = new Map<string, 'demoted' | 'gone'>();
  const forbidden = new Map<string, Mark[]>();
  /** What was forbidden once may have been dropped before its author came back. */
  const unsure = new Set<string>();
  const deleted = new Set<string>();
  /** By machine and account: who has set passwords there since the network went. */
  const letIn = new Map<string, readonly string[]>();
  const forbid = (id: string, list: readonly Mark[]) => {
    forbidden.set(id, [...(forbidden.get(id) ?? []), ...list]);
    for (const { text } of list) unsure.add(text);
  };
  /** Who makes it wrong to write this: its author, or somebody who has made that one without the right to it. */
  const culpritOf = ({ by, machine, isAccount, through = [] }: Mark): string => {
    const setter = isAccount && through.find((id) => withdrawn.has(id));
    if (setter) return setter;
    for (let id = by; ; ) {
      const state = withdrawn.get(id);
      const counts = state === 'gone' || id !== by || isAccount;
      if (state && counts && (isAccount || machine.isCut)) return id;
      const maker = marks.find(({ made, text }) => made === id && unsure.has(text));
      if (!maker) return '';
      id = maker.by;
    }
  };
  const write = (mark: Mark) => {
    mark.through = letIn.get(`${mark.machine.name} ${mark.by}`);
    const culprit = culpritOf(mark);
    marks.push(mark);
    if (culprit) forbid(culprit, [mark]);
  };

  /** All that stands in the service, but for the log and for what was put away. */
  const standing = async () => {
    const [accounts, work] = [await service.rows('qv_accounts'), await service.rows('qv_data')];
    return {
      accounts: accounts.filter(({ id }) => !id.startsWith('__')),
      text: JSON.stringify([
        ...accounts.filter(({ id }) => !id.startsWith('__')),
        ...work.filter(({ owner }) => !owner.startsWith('__deleted__')),
      ]),
    };
  };
  const check = async (when: string) => {
    const { accounts, text } = await standing();
    const arrived = [...forbidden.values()].flat().filter((mark) => text.includes(`"${mark.text}"`));
    expect(
      arrived.map((mark) => `${mark.text} by ${mark.by} on ${mark.machine.name}`),
      when,
    ).toEqual([]);
    const names = accounts.map(({ username }) => username).sort();
    expect(names, when).toEqual([...new Set(names)]);
  };
  /** What he, and whoever he has made there, has written on machines that are away. */
  const unsentOf = (id: string, text: string): Mark[] => {
    const own = marks.filter(
      (mark) =>
        (mark.by === id || (mark.isAccount && mark.through?.includes(id))) &&
        mark.machine.isCut &&
        !text.includes(`"${mark.text}"`),
    );
    return [...own, ...own.flatMap(({ made }) => (made ? unsentOf(made, text) : []))];
  };

  const administer = {
    async promote(id: string) {
      await change(office, id, { role: 'admin', active: true });
      withdrawn.delete(id);
      forbidden.delete(id);
    },
    async demote(id: string) {
      await change(office, id, { role: 'user' });
      if (withdrawn.get(id) !== 'gone') withdrawn.set(id, 'demoted');
      const unsent = unsentOf(id, (await standing()).text);
      forbid(
        id,
        unsent.filter((mark) => mark.isAccount || mark.by !== id),
      );
    },
    async disable(id: string) {
      await change(office, id, { active: false });
      withdrawn.set(id, 'gone');
      forbid(id, unsentOf(id, (await standing()).text));
    },
    async delete(id: string) {
      await remove(office, id);
      deleted.add(id);
      withdrawn.set(id, 'gone');
      forbid(id, unsentOf(id, (await standing()).text));
    },
  };

  /** Tries to get in; whoever is refused leaves the machine at the gate. */
  const enter = ({ page }: Machine, id: string) =>
    page.evaluate(
      async ([key, password]) => {
        const name = qv.qvUserById(key)?.username;
        if (!name) return;
        await qv.qvCloudAsk(name, password);
        qv.qvLogin(name, password);
      },
      [id, PASSWORD] as const,
    );
  const acts = {
    async work(machine: Machine, step: number) {
      const { id } = await whoIs(machine);
      if (!id) return;
      const text = `路${step}`;
      write({ text, by: id, machine, isAccount: false });
      await machine.page.evaluate((name) => qv.qvLineRenameApply(qv.qvCurLine().id, name), text);
    },
    async editAccount(machine: Machine, step: number) {
      const { id, isAdmin } = await whoIs(machine);
      const others = await machine.page.evaluate(() => qv.state.__platform!.users.map((user) => user.id));
      const other = one(others.filter((user) => user !== id));
      if (!isAdmin || !other) return;
      const text = `名${step}`;
      write({ text, by: id, machine, isAccount: true });
      await change(machine, other, { displayName: text });
    },
    async addAccount(machine: Machine, step: number) {
      const { id, isAdmin } = await whoIs(machine);
      if (!isAdmin) return;
      const made = `u_${step}`;
      write({ text: made, by: id, machine, isAccount: true, made });
      await change(machine, made, { role: 'admin' });
    },
    async rename(laptop: Machine) {
      for (const machine of [office, laptop]) {
        const { isAdmin } = await whoIs(machine);
        const others = await machine.page.evaluate(() => qv.state.__platform!.users.map((user) => user.id));
        const other = one(others.filter((user) => user !== CHIEF));
        if (isAdmin && other) await rename(machine, other, one(['甲', '乙']));
      }
    },
    async enterAsAnother(machine: Machine) {
      const { id, isAdmin } = await whoIs(machine);
      const others = await machine.page.evaluate(() => qv.state.__platform!.users.map((user) => user.id));
      const other = one(others.filter((user) => user !== id && user !== CHIEF));
      if (!isAdmin || !other || !machine.isCut) return;
      letIn.set(`${machine.name} ${other}`, [id, ...(letIn.get(`${machine.name} ${id}`) ?? [])]);
      await renewPassword(machine, other);
      await enter(machine, other);
    },
    async deleteAccount(machine: Machine) {
      const { id, isAdmin } = await whoIs(machine);
      const others = await machine.page.evaluate(() => qv.state.__platform!.users.map((user) => user.id));
      const other = one(others.filter((user) => /^u_\d\d/.test(user) && user !== id));
      if (!isAdmin || !other) return;
      deleted.add(other);
      await remove(machine, other);
    },
    async signIn(machine: Machine) {
      const ids = await machine.page.evaluate(() => qv.state.__platform!.users.map((user) => user.id));
      await enter(machine, one(ids.filter((id) => id !== CHIEF)) ?? '');
    },
    async network(machine: Machine, step: number) {
      machine.isCut = !machine.isCut;
      if (machine.isCut) return;
      await machine.page.evaluate(() => dispatchEvent(new Event('online')));
      await machine.settle();
      for (const key of [...letIn.keys()]) if (key.startsWith(`${machine.name} `)) letIn.delete(key);
      await check(`after step ${step}`);
    },
    async kill(machine: Machine) {
      // So late an edit may be lost.
      await new Promise((done) => setTimeout(done, 1000));
      await machine.kill();
      await machine.start(prepare);
      await acts.signIn(machine);
    },
    async administer() {
      // He sees whom he changes.
      await office.page.evaluate(() => qv.qvCloudPull());
      const { accounts } = await standing();
      const id = one(accounts.filter((row) => row.id !== CHIEF))?.id;
      if (!id) return;
      // Of the three that everybody knows at the start, one stays to work with.
      const ways = ['promote', 'promote', 'demote', 'disable', ...(id === COLLEAGUES[0] ? [] : ['delete'])];
      await administer[one(ways) as keyof typeof administer](id);
    },
  };
  const weights: Record<keyof typeof acts, number> = {
    ...{ work: 5, editAccount: 6, addAccount: 4, deleteAccount: 2, enterAsAnother: 4, rename: 4 },
    ...{ signIn: 3, network: 6, kill: 1, administer: 5 },
  };
  const names = (Object.keys(weights) as (keyof typeof acts)[]).flatMap((name) =>
    Array<keyof typeof acts>(weights[name]).fill(name),
  );

  for (const [i, id] of COLLEAGUES.entries()) {
    await administer.promote(id);
    await laptops[i].page.evaluate(() => qv.qvCloudPull());
    await enter(laptops[i], id);
  }
  for (let step = 10; step < 10 + STEPS; step++) await acts[one(names)](one(laptops), step);

  // What waits for somebody's new password goes out once he has signed in.
  for (const machine of laptops) {
    machine.isCut = false;
    await machine.page.evaluate(() => qv.qvCloudPull());
    const ids = await machine.page.evaluate(() => qv.state.__platform!.users.map(({ id }) => id));
    for (const id of ids) await enter(machine, id);
  }
  // The second time each hears of what the others have sent.
  for (const machine of [...laptops, ...laptops, office]) {
    await machine.page.evaluate(() => qv.qvCloudPush().then(() => qv.qvCloudPull()));
    await machine.settle();
  }
  await check('in the end');
  const { accounts } = await standing();
  const ids = accounts.map(({ id }) => id);
  const lost = marks.filter(
    ({ made, text }) => made && !ids.includes(made) && !deleted.has(made) && !unsure.has(text),
  );
  expect(lost).toEqual([]);
  for (const { page, name } of [office, ...laptops]) {
    const here = await page.evaluate(() =>
      qv.state.__platform!.users.map(({ id, username, role, active, displayName = '' }) => [
        ...[id, username, role],
        ...[active, displayName],
      ]),
    );
    const there = accounts.map((row) => [row.id, row.username, row.role, row.active, row.display_name ?? '']);
    expect(here.sort(), name).toEqual(there.sort());
  }
  expect([office, ...laptops].flatMap(({ problems }) => problems)).toEqual([]);
});
