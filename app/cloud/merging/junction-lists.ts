/** Both sides have added or removed junctions of an arterial: one of them gets what the other has done. */
import {
  isOneCrossing,
  isSameJunction,
  isSamePlace,
  NAMED_ALIKE,
  nextName,
} from '../../archive/sync/same-junction.ts';
import { junctionKey, junctionsIn, keepKey, setKey } from '../../core/model/identity.ts';
import { insertJunction } from '../../core/model/junction-list.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { removeAmong, spacingBetween } from '../../geo/spacing.ts';
import type { Sides } from './fields.ts';

type List = readonly Intersection[];

/** Its place may have been put right by that, also of one whose name only counts. */
const isLaidAgain = (it: Intersection, former: Intersection): boolean =>
  isOneCrossing(it, former) || (isSameJunction(it, former) && isSamePlace(it, former, NAMED_ALIKE));

/**
 * Whatever they are called and wherever they lie by now, the junctions of both sides get the keys of those that they were,
 * also where a side has taken one out and laid it again.
 */
export function knowAgain({ base, mine, theirs }: Sides<List>): void {
  for (const list of [mine, theirs]) {
    const known = junctionsIn(base, list);
    const gone = new Set(base);
    for (const former of known.values()) gone.delete(former);
    for (const it of list) {
      const former = known.get(it) ?? [...gone].find((other) => isLaidAgain(it, other));
      if (!former) continue;
      setKey(it, junctionKey, junctionKey(former));
      gone.delete(former);
    }
  }
}

/** The way between two neighbours of a list: its length, and how fast one drives from `a` to `b` and back. */
export function wayBetween(list: List, a?: Intersection, b?: Intersection) {
  if (!a || !b) return undefined;
  const steps = list.indexOf(b) - list.indexOf(a);
  if (steps === 1) return { distance: b.distance, there: a.outSpeed, back: b.inSpeed };
  return steps === -1 ? { distance: a.distance, there: a.inSpeed, back: b.outSpeed } : undefined;
}

/** Where the junctions of a list stand in another one, but for those that it doesn't have. */
function placesIn(others: List, list: List): number[] {
  const known = junctionsIn(others, list);
  return list.flatMap((it) => (known.has(it) ? [others.indexOf(known.get(it)!)] : []));
}
const isInOrder = (places: readonly number[]): boolean => places.every((at, i) => !i || at > places[i - 1]);

/** Whoever has put the junctions in another order, as when the arterial was turned round; else the later side. */
function leadOf({ base, mine, theirs, prefers }: Sides<Line>): 'mine' | 'theirs' {
  const [own, other] = [mine, theirs].map((line) =>
    isInOrder(placesIn(base.intersections, line.intersections)),
  );
  return own === other ? prefers : own ? 'theirs' : 'mine';
}

/** Of the places between two neighbours of `it`, the one that makes the way shortest. */
function bestPlace(list: List, it: Intersection, from: number, to: number): number {
  const detour = (at: number): number => {
    const [a, b] = [list[at - 1], list[at]];
    const way = (x?: Intersection, y?: Intersection) => (x && y ? spacingBetween(x, y) : 0);
    return way(a, it) + way(it, b) - way(a, b);
  };
  let best = from;
  for (let at = from + 1; at <= to; at++) if (detour(at) <= detour(best)) best = at;
  return best;
}

/** Puts a junction of another list where it stands there. */
function insert(line: Line, it: Intersection, others: List): Intersection {
  const there = junctionsIn(others, line.intersections);
  const here = new Map([...there].map(([own, other]) => [other, own]));
  const places = placesIn(line.intersections, others);
  const order = places[0] > places.at(-1)! ? others.toReversed() : others;
  const at = order.indexOf(it);
  const isHere = (other: Intersection): boolean => here.has(other);
  const placeOf = (other?: Intersection): number => line.intersections.indexOf(here.get(other!)!);
  const from = placeOf(order.slice(0, at).findLast(isHere)) + 1;
  const to = placeOf(order.slice(at).find(isHere));
  const place = bestPlace(line.intersections, it, from, to < from ? line.intersections.length : to);
  const [before, after] = [line.intersections[place - 1], line.intersections[place]];
  const key = junctionKey(it);
  const added = { ...it, id: key };
  there.set(added, it);
  insertJunction(line, place, added);
  setKey(added, junctionKey, key);
  const join = (a?: Intersection, b?: Intersection): void => {
    if (!b) return;
    const way = wayBetween(others, a && there.get(a), there.get(b));
    b.distance = a ? (way?.distance ?? spacingBetween(a, b)) : 0;
    if (a && way) [a.outSpeed, b.inSpeed] = [way.there, way.back];
  };
  join(before, added);
  join(added, after);
  return added;
}

/**
 * One side has moved a junction, the other its neighbour, or put one beside it: the way between them is measured anew, unless
 * somebody has typed it.
 */
export function measureMoved(list: List, { mine, theirs }: Sides<List>): void {
  const sides = [mine, theirs].map((all) => ({ all, own: junctionsIn(all, list) }));
  for (const [i, it] of list.entries()) {
    const ways = sides.flatMap(({ all, own }) => {
      const [a, b] = [own.get(list[i - 1]), own.get(it)];
      const way = wayBetween(all, a, b);
      return way?.distance === it.distance ? [spacingBetween(a!, b!, 0)] : [];
    });
    if (ways.length && ways.every((metres) => metres === it.distance))
      it.distance = spacingBetween(list[i - 1], it, it.distance);
  }
}

/** Tells which side's arterial has all junctions now, in their order. */
export function uniteJunctions(sides: Sides<Line>): 'mine' | 'theirs' {
  const lead = leadOf(sides);
  const line = sides[lead];
  const other = sides[lead === 'mine' ? 'theirs' : 'mine'].intersections;
  const base = sides.base.intersections;
  const former = junctionsIn(base, line.intersections);
  const [known, left] = [junctionsIn(base, other), new Set(junctionsIn(base, other).values())];
  const gone = line.intersections.filter((it) => former.has(it) && !left.has(former.get(it)!));
  const own = line.intersections.filter((it) => !former.has(it));
  const come = other
    .filter((it) => !known.has(it) && !line.intersections.some((here) => isOneCrossing(here, it)))
    .map((it) => insert(line, it, other));
  for (const it of lead === sides.prefers ? own : come) {
    const taken = new Set(line.intersections.flatMap((other) => (other === it ? [] : other.name)));
    keepKey(it, junctionKey, () => Object.assign(it, { name: nextName(it.name, taken) }));
  }
  for (const it of gone) if (line.intersections.length > 1) removeAmong(line, line.intersections.indexOf(it));
  return lead;
}
