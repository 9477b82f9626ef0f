/**
 * All rows of all accounts, as the data service last gave them. Keys and times are read first, then only the rows that
 * have changed since.
 */
import { answered } from '../reply.ts';
import { idOfRow } from '../sharing/creators.ts';
import type { TableClient } from '../table-client.ts';
import type { DataRow } from '../tables.ts';
import type { RowStore } from './row-store.ts';

export type DataTable = TableClient<'qv_data'>;

const PAGE = 1000;
/** So many rows are asked for at a time: about one megabyte of archive entries. */
const BATCH = 300;

/** Of other accounts' work that the signed-in one may not see, only what tells who made it is kept. */
export type CachedRow = DataRow & { slim?: true };

/** `account`: the id of the one whose row it is. Earlier versions of the program have not noted it. */
export type StoredRow = CachedRow & { account?: string };

type Head = Pick<DataRow, 'pk' | 'updated_at' | 'deleted'>;
const HEAD = 'pk,updated_at,deleted';

const isSame = (a: Head, b: Head): boolean => a.updated_at === b.updated_at && !!a.deleted === !!b.deleted;

/** A service gives rows in the order of their code points, and so does this. */
const byKey = (a: DataRow, b: DataRow): number => (a.pk < b.pk ? -1 : a.pk > b.pk ? 1 : 0);

const NOBODY: readonly DataRow[] = [];
const isMarked = ({ doc }: DataRow): boolean => !!(doc as { __shared?: unknown } | null)?.__shared;

const slimmed = ({ doc, ...row }: DataRow): CachedRow => {
  const { id } = doc as { id?: unknown };
  return { ...row, doc: id === undefined ? {} : { id }, slim: true };
};

interface CacheOptions {
  /** Where rows stay until the next start. */
  store?: RowStore;
  /** Whether the signed-in account may see this row of another's. */
  mayShow?: (row: DataRow) => boolean;
  /** The id of the account that has this name now: a later one may get it. */
  idOf?: (owner: string) => string;
}

export class RowCache {
  /** Each account's rows in the order of their keys, made anew only when one of them has changed. */
  private owners = new Map<string, { rows: Map<string, CachedRow>; sorted: CachedRow[] | null }>();
  private everything: readonly DataRow[] | null = null;
  /** The rows of each archive entry, by its id; another list whenever one of them has changed. */
  private holders = new Map<string, readonly CachedRow[]>();
  private marked: readonly DataRow[] | null = null;
  private readonly store: RowStore | undefined;
  private readonly mayShow: (row: DataRow) => boolean;
  private readonly idOf: (owner: string) => string;
  private hasLoaded = false;
  /** Whether all of the account's rows were read the last time, or only some. */
  isWhole = false;
  /** What has come of the account's rows before a reading was cut off: half of a work takes nobody's place. */
  private cutOff: DataRow[] = [];
  /** Those that the service has told the last time, and nothing has been written over since. */
  private told = new Set<string>();

  constructor({ store, mayShow = () => true, idOf = () => '' }: CacheOptions = {}) {
    this.store = store;
    this.mayShow = mayShow;
    this.idOf = idOf;
  }

  /** In the order of their keys. */
  all(): readonly DataRow[] {
    this.everything ??= [...this.owners.keys()]
      .map((owner) => `${owner}|`)
      .sort()
      .flatMap((start) => this.of(start.slice(0, -1)));
    return this.everything;
  }

  /** All accounts' rows of one archive entry: the same list until one of them changes. */
  holdersOf(id: string): readonly DataRow[] {
    return this.holders.get(id) ?? NOBODY;
  }

  /** Rows that are marked as shared: the same list until one of them changes. */
  shared(): readonly DataRow[] {
    this.marked ??= this.all().filter(isMarked);
    return this.marked;
  }

  /** An account's rows, in the order of their keys. */
  of(owner: string): readonly CachedRow[] {
    const own = this.owners.get(owner);
    if (!own) return [];
    own.sorted ??= [...own.rows.values()].sort(byKey);
    return own.sorted;
  }

  get(owner: string, key: string): CachedRow | undefined {
    return this.owners.get(owner)?.rows.get(`${owner}|${key}`);
  }

  isTold(pk: string): boolean {
    return this.told.has(pk);
  }

  get size(): number {
    let size = 0;
    for (const { rows } of this.owners.values()) size += rows.size;
    return size;
  }

  replace(rows: readonly DataRow[]): void {
    this.owners.clear();
    this.holders.clear();
    this.marked = null;
    this.everything = null;
    this.put(rows);
  }

  private put(rows: readonly CachedRow[], gone: readonly CachedRow[] = []): void {
    if (rows.length || gone.length) this.everything = null;
    for (const row of gone) this.change(row, null);
    for (const row of rows) this.change(row, row);
  }

  private change({ owner, pk }: CachedRow, row: CachedRow | null): void {
    const own = this.owners.get(owner) ?? { rows: new Map<string, CachedRow>(), sorted: null };
    const before = own.rows.get(pk);
    this.owners.set(owner, own);
    own.sorted = null;
    if (row) own.rows.set(pk, row);
    else own.rows.delete(pk);
    if ((before && isMarked(before)) || (row && isMarked(row))) this.marked = null;
    for (const id of new Set([before, row].flatMap((one) => (one?.kind === 'point' ? idOfRow(one) : [])))) {
      const others = this.holdersOf(id).filter((other) => other.pk !== pk);
      const stays = row && !row.deleted && idOfRow(row) === id;
      this.holders.set(id, stays ? [...others, row].sort(byKey) : others);
    }
  }

  private async keep(rows: readonly CachedRow[], gone: readonly CachedRow[] = []): Promise<void> {
    const keys = gone.map(({ pk }) => pk);
    const stored = rows.map((row): StoredRow => ({ ...row, account: this.idOf(row.owner) }));
    if (rows.length || keys.length) await this.store?.write(stored, keys).catch(() => undefined);
  }

  /** What has just been written to the service. */
  async add(rows: readonly DataRow[]): Promise<void> {
    for (const { pk } of rows) this.told.delete(pk);
    this.put(rows);
    await this.keep(rows);
  }

  /** What this machine remembers of an account's rows. It forgets those of an earlier one that had the same name. */
  async recall(owner: string, isHis: (account: string) => boolean): Promise<void> {
    const rows = (await this.store?.of(owner).catch(() => [])) ?? [];
    const isOthers = ({ account }: StoredRow): boolean => !!account && !isHis(account);
    this.put(rows.filter((row) => !row.slim && !isOthers(row)));
    await this.keep([], rows.filter(isOthers));
  }

  /** Reads what has changed of an account's rows since the last time. A failure leaves all as it was. */
  async readOwn(table: DataTable, owner: string): Promise<void> {
    const heads = await headsWith(table, 'owner', [owner]);
    const there = new Map(heads.map((head) => [head.pk, head]));
    const held = this.of(owner);
    const come = this.cutOff.filter((row) => there.has(row.pk) && isSame(row, there.get(row.pk)!));
    this.cutOff = come;
    for await (const part of changedRows(table, heads, [...held, ...come])) come.push(...part);
    this.cutOff = [];
    const gone = held.filter(({ pk }) => !there.has(pk));
    this.put(come, gone);
    this.told = new Set(there.keys());
    this.isWhole = true;
    await this.keep(come, gone);
  }

  /** Reads those of an account's rows again that have changed, and tells whether any has. */
  async readSome(table: DataTable, owner: string, keys: readonly string[]): Promise<boolean> {
    const heads = await headsWith(table, 'pk', keys);
    const changed: DataRow[] = [];
    for await (const part of changedRows(table, heads, this.of(owner))) changed.push(...part);
    this.isWhole = false;
    await this.add(changed);
    this.told = new Set(heads.map(({ pk }) => pk));
    return changed.length > 0;
  }

  /** Reads what has changed of all others' rows. They are many: each part counts as soon as it has come. */
  async readOthers(table: DataTable, owner: string): Promise<void> {
    if (!this.hasLoaded) {
      const stored = (await this.store?.all().catch(() => [])) ?? [];
      this.put(stored.filter((row) => row.owner !== owner));
      this.hasLoaded = true;
    }
    const isOthers = ({ pk }: Head): boolean => !pk.startsWith(`${owner}|`);
    const held = this.all().filter(isOthers);
    const heads = (await headsBeside(table, held)).filter(isOthers);
    const there = new Set(heads.map(({ pk }) => pk));
    const gone = held.filter(({ pk }) => !there.has(pk));
    for await (const part of changedRows(table, heads, held, this.mayShow)) {
      const rows = part.map((row) => (this.mayShow(row) ? row : slimmed(row)));
      this.put(rows);
      await this.keep(rows);
    }
    this.put([], gone);
    await this.keep([], gone);
  }
}

/** Reads the rows that differ from those held, a part at a time. `isWanted`: which of those without contents are asked for. */
async function* changedRows(
  table: DataTable,
  heads: readonly Head[],
  held: readonly CachedRow[],
  isWanted: (row: DataRow) => boolean = () => true,
): AsyncGenerator<DataRow[]> {
  const known = new Map(held.map((row) => [row.pk, row]));
  const changed = heads.filter((head) => {
    const row = known.get(head.pk);
    return !row || !isSame(head, row) || (row.slim && isWanted(row));
  });
  for (let i = 0; i < changed.length; i += BATCH) {
    const keys = changed.slice(i, i + BATCH).map(({ pk }) => pk);
    yield await answered(table.select('*').in('pk', keys));
  }
}

async function headsWith(
  table: DataTable,
  column: 'pk' | 'owner',
  values: readonly string[],
): Promise<Head[]> {
  return (await answered(table.select(HEAD).in(column, values))) as Head[];
}

async function allHeads(table: DataTable): Promise<Head[]> {
  const heads: Head[] = [];
  for (let first = 0; ; first += PAGE) {
    const selection = table.select(HEAD).order('pk');
    const page = (await answered(selection.range(first, first + PAGE - 1))) as Head[];
    heads.push(...page.filter(({ pk }) => pk));
    if (page.length < PAGE) return heads;
  }
}

/**
 * The heads of all rows. An account that is renamed between two pages takes its rows to another place in their order, and
 * others move up: rows that are held and missing are asked for by their keys. Those that have gone may stand elsewhere.
 */
async function headsBeside(table: DataTable, held: readonly DataRow[]): Promise<Head[]> {
  for (let keys = held.map(({ pk }) => pk); ; ) {
    const heads = new Map((await allHeads(table)).map((head) => [head.pk, head]));
    const missing = keys.filter((pk) => !heads.has(pk));
    const found = missing.length ? await headsWith(table, 'pk', missing) : [];
    for (const head of found) heads.set(head.pk, head);
    if (found.length === missing.length) return [...heads.values()];
    keys = keys.filter((pk) => heads.has(pk));
  }
}
