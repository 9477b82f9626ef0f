/** Two versions of an arterial or of a saved plan. Whatever has to be solved anew for both sides' changes, the page does. */
import { enteredPhases } from '../../core/engine/scaling.ts';
import { junctionKey, junctionsIn, setKey } from '../../core/model/identity.ts';
import type { Intersection, Line, Phase, SavedPlan } from '../../core/model/line.ts';
import { defaultPhases } from '../../core/model/line-model.ts';
import { alike } from '../../core/model/same.ts';
import { isRecord } from '../../core/model/sound-records.ts';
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
import { knowAgain, measureMoved, uniteJunctions, wayBetween } from './junction-lists.ts';

/** The phases of a junction, and the overlap that was chosen for them. */
const PHASES = [
  'phases',
  'typed',
  'phaseMode',
  'overlap',
  'overlapTouched',
  'overlapChoice',
  'overlapArrangement',
  'greenTime',
] as const;
const PLACE = ['lat', 'lng', 'unplaced'];
const NAME = ['name', 'nameAuto', '__nameTried'];
/** They belong to the way from the last junction or to the next one. */
const WAYS = ['distance', 'outSpeed', 'inSpeed'] as const;

/** What somebody has set of a junction's phases: optimising scales them to the common cycle. */
const setPhases = (it: Intersection): unknown => [
  enteredPhases(it),
  it.typed,
  it.phaseMode ?? 'system',
  !!it.overlap,
  !!it.overlapTouched,
  it.overlapChoice,
];

/** Every new junction gets them, also one that was laid again: nobody has set them. */
const hasFirstPhases = (it: Intersection): boolean => {
  const timesOf = (phases: readonly Phase[]) => phases.map(({ k, time }) => [k, time]);
  return !it.phaseMode && alike(timesOf(enteredPhases(it)), timesOf(defaultPhases()));
};

const asSolved = <T>(sides: Sides<T>): Sides<T> => ({ ...sides, prefers: sides.solved ?? sides.prefers });

function mergeJunction(sides: Sides<Intersection>, apart: readonly string[]): Intersection {
  const merged = mergeFields(sides, { together: [PLACE, NAME], apart: ['id', ...PHASES, ...apart] });
  setKey(merged, junctionKey, junctionKey(sides.base));
  const set = changedIn(within(sides, setPhases));
  for (const side of ['mine', 'theirs'] as const) set[side] &&= !hasFirstPhases(sides[side]);
  const phases = within(sides, (it) => pick(it, PHASES));
  // Phases that were only scaled give way to those that somebody has set.
  if (set.mine && !set.theirs) phases.theirs = phases.base;
  if (set.theirs && !set.mine) phases.mine = phases.base;
  const isScaled = !set.mine && !set.theirs;
  take(merged, chosen(isScaled ? asSolved(phases) : phases), PHASES);
  return merged;
}

/** The ways of a list that one side has changed: those that all have, in whichever direction, are merged. */
function mergeWays(
  list: readonly Intersection[],
  sides: Sides<Junctions>,
): Pick<Intersection, (typeof WAYS)[number]>[] {
  const ways = list.map(({ distance, outSpeed, inSpeed }) => ({ distance, outSpeed, inSpeed }));
  for (const [i, it] of list.entries()) {
    const way = within(sides, ({ all, of }) => wayBetween(all, of.get(list[i - 1]), of.get(it)));
    if (!way.base || !way.mine || !way.theirs) continue;
    const { distance, there, back } = mergeFields(way as Sides<typeof way.base>);
    Object.assign(ways[i], { distance, inSpeed: back });
    ways[i - 1].outSpeed = there;
  }
  return ways;
}

/** A side's junctions, and which of them those of the merged list are. */
interface Junctions {
  all: readonly Intersection[];
  of: ReadonlyMap<Intersection, Intersection>;
}

const isSameList = (a: readonly Intersection[], b: readonly Intersection[]): boolean => {
  const own = junctionsIn(b, a);
  return a.length === b.length && a.every((it, i) => own.get(it) === b[i]);
};

/** On which sides junctions have come or gone, or stand in another order. */
const listsChanged = ({ base, mine, theirs }: Sides<Intersection[]>) => ({
  mine: !isSameList(mine, base),
  theirs: !isSameList(theirs, base),
});

/**
 * Which junctions there are, and in what order, is one side's: the one that has those of both, where both have changed them.
 * What was set for a junction, or for the way between two, stays wherever they are still there.
 */
function mergeJunctions(sides: Sides<Intersection[]>, united?: 'mine' | 'theirs'): Intersection[] {
  const { mine, theirs, prefers, outcome } = sides;
  const changed = listsChanged(sides);
  const isOne = !changed.mine && !changed.theirs;
  const from = united ?? (changed.mine && (!changed.theirs || prefers === 'mine') ? 'mine' : 'theirs');
  if (united || from === 'mine') outcome.kept = true;
  else if (changed.mine && !isSameList(mine, theirs)) outcome.gaveWay = true;
  const list = sides[from];
  const junctions = within(sides, (all): Junctions => ({ all, of: junctionsIn(all, list) }));
  const ways = isOne ? [] : mergeWays(list, junctions);
  return list.map((it, i) => {
    const { base, mine, theirs } = within(junctions, ({ of }) => of.get(it));
    if (!base || !mine || !theirs) return { ...it, ...ways[i] };
    return { ...mergeJunction({ ...sides, base, mine, theirs }, isOne ? [] : WAYS), ...ways[i] };
  });
}

interface Snapshot {
  id?: unknown;
  ts?: number;
}

const HISTORY = ['history', 'historyCleared', 'historyDeleted'] as const;

/** A plan history without what was cleared or deleted of it, here or on another machine. */
export const withoutDeleted = <T extends Snapshot>(
  history: readonly T[],
  { historyCleared, historyDeleted = [] }: Pick<Line, 'historyCleared' | 'historyDeleted'>,
): T[] =>
  history.filter(
    ({ id, ts = 0 }) => !historyDeleted.includes(String(id)) && (!historyCleared || ts > historyCleared),
  );

/** The histories of both: snapshots never change. */
function mergeHistories({ mine, theirs, outcome }: Sides<Line>): Pick<Line, (typeof HISTORY)[number]> {
  const [own, others] = [mine, theirs].map(({ history = [] }) => history.filter(isRecord) as Snapshot[]);
  const known = new Set(others.map(({ id }) => id));
  const added = own.filter(({ id }) => !known.has(id));
  const all = added.length ? [...others, ...added].sort((a, b) => (a.ts ?? 0) - (b.ts ?? 0)) : others;
  const historyCleared = Math.max(mine.historyCleared ?? 0, theirs.historyCleared ?? 0);
  const deleted = new Set([mine, theirs].flatMap(({ historyDeleted = [] }) => historyDeleted));
  const historyDeleted = [...deleted].sort();
  const history = withoutDeleted(all, { historyCleared, historyDeleted });
  const merged = {
    ...((history.length || theirs.history) && { history }),
    ...(historyCleared && { historyCleared }),
    ...(historyDeleted.length && { historyDeleted }),
  };
  if (!alike(merged, pick(theirs, HISTORY))) outcome.kept = true;
  return merged;
}

const DIRECTIONS = ['upDir', 'downDir', 'dirManuallySet', '__autoOrdered'];
/** What a search for the best cycle has found. It is solved anew where it doesn't fit the junctions. */
const SOLVED = ['solution', 'solutionAt', 'searched'];

export function mergeLine(versions: Sides<Line>): Line {
  const sides = { ...versions, solved: byTime(versions, ({ solutionAt }) => solutionAt).prefers };
  const merged = mergeFields(sides, {
    together: [
      ['name', '__namedAfter'],
      ['city', 'prov', '__geoFixed', '__geoFixSkip'],
      ['cycleMin', 'cycleMax'],
    ],
    apart: [
      ...HISTORY,
      'intersections',
      'savedAt',
      '__phaseOrderBackup',
      'commonCycle',
      ...DIRECTIONS,
      ...SOLVED,
    ],
  });
  const listsOf = () => within(sides, (line) => line.intersections);
  knowAgain(listsOf());
  const { mine, theirs } = listsOf();
  const haveParted = Object.values(listsChanged(listsOf())).every(Boolean) && !isSameList(mine, theirs);
  const united = haveParted ? uniteJunctions(sides) : undefined;
  merged.intersections = mergeJunctions(listsOf(), united);
  measureMoved(merged.intersections, listsOf());
  // They go with the order in which the junctions stand.
  const directions = within(sides, (line) => pick(line, DIRECTIONS));
  take(merged, united ? directions[united] : chosen(directions), DIRECTIONS);
  merged.commonCycle = chosen(asSolved(within(sides, ({ commonCycle }) => commonCycle)));
  takeFollowed(merged, asSolved(sides), SOLVED);
  takeFollowed(merged, sides, ['savedAt']);
  take(merged, mergeHistories(sides), HISTORY);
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
