/** The known junction at which a vehicle stood. */

import { unplacedOn } from '../../archive/sync/same-junction.ts';
import { knownPlaceOf } from '../../core/junction/positions.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import type { LatLng } from '../../core/model/place.ts';

export interface Match {
  name: string;
  /** The arterial that the junction belongs to, or the archive. */
  label: string;
}

const REACH_KM = 0.15;
const KM_PER_DEGREE = 111;

/** The nearest junction within 150 m. Of equally near ones the first counts, arterials before the archive. */
export function nearestJunction(
  [lat, lng]: LatLng,
  lines: readonly Line[],
  archive: readonly ArchiveEntry[],
): Match | null {
  let nearest: Match | null = null;
  let best = Number.POSITIVE_INFINITY;
  const eastward = KM_PER_DEGREE * Math.cos((lat * Math.PI) / 180);
  const look = (name: string | undefined, place: LatLng | null, label: string) => {
    if (!place) return;
    const km = Math.hypot((place[0] - lat) * KM_PER_DEGREE, (place[1] - lng) * eastward);
    if (km >= best) return;
    best = km;
    nearest = { name: name || '未命名路口', label };
  };
  for (const { name, intersections } of lines)
    for (const junction of intersections) look(junction.name, knownPlaceOf(junction), name || '');
  const isUnplaced = unplacedOn(lines);
  for (const entry of archive) {
    const { name, plan } = entry;
    if (!isUnplaced(entry)) look(plan?.name || name, knownPlaceOf(plan) ?? knownPlaceOf(entry), '路口档案');
  }
  return best <= REACH_KM ? nearest : null;
}
