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

/** The heading in which a line runs from its first junction to its last; none when one of them has no place. */
export function courseOf({ intersections }: Pick<Line, 'intersections'>): Heading | null {
  const from = placeOf(intersections[0]);
  const to = intersections.length > 1 ? placeOf(intersections.at(-1)) : null;
  if (!from || !to) return null;
  const north = to[0] - from[0];
  const east = (to[1] - from[1]) * Math.cos((from[0] * Math.PI) / 180);
  const bearing = ((Math.atan2(east, north) * 180) / Math.PI + 360) % 360;
  return CLOCKWISE[Math.floor(bearing / 90 + 0.5) % 4];
}

const operations = {
  /** Tells whether the up direction changed. The coordination flags follow the directions in any case. */
  autoDetectDirs(line: Line | null | undefined, silent?: boolean): boolean {
    const up = Array.isArray(line?.intersections) && courseOf(line);
    if (!line || !up) return false;
    const changed = up !== line.upDir;
    line.upDir = up;
    line.downDir = DIR_OPPOSITE[up];
    for (const it of line.intersections) autoCoordFlags(it, line);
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
