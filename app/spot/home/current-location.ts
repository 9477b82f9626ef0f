/** Where a junction is taken to lie when nobody said so. */

import { qvFmtLL, qvHasLL, qvParseLL } from '../../core/junction/positions.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { recordCity } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { cityMap } from '../../shell/maps.ts';

interface CurrentLocation {
  lat: number;
  lng: number;
  from: 'city' | 'map';
}

const operations = {
  qvHasLL,
  qvFmtLL,
  qvParseLL,

  /** Empty in the nationwide view, which is no city that a junction could lie in. */
  qvCurCityName(): string {
    return recordCity(state.city);
  },

  /** In the current city, else where the user is looking. */
  qvCurrentLL(): CurrentLocation | null {
    const center = qv.qvCityCenterLL();
    if (center && qvHasLL(...center)) return { lat: center[0], lng: center[1], from: 'city' };
    for (const name of ['spotHome', 'monitor'] as const) {
      const seen = cityMap(name)?.getCenter();
      if (seen && qvHasLL(seen.lat, seen.lng)) return { lat: seen.lat, lng: seen.lng, from: 'map' };
    }
    return null;
  },
};
type PositionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends PositionOperations {}
}

export function install(): void {
  define(operations);
}
