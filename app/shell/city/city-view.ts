/** Where the maps stand: they open on the current city, fit what lies in it and come back when they drift away. */

import { positionsOf } from '../../core/junction/positions.ts';
import { define, type OpResult, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter, cityCenters, DEFAULT_CENTER, QV_NATION_CITY, setCityCenter } from '../../geo/cities.ts';
import { qvKm } from '../../geo/distance.ts';
import type { Part } from '../free-part.ts';
import { isMapOf, type LeafletMap, moveMap, showPopupWhole, viewOf } from '../maps.ts';

/** A map may show surroundings up to this far from the city. */
const QV_CITY_KEEP_KM = 40;
/** Points whose middle lies farther away are not in the city. */
const FIT_LIMIT_KM = 60;

interface FitOptions {
  /** The city that the points are taken to lie in. */
  city?: string;
  /** For a view of the city, when there is nothing to fit. */
  zoom?: number;
  maxZoom?: number;
  /** In pixels, on each side. */
  padding?: number;
  /** How far the markers rise above their points, in pixels. */
  rise?: number;
  /** The part of the map that they are to be seen in, where panels lie over the rest. */
  free?: Part;
  /** For a single point. */
  oneZoom?: number;
  /** False jumps there: moving thousands of markers takes longer than it shows. */
  animate?: boolean;
  limitKm?: number;
}

const finite = (p: LatLng): boolean => Number.isFinite(p[0]) && Number.isFinite(p[1]);

/** Where a city has junctions. Those of its arterials needn't be in the archive yet. */
function junctionsOf(city: string): LatLng[] {
  const lines = state.lines.filter((line) => qv.qvEntityInCity(line, city));
  return positionsOf([...lines.flatMap(({ intersections }) => intersections), ...qv.qvCityLedger(city)]);
}

/** Whether it is known where a city lies; for the whole country there is a view of its own. */
const isPlaced = (city: string): boolean =>
  city === QV_NATION_CITY ||
  cityCenter(city) !== null ||
  (!!page.__qvCityCenter && page.__qvCityCenterCity === city);

/** The maps that a city's view moves: 单点评价 may show another one. */
export const mapsShowing = (city: string): OpResult<'qvCityMaps'> =>
  qv.qvCityMaps().filter(({ map }) => !isMapOf('evalSpot', map) || qv.qvEvalCityGet() === city);

const operations = {
  /** The centre of a city by the tables, or none. */
  qvCityCenterLL(city?: string): LatLng | null {
    return cityCenter(city || state.city);
  },

  /** Where a new map opens: always a point. In a city that nobody can find, maps are still at the one before. */
  qvMapCenter(city?: string): LatLng {
    const before = !city && !isPlaced(state.city) && page.__qvCityCenter;
    return qv.qvCityCenterLL(city) ?? (before || DEFAULT_CENTER);
  },

  /** The centre that the maps are held to: a chosen district's, else the city's. */
  qvCityCenterOf(city: string = state.city): LatLng {
    if (page.__qvCityCenter && page.__qvCityCenterCity === city) return page.__qvCityCenter;
    return cityCenter(city) ?? DEFAULT_CENTER;
  },

  /** Moves all maps to a city and remembers its centre for those that open later. */
  qvApplyCityCenter(city: string, center: LatLng): number {
    setCityCenter(city, center);
    cityCenters.set(city, center);
    page.__qvCityCenter = center;
    page.__qvCityCenterCity = city;
    const maps = mapsShowing(city);
    for (const { map, zoom } of maps) tolerate('qvApplyCityCenter', () => moveMap(map, center, zoom));
    return maps.length;
  },

  /** A city lies around its centre and, unless a district is chosen, wherever it has junctions: towns may be far away. */
  qvPointsFarFromCity(points: readonly LatLng[], limitKm?: number, city: string = state.city): boolean {
    const usable = points.filter(finite);
    if (!usable.length) return false;
    const mean = (axis: 0 | 1): number => usable.reduce((sum, p) => sum + p[axis], 0) / usable.length;
    const middle: LatLng = [mean(0), mean(1)];
    const isFar = (place: LatLng): boolean => qvKm(middle, place) > (limitKm || FIT_LIMIT_KM);
    if (!isFar(qv.qvCityCenterOf(city))) return false;
    return qv.qvDistrictState()?.city === city || junctionsOf(city).every(isFar);
  },

  /**
   * Shows the points, or the city when there are none in it. The answer tells which: the city, all points, one
   * point, or nothing for want of a map. While nobody knows where the city lies, its points tell; without any, the map
   * stays where it is.
   */
  qvMapFit(
    map: LeafletMap | null | undefined,
    points: readonly LatLng[],
    options: FitOptions = {},
  ): 'city' | 'fit' | 'one' | 'none' {
    if (typeof map?.setView !== 'function') return 'none';
    const {
      city = state.city,
      zoom = 13,
      maxZoom = 16,
      padding = 30,
      rise = 0,
      free,
      animate,
      oneZoom = 15,
      limitKm,
    } = options;
    // The window may have changed its size while the map was out of sight.
    map.invalidateSize({ pan: false });
    const usable = points.filter(finite);
    const isFound = isPlaced(city);
    if (!usable.length && !isFound) return 'none';
    const elsewhere = isFound && city !== QV_NATION_CITY && qv.qvPointsFarFromCity(usable, limitKm, city);
    if (!usable.length || elsewhere) {
      map.setView(qv.qvCityCenterOf(city), zoom, { animate });
      return 'city';
    }
    const { x, y } = map.getSize();
    const { left, top, right, bottom } = free ?? { left: 0, top: 0, right: x, bottom: y };
    if (usable.length === 1) {
      const middle = map.project(usable[0], oneZoom).add([(x - left - right) / 2, (y - top - bottom) / 2]);
      map.setView(map.unproject(middle, oneZoom), oneZoom, { animate });
      showPopupWhole(map);
      return 'one';
    }
    map.fitBounds(usable, {
      maxZoom,
      animate,
      paddingTopLeft: [left + padding, top + Math.max(padding, rise)],
      paddingBottomRight: [x - right + padding, y - bottom + padding],
    });
    showPopupWhole(map);
    return 'fit';
  },

  /** Pulls a map back that has left its city. Panning inside it is the user's business. */
  qvEnsureMapCity(map: LeafletMap, zoom = 12): boolean {
    const city = isMapOf('evalSpot', map) ? qv.qvEvalCityGet() : state.city;
    const { lat, lng } = viewOf(map).center;
    if (city === QV_NATION_CITY || !isPlaced(city)) return false;
    if (!qv.qvPointsFarFromCity([[lat, lng]], QV_CITY_KEEP_KM, city)) return false;
    moveMap(map, qv.qvCityCenterOf(city), zoom);
    return true;
  },

  qvSyncMapsToCity(): number {
    return qv
      .qvCityMaps()
      .filter(({ map, zoom }) => tolerate('qvSyncMapsToCity', () => qv.qvEnsureMapCity(map, zoom))).length;
  },

  /**
   * Checks the maps again and again while the page opens, since they fit themselves to their contents or measure
   * themselves late. The reason only names the occasion.
   */
  qvBootCityView(_reason: 'boot' | 'gate' | 'guest' | 'login' | 'region'): 0 | 1 {
    if (!state.city) return 0;
    for (const delay of [0, 220, 700, 1500]) after(delay, () => qv.qvSyncMapsToCity());
    return 1;
  },
};
type CityViewOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CityViewOperations {}
}

export function install(): void {
  define({ ...operations, QV_CITY_KEEP_KM });
}
