/** Where cities lie, and whether two names mean the same one. */
import type { LatLng } from '../core/model/place.ts';
import { __QV_CITY_EXTRA } from './city-centers.ts';
import { CN_REGIONS } from './regions.ts';

export { NATION as QV_NATION_CITY } from '../core/model/place.ts';
export const DEFAULT_CITY = '上海市';
export const DEFAULT_CENTER: LatLng = [31.2304, 121.4737];

const MAIN_CITIES: Record<string, LatLng> = {
  上海市: DEFAULT_CENTER,
  北京市: [39.9042, 116.4074],
  广州市: [23.1291, 113.2644],
  深圳市: [22.5431, 114.0579],
  杭州市: [30.2741, 120.1551],
  南京市: [32.0603, 118.7969],
  成都市: [30.5728, 104.0668],
  武汉市: [30.5928, 114.3055],
  西安市: [34.3416, 108.9398],
  重庆市: [29.563, 106.5516],
  苏州市: [31.2989, 120.5853],
  天津市: [39.3434, 117.3616],
};

/** Centres that differ from the administrative ones, or that those lack. */
const OWN_CENTERS: Record<string, LatLng> = {
  ...MAIN_CITIES,
  石家庄市: [38.0428, 114.5149],
  昆明市: [24.8801, 102.8329],
  乌鲁木齐市: [43.8256, 87.6168],
  哈尔滨市: [45.8038, 126.535],
  三亚市: [18.2528, 109.5119],
  台北市: [25.033, 121.5654],
  香港岛: [22.2707, 114.17],
  澳门半岛: [22.1987, 113.5439],
};

/** These stand first in the table, whose order is seen in lists and decides between equally near cities. */
const FIRST =
  '北京市、天津市、上海市、重庆市、石家庄市、唐山市、保定市、邯郸市、太原市、呼和浩特市、沈阳市、大连市、长春市、哈尔滨市、南京市、无锡市、徐州市、常州市、苏州市、南通市、杭州市、宁波市、温州市、嘉兴市、湖州市、绍兴市、金华市、台州市、合肥市、芜湖市、福州市、厦门市、泉州市、南昌市、九江市、济南市、青岛市、烟台市、潍坊市、郑州市、洛阳市、武汉市、宜昌市、襄阳市、长沙市、株洲市、衡阳市、广州市、深圳市、珠海市、佛山市、东莞市、中山市、惠州市、汕头市、南宁市、桂林市、海口市、三亚市、成都市、绵阳市、贵阳市、昆明市、拉萨市、西安市、兰州市、西宁市、银川市、乌鲁木齐市、台北市、香港岛、澳门半岛、大理白族自治州';

const centers = new Map<string, LatLng>();
let revision = 0;

/** City name to centre, in the order in which the names came in. Written by `setCityCenter` only. */
export const CITY_COORDS: ReadonlyMap<string, LatLng> = centers;
/** The second source of centres. */
export const cityCenters = new Map<string, LatLng>(Object.entries(MAIN_CITIES));

/** Changes whenever a centre does: whoever keeps results of the table keeps this number with them. */
export const cityTableRevision = (): number => revision;

export function setCityCenter(city: string, center: LatLng): void {
  const known = centers.get(city);
  if (known?.[0] === center[0] && known[1] === center[1]) return;
  centers.set(city, center);
  revision++;
}

for (const city of FIRST.split('、')) setCityCenter(city, OWN_CENTERS[city] ?? __QV_CITY_EXTRA[city]);
for (const [city, center] of Object.entries(__QV_CITY_EXTRA)) {
  if (!centers.has(city)) setCityCenter(city, center);
  if (!cityCenters.has(city)) cityCenters.set(city, center);
}

/** The names of the tables as shipped: what else gets a centre at run time is no evidence of a city's name. */
const SHIPPED = new Set([...CITY_COORDS.keys(), ...CN_REGIONS.flatMap(([, cities]) => cities)]);

/** A centre learnt at run time. */
export function qvCityTablesFill(city: string, center: LatLng | null | undefined): void {
  if (!city || !center) return;
  if (!centers.has(city)) setCityCenter(city, center);
  cityCenters.set(city, center);
}

export function cityCenter(city: string): LatLng | null {
  return centers.get(city) ?? cityCenters.get(city) ?? null;
}

/** 杭州 and 杭州市 are the same city; 鞍山市 and 马鞍山市 are two, though one name holds the other. */
export function sameCity(a: string, b: string): boolean {
  if (a === b) return true;
  if (SHIPPED.has(a) && SHIPPED.has(b)) return false;
  return a.includes(b) || b.includes(a);
}
