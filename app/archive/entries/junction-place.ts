/** Arterials follow when somebody says in the archive where a junction lies. */
import { isRough, knownPlaceOf, positionOf, qvFmtLL } from '../../core/junction/positions.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { sameCity } from '../../geo/cities.ts';
import {
  entryOfJunction,
  isAt,
  isOneCrossing,
  isPlaceholderName,
  isSameJunction,
  isSamePlace,
  type NamedPlace,
  namesake,
} from '../sync/same-junction.ts';
import { isForeign } from './own-entries.ts';

interface Place {
  lat: number;
  lng: number;
}

/** Whether a record goes along with a junction that moves; one that was elsewhere stays, if it can. */
export const goesAlong = (record: NamedPlace, moved: NamedPlace, to: Place): boolean =>
  isRough(record) || isAt(record, moved) || !isSamePlace(record, to);

/**
 * What follows a junction that moves: its entry, and where it stands on other arterials. There it follows when it lay on the
 * same spot, when nobody had placed it, and when it would lie so far off that it passed for another one, without entry and
 * timing. `left` is the entry that stays behind, because another one lies there.
 */
export function followersOf(
  moved: NamedPlace,
  to: Place,
): { entry: ArchiveEntry | null; left: ArchiveEntry | null; others: { line: Line; it: Intersection }[] } {
  const entry = state.spotLedger.find((known) => known === moved) ?? entryOfJunction(state.spotLedger, moved);
  // One that lies there already is the junction's from now on, and the former one keeps its arterials.
  const isKnown = state.spotLedger.some(
    (other) => other !== entry && knownPlaceOf(other) && isSameJunction(other, { name: moved.name, ...to }),
  );
  const leads = !isKnown && (!entry || (!isForeign(entry) && goesAlong(entry, moved, to)));
  // A short way leaves it the entry that it has, wherever that lies.
  const isShort = !isKnown && isSamePlace(moved, to);
  const follows = (it: Intersection): boolean => {
    if (it.unplaced || !isOneCrossing(it, moved)) return !!it.unplaced && isSameJunction(it, moved);
    return isAt(it, moved) ? leads || isShort : leads && !isSamePlace(it, to);
  };
  const others = state.lines.flatMap((line) => {
    const it = line.intersections.some((own) => own === moved) ? null : line.intersections.find(follows);
    return it ? [{ line, it }] : [];
  });
  return { entry: (leads && entry) || null, left: (isKnown && entry) || null, others };
}

/** The junction of an arterial that an entry stands for; before it has a place, its name in its city tells. */
export function junctionOf(
  line: Pick<Line, 'city' | 'intersections'>,
  before: NamedPlace,
  { name, city = '' }: Pick<ArchiveEntry, 'name' | 'city'>,
): Intersection | undefined {
  const it = positionOf(before) && namesake(line.intersections, { name, lat: before.lat, lng: before.lng });
  const isNamed = !isPlaceholderName(name) && sameCity(line.city, city);
  return it || line.intersections.find((other) => isNamed && other.unplaced && other.name.trim() === name);
}

/**
 * An entry has moved: so do the junctions that lay on the same spot, those that nobody had placed, and those that would lie so
 * far from it that they passed for others of its name. Tells how many.
 */
export function placeJunctions(before: NamedPlace, entry: ArchiveEntry): number {
  const place = knownPlaceOf(entry);
  if (!place) return 0;
  const [lat, lng] = place;
  const isThere = (record: NamedPlace): boolean => qvFmtLL(record.lat, record.lng) === qvFmtLL(lat, lng);
  const goes = (it: Intersection): boolean => !isThere(before) && isAt(it, before);
  // An entry that nobody had placed has no former place that others could leave with it.
  const mayStay = (it: Intersection): boolean =>
    !knownPlaceOf(before) || (!goes(it) && isSamePlace(it, { lat, lng }));
  // A place that nobody has changed is still the program's.
  const stays = (it: Intersection): boolean => isThere(it) || (!it.unplaced && mayStay(it));
  const moved: string[] = [];
  for (const line of state.lines) {
    const it = junctionOf(line, before, entry);
    if (!it || stays(it) || (entryOfJunction(state.spotLedger, it) ?? entry) !== entry) continue;
    qv.qvJunctionMoved(it, line, lat, lng);
    moved.push(`「${line.name}」`);
  }
  if (moved.length) qv.toastAlso(`${moved.join('')}中的位置与间距随之更新`);
  return moved.length;
}
