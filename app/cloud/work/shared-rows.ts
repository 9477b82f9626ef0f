/**
 * What accounts share with each other. Its operations belong to `qvDataSync`; `applyShared` runs whenever the rows have
 * been read, and may see `cachedRows` of all accounts.
 */
import type { DataRow } from '../tables.ts';

export interface SharedRows {
  /** What other accounts share with this one. */
  shared(): DataRow[];
  sharedLabel(row: DataRow): '示范' | '共享';
  /** Puts shared entries into the archive's list; tells how many there are. */
  applyShared(force?: boolean): number;
  /** Shares an entry or stops that; tells which, or nothing when it was refused. */
  toggleShare(entryId: string): boolean | undefined;
  /** Makes an entry the user's own; gives the id that it has then. */
  adoptShared(entryId: string): string;
  hideShared(entryId: string): void;
}

export const sharedRows: SharedRows = {
  shared: () => [],
  sharedLabel: () => '共享',
  applyShared: () => 0,
  toggleShare: () => undefined,
  adoptShared: (entryId) => entryId,
  hideShared: () => undefined,
};
