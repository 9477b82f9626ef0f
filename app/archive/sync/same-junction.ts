/**
 * Which records are the same junction. Designs, entries and arterial junctions meet by name and place: many arterials
 * have a 路口1, and cities have a 人民路口 each.
 */

import { isRough, positionOf, qvFmtLL } from '../../core/junction/positions.ts';
import { freeName } from '../../core/kit/texts.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { CITY_COORDS } from '../../geo/cities.ts';
import { qvKm } from '../../geo/distance.ts';
import { QV_GEO_FIX_KM, qvGeoCityOf } from '../../geo/ownership.ts';
import { cityOf, UNKNOWN } from '../../geo/regions.ts';
import { entriesNamed } from '../entries/entries-named.ts';

/** Junctions of one name that lie further apart than this are different ones, km. */
const APART = 0.5;
/** The map gives one name to neighbouring crossings. What the program names is one junction only within this distance, km. */
export const NAMED_ALIKE = 0.1;
/** No two junctions lie as near to each other as this. */
const SAME_SPOT_KM = 0.03;

export interface NamedPlace {
  name?: string;
  lat?: number | null;
  lng?: number | null;
  roughLL?: string;
  plan?: { roughLL?: string };
  city?: string;
  sub?: string;
}

/**
 * Where a record is kept. That counts here for arterials' junctions which nobody has placed, too: they lie in their city,
 * and without it one city's 路口3 would be another's.
 */
const placeOf = (record: NamedPlace): LatLng | null => (isRough(record) ? null : positionOf(record));

/** Nothing when it isn't known where one of them lies. */
function kmBetween(a: NamedPlace, b: NamedPlace): number | null {
  const [here, there] = [placeOf(a), placeOf(b)];
  return here && there && qvKm(here, there);
}

/**
 * The cities of a junction: its own, or that for which its arterial was drawn, and the one that this may have got since,
 * because its centre lies nearer to a county town. None where the program alone has chosen it.
 */
function citiesOf({ city, lat, lng }: NamedPlace): string[] {
  if (city) return [city];
  const isHere = (it: NamedPlace): boolean => it.lat === lat && it.lng === lng;
  const line = state.lines.find(({ intersections }) => intersections.some(isHere));
  const from = line?.__geoFixed?.from;
  return from === UNKNOWN ? [] : [from, line?.city].filter((own) => own !== undefined);
}

/**
 * Whether a junction lies in another city than a record that nobody has placed. Many county towns lie nearer to another city's
 * centre than to that of their own, but hardly any four times as near. Between what is far and what is plain, the arterial's
 * city tells.
 */
function isElsewhere(record: NamedPlace, junction: NamedPlace, place: LatLng): boolean {
  const center = CITY_COORDS.get(cityOf(record));
  const nearest = center && qvGeoCityOf(...place);
  if (!nearest) return false;
  const km = qvKm(place, center);
  const isFar = km > QV_GEO_FIX_KM && 1.5 * nearest.km < km;
  const isPlain = 4 * nearest.km < km;
  if (isFar === isPlain) return isFar;
  const cities = citiesOf(junction);
  return cities.length > 0 && !cities.includes(cityOf(record));
}

/** Whether two records can be the same junction, whatever their names. */
export function isSamePlace(a: NamedPlace, b: NamedPlace, apart = APART): boolean {
  const [here, there] = [placeOf(a), placeOf(b)];
  if (here && there) return qvKm(here, there) <= apart;
  return !(here && isElsewhere(b, a, here)) && !(there && isElsewhere(a, b, there));
}

const spotOf = ({ name, lat, lng }: NamedPlace): string => `${name?.trim()} ${qvFmtLL(lat, lng)}`;

/**
 * Tells of arterials' junctions and of their entries whether nobody has placed them: they lie where the program has put
 * the junction.
 */
export function unplacedOn(lines: readonly Pick<Line, 'intersections'>[]): (record: NamedPlace) => boolean {
  const all = lines.flatMap(({ intersections }) => intersections);
  const spots = new Set(all.filter((it) => it.unplaced).map(spotOf));
  return (record) => spots.size > 0 && spots.has(spotOf(record));
}

/** Whether two records stand on one spot. */
export const isAt = (a: NamedPlace, b: NamedPlace): boolean => (kmBetween(a, b) ?? APART) <= SAME_SPOT_KM;

/** A name that only counts the junctions of a line. */
export const isPlaceholderName = (name: string | undefined): boolean =>
  /^路口\s*\d+$/.test(name?.trim() ?? '');

/** The name, or one that nobody has taken: 路口6 counts on, others get a number. */
export function nextName(name: string, taken: ReadonlySet<string>): string {
  if (!isPlaceholderName(name)) return freeName(name, taken);
  let free = name;
  for (let n = Number(name.trim().slice(2)); taken.has(free); n++) free = `路口${n}`;
  return free;
}

/**
 * Whether a junction is not that of a record without a place, which it could be, but of its namesake in another city: of
 * several, it is the one that has a place or belongs to its own city, else that of the nearest.
 */
function isNamesakes(record: NamedPlace, name: string, junction: NamedPlace): boolean {
  const here = placeOf(junction);
  const city = cityOf(record);
  if (!here || placeOf(record) || !CITY_COORDS.has(city)) return false;
  const others = entriesNamed(name).filter(
    (entry) => cityOf(entry) !== city && CITY_COORDS.has(cityOf(entry)) && isSamePlace(entry, junction),
  );
  if (!others.length) return false;
  const [home] = citiesOf(junction);
  const away = (other: NamedPlace): number =>
    placeOf(other) || cityOf(other) === home ? 0 : qvKm(here, CITY_COORDS.get(cityOf(other))!);
  return others.some((other) => away(other) < away(record));
}

export function isSameJunction(a: NamedPlace, b: NamedPlace): boolean {
  const name = a.name?.trim();
  if (!name || name !== b.name?.trim() || !isSamePlace(a, b)) return false;
  return !isNamesakes(a, name, b) && !isNamesakes(b, name, a);
}

/** Two lines that count their junctions mean the same one only on one spot. */
export const isOneCrossing = (a: NamedPlace, b: NamedPlace): boolean =>
  isSameJunction(a, b) && (!isPlaceholderName(a.name) || isAt(a, b));

/** How many junctions arterials have together. Where two of them cross, it is one. */
export function countJunctions(lines: readonly Pick<Line, 'intersections'>[]): number {
  const found = new Map<string, NamedPlace[]>();
  for (const junction of lines.flatMap(({ intersections }) => intersections)) {
    const name = junction.name?.trim() ?? '';
    const named = found.get(name) ?? [];
    if (!named.some((other) => isOneCrossing(other, junction))) found.set(name, [...named, junction]);
  }
  return [...found.values()].flat().length;
}

/** Which of several records takes a new name with a junction: of those that are the same, the one beside it. */
export function namesake<T extends NamedPlace>(records: readonly T[], junction: NamedPlace): T | undefined {
  const same = records.filter((it) => isOneCrossing(it, junction));
  const away = (it: T): number => kmBetween(it, junction) ?? APART;
  return same.reduce<T | undefined>((best, it) => (best && away(best) <= away(it) ? best : it), undefined);
}

/** Of the entries of one junction, those that have a place come first. */
export const placedFirst = (entries: readonly ArchiveEntry[]): readonly ArchiveEntry[] =>
  entries.length > 1 ? entries.toSorted((a, b) => Number(!placeOf(a)) - Number(!placeOf(b))) : entries;

/** The entry of a junction, best one that has a place. Others of its name that lie elsewhere are left alone. */
export function entryOfJunction(
  entries: readonly ArchiveEntry[],
  junction: NamedPlace,
): ArchiveEntry | undefined {
  let unplaced: ArchiveEntry | undefined;
  for (const entry of entries) {
    if (!isSameJunction(entry, junction)) continue;
    if (placeOf(entry)) return entry;
    unplaced ??= entry;
  }
  return unplaced;
}

/** Junctions among which others are looked for, many times over. */
export class JunctionSet<T extends NamedPlace> {
  readonly #named = new Map<string, T[]>();

  constructor(junctions: Iterable<T> = []) {
    for (const junction of junctions) this.add(junction);
  }

  add(junction: T): void {
    const name = junction.name?.trim() ?? '';
    const named = this.#named.get(name);
    if (named) named.push(junction);
    else this.#named.set(name, [junction]);
  }

  /** The first that is the same junction. One without a name is like no other. */
  find(junction: NamedPlace): T | undefined {
    const name = junction.name?.trim();
    return name ? this.#named.get(name)?.find((other) => isSameJunction(other, junction)) : undefined;
  }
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
  const here = placeOf(junction);
  return entries.findLast((entry) => {
    const there = placeOf(entry);
    const issuer = entry.linePhases?.line || entry.linePhases?.lineName;
    if (!here || !there || issuer !== name || qvKm(here, there) > SAME_SPOT_KM) return false;
    return !lines.some((line) => line.intersections.some((it) => isSameJunction(it, entry)));
  });
}
