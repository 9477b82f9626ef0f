/**
 * The work state in parts that are stored apart, so that an edit writes little. Each is JSON text under a key:
 * `settings`, `view` (what this window works on, and which way that arterial is to be coordinated), `design`, `order` (the
 * ids in each list), and the records of the lists. Pure.
 */
import { groupBy } from '../kit/groups.ts';
import { asStored } from '../model/limits.ts';
import type { Line } from '../model/line.ts';
import { isRecord } from '../model/sound-records.ts';
import { seedHash } from './seed-rules.ts';
import type { WorkspacePayload } from './work-state.ts';

export const LISTS = ['lines', 'savedPlans', 'spotLedger'] as const;
export type ListName = (typeof LISTS)[number];
export type Texts = ReadonlyMap<string, string>;
/** New texts by key; null where a part has gone. */
export type Changes = Map<string, string | null>;

type Loose = Record<string, unknown>;

/** The keys of the lines' plan histories begin with it. */
export const HISTORY = 'history/';

/** Tells whose work it is. */
export const OWNER = 'cloud';

/**
 * Tells for whom a window has written on leaving, without having read what others had written before: one that has gone on
 * with another account must not take it for its own.
 */
export const LEFT = 'left';

/** Thousands of small rows make a slow start, so that plans and archive entries are stored in this many groups. */
const GROUPS = 128;

export interface Part {
  key: string;
  /** The list that its records belong to. */
  list?: ListName;
  /**
   * Tells one state of the part from the next without looking into its records; nothing when only the text can
   * tell. A record changed in place keeps its mark.
   */
  marks?: readonly unknown[];
  /** The records that it tells something of. */
  records?: readonly unknown[];
  text(): string;
}

const idOf = (record: unknown): string => String((record as Loose).id);

const keys = new Map<string, string>();

function partKey(list: ListName, id: string): string {
  if (list === 'lines') return `${list}/${id}`;
  // It is asked for each record twice a second.
  let key = keys.get(list + id);
  if (!key) {
    key = `${list}/${Number(seedHash(id)) % GROUPS}`;
    keys.set(list + id, key);
  }
  return key;
}

/** A line's plan history is stored apart: it is many times as long as the line, and seldom changes. */
export function recordText(record: unknown): string {
  return JSON.stringify(
    isRecord(record) && record.history ? { ...asStored(record), history: undefined } : record,
  );
}

const listText = (records: readonly unknown[]): string => `[${records.map(recordText).join(',')}]`;

/** Its snapshots never change, but for the newest. */
const snapshotMark = (snapshot: unknown): unknown =>
  isRecord(snapshot) && snapshot.id ? `${snapshot.id} ${snapshot.ts}` : snapshot;

function recordParts(work: WorkspacePayload, list: ListName): Part[] {
  const groups = groupBy<unknown, string>(work[list], (record) => partKey(list, idOf(record)));
  return [...groups].map(([key, records]) => ({
    key,
    list,
    records,
    marks: records,
    text: () => listText(records),
  }));
}

function historyParts(work: WorkspacePayload): Part[] {
  return work.lines.flatMap((line) => {
    const { id, history } = line;
    if (!history) return [];
    const marks = [...history.map(snapshotMark), history.at(-1)];
    return { key: HISTORY + id, records: [line], marks, text: () => JSON.stringify(history) };
  });
}

/** The parts of a package; that of the current line has no marks, since most edits are made there. */
export function partsOf(work: WorkspacePayload): Part[] {
  const { lines, savedPlans, spotLedger, spot, at, ...rest } = work;
  const { currentLineId, city, direction, outWeight, inWeight, ...settings } = rest;
  const current = currentLineId && partKey('lines', currentLineId);
  return [
    { key: 'settings', text: () => JSON.stringify(settings) },
    { key: 'view', text: () => JSON.stringify({ currentLineId, city, direction, outWeight, inWeight }) },
    ...(spot ? [{ key: 'design', text: () => JSON.stringify(spot) }] : []),
    ...LISTS.flatMap((list) => recordParts(work, list)).map((part) =>
      part.key === current ? { ...part, marks: undefined } : part,
    ),
    ...historyParts(work),
    {
      key: 'order',
      marks: LISTS.flatMap((list): readonly unknown[] => work[list]),
      text: () => JSON.stringify(Object.fromEntries(LISTS.map((list) => [list, work[list].map(idOf)]))),
    },
  ];
}

/** A part as stored; nothing when its text is damaged. */
export function readPart(text: string | null | undefined): unknown {
  try {
    return text ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

export function readRecords(text: string | null | undefined): Loose[] {
  const records = readPart(text);
  return Array.isArray(records) ? records.filter(isRecord) : [];
}

/** Whether records stand in a part of this key, their histories, or which there are. */
export const isOfRecords = (key: string): boolean =>
  key === 'order' || key.startsWith(HISTORY) || LISTS.some((list) => key.startsWith(`${list}/`));

/** The records that stand in one part with this one, by their ids; freshly parsed. */
export function recordsBeside(texts: Texts, list: ListName, id: string): Map<string, Loose> {
  return new Map(readRecords(texts.get(partKey(list, id))).map((record) => [idOf(record), record]));
}

/** The ids in each list. */
export function orderOf(texts: Texts): Record<ListName, string[]> | null {
  const order = readPart(texts.get('order'));
  if (!isRecord(order)) return null;
  const ids = (list: ListName) => (Array.isArray(order[list]) ? order[list].map(String) : []);
  return { lines: ids('lines'), savedPlans: ids('savedPlans'), spotLedger: ids('spotLedger') };
}

/** The package that was divided into these parts, freshly parsed, without histories; nothing when there is none. */
export function joinParts(texts: Texts): Loose | null {
  const order = orderOf(texts);
  if (!order) return null;
  const work: Loose = { spot: readPart(texts.get('design')) };
  for (const key of ['settings', 'view']) Object.assign(work, readPart(texts.get(key)));
  for (const list of LISTS) {
    const keys = [...new Set(order[list].map((id) => partKey(list, id)))];
    const found = groupBy(
      keys.flatMap((key) => readRecords(texts.get(key))),
      idOf,
    );
    work[list] = order[list].flatMap((id) => found.get(id)?.shift() ?? []);
  }
  return work;
}

/** Gives the lines their histories, before whatever has come since. Gives way after each. */
export function* joinHistories(lines: readonly Line[], texts: Texts): Generator<void> {
  for (const line of lines) {
    const history = readPart(texts.get(HISTORY + line.id));
    if (Array.isArray(history)) line.history = [...history, ...(line.history ?? [])];
    yield;
  }
}

/** The records in these parts, freshly parsed; lines have their histories from `before` where those stand in no part. */
export function readLists(texts: Texts, before: Texts): Pick<WorkspacePayload, ListName> {
  const [lines, savedPlans, spotLedger] = LISTS.map((list) =>
    [...texts].flatMap(([key, text]) => (key.startsWith(`${list}/`) ? readRecords(text) : [])),
  );
  const work = { lines, savedPlans, spotLedger } as unknown as Pick<WorkspacePayload, ListName>;
  Array.from(joinHistories(work.lines, new Map([...before, ...texts])));
  return work;
}
