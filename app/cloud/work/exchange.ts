/** The exchange of one account's work with the data service. It knows neither the page nor its timers. */

import { serviceTime } from '../clock.ts';
import { answered } from '../reply.ts';
import type { DataRow } from '../tables.ts';
import { NOTHING, type RowHead } from './align.ts';
import {
  type Account,
  type Ledger,
  type Marks,
  type Meeting,
  meet,
  othersWaiting,
  sent,
  taken,
  waitingOf,
} from './ledger.ts';
import type { DataTable, RowCache } from './row-cache.ts';
import { headOf, objectKey, type RowOwner, renamedDocument, rowOf } from './rows.ts';

/** The work that is here. */
export interface Work {
  /** What is known of it. Whoever changes that says so to nobody: it is stored with the work. */
  ledger: Ledger;
  /** Notes what has been edited up to now. */
  note(): Marks;
  /** Notes whether one of these was edited a moment ago. */
  noteLatest(keys: readonly string[]): Marks;
  /** The objects as they are now. */
  documents(keys: readonly string[]): Map<string, { name: string; doc: object }>;
  /** Says on these archive entries that the account has made them; that is no edit. */
  claim(keys: readonly string[], creator: string): void;
  /** Gives the marks of the documents put in. */
  replace(take: ReadonlyMap<string, object>, remove: readonly string[], arriving: boolean): Marks;
}

type Owner = Account & RowOwner;

/** Large writes are made and sent in parts, so that the page can answer in between. */
const PART = 200;
const POINT = 'point|';

function headsOf(work: Work, cache: RowCache, owner: Owner): Map<string, RowHead> {
  const objects = cache.of(owner.key).filter(({ kind }) => kind !== 'config');
  const heads = new Map(objects.map((row) => [objectKey(row), headOf(row)]));
  // Of rows that have not been read again, another window may know or have sent later versions.
  for (const [key, { there, mark }] of cache.isWhole ? [] : work.ledger.known)
    if (there > (heads.get(key)?.at ?? 0)) heads.set(key, { at: there, deleted: !mark });
  return heads;
}

/** Brings in what is newer in the rows. `fresh`: they have just been read. */
export function takeIn(work: Work, cache: RowCache, owner: Owner, fresh: boolean): void {
  const rows = cache.of(owner.key);
  const heads = headsOf(work, cache, owner);
  const compare = (here: Marks): Meeting => meet(work.ledger, here, heads, { now: serviceTime(), fresh });
  const first = compare(work.note());
  // What was edited a moment ago is spared.
  const { take, remove, ledger } = compare(work.noteLatest([...first.take, ...first.remove]));
  const waiting = waitingOf(work.ledger);
  const stored = new Map(rows.map((row) => [objectKey(row), row]));
  const documents = new Map<string, object>();
  for (const key of take) {
    const waits = waiting.get(key);
    const row = stored.get(key);
    const doc = waits && (!row || waits.at > headOf(row).at) ? waits.doc : row?.doc;
    // It may have waited since before the account was renamed.
    documents.set(key, structuredClone(renamedDocument(doc ?? {}, waits?.of.key ?? owner.key, owner.key)));
  }
  const arriving = !!work.ledger.arrival;
  const marks = take.length || remove.length ? work.replace(documents, remove, arriving) : new Map();
  work.ledger = taken(ledger, marks);
}

/**
 * Entries that go out for the first time are their account's. Those that every workspace begins with are held by others
 * too, and belong to whoever sent them first.
 */
async function claimNew(work: Work, owner: Owner, table: DataTable, keys: readonly string[]): Promise<void> {
  const known = work.ledger.known;
  const added = keys.filter((key) => key.startsWith(POINT) && known.get(key)?.mark && !known.get(key)?.there);
  const ids = added.map((key) => key.slice(POINT.length));
  if (!ids.length) return;
  const held = await answered(table.select('owner,kind,obj_key,deleted').in('obj_key', ids));
  const others = held.filter((row) => row.kind === 'point' && !row.deleted && row.owner !== owner.key);
  const taken = new Set(others.map((row) => POINT + row.obj_key));
  work.claim(
    added.filter((key) => !taken.has(key)),
    owner.key,
  );
}

/**
 * Sends what other accounts had not sent when somebody else came to this machine. `ownerOf` tells under which name
 * their rows go by now; nothing while that isn't known.
 */
export async function sendWaiting(
  work: Work,
  table: DataTable,
  ownerOf: (account: Account) => Owner | null,
): Promise<void> {
  for (const versions of othersWaiting(work.ledger).values()) {
    const owner = ownerOf(versions[0].of);
    if (!owner) continue;
    for (let i = 0; i < versions.length; i += PART) {
      const part = versions.slice(i, i + PART);
      const keys = part.map(({ key }) => `${owner.key}|${key}`);
      const held = await answered(table.select('pk,updated_at').in('pk', keys));
      const times = new Map(held.map((row) => [row.pk, Date.parse(row.updated_at ?? '') || 0]));
      const rows = part.flatMap(({ of, key, at, doc }) => {
        // Deletions also of what the service never had: another machine may still bring it.
        if (at <= (times.get(`${owner.key}|${key}`) ?? 0)) return [];
        const { name = '' } = (doc ?? {}) as { name?: string };
        return rowOf(owner, key, { at, name, doc: doc && renamedDocument(doc, of.key, owner.key) });
      });
      if (rows.length) await answered(table.upsert(rows, { onConflict: 'pk' }));
      const done = new Set(part);
      const { ledger } = work;
      // They stay until their account is back, which may be without a network.
      const waiting = ledger.waiting.map((version) =>
        done.has(version) ? { ...version, there: version.at } : version,
      );
      work.ledger = { ...ledger, waiting };
    }
  }
}

/** The rows of these objects as they are now. */
export function rowsOf(work: Work, owner: Owner, keys: readonly string[]): DataRow[] {
  const documents = work.documents(keys);
  return keys.flatMap((key) => {
    const { at, mark } = work.ledger.known.get(key) ?? NOTHING;
    const object = documents.get(key);
    // One that has gone since is told next time.
    if (mark && !object) return [];
    return rowOf(owner, key, { at, name: object?.name ?? '', doc: object?.doc ?? null });
  });
}

/** Sends what is later here than in the rows just read, and `more`. Gives how many rows went out. */
export async function sendOut(
  work: Work,
  cache: RowCache,
  owner: Owner,
  table: DataTable,
  more: readonly DataRow[] = [],
): Promise<number> {
  const here = work.note();
  const heads = headsOf(work, cache, owner);
  const { send, ledger } = meet(work.ledger, here, heads, { now: serviceTime(), fresh: true });
  work.ledger = ledger;
  const isOwner = () => work.ledger.owner?.id === owner.id;
  const upsert = async (rows: readonly DataRow[]) => {
    if (rows.length) await answered(table.upsert(rows, { onConflict: 'pk' }));
    await cache.add(rows);
  };
  for (let i = 0; i < send.length && isOwner(); i += PART) {
    const keys = send.slice(i, i + PART);
    await claimNew(work, owner, table, keys);
    if (!isOwner()) break;
    const rows = rowsOf(work, owner, keys);
    const versions = rows.map((row) => [objectKey(row), headOf(row).at] as const);
    await upsert(rows);
    if (isOwner()) work.ledger = sent(work.ledger, versions);
  }
  await upsert(more);
  return send.length + more.length;
}
