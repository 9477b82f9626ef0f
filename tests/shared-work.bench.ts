/**
 * What the data service costs the user: 20 accounts with 3,000 archive entries each. Printed are the times from an edit
 * to its picture while the page sends and reads, and the same without a service, in milliseconds; and how much the page
 * reads at its first sign-in and at the next.
 */
import { readFileSync } from 'node:fs';
import type { Page } from 'playwright-core';
import { NimbrelCloud } from '../app/cloud/client.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { benchPages } from './bench-page.ts';

declare const qv: Registry;

const ACCOUNTS = 20;
const ENTRIES = 3000;
const EDITS = 20;
const ROUNDS = 3;
const PAUSE_MS = 700;

const seed = JSON.parse(readFileSync('app/data/initial_state.json', 'utf8'));
const { lines, spotLedger } = seed.storage.quilvane_v2_data;

async function fill(endpoint: string): Promise<void> {
  const cloud = NimbrelCloud.createNimbrelCloud({ endpoint, publishableKey: '', oauthRelayBaseUrl: '' });
  for (let account = 0; account < ACCOUNTS; account++) {
    const owner = `user${account}`;
    const rows = Array.from({ length: ENTRIES }, (_, n) => {
      const { periods: _periods, schemes: _schemes, ...entry } = spotLedger[n % spotLedger.length];
      const id = `SL${account}-${n}`;
      return {
        ...{ pk: `${owner}|point|${id}`, owner, owner_name: owner, kind: 'point' as const, obj_key: id },
        ...{ name: `${entry.name}${n}`, doc: { ...entry, id, name: `${entry.name}${n}` } },
        ...{ updated_at: new Date(1e12 + n).toISOString(), deleted: false },
      };
    });
    const { error } = await cloud.database.from('qv_data').upsert(rows, { onConflict: 'pk' });
    if (error) throw new Error(error.message);
  }
}

/** Signs in, waits until everything has been read, and tells how many bytes that were. */
const signIn = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    performance.setResourceTimingBufferSize(1e5);
    while (document.documentElement.dataset.ready === undefined)
      await new Promise((done) => setTimeout(done, 50));
    const { users } = qv.state.__platform!;
    const rights = { pages: ['all'], editPages: ['all'], btnPages: ['all'], canEdit: true, active: true };
    if (!users.some(({ id }) => id === 'u_0'))
      users.push(qv.qvSetPwd({ id: 'u_0', username: 'user0', role: 'user', ...rights }, 'green-wave'));
    while (!qv.qvLogin('user0', 'green-wave')) await new Promise((done) => setTimeout(done, 200));
    document.getElementById('qvGate')?.remove();
    await new Promise((done) => setTimeout(done, 1000));
    await qv.qvDataSync.pull();
    const requests = performance.getEntriesByType('resource') as PerformanceResourceTiming[];
    return requests
      .filter(({ name }) => name.includes('qv_data'))
      .reduce((sum, { decodedBodySize }) => sum + decodedBodySize, 0);
  });

/** From each edit to its picture. */
const editTimes = (page: Page): Promise<number[]> =>
  page.evaluate(
    async ([edits, pause]) => {
      const times: number[] = [];
      for (let n = 0; n < edits; n++) {
        await new Promise((done) => setTimeout(done, pause * (0.5 + ((n * 7) % 10) / 5)));
        const begin = performance.now();
        const line = qv.qvCurLine();
        line.intersections[0].phases[0].time += n % 2 ? 1 : -1;
        qv.selectLine(line.id);
        await new Promise((done) => requestAnimationFrame(() => setTimeout(done)));
        times.push(performance.now() - begin);
      }
      return times;
    },
    [EDITS, PAUSE_MS],
  );

await benchPages(async (open) => {
  const work = { lines, currentLineId: lines[0].id, spotLedger: [] };
  await open(work, async (page) => {
    await fill(new URL(page.url()).origin);
    for (const start of ['first', 'next']) {
      const begin = Date.now();
      const read = await signIn(page);
      console.log(
        `${start} sign-in: ${((Date.now() - begin) / 1000).toFixed(1)} s, ${(read / 1e6).toFixed(1)} MB read`,
      );
      if (start === 'first') await page.reload();
    }
    const times: Record<string, number[]> = { with: [], without: [] };
    // In turns, so that both suffer alike from whatever else runs here.
    for (let round = 0; round < ROUNDS; round++) {
      times.with.push(...(await editTimes(page)));
      await page.route('**/.cloud/**', (route) => route.abort());
      times.without.push(...(await editTimes(page)));
      await page.unroute('**/.cloud/**');
    }
    const share = (list: number[], part: number) =>
      `${list.sort((a, b) => a - b)[Math.floor(list.length * part)].toFixed(0)} ms`;
    console.table(
      Object.fromEntries(
        Object.entries(times).map(([service, list]) => [
          `${service} the service`,
          { 'edit, middle': share(list, 0.5), 'edit, slowest tenth': share(list, 0.9) },
        ]),
      ),
    );
  });
});
