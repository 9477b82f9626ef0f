/** Where the maps stand: they open on the current city, fit what lies in it and come back when they drift away. */

import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { after } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import { page } from '../../core/work/page.ts';
import { state } from '../../core/work/state.ts';
import { cityCenter, cityCenters, DEFAULT_CENTER, QV_NATION_CITY, setCityCenter } from '../../geo/cities.ts';
import { qvKm } from '../../geo/distance.ts';
import type { Part } from '../free-part.ts';
import { type LeafletMap, moveMap, showPopupWhole, viewOf } from '../maps.ts';

/** A map may show surroundings up to this far from the city's centre. */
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

function drifted(map: LeafletMap, center: LatLng): boolean {
  const { lat, lng } = viewOf(map).center;
  return finite([lat, lng]) && qvKm([lat, lng], center) > QV_CITY_KEEP_KM;
}

/** Whether it is known where a city lies; for the whole country there is a view of its own. */
const isPlaced = (city: string): boolean =>
  city === QV_NATION_CITY ||
  cityCenter(city) !== null ||
  (!!page.__qvCityCenter && page.__qvCityCenterCity === city);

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
    const maps = qv.qvCityMaps();
    for (const { map, zoom } of maps) tolerate('qvApplyCityCenter', () => moveMap(map, center, zoom));
    return maps.length;
  },

  qvPointsFarFromCity(points: readonly LatLng[], limitKm?: number, city?: string): boolean {
    const usable = points.filter(finite);
    if (!usable.length) return false;
    const mean = (axis: 0 | 1): number => usable.reduce((sum, p) => sum + p[axis], 0) / usable.length;
    return qvKm([mean(0), mean(1)], qv.qvCityCenterOf(city)) > (limitKm || FIT_LIMIT_KM);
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

  /** Pulls a map back that has left the city. Panning inside it is the user's business. */
  qvEnsureMapCity(map: LeafletMap, zoom = 12): boolean {
    const center = qv.qvCityCenterOf();
    if (state.city === QV_NATION_CITY || !isPlaced(state.city) || !drifted(map, center)) return false;
    moveMap(map, center, zoom);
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
