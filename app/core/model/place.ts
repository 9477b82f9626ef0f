/** A point on the map, in degrees. */
export type LatLng = [lat: number, lng: number];
