/** The directions of a line from its course on the map, and the standard order of a junction's phases. */

import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { Heading, Intersection, Line } from '../../core/model/line.ts';
import { num } from '../../core/model/numbers.ts';
import { autoCoordFlags } from '../../core/model/phase-serve.ts';
import { DIR_OPPOSITE } from '../../core/model/phase-types.ts';
import type { LatLng } from '../../core/model/place.ts';
import { orderPhases, phaseOrderKey } from './phase-order.ts';

const CLOCKWISE: readonly Heading[] = ['北', '东', '南', '西'];

/** Where a junction lies; none when it has no place on the map yet. */
function placeOf(it: Intersection | undefined): LatLng | null {
  const place: LatLng = [num(it?.lat, Number.NaN), num(it?.lng, Number.NaN)];
  return place.every(Number.isFinite) ? place : null;
}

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

  qvPhaseOrderKey: phaseOrderKey,

  autoOrderPhases(it: Intersection | null | undefined, line: Line): boolean {
    return (it?.phases?.length ?? 0) >= 2 && orderPhases(it!, line);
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
