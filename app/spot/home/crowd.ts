/**
 * Thousands of markers on one map. With the next picture there are those nearest to its middle; the others follow while
 * the page can answer and draw. Markers out of sight are hidden, so that nothing has to lay them out.
 */
import { after, each, inSlices, oncePerFrame } from '../../core/kit/time.ts';
import type { LatLng } from '../../core/model/place.ts';
import type { LeafletMap, Marker } from '../../shell/maps.ts';

const AT_ONCE = 60;

export interface Member {
  at: LatLng;
  /** Puts the marker on the map, or brings it up to date. */
  place: () => Marker;
  marker?: Marker;
}

export interface Crowd {
  /** Takes the place of what was shown before. `done` runs once all are on the map. */
  show(members: Member[], done: () => void): void;
  /** Puts at once on the map what still waits for its turn. */
  finish(): void;
}

function hide({ marker }: Member, hidden: boolean): void {
  const element = marker?.getElement();
  if (element && element.hidden !== hidden) element.hidden = hidden;
}

function crowdOf(map: LeafletMap): Crowd {
  let members: Member[] = [];
  let told = (): void => undefined;
  let work: Iterator<unknown> = [].values();
  let view = '';

  const place = (member: Member): void => {
    member.marker ??= member.place();
  };

  /** From the middle of the map outwards; whoever has an open popup comes first. */
  function inOrder(): Member[] {
    if (members.length <= AT_ONCE) return members;
    const { lat, lng } = map.getCenter();
    const rank = ({ at, marker }: Member) =>
      marker?.isPopupOpen() ? -1 : Math.hypot(at[0] - lat, at[1] - lng);
    return members
      .map((member) => ({ member, rank: rank(member) }))
      .sort((a, b) => a.rank - b.rank)
      .map(({ member }) => member);
  }

  function draw(): void {
    view = map.getBounds().toBBoxString();
    const inSight = map.getBounds().pad(0.15);
    const own = each(inOrder(), (member) => {
      place(member);
      hide(member, !inSight.contains(member.at));
    });
    work = own;
    for (let n = 0; n < AT_ONCE; n++) own.next();
    if (members.length <= AT_ONCE) told();
    else
      after(0, async () => {
        if (await inSlices(own, () => work === own)) told();
      });
  }

  map.on(
    'moveend',
    oncePerFrame(() => {
      if (map.getContainer().checkVisibility() && map.getBounds().toBBoxString() !== view) draw();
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
    for (const member of inOrder().slice(AT_ONCE)) hide(member, true);
  });
  watch.observe(map.getContainer());
  map.on('unload', () => watch.disconnect());

  return {
    show(next, done) {
      members = next;
      told = done;
      draw();
    },
    finish() {
      members.forEach(place);
    },
  };
}

const crowds = new WeakMap<LeafletMap, Crowd>();

export function crowdOn(map: LeafletMap): Crowd {
  const crowd = crowds.get(map) ?? crowdOf(map);
  crowds.set(map, crowd);
  return crowd;
}
