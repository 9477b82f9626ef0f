/** How all accounts' rows come to a machine over a bad line, and while they are moving. */
import { expect, test } from 'vitest';
import { memoryTable } from './random-days.testing.ts';
import { type DataTable, RowCache } from './row-cache.ts';
import { moveRows, rowOf } from './rows.ts';

const CUT = { data: null, error: { message: 'cut' } };

async function serviceWith(owner: string, count: number) {
  const table = memoryTable();
  const rows = Array.from({ length: count }, (_, i) =>
    rowOf({ key: owner, name: owner }, `point|${i}`, { at: 5, name: '', doc: { id: `${i}` } }),
  );
  await table.upsert(rows, { onConflict: 'pk' });
  return { table, rows };
}

/** Gives the contents of so many parts, then none. Notes how many rows were asked for. */
function lineFor(table: DataTable, parts: number, asked: number[]): DataTable {
  // Only contents are counted and cut: keys and times are asked for by other columns, so a reading
  // always learns first what it lacks.
  let left = parts;
  const select = (columns: string) => {
    const selection = table.select(columns);
    if (columns !== '*') return selection;
    return {
      in(column: 'pk', keys: string[]) {
        asked.push(keys.length);
        // The count is compared before it falls, so with `parts` 1 the first request is answered
        // and the second is cut.
        return left-- > 0 ? selection.in(column, keys) : Promise.resolve(CUT);
      },
    };
  };
  return { select } as unknown as DataTable;
}

// Of 700 rows the first 300 come and the next request fails. `readOthers` has put that part in
// already, while `readOwn` keeps it aside until the rest is there, so the size is still 0.
test.each([
  ["colleagues' rows count as they come", 'readOthers', 'han', 300],
  ['own rows count when they are all there', 'readOwn', 'li', 0],
] as const)('%s, and what has come is not asked for again', async (_, read, reader, counted) => {
  const { table } = await serviceWith('li', 700);
  const [cache, asked] = [new RowCache(), [] as number[]];
  await expect(cache[read](lineFor(table, 1, asked), reader)).rejects.toThrow();
  expect(cache.size).toBe(counted);
  await cache[read](lineFor(table, 9, asked), reader);
  // The first reading asks for 300 and 300, the second only for the 400 still lacking, as 300 and
  // 100.
  expect([cache.size, asked]).toEqual([700, [300, 300, 300, 100]]);
});

test('nobody’s rows are missing while a colleague is renamed between two pages', async () => {
  const { table, rows } = await serviceWith('zhao', 900);
  const others = await serviceWith('wang', 900);
  await table.upsert(others.rows, { onConflict: 'pk' });
  const cache = new RowCache();
  // The cache must hold zhao's rows beforehand, as only held keys can be noticed as missing.
  await cache.readOthers(table, 'han');
  let pages = 0;
  const select = (columns: string) => {
    const selection = table.select(columns) as object;
    const order = () => ({
      async range(first: number, last: number) {
        // Page one gave wang's 900 rows and 100 of zhao's. Now an's 900 come before them, so page
        // two starts within wang's and shows none of an's. The 800 of zhao's that are missing and
        // not found by key make the cache read all pages again.
        if (++pages === 2) {
          const { write, remove } = moveRows(rows, 'zhao', { key: 'an', name: 'An' });
          await table.upsert(write, { onConflict: 'pk' });
          await table.delete().in('pk', remove);
        }
        return table.select(columns).order('pk').range(first, last);
      },
    });
    return { ...selection, order };
  };
  await cache.readOthers({ select } as unknown as DataTable, 'han');
  expect(['an', 'wang', 'zhao'].map((owner) => cache.of(owner).length)).toEqual([900, 900, 0]);
});
