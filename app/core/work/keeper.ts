/**
 * Stores whatever has changed in the work state, without anybody asking: it compares the parts with what is in the
 * database, soon after each change that was told and twice a second for the others, and writes those that differ.
 */
import { attempt, qv, tolerate } from '../kit/registry.ts';
import { after, every, inSlices, SLICE_MS } from '../kit/time.ts';
import { arrived, heed, type Topic } from '../kit/views.ts';
import type { SpotDesign } from '../model/spot.ts';
import {
  Emptied,
  type Found,
  type FoundOthers,
  readOthers,
  renewLog,
  writeOnLeaving,
  writeParts,
} from './database.ts';
import { designKey, type MergeEntry, noteLeft, type Opening, takeOver } from './other-window.ts';
import {
  type Changes,
  HISTORY,
  isOfRecords,
  LEFT,
  type ListName,
  OWNER,
  type Part,
  partsOf,
  recordsBeside,
  type Texts,
} from './parts.ts';
import { savedFields } from './saved-design.ts';
import { SEED_SKIP } from './seed-rules.ts';
import { state } from './state.ts';

const SOON_MS = 60;
const BEAT_MS = 400;
/** A database that can't be written is tried again after so many beats. */
const PATIENCE = 5;
/** So many parts can be compared at once. */
const FEW = 12;

/** The records that a change may have touched. Of the lines, the current one is always looked at. */
const LISTS_OF: Partial<Record<Topic, ListName>> = {
  lines: 'lines',
  plans: 'savedPlans',
  archive: 'spotLedger',
};

/**
 * The parts as they are in the database, and the time of the latest. The time 0 tells that nothing is there: then the parts are
 * what this window began with, as any other may have.
 */
let stored: Found | null = null;
/** When this window has last written without reading others first: of them, it knows no more than what came until `stored.at`. */
let leftAt = 0;
/** The first comparison with the database has ended. Until then, that may hold work of which this window knows nothing. */
let isCompared = false;
/** The marks of the parts when they were last compared. */
const marks = new Map<string, Part['marks']>();
const named = new Set<ListName>();
/** Parts still to be looked through since the user's last action, for changes that nobody told; and which is next. */
let uncheckedParts = 0;
let next = 0;
/** What `keep` is comparing or writing. */
let pending: Changes | null = null;
/** The time of what it is writing, once the end of the page doesn't stop that any more; else 0. */
let handedOver = 0;
let failures = 0;
/** Another window has written, or may have while this one began. */
let behind = true;
/** The package from elsewhere that the parts were made from. */
let taken = '';
/** Names what the database was begun with: where a browser has emptied it, another window may have begun it anew. */
let begun = '';
let tell: (working: boolean) => void = () => undefined;
/** Tells the other windows of this storage. */
let windows: BroadcastChannel | null = null;

/**
 * Where the work state comes from at the start: from the stored parts, or from a later package. That is the user's own, or
 * one that he has chosen to replace it, or it was put there by somebody else.
 */
type Origin = 'parts' | 'user' | 'chosen' | 'elsewhere';

/** What somebody knows of the records and keeps with them, all or none. */
export interface Companion {
  /** The work is here, as it was at that time, and what was stored with it. */
  begin(texts: Texts, origin: Origin, at: number): void;
  /** These records may have changed, or others have gone. */
  note(touched: readonly unknown[]): void;
  /** Its own parts; the same list as long as nothing has changed. Their keys begin with a word of its own. */
  parts(): readonly Part[];
  /** Names the account that works here. */
  owner(): string;
  /**
   * For whom another window has written these parts: for the account that works here, for one that has come to the work there
   * since, or for a former one.
   */
  whose(theirs: Texts, before: Texts): 'own' | 'next' | 'former';
  /** The account leaves the work to the next one. */
  leave(): void;
  /** What the former one has edited last waits for it. */
  keepFor(theirs: Texts, before: Texts): void;
  /** Another window has written these parts, and its records are here by now. */
  takeOver(theirs: Texts): void;
  mergeEntry: MergeEntry;
}
let companion: Companion | null = null;
export function accompany(other: Companion): void {
  companion = other;
}

/** True while the seed loader is about to replace the work state. */
export function isReplaced(): boolean {
  try {
    return !!sessionStorage.getItem(SEED_SKIP);
  } catch {
    return false;
  }
}

const newMark = (): string => Math.random().toString(36).slice(2);
let opening = { of: '', text: '' };
/** Designs whose changes were given up here for another one, as they stood, until they are opened again. */
const givenUp = new Map<string, SpotDesign>();

/**
 * Tells other windows that a design has been opened here in place of another one, and not edited to what it is now. To be
 * asked at each opening: the other one may have been open for a moment only.
 */
export function openingOf(design: SpotDesign): string {
  const of = designKey(design);
  if (opening.of !== of) {
    const told: Opening = [newMark(), givenUp.get(of)];
    opening = { of, text: JSON.stringify(told) };
  }
  givenUp.delete(of);
  return opening.text;
}

/** The user gives up what he has changed of the open design: other windows may show it as well. */
export function noteGivenUp(design: SpotDesign): void {
  givenUp.set(designKey({ ...design, ...savedFields(design) }), { ...design });
}

function parts(): Part[] {
  const all: Part[] = [...partsOf(qv.qvCloudPayload()), { key: 'begun', text: () => begun }];
  if (taken) all.push({ key: 'taken', text: () => taken });
  const { spot } = state;
  if (spot) all.push({ key: 'opening', text: () => openingOf(spot) });
  return all;
}

/** Whether other records stand in it than when it was last compared. */
function hasOthers(part: Part): boolean {
  const before = marks.get(part.key);
  if (!part.marks) return !marks.has(part.key);
  return before?.length !== part.marks.length || part.marks.some((mark, i) => mark !== before[i]);
}

const mayDiffer = (part: Part): boolean =>
  !part.marks || (!!part.list && named.has(part.list)) || hasOthers(part);

/** Tells whether it differs from what is stored. */
function compare(part: Part, changes: Changes): boolean {
  const text = part.text();
  const differs = text !== stored!.texts.get(part.key);
  if (differs) changes.set(part.key, text);
  else changes.delete(part.key);
  marks.set(part.key, part.marks);
  return differs;
}

/** Ends a comparison: the companion hears what has changed, and parts without records go. */
function conclude(all: readonly Part[], touched: readonly unknown[], changes: Changes): void {
  if (changes.size) companion?.note(touched);
  const own = companion?.parts() ?? [];
  for (const part of own) if (mayDiffer(part)) compare(part, changes);
  const keys = new Set([...all, ...own].map((part) => part.key));
  for (const key of stored!.texts.keys()) {
    if (keys.has(key)) continue;
    changes.set(key, null);
    // It may come back the same.
    marks.delete(key);
  }
  // Whose work it is has changed: what was left before that says nothing any more.
  if (changes.has(OWNER)) changes.set(LEFT, null);
}

/** Collects what differs from the stored parts; gives way after each part. `everything` looks into each record. */
function* differences(changes: Changes, everything = false): Generator<void> {
  let all = parts();
  let due = all.filter((part) => (everything && part.list) || mayDiffer(part));
  const touched: unknown[] = [];
  const look = (part: Part) => {
    if (compare(part, changes)) touched.push(...(part.records ?? []));
  };
  named.clear();
  // Records may come while the page answers in between. They are stored with what names them, or another window would take them
  // for deleted. The last look lets nothing come between.
  for (let turn = 0; due.length; turn++) {
    const isLast = turn === 2;
    for (const part of due) {
      look(part);
      if (!isLast) yield;
    }
    all = parts();
    due = isLast ? [] : all.filter(hasOthers);
  }
  const end = performance.now() + SLICE_MS;
  for (; uncheckedParts > 0 && performance.now() < end; uncheckedParts--) {
    const part = all[next++ % all.length];
    if (part.list) look(part);
  }
  conclude(all, touched, changes);
}

function nowStored(changes: Changes, at: number): void {
  for (const [key, text] of changes) {
    if (text === null) stored!.texts.delete(key);
    else stored!.texts.set(key, text);
  }
  stored!.at = at;
}

/**
 * Another account has come to the work in another window. What was edited here and isn't stored yet waits for the former one:
 * in these records, it would become the other's. Among that are `changes`, which were about to be written.
 */
function leave(changes: Changes): void {
  const edits: Changes = new Map(changes);
  Array.from(differences(edits, true));
  companion!.leave();
  for (const key of edits.keys()) marks.delete(key);
  const texts = (of: ReadonlyMap<string, string | null>): Texts =>
    new Map(
      [...edits.keys()].flatMap((key) => (isOfRecords(key) && of.get(key) ? [[key, of.get(key)!]] : [])),
    );
  takeOver(state, texts(edits), texts(stored!.texts));
}

/** An arterial that stands there without its plan history is another account's by now, or was replaced: the history goes. */
function noteLostHistories(texts: Map<string, string>, there: ReadonlySet<string>): void {
  for (const key of stored!.texts.keys())
    if (key.startsWith(HISTORY) && !there.has(key) && there.has(`lines/${key.slice(HISTORY.length)}`))
      texts.set(key, '[]');
}

/**
 * What another window has written comes in before this one writes, so that neither undoes the other's work. `isLast`: nothing
 * is compared after this, so that records are looked at that have come since.
 */
function takeOthers({ texts, at, keys: there }: FoundOthers, changes: Changes, isLast = false): void {
  const theirs = texts.get('begun') ?? begun;
  if (theirs !== begun && stored!.texts.has('begun')) throw new Emptied('the database has been begun anew');
  begun = theirs;
  const whose = companion?.whose(texts, stored!.texts);
  if (whose === 'next') leave(changes);
  if (whose === 'former') companion!.keepFor(texts, stored!.texts);
  else noteLostHistories(texts, there);
  const follow = attempt('spotAwaitArrival');
  const known =
    whose === 'former' ? new Map(texts) : takeOver(state, stored!.texts, texts, companion?.mergeEntry);
  taken = texts.get('taken') ?? taken;
  known.delete(LEFT);
  nowStored(known, at);
  // What another window has taken out, and still stands here, is to be stored anew.
  for (const key of stored!.texts.keys()) {
    if (there.has(key) || !isOfRecords(key)) continue;
    stored!.texts.delete(key);
    marks.delete(key);
  }
  const keys = new Set(['order', ...changes.keys(), ...known.keys()]);
  // The companion's parts among them are compared anew as well.
  for (const key of changes.keys()) marks.delete(key);
  changes.clear();
  if (whose !== 'former') companion?.takeOver(known);
  const all = parts();
  const touched: unknown[] = [];
  for (const part of all)
    if ((keys.has(part.key) || (isLast && hasOthers(part))) && compare(part, changes))
      touched.push(...(part.records ?? []));
  conclude(all, touched, changes);
  qv.fillParameters();
  const { spot } = state;
  const isOther = spot && texts.has('design') && !known.has('design');
  const isAsStored = isOther && JSON.stringify(spot) === stored!.texts.get('design');
  follow?.();
  // What this window's design takes from its entry is no reason to store it in place of the one that was opened elsewhere.
  if (isAsStored) stored!.texts.set('design', JSON.stringify(state.spot));
  arrived('line', 'lines', 'plans', 'archive', 'design');
}

async function keep(): Promise<void> {
  if (!stored || pending || isReplaced()) return;
  const changes: Changes = new Map();
  pending = changes;
  try {
    // The browser may have logged half of what could not be written.
    if (failures) await renewLog();
    if (behind) {
      behind = false;
      const others = await readOthers(stored.at);
      if (others.texts.size) takeOthers(others, changes);
    }
    await inSlices(differences(changes));
    if (pending !== changes) return;
    // Nothing is there: all of it is written.
    if (!stored.at) for (const [key, text] of stored.texts) if (!changes.has(key)) changes.set(key, text);
    if (!changes.size) {
      isCompared = true;
      if (!failures) return;
      // What could not be written has been taken back.
      failures = 0;
      tell(true);
      return;
    }
    qv.qvPersist();
    const at = await writeParts(
      changes,
      stored.at,
      leftAt,
      (others) => takeOthers(others, changes, true),
      (time) => {
        handedOver = time;
      },
    );
    if (pending !== changes) return;
    nowStored(changes, at);
    isCompared = true;
    failures = 0;
    tell(true);
    windows?.postMessage(at);
  } catch (error) {
    if (pending !== changes) return;
    for (const key of changes.keys()) marks.delete(key);
    if (error instanceof Emptied) {
      // Everything is written anew.
      stored.texts.clear();
      stored.at = 0;
      leftAt = 0;
      marks.clear();
    }
    behind = true;
    if (!failures++) console.warn("The database can't be written:", error);
    tell(false);
  } finally {
    handedOver = 0;
    if (pending === changes) pending = null;
    // `keepOnLeaving` has written everything meanwhile; what differs by now is found anew.
    else for (const key of changes.keys()) marks.delete(key);
  }
}

let asked = false;
export function keepSoon(): void {
  if (asked) return;
  asked = true;
  after(SOON_MS, () => {
    asked = false;
    if (!failures) void keep();
  });
}

/**
 * The end of the page, or its last sight for now: everything at once, but for a window that may write over what it has never
 * seen. Gives whether anything differed.
 */
export function keepOnLeaving(): boolean {
  if (!stored || isReplaced()) return false;
  const changes: Changes = new Map();
  if (handedOver) {
    isCompared = true;
    stored.at = handedOver;
  }
  if (!isCompared) {
    Array.from(differences(changes, true));
    for (const key of changes.keys()) marks.delete(key);
    return changes.size > 0;
  }
  for (const key of pending?.keys() ?? []) marks.delete(key);
  pending = null;
  Array.from(differences(changes, true));
  if (!changes.size) return false;
  const { texts, at: seen } = stored;
  if (companion) changes.set(LEFT, companion.owner());
  leftAt = writeOnLeaving(changes, Math.max(seen, leftAt), () => {
    // The page has stayed after all: the next beat finds them again.
    for (const key of changes.keys()) {
      texts.delete(key);
      marks.delete(key);
    }
  });
  nowStored(changes, seen || leftAt);
  texts.delete(LEFT);
  windows?.postMessage(leftAt);
  return true;
}

/** When the parts were last written; 0 while they are not known. */
export const storedAt = (): number => Math.max(stored?.at ?? 0, leftAt);

/** Whether the work state may hold more than the stored parts do. */
export function isAhead(): boolean {
  if (!stored || pending || failures || named.size) return true;
  const { texts } = stored;
  const due = parts().filter(mayDiffer);
  return due.length > FEW || due.some((part) => part.text() !== texts.get(part.key));
}

/** Those of one turn: whoever changes all records of a city asks for each. */
const parsed = new Map<string, object>();

/** A record as it was last written, without its history. */
export function storedRecord(list: ListName, id: string): object | undefined {
  if (!parsed.size) after(0, () => parsed.clear());
  if (stored && !parsed.has(list + id))
    for (const [other, record] of recordsBeside(stored.texts, list, id)) parsed.set(list + other, record);
  return parsed.get(list + id);
}

/** How many characters the work state takes. */
export function storedSize(): number {
  let size = 0;
  for (const text of stored?.texts.values() ?? []) size += text.length;
  return size;
}

/**
 * Starts to keep the work state. `found` is what the database holds by now, `sign` names the package from elsewhere
 * that has replaced it, if one has. `onOutcome` hears whether the database can be written.
 */
export function startKeeping(
  found: Found,
  { origin, at, sign }: { origin: Origin; at: number; sign: string },
  onOutcome: (working: boolean) => void,
): void {
  stored = found;
  found.texts.delete(LEFT);
  if (companion) tolerate('companion', () => companion!.begin(found.texts, origin, at));
  taken = sign || found.texts.get('taken') || '';
  begun = found.texts.get('begun') ?? newMark();
  if (state.spot) {
    // The design is still open.
    const text = found.texts.get('opening');
    if (text) opening = { of: designKey(state.spot), text };
    // What was typed in this window before it was loaded anew stays its own.
    const [load] = performance.getEntriesByType('navigation') as Partial<PerformanceNavigationTiming>[];
    if (load?.type !== 'reload') noteLeft(state.spot, state.spot);
  }
  tell = onOutcome;
  heed((topics) => {
    for (const topic of topics) if (LISTS_OF[topic]) named.add(LISTS_OF[topic]);
    keepSoon();
  });
  windows = new BroadcastChannel('quilvane-work');
  windows.onmessage = () => {
    behind = true;
    keepSoon();
  };
  for (const type of ['pointerup', 'keyup', 'change', 'drop'])
    addEventListener(
      type,
      () => {
        uncheckedParts = marks.size;
      },
      true,
    );
  let beat = 0;
  every(
    BEAT_MS,
    () => true,
    () => {
      if (!failures || ++beat % PATIENCE === 0) void keep();
    },
  );
  void keep();
}
