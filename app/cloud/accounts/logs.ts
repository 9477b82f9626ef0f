/** The rows with the users' log entries: they travel apart from the accounts, behind them, and hold nothing up. */
import { entriesOf, uniteRows } from '../../accounts/log-rows.ts';
import { qv } from '../../core/kit/registry.ts';
import type { AuditCarrierRow } from '../../core/model/accounts.ts';
import { upsert } from '../connection.ts';
import type { AccountRow } from '../tables.ts';
import { rowOfLog } from './account-rows.ts';
import { readLogs } from './read.ts';

/** When the service's rows were written, as last read or written here. */
const times = new Map<string, string>();
/** What the service has of each row; entries never change once they are written. */
const marks = new Map<string, string>();
/** Rows that the service has and this page hasn't read yet: writing them would drop what another machine has added. */
let unread = new Set<string>();

const rowsHere = (): AuditCarrierRow[] => qv.state.__platform?.__auditRows ?? [];

function markOf(row: AuditCarrierRow): string {
  const entries = entriesOf(row);
  return [entries.length, entries[0]?.id, entries.at(-1)?.id].join();
}

/** What stands here at the start was sent, or goes out with its user's next entry. */
export function knowLogs(): void {
  for (const row of rowsHere()) marks.set(row.id, markOf(row));
}

export function noteLogs(heads: readonly AccountRow[]): void {
  unread = new Set(heads.filter((row) => times.get(row.id) !== row.updated_at).map(({ id }) => id));
}

/** Tells whether there was anything new. */
export async function takeLogs(): Promise<boolean> {
  if (!unread.size) return false;
  const rows = await readLogs([...unread]);
  const store = qv.state.__platform;
  if (!store) return false;
  const unsent = new Set(changedLogs(true).map(({ id }) => id));
  store.__auditRows = uniteRows([...store.__auditRows, ...rows]);
  for (const { id, updated_at } of rows) times.set(id, updated_at ?? '');
  for (const row of store.__auditRows) if (!unsent.has(row.id)) marks.set(row.id, markOf(row));
  unread = new Set();
  return true;
}

export function changedLogs(withUnread = false): AuditCarrierRow[] {
  return rowsHere().filter((row) => (withUnread || !unread.has(row.id)) && marks.get(row.id) !== markOf(row));
}

/** What fails here goes out with the next push. */
export async function sendLogs(now: string): Promise<void> {
  const rows = changedLogs();
  const sent = rows.map((row) => [row.id, markOf(row)]);
  await upsert(
    'qv_accounts',
    rows.map((row) => rowOfLog(row, now)),
    'id',
  );
  for (const [id, mark] of sent) {
    marks.set(id, mark);
    times.set(id, now);
  }
}
