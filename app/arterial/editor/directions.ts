/** The directions of a line from its course on the map, and the standard order of a junction's phases. */

import { define, qv, tolerate } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import { courseOf, setDirections } from '../../core/model/course.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { orderPhases, phaseOrderKey } from './phase-order.ts';

/** Brings the phases of a new line into the standard order. One that has been optimised runs on as it was issued. */
export function orderOnce(line: Line): void {
  if (!line.__autoOrdered && !line.solutionAt) qv.autoOrderLine(line);
  line.__autoOrdered = true;
}

const operations = {
  /** Tells whether the up direction changed. The coordination flags follow the directions in any case. */
  autoDetectDirs(line: Line | null | undefined, silent?: boolean): boolean {
    const up = Array.isArray(line?.intersections) && courseOf(line);
    if (!line || !up) return false;
    const changed = up !== line.upDir;
    setDirections(line, up);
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
