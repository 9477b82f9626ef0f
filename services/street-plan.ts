/**
 * A made-up town that covers the whole map: gently bent streets, a river every few kilometres, parks with
 * lakes. Tiles, road names and traffic of the map service's stand-in all come from this one plan, so that they
 * agree, and example data can put its junctions where streets really cross (`arterialNear`).
 *
 * Streets are straight in the plan's own coordinates `u` (eastwards) and `v` (northwards), in metres; `toPlan`
 * and `toMap` lead there and back.
 */
interface PlanPoint {
  u: number;
  v: number;
}

const EARTH = 6_378_137;
/** The map's projection stretches everything by this much at the latitudes of most cities. */
export const SHRINK = 0.857;
/** Mean distance of neighbouring streets. */
export const STREET = 400;
/** Every third street is a main road. */
export const MAIN = 3;
/** Among so many rows of blocks, at most one is a river. */
const RIVER_ROWS = 24;

/** A number from 0 to 1 that depends on nothing but its arguments. */
export function chance(a: number, b: number, salt: number): number {
  let h = Math.imul(a | 0, 0x27d4eb2d) ^ Math.imul(b | 0, 0x165667b1) ^ Math.imul(salt, 0x9e3779b1);
  h = Math.imul(h ^ (h >>> 15), 0x85ebca6b);
  h = Math.imul(h ^ (h >>> 13), 0xc2b2ae35);
  return ((h ^ (h >>> 16)) >>> 0) / 4_294_967_296;
}

/** How far the streets that lead north are bent at a height, and those that lead east at a width. */
export const bendU = (y: number) => 420 * Math.sin(y / 5200) + 60 * Math.sin(y / 1700 + 1.3);
export const bendV = (x: number) => 520 * Math.sin(x / 5600 + 0.6) + 70 * Math.sin(x / 1500);

export function toPlan(lat: number, lng: number): PlanPoint {
  const rad = Math.PI / 180;
  const x = SHRINK * EARTH * lng * rad;
  const y = SHRINK * EARTH * Math.log(Math.tan(Math.PI / 4 + (lat * rad) / 2));
  return { u: x + bendU(y), v: y + bendV(x) };
}

export function toMap({ u, v }: PlanPoint): [lat: number, lng: number] {
  // The bends are slight, so that inserting the last guess closes in on the point quickly.
  let x = u;
  let y = v;
  for (let i = 0; i < 12; i++) [x, y] = [u - bendU(y), v - bendV(x)];
  const deg = 180 / Math.PI;
  return [(2 * Math.atan(Math.exp(y / SHRINK / EARTH)) - Math.PI / 2) * deg, (x / SHRINK / EARTH) * deg];
}

/** `u` runs across the streets that lead north, `v` across those that lead east. */
export type Axis = 'u' | 'v';

/** More streets than the world has on either side of its middle. */
const FAR = 50_000;
const PLACES = { u: places(1), v: places(2) };

function places(salt: number): Float64Array {
  return Float64Array.from(
    { length: 2 * FAR },
    (_, n) => (n - FAR + (chance(n, 0, salt) - 0.5) * 0.4) * STREET,
  );
}

/** Where street `i` of an axis lies. */
export function streetAt(axis: Axis, i: number): number {
  return PLACES[axis][i + FAR];
}

/** The number of the last street before a place. */
export function streetBefore(axis: Axis, place: number): number {
  let i = Math.floor(place / STREET);
  while (streetAt(axis, i) > place) i--;
  while (streetAt(axis, i + 1) <= place) i++;
  return i;
}

export function nearestStreet(place: number, step = 1): number {
  return Math.round(place / STREET / step) * step;
}

/** Whether the blocks north of the `v` street `j` are a river. Main roads bridge it. */
export function isRiver(j: number): boolean {
  const region = Math.floor(j / RIVER_ROWS);
  return chance(region, 0, 3) < 0.7 && j - region * RIVER_ROWS === 2 + Math.floor(chance(region, 0, 4) * 20);
}

const NORTHWARD = splitNames(
  '解放 中山 学苑 云台 民生 源深 东门 西环 长青 高新 航空 县前 桃林 金桥 福山 松涛 银杏 崇文 泰山 虹桥 永安 锦绣 青年 劳动 芳华 春晓 梧桐',
);
const EASTWARD = splitNames(
  '人民 建设 学府 文昌 滨江 迎宾 科技 望湖 南滨 云岭 书院 新华 和平 胜利 环城 朝阳 光明 友谊 红旗 团结 兴业 创新 金海 白云 丹桂 玉兰 海棠',
);

function splitNames(list: string): string[] {
  return list.split(' ');
}

/** The same names come again after about ten kilometres. */
export function streetName(axis: Axis, i: number): string {
  const names = axis === 'u' ? NORTHWARD : EASTWARD;
  const name = names[((i % names.length) + names.length) % names.length];
  return name + (i % MAIN === 0 ? '大道' : '路');
}

export interface Crossing {
  lat: number;
  lng: number;
  /** The street that crosses the arterial here. */
  street: string;
}

/**
 * The main road nearest to a place, with as many of its crossings from there on: for example data whose lines
 * lie on streets of the map.
 */
export function arterialNear(
  lat: number,
  lng: number,
  leads: 'north' | 'east',
  count: number,
): { name: string; crossings: Crossing[] } {
  const place = toPlan(lat, lng);
  const [across, along]: [Axis, Axis] = leads === 'north' ? ['u', 'v'] : ['v', 'u'];
  const road = nearestStreet(place[across], MAIN);
  const first = nearestStreet(place[along]);
  const crossings = Array.from({ length: count }, (_, n) => {
    const at = {
      [across]: streetAt(across, road),
      [along]: streetAt(along, first + n),
    } as unknown as PlanPoint;
    const [crossLat, crossLng] = toMap(at);
    return { lat: crossLat, lng: crossLng, street: streetName(along, first + n) };
  });
  return { name: streetName(across, road), crossings };
}
