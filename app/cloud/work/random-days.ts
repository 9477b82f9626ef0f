/** Plays random days of two accounts on three machines without a page, for tests, and checks what a fresh machine finds. */
import { expect, vi } from 'vitest';
import type { DataRow } from '../tables.ts';
import { UNKNOWN_TIME } from './align.ts';
import { sendOut, sendWaiting, takeIn, type Work } from './exchange.ts';
import { type Account, enter, type Ledger, type Marks, NEW_LEDGER, noteEdits } from './ledger.ts';
import { type DataTable, RowCache } from './row-cache.ts';
import { moveRows } from './rows.ts';

/** Always the same numbers for the same seed. */
export function dice(seed: number): (below: number) => number {
  let value = seed;
  return (below) => {
    // Math.imul and the shift keep 32 unsigned bits, so the division below gives a fraction under
    // 1: from seed 0 the first value is 1013904223, about 0.236 of 2 ** 32, and roll(18) gives 4.
    value = (Math.imul(value, 1664525) + 1013904223) >>> 0;
    return Math.floor((value / 2 ** 32) * below);
  };
}

/**
 * Cloned, so that no machine shares an object with the table's rows.
 */
const answer = (data: DataRow[] | null) => Promise.resolve({ data: structuredClone(data), error: null });

/** A service in memory, as far as the exchange asks it. */
export function memoryTable(): DataTable {
  const rows = new Map<string, DataRow>();
  const found = (column: keyof DataRow, values: readonly string[]) =>
    [...rows.values()].filter((row) => values.includes(String(row[column])));
  return {
    select: () => ({ in: (column: keyof DataRow, values: string[]) => answer(found(column, values)) }),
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
      // With `arrives` the rows are stored although the sender hears of a failure; without it they
      // are not.
      return CUT;
    },
  }) as unknown as DataTable;

const owned = (user: Account) => ({ ...user, name: user.key });

/**
 * The text serves as the mark too, so two documents with the same text count as the same state.
 */
interface Doc {
  text: string;
}

/** A computer with the program on it. */
class Machine implements Work {
  state = new Map<string, Doc>();
  ledger: Ledger = NEW_LEDGER;
  user: Account | null = null;
  online = true;
  private cache = new RowCache();
  private disk = { state: this.state, ledger: this.ledger };

  note(): Marks {
    const here = new Map([...this.state].map(([key, { text }]) => [key, text]));
    this.ledger = noteEdits(this.ledger, here, Date.now());
    return here;
  }
  noteLatest(): Marks {
    return this.note();
  }
  documents(keys: readonly string[]): ReturnType<Work['documents']> {
    const held = keys.filter((key) => this.state.has(key));
    return new Map(held.map((key) => [key, { name: key, doc: this.state.get(key)! }]));
  }
  claim(): void {}
  replace(take: ReadonlyMap<string, object>, remove: readonly string[]): Marks {
    for (const key of remove) this.state.delete(key);
    for (const [key, doc] of take) this.state.set(key, doc as Doc);
    return new Map([...take].map(([key, doc]) => [key, (doc as Doc).text]));
  }

  /** Gives what has been saved of the user's edits; what is gone has no text. */
  save(): [key: string, text: string][] {
    // Held before note() puts a new ledger in its place, to find what has got another time since.
    const before = this.ledger.known;
    this.note();
    this.disk = { state: new Map(this.state), ledger: this.ledger };
    const edits = [...this.ledger.known].filter(
      ([key, { at }]) => at > UNKNOWN_TIME && at !== (before.get(key)?.at ?? 0),
    );
    return edits.map(([key, { mark }]) => [key, mark]);
  }
  kill(): void {
    // A copy, so that later edits do not reach the disk before they are saved.
    this.state = new Map(this.disk.state);
    this.ledger = this.disk.ledger;
    this.user = null;
  }

  async signIn(user: Account, table: DataTable): Promise<void> {
    this.ledger = enter(this.ledger, user, this.note(), (key) => this.state.get(key)!);
    this.user = user;
    // Rows read for the former account must not count as this one's.
    this.cache = new RowCache();
    await this.pull(table);
  }
  async pull(table: DataTable): Promise<void> {
    if (!this.user || !this.online) return;
    await this.cache.readOwn(table, this.user.key);
    takeIn(this, this.cache, owned(this.user), true);
    this.save();
  }
  async push(table: DataTable, users: readonly Account[], sending = table): Promise<void> {
    if (!this.user || !this.online) return;
    // Reading goes through the whole table even where `sending` fails, so only the writes are cut.
    await this.pull(table);
    await sendOut(this, this.cache, owned(this.user), sending).catch(() => undefined);
    const ownerOf = ({ id }: Account) => owned(users.find((user) => user.id === id)!);
    await sendWaiting(this, sending, ownerOf).catch(() => undefined);
    this.save();
  }
}

const KINDS = ['line', 'plan', 'point'];

/**
 * Mixes edits, sign-ins, failures and renamings, while `newest` notes what each account has saved;
 * then the machines synchronise, and a fresh one per account must find just that. One dice serves
 * all choices, so a roll more or less changes what follows.
 */
export async function playDays(table: DataTable, seed: number, steps: number): Promise<void> {
  const roll = dice(seed);
  let clock = Date.now();
  // No two edits are made at the same time.
  const time = vi.spyOn(Date, 'now').mockImplementation(() => ++clock);
  const users: Account[] = [
    { id: 'u_1', key: `han${seed}` },
    { id: 'u_2', key: `li${seed}` },
  ];
  const formerKeys = users.map((): string[] => []);
  /** Of each account, what a fresh machine has to find; empty for what has been deleted. */
  const newest = users.map(() => new Map<string, string>());
  const machines = [new Machine(), new Machine(), new Machine()];

  const keep = (machine: Machine) => {
    const saved = machine.save();
    // Found by id, as the machine may still hold the account under its old key; with nobody signed
    // in the index is -1 and nothing is kept.
    const own = newest[users.findIndex(({ id }) => id === machine.user?.id)];
    for (const [key, text] of own ? saved : []) own.set(key, text);
  };
  const move = async (i: number) => {
    // Gone through again at each sign-in online, since a machine still under an old key may have
    // written rows there.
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
    const keys = [...machine.state.keys()];
    const key = keys[roll(keys.length)];
    // Fewer than five objects always bring a new one; otherwise about 4 of 16 edits add, 9 change
    // and 3 delete. The step makes key and text unique, and even "0" is not empty, so it does not
    // pass for deleted.
    if (keys.length < 5 || !roll(4)) machine.state.set(`${KINDS[roll(3)]}|${step}`, { text: `${step}` });
    else if (roll(4)) machine.state.set(key, { text: `${step}` });
    else machine.state.delete(key);
    // About one edit in three stays unsaved for now, and kill() may lose it; `newest` does not
    // expect it then.
    if (roll(3)) keep(machine);
  };
  const actions: ((machine: Machine) => unknown)[] = [
    (machine) => signIn(machine, roll(2)),
    (machine) => {
      machine.online = !machine.online;
    },
    (machine) => machine.kill(),
    (machine) => {
      // Before push, whose pull saves as well but drops the list of edits; `newest` would miss
      // them.
      keep(machine);
      // 0 and 1 send normally, 2 loses the answer, 3 loses the request.
      const fails = roll(4);
      return machine.push(table, users, fails < 2 ? table : failing(table, fails === 2));
    },
    (machine) => {
      keep(machine);
      return machine.pull(table);
    },
    () => {
      if (roll(4)) return undefined;
      // Whoever is signed in goes on under the old name.
      const i = roll(2);
      const { id, key } = users[i];
      formerKeys[i].push(key);
      // A new object, so machines signed in keep the old one. `han7` becomes `han71` and then
      // `han712`, as the count is added to the present key.
      users[i] = { id, key: `${key}${formerKeys[i].length}` };
      return move(i);
    },
  ];

  for (let step = 0; step < steps; step++) {
    const machine = machines[roll(3)];
    // Six of the 18 numbers choose an action; 6 to 17 find none and lead to an edit if somebody is
    // signed in.
    const action = actions[roll(18)];
    if (action) await action(machine);
    else if (machine.user) edit(machine, step);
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
    // Deleted objects have an empty text and are left out, so the fresh machine must not have
    // them; sorting makes the order of arrival irrelevant.
    const expected = [...newest[i]].filter(([, text]) => text).sort();
    expect([seed, [...fresh.note()].sort()]).toEqual([seed, expected]);
  }
  time.mockRestore();
}
