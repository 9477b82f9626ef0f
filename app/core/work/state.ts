/** The work state of the page. */

import { qv } from '../kit/registry.ts';
import { changeCourse } from '../model/course.ts';
import { replaceJunctions } from '../model/junction-list.ts';
import type { Intersection } from '../model/line.ts';
import type { AppState } from '../model/state.ts';

/** Version stamp of the single-intersection design format. */
export const QV_SPOT_VER = '3.11';

/** The example junctions: the line of an empty workspace, and what "加载示例" loads. */
export const EXAMPLE_JUNCTIONS: readonly Omit<Intersection, 'phases'>[] = (
  [
    ['X552与杨高中路交叉路口', 0, 49, 31.224, 121.608],
    ['金藏路与杨高中路交叉路口', 402, 49, 31.22, 121.605],
    ['金海路与金科路交叉路口', 794, 38, 31.216, 121.602],
    ['金海路辅路路口', 363, 28, 31.212, 121.599],
    ['金海路与金京路交叉路口', 217, 31, 31.208, 121.596],
  ] as const
).map(([name, distance, greenTime, lat, lng]) => ({
  name,
  distance,
  greenTime,
  roadWidth: 30,
  outSpeed: 40,
  inSpeed: 40,
  lat,
  lng,
}));

export const state: AppState = {
  lines: [],
  currentLineId: null,
  savedPlans: [],
  city: '上海市',
  direction: 'two-way',
  outWeight: 0.5,
  inWeight: 0.5,
  phaseScheme: 'auto',
  minOverlapTime: 15,
  spotLedger: [],
  get intersections() {
    return qv.qvCurLine().intersections;
  },
  set intersections(list: Intersection[]) {
    const line = qv.qvCurLine();
    changeCourse(line, () => replaceJunctions(line, Array.isArray(list) ? list : []));
  },
  __seedIntersections: structuredClone(EXAMPLE_JUNCTIONS) as Intersection[],
  designSpeed: 40,
  mapMode: null,
  measurePoints: [],
  cycleTime: 120,
  offsets: [],
  outOffsets: [],
  inOffsets: [],
  outBand: null,
  inBand: null,
  outSegBw: [],
  inSegBw: [],
};

/** Makes a line the current one. It is picked in the tree too, where another one was. */
export function makeCurrent(id: string | null): void {
  state.currentLineId = id;
  if (state.__cfgSelLine) state.__cfgSelLine = id;
}
