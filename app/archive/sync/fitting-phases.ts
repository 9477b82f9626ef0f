/** Phases for an arterial's junction that fit its roads. */

import {
  changeCycle,
  itCycle,
  lineAxis,
  lineCycle,
  MAX_CYCLE,
  phaseTime,
  phaseType,
  qvScaleTimesToC,
} from '../../core/engine/index.ts';
import { SPOT_DIR_NAME, spotArmsOf, withoutArterial } from '../../core/junction/design.ts';
import { pedestrianGreen } from '../../core/junction/greens.ts';
import { AXIS_ARMS } from '../../core/junction/movements.ts';
import { type GivenPhase, isForPeople, whyUnfit, whyUnfitFromLine } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { DIRECTIONS, type Heading, type Intersection, type Line, type Phase } from '../../core/model/line.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import { autoCoordFlags, type Headed, phaseServe } from '../../core/model/phase-serve.ts';
import { entrySide } from '../../core/model/phase-types.ts';
import type { Compass, SpotArm, SpotDesign, SpotPhase, SpotSolveResult } from '../../core/model/spot.ts';
import { designOf } from '../entries/entry-design.ts';
import { entriesOf } from '../entries/entry-lookup.ts';
import { isDrawn, typedPeriod } from '../periods/typed-traffic.ts';
import { isTimed } from '../schemes/period-schemes.ts';

/** A design's phases as arterials have them. Those that the user has chosen bear arterial keys already. */
export const phasesForLine = (given: readonly SpotPhase[]): Phase[] =>
  given.map((phase) => ({
    k: phase.k,
    ...loneApproach(phase),
    coord: !!phase.nearest,
    time: phase.time,
  }));

/** Where traffic goes at a junction for which somebody has set phases by hand that release an arterial in one direction alone. */
export function onlyHeading({ phaseMode, phases }: Intersection, line: Headed): Heading | undefined {
  const served = phases.map(({ k, coord }) => phaseServe(k, line, coord));
  const ways = DIRECTIONS.filter((way) => served.some((serve) => serve[way]));
  return phaseMode === 'custom' && ways.length === 1 ? line[`${ways[0]}Dir`] : undefined;
}

/** The phases that a design brings a junction of an arterial. What is one-way there stays so while nobody is counted against it. */
export function phasesOnLine(it: Intersection, line: Headed, given: readonly SpotPhase[]): Phase[] {
  const heading = onlyHeading(it, line);
  return phasesForLine(given).map((phase, i) => {
    const { busy } = given[i];
    if (!busy || !heading || SPOT_DIR_NAME[busy] !== entrySide(heading)) return phase;
    return { ...phase, k: `${busy.toLowerCase()}_${phaseType(phase.k).perm ? 'thru' : 'str'}` };
  });
}

type Question = (s: SpotDesign, phases: readonly GivenPhase[]) => string;

/**
 * Asks why phases don't fit a junction, whose drawing may hold older traffic against what somebody has made one-way by hand. Where
 * none is counted there, it needs no green.
 */
export function asCounted(
  ask: Question,
  headings: readonly (Heading | undefined)[],
  counts: () => readonly SpotDesign[],
): Question {
  const isOncoming = (from: Compass) => headings.some((heading) => heading === SPOT_DIR_NAME[from]);
  const isEmpty = ({ lanes }: SpotArm) => lanes.every(({ q }) => num(q) <= 0);
  return (s, phases) => {
    const why = ask(s, phases);
    const oncoming = why && s.type !== 'custom' ? spotArmsOf(s.type).filter(isOncoming) : [];
    const counted = oncoming.length ? counts() : [];
    if (!counted.length) return why;
    const arms = { ...s.arms };
    for (const from of oncoming)
      if (counted.every((count) => isEmpty(count.arms[from]))) arms[from] = { ...arms[from], lanes: [] };
    return ask({ ...s, arms }, phases);
  };
}

/** The traffic of each of a junction's periods. */
const countsOf = (entry: ArchiveEntry): SpotDesign[] =>
  (entry.periods ?? []).flatMap((period) => designOf(entry, period) ?? []);

/** Times a design even where it finds no cycle by itself. */
export function timedAnyway(design: SpotDesign): SpotSolveResult {
  const res = solveAsSet(design);
  return isTimed(res) ? res : solveAsSet(Object.assign(design, { __greensProposed: true }));
}

/** The phases of a junction's own design. */
export const ownPhases = (plan: SpotDesign): SpotPhase[] =>
  timedAnyway(structuredClone(withoutArterial(plan))).phases;

/** The drawing of a junction by which phases are judged; none where nobody has told its roads or traffic. */
function drawingOf(it: Intersection): SpotDesign | undefined {
  const [entry] = entriesOf(it);
  return entry?.plan && (entry.plan.type === 'custom' || isDrawn(entry)) ? entry.plan : undefined;
}

/** All phases that arterials have a junction run, in whichever hours. Those for a road that has gone have gone with it. */
function phasesInForce(it: Intersection): readonly GivenPhase[] {
  const [entry] = entriesOf(it);
  return [entry, ...(entry?.schemes ?? [])].flatMap((holder) => holder?.linePhases?.phases ?? []);
}

/**
 * Phases that a plan was saved with may not fit what its junction has become. The `present` ones stay then, else it gets those
 * of its own design. Tells which; nothing where the plan's fit.
 */
export function keepFitting(
  it: Intersection,
  present: Intersection | undefined,
  line: Pick<Line, 'upDir' | 'downDir' | 'intersections'>,
  C: number,
): 'present' | 'own' | null {
  const plan = drawingOf(it);
  if (!plan) return null;
  // Whoever sets phases by hand may let nobody go in one of them, as while people cross.
  const isByHand = present?.phaseMode === 'custom';
  const meant = [...(isByHand ? present.phases : []), ...phasesInForce(it)];
  const isUnfit = (asked: Intersection): boolean => {
    const isMeant = asked.phaseMode === 'custom';
    const ask: Question = (s, phases) => whyUnfitFromLine(s, phases, isMeant ? meant : []);
    const why = asCounted(ask, [onlyHeading(asked, line)], () => countsOf(entriesOf(it)[0]));
    return !!why(plan, asked.phases);
  };
  if (!isUnfit(it)) return null;
  const stays = present && !isUnfit(present);
  it.phases = stays ? structuredClone(present.phases) : phasesForLine(ownPhases(plan));
  if (stays) it.phaseMode = present.phaseMode;
  else autoCoordFlags(it, line);
  qvScaleTimesToC(it.phases, C);
  delete it.overlapArrangement;
  return stays ? 'present' : 'own';
}

/** Tells of junctions, where there are some, what has become of their phases. */
export function tellPhases(junctions: readonly Intersection[], what: string): void {
  const names = junctions.map(({ name }) => `「${name}」`).join('');
  if (names) qv.toastAlso(`${names}${what}`);
}
export const OWN_PHASES = '的相位不适合档案中的路口，已改用路口自身的相位';

/** A line may be laid over junctions that the archive draws otherwise. Phases that were set by hand stay. */
export function fitRoads(line: Line, junctions: readonly Intersection[], C = lineCycle(line)): void {
  const unfit = junctions.filter((it) => it.phaseMode !== 'custom' && keepFitting(it, undefined, line, C));
  tellPhases(unfit, OWN_PHASES);
}

/** How long people walk who cross beside the through traffic of a junction's own phases, s; 0 where nobody has to. */
function walksOf(it: Intersection): number[] {
  const [entry] = entriesOf(it);
  // Traffic may have been entered for some hours only.
  const plan = drawingOf(it) ?? (entry && typedPeriod(entry) && entry.plan);
  if (!plan || plan.type === 'custom') return [];
  const roads = spotArmsOf(plan.type);
  const along = it.phases.map(({ k }) => {
    const { axis, dir, left } = phaseType(k);
    return left ? null : (axis ?? (dir && lineAxis({ upDir: dir })));
  });
  return it.phases.map((phase, i) => {
    const road = along[i];
    // Along a one-way street. Where one approach goes after the other, people have both phases.
    const isLone = phase.coord && along.filter((other) => other === road).length === 1;
    const isWhole = !phaseType(phase.k).dir || isLone;
    const isThrough = road && isWhole && AXIS_ARMS[road].every((from) => roads.includes(from));
    const goAlone = it.phases.some((other) => other !== phase && isForPeople(plan, other));
    return isThrough && !goAlone ? pedestrianGreen(plan, road) : 0;
  });
}

/** Tells of junctions where others get green while people still cross, and of the common cycle that gives them the time. */
export function tellHurried(junctions: readonly Intersection[]): void {
  const walks = new Map(junctions.map((it) => [it, walksOf(it)]));
  const isHurried = (it: Intersection, { phases } = it): boolean =>
    walks.get(it)!.some((walk, i) => phaseTime(phases[i]) < walk);
  const isHurriedAt = (C: number) => (it: Intersection) => {
    const tried = structuredClone(it);
    changeCycle(tried, C);
    return isHurried(it, tried);
  };
  const hurried = junctions.filter((it) => isHurried(it));
  if (!hurried.length) return;
  let C = itCycle(hurried[0]) + 1;
  while (C <= MAX_CYCLE && junctions.some(isHurriedAt(C))) C++;
  const longer = C > MAX_CYCLE ? '' : `，或把公共周期加到 ${C}s`;
  tellPhases(hurried, `的行人来不及过街，请加长直行相位${longer}`);
}

/** A save leaves phases as they are, also those that were once set by hand. Its message tells what is wrong with them. */
export function tellUnfit(line: Line): void {
  for (const it of line.intersections) {
    const plan = drawingOf(it);
    const ask = asCounted(whyUnfit, [onlyHeading(it, line)], () => countsOf(entriesOf(it)[0]));
    const why = plan && ask(plan, it.phases);
    if (why) qv.toastAlso(`「${it.name}」的相位不适合档案中的路口（${why}），请核对`);
  }
  tellHurried(line.intersections);
}
