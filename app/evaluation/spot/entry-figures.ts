/** What each archive entry's design brings its junction. It is solved once, and again when it has changed. */

import { designOf } from '../../archive/entries/entry-design.ts';
import { hasTraffic } from '../../archive/entries/entry-facts.ts';
import { usesLineTimes } from '../../archive/sync/line-timing.ts';
import { spotHcm } from '../../core/junction/delay.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { each, inSlices, survive } from '../../core/kit/time.ts';
import { heed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { sum } from '../../core/model/numbers.ts';
import type { SpotSolveResult } from '../../core/model/spot.ts';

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
/** Beyond capacity and without a cycle no timing exists that could be judged: what was stored of one counts. */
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
}

const evaluated = new WeakMap<ArchiveEntry, Evaluated>();
let archiveState = 0;
let lineState = 0;

const stateOf = ({ plan }: ArchiveEntry): string =>
  `${archiveState} ${plan && usesLineTimes(plan) ? lineState : ''}`;

/** An entry's own design, timed as 单点优化 does when it opens it; none where it can't be. */
export function solvedDesign(entry: ArchiveEntry): SpotSolveResult | null {
  const design = designOf(entry);
  try {
    return design ? solveAsSet(design) : null;
  } catch {
    return null;
  }
}

function evaluate(entry: ArchiveEntry): EntryFigures {
  const res = solvedDesign(entry);
  const hcm = res?.phases.length ? spotHcm(res) : null;
  if (!hcm || hcm.invalid) return { invalid: true };
  const { delay, satAvg, maxX, rows, C, los, stops, queueMax } = hcm;
  const flow = sum(rows, 'v');
  return {
    delay: delay ?? 0,
    satAvg: satAvg !== null && Number.isFinite(satAvg) && flow > 0 ? satAvg : undefined,
    satMax: maxX ?? 0,
    flow,
    C,
    los,
    stops,
    queueMax,
  };
}

export function figuresOf(entry: ArchiveEntry): EntryFigures {
  const known = evaluated.get(entry);
  const seen = stateOf(entry);
  if (known?.seen === seen) return known.figures;
  const solved = hasTraffic(entry) ? JSON.stringify(designOf(entry)) : '';
  const figures = known && known.solved === solved ? known.figures : solved ? evaluate(entry) : null;
  evaluated.set(entry, { seen, solved, figures });
  return figures;
}

/** A delay belongs to the junction's own timing, whatever runs now. */
export function delayText(figures: EntryFigures): string {
  if (!figures || figures.invalid || !(figures.delay > 0)) return '';
  return `延误 ${figures.delay.toFixed(1)}s（周期 ${Math.round(figures.C)}s）`;
}

const isCurrent = (entry: ArchiveEntry): boolean => evaluated.get(entry)?.seen === stateOf(entry);

/** What is known by now; for views of all entries, which are drawn again when the rest has been evaluated. */
export const figuresSoFar = (entry: ArchiveEntry): EntryFigures => evaluated.get(entry)?.figures ?? null;

/** What waits until all entries have been evaluated. */
const waiting = new Set<() => void>();

/**
 * False when all entries have been evaluated. Else `then` runs once they are: it should ask again, because the archive
 * may have changed in the meantime.
 */
export function evaluating(entries: readonly ArchiveEntry[], then: () => void): boolean {
  const missing = entries.filter((entry) => !isCurrent(entry));
  if (!missing.length) return false;
  const runs = waiting.size > 0;
  waiting.add(then);
  if (!runs)
    void inSlices(each(missing, figuresOf)).then(() => {
      const ready = [...waiting];
      waiting.clear();
      for (const work of ready) survive(work);
    });
  return true;
}

export function install(): void {
  heed((topics) => {
    if (topics.includes('archive')) archiveState++;
    if (topics.includes('line') || topics.includes('lines')) lineState++;
  });
}
