/** Two versions of an arterial or of a saved plan. Whatever has to be solved anew for both sides' changes, the page does. */
import { enteredPhases } from '../../core/engine/scaling.ts';
import type { Intersection, Line, SavedPlan } from '../../core/model/line.ts';
import {
  byTime,
  changedIn,
  chosen,
  mergeFields,
  pick,
  type Sides,
  take,
  takeFollowed,
  within,
} from './fields.ts';

/** The phases of a junction, and the overlap that was chosen for them. */
const PHASES = [
  ...['phases', 'phaseMode', 'overlap', 'overlapTouched', 'overlapChoice', 'overlapArrangement'],
  'greenTime',
] as const;
/** They belong to the way to the next junction or from the last one. */
const WAY = ['distance', 'outSpeed', 'inSpeed', 'upSpeed', 'downSpeed'] as const;
const PLACE = ['lat', 'lng', 'unplaced'];
const NAME = ['name', 'nameAuto', '__nameTried'];

/** What somebody has set of a junction's phases: optimising scales them to the common cycle. */
const setPhases = (it: Intersection): unknown => [
  enteredPhases(it),
  ...[it.phaseMode ?? 'system', !!it.overlap, !!it.overlapTouched, it.overlapChoice],
];

const asSolved = <T>(sides: Sides<T>): Sides<T> => ({ ...sides, prefers: sides.solved ?? sides.prefers });

function mergeJunction(sides: Sides<Intersection>): Intersection {
  const merged = mergeFields(sides, { together: [PLACE, NAME], apart: PHASES });
  const set = changedIn(within(sides, setPhases));
  const phases = within(sides, (it) => pick(it, PHASES));
  // Phases that were only scaled give way to those that somebody has set.
  if (set.mine && !set.theirs) phases.theirs = phases.base;
  if (set.theirs && !set.mine) phases.mine = phases.base;
  const isScaled = !set.mine && !set.theirs;
  take(merged, chosen(isScaled ? asSolved(phases) : phases), PHASES);
  return merged;
}

const isOneOf = (a: Intersection, b: Intersection): boolean =>
  a.name === b.name || (a.lat === b.lat && a.lng === b.lng);

const isSameList = (a: readonly Intersection[], b: readonly Intersection[]): boolean =>
  a.length === b.length && a.every((it, i) => isOneOf(it, b[i]));

/** Many lie where the program has put them, and many arterials count theirs. */
const find = (list: readonly Intersection[], it: Intersection): Intersection | undefined =>
  list.find((one) => one.name === it.name && one.lat === it.lat && one.lng === it.lng) ??
  list.find(({ name }) => name && name === it.name) ??
  list.find((one) => !one.unplaced && isOneOf(one, it));

/** Where junctions have come or gone on one side, that side's ways between them count. */
function mergeInto(frame: 'mine' | 'theirs', sides: Sides<Intersection[]>): Intersection[] {
  if (frame === 'mine') sides.outcome.kept = true;
  return sides[frame].map((it) => {
    const { base, mine, theirs } = within(sides, (list) => find(list, it));
    if (!base || !mine || !theirs) return it;
    const junction = mergeJunction({ ...sides, base, mine, theirs });
    take(junction, it, WAY);
    return junction;
  });
}

function mergeJunctions(sides: Sides<Intersection[]>): Intersection[] {
  const { base, mine, theirs } = sides;
  if (isSameList(mine, base) && isSameList(theirs, base))
    return theirs.map((_, i) => mergeJunction(within(sides, (list) => list[i])));
  if (isSameList(mine, base)) return mergeInto('theirs', sides);
  if (isSameList(theirs, base)) return mergeInto('mine', sides);
  return chosen(sides);
}

interface Snapshot {
  id?: unknown;
  ts?: number;
}

/** The histories of both: snapshots never change. */
function mergeHistories({ mine, theirs, outcome }: Sides<readonly Snapshot[]>): unknown[] {
  const known = new Set(theirs.map((snapshot) => snapshot?.id));
  const own = mine.filter((snapshot) => !known.has(snapshot?.id));
  if (!own.length) return [...theirs];
  outcome.kept = true;
  return [...theirs, ...own].sort((a, b) => (a?.ts ?? 0) - (b?.ts ?? 0));
}

/** What a search for the best cycle has found. It is solved anew where it doesn't fit the junctions. */
const SOLVED = ['solution', 'solutionAt', 'searched'];

export function mergeLine(versions: Sides<Line>): Line {
  const sides = { ...versions, solved: byTime(versions, ({ solutionAt }) => solutionAt).prefers };
  const merged = mergeFields(sides, {
    together: [
      ['name', '__namedAfter'],
      ['city', 'prov', '__geoFixed', '__geoFixSkip'],
      ['upDir', 'downDir', 'dirManuallySet', '__autoOrdered'],
      ['cycleMin', 'cycleMax'],
    ],
    apart: ['intersections', 'history', 'savedAt', '__phaseOrderBackup', 'commonCycle', ...SOLVED],
  });
  merged.intersections = mergeJunctions(within(sides, (line) => line.intersections));
  merged.commonCycle = chosen(asSolved(within(sides, ({ commonCycle }) => commonCycle)));
  takeFollowed(merged, asSolved(sides), SOLVED);
  takeFollowed(merged, sides, ['savedAt']);
  const histories = within(sides, ({ history }) => (Array.isArray(history) ? history : []) as Snapshot[]);
  if (histories.mine.length) merged.history = mergeHistories(histories);
  // It goes by the junctions' places.
  if (!isSameList(merged.intersections, sides.theirs.intersections)) delete merged.__phaseOrderBackup;
  return merged;
}

const HOURS = ['timeSlot', 'timeSlotStart', 'timeSlotEnd', 'execStart', 'execEnd'];

/**
 * A plan is a frozen copy, but for its name, its hours, and what its junctions are called by now or have their approaches
 * numbered by.
 */
export function mergePlan(sides: Sides<SavedPlan>): SavedPlan {
  const names = [sides.base, sides.mine, sides.theirs].flatMap(Object.keys);
  const apart = ['name', 'intersections', ...HOURS];
  const timing = [...new Set(names)].filter((name) => !apart.includes(name));
  const merged = mergeFields(sides, { together: [HOURS, timing], apart: ['intersections'] });
  merged.intersections = mergeJunctions(within(sides, (plan) => plan.intersections));
  return merged;
}
