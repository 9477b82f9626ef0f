/** How roads run, as the junctions that the archive holds tell by the names of their approaches. */

import { armRefs, spotArmRef, spotNearestDir } from '../../core/junction/design.ts';
import { knownPlaceOf } from '../../core/junction/positions.ts';
import { spotParseRoadNames } from '../../core/junction/road-names.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { Compass } from '../../core/model/spot.ts';
import { qvKm } from '../../geo/distance.ts';

/** A road of the same name may run otherwise in another part of the city. */
const NEAR_KM = 5;

function axisOf(road: string, at: LatLng, entries: readonly ArchiveEntry[]): 'ns' | 'ew' | null {
  let nearest = NEAR_KM;
  let axis: 'ns' | 'ew' | null = null;
  for (const { plan, lat, lng } of entries) {
    if (!plan?.arms) continue;
    const runs = (...sides: Compass[]): boolean =>
      armRefs(plan).some((ref) => {
        const arm = spotArmRef(plan, ref);
        return (
          arm?.name === road && sides.includes('ang' in arm ? spotNearestDir(arm.ang) : (ref as Compass))
        );
      });
    const [isNs, isEw] = [runs('N', 'S'), runs('E', 'W')];
    const place = isNs !== isEw && knownPlaceOf({ lat, lng, plan });
    const km = place ? qvKm(at, place) : NEAR_KM;
    if (km < nearest) [nearest, axis] = [km, isNs ? 'ns' : 'ew'];
  }
  return axis;
}

/** A junction's name with the road in front that runs from north to south, where the archive knows it. */
export function northSouthFirst(name: string, at: LatLng | null, entries: readonly ArchiveEntry[]): string {
  const [first, second] = spotParseRoadNames(name);
  if (!at || !second) return name;
  const turned = axisOf(first, at, entries) ?? (axisOf(second, at, entries) === 'ns' ? 'ew' : 'ns');
  return turned === 'ew' ? `${second}与${first}` : name;
}
