/** The service's tables in one SQLite file. Everything that is said to the database library stands here. */
import { closeSync, openSync } from 'node:fs';
import {
  CLOUD_TABLES,
  type ColumnType,
  type TableDefinition,
  type TableName,
} from '../../app/cloud/tables.ts';
import { badRequest, Problem } from './problem.ts';
import type { Filter, TableQuery } from './query.ts';

type Row = Record<string, unknown>;
type Stored = string | number | null;

/** What both libraries have in common. */
interface Database {
  exec(sql: string): unknown;
  prepare(sql: string): { all(...values: Stored[]): unknown[]; run(...values: Stored[]): unknown };
  close(): unknown;
}
type Library = new (file: string) => Database;

/** Node's own SQLite needs nothing installed; older versions of Node have none, and take the package. */
async function findLibrary(): Promise<Library> {
  const { emitWarning } = process;
  // Node calls its module experimental, in English, on the console of whoever runs a unit's service.
  process.emitWarning = () => {};
  try {
    const own = process.getBuiltinModule('node:sqlite') as { DatabaseSync: Library } | undefined;
    if (own) return own.DatabaseSync;
  } finally {
    process.emitWarning = emitWarning;
  }
  return (await import('libsql')).default;
}

const SQL_TYPES = { text: 'text', json: 'text', bool: 'integer' };

/** Names are quoted for form's sake: they all come from the tables' definitions. */
const quoted = (name: string) => `"${name}"`;
const list = (parts: string[]) => parts.join(', ');

const where = (filters: Filter[]) =>
  filters.length
    ? ` where ${filters.map(({ column }) => `${quoted(column)} in (select value from json_each(?))`).join(' and ')}`
    : '';
const bound = (filters: Filter[]) => filters.map(({ values }) => JSON.stringify(values));

function toStored(value: unknown, type: ColumnType, name: string): Stored {
  if (value === null || value === undefined) return null;
  if (type === 'json') return JSON.stringify(value);
  if (type === 'bool' && typeof value === 'boolean') return value ? 1 : 0;
  if (type === 'text' && typeof value === 'string') return value;
  throw badRequest(`列 ${name} 的值类型不正确`);
}

function toJson(value: Stored, type: ColumnType): string {
  if (value === null) return 'null';
  if (type === 'json') return String(value);
  return type === 'bool' ? String(value === 1) : JSON.stringify(value);
}

/** Makes the table, or adds what an older file lacks of it. */
function makeTable(database: Database, name: string, { key, indexed = [], columns }: TableDefinition): void {
  const field = (column: string) => `${quoted(column)} ${SQL_TYPES[columns[column]]}`;
  const isDocument = (column: string) => Number(columns[column] === 'json');
  // Documents last: what stands before them is read without them.
  const names = Object.keys(columns).sort((a, b) => isDocument(a) - isDocument(b));
  const fields = names.map((column) => field(column) + (column === key ? ' not null primary key' : ''));
  database.exec(`create table if not exists ${quoted(name)} (${list(fields)})`);
  const present = database.prepare('select name from pragma_table_info(?)').all(name) as { name: string }[];
  for (const column of names)
    if (!present.some((field) => field.name === column))
      database.exec(`alter table ${quoted(name)} add column ${field(column)}`);
  for (const column of indexed)
    database.exec(
      `create index if not exists ${quoted(`${name}_${column}`)} on ${quoted(name)} (${quoted(column)})`,
    );
}

/** SQLite's numbers for what can be told apart; the package gives their names. */
const FAILURES: Readonly<Record<number, string>> = {
  5: 'SQLITE_BUSY',
  6: 'SQLITE_LOCKED',
  11: 'SQLITE_CORRUPT',
  13: 'SQLITE_FULL',
  26: 'SQLITE_NOTADB',
};

/** What the user can do something about, in words. */
function explained(error: unknown, file: string): unknown {
  if (error instanceof Problem) return error;
  const {
    code: given = '',
    errcode = 0,
    message = '',
  } = error as Record<'code' | 'message', string> & {
    errcode?: number;
  };
  // The higher bits tell more than is needed here.
  const code = given === 'ERR_SQLITE_ERROR' ? (FAILURES[errcode & 0xff] ?? 'SQLITE_ERROR') : given;
  if (code === 'SQLITE_FULL' || code === 'ENOSPC')
    return new Problem(507, 'disk_full', '数据服务所在磁盘已满，未能保存');
  if (code.startsWith('SQLITE_BUSY') || code.startsWith('SQLITE_LOCKED'))
    return new Problem(503, 'busy', '数据服务正忙，请稍后重试');
  if (code === 'SQLITE_CORRUPT' || code === 'SQLITE_NOTADB')
    return new Problem(500, 'damaged', `数据文件已损坏：${file}`);
  if (code.startsWith('SQLITE_'))
    return new Problem(500, 'database', `数据文件读写失败（${message}）：${file}`);
  return error;
}

/** Why the tables can't be had at all. */
function unopened(error: unknown, file: string): Problem {
  const known = explained(error, file);
  if (known instanceof Problem) return known;
  const { code = '', message = String(error) } = error as { code?: string; message?: string };
  const why = /^(EACCES|EPERM|EROFS)$/.test(code)
    ? `没有读写权限：${file}`
    : /^(ERR_DLOPEN|ERR_MODULE|MODULE)_/.test(code)
      ? `当前的 Node ${process.versions.node} 在本机缺少数据库组件，请改用 Node 22.13 或更新的版本`
      : `${file}（${message}）`;
  return new Problem(500, 'unopened', `数据文件无法打开，${why}`);
}

export class CloudDatabase {
  private readonly file: string;
  private readonly database: Database;

  private constructor(file: string, database: Database) {
    this.file = file;
    this.database = database;
  }

  static async open(file: string): Promise<CloudDatabase> {
    try {
      // Asked for when it is needed: the program also starts where there is none.
      const Library = await findLibrary();
      // Password hashes are for this user's eyes; the library's own files beside it follow suit.
      closeSync(openSync(file, 'a', 0o600));
      const database = new Library(file);
      // Other programs may use the file. A row that was confirmed is on the disk.
      database.exec('pragma busy_timeout = 5000; pragma journal_mode = wal; pragma synchronous = full');
      for (const [name, table] of Object.entries(CLOUD_TABLES)) makeTable(database, name, table);
      return new CloudDatabase(file, database);
    } catch (error) {
      throw unopened(error, file);
    }
  }

  private guarded<T>(work: () => T): T {
    try {
      return work();
    } catch (error) {
      throw explained(error, this.file);
    }
  }

  /** All or nothing. */
  private change(work: () => void): void {
    this.guarded(() => {
      this.database.exec('begin immediate');
      try {
        work();
        this.database.exec('commit');
      } catch (error) {
        try {
          this.database.exec('rollback');
        } catch {
          // A full disk has ended the transaction already.
        }
        throw error;
      }
    });
  }

  /** The rows as JSON text: documents are passed on as they were written, without being read. */
  read(table: TableName, query: TableQuery): { rows: string; count: number } {
    const types: Record<string, ColumnType> = CLOUD_TABLES[table].columns;
    const order = query.order.map(({ column, descending }) => quoted(column) + (descending ? ' desc' : ''));
    const sql =
      `select ${list(query.columns.map(quoted))} from ${quoted(table)}${where(query.filters)}` +
      `${order.length ? ` order by ${list(order)}` : ''} limit ? offset ?`;
    return this.guarded(() => {
      const found = this.database
        .prepare(sql)
        .all(...bound(query.filters), query.limit ?? -1, query.offset) as Record<string, Stored>[];
      const rows = found.map(
        (row) =>
          `{${query.columns.map((name) => `${JSON.stringify(name)}:${toJson(row[name], types[name])}`).join(',')}}`,
      );
      return { rows: `[${rows.join(',')}]`, count: rows.length };
    });
  }

  /** Columns that a row does not carry keep their value, and are empty in a new row. */
  upsert(table: TableName, rows: Row[]): void {
    const { key } = CLOUD_TABLES[table];
    const types: Record<string, ColumnType> = CLOUD_TABLES[table].columns;
    const keys = new Set(rows.map((row) => row[key]));
    if ([...keys].some((value) => typeof value !== 'string')) throw badRequest(`每行都必须有 ${key}`);
    if (keys.size < rows.length) throw badRequest(`同一批数据中 ${key} 重复`);
    this.change(() => {
      const statements = new Map<string, { run(...values: Stored[]): unknown }>();
      for (const row of rows) {
        const names = Object.keys(row);
        const shape = names.join();
        let statement = statements.get(shape);
        if (!statement) {
          const unknown = names.find((name) => !Object.hasOwn(types, name));
          if (unknown !== undefined) throw badRequest(`没有列 ${unknown}`);
          const others = names.filter((name) => name !== key);
          statement = this.database.prepare(
            `insert into ${quoted(table)} (${list(names.map(quoted))}) values (${list(names.map(() => '?'))}) on conflict do ` +
              (others.length
                ? `update set ${list(others.map((name) => `${quoted(name)} = excluded.${quoted(name)}`))}`
                : 'nothing'),
          );
          statements.set(shape, statement);
        }
        statement.run(...names.map((name) => toStored(row[name], types[name], name)));
      }
    });
  }

  remove(table: TableName, filters: Filter[]): void {
    this.change(() => {
      this.database.prepare(`delete from ${quoted(table)}${where(filters)}`).run(...bound(filters));
    });
  }

  close(): void {
    try {
      // One file to copy for a backup.
      this.database.exec('pragma wal_checkpoint(truncate)');
    } catch {
      // Another program uses it; the next start reads what lies beside it.
    }
    this.database.close();
  }
}
