/** Registers this folder's tables and pure operations. */
import { define } from '../core/kit/registry.ts';
import { CITY_COORDS, cityCenters, QV_NATION_CITY, qvCityTablesFill } from './cities.ts';
import * as centers from './city-centers.ts';
import { qvKm } from './distance.ts';
import * as districts from './districts.ts';
import { QV_GEO_FIX_KM, QV_GEO_LIMIT_KM, qvGeoCityOf, qvGeoRepairEntity, qvRepPtsOf } from './ownership.ts';
import { ARCH_CITY_PROV, CN_REGIONS } from './regions.ts';

/**
 * The spread takes in whatever city-centers.ts exports, so a new export there is registered
 * without a change here. Entries listed below it win over a spread one of the same name.
 */
const table = {
  ...centers,
  CITY_COORDS,
  cityCenters,
  QV_NATION_CITY,
  qvCityTablesFill,
  qvDistrictFirst: districts.qvDistrictFirst,
  qvDistrictIsAggregate: districts.qvDistrictIsAggregate,
  qvDistrictParse: districts.qvDistrictParse,
  qvDistrictFlatten: districts.qvDistrictFlatten,
  qvKm,
  QV_GEO_FIX_KM,
  QV_GEO_LIMIT_KM,
  qvGeoCityOf,
  qvGeoRepairEntity,
  qvRepPtsOf,
  ARCH_CITY_PROV,
  CN_REGIONS,
};
type GeoTable = typeof table;
/**
 * Merges the table's type into the shared Registry, so a key added to the table is typed there at
 * once.
 */
declare module '../core/kit/registry.ts' {
  interface Registry extends GeoTable {}
}

/**
 * Importing the module registers nothing; that waits for this call.
 */
export function install(): void {
  define(table);
}
