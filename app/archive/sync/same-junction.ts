/** Designs, entries and arterial junctions meet by name. Many arterials have a 路口1: those are not the same. */
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { qvKm } from '../../geo/distance.ts';
import { knownPlaceOf } from '../../spot/design/positions.ts';

/** Junctions of one name that lie further apart than this are different ones, km. */
const APART = 0.5;
/** Nor does another junction lie as near as this, km. */
const AT = 0.03;

export interface NamedPlace {
  name?: string;
  lat?: number | null;
  lng?: number | null;
  roughLL?: string;
  plan?: { roughLL?: string };
}

/** Whether two records can be the same junction, whatever their names. */
export function isSamePlace(a: NamedPlace, b: NamedPlace): boolean {
  const [here, there] = [knownPlaceOf(a), knownPlaceOf(b)];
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

/**
 * The latest entry that a junction had before its line gave it another name: it lies there, has its timing from that line, and
 * no arterial knows its name any more.
 */
export function formerEntryOf(
  entries: readonly ArchiveEntry[],
  junction: NamedPlace,
  { name }: Pick<Line, 'name'>,
  lines: readonly Line[],
): ArchiveEntry | undefined {
  const here = knownPlaceOf(junction);
  return entries.findLast((entry) => {
    const there = knownPlaceOf(entry);
    const issuer = entry.linePhases?.line || entry.linePhases?.lineName;
    if (!here || !there || issuer !== name || qvKm(here, there) > AT) return false;
    return !lines.some((line) => line.intersections.some((it) => isSameJunction(it, entry)));
  });
}
