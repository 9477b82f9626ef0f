/** The directions of a line from its course on the map, and the standard order of a junction's phases. */

import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { Heading, Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { autoCoordFlags, phaseServe } from '../../core/model/phase-serve.ts';
import { DIR_OPPOSITE, lineAxis, phaseType } from '../../core/model/phase-types.ts';
import type { LatLng } from '../../core/model/place.ts';

const CLOCKWISE: readonly Heading[] = ['北', '东', '南', '西'];
const SUBGROUP = { up: 0, both: 1, down: 2, none: 0 } as const;

/** Where a junction lies; none when it has no place on the map yet. */
function placeOf(it: Intersection | undefined): LatLng | null {
  const place: LatLng = [num(it?.lat, Number.NaN), num(it?.lng, Number.NaN)];
  return place.every(Number.isFinite) ? place : null;
}

type OrderKey = [group: number, subgroup: number, position: number];

const operations = {
  /** Tells whether the up direction changed. The coordination flags follow the directions in any case. */
  autoDetectDirs(line: Line | null | undefined, silent?: boolean): boolean {
    const its = line?.intersections;
    if (!line || !Array.isArray(its) || its.length < 2) return false;
    const from = placeOf(its[0]);
    const to = placeOf(its.at(-1));
    if (!from || !to) return false;
    const north = to[0] - from[0];
    const east = (to[1] - from[1]) * Math.cos((from[0] * Math.PI) / 180);
    const bearing = ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360;
    const up = CLOCKWISE[Math.floor(bearing / 90 + 0.5) % 4];
    const changed = up !== line.upDir;
    line.upDir = up;
    line.downDir = DIR_OPPOSITE[up];
    for (const it of its) autoCoordFlags(it, line);
    if (!silent) qv.showToast(`已按地图走向判断：上行 → ${line.upDir}，下行 → ${line.downDir}`);
    return changed;
  },

  detectDirections(): void {
    const line = qv.qvCurLine();
    if (line.intersections.length < 2) {
      qv.showToast('至少需要 2 个路口', 'error');
      return;
    }
    tolerate('detectDirections', () => {
      qv.autoDetectDirs(line, false);
      line.dirManuallySet = true;
    });
    changed('line');
  },

  /** Phases of the line first (up, both, down), then the left turns of its road, then the rest. */
  qvPhaseOrderKey(it: Intersection, index: number, line: Line): OrderKey {
    const phase = it.phases[index];
    if (!phase) return [2, 0, index];
    const { kind } = phaseServe(phase.k, line);
    if (kind !== 'none') return [0, SUBGROUP[kind], index];
    const type = phaseType(phase.k);
    return type.left && type.axis === lineAxis(line) ? [1, 0, index] : [2, 0, index];
  },

  autoOrderPhases(it: Intersection | null | undefined, line: Line): boolean {
    if (!it || !(it.phases?.length >= 2)) return false;
    const order = it.phases
      .map((_, i) => qv.qvPhaseOrderKey(it, i, line))
      .sort((a, b) => a[0] - b[0] || a[1] - b[1] || a[2] - b[2]);
    if (order.every(([, , position], i) => position === i)) return false;
    it.phases = order.map(([, , position]) => it.phases[position]);
    return true;
  },

  autoOrderLine(line: Line | null | undefined): void {
    for (const it of line?.intersections ?? []) qv.autoOrderPhases(it, line!);
  },
};
type DirectionOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends DirectionOperations {}
}

export function install(): void {
  define(operations);
}
