/**
 * The rows of the data service as this machine last read them, so that each start reads only what has changed since.
 * It is dispensable: without it, everything is read anew.
 */
import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import type { StoredRow } from './row-cache.ts';

interface Schema extends DBSchema {
  rows: { key: string; value: StoredRow; indexes: { owner: string } };
}

/** Reading so many takes a few milliseconds. */
const BATCH = 100;

let opening: Promise<IDBPDatabase<Schema>> | null = null;
function open(): Promise<IDBPDatabase<Schema>> {
  opening ??= openDB<Schema>('quilvane-rows', 1, {
    upgrade(db) {
      db.createObjectStore('rows', { keyPath: 'pk' }).createIndex('owner', 'owner');
    },
    terminated() {
      opening = null;
    },
  });
  return opening;
}

/** The rows of a range of keys; the page can answer in between. */
async function readAll(after: string, end: string): Promise<StoredRow[]> {
  const db = await open();
  const found: StoredRow[] = [];
  for (let last = after; ; last = found.at(-1)!.pk) {
    const rows = await db.getAll('rows', IDBKeyRange.bound(last, end, true), BATCH);
    found.push(...rows);
    if (rows.length < BATCH) return found;
  }
}

export const rowStore = {
  /** An account's rows. */
  async of(owner: string): Promise<StoredRow[]> {
    const rows = await readAll(`${owner}|`, `${owner}|\uffff`);
    return rows.filter((row) => row.owner === owner);
  },

  all: (): Promise<StoredRow[]> => readAll('', '\uffff'),

  async write(rows: readonly StoredRow[], gone: readonly string[] = []): Promise<void> {
    const { store, done } = (await open()).transaction('rows', 'readwrite');
    for (const row of rows) void store.put(row);
    for (const pk of gone) void store.delete(pk);
    await done;
  },
};
export type RowStore = typeof rowStore;
