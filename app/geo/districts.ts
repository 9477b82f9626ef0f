/** Reads the map service's replies about administrative districts. */
import type { LatLng } from '../core/model/place.ts';

export interface DistrictItem {
  name: string;
  center: LatLng;
  adcode: string;
}

interface Area {
  name: string;
  /** "province", "city" or "district"; empty when the service does not say. */
  level: string;
  adcode: string;
  center: LatLng | null;
}
interface FirstLevelArea extends Area {
  kids: Area[];
}

/** The service sends an empty list where a text is missing. */
const text = (value: unknown): string =>
  typeof value === 'string' ? value.trim() : typeof value === 'number' ? String(value) : '';

type Loose = Record<string, unknown>;
const record = (value: unknown): Loose => (value && typeof value === 'object' ? (value as Loose) : {});
const list = (value: unknown): Loose[] => (Array.isArray(value) ? value.map(record) : []);

/** "longitude,latitude" turned into a point. */
function point(value: unknown): LatLng | null {
  const parts = text(value).split(',');
  if (parts.length !== 2 || parts.some((p) => !p.trim())) return null;
  const [lng, lat] = parts.map(Number);
  return Number.isFinite(lat) && Number.isFinite(lng) ? [lat, lng] : null;
}

function area(raw: Loose): Area {
  return {
    name: text(raw.name),
    level: text(raw.level),
    adcode: text(raw.adcode),
    center: point(raw.center),
  };
}

const region = (reply: unknown): Loose => list(record(reply).districts)[0] ?? {};

/** The centre of the region that a successful reply found. */
export function replyCenter(reply: unknown): LatLng | null {
  return text(record(reply).status) === '1' ? point(region(reply).center) : null;
}

export function qvDistrictFirst(reply: unknown): FirstLevelArea[] {
  return list(region(reply).districts)
    .map((raw) => ({
      ...area(raw),
      kids: list(raw.districts)
        .map(area)
        .filter((kid) => kid.name),
    }))
    .filter((item) => item.name);
}

/**
 * Municipalities put groups of districts between themselves and their districts. Names tell only where the
 * level is missing: real districts end in 城区 too.
 */
export function qvDistrictIsAggregate(reply: unknown): boolean {
  const first = qvDistrictFirst(reply);
  return (
    text(region(reply).level) === 'province' &&
    first.length > 0 &&
    first.every((a) => (a.level ? a.level === 'city' : /(城区|郊县|郊区|县域)$/.test(a.name)))
  );
}

/** Those that can be shown on a map, each name once. */
function usable(areas: readonly Area[]): DistrictItem[] {
  const items = new Map<string, DistrictItem>();
  for (const { name, center, adcode } of areas) {
    if (center && !items.has(name)) items.set(name, { name, center, adcode });
  }
  return [...items.values()];
}

export function qvDistrictParse(reply: unknown): DistrictItem[] {
  return usable(qvDistrictFirst(reply));
}

/** The districts below the groups; a group without usable ones stands for itself. */
export function qvDistrictFlatten(reply: unknown): DistrictItem[] {
  const isDistrict = (a: Area): boolean => a.level === 'district' || a.level === '';
  return usable(
    qvDistrictFirst(reply).flatMap((group) => {
      if (isDistrict(group)) return [group];
      const inside = group.kids.filter((kid) => isDistrict(kid) && kid.center);
      return inside.length ? inside : [group];
    }),
  );
}
