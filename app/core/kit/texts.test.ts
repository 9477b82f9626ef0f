/*
 * Runs the message line on a fake clock with a stub element, and checks to the millisecond when a
 * second message, shown 1000 ms after a first, is hidden.
 */
import { expect, test, vi } from 'vitest';
import { qv } from './registry.ts';
import { install } from './texts.ts';

// The first message's own timer ends 1500 ms after the second appears and hides only an unheld
// one. Ninety characters take 2500 + (90 - 40) * 80 = 6500.
test.each([
  ['已保存', '已复制', undefined, 1500],
  ['已保存', '保存失败', 'error', 2500],
  ['正在导出…', '已导出', undefined, 2500],
  ['已保存', '已'.repeat(90), undefined, 6500],
] as const)('one second after 「%s」, 「%s」 has its time to be read', (before, text, kind, time) => {
  vi.useFakeTimers();
  const line = { hidden: true, textContent: '', classList: { toggle: () => undefined } };
  vi.stubGlobal('document', { getElementById: () => line });
  vi.stubGlobal('requestAnimationFrame', () => 0);
  install();
  qv.showToast(before);
  vi.advanceTimersByTime(1000);
  qv.showToast(text, kind);
  vi.advanceTimersByTime(time - 1);
  expect(line.hidden).toBe(false);
  vi.advanceTimersByTime(1);
  expect(line.hidden).toBe(true);
  vi.unstubAllGlobals();
  vi.useRealTimers();
});
