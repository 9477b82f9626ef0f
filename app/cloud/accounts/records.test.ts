/*
 * Feeds tombstone, log and rename rows to the readers and checks which ids count as deleted, which
 * name a record ends up with, and how successive renames fold into one.
 */
import { expect, test } from 'vitest';
import { qvRenameRow, qvTombRow } from './account-rows.ts';
import { nameAfter, qvServerDeletedIds, qvServerRenames, renameAgain } from './records.ts';

const log = (...audit: object[]) => ({ id: '__audit__u_9', username: '__audit__u_9', region: { audit } });

test('only tombstones and administrators’ entries delete accounts', () => {
  // The broken region leaves only the row's own id to yield u_2; an entry without a role counts
  // like an administrator's.
  const rows = [
    qvTombRow('u_1'),
    { id: '__tomb__u_2', username: '__tomb__u_2', region: '{broken' },
    log(
      { act: '删除账号', role: 'admin', detail: '删除「李岚」（同步删除云端账号 [id=u_3]）' },
      { act: '批量删除账号', detail: 'a、b（[id=u_4] [id= u_5 ]）' },
      { act: '删除账号', role: 'user', detail: '[id=u_6]' },
      { act: '修改姓名', role: 'admin', detail: 'x[id=u_7]' },
      { act: '删除账号', role: 'admin', detail: '删除「李岚」' },
    ),
    { id: 'u_8', username: '删除账号' },
  ];
  expect([...qvServerDeletedIds(rows)]).toEqual(['u_1', 'u_2', 'u_3', 'u_4', 'u_5']);
});

// Case is ignored when comparing, so b becomes B; D is a third name and stays, unless the former
// name is empty.
test.each([
  ['A', 'A', 'B', 'B'],
  ['b', 'A', 'B', 'B'],
  ['D', 'A', 'B', 'D'],
  ['D', '', 'B', 'B'],
])('%s, renamed from %s to %s, is called %s', (name, from, to, after) => {
  expect(nameAfter(name, qvServerRenames([qvRenameRow('u_1', from, to)]).get('u_1'))).toBe(after);
});

test('renames that wait become one', () => {
  const first = renameAgain(undefined, 'A', ' B ', 1);
  expect(first).toEqual({ from: 'A', to: 'B', ts: 1 });
  // The pending A outlives the B passed here; former lists the earlier entry's names, so C is
  // absent.
  expect(renameAgain(first ?? undefined, 'B', 'C', 2)).toEqual({
    from: 'A',
    to: 'C',
    ts: 2,
    former: ['A', 'B'],
  });
  // The rename to B may have arrived.
  expect(renameAgain(first ?? undefined, 'B', 'A', 2)).toEqual({
    from: 'A',
    to: 'A',
    ts: 2,
    former: ['A', 'B'],
  });
  // With nothing pending, a change of case alone yields no entry.
  expect(renameAgain(undefined, 'A', 'a', 2)).toBeNull();
});
