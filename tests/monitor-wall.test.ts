/** 路网监控 on the wall of a control room, left alone for a working day. */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { expect, test } from './support.ts';

declare const qv: Registry;

/**
 * Collects garbage first, so that both figures count what is still referenced and not what merely
 * awaits collection.
 */
async function held(page: Page): Promise<{ nodes: number; megabytes: number }> {
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('HeapProfiler.collectGarbage');
  const { nodes } = await devTools.send('Memory.getDOMCounters');
  const { usedSize } = await devTools.send('Runtime.getHeapUsage');
  return { nodes, megabytes: usedSize / 2 ** 20 };
}

test('after eight hours in the overview every lamp runs, and the page holds no more than before', async ({
  open,
}) => {
  const { page } = await open({
    before: (p) => p.clock.install({ time: new Date('2026-03-18T20:00:00+08:00') }),
  });
  // The first minute lets the page settle, so that what it builds once at the start is not taken
  // for growth.
  await page.clock.runFor(60_000);
  const before = await held(page);
  // Over midnight, in steps as long as a timer may wait.
  for (let hour = 0; hour < 8; hour++) {
    // 59:50 and the ten seconds below make one hour. The jump fires a due timer at most once,
    // while runFor fires it as often as it falls due.
    await page.clock.fastForward('59:50');
    await page.clock.runFor(10_000);
  }
  const after = await held(page);
  expect(after.megabytes - before.megabytes).toBeLessThan(2);
  expect(after.nodes - before.nodes).toBeLessThan(500);

  await page.evaluate(() => {
    const { lat, lng } = qv.state.lines[0].intersections[2];
    qv.monitorMap!.setView([lat, lng], 14, { animate: false });
    qv.qvMonLODApply();
  });
  const lamps = () =>
    page.locator('#monitorMap .qv-sig-live').evaluateAll((icons) => icons.map((icon) => icon.textContent));
  await page.clock.runFor(1100);
  const first = await lamps();
  expect(first.length).toBe(5);
  await page.clock.runFor(1000);
  const second = await lamps();
  // Keeps the lamps whose text is the same a second later; the empty list means that all five have
  // moved on.
  expect(second.filter((text, i) => text === first[i])).toEqual([]);
});
