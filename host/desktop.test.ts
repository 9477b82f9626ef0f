/*
 * Exercises the desktop program against real local servers, with a recording shell in place of
 * windows, menus and boxes. Before a test starts, the user folder is a new temporary one and
 * `desktop.ts` is loaded afresh, so nothing carries over from the test before. Most tests write a
 * `config.json` or block something, start the program or its server, and then compare the boxes,
 * the opened addresses or the service's replies. The last one calls the offer of a first
 * administrator directly, with a window whose answers it makes up.
 */
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createDesktopServer } from './server/index.ts';
import type { Box, DesktopShell, FormValues, MenuSpec } from './shell/desktop-shell.ts';

/** A desktop without one: notes what it was asked for, and answers boxes as the test says. */
function recorder(answer: (box: Box) => number | Promise<number> = () => 0) {
  const boxes: Box[] = [];
  const urls: string[] = [];
  let menus: MenuSpec[] = [];
  const shell: DesktopShell = {
    claimSingleInstance: async () => true,
    async openWindow({ url }) {
      urls.push(url);
      // Runs the status entry as a user would while the window is open. The server still answers
      // then, so an undisturbed start leaves exactly one box, the status.
      await menus
        .flatMap((menu) => menu.entries)
        .find((entry) => entry.label === '运行状态')
        ?.run();
      return {
        isSteered: true,
        // Closed from the start, so `runDesktop` goes on to shut down at once and the test can
        // await it.
        focus: async () => {},
        closed: Promise.resolve(),
        // Without a gate on the page the offer of an administrator ends at its first question, and
        // no form gets in the way.
        has: async () => false,
        run: async () => {},
        ask: async () => undefined,
      };
    },
    setMenu: (given) => {
      menus = given;
    },
    async showBox(box) {
      boxes.push(box);
      return answer(box);
    },
    showForm: async () => null,
    openPath: async () => {},
    quit: async () => {},
  };
  return { shell, boxes, urls };
}

let home: string;
let runDesktop: (shell: DesktopShell) => Promise<void>;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'quilvane-'));
  vi.stubEnv('QUILVANE_HOME', home);
  // The variable is set and the module cache emptied before the import, so whatever reads
  // QUILVANE_HOME while loading finds this test's folder. With the import first, tests could share
  // a folder.
  vi.resetModules();
  ({ runDesktop } = await import('./desktop.ts'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(home, { recursive: true, force: true });
});

test('the first start makes the user folder; later ones keep its port and the edited configuration', async () => {
  const first = recorder();
  await runDesktop(first.shell);
  const config = join(home, 'config.json');
  expect(Object.keys(JSON.parse(readFileSync(config, 'utf8')))).toEqual([
    '_说明',
    'amapKey',
    'offlineTilesFirst',
    'onlineTileFallback',
  ]);
  expect(existsSync(join(home, 'tiles'))).toBe(true);
  // The permission bits of group and others, which have to be zero; Windows has no such bits to
  // compare. The 0o644 set below would give 0o044, so the second start must take them away again.
  const mode = () => (process.platform === 'win32' ? 0 : statSync(config).mode & 0o077);
  expect(mode()).toBe(0);
  expect(first.boxes[0].detail).toMatch(/未配置（路况不可用）\n本地缓存瓦片：0 张\n在线回源：开/);

  // As a Windows editor saves it.
  const edited = '\uFEFF{"amapKey":"mine","onlineTileFallback":0}';
  writeFileSync(config, edited);
  chmodSync(config, 0o644);
  const second = recorder();
  await runDesktop(second.shell);
  // The same address means the same port, although the first server was closed in between.
  expect(second.urls).toEqual(first.urls);
  expect(second.boxes[0].detail).toMatch(/高德 Key：已配置\n本地缓存瓦片：0 张\n在线回源：关/);
  expect(readFileSync(config, 'utf8')).toBe(edited);
  expect(mode()).toBe(0);
});

// `objectIn` gives null for all three: null itself, a list, and text that breaks off. Spreading
// null adds nothing, so the defaults stand.
test.each(['null', '[1]', '{"amapKey":'])(
  'a configuration that holds %s counts as the defaults',
  async (text) => {
    writeFileSync(join(home, 'config.json'), text);
    const { shell, boxes } = recorder();
    await runDesktop(shell);
    expect(boxes[0].detail).toMatch(/未配置.*\n.*\n在线回源：开/);
  },
);

const UNIT = '"cloudUpstream": "https://signals.example"';
test.each<[what: string, text: string, told: number | string | null]>([
  ['a Windows path as it stands', `{\n  ${UNIT},\n  "cloudCertificate": "C:\\unit\\ca.pem"\n}`, 3],
  ['a missing comma', `{\n  "amapKey": "k"\n  ${UNIT}\n}`, 2],
  ['a comma too many', `{\n  "list": [1, {"a": null}],\n  ${UNIT},\n}`, 3],
  ['a missing brace', `{\r\n  ${UNIT}\r\n`, 2],
  ['a remark', `{\n  // ours\n  ${UNIT}\n}`, 2],
  ['UTF-16, and a missing quote', `\uFEFF{\n  ${UNIT},\n  amapKey": "k"\n}`, 3],
  ['nothing of a unit', '{"amapKey":', null],
  ['a misspelt name', '{"CloudUpsteam": "https://signals.example"}', '「CloudUpsteam」应写作 cloudUpstream'],
  ['a name put aside', '{"_cloudUpstream": "https://signals.example"}', null],
  ['other addresses', '{"modelUpstream": "https://m.example", "amapUpstream": "https://a.example"}', null],
])('a configuration with %s opens a database of its own only without a unit', async (what, text, fault) => {
  const config = join(home, 'config.json');
  // The leading U+FEFF becomes the bytes FF FE here, by which `readText` recognises UTF-16.
  const written = Buffer.from(text, what.startsWith('UTF-16') ? 'utf16le' : 'utf8');
  writeFileSync(config, written);
  const { startServer } = await import('./start-server.ts');
  const server = await startServer();
  const reply = await fetch(`http://127.0.0.1:${server.port}/.cloud/database/qv_accounts?select=id`);
  const told = await reply.text();
  await server.close();
  if (typeof fault === 'number') expect(told).toContain(`配置文件 ${config} 第 ${fault} 行有误`);
  else if (fault) expect(told).toContain(fault);
  else expect(told).toBe('[]');
  // A fault must not leave an empty database behind, which would look as if the accounts were
  // gone.
  expect(existsSync(join(home, 'cloud.db'))).toBe(!fault);
  expect(readFileSync(config)).toEqual(written);
});

test('a configuration reads the same in whatever encoding a Windows editor has saved it', async () => {
  const { readConfig } = await import('./config.ts');
  const config = join(home, 'config.json');
  const text = '{"browser":"D:/工具/a.exe"}';
  const wide = Buffer.from(`\uFEFF${text}`, 'utf16le');
  const [before, after] = text.split('工具');
  // The two characters of 工具 in the Chinese code page. B9 can't begin a UTF-8 character, so the
  // strict decoding fails and GB18030 gets its turn.
  const chinese = Buffer.from([0xb9, 0xa4, 0xbe, 0xdf]);
  const inCodePage = Buffer.concat([Buffer.from(before), chinese, Buffer.from(after)]);
  // `swap16` works in place, so it gets a copy; otherwise the little-endian case would be turned
  // round as well.
  for (const bytes of [Buffer.from(text), wide, Buffer.from(wide).swap16(), inCodePage]) {
    writeFileSync(config, bytes);
    expect(readConfig(config).browser).toBe('D:/工具/a.exe');
  }
});

test('a taken port is named and tried again, never replaced: the work belongs to it', async () => {
  const start = recorder();
  await runDesktop(start.shell);
  const port = Number(new URL(start.urls[0]).port);
  // The first run has closed its server by now, so the port is free for this stranger to take.
  const other = await new Promise<Server>((listening) => {
    const server = createServer().listen(port, '127.0.0.1', () => listening(server));
  });
  const blocked = recorder((box) => {
    if (box.title !== '端口被占用') return 0;
    // The box is already noted when the answer is sought, so a length of 1 means the first one.
    // Trying again meets the taken port once more; the second answer waits until the port has been
    // released.
    if (blocked.boxes.length === 1) return 1;
    return new Promise((done) => other.close(() => done(1)));
  });
  await runDesktop(blocked.shell);
  expect(blocked.boxes.map((box) => box.title)).toEqual(['端口被占用', '端口被占用', '运行状态']);
  expect(blocked.boxes[0].message).toContain(String(port));
  expect(blocked.urls).toEqual(start.urls);
});

test('what keeps the program from starting is shown, with the folder and the reason', async () => {
  // A file of that name makes creating the folder fail with EEXIST, before any server or window
  // exists.
  writeFileSync(join(home, 'tiles'), 'a file where the folder should be');
  const { shell, boxes, urls } = recorder();
  await runDesktop(shell);
  expect(boxes).toMatchObject([
    { kind: 'error', title: '启动失败', detail: expect.stringContaining('EEXIST') },
  ]);
  expect(boxes[0].message).toContain(`${home}\n原因：同名文件占用了该位置`);
  expect(urls).toEqual([]);
});

test('the first administrator is asked for where nobody knows an account, and told when the service refuses', async () => {
  const { offerFirstAdministrator } = await import('./first-administrator.ts');
  const { startServer } = await import('./start-server.ts');
  // A unit's service, which this desktop uses in place of its own.
  mkdirSync(join(home, 'unit'));
  const unit = await createDesktopServer({ appDir: home, userDataDir: join(home, 'unit') });
  const config = { cloudUpstream: `http://127.0.0.1:${unit.port}` };
  const server = await startServer();
  const entries: FormValues[] = [
    { name: ' ', password: 'green-1', again: 'green-1' },
    { name: 'han', password: 'green-1', again: 'green-2' },
    { name: 'han', password: 'green-1', again: 'green-1' },
  ];
  const asked: unknown[] = [];
  const ran: string[] = [];
  // Never settles: the window counts as open for as long as the offer runs.
  const open = new Promise<void>(() => {});
  const offer = async (
    gate: boolean,
    answer: DesktopShell['showForm'],
    known: string[] = [],
    closed: Promise<void> = open,
  ) => {
    const window = {
      isSteered: true,
      focus: async () => {},
      closed,
      has: async () => gate,
      run: async (name: string) => void ran.push(name),
      ask: async () => known,
    };
    const { shell, boxes } = recorder();
    await offerFirstAdministrator({ ...shell, showForm: answer }, window, server);
    return boxes.map(({ message }) => message);
  };
  const answer: DesktopShell['showForm'] = async (_form, check) => {
    // Puts all three entries through the form's own check, then hands over the third, the only one
    // without a problem.
    asked.push(...entries.map((values) => check(values)?.field ?? 'fine'));
    return entries[2];
  };
  // First the desktop's own service, then the unit's. The settings are read at each offer, so
  // rewriting the file is enough to switch.
  for (const settings of [{}, config]) {
    writeFileSync(join(home, 'config.json'), JSON.stringify(settings));
    asked.length = 0;
    // Three reasons not to create anybody: no gate on the page, a form put off, and an account
    // that the page knows but the service has lost. The form's check runs in none of them.
    await offer(false, answer);
    await offer(true, async () => null);
    await offer(true, answer, ['u_1']);
    expect(asked).toEqual([]);
    expect(await offer(true, answer)).toEqual([]);
    // The account just made ends this offer before the form, so the list below still holds one
    // round of checks.
    await offer(true, answer);
    expect(asked).toEqual(['name', 'again', 'fine']);
  }
  expect(ran).toEqual(['qvCloudPull', 'qvCloudPull']);

  // Another computer was faster, or the service takes nothing.
  const tables = await unit.cloud.tables();
  const [first] = JSON.parse(
    tables.read('qv_accounts', { columns: ['id'], order: [], offset: 0, limit: null, filters: [] }).rows,
  );
  tables.remove('qv_accounts', [{ column: 'id', values: [first.id] }]);
  // The account comes back while the form is open, so only the second look at the table, after the
  // form, can notice it.
  const late: DesktopShell['showForm'] = async () => {
    tables.upsert('qv_accounts', [first]);
    return entries[2];
  };
  expect(await offer(true, late)).toEqual(['数据服务中已经有账号，请用已有的账号登录。']);
  // Nobody wants to hear of it once the window is closed.
  tables.remove('qv_accounts', [{ column: 'id', values: [first.id] }]);
  // The same refusal, but the window's closing is known before it arrives, so no box appears.
  expect(await offer(true, late, [], Promise.resolve())).toEqual([]);
  await server.close();
  await unit.close();
});
