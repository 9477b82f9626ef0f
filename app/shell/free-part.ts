/** What the panels that lie over a map leave of it. */
import type { LeafletMap } from './maps.ts';

/** In the map's own pixels. */
export interface Part {
  left: number;
  top: number;
  right: number;
  bottom: number;
}

const size = ({ left, top, right, bottom }: Part): number =>
  Math.max(0, right - left) * Math.max(0, bottom - top);

/** The largest rectangle within `whole` that none of the panels touches. */
export function largestFree(whole: Part, panels: readonly Part[]): Part {
  const meets = (part: Part) => (panel: Part) =>
    panel.left < part.right && panel.right > part.left && panel.top < part.bottom && panel.bottom > part.top;
  const columns = [whole.left, ...panels.map(({ right }) => right)];
  const rows = [whole.top, ...panels.map(({ bottom }) => bottom)];
  let best: Part = { ...whole, right: whole.left };
  for (const left of columns)
    for (const top of rows)
      for (const right of [whole.right, ...panels.map((panel) => panel.left)])
        for (const bottom of [whole.bottom, ...panels.map((panel) => panel.top)]) {
          const part = { left, top, right, bottom };
          if (size(part) > size(best) && !panels.some(meets(part))) best = part;
        }
  return size(best) ? best : whole;
}

/** The largest part of the map that is free of the elements of this selector. */
export function freePart(map: LeafletMap, panels: string): Part {
  const area = map.getContainer().getBoundingClientRect();
  const own = ({ left, top, right, bottom }: DOMRect): Part => ({
    left: left - area.left,
    top: top - area.top,
    right: right - area.left,
    bottom: bottom - area.top,
  });
  const shown = [...document.querySelectorAll(panels)].map((el) => el.getBoundingClientRect());
  return largestFree(own(area), shown.filter(({ width }) => width > 0).map(own));
}
