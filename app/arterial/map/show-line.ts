/** Where the configuration map looks: at the current line, beside whatever lies over the map. */
import { qv } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import { freePart } from '../../shell/free-part.ts';
import type { LeafletMap } from '../../shell/maps.ts';

/** How far lamps rise over their junctions. */
const LAMP = 100;

/** The wizard and the cars' panel. */
const PANELS = '#qvWiz:not(.min), #qvCarHud:not(.min)';

/** Whether the user sees a place: it lies on the map's visible part, and nothing covers it. */
function isSeen(map: LeafletMap, place: LatLng): boolean {
  const container = map.getContainer();
  const { left, top } = container.getBoundingClientRect();
  const { x, y } = map.latLngToContainerPoint(place);
  const there = document.elementFromPoint(left + x, top + y);
  return container.contains(there) && !there?.closest(PANELS);
}

/** The line that the map shows, its junctions, and the one that the user has placed last. */
let shown: { line?: string | null; points: readonly LatLng[]; placed?: LatLng } = { points: [] };

/** The next drawing brings the whole line into sight. */
export function showWhole(): void {
  shown = { points: [] };
}

/**
 * Brings the line into sight. While the user works on it and sees all of it, or the junction that has just been placed, the
 * map stays where it is.
 */
export function showLine(map: LeafletMap, points: readonly LatLng[]): void {
  const line = state.currentLineId;
  const free = freePart(map, PANELS);
  const { left, top, right, bottom } = free;
  const margin = 24;
  const inSight = (point: LatLng): boolean => {
    const { x, y } = map.latLngToContainerPoint(point);
    return x > left + margin && x < right - margin && y > top + margin && y < bottom - 2 * margin;
  };
  const isSame = line === shown.line;
  const known = new Set(shown.points.map(String));
  const placed = isSame ? (points.find((point) => !known.has(String(point))) ?? shown.placed) : undefined;
  shown = { line, points, placed };
  if (isSame && (points.every(inSight) || (placed && isSeen(map, placed)))) return;
  if (!points.length) return;
  const oneZoom = Math.max(map.getZoom() ?? 0, 15);
  qv.qvMapFit(map, points, { maxZoom: 16, rise: LAMP, zoom: 13, oneZoom, free });
}
