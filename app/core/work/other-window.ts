/** Takes over what another window has changed in the lists. What this one has changed in the same record stays. */

import { solutionFits, solvedFrom } from '../engine/solved-from.ts';
import { junctionKey, junctionsIn, setKey } from '../model/identity.ts';
import type { Intersection, Line } from '../model/line.ts';
import { same } from '../model/same.ts';
import { isRecord } from '../model/sound-records.ts';
import type { SpotDesign } from '../model/spot.ts';
import type { AppState } from '../model/state.ts';
import {
  HISTORY,
  LISTS,
  type ListName,
  orderOf,
  readPart,
  readRecords,
  recordText,
  type Texts,
} from './parts.ts';
import { SPOT_FIELDS, savedFields } from './saved-design.ts';
import { keepAsSaved, savedLines } from './saved-lines.ts';
import { readWork } from './work-state.ts';

type Loose = Record<string, unknown>;

/** What a save of a design keeps beside its approaches. */
const FIELDS = [
  ...SPOT_FIELDS.filter((name) => name !== 'arms'),
  '__manualGreen',
  'lineTimeMap',
] satisfies (keyof SpotDesign)[];

const sound = (list: ListName, record: Loose): object | undefined =>
  readWork({ [list]: [record] })[list]?.[0];

/** Both windows have edited junctions of one arterial. Where both have changed which there are, this one came later. */
function mergeJunctions(...lists: [mine: unknown, was: unknown, theirs: unknown]): Intersection[] {
  const [mine, was, theirs] = lists.map(
    (list) => (Array.isArray(list) ? list.filter(isRecord) : []) as unknown as Intersection[],
  );
  const former = junctionsIn(was, mine);
  const isListSame = mine.length === was.length && mine.every((it, i) => former.get(it) === was[i]);
  const list = isListSame ? theirs : mine;
  const known = [mine, was, theirs].map((junctions) => junctionsIn(junctions, list));
  return list.map((it) => {
    const [own, base, other] = known.map((junctions) => junctions.get(it));
    if (own && base && other) {
      merge(own as unknown as Loose, base as unknown as Loose, other as unknown as Loose);
      setKey(own, junctionKey, junctionKey(base));
    }
    return own ?? it;
  });
}

/**
 * Takes over the fields that have changed since `was`, but for those that this window has changed as well. Views hold
 * on to the record, so it stays the same object.
 */
function merge(mine: Loose, was: Loose, theirs: Loose): void {
  for (const name of new Set([...Object.keys(was), ...Object.keys(theirs)])) {
    if (name === 'history' || same(theirs[name], was[name])) continue;
    if (!same(mine[name], was[name])) {
      if (name === 'intersections') mine[name] = mergeJunctions(mine[name], was[name], theirs[name]);
      continue;
    }
    if (name in theirs) mine[name] = theirs[name];
    else delete mine[name];
  }
  // In the same order: otherwise each window would store its own for ever.
  for (const name of Object.keys(theirs)) {
    if (!(name in mine)) continue;
    const value = mine[name];
    delete mine[name];
    mine[name] = value;
  }
}

/** Brings together what two windows have made of one archive entry, whose fields depend on each other. */
export type MergeEntry = (versions: { base: object; mine: object; theirs: object }) => object;

/** Gives a record these fields, and no others; what is the same stays the same object. */
function become(mine: Loose, next: object): void {
  const was = { ...mine };
  for (const name of Object.keys(was)) delete mine[name];
  for (const [name, value] of Object.entries(next)) mine[name] = same(was[name], value) ? was[name] : value;
}

/**
 * What a line's editor goes back to follows the other window: it is the line as that has saved it, or has changed it
 * without saving.
 */
function followSaved(was: Loose, theirs: Loose): void {
  const saved = savedLines.get(String(theirs.id));
  const line = saved && (sound('lines', structuredClone(theirs)) as Line | undefined);
  if (!line) return;
  if (line.savedAt === was.savedAt) merge(saved as unknown as Loose, was, line as unknown as Loose);
  else keepAsSaved(line);
}

/** Lines as other windows have left them, with the solution that they had there. */
const left = new WeakMap<object, string>();
const stateOf = (line: Line): string => `${solvedFrom(line)} solved from ${line.solution?.from}`;

/**
 * Whether another window has changed a line last. It solves the line when that has been edited to the end: until then
 * nobody else must fit half of what was typed to the cycle.
 */
export const isAsLeft = (line: Line): boolean => left.get(line) === stateOf(line);

/** Those of `ids` that are not in `others`. */
const without = (ids: readonly string[], others: readonly string[]): string[] => {
  const known = new Set(others);
  return ids.filter((id) => !known.has(id));
};

interface Snapshot {
  id?: unknown;
  ts?: number;
}

/** Snapshots never change: each window has added some, or deleted them. */
function mergeHistories(...lists: [mine: unknown[], was: unknown[], theirs: unknown[]]): unknown[] {
  const [mine, was, theirs] = lists.map((list) => list.filter(isRecord) as Snapshot[]);
  const [own, known, others] = [mine, was, theirs].map((list) => new Set(list.map(({ id }) => id)));
  const come = theirs.filter(({ id }) => own.has(id) || !known.has(id));
  const added = mine.filter(({ id }) => !known.has(id) && !others.has(id));
  return added.length ? [...come, ...added].sort((a, b) => (a.ts ?? 0) - (b.ts ?? 0)) : come;
}

function takeOverLists(state: AppState, before: Texts, theirs: Texts, mergeEntry?: MergeEntry): void {
  // Nothing is known from before when the database could not be read until now: then nothing goes.
  const former = orderOf(before) ?? { lines: [], savedPlans: [], spotLedger: [] };
  const order = orderOf(theirs) ?? former;
  for (const list of LISTS) {
    const own = state[list] as unknown as Loose[];
    const held = new Map(own.map((record) => [String(record.id), record]));
    for (const [key, text] of theirs) {
      if (!key.startsWith(`${list}/`)) continue;
      const was = new Map(readRecords(before.get(key)).map((record) => [String(record.id), record]));
      for (const record of readRecords(text)) {
        const id = String(record.id);
        const mine = held.get(id);
        const base = was.get(id);
        if (base && recordText(record) === recordText(base)) continue;
        const line = list === 'lines' && (mine as unknown as Line | undefined);
        const isEditedHere = !!line && !isAsLeft(line) && !solutionFits(line);
        if (mine && base && mergeEntry && list === 'spotLedger' && recordText(mine) !== recordText(base))
          become(mine, mergeEntry({ base, mine, theirs: record }));
        else if (mine && base) merge(mine, base, record);
        if (base && list === 'lines') followSaved(base, record);
        const next = sound(list, mine ?? record);
        if (next && list === 'lines' && !isEditedHere)
          left.set(mine ?? next, stateOf((mine ?? next) as unknown as Line));
        if (!mine && next) held.set(id, next as Loose);
      }
    }
    const ids = own.map((record) => String(record.id));
    const gone = without(former[list], ids);
    const kept = [...without(order[list], gone), ...without(without(ids, former[list]), order[list])];
    const next = [...new Set(kept)].map((id) => held.get(id)).filter((record) => record !== undefined);
    if (next.length !== own.length || next.some((record, i) => record !== own[i]))
      own.splice(0, own.length, ...next);
  }
  for (const line of state.lines) {
    const [was, history] = [before, theirs].map((texts) => readPart(texts.get(HISTORY + line.id)));
    if (Array.isArray(history))
      line.history = mergeHistories(line.history ?? [], Array.isArray(was) ? was : [], history);
  }
}

/**
 * Each period of a junction's day has a design of its own: taken over, one would be saved as the other. The name of a junction that
 * is in the archive may be changing there.
 */
export const designKey = ({ name, __entry, __period, __scheme }: Partial<SpotDesign>): string =>
  JSON.stringify([__entry || name, __period, __scheme]);

/** Names an opening of a design, and tells how that stood when its changes were given up here the last time. */
export type Opening = [mark?: string, givenUp?: Partial<SpotDesign>];

/** One that has never been saved has no entry yet. */
const isSameDesign = (mine: SpotDesign, theirs: Partial<SpotDesign>): boolean =>
  designKey({ ...mine, __entry: theirs.__entry && mine.__entry }) ===
  designKey({ ...theirs, __entry: mine.__entry && theirs.__entry });

/** What other windows have left in a design that is open here, by its approaches. */
const leftThere = new WeakMap<object, Loose[]>();
const halvesOf = ({ arms, ...fields }: Partial<SpotDesign>): Loose[] => [{ ...arms }, fields];

/** Notes what another window has changed of the open design: it isn't typed here. */
export function noteLeft({ arms }: SpotDesign, theirs: SpotDesign, was: Partial<SpotDesign> = {}): void {
  const [before, now] = [was, theirs].map(halvesOf);
  const news = now.map((half, i) =>
    Object.keys({ ...before[i], ...half })
      .filter((name) => !same(before[i][name], half[name]))
      .map((name) => [name, structuredClone(half[name])]),
  );
  const known = leftThere.get(arms);
  leftThere.set(
    arms,
    news.map((changes, i) => ({ ...known?.[i], ...Object.fromEntries(changes) })),
  );
}

/** What another window has left in a design here, and has `givenUp` since: nobody else may have typed it. */
function endedThere({ arms }: SpotDesign, givenUp: Partial<SpotDesign>): Loose[] {
  const shown = halvesOf(givenUp);
  return (leftThere.get(arms) ?? []).map((half, i) =>
    Object.fromEntries(Object.entries(half).filter(([name, value]) => same(value, shown[i][name]))),
  );
}

/**
 * Another window has opened the same design as it was saved, and may have edited it since. What it left as it was replaces
 * nothing that is typed here and not yet saved.
 */
function withTyped(mine: SpotDesign, theirs: SpotDesign, givenUp?: Partial<SpotDesign>): SpotDesign {
  // A new junction has never been saved.
  if (!mine.__savedSig) return theirs;
  const next = structuredClone(theirs);
  const saved = halvesOf(savedFields(theirs));
  const ended = givenUp ? endedThere(mine, givenUp) : [];
  const typed = [{ ...mine.arms }, Object.fromEntries(FIELDS.map((name) => [name, mine[name]]))] as Loose[];
  for (const [i, target] of [next.arms, next].entries()) {
    merge(typed[i], { ...saved[i], ...ended[i] }, saved[i]);
    merge(target as unknown as Loose, saved[i], typed[i]);
  }
  // What has been saved there comes with the junction's entry.
  return { ...next, __savedSig: mine.__savedSig };
}

/**
 * Brings into `state` what another window has written. `before` holds the parts that both started from, `theirs` what
 * has come since; gives those that this window now knows. What it works on (line, city, design) stays its own, but for
 * changes of the very same design.
 */
export function takeOver(
  state: AppState,
  before: Texts,
  theirs: Texts,
  mergeEntry?: MergeEntry,
): Map<string, string> {
  const known = new Map(theirs);
  known.delete('view');
  takeOverLists(state, before, theirs, mergeEntry);

  const settings = readPart(theirs.get('settings'));
  if (settings) {
    const { phaseScheme, minOverlapTime } = readWork(settings);
    const next = { phaseScheme, minOverlapTime };
    const own = readWork(readPart(before.get('settings')));
    for (const [name, value] of Object.entries(next) as [keyof typeof next, unknown][])
      if (value !== undefined && state[name] === own[name]) Object.assign(state, { [name]: value });
  }

  const { spot } = readWork({ spot: readPart(theirs.get('design')) });
  known.delete('opening');
  const was = (readPart(before.get('design')) ?? {}) as Partial<SpotDesign>;
  // One that was opened here a moment ago has to be told first: only the other window knows what is typed there.
  const isTold = !was.arms || (!!state.spot && isSameDesign(state.spot, was));
  if (spot && state.spot && isTold && isSameDesign(state.spot, spot)) {
    const [, givenUp] = (readPart(theirs.get('opening')) ?? []) as Opening;
    const next = theirs.has('opening') ? withTyped(state.spot, spot, givenUp) : spot;
    // Their record stays: by it the page knows that the same design is open.
    merge(state.spot.arms as Loose, (was.arms ?? {}) as Loose, next.arms as Loose);
    merge(state.spot as unknown as Loose, was as Loose, { ...next, arms: was.arms });
    noteLeft(state.spot, spot, was);
  } else known.delete('design');
  return known;
}
