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
  private hasLoaded = false;
  /** Whether all of the account's rows were read the last time, or only some. */
  isWhole = false;
  /** Those that the service has told the last time, and nothing has been written over since. */
  private told = new Set<string>();

  constructor({ store, mayShow = () => true }: CacheOptions = {}) {
    this.store = store;
    this.mayShow = mayShow;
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
    if (rows.length || keys.length) await this.store?.write(rows, keys).catch(() => undefined);
  }

  /** What has just been written to the service. */
  async add(rows: readonly DataRow[]): Promise<void> {
    for (const { pk } of rows) this.told.delete(pk);
    this.put(rows);
    await this.keep(rows);
  }

  /** What this machine remembers of an account's rows. */
  async recall(owner: string): Promise<void> {
    const rows = (await this.store?.of(owner).catch(() => [])) ?? [];
    this.put(rows.filter(({ slim }) => !slim));
  }

  /** Reads what has changed of an account's rows since the last time. A failure leaves all as it was. */
  async readOwn(table: DataTable, owner: string): Promise<void> {
    const heads = await headsWith(table, 'owner', [owner]);
    const there = new Set(heads.map(({ pk }) => pk));
    const held = this.of(owner);
    const changed = await this.fetch(table, heads, held);
    const gone = held.filter(({ pk }) => !there.has(pk));
    this.put(changed, gone);
    this.told = there;
    this.isWhole = true;
    await this.keep(changed, gone);
  }

  /** Reads those of an account's rows again that have changed, and tells whether any has. */
  async readSome(table: DataTable, owner: string, keys: readonly string[]): Promise<boolean> {
    const heads = await headsWith(table, 'pk', keys);
    const changed = await this.fetch(table, heads, this.of(owner));
    this.isWhole = false;
    await this.add(changed);
    this.told = new Set(heads.map(({ pk }) => pk));
    return changed.length > 0;
  }

  /** Reads what has changed of all others' rows. */
  async readOthers(table: DataTable, owner: string): Promise<void> {
    if (!this.hasLoaded) {
      const own = this.owners.get(owner);
      const stored = (await this.store?.all().catch(() => [])) ?? [];
      this.put(stored.filter((row) => row.owner !== owner || !own));
      this.hasLoaded = true;
    }
    const isOwn = ({ pk }: Head): boolean => pk.startsWith(`${owner}|`);
    const heads = (await allHeads(table)).filter((head) => !isOwn(head));
    const there = new Set(heads.map(({ pk }) => pk));
    const held = this.all().filter((row) => !isOwn(row));
    const changed = await this.fetch(table, heads, held, (row) => (this.mayShow(row) ? row : slimmed(row)));
    const gone = held.filter(({ pk }) => !there.has(pk));
    this.put(changed, gone);
    await this.keep([], gone);
  }

  /** Gives the rows that differ. Others' are many: each part is kept as soon as it has come. */
  private async fetch(
    table: DataTable,
    heads: readonly Head[],
    held: readonly CachedRow[],
    reduce?: (row: DataRow) => CachedRow,
  ): Promise<CachedRow[]> {
    const known = new Map(held.map((row) => [row.pk, row]));
    const changed = heads.filter((head) => {
      const row = known.get(head.pk);
      return !row || !isSame(head, row) || (row.slim && (!reduce || this.mayShow(row)));
    });
    const rows: CachedRow[] = [];
    for (let i = 0; i < changed.length; i += BATCH) {
      const keys = changed.slice(i, i + BATCH).map(({ pk }) => pk);
      const found = await answered(table.select('*').in('pk', keys));
      const part = reduce ? found.map(reduce) : found;
      if (reduce) await this.keep(part);
      rows.push(...part);
    }
    return rows;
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
  const heads = new Map<string, Head>();
  for (let first = 0; ; first += PAGE) {
    const selection = table.select(HEAD).order('pk');
    const page = (await answered(selection.range(first, first + PAGE - 1))) as Head[];
    for (const head of page) if (head.pk) heads.set(head.pk, head);
    if (page.length < PAGE) return [...heads.values()];
  }
}
