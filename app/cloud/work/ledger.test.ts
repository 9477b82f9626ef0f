import { describe, expect, test } from 'vitest';
import type { DataRow } from '../tables.ts';
import type { RowHead } from './align.ts';
import {
  type Account,
  enter,
  type Ledger,
  type Marks,
  type Meeting,
  meet,
  NEW_LEDGER,
  noteEdits,
  sent,
  taken,
  waitingOf,
  wake,
} from './ledger.ts';
import { headOf, moveRows, objectKey, rowOf } from './rows.ts';

/** Always the same numbers for the same seed. */
function dice(seed: number): (below: number) => number {
  let value = seed;
  return (below) => {
    value = (Math.imul(value, 1664525) + 1013904223) >>> 0;
    return Math.floor((value / 2 ** 32) * below);
  };
}

interface Doc {
  text: string;
}
interface Stored {
  state: Map<string, Doc>;
  ledger: Ledger;
}

const marksOf = (state: ReadonlyMap<string, Doc>): Marks =>
  new Map([...state].map(([key, { text }]) => [key, text]));

class Service {
  readonly rows = new Map<string, DataRow>();
  of({ key }: Account): Map<string, DataRow> {
    const own = [...this.rows.values()].filter(({ owner }) => owner === key);
    return new Map(own.map((row) => [objectKey(row), row]));
  }
  rename(from: string, to: string): void {
    const { write, remove } = moveRows([...this.rows.values()], from, { key: to, name: to });
    for (const row of write) this.rows.set(row.pk, row);
    for (const pk of remove) this.rows.delete(pk);
  }
}

/** A computer with the program on it, without the page. */
class Machine {
  state = new Map<string, Doc>();
  ledger: Ledger = NEW_LEDGER;
  user: Account | null = null;
  online = true;
  private disk: Stored = { state: new Map(), ledger: NEW_LEDGER };
  private readonly service: Service;
  private readonly time: () => number;

  constructor(service: Service, time: () => number) {
    this.service = service;
    this.time = time;
  }

  /** Gives what has been saved of the user's edits. */
  save(): Map<string, string> {
    const before = this.ledger.known;
    this.ledger = noteEdits(this.ledger, marksOf(this.state), this.time());
    this.disk = { state: new Map(this.state), ledger: this.ledger };
    const edits = [...this.ledger.known].filter(([key, { at }]) => at !== (before.get(key)?.at ?? 0));
    return new Map(edits.map(([key, { mark }]) => [key, mark]));
  }

  kill(): void {
    this.state = new Map(this.disk.state);
    this.ledger = this.disk.ledger;
    this.user = null;
  }

  signIn(user: Account): void {
    this.save();
    this.ledger = enter(this.ledger, user, marksOf(this.state), (key) => this.state.get(key)!);
    this.user = user;
    this.pull();
  }

  private meet(): Meeting {
    const rows = new Map([...this.service.of(this.user!)].map(([key, row]) => [key, headOf(row)]));
    return meet(this.ledger, marksOf(this.state), rows, { now: this.time(), fresh: true });
  }

  pull(): void {
    if (!this.user || !this.online) return;
    const rows = this.service.of(this.user);
    const waiting = waitingOf(this.ledger);
    const { take, remove, ledger } = this.meet();
    for (const key of remove) this.state.delete(key);
    for (const key of take) {
      const waits = waiting.get(key);
      const row = rows.get(key);
      this.state.set(key, (waits && (!row || waits.at > headOf(row).at) ? waits.doc : row?.doc) as Doc);
    }
    this.ledger = taken(
      ledger,
      take.map((key) => [key, this.state.get(key)!.text]),
    );
    this.save();
  }

  /** The network may go before the rows arrive, or before the answer does. */
  push(fails?: 'before' | 'after'): void {
    if (!this.user || !this.online) return;
    this.pull();
    const { send, ledger } = this.meet();
    this.ledger = ledger;
    if (fails === 'before') return;
    for (const key of send) {
      const { at, mark } = ledger.known.get(key)!;
      const doc = mark ? this.state.get(key)! : null;
      const row = rowOf({ key: this.user.key, name: '' }, key, { at, name: '', doc });
      this.service.rows.set(row.pk, row);
    }
    if (fails === 'after') return;
    this.ledger = sent(
      this.ledger,
      send.map((key) => [key, ledger.known.get(key)!.at]),
    );
    this.save();
  }
}

const kinds = ['line', 'plan', 'point'];

describe('two accounts on three machines', () => {
  const seeds = Array.from({ length: 300 }, (_, i) => i + 1);
  test('the newest saved version of every object is found, whatever happened on the way', () => {
    for (const seed of seeds) {
      const roll = dice(seed);
      let clock = 1_000_000;
      const service = new Service();
      const users: Account[] = [
        { id: 'u_1', key: 'han' },
        { id: 'u_2', key: 'li' },
      ];
      const formerKeys = users.map((): string[] => []);
      /** Of each account, what a fresh machine has to find; empty for what has been deleted. */
      const newest = new Map(users.map(({ id }) => [id, new Map<string, string>()]));
      const machines = [0, 1, 2].map(() => new Machine(service, () => ++clock));
      const keep = (machine: Machine) => {
        const saved = machine.save();
        if (machine.user) for (const [key, mark] of saved) newest.get(machine.user.id)!.set(key, mark);
      };
      const signIn = (machine: Machine, i: number) => {
        keep(machine);
        if (machine.online) for (const key of formerKeys[i]) service.rename(key, users[i].key);
        machine.signIn(users[i]);
      };
      const steps: ((machine: Machine) => void)[] = [
        (machine) => signIn(machine, roll(2)),
        (machine) => {
          machine.online = !machine.online;
        },
        (machine) => machine.kill(),
        (machine) => {
          keep(machine);
          machine.push(([undefined, undefined, 'before', 'after'] as const)[roll(4)]);
        },
        (machine) => {
          keep(machine);
          machine.pull();
        },
        () => {
          if (roll(4)) return;
          // Whoever is signed in goes on under the old name.
          const i = roll(2);
          const { id, key } = users[i];
          formerKeys[i].push(key);
          users[i] = { id, key: `${key}${formerKeys[i].length}` };
          service.rename(key, users[i].key);
        },
      ];
      for (let step = 0; step < 500; step++) {
        const machine = machines[roll(3)];
        const action = steps[roll(18)];
        if (action) action(machine);
        else if (machine.user) {
          const keys = [...machine.state.keys()];
          const key = keys[roll(keys.length)];
          if (keys.length < 5 || !roll(4))
            machine.state.set(`${kinds[roll(3)]}|${step}`, { text: `${step}` });
          else if (roll(4)) machine.state.set(key, { text: `${step}` });
          else machine.state.delete(key);
          if (roll(3)) keep(machine);
        }
      }
      for (const machine of machines) {
        keep(machine);
        machine.online = true;
      }
      // Twice, because a deletion is told only once the other's older version has come out.
      for (const machine of [...machines, ...machines])
        for (const i of users.keys()) {
          signIn(machine, i);
          machine.push();
        }
      for (const user of users) {
        const fresh = new Machine(service, () => ++clock);
        fresh.signIn(user);
        const expected = [...newest.get(user.id)!].filter(([, text]) => text).sort();
        expect([seed, [...marksOf(fresh.state)].sort()]).toEqual([seed, expected]);
        const rows = [...service.of(user)].filter(([, row]) => !row.deleted);
        expect(rows.map(([key, { doc }]) => [key, (doc as Doc).text]).sort()).toEqual(expected);
      }
    }
  });
});

describe('what an account finds when it signs in', () => {
  const han: Account = { id: 'u_1', key: 'han' };
  const li: Account = { id: 'u_2', key: 'li' };
  const here = new Map([
    ['line|A', 'a'],
    ['point|P', 'p'],
  ]);
  const docOf = (key: string) => ({ text: here.get(key) });
  const fresh = { now: 50, fresh: true };
  const row = (at: number, deleted = false) => ({ at, deleted });
  const meeting = (ledger: Ledger, rows: [string, RowHead][], objects: Marks = here) => {
    const { take, remove, send } = meet(ledger, objects, new Map(rows), fresh);
    return { take, remove, send };
  };
  const first = enter(NEW_LEDGER, han, here, docOf);

  test.each<[what: string, rows: [string, RowHead][], expected: ReturnType<typeof meeting>]>([
    ["nobody's work is its first data", [], { take: [], remove: [], send: ['line|A', 'point|P'] }],
    [
      'of each kind that it has, its own objects alone',
      [['line|B', row(7)]],
      { take: ['line|B'], remove: ['line|A'], send: [] },
    ],
    [
      'what it has deleted stays away',
      [['point|P', row(7, true)]],
      { take: [], remove: ['point|P'], send: ['line|A'] },
    ],
  ])('%s', (_, rows, expected) => {
    expect(meeting(first, rows)).toEqual(expected);
  });

  test("a predecessor's work is sent only as far as the account has edited it", () => {
    const second = enter(meet(first, here, new Map(), fresh).ledger, li, here, docOf);
    expect(meeting(second, [])).toEqual({ take: [], remove: [], send: [] });
    const edited = new Map([['line|A', 'b']]);
    expect(meeting(noteEdits(second, edited, 60), [], edited)).toEqual({
      take: [],
      remove: [],
      send: ['line|A'],
    });
  });

  test('an edit is later than what it was made from, though the clock is behind', () => {
    const { ledger } = meet(first, here, new Map([['line|A', row(9000)]]), fresh);
    const edited = new Map([...here, ['line|A', 'b']]);
    const rows: [string, RowHead][] = [['line|A', row(9000)]];
    expect(meeting(noteEdits(taken(ledger, here), edited, 60), rows, edited).send).toContain('line|A');
  });

  test('objects that could not be read are fetched again, not deleted', () => {
    const { ledger } = meet(first, here, new Map(), fresh);
    const rows: [string, RowHead][] = [...here.keys()].map((key) => [key, row(50)]);
    const damaged = new Map([['line|A', 'in a newer form']]);
    expect(meeting(wake(ledger, damaged), rows, damaged)).toEqual({
      take: ['point|P'],
      remove: [],
      send: [],
    });
  });
});
