/**
 * Which city a record belongs to, judged by where its junctions lie. The city stored on a record is a snapshot
 * of the day on which it was made; it is corrected only where the coordinates contradict it plainly.
 */
import { type LatLng, recordCity } from '../core/model/place.ts';
import { CITY_COORDS, cityTableRevision, sameCity } from './cities.ts';
import { KM_PER_DEGREE, qvKm } from './distance.ts';
import { ARCH_CITY_PROV } from './regions.ts';

/** A point votes for its nearest city within this distance; bad coordinates and empty land vote for none. */
export const QV_GEO_LIMIT_KM = 100;
/** A stored city stays while any point of the record lies this near to its centre. */
export const QV_GEO_FIX_KM = 70;

interface NearestCity {
  city: string;
  km: number;
  /** Near enough to count. */
  ok: boolean;
}

interface Place {
  lat?: number | null;
  lng?: number | null;
  /** A junction that nobody has placed yet lies in no city. */
  unplaced?: boolean;
}

/** What lines and archive entries have in common. */
export interface Located extends Place {
  name?: string;
  city?: string;
  prov?: string;
  sub?: string;
  plan?: Place & { city?: string; sub?: string };
  intersections?: readonly Place[];
  __geoFixed?: GeoFix;
  /** Keeps its city whatever its coordinates say. */
  __geoFixSkip?: boolean;
}

interface GeoFix {
  from: string;
  to: string;
}

const finite = (n: unknown): n is number => typeof n === 'number' && Number.isFinite(n);

const found = new Map<string, NearestCity>();
let foundIn = -1;

/** The nearest city of the table; of two equally near ones the first. */
export function qvGeoCityOf(lat: unknown, lng: unknown): NearestCity | null {
  if (!finite(lat) || !finite(lng) || (Math.abs(lat) <= 0.01 && Math.abs(lng) <= 0.01)) return null;
  if (foundIn !== cityTableRevision() || found.size > 50_000) {
    found.clear();
    foundIn = cityTableRevision();
  }
  const key = `${lat},${lng}`;
  const known = found.get(key);
  if (known) return known;
  const here: LatLng = [lat, lng];
  let city = '';
  let km = Number.POSITIVE_INFINITY;
  for (const [name, center] of CITY_COORDS) {
    if (Math.abs(center[0] - lat) * KM_PER_DEGREE > km) continue;
    const distance = qvKm(here, center);
    if (distance < km) [city, km] = [name, distance];
  }
  if (!city) return null;
  const nearest = { city, km, ok: km <= QV_GEO_LIMIT_KM };
  found.set(key, nearest);
  return nearest;
}

/** The points that speak for a record: three of its junctions, its own position and that of its design. */
export function qvRepPtsOf(record: Located): LatLng[] {
  const its = record.intersections ?? [];
  const places = its.length ? [its[0], its[Math.floor(its.length / 2)], its[its.length - 1]] : [];
  return [...places, record, record.plan].flatMap((p): LatLng[] =>
    p && finite(p.lat) && finite(p.lng) && (p.lat !== 0 || p.lng !== 0) ? [[p.lat, p.lng]] : [],
  );
}

/** The city with the most points; on a tie the one that was named first. */
function vote(points: readonly LatLng[]): string {
  const votes = new Map<string, number>();
  for (const [lat, lng] of points) {
    const nearest = qvGeoCityOf(lat, lng);
    if (nearest?.ok) votes.set(nearest.city, (votes.get(nearest.city) ?? 0) + 1);
  }
  let winner = '';
  for (const [city, n] of votes) if (n > (votes.get(winner) ?? 0)) winner = city;
  return winner;
}

/** Gives a record the city in which it lies, if the stored one is empty or plainly wrong. */
export function qvGeoRepairEntity(record: Located | null | undefined): boolean {
  if (!record || record.__geoFixSkip) return false;
  const points = qvRepPtsOf(record);
  const from = (record.city || record.sub || '').trim();
  if (from) {
    const center = CITY_COORDS.get(from);
    if (!center || points.some((p) => qvKm(p, center) <= QV_GEO_FIX_KM)) return false;
  }
  const to = vote(points);
  if (!to || to === from) return false;
  record.city = to;
  const province = ARCH_CITY_PROV.get(to);
  if (province) record.prov = province;
  else delete record.prov;
  for (const holder of [record, record.plan]) {
    if (holder?.sub !== undefined && (!holder.sub || holder.sub === from)) holder.sub = to;
  }
  record.__geoFixed = { from: from || '未分配', to };
  return true;
}

export interface CrossCity {
  bad: boolean;
  /** The city tested against. */
  home: string;
  /** The other cities, each once. */
  cities: string[];
  items: { i: number; name: string; city: string }[];
}

/**
 * Whether a line runs through several prefecture cities. A line that lies in one piece near the border of its
 * own city may be nearer to the neighbour's centre with every junction: that is no offence.
 */
export function lineCrossCity(
  line: { city?: string; intersections: readonly (Place & { name?: string })[] },
  pageCity: string,
): CrossCity {
  const home = (recordCity(line.city) || recordCity(pageCity)).trim();
  const center = CITY_COORDS.get(home);
  const seen = new Set<string>();
  let nearHome = false;
  const items: CrossCity['items'] = [];
  line.intersections.forEach((it, i) => {
    const nearest = qvGeoCityOf(it.lat, it.lng);
    if (!nearest?.ok || it.unplaced) return;
    seen.add(nearest.city);
    nearHome ||= !!center && qvKm([it.lat!, it.lng!], center) <= QV_GEO_FIX_KM;
    if (!sameCity(home, nearest.city)) items.push({ i, name: it.name || `路口${i + 1}`, city: nearest.city });
  });
  if (seen.size === 1 && nearHome) items.length = 0;
  return { bad: items.length > 0, home, cities: [...new Set(items.map((x) => x.city))], items };
}

/** Whether a place lies in another city than a line, which can't reach it then: a line lies in one city. */
export function liesBeyond(line: Parameters<typeof lineCrossCity>[0], at: Place): boolean {
  const intersections = [...line.intersections, at];
  const crosses = line.intersections.length > 0 && lineCrossCity({ ...line, intersections }, '').bad;
  return crosses && !lineCrossCity(line, '').bad;
}
