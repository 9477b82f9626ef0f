/** Whether a car meets green, and how long it waits for it. */
import type { GreenWindow } from '../model/line.ts';

/** At the moment at which a green ends it may still be green, or no longer. */
type GreenEnd = 'included' | 'excluded';

/** `x` is a second of the cycle, within [0, C). A green may have begun in the cycle before: then it starts below 0. */
export function isGreenAt(segs: GreenWindow['segs'], x: number, C: number, end: GreenEnd): boolean {
  const slack = end === 'included' ? 1e-6 : 1e-9;
  return segs.some(([from, to]) => {
    const last = end === 'included' ? to + slack : to - slack;
    const covers = (t: number) => t >= from - slack && (end === 'included' ? t <= last : t < last);
    return covers(x) || covers(x - C);
  });
}

const STEP = 0.25;

/** The longest search for green, s. */
export const longestWait = (C: number): number => 2 * C + 4;

/** Seconds until `green` holds, in quarters; `never` when it doesn't within two cycles. */
export function waitForGreen(C: number, never: number, green: (wait: number) => boolean): number {
  const most = longestWait(C);
  for (let wait = 0; wait < most; wait += STEP) if (green(wait)) return wait;
  return never;
}
