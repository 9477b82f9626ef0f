import type { LatLng } from '../core/model/place.ts';

const EARTH_RADIUS_KM = 6371;
const RADIAN = Math.PI / 180;
/** One degree of latitude; no two points are nearer than their difference in latitude. */
export const KM_PER_DEGREE = EARTH_RADIUS_KM * RADIAN;

/** Great-circle distance in km. */
export function qvKm(a: LatLng, b: LatLng): number {
  const dLat = (b[0] - a[0]) * RADIAN;
  const dLng = (b[1] - a[1]) * RADIAN;
  const h =
    Math.sin(dLat / 2) ** 2 + Math.cos(a[0] * RADIAN) * Math.cos(b[0] * RADIAN) * Math.sin(dLng / 2) ** 2;
  return 2 * EARTH_RADIUS_KM * Math.asin(Math.min(1, Math.sqrt(h)));
}
