/*
 * Checks the geographic rules against the program's own city tables: finding the nearest city,
 * correcting a record's stored city, telling whether a line crosses cities, placing junctions in
 * an arterial and reading district replies. Where cases stand in a list, their names or inputs go
 * into the compared value, so that a failure shows which one broke. The city tables are shared
 * module state: one test adds a centre to them, so the test that counts their entries has to run
 * before it.
 */
import { expect, test } from 'vitest';
import type { Intersection, Line } from '../core/model/line.ts';
import { CITY_COORDS, cityCenters, qvCityTablesFill, sameCity } from './cities.ts';
import { qvKm } from './distance.ts';
import { qvDistrictFlatten, qvDistrictIsAggregate, qvDistrictParse, replyCenter } from './districts.ts';
import { type Located, lineCrossCity, qvGeoCityOf, qvGeoRepairEntity } from './ownership.ts';
import { CN_REGIONS } from './regions.ts';
import { indexAmong, insertAmong, removeAmong } from './spacing.ts';

/**
 * A point `km` north of a city's centre. One degree of latitude is 111.195 km, so 50 shifts it by
 * about 0.45°. A name that CITY_COORDS lacks makes the destructuring throw.
 */
const near = (city: string, km = 0) => {
  const [lat, lng] = CITY_COORDS.get(city)!;
  return { lat: lat + km / 111.195, lng };
};

test('the tables cover the country, in their order', () => {
  const cities = CN_REGIONS.flatMap(([, list]) => list);
  expect([CN_REGIONS.length, cities.length, new Set(cities).size]).toEqual([34, 362, 362]);
  expect([CITY_COORDS.size, cityCenters.size]).toEqual([370, 367]);
  // These 12 have no centre, so 350 of the 362 do; the other 20 of the 370 entries are names
  // outside CN_REGIONS.
  expect(cities.filter((c) => !CITY_COORDS.has(c)).join('、')).toBe(
    '新北市、桃园市、台中市、台南市、高雄市、基隆市、新竹市、嘉义市、九龙、新界、氹仔、路环',
  );
  // Order is part of the contract: of two equally near cities, qvGeoCityOf keeps the one that
  // comes first.
  expect([...CITY_COORDS.keys()].slice(72, 75)).toEqual(['大理白族自治州', '秦皇岛市', '邢台市']);
  // The two tables hold different points for one city, so neither can stand in for the other.
  expect(CITY_COORDS.get('石家庄市')).toEqual([38.0428, 114.5149]);
  expect(cityCenters.get('石家庄市')).toEqual([38.0455, 114.5025]);
  for (const [city, [lat, lng]] of CITY_COORDS) {
    expect(lat > 16 && lat < 53 && lng > 75 && lng < 132, city).toBe(true);
  }
});

test('names of one city and of two', () => {
  const cases: [string, string, boolean][] = [
    ['杭州', '杭州市', true],
    ['鞍山市', '马鞍山市', false],
    ['海南藏族自治州', '海南', true],
    ['上海市', '上海市浦东新区', true],
    ['上海市', '苏州市', false],
  ];
  for (const [a, b, same] of cases)
    expect([a, b, sameCity(a, b), sameCity(b, a)]).toEqual([a, b, same, same]);
});

test('distance and nearest city', () => {
  expect(qvKm([31.2304, 121.4737], [39.9042, 116.4074])).toBeCloseTo(1067, 0);
  expect(qvGeoCityOf(44.31, 86.05)?.city).toBe('石河子市');
  // Out at sea there is still a nearest city, but it is more than 100 km away: the result is an
  // object with `ok` false, not null.
  expect(qvGeoCityOf(28, 128)?.ok).toBe(false);
  expect([qvGeoCityOf(0.005, -0.005), qvGeoCityOf('31', 121), qvGeoCityOf(Number.NaN, 121)]).toEqual([
    null,
    null,
    null,
  ]);
});

// The first lookup leaves its answer in qvGeoCityOf's cache under these very coordinates. The
// second can differ only because filling the table changes the revision, which empties that cache.
test('a centre learnt later takes part in the search', () => {
  const kaohsiung = { lat: 22.62, lng: 120.3 };
  expect(qvGeoCityOf(kaohsiung.lat, kaohsiung.lng)?.city).not.toBe('高雄市');
  qvCityTablesFill('高雄市', [22.627, 120.301]);
  expect(qvGeoCityOf(kaohsiung.lat, kaohsiung.lng)?.city).toBe('高雄市');
});

// Each case gives the record, the city expected afterwards and the province. A single junction is
// taken as first, middle and last, so it has three votes; of two, the middle one is the last. On a
// tie the city named first wins.
test('a stored city is corrected only where the coordinates contradict it plainly', () => {
  const line = (city: string, ...intersections: { lat: number; lng: number }[]) => ({ city, intersections });
  const cases: [string, Located, string, string?][] = [
    ['far from the stored city', line('上海市', near('苏州市')), '苏州市', '江苏省'],
    ['nearer to another city, yet near its own', line('上海市', { lat: 31.2944, lng: 120.942 }), '上海市'],
    ['no city stored', line('', near('威海市', 50)), '威海市', undefined],
    ['two junctions: the last has two votes', line('', near('上海市'), near('北京市')), '北京市', '北京市'],
    [
      'three cities: the first wins',
      line('', near('广州市'), near('上海市'), near('北京市')),
      '广州市',
      '广东省',
    ],
    ['a county-level name', line('昆山市', near('北京市')), '昆山市'],
    ['in the sea', line('', { lat: 28, lng: 128 }), ''],
    ['marked to keep its city', { ...line('上海市', near('北京市')), __geoFixSkip: true }, '上海市'],
    ['its own point before its design', { ...near('无锡市'), plan: near('南京市') }, '无锡市', '江苏省'],
  ];
  for (const [what, record, city, prov] of cases) {
    // Read beforehand, because the repair changes the record in place.
    const before = record.city ?? '';
    const changed = qvGeoRepairEntity(record);
    expect([what, changed, record.city ?? '', record.prov]).toEqual([what, city !== before, city, prov]);
    // A repair has to settle: a second run finds the record in agreement with its new city, or
    // still has no grounds to change it.
    expect(qvGeoRepairEntity(record), `${what}, again`).toBe(false);
  }
  // The record's own `sub` equals the old city and follows it; the plan's is a name of its own and
  // stays. The plan has no coordinates, so it casts no vote.
  const entry: Located = { city: '上海市', prov: '上海市', sub: '上海市', ...near('威海市') };
  entry.plan = { sub: '自定子区' };
  qvGeoRepairEntity(entry);
  expect(entry).toMatchObject({
    sub: '威海市',
    plan: { sub: '自定子区' },
    __geoFixed: { from: '上海市', to: '威海市' },
  });
  // ARCH_CITY_PROV has no province for the new city. The old one must go, or the record would pair
  // 威海市 with 上海市.
  expect('prov' in entry).toBe(false);
});

test('a line belongs to one prefecture city', () => {
  const cross = (city: string, its: { lat: number; lng: number; name?: string }[], page = '') =>
    lineCrossCity({ city, intersections: its }, page);
  // Nearer to the centre of 北京市, yet within 70 km of that of 廊坊市. While all junctions fall to that
  // one neighbour, the line is let off; a junction in 廊坊市 itself makes two cities, and the first
  // one counts as an offence.
  const yanjiao = { lat: 39.95, lng: 116.82 };
  expect(qvGeoCityOf(yanjiao.lat, yanjiao.lng)?.city).toBe('北京市');
  expect(cross('廊坊市', [yanjiao, { ...yanjiao, lng: 116.84 }]).bad).toBe(false);
  expect(cross('廊坊市', [yanjiao, near('廊坊市')]).items).toEqual([{ i: 0, name: '路口1', city: '北京市' }]);
  expect(cross('上海市', [near('北京市')]).bad).toBe(true);
  expect(cross('', [near('上海市'), { ...near('苏州市'), name: '甲' }], '上海市')).toMatchObject({
    home: '上海市',
    cities: ['苏州市'],
    items: [{ i: 1, name: '甲' }],
  });
  // Two cities are seen, so the border exception can't apply here: without a home city, sameCity
  // alone has to let both pass.
  expect(cross('', [near('上海市'), near('苏州市')]).bad).toBe(false);
  expect(cross('上海市', [near('上海市'), { lat: 0, lng: 0 }]).bad).toBe(false);
});

test('a place joins the junctions among which it lies, and no others', () => {
  // About 1 km apart, then a corner to the north.
  const street = [
    { lat: 31, lng: 121 },
    { lat: 31, lng: 121.01 },
    { lat: 31, lng: 121.02 },
    { lat: 31.01, lng: 121.02 },
  ];
  // At this latitude 0.01° of longitude is 953 m. Halfway along and 200 m aside, the way through
  // the place is 1034 m, 1.08 times as long and within the limit of 1.1; at 300 m aside it is 1.18
  // times. On a junction, one leg is as long as the whole section, which counts as lying
  // elsewhere.
  const cases: [place: string, lat: number, lng: number, index: number | null][] = [
    ['on the street', 31, 121.012, 2],
    ['round the corner', 31.005, 121.0201, 3],
    ['200 m beside it', 31.0018, 121.005, 1],
    ['300 m beside it', 31.0027, 121.005, null],
    ['before its start', 31, 120.999, 0],
    ['before its start, round a corner', 30.995, 121, null],
    ['beyond its end', 31.011, 121.02, null],
    ['on a junction', 31, 121.01, null],
  ];
  for (const [place, lat, lng, index] of cases)
    expect([place, indexAmong({ intersections: street }, { lat, lng })]).toEqual([place, index]);
  // Nobody knows where these lie.
  const at = { lat: 31, lng: 121.005 };
  const unplaced = [street[0], { ...street[1], unplaced: true }];
  expect(indexAmong({ intersections: unplaced }, at)).toBe(null);
  expect(indexAmong({ intersections: street }, { ...at, unplaced: true })).toBe(null);
  // The last one of an arterial that led east, and of one that nobody has timed yet.
  const left = { intersections: [street[1]], upDir: '东', solutionAt: '2026-12-25 08:00' } as const;
  // One place to the west, one to the east. From the western one the remaining junction lies east,
  // as `upDir` says, so it goes in front; without a solution time the direction isn't consulted.
  const beside = [street[0], street[2]];
  expect(beside.map((place) => indexAmong(left, place))).toEqual([0, null]);
  expect(beside.map((place) => indexAmong({ ...left, solutionAt: '' }, place))).toEqual([null, null]);
});

test('a junction before the first one becomes the start, and its section gets the speeds of the arterial', () => {
  const junction = (lng: number, more = {}) =>
    ({ name: '', lat: 31, lng, distance: 0, outSpeed: 30, inSpeed: 31, phases: [], ...more }) as unknown;
  const first = junction(121, { pointType: 'start' }) as Intersection;
  // The typed 900 differs from the 953 m that the map gives, which shows that only the section
  // next to the new junction is measured.
  const line = { upSpeed: 50, downSpeed: 60, intersections: [first, junction(121.01, { distance: 900 })] };
  insertAmong(line as Line, 0, junction(120.99, { pointType: 'waypoint' }) as Intersection);
  expect(line.intersections).toMatchObject([
    { pointType: 'start', distance: 0, outSpeed: 50 },
    { pointType: 'waypoint', distance: 953, outSpeed: 30, inSpeed: 60 },
    { distance: 900, inSpeed: 31 },
  ]);
});

test('a junction in the wrong place leaves no way there and back between its neighbours', () => {
  const without = (...lngs: number[]) => {
    // `i && 1000` gives the first junction 0 and the others 1000, again unlike the measured 953.
    const intersections = lngs.map((lng, i) => ({ lat: 31, lng, distance: i && 1000, phases: [] }));
    const line = { intersections } as unknown as Line;
    removeAmong(line, 1);
    return line.intersections.map(({ distance }) => distance);
  };
  expect(without(121, 121.01, 121.02)).toEqual([0, 2000]);
  // The route runs east to 121.02 and back to 121.01. Adding up both sections would give 2000, so
  // the neighbours are measured directly.
  expect(without(121, 121.02, 121.01)).toEqual([0, 953]);
});

test('district replies', () => {
  const district = (name: string, center: unknown = '116.4,39.9', level: unknown = 'district') => ({
    name,
    center,
    level,
    adcode: '110101',
    districts: [],
  });
  const reply = (level: string, districts: unknown[]) => ({
    status: '1',
    districts: [{ name: '甲', level, center: '116.4,39.9', districts }],
  });
  const names = (items: { name: string }[]) => items.map((i) => i.name).join('、');

  // Only the first entry survives: the others are a duplicate, a missing centre, a centre without
  // latitude, which must not be read as 0, and an empty name.
  const ordinary = reply('city', [
    district('东城区'),
    district('东城区'),
    district('无中心', []),
    district('坏中心', '116,'),
    district(''),
  ]);
  expect(qvDistrictIsAggregate(ordinary)).toBe(false);
  expect(qvDistrictParse(ordinary)).toEqual([{ name: '东城区', center: [39.9, 116.4], adcode: '110101' }]);

  const group = (name: string, level: unknown, ...kids: unknown[]) => ({
    ...district(name, '116,39', level),
    districts: kids,
  });
  // An empty list as level means that the service gave none; such an entry still counts as a
  // district. The second group has no district with a centre and so appears itself.
  const municipality = reply('province', [
    group('北京城区', 'city', district('东城区'), district('西城区', '116.3,39.9', [])),
    group('北京郊县', 'city', district('无中心', [])),
  ]);
  expect(qvDistrictIsAggregate(municipality)).toBe(true);
  expect(qvDistrictIsAggregate(reply('province', [group('某城区', []), group('某郊县', [])]))).toBe(true);
  // A stated level outweighs the name, although this one ends in 城区.
  expect(qvDistrictIsAggregate(reply('province', [district('北城区')]))).toBe(false);
  expect(names(qvDistrictFlatten(municipality))).toBe('东城区、西城区、北京郊县');

  // Unusable replies give empty results instead of throwing, even with null in place of a region.
  for (const broken of [null, '', [], { districts: [] }, { districts: [null] }, { status: '0', info: 'X' }]) {
    expect([qvDistrictParse(broken), qvDistrictIsAggregate(broken), replyCenter(broken)]).toEqual([
      [],
      false,
      null,
    ]);
  }
  expect(replyCenter(municipality)).toEqual([39.9, 116.4]);
});
