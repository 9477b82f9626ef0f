/*
 * Checks the console's functions that need no document: giving and taking a right on a page,
 * collecting an organisation with its lower levels, and writing the marks of deleted accounts into
 * a log entry.
 */
import { expect, test } from 'vitest';
import type { Right } from '../rights.ts';
import { deletionMarks, plainName } from './account-changes.ts';
import { withLevelsBelow } from './organisations.ts';
import { withRight } from './permissions.ts';

/**
 * canEdit follows from editPages, so the expected records also check that withRight keeps the two
 * in step.
 */
const rights = (pages: string[], editPages: string[], btnPages: string[]) => ({
  ...{ pages, editPages, btnPages },
  canEdit: editPages.length > 0,
});
/**
 * What is left of 'all' when 'spot' is taken out, in the order in which withRight has to list it.
 */
const five = ['monitor', 'solution', 'archive', 'config', 'evaluation'];

// Taking away the view takes the other two rights along, while taking away one of the others
// leaves the view. Where 'all' loses a page, only the lists concerned are spelled out.
test.each<[string, ReturnType<typeof rights>, Right, boolean, ReturnType<typeof rights>]>([
  ['editing brings viewing', rights([], [], []), 'edit', true, rights(['spot'], ['spot'], [])],
  [
    'without viewing there is nothing',
    rights(['spot', 'x'], ['spot'], ['spot']),
    'view',
    false,
    rights(['x'], [], []),
  ],
  [
    'the other rights stay',
    rights(['spot'], ['spot'], ['spot']),
    'btn',
    false,
    rights(['spot'], ['spot'], []),
  ],
  ['a right on all pages loses one', rights(['all'], ['all'], []), 'edit', false, rights(['all'], five, [])],
  ['and all three do', rights(['all'], ['all'], ['all']), 'view', false, rights(five, five, five)],
  ['all pages hold one more', rights(['all'], ['all'], []), 'edit', true, rights(['all'], ['all'], [])],
])('%s', (_name, before, level, on, after) => {
  expect(withRight(before, 'spot', level, on)).toEqual(after);
});

test('an organisation goes with every level below it, even where parents form a circle', () => {
  const org = (id: string, parentId: string | null) => ({ id, name: id, parentId });
  // The parent of a is c, that of c is b and that of b is a again. d stands first in the list
  // though it is found last, so a single pass over the list would miss it.
  const orgs = [org('d', 'c'), org('a', 'c'), org('b', 'a'), org('c', 'b'), org('e', null)];
  expect([...withLevelsBelow(orgs, 'a')].sort()).toEqual(['a', 'b', 'c', 'd']);
  expect([...withLevelsBelow(orgs, 'e')]).toEqual(['e']);
});

test('the name of a deleted account names no other one', () => {
  // The name carries a mark of its own for u_1, which must no longer match the pattern once
  // plainName has replaced its bracket.
  const detail = `「${plainName(' x[id=u_1] ')}」${deletionMarks(['u_2', 'u_3'])}`;
  expect([...detail.matchAll(/\[id=([^\]]*)\]/g)].map(([, id]) => id)).toEqual(['u_2', 'u_3']);
});
