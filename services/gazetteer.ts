/** What the map service's stand-in knows about places: districts of a city, and the streets around a point. */
import { cityCenter } from '../app/geo/cities.ts';
import { qvKm } from '../app/geo/distance.ts';
import { qvGeoCityOf } from '../app/geo/ownership.ts';
import { ARCH_CITY_PROV } from '../app/geo/regions.ts';
import { type Axis, nearestStreet, streetAt, streetName, toMap, toPlan } from './street-plan.ts';

/** The service writes longitude first. */
const point = (lat: number, lng: number) => `${lng.toFixed(6)},${lat.toFixed(6)}`;

const SHANGHAI = `黄浦区 310101 121.4846 31.2316
徐汇区 310104 121.4365 31.1883
长宁区 310105 121.4246 31.2204
静安区 310106 121.4475 31.2278
普陀区 310107 121.3957 31.2498
虹口区 310109 121.5051 31.2646
杨浦区 310110 121.5260 31.2596
闵行区 310112 121.3817 31.1128
宝山区 310113 121.4891 31.4051
嘉定区 310114 121.2655 31.3747
浦东新区 310115 121.5447 31.2215
金山区 310116 121.3420 30.7415
松江区 310117 121.2277 31.0322
青浦区 310118 121.1242 31.1502
奉贤区 310120 121.4740 30.9180
崇明区 310151 121.3973 31.6228`;

/** Districts that any other city gets, and where they lie from its centre, in degrees north and east. */
const AROUND: [name: string, north: number, east: number][] = [
  ['城中区', 0, 0],
  ['城东区', 0.01, 0.06],
  ['城西区', -0.01, -0.06],
  ['城南区', -0.05, 0.01],
  ['城北区', 0.05, -0.01],
  ['高新区', 0.07, 0.08],
  ['临江县', -0.16, -0.14],
];

interface Region {
  name: string;
  adcode: string;
  center: string;
  level: 'province' | 'city' | 'district';
  districts: Region[];
}

function districtsOf(city: string, lat: number, lng: number): Region[] {
  const rows =
    city === '上海市'
      ? SHANGHAI.split('\n').map((row) => row.split(' '))
      : AROUND.map(([name, north, east], i) => [
          name,
          `99010${i + 1}`,
          String(lng + east),
          String(lat + north),
        ]);
  return rows.map(([name, adcode, east, north]) => ({
    name,
    adcode,
    center: point(Number(north), Number(east)),
    level: 'district',
    districts: [],
  }));
}

/** A municipality is a province whose districts stand a level further down, under one group. */
const MUNICIPALITIES = ['北京市', '天津市', '上海市', '重庆市'];

/** The region of that name with `levels` levels of what belongs to it; null when there is none. */
export function findRegion(name: string, levels: number): Region | null {
  const center = cityCenter(name);
  if (!center) return null;
  const [lat, lng] = center;
  const municipality = MUNICIPALITIES.includes(name);
  const districts = levels > (municipality ? 1 : 0) ? districtsOf(name, lat, lng) : [];
  const region = (own: string, level: Region['level'], children: Region[]): Region => ({
    name: own,
    adcode: '990000',
    center: point(lat, lng),
    level,
    districts: children,
  });
  if (!municipality) return region(name, 'city', districts);
  return region(name, 'province', levels ? [region(name.replace('市', '城区'), 'city', districts)] : []);
}

/** The address, streets and crossings around a point, in the service's own form. */
export function describePlace(lat: number, lng: number): object {
  const place = toPlan(lat, lng);
  const around = (axis: Axis) => {
    const nearest = nearestStreet(place[axis]);
    return [nearest - 1, nearest, nearest + 1].map((i) => ({
      name: streetName(axis, i),
      at: streetAt(axis, i),
      distance: Math.abs(streetAt(axis, i) - place[axis]),
    }));
  };
  const [northward, eastward] = [around('u'), around('v')];
  const byDistance = (a: { distance: number }, b: { distance: number }) => a.distance - b.distance;
  const roads = [...northward, ...eastward].sort(byDistance);
  const crossings = northward
    .flatMap((a) =>
      eastward.map((b) => {
        const [crossLat, crossLng] = toMap({ u: a.at, v: b.at });
        const distance = qvKm([lat, lng], [crossLat, crossLng]) * 1000;
        return { location: point(crossLat, crossLng), first_name: a.name, second_name: b.name, distance };
      }),
    )
    .sort(byDistance);
  const city = qvGeoCityOf(lat, lng)?.city ?? '上海市';
  const province = ARCH_CITY_PROV.get(city) ?? city;
  return {
    formatted_address: `${province}${city}${roads[0].name}`,
    addressComponent: {
      province,
      city: city === province ? [] : city,
      district: '城中区',
      township: '中心街道',
      streetNumber: {
        street: roads[0].name,
        number: `${Math.round(roads[1].distance / 4) + 1}号`,
        location: point(lat, lng),
      },
    },
    roads: roads.map(({ name, distance }) => ({ name, distance: distance.toFixed(1) })),
    roadinters: crossings.slice(0, 3).map((c) => ({ ...c, distance: c.distance.toFixed(1) })),
  };
}
