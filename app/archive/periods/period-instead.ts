/** A junction may run the plans of its periods in place of its own design. Then one of them judges it. */

import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import { isOwnScheme } from '../schemes/period-schemes.ts';
import { archManualScheme, hasTiming, runsInstead } from '../schemes/running.ts';
import { countsOn, dayRank, windowLength } from '../schemes/windows.ts';
import { coverageOf } from './coverage.ts';
import { archPeriodSum } from './flows.ts';
import { planOfPeriod } from './period-plan.ts';
import { countedOf, isUsual } from './typed-traffic.ts';

const isAllDay = (period: ArchivePeriod): boolean => windowLength(period) === 1440;

const fillDay = (periods: readonly ArchivePeriod[]): boolean => coverageOf(periods.filter(isUsual)).ok;

/**
 * The periods that run in place of the design: it has no plan beside those, which fill the day, or one for the whole day was
 * saved later.
 */
function periodsInstead(entry: ArchiveEntry, planned: readonly ArchivePeriod[]): readonly ArchivePeriod[] {
  const { schemes = [] } = entry;
  const own = schemes.find(isOwnScheme);
  const pinned = archManualScheme(entry);
  if (own && own === pinned) return [];
  // One for the whole day never runs behind others that fill it, unless it is pinned.
  const others = planned.filter(
    (period) => !isAllDay(period) || dayRank(period) < 2 || planOfPeriod(entry, period) === pinned,
  );
  const running = fillDay(others) ? others : planned;
  const isReplaced = own ? schemes.some((plan) => runsInstead(plan, own)) : fillDay(running);
  return isReplaced ? running : [];
}

/** The busiest of those today, of equally busy ones that for the whole day; nothing where the design or the `typed` one judges. */
export function periodInstead(entry: ArchiveEntry, typed?: ArchivePeriod): ArchivePeriod | undefined {
  const { periods = [] } = entry;
  const planned = periods.filter((period) => hasTiming(planOfPeriod(entry, period) ?? {}));
  const running = periodsInstead(entry, planned);
  const pinned = archManualScheme(entry);
  const runs = (period: ArchivePeriod) =>
    running.includes(period) && (!pinned || !isUsual(period) || planOfPeriod(entry, period) === pinned);
  // Nobody may have counted the others. Traffic that is beyond every plan comes all the same.
  if (typed && (runs(typed) || !planned.includes(typed))) return undefined;
  const busiest = running
    .map((period) => ({
      period,
      flow: archPeriodSum(entry, period),
      allDay: isAllDay(period) ? num(planOfPeriod(entry, period)?.issuedAt) : -1,
    }))
    .toSorted((a, b) => b.flow - a.flow || b.allDay - a.allDay)
    .find(({ period }) => countsOn(period) && countedOf(entry, period) === period);
  return busiest?.period;
}
