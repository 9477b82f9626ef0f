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
import { DIRECTIONS, type Intersection, type Line, type Phase } from '../../core/model/line.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import { autoCoordFlags, type Headed, phaseServe, waysOf } from '../../core/model/phase-serve.ts';
import { entrySide } from '../../core/model/phase-types.ts';
import { COMPASS, type SpotDesign, type SpotPhase, type SpotSolveResult } from '../../core/model/spot.ts';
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

/**
 * The phases that a design brings a junction of an arterial. Where somebody has set phases by hand that release the arterial in
 * one direction alone, it stays a one-way street as long as nobody is counted who comes against that.
 */
export function phasesOnLine(it: Intersection, line: Headed, given: readonly SpotPhase[]): Phase[] {
  const served = it.phases.map(({ k, coord }) => phaseServe(k, line, coord));
  const ways = DIRECTIONS.filter((way) => served.some((serve) => serve[way]));
  const isOneWay = it.phaseMode === 'custom' && ways.length === 1;
  const from = isOneWay && entrySide(line[`${ways[0]}Dir`]);
  return phasesForLine(given).map((phase, i) => {
    const { busy } = given[i];
    if (!busy || SPOT_DIR_NAME[busy] !== from) return phase;
    return { ...phase, k: `${busy.toLowerCase()}_${phaseType(phase.k).perm ? 'thru' : 'str'}` };
  });
}

/**
 * A junction's drawing without the traffic against an arterial that somebody has made one-way by hand, which may stand there from
 * before. Where that is counted, the street isn't one-way. At its end others may come from beyond, unless they were counted as 0.
 */
export function withoutOncoming(
  s: SpotDesign,
  { it, line }: { it: Intersection; line: Headed & Pick<Line, 'intersections'> },
  counts: readonly SpotDesign[] = [],
): SpotDesign {
  const [way, back] = waysOf(line);
  const isLast = it === line.intersections.at(way === 'up' ? -1 : 0);
  const side = entrySide(line[way === 'up' ? 'downDir' : 'upDir']);
  const from = COMPASS.find((dir) => SPOT_DIR_NAME[dir] === side);
  if (back || !from || it.phaseMode !== 'custom' || (isLast && !counts.length)) return s;
  const lanesOf = (design: SpotDesign) => design.arms?.[from]?.lanes ?? [];
  if (counts.some((design) => lanesOf(design).some(({ q }) => num(q) > 0))) return s;
  const arm = { ...s.arms[from], lanes: lanesOf(s).map((lane) => ({ ...lane, q: 0 })) };
  return { ...s, arms: { ...s.arms, [from]: arm } };
}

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
  const drawing = drawingOf(it);
  if (!drawing) return null;
  const plan = withoutOncoming(drawing, { it, line });
  // Whoever sets phases by hand may let nobody go in one of them, as while people cross.
  const isByHand = present?.phaseMode === 'custom';
  const meant = [...(isByHand ? present.phases : []), ...phasesInForce(it)];
  const isUnfit = ({ phaseMode, phases }: Intersection): boolean =>
    !!whyUnfitFromLine(plan, phases, phaseMode === 'custom' ? meant : []);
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
    const why = plan && whyUnfit(plan, it.phases);
    if (why) qv.toastAlso(`「${it.name}」的相位不适合档案中的路口（${why}），请核对`);
  }
  tellHurried(line.intersections);
}
