/**
 * Fills a new, empty or untouched workspace from the shipped seed archive, before anything else of the page runs.
 * A script of its own that writes local storage only: after an installation it reloads the page, and the start takes
 * in what stands there.
 */
import { define, qv } from '../kit/registry.ts';
import { readHead, readParts } from './database.ts';
import { CHOSEN, MARK, packageCounts, readPackage } from './package-copy.ts';
import { joinParts, orderOf } from './parts.ts';
import { mayInstall, SEED_SKIP, type SeedPack, seedHash, WORK } from './seed-rules.ts';

const VERSION = 'qv-seed-ver';
const HASH = 'qv-seed-hash';
const BACKUP = 'qv-seed-backup';
const BACKUP_AT = `${BACKUP}-at`;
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

/**
 * Puts another work state in the place of the present one, with its marks or not at all, and reloads the page,
 * which must not write its own meanwhile. `mark` tells whether the user asked for it.
 */
function replaceWork(work: Record<string, string | null>, mark: string): void {
  // Also the same text as last time is to be taken in anew.
  const entries = { ...work, [MARK]: `${mark}${Date.now()}` };
  const keys = Object.keys(entries);
  const before = Object.fromEntries(keys.map((key) => [key, localStorage.getItem(key)]));
  sessionStorage.setItem(SEED_SKIP, '1');
  try {
    put(entries);
  } catch (error) {
    for (const key of keys) localStorage.removeItem(key);
    put(before);
    sessionStorage.removeItem(SEED_SKIP);
    throw new Error('本机存储空间不足，原有数据未改动', { cause: error });
  }
  location.reload();
}

function installSeed(seed: SeedPack, mark = 'seed'): void {
  addMissing(seed.storage!);
  const text = asText(seed.storage![WORK]);
  replaceWork({ [WORK]: text, [VERSION]: String(seed.version || 2), [HASH]: seedHash(text) }, mark);
}

/** Backups of restores before the last one, numbered from the first. */
const olderBackup = (n: number): string => `${BACKUP}-${n}`;

function olderBackups(): number {
  let n = 0;
  while (read(olderBackup(n + 1))) n++;
  return n;
}

/** Keeps a work state for the undo, beside those that earlier restores replaced. */
function keepBackup(text: string): void {
  const last = read(BACKUP);
  const place = olderBackup(olderBackups() + 1);
  try {
    if (last) localStorage.setItem(place, last);
    localStorage.setItem(BACKUP, text);
    localStorage.setItem(BACKUP_AT, String(Date.now()));
  } catch {
    localStorage.removeItem(place);
    throw new Error('本机存储空间不足，无法备份现有数据，未做任何改动');
  }
}

const operations = {
  /** Puts the shipped archive in the place of the user's data, which are kept for `qvSeedUndo`. */
  async qvSeedRestore(): Promise<void> {
    const reply = await request('reload').catch(() => null);
    const seed = reply?.ok ? ((await reply.json()) as SeedPack | null) : null;
    if (!seed) throw new Error('初始档案包下载失败');
    if (!seed.storage?.[WORK]) throw new Error('初始档案包不可用');
    qv.qvPersistNow();
    const present = localStorage.getItem(WORK) ?? JSON.stringify(qv.qvCloudPayload());
    if (present) keepBackup(present);
    installSeed(seed, CHOSEN);
  },

  qvSeedHasBackup(): boolean {
    return !!read(BACKUP);
  },

  /** Brings back what the last restore replaced; the next time, what the one before it did. The first backup stays. */
  qvSeedUndo(): void {
    const backup = read(BACKUP);
    if (!backup) throw new Error('没有可撤销的备份');
    const older = olderBackups();
    const next = older && { [BACKUP]: read(olderBackup(older)), [olderBackup(older)]: null };
    replaceWork({ [WORK]: backup, [VERSION]: null, [HASH]: null, ...next }, CHOSEN);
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
  if (mayInstall(seed, workspace)) installSeed(seed);
}

define(operations);
// What the former page still had in memory is gone: from here on the work state may be written again.
ignoringFailure(() => sessionStorage.removeItem(SEED_SKIP));
// Without a seed the workspace simply stays as it is.
start(workText()).catch(() => undefined);
