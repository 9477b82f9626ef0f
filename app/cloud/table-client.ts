/**
 * Reading and writing the service's tables:
 *
 *     const { data, error } = await database.from('qv_data').select('pk,updated_at').order('pk').range(0, 999);
 *     const { error } = await database.from('qv_orgs').upsert(rows, { onConflict: 'id' });
 *     const { error } = await database.from('qv_accounts').delete().in('id', ids);
 */
import { groupBy } from '../core/kit/groups.ts';
import { type CloudReply, replyOf } from './reply.ts';
import { CLOUD_TABLES, type CloudRows, type TableName } from './tables.ts';
import type { Transport } from './transport.ts';

/** Many servers take no address of more than 8 KB. */
const MAX_LIST = 6000;
/** Large writes go out in parts: neither the page nor the service is busy for long with one of them. */
const MAX_PART = 1 << 20;

/** Joins texts by commas into as few as the limit allows; one that is longer stands alone. */
function* joined(texts: Iterable<string>, limit: number): Generator<string> {
  let part = '';
  for (const text of texts) {
    if (part && part.length + text.length > limit) {
      yield part;
      part = '';
    }
    part += part ? `,${text}` : text;
  }
  if (part) yield part;
}

function* asJson(rows: readonly object[]): Generator<string> {
  for (const row of rows) yield JSON.stringify(row);
}

const alike = (rows: readonly object[]): Iterable<object[]> =>
  groupBy(rows, (row) => Object.keys(row).sort().join()).values();

const quoted = (value: string) => encodeURIComponent(`"${value.replace(/["\\]/g, '\\$&')}"`);

/** The conditions that name these values, as many as one address can hold each. */
function conditions(column: string, values: readonly string[]): string[] {
  const named = [...new Set(values)].map(quoted);
  return [...joined(named, MAX_LIST)].map((list) => `${column}=in.(${list})`);
}

class Selection<T> implements PromiseLike<CloudReply<T[]>> {
  private readonly send: Transport;
  private readonly table: TableName;
  private readonly columns: string;
  private ordered: { column: string; ascending: boolean } | null = null;
  private span: { offset: number; limit: number } | null = null;
  private wanted: string[] | null = null;

  constructor(send: Transport, table: TableName, columns: string) {
    this.send = send;
    this.table = table;
    this.columns = columns;
  }

  order(column: keyof T & string, { ascending = true } = {}): this {
    this.ordered = { column, ascending };
    return this;
  }

  /** From the first to the last position, both included. Without a range every row is read. */
  range(first: number, last: number): this {
    this.span = { offset: first, limit: last - first + 1 };
    return this;
  }

  /** Only rows with one of these values; their order is that of the values, and no range applies. */
  in(column: keyof T & string, values: readonly string[]): this {
    this.wanted = conditions(column, values);
    return this;
  }

  private async page(more: string): Promise<{ rows: T[]; total: number }> {
    const { column, ascending } = this.ordered ?? { column: CLOUD_TABLES[this.table].key, ascending: true };
    const address = `select=${this.columns}&order=${column}.${ascending ? 'asc' : 'desc'}${more}`;
    const { text, headers } = await this.send(`database/${this.table}?${address}`, {
      headers: { Prefer: 'count=exact' },
    });
    const rows: unknown = JSON.parse(text);
    if (!Array.isArray(rows)) throw new SyntaxError('no list of rows');
    return { rows, total: Number(headers.get('Content-Range')?.split('/')[1]) || 0 };
  }

  /** Some services give no more than a number of rows at once, whatever was asked for. */
  private async everything(condition: string): Promise<T[]> {
    const found: T[] = [];
    for (;;) {
      const { rows, total } = await this.page(`${condition}${found.length ? `&offset=${found.length}` : ''}`);
      found.push(...rows);
      if (!rows.length || found.length >= total) return found;
    }
  }

  // biome-ignore lint/suspicious/noThenProperty: a selection is awaited when it is complete
  then<A = CloudReply<T[]>, B = never>(
    done?: ((reply: CloudReply<T[]>) => A | PromiseLike<A>) | null,
    failed?: ((reason: unknown) => B | PromiseLike<B>) | null,
  ): Promise<A | B> {
    return replyOf(async () => {
      if (this.wanted) {
        const found: T[] = [];
        for (const condition of this.wanted) found.push(...(await this.everything(`&${condition}`)));
        return found;
      }
      if (!this.span) return this.everything('');
      const { offset, limit } = this.span;
      return (await this.page(`&offset=${offset}&limit=${limit}`)).rows;
    }).then(done, failed);
  }
}

export class TableClient<N extends TableName> {
  private readonly send: Transport;
  private readonly table: N;

  constructor(send: Transport, table: N) {
    this.send = send;
    this.table = table;
  }

  select(columns?: '*'): Selection<CloudRows[N]>;
  select(columns: string): Selection<Partial<CloudRows[N]>>;
  select(columns = '*'): Selection<CloudRows[N]> {
    return new Selection(this.send, this.table, columns.replace(/\s/g, ''));
  }

  /**
   * Lays each row over the stored one of the same key, or adds it. Columns that a row does not carry keep what is
   * stored; rows that carry different ones go out apart, because a table service fills a batch to equal columns.
   */
  upsert(
    rows: readonly Partial<CloudRows[N]>[],
    { onConflict, keepalive }: { onConflict: keyof CloudRows[N] & string; keepalive?: boolean },
  ): Promise<CloudReply<null>> {
    return replyOf(async () => {
      for (const group of alike(rows))
        for (const part of joined(asJson(group), MAX_PART))
          await this.send(`database/${this.table}?on_conflict=${onConflict}`, {
            method: 'POST',
            headers: { Prefer: 'resolution=merge-duplicates' },
            body: `[${part}]`,
            keepalive,
          });
      return null;
    });
  }

  delete(): {
    in(column: keyof CloudRows[N] & string, values: readonly string[]): Promise<CloudReply<null>>;
  } {
    return {
      in: (column, values) =>
        replyOf(async () => {
          for (const condition of conditions(column, values))
            await this.send(`database/${this.table}?${condition}`, { method: 'DELETE' });
          return null;
        }),
    };
  }
}
