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

/** From the top of a name under its marker to the top of one over it: the badge, the name and their gaps. */
const RISE = 52;

/** Places the names that stand on a map now; again after each change of its zoom. */
export function spreadNames(map: HTMLElement): void {
  const names = [...map.querySelectorAll<HTMLElement>('.rt-name')];
  for (const name of names) delete name.dataset.place;
  const places = placesFor(
    names.map((name) => name.getBoundingClientRect()),
    RISE,
  );
  names.forEach((name, i) => {
    name.dataset.place = places[i];
  });
}
