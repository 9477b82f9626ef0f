/** Where the configuration map looks: at the current line, beside whatever lies over the map. */
import { qv } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { freePart } from '../../shell/free-part.ts';
import type { LeafletMap } from '../../shell/maps.ts';

/** How far lamps rise over their junctions. */
const LAMP = 100;

/** The line that the map shows. */
let shownLine: string | null = null;

/** Brings the line into sight. While the user works on it and sees all of it, the map stays where it is. */
export function showLine(map: LeafletMap, points: readonly LatLng[]): void {
  const id = state.currentLineId;
  // The wizard and the cars' panel.
  const free = freePart(map, '#qvWiz:not(.min), #qvCarHud:not(.min)');
  const { left, top, right, bottom } = free;
  const margin = 24;
  const inSight = points.every((point) => {
    const { x, y } = map.latLngToContainerPoint(point);
    return x > left + margin && x < right - margin && y > top + margin && y < bottom - 2 * margin;
  });
  if (id === shownLine && inSight) return;
  shownLine = id;
  if (!points.length) return;
  const oneZoom = Math.max(map.getZoom() ?? 0, 15);
  qv.qvMapFit(map, points, { maxZoom: 16, rise: LAMP, zoom: 13, oneZoom, free });
}
