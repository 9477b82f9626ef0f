/** One account's work on several machines, which share nothing but the data service. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

const tip = (page: Page): Promise<string | null> => page.locator('#cloudSyncTip').textContent();
const lineNames = (page: Page): Promise<string[]> =>
  page.evaluate(() => qv.state.lines.map(({ name }) => name).sort());

/** What a save does: the record changes, the keeper finds it. */
const rename = (page: Page, id: string, name: string): Promise<void> =>
  page.evaluate(
    ([id, name]) => {
      qv.lineById(id)!.name = name;
      qv.selectLine(id);
    },
    [id, name],
  );

test('work goes from the office to home and back, though the network fails on the way', {
  timeout: 200_000,
}, async ({ open }) => {
  const office = await open();
  await expect.poll(() => tip(office.page)).toContain('云端同步：已保存');

  const home = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(home.page)).toEqual(['杨高中路']);
  await expect.poll(() => tip(home.page)).toContain('已加载 1 条干线');

  // The office goes on without a network, and its page is closed before that is back.
  await office.page.context().setOffline(true);
  await rename(office.page, 'line-yanggao', '杨高中路（办公室）');
  await expect.poll(() => tip(office.page)).toContain('云端同步失败');
  await home.page.evaluate(() => void qv.qvBeginLine('上海市'));
  await expect.poll(() => tip(home.page)).toContain('已保存 1 条');

  await office.page.context().setOffline(false);
  await office.page.reload();
  await expect.poll(() => lineNames(office.page)).toEqual(['干线1', '杨高中路（办公室）']);
  const fresh = await open({ beside: office, work: null });
  await expect.poll(() => lineNames(fresh.page)).toEqual(['干线1', '杨高中路（办公室）']);
});
