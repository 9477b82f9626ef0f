/*
 * Runs mayInstall through a table of workspaces, offering each the same seed of version 3, which
 * knows the hash of `former` as that of an earlier seed. A row states what differs from `nothing`,
 * and the test lays it over that base before it compares the answer. `own` and `former` hold the
 * same junction; the saved plan sets them apart, so a row can turn on the known hash, on the
 * stored version or on the contents.
 */
import { expect, test } from 'vitest';
import { mayInstall, seedHash, type Workspace } from './seed-rules.ts';

const junctions = [{ name: '路口1' }];
const own = JSON.stringify({ lines: [{ intersections: junctions }] });
/**
 * `1}` occurs in this text at the plan's id alone, so the row that replaces it with `2}` changes
 * the hash but still holds one saved plan.
 */
const former = JSON.stringify({ lines: [{ intersections: junctions }], savedPlans: [{ id: 1 }] });
const seed = { version: 3, prevHashes: [seedHash(former)] };
const nothing: Workspace = { fresh: false, text: '', version: 0, hash: '' };

test.each<[string, Partial<Workspace>, boolean]>([
  ['a new storage', { fresh: true }, true],
  ['a new storage in which the page has stored its example by now', { fresh: true, text: own }, true],
  [
    'a new storage in which the user has saved a plan by now',
    { fresh: true, text: former.replace('1}', '2}') },
    false,
  ],
  [
    'a new storage in which the user has added a line by now',
    { fresh: true, text: JSON.stringify({ lines: [{ intersections: junctions }, {}] }) },
    false,
  ],
  ["the user's arterial", { text: own }, false],
  ['an earlier seed that nobody has changed', { text: former }, true],
  ['the same text in a workspace that has had a newer seed', { text: former, version: 3 }, false],
  ['an untouched installation of a lower version', { text: own, version: 2, hash: seedHash(own) }, true],
  ['an untouched installation of this version', { text: own, version: 3, hash: seedHash(own) }, false],
  ['this version, itself without contents', { text: '{}', version: 3, hash: seedHash('{}') }, false],
  ['lines without junctions', { text: '{"lines":[{"intersections":[]},{}]}', version: 1 }, true],
  ['junctions in the older form', { text: '{"lines":[{"ints":[{}]}]}' }, false],
  ['an archive entry alone', { text: '{"lines":[],"spotLedger":[{}]}' }, false],
  ['a text that is no object', { text: '[]' }, true],
  ['a damaged text', { text: '{"lines":[' }, false],
])('a seed takes the place of %s: %#', (_what, workspace, expected) => {
  expect(mayInstall(seed, { ...nothing, ...workspace })).toBe(expected);
});
