/** What each archive entry's design brings its junction. It is solved once, and again when it has changed. */

import { designOf } from '../../archive/entries/ledger.ts';
import { spotHcm } from '../../core/junction/delay.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { each, inSlices, survive } from '../../core/kit/time.ts';
import { heed } from '../../core/kit/views.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import { sum } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';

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
/** Beyond capacity and without a cycle no timing exists that could be judged. */
interface InvalidFigures {
  invalid: true;
}
export type EntryFigures = EntryHcmFigures | InvalidFigures | null;

interface Evaluated {
  /** The state of the archive in which the plan was looked at last. */
  seen: number;
  /** The design that was judged. */
  solved: string;
  figures: EntryFigures;
}

const evaluated = new WeakMap<ArchiveEntry, Evaluated>();
let archiveState = 0;

function evaluate(design: SpotDesign): EntryFigures {
  try {
    const res = spotSolveOf(design);
    const hcm = spotHcm(res);
    // A blank junction has no delay, but that is no merit of its timing.
    if (hcm.invalid || !res.phases.length) return { invalid: true };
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
  } catch {
    return null;
  }
}

export function figuresOf(entry: ArchiveEntry): EntryFigures {
  const known = evaluated.get(entry);
  if (known?.seen === archiveState) return known.figures;
  const design = designOf(entry) ?? spotDefault();
  const solved = JSON.stringify(design);
  const figures = known && known.solved === solved ? known.figures : evaluate(design);
  evaluated.set(entry, { seen: archiveState, solved, figures });
  return figures;
}

/** A delay belongs to the junction's own timing, whatever runs now. */
export function delayText(figures: EntryFigures): string {
  if (!figures || figures.invalid || !(figures.delay > 0)) return '';
  return `延误 ${figures.delay.toFixed(1)}s（周期 ${Math.round(figures.C)}s）`;
}

const isCurrent = (entry: ArchiveEntry): boolean => evaluated.get(entry)?.seen === archiveState;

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
  });
}
