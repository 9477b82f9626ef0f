/*
 * Checks which noted changes to accounts may not go out, judged by who made them. noteChanges
 * records an author for each changed key, and refusedOf weighs those records against the people
 * known, giving back the keys to hold back. A right may rest on other changes still waiting, so
 * the cases build chains of authors.
 */
import { expect, test } from 'vitest';
import { type Authors, noteChanges, refusedOf } from './authors.ts';

/**
 * Names used below but absent here, such as gone or first, are unknown people. The stopped one is
 * an administrator, but inactive.
 */
const people = new Map([
  ['chief', { role: 'admin', active: true }],
  ['user', { role: 'user', active: true }],
  ['stopped', { role: 'admin', active: false }],
]);
/**
 * Values are JSON text, hence the inner quotes: every role noted through this helper makes an
 * administrator.
 */
const by = (author: string, ...keys: string[]): Authors =>
  Object.fromEntries(keys.map((key) => [key, { to: key.endsWith('role') ? '"admin"' : '', by: author }]));
const made = (id: string) => [`user|${id}|username`, `user|${id}|role`];

// Each case gives what may go out, then what may not. A chain that ends at an active administrator
// holds; one that ends at a disabled one falls as a whole, and a circle supports nobody.
test.each<[string, Authors, Authors]>([
  [
    'a user has changed his own password and name, and his rights',
    by('user', 'user|user|pwd_hash', 'user|user|display_name'),
    by('user', 'user|user|role', 'user|chief|pwd_hash', 'deletion|chief|', 'org|o_1|'),
  ],
  [
    'whom an administrator has made has made another one, and he has deleted somebody',
    {
      ...by('second', 'deletion|user|'),
      ...by('first', ...made('second')),
      ...by('chief', ...made('first')),
    },
    {},
  ],
  [
    'the first of them was made by somebody who is disabled by now',
    by('', 'user|user|region'),
    {
      ...by('second', 'deletion|user|'),
      ...by('first', ...made('second')),
      ...by('stopped', ...made('first')),
    },
  ],
  [
    'two who are gone give each other the right',
    {},
    { ...by('gone', ...made('other')), ...by('other', ...made('gone')) },
  ],
])('what must not go out when %s', (_when, allowed, refused) => {
  // Both groups go in together, as one change can justify another.
  expect([...refusedOf({ ...allowed, ...refused }, people)].sort()).toEqual(Object.keys(refused).sort());
});

test('a change stays its author’s when the program brings it together with the service’s', () => {
  const first = noteChanges({}, new Map([['user|u_1|pages', '["spot"]']]), 'chief');
  const merged = new Map([['user|u_1|pages', '["spot","config"]']]);
  // An empty author means the program itself: the value differs, yet chief stays its author. A
  // named one takes it over.
  expect(noteChanges(first, merged, '')['user|u_1|pages'].by).toBe('chief');
  expect(noteChanges(first, merged, 'user')['user|u_1|pages'].by).toBe('user');
});

test('whoever came in by a password that somebody set who is gone changes nothing, nor whom he lets in', () => {
  const passwords = ['chief', 'second'].map((id) => [`user|${id}|pwd_hash`, `"${id} 1"`]) as [
    string,
    string,
  ][];
  // Here second is an active administrator too, so only the passwords can be the reason for a
  // refusal.
  const people2 = new Map([...people, ['second', { role: 'admin', active: true }]]) as typeof people;
  const changes = new Map(passwords.slice(0, 1));
  let authors = noteChanges({}, changes, 'gone');
  // The same map grows with each call, so noteChanges is given all changes so far, not just the
  // latest.
  const next = (by: string, key: string, to = '') =>
    (authors = noteChanges(authors, changes.set(key, to), by));
  next('chief', 'user|chief|pwd_hash', '"chief 2"');
  next('chief', ...passwords[1]);
  next('second', 'deletion|user|');
  // All three are refused, though chief has replaced the password from gone by his own.
  expect([...refusedOf(authors, people2)]).toEqual([...changes.keys()]);
  // A colleague who may set it has let in the account's own user.
  const rightly = noteChanges(noteChanges({}, new Map([passwords[0]]), 'second'), changes, 'chief');
  expect([...refusedOf(rightly, people2)]).toEqual([]);
});
