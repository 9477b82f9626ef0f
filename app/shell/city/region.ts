/** The region to which the signed-in user is held: a city, or a whole province. */
import { page } from '../../core/work/page.ts';
import { QV_NATION_CITY, sameCity } from '../../geo/cities.ts';
import { type Located, qvGeoRepairEntity } from '../../geo/ownership.ts';
import { CN_REGIONS, type Owned, UNKNOWN } from '../../geo/regions.ts';

const citiesOf = (province: string): readonly string[] =>
  CN_REGIONS.find(([name]) => name === province)?.[1] ?? [];

/** Where the user is taken who is elsewhere; empty without a region. */
export const regionCity = (): string => {
  const { city, province } = page.__qvRegionLock ?? {};
  return city || citiesOf(province ?? '')[0] || '';
};

export function inRegion(city: string): boolean {
  const lock = page.__qvRegionLock;
  if (!lock) return true;
  return lock.city ? lock.city === city : citiesOf(lock.province).includes(city);
}

const ownCities = (): readonly string[] => {
  const { city, province = '' } = page.__qvRegionLock ?? {};
  return city ? [city] : citiesOf(province);
};

/** Whether a record says of itself that it belongs to another region; one that names none may be from here. */
export function isFromElsewhere({ prov = '', city = '' }: Owned): boolean {
  const lock = page.__qvRegionLock;
  if (!lock) return false;
  if (city && city !== UNKNOWN) return !ownCities().some((own) => sameCity(own, city));
  // Long and short names of a province begin alike.
  return !!prov && prov !== UNKNOWN && !!lock.province && !lock.province.startsWith(prov.slice(0, 2));
}

/** Why the signed-in user may not work in a city; empty where he may. */
export function regionRefusal(city: string): string {
  const lock = page.__qvRegionLock;
  if (!lock || !city || inRegion(city)) return '';
  const region = lock.city || lock.province;
  return city === QV_NATION_CITY
    ? `当前账号仅可查看「${region}」区域档案`
    : `当前账号仅可配置「${region}」区域，如需调整请联系管理员`;
}

/** The same for a record that he is about to make: it will belong to the city in which it lies. */
export function placeRefusal({ city, lat, lng }: Located): string {
  const record: Located = { city, lat, lng };
  qvGeoRepairEntity(record);
  // A record without a city is seen in the whole country alone.
  return record.city && ownCities().some((name) => sameCity(name, record.city!))
    ? ''
    : regionRefusal(record.city || UNKNOWN);
}
