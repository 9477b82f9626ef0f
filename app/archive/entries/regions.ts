/** Provinces and shapes as the archive names them. */
import type { SpotShape } from '../../core/model/spot.ts';
import { ARCH_CITY_PROV, CN_REGIONS } from '../../geo/regions.ts';

export const ARCH_TYPE_LABEL: Readonly<Record<SpotShape, string>> = {
  cross: '十字路口',
  T_east: 'T形路口（朝东）',
  T_west: 'T形路口（朝西）',
  T_south: 'T形路口（朝南）',
  T_north: 'T形路口（朝北）',
  ring: '环形交叉口',
  custom: '自定义路口',
};

export function archTypeLabel(type: string | undefined): string {
  if (!type) return '—';
  return Object.hasOwn(ARCH_TYPE_LABEL, type) ? ARCH_TYPE_LABEL[type as SpotShape] : type;
}

/** The provinces that an entry can be given, in the order in which they are offered. */
export const ARCH_PROVS: readonly string[] = [...new Set(ARCH_CITY_PROV.values())];

/** What the long and the short form of a province's name have in common. */
export function archProvCore(province: string): string {
  return province.replace(/特别行政区|自治区|维吾尔|壮族|回族|省|市/g, '').trim();
}

/** The cities of each province, by the core of its name. */
export const ARCH_PROV_CITY_MAP: ReadonlyMap<string, readonly string[]> = new Map(
  CN_REGIONS.map(([province, cities]) => [archProvCore(province), cities]),
);

/** The province of a city, named as entries name it; nothing for an unknown city. */
export function archProvOfCity(name: string): string {
  const city = name.trim();
  const known = ARCH_CITY_PROV.get(city);
  if (known || !city) return known ?? '';
  const [core] = [...ARCH_PROV_CITY_MAP].find(([, cities]) => cities.includes(city)) ?? [''];
  return ARCH_PROVS.find((province) => archProvCore(province) === core) ?? core;
}
