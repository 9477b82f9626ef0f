/** The rows with the users' log entries: they travel apart from the accounts, behind them, and hold nothing up. */
import { entriesOf, uniteRows, withEntries, withoutMarks } from '../../accounts/log-rows.ts';
import { qv } from '../../core/kit/registry.ts';
import type { AuditCarrierRow, AuditEntry } from '../../core/model/accounts.ts';
import { upsert } from '../connection.ts';
import type { AccountRow } from '../tables.ts';
import { rowOfLog } from './account-rows.ts';
import { readLogHeads, readLogs } from './read.ts';

/** When the service's rows were written, as last read or written here. */
const times = new Map<string, string>();
/** What the service has of each row; entries never change once they are written. */
const marks = new Map<string, string>();
/** Rows that the service has and this page hasn't read yet. */
const unread = new Set<string>();

/** The rows as they may go out: other machines take the entry of a deletion for the deletion itself. It follows that. */
function rowsHere(): AuditCarrierRow[] {
  const rows = qv.state.__platform?.__auditRows ?? [];
  const waiting = qv.qvExplicitDelQueue();
  if (!waiting.length) return rows;
  const isFree = (entry: AuditEntry) => withoutMarks(entry, waiting) === entry;
  return rows.map((row) => withEntries(row, entriesOf(row).filter(isFree)));
}

function markOf(row: AuditCarrierRow): string {
  const entries = entriesOf(row);
  return [entries.length, entries[0]?.id, entries.at(-1)?.id].join();
}

/** What stands here at the start was sent, or goes out with its user's next entry. */
export function knowLogs(): void {
  for (const row of rowsHere()) marks.set(row.id, markOf(row));
}

export function noteLogs(heads: readonly Pick<AccountRow, 'id' | 'updated_at'>[]): void {
  for (const { id, updated_at } of heads)
    if (times.get(id) === updated_at) unread.delete(id);
    else unread.add(id);
}

/** Reads those of these rows that are new here, or all such rows; tells whether there were any. */
export async function takeLogs(wanted: Iterable<string> = [...unread]): Promise<boolean> {
  const ids = [...wanted].filter((id) => unread.has(id));
  if (!ids.length) return false;
  const rows = await readLogs(ids);
  const store = qv.state.__platform;
  if (!store) return false;
  const unsent = new Set(changedLogs().map(({ id }) => id));
  store.__auditRows = uniteRows([...store.__auditRows, ...rows]);
  for (const { id, updated_at } of rows) times.set(id, updated_at ?? '');
  for (const row of rowsHere()) if (!unsent.has(row.id)) marks.set(row.id, markOf(row));
  for (const id of ids) unread.delete(id);
  return true;
}

export function changedLogs(): AuditCarrierRow[] {
  return rowsHere().filter((row) => marks.get(row.id) !== markOf(row));
}

/** What fails here goes out with the next push. */
export async function sendLogs(now: string): Promise<void> {
  const changed = new Set(changedLogs().map(({ id }) => id));
  // The same user may have worked on another machine, whose entries would be written over. Rows without any were cleared.
  const growing = changedLogs().flatMap((row) => (entriesOf(row).length ? [row.id] : []));
  if (growing.length) {
    noteLogs(await readLogHeads(growing));
    await takeLogs(growing);
  }
  const rows = changedLogs().filter(({ id }) => changed.has(id));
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
