/** Entries by the names of their junctions, for views that ask for many. */
import { groupBy } from '../../core/kit/groups.ts';
import { heedRecords } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { state } from '../../core/work/state.ts';

let named: Map<string, ArchiveEntry[]> | null = null;

export function entriesNamed(name: string): readonly ArchiveEntry[] {
  named ??= groupBy(state.spotLedger ?? [], (entry) => (entry.name ?? '').trim());
  return named.get(name) ?? [];
}

export function install(): void {
  heedRecords(() => {
    named = null;
  });
}
