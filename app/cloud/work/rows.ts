/** The rows in which the data service keeps an account's work. Pure. */
import type { Line } from '../../core/model/line.ts';
import { isRecord } from '../../core/model/sound-records.ts';
import { withoutDeleted } from '../merging/lines.ts';
import type { DataRow } from '../tables.ts';
import type { RowHead } from './align.ts';

/** Whose rows they are: the key made of the account's user name, and the name to show. */
export interface RowOwner {
  key: string;
  name: string;
}

type Kind = DataRow['kind'];

/** An object's key within its account: `line|L1`. */
export const objectKey = ({ kind, obj_key }: Pick<DataRow, 'kind' | 'obj_key'>): string =>
  `${kind}|${obj_key}`;

export const headOf = ({ updated_at, deleted }: Pick<DataRow, 'updated_at' | 'deleted'>): RowHead => ({
  at: Date.parse(updated_at) || 0,
  deleted: !!deleted,
});

/**
 * In a row's document: the latest edit of each machine from which it was made, by its time. Older versions of the program
 * hand it on as they find it.
 */
const SEEN = '__seen';
/** Beside them, in a document that was made anew: when the former one was deleted. No machine is called so. */
export const DELETION = 'deletion';
const MOST_MACHINES = 12;
type Seen = Record<string, number>;

export const seenIn = (doc: unknown): Seen => {
  const seen = isRecord(doc) ? doc[SEEN] : undefined;
  return isRecord(seen) ? (seen as Seen) : {};
};

/**
 * Of an object that has become one with another: what that has of it. The row of its deletion tells it, and so does one that
 * was written over that with an edit from elsewhere.
 */
export const GIVEN = '__given';
export const givenIn = (doc: unknown): object | undefined => {
  const given = isRecord(doc) ? doc[GIVEN] : undefined;
  return isRecord(given) ? given : undefined;
};

const contents = new WeakMap<object, object>();

/** The object itself, without what only rows have: always the same for the same document. */
export function contentOf<T extends object>(doc: T): T {
  if (!(SEEN in doc)) return doc;
  let content = contents.get(doc);
  if (!content) {
    const { [SEEN]: _, [GIVEN]: __, ...rest } = doc as Record<string, unknown>;
    content = rest;
    contents.set(doc, content);
  }
  return content as T;
}

/** The document of a row that a machine writes over another one. */
export function signed(doc: object, former: DataRow | undefined, machine: string, at: number): object {
  const seen = former?.deleted ? { [DELETION]: headOf(former).at } : seenIn(former?.doc);
  const others = Object.entries(seen).filter(([name]) => name !== machine);
  const latest = others.sort(([, a], [, b]) => b - a).slice(0, MOST_MACHINES);
  const given = givenIn(former?.doc);
  return {
    ...(given && { [GIVEN]: given }),
    ...doc,
    [SEEN]: { ...Object.fromEntries(latest), [machine]: at },
  };
}

/** Without a document, the row of a deletion. */
export function rowOf(
  owner: RowOwner,
  key: string,
  { at, name, doc, deleted = !doc }: { at: number; name: string; doc: object | null; deleted?: boolean },
): DataRow {
  const cut = key.indexOf('|');
  return {
    pk: `${owner.key}|${key}`,
    owner: owner.key,
    owner_name: owner.name,
    kind: key.slice(0, cut) as Kind,
    obj_key: key.slice(cut + 1),
    name,
    doc: doc ?? {},
    updated_at: new Date(at).toISOString(),
    deleted,
  };
}

/** The marks in a document that name the account, by its new key. Gives the same document when there are none. */
export function renamedDocument<T extends object>(doc: T, from: string, to: string): T {
  const names = ['__creator', '__shareBy'].filter((name) => {
    const value = (doc as Record<string, unknown>)[name];
    return typeof value === 'string' && value.trim().toLowerCase() === from;
  });
  return names.length ? { ...doc, ...Object.fromEntries(names.map((name) => [name, to])) } : doc;
}

/**
 * Brings an account's rows under its new key. `write` goes to the service first, then `remove` goes from it. Where both
 * keys have a row, the later one stays, so that it can be done as often as rows turn up under the former key.
 */
export function moveRows(
  rows: readonly DataRow[],
  from: string,
  to: RowOwner,
): { write: DataRow[]; remove: string[] } {
  const held = new Map(
    rows.filter(({ owner }) => owner === to.key).map((row) => [objectKey(row), headOf(row).at]),
  );
  const former = rows.filter(({ owner }) => owner === from && from !== to.key);
  return {
    write: former
      .filter((row) => headOf(row).at > (held.get(objectKey(row)) ?? 0))
      .map((row) => ({
        ...row,
        pk: `${to.key}|${objectKey(row)}`,
        owner: to.key,
        owner_name: to.name,
        doc: isRecord(row.doc) ? renamedDocument(row.doc, from, to.key) : row.doc,
      })),
    remove: former.map(({ pk }) => pk),
  };
}

const sizeOf = (rows: readonly DataRow[]): number => new Blob([JSON.stringify(rows)]).size;

/**
 * As if saved a moment earlier, so that the whole version follows from here, and marked: whoever reads it keeps the plan
 * history that he holds.
 */
function withoutHistory(row: DataRow): DataRow {
  const { history, ...doc } = row.doc as { history?: unknown };
  const updated_at = new Date(headOf(row).at - 1).toISOString();
  return history ? { ...row, doc: { ...doc, __historyStays: true }, updated_at } : row;
}

/**
 * What can be sent of one save when there is only room for so many bytes: all of it or nothing. Half of it would show
 * others an arterial whose junctions run something else.
 */
export function rowsThatFit(rows: readonly DataRow[], room: number): readonly DataRow[] {
  return [rows, rows.map(withoutHistory)].find((all) => sizeOf(all) <= room) ?? [];
}

interface WithHistory extends Pick<Line, 'history' | 'historyCleared' | 'historyDeleted'> {
  __historyStays?: boolean;
}

/** Gives a line that came without its plan history the one held here, as far as that wasn't deleted there. */
export function keepHistory(line: WithHistory, held: WithHistory | undefined): void {
  if (!line.__historyStays) return;
  const own = line.history ?? [];
  const known = new Set(own.filter(isRecord).map(({ id }) => id));
  const others = (held?.history ?? []).filter(isRecord).filter(({ id }) => !known.has(id));
  line.history = [...withoutDeleted(others, line), ...own];
  if (held && !held.__historyStays) delete line.__historyStays;
}
