/** The rows that carry each user's log entries to the service. Pure. */
import type { AuditCarrierRow, AuditEntry, UserAccount } from '../core/model/accounts.ts';
import { isRecord } from '../core/model/sound-records.ts';

/** So many entries of each user are kept in his row. */
const KEPT = 300;

export const qvAuditIsRow = (account: { username?: unknown }): boolean =>
  String(account?.username ?? '').startsWith('__audit__');

/** What a row carries beside its entries; rows of the service have it as text. */
function contentOf(row: AuditCarrierRow): Record<string, unknown> {
  let content: unknown = row.region;
  if (typeof content === 'string')
    try {
      content = JSON.parse(content);
    } catch {
      return {};
    }
  return isRecord(content) ? content : {};
}

export function entriesOf(row: AuditCarrierRow): AuditEntry[] {
  const { audit } = contentOf(row);
  return Array.isArray(audit) ? audit.filter((entry): entry is AuditEntry => isRecord(entry)) : [];
}

const VOID = '未生效';

/** The entry without its marks for these accounts, by which other computers delete them. */
export function withoutMarks(entry: AuditEntry, ids: readonly string[]): AuditEntry {
  const detail = String(entry.detail)
    .replace(/\[id=([^\]]*)\]/g, (mark, id: string) => (ids.includes(id.trim()) ? VOID : mark))
    .replace(/未生效( 未生效)+/g, VOID);
  return detail === entry.detail ? entry : { ...entry, detail };
}

/**
 * Of two entries with one id the later one counts, but marks that an entry has lost stay away; the oldest first, the
 * newest kept.
 */
export function uniteEntries(...lists: readonly (readonly AuditEntry[])[]): AuditEntry[] {
  const byId = new Map<string, AuditEntry>();
  for (const entry of lists.flat())
    if (!String(byId.get(entry.id)?.detail).includes(VOID)) byId.set(entry.id, entry);
  return [...byId.values()].sort((a, b) => (a.ts || 0) - (b.ts || 0)).slice(-KEPT);
}

/** Puts entries into a row, and leaves alone what else it carries. */
export function withEntries(row: AuditCarrierRow, audit: AuditEntry[]): AuditCarrierRow {
  return { ...row, region: { ...contentOf(row), audit } };
}

/** One row for each id, with the entries of all its copies and the fields of the copy that has most. */
export function uniteRows(rows: readonly AuditCarrierRow[]): AuditCarrierRow[] {
  const byId = new Map<string, AuditCarrierRow>();
  for (const row of rows) {
    if (!row.id) continue;
    const held = byId.get(row.id);
    if (!held) {
      byId.set(row.id, row);
      continue;
    }
    const [old, added] = [entriesOf(held), entriesOf(row)];
    byId.set(row.id, withEntries(added.length >= old.length ? row : held, uniteEntries(old, added)));
  }
  return [...byId.values()];
}

const isTombstone = ({ username }: { username?: unknown }): boolean =>
  String(username ?? '').startsWith('__tomb__');

/** Parts what comes from the service into accounts and log rows; these are united with the rows held here. */
export function splitRows(
  rows: readonly (UserAccount | AuditCarrierRow)[],
  held: readonly AuditCarrierRow[] = [],
): { real: UserAccount[]; audit: AuditCarrierRow[] } {
  const given = rows.filter((row) => row && !isTombstone(row));
  return {
    real: given.filter((row) => !qvAuditIsRow(row)) as UserAccount[],
    audit: uniteRows([...held, ...(given.filter(qvAuditIsRow) as AuditCarrierRow[])]),
  };
}
