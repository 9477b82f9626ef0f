/** The newest log entries of this computer, whoever wrote them: kept in local storage, oldest first. */
import type { AuditEntry } from '../../core/model/accounts.ts';

const RING = 'qv_audit_v1';
const KEPT = 2000;

let entries: readonly AuditEntry[] = [];
/** What stood in storage when this window last read or wrote it. */
let known: string | null = null;

const isEntry = (value: unknown): value is AuditEntry =>
  typeof value === 'object' && value !== null && typeof (value as AuditEntry).id === 'string';

/** Always the same list until something is written, here or in another window. */
export function ringEntries(): readonly AuditEntry[] {
  const text = localStorage.getItem(RING);
  if (text === known) return entries;
  known = text;
  try {
    const stored: unknown = JSON.parse(text ?? '[]');
    entries = Array.isArray(stored) ? stored.filter(isEntry) : [];
  } catch {
    entries = [];
  }
  return entries;
}

export function setRing(next: readonly AuditEntry[]): void {
  entries = next.slice(-KEPT);
  try {
    localStorage.setItem(RING, JSON.stringify(entries));
  } catch {
    // Full: the entries live as long as the page does.
  }
  known = localStorage.getItem(RING);
}
