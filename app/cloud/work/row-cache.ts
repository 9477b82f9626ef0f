/**
 * All rows of all accounts, as the data service last gave them. Keys and times are read first, then only the rows that
 * have changed since.
 */
import { answered } from '../reply.ts';
import type { TableClient } from '../table-client.ts';
import type { DataRow } from '../tables.ts';

export type DataTable = TableClient<'qv_data'>;

const PAGE = 1000;
/** So many rows are asked for at a time: about one megabyte of archive entries. */
const BATCH = 300;

type Head = Pick<DataRow, 'pk' | 'updated_at' | 'deleted'>;
const HEAD = 'pk,updated_at,deleted';

const isSame = (a: Head, b: Head | undefined): boolean =>
  !!b && a.updated_at === b.updated_at && !!a.deleted === !!b.deleted;

/** A service gives rows in the order of their code points, and so does this. */
const byKey = (a: DataRow, b: DataRow): number => (a.pk < b.pk ? -1 : a.pk > b.pk ? 1 : 0);

export class RowCache {
  private owners = new Map<string, Map<string, DataRow>>();
  private sorted: DataRow[] | null = null;

  /** In the order of their keys. */
  all(): readonly DataRow[] {
    this.sorted ??= [...this.owners.values()].flatMap((rows) => [...rows.values()]).sort(byKey);
    return this.sorted;
  }

  /** An account's rows, in the order of their keys. */
  of(owner: string): DataRow[] {
    return [...(this.owners.get(owner)?.values() ?? [])].sort(byKey);
  }

  get size(): number {
    return this.all().length;
  }

  replace(rows: readonly DataRow[]): void {
    this.owners.clear();
    this.add(rows);
  }

  add(rows: readonly DataRow[]): void {
    for (const row of rows) {
      const own = this.owners.get(row.owner) ?? new Map<string, DataRow>();
      this.owners.set(row.owner, own.set(row.pk, row));
    }
    this.sorted = null;
  }

  /** Reads what has changed since the last time: everything, or one account's rows. A failure leaves all as it was. */
  async read(table: DataTable, owner?: string): Promise<void> {
    const heads = owner === undefined ? await allHeads(table) : await headsWith(table, 'owner', [owner]);
    const held = owner === undefined ? this.all() : this.of(owner);
    const changed = await this.fetch(table, heads, held);
    const there = new Set(heads.map(({ pk }) => pk));
    for (const row of held) if (!there.has(row.pk)) this.owners.get(row.owner)?.delete(row.pk);
    this.add(changed);
  }

  /** Reads whether some of an account's rows have changed. */
  async readSome(table: DataTable, owner: string, keys: readonly string[]): Promise<void> {
    const heads = await headsWith(table, 'pk', keys);
    this.add(await this.fetch(table, heads, this.of(owner)));
  }

  private async fetch(
    table: DataTable,
    heads: readonly Head[],
    held: readonly DataRow[],
  ): Promise<DataRow[]> {
    const known = new Map(held.map((row) => [row.pk, row]));
    const changed = heads.filter((head) => !isSame(head, known.get(head.pk))).map(({ pk }) => pk);
    const rows: DataRow[] = [];
    for (let i = 0; i < changed.length; i += BATCH)
      rows.push(...(await answered(table.select('*').in('pk', changed.slice(i, i + BATCH)))));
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
