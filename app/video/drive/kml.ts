/** The track as a KML file, which other map programs open, and tracks read from such files. */
import type { LatLng } from '../../core/model/place.ts';
import type { TrackPoint } from './track.ts';

export const KML_TYPE = 'application/vnd.google-earth.kml+xml';

function tupleOf({ lat, lng }: TrackPoint): string {
  if (!Number.isFinite(lat) || !Number.isFinite(lng)) throw new Error('没有可用的 GPS 位置');
  return `${lng!.toFixed(6)},${lat!.toFixed(6)},0`;
}
const clockOf = ({ wall }: TrackPoint): string => wall.slice(11) || '00:00:00';

export function buildKml({ points }: { points: readonly TrackPoint[] }): string {
  const mark = (name: string, point: TrackPoint) =>
    `  <Placemark><name>${name} ${clockOf(point)}</name><Point><coordinates>${tupleOf(point)}</coordinates></Point></Placemark>`;
  return [
    '<?xml version="1.0" encoding="UTF-8"?>',
    '<kml xmlns="http://www.opengis.net/kml/2.2">',
    '<Document>',
    '  <name>行车轨迹（自动解析）</name>',
    '  <Placemark><name>行驶路线（全程）</name><LineString><tessellate>1</tessellate><coordinates>',
    ...points.map(tupleOf),
    '  </coordinates></LineString></Placemark>',
    mark('起点', points[0]),
    mark('终点', points[points.length - 1]),
    '</Document>',
    '</kml>',
  ].join('\n');
}

/** The positions in texts of the form "longitude,latitude,altitude …". What is no place on earth is left out. */
export function placesIn(texts: readonly string[]): LatLng[] {
  return texts
    .flatMap((text) => text.trim().split(/\s+/))
    .map((tuple): LatLng => {
      const [lng, lat = ''] = tuple.split(',');
      return [Number.parseFloat(lat), Number.parseFloat(lng)];
    })
    .filter(([lat, lng]) => Math.abs(lat) <= 90 && Math.abs(lng) <= 180);
}

/** Some programs use prefixes that they never declare; by itself that makes a file unreadable. */
function withPrefixes(text: string): string {
  const used = new Set(
    [...text.matchAll(/[<\s]([a-z][\w.-]*):[\w.-]+(?=[\s=/>])/gi)].map(([, prefix]) => prefix),
  );
  const missing = [...used].filter((prefix) => !/^xml/i.test(prefix) && !text.includes(`xmlns:${prefix}=`));
  const declared = missing.map((prefix) => ` xmlns:${prefix}="${prefix}"`).join('');
  return text.trimStart().replace(/<[a-z][\w:.-]*/i, (root) => root + declared);
}

/** Every position of a KML file, in the order of the file. */
export function readKml(text: string): LatLng[] {
  const file = new DOMParser().parseFromString(withPrefixes(text), 'application/xml');
  const places = placesIn([...file.getElementsByTagNameNS('*', 'coordinates')].map((el) => el.textContent));
  if (!places.length) throw new Error('未找到有效坐标');
  if (file.querySelector('parsererror')) throw new Error('文件不完整或不是 KML 格式');
  return places;
}
