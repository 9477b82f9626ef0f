/*
 * Runs five failures through `reasonOf` and checks both of its results: the sentence returned to
 * the user and the original handed to `console.warn`.
 */
import { expect, test, vi } from 'vitest';
import { reasonOf, UNEXPECTED } from './reasons.ts';

test('users read why something failed in Chinese, and the log has the original', () => {
  const log = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const full = new DOMException('The quota has been exceeded.', 'QuotaExceededError');
  const gone = new TypeError('Failed to fetch dynamically imported module: http://127.0.0.1/x.js');
  const bug = new TypeError("Cannot read properties of undefined (reading 'id')");
  expect([full, gone, bug, new Error('缺少列「路口名称」'), '缺少列'].map(reasonOf)).toEqual([
    expect.stringContaining('存储空间不足'),
    expect.stringContaining('没有应答'),
    UNEXPECTED,
    '缺少列「路口名称」',
    '缺少列',
  ]);
  // Texts that already hold Chinese return before the warning, so three of the five are logged.
  expect(log.mock.calls).toEqual([[full], [gone], [bug]]);
  log.mockRestore();
});
