/**
 * The work state's parts on this machine's disk. Every write is on disk when it ends; without `commit` one that was
 * begun on leaving the page would be lost.
 */
import { type DBSchema, deleteDB, type IDBPDatabase, type IDBPTransaction, openDB } from 'idb';
import { SLICE_MS } from '../kit/time.ts';
import { type Changes, HISTORY } from './parts.ts';

interface Row {
  key: string;
  /** UTF-8 takes half the room and time of a text with Chinese in it. */
  bytes: Uint8Array;
  /** When it was written: later than everything that the writer had seen. */
  at: number;
  /** The window that wrote it. */
  by: string;
}
interface Schema extends DBSchema {
  parts: { key: string; value: Row; indexes: { at: number } };
}

type Database = IDBPDatabase<Schema>;
type Transaction = IDBPTransaction<Schema, ['parts'], 'readwrite'>;

/** Parts as they were found, and the time of the latest. */
export interface Found {
  texts: Map<string, string>;
  at: number;
}

const NAME = 'quilvane';

const me = Math.random().toString(36).slice(2);
const encoder = new TextEncoder();
const decoder = new TextDecoder();

let opening: Promise<Database> | null = null;
let database: Database | null = null;

function forget(): void {
  opening = null;
  database = null;
}

async function open(): Promise<Database> {
  opening ??= openDB<Schema>(NAME, 1, {
    upgrade(db) {
      db.createObjectStore('parts', { keyPath: 'key' }).createIndex('at', 'at');
    },
    blocking() {
      database?.close();
      forget();
    },
    terminated: forget,
  });
  try {
    database = await opening;
    return database;
  } catch (error) {
    forget();
    throw error;
  }
}

const found = (rows: readonly Row[], at: number): Found => ({
  texts: new Map(rows.map(({ key, bytes }) => [key, decoder.decode(bytes)])),
  at: rows.reduce((latest, row) => Math.max(latest, row.at), at),
});

/**
 * The rows of these ranges, and when anything was last written. One transaction reads both, or the time could be that of a
 * write whose rows are not there: nobody would ever read them.
 */
async function readRows(ranges: readonly IDBKeyRange[]): Promise<Found> {
  const { store } = (await open()).transaction('parts');
  const [last, ...rows] = await Promise.all([
    store.index('at').openKeyCursor(null, 'prev'),
    ...ranges.map((range) => store.getAll(range)),
  ]);
  return found(rows.flat(), last?.key ?? 0);
}

/** All parts but the histories, which a whole city has more of than of all else. */
export const readParts = (): Promise<Found> =>
  readRows([IDBKeyRange.upperBound(HISTORY, true), IDBKeyRange.lowerBound(`${HISTORY}\uffff`)]);

export async function readHistories(): Promise<Found> {
  const range = IDBKeyRange.bound(HISTORY, `${HISTORY}\uffff`);
  return found(await (await open()).getAll('parts', range), 0);
}

/** What tells which copy of the work state counts: the lists' ids, the package taken in last, and the latest time. */
export const readHead = (): Promise<Found> =>
  readRows(['order', 'taken'].map((key) => IDBKeyRange.only(key)));

const later = (at: number) => IDBKeyRange.lowerBound(at, true);
const byOthers = (rows: readonly Row[]): Row[] => rows.filter((row) => row.by !== me);

/** What other windows have written, and which parts there are by now: they may have taken some out. */
export interface FoundOthers extends Found {
  keys: ReadonlySet<string>;
}

async function othersIn(tx: IDBPTransaction<Schema, ['parts'], 'readonly' | 'readwrite'>, at: number) {
  const others = found(byOthers(await tx.store.index('at').getAll(later(at))), at);
  return { ...others, keys: new Set(others.texts.size ? await tx.store.getAllKeys() : []) };
}

/** What other windows have written after `at`. */
export async function readOthers(at: number): Promise<FoundOthers> {
  return othersIn((await open()).transaction(['parts']), at);
}

const nextTime = (seen: number): number => Math.max(Date.now(), seen + 1);

/** One after the other, so that a long write can give way to the page in between. */
function* requests(tx: Transaction, changes: Changes, at: number): Generator<Promise<unknown>> {
  for (const [key, text] of changes) {
    const request =
      text === null ? tx.store.delete(key) : tx.store.put({ key, bytes: encoder.encode(text), at, by: me });
    // A failure ends the whole transaction, which reports it.
    request.catch(() => undefined);
    yield request;
  }
}

/** Thrown where the database has lost what it held: after a full disk, browsers may begin it anew. */
export class Emptied extends Error {}

/**
 * Has the browser put what it has logged of its writes into a file of its own, and begin a new log, as it does when a
 * database is deleted. A log that a full disk or a crash has cut off within an entry is read once more and written on;
 * at the start after that the browser finds it broken, and drops everything.
 */
export async function renewLog(): Promise<void> {
  const name = `${NAME}-log`;
  (await openDB(name, 1)).close();
  await deleteDB(name);
}

let renewal: Promise<void> | null = null;
/** Nothing may be written before the log that the browser has found at the start is renewed. */
export function soundLog(): Promise<void> {
  renewal ??= renewLog();
  return renewal;
}

/** The write under way. */
let writing: Transaction | null = null;

/**
 * Writes the changes, all or none, and gives their time, which is later than `last`. What other windows have written after
 * `seen` is handed to `takeOver` first, which may alter the changes. From `handOver` on the end of the page doesn't stop it.
 * Fails when `writeOnLeaving` overtakes it.
 */
export async function writeParts(
  changes: Changes,
  seen: number,
  last: number,
  takeOver: (others: FoundOthers) => void,
  handOver: (at: number) => void,
): Promise<number> {
  const tx = (await open()).transaction('parts', 'readwrite', { durability: 'strict' });
  writing = tx;
  const ended = tx.done;
  ended.catch(() => undefined);
  if (seen && (await tx.store.getKey('order')) === undefined) {
    tx.abort();
    throw new Emptied('the database has been emptied');
  }
  const others = await othersIn(tx, seen);
  if (others.texts.size) takeOver(others);
  const at = nextTime(Math.max(others.at, last));
  let end = performance.now() + SLICE_MS;
  for (const request of requests(tx, changes, at)) {
    if (performance.now() < end) continue;
    await request;
    end = performance.now() + SLICE_MS;
  }
  tx.commit();
  handOver(at);
  await ended;
  return at;
}

/** Begins a write that the end of the page does not stop, and gives its time. */
export function writeOnLeaving(changes: Changes, seen: number, onFailure: () => void): number {
  const at = nextTime(seen);
  try {
    // The end of the page ends a write that is still being put together, and with it all that wait behind.
    writing?.abort();
  } catch {
    // It has been handed over, and ends by itself.
  }
  try {
    const tx = database!.transaction('parts', 'readwrite', { durability: 'strict' });
    tx.done.catch(onFailure);
    Array.from(requests(tx, changes, at));
    tx.commit();
  } catch {
    queueMicrotask(onFailure);
  }
  return at;
}
