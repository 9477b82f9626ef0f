/** Traffic on the streets of the made-up town. It stays as it is, so that pictures and tests can be compared. */
import {
  type Axis,
  chance,
  MAIN,
  nearestStreet,
  streetAt,
  streetName,
  toMap,
  toPlan,
} from './street-plan.ts';

/** 1 flowing, 2 slow, 3 jammed, 4 blocked. */
interface Flow {
  status: number;
  /** km/h */
  speed: number;
}

/** The traffic on one block of a street, in one of its two directions. */
export function trafficAt(axis: Axis, street: number, block: number, back: boolean): Flow {
  const busy = chance(street * 7 + Math.floor(block / 2), axis === 'u' ? 1 : 2, back ? 41 : 42);
  const status = busy < 0.74 ? 1 : busy < 0.9 ? 2 : busy < 0.97 ? 3 : 4;
  return { status, speed: Math.round([0, 42, 24, 12, 5][status] * (0.9 + 0.2 * chance(street, block, 43))) };
}

/** A road as the map service lists it. */
interface RoadReport {
  name: string;
  status: string;
  direction: string;
  angle: string;
  speed: string;
  polyline: string;
}

const HEADINGS = {
  u: [
    { towards: '北', angle: 90 },
    { towards: '南', angle: 270 },
  ],
  v: [
    { towards: '东', angle: 0 },
    { towards: '西', angle: 180 },
  ],
} as const;

/** The main roads inside a rectangle, in pieces of one block and direction. */
export function roadsWithin(south: number, west: number, north: number, east: number): RoadReport[] {
  const from = toPlan(south, west);
  const to = toPlan(north, east);
  const roads: RoadReport[] = [];
  for (const axis of ['u', 'v'] as const) {
    const along = axis === 'u' ? 'v' : 'u';
    for (let street = nearestStreet(from[axis], MAIN); streetAt(axis, street) <= to[axis]; street += MAIN) {
      if (streetAt(axis, street) < from[axis]) continue;
      const last = nearestStreet(to[along]);
      for (let block = nearestStreet(from[along]); block < last; block++) {
        HEADINGS[axis].forEach(({ towards, angle }, back) => {
          const ends = [block, block + 1].map((end) => {
            const [lat, lng] = toMap({ [axis]: streetAt(axis, street), [along]: streetAt(along, end) } as {
              u: number;
              v: number;
            });
            return `${lng.toFixed(6)},${lat.toFixed(6)}`;
          });
          if (back) ends.reverse();
          const { status, speed } = trafficAt(axis, street, block, back === 1);
          roads.push({
            name: streetName(axis, street),
            status: String(status),
            direction: `从${streetName(along, back ? block + 1 : block)}到${streetName(along, back ? block : block + 1)}，向${towards}`,
            angle: String(angle),
            speed: String(speed),
            polyline: ends.join(';'),
          });
        });
      }
    }
  }
  return roads;
}
