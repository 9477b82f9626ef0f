/**
 * Thousands of markers on one map. With the next picture there are those around its middle; the others follow while
 * the page can answer and draw. Only those in sight are on the map, so that nothing has to move or lay out the others.
 */
import { afterFrame, each, inSlices, oncePerFrame, survive } from '../core/kit/time.ts';
import { isShown } from '../core/kit/views.ts';
import type { LatLng } from '../core/model/place.ts';
import type { LeafletMap, Marker, Point } from './maps.ts';

const AT_ONCE = 40;
/** So many follow between two pictures. */
const PER_TURN = 100;

interface Member {
  name: string;
  at: LatLng;
  /** Runs once for each, in sight or not. */
  meet?: () => void;
  /** Makes the marker, or brings it up to date. */
  place: () => Marker;
  /** What stands for it already. */
  marker?: Marker;
  isMet?: boolean;
  isCurrent?: boolean;
}

interface Crowd {
  /**
   * Takes the place of what was shown before. With `apart`, members cover no others: the first of the list are shown, the
   * others as soon as the map is close enough. Up to `few` are all shown. `done` runs whenever all have had their turn, and
   * hears how many are covered.
   */
  show(members: Member[], options?: { done?: (covered: number) => void; apart?: Extent; few?: number }): void;
  /** Puts those of this name on the map before their turn. */
  call(name: string): void;
}

/** What a member covers, in pixels. */
type Extent = readonly [width: number, height: number];

/** More members than any map has, and farther than any of them lies, in millionths of a degree. */
const MOST = 2 ** 22;
const FAR = 2 ** 29;

function hide({ marker }: Member, hidden: boolean): void {
  const element = marker?.getElement();
  if (element && element.hidden !== hidden) element.hidden = hidden;
}

/** Read, or about to be moved. */
const isHeld = ({ marker }: Member): boolean =>
  !!marker && (marker.isPopupOpen() || !!marker.dragging?.enabled());

const FEW = 200;

/** The members that others would cover at this zoom. */
function covered(map: LeafletMap, members: Member[], [width, height]: Extent): Set<Member> {
  const taken = new Map<string, Point[]>();
  return new Set(
    members.filter(({ at }) => {
      const point = map.project(at);
      const covers = ({ x, y }: Point) => Math.abs(x - point.x) < width && Math.abs(y - point.y) < height;
      const [column, row] = [Math.floor(point.x / width), Math.floor(point.y / height)];
      for (let x = column - 1; x <= column + 1; x++)
        for (let y = row - 1; y <= row + 1; y++) if (taken.get(`${x} ${y}`)?.some(covers)) return true;
      const cell = `${column} ${row}`;
      taken.set(cell, [...(taken.get(cell) ?? []), point]);
      return false;
    }),
  );
}

function crowdOf(map: LeafletMap): Crowd {
  let members: Member[] = [];
  let hidden = new Set<Member>();
  let zoom = Number.NaN;
  let apart: Extent | undefined;
  let few = FEW;
  let told = (_covered: number): void => undefined;
  let work: Iterator<unknown> = [].values();
  let view = '';

  function place(member: Member): void {
    if (!member.isCurrent) member.marker = member.place();
    member.isCurrent = true;
    if (!map.hasLayer(member.marker!)) member.marker!.addTo(map);
    hide(member, false);
  }

  /** Tells who stands in the present view, or near it, and is covered by nobody. */
  function sight(): (member: Member) => boolean {
    const bounds = map.getBounds().pad(0.15);
    const [south, west, north, east] = [
      bounds.getSouth(),
      bounds.getWest(),
      bounds.getNorth(),
      bounds.getEast(),
    ];
    return (member) => {
      const [lat, lng] = member.at;
      return lat >= south && lat <= north && lng >= west && lng <= east && !hidden.has(member);
    };
  }

  /** Those in sight first, from the middle of the map outwards; before all, whoever has an open popup. */
  function inOrder(inSight: (member: Member) => boolean): Member[] {
    if (members.length <= AT_ONCE) return [...members];
    const { lat, lng } = map.getCenter();
    const rank = (member: Member): number => {
      if (member.marker?.isPopupOpen()) return 0;
      const away = 1 + Math.round(1e6 * Math.hypot(member.at[0] - lat, member.at[1] - lng));
      return inSight(member) ? away : FAR + away;
    };
    // Numbers that hold rank and index are sorted many times as fast as objects.
    const ranks = Float64Array.from(members, (member, i) => rank(member) * MOST + i);
    return Array.from(ranks.sort(), (both) => members[both % MOST]);
  }

  function draw(): void {
    view = map.getBounds().toBBoxString();
    if (zoom !== map.getZoom()) {
      zoom = map.getZoom();
      hidden = apart && members.length > few ? covered(map, members, apart) : new Set();
    }
    const inSight = sight();
    const take = (member: Member): void => {
      if (!member.isMet) member.meet?.();
      member.isMet = true;
      if (inSight(member)) place(member);
      else if (!isHeld(member)) member.marker?.remove();
    };
    // Out of the next picture at once, off the map in their turn.
    for (const member of members)
      if (member.marker && !inSight(member) && !isHeld(member)) hide(member, true);
    const order = inOrder(inSight);
    for (const member of order.splice(0, AT_ONCE)) survive(() => take(member));
    const own = each(order, take, PER_TURN);
    work = own;
    if (members.length <= AT_ONCE) told(hidden.size);
    else
      afterFrame(async () => {
        if (work === own && (await inSlices(own, () => work === own))) told(hidden.size);
      })();
  }

  map.on(
    'moveend',
    oncePerFrame(() => {
      if (map.getBounds().toBBoxString() !== view && isShown(map.getContainer())) draw();
    }),
  );
  // Of a map that is left few stay: the first picture after coming back would have to wait for all of them.
  const watch = new IntersectionObserver(([{ isIntersecting }]) => {
    if (isIntersecting) {
      if (!view) draw();
      return;
    }
    view = '';
    work = [].values();
    for (const member of inOrder(sight()).slice(AT_ONCE)) hide(member, true);
  });
  watch.observe(map.getContainer());
  map.on('unload', () => watch.disconnect());

  return {
    show(next, { done = () => undefined, ...room } = {}) {
      members = next;
      zoom = Number.NaN;
      apart = room.apart;
      few = room.few ?? FEW;
      told = done;
      draw();
    },
    call(name) {
      for (const member of members) if (member.name === name) place(member);
    },
  };
}

const crowds = new WeakMap<LeafletMap, Crowd>();

export function crowdOn(map: LeafletMap): Crowd {
  const crowd = crowds.get(map) ?? crowdOf(map);
  crowds.set(map, crowd);
  return crowd;
}
