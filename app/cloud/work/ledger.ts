/**
 * What this machine knows of the versions of its work, and whose work that is. It is stored with the work, all or
 * none, so that a restart finds both as they were. Pure: every function gives a new ledger.
 */
import { groupBy } from '../../core/kit/groups.ts';
import { mergeObjects } from '../merging/index.ts';
import {
  type Alignment,
  align,
  type Base,
  type Former,
  type Known,
  NOTHING,
  partedAt,
  type RowHead,
  UNKNOWN_TIME,
  withMarks,
} from './align.ts';
import { renamedDocument } from './rows.ts';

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
  base?: Base;
  sent?: Base;
  given?: Base;
}

export interface Ledger {
  /** Names this machine in the rows that it writes: whoever reads them can tell which of its edits they hold. */
  machine: string;
  /** Whose work is here; nobody's before the first sign-in. */
  owner: Account | null;
  /** Until the service has answered, the work of an account's predecessor stands in for its own. */
  arrival: { claims: boolean } | null;
  known: ReadonlyMap<string, Known>;
  waiting: readonly Waiting[];
}

export const NEW_LEDGER: Ledger = {
  machine: '',
  owner: null,
  arrival: null,
  known: new Map(),
  waiting: [],
};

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
    version.isFirst && version.mark ? { ...version, at: UNKNOWN_TIME, there: 0 } : version;
  return {
    ...ledger,
    owner: isRenewed ? account : owner,
    known: isRenewed ? new Map([...known].map(([key, version]) => [key, unedited(version)])) : known,
    waiting: waiting.map((version) => (isHis(version.of) ? { ...version, of: account } : version)),
  };
}

/** Notes what has been edited, added or deleted here since the last time. */
export function noteEdits(ledger: Ledger, here: Marks, now: number, formerOf?: Former): Ledger {
  if (!ledger.owner) return ledger;
  const { known } = align({ here, known: ledger.known, rows: new Map(), fresh: false, now, formerOf });
  return { ...ledger, known };
}

/** The same where nothing but these objects can have changed. */
export function noteSome(ledger: Ledger, here: Marks, now: number, formerOf?: Former): Ledger {
  if (!ledger.owner) return ledger;
  const before = new Map<string, Known>();
  for (const key of here.keys()) if (ledger.known.has(key)) before.set(key, ledger.known.get(key)!);
  const known = new Map(ledger.known);
  const noted = align({ here, known: before, rows: new Map(), fresh: false, now, formerOf }).known;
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
    const was = ledger.known.get(key) ?? { at: ledger.arrival ? 0 : UNKNOWN_TIME, mark, there: 0 };
    known.set(key, was.mark === mark ? was : { ...was, mark });
  }
  return { ...ledger, known };
}

/** The service has not got it, or another machine may have written over it since. */
const isPending = ({ at, there, sent }: Pick<Known, 'at' | 'there' | 'sent'>): boolean =>
  at > there || !!sent;

function unsent({ owner, known }: Ledger, docOf: DocumentOf): Waiting[] {
  if (!owner) return [];
  return [...known]
    .filter(([, version]) => isPending(version))
    .map(([key, { mark, isFirst: _, came: __, held: ___, base, ...version }]) => ({
      of: owner,
      key,
      doc: mark ? docOf(key) : null,
      ...version,
      // Whosever that was: from now on the edit is the account's own.
      ...(base && { base: { ...base, at: base.at || UNKNOWN_TIME } }),
    }));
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
 * The account leaves before its own version has come in, having edited what stood here in its place: that edit goes with
 * its own version, as it would have a moment later.
 */
function withOwn(edited: Waiting, waiting: readonly Waiting[]): Waiting {
  const own = waiting.find(({ of, key }) => isSame(of, edited.of) && key === edited.key);
  if (!own?.doc || !edited.doc || !edited.base) return edited;
  // An edit of the account's own version holds that already. Where it is the very one that waits, another's record may stand
  // here by now.
  if (edited.base.at !== UNKNOWN_TIME) return own.at === edited.at ? { ...edited, doc: own.doc } : edited;
  const sides = { base: edited.base.doc, mine: edited.doc, theirs: own.doc, prefers: 'theirs' } as const;
  const { doc, kept } = mergeObjects(edited.key, sides);
  return kept ? { ...own, at: Math.max(own.at, edited.at) + 1, doc } : own;
}

/** The account leaves the work to another: what it has edited and not sent waits until it is back. */
export function leave(ledger: Ledger, docOf: DocumentOf): Ledger {
  const edits = unsent(ledger, docOf).map((edited) => withOwn(edited, ledger.waiting));
  return { ...ledger, waiting: latest([...ledger.waiting, ...edits]) };
}

/**
 * An account signs in. What its predecessor had not sent waits until that one is back; what he left on the screen
 * counts as the new account's only once that has edited it.
 */
export function enter(ledger: Ledger, owner: Account, here: Marks, docOf: DocumentOf): Ledger {
  const machine = ledger.machine || Math.random().toString(36).slice(2, 8);
  if (isSame(ledger.owner, owner)) return { ...ledger, machine, owner };
  const edited = [...ledger.known.values()].some(({ at, mark }) => at && mark);
  return {
    machine,
    owner,
    arrival: { claims: !edited && (!ledger.owner || !!ledger.arrival?.claims) },
    known: withMarks(new Map(), here),
    waiting: leave(ledger, docOf).waiting,
  };
}

/**
 * The account has opened these objects from a file. What a predecessor had left here of them is its own by that, without an
 * edit: a version of its own, which may still be on its way, counts. What was its own before keeps its time, so that an old
 * file doesn't beat what another machine has just saved.
 */
export function opened(ledger: Ledger, keys: Iterable<string>, now: number, formerOf: Former): Ledger {
  const known = new Map(ledger.known);
  for (const key of keys) {
    const version = known.get(key);
    if (!version?.mark || version.at) continue;
    const doc = formerOf(key)?.doc;
    known.set(key, { ...version, at: now, ...(doc && { base: { at: 0, doc } }) });
  }
  return { ...ledger, known };
}

/** What accounts have sent to another service waits again: this one has nothing of it. */
export const waitAgain = (ledger: Ledger, versions: readonly Waiting[]): Ledger => ({
  ...ledger,
  waiting: latest([...ledger.waiting, ...versions]),
});

/** Whether the account has deleted an object or, before its own work had come, seen it go. Gives when; else 0. */
export function deletedAt({ known }: Ledger, key: string): number {
  const { at, mark } = known.get(key) ?? NOTHING;
  return mark ? 0 : at;
}

/** The versions of other accounts that the service has not got yet, by the id of their account. */
export function othersWaiting({ owner, waiting }: Ledger): Map<string, Waiting[]> {
  const others = waiting.filter((version) => !isSame(version.of, owner) && isPending(version));
  return groupBy(others, ({ of }) => of.id);
}

/** The account's versions that wait here, by their keys. */
function waitingOf({ owner, waiting }: Ledger): Map<string, Waiting> {
  return new Map(waiting.filter(({ of }) => isSame(of, owner)).map((version) => [version.key, version]));
}

export interface Meeting extends Alignment {
  ledger: Ledger;
  /** The latest version of each object that is not the one here. */
  rows: ReadonlyMap<string, RowHead>;
}

/**
 * What waits here of an object, for an account whose rows go by `key`: brought together with what has come to the service
 * since, if that knows nothing of it. `fresh`: the row, or that there is none, has just been read.
 */
export function latestOf(
  version: Waiting,
  row: RowHead | undefined,
  key: string,
  fresh = true,
): RowHead | undefined {
  const { at, there, base: known, sent, given } = version;
  const doc = version.doc && renamedDocument(version.doc, version.of.key, key);
  const former = row?.doc ? { at: row.at, doc: row.doc } : undefined;
  // A remembered row tells nothing that wasn't known when this version was left here.
  if (!fresh && there >= (row?.at ?? 0)) {
    const last = known ?? (at > there ? former : undefined);
    return {
      at,
      deleted: !doc,
      there,
      ...(doc && { doc }),
      ...(last && { base: last }),
      ...(sent && { sent }),
      ...(given && { given }),
    };
  }
  const base = doc ? partedAt(version, row) : undefined;
  if (doc && row && base && former) {
    const prefers = at > row.at ? 'mine' : 'theirs';
    const merged = mergeObjects(version.key, { base: base.doc, mine: doc, theirs: former.doc, prefers });
    if (!merged.kept) return row;
    return { at: Math.max(at, row.at) + 1, deleted: false, there: row.at, doc: merged.doc, base: former };
  }
  if (at <= (row?.at ?? 0)) return row;
  const last = former ?? version.base;
  return {
    at,
    deleted: !doc,
    there: row?.at ?? 0,
    ...(doc && { doc }),
    ...(last && { base: last }),
    ...(given && { given }),
  };
}

/**
 * Compares the account's work with its rows in the service. `fresh` says that the service has just given all of them;
 * rows remembered from earlier may bring something, but conclude nothing.
 */
export function meet(
  ledger: Ledger,
  here: Marks,
  rows: ReadonlyMap<string, RowHead>,
  { now, fresh, formerOf }: { now: number; fresh: boolean; formerOf?: Former },
): Meeting {
  const latest = new Map(rows);
  for (const [key, version] of waitingOf(ledger)) {
    const row = latestOf(version, rows.get(key), ledger.owner!.key, fresh);
    if (row) latest.set(key, row);
  }
  const { arrival, known } = ledger;
  const alignment = align({ here, known, rows: latest, fresh, now, arrival, formerOf });
  return {
    ...alignment,
    rows: latest,
    ledger: {
      ...ledger,
      arrival: fresh ? null : ledger.arrival,
      known: alignment.known,
      waiting: ledger.waiting.filter(({ of }) => !isSame(of, ledger.owner)),
    },
  };
}

/**
 * Brings together what has been edited here and elsewhere. The result is hardly later than the later of both, so that
 * others' edits from after that still count. While the account's work was still on its way, what stood here in its place
 * was nobody's: there the account's own version counts. Gives the documents that differ from those here, and which of them
 * have lost an edit.
 */
export function mergeEdits(
  ledger: Ledger,
  { merge, rows }: Pick<Meeting, 'merge' | 'rows'>,
  documents: ReadonlyMap<string, object>,
  arriving: boolean,
): { ledger: Ledger; documents: Map<string, object>; lost: string[] } {
  const known = new Map(ledger.known);
  const merged = new Map<string, object>();
  const lost: string[] = [];
  for (const key of merge) {
    const version = known.get(key);
    const [row, mine] = [rows.get(key), documents.get(key)];
    const last = version && partedAt(version, row);
    if (!last || !row?.doc || !mine) continue;
    const isLent = arriving && !last.at;
    const prefers = !isLent && version.at > row.at ? 'mine' : 'theirs';
    const sides = { base: last.doc, mine, theirs: row.doc, prefers } as const;
    const { doc, kept, gaveWay } = mergeObjects(key, sides);
    merged.set(key, doc);
    if (isLent && gaveWay) lost.push(key);
    const there = row.there ?? row.at;
    const at = kept || row.deleted ? Math.max(version.at, row.at) + 1 : row.at;
    const base = at > there ? (row.base ?? { at: there, doc: row.doc }) : undefined;
    known.set(key, { at, mark: '', there, ...(base ? { base } : { came: doc }) });
  }
  return { ledger: { ...ledger, known }, documents: merged, lost };
}

/**
 * An object has become one with another. It goes hardly later than it was, and its row tells what it held: edits of it that
 * have not been read yet are merged with that, and don't go with it.
 */
export function given(ledger: Ledger, key: string, doc: object): Ledger {
  const { at, there } = ledger.known.get(key) ?? NOTHING;
  const version = { at: Math.max(at, there) + 1, mark: '', there, given: { at, doc } };
  return { ...ledger, known: new Map(ledger.known).set(key, version) };
}

/** The documents that `meet` asked for are in their places, with these marks. */
export function taken(ledger: Ledger, marks: Iterable<readonly [key: string, mark: string]>): Ledger {
  return { ...ledger, known: withMarks(ledger.known, marks) };
}

/** These go to the service now, which may get them though it can't answer. */
export function offered(ledger: Ledger, versions: Iterable<readonly [key: string, sent: Base]>): Ledger {
  const known = new Map(ledger.known);
  for (const [key, version] of versions) {
    const was = known.get(key);
    if (was) known.set(key, { ...was, sent: version });
  }
  return { ...ledger, known };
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
  // They may have begun at the same time.
  const [machine = ''] = [mine.machine, theirs.machine].filter(Boolean).sort();
  // The last account that came to the work has it.
  if (theirs.owner && !isSame(mine.owner, theirs.owner)) {
    // What was left here by yet another one may stand in parts that didn't change with that.
    const lent = [...mine.known].filter(([, { at }]) => !at);
    return { ...theirs, machine, waiting, known: new Map([...lent, ...theirs.known]) };
  }
  const known = new Map(mine.known);
  for (const [key, version] of theirs.known) {
    const own = known.get(key);
    // What stays as it was is not among the parts that the other has written.
    const isLeft = version.there === own?.there || version.at > version.there;
    const { base, sent }: Partial<Known> = (isLeft && own) || {};
    if (!own || version.at > own.at)
      known.set(key, { ...(base && { base }), ...(sent && { sent }), ...version });
    else if (version.at === own.at && version.there > own.there)
      known.set(key, { ...own, there: version.there });
  }
  const arrival = theirs.owner ? theirs.arrival : mine.arrival;
  return { ...mine, machine, arrival, known, waiting };
}
