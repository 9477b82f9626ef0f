/** A point on the map, in degrees. These are 高德's coordinates, which lie some 500 m off satellite positions. */
export type LatLng = [lat: number, lng: number];

/** The city scope that means all cities. It is a way of looking, and no record lies in it. */
export const NATION = '全国';
export const recordCity = (city: string | null | undefined): string => (city && city !== NATION ? city : '');
