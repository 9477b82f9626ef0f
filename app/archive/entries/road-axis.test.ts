/*
 * Checks how northSouthFirst orders the two roads of a junction's name. Small archive entries give
 * the roads their directions, and each case asks for a name at one fixed point.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { northSouthFirst } from './road-axis.ts';

function junction(lat: number, northSouth: string, eastWest: string): ArchiveEntry {
  const plan = spotDefault();
  plan.arms.N.name = plan.arms.S.name = northSouth;
  plan.arms.E.name = plan.arms.W.name = eastWest;
  return { id: String(lat), name: '', lat, lng: 121, plan };
}
/** Five approaches tell as much as four. */
function fiveWay(lat: number): ArchiveEntry {
  const entry = junction(lat, '旧路', '旧街');
  const [arm, names] = [entry.plan!.arms.N, ['江南路', '滨河路', '环岛路', '江南路', '滨河路']];
  // By nearest direction 5 and 185 count as north and south, 80 and 275 as east and west, so 江南路
  // runs north to south and 滨河路 across it.
  const carms = [5, 80, 130, 185, 275].map((ang, i) => ({ ...arm, ang, name: names[i] }));
  Object.assign(entry.plan!, { type: 'custom', carms });
  return entry;
}
/**
 * 红旗大道 runs both ways here: latitude 31 is about 0.1 km from the tested point and wins over 31.02,
 * about 2 km off. Latitude 35 lies beyond the 5 km limit.
 */
const entries = [
  junction(31, '中山路', '红旗大道'),
  junction(31.02, '红旗大道', '学苑路'),
  junction(35, '人民路', '北京路'),
  fiveWay(31.01),
];

test.each([
  ['红旗大道与云台路交叉口', '云台路与红旗大道'],
  ['云台路与红旗大道交叉口', '云台路与红旗大道交叉口'],
  ['云台路与中山路', '中山路与云台路'],
  ['北京路与人民路', '北京路与人民路'],
  ['滨河路与江南路', '江南路与滨河路'],
  ['红旗广场', '红旗广场'],
])('%s, by the nearest junction on the same road', (name, ordered) => {
  expect(northSouthFirst(name, [31.001, 121], entries)).toBe(ordered);
});
