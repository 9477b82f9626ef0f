import { localTime } from '../../core/kit/local-time.ts';
import { type ClockSec, clockAt } from '../../core/model/moments.ts';

/** Whole seconds since local midnight. */
export function qvClockSec(moment = new Date()): ClockSec {
  return clockAt(moment.getHours() * 3600 + moment.getMinutes() * 60 + moment.getSeconds());
}

/** With its fractions, for what moves. */
export function clockNow(): ClockSec {
  const moment = new Date();
  return clockAt(qvClockSec(moment) + moment.getMilliseconds() / 1000);
}

export const qvClockText = (moment?: Date): string => localTime(moment);
