/**
 * Uses every control that can be reached, and finds each change of the work state in the database soon after, without
 * leaving the page: operations don't ask for storage. New controls are found by themselves.
 */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import type { Line } from '../app/core/model/line.ts';
import { joinHistories, joinParts } from '../app/core/work/parts.ts';
import { SKIP, TABS, useNext } from './controls.ts';
import { storedParts } from './stored-parts.ts';
import { expect, test, WORK_STATE } from './support.ts';

declare const qv: Registry;

/** Where two values differ. */
function differences(a: unknown, b: unknown, path = ''): string[] {
  if (!a || !b || typeof a !== 'object' || typeof b !== 'object')
    return Object.is(a, b) ? [] : [`${path}: ${JSON.stringify(a)} and ${JSON.stringify(b)}`];
  const [x, y] = [a, b] as Record<string, unknown>[];
  return [...new Set([...Object.keys(x), ...Object.keys(y)])].flatMap((key) =>
    differences(x[key], y[key], `${path}/${key}`),
  );
}

const workOf = (page: Page): Promise<string> =>
  page.evaluate(() => JSON.stringify({ ...qv.qvCloudPayload(), at: 0 }));

const storedWork = async (page: Page): Promise<unknown> => {
  const texts = await storedParts(page);
  const work = { ...joinParts(texts), at: 0 } as { lines?: Line[] };
  Array.from(joinHistories(work.lines ?? [], texts));
  return work;
};

/** Fields of `state` that a restart forgets; every other one has to be stored. */
const FORGOTTEN = [
  ...['intersections', '__seedIntersections', 'designSpeed', 'minBandWidth', 'mapMode', 'measurePoints'],
  ...['__cfgSelLine', '__cfgNodeSel', '__platform', 'cycleTime', 'cycleMin', 'cycleMax'],
  ...['offsets', 'outOffsets', 'inOffsets', 'outBand', 'inBand', 'outSegBw', 'inSegBw'],
];
const remembered = (page: Page) =>
  page.evaluate((forgotten) => {
    const fields = Object.entries(qv.state).filter(([name]) => !forgotten.includes(name));
    return JSON.parse(JSON.stringify(Object.fromEntries(fields)));
  }, FORGOTTEN);

test('whatever a control changes is stored without being asked, and there after a restart', async ({
  open,
}) => {
  const line = WORK_STATE.lines[0];
  const { page } = await open({
    map: true,
    work: { lines: [line, { ...line, id: 'b', name: '金科路' }] },
    // Some controls make no sense at the moment at which they are used here.
    allow: [/./],
  });
  page.on('dialog', (dialog) => dialog.accept('新名称'));
  const used = [...SKIP];
  const changing: string[] = [];
  let before = await workOf(page);
  for (const tab of TABS) {
    await page.evaluate((name) => qv.switchTab(name), tab);
    for (let name = await useNext(page, used); name; name = await useNext(page, used)) {
      used.push(name);
      if ((await workOf(page)) === before) continue;
      changing.push(name);
      const unstored = async () => differences(await storedWork(page), JSON.parse(await workOf(page)));
      await expect.poll(unstored, { message: `stored after ${name}`, timeout: 15_000 }).toEqual([]);
      before = await workOf(page);
    }
  }
  const reached = [
    'addLine',
    'ldSetSpeed',
    'qvLineScheduleSet',
    'onCommonCycleChange',
    'spotSetChk',
    'deletePlan',
  ];
  expect(changing).toEqual(expect.arrayContaining(reached));

  // The synchronisation notes who made an entry whenever it gets to it.
  const areClaimed = () => page.evaluate(() => qv.state.spotLedger.every((entry) => entry.__creator));
  await expect.poll(areClaimed).toBe(true);
  // A burst of edits has its entry in the plan history when it ends, or the page does.
  await page.evaluate(() => qv.qvHistStore());
  const work = await remembered(page);
  await page.reload();
  expect(await remembered(page)).toEqual(work);
}, 300_000);
