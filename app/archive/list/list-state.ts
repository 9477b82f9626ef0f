/** What the archive's list shows: the tree's selection, the filters, the page. It lives as long as the page does. */
import { byId } from '../../core/kit/markup.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { cityOf, provinceOf } from '../../geo/regions.ts';

export interface TreePick {
  kind: 'all' | 'prov' | 'city' | 'junc';
  val: string;
}

export const view = {
  pick: null as TreePick | null,
  page: 1,
  size: 10,
  /** Search text of the tree, trimmed and in lower case. */
  treeKey: '',
};

/** The tree's selection follows an entry that gets another id. */
export function movePick(from: string, to: string): void {
  if (view.pick?.kind === 'junc' && view.pick.val === from) view.pick.val = to;
}

interface ListFilters {
  name: string;
  city: string;
  mode: string;
  source: string;
  pick: TreePick | null;
}

export function readFilters(): ListFilters {
  const field = (id: string): string => byId<HTMLInputElement | HTMLSelectElement>(id)?.value ?? '';
  return {
    name: field('archFName').trim().toLowerCase(),
    city: field('archFSub'),
    mode: field('archFCtrl'),
    source: field('archFSrc'),
    pick: view.pick,
  };
}

function isPicked(entry: ArchiveEntry, { kind, val }: TreePick): boolean {
  if (kind === 'prov') return provinceOf(entry) === val;
  if (kind === 'city') return cityOf(entry) === val;
  return kind === 'all' || entry.id === val;
}

/** Lets go of a pick that has nothing left to show: the list must not look empty while there are junctions. */
export function refreshPick(entries: readonly ArchiveEntry[]): void {
  const { pick } = view;
  if (pick && !entries.some((entry) => isPicked(entry, pick))) view.pick = null;
}

export function filterEntries(
  entries: readonly ArchiveEntry[],
  { name, city, mode, source, pick }: ListFilters,
  isForeign: (entry: ArchiveEntry) => boolean,
  controlOf: (entry: ArchiveEntry) => string,
): ArchiveEntry[] {
  return entries.filter(
    (entry) =>
      (!source || isForeign(entry) === (source === 'shared')) &&
      (!name || entry.name.toLowerCase().includes(name)) &&
      (!city || cityOf(entry) === city) &&
      (!mode || controlOf(entry) === mode) &&
      (!pick || isPicked(entry, pick)),
  );
}
