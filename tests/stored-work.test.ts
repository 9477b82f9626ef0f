/**
 * Every work state in tests/stored was written by an earlier version. Later versions open them all and lose
 * nothing. Add one whenever the stored records have grown; never change an old one.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from './support.ts';

const folder = join(import.meta.dirname, 'stored');

/** What the page calculates again when it sees fit. */
const DERIVED = new Set(['solution', 'greenTime']);

/** Places at which `after` lacks what `before` held. */
function lost(before: unknown, after: unknown, place = ''): string[] {
  if (typeof before !== 'object' || before === null || typeof after !== 'object' || after === null)
    return Object.is(before, after) ? [] : [`${place}: ${JSON.stringify(before)} → ${JSON.stringify(after)}`];
  return Object.entries(before).flatMap(([key, value]) =>
    DERIVED.has(key) ? [] : lost(value, (after as Record<string, unknown>)[key], `${place}/${key}`),
  );
}

for (const file of readdirSync(folder)) {
  test(`${file} opens and loses nothing`, async ({ open }) => {
    const before = JSON.parse(readFileSync(join(folder, file), 'utf8'));
    const { page } = await open({ work: before, storage: { qvYlw3v1: '1' } });
    const stored = () => page.evaluate(() => JSON.parse(localStorage.getItem('quilvane_v2_data') ?? 'null'));
    await page.evaluate(() => (globalThis as unknown as { qv: { qvPersist(): void } }).qv.qvPersist());
    await expect.poll(async () => (await stored()).at).toBeGreaterThan(before.at);
    const { at: _, ...records } = before;
    expect(lost(records, await stored())).toEqual([]);
  });
}
