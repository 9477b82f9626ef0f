/**
 * What follows when a save has changed a junction's roads. What arterials have given it stays only as long as it fits: else
 * an approach would never get green, two that cross would get it at once, or nobody would be left to go. The junction's own
 * timing then takes its place.
 */

import { qvScaleTimesToC } from '../../core/engine/index.ts';
import { renumbering } from '../../core/junction/approaches.ts';
import { askAgain } from '../../core/junction/closed-roads.ts';
import { SPOT_DIR_LABEL, spotArmsOf } from '../../core/junction/design.ts';
import { closedTurns, TURN_NAME } from '../../core/junction/open-turns.ts';
import { dropUnfit, whyUnfit, whyUnfitFromLine } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { changed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { Line, Phase } from '../../core/model/line.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { autoCoordFlags } from '../../core/model/phase-serve.ts';
import type { Compass, SpotDesign, SpotPhase } from '../../core/model/spot.ts';
import type { Movement } from '../../core/phases/phase-key.ts';
import { state } from '../../core/work/state.ts';
import { designOf } from '../entries/entry-design.ts';
import { isRedrawn } from '../periods/common-timing.ts';
import { archPeriodArmMoves, archPeriodFlowMap, laneShare, MOVEMENTS } from '../periods/flows.ts';
import { given } from '../periods/periods.ts';
import { isOwnScheme, isTimed, schemeTiming } from '../schemes/period-schemes.ts';
import { designOfScheme, designToEdit, periodOf } from '../schemes/scheme-design.ts';
import { planText } from '../schemes/schemes.ts';
import { settleApproaches } from './approach-numbers.ts';
import { type Standing, standingOf } from './catch-up.ts';
import { periodForLines, retimes, writeJunctions } from './design-to-line.ts';
import { asCounted, onlyHeading, ownPhases, phasesForLine, timedAnyway } from './fitting-phases.ts';
import { namesLine, usesLineTimes } from './line-timing.ts';
import { takeLanes } from './period-write-back.ts';
import { isSameJunction, type NamedPlace } from './same-junction.ts';
import { waveQuestion } from './wave-question.ts';

/** Whatever keeps what arterials have sent: the last timing, and that of each window that was issued. */
const holdersOf = (entry: ArchiveEntry | null): (ArchiveEntry | SpotDesign | TimingScheme)[] =>
  [entry, entry?.plan, ...(entry?.schemes ?? [])].filter((holder) => !!holder);

type Given = readonly { k: string; dir?: string }[];
type Question = typeof whyUnfit;

/** Whoever sets phases by hand may let nobody go in one of them, until the roads change: also in a plan that isn't loaded now. */
function questionFor(junction: NamedPlace, s: SpotDesign, former: SpotDesign | undefined): Question {
  if (isRedrawn(former, s)) return whyUnfitFromLine;
  const lines = standingOf(junction).map(({ line }) => line);
  const plans = state.savedPlans.filter(({ lineId }) => lines.some(({ id }) => id === lineId));
  const isByHand = [...lines, ...plans].some(({ intersections }) =>
    intersections?.some((it) => it.phaseMode === 'custom' && isSameJunction(it, junction)),
  );
  return isByHand ? whyUnfit : whyUnfitFromLine;
}

/** The same for a save that brings these counts, but no traffic for the junction's drawing. Another shape has no older traffic. */
export function questionBeside(
  junction: NamedPlace,
  s: SpotDesign,
  former: SpotDesign | undefined,
  counts: readonly SpotDesign[],
): Question {
  const ask = questionFor(junction, s, former);
  const headings = standingOf(junction).map(({ it, line }) => onlyHeading(it, line));
  return former?.type === s.type ? asCounted(ask, headings, () => counts) : ask;
}

/** Why what arterials have given a junction wouldn't fit it any more as a design draws it; empty while it does. */
export function whyOutgrown(
  junction: NamedPlace,
  entry: ArchiveEntry | null,
  s: SpotDesign,
  ask = questionFor(junction, s, entry?.plan),
): string {
  const now = renumbering(entry?.plan ?? s, s);
  const sent = holdersOf(entry).map(({ linePhases }) => linePhases?.phases ?? []);
  const given: Given[] = [...standingOf(junction).map(({ it }) => it.phases), ...sent];
  return given.map((phases) => ask(s, now?.phases([...phases]) ?? phases)).find(Boolean) ?? '';
}

/** The arterials in which other phases would change what a junction does; all that pass it where none are named. */
export const linesRetimed = (junction: NamedPlace, phases?: readonly SpotPhase[]): Line[] =>
  standingOf(junction).flatMap(({ line, it }) => (!phases || retimes(it, line, phases) ? line : []));

/**
 * The junction's own plans that belong to no period are timed anew where what they run doesn't fit any more. Those of periods
 * wait for their user, who finds them marked. Tells which they were.
 */
export function renewPlans(entry: ArchiveEntry): string[] {
  const own = entry.schemes?.filter((s) => s.source !== 'arterial' && !periodOf(entry, s)) ?? [];
  return own.flatMap((scheme) => {
    const res = solveAsSet(structuredClone(designOfScheme(scheme, entry)!));
    const runs = isTimed(res) ? res.phases : (scheme.phases ?? []);
    if (!whyUnfit(entry.plan!, runs)) return [];
    const design = structuredClone(designToEdit(scheme, entry)!);
    dropUnfit(design);
    const timing = schemeTiming(design, timedAnyway(design));
    delete scheme.phases;
    Object.assign(scheme, timing);
    // That of the junction's own design goes with it.
    return isOwnScheme(scheme) ? [] : `「${scheme.name}」`;
  });
}

/**
 * What an arterial's junction runs in other hours than those of its present phases: the same, unless these are one-way by hand and
 * leave traffic without green that comes at another time.
 */
function phasesBeside({ it, line }: Standing, plan: SpotDesign, own: readonly SpotPhase[]): Phase[] {
  if (!onlyHeading(it, line) || !whyUnfit(plan, it.phases)) return it.phases;
  const other = { ...it, typed: undefined, phases: phasesForLine(own) };
  autoCoordFlags(other, {
    ...line,
    intersections: line.intersections.with(line.intersections.indexOf(it), other),
  });
  return other.phases;
}

/** Lets the junction's own phases take the place of those that don't fit it. Tells how many arterial junctions got them. */
function refit(entry: ArchiveEntry, ask: Question): number {
  const plan = entry.plan!;
  const period = periodForLines(plan, entry.periods);
  const phases = period ? solveAsSet(designOf(entry, period)!).phases : ownPhases(plan);
  const standing = standingOf(entry);
  const isUnfit = (given: Given) => !!ask(plan, given);
  const written = standing.some(({ it }) => isUnfit(it.phases)) ? writeJunctions(entry, phases) : 0;
  for (const holder of holdersOf(entry)) {
    const sent = holder.linePhases;
    if (!sent || !isUnfit(sent.phases)) continue;
    // Cycle, offset and hours stay.
    const place = standing.find(({ line }) => namesLine(sent, line));
    const now = structuredClone(place ? phasesBeside(place, plan, phases) : phasesForLine(phases));
    qvScaleTimesToC(now, sent.C);
    holder.linePhases = {
      ...sent,
      phases: now.map((p) => ({ k: p.k, ...loneApproach(p), time: p.time, coord: !!p.coord })),
    };
    if ('phaseCount' in holder)
      Object.assign(holder, { phaseCount: now.length, plan: planText(sent.C, now.length) });
  }
  return written;
}

/** The design runs on its own again, as when the user ignores what its arterial has sent. */
export function leaveLineTimes(s: SpotDesign): void {
  delete s.linePhases;
  delete s.lineTimeMap;
  s.ctrlMode = 'standalone';
}

interface Followed {
  /** How many arterial junctions got the junction's own timing. */
  written: number;
  /** What the user has to know. */
  notes: string[];
}

/**
 * Where a road has come back: the traffic towards it that periods have lost meanwhile, in words; without periods that of the
 * junction's own design, which may have got its back. After a custom shape, which may have followed on any other, the
 * design's own traffic tells.
 */
function lostTraffic(entry: ArchiveEntry, former?: SpotDesign): string[] {
  const { type, arms } = entry.plan!;
  const before = former?.type ?? 'custom';
  if (type === 'custom') return [];
  const isBack = (dir: Compass, mov: Movement): boolean =>
    (before === 'custom' || closedTurns(before, dir).includes(mov)) && !closedTurns(type, dir).includes(mov);
  const back = spotArmsOf(before)
    .filter((dir) => spotArmsOf(type).includes(dir))
    .flatMap((dir) => MOVEMENTS.flatMap((mov) => (isBack(dir, mov) ? { dir, mov } : [])));
  const carries = (dir: Compass, mov: Movement): boolean =>
    arms[dir].lanes.some((lane) => laneShare(lane, mov) > 0 && num(lane.q) > 0);
  const isLost = (period: ArchivePeriod, { dir, mov }: (typeof back)[number]): boolean => {
    const moves = archPeriodArmMoves(entry, period, dir);
    const isEntered = given(archPeriodFlowMap(entry, period)[`${dir}.${mov}`]);
    // Where nothing was entered for an approach, and its lanes are empty, there was nothing to lose.
    const hadAny = isEntered || sum(Object.values(moves)) > 0;
    return moves[mov] === 0 && hadAny && (before !== 'custom' || carries(dir, mov));
  };
  const { periods = [] } = entry;
  const lost = groupBy(periods.length ? periods : [{ name: '' }], (period) =>
    back
      .filter((turn) => isLost(period, turn))
      .map(({ dir, mov }) => SPOT_DIR_LABEL[dir] + TURN_NAME[mov])
      .join('、'),
  );
  return [...lost].flatMap(([turns, all]) =>
    turns ? askAgain(turns, periods.length ? all.map(({ name }) => name) : []) : [],
  );
}

/** After a save: whatever goes by the junction's approaches follows those that it has now. */
export function followRoads(
  entry: ArchiveEntry,
  former: SpotDesign | undefined,
  ask = questionFor(entry, entry.plan!, former),
): Followed {
  settleApproaches(entry, former);
  const plan = entry.plan!;
  const notes = lostTraffic(entry, former);
  const renewed = isRedrawn(former, plan) ? renewPlans(entry) : [];
  if (renewed.length) notes.unshift(`时段方案${renewed.join('')}已按现在的路口重新配时`);
  const why = whyOutgrown(entry, entry, plan, ask);
  if (!why) return { written: 0, notes };
  if (usesLineTimes(plan)) leaveLineTimes(plan);
  return {
    written: refit(entry, ask),
    notes: [`干线相位不再适合（${why}），已改用路口自身的相位`, ...notes],
  };
}

/**
 * Asks before a save for a period or a plan, which brings the junction its lanes, gives arterials another timing. Those get
 * nothing else from it.
 */
export function mayRedraw(s: SpotDesign, entry: ArchiveEntry): boolean {
  const trial = structuredClone(entry);
  takeLanes(trial, s);
  const why = whyOutgrown(entry, entry, trial.plan!, questionBeside(entry, trial.plan!, entry.plan, [s]));
  const question = why && waveQuestion(entry.name, linesRetimed(entry), why);
  if (!question || confirm(question)) return true;
  qv.showToast('已取消保存，干线协调方案保持不变', 'error');
  return false;
}

const operations = {
  /** What an arterial gives a junction has come not to fit it on several machines at once: it gets that of its own design. */
  qvJunctionRefit(entry: ArchiveEntry): void {
    const { notes } = followRoads(entry, entry.plan, whyUnfitFromLine);
    if (notes.length) qv.showToast(`「${entry.name}」${notes.join('；')}`, 'error');
    changed('archive');
  },
};
type RedrawnOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RedrawnOperations {}
}

export function install(): void {
  define(operations);
}
