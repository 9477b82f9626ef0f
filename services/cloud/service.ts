/**
 * The data service: tables for accounts and shared work, and the way to the language model. The desktop's local
 * server answers with it where no other service is configured, and `npm run cloud` runs it for a whole unit.
 *
 *     GET    /.cloud/database/TABLE?select=…&order=…&offset=…&limit=…&COLUMN=in.("a","b")
 *     POST   /.cloud/database/TABLE?on_conflict=KEY      a list of rows, each new or laid over the one of its key
 *     DELETE /.cloud/database/TABLE?COLUMN=in.("a","b")
 *     GET    /.cloud/llm/models      POST /.cloud/llm/chat/completions
 *
 * This is how REST interfaces of relational databases are asked, so that one of those can take its place.
 */
import type { IncomingMessage } from 'node:http';
import { CLOUD_TABLES } from '../../app/cloud/tables.ts';
import type { Exchange } from '../../host/server/exchange.ts';
import { JSON_TYPE, send } from '../../host/server/replies.ts';
import { CloudDatabase } from './database.ts';
import { askModel } from './model.ts';
import { badRequest, Problem } from './problem.ts';
import { readQuery, tableNamed } from './query.ts';

const MAX_BODY = 100 << 20;

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const pieces: Buffer[] = [];
  let size = 0;
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length;
    if (size > MAX_BODY) throw new Problem(413, 'too_large', '一次提交的数据过大');
    pieces.push(piece);
  }
  try {
    return JSON.parse(Buffer.concat(pieces).toString('utf8'));
  } catch {
    throw badRequest('提交的内容不是有效的 JSON');
  }
}

const isRow = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export class CloudService {
  private readonly file: string;
  private database: Promise<CloudDatabase> | null = null;

  constructor(file: string) {
    this.file = file;
  }

  /** Opened at its first use; what kept it from opening may be gone the next time. */
  tables(): Promise<CloudDatabase> {
    this.database ??= CloudDatabase.open(this.file).catch((error) => {
      this.database = null;
      throw error;
    });
    return this.database;
  }

  async answer(exchange: Exchange): Promise<void> {
    const { reply, request, path, options } = exchange;
    try {
      const { accessKey } = options;
      if (accessKey && request.headers.authorization !== `Bearer ${accessKey}`)
        throw new Problem(401, 'wrong_key', '访问密钥不正确，请核对配置文件中的 publishableKey');
      const [, , area, ...rest] = path.split('/');
      if (area === 'database') await this.answerTable(exchange, decodeURIComponent(rest.join('/')));
      else if (area === 'llm') askModel(exchange, `/${rest.join('/')}`);
      else throw new Problem(501, 'no_mail', '本数据服务不发送邮件');
    } catch (error) {
      const problem = error instanceof Problem ? error : new Problem(500, 'internal', String(error));
      if (problem.status >= 500) options.log('cloud', problem.message);
      send(
        reply,
        problem.status,
        JSON.stringify({ code: problem.code, message: problem.message }),
        JSON_TYPE,
      );
    }
  }

  private async answerTable({ request, reply, query }: Exchange, name: string): Promise<void> {
    const table = tableNamed(name);
    const asked = readQuery(CLOUD_TABLES[table], new URLSearchParams(query));
    if (request.method === 'GET') {
      const { rows, count } = (await this.tables()).read(table, asked);
      const range = count ? `${asked.offset}-${asked.offset + count - 1}` : '*';
      const total = asked.limit === null ? asked.offset + count : '*';
      send(reply, 200, rows, JSON_TYPE, { 'Content-Range': `${range}/${total}` });
    } else if (request.method === 'POST') {
      const rows = await bodyOf(request);
      if (!Array.isArray(rows) || !rows.every(isRow)) throw badRequest('应提交由数据行组成的列表');
      (await this.tables()).upsert(table, rows);
      reply.writeHead(204, { 'Cache-Control': 'no-store' }).end();
    } else if (request.method === 'DELETE') {
      if (!asked.filters.length) throw badRequest('删除时必须指明数据行');
      (await this.tables()).remove(table, asked.filters);
      reply.writeHead(204, { 'Cache-Control': 'no-store' }).end();
    } else throw new Problem(405, 'bad_method', `不支持 ${request.method}`);
  }

  async close(): Promise<void> {
    const open = await this.database?.catch(() => null);
    this.database = null;
    open?.close();
  }
}
