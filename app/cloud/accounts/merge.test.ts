/*
 * Runs the merging of accounts and organisations, and the planning of what goes out, without a
 * page or a network. A `Machine` stands for one browser: `pull` merges the service's rows into its
 * lists and renews what it knows, `plan` compares the lists with that knowledge, and `push` does
 * both and writes the result into a map that plays the service. Knowledge carries over from one
 * exchange to the next, so the order of the calls in a test is part of its case. One test plays
 * random deeds on three machines; the others fix single rules on passwords, rights, lost accounts,
 * organisations and unsound rows.
 */
import { expect, test } from 'vitest';
import type { Org, UserAccount } from '../../core/model/accounts.ts';
import type { AccountRow } from '../tables.ts';
import { contentOf, contentOfRow, soundRow, userOf } from './account-rows.ts';
import { type IsFactory, type Known, mergeAccounts, mergeOrgs } from './merge.ts';
import { planPush, planUpload } from './push-plan.ts';

/**
 * All times share one format, so they can be compared as strings: `timeAt(5)` sorts before
 * `timeAt(10)`.
 */
const timeAt = (minute: number): string => new Date(Date.UTC(2026, 11, 1, 8, minute)).toISOString();

/**
 * Fields given as undefined replace the defaults too; the case without a time relies on that.
 */
const account = (fields: Partial<UserAccount>): UserAccount => ({
  id: 'u_1',
  username: '李岚',
  role: 'user',
  active: true,
  pages: ['monitor', 'spot'],
  editPages: [],
  btnPages: [],
  canEdit: false,
  salt: 's',
  pwdHash: 'old',
  updated_at: timeAt(0),
  ...fields,
});
const rowOf = (user: UserAccount): AccountRow => ({
  ...contentOf(user),
  id: user.id,
  updated_at: user.updated_at ?? '',
});
const isFactory: IsFactory = ({ pwd_hash }) => pwd_hash === 'factory';

/** Without the page: what it holds, and what it knows of the service. */
class Machine {
  users: UserAccount[] = [];
  orgs: Org[] = [];
  known: Known = { users: {}, orgs: {} };

  /**
   * Without `orgs` the service counts as having none, which takes none away from the machine.
   */
  pull(rows: readonly AccountRow[], orgs: readonly Org[] = []): void {
    const merged = mergeAccounts(this.users, this.known.users, rows, new Map(), isFactory);
    const met = mergeOrgs(this.orgs, this.known.orgs, orgs);
    this.users = merged.users;
    this.orgs = met.orgs;
    // It is stored between two exchanges.
    this.known = JSON.parse(JSON.stringify({ users: merged.known, orgs: met.known }));
  }
  /**
   * Changes nothing on the machine, so a test may look at the plan repeatedly. `minute` is the
   * time of the push, not of the edits.
   */
  plan(minute = 0) {
    return planPush(this.users, this.orgs, this.known, timeAt(minute));
  }
  push(service: Map<string, AccountRow>, minute: number): void {
    // Pulling first merges what others have written, so the plan holds only what still differs
    // from the service.
    this.pull([...service.values()]);
    const { accounts, known } = this.plan(minute);
    for (const row of accounts) {
      const id = row.id ?? '';
      // A planned row may hold just the changed columns; the others must stay as the service has
      // them. For a new account there is no former row, and spreading undefined adds nothing.
      service.set(id, { ...(service.get(id) as AccountRow), ...row });
    }
    // From here on, what was sent counts as known. Without this the next plan would send it again.
    this.known = known;
  }
}

test('whatever three machines do, they agree in the end, and only edits go out', () => {
  let value = 7;
  // A fixed seed makes each run play the same deeds, so a failure can be repeated. `>>> 0` keeps
  // the value within 0 and 2^32 - 1, and the result below `below`. The first call makes 1025555898
  // of 7, which is about 0.239 of the range, so `dice(3)` gives 0.
  const dice = (below: number): number => {
    value = (Math.imul(value, 1664525) + 1013904223) >>> 0;
    return Math.floor((value / 2 ** 32) * below);
  };
  for (let round = 0; round < 200; round++) {
    const service = new Map<string, AccountRow>();
    const machines = [new Machine(), new Machine(), new Machine()];
    const texts = (): string[] => machines.map(({ users }) => JSON.stringify(users.map(contentOf)));
    for (let step = 1; step < 40; step++) {
      const machine = machines[dice(3)];
      // On a machine without accounts this is undefined, and any deed but a pull or push then adds
      // an account.
      const user = machine.users[dice(machine.users.length)];
      const deed = dice(7);
      if (deed < 2) {
        machine.pull([...service.values()]);
      } else if (deed === 2) {
        machine.push(service, step);
      } else if (deed === 3 || !user) {
        const id = `u_${round}_${step}`;
        machine.users.push(account({ id, username: id, updated_at: timeAt(step) }));
      } else if (deed === 4) user.displayName = `n${step}`;
      else if (deed === 5) user.pages = ['monitor', 'spot', 'config'].filter(() => dice(2));
      else Object.assign(user, { pwdHash: `p${step}`, updated_at: timeAt(step) });
    }
    // The first machine pushes before the last edits of the others have arrived. A second turn and
    // one more pull bring it what came after.
    for (let i = 0; i < 2; i++) for (const machine of machines) machine.push(service, 50 + i);
    for (const machine of machines) machine.pull([...service.values()]);
    const there = JSON.stringify([...service.values()].map(contentOfRow));
    // Comparing texts also demands the same order of accounts everywhere, namely that of the
    // service.
    expect(texts()).toEqual([there, there, there]);
    for (const machine of machines) expect(machine.plan().accounts).toEqual([]);
  }
});

test('rights granted here and withdrawn there are both as they should be', () => {
  const machine = new Machine();
  machine.pull([rowOf(account({ pages: ['all'], editPages: ['spot'], canEdit: true }))]);
  // Both sides narrow `all`: here `evaluation` falls away, there all but `monitor` and
  // `evaluation`. Only `monitor` is left by both.
  machine.users[0].pages = ['monitor', 'solution', 'archive', 'spot', 'config'];
  machine.users[0].displayName = '李工';
  const elsewhere = {
    pages: ['monitor', 'evaluation'],
    active: false,
    displayName: '李',
    updated_at: timeAt(5),
  };
  machine.pull([rowOf(account(elsewhere))]);
  // Of a name changed on both sides, the service has the older one.
  expect(machine.plan().accounts).toMatchObject([{ display_name: '李工' }]);
  const both = { pages: ['monitor'], editPages: [], canEdit: false, active: false, displayName: '李工' };
  expect(machine.users).toMatchObject([both]);
});

/**
 * Ten minutes apart, so that the cases can place a time between the two with 5 or after both with
 * 20.
 */
const OLD = { pwdHash: 'old', updated_at: timeAt(0) };
const NEW = { pwdHash: 'new', updated_at: timeAt(10) };
/** The password here and there, whose counts, and whether it goes out. Known: the service had "old" before. */
test.each<[string, boolean, Partial<UserAccount>, Partial<UserAccount>, string, boolean]>([
  ['set elsewhere', true, OLD, NEW, 'new', false],
  ['set here', true, NEW, OLD, 'new', true],
  ['set here, the row written since', true, NEW, { pwdHash: 'old', updated_at: timeAt(20) }, 'new', true],
  ['set on both, there later', true, NEW, { pwdHash: 'later', updated_at: timeAt(20) }, 'later', false],
  ['set on both, here later', true, NEW, { pwdHash: 'reset', updated_at: timeAt(5) }, 'reset', false],
  ['a stale machine', false, OLD, NEW, 'new', false],
  ['a later one here, never compared', false, NEW, OLD, 'old', false],
  ['the same time', false, { ...OLD, pwdHash: 'own' }, OLD, 'own', false],
  ['no time', false, { pwdHash: 'own', updated_at: undefined }, OLD, 'old', false],
  ['none there', false, OLD, { pwdHash: '', updated_at: timeAt(5) }, 'old', false],
  ['the factory’s here', false, { ...NEW, pwdHash: 'factory' }, OLD, 'old', false],
  ['the factory’s, set here', true, { ...NEW, pwdHash: 'factory' }, OLD, 'old', false],
])('passwords: %s', (_name, isKnown, here, there, counts, goes) => {
  const machine = new Machine();
  // Makes "old" the known password. Without it the machine has nothing to compare with, and cannot
  // tell an edit made here from a stale copy.
  if (isKnown) machine.pull([rowOf(account({}))]);
  machine.users = [account(here)];
  // The second pull brings the same row again: it must neither turn the outcome round nor make a
  // waiting password count as sent.
  for (let i = 0; i < 2; i++) {
    machine.pull([rowOf(account(there))]);
    expect(machine.users[0].pwdHash).toBe(counts);
    expect(machine.plan().accounts).toEqual(goes ? [expect.objectContaining({ pwd_hash: counts })] : []);
  }
  // An edit brings back no password.
  machine.users[0].displayName = '李工';
  // The new name makes a row go out in every case, but the password may travel with it only where
  // it was waiting already.
  expect('pwd_hash' in machine.plan().accounts[0]).toBe(goes);
});

test('accounts that only this machine has go out, unless nobody can sign in with them', () => {
  const machine = new Machine();
  const own = account({ id: 'u_2', username: '方辰' });
  machine.users = [own, account({ id: 'u_3', username: 'x', pwdHash: '' }), account({ id: 'u_4' })];
  machine.pull([rowOf(account({ username: ' 李岚' }))]);
  // `u_3` goes because it has no password, `u_4` because `u_1` has its name in the service; the
  // space before that name makes no difference.
  expect(machine.users.map(({ id }) => id)).toEqual(['u_1', 'u_2']);
  expect(machine.plan().accounts).toMatchObject([{ id: 'u_2', pwd_hash: 'old', salt: 's' }]);

  // The backup's copy of an account that the service has is an old one.
  const backup = [account({ pages: ['all'] }), { ...own, id: 'u_5', username: '梁静' }];
  // Of the backup, `u_1` is passed over and keeps the service's pages instead of `all`, while
  // `u_5`, which the service lacks, comes back.
  const merged = mergeAccounts([], machine.known.users, [rowOf(account({}))], new Map(), isFactory, backup);
  expect(merged.users).toMatchObject([{ pages: ['monitor', 'spot'] }, { id: 'u_5' }]);
});

test('a service restored from an older copy brings back no password; one set with a slow clock is the later one', () => {
  const machine = new Machine();
  machine.pull([rowOf(account(NEW))]);
  machine.pull([rowOf(account(OLD))]);
  // The newer password goes out again under the time it was set, 10, and not under that of the
  // push, 30.
  expect(machine.plan(30).accounts).toEqual([
    { id: 'u_1', pwd_hash: 'new', salt: 's', updated_at: timeAt(10) },
  ]);

  machine.pull([rowOf(account(NEW))]);
  Object.assign(machine.users[0], { pwdHash: 'slow', updated_at: timeAt(5) });
  machine.pull([rowOf(account(NEW))]);
  const [{ updated_at = '' }] = machine.plan(30).accounts;
  // The clock here said 5, before the known password's 10. The row must go out with a later time
  // than 10, or other machines would take the new password for the older one.
  expect(updated_at > timeAt(10)).toBe(true);
});

test('an account that the service has lost leaves the next one of its name no password', () => {
  const lost = account({ id: 'u_2', ...NEW });
  // Both accounts have the same name, and the lost one has the later password. Ids decide whose
  // password it is, so `u_1` keeps "old".
  const merged = mergeAccounts([lost], {}, [rowOf(account(OLD))], new Map(), isFactory);
  expect(merged).toMatchObject({ users: [{ id: 'u_1', pwdHash: 'old' }], refused: [] });
});

test('organisations come and go; a service without any takes none away', () => {
  const machine = new Machine();
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, name: id, parentId: null }));
  machine.pull([], [a, b]);
  // Drops `b` and adds `c` here, while the service renames `a`. All three changes must survive the
  // next pull.
  machine.orgs = [a, c];
  machine.pull([], [{ ...a, name: 'A' }, b]);
  expect(machine.orgs).toEqual([{ ...a, name: 'A' }, c]);
  expect(machine.plan()).toMatchObject({ orgs: [{ id: 'c' }], removedOrgs: ['b'] });
  machine.pull([], []);
  expect(machine.orgs).toEqual([{ ...a, name: 'A' }, c]);
});

test('a whole upload brings missing accounts with their passwords, and leaves the service’s alone', () => {
  const rows = [account({}), account({ id: 'u_9', username: '方辰', pwdHash: '' })].map(rowOf);
  const own = ['u_1', 'u_2', 'u_9'].map((id) => account({ id, username: id, pwdHash: 'own' }));
  // `u_1` has a password there, so its row goes without one. `u_2` is missing there and `u_9` has
  // an empty hash, so both bring their own.
  const [held, ...others] = planUpload(own, rows, timeAt(30));
  expect(held).toMatchObject({ id: 'u_1', username: 'u_1' });
  expect(held).not.toHaveProperty('pwd_hash');
  expect(others).toMatchObject([{ pwd_hash: 'own' }, { pwd_hash: 'own' }]);
});

test('rows of the service are checked', () => {
  // A row without a usable id is dropped whole, whereas unsound values in other columns fall back
  // one by one, as below: the number 7 becomes text, an unknown role becomes `user`, and broken
  // JSON becomes null.
  expect([null, 5, {}, { id: '' }].map(soundRow)).toEqual([null, null, null, null]);
  const row = soundRow({
    id: 'u_1',
    username: 7,
    role: 'root',
    pages: 'all',
    region: '{broken',
    active: null,
  });
  expect(row && userOf(row, null)).toMatchObject({
    ...{ username: '7', role: 'user', pages: [], editPages: [], canEdit: false, active: true, region: null },
  });
});
