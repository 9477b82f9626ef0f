/*
 * Checks how rows of several accounts become creators, shared entries and what a role may see. The
 * rows come from one builder and the calls work on plain values, so no service or page is needed.
 * The sharing cases group the rows first, because a point is judged by its group.
 */
import { expect, test } from 'vitest';
import type { DataRow } from '../tables.ts';
import { groupRows, referenceId, seenByRole, sharedWith } from './creators.ts';

/**
 * The key says `point` even where `more` changes the kind, so the line below is expected as
 * `li|point|L1`.
 */
const row = (owner: string, id: string, doc: object = {}, more: Partial<DataRow> = {}): DataRow => ({
  ...{ pk: `${owner}|point|${id}`, owner, owner_name: owner, kind: 'point', obj_key: id, name: id },
  ...{ doc: { id, ...doc }, updated_at: '2026-12-23T00:00:00.000Z', deleted: false },
  ...more,
});
const own = (owner: string) => ({ __shared: true, __shareBy: owner });

test.each<[string, DataRow[], string[]]>([
  ['its only holder shares it', [row('li', 'a', own('li'))], ['li|point|a']],
  ['older marks name nobody', [row('li', 'a', { __shared: true })], ['li|point|a']],
  ['a mark in another’s name', [row('li', 'a', own('wang'))], []],
  [
    'a document as text',
    [row('li', 'a', {}, { doc: '{"id":"a","__shared":true}' as never })],
    ['li|point|a'],
  ],
  ['unreadable text', [row('li', 'a', {}, { doc: '{' as never })], []],
  ['deleted', [row('li', 'a', own('li'), { deleted: true })], []],
  ['copies that nobody shares', [row('li', 'a'), row('wang', 'a')], []],
  ['one of several copies', [row('li', 'a'), row('wang', 'a', own('wang'))], ['wang|point|a']],
  [
    'two of several copies: the first',
    [row('li', 'a', own('li')), row('wang', 'a', own('wang'))],
    ['li|point|a'],
  ],
  ['one’s own', [row('me', 'a', own('me'))], []],
  ['a line', [row('li', 'L1', own('li'), { kind: 'line' })], ['li|point|L1']],
  ['preferences', [row('li', 'prefs', own('li'), { kind: 'config' })], []],
])('shared: %s', (_name, rows, found) => {
  // `me` is the account that asks. Where two copies are shared, the first sharer `li` becomes the
  // creator, so the copy of `wang` drops out.
  expect(sharedWith(rows, groupRows(rows), 'me').map(({ pk }) => pk)).toEqual(found);
});

test('copies that everybody holds belong to whoever claimed them', () => {
  // Neither copy is shared, so the `__creator` that matches its row's owner decides.
  const group = groupRows([row('li', 'a'), row('wang', 'a', { __creator: 'wang' })]).get('a')!;
  expect(group).toMatchObject({ n: 2, creator: 'wang', shared: null });
});

test('an administrator sees everybody’s work, and everybody an administrator’s', () => {
  // The row without an owner is seen by nobody, and the deleted one is left out for `boss` too.
  const rows = [row('li', 'a'), row('boss', 'b'), row('', 'c'), row('wang', 'd', {}, { deleted: true })];
  const seen = (owner: string) => seenByRole(rows, owner, new Set(['boss'])).map(({ owner }) => owner);
  expect([seen('boss'), seen('li'), seen('wang')]).toEqual([['li'], ['boss'], ['boss']]);
});

test('the id of another’s entry is the known one of its key', () => {
  // From 5381, times 33 plus the character code: 177670, 5863208, 193485963, which is `3772q3` in
  // base 36.
  expect(referenceId('abc')).toBe('SH_3772q3');
});
