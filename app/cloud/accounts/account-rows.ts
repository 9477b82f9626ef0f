/** Accounts and organisations as the data service keeps them, and the special rows in the accounts' table. Pure. */
import type { AuditCarrierRow, Org, Region, UserAccount } from '../../core/model/accounts.ts';
import { isRecord } from '../../core/model/sound-records.ts';
import type { AccountRow, OrgRow } from '../tables.ts';

/** What a row says of an account; when it was written is no part of that. */
export type AccountContent = Omit<AccountRow, 'id' | 'updated_at'>;

const TOMB = '__tomb__';
const RENAME = '__rename__';
const LOG = '__audit__';

type Named = { id?: unknown; username?: unknown };
const begins = (row: Named, prefix: string): boolean =>
  [row.id, row.username].some((name) => String(name ?? '').startsWith(prefix));

export const qvIsTombRow = (row: Named): boolean => begins(row, TOMB);
export const qvIsRenameRow = (row: Named): boolean => begins(row, RENAME);
export const isLogRow = (row: Named): boolean => begins(row, LOG);

/** The account that a special row is about. */
export const subjectOf = (row: Named): string => String(row.id ?? '').replace(/^__[a-z]+__/, '');
export const tombIdOf = (id: string): string => TOMB + id;

function specialRow(id: string, region: object, updated_at: string): AccountRow {
  return {
    id,
    username: id,
    pwd_hash: null,
    salt: null,
    role: 'user',
    display_name: null,
    org_id: null,
    pages: [],
    edit_pages: [],
    btn_pages: [],
    can_edit: false,
    active: false,
    region,
    updated_at,
  };
}

/** Says for good that an account is deleted. Always the same, so that writing it again changes nothing. */
export const qvTombRow = (id: string): AccountRow =>
  specialRow(tombIdOf(id), { tomb: { id, permanent: true } }, '2026-11-14T00:00:00.000Z');

/** Says for good how an account is called now. */
export const qvRenameRow = (id: string, from = '', to = '', former: readonly string[] = []): AccountRow =>
  specialRow(RENAME + id, { rename: { id, from, to, former, permanent: true } }, '2026-11-17T00:00:00.000Z');

const textOr = <T>(value: unknown, none: T): string | T =>
  (typeof value === 'string' && value) || (typeof value === 'number' ? String(value) : none);
const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : [];

export function recordIn(value: unknown): Record<string, unknown> | null {
  if (typeof value === 'string')
    try {
      return recordIn(JSON.parse(value) ?? null);
    } catch {
      return null;
    }
  return isRecord(value) ? value : null;
}

export function regionIn(value: unknown): Region | null {
  const region = recordIn(value);
  const [province, city] = [textOr(region?.province, ''), textOr(region?.city, '')];
  return province || city ? { province, city } : null;
}

/** A row as the service gave it, with every column of its type; nothing when it has no key. */
export function soundRow(row: unknown): AccountRow | null {
  if (!isRecord(row)) return null;
  const id = textOr(row.id, '');
  if (!id) return null;
  return {
    id,
    username: textOr(row.username, ''),
    pwd_hash: textOr(row.pwd_hash, null),
    salt: textOr(row.salt, null),
    role: row.role === 'admin' ? 'admin' : 'user',
    display_name: textOr(row.display_name, null),
    org_id: textOr(row.org_id, null),
    pages: texts(row.pages),
    edit_pages: texts(row.edit_pages),
    btn_pages: texts(row.btn_pages),
    can_edit: !!row.can_edit,
    active: row.active !== false,
    region: id.startsWith('__') ? recordIn(row.region) : regionIn(row.region),
    updated_at: textOr(row.updated_at, ''),
  };
}

export function contentOf(user: UserAccount): AccountContent {
  return {
    username: user.username ?? '',
    pwd_hash: user.pwdHash || null,
    salt: user.salt || null,
    role: user.role === 'admin' ? 'admin' : 'user',
    display_name: user.displayName || null,
    org_id: user.orgId || null,
    pages: user.pages ?? [],
    edit_pages: user.editPages ?? [],
    btn_pages: user.btnPages ?? [],
    can_edit: !!user.canEdit,
    active: user.active !== false,
    region: regionIn(user.region),
  };
}

export function contentOfRow({ id: _, updated_at: __, ...content }: AccountRow): AccountContent {
  return content;
}

/** Lays a row over what this machine has of the account: some of it, like the e-mail address, has no column. */
export function userOf(row: AccountRow, held: UserAccount | null): UserAccount {
  return {
    ...held,
    id: row.id,
    username: row.username,
    pwdHash: row.pwd_hash ?? '',
    salt: row.salt ?? '',
    role: row.role === 'admin' ? 'admin' : 'user',
    displayName: row.display_name ?? '',
    orgId: row.org_id ?? '',
    pages: row.pages,
    editPages: row.edit_pages,
    btnPages: row.btn_pages,
    canEdit: row.can_edit,
    active: row.active,
    region: row.region as Region | null,
    updated_at: row.updated_at,
  };
}

export function logRowOf(row: AccountRow): AuditCarrierRow {
  return { ...userOf({ ...row, region: null }, null), region: row.region as AuditCarrierRow['region'] };
}

export function rowOfLog(row: AuditCarrierRow, now: string): AccountRow {
  const account = contentOf({ ...row, region: null });
  return { ...account, id: row.id, active: false, region: recordIn(row.region), updated_at: now };
}

export function soundOrg(row: unknown): Org | null {
  if (!isRecord(row)) return null;
  const id = textOr(row.id, '');
  return id ? { id, name: textOr(row.name, ''), parentId: textOr(row.parent_id, null) } : null;
}

export const rowOfOrg = ({ id, name, parentId }: Org, now: string): OrgRow => ({
  id,
  name: name ?? '',
  parent_id: parentId || null,
  updated_at: now,
});
