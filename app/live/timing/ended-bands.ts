/** Whether a green band passes a junction that runs something else than the band's plan has it do. */
import { countsAsThrough, leastBand, modC } from '../../core/engine/index.ts';
import type { Band, Direction } from '../../core/model/line.ts';
import { commonDivisor } from '../../core/model/numbers.ts';

export type Span = [start: number, length: number];

/** What a junction shows in place of a line's timing. */
export interface OtherLamps {
  /** Index of the junction in its line. */
  i: number;
  /** Its cycle, s. */
  C: number;
  /** Where its cycle begins, s after that of the line's first junction, and what it then releases. */
  begin: number;
  greens: Record<Direction, Span[]>;
}

/** Controllers count whole seconds, which costs a band no more than this, s. */
const ROUNDING = 1;

/**
 * The parts of a claimed band at a junction, s after the first junction's cycle begins. Whoever counts only wide bands as
 * through changes nothing on the street.
 */
function claimedAt({ ok, rawWidth, segs, pairs, dir }: Band, i: number): Span[] {
  if (ok || countsAsThrough(rawWidth, leastBand({})))
    return segs.filter((seg) => seg.i === i).map(({ start, width }) => [start, width]);
  // Where none runs through, each section claims its own.
  return pairs.flatMap(({ i: first, start = 0, tt = 0, width }): Span[] => {
    if (!(width > ROUNDING) || (i !== first && i !== first + 1)) return [];
    const arrives = (dir === 'up') === (i === first + 1);
    return [[arrives ? start : start - tt, width]];
  });
}

/** Whether a part of a band meets green in every cycle that the two timings can meet in. */
function passes(
  [start, width]: Span,
  bandC: number,
  greens: readonly Span[],
  begin: number,
  C: number,
): boolean {
  if (!(C > 0)) return false;
  const rounds = C / commonDivisor(C, bandC);
  return Array.from({ length: rounds }, (_, k) => start + k * bandC - begin).every((from) =>
    greens.some(([green, length]) => {
      // Half of what rounding may cost lies at either end.
      const late = modC(from + ROUNDING / 2 - green, C);
      return length >= C || late + width - ROUNDING <= length;
    }),
  );
}

/** `C` is the cycle of the band. */
export const endsBand = (
  band: Band | null | undefined,
  C: number,
  dir: Direction,
  { i, greens, begin, C: own }: OtherLamps,
): boolean => !!band && claimedAt(band, i).some((part) => !passes(part, C, greens[dir], begin, own));
