/**
 * The three tables of the data service, as the page, the desktop's own service and `npm run cloud` know them.
 * `services/cloud/tables.sql` says the same to a database server that takes the service's place.
 */

/** An account, or one of the special rows that share its table; their `id` begins with two underscores. */
export interface AccountRow {
  id: string;
  username: string;
  pwd_hash: string | null;
  salt: string | null;
  role: string;
  display_name: string | null;
  org_id: string | null;
  pages: string[];
  edit_pages: string[];
  btn_pages: string[];
  can_edit: boolean;
  active: boolean;
  region: object | null;
  /** ISO 8601, UTC, with milliseconds. */
  updated_at: string;
}

export interface OrgRow {
  id: string;
  name: string;
  parent_id: string | null;
  updated_at: string;
}

/** One object of an account's work: a line, a plan, an archive entry, or the preferences. */
export interface DataRow {
  /** `owner`, `kind` and `obj_key`, joined by "|". */
  pk: string;
  owner: string;
  owner_name: string;
  kind: 'line' | 'plan' | 'point' | 'config';
  obj_key: string;
  name: string;
  /** In a deleted row an empty object, or what another one has of it with which it has become one. */
  doc: object;
  updated_at: string;
  deleted: boolean;
}

export interface CloudRows {
  qv_accounts: AccountRow;
  qv_orgs: OrgRow;
  qv_data: DataRow;
}
export type TableName = keyof CloudRows;
export type ColumnType = 'text' | 'bool' | 'json';

export interface TableDefinition {
  key: string;
  /** Further columns by which rows are looked for. */
  indexed?: readonly string[];
  columns: Record<string, ColumnType>;
}

export const CLOUD_TABLES: {
  [T in TableName]: {
    key: string;
    indexed?: readonly (keyof CloudRows[T])[];
    columns: Record<keyof CloudRows[T], ColumnType>;
  };
} = {
  qv_accounts: {
    key: 'id',
    columns: {
      id: 'text',
      username: 'text',
      pwd_hash: 'text',
      salt: 'text',
      role: 'text',
      display_name: 'text',
      org_id: 'text',
      pages: 'json',
      edit_pages: 'json',
      btn_pages: 'json',
      can_edit: 'bool',
      active: 'bool',
      region: 'json',
      updated_at: 'text',
    },
  },
  qv_orgs: {
    key: 'id',
    columns: { id: 'text', name: 'text', parent_id: 'text', updated_at: 'text' },
  },
  qv_data: {
    key: 'pk',
    indexed: ['owner', 'obj_key'],
    columns: {
      pk: 'text',
      owner: 'text',
      owner_name: 'text',
      kind: 'text',
      obj_key: 'text',
      name: 'text',
      doc: 'json',
      updated_at: 'text',
      deleted: 'bool',
    },
  },
};
