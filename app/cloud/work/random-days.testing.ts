/** Plays random days of two accounts on three machines without a page, for tests, and checks what a fresh machine finds. */
import { expect, vi } from 'vitest';
import type { DataRow } from '../tables.ts';
import { UNKNOWN_TIME } from './align.ts';
import { type Double, sendOut, sendWaiting, takeIn, uniteDoubles, type Work } from './exchange.ts';
import { type Account, enter, type Ledger, type Marks, NEW_LEDGER, noteEdits, opened } from './ledger.ts';
import {
  type Doc,
  editDoc,
  FIELDS,
  markOf,
  newDoc,
  removed,
  type Typed,
  typedIn,
} from './random-docs.testing.ts';
import { type DataTable, RowCache } from './row-cache.ts';
import { moveRows } from './rows.ts';

/** Always the same numbers for the same seed. */
export function dice(seed: number): (below: number) => number {
  let value = seed;
  return (below) => {
    value = (Math.imul(value, 1664525) + 1013904223) >>> 0;
    return Math.floor((value / 2 ** 32) * below);
  };
}

const answer = (data: DataRow[] | null) => Promise.resolve({ data: structuredClone(data), error: null });

/** A service in memory, as far as the exchange asks it. */
export function memoryTable(): DataTable {
  const rows = new Map<string, DataRow>();
  const found = (column: keyof DataRow, values: readonly string[]) =>
    [...rows.values()].filter((row) => values.includes(String(row[column])));
  return {
    select: () => ({
      in: (column: keyof DataRow, values: string[]) => answer(found(column, values)),
      order: () => ({
        range(first: number, last: number) {
          const sorted = [...rows.values()].sort((a, b) => (a.pk < b.pk ? -1 : 1));
          return answer(sorted.slice(first, last + 1));
        },
      }),
    }),
    upsert(sent: DataRow[]) {
      for (const row of sent) rows.set(row.pk, structuredClone(row));
      return answer(null);
    },
    delete: () => ({
      in(_: 'pk', values: string[]) {
        for (const pk of values) rows.delete(pk);
        return answer(null);
      },
    }),
  } as unknown as DataTable;
}

const CUT = { data: null, error: { message: 'cut' } };

/** The network may go before a request arrives, or before its answer does. */
const failing = (table: DataTable, arrives: boolean): DataTable =>
  ({
    select: table.select.bind(table),
    async upsert(...request: Parameters<DataTable['upsert']>) {
      if (arrives) await table.upsert(...request);
      return CUT;
    },
  }) as unknown as DataTable;

/** Another machine writes, and reads that again, after the request has been put together and before it arrives. */
const overtaken = (table: DataTable, other: () => Promise<void>): DataTable =>
  ({
    select: table.select.bind(table),
    async upsert(...request: Parameters<DataTable['upsert']>) {
      await other();
      return table.upsert(...request);
    },
  }) as unknown as DataTable;

const owned = (user: Account) => ({ ...user, name: user.key });

interface Edit {
  key: string;
  before: Doc | undefined;
  after: Doc | undefined;
  /** The account's own work was still on its way. */
  isEarly: boolean;
}

/** The entries that machines file for one junction, each by itself: its number stands before the machine's. */
const FILED = /^point\|J(\d+)-/;
const junctionOf = (key: string): string => FILED.exec(key)?.[1] ?? '';

const isOfJunction = (name: string): boolean => /^\d/.test(name);

/** What has been saved of one object, on all machines. */
class Saved {
  /** The last of all edits; nothing when that has deleted the object. */
  private last: Typed | null | undefined;
  /** Whoever deletes an object, or edits what somebody else had left there, does so to all of it. */
  private wasWhole = false;
  /** Somebody has typed another value over these. */
  private readonly typedOver = new Set<string>();
  private isUnsure = false;
  /** Junctions have come or gone. */
  private hasOtherParts = false;

  note({ before, after, isEarly }: Edit): void {
    this.isUnsure = isEarly && this.last !== undefined;
    this.wasWhole ||= this.isUnsure || !after;
    const [was, now] = [typedIn(before), typedIn(after)];
    const names = Object.keys({ ...was, ...now }).filter((name) => was[name] !== now[name]);
    const isOther = (name: string): boolean => isOfJunction(name) && !(name in was && name in now);
    this.hasOtherParts ||= !!before && !!after && names.some(isOther);
    for (const name of names) if (before) this.typedOver.add(`${name} ${was[name]}`);
    this.last = after ? Object.fromEntries(names.map((name) => [name, now[name]])) : null;
  }

  /** From a file: it counts as edited then, but for what the account has changed elsewhere. */
  open(): void {
    this.isUnsure = true;
    this.wasWhole = true;
  }

  /** Whatever was edited elsewhere, no edit is undone by somebody who has not seen it, and the last one of all stands. */
  isKeptBy(found: Doc | undefined, isRenamed: boolean): boolean {
    // The account's own version may have come in the place of such an edit.
    if (this.isUnsure) return true;
    // Nothing is left of an edit of a junction that has gone elsewhere, which may then be older than a deletion.
    if (!found && this.last && this.hasOtherParts) return Object.keys(this.last).every(isOfJunction);
    if (!found || !this.last) return !found === !this.last;
    const typed = typedIn(found);
    // A way ends when a junction comes between.
    const isGone = (name: string): boolean =>
      !(name in typed) &&
      isOfJunction(name) &&
      (name.includes('-') || removed.has(Number.parseInt(name, 10)));
    const hasLast = Object.entries(this.last).every(
      ([name, value]) => typed[name] === value || (found.intersections && isGone(name)),
    );
    const isBack = ([name, value]: [string, unknown]) => this.typedOver.has(`${name} ${value}`);
    return hasLast && (isRenamed || this.wasWhole || !Object.entries(typed).some(isBack));
  }
}

/** A computer with the program on it. */
class Machine implements Work {
  state = new Map<string, Doc>();
  ledger: Ledger = NEW_LEDGER;
  user: Account | null = null;
  online = true;
  private cache = new RowCache();
  /** The rows of each account when it was here last. */
  private remembered = new Map<string, readonly DataRow[]>();
  private disk = { state: this.state, ledger: this.ledger };
  /** What its user has seen last. */
  private seen = this.state;

  note(): Marks {
    const here = new Map([...this.state].map(([key, doc]) => [key, markOf(doc)]));
    this.ledger = noteEdits(this.ledger, here, Date.now(), this.formerOf);
    return here;
  }
  readonly formerOf: Work['formerOf'] = Object.assign(
    (key: string) => {
      const doc = this.disk.state.get(key);
      return doc && { doc, mark: markOf(doc) };
    },
    { made: (key: string) => (junctionOf(key) ? newDoc('point', Number(junctionOf(key))) : undefined) },
  );
  noteLatest(): Marks {
    return this.note();
  }
  documents(keys: readonly string[]): ReturnType<Work['documents']> {
    const held = keys.filter((key) => this.state.has(key));
    return new Map(held.map((key) => [key, { name: key, doc: this.state.get(key)! }]));
  }
  claim(): void {}
  unclaimed(): string[] {
    return [];
  }
  prepare(): void {}
  settle(): Marks {
    return new Map();
  }
  tellLost(): void {}
  double(before: ReadonlyMap<string, unknown>): Double | undefined {
    const own = [...this.state.keys()]
      .filter((key) => junctionOf(key) && this.ledger.known.get(key)?.at)
      .sort();
    const isDouble = (one: string, other: string): boolean =>
      junctionOf(one) === junctionOf(other) && !(before.has(one) && before.has(other));
    const at = own.findIndex((key, i) => i > 0 && isDouble(own[i - 1], key));
    const [stays, goes] = [own[at - 1], own[at]];
    return at < 0 ? undefined : { stays, goes, made: newDoc('point', Number(junctionOf(goes))) };
  }
  /** Notes something in the entry of a junction, which is filed when the user has just added that; or deletes it. */
  file(no: number, note: Partial<Doc> | null, machine: number): void {
    const key =
      [...this.state.keys()].find((own) => junctionOf(own) === `${no}`) ?? `point|J${no}-${machine}`;
    // What another account has left here would become this one's own, with all that it holds.
    if (this.ledger.known.get(key)?.at === 0) return;
    if (note) this.state.set(key, { ...(this.state.get(key) ?? newDoc('point', no)), ...note });
    else this.state.delete(key);
  }
  replace(take: ReadonlyMap<string, object>, remove: readonly string[]): Marks {
    for (const key of remove) this.state.delete(key);
    for (const [key, doc] of take) this.state.set(key, doc as Doc);
    return new Map([...take].map(([key, doc]) => [key, markOf(doc as Doc)]));
  }

  /** The user opens a file with all that is here. Gives what has become his own by that. */
  open(): string[] {
    const { known } = this.ledger;
    this.ledger = opened(this.ledger, this.state.keys(), Date.now(), this.formerOf);
    this.save();
    return [...this.state.keys()].filter((key) => !known.get(key)?.at);
  }

  /** Gives what has been saved of the user's edits: the object before and after. */
  save(): Edit[] {
    const { known: before, arrival } = this.ledger;
    const state = this.seen;
    this.note();
    this.disk = { state: new Map(this.state), ledger: this.ledger };
    this.seen = this.disk.state;
    const edits = [...this.ledger.known].filter(
      ([key, { at }]) => at > UNKNOWN_TIME && at !== (before.get(key)?.at ?? 0),
    );
    return edits.map(([key]) => ({
      ...{ key, before: state.get(key), after: this.state.get(key), isEarly: !!arrival },
    }));
  }
  /** What the account that is signed in has here. */
  own(): Map<string, Doc> {
    this.note();
    return new Map([...this.state].filter(([key]) => this.ledger.known.get(key)?.at));
  }
  kill(): void {
    this.state = new Map(this.disk.state);
    this.seen = this.disk.state;
    this.ledger = this.disk.ledger;
    this.user = null;
  }

  async signIn(user: Account, table: DataTable): Promise<void> {
    this.ledger = enter(this.ledger, user, this.note(), (key) => this.state.get(key)!);
    if (this.user) this.remembered.set(this.user.key, this.cache.of(this.user.key));
    this.user = user;
    this.cache = new RowCache();
    this.cache.replace(this.remembered.get(user.key) ?? []);
    // What waits here comes before the service has answered.
    if (this.ledger.arrival) takeIn(this, this.cache, owned(user), false);
    this.seen = new Map(this.state);
    await this.pull(table);
  }
  async pull(table: DataTable): Promise<void> {
    if (!this.user || !this.online) return;
    await this.cache.readOwn(table, this.user.key);
    const before = new Map(this.ledger.arrival ? [] : this.state);
    takeIn(this, this.cache, owned(this.user), true);
    uniteDoubles(this, this.cache, owned(this.user), before);
    // It comes to disk a moment later: the user may be faster.
    this.seen = new Map(this.state);
  }
  async push(table: DataTable, users: readonly Account[], sending = table): Promise<void> {
    if (!this.user || !this.online) return;
    await this.pull(table);
    await sendOut(this, this.cache, owned(this.user), sending).catch(() => undefined);
    const ownerOf = ({ id }: Account) => owned(users.find((user) => user.id === id)!);
    await sendWaiting(this, sending, ownerOf).catch(() => undefined);
    this.save();
  }
}

const KINDS = ['line', 'plan', 'point'];

export async function playDays(table: DataTable, seed: number, steps: number): Promise<void> {
  const roll = dice(seed);
  let clock = Date.now();
  // No two edits are made at the same time, nor within what merging adds.
  const time = vi.spyOn(Date, 'now').mockImplementation(() => (clock += 1000));
  const users: Account[] = [
    { id: 'u_1', key: `han${seed}` },
    { id: 'u_2', key: `li${seed}` },
  ];
  /** Rows that two machines have written under two names of their account are not brought together. */
  const isRenamed = seed % 2 === 0;
  const formerKeys = users.map((): string[] => []);
  const saved = users.map(() => new Map<string, Saved>());
  const machines = [new Machine(), new Machine(), new Machine()];

  const savedOn = (machine: Machine, key: string): Saved | undefined => {
    const own = saved[users.findIndex(({ id }) => id === machine.user?.id)];
    if (own && !own.has(key)) own.set(key, new Saved());
    return own?.get(key);
  };
  /** What has been noted in the entries of each account's new junctions. */
  const filed = users.map(() => new Map<string, string>());
  /** Those that came from a file in the place of the account's own. */
  const opened = new Set<string>();
  const noteFiled = (machine: Machine, { key, before, after, isEarly }: Edit) => {
    const own = filed[users.findIndex(({ id }) => id === machine.user?.id)];
    for (const field of FIELDS)
      if (!after || (field === FIELDS[machines.indexOf(machine)] && after[field] !== before?.[field]))
        own?.set(`${junctionOf(key)} ${field}`, after && !isEarly ? after[field] : '');
  };
  const keep = (machine: Machine) => {
    for (const edit of machine.save())
      if (junctionOf(edit.key)) noteFiled(machine, edit);
      else savedOn(machine, edit.key)?.note(edit);
  };
  const move = async (i: number) => {
    for (const from of formerKeys[i]) {
      const { data } = await table.select('*').in('owner', [from, users[i].key]);
      const { write, remove } = moveRows(data!, from, owned(users[i]));
      if (write.length) await table.upsert(write, { onConflict: 'pk' });
      if (remove.length) await table.delete().in('pk', remove);
    }
  };
  const signIn = async (machine: Machine, i: number) => {
    keep(machine);
    if (machine.online) await move(i);
    await machine.signIn(users[i], table);
  };
  const edit = (machine: Machine, step: number) => {
    const keys = [...machine.state.keys()].filter((key) => !junctionOf(key));
    const key = keys[roll(keys.length)];
    if (keys.length < 5 || !roll(4)) {
      const kind = KINDS[roll(3)];
      machine.state.set(`${kind}|${step}`, newDoc(kind, step));
    } else if (roll(4)) {
      machine.state.set(key, editDoc(machine.state.get(key)!, step, roll));
    } else machine.state.delete(key);
    if (roll(3)) keep(machine);
  };
  const actions: ((machine: Machine) => unknown)[] = [
    (machine) => signIn(machine, roll(2)),
    (machine) => {
      machine.online = !machine.online;
    },
    (machine) => machine.kill(),
    (machine) => {
      keep(machine);
      const other = machines[roll(3)];
      const sendBefore = async () => {
        keep(other);
        await other.push(table, users);
        await other.pull(table);
      };
      const ways = [
        ...[table, failing(table, true), failing(table, false)],
        other === machine ? table : overtaken(table, sendBefore),
      ];
      return machine.push(table, users, ways[roll(4)]);
    },
    (machine) => {
      keep(machine);
      return machine.pull(table);
    },
    () => {
      if (roll(4) || !isRenamed) return undefined;
      // Whoever is signed in goes on under the old name.
      const i = roll(2);
      const { id, key } = users[i];
      formerKeys[i].push(key);
      users[i] = { id, key: `${key}${formerKeys[i].length}` };
      return move(i);
    },
    (machine) => {
      keep(machine);
      for (const key of machine.user && !roll(4) ? machine.open() : []) {
        savedOn(machine, key)?.open();
        if (junctionOf(key)) opened.add(junctionOf(key));
      }
    },
  ];
  /** With dice of its own: all else goes on as it would without that. */
  const chance = dice(-seed);
  const file = () => {
    const i = chance(3);
    const note = chance(6) ? { [FIELDS[i]]: `${clock % 1e9}` } : null;
    if (machines[i].user) machines[i].file(chance(9), note, i);
  };

  for (let step = 0; step < steps; step++) {
    const machine = machines[roll(3)];
    const action = actions[roll(18)];
    if (action) await action(machine);
    else if (machine.user) edit(machine, step);
    if (!chance(12)) file();
  }
  for (const machine of machines) {
    keep(machine);
    machine.online = true;
  }
  // Twice, because a deletion is told only once the other's older version has come out.
  for (const machine of [...machines, ...machines])
    for (const i of users.keys()) {
      await signIn(machine, i);
      await machine.push(table, users);
    }
  for (const i of users.keys()) {
    const fresh = new Machine();
    await fresh.signIn(users[i], table);
    const found = fresh.own();
    const wrong = [...saved[i]].filter(([key, object]) => !object.isKeptBy(found.get(key), isRenamed));
    expect([seed, wrong.map(([key, object]) => [key, object, found.get(key)])]).toEqual([seed, []]);
    const entries = [...found].filter(([key]) => junctionOf(key));
    expect([seed, new Set(entries.map(([key]) => junctionOf(key))).size]).toEqual([seed, entries.length]);
    const notes = new Map(
      entries.flatMap(([key, doc]) => FIELDS.map((name) => [`${junctionOf(key)} ${name}`, doc[name]])),
    );
    const isLost = ([of, note]: [string, string]) =>
      !!note && notes.get(of) !== note && !opened.has(of.split(' ')[0]);
    if (!isRenamed) expect([seed, [...filed[i]].filter(isLost)]).toEqual([seed, []]);
    for (const machine of machines) {
      await signIn(machine, i);
      const textOf = (docs: Map<string, Doc>) =>
        [...docs].map(([key, doc]) => `${key} ${markOf(doc)}`).sort();
      expect([seed, textOf(machine.own())]).toEqual([seed, textOf(found)]);
    }
  }
  time.mockRestore();
}
