/*
 * Opens the page in a small dark window and checks its title and its width.
 */
import { expect, test } from './support.ts';

test('the page starts without a failure and keeps to its window', async ({ open }) => {
  const { page } = await open({ theme: 'dark', size: [1100, 680] });
  expect(await page.title()).toBe('Quilvane · 桌面版');
  expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBeLessThanOrEqual(1100);
});
