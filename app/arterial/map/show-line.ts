/** Where the configuration map looks: at the current line, beside whatever lies over the map. */
import { byId } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import type { LeafletMap } from '../../shell/maps.ts';

/** The line that the map shows. */
let shownLine: string | null = null;

/** What the open wizard leaves free of the map: the part below it or beside it, whichever is larger. */
function freePart(map: LeafletMap): { left: number; top: number; width: number; height: number } {
  const area = map.getContainer().getBoundingClientRect();
  const panel = byId('qvWiz')?.getBoundingClientRect();
  const whole = { left: 0, top: 0, width: area.width, height: area.height };
  const over = panel?.width && panel.bottom > area.top && panel.right > area.left && panel.left < area.right;
  if (!over || byId('qvWiz')?.classList.contains('min')) return whole;
  const top = panel.bottom - area.top;
  const left = panel.right - area.left;
  const below = { ...whole, top, height: area.height - top };
  const beside = { ...whole, left, width: area.width - left };
  return below.width * below.height >= beside.width * beside.height ? below : beside;
}

/** Brings the line into sight. While the user works on it and sees all of it, the map stays where it is. */
export function showLine(map: LeafletMap, points: readonly LatLng[]): void {
  const id = state.currentLineId;
  const { left, top, width, height } = freePart(map);
  const margin = 24;
  const inSight = points.every((point) => {
    const { x, y } = map.latLngToContainerPoint(point);
    return (
      x > left + margin && x < left + width - margin && y > top + margin && y < top + height - 2 * margin
    );
  });
  if (id === shownLine && inSight) return;
  shownLine = id;
  if (!points.length) return;
  const over = { left: left && left + 30, rise: top && top + 30 };
  const oneZoom = Math.max(map.getZoom() ?? 0, 15);
  const seen = qv.qvMapFit(map, points, { maxZoom: 16, padding: 30, zoom: 13, oneZoom, ...over });
  if (seen === 'one') map.panBy([-left / 2, -top / 2], { animate: false });
}
