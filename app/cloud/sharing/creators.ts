/** Who made an archive entry, and whether it counts as shared, as the rows of the data service tell. Pure. */
import { isRecord } from '../../core/model/sound-records.ts';
import type { DataRow } from '../tables.ts';

/** How owner keys are compared. */
export const qvArchNorm = (key: unknown): string =>
  String(key ?? '')
    .trim()
    .toLowerCase();

/** A service may give documents as text. */
export function qvArchDoc(row: Pick<DataRow, 'doc'> | null | undefined): Record<string, unknown> {
  let doc: unknown = row?.doc;
  if (typeof doc === 'string')
    try {
      doc = JSON.parse(doc);
    } catch {
      return {};
    }
  return isRecord(doc) ? doc : {};
}

/** All rows of one archive entry: several accounts hold copies of those that a workspace begins with. */
export interface CreatorGroup {
  rows: DataRow[];
  owners: Set<string>;
  n: number;
  /** Empty for copies that nobody has claimed. */
  creator: string;
  /** The creator's row, while it is shared. */
  shared: DataRow | null;
}
export type CreatorGroups = ReadonlyMap<string, CreatorGroup>;
export type CreatorLookup = Pick<CreatorGroups, 'get'>;

export const idOfRow = (row: DataRow): string => String(qvArchDoc(row).id || row.obj_key || '');

/** Marked as shared by the account that the row belongs to: a mark in another's name counts for nothing. */
function bearsOwnShare(row: DataRow): boolean {
  const { __shared, __shareBy } = qvArchDoc(row);
  const [owner, by] = [qvArchNorm(row.owner), qvArchNorm(__shareBy)];
  return !!__shared && !!owner && (!by || by === owner);
}

function creatorOf({ rows, owners }: CreatorGroup): string {
  if (owners.size < 2) return [...owners][0] ?? '';
  const claims = (row: DataRow) => qvArchNorm(qvArchDoc(row).__creator) === qvArchNorm(row.owner);
  const found = rows.find(bearsOwnShare) ?? rows.find(claims);
  return qvArchNorm(found?.owner);
}

export function groupRows(rows: readonly DataRow[]): CreatorGroups {
  const groups = new Map<string, CreatorGroup>();
  for (const row of rows) {
    const id = row.kind === 'point' && !row.deleted ? idOfRow(row) : '';
    if (!id) continue;
    const group = groups.get(id) ?? { rows: [], owners: new Set(), n: 0, creator: '', shared: null };
    group.rows.push(row);
    group.owners.add(qvArchNorm(row.owner));
    groups.set(id, group);
  }
  for (const group of groups.values()) {
    group.n = group.owners.size;
    group.creator = creatorOf(group);
    if (group.creator)
      group.shared =
        group.rows.find((row) => qvArchNorm(row.owner) === group.creator && bearsOwnShare(row)) ?? null;
  }
  return groups;
}

/** Shared by the account that made it. */
export function isStrictlyShared(row: DataRow | null | undefined, groups: CreatorLookup): boolean {
  if (!row || row.deleted || !bearsOwnShare(row)) return false;
  if (row.kind !== 'point') return true;
  const group = groups.get(idOfRow(row));
  return !!group?.shared && group.creator === qvArchNorm(row.owner);
}

/** What other accounts share with this one. */
export const sharedWith = (rows: readonly DataRow[], groups: CreatorLookup, owner: string): DataRow[] =>
  rows.filter((row) => row.kind !== 'config' && row.owner !== owner && isStrictlyShared(row, groups));

/** An administrator sees everybody's work, and everybody sees an administrator's. */
export function seenByRole(rows: readonly DataRow[], owner: string, admins: ReadonlySet<string>): DataRow[] {
  const self = qvArchNorm(owner);
  const seen = new Map<string, boolean>();
  const sees = (other: string): boolean => {
    const key = qvArchNorm(other);
    return !!key && key !== self && (admins.has(self) || admins.has(key));
  };
  return rows.filter(({ kind, deleted, owner: other }) => {
    if (deleted || kind === 'config') return false;
    if (!seen.has(other)) seen.set(other, sees(other));
    return seen.get(other);
  });
}

/** Short, and the same for the same row at every start. */
export function referenceId(pk: string): string {
  let hash = 5381;
  for (let i = 0; i < pk.length; i++) hash = (Math.imul(hash, 33) + pk.charCodeAt(i)) | 0;
  return `SH_${(hash >>> 0).toString(36)}`;
}
