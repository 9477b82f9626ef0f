/**
 * The log: who did what, when, on which page and from where. Entries stay on this computer; those of signed-in users
 * also travel to the service, each user's in a row of his own among the accounts.
 */

import { localDate, localTime } from '../../core/kit/local-time.ts';
import { define, expose, qv, tolerate } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { after } from '../../core/kit/time.ts';
import type { AuditCarrierRow, AuditEntry, UserAccount } from '../../core/model/accounts.ts';
import { entriesOf, qvAuditIsRow, splitRows, uniteEntries, withEntries, withoutMarks } from '../log-rows.ts';
import { keepOnThisComputer, platform } from '../store.ts';
import { refreshLog } from './refresh.ts';
import { ringEntries, setRing } from './ring.ts';

let __qvAuditBooted = false;

let united:
  | (Record<'ring' | 'rows' | 'all', readonly unknown[]> & { all: readonly AuditEntry[] })
  | undefined;

const newId = (now: number): string => `A${now.toString(36)}${Math.random().toString(36).slice(2, 7)}`;

const activeTab = (): string =>
  document.querySelector<HTMLElement>('.tab-btn.active[data-tab]')?.dataset.tab ?? '';

function newRow(id: string, { username }: UserAccount): AuditCarrierRow {
  return {
    id,
    username: id,
    role: 'user',
    active: false,
    canEdit: false,
    displayName: username,
    pages: [],
    editPages: [],
    btnPages: [],
  };
}

/** Puts an entry into its user's row, and asks for that to be sent. */
function carry(entry: AuditEntry, user: UserAccount): void {
  const store = platform();
  const id = `__audit__${user.id}`;
  const row = store.__auditRows.find((held) => held.id === id);
  const next = withEntries(row ?? newRow(id, user), uniteEntries(row ? entriesOf(row) : [], [entry]));
  store.__auditRows = row
    ? store.__auditRows.map((held) => (held === row ? next : held))
    : [...store.__auditRows, next];
  keepOnThisComputer(id);
  qv.savePlatform(true);
  qv.qvCloudTouch();
}

const operations = {
  /**
   * Never fails its caller: what the entry tells of has happened already. Not for every keystroke, since 300 entries of each
   * user are kept.
   */
  qvAudit(cat?: string, act?: string, detail?: string, meta?: { page?: string }): AuditEntry {
    // By the service's clock: the entries of all machines stand in one list.
    const now = new Date(serviceTime());
    const user = tolerate('qvAudit', () => qv.qvCurrentUser()) ?? null;
    const entry: AuditEntry = {
      id: newId(now.getTime()),
      ts: now.getTime(),
      at: `${localDate(now)} ${localTime(now)}`,
      user: user?.username ?? '游客',
      name: user?.displayName ?? '',
      role: user?.role ?? 'guest',
      org: user?.orgId ?? '',
      cat: cat || '系统',
      act: act || '',
      detail: detail || '',
      page: meta?.page || activeTab(),
      net: qv.qvNetSnapshot(),
    };
    setRing([...ringEntries(), entry]);
    if (user?.id) tolerate('qvAudit', () => carry(entry, user));
    refreshLog();
    return entry;
  },

  /** All entries known here, the newest first. Always the same list until there is a new one. */
  qvAuditAll(): readonly AuditEntry[] {
    const ring = ringEntries();
    const rows = platform().__auditRows;
    if (united?.ring === ring && united.rows === rows) return united.all;
    const byId = new Map(ring.map((entry) => [entry.id, entry]));
    for (const row of rows) for (const entry of entriesOf(row)) byId.set(entry.id, entry);
    // Of two within one millisecond the later one comes first too.
    const all = [...byId.values()].sort((a, b) => (a.ts || 0) - (b.ts || 0)).reverse();
    united = { ring, rows, all };
    return all;
  },

  /** These accounts stay: the log must not say that they were deleted. */
  qvAuditTakeBack(ids: readonly string[]): void {
    const store = platform();
    setRing(ringEntries().map((entry) => withoutMarks(entry, ids)));
    store.__auditRows = store.__auditRows.map((row) =>
      withEntries(
        row,
        entriesOf(row).map((entry) => withoutMarks(entry, ids)),
      ),
    );
    refreshLog();
  },

  qvAuditIsRow,
  qvAuditRowSplit: splitRows,

  /** Takes in what the service has: its accounts, and everybody's entries beside those held here. */
  qvAuditApplyRows(rows: readonly UserAccount[]): ReturnType<typeof splitRows> {
    const applied = tolerate('qvAuditApplyRows', () => {
      const store = platform();
      const split = splitRows(rows, store.__auditRows);
      store.users = split.real;
      store.__auditRows = split.audit;
      return split;
    });
    return applied ?? { real: [], audit: [] };
  },
};
type LogOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends LogOperations {}
}

/** Tells once that the page was opened, and on what. */
function noteStart(): void {
  if (__qvAuditBooted) return;
  __qvAuditBooted = true;
  const who = qv.qvCurrentUser()?.username ?? '未登录访问';
  qv.qvAudit('系统', '打开系统', `账号 ${who}，来自 ${navigator.platform || '未知设备'}`, { page: 'system' });
}

export function install(): void {
  define(operations);
  expose('__qvAuditLog', ringEntries);
  expose('__qvAuditBooted', () => __qvAuditBooted);
  const soon = () => after(1500, noteStart);
  if (document.readyState === 'complete') soon();
  else addEventListener('load', soon, { once: true });
}
