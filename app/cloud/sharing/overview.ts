/** What each account has in the data service, for the administrator. Pure. */
import type { DataRow } from '../tables.ts';
import { qvArchDoc } from './creators.ts';
import type { People } from './people.ts';

/**
 * Gathers the rows of the data service into one record per owner, skipping deleted ones. A single
 * pass files each row and keeps the share count and latest time; names are settled only
 * afterwards, and the owner with the newest row comes first.
 */
export interface OwnerOverview {
  owner: string;
  owner_name: string;
  lines: DataRow[];
  plans: DataRow[];
  points: DataRow[];
  prefs: Record<string, unknown> | null;
  /** Whatever bears the mark, whether or not it counts. */
  sharedCount: number;
  /** 0 when no row tells. */
  lastAt: number;
  isAdmin: boolean;
}

const LISTS = { line: 'lines', plan: 'plans', point: 'points' } as const;

export function overviewOf(rows: readonly DataRow[], people: People): OwnerOverview[] {
  const found = new Map<string, OwnerOverview>();
  for (const row of rows) {
    if (row.deleted) continue;
    const { owner, owner_name, kind, updated_at } = row;
    const of: OwnerOverview = found.get(owner) ?? {
      owner,
      owner_name: '',
      prefs: null,
      sharedCount: 0,
      lastAt: 0,
      lines: [],
      plans: [],
      points: [],
      isAdmin: people.isAdmin(owner),
    };
    found.set(owner, of);
    if (owner_name) of.owner_name = owner_name;
    // Of several configs the last one read stays. A kind without a list goes nowhere, yet counts
    // below.
    if (kind === 'config') of.prefs = qvArchDoc(row);
    else of[LISTS[kind]]?.push(row);
    if (qvArchDoc(row).__shared) of.sharedCount++;
    // An unreadable time parses to NaN, which `Math.max` would keep for good; 0 changes nothing.
    of.lastAt = Math.max(of.lastAt, Date.parse(updated_at) || 0);
  }
  for (const of of found.values()) of.owner_name = people.nameOf(of);
  return [...found.values()].sort((a, b) => b.lastAt - a.lastAt);
}
