/**
 * Which accounts are deleted for good, and how renamed ones are called: neither is ever concluded from what a machine
 * lacks or has under another name, because a stale one looks the same. Pure.
 */
import { entriesOf, qvAuditIsRow } from '../../accounts/log-rows.ts';
import type { AuditCarrierRow } from '../../core/model/accounts.ts';
import type { AccountRow } from '../tables.ts';
import { qvIsTombRow, recordIn, subjectOf } from './account-rows.ts';

export interface Rename {
  from: string;
  to: string;
  /** Every name that the account has had. */
  former?: readonly string[];
}

/** One that the service has not got yet. */
export interface PendingRename extends Rename {
  /** When it was last changed. */
  ts: number;
}

/** How user names are compared everywhere. */
export const nameKey = (name: unknown): string =>
  String(name ?? '')
    .trim()
    .toLowerCase();

type Row = Pick<AccountRow, 'id' | 'username'> & { region?: unknown };

/** Tombstones say it, and so do administrators' log entries about a deletion, with a mark like `[id=u_1]`. */
export function qvServerDeletedIds(rows: readonly Row[]): Set<string> {
  const ids = rows.flatMap((row) => {
    if (qvIsTombRow(row)) {
      const tomb = recordIn(recordIn(row.region)?.tomb);
      return [String(tomb?.id ?? '').trim() || subjectOf(row)];
    }
    if (!qvAuditIsRow(row)) return [];
    return entriesOf(row as AuditCarrierRow)
      .filter(({ act, role }) => String(act).includes('删除账号') && (!role || role === 'admin'))
      .flatMap(({ detail }) => [...String(detail).matchAll(/\[id=([^\]]*)\]/g)])
      .map(([, id]) => id.trim());
  });
  return new Set(ids.filter(Boolean));
}

export function qvServerRenames(rows: readonly Row[]): Map<string, Rename> {
  const renames = rows.map((row): [string, Rename] => {
    const { id, from, to, former } = recordIn(recordIn(row.region)?.rename) ?? {};
    const text = (value: unknown) => String(value ?? '').trim();
    const names = Array.isArray(former) ? former.map(text) : [];
    return [text(id) || subjectOf(row), { from: text(from), to: text(to), former: names }];
  });
  return new Map(renames.filter(([id]) => id));
}

/** The name that a record should have. One that has meanwhile come to a third name keeps it. */
export function nameAfter(username: string, rename: Rename | undefined): string {
  if (!rename?.to) return username;
  const { from, to } = rename;
  return !from || [from, to].some((name) => nameKey(name) === nameKey(username)) ? to : username;
}

/** Gives the record itself when its name stays. */
export function renamed<T extends { id: string; username: string }>(
  record: T,
  renames: ReadonlyMap<string, Rename>,
): T {
  const username = nameAfter(record.username, renames.get(record.id));
  return username === record.username ? record : { ...record, username };
}

/**
 * All names that an account has had, by what is known of its renames. A page that has not heard of one goes on saving
 * work under the old name, so none is forgotten.
 */
export function namesIn(...renames: (Rename | undefined)[]): string[] {
  const names = renames.flatMap((rename) =>
    rename ? [...(rename.former ?? []), rename.from, rename.to] : [],
  );
  return [...new Set(names)].filter(Boolean);
}

/**
 * What is to be passed on after a further rename: the name that the service knows counts as the former one. An account
 * that gets this name back passes that on too, because the rename before may have arrived, and work with it.
 */
export function renameAgain(
  pending: Rename | undefined,
  from: string,
  to: string,
  now: number,
): PendingRename | null {
  const first = pending?.from || from.trim();
  if (!first || (!pending && nameKey(first) === nameKey(to))) return null;
  return { from: first, to: to.trim(), ts: now, ...(pending && { former: namesIn(pending) }) };
}
