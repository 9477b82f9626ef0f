import { expect, test } from 'vitest';
import { keepHistory, rowOf, rowsThatFit } from './rows.ts';

const snapshots = (...ids: string[]) => ids.map((id) => ({ id, note: 'x'.repeat(1000) }));

test('an arterial closes without a history that is too long, and nobody loses his own over it', () => {
  const owner = { key: 'han', name: '' };
  const point = rowOf(owner, 'point|P', { at: 7, name: '', doc: { text: 'x'.repeat(900) } });
  const line = rowOf(owner, 'line|A', { at: 7, name: '', doc: { id: 'A', history: snapshots('a', 'b') } });
  expect(rowsThatFit([point, line], 5000)).toEqual([point, line]);
  // All of a save, or nothing.
  expect(rowsThatFit([point, line], 1000)).toEqual([]);
  const [same, sent] = rowsThatFit([point, line], 2000);
  expect(same).toEqual(point);
  expect(sent.doc).toEqual({ id: 'A', __historyStays: true });
  expect(sent.updated_at < line.updated_at).toBe(true);

  // Edited on a machine that has never seen the history, and come back to one that has.
  const fresh = structuredClone(sent.doc) as Parameters<typeof keepHistory>[0];
  keepHistory(fresh, undefined);
  fresh.history = [...fresh.history!, ...snapshots('c')];
  const [back, cut] = [fresh, { ...fresh, historyDeleted: ['b'] }].map((line) => structuredClone(line));
  for (const line of [back, cut]) keepHistory(line, { history: snapshots('a', 'b') });
  expect(back).toEqual({ id: 'A', history: snapshots('a', 'b', 'c') });
  // Deleted just before the page was closed.
  expect(cut.history).toEqual(snapshots('a', 'c'));
});
