/** The exchange of one account's work with the data service. It knows neither the page nor its timers. */

import { serviceTime } from '../../core/kit/service-clock.ts';
import { mergeObjects } from '../merging/index.ts';
import { answered } from '../reply.ts';
import type { DataRow } from '../tables.ts';
import { type Former, NOBODY, NOTHING, type RowHead } from './align.ts';
import {
  type Account,
  given,
  type Ledger,
  latestOf,
  type Marks,
  type Meeting,
  meet,
  mergeEdits,
  noteSome,
  offered,
  othersWaiting,
  sent,
  taken,
  type Waiting,
} from './ledger.ts';
import type { DocumentOf } from './merged-roads.ts';
import type { DataTable, RowCache } from './row-cache.ts';
import {
  contentOf,
  DELETION,
  GIVEN,
  givenIn,
  headOf,
  objectKey,
  type RowOwner,
  rowOf,
  seenIn,
  signed,
} from './rows.ts';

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
  /** The entries among these objects of which nobody knows who has made them. */
  unclaimed(keys: readonly string[]): string[];
  /** What stood here when the disk was last written. */
  formerOf: Former;
  /** Makes a document ready that `replace` may be given. */
  prepare(key: string, doc: object): void;
  /** Gives the marks of the documents put in, which stay as they are, and of what has got other names by that. */
  replace(take: ReadonlyMap<string, object>, remove: readonly string[], arriving: boolean): Marks;
  /** Puts right what no longer fits since these were merged one by one. Gives the marks of what that has changed. */
  settle(merged: readonly string[], ...sides: readonly DocumentOf[]): Marks;
  /** The account's own version has taken the place of an edit that was made before it came. */
  tellLost(keys: readonly string[]): void;
  /**
   * Two entries that machines have filed for one junction of an arterial, as long as there are any. Of those that were here
   * `before`, by their ids, the user may have moved one to the other's place.
   */
  double(before: Ids): Double | undefined;
}

type Ids = ReadonlyMap<string, unknown>;

/** Two objects that are one: which stays, which goes, and what both were made from. */
export interface Double {
  stays: string;
  goes: string;
  made: object;
}

type Owner = Account & RowOwner;

/** Large writes are made and sent in parts, so that the page can answer in between. */
const PART = 200;
const POINT = 'point|';

/** What a row tells to the machine that reads it. */
function readHead(row: DataRow, machine: string, isTold: boolean): RowHead {
  const head: RowHead = headOf(row);
  const seen = seenIn(row.doc);
  head.seen = seen[machine];
  head.madeAfter = seen[DELETION];
  head.isTold = isTold;
  const doc = head.deleted ? givenIn(row.doc) : row.doc && contentOf(row.doc);
  if (doc) head.doc = doc;
  return head;
}

function headsOf(work: Work, cache: RowCache, owner: Owner): Map<string, RowHead> {
  const { known, machine } = work.ledger;
  const objects = cache.of(owner.key).filter(({ kind }) => kind !== 'config');
  const heads = new Map(objects.map((row) => [objectKey(row), readHead(row, machine, cache.isTold(row.pk))]));
  // Of rows that have not been read again, another window may know or have sent later versions.
  for (const [key, { there, mark }] of cache.isWhole ? [] : known)
    if (there > (heads.get(key)?.at ?? 0)) heads.set(key, { at: there, deleted: !mark });
  return heads;
}

/**
 * Earlier versions of the program have not kept what an unsent edit was made from. Until the service is asked again, the
 * rows remembered here tell it.
 */
export function recallBases(ledger: Ledger, cache: RowCache, owner: Owner): Ledger {
  const known = new Map(ledger.known);
  for (const [key, version] of known) {
    const { at, there, mark, base } = version;
    const row = mark && !base && there && at > there ? cache.get(owner.key, key) : undefined;
    if (row && !row.deleted && headOf(row).at === there)
      known.set(key, { ...version, base: { at: there, doc: contentOf(row.doc) } });
  }
  return { ...ledger, known };
}

/** Makes ready what the rows may bring, so that `takeIn` is short. */
export function* prepareRows(work: Work, cache: RowCache, owner: Owner): Generator<void> {
  for (const row of cache.of(owner.key)) {
    const key = objectKey(row);
    if (row.kind === 'config' || row.deleted || headOf(row).at <= (work.ledger.known.get(key)?.at ?? 0))
      continue;
    work.prepare(key, contentOf(row.doc));
    yield;
  }
}

/** Brings in what is newer in the rows. `fresh`: they have just been read. */
export function takeIn(work: Work, cache: RowCache, owner: Owner, fresh: boolean): void {
  const heads = headsOf(work, cache, owner);
  const { formerOf } = work;
  const compare = (here: Marks): Meeting =>
    meet(work.ledger, here, heads, { now: serviceTime(), fresh, formerOf });
  const first = compare(work.note());
  // What was edited a moment ago is spared.
  const meeting = compare(work.noteLatest([...first.take, ...first.merge, ...first.remove]));
  const { take, merge, remove, rows } = meeting;
  const arriving = !!work.ledger.arrival;
  const edited = new Map([...work.documents(merge)].map(([key, { doc }]) => [key, doc]));
  const { ledger, documents, lost } = mergeEdits(meeting.ledger, meeting, edited, arriving);
  for (const key of take) documents.set(key, rows.get(key)?.doc ?? {});
  const marks = documents.size || remove.length ? work.replace(documents, remove, arriving) : new Map();
  const put = [...marks].filter(([key]) => documents.has(key));
  // Hardly later than it was: others' edits from after that still count.
  work.ledger = noteSome(taken(ledger, put), marks, NOBODY, formerOf);
  if (merge.length) {
    const settled = work.settle(
      merge,
      (key) => edited.get(key) ?? formerOf(key)?.doc,
      (key) => rows.get(key)?.doc,
    );
    if (settled.size) work.ledger = noteSome(work.ledger, settled, NOBODY, formerOf);
  }
  if (arriving && lost.length) work.tellLost(lost);
}

/**
 * Who adds one junction on two machines has filed it on both, before either has read the other's entry. They become one, the
 * same on all machines: each does that by itself.
 */
export function uniteDoubles(work: Work, cache: RowCache, owner: Owner, before: Ids): void {
  for (let double = work.double(before); double; double = work.double(before)) {
    const { stays, goes, made } = double;
    const { known } = work.ledger;
    const [mine, theirs] = [stays, goes].map((key) => work.documents([key]).get(key)!.doc);
    const { at } = known.get(goes)!;
    const prefers = known.get(stays)!.at > at ? 'mine' : 'theirs';
    // Others may have united them already, and this machine have edited the one that went.
    const base = known.get(goes)!.given?.doc ?? givenIn(cache.get(owner.key, goes)?.doc) ?? made;
    const { doc } = mergeObjects(stays, { base, mine, theirs, prefers });
    const marks = work.replace(new Map([[stays, doc]]), [goes], false);
    // Hardly later than the later of both: a deletion from before that doesn't take what was typed since.
    work.ledger = given(noteSome(work.ledger, marks, at, work.formerOf), goes, theirs);
  }
}

/**
 * Entries that go out and are nobody's yet are their account's. Those that every workspace begins with are held by others
 * too, and belong to whoever sent them first.
 */
async function claimNew(work: Work, owner: Owner, table: DataTable, keys: readonly string[]): Promise<void> {
  const added = work.unclaimed(keys);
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
      const held = await answered(table.select('*').in('pk', keys));
      const { machine } = work.ledger;
      const written = new Set<Waiting>();
      /** What the service has in the place of versions of which nothing is left. */
      const instead = new Map<Waiting, RowHead>();
      const rows = part.flatMap((version) => {
        const { key } = version;
        const row = held.find(({ pk }) => pk === `${owner.key}|${key}`);
        const before = row && readHead(row, machine, true);
        // Deletions also of what the service never had: another machine may still bring it.
        const latest = latestOf(version, before, owner.key);
        if (before && latest === before) instead.set(version, before);
        if (!latest || latest === before) return [];
        written.add(version);
        const { at, doc, given, deleted } = latest;
        const { name = '' } = (doc ?? {}) as { name?: string };
        const content = doc ?? (given && { [GIVEN]: given.doc });
        return rowOf(owner, key, {
          at,
          name,
          doc: content ? signed(content, row, machine, at) : null,
          deleted,
        });
      });
      if (rows.length) await answered(table.upsert(rows, { onConflict: 'pk' }));
      const done = new Set(part);
      const { ledger } = work;
      // They stay until their account is back, which may be without a network. The next time, what was written is looked
      // after.
      const waiting = ledger.waiting.map((version) => {
        const { base, sent, ...rest } = version;
        const { at, doc } = version;
        if (written.has(version)) return { ...version, there: at, sent: { at, doc: doc ?? {} } };
        const row = instead.get(version);
        if (row) return { ...rest, at: row.at, there: row.at, doc: (!row.deleted && row.doc) || null };
        return done.has(version) ? { ...rest, there: at } : version;
      });
      work.ledger = { ...ledger, waiting };
    }
  }
}

/** The rows of these objects as they are now. `cache` holds those that they replace. */
export function rowsOf(work: Work, owner: Owner, keys: readonly string[], cache: RowCache): DataRow[] {
  const documents = work.documents(keys);
  const { machine } = work.ledger;
  return keys.flatMap((key) => {
    const { at, mark, there, given } = work.ledger.known.get(key) ?? NOTHING;
    const object = documents.get(key);
    // One that has gone since is told next time.
    if (mark && !object) return [];
    const former = cache.get(owner.key, key);
    // What has been read a moment ago, and not taken in yet, has edits that aren't here.
    const isIn = !!former && headOf(former).at <= there;
    const content = object?.doc ?? (given && { [GIVEN]: given.doc });
    const doc = content ? signed(content, isIn ? former : undefined, machine, at) : null;
    return rowOf(owner, key, { at, name: object?.name ?? '', doc, deleted: !object });
  });
}

/** Remembers what these rows hold of the objects here. */
export const offeredWith = (ledger: Ledger, rows: readonly DataRow[]): Ledger =>
  offered(
    ledger,
    rows.map((row) => [objectKey(row), { at: headOf(row).at, doc: contentOf(row.doc ?? {}) }]),
  );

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
  const { send, ledger } = meet(work.ledger, here, heads, {
    now: serviceTime(),
    fresh: true,
    formerOf: work.formerOf,
  });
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
    const rows = rowsOf(work, owner, keys, cache);
    const versions = rows.map((row) => [objectKey(row), headOf(row).at] as const);
    if (send.length <= PART) work.ledger = offeredWith(work.ledger, rows);
    await upsert(rows);
    if (isOwner()) work.ledger = sent(work.ledger, versions);
  }
  await upsert(more);
  return send.length + more.length;
}
