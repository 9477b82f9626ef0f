/**
 * What each archive entry's design brings its junction, with the traffic that was typed last. It is solved once, and again
 * when it has changed.
 */

import { spotHcm } from '../../core/junction/delay.ts';
import { withoutArterial } from '../../core/junction/design.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { each, inSlices, survive } from '../../core/kit/time.ts';
import { heed } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection } from '../../core/model/line.ts';
import { sum } from '../../core/model/numbers.ts';
import type { SpotDesign, SpotSolveResult } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { periodInstead } from '../periods/period-instead.ts';
import { hasTraffic, typedPeriod } from '../periods/typed-traffic.ts';
import { withPlansTied } from '../sync/filed-plans.ts';
import { usesLineTimes } from '../sync/line-timing.ts';
import type { JunctionSet } from '../sync/same-junction.ts';
import { designOf } from './entry-design.ts';
import { lineJunctions } from './entry-facts.ts';

interface EntryHcmFigures {
  invalid?: undefined;
  /** s/pcu. */
  delay: number;
  /** By flow; none without flow. */
  satAvg?: number;
  /** That of the critical movement. */
  satMax: number;
  /** pcu/h. */
  flow: number;
  C: number;
  los: string;
  stops: number;
  /** m. */
  queueMax: number;
}
/** No timing exists that could be judged. What was stored of one counts, unless the junction is overloaded. */
interface InvalidFigures {
  invalid: true;
}
/** Nothing where nobody has entered the junction's traffic. */
export type EntryFigures = EntryHcmFigures | InvalidFigures | null;

interface Evaluated {
  /** The state of the archive in which the plan was looked at last, and of the arterials if those time it. */
  seen: string;
  /** The design that was judged. */
  solved: string;
  figures: EntryFigures;
  /** What the lanes of an overloaded junction carry, pcu/h: its traffic is beyond every cycle. 0 for the others. */
  overload: number;
}

const evaluated = new WeakMap<ArchiveEntry, Evaluated>();
let archiveState = 0;
let lineState = 0;

/** An arterial that is laid over a junction may change which traffic judges that. */
const stateOf = (entry: ArchiveEntry): string =>
  `${archiveState} ${entry.plan && usesLineTimes(entry.plan) ? lineState : ''} ${trafficOf(entry)?.period?.name ?? ''}`;

function solved(design: SpotDesign | undefined): SpotSolveResult | null {
  try {
    return design ? solveAsSet(design) : null;
  } catch {
    return null;
  }
}

/** The traffic that judges a junction: of a period, or of its own design. */
interface Traffic {
  period?: ArchivePeriod;
  /** The entry with the period. */
  tied: ArchiveEntry;
}
/** Until the archive changes, or an arterial is laid over the junction or leaves it. */
let traffic = new WeakMap<ArchiveEntry, { isOnLine: boolean; known: Traffic | null }>();
let onLines: JunctionSet<Intersection> | null = null;

function isOnLine(entry: ArchiveEntry): boolean {
  onLines ??= lineJunctions(state.lines);
  return !entry.standalone && !!(entry.linePhases || onLines.find(entry));
}

/** The period that judges an entry whose plans are tied to periods; nothing where its own design does, or nobody has typed any. */
export function judgingPeriod(entry: ArchiveEntry): ArchivePeriod | undefined {
  const typed = typedPeriod(entry);
  // On an arterial, the design is what the user works on: a save of it writes into that.
  return isOnLine(entry) || !hasTraffic(entry) ? typed : (periodInstead(entry, typed) ?? typed);
}

/** Nothing where nobody has entered any. */
export function trafficOf(entry: ArchiveEntry): Traffic | null {
  const last = traffic.get(entry);
  if (last?.isOnLine === isOnLine(entry)) return last.known;
  const tied = withPlansTied(entry);
  const period = judgingPeriod(tied);
  const known = period || hasTraffic(entry) ? { period, tied } : null;
  traffic.set(entry, { isOnLine: isOnLine(entry), known });
  return known;
}

/** The design with that traffic, an entry's own or that of the period. 载入到单点优化 opens the same. */
export function judgedDesign(entry: ArchiveEntry): SpotDesign | undefined {
  const { period, tied } = trafficOf(entry) ?? {};
  return period ? designOf(tied!, period) : designOf(entry);
}

/** The same, timed as 单点优化 does when it opens it; none where it can't be. */
export const solvedEntry = (entry: ArchiveEntry): SpotSolveResult | null => solved(judgedDesign(entry));

function evaluate(entry: ArchiveEntry): Pick<Evaluated, 'figures' | 'overload'> {
  const res = solvedEntry(entry);
  const hcm = res?.phases.length ? spotHcm(res) : null;
  if (!hcm || hcm.invalid)
    return { figures: { invalid: true }, overload: res?.noCalc ? sum(Object.values(res.moves), 'total') : 0 };
  const { delay, satAvg, maxX, rows, C, los, stops, queueMax } = hcm;
  const flow = sum(rows, 'v');
  const figures = {
    delay: delay ?? 0,
    satAvg: satAvg !== null && Number.isFinite(satAvg) && flow > 0 ? satAvg : undefined,
    satMax: maxX ?? 0,
    flow,
    C,
    los,
    stops,
    queueMax,
  };
  return { figures, overload: 0 };
}

const UNKNOWN = { figures: null, overload: 0 };

export function figuresOf(entry: ArchiveEntry): EntryFigures {
  const known = evaluated.get(entry);
  const seen = stateOf(entry);
  if (known?.seen === seen) return known.figures;
  const solved = trafficOf(entry) ? JSON.stringify(judgedDesign(entry)) : '';
  const { figures, overload } = known && known.solved === solved ? known : solved ? evaluate(entry) : UNKNOWN;
  evaluated.set(entry, { seen, solved, figures, overload });
  return figures;
}

/** A delay belongs to the junction's own timing, whatever runs now. */
export function delayText(figures: EntryFigures): string {
  if (!figures || figures.invalid || !(figures.delay > 0)) return '';
  return `延误 ${figures.delay.toFixed(1)}s（周期 ${Math.round(figures.C)}s）`;
}

/** What is known by now; for views of all entries, which are drawn again when the rest has been evaluated. */
export const figuresSoFar = (entry: ArchiveEntry): EntryFigures => evaluated.get(entry)?.figures ?? null;

export const isOverloaded = (entry: ArchiveEntry): boolean => !!evaluated.get(entry)?.overload;

/** What is known by now of an entry's traffic, pcu/h. */
export function flowSoFar(entry: ArchiveEntry): number {
  const figures = figuresSoFar(entry);
  return figures && !figures.invalid ? Math.max(0, figures.flow) : (evaluated.get(entry)?.overload ?? 0);
}

/** The period whose traffic a junction is judged by, for those that tell its figures; empty for its design's own. */
export function trafficText(entry: ArchiveEntry): string {
  const period = trafficOf(entry)?.period;
  return period ? `${period.name}流量` : '';
}

/** What is known by now of an entry's traffic, in words; empty where it has none. */
export function flowText(entry: ArchiveEntry): string {
  const flow = Math.round(flowSoFar(entry));
  const period = trafficOf(entry)?.period;
  return flow > 0 ? `${flow} pcu/h${period ? `（${period.name}）` : ''}` : '';
}

/** What there is to say in place of a delay. */
export const unsolvedText = (entry: ArchiveEntry): string =>
  isOverloaded(entry) ? '过饱和，无法计算配时' : `现无法计算${entry.los ? '，为此前的结果' : ''}`;

const planGrades = new WeakMap<SpotDesign, string>();
/** What a plan is judged by; nothing for one that has only its stored grade. */
const judgedBy = ({ snapshot, los }: TimingScheme): SpotDesign | null =>
  los && snapshot?.arms ? snapshot : null;

/**
 * How a plan serves the traffic that it was made for, as far as that is known by now. The grade stored with it is as old as
 * its last save.
 */
export function gradeOfPlan(plan: TimingScheme): string {
  const design = judgedBy(plan);
  return (design ? planGrades.get(design) : plan.los) ?? '';
}

/** How the entry's own design serves its traffic, by the delay; nothing for one that has none. */
export function gradeOfDesign(entry: ArchiveEntry): string {
  const figures = figuresSoFar(entry);
  if (isOverloaded(entry)) return 'F';
  return figures?.invalid ? (entry.los ?? '') : (figures?.los ?? '');
}

function judge(entry: ArchiveEntry): void {
  figuresOf(entry);
  for (const plan of entry.schemes ?? []) {
    const design = judgedBy(plan);
    if (!design || planGrades.has(design)) continue;
    const res = solved(withoutArterial(design));
    planGrades.set(design, res ? spotHcm(res).los : plan.los!);
  }
}

/** Those of which nothing is missing, until archive or arterials change. */
let complete = new WeakSet<ArchiveEntry>();

function isJudged(entry: ArchiveEntry): boolean {
  if (complete.has(entry)) return true;
  const designs = entry.schemes?.map(judgedBy) ?? [];
  const isCurrent = evaluated.get(entry)?.seen === stateOf(entry);
  const isComplete = isCurrent && designs.every((design) => !design || planGrades.has(design));
  if (isComplete) complete.add(entry);
  return isComplete;
}

/** What waits until all entries have been evaluated. */
const waiting = new Set<() => void>();

/**
 * False when all entries have been evaluated. Else `then` runs once they are: it should ask again, because the archive
 * may have changed in the meantime.
 */
export function evaluating(entries: readonly ArchiveEntry[], then: () => void): boolean {
  const missing = entries.filter((entry) => !isJudged(entry));
  if (!missing.length) return false;
  const runs = waiting.size > 0;
  waiting.add(then);
  if (!runs)
    void inSlices(each(missing, judge)).then(() => {
      const ready = [...waiting];
      waiting.clear();
      for (const work of ready) survive(work);
    });
  return true;
}

export function install(): void {
  let day = 0;
  heed((topics) => {
    const isOfLines = topics.includes('line') || topics.includes('lines');
    const isOfArchive = topics.includes('archive');
    if (!isOfLines && !isOfArchive) return;
    complete = new WeakSet();
    if (isOfLines) {
      lineState++;
      onLines = null;
    }
    if (isOfArchive) archiveState++;
    // Certain dates have traffic of their own.
    const today = new Date().getDate();
    if (isOfArchive || today !== day) traffic = new WeakMap();
    day = today;
  });
}
