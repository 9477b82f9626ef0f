/** The stored work state: the start, a reload that remembers, and what happens when it can't be read or written. */
import type { Page } from 'playwright-core';
import { expect, test, WORK_STATE } from './support.ts';

const WORK = 'quilvane_v2_data';
const NAME = (WORK_STATE.lines[0] as { name: string }).name;

interface InPage {
  qv: {
    state: {
      lines: { name: string; upDir: string; intersections: unknown[] }[];
      city: string;
      savedPlans: unknown[];
    };
    qvPersist(): void;
    showToast(text: string): void;
  };
}
const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => (globalThis as unknown as InPage).qv.state.lines.map((line) => line.name));

test('an edit is there again after a reload, also one made just before it', async ({ open }) => {
  const { page } = await open();
  expect(await lineNames(page)).toEqual([NAME]);
  await page.evaluate(() => {
    const { qv } = globalThis as unknown as InPage;
    qv.state.lines[0].name = '世纪大道';
    qv.qvPersist();
  });
  await page.reload();
  expect(await lineNames(page)).toEqual(['世纪大道']);
});

test('a damaged work state does not stop the start, and its text is kept', async ({ open }) => {
  const { page } = await open({ work: null, storage: { [WORK]: '{"lines":[{"name":"杨高' } });
  expect(await lineNames(page)).toHaveLength(1);
  await expect
    .poll(() => page.evaluate((key) => localStorage.getItem(key)?.length ?? 0, WORK))
    .toBeGreaterThan(100);
  expect(await page.evaluate((key) => localStorage.getItem(`${key}-unreadable`), WORK)).toBe(
    '{"lines":[{"name":"杨高',
  );
});

test('a full storage is reported once, keeps the last work state and recovers', async ({ open }) => {
  const { page } = await open({ work: { savedPlans: [{ id: 1, name: '早高峰' }] } });
  await expect
    .poll(() => page.evaluate((key) => localStorage.getItem(key)?.includes('"upDir"'), WORK))
    .toBe(true);
  const before = await page.evaluate((key) => {
    const text = localStorage.getItem(key);
    for (let size = 1 << 20; size; size >>= 1) {
      try {
        for (let n = 0; ; n++) localStorage.setItem(`fill-${size}-${n}`, 'x'.repeat(size));
      } catch {
        // full at this size
      }
    }
    return text;
  }, WORK);
  const messages = await page.evaluate(async () => {
    const { qv } = globalThis as unknown as InPage;
    const seen: string[] = [];
    const { showToast } = qv;
    qv.showToast = (text) => {
      seen.push(text);
      showToast(text);
    };
    for (let n = 0; n < 2; n++) {
      qv.state.lines[0].name = `杨高中路${'长'.repeat(500)}`;
      qv.qvPersist();
      await new Promise((done) => setTimeout(done, 450));
    }
    return seen;
  });
  expect(messages).toEqual([expect.stringContaining('保存失败')]);
  expect(await page.evaluate((key) => localStorage.getItem(key), WORK)).toBe(before);
  await page.evaluate(() => {
    for (const key of Object.keys(localStorage)) if (key.startsWith('fill-')) localStorage.removeItem(key);
    (globalThis as unknown as InPage).qv.qvPersist();
  });
  await expect
    .poll(() => page.evaluate((key) => localStorage.getItem(key)?.includes('长长'), WORK))
    .toBe(true);
});

test('an empty workspace begins with the example arterial in Shanghai', async ({ open }) => {
  const { page } = await open({
    work: null,
    before: (page) => page.route('**/data/initial_state.json*', (route) => route.fulfill({ status: 404 })),
    allow: [/initial_state/],
  });
  const { lines, city } = await page.evaluate(() => (globalThis as unknown as InPage).qv.state);
  expect([city, lines.length, lines[0].name, lines[0].upDir, lines[0].intersections.length]).toEqual([
    '上海市',
    1,
    '干线1',
    '东',
    5,
  ]);
  expect(await page.evaluate(() => localStorage.getItem('qv-city'))).toContain('上海市');
});
