/*
 * Drives a running server over real HTTP, with a second loopback server in the role of the cloud,
 * the map service and the tile sources. A request goes from `get` or `open` through the server to
 * `outside`, where `answer` decides the reply and `asked` records what arrived. The shared server
 * reads `config` through a function, so a test changes settings by changing that object.
 * Configuration, records and cached tiles are reset before every test; what `reach.ts` remembers
 * of unreachable addresses is not, so connection failures are staged on other addresses.
 */
import dns from 'node:dns';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import {
  createServer,
  request as httpRequest,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type RequestListener,
  type RequestOptions,
} from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { DesktopConfig } from '../config.ts';
import { createDesktopServer, type DesktopServer } from './index.ts';

/** The world outside: answers as the running test says, and keeps what it was asked. */
let answer: RequestListener;
let asked: { method?: string; url?: string; headers: IncomingHttpHeaders; body: string }[];
const outside = createServer(async (request, reply) => {
  const seen = { method: request.method, url: request.url, headers: request.headers, body: '' };
  asked.push(seen);
  // The body is read to its end before `answer` runs, so a test that has its reply also finds the
  // whole body in `asked`.
  if (request.method !== 'GET') for await (const piece of request) seen.body += piece;
  answer(request, reply);
});

const folder = mkdtempSync(join(tmpdir(), 'quilvane-server-'));
const appDir = join(folder, 'app');
const userDataDir = join(folder, 'user');
let config: Partial<DesktopConfig>;
let logged: string[];
let server: DesktopServer;
let world: string;

const put = (file: string, text: string) => {
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
};

beforeAll(async () => {
  outside.listen(0, '127.0.0.1');
  await once(outside, 'listening');
  world = `http://127.0.0.1:${(outside.address() as AddressInfo).port}`;
  put(join(appDir, 'index.html'), 'start');
  put(join(appDir, 'lib', 'module.mjs'), 'code');
  // The file exists, yet the route takes every path that begins with `/tiles` for a tile, so
  // `/tiles.html` ends as "bad tile".
  put(join(appDir, 'tiles.html'), 'never served');
  // The folder's name begins like that of `app` beside it: comparing paths as bare text, without a
  // separator, would count this file as part of the app.
  put(join(folder, 'app-secret', 'key.txt'), 'secret');
  put(join(appDir, 'tiles', 'vec', '3', '1', '1.png'), 'preset');
  server = await createDesktopServer({
    appDir,
    userDataDir,
    version: '9.9',
    getAmapKey: () => config.amapKey ?? '',
    // Read anew at each call, because `beforeEach` replaces the whole object while the server
    // keeps running.
    getConfig: () => config,
    log: (tag, message) => logged.push(`${tag}: ${message}`),
  });
});
afterAll(async () => {
  // The server goes first, since it holds `cloud.db` open in the folder that is removed last.
  await server.close();
  outside.close();
  rmSync(folder, { recursive: true, force: true });
});
beforeEach(() => {
  config = {
    amapKey: 'k&1',
    cloudUpstream: world,
    amapUpstream: world,
    vectorTileUpstream: world,
    satelliteTileUpstream: world,
  };
  answer = (request, reply) => reply.end(`seen ${request.url}`);
  asked = [];
  logged = [];
  // A tile kept from an earlier test would be served from disk, and the outside server would never
  // be asked for it.
  rmSync(join(userDataDir, 'tiles'), { recursive: true, force: true });
});

/** The path goes out as it stands: a browser or `fetch` would tidy it first. */
async function open(
  path: string,
  options: RequestOptions & { body?: string } = {},
): Promise<IncomingMessage> {
  // Without a shared agent each request gets a connection of its own. The options come last, so a
  // test can aim at another server by its port.
  const request = httpRequest({ host: '127.0.0.1', port: server.port, path, agent: false, ...options });
  request.end(options.body);
  const [reply] = (await once(request, 'response')) as [IncomingMessage];
  return reply;
}
async function get(path: string, options: RequestOptions & { body?: string } = {}) {
  const reply = await open(path, options);
  let body = '';
  // The loop throws when the connection breaks before the reply is complete; the test of a broken
  // reply relies on that.
  for await (const piece of reply) body += piece;
  return { status: reply.statusCode, type: reply.headers['content-type'], headers: reply.headers, body };
}

const NO_KEY = '{"status":"0","info":"AMAP_SERVICE_NOT_CONFIGURED"}';

// The fourth column changes the configuration for its case. In `/.cloud/llm/%3f%2f..%2f..%2fadmin`
// the decoded "?" is encoded again before the dots are resolved, which gives `/.cloud/admin`,
// outside the prefixes. Left as "?", it would cut the path to `/.cloud/llm/` and let it pass. Of
// two callbacks the last one counts, and one that is no plain name is dropped, leaving bare JSON.
test.each<[path: string, status: number, body: string, config?: Partial<DesktopConfig>]>([
  ['/', 200, 'start'],
  ['/?q=1', 200, 'start'],
  ['/lib/module.mjs', 200, 'code'],
  ['/lib/', 404, 'not found'],
  ['/lib', 404, 'not found'],
  ['/__qv/status/', 404, 'not found'],
  ['/../app-secret/key.txt', 403, 'forbidden'],
  ['/%2e%2e%2fapp-secret%2fkey.txt', 403, 'forbidden'],
  ['/index.html%00.png', 404, 'not found'],
  ['/%E0%A4%A', 400, 'bad request'],

  ['/.cloud/llm/models?a=1&b=%20', 200, 'seen /.cloud/llm/models?a=1&b=%20'],
  ['/.cloud/database/a%2Fb', 200, 'seen /.cloud/database/a%2Fb'],
  ['/.cloud/llm/a/../b', 200, 'seen /.cloud/llm/b'],
  ['/.cloud/llm', 404, 'cloud namespace not allowed'],
  ['/.cloud/admin/x', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/../admin/x', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/%2e%2E/admin/x', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/..%2fadmin/x', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/..\\admin/x', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/%3f%2f..%2f..%2fadmin', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/%23%2f..%2f..%2fadmin', 404, 'cloud namespace not allowed'],
  ['/.cloud/llm/a%3Fb', 200, 'seen /.cloud/llm/a%3Fb'],
  ['/.cloud/llm/models', 503, '{"code":"no_model","message":"未配置大模型服务"}', { cloudUpstream: '' }],
  [
    '/.cloud/llm/x',
    502,
    'cloud proxy upstream error: cloudUpstream must be an https address',
    { cloudUpstream: 'http://example.test' },
  ],

  ['/.amap/v3/config/district?keywords=x', 200, 'seen /v3/config/district?keywords=x&key=k%261'],
  ['/.amap/v3/geocode/geo', 200, 'seen /v3/geocode/geo?key=k%261'],
  ['/.amap/v3/geocode/geo/', 404, 'amap path not allowed'],
  ['/.amap/v3/place/text', 404, 'amap path not allowed'],
  ['/.amap/v3/config/district?callback=a&callback=qv.b$1', 200, `qv.b$1(${NO_KEY});`, { amapKey: '' }],
  ['/.amap/v3/config/district?callback=alert(1)//', 200, NO_KEY, { amapKey: '' }],
  ['/.amap/v3/config/district', 200, NO_KEY, { amapKey: '' }],

  ['/tiles/3/1/1.png', 200, 'preset'],
  ['/tiles/3/01/1.png', 200, 'preset'],
  ['/tiles/0/0/0.png', 200, 'seen /appmaptile?lang=zh_cn&size=1&scale=1&style=8&x=0&y=0&z=0'],
  ['/tiles-sat/3/1/1.png', 200, 'seen /appmaptile?style=6&x=1&y=1&z=3'],
  ['/tiles/0/1/0.png', 404, 'tile out of range'],
  ['/tiles/21/0/0.png', 404, 'tile out of range'],
  ['/tiles/100/0/0.png', 404, 'bad tile'],
  ['/tiles/3/1/1.jpg', 404, 'bad tile'],
  ['/tiles.html', 404, 'bad tile'],
])('%s: %i %s', async (path, status, body, settings) => {
  Object.assign(config, settings);
  const reply = await get(path);
  expect([reply.status, reply.body]).toEqual([status, body]);
  // The outside server sets no such header, so on forwarded replies too it comes from the server
  // under test.
  expect(reply.headers['cache-control']).toBe('no-store');
});

describe('the door', () => {
  const geocode = '/.amap/v3/geocode/geo';
  // What a browser sends when the user follows a link from another site; the cases below change
  // one field at a time.
  const link = { 'sec-fetch-site': 'cross-site', 'sec-fetch-mode': 'navigate', 'sec-fetch-dest': 'document' };
  // The port is cut off before the host is compared, and the rest must match as a whole. A case
  // without `sec-fetch-site` falls back to comparing `origin` with the host.
  test.each<[what: string, path: string, status: number, headers: Record<string, string>]>([
    ['its own names', geocode, 200, { host: 'localhost:80' }],
    ['a name that another site has pointed here', geocode, 403, { host: 'maps.example.test' }],
    ['a name that only begins like its own', geocode, 403, { host: '127.0.0.1.example.test' }],
    ['its own page', geocode, 200, { 'sec-fetch-site': 'same-origin', 'sec-fetch-mode': 'no-cors' }],
    ['a script element of another site', geocode, 403, { 'sec-fetch-site': 'cross-site' }],
    ['the page of another local program', geocode, 403, { 'sec-fetch-site': 'same-site' }],
    ['an older browser on another site', geocode, 403, { origin: 'https://example.test' }],
    ['an address typed by the user', '/', 200, { ...link, 'sec-fetch-site': 'none' }],
    ['a link on another site to the page', '/', 200, link],
    ['a link on another site to a service', geocode, 403, link],
    ['another site that frames the page', '/', 403, { ...link, 'sec-fetch-dest': 'iframe' }],
  ])('%s', async (_what, path, status, headers) => {
    expect((await get(path, { headers })).status).toBe(status);
    // The status alone would not show that a refused request stayed inside. The page comes from
    // disk, so it asks nothing outside either.
    expect(asked).toHaveLength(status === 200 && path === geocode ? 1 : 0);
  });
});

test('the status tells no key and nothing of the page', async () => {
  // The same value as the map key, so that one search of the body covers both.
  config.modelKey = 'k&1';
  // Not the preset tile, so it has to be fetched and kept; this is the one cached tile counted
  // below.
  await get('/tiles/5/1/1.png');
  const { body, type } = await get('/__qv/status?x');
  expect(type).toBe('application/json; charset=utf-8');
  expect(JSON.parse(body)).toMatchObject({
    desktop: true,
    version: '9.9',
    amapConfigured: true,
    cachedTiles: 1,
  });
  expect(body).not.toContain('k&1');
});

describe('the cloud route', () => {
  test('forwards chosen headers only, and a body with any method', async () => {
    answer = (_request, reply) =>
      reply.writeHead(206, { 'X-Trace-Id': 't', 'Set-Cookie': 'a=b', 'Content-Length': '2' }).end('ok');
    // The body `["row"]` is 7 bytes long. The declared length is what tells the proxy that this
    // DELETE has a body to pass on.
    const headers = { Cookie: 'c=1', Prefer: 'return=minimal', 'Content-Length': '7' };
    const reply = await get('/.cloud/database/rows', { method: 'DELETE', headers, body: '["row"]' });
    expect(asked[0]).toMatchObject({
      method: 'DELETE',
      body: '["row"]',
      headers: { prefer: 'return=minimal', 'accept-encoding': 'identity' },
    });
    expect(asked[0].headers.cookie).toBeUndefined();
    expect(reply).toMatchObject({ status: 206, body: 'ok', headers: { 'x-trace-id': 't' } });
    expect(reply.headers['set-cookie']).toBeUndefined();
  });

  test('passes a streamed reply on piece by piece, and stops it when the page does', async () => {
    const stopped = new Promise<void>((done) => {
      answer = (_request, reply) => {
        reply.write('data: 1\n\n');
        reply.on('close', done);
      };
    });
    const reply = await open('/.cloud/llm/chat');
    // The outside reply is never ended, so this piece can arrive only if the proxy passes it on
    // without waiting for the rest.
    expect(String((await once(reply, 'data'))[0])).toBe('data: 1\n\n');
    reply.destroy();
    // Settles once the server has dropped its own connection to the outside; the empty log then
    // shows that a page that leaves does not count as a failure.
    await stopped;
    expect(logged).toEqual([]);
  });

  test('a reply that breaks off midway is not taken for a whole one', async () => {
    // Breaks off once the first piece is written. By then the status is on its way to the page and
    // cannot become a 502, so a broken connection is the one sign left.
    answer = (_request, reply) => reply.write('half', () => reply.destroy());
    await expect(get('/.cloud/database/rows')).rejects.toThrow();
    expect(logged).toHaveLength(1);
  });

  test('holds back a large reply instead of keeping it in memory', async () => {
    const piece = Buffer.alloc(1 << 20);
    let sent = 0;
    answer = async (_request, reply) => {
      // Waits whenever the connection is full, so `sent` stops rising as soon as nobody takes
      // more: 80 pieces of 1 MiB, if all are taken.
      for (; sent < 80; sent++) if (!reply.write(piece)) await once(reply, 'drain');
      reply.end();
    };
    const reply = await open('/.cloud/database/rows');
    await new Promise((resolve) => setTimeout(resolve, 300));
    // Nothing has read the reply yet. Buffers along the way may take some pieces, but a proxy that
    // ignored the slow reader would have drawn in all 80.
    expect(sent).toBeLessThan(30);
    let received = 0;
    for await (const part of reply) received += (part as Buffer).length;
    // 80 MiB in full: holding back must not lose anything.
    expect(received).toBe(80 << 20);
  });
});

test('failures of the map service never show the key', async () => {
  // Nothing is expected to listen on port 1, so the connection is refused at once. As failures are
  // remembered by address, this one does not put the shared upstream to rest.
  Object.assign(config, { amapUpstream: 'http://127.0.0.1:1' });
  const reply = await get('/.amap/v3/geocode/regeo?callback=cb');
  expect(reply).toMatchObject({
    status: 502,
    body: 'cb({"status":"0","info":"AMAP_UPSTREAM_UNAVAILABLE"});',
  });
  expect(logged.join()).toMatch(/^amap: .*ECONNREFUSED/);
  // The key is looked for in its encoded form, as it stands in the address that failed.
  expect(logged.join()).not.toContain('k%261');
});

describe('the tile cache', () => {
  const source = async (path: string) => (await get(path)).headers['x-qv-tile'];

  test('keeps what was fetched, and serves it without the network', async () => {
    expect(await source('/tiles/5/2/3.png')).toBe('online-cached');
    config.onlineTileFallback = false;
    expect(await source('/tiles/5/2/3.png')).toBe('cache');
    expect(await source('/tiles/5/2/4.png')).toBe('offline');
    // One request for three tiles: the second came from disk, and the third was not asked for at
    // all.
    expect(asked).toHaveLength(1);
    // Only a literal `false` switches fetching off; 0 does not.
    Object.assign(config, { onlineTileFallback: 0 });
    expect(await source('/tiles/5/2/4.png')).toBe('online-cached');
  });

  // The page begins with a byte order mark and a line break, which must not hide that it is HTML.
  // The broken picture promises 9 bytes and delivers 4.
  test.each<[name: string, answer: RequestListener]>([
    ['is missing', (_request, reply) => reply.writeHead(404).end('no tile')],
    ['is empty', (_request, reply) => reply.end()],
    ['is a page that says why there is none', (_request, reply) => reply.end('\uFEFF\r\n<html>')],
    [
      'breaks off',
      (_request, reply) => reply.writeHead(200, { 'Content-Length': 9 }).write('half', () => reply.destroy()),
    ],
  ])('shows a filler and keeps nothing when the picture %s', async (_name, listener) => {
    answer = listener;
    const reply = await get('/tiles-sat/5/2/3.png');
    expect([reply.status, reply.type, reply.headers['x-qv-tile']]).toEqual([200, 'image/png', 'offline']);
    const kept = join(userDataDir, 'tiles');
    // The listing includes folders, so even an empty one left behind would fail the test.
    expect(existsSync(kept) ? readdirSync(kept, { recursive: true }) : []).toEqual([]);
  });
});

test('without a name server one look-up speaks for all tiles of a layer, which then rests', async () => {
  const lookup = vi.spyOn(dns, 'lookup');
  type Found = (error: Error | null) => void;
  // The answer takes 200 ms, so that the other tiles of the first row arrive while the look-up is
  // still open.
  lookup.mockImplementation(((_host: string, _options: object, found: Found) =>
    setTimeout(found, 200, new Error('EAI_AGAIN'))) as unknown as typeof dns.lookup);
  const sources = (row: number) =>
    Promise.all(
      Array.from({ length: 8 }, async (_, x) => (await get(`/tiles/5/${x}/${row}.png`)).headers['x-qv-tile']),
    );
  // Only the date is replaced and stands still; real timers must go on, or neither the delayed
  // look-up nor the network would finish.
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    // An address in digits needs no look-up, so the upstream gets a name, while the test's own
    // requests keep to digits and are not counted.
    config.vectorTileUpstream = world.replace('127.0.0.1', 'localhost');
    // The first eight tiles share one failed attempt, and the next eight fall into the rest that
    // follows: 16 fillers from a single look-up.
    expect(new Set([...(await sources(1)), ...(await sources(2))])).toEqual(new Set(['offline']));
    expect(lookup).toHaveBeenCalledTimes(1);
    lookup.mockRestore();
    // The rest lasts 10,000 ms, so one more millisecond ends it, and the real look-up is back in
    // place by then.
    vi.setSystemTime(Date.now() + 10_001);
    expect(new Set(await sources(3))).toEqual(new Set(['online-cached']));
  } finally {
    // Repeated for the case that an expectation above fails before the first restore; later tests
    // would otherwise get the false look-up.
    lookup.mockRestore();
    vi.useRealTimers();
  }
});

test('a unit’s service keeps the passwords of new accounts from those who open its page', async () => {
  Object.assign(config, { factoryPassword: 'factory-1', initialPasswords: ['initial-1'] });
  // Both servers read the same configuration, so the access key alone accounts for the difference.
  // `match` gives null when neither password occurs.
  const unit = await createDesktopServer({ appDir, userDataDir, getConfig: () => config, accessKey: 'k' });
  const tells = async (port: number) =>
    (await get('/__qv/settings.js', { port })).body.match(/factory-1|initial-1/g);
  expect([await tells(server.port), await tells(unit.port)]).toEqual([['factory-1', 'initial-1'], null]);
  await unit.close();
});

test('closing does not wait for open streams', async () => {
  const other = await createDesktopServer({ appDir, userDataDir, getConfig: () => config });
  answer = (_request, reply) => reply.write('on and on');
  const reply = await open('/.cloud/llm/chat', { port: other.port });
  // Closing cuts this reply off, and an error event without a listener would be thrown.
  reply.on('error', () => {});
  // The stream never ends by itself, so a close that waited for it would run into the test's time
  // limit.
  await other.close();
});
