/** Designs, entries and arterial junctions meet by name. Many arterials have a 路口1: those are not the same. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { qvKm } from '../../geo/distance.ts';
import { positionOf } from '../../spot/design/positions.ts';

/** Junctions of one name that lie further apart than this are different ones, km. */
const APART = 0.5;

export interface NamedPlace {
  name?: string;
  lat?: number | null;
  lng?: number | null;
}

/** Whether two records can be the same junction, whatever their names. */
export function isSamePlace(a: NamedPlace, b: NamedPlace): boolean {
  const [here, there] = [positionOf(a), positionOf(b)];
  return !here || !there || qvKm(here, there) <= APART;
}

export function isSameJunction(a: NamedPlace, b: NamedPlace): boolean {
  const name = a.name?.trim();
  return !!name && name === b.name?.trim() && isSamePlace(a, b);
}

/**
 * The entry of a junction. `undefined` when its name is free; `null` when the name belongs to another junction, which
 * has to be left alone.
 */
export function entryOfJunction(
  entries: readonly ArchiveEntry[],
  junction: NamedPlace,
): ArchiveEntry | null | undefined {
  const name = junction.name?.trim();
  const named = entries.filter((entry) => entry.name.trim() === name);
  return named.find((entry) => isSamePlace(entry, junction)) ?? (named.length ? null : undefined);
}
