/** Positions as the whole page shows and reads them: decimal degrees, latitude first. */
import type { LatLng } from '../model/place.ts';

export function qvHasLL(lat: unknown, lng: unknown): boolean {
  const within = (value: unknown, limit: number) => typeof value === 'number' && Math.abs(value) <= limit;
  return within(lat, 90) && within(lng, 180);
}

/** The position of a junction, an entry or a design, if it has a valid one. Templates hold zeros for none. */
export function positionOf(record: { lat?: unknown; lng?: unknown } | null | undefined): LatLng | null {
  if (!record || !qvHasLL(record.lat, record.lng)) return null;
  return record.lat || record.lng ? [record.lat as number, record.lng as number] : null;
}

export const positionsOf = (records: readonly Parameters<typeof positionOf>[0][]): LatLng[] =>
  records.map((record) => positionOf(record)).filter((at) => at !== null);

export function qvFmtLL(lat: unknown, lng: unknown): string {
  return qvHasLL(lat, lng) ? `${(lat as number).toFixed(6)}, ${(lng as number).toFixed(6)}` : '';
}

interface Placed {
  lat?: unknown;
  lng?: unknown;
  /** A junction of an arterial that nobody has placed yet. */
  unplaced?: boolean;
  roughLL?: string;
  plan?: { roughLL?: string };
}

/** Whether a record was put where the user happened to be, only to be found there and moved. */
export function isRough(record: Placed): boolean {
  const rough = record.roughLL ?? record.plan?.roughLL;
  return !!rough && rough === qvFmtLL(record.lat, record.lng);
}

/** The position of a record, if somebody has said where it lies. */
export function knownPlaceOf(record: Placed | null | undefined): LatLng | null {
  return record && !record.unplaced && !isRough(record) ? positionOf(record) : null;
}

/** Puts a design where the user works, until somebody says where it lies. */
export function placeRoughly(design: Placed, place: LatLng): void {
  [design.lat, design.lng] = place;
  design.roughLL = qvFmtLL(...place);
}

export function qvParseLL(text: string): LatLng | null {
  const [lat, lng] = text
    .split(/[,，;；\s]+/)
    .filter(Boolean)
    .map((piece) => Number.parseFloat(piece));
  return qvHasLL(lat, lng) ? [lat, lng] : null;
}
