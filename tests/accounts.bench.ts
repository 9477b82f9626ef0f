/**
 * A unit of 200 accounts, each with a full log of 300 entries, on the data service. Printed are, on a machine that has
 * never seen them: the time from the request for the page until somebody can sign in, and until all logs are there; and
 * what drawing each pane of the console takes, with its layout, in milliseconds and as a share of a display frame.
 */
import type { Page } from 'playwright-core';
import { qvHashPwd } from '../app/accounts/password.ts';
import type { Registry } from '../app/core/kit/registry.ts';
import { benchPages, FRAME_MS } from './bench-page.ts';

declare const qv: Registry;

const RUNS = 15;
const COUNT = 200;
const ENTRIES = 300;

const PASSWORD = 'green-wave';
const rights = { active: true, pages: ['monitor', 'spot'], editPages: ['spot'], btnPages: [], canEdit: true };
const users = Array.from({ length: COUNT }, (_, i) => ({
  ...{ id: `u_${i}`, username: `user${i}`, displayName: `用户${i}`, role: i ? 'user' : 'admin', ...rights },
  ...{ orgId: `o_${i % 12}`, salt: 'bench', pwdHash: qvHashPwd(PASSWORD, 'bench') },
}));
const orgs = Array.from({ length: 12 }, (_, i) => ({ id: `o_${i}`, name: `第${i}大队`, parentId: null }));

/** Puts the unit on the service. */
const fill = (page: Page): Promise<void> =>
  page.evaluate(
    async ([accounts, units, count]) => {
      const store = qv.loadPlatform();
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
      Object.assign(store, { users: accounts, orgs: units, __auditRows: accounts.map(rowOf) });
      qv.savePlatform();
      while (!(await qv.qvCloudPush())) await new Promise((done) => setTimeout(done, 200));
    },
    [users, orgs, ENTRIES] as const,
  );

/** In ms since the page was asked for. */
const until = (page: Page, what: 'accounts' | 'logs'): Promise<number> =>
  page.evaluate(
    ([wanted, count, entries]) =>
      new Promise<number>((done) => {
        const look = () => {
          const { users = [], __auditRows = [] } = qv.state.__platform ?? {};
          const isThere =
            wanted === 'accounts'
              ? qv.qvCloudState().pulled && users.length === count
              : __auditRows.length === count && qv.qvAuditAll().length >= count * entries;
          if (isThere) done(performance.now());
          else setTimeout(look, 10);
        };
        look();
      }),
    [what, COUNT, ENTRIES] as const,
  );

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

const middleOf = (page: Page, act: () => unknown): Promise<number> =>
  page.evaluate(
    ([source, runs]) => {
      const run = new Function(`return (${source})()`);
      const times = Array.from({ length: runs }, () => {
        const start = performance.now();
        run();
        document.body.getBoundingClientRect();
        return performance.now() - start;
      });
      return times.sort((a, b) => a - b)[runs >> 1];
    },
    [String(act), RUNS] as const,
  );

await benchPages(async (open) => {
  await open({}, fill);
  await open({}, async (page) => {
    const [accounts, logs] = [await until(page, 'accounts'), await until(page, 'logs')];
    console.log(`sign-in possible after ${Math.round(accounts)} ms, all logs after ${Math.round(logs)} ms`);
    await page.evaluate((password) => {
      qv.qvLogin('user0', password);
      document.getElementById('qvGate')?.remove();
      qv.switchTab('usermgmt');
    }, PASSWORD);
    const table: Record<string, string> = {};
    for (const [name, act] of Object.entries(ACTS)) {
      const time = await middleOf(page, act);
      table[name] = `${time.toFixed(1)} ms, ${Math.round((100 * time) / FRAME_MS)} %`;
    }
    console.table(table);
  });
});
