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

/** The direction in which `b` lies from `a`, in degrees clockwise from north, within [0, 360). */
export function bearing(a: LatLng, b: LatLng): number {
  const [latA, latB, dLng] = [a[0] * RADIAN, b[0] * RADIAN, (b[1] - a[1]) * RADIAN];
  const east = Math.sin(dLng) * Math.cos(latB);
  const north = Math.cos(latA) * Math.sin(latB) - Math.sin(latA) * Math.cos(latB) * Math.cos(dLng);
  return (Math.atan2(east, north) / RADIAN + 360) % 360;
}

/** The point that lies so many metres away in a direction. */
export function pointAt([lat, lng]: LatLng, degrees: number, metres: number): LatLng {
  const [angle, way] = [degrees * RADIAN, metres / 1000 / EARTH_RADIUS_KM];
  const from = lat * RADIAN;
  const sin = Math.sin(from) * Math.cos(way) + Math.cos(from) * Math.sin(way) * Math.cos(angle);
  const turn = Math.atan2(
    Math.sin(angle) * Math.sin(way) * Math.cos(from),
    Math.cos(way) - Math.sin(from) * sin,
  );
  return [Math.asin(sin) / RADIAN, lng + turn / RADIAN];
}
