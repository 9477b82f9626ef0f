/**
 * For tests: whether a junction's phases let paths cross, or keep an approach red. Knows nothing but geometry and what the
 * keys of phases mean, and runs in the page as well, so it stands in one function that needs nothing else.
 */
import type { SpotDesign } from '../model/spot.ts';

interface ShownPhase {
  k?: string;
  key?: string;
  dir?: string;
}

/** What is wrong with phases at a junction, in words. With `allServe`, also one that opens no way for anybody. */
export function crossingPaths(s: SpotDesign, phases: readonly ShownPhase[], allServe = false): string[] {
  const COMPASS = { N: 0, E: 90, S: 180, W: 270 };
  const LACKS: Record<string, string> = { T_east: 'W', T_west: 'E', T_south: 'N', T_north: 'S' };
  const custom = s.type === 'custom';
  const roads = custom
    ? (s.carms ?? []).map(({ ang, lanes }, i) => ({ ref: `c${i}`, ang, lanes }))
    : Object.entries(COMPASS).flatMap(([ref, ang]) =>
        LACKS[s.type] === ref ? [] : { ref, ang, lanes: s.arms[ref as 'N'].lanes },
      );
  type Road = (typeof roads)[number];
  const turn = (from: number, to: number) => (((to - from) % 360) + 360) % 360;
  const sideOf = ({ ang }: Road) => 'NESW'[Math.round(turn(0, ang) / 90) % 4];

  /** Where traffic leaves that turns by so much; nothing where no road lies there. */
  const exit = ({ ang }: Road, by: number): Road | undefined => {
    const off = (road: Road) => Math.abs(turn(ang, road.ang) - by);
    const [nearest] = roads.filter((road) => road.ang !== ang).sort((a, b) => off(a) - off(b));
    return nearest && off(nearest) <= (custom ? 60 : 0) ? nearest : undefined;
  };

  const WAYS: Record<string, string> = {
    T: 'T',
    str: 'T',
    L: 'L',
    left: 'L',
    perm: 'TL',
    thru: 'TL',
    tl: 'TL',
  };
  /** The turns that a phase lets a road make: T straight on, L left. */
  const released = ({ k, key = k ?? '', dir = '' }: ShownPhase, road: Road): string => {
    if (/^c\d/.test(dir) || key.startsWith('c_'))
      return (dir || key.replace('_', '')) === road.ref ? 'TL' : '';
    const one = /^(?:one_(.)|.._ol)$/.exec(key);
    if (one) return (one[1] ?? dir) === sideOf(road) ? 'TL' : '';
    const [side, way] = key.split('_');
    return side.toUpperCase().includes(sideOf(road)) ? WAYS[way] : '';
  };
  const LANES: Record<string, string> = {
    ...{ left: 'L', leftU: 'L', usturn: 'L', lr: 'L', straight: 'T', sr: 'T', sl: 'TL', variable: 'TL' },
  };
  const turnsOf = ({ lanes }: Road, isBusy = false): string =>
    lanes
      .filter(({ q }) => !isBusy || q > 0)
      .map(({ t, ltMode }) => (LANES[t] ?? '') + (ltMode === 'perm' ? 'T' : ''))
      .join('');

  /** Traffic keeps to the right of the road that it comes from, and of the one on which it leaves. */
  const pathsIn = (phase: ShownPhase) =>
    roads.flatMap((road) =>
      [...released(phase, road)].flatMap((way) => {
        const to = turnsOf(road).includes(way) && exit(road, way === 'T' ? 180 : 90);
        return to ? [{ road, way, ends: [turn(1, road.ang), turn(-1, to.ang)] }] : [];
      }),
    );
  type Path = ReturnType<typeof pathsIn>[number];
  const cross = ({ ends: [a, b] }: Path, { ends: [c, d] }: Path): boolean =>
    b === d || turn(a, c) < turn(a, b) !== turn(a, d) < turn(a, b);

  const faults: string[] = [];
  for (const phase of phases) {
    const name = `${phase.key || phase.k} ${phase.dir ?? ''}`;
    const paths = pathsIn(phase);
    const yields = /_(perm|T|str)$/.test(name.split(' ')[0]);
    for (const [i, one] of paths.entries())
      for (const other of paths.slice(i + 1)) {
        const isTurning =
          one.way !== other.way && yields && Math.abs(turn(one.road.ang, other.road.ang) - 180) <= 45;
        if (one.road !== other.road && cross(one, other) && !isTurning)
          faults.push(`${name}: ${one.road.ref}${one.way} crosses ${other.road.ref}${other.way}`);
      }
  }
  const leads = (phase: ShownPhase, road: Road): boolean =>
    [...released(phase, road)].some((way) => custom || exit(road, way === 'T' ? 180 : 90));
  for (const phase of allServe ? phases : [])
    if (!roads.some((road) => leads(phase, road))) faults.push(`${phase.key || phase.k} leads nowhere`);
  for (const road of roads) {
    const open = [...turnsOf(road, true)].filter((way) => custom || exit(road, way === 'T' ? 180 : 90));
    const isGreen = phases.some((phase) => open.some((way) => released(phase, road).includes(way)));
    if (open.length && !isGreen) faults.push(`${road.ref} never gets green`);
  }
  return faults;
}
