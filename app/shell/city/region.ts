/** The region to which the signed-in user is held: a city, or a whole province. */
import { page } from '../../core/work/page.ts';
import { CN_REGIONS } from '../../geo/regions.ts';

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
