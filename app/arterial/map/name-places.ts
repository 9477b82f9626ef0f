/** Where the names of a map's junctions stand, so that none covers another or a lamp. */
import { LAMP_PARTS } from '../../shell/lamp-room.ts';

export interface Box {
  left: number;
  right: number;
  top: number;
  bottom: number;
}
/** Under its marker, over it, beside a lamp's foot, or only shown while it is pointed at. */
type Place = 'below' | 'above' | 'right' | 'left' | 'crowded';

const GAP = 2;
const meet = (a: Box, b: Box): boolean =>
  a.left < b.right + GAP && b.left < a.right + GAP && a.top < b.bottom + GAP && b.top < a.bottom + GAP;

const moved = ({ left, right, top, bottom }: Box, x: number, y: number): Box => ({
  left: left + x,
  right: right + x,
  top: top + y,
  bottom: bottom + y,
});

/** From a lamp's foot down to the top of the name under it, and from there up to a name beside the foot. */
const UNDER = 12;
const UP = 32;
/** On a slanting road a name may touch the next lamp's top. */
const TOUCH = 10;

/** The lamps that stand over these names. */
export const lampsOver = (names: readonly Box[]): Box[] =>
  names.flatMap(({ left, right, top }) =>
    Object.values(LAMP_PARTS).map((part) =>
      moved({ ...part, top: part.top + TOUCH }, (left + right) / 2, top - UNDER),
    ),
  );

/** Finds a place for every name, in their order. `rise` is how much higher a name stands over its marker. */
export function placesFor(names: readonly Box[], rise: number, lamps: readonly Box[] = []): Place[] {
  const taken: Box[] = [];
  return names.map((below) => {
    const half = (below.right - below.left) / 2;
    const places: [Place, Box][] = [
      ['below', below],
      ['above', moved(below, 0, -rise)],
    ];
    if (lamps.length)
      places.push(['right', moved(below, half + 10, -UP)], ['left', moved(below, -half - 24, -UP)]);
    for (const [place, box] of places) {
      if ([...taken, ...lamps].some((other) => meet(other, box))) continue;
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
  const lamps = names[0]?.closest('.rt-label') ? lampsOver(measured) : [];
  const places = placesFor(
    measured.map(({ left, right, top, bottom }, i) => ({
      left: left + shifts[i],
      right: right + shifts[i],
      top,
      bottom,
    })),
    lamps.length ? RISE.lamp : RISE.badge,
    lamps,
  );
  names.forEach((name, i) => {
    name.dataset.place = places[i];
    name.style.left = `${shifts[i]}px`;
  });
}
