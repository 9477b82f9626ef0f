/**
 * Fills a new, empty or untouched workspace from the shipped seed archive, before anything else of the page runs.
 * A script of its own that writes local storage only: after an installation it reloads the page, and the start takes
 * in what stands there.
 */
import { define, qv } from '../kit/registry.ts';
import { account, asker } from './asker.ts';
import { readHead, readParts } from './database.ts';
import { CHOSEN, MARK, packageCounts, readPackage } from './package-copy.ts';
import { joinParts, orderOf } from './parts.ts';
import { mayInstall, SEED_SKIP, type SeedPack, seedHash, WORK } from './seed-rules.ts';

const VERSION = 'qv-seed-ver';
const HASH = 'qv-seed-hash';
const BACKUP = 'qv-seed-backup';
const PATIENCE_MS = 20_000;

function ignoringFailure<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}

const read = (key: string): string => ignoringFailure(() => localStorage.getItem(key)) ?? '';
const asText = (value: unknown): string => (typeof value === 'string' ? value : JSON.stringify(value));

/** A request that never ends counts as failed. */
async function request(cache: RequestCache): Promise<Response> {
  return fetch(`data/initial_state.json${location.search}`, {
    cache,
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
}

/** Writes the interface preferences of the seed that are missing here. */
function addMissing(storage: Record<string, unknown>): void {
  for (const [key, value] of Object.entries(storage)) {
    if (key === WORK || key === VERSION || key === HASH || read(key)) continue;
    ignoringFailure(() => localStorage.setItem(key, asText(value)));
  }
}

function put(entries: Record<string, string | null>): void {
  for (const [key, value] of Object.entries(entries)) {
    if (value === null) localStorage.removeItem(key);
    else localStorage.setItem(key, value);
  }
}

/** Writes all of these or none. */
function putAll(entries: Record<string, string | null>, failure: string): void {
  const keys = Object.keys(entries);
  const before = Object.fromEntries(keys.map((key) => [key, localStorage.getItem(key)]));
  try {
    put(entries);
  } catch (error) {
    for (const key of keys) localStorage.removeItem(key);
    put(before);
    throw new Error(`本机存储空间不足，${failure}`, { cause: error });
  }
}

/**
 * Puts another work state in the place of the present one, with its marks or not at all, and reloads the page,
 * which must not write its own meanwhile. `mark` tells whether the user asked for it.
 */
function replaceWork(work: Record<string, string | null>, mark: string, failure = '原有数据未改动'): void {
  sessionStorage.setItem(SEED_SKIP, '1');
  try {
    // Also the same text as last time is to be taken in anew.
    putAll({ ...work, [MARK]: `${mark}${Date.now()}` }, failure);
  } catch (error) {
    sessionStorage.removeItem(SEED_SKIP);
    throw error;
  }
  location.reload();
}

function installSeed(seed: SeedPack, mark = 'seed'): void {
  addMissing(seed.storage!);
  const text = asText(seed.storage![WORK]);
  replaceWork({ [WORK]: text, [VERSION]: String(seed.version || 2), [HASH]: seedHash(text) }, mark);
}

/** A work state that a restore, or its undo, has replaced. */
interface Backup {
  text: string;
  at: string;
  /** The account that had it replaced; nothing in those of earlier versions. */
  by: string;
}

/** The next one to be brought back has the plain name, the others are numbered from the far end. */
const backupKey = (i: number, count: number): string => (i ? `${BACKUP}-${count - i}` : BACKUP);

/** All accounts' backups, the next one first. */
function backups(): Backup[] {
  let count = read(BACKUP) ? 1 : 0;
  while (count && read(`${BACKUP}-${count}`)) count++;
  return Array.from({ length: count }, (_, i) => {
    const key = backupKey(i, count);
    return { text: read(key), at: read(`${key}-at`), by: read(`${key}-by`) };
  });
}

/** The entries that hold these backups in the place of the present ones. */
function backupEntries(list: readonly Backup[]): Record<string, string | null> {
  const entries: Record<string, string | null> = {};
  const write = (key: string, backup?: Backup) => {
    entries[key] = backup?.text ?? null;
    entries[`${key}-at`] = backup?.at || null;
    entries[`${key}-by`] = backup?.by || null;
  };
  const count = backups().length;
  for (let i = 0; i < count; i++) write(backupKey(i, count));
  list.forEach((backup, i) => void write(backupKey(i, list.length), backup));
  return entries;
}

/** Before anybody has signed in, the page offers none. */
const isOwn = ({ by }: Backup): boolean => !by || !account() || by === account();

function presentWork(): Backup {
  qv.qvPersistNow();
  const text = localStorage.getItem(WORK) ?? JSON.stringify(qv.qvCloudPayload());
  return { text, at: String(Date.now()), by: account() };
}

const NO_BACKUP = '无法备份现有数据，未做任何改动';

/** Counts the restores: one that was asked for again is done once. */
let restores = 0;

const operations = {
  /** Settles once it is clear that this start takes in no archive; else the page is loaded anew. */
  qvSeedDecided(): Promise<void> {
    return decided;
  },

  /** Puts the shipped archive in the place of the user's data, which are kept for `qvSeedUndo`. */
  async qvSeedRestore(): Promise<void> {
    const turn = ++restores;
    const isStillHere = asker();
    const reply = await request('reload').catch(() => null);
    const seed = reply?.ok ? ((await reply.json()) as SeedPack | null) : null;
    if (turn !== restores) return;
    // The work of whoever has signed in meanwhile is not this user's to replace.
    if (!isStillHere()) throw new Error('登录账号已更换，未改动业务数据');
    if (!seed) throw new Error('初始档案包下载失败');
    if (!seed.storage?.[WORK]) throw new Error('初始档案包不可用');
    putAll(backupEntries([presentWork(), ...backups()]), NO_BACKUP);
    installSeed(seed, CHOSEN);
  },

  /** Whether the signed-in account has replaced anything that can be brought back. */
  qvSeedHasBackup(): boolean {
    return backups().some(isOwn);
  },

  /** When the work state was replaced that the undo brings back, ms; 0 when that isn't known. */
  qvSeedBackupAt(): number {
    return Number(backups().find(isOwn)?.at) || 0;
  },

  /**
   * Brings back what the account's last restore replaced; the next time, what the one before it did. What is replaced by
   * that comes after all others. The last backup stays, as long as there is room for both.
   */
  qvSeedUndo(): void {
    const all = backups();
    const backup = all.find(isOwn);
    if (!backup) throw new Error('没有可撤销的备份');
    const rest = all.filter((other) => other !== backup);
    const present = { ...presentWork(), by: account() || backup.by };
    const replace = (kept: readonly Backup[]) =>
      replaceWork(
        { ...backupEntries([...kept, present]), [WORK]: backup.text, [VERSION]: null, [HASH]: null },
        CHOSEN,
        NO_BACKUP,
      );
    if (rest.some(isOwn)) {
      replace(rest);
      return;
    }
    try {
      replace(all);
    } catch {
      replace(rest);
    }
  },
};
type SeedOperations = typeof operations;
declare module '../kit/registry.ts' {
  interface Registry extends SeedOperations {}
}

/** The work state that counts, as a package; of a full archive in the database only the ids. */
async function workText(): Promise<string> {
  const copy = readPackage();
  const head = await readHead().catch(() => null);
  if (!head || packageCounts(copy, head)) return copy?.text ?? '';
  const order = orderOf(head.texts);
  if (!order) return '';
  if (order.savedPlans.length || order.spotLedger.length) return JSON.stringify({ ...order, lines: [] });
  return JSON.stringify(joinParts((await readParts()).texts));
}

async function start(before: Promise<string>): Promise<void> {
  const reply = await request('no-cache');
  const seed = reply.ok ? ((await reply.json()) as SeedPack | null) : null;
  if (!seed?.version || !seed.storage?.[WORK]) return;
  addMissing(seed.storage);
  const fresh = !(await before);
  const workspace = { fresh, text: await workText(), version: Number(read(VERSION)) || 0, hash: read(HASH) };
  if (!mayInstall(seed, workspace)) return;
  installSeed(seed);
  // The page is on its way out.
  await new Promise(() => {});
}

define(operations);
// What the former page still had in memory is gone: from here on the work state may be written again.
ignoringFailure(() => sessionStorage.removeItem(SEED_SKIP));
// Without a seed the workspace simply stays as it is.
const decided = start(workText()).catch(() => undefined);
