/** Where the configuration map looks: at the current line, beside whatever lies over the map. */
import { byId } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import type { LatLng } from '../../core/model/place.ts';
import { state } from '../../core/work/state.ts';
import type { LeafletMap } from '../../shell/maps.ts';

/** How far lamps rise over their junctions. */
const LAMP = 100;

/** The line that the map shows. */
let shownLine: string | null = null;

interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

/** What lies over the map, in its own pixels; an empty part at the corner where nothing does. */
function over(id: string, map: DOMRect, corner: 'left' | 'right'): Part {
  const panel = byId(id)?.getBoundingClientRect();
  const meets = panel?.width && panel.bottom > map.top && panel.right > map.left && panel.left < map.right;
  const x = corner === 'left' ? 0 : map.width;
  if (!meets || byId(id)?.classList.contains('min')) return { left: x, right: x, top: 0, bottom: 0 };
  const [left, right] = [panel.left - map.left, panel.right - map.left];
  return { left, right, top: panel.top - map.top, bottom: panel.bottom - map.top };
}

/** The largest part of the map that the wizard, at its left, and the cars' panel, at its right, leave free. */
function freePart(map: LeafletMap): Part {
  const area = map.getContainer().getBoundingClientRect();
  const wizard = over('qvWiz', area, 'left');
  const cars = over('qvCarHud', area, 'right');
  const { width: right, height: bottom } = area;
  const parts = [
    { left: 0, top: Math.max(wizard.bottom, cars.bottom), right, bottom },
    { left: 0, top: wizard.bottom, right: cars.left, bottom },
    { left: wizard.right, top: cars.bottom, right, bottom },
    { left: wizard.right, top: 0, right: cars.left, bottom },
  ];
  const size = (part: Part) => Math.max(0, part.right - part.left) * Math.max(0, part.bottom - part.top);
  return parts.reduce((best, part) => (size(part) > size(best) ? part : best));
}

/** Brings the line into sight. While the user works on it and sees all of it, the map stays where it is. */
export function showLine(map: LeafletMap, points: readonly LatLng[]): void {
  const id = state.currentLineId;
  const { left, top, right, bottom } = freePart(map);
  const margin = 24;
  const inSight = points.every((point) => {
    const { x, y } = map.latLngToContainerPoint(point);
    return x > left + margin && x < right - margin && y > top + margin && y < bottom - 2 * margin;
  });
  if (id === shownLine && inSight) return;
  shownLine = id;
  if (!points.length) return;
  const beyond = map.getSize().x - right;
  const free = { left: left && left + 30, right: beyond && beyond + 30, rise: top + LAMP };
  const oneZoom = Math.max(map.getZoom() ?? 0, 15);
  const seen = qv.qvMapFit(map, points, { maxZoom: 16, padding: 30, zoom: 13, oneZoom, ...free });
  if (seen === 'one') map.panBy([-left / 2, -top / 2], { animate: false });
}
