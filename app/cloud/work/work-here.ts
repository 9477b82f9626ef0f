/**
 * The work of this page as the synchronisation sees it. The keeper tells which records have changed; what is known of
 * their versions is stored with them.
 */
import { entryById } from '../../archive/entries/entry-lookup.ts';
import { recordsNaming } from '../../archive/entries/junction-name.ts';
import { isFiledId, joinEntry } from '../../archive/entries/own-entries.ts';
import { standingOf } from '../../archive/sync/catch-up.ts';
import { entryOfLineJunction } from '../../archive/sync/line-timing.ts';
import { isOneCrossing, isSamePlace, NAMED_ALIKE } from '../../archive/sync/same-junction.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { byId } from '../../core/kit/markup.ts';
import { attempt, qv } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { after } from '../../core/kit/time.ts';
import { arrived, changed, drawNow } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { junctionsIn } from '../../core/model/identity.ts';
import { inheritAsides } from '../../core/model/limits.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { isRecord } from '../../core/model/sound-records.ts';
import { type Companion, keepOnLeaving, keepSoon, storedRecord } from '../../core/work/keeper.ts';
import { isFirstLine } from '../../core/work/lines.ts';
import { type Part, readLists, type Texts } from '../../core/work/parts.ts';
import { keepAsSaved, savedLines } from '../../core/work/saved-lines.ts';
import { makeCurrent, state } from '../../core/work/state.ts';
import { readWork } from '../../core/work/work-state.ts';
import { mergeObjects } from '../merging/index.ts';
import { type Former, NOBODY, UNKNOWN_TIME } from './align.ts';
import type { Work } from './exchange.ts';
import {
  type Account,
  enter,
  identify,
  type Ledger,
  leave,
  type Marks,
  mergeLedgers,
  NEW_LEDGER,
  noteEdits,
  noteSome,
  opened as openedIn,
  taken,
  wake,
  withoutMissing,
} from './ledger.ts';
import { ledgerParts, readLedger, readLeft, readOwner } from './ledger-parts.ts';
import { unfitAfter } from './merged-roads.ts';
import { keyPlans, LIST_OF, markOf, objectsOf, splitKey } from './objects.ts';
import { afterDeletion } from './rename.ts';
import { keepHistory, renamedDocument } from './rows.ts';

type Loose = Record<string, unknown>;

let ledger: Ledger = NEW_LEDGER;
/** Only a signed-in account edits; what else changes in the records is the program's own doing. */
let isSignedIn = false;
let marks = new WeakMap<object, string>();
let parts: { of: Ledger; list: Part[] } | null = null;

/** Every empty workspace begins with the same line, which is nobody's work. */
const isUntouched = (): boolean => state.lines.length === 1 && isFirstLine(state.lines[0]);

function keyNewPlans(): void {
  if (keyPlans(state.savedPlans)) changed('plans');
}

function objects(): Map<string, object> {
  const lines = isUntouched() ? [] : state.lines;
  keyNewPlans();
  const all = objectsOf({ lines, savedPlans: state.savedPlans, spotLedger: state.spotLedger });
  for (const [key, object] of all) keys.set(object, key);
  return all;
}

/** The keys of the objects as they were last looked through. */
const keys = new WeakMap<object, string>();
/** How many there were when edits were last noted; less than none when others have come or gone since. */
let count = -1;
const countOwn = (): number =>
  state.lines.length + state.savedPlans.length + state.spotLedger.filter((e) => !e.__sharedRef).length;

/** The keeper names every record that no longer is what was stored, so that the others keep their marks. */
function marksOf(all: ReadonlyMap<string, object>): Marks {
  const found = new Map<string, string>();
  for (const [key, object] of all) {
    let mark = marks.get(object);
    if (!mark) {
      mark = ledger.known.get(key)?.mark || markOf(object);
      marks.set(object, mark);
    }
    found.set(key, mark);
  }
  return found;
}

function formerOf(key: string): ReturnType<Former> {
  const [kind, name] = splitKey(key);
  // Plans are stored by their ids.
  const id = kind === 'plan' ? state.savedPlans.find(({ __k }) => __k === name)?.id : name;
  const doc = storedRecord(LIST_OF[kind], String(id));
  return doc && { doc, mark: markOf(doc) };
}
formerOf.made = (key: string): object | undefined => {
  const [kind, name] = splitKey(key);
  if (kind !== 'point' || !isFiledId(name)) return undefined;
  const entry = state.spotLedger.find(({ id }) => id === name);
  // The user may have saved it at once.
  return !entry || entry.autoFromLine ? structuredClone(entry) : asFiled(entry);
};

/** An entry as an arterial files it; nothing when none passes its junction. */
function asFiled(entry: ArchiveEntry): ArchiveEntry | undefined {
  const [place] = standingOf(entry);
  const at = { id: entry.id, city: entry.city ?? '' };
  return place && entryOfLineJunction(place.it, place.line, null, at, state.spotLedger);
}

const arterialOf = ({ linePhases, autoFromLine }: ArchiveEntry): string | undefined =>
  autoFromLine || linePhases?.line;

/**
 * Whether two entries were filed for one junction, which was added on two machines. Junctions that nobody has placed may have
 * got one name and one spot on two arterials by chance.
 */
function isFiledTwice(one: ArchiveEntry, other: ArchiveEntry): boolean {
  const isFiled = [one, other].every(({ id, __sharedRef }) => !__sharedRef && isFiledId(id));
  if (!isFiled || !isOneCrossing(one, other) || !isSamePlace(one, other, NAMED_ALIKE)) return false;
  const places = standingOf(one).filter(({ it }) => isOneCrossing(it, one));
  const isPlaced = places.every(({ it }) => !it.unplaced);
  return isPlaced ? places.length > 0 : places.length === 1 && arterialOf(one) === arterialOf(other);
}

function note(): Marks {
  const here = marksOf(objects());
  count = countOwn();
  ledger = isSignedIn ? noteEdits(ledger, here, serviceTime(), formerOf) : wake(ledger, here);
  return here;
}

/** Views hold on to a record, so it stays the same object. */
function overwrite(mine: Loose, next: Loose): void {
  for (const name of Object.keys(mine)) if (!(name in next)) delete mine[name];
  Object.assign(mine, next);
  inheritAsides(next, mine);
}

/** Records made of documents that are about to come in. */
const prepared = new Map<string, { doc: object; record: object | undefined }>();

function recordOf(key: string, doc: object): object | undefined {
  const [kind, name] = splitKey(key);
  const list = LIST_OF[kind];
  if (!list || !Object.keys(doc).length) return undefined;
  // Old rows may be named after a record without an id. It must not get another one on each machine.
  const source = { ...structuredClone(doc), ...(kind === 'plan' ? { __k: name } : { id: name }) };
  return readWork({ [list]: [source] })[list]?.[0];
}

function put(key: string, doc: object, held: object | undefined): void {
  const ready = prepared.get(key);
  const record = ready?.doc === doc ? ready.record : recordOf(key, doc);
  if (!record) return;
  const [kind] = splitKey(key);
  if (kind === 'line') keepHistory(record as Line, held);
  if (held) overwrite(held as Loose, record as Loose);
  else (state[LIST_OF[kind]] as unknown as object[]).push(record);
}

/** The records have changed without an edit. */
function remark(records: readonly (readonly [key: string, record: object])[]): void {
  const unedited: [key: string, mark: string][] = [];
  for (const [key, record] of records) {
    const was = marks.get(record);
    const mark = markOf(record);
    marks.set(record, mark);
    if (was === undefined || was === ledger.known.get(key)?.mark) unedited.push([key, mark]);
  }
  // All at once: each time the ledger is copied.
  if (unedited.length) ledger = taken(ledger, unedited);
}

/** When the account that is signed in began to work here. */
let signedInAt = 0;

/** The user is at work on the current line: it stays current, whatever comes. */
export function isLineInHand(): boolean {
  const id = state.currentLineId;
  const isOpen = byId('lineDetailModal')?.classList.contains('open') || qv.configIsDetail();
  return !!qv.lineById(id) && (isOpen || (ledger.known.get(`line|${id}`)?.at ?? 0) >= signedInAt);
}

/**
 * Lines that are about to change, and of which something may be typed and not saved. Gives what brings the same changes
 * into what their editor goes back to: what is typed stays unsaved.
 */
function followSaved(lines: readonly Line[]): () => void {
  const open = lines.flatMap((line) => {
    const saved = savedLines.get(line.id);
    return saved ? [{ line, saved, was: qv.qvLineDirty(line) && structuredClone(line) }] : [];
  });
  return () => {
    for (const { line, saved, was } of open) {
      const sides = was && { base: was, mine: saved, theirs: line, prefers: 'theirs' as const };
      keepAsSaved(sides ? (mergeObjects('line|', sides).doc as Line) : line);
    }
  };
}

/** The objects in which one of these arterials' names stands. */
function naming(names: readonly string[]): Map<string, object> {
  const texts = names.map((name) => JSON.stringify(name).slice(1, -1));
  const isNamed = ([, object]: [string, object]): boolean => {
    const text = JSON.stringify(object);
    return texts.some((name) => text.includes(name));
  };
  return new Map(texts.length ? [...objects()].filter(isNamed) : []);
}

/** The archive entries among these objects of which nobody knows who has made them. */
function unclaimed(keys: readonly string[]): [key: string, entry: ArchiveEntry][] {
  const all = objects();
  return keys.flatMap((key) => {
    const entry = key.startsWith('point|') ? (all.get(key) as ArchiveEntry | undefined) : undefined;
    return entry && !entry.__creator ? [[key, entry] as [string, ArchiveEntry]] : [];
  });
}

export const workHere: Work = {
  get ledger() {
    return ledger;
  },
  set ledger(next) {
    if (next !== ledger) keepSoon();
    ledger = next;
  },

  note,

  noteLatest(keys) {
    const all = objects();
    for (const key of keys) {
      const object = all.get(key);
      if (object) marks.set(object, markOf(object));
    }
    return note();
  },

  documents(keys) {
    const all = objects();
    const found = keys.flatMap((key): [string, { name: string; doc: object }][] => {
      const object = all.get(key) as { name?: string } | undefined;
      // Rows outlive the records, which go on changing. As JSON has it, so does the service.
      const doc = object && JSON.parse(JSON.stringify(object));
      return object ? [[key, { name: object.name || (key.startsWith('plan|') ? '方案' : ''), doc }]] : [];
    });
    return new Map(found);
  },

  unclaimed: (keys) => unclaimed(keys).map(([key]) => key),

  claim(keys, creator) {
    const claimed = unclaimed(keys);
    if (!claimed.length) return;
    for (const [, entry] of claimed) entry.__creator = creator;
    remark(claimed);
    // It has to be stored here too.
    changed('archive');
  },

  formerOf,

  settle(merged, ...sides) {
    const entries = unfitAfter(merged, sides);
    if (!entries.length) return new Map();
    for (const entry of entries) qv.qvJunctionRefit(entry);
    drawNow();
    const all = objects();
    const lines = state.lines.filter((line) =>
      line.intersections.some((it) => entries.some((entry) => entry === qv.qvEntryOf(it))),
    );
    const touched = [...lines.map(({ id }) => `line|${id}`), ...entries.map(({ id }) => `point|${id}`)];
    const found = touched.map((key) => [key, markOf(all.get(key)!)] as const);
    for (const [key, mark] of found) marks.set(all.get(key)!, mark);
    return new Map(found);
  },

  tellLost(keys) {
    const all = objects();
    const names = keys.map((key) => `「${(all.get(key) as { name?: string } | undefined)?.name ?? ''}」`);
    const more = names.length > 3 ? `等 ${names.length} 项` : '';
    qv.showToast(
      `${names.slice(0, 3).join('、')}${more}：账号数据载入前的部分修改未保留，已以账号中的为准`,
      'error',
    );
  },

  double(before) {
    const isOwn = ({ id }: ArchiveEntry): boolean => isFiledId(id) && !!ledger.known.get(`point|${id}`)?.at;
    for (const entries of groupBy(state.spotLedger.filter(isOwn), ({ name }) => name.trim()).values())
      for (const one of entries) {
        const isNew = ({ id }: ArchiveEntry): boolean => !before.has(one.id) || !before.has(id);
        const other = entries.find((later) => later.id > one.id && isNew(later) && isFiledTwice(one, later));
        const made = other && asFiled(one);
        if (made) return { stays: `point|${one.id}`, goes: `point|${other.id}`, made };
      }
    return undefined;
  },

  prepare(key, doc) {
    prepared.set(key, { doc, record: recordOf(key, doc) });
  },

  replace(take, remove, arriving) {
    count = -1;
    const before = objects();
    const follow = attempt('spotAwaitArrival');
    const gone = new Set(remove.map((key) => before.get(key)));
    for (const list of Object.values(LIST_OF)) {
      const records = state[list] as unknown as object[];
      if (records.some((record) => gone.has(record)))
        (state as unknown as Loose)[list] = records.filter((record) => !gone.has(record));
    }
    const lineKeys = [...take.keys()].filter((key) => key.startsWith('line|'));
    const keepSaved = followSaved(lineKeys.flatMap((key) => (before.get(key) as Line | undefined) ?? []));
    const bringsLines = lineKeys.length > 0;
    if (bringsLines && isUntouched()) state.lines = [];
    for (const [key, doc] of take) put(key, doc, before.get(key));
    prepared.clear();
    // It may have become one with another, here or elsewhere: what is open of it goes on with that.
    for (const key of arriving ? [] : remove) {
      const entry = key.startsWith('point|') && (before.get(key) as ArchiveEntry | undefined);
      const stays = entry && state.spotLedger.find((own) => isFiledTwice(entry, own));
      if (stays) joinEntry(entry, stays);
    }
    // In one order on all machines: of two lines with the same name the same one keeps it everywhere.
    if (lineKeys.some((key) => !before.has(key))) state.lines.sort((a, b) => (a.id < b.id ? -1 : 1));
    if ((arriving && bringsLines && !isLineInHand()) || !qv.lineById(state.currentLineId))
      makeCurrent(state.lines[0]?.id ?? null);
    const named = new Map([...state.lines, ...state.savedPlans].map((record) => [record, record.name]));
    qv.qvDedupeLineNames();
    qv.qvDedupePlanNames();
    const newNames = [...named].flatMap(([record, former]) => (record.name === former ? [] : record.name));
    follow?.();
    arrived('line', 'lines', 'plans', 'archive');
    // What drawing brings into order belongs to what has come, and is no edit.
    drawNow();
    keepSaved();
    if (lineKeys.includes(`line|${state.currentLineId}`)) attempt('ldTellArrival');
    const all = objects();
    const found = [...take.keys(), ...naming(newNames).keys()].flatMap((key): [string, string][] => {
      const object = all.get(key);
      if (!object) return [];
      marks.set(object, markOf(object));
      return [[key, marks.get(object)!]];
    });
    return new Map(found);
  },
};

let begin: () => void;
let isBegun = false;
/** The work has been read from this machine's disk. */
export const begun = new Promise<void>((resolve) => {
  begin = resolve;
});
export const hasBegun = (): boolean => isBegun;

let displaced: () => void;
/** Hears when another window has taken the work over for another account. */
export function whenDisplaced(work: () => void): void {
  displaced = work;
}

/** Another window may have made the entry of the open design one with another. */
function followOpen(): void {
  const { __entry: id = '' } = state.spot ?? {};
  const stays = isFiledId(id) && !entryById(id) && qv.spotOpenEntry();
  if (stays && isFiledId(stays.id)) joinEntry({ ...stays, id }, stays);
}

/** What an account has edited of these objects, and not sent, waits for it. */
function waitFor({ owner, known }: Pick<Ledger, 'owner' | 'known'>, docs: ReadonlyMap<string, object>): void {
  // What came or went by itself is no edit.
  const edits = [...known].filter(([key, { at, mark }]) => at > UNKNOWN_TIME && (!mark || docs.has(key)));
  const former = { ...ledger, owner, known: new Map(edits) };
  ledger = { ...ledger, waiting: leave(former, (key) => structuredClone(docs.get(key)!)).waiting };
}

export const companion: Companion = {
  begin(texts, origin, at) {
    isBegun = true;
    begin();
    ledger = readLedger(texts);
    if (origin === 'parts') return;
    const here = new Map([...objects()].map(([key, object]) => [key, markOf(object)]));
    // Whoever put a package there from outside has added and changed, but knew nothing of what is missing in it.
    if (origin === 'elsewhere') ledger = withoutMissing(ledger, here);
    ledger = noteEdits(ledger, here, serviceTime(at), formerOf);
    if (origin === 'chosen') ledger = openedIn(ledger, here.keys(), serviceTime(at), formerOf);
  },

  note(touched) {
    const some = new Map<string, string>();
    // Their keys belong to what is marked.
    keyNewPlans();
    for (const record of touched as readonly object[]) {
      const mark = markOf(record);
      marks.set(record, mark);
      some.set(keys.get(record) ?? '', mark);
    }
    // Most edits neither add nor remove anything.
    const isKnown = [...some.keys()].every((key) => ledger.known.get(key)?.mark);
    if (isSignedIn && isKnown && count === countOwn() && !isUntouched())
      ledger = noteSome(ledger, some, serviceTime(), formerOf);
    else note();
  },

  parts() {
    if (parts?.of !== ledger) parts = { of: ledger, list: ledgerParts(ledger) };
    return parts.list;
  },

  owner: () => JSON.stringify(ledger.owner),

  whose(theirs, before) {
    const was = readOwner(before);
    const comes = readOwner(theirs);
    const isNews = !!comes && comes.id !== was?.id;
    const of = isNews ? comes : (readLeft(theirs) ?? was);
    if (!ledger.owner || !of || of.id === ledger.owner.id) return 'own';
    return isNews ? 'next' : 'former';
  },

  leave() {
    waitFor(ledger, objects());
  },

  keepFor(theirs, before) {
    const owner = readLeft(theirs) ?? readOwner(before);
    waitFor({ owner, known: readLedger(theirs).known }, objectsOf(readLists(theirs, before)));
  },

  takeOver(theirs: Texts) {
    // Records have taken over fields of the other window's.
    marks = new WeakMap();
    const { owner } = ledger;
    ledger = mergeLedgers(ledger, readLedger(theirs));
    const isSame = ledger.owner?.id === owner?.id;
    if (isSame) followOpen();
    if (!isSignedIn || isSame) return;
    isSignedIn = false;
    after(0, displaced);
  },

  // The one that comes to it second has edited it last.
  mergeEntry: (versions) => mergeObjects('point|', { ...versions, prefers: 'mine' }).doc,
};

/** Whether an account has this id, or had it: one that was deleted was somebody, and who has its name by now is another. */
export const isSomebody = (id: string): boolean => !!qv.qvUserById(id) || qv.__qvPurgedIds.has(id);

/**
 * An account begins to work here; null ends it. `claims`: work that is nobody's may become its first data. Gives the key
 * under which the account worked here last, and that of another one whose work it finds.
 */
export function changeAccount(account: Account | null, claims = true): { former: string; lender: string } {
  // Everything up to now was the former account's, also what solving its arterials before the next picture brings.
  drawNow();
  attempt('qvHistStore');
  // Where another window has taken the work over, nothing of it is this account's any more.
  if (isSignedIn || account) keepOnLeaving();
  isSignedIn = account !== null;
  signedInAt = serviceTime();
  if (!account) return { former: '', lender: '' };
  ledger = identify(ledger, account, isSomebody);
  const { owner } = ledger;
  if (owner && owner.id !== account.id) {
    attempt('qvHandOverDesign', owner.id, account.id);
    attempt('forgetChoices');
  }
  const former = owner?.id === account.id ? owner.key : account.key;
  const all = objects();
  ledger = enter(ledger, account, marksOf(all), (key) => structuredClone(all.get(key)!));
  if (ledger.arrival && !claims) ledger = { ...ledger, arrival: { claims: false } };
  if (former !== account.key) renameMarks(former, account.key);
  keepSoon();
  const isLent = owner && owner.id !== account.id && !ledger.arrival?.claims;
  if (!isLent) return { former, lender: '' };
  // It may have been renamed since, and this one have its name.
  const lender = qv.qvUserById(owner.id)?.username.trim().toLowerCase() || owner.key;
  return { former, lender: qv.__qvPurgedIds.has(owner.id) ? afterDeletion(owner.id, lender).name : lender };
}

/** The signed-in account has put these records here, as from a file. */
export function opened(records: Iterable<object>): void {
  const given = new Set(records);
  const found = [...objects()].flatMap(([key, object]) => (given.has(object) ? key : []));
  workHere.ledger = openedIn(ledger, found, serviceTime(), formerOf);
}

type LineVersions = ReadonlyMap<string, readonly Partial<Line>[]>;

/**
 * The account's arterials as they are here, and were before they were edited. Another one's, left here, may have the id of
 * one of them: everybody begins with the same.
 */
export function lineVersions(): LineVersions {
  const own = state.lines.filter(({ id }) => ledger.known.get(`line|${id}`)?.at !== 0);
  return new Map(
    own.map(({ id, name, __namedAfter, intersections }) => {
      const { base, sent } = ledger.known.get(`line|${id}`) ?? {};
      return [id, [{ name, __namedAfter, intersections }, base?.doc ?? {}, sent?.doc ?? {}]];
    }),
  );
}

let isFollowing = false;

/**
 * Lets the program change these records by itself, as where they follow a name that somebody has given to another one. That
 * is hardly later than what stood there, so that edits and deletions elsewhere still count. `isEdit`: they follow an edit of
 * the signed-in account; what its predecessor had left here of them becomes its own with what it has edited.
 */
export function follow(records: Iterable<object>, work: () => void, isEdit = false): void {
  const given = new Set(records);
  // What follows from that in turn belongs to it.
  if (!given.size || isFollowing) {
    work();
    return;
  }
  const followers = [...objects()].filter(([, object]) => given.has(object));
  const noteAt = (now: number, some = followers): void => {
    for (const [, object] of some) marks.set(object, markOf(object));
    const here = new Map(some.map(([key, object]) => [key, marks.get(object)!]));
    ledger = noteSome(ledger, here, now, formerOf);
  };
  const now = isSignedIn ? serviceTime() : NOBODY;
  noteAt(now);
  isFollowing = true;
  try {
    work();
  } finally {
    isFollowing = false;
  }
  const isLent = ([key]: [string, object]): boolean => !ledger.known.get(key)?.at;
  if (isEdit) noteAt(now, followers.filter(isLent));
  noteAt(NOBODY);
}

/**
 * An arterial that was renamed on one machine may have timed its junctions on another meanwhile: under the name that it
 * had there. Its plans follow as well, unless one that was loaded has renamed it.
 */
export function followLineNames(known: readonly LineVersions[]): void {
  const bearers = new Map<string, Set<string>>();
  const ofPlans = new Set<string>();
  for (const [id, versions] of known.flatMap((all) => [...all]))
    for (const { name, __namedAfter } of versions) {
      if (name) bearers.set(name, (bearers.get(name) ?? new Set()).add(id));
      if (name && __namedAfter) ofPlans.add(name);
    }
  const renamed = [...bearers].flatMap(([from, ids]): [from: string, line: Line][] => {
    const [id] = ids;
    const line = qv.lineById(id);
    return ids.size > 1 || !line || line.name === from ? [] : [[from, line]];
  });
  const formerNames = renamed.map(([from]) => from);
  follow(naming(formerNames).values(), () => {
    for (const [from, { id, name, __namedAfter }] of renamed) {
      qv.qvLineRenameSyncRefs(from, name);
      if (!__namedAfter && !ofPlans.has(from)) qv.qvLineRenameFixPlanNames(id, from, name);
    }
  });
}

/** Of two junctions that got one name on two machines, one has been numbered: what was made of it here follows. */
export function followNumbers(known: readonly LineVersions[]): void {
  const numbered = known.flatMap((all) =>
    [...all].flatMap(([id, versions]) => {
      const here = qv.lineById(id)?.intersections ?? [];
      const others = versions.flatMap(({ intersections }) =>
        Array.isArray(intersections) && intersections !== here ? [intersections.filter(isRecord)] : [],
      ) as unknown as Intersection[][];
      const pairs = others.flatMap((junctions) => [...junctionsIn(junctions, here)]);
      return pairs.filter(
        ([it, { name }]) => it.name !== name && here.some((other) => other !== it && other.name === name),
      );
    }),
  );
  const formerNames = numbered.map(([, { name }]) => name);
  follow(recordsNaming(formerNames), () => {
    for (const [it, former] of numbered) qv.qvJunctionNumbered(it, former);
  });
}

/** The names of the account's archive entries. While its work is on its way, what stands here is another's. */
export const junctionNames = (): ReadonlyMap<string, string> =>
  new Map(
    ledger.arrival ? [] : state.spotLedger.filter((e) => !e.__sharedRef).map(({ id, name }) => [id, name]),
  );

/** Entries have come with new names: what was made here with their junctions meanwhile follows. */
export function followJunctionNames(former: ReadonlyMap<string, string>): void {
  const renamed = state.spotLedger.flatMap((entry): [from: string, entry: ArchiveEntry][] => {
    const name = former.get(entry.id);
    return name && name !== entry.name && !entry.__sharedRef ? [[name, entry]] : [];
  });
  const formerNames = renamed.map(([from]) => from);
  follow(recordsNaming(formerNames), () => {
    for (const [from, entry] of renamed) qv.qvJunctionRenamed(entry, from);
  });
}

export const isOwner = ({ id }: Account): boolean => ledger.owner?.id === id;

/** The account has been renamed since it last worked here. */
function renameMarks(from: string, to: string): void {
  const named = [...objects()].filter(([, record]) => {
    const renamed = renamedDocument(record, from, to);
    if (renamed !== record) Object.assign(record, renamed);
    return renamed !== record;
  });
  remark(named);
}

/**
 * What has been edited since then and the service has not got yet. Of what it never had, only first data is said to be
 * gone: other machines begin with that, too.
 */
export const unsentKeys = (since = 0): string[] =>
  [...ledger.known].flatMap(([key, { at, there, mark, isFirst }]) =>
    at > there && at > since && (mark || there || isFirst) ? [key] : [],
  );

/** Whether any of the work here is the account's own. */
export const hasOwnWork = (): boolean => [...ledger.known.values()].some(({ at, mark }) => at && mark);

export const hasObjects = (): boolean => objects().size > 0;

/** Whether the account has lines or junctions, but none in the present city. */
export function isOutOfSight(): boolean {
  const own = [...objects()].filter(([key]) => !key.startsWith('plan|') && ledger.known.get(key)?.at);
  return own.length > 0 && !own.some(([, record]) => qv.qvEntityInCity(record));
}
