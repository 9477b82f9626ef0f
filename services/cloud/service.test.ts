/** The client, the local server that passes its requests on, and the service behind it, as they work together. */
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import { request } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Library from 'libsql';
import { afterAll, beforeAll, beforeEach, describe, expect, test, vi } from 'vitest';
import { type CloudClient, NimbrelCloud } from '../../app/cloud/client.ts';
import { latestRows } from '../../app/cloud/connection.ts';
import { CLOUD_TABLES, type DataRow } from '../../app/cloud/tables.ts';
import type { DesktopConfig } from '../../host/config.ts';
import { createDesktopServer, type DesktopServer } from '../../host/server/index.ts';
import { CloudDatabase } from './database.ts';

/**
 * Sends real requests through a chain of servers on this machine: the client calls desktop,
 * desktop passes them on over https to service, and service answers from its SQLite file or asks
 * world, which plays the language model. The configurations are variables behind getters, so a
 * test changes the behaviour by assigning to them. The service keeps one database for the whole
 * run and nothing empties it between tests, so the tests on qv_data rely on what earlier ones
 * removed.
 */
const folder = mkdtempSync(join(tmpdir(), 'quilvane-cloud-'));
const fixture = (name: string) => join(import.meta.dirname, 'fixtures', name);
const certificate = {
  cert: readFileSync(fixture('test-cert.pem'), 'utf8'),
  key: readFileSync(fixture('test-key.pem'), 'utf8'),
};
/**
 * The service demands this key and the client sends it by default, so a test of a wrong key only
 * has to pass another one.
 */
const KEY = 'key_of_the_unit';

/** A language model's service, or one that does not behave; the running test says which. */
let outside: RequestListener;
/**
 * The arrow looks outside up at each request; handing over the variable itself would fix the
 * handler before any test has set one.
 */
const world = createServer((request, reply) => outside(request, reply));

let serviceConfig: Partial<DesktopConfig>;
let desktopConfig: Partial<DesktopConfig>;
let service: DesktopServer;
let desktop: DesktopServer;
let cloud: CloudClient;
let worldUrl: string;

const client = (publishableKey = KEY) =>
  NimbrelCloud.createNimbrelCloud({
    endpoint: `http://127.0.0.1:${desktop.port}`,
    publishableKey,
    oauthRelayBaseUrl: '',
  });

// Port 0 lets the system choose a free port, which is known only once the server listens. The
// addresses are therefore put together afterwards, and the client comes last because it needs the
// port of desktop.
beforeAll(async () => {
  world.listen(0, '127.0.0.1');
  await once(world, 'listening');
  worldUrl = `http://127.0.0.1:${(world.address() as AddressInfo).port}`;
  service = await createDesktopServer({
    appDir: folder,
    userDataDir: folder,
    getConfig: () => serviceConfig,
    certificate,
    accessKey: KEY,
    tablesOnly: true,
  });
  desktop = await createDesktopServer({
    appDir: folder,
    userDataDir: folder,
    getConfig: () => desktopConfig,
  });
  cloud = client();
});
// The folder goes last, since the servers keep their files in it while they run.
afterAll(async () => {
  await desktop.close();
  await service.close();
  world.close();
  rmSync(folder, { recursive: true, force: true });
});
// New objects for every test, so that a setting changed in place by one does not reach the next.
// The address says localhost because the certificate has to hold the name that is called.
beforeEach(async () => {
  serviceConfig = {};
  desktopConfig = {
    cloudUpstream: `https://localhost:${service.port}`,
    cloudCertificate: fixture('test-cert.pem'),
  };
});

/**
 * The document holds a null, a quote, a backslash and keys out of alphabetical order, so a copy
 * that was escaped wrongly or rearranged on the way can be told from the original.
 */
const line = (owner: string, key: string, more: Partial<DataRow> = {}): Partial<DataRow> => ({
  pk: `${owner}|line|${key}`,
  owner,
  kind: 'line',
  obj_key: key,
  doc: { 名称: '解放路', z: 1, a: [null, '"\\'] },
  deleted: false,
  ...more,
});

describe('tables', () => {
  test('a row is laid over the stored one, and keeps what it does not carry', async () => {
    const accounts = cloud.database.from('qv_accounts');
    const region = { province: '上海市', city: '上海市' };
    await accounts.upsert([{ id: 'u_1', username: '韩', pwd_hash: 'h1', pages: ['spot'], region }], {
      onConflict: 'id',
    });
    // The two rows carry different columns, so upsert prepares a statement for each shape within
    // one transaction. The second updates only username and active of u_1, which is why pwd_hash,
    // pages and region must survive.
    const written = await accounts.upsert(
      [
        { id: 'u_2', username: 'b', pwd_hash: 'h2' },
        { id: 'u_1', username: '韩志', active: false },
      ],
      { onConflict: 'id' },
    );
    expect(written).toEqual({ data: null, error: null });
    const { data } = await accounts.select('*');
    // A column that was never sent comes back as null, not false: can_edit has no value in either
    // row, while active was stored as 0 and returns as a boolean.
    expect(data).toMatchObject([
      { id: 'u_1', username: '韩志', pwd_hash: 'h1', active: false, can_edit: null, pages: ['spot'], region },
      { id: 'u_2', username: 'b', pwd_hash: 'h2', active: null, region: null },
    ]);
  });

  test('rows are found by any key, in the order of their code points, and page by page', async () => {
    const data = cloud.database.from('qv_data');
    const odd = ['解放路,"北"', 'a\\"b', 'B)', 'a&b=c#d', '😀', '￥'];
    // Together their names are longer than any address may be.
    const many = Array.from({ length: 400 }, (_, i) => `路口${'东'.repeat(20)}${i}`);
    // 406 rows in all. Percent-encoded, the 22 Chinese characters of one long name alone take 198
    // characters, so 400 of them come to more than 79,000.
    const rows = [...odd, ...many].map((key) => line('韩', key));
    expect((await data.upsert(rows, { onConflict: 'pk' })).error).toBeNull();

    const keys = rows.map(({ pk }) => pk as string);
    const found = await data.select('pk, doc').in('pk', keys);
    // No order was asked for, so both sides are sorted before they are compared.
    expect(found.data?.map(({ pk }) => pk).sort()).toEqual([...keys].sort());
    // Compared as text because toEqual would overlook a changed order of the keys within the
    // document. Every row has the same document, so it does not matter which one comes first.
    expect(JSON.stringify(found.data?.[0].doc)).toBe(JSON.stringify(rows[0].doc));

    // All keys share the prefix 韩|line|, so the rest decides: B comes before a, then & before the
    // backslash, and the Chinese names follow.
    const first = await data.select('*').order('pk').range(0, 3);
    expect(first.data?.map(({ obj_key }) => obj_key)).toEqual(['B)', 'a&b=c#d', 'a\\"b', odd[0]]);
    // Rows 4 to 403 are the 400 long names, which leaves 404 and 405; a range that reaches past
    // the end just gives fewer rows. The sign ￥ is U+FFE5 and the emoji U+1F600, but in UTF-16
    // units the emoji begins with D83D and would wrongly come first.
    const last = await data.select('*').order('pk').range(404, 1403);
    expect(last.data?.map(({ obj_key }) => obj_key)).toEqual(['￥', '😀']);

    // This also clears qv_data for the next tests, which expect to find it empty.
    expect((await data.delete().in('pk', keys)).error).toBeNull();
    expect((await data.select('pk')).data).toEqual([]);
  });

  test('a batch that names a key twice is refused whole; the newest row goes out alone', async () => {
    const data = cloud.database.from('qv_data');
    const rows = [line('a', '1', { name: 'old' }), line('a', '2'), line('a', '1', { name: 'new' })];
    // The repeated key is noticed before the transaction begins, so the row with key 2 is not
    // stored either.
    expect((await data.upsert(rows, { onConflict: 'pk' })).error?.message).toContain('重复');
    expect((await data.select('pk')).data).toEqual([]);
    // The newest row takes the place of the first one with its key: 1 (old), 2, 1 (new) becomes 1
    // (new), 2.
    expect(latestRows<'qv_data'>(rows, 'pk')).toEqual([rows[2], rows[1]]);
  });

  test('names that no table has are refused, not run', async () => {
    const address = (path: string) => `http://127.0.0.1:${desktop.port}/.cloud/database/${path}`;
    const headers = { Authorization: `Bearer ${KEY}` };
    // The first two fail at the table's name, in tableNamed; the others get as far as readQuery.
    // Path and status are compared as a pair so that a failure shows which path it was.
    for (const [path, status] of [
      ['sqlite_master', 404],
      ['qv_data%20union', 404],
      ['qv_data?select=pk,(select%201)', 400],
      ['qv_data?order=pk;drop', 400],
      ['qv_data?limit=1%20or%201', 400],
      ['qv_data?pk=like.*', 400],
    ] as const)
      expect([path, (await fetch(address(path), { headers })).status]).toEqual([path, status]);
    // A delete without filters would have no where clause in the database layer and take every
    // row, so the request has to be refused before it gets there.
    expect((await fetch(address('qv_data'), { method: 'DELETE', headers })).status).toBe(400);
  });

  test('a file from before a column came gets it, and keeps its rows', async () => {
    const file = join(folder, 'older.db');
    const older = new Library(file);
    older.exec(`create table qv_orgs (id text not null primary key, name text);
      insert into qv_orgs values ('1', '支队')`);
    older.close();
    // The first round adds the missing parent_id, which is null in the old row, and then stores
    // '0' there. The second opens the same file again: it must find the column present and the
    // value kept.
    for (const parent of [null, '0']) {
      const database = await CloudDatabase.open(file);
      const query = { columns: ['id', 'name', 'parent_id'], filters: [], order: [], offset: 0, limit: null };
      expect(JSON.parse(database.read('qv_orgs', query).rows)).toEqual([
        { id: '1', name: '支队', parent_id: parent },
      ]);
      // Carries no name, so the next round also shows that the stored one was left alone.
      database.upsert('qv_orgs', [{ id: '1', parent_id: '0' }]);
      database.close();
    }
  });

  test('the definitions for a database server name the same columns', () => {
    const sql = readFileSync(join(import.meta.dirname, 'tables.sql'), 'utf8');
    const types = { text: 'text', json: 'json', bool: 'boolean' };
    for (const [name, { columns }] of Object.entries(CLOUD_TABLES)) {
      // The column list is read up to the first closing bracket, so a definition in tables.sql
      // can't have brackets of its own. The first two words of each field are its name and type;
      // whatever follows is ignored. The order of the columns counts too.
      const fields = new RegExp(`create table ${name} \\(([^)]*)\\)`).exec(sql)?.[1].trim().split(/,\s+/);
      expect(fields?.map((field) => field.split(' ').slice(0, 2))).toEqual(
        Object.entries(columns).map(([column, type]) => [column, types[type]]),
      );
    }
  });
});

describe('what is wrong is said', () => {
  // Gives undefined when there was no error, and toContain fails on that, so a request that
  // unexpectedly succeeds can't pass for a reported problem.
  const problem = async (from = cloud) => (await from.database.from('qv_orgs').select()).error?.message;

  test('a wrong key', async () => {
    expect(await problem(client('guessed'))).toContain('publishableKey');
  });

  test.each<[what: string, config: Partial<DesktopConfig>, message: string]>([
    ['a certificate that nobody vouches for', { cloudCertificate: '' }, '证书不受信任'],
    ['a missing certificate file', { cloudCertificate: 'gone.pem' }, '证书文件不存在'],
    ['no service at the address', { cloudUpstream: 'https://127.0.0.1:1' }, '无法连接数据服务'],
    ['an address without encryption', { cloudUpstream: 'http://signals.test' }, 'https'],
  ])('%s', async (_what, config, message) => {
    // Laid over the working settings from beforeEach, so only the one under test is wrong.
    Object.assign(desktopConfig, config);
    expect(await problem()).toContain(message);
  });

  test('a certificate for another name', async () => {
    // A name for this machine that the certificate does not hold.
    desktopConfig.cloudUpstream = `https://127.0.0.2:${service.port}`;
    expect(await problem()).toContain('地址不符');
  });

  test('a full disk, which keeps what was there', async () => {
    const data = cloud.database.from('qv_data');
    await data.upsert([line('a', 'small')], { onConflict: 'pk' });
    // The connection is a private field of CloudDatabase, hence Reflect.get. A limit on the number
    // of pages makes SQLite report the same failure as a full disk.
    const library = Reflect.get(await service.cloud.tables(), 'database');
    library.exec('pragma max_page_count = 20');
    const doc = { text: 'x'.repeat(200_000) };
    const rows = [line('a', 'small', { name: 'changed' }), line('a', 'large', { name: 'new', doc })];
    expect((await data.upsert(rows, { onConflict: 'pk' })).error?.message).toContain('磁盘已满');
    // The small row was updated first, in the same transaction that the large one broke. Its name
    // is still null, which shows that the update was rolled back.
    expect((await data.select('obj_key,name')).data).toEqual([{ obj_key: 'small', name: null }]);
    library.exec('pragma max_page_count = 1000000');
    // The same batch passes once there is room, so the failed transaction did not stay open on the
    // connection.
    expect((await data.upsert(rows, { onConflict: 'pk' })).error).toBeNull();
  });

  test('a damaged data file', async () => {
    // A folder of its own keeps the broken file away from the database that the other tests share.
    // The client calls this server directly, without desktop in between.
    const own = mkdtempSync(join(folder, 'own-'));
    // 46 characters 40 times make 1840 bytes, well over the 100 of an SQLite header, so the
    // library reads a header and finds that it is none.
    writeFileSync(join(own, 'cloud.db'), 'no database, but longer than the head of one. '.repeat(40));
    const other = await createDesktopServer({ appDir: folder, userDataDir: own });
    const endpoint = `http://127.0.0.1:${other.port}`;
    expect(
      await problem(NimbrelCloud.createNimbrelCloud({ endpoint, publishableKey: '', oauthRelayBaseUrl: '' })),
    ).toContain('已损坏');
    await other.close();
  });

  test('a service that hangs', async () => {
    desktopConfig = { cloudUpstream: worldUrl };
    const reached = new Promise<void>((resolve) => {
      outside = () => resolve();
    });
    // Only these two are replaced; the sockets go on working in real time. It has to happen before
    // the request starts, or its timeout would be a real one.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      const told = problem();
      // Time is moved on only after the request has arrived, when the wait for an answer has
      // begun.
      await reached;
      vi.advanceTimersByTime(15_000);
      expect(await told).toContain('数据服务没有应答');
    } finally {
      vi.useRealTimers();
    }
  });

  test('codes by mail, which this service does not send', async () => {
    expect((await cloud.auth.sendOtp({ email: 'a@b.cn' })).error?.code).toBe('no_mail');
  });
});

test.each([
  ['signals.test', '/', 404],
  ['127.0.0.1', '/__qv/status', 404],
  ['signals.test', '/.cloud/database/qv_orgs', 401],
  ['elsewhere.test', '/.cloud/database/qv_orgs', 403],
])('on a network, as %s: %s is answered with %i', async (host, path, status) => {
  // Goes straight to the service, with a Host header that is independent of the address called. No
  // key is sent, hence the 401; the strange host gets 403 for the same path, so the host is judged
  // before the key.
  const options = { port: service.port, path, headers: { host }, rejectUnauthorized: false };
  const [reply] = await once(request(options).end(), 'response');
  expect(reply.statusCode).toBe(status);
  // Reads the body away, so that the connection is not left waiting with unread data.
  reply.resume();
});

describe('the language model', () => {
  const ask = (signal?: AbortSignal, temperature?: number) =>
    cloud.llm.chat.completions.create({
      model: 'm',
      messages: [{ role: 'user', content: '周期多少？' }],
      stream: true,
      temperature,
      signal,
    });

  test('gets the unit’s key, and answers as it writes', async () => {
    // The slash at the end is there on purpose: askModel must cut it off, or the path seen below
    // would be /v1//models.
    serviceConfig = { modelUpstream: `${worldUrl}/v1/`, modelKey: 'secret' };
    const seen: unknown[] = [];
    outside = async (request, reply) => {
      let body = '';
      for await (const piece of request) body += piece;
      seen.push([request.url, request.headers.authorization, body && JSON.parse(body).messages[0].content]);
      if (request.url === '/v1/models') {
        reply.end('{"object":"list","data":[{"id":"m"}]}');
        return;
      }
      // Cut within a character and within an event.
      const text = Buffer.from(
        'data: {"choices":[{"delta":{"content":"九十"}}]}\r\n\r\ndata: {"choices":[{"delta":{"content":"秒"}}]}\n\ndata:\n\ndata: [DONE]\n\n',
      );
      // The text before 九 takes 39 bytes and the character three more, so the first piece ends
      // with two of its three bytes. Decoding each piece by itself would garble it.
      reply.write(text.subarray(0, 41));
      // The pause makes the pieces arrive separately.
      setTimeout(() => reply.end(text.subarray(41)), 20);
    };
    expect(await cloud.llm.models.list()).toEqual([{ id: 'm' }]);
    let answer = '';
    for await (const { choices } of ask()) answer += choices?.[0].delta?.content;
    expect(answer).toBe('九十秒');
    // The model's server sees modelKey, not the key with which the client signs in to the service.
    // The list is asked for without a body, hence the empty text.
    expect(seen).toEqual([
      ['/v1/models', 'Bearer secret', ''],
      ['/v1/chat/completions', 'Bearer secret', '周期多少？'],
    ]);
  });

  test('stops when nobody listens any more', async () => {
    serviceConfig = { modelUpstream: worldUrl };
    const stopped = new Promise<void>((resolve) => {
      outside = (_request, reply) => {
        reply.write('data: {"choices":[]}\n\n');
        reply.on('close', resolve);
      };
    });
    const control = new AbortController();
    const answer = ask(control.signal);
    // Waits for the first event, so that the stream is open right through both servers when it is
    // aborted.
    await answer.next();
    control.abort();
    await expect(answer.next()).rejects.toThrow(/abort/i);
    // The handler never ends its reply, so close can only come from a dropped connection. If the
    // abort did not travel all the way to the model, this would wait until the test times out.
    await stopped;
  });

  test.each([
    ['temperature', 2],
    ['max_tokens', 1],
  ])('refuses %s, and is asked so many times: %i', async (name, count) => {
    serviceConfig = { modelUpstream: worldUrl };
    const seen: unknown[] = [];
    outside = async (request, reply) => {
      let body = '';
      for await (const piece of request) body += piece;
      seen.push(JSON.parse(body).temperature);
      reply.writeHead(400).end(`{"error":{"message":"invalid ${name}, refusal ${seen.length}"}}`);
    };
    const failure = await ask(undefined, 0.4)
      .next()
      .catch(({ error }) => error);
    // JSON leaves out an undefined value, so a second request without a temperature is recorded as
    // undefined. A refused temperature is dropped and the question asked again; a refused
    // max_tokens is not, and one entry remains.
    expect(seen).toEqual([0.4, undefined].slice(0, count));
    // The number in the text belongs to the last refusal, so for temperature the user is told of
    // number 2, not of the first.
    expect(failure.detail).toBe(`invalid ${name}, refusal ${count}`);
    expect(failure.message).toContain('错误 400');
  });

  // A connection that is cut before any answer is turned into a 502 by askModel. In the midway
  // case it is cut only after the first bytes have been written; the status has gone out by then,
  // and the client has to notice the broken answer itself.
  test.each<[what: string, answer: RequestListener | null, message: string]>([
    ['none is configured', null, '未配置大模型服务'],
    [
      'it refuses',
      (_request, reply) => reply.writeHead(429).end('{"error":{"message":"too many"}}'),
      '请稍后重试',
    ],
    [
      'a web server answers for it',
      (_request, reply) => reply.writeHead(502).end('<html>'),
      '大模型服务返回错误 502',
    ],
    ['it breaks off', (request) => request.socket.destroy(), '大模型服务无法连接'],
    [
      'it breaks off midway',
      (request, reply) => reply.write('data: ', () => request.socket.destroy()),
      '回答中断',
    ],
    [
      'it fails midway',
      (_request, reply) => reply.end('data: {"error":{"message":"overloaded"}}\n\n'),
      '请稍后重试',
    ],
  ])('says so when %s', async (_what, answer, message) => {
    // Null stands for no configured model: the address is empty, and askModel refuses before it
    // contacts anyone.
    serviceConfig = { modelUpstream: answer ? worldUrl : '' };
    outside = answer ?? (() => {});
    const failure = await ask()
      .next()
      .catch((error) => error);
    expect(failure.error.message).toContain(message);
  });
});
