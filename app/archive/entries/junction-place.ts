/** Arterials follow when somebody says in the archive where a junction lies. */
import { positionOf, qvFmtLL } from '../../core/junction/positions.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import {
  entryOfJunction,
  isPlaceholderName,
  isSamePlace,
  type NamedPlace,
  namesake,
} from '../sync/same-junction.ts';

/** The junction of an arterial that an entry stands for; before it has a place, its name in its city tells. */
function junctionOf(
  line: Line,
  before: NamedPlace,
  { name, city = '' }: ArchiveEntry,
): Intersection | undefined {
  const it = positionOf(before) && namesake(line.intersections, { name, lat: before.lat, lng: before.lng });
  const isNamed = !isPlaceholderName(name) && sameCity(line.city, city);
  return it || line.intersections.find((other) => isNamed && other.unplaced && other.name.trim() === name);
}

/**
 * Moves the junctions that nobody had placed, and those that their entry would leave behind: so far from it, they would
 * pass for others of its name. Tells how many.
 */
export function placeJunctions(before: NamedPlace, entry: ArchiveEntry): number {
  const place = positionOf(entry);
  if (!place) return 0;
  const [lat, lng] = place;
  // A place that nobody has changed is still the program's.
  const stays = (it: Intersection): boolean =>
    it.unplaced ? qvFmtLL(it.lat, it.lng) === qvFmtLL(lat, lng) : isSamePlace(it, { lat, lng });
  let count = 0;
  for (const line of state.lines) {
    const it = junctionOf(line, before, entry);
    if (!it || stays(it) || (entryOfJunction(state.spotLedger, it) ?? entry) !== entry) continue;
    qv.qvJunctionMoved(it, line, lat, lng);
    qv.toastAlso(`「${line.name}」中的位置与间距随之更新`);
    count++;
  }
  return count;
}
