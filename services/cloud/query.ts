/** What a request asks of a table, read from its address. Names come from the table's definition only. */
import { CLOUD_TABLES, type TableDefinition, type TableName } from '../../app/cloud/tables.ts';
import { badRequest, Problem } from './problem.ts';

/**
 * Turns the parameters of a request's address into a checked TableQuery, from which the database
 * layer builds its SQL. Column names are looked up in the table's definition, which matters
 * because they become part of the SQL text, while filter values are bound to placeholders.
 * Malformed input throws a Problem with status 400, an unknown table one with 404.
 */
export interface Filter {
  column: string;
  values: string[];
}

export interface TableQuery {
  columns: string[];
  order: { column: string; descending: boolean }[];
  offset: number;
  /** None: every row. */
  limit: number | null;
  filters: Filter[];
}

export function tableNamed(name: string): TableName {
  if (!Object.hasOwn(CLOUD_TABLES, name)) throw new Problem(404, 'unknown_table', `没有数据表 ${name}`);
  return name as TableName;
}

function columnOf(table: TableDefinition, name: string): string {
  if (!Object.hasOwn(table.columns, name)) throw badRequest(`没有列 ${name}`);
  return name;
}

/** The values of `in.("a","b\"c",d)`: quoted ones may hold anything, with a backslash before quotes and backslashes. */
function listValues(text: string): string[] {
  const list = /^in\.\((.*)\)$/s.exec(text)?.[1];
  if (list === undefined) throw badRequest(`不支持的条件 ${text.slice(0, 40)}`);
  const values: string[] = [];
  const item = /(?:"((?:[^"\\]|\\.)*)"|([^",]*))(,|$)/sy;
  // The sticky pattern goes on from lastIndex. A comma at the end announces one more, empty value:
  // in.(a,) gives 'a' and '', while in.() gives no values at all.
  while (item.lastIndex < list.length || list.at(item.lastIndex - 1) === ',') {
    const found = item.exec(list);
    if (!found) throw badRequest('条件中的引号不成对');
    values.push(found[1] === undefined ? found[2] : found[1].replace(/\\(.)/gs, '$1'));
    if (!found[3]) break;
  }
  return values;
}

function wholeNumber(text: string | null): number | null {
  if (text === null) return null;
  // Fifteen digits stay below 2^53, so Number keeps them exact; a sign, a space or an empty text
  // is refused.
  if (!/^\d{1,15}$/.test(text)) throw badRequest(`不是有效的数字：${text.slice(0, 40)}`);
  return Number(text);
}

/**
 * These are kept out of the filters, even the ones that readQuery makes no use of. Any other
 * parameter is taken for a column, so a misspelt one ends in a 400.
 */
const OWN_PARAMETERS = ['select', 'order', 'offset', 'limit', 'on_conflict', 'columns'];

export function readQuery(table: TableDefinition, parameters: URLSearchParams): TableQuery {
  const select = parameters.get('select') ?? '*';
  const order = parameters.get('order');
  return {
    columns:
      select === '*' ? Object.keys(table.columns) : select.split(',').map((name) => columnOf(table, name)),
    order: (order ? order.split(',') : []).map((part) => {
      const [name, direction = 'asc'] = part.split('.');
      if (direction !== 'asc' && direction !== 'desc') throw badRequest(`不支持的排序 ${part}`);
      return { column: columnOf(table, name), descending: direction === 'desc' };
    }),
    offset: wholeNumber(parameters.get('offset')) ?? 0,
    limit: wholeNumber(parameters.get('limit')),
    filters: [...parameters]
      .filter(([name]) => !OWN_PARAMETERS.includes(name))
      .map(([name, condition]) => ({ column: columnOf(table, name), values: listValues(condition) })),
  };
}
