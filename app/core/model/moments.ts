/**
 * Two clocks run side by side, and the compiler keeps them apart. Lamps, and cars on maps, follow the clock of the
 * day; bands, tables and the head-car test count from the beginning of the first junction's cycle.
 */

declare const clock: unique symbol;

/** Seconds since local midnight, with fractions. */
export type ClockSec = number & { readonly [clock]: 'day' };
/** Seconds since a cycle of the line's first junction began. */
export type LineSec = number & { readonly [clock]: 'line' };
type Moment = ClockSec | LineSec;

export const DAY = 86_400;

export const clockAt = (seconds: number): ClockSec => seconds as ClockSec;
export const lineAt = (seconds: number): LineSec => seconds as LineSec;

export function plus<T extends Moment>(moment: T, seconds: number): T {
  return (moment + seconds) as T;
}

/** Seconds from one moment to another of the same clock. */
export function between<T extends Moment>(from: T, to: T): number {
  return to - from;
}

/** `base` is a beginning of the first junction's cycle on the clock of the day. */
export const toClock = (moment: LineSec, base: ClockSec): ClockSec => clockAt(moment + base);
