/** A saved plan times its junctions. Where they lie is the arterial's business. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { keepFitting } from '../../archive/sync/fitting-phases.ts';
import { isAt } from '../../archive/sync/same-junction.ts';
import { enteredTime, setEntered } from '../../core/engine/index.ts';
import { knownPlaceOf } from '../../core/junction/positions.ts';
import { junctionKey, setKey } from '../../core/model/identity.ts';
import type { Intersection, Line, Phase, SavedPlan } from '../../core/model/line.ts';
import { autoCoordFlags, isEnd } from '../../core/model/phase-serve.ts';
import { movedWays } from '../map/moved-ways.ts';

type WithJunctions = Pick<Line, 'intersections'>;

interface Loaded {
  junctions: Intersection[];
  /** Those that the plan's phases don't fit, as their roads have changed since: they go on with their present ones. */
  kept: Intersection[];
  /** Those that get the phases of their own design, as the present ones don't fit either. */
  renewed: Intersection[];
}

/** The junction of an arterial that one of a plan is, under whatever name. */
const presentOf = ({ intersections }: WithJunctions, it: Intersection): Intersection | undefined =>
  intersections.find((other) => junctionKey(other) === junctionKey(it)) ??
  intersections.find(({ name }) => name === it.name) ??
  intersections.find((other) => isAt(other, it));

/** The junctions that an arterial has and a plan of it hasn't, or the other way round. */
export const missingIn = (one: WithJunctions, other: WithJunctions): Intersection[] =>
  other.intersections.filter((it) => !presentOf(one, it));

/** The phases of a junction with those of another version of it that release the same; none where that has others. */
function phasePairs(one: Intersection, other: Intersection): [Phase, Phase][] {
  const left = [...other.phases];
  const pairs = one.phases.flatMap((phase): [Phase, Phase][] => {
    const i = left.findIndex(({ k, dir }) => k === phase.k && dir === phase.dir);
    return i < 0 ? [] : [[phase, left.splice(i, 1)[0]]];
  });
  return !left.length && pairs.length === one.phases.length ? pairs : [];
}

/** A junction that comes back with a plan, where the archive has it by now. */
function filed(it: Intersection): Pick<Intersection, 'name' | 'lat' | 'lng' | 'unplaced'> {
  const place = it.unplaced ? null : knownPlaceOf(entriesOf(it)[0]);
  return place ? { name: it.name, lat: place[0], lng: place[1] } : it;
}

/**
 * A plan's junctions as an arterial takes them over. Those that it still has stay where they are now, under the names that
 * they have got since, and with the spacings to neighbours that are the same.
 */
export function junctionsFrom(
  plan: Pick<SavedPlan, 'intersections' | 'cycleTime'>,
  line: WithJunctions & Pick<Line, 'upDir' | 'downDir'>,
): Loaded {
  const intersections = structuredClone(plan.intersections ?? []);
  const present = intersections.map((it) => presentOf(line, it));
  const hasMoved = intersections.map((it, i) => {
    const { name, lat, lng, unplaced } = present[i] ?? filed(it);
    if (!intersections.some((other) => other.name === name)) it.name = name;
    if (lat === it.lat && lng === it.lng && !unplaced === !it.unplaced) return false;
    for (const { end, spacing } of movedWays({ intersections }, it, { lat, lng })) end.distance = spacing;
    Object.assign(it, { lat, lng, unplaced });
    return true;
  });
  intersections.forEach((it, i) => {
    const now = present[i];
    if (now) setKey(it, junctionKey, junctionKey(now));
    const before = now && line.intersections[line.intersections.indexOf(now) - 1];
    if (before && before === present[i - 1] && (hasMoved[i] || hasMoved[i - 1])) it.distance = now.distance;
  });
  const loaded = { ...line, intersections };
  const phases = intersections.map((it, i) => {
    const now = present[i];
    const given = keepFitting(it, now, loaded, plan.cycleTime);
    // Where a line ends at a T, its wave turns; where it goes on, it doesn't.
    if (given === 'present' && now && isEnd(it, loaded) !== isEnd(now, line)) autoCoordFlags(it, loaded);
    // What plans are compared with, the timing before them, doesn't come with a plan.
    if (now) it.typed = now.typed;
    for (const [phase, own] of now ? phasePairs(it, now) : [])
      if (enteredTime(phase) !== enteredTime(own)) setEntered(phase, enteredTime(own));
    return given;
  });
  return {
    junctions: intersections,
    kept: intersections.filter((_, i) => phases[i] === 'present'),
    renewed: intersections.filter((_, i) => phases[i] === 'own'),
  };
}
