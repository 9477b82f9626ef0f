/** Whether the periods of a junction cover every hour of every kind of day. */
import type { ArchivePeriod, DayRule } from '../../core/model/archive.ts';

const DAY = 1440;

export const ARCH_WIZ_DAYS = [
  ['all', '全部日期'],
  ['workday', '工作日（周一至周五）'],
  ['holiday', '节假日（周六、周日）'],
  ['custom', '自定义日期区间'],
] as const;
type Days = (typeof ARCH_WIZ_DAYS)[number][0];

export function archWizDaysLabel({ days }: DayRule): string {
  return ARCH_WIZ_DAYS.find(([key]) => key === days)?.[1] ?? ARCH_WIZ_DAYS[0][1];
}

/** A stretch of the day in minutes; its end is not part of it. */
type Stretch = [from: number, to: number];

export interface ArchWizGap {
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

/** The minute of a time of day; none for anything else. */
export function awMinOf(time: string | undefined): number | null {
  const [, hours, minutes] = /^\s*(\d{1,2}):(\d{2})\s*$/.exec(time ?? '') ?? [];
  const minute = Number(hours) * 60 + Number(minutes);
  return Number(minutes) < 60 && minute <= DAY ? minute : null;
}

export function awFmtMin(minute: number): string {
  const m = Math.min(DAY, Math.max(0, Math.round(minute)));
  return [Math.floor(m / 60), m % 60].map((n) => String(n).padStart(2, '0')).join(':');
}

/** A period that ends at 23:59, or where it begins, runs to the end of the day. */
export function awIntervals(periods: readonly Pick<ArchivePeriod, 'start' | 'end'>[]): Stretch[] {
  return periods.flatMap(({ start, end }): Stretch[] => {
    const [from, until] = [awMinOf(start), awMinOf(end)];
    if (from === null || until === null) return [];
    const to = until === DAY - 1 || until === from ? DAY : until;
    if (to > from) return [[from, to]];
    return [
      [from, DAY],
      [0, to],
    ];
  });
}

export function awUncovered(stretches: readonly Stretch[]): Stretch[] {
  const gaps: Stretch[] = [];
  let reached = 0;
  for (const [from, to] of stretches.toSorted((a, b) => a[0] - b[0])) {
    if (from > reached) gaps.push([reached, from]);
    reached = Math.max(reached, to);
  }
  return reached < DAY ? [...gaps, [reached, DAY]] : gaps;
}

export function coverageOf(periods: readonly ArchivePeriod[]): ArchWizCoverage {
  const gaps = ARCH_WIZ_DAYS.flatMap(([key, group]): ArchWizGap[] => {
    const own = periods.filter(({ days = 'all' }) => days === key || (key !== 'custom' && days === 'all'));
    if (key === 'all' || (key === 'custom' && !own.length)) return [];
    return awUncovered(awIntervals(own)).map(([startMin, endMin]) => {
      return { group, key, start: awFmtMin(startMin), end: awFmtMin(endMin), startMin, endMin };
    });
  });
  return { ok: !gaps.length, gaps };
}
