/** Whether the periods of a junction cover every hour of every kind of day. */
import type { ArchivePeriod, DayRule } from '../../core/model/archive.ts';
import { awFmtMin, awIntervals, type Stretch } from './times.ts';

const DAY = 1440;

export const ARCH_WIZ_DAYS = [
  ['all', '全部日期'],
  ['workday', '工作日（周一至周五）'],
  ['holiday', '节假日（周六、周日）'],
  ['custom', '自定义日期区间'],
] as const;
type Days = (typeof ARCH_WIZ_DAYS)[number][0];

export function archWizDaysLabel({ days }: DayRule): string {
  // A rule without a kind of day, or with an unknown one, is labelled as applying to all dates;
  // coverageOf reads a missing kind the same way.
  return ARCH_WIZ_DAYS.find(([key]) => key === days)?.[1] ?? ARCH_WIZ_DAYS[0][1];
}

interface ArchWizGap {
  group: string;
  key: Exclude<Days, 'all'>;
  start: string;
  end: string;
  startMin: number;
  endMin: number;
}
export interface ArchWizCoverage {
  ok: boolean;
  gaps: ArchWizGap[];
}

/**
 * Returns the parts of 0 to 1440 that no stretch covers. With 420 to 540 and 500 to 600, the gaps
 * are 0 to 420 and 600 to 1440; without stretches, the gap is the whole day.
 */
export function awUncovered(stretches: readonly Stretch[]): Stretch[] {
  const gaps: Stretch[] = [];
  let reached = 0;
  for (const [from, to] of stretches.toSorted((a, b) => a[0] - b[0])) {
    if (from > reached) gaps.push([reached, from]);
    // The maximum matters for a stretch inside an earlier one: after 0 to 600, a stretch of 100 to
    // 200 must not pull the mark back.
    reached = Math.max(reached, to);
  }
  return reached < DAY ? [...gaps, [reached, DAY]] : gaps;
}

export function coverageOf(periods: readonly ArchivePeriod[]): ArchWizCoverage {
  const gaps = ARCH_WIZ_DAYS.flatMap(([key, group]): ArchWizGap[] => {
    const own = periods.filter(({ days = 'all' }) => days === key || days === 'all');
    // The kind all gets no check of its own, as its periods count for each other kind. Custom
    // dates are checked once some period uses them, whereas workdays and holidays are checked even
    // without periods, so an empty list gives two gaps.
    if (key === 'all' || (key === 'custom' && !own.some(({ days }) => days === key))) return [];
    return awUncovered(awIntervals(own)).map(([startMin, endMin]) => {
      return { group, key, start: awFmtMin(startMin), end: awFmtMin(endMin), startMin, endMin };
    });
  });
  return { ok: !gaps.length, gaps };
}
