/**
 * A unit of 200 accounts, each with a full log of 300 entries, on the data service. Printed are, on a machine that has
 * never seen them: the time from the request for the page until somebody is signed in, and until all logs are there; and
 * what drawing each pane of the console takes, with its layout, in processor time and as a share of a display frame.
 */
import type { Page } from 'playwright-core';
import type { Registry } from '../app/core/kit/registry.ts';
import { benchPages, FRAME_MS, workMeter } from './bench-page.ts';

declare const qv: Registry;

const RUNS = 15;
const COUNT = 200;
const ENTRIES = 300;

const rights = { active: true, pages: ['monitor', 'spot'], editPages: ['spot'], btnPages: [], canEdit: true };
const users = Array.from({ length: COUNT }, (_, i) => ({
  ...{ id: `u_b${i}`, username: `user${i}`, displayName: `用户${i}`, role: 'user' as const, ...rights },
  ...{ orgId: `o_${i % 12}`, salt: 'bench', pwdHash: 'bench' },
}));
const orgs = Array.from({ length: 12 }, (_, i) => ({ id: `o_${i}`, name: `第${i}大队`, parentId: null }));

/** Puts the unit on the service. */
const fill = (page: Page): Promise<void> =>
  page.evaluate(
    async ([accounts, units, count]) => {
      const store = qv.loadPlatform();
      store.users.push(...accounts);
      const net = { ip: '203.0.113.7', prov: '江苏省', city: '苏州市', district: '姑苏区', isp: '电信' };
      const now = Date.now();
      const rowOf = ({ id, username, displayName }: (typeof accounts)[number], n: number) => ({
        ...{ id: `__audit__${id}`, username: `__audit__${id}`, role: 'user' as const, active: false },
        ...{ canEdit: false, displayName: username, pages: [], editPages: [], btnPages: [] },
        region: {
          audit: Array.from({ length: count }, (_, i) => ({
            ...{ id: `A${n}-${i}`, ts: now - i * 60_000 - n, at: '2026-03-05 08:30:00', user: username, net },
            ...{ name: displayName, role: 'user' as const, org: 'o_1', cat: '干线', act: '保存绿波方案' },
            ...{ detail: `「解放路 · 方案${i}」8 个路口，周期 100s，上行 34s / 下行 36s`, page: 'config' },
          })),
        },
      });
      Object.assign(store, { orgs: units, __auditRows: accounts.map(rowOf) });
      qv.savePlatform();
      while (!(await qv.qvCloudPush())) await new Promise((done) => setTimeout(done, 200));
    },
    [users, orgs, ENTRIES] as const,
  );

/** In ms since the page was asked for. */
const untilLogs = (page: Page): Promise<number> =>
  page.evaluate(async (entries) => {
    while (qv.qvAuditAll().length < entries) await new Promise((done) => setTimeout(done, 10));
    return performance.now();
  }, COUNT * ENTRIES);

const ACTS = {
  用户管理: () => qv.qvUmNav('users'),
  搜索账号: () => qv.qvUmUserSearch(`user${Math.floor(Math.random() * 9)}`),
  组织管理: () => qv.qvUmNav('org'),
  权限管理: () => qv.qvUmNav('perm'),
  区域地图管理: () => qv.qvUmNav('region'),
  操作日志: () => qv.qvUmNav('audit'),
  搜索日志: () => qv.qvAuditSetF('kw', `方案${Math.floor(Math.random() * 9)}`),
  写入日志: () => qv.qvAudit('系统', '测试'),
} as const;

const workOf = async (page: Page, act: () => unknown): Promise<number> => {
  const meter = await workMeter(page);
  const before = await meter();
  for (let n = 0; n < RUNS; n++)
    await page.evaluate((source) => {
      new Function(`(${source})()`)();
      document.body.getBoundingClientRect();
    }, String(act));
  return ((await meter()) - before) / RUNS;
};

await benchPages(async (open) => {
  await open({}, async (first, beside) => {
    await fill(first);
    await first.close();
    const page = await beside();
    const signedIn = await page.evaluate(() => performance.now());
    const logs = await untilLogs(page);
    console.log(`signed in after ${Math.round(signedIn)} ms, all logs after ${Math.round(logs)} ms`);
    await page.evaluate(() => qv.switchTab('usermgmt'));
    const table: Record<string, string> = {};
    for (const [name, act] of Object.entries(ACTS)) {
      const time = await workOf(page, act);
      table[name] = `${time.toFixed(1)} ms, ${Math.round((100 * time) / FRAME_MS)} %`;
    }
    console.table(table);
  });
});
