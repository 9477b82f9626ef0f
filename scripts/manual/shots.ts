/** Takes the manual's pictures in the demonstration city. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Locator, type Page } from 'playwright-core';
import { qvHashPwd } from '../../app/accounts/password.ts';
import type { Registry } from '../../app/core/kit/registry.ts';
import type { Org, UserAccount } from '../../app/core/model/accounts.ts';
import { DEFAULT_CONFIG } from '../../host/config.ts';
import { createDesktopServer } from '../../host/server/index.ts';
import { findBrowser } from '../../host/shell/find-browser.ts';
import { startMapService } from '../../services/map-service.ts';
import { startModelService } from '../../services/model-service.ts';

/**
 * Types only: the value exists in the page, so `qv` may be used just inside functions that
 * `page.evaluate` sends there.
 */
declare const qv: Registry;

const SIZE = { width: 1280, height: 800 };
const QUALITY = 62;
/** A weekday's morning, soon after the demonstration city was made. */
const NOW = Date.parse('2026-11-17T09:40:00+08:00');
/** Longer than a picture takes. Each has a span of its own: it begins with that, and lamps and cars stand still at its end. */
const SPAN = 300_000;
const PASSWORD = 'green-wave';

const org = (id: string, name: string, parentId: string | null): Org => ({ id, name, parentId });
const orgs = [org('o1', '市交警支队', null), org('o2', '城东大队', 'o1'), org('o3', '城西大队', 'o1')];

/**
 * `edits` fills both page lists and decides `canEdit`: three pages give true, the empty list of u4
 * gives false. The salt stored has to be the one hashed with, here the id.
 */
const user = (id: string, username: string, orgId: string, edits: string[], admin = false): UserAccount => ({
  id,
  username,
  orgId,
  active: true,
  salt: id,
  pwdHash: qvHashPwd(PASSWORD, id),
  role: admin ? 'admin' : 'user',
  pages: ['all'],
  editPages: edits,
  btnPages: edits,
  canEdit: edits.length > 0,
});
const users = [
  user('u1', '陈明', 'o1', ['all'], true),
  user('u2', '李晓雯', 'o2', ['archive', 'spot', 'config']),
  user('u3', '周凯', 'o3', ['archive', 'spot']),
  user('u4', '孙倩', 'o3', []),
];

/** What is done before a picture, and the part of the page that it shows; the whole page unless one is named. */
type Shot = readonly [name: string, prepare: (page: Page) => Promise<unknown>, part?: string];

/** Runs in the page. */
const by =
  (...steps: (() => unknown)[]) =>
  async (page: Page): Promise<void> => {
    // Each step is sent as source text, so it can't use variables of this module. A promise that
    // it returns is awaited before the pause.
    for (const step of steps) {
      await page.evaluate(step);
      await page.waitForTimeout(400);
    }
  };

/**
 * Order matters: one page goes through them all. `monitor` signs in for those after it, and some
 * first steps close what the entry before opened. Names become file names, three of which
 * `writeManual` copies for the entry page.
 */
const SHOTS: readonly Shot[] = [
  ['login', async () => {}],
  [
    'monitor',
    async (page) => {
      await page.fill('#qvGateU', users[0].username);
      await page.fill('#qvGateP', PASSWORD);
      await page.press('#qvGateP', 'Enter');
      // The default would wait for a visible element, which a hidden gate is not.
      await page.locator('#qvGate.hide').waitFor({ state: 'attached' });
    },
  ],
  [
    'solution',
    by(
      () => qv.switchTab('solution'),
      () => qv.solmonOpenTsdp(qv.state.savedPlans.length - 1),
    ),
  ],
  [
    'run',
    by(
      () => qv.qvOpenQuilvaneRun({ lineId: qv.state.lines[3].id }),
      () => qv.qvRunToggleSel(4),
    ),
  ],
  [
    'config',
    by(
      () => qv.switchTab('config'),
      () => qv.selectLine(qv.state.lines[4].id),
    ),
  ],
  ['wizard', by(() => qv.qvWizOpen(3))],
  [
    'line-detail',
    by(
      () => qv.qvWizClose(),
      () => qv.openLineDetail(qv.state.lines[1].id),
    ),
  ],
  [
    'arterial',
    by(
      () => qv.closeLineDetail(),
      () => qv.configShowDetail(qv.state.lines[4].id),
    ),
  ],
  ['headcar', by(() => qv.qvHeadcarTest())],
  ['before-after', by(() => qv.qvOpenBeforeAfter())],
  ['archive', by(() => qv.switchTab('archive'))],
  ['archive-detail', by(() => qv.archiveOpenDetail(qv.state.spotLedger[3].id))],
  [
    'wizlane',
    by(
      () => qv.archiveNew(),
      () => qv.archWizStep(2),
      () => qv.archWizStep(3),
    ),
  ],
  [
    'spot',
    by(
      () => qv.archWizCancel(),
      () => qv.switchTab('spot'),
      () => qv.spotLedgerLoad(qv.state.spotLedger[3].id),
    ),
  ],
  ['eval-line', by(() => qv.switchTab('evaluation'))],
  ['eval-spot', by(() => qv.evalSwitchSub('spot'))],
  [
    'video',
    by(
      () => qv.switchTab('videoanalysis'),
      () => qv.qvVaLoadDemo(),
    ),
  ],
  ['users', by(() => qv.switchTab('usermgmt'))],
  ['permissions', by(() => qv.qvUmNav('perm'))],
];

/** Closes what the last picture left open. */
async function tidy(page: Page): Promise<void> {
  // `all()` doesn't wait, so with nothing open this passes at once.
  for (const button of await page.locator('.qv-modal-x:visible').all()) await button.click();
}

export async function takeShots(appDir: string, to: string): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error('no Chromium, Chrome or Edge found');
  const userDataDir = mkdtempSync(join(tmpdir(), 'quilvane-manual-'));
  const [map, model] = await Promise.all([startMapService(), startModelService()]);
  // Later spreads win, so the addresses and keys of the local services replace the defaults.
  const config = { ...DEFAULT_CONFIG, ...map.config, ...model.config };
  const server = await createDesktopServer({
    appDir,
    userDataDir,
    getAmapKey: () => config.amapKey,
    getConfig: () => config,
  });
  // `env` replaces the whole environment, hence the spread of the present one.
  const browser = await chromium.launch({
    executablePath,
    env: { ...process.env, LC_ALL: 'C.UTF-8' } as never,
  });
  try {
    const origin = `http://127.0.0.1:${server.port}`;
    // Storage belongs to an origin, port included, so this can be put together only once the
    // server has its port. Values must be strings.
    const localStorage = Object.entries({
      'qv-theme': 'light',
      quilvane_v2_platform: JSON.stringify({ users, orgs }),
    }).map(([name, value]) => ({ name, value }));
    const context = await browser.newContext({
      viewport: SIZE,
      locale: 'zh-CN',
      timezoneId: 'Asia/Shanghai',
      reducedMotion: 'reduce',
      storageState: { cookies: [], origins: [{ origin, localStorage }] },
    });
    // Whatever isn't on this machine is refused, so pictures don't depend on the network. The name
    // `localhost` would be refused too.
    await context.route(
      ({ hostname }) => hostname !== '127.0.0.1',
      (route) => route.abort(),
    );
    const page = await context.newPage();
    // With a listener, a dialog blocks the page until it is answered.
    page.on('dialog', (question) => question.accept());
    // Before `goto`, so that the page's scripts never see the real time.
    await page.clock.install({ time: NOW });
    await page.goto(origin);
    await page.waitForFunction(() => document.documentElement.dataset.ready !== undefined);
    for (const [n, [name, prepare, part]] of SHOTS.entries()) {
      // The first picture (n = 0) begins at 09:45:00 and is taken at 09:49:59; the second begins
      // at 09:50:00.
      await page.clock.pauseAt(NOW + (n + 1) * SPAN);
      await page.clock.resume();
      await tidy(page);
      await prepare(page);
      // Maps fetch their tiles, messages go away.
      await page.waitForTimeout(3500);
      // The clock only jumps forward, so preparing must take less than 299 seconds. The second
      // left over lets it run on before the next span begins.
      await page.clock.pauseAt(NOW + (n + 2) * SPAN - 1000);
      // Real time, which passes though the page's clock stands: the last changes get drawn.
      await page.waitForTimeout(500);
      const shown: Page | Locator = part ? page.locator(part) : page;
      await shown.screenshot({ path: join(to, `${name}.jpg`), type: 'jpeg', quality: QUALITY });
      await page.clock.resume();
      console.log(name);
    }
  } finally {
    // Users go before what they use: the browser, the server, its services, and last the folder
    // that the server was given.
    await browser.close();
    await server.close();
    await Promise.all([map.close(), model.close()]);
    rmSync(userDataDir, { recursive: true, force: true });
  }
}
