/*
 * Checks the hashing and the rules for new passwords. Node's own SHA-256 serves as the measure for
 * texts of many lengths, for a salted password and for a text with an unpaired surrogate. The
 * table of passwords sends both entries through qvFw2hw first, as the password dialog does.
 */
import { createHash } from 'node:crypto';
import { expect, test } from 'vitest';
import { newPasswordProblem, qvFw2hw, qvHashPwd, qvSha256 } from './password.ts';

test('hashes are those of everybody else’s SHA-256', () => {
  // Around the lengths at which another block begins.
  for (const length of [0, 1, 54, 55, 56, 63, 64, 65, 119, 120, 1000]) {
    const text = '路a'.repeat(length).slice(0, length);
    expect(qvSha256(text)).toBe(createHash('sha256').update(text, 'utf8').digest('hex'));
  }
  // The blanks around the password must not reach the hash.
  expect(qvHashPwd(' 绿波2026 ', 'ab')).toBe(createHash('sha256').update('ab:绿波2026').digest('hex'));
  // No UTF-8 form: the low bytes stand for the text.
  expect(qvSha256('a\ud83d')).toBe(
    createHash('sha256')
      .update(Buffer.from([0x61, 0x3d]))
      .digest('hex'),
  );
});

test.each([
  ['ｇｒｅｅｎ１２', 'ｇｒｅｅｎ１２', null],
  ['12345', '12345', '新密码至少 6 位'],
  ['      ', '      ', '新密码至少 6 位'],
  ['PassWord', 'PassWord', '该密码过于简单，请更换'],
  ['green-wave', 'green wave', '两次输入的新密码不一致'],
])('a new password %j, repeated as %j: %s', (password, again, problem) => {
  expect(newPasswordProblem(qvFw2hw(password), qvFw2hw(again))?.text ?? null).toBe(problem);
});
