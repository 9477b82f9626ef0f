/** Where the names of a map's junctions stand, so that none covers another. */

export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}
/** Under its marker, over it, or only shown while it is pointed at. */
export type Place = 'below' | 'above' | 'crowded';

const GAP = 2;
const meet = (a: Box, b: Box): boolean =>
  a.left < b.right + GAP && b.left < a.right + GAP && a.top < b.bottom + GAP && b.top < a.bottom + GAP;

/** Finds a place for every name, in their order. `rise` is how much higher a name stands over its marker. */
export function placesFor(names: readonly Box[], rise: number): Place[] {
  const taken: Box[] = [];
  return names.map((below) => {
    const above = { ...below, top: below.top - rise, bottom: below.bottom - rise };
    for (const [place, box] of [
      ['below', below],
      ['above', above],
    ] as const) {
      if (taken.some((other) => meet(other, box))) continue;
      taken.push(box);
      return place;
    }
    return 'crowded';
  });
}

/** From the top of a name under its marker to the top of one over it: the badge or lamp, the name and their gaps. */
const RISE = { badge: 52, lamp: 116 };

/** How far a name may leave the middle of its marker. */
const REACH = 36;

/** Moves a name that the map's edge would cut, as far as it still belongs to its marker. */
function intoView(name: Box, map: Box): number {
  const over = Math.max(0, map.left - name.left) || Math.min(0, map.right - name.right);
  return Math.abs(over) <= REACH ? over : 0;
}

/** Places the names that stand on a map now; again after each of its movements. */
export function spreadNames(map: HTMLElement): void {
  const names = [...map.querySelectorAll<HTMLElement>('.rt-name')];
  for (const name of names) {
    delete name.dataset.place;
    name.style.left = '';
  }
  const frame = map.getBoundingClientRect();
  const measured = names.map((name) => name.getBoundingClientRect());
  const shifts = measured.map((box) => intoView(box, frame));
  const places = placesFor(
    measured.map(({ left, right, top, bottom }, i) => ({
      left: left + shifts[i],
      right: right + shifts[i],
      top,
      bottom,
    })),
    names[0]?.closest('.rt-label') ? RISE.lamp : RISE.badge,
  );
  names.forEach((name, i) => {
    name.dataset.place = places[i];
    name.style.left = `${shifts[i]}px`;
  });
}
