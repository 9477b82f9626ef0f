/**
 * An administrator and two colleagues work on two machines with one data service: anything in any order, while networks
 * are cut, accounts renamed, and browsers and service killed. `SEED=7` plays another day.
 */
import { isDeepStrictEqual } from 'node:util';
import { afterEach, expect, test } from 'vitest';
import { isOneCrossing, isSameJunction, type NamedPlace } from '../app/archive/sync/same-junction.ts';
import { dice } from '../app/cloud/work/random-days.testing.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { endMachines, Machine, Service, USERS, wait } from './machines.ts';
import { ACTS, type Act, type Did, doIn, objectsIn, prepare, type Texts } from './random-acts.ts';

declare const qv: Registry;

const SEED = Number(process.env.SEED) || 11;
const STEPS = 500;

/** Nobody can tell which of two edits was later that were made on two machines within that time. */
const JUST_MS = 1500;
/** What was edited so shortly before a kill may not have been stored. */
const LATE_MS = 5000;

interface Version {
  text: string;
  /** What it was made from. */
  from: string;
  by: Machine;
  at: number;
  step: number;
  story: string;
  /** It may have been lost, or has changed nothing to be seen, and the one before may count. */
  unsure: boolean;
  /** It was made from what another account had left: the account's own version has come since, and has taken it in. */
  isEarly: boolean;
}

/** Plans follow junctions and arterials that get other names, and entries their arterials. That undoes no deletion. */
const follows = (key: string, what: Act): boolean =>
  key.startsWith('plan|')
    ? !['savePlan', 'loadPlan', 'deletePlan'].includes(what)
    : key.startsWith('point|') && what === 'renameLine';

const GONE = { text: '', from: '' } as Version;

/**
 * What follows from other records, or from all edits together: the names of arterials in plans and entries, which of the
 * plans that were issued for the same hours is in force, and when a record that both have saved was saved.
 */
const settled = (key: string, text: string): string => {
  const own = text.replaceAll(/"savedAt":"[^"]*"/g, '"savedAt":""');
  return key.startsWith('line|')
    ? own
    : own.replaceAll(/干线之-?\d+/g, '干线').replaceAll(/"active":(true|false)/g, '"active":true');
};

/** What the program has made of an arterial's junction. */
const isFiled = (key: string): boolean => key.startsWith('point|SLA');

/** The step in which a junction was given its name; 0 for one that it began with. */
const namedIn = (name: string | undefined): number => Number(/^路口(\d+)$/.exec(name ?? '')?.[1] ?? 0);

/** Plans follow junctions that are renamed, also on a machine that did not have the plan. */
function withLaterNames(key: string, text: string, found: string): string {
  if (!key.startsWith('plan|') || !text || !found) return text;
  type Plan = { intersections?: { id?: string; name: string }[] };
  const [plan, now] = [text, found].map((one) => JSON.parse(one) as Plan);
  plan.intersections?.forEach((it, i) => {
    const { id, name } = now.intersections?.[i] ?? it;
    if (namedIn(name) > namedIn(it.name)) Object.assign(it, { id, name });
  });
  return JSON.stringify(plan);
}

/** Plans stand in any order, and which of them is in force follows from all that were issued. */
function plansById(list: readonly unknown[]): Record<string, unknown> | null {
  const plans = list as readonly { id?: string; active?: boolean }[];
  if (!plans.length || !plans.every((plan) => plan?.id && 'active' in plan)) return null;
  return Object.fromEntries(plans.map(({ active: _, ...plan }) => [plan.id, plan]));
}

/** Whether something still has all that an edit has changed, whatever else has been changed there since. */
function holds(found: unknown, from: unknown, to: unknown): boolean {
  if (isDeepStrictEqual(from, to) || isDeepStrictEqual(found, to)) return true;
  if (![found, from, to].every((value) => typeof value === 'object' && value)) return false;
  const [there, before, after] = [found, from, to] as Record<string, unknown>[];
  if (Array.isArray(found)) {
    const [now, then, next] = [there, before, after].map((list) => plansById(list as never));
    if (now && then && next)
      return Object.keys(now).every((id) => !then[id] || !next[id] || holds(now[id], then[id], next[id]));
  }
  // Of a list that others have made longer or shorter, only its user can tell.
  if (Array.isArray(found) && new Set([there.length, before.length, after.length]).size > 1) return true;
  const names = new Set([...Object.keys(before), ...Object.keys(after)]);
  return [...names].every((name) => holds(there[name], before[name], after[name]));
}

/** What an account has saved: each object's versions, as its user has seen them. */
class Saved {
  private readonly objects = new Map<string, Version[]>();

  note({ changes, from, isArriving }: Did, by: Machine, step: number, what: Act): void {
    const at = Date.now();
    const story = `${step} ${what} (${by.name})`;
    for (const [key, text] of Object.entries(changes)) {
      const before = this.objects.get(key) ?? [];
      const isEarly = isArriving && (!!from[key] || before.length > 0);
      const unsure = isEarly || text === from[key] || (!!text && follows(key, what));
      const version = { text, from: from[key], by, at, step, story, unsure, isEarly };
      this.objects.set(key, [...before, version]);
    }
  }

  /** A machine was killed at that time, and these objects stood there when it was started again. */
  doubt(machine: Machine, killedAt: number, found: Texts): void {
    for (const [key, versions] of this.objects)
      for (const version of versions)
        if (version.by === machine && killedAt - version.at < LATE_MS && found[key] !== version.text)
          version.unsure = true;
  }

  /** What may be found of an object in the end: usually its last version alone. */
  private possible(key: string): Version[] {
    const found: Version[] = [];
    let last: Version | null = null;
    for (const version of this.objects.get(key)?.toReversed() ?? []) {
      const isClose = last && version.by !== last.by && last.at - version.at < JUST_MS;
      if (!last || isClose) found.push(version);
      if (!last && !version.unsure) last = version;
    }
    return last ? found : [...found, GONE];
  }

  /** Nobody had edited it elsewhere meanwhile. */
  private isLast(key: string, version: Version): boolean {
    const others = new Set(this.objects.get(key));
    for (
      let one: Version | undefined = version;
      one;
      // What was made anew follows from no deletion.
      one = [...others].find(({ text }) => text && text === one!.from)
    )
      others.delete(one);
    return !others.size;
  }

  /**
   * Of two entries that were filed for one junction and have become one: for that which has gone the one that is there, and the
   * other way round. Either may have been renamed.
   */
  private otherOf(key: string, found: Texts): string | undefined {
    const placesOf = (one: string): NamedPlace[] => {
      const texts = [found[one], ...(this.objects.get(one) ?? []).map(({ text }) => text)];
      return texts.flatMap((text) => (text ? JSON.parse(text) : []));
    };
    const all = new Set([...this.objects.keys(), ...Object.keys(found)]);
    const own = placesOf(key);
    const isOther = (one: string): boolean =>
      isFiled(one) &&
      !found[one] === !!found[key] &&
      placesOf(one).some((place) => own.some((other) => isOneCrossing(place, other)));
    return isFiled(key) ? [...all].find(isOther) : undefined;
  }

  private isFound(key: string, version: Version, found: string, isUnited = false): boolean {
    const wanted = withLaterNames(key, version.text, found);
    // What was deleted and is there again may have been edited elsewhere all the while.
    const versions = this.objects.get(key) ?? [];
    const former = versions.slice(0, versions.indexOf(version)).findLast((one) => one.text);
    const before = version.from || former?.text || '{}';
    const [text, to, from] = [found, wanted, before].map((one) => settled(key, one));
    if (
      text === to ||
      (text && to && (version.isEarly || isDeepStrictEqual(JSON.parse(text), JSON.parse(to))))
    )
      return true;
    if (!text || !to || version.text === version.from) return false;
    if (!isUnited && this.isLast(key, version)) return false;
    // What the program has filed of an arterial's junction, it may have filed on the other machine as well.
    if (!version.from && isFiled(key)) return true;
    return holds(JSON.parse(text), JSON.parse(from), JSON.parse(to));
  }

  /** Tells what is not as it was saved last. */
  differences(found: Texts): string[] {
    const keys = new Set([...this.objects.keys(), ...Object.keys(found)]);
    return [...keys].flatMap((key) => {
      const wanted = this.possible(key);
      if (wanted.some((version) => this.isFound(key, version, found[key] ?? ''))) return [];
      const other = this.otherOf(key, found);
      const united = found[key] || (other && found[other]);
      if (other && united && wanted.some((version) => this.isFound(key, version, united, true))) return [];
      const story = this.objects.get(key)?.map((version) => version.story);
      return `${key} after ${story?.slice(-6).join(', ')}: ${found[key] ?? 'gone'} instead of ${wanted[0].text}`;
    });
  }
}

/** A junction of an account's own. A share in another's name counts for nothing. */
interface Entry extends NamedPlace {
  id: string;
  name: string;
  title: string;
  isShared: boolean;
  /** One that a colleague made may be the account's by now, and yet out of its sight. */
  isVisible: boolean;
}

/**
 * The names of others' junctions that an account has to see, and what may stand under them: of several at one place it
 * sees the first, one that several hold nobody shares, and what it has deleted itself (`gone`) stays away.
 */
function shared(
  all: readonly Entry[][],
  gone: readonly string[],
  user: number,
): { must: string[]; may: string[] } {
  const own = all[user].filter(({ isVisible }) => isVisible);
  const isHeldBy = (id: string) => all.filter((entries) => entries.some((entry) => entry.id === id)).length;
  const others = all.flatMap((entries, owner) =>
    entries
      .filter((entry) => owner !== user && !own.some((held) => isSameJunction(held, entry)))
      .map((entry) => ({ entry, byRole: !owner || !user })),
  );
  const may = others.filter(({ entry, byRole }) => byRole || entry.isShared);
  const must = may.filter(
    ({ entry, byRole }) => !gone.includes(entry.id) && (byRole || isHeldBy(entry.id) === 1),
  );
  return { must: must.map(({ entry }) => entry.name), may: may.map(({ entry }) => entry.title) };
}

afterEach(endMachines);

test('everybody finds the newest version of everything, whatever happened on the way', {
  timeout: 900_000,
}, async () => {
  const roll = dice(SEED);
  const service = new Service();
  await service.addUsers();
  await service.start();
  const machines = ['office', 'home'].map((name) => new Machine(name, service));
  await Promise.all(machines.map((machine) => machine.start(prepare)));
  const saved = USERS.map(() => new Saved());

  let lastPlan = { by: machines[0], at: 0 };
  const act = async (machine: Machine, step: number, what: Act) => {
    if (what === 'savePlan') {
      // An arterial's plans go by the second in which they were saved.
      if (lastPlan.by !== machine) await wait(lastPlan.at + 1000 - Date.now());
    }
    const did = await doIn(machine.page, { what, step, pick: roll(1000) });
    if (what === 'savePlan') lastPlan = { by: machine, at: Date.now() };
    saved[machine.user].note(did, machine, step, what);
  };
  const choose = <T extends string>(weights: Record<T, number>): T => {
    const names = Object.keys(weights) as T[];
    return names.flatMap((name) => Array<T>(weights[name]).fill(name))[
      roll(names.reduce((sum, name) => sum + weights[name], 0))
    ];
  };
  /** The administrator seldom comes. */
  const someone = () => (roll(5) ? 1 + roll(2) : 0);

  const happenings = {
    pause: () => wait(roll(600)),
    signIn: (machine: Machine) => machine.signIn(someone()),
    async signOut(machine: Machine) {
      await machine.page.evaluate(() => qv.qvLogout());
      await wait(roll(300));
      await machine.signIn(someone());
    },
    network(machine: Machine) {
      machine.isCut = !machine.isCut;
    },
    service: () => (service.isUp ? service.kill() : service.start()),
    /** Its page may be open under the former name on the other machine. */
    async renameAccount(machine: Machine, step: number) {
      await machine.signIn(0);
      const user = someone();
      const name = `${'韩李王'[user]}${['工', '岚', '澜', step][roll(4)]}`;
      await machine.page.evaluate(
        ({ id, name }) => {
          qv.qvUserEdit(id);
          document.querySelector<HTMLInputElement>('#qvEdU')!.value = name;
          qv.qvUserSave(id);
        },
        { id: USERS[user], name },
      );
    },
    async reload(machine: Machine) {
      await machine.load();
      await machine.signIn(someone());
    },
    async kill(machine: Machine) {
      const at = Date.now();
      await machine.kill();
      await machine.start(prepare);
      const found = await objectsIn(machine.page);
      for (const own of saved) own.doubt(machine, at, found);
      await machine.signIn(someone());
    },
  };
  const weights = {
    ...{ pause: 12, signIn: 6, signOut: 3, network: 3 },
    ...{ service: 2, renameAccount: 1, reload: 1, kill: 1 },
  };

  for (const [i, machine] of machines.entries()) {
    await machine.signIn(i + 1);
    // Arterials of one name would get others.
    await act(machine, -i, 'renameLine');
  }
  for (let step = 1; step <= STEPS; step++) {
    const machine = machines[roll(machines.length)];
    if (roll(10) < 7) await act(machine, step, choose(ACTS));
    else await happenings[choose(weights)](machine, step);
  }

  if (!service.isUp) await service.start();
  for (const machine of machines) machine.isCut = false;
  // Twice, because a deletion is told only once the other's older version has come out.
  for (let turn = 0; turn < 2 * USERS.length; turn++)
    await Promise.all(
      machines.map(async (machine, i) => {
        await machine.signIn((turn + i) % USERS.length);
        await machine.settle();
        // What could not be sent is tried again only some seconds later.
        const told = () => machine.page.locator('#cloudSyncTip').textContent();
        await expect.poll(told, { timeout: 30_000 }).not.toContain('云端同步失败');
      }),
    );

  const fresh = new Machine('fresh', service);
  await fresh.start(prepare);
  const all: Entry[][] = [];
  for (const user of USERS.keys()) {
    await fresh.signIn(user);
    const found = async () => {
      await fresh.page.evaluate(() => qv.qvDataSync.pull().then(() => undefined));
      return objectsIn(fresh.page);
    };
    await expect.poll(async () => saved[user].differences(await found()), { timeout: 20_000 }).toEqual([]);
    const entries = fresh.page.evaluate(() =>
      qv.state.spotLedger
        .filter((entry) => !entry.__sharedRef)
        .map((entry) => ({
          ...{ id: entry.id, name: entry.name, title: `${entry.name} ${entry.group}` },
          ...{ lat: entry.lat, lng: entry.lng, plan: { roughLL: entry.plan?.roughLL } },
          isShared: !!entry.__shared && entry.__shareBy === qv.qvArchSelfKey(),
          isVisible: qv.qvArchVisible(entry),
        })),
    );
    all.push(await entries);
  }
  for (const user of USERS.keys()) {
    await fresh.signIn(user);
    const gone = await fresh.page.evaluate(async () => {
      await qv.qvDataSync.pull();
      const own = qv.qvDataSync.rows().filter(({ owner }) => owner === qv.qvArchSelfKey());
      return own.filter(({ deleted }) => deleted).map((row) => row.obj_key);
    });
    const { must, may } = shared(all, gone, user);
    const seen = async () => {
      const others = await fresh.page.evaluate(() =>
        qv.state.spotLedger
          .filter((entry) => entry.__sharedRef)
          .map(({ name, group }) => ({ name, title: `${name} ${group}` })),
      );
      const names = new Set(others.map(({ name }) => name));
      const wrong = others.filter(({ title }) => !may.includes(title));
      return { missing: must.filter((name) => !names.has(name)), wrong };
    };
    await expect
      .poll(seen, { timeout: 20_000, message: `shared with ${USERS[user]}` })
      .toEqual({ missing: [], wrong: [] });
  }
  expect([...machines, fresh].flatMap(({ problems }) => problems)).toEqual([]);
});
