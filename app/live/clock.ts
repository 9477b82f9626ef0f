/*
 * Gives a moment's local wall clock, as a count of seconds or as text.
 */
import { localTime } from '../core/kit/local-time.ts';
import { type ClockSec, clockAt } from '../core/model/moments.ts';

/** Whole seconds since local midnight. */
export function qvClockSec(moment = new Date()): ClockSec {
  // 08:01:05 gives 28865.
  return clockAt(moment.getHours() * 3600 + moment.getMinutes() * 60 + moment.getSeconds());
}

export const qvClockText = (moment?: Date): string => localTime(moment);
