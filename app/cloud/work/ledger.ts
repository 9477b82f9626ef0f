/**
 * What this machine knows of the versions of its work, and whose work that is. It is stored with the work, all or
 * none, so that a restart finds both as they were. Pure: every function gives a new ledger.
 */
import { groupBy } from '../../core/kit/groups.ts';
import {
  type Alignment,
  align,
  type Known,
  NOTHING,
  type RowHead,
  UNKNOWN_TIME,
  withMarks,
} from './align.ts';

/** An account. It keeps its id when it is renamed; its rows go by the key, made of its name. */
export interface Account {
  id: string;
  key: string;
}

/** A version that the service had not got when somebody else followed its account on this machine. */
export interface Waiting {
  of: Account;
  key: string;
  at: number;
  there: number;
  /** Nothing for a deletion. */
  doc: object | null;
}

export interface Ledger {
  /** Whose work is here; nobody's before the first sign-in. */
  owner: Account | null;
  /** Until the service has answered, the work of an account's predecessor stands in for its own. */
  arrival: { claims: boolean } | null;
  known: ReadonlyMap<string, Known>;
  waiting: readonly Waiting[];
}

export const NEW_LEDGER: Ledger = { owner: null, arrival: null, known: new Map(), waiting: [] };

/** The marks of the objects here, and their documents. */
export type Marks = ReadonlyMap<string, string>;
type DocumentOf = (key: string) => object;

const isSame = (a: Account | null, b: Account | null): boolean => !!a && !!b && a.id === b.id;

/**
 * An account may have got another id since, as on a machine that stood alone and now has its unit's service; the one it had
 * is then nobody's. What it has not edited here is no newer than its work there.
 */
export function identify(ledger: Ledger, account: Account, exists: (id: string) => boolean): Ledger {
  const isHis = (of: Account) => of.key === account.key && of.id !== account.id && !exists(of.id);
  const { owner, known, waiting } = ledger;
  const isRenewed = owner !== null && isHis(owner);
  const unedited = (version: Known): Known =>
    version.isFirst ? { ...version, at: UNKNOWN_TIME, there: 0 } : version;
  return {
    ...ledger,
    owner: isRenewed ? account : owner,
    known: isRenewed ? new Map([...known].map(([key, version]) => [key, unedited(version)])) : known,
    waiting: waiting.map((version) => (isHis(version.of) ? { ...version, of: account } : version)),
  };
}

/** Notes what has been edited, added or deleted here since the last time. */
export function noteEdits(ledger: Ledger, here: Marks, now: number): Ledger {
  if (!ledger.owner) return ledger;
  return { ...ledger, known: align({ here, known: ledger.known, rows: new Map(), fresh: false, now }).known };
}

/** The same where nothing but these objects can have changed. */
export function noteSome(ledger: Ledger, here: Marks, now: number): Ledger {
  if (!ledger.owner) return ledger;
  const before = new Map<string, Known>();
  for (const key of here.keys()) if (ledger.known.has(key)) before.set(key, ledger.known.get(key)!);
  const known = new Map(ledger.known);
  const noted = align({ here, known: before, rows: new Map(), fresh: false, now }).known;
  for (const [key, version] of noted) known.set(key, version);
  return { ...ledger, known };
}

/** Objects that are missing were never deleted: they got lost, and their rows may bring them back. */
export const withoutMissing = (ledger: Ledger, here: Marks): Ledger => ({
  ...ledger,
  known: new Map([...ledger.known].filter(([key, { mark }]) => !mark || here.has(key))),
});

/** Notes what has changed while nobody was signed in, as when the work is read from the disk: that is no edit. */
export function wake(ledger: Ledger, here: Marks): Ledger {
  if (!ledger.owner) return ledger;
  const known = new Map(withoutMissing(ledger, here).known);
  for (const [key, mark] of here) {
    const was = ledger.known.get(key) ?? { at: UNKNOWN_TIME, mark, there: 0 };
    known.set(key, was.mark === mark ? was : { ...was, mark });
  }
  return { ...ledger, known };
}

function unsent({ owner, known }: Ledger, docOf: DocumentOf): Waiting[] {
  if (!owner) return [];
  return [...known]
    .filter(([, { at, there }]) => at > there)
    .map(([key, { at, mark, there }]) => ({ of: owner, key, at, there, doc: mark ? docOf(key) : null }));
}

function latest(versions: readonly Waiting[]): Waiting[] {
  const found = new Map<string, Waiting>();
  for (const version of versions) {
    const name = `${version.of.id}|${version.key}`;
    if (version.at >= (found.get(name)?.at ?? 0)) found.set(name, version);
  }
  return [...found.values()];
}

/**
 * An account signs in. What its predecessor had not sent waits until that one is back; what he left on the screen
 * counts as the new account's only once that has edited it.
 */
export function enter(ledger: Ledger, owner: Account, here: Marks, docOf: DocumentOf): Ledger {
  if (isSame(ledger.owner, owner)) return { ...ledger, owner };
  const edited = [...ledger.known.values()].some(({ at, mark }) => at && mark);
  return {
    owner,
    arrival: { claims: !edited && (!ledger.owner || !!ledger.arrival?.claims) },
    known: withMarks(new Map(), here),
    waiting: latest([...ledger.waiting, ...unsent(ledger, docOf)]),
  };
}

/** Whether the account has deleted an object or, before its own work had come, seen it go. Gives when; else 0. */
export function deletedAt({ known }: Ledger, key: string): number {
  const { at, mark } = known.get(key) ?? NOTHING;
  return mark ? 0 : at;
}

/** The versions of other accounts that the service has not got yet, by the id of their account. */
export function othersWaiting({ owner, waiting }: Ledger): Map<string, Waiting[]> {
  const others = waiting.filter(({ of, at, there }) => !isSame(of, owner) && at > there);
  return groupBy(others, ({ of }) => of.id);
}

/** The account's versions that wait here, by their keys. */
export function waitingOf({ owner, waiting }: Ledger): Map<string, Waiting> {
  return new Map(waiting.filter(({ of }) => isSame(of, owner)).map((version) => [version.key, version]));
}

export interface Meeting extends Alignment {
  ledger: Ledger;
}

/**
 * Compares the account's work with its rows in the service. `fresh` says that the service has just given all of them;
 * rows remembered from earlier may bring something, but conclude nothing.
 */
export function meet(
  ledger: Ledger,
  here: Marks,
  rows: ReadonlyMap<string, RowHead>,
  { now, fresh }: { now: number; fresh: boolean },
): Meeting {
  const latest = new Map(rows);
  for (const [key, { at, doc }] of waitingOf(ledger)) {
    const row = rows.get(key);
    if (at > (row?.at ?? 0)) latest.set(key, { at, deleted: !doc, there: row?.at ?? 0 });
  }
  const alignment = align({
    here,
    known: ledger.known,
    rows: latest,
    fresh,
    now,
    arrival: ledger.arrival,
  });
  return {
    ...alignment,
    ledger: {
      ...ledger,
      arrival: fresh ? null : ledger.arrival,
      known: alignment.known,
      waiting: ledger.waiting.filter(({ of }) => !isSame(of, ledger.owner)),
    },
  };
}

/** The documents that `meet` asked for are in their places, with these marks. */
export function taken(ledger: Ledger, marks: Iterable<readonly [key: string, mark: string]>): Ledger {
  return { ...ledger, known: withMarks(ledger.known, marks) };
}

/** The service holds these versions now. */
export function sent(ledger: Ledger, versions: Iterable<readonly [key: string, at: number]>): Ledger {
  const known = new Map(ledger.known);
  for (const [key, at] of versions) {
    const version = known.get(key);
    if (version) known.set(key, { ...version, there: at });
  }
  return { ...ledger, known };
}

/** What two windows know of the same work; `theirs` holds what the other has learnt last. */
export function mergeLedgers(mine: Ledger, theirs: Ledger): Ledger {
  const waiting = latest([...mine.waiting, ...theirs.waiting]);
  // The last account that came to the work has it.
  if (theirs.owner && !isSame(mine.owner, theirs.owner)) return { ...theirs, waiting };
  const known = new Map(mine.known);
  for (const [key, version] of theirs.known) {
    const own = known.get(key);
    if (!own || version.at > own.at) known.set(key, version);
    else if (version.at === own.at && version.there > own.there)
      known.set(key, { ...own, there: version.there });
  }
  const arrival = theirs.owner ? theirs.arrival : mine.arrival;
  return { ...mine, arrival, known, waiting };
}
