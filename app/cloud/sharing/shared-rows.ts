/** Sharing entries, and working with those that others share. The operations belong to `qvDataSync`. */

import { copyId } from '../../archive/entries/own-entries.ts';
import { leaveNamesakes } from '../../archive/sync/catch-up.ts';
import { withPlansTied } from '../../archive/sync/filed-plans.ts';
import { isSameJunction, isSamePlace, JunctionSet } from '../../archive/sync/same-junction.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { attempt, qv } from '../../core/kit/registry.ts';
import { serviceTime } from '../../core/kit/service-clock.ts';
import { freeName } from '../../core/kit/texts.ts';
import { each, inSlices } from '../../core/kit/time.ts';
import { arrived, changed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { soundEntries } from '../../core/model/sound-archive.ts';
import { isSeedEntry } from '../../core/work/seed-rules.ts';
import { state } from '../../core/work/state.ts';
import { adminKeys } from '../admin-keys.ts';
import type { DataRow } from '../tables.ts';
import { UNKNOWN_TIME } from '../work/align.ts';
import { deletedAt } from '../work/ledger.ts';
import { isDeletedOwner } from '../work/rename.ts';
import type { CachedRow } from '../work/row-cache.ts';
import { contentOf, headOf } from '../work/rows.ts';
import { workHere } from '../work/work-here.ts';
import { idOfRow, qvArchDoc, qvArchNorm, referenceId, sharedWith } from './creators.ts';
import { type OwnerOverview, overviewOf } from './overview.ts';
import { type People, peopleNow } from './people.ts';
import { groupsNow, hidden, hideFor, labelOf, MARKS } from './visibility.ts';

const localTime = (at = Date.now()): string => new Date(at).toLocaleString('zh-CN', { hour12: false });

/** An entry of the user's own, made from another's. Beside one that the user has of that junction it gets a name of its own. */
export function ownCopy(source: object, without: readonly string[] = []): ArchiveEntry {
  const copy = structuredClone(source) as Record<string, unknown>;
  for (const name of [...MARKS, '__creator', '__copyOf', ...without]) delete copy[name];
  const own: ArchiveEntry = {
    ...soundEntries([copy])[0],
    id: copyId(source as ArchiveEntry),
    savedAt: localTime(),
  };
  if (!isSeedEntry(own.id)) delete own.createdAt;
  const others = state.spotLedger.filter((entry) => !entry.__sharedRef);
  if (others.some((entry) => isSameJunction(entry, own) && !qv.qvArchReadOnly(entry))) {
    own.name = freeName(own.name, new Set(others.map(({ name }) => name)));
    if (own.plan) own.plan.name = own.name;
    qv.toastAlso(`你已有该路口的档案，这份另存为「${own.name}」`);
  }
  leaveNamesakes(own);
  return own;
}

/** What a row is in the archive's list: the same record until its row or the name of its account changes. */
const made = new WeakMap<DataRow, ArchiveEntry | null>();

/** Nobody writes into others' entries, so that the contents can be the row's own. */
export function entryOf(row: DataRow): ArchiveEntry | null {
  const doc = contentOf(qvArchDoc(row));
  // Other versions of the program write rows as well.
  const [entry] = Object.keys(doc).length ? soundEntries([doc]) : [];
  if (!entry) return null;
  const source = { __srcPk: row.pk, __srcOwner: row.owner, __srcId: entry.id };
  return { ...withPlansTied(entry), id: referenceId(row.pk), __sharedRef: true, ...source };
}

function referenceTo(row: DataRow, people: People): ArchiveEntry | null {
  let reference = made.get(row);
  const __srcName = people.nameOf(row);
  const __srcLabel = labelOf(people.isAdmin(row.owner));
  if (reference === undefined) reference = entryOf(row);
  else if (!reference || (reference.__srcName === __srcName && reference.__srcLabel === __srcLabel))
    return reference;
  if (reference) reference = { ...reference, __srcName, __srcLabel };
  made.set(row, reference);
  return reference;
}

/**
 * The rows of others that may come into the archive's list. Who has just got the right to see some has to read them first.
 * Those of deleted accounts come last: colleagues have taken their junctions over, and work on in them.
 */
function rowsOfOthers(shared: Iterable<DataRow> = sharedRows.shared()): Set<DataRow> {
  const rows: CachedRow[] = [...qv.qvAdminVisibleRows(), ...shared];
  const points = rows.filter(({ kind, slim }) => kind === 'point' && !slim);
  return new Set(points.sort((a, b) => Number(isDeletedOwner(a.owner)) - Number(isDeletedOwner(b.owner))));
}

/**
 * What the user has deleted stays away, whoever else holds it, unless it has been shared since. What another account had
 * left on the screen was not the user's to delete, unless it is one of those that everybody begins with.
 */
function isUnwanted(row: DataRow, isShared: boolean): boolean {
  const id = idOfRow(row);
  const goneAt = deletedAt(workHere.ledger, `point|${id}`);
  if (!goneAt || (goneAt === UNKNOWN_TIME && !isSeedEntry(id))) return false;
  if (!isShared) return true;
  return (Date.parse(String(qvArchDoc(row).__shareAt)) || Date.parse(row.updated_at)) < goneAt;
}

/**
 * An entry of the user's own comes before others' of the same junction. But everybody has those that a workspace begins
 * with, under whatever name by now: what a colleague shares of them stands beside it until it is saved here.
 */
function referencesFor(own: readonly ArchiveEntry[]): ArchiveEntry[] {
  const people = peopleNow();
  const shared = new Set(sharedRows.shared());
  const known = new JunctionSet(own);
  const ownMade = new JunctionSet(own.filter(({ id, createdAt }) => createdAt || !isSeedEntry(id)));
  /** Those of them that are in the list, by the id that everybody has them under. */
  const common = groupBy(
    own.filter(({ id }) => isSeedEntry(id)),
    ({ id }) => id,
  );
  const references: ArchiveEntry[] = [];
  for (const row of rowsOfOthers(shared)) {
    const isShared = shared.has(row);
    if (hidden.rows.has(row.pk) || isUnwanted(row, isShared)) continue;
    const reference = referenceTo(row, people);
    if (!reference || (isShared ? ownMade : known).find(reference)) continue;
    const same = common.get(reference.__srcId!) ?? [];
    // One that somebody has moved away is another junction by now. What its holder has left as it was says nothing of his.
    const isOwn = (entry: ArchiveEntry): boolean => !entry.__sharedRef && !reference.createdAt;
    if (!isShared && same.some((entry) => isOwn(entry) || isSamePlace(entry, reference))) continue;
    if (isSeedEntry(reference.__srcId!)) common.set(reference.__srcId!, [...same, reference]);
    for (const set of [known, ownMade]) set.add(reference);
    references.push(reference);
  }
  return references;
}

/**
 * The rows by which deleted accounts go on sharing a junction, also where a colleague has taken that over. Once he shares it,
 * nobody sees theirs.
 */
function leftSharesOf(entry: ArchiveEntry): DataRow[] {
  const { __srcId = entry.id, __srcOwner, __shared } = entry;
  if (__shared && !isDeletedOwner(__srcOwner)) return [];
  const people = peopleNow();
  const isIt = (row: DataRow): boolean => {
    const left = referenceTo(row, people);
    return !!left && (left.__srcId === __srcId || isSameJunction(left, entry));
  };
  const left = qv.qvMarkedRows().filter(({ kind, owner }) => kind === 'point' && isDeletedOwner(owner));
  return sharedWith(left, groupsNow(), '').filter(isIt);
}

/** By what a copy knows the entry that it was made of. */
const sourceOf = ({ __srcPk, id }: ArchiveEntry): string => __srcPk ?? id;

/** What the list showed the last time, and what was shared. */
let shown: readonly unknown[] = [];

export const sharedRows = {
  /** What other accounts share with this one. */
  shared(): DataRow[] {
    const owner = qv.qvArchSelfKey();
    return owner ? sharedWith(qv.qvMarkedRows(), groupsNow(), owner) : [];
  },

  /** What each account has, for the administrator. */
  overview(): OwnerOverview[] {
    return overviewOf(qv.qvDataSync.rows(), peopleNow());
  },

  sharedLabel(row: DataRow): '示范' | '共享' {
    return labelOf(adminKeys().has(qvArchNorm(row.owner)));
  },

  /** Makes others' entries ready for `applyShared`: an administrator sees tens of thousands. */
  async prepareShared(): Promise<void> {
    const people = peopleNow();
    const make = (row: DataRow): void => {
      const reference = referenceTo(row, people);
      if (reference && !reference.tplSeeded) attempt('qvEnsureAllDayScheme', reference);
    };
    await inSlices(each(rowsOfOthers(), make, 20));
  },

  /** Puts others' entries into the archive's list; tells how many there are. Everything is drawn anew when `force`d. */
  applyShared(force = false): number {
    hideFor(qv.qvDataSync.owner()?.id);
    const own = state.spotLedger.filter((entry) => !entry.__sharedRef);
    const visible = own.filter((entry) => qv.qvArchVisible(entry));
    const references = qv.qvArchSelfKey() ? referencesFor(visible) : [];
    if (references.length || own.length < state.spotLedger.length) state.spotLedger = [...own, ...references];
    const now = [qv.qvMarkedRows(), ...visible, ...references];
    if (force || now.length !== shown.length || now.some((item, i) => item !== shown[i])) {
      shown = now;
      attempt('renderSharedEntry');
      (force ? changed : arrived)('archive');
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
    // Nobody could tell whose it is while others hold one of the same id.
    const isCommon = isSeedEntry(found.id) || qv.qvHeldElsewhere(found.id);
    const entry = shares && isCommon ? qv.spotLedgerRenew(found) : found;
    // The mark counts by the key of the account: names change, and several have the same.
    // By the service's clock: colleagues compare it with when they deleted theirs.
    if (shares)
      Object.assign(entry, { __shared: true, __shareBy: owner, __shareAt: localTime(serviceTime()) });
    else for (const name of ['__shared', '__shareBy', '__shareAt'] as const) delete entry[name];
    const detail = `路口「${found.name}」${shares ? '已共享给全部用户' : '已取消共享'}`;
    qv.qvAudit('台账', shares ? '共享路口' : '取消共享', detail);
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
    if (own.name !== entry.name && entry.__srcPk) hidden.rows.add(entry.__srcPk);
    state.spotLedger[at] = own;
    qv.qvAudit('台账', '另存共享路口', `共享路口「${entry.name}」已存为本人档案`);
    changed('archive');
    return own.id;
  },

  /** The user's own copy that was made before to optimise somebody else's entry; else the entry itself. */
  ownToOptimise(entryId: string): string {
    const entry = state.spotLedger.find(({ id }) => id === String(entryId));
    if (!entry || !qv.qvArchReadOnly(entry)) return entryId;
    const isCopy = (own: ArchiveEntry): boolean =>
      own.__copyOf === sourceOf(entry) && !qv.qvArchReadOnly(own);
    return state.spotLedger.find(isCopy)?.id ?? entryId;
  },

  /** The same for whoever goes on to optimise it: the first time, that makes the copy. */
  copyToOptimise(entryId: string): string {
    const known = sharedRows.ownToOptimise(entryId);
    if (known !== entryId) return known;
    const entry = state.spotLedger.find(({ id }) => id === String(entryId));
    const id = sharedRows.adoptShared(entryId);
    const own = id !== entryId && state.spotLedger.find((other) => other.id === id);
    if (own && entry) own.__copyOf = sourceOf(entry);
    return id;
  },

  /** Whether an entry is shared by an account that has been deleted: then administrators can end that. */
  isLeftShared(entry: ArchiveEntry): boolean {
    return qv.qvDataSync.isAdmin() && leftSharesOf(entry).length > 0;
  },

  /** Ends such a share. Tells whether the service has taken that. */
  async endLeftShare(entry: ArchiveEntry): Promise<boolean> {
    if (!sharedRows.isLeftShared(entry)) return false;
    const table = qv.qvCloudData.table('qv_data');
    const left = leftSharesOf(entry).map(({ pk }) => pk);
    const { data } = await table.select('*').in('pk', left);
    if (!data?.length) return false;
    const ended = data.map((row) => {
      const { __shared, __shareBy, __shareAt, ...doc } = qvArchDoc(row);
      const at = Math.max(serviceTime(), headOf(row).at + 1);
      return { ...row, doc, updated_at: new Date(at).toISOString() };
    });
    if ((await table.upsert(ended, { onConflict: 'pk' })).error) return false;
    qv.qvAudit('台账', '取消共享', `路口「${entry.name}」已取消共享（共享人账号已删除）`);
    await qv.qvDataSync.pull();
    return true;
  },

  hideShared(entryId: string): void {
    const entry = state.spotLedger.find(({ id }) => id === String(entryId));
    if (entry?.__sharedRef) {
      if (entry.__srcPk) hidden.rows.add(entry.__srcPk);
      state.spotLedger = state.spotLedger.filter((other) => other !== entry);
    } else if (entry && qv.qvArchReadOnly(entry)) {
      hidden.entries.add(entry.id);
      qv.qvAudit('台账', '不看模板档案', `路口「${entry.name}」已从本人列表移除（不影响云端）`);
    }
    changed('archive');
  },
};
