/**
 * The records of the accounts, of what the data service is known to hold of them, and of junctions that the archive's
 * wizard has not saved. All go to disk in one write, so that after a crash none is older than the others. Local storage has
 * a copy, which can be read at once and tells the other windows; the browser brings that to disk minutes later.
 */
import { type DBSchema, type IDBPDatabase, openDB } from 'idb';
import { after } from '../core/kit/time.ts';
import { renewLog, soundLog } from '../core/work/database.ts';

interface Schema extends DBSchema {
  /** The records' texts by their keys, and when the latest was written. */
  records: { key: string; value: string | number };
}

const NAME = 'quilvane-accounts';
/** The time of what stands there: later than everything that its writer had seen. */
const AT = 'quilvane_v2_accounts_at';
const RETRY_MS = 5000;
/** By then the work is on disk, too. */
const CLEAR_MS = 2000;

const keys = new Set<string>();
/** What local storage has no room for. */
const unstored = new Map<string, string>();
/** Emptied records that the disk still has. */
const leaving = new Set<string>();
let latest = 0;

const textOf = (key: string): string | null => unstored.get(key) ?? localStorage.getItem(key);

interface DiskRecord {
  read(): string | null;
  write(text: string): void;
  /** Empties it: on disk a little later, for a crash must not cost both the record and the work that was made of it. */
  clear(): void;
}

/** Other windows write it too, so it is read at each use. */
export function diskRecord(key: string): DiskRecord {
  keys.add(key);
  return {
    read: () => textOf(key),
    write(text) {
      leaving.delete(key);
      copy(key, text);
      // What was written before the disk has been read must not pass for later than that.
      if (!isRead) return;
      latest = Math.max(Date.now(), latest + 1, timeOfCopy() + 1);
      tellTime();
      void accountsOnDisk(true);
    },
    clear() {
      leaving.add(key);
      copy(key, '');
      after(CLEAR_MS, () => {
        leaving.delete(key);
        void accountsOnDisk(true);
      });
    },
  };
}

function copy(key: string, text: string): void {
  try {
    localStorage.setItem(key, text);
    unstored.delete(key);
  } catch {
    unstored.set(key, text);
  }
}

const timeOfCopy = (): number => Number(localStorage.getItem(AT)) || 0;
/** An incomplete copy never counts as later than the disk. */
function tellTime(): void {
  if (!unstored.size) copy(AT, `${latest}`);
}

let database: Promise<IDBPDatabase<Schema>> | null = null;
const forget = (): void => {
  database = null;
};
function open(): Promise<IDBPDatabase<Schema>> {
  database ??= openDB<Schema>(NAME, 1, {
    upgrade: (db) => void db.createObjectStore('records'),
    terminated: forget,
  });
  database.catch(forget);
  return database;
}

let isRead = false;

/** Puts the records back as they were when this machine's local storage has fallen behind them, or is gone. */
async function readDisk(): Promise<void> {
  try {
    const { store } = (await open()).transaction('records');
    const [names, values] = await Promise.all([store.getAllKeys(), store.getAll()]);
    const at = Number(values[names.indexOf(AT)]) || 0;
    latest = Math.max(timeOfCopy(), at);
    if (timeOfCopy() >= at) return;
    for (const [i, key] of names.entries()) if (key !== AT) copy(key, `${values[i]}`);
    tellTime();
  } catch (error) {
    console.warn("The accounts' database can't be read:", error);
  } finally {
    isRead = true;
  }
}

let reading: Promise<void> = Promise.resolve();
/** The accounts as this machine knew them last. Before that, nobody may take what there is for all. */
export const accountsAtHand = (): Promise<void> => reading;

let isDue = false;
let writing: Promise<void> | null = null;
let failures = 0;

/** What this window has written, and when: it stands there unless another one came after. */
const written = new Map<string, string>();
let writtenAt = 0;

async function write(): Promise<void> {
  const tx = (await open()).transaction('records', 'readwrite', { durability: 'strict' });
  const ended = tx.done;
  ended.catch(() => undefined);
  const at = Number(await tx.store.get(AT)) || 0;
  if (at !== writtenAt) written.clear();
  const put = (key: string, value: string | number) => void tx.store.put(value, key).catch(() => undefined);
  let isNew = false;
  for (const key of keys) {
    const text = textOf(key);
    if (text === null || leaving.has(key) || written.get(key) === text) continue;
    put(key, text);
    written.set(key, text);
    isNew = true;
  }
  if (isNew) {
    writtenAt = Math.max(latest, timeOfCopy(), at + 1);
    put(AT, writtenAt);
  }
  // Without it, a write that was begun as the page ends would be lost.
  tx.commit();
  await ended;
  latest = Math.max(latest, writtenAt);
  if (timeOfCopy() < writtenAt) tellTime();
}

async function writeAll(): Promise<void> {
  // Whoever writes several records at a time has written all of them by then.
  await Promise.all([reading, soundLog().catch(() => undefined)]);
  while (isDue) {
    isDue = false;
    try {
      if (failures) await renewLog();
      await write();
      failures = 0;
    } catch (error) {
      written.clear();
      if (!failures++) console.warn("The accounts' database can't be written:", error);
      after(RETRY_MS, () => void accountsOnDisk(true));
    }
  }
  // At once: what comes a moment later has to begin another one.
  writing = null;
}

/** Ends once all that has been written is on disk, or can't be brought there. */
export function accountsOnDisk(isNew = false): Promise<void> {
  isDue ||= isNew;
  if (!isDue && !writing) return Promise.resolve();
  writing ??= writeAll();
  return writing;
}

export function install(): void {
  reading = readDisk();
  // The first start with a database, or after another version: what local storage has is all there is.
  void reading.then(() => accountsOnDisk(true));
  addEventListener('storage', ({ key }) => {
    if (!key || !keys.has(key)) return;
    unstored.delete(key);
    void accountsOnDisk(true);
  });
}
