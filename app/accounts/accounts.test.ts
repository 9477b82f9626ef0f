/*
 * Checks what an account may do on a page, how records changed in two windows are merged, and how
 * copies of one log row are united. The input is made up of plain objects in each test, and what
 * the functions give back is compared whole or field by field.
 */
import { expect, test } from 'vitest';
import type { AuditCarrierRow, UserAccount } from '../core/model/accounts.ts';
import { entriesOf, uniteRows } from './log-rows.ts';
import { mergeRecords } from './merge.ts';
import { mayDo, type Right } from './rights.ts';

/**
 * The given rights are spread last, so a case names just the fields that matter to it.
 */
const user = (rights: Partial<UserAccount>) =>
  ({ id: 'u_1', role: 'user', pages: [], editPages: [], btnPages: [], ...rights }) as UserAccount;

// Two results are easy to miss: 'videoanalysis' can be viewed without any right, and 'all' in
// pages does not open 'usermgmt', which only the administrator sees here.
test.each<[string, UserAccount | null, string, Record<Right, boolean>]>([
  ['a guest', null, 'config', { view: true, edit: false, btn: false }],
  ['a guest', null, 'usermgmt', { view: false, edit: false, btn: false }],
  ['an administrator', user({ role: 'admin' }), 'usermgmt', { view: true, edit: true, btn: true }],
  ['a user without rights', user({}), 'config', { view: false, edit: false, btn: false }],
  ['a user without rights', user({}), 'videoanalysis', { view: true, edit: false, btn: false }],
  [
    'one right each',
    user({ pages: ['spot'], editPages: ['all'] }),
    'spot',
    { view: true, edit: true, btn: false },
  ],
  ['all pages', user({ pages: ['all'] }), 'usermgmt', { view: false, edit: false, btn: false }],
])('%s: %s on %s', (_name, account, page, rights) => {
  for (const right of ['view', 'edit', 'btn'] as const)
    expect(mayDo(account, page, right)).toBe(rights[right]);
});

test('two windows lose nothing of each other’s', () => {
  const [a, b, c] = ['a', 'b', 'c'].map((id) => ({ id, name: id, pages: ['spot'] }));
  const base = [a, b, c];
  // Against the base, this side renames a, drops b and adds d; the other empties the pages of a,
  // drops c and adds e. So a takes both changes, b and c are gone though one side still has each,
  // and d and e both stay.
  const theirs = [{ ...a, name: 'A' }, c, { id: 'd', name: 'd', pages: [] }];
  const mine = [{ ...a, pages: [] }, b, { id: 'e', name: 'e', pages: [] }];
  expect(mergeRecords(base, theirs, mine)).toEqual([
    { id: 'a', name: 'A', pages: [] },
    { id: 'd', name: 'd', pages: [] },
    { id: 'e', name: 'e', pages: [] },
  ]);
});

test('copies of a log row become one, the oldest entry first, the newest 300 kept', () => {
  // The end is exclusive: entries(200, 310) gives 110 entries, with ts from 200 to 309.
  const entries = (from: number, to: number, act = '') =>
    Array.from({ length: to - from }, (_, i) => ({ id: `A${from + i}`, ts: from + i, act }));
  const row = (region: unknown) => ({ id: '__audit__u_1', region }) as AuditCarrierRow;
  // The region comes as JSON text, as broken text and as an object; the broken one must not cost
  // the entries of the others.
  const [united] = uniteRows([
    row(JSON.stringify({ audit: entries(200, 310, '新') })),
    row('{broken'),
    row({ audit: entries(0, 250) }),
  ]);
  const kept = entriesOf(united);
  // Ids 0 to 249 and 200 to 309 make 310 different entries, so the oldest ten go and ts begins at
  // 10.
  expect(kept.map(({ ts }) => ts)).toEqual(Array.from({ length: 300 }, (_, i) => 10 + i));
  // Entry 249 is in both copies; the one from the last row is expected to win.
  expect(kept.find(({ ts }) => ts === 249)?.act).toBe('');
});
