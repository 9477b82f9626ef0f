/** Sharing entries, and working with those that others share. The operations belong to `qvDataSync`. */
import { attempt, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';
import { adminKeys } from '../admin-keys.ts';
import type { DataRow } from '../tables.ts';
import { qvArchDoc, qvArchNorm, referenceId, sharedWith } from './creators.ts';
import { type OwnerOverview, overviewOf } from './overview.ts';
import { groupsNow, hidden } from './visibility.ts';

const localTime = (): string => new Date().toLocaleString('zh-CN', { hour12: false });
const newId = (): string => `SL${Date.now()}${Math.floor(Math.random() * 1_000_000)}`;

/** What tells of sharing, and of where a copy comes from. */
const MARKS = [
  ...['__sharedRef', '__srcPk', '__srcOwner', '__srcName', '__srcLabel', '__srcId'],
  ...['__shared', '__shareBy', '__shareAt'],
] as const;

/** An entry of the user's own, made from another's. */
export function ownCopy(source: object, without: readonly string[] = []): ArchiveEntry {
  const copy = structuredClone(source) as Record<string, unknown>;
  for (const name of [...MARKS, '__creator', ...without]) delete copy[name];
  return { ...(copy as unknown as ArchiveEntry), id: newId(), savedAt: localTime() };
}

/** An entry of others stays the same as long as its row does. */
const made = new WeakMap<DataRow, ArchiveEntry>();

/** Its contents are the row's own: nobody writes into others' entries. */
function referenceTo(row: DataRow): ArchiveEntry {
  const held = made.get(row);
  const __srcLabel = sharedRows.sharedLabel(row);
  if (held?.__srcLabel === __srcLabel) return held;
  const doc = qvArchDoc(row) as unknown as ArchiveEntry;
  const reference: ArchiveEntry = {
    ...doc,
    id: referenceId(row.pk),
    __sharedRef: true,
    __srcPk: row.pk,
    __srcOwner: row.owner,
    __srcName: row.owner_name || row.owner,
    __srcLabel,
    __srcId: String(doc.id ?? ''),
  };
  made.set(row, reference);
  return reference;
}

/** The rows of others that belong into the archive's list: an entry of the user's own of the same name comes first. */
function referencesFor(own: readonly ArchiveEntry[]): ArchiveEntry[] {
  const rows = new Set([...qv.qvAdminVisibleRows(), ...sharedRows.shared()]);
  const names = new Set(own.filter((entry) => qv.qvArchVisible(entry)).map(({ name }) => name?.trim()));
  return [...rows].flatMap((row) => {
    const doc = row.kind === 'point' ? qvArchDoc(row) : {};
    if (!Object.keys(doc).length) return [];
    const name = String(doc.name ?? '').trim();
    if (hidden.rows.has(row.pk) || (name && names.has(name))) return [];
    names.add(name);
    return [referenceTo(row)];
  });
}

let signature = '';

export const sharedRows = {
  /** What other accounts share with this one. */
  shared(): DataRow[] {
    const owner = qv.qvArchSelfKey();
    return owner ? sharedWith(qv.qvMarkedRows(), groupsNow(), owner) : [];
  },

  /** What each account has, for the administrator. */
  overview(): OwnerOverview[] {
    return overviewOf(qv.qvDataSync.rows(), adminKeys());
  },

  sharedLabel(row: DataRow): '示范' | '共享' {
    return adminKeys().has(qvArchNorm(row.owner)) ? '示范' : '共享';
  },

  /** Puts others' entries into the archive's list; tells how many there are. Everything is drawn anew when `force`d. */
  applyShared(force = false): number {
    const own = state.spotLedger.filter((entry) => !entry.__sharedRef);
    const references = qv.qvArchSelfKey() ? referencesFor(own) : [];
    const now = references.map(({ __srcPk, savedAt }) => `${__srcPk}|${savedAt}`).join(';');
    if (references.length || own.length < state.spotLedger.length) state.spotLedger = [...own, ...references];
    if (force || now !== signature) {
      signature = now;
      attempt('renderSharedEntry');
      changed('archive');
    }
    return references.length;
  },

  /** Shares an entry or stops that; tells which, or nothing when it was refused. */
  toggleShare(entryId: string): boolean | undefined {
    const found = state.spotLedger.find(({ id }) => id === String(entryId));
    if (found && qv.qvArchReadOnly(found)) {
      qv.showToast('他人档案只读，请先「另存为我的路口」', 'error');
      return undefined;
    }
    const owner = qv.qvArchSelfKey();
    if (!owner) {
      qv.showToast('请先登录后再共享', 'error');
      return undefined;
    }
    if (!found) return undefined;
    const shares = !found.__shared;
    // The mark counts by the key of the account: names change, and several have the same.
    if (shares) Object.assign(found, { __shared: true, __shareBy: owner, __shareAt: localTime() });
    else for (const name of ['__shared', '__shareBy', '__shareAt'] as const) delete found[name];
    const detail = `路口「${found.name}」${shares ? '已共享给全部用户' : '已取消共享'}`;
    attempt('qvAudit', '台账', shares ? '共享路口' : '取消共享', detail);
    changed('archive');
    return shares;
  },

  /** Makes an entry the user's own, unless the user may only look; gives the id that it has then. */
  adoptShared(entryId: string): string {
    const at = state.spotLedger.findIndex(({ id }) => id === String(entryId));
    const entry = state.spotLedger[at];
    if (!entry || !qv.qvArchReadOnly(entry) || !qv.qvPermOk(['archive', 'spot'], 'edit')) return entryId;
    const own = ownCopy(entry, ['tplSeeded', '__migrated']);
    own.__creator = qv.qvArchSelfKey() || undefined;
    // An entry of another's among the account's own data stays: without it, its row would be deleted.
    if (entry.__sharedRef) state.spotLedger[at] = own;
    else state.spotLedger.push(own);
    attempt('qvAudit', '台账', '另存共享路口', `共享路口「${entry.name}」已存为本人档案`);
    changed('archive');
    return own.id;
  },

  hideShared(entryId: string): void {
    const entry = state.spotLedger.find(({ id }) => id === String(entryId));
    if (entry?.__sharedRef) {
      if (entry.__srcPk) hidden.rows.add(entry.__srcPk);
      state.spotLedger = state.spotLedger.filter((other) => other !== entry);
    } else if (entry && qv.qvArchReadOnly(entry)) {
      hidden.entries.add(entry.id);
      attempt('qvAudit', '台账', '不看模板档案', `路口「${entry.name}」已从本人列表移除（不影响云端）`);
    }
    changed('archive');
  },
};
