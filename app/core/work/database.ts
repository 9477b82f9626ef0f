/**
 * The work state's parts on this machine's disk. Every write is on disk when it ends; without `commit` one that was
 * begun on leaving the page would be lost.
 */
import { type DBSchema, type IDBPDatabase, type IDBPTransaction, openDB } from 'idb';
import type { Changes } from './parts.ts';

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

type Transaction = IDBPTransaction<Schema, ['parts'], 'readwrite'>;

/** Parts as they were found, and the time of the latest. */
export interface Found {
  texts: Map<string, string>;
  at: number;
}

const NAME = 'quilvane';
/** A long write gives way to the page after so many parts. */
const PIECE = 8;

const me = Math.random().toString(36).slice(2);
const encoder = new TextEncoder();
const decoder = new TextDecoder();

let opening: Promise<IDBPDatabase<Schema>> | null = null;
let database: IDBPDatabase<Schema> | null = null;

function forget(): void {
  opening = null;
  database = null;
}

async function open(): Promise<IDBPDatabase<Schema>> {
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

export async function readParts(): Promise<Found> {
  return found(await (await open()).getAll('parts'), 0);
}

/** What tells which copy of the work state counts: the lists' ids, the package taken in last, and the latest time. */
export async function readHead(): Promise<Found> {
  const store = (await open()).transaction('parts').store;
  const [order, taken, last] = await Promise.all([
    store.get('order'),
    store.get('taken'),
    store.index('at').openKeyCursor(null, 'prev'),
  ]);
  return found(
    [order, taken].flatMap((row) => row ?? []),
    last?.key ?? 0,
  );
}

const later = (at: number) => IDBKeyRange.lowerBound(at, true);
const byOthers = (rows: readonly Row[]): Row[] => rows.filter((row) => row.by !== me);

/** What other windows have written after `at`. */
export async function readOthers(at: number): Promise<Found> {
  return found(byOthers(await (await open()).getAllFromIndex('parts', 'at', later(at))), at);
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

/**
 * Writes the changes, all or none, and gives their time. What other windows have written after `seen` is handed to
 * `takeOver` first, which may alter the changes.
 */
export async function writeParts(
  changes: Changes,
  seen: number,
  takeOver: (others: Found) => void,
): Promise<number> {
  const tx = (await open()).transaction('parts', 'readwrite', { durability: 'strict' });
  const ended = tx.done;
  ended.catch(() => undefined);
  const others = found(byOthers(await tx.store.index('at').getAll(later(seen))), seen);
  if (others.texts.size) takeOver(others);
  const at = nextTime(others.at);
  let count = 0;
  for (const request of requests(tx, changes, at)) if (++count % PIECE === 0) await request;
  tx.commit();
  await ended;
  return at;
}

/** Begins a write that the end of the page does not stop; gives its time, or 0 when it can't. */
export function writeOnLeaving(changes: Changes, seen: number): number {
  try {
    const tx = database!.transaction('parts', 'readwrite', { durability: 'strict' });
    tx.done.catch(() => undefined);
    const at = nextTime(seen);
    Array.from(requests(tx, changes, at));
    tx.commit();
    return at;
  } catch {
    return 0;
  }
}
