/*
 * Runs `packageCounts` through a table of cases, each setting a package copy against the time of
 * the database's parts; a null time stands for a database that holds nothing.
 */
import { expect, test } from 'vitest';
import { type PackageCopy, packageCounts } from './package-copy.ts';

const own: PackageCopy = { text: '{}', own: true, at: 100, ahead: false, sign: 'a' };
const foreign: PackageCopy = { ...own, own: false, at: 0 };

test.each<[string, PackageCopy | null, number | null, boolean]>([
  ['nothing was ever stored', null, null, false],
  ['the work is too large for a package', null, 100, false],
  ['another has put a package there', { ...foreign, sign: 'b' }, 100, true],
  ['a crash has brought back one that was taken in', foreign, 100, false],
  ['both copies are of one time', own, 100, false],
  ['a crash has brought back an old package', own, 200, false],
  ['the database could not be written', { ...own, ahead: true }, 100, true],
  ['the database has been written since', { ...own, ahead: true }, 200, false],
  ['the database has lost a write', own, 50, true],
  ['the database is gone', own, null, true],
])('which copy counts when %s', (_when, copy, at, expected) => {
  // `order` makes the parts count as present; without it any package wins. `taken` equals the sign
  // of `foreign`, so only the row with sign 'b' is still to be taken in.
  const texts = new Map(at === null ? [] : [['order', '{}'] as const, ['taken', 'a'] as const]);
  expect(packageCounts(copy, { texts, at: at ?? 0 })).toBe(expected);
});
