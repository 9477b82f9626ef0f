/** Times of day as users type them and as periods keep them. */
import type { ArchivePeriod } from '../../core/model/archive.ts';
import { clamp } from '../../core/model/numbers.ts';

const DAY = 1440;

/** The minute of a time of day (7:00, 700, 0700, also with the full-width colon); none for anything else. */
export function awMinOf(text: string | undefined): number | null {
  const [, hours, minutes] = /^(\d{1,2})[:：]?(\d{2})$/.exec((text ?? '').trim()) ?? [];
  const minute = Number(hours) * 60 + Number(minutes);
  return Number(minutes) < 60 && minute <= DAY ? minute : null;
}

/** A minute of the day as text: "07:05", and "24:00" for its end. */
export function awFmtMin(minute: number): string {
  const whole = clamp(Math.round(minute), 0, DAY);
  return [Math.floor(whole / 60), whole % 60].map((n) => String(n).padStart(2, '0')).join(':');
}

/** A time as it is kept; null when it is none. Only a period's end can be 24:00. */
export function timeOfDay(text: string | undefined, field: 'start' | 'end'): string | null {
  const minute = awMinOf(text);
  return minute === null || (minute === DAY && field === 'start') ? null : awFmtMin(minute);
}

/** Older versions took times as they were typed. */
export function settleTimes(period: { start?: string; end?: string }): void {
  for (const field of ['start', 'end'] as const)
    period[field] = timeOfDay(period[field], field) ?? period[field];
}

/** Why a period would never run by its times and dates, or on all days; empty when it runs as it says. */
export function timesProblem({ name, start, end, days, startDate, endDate }: Partial<ArchivePeriod>): string {
  const period = `时段「${name || '未命名'}」`;
  if (days === 'custom' && startDate && endDate && endDate < startDate)
    return `${period}的结束日期早于开始日期`;
  if (!timeOfDay(start, 'start') || !timeOfDay(end, 'end'))
    return `${period}的时间 ${start}–${end} 无法识别，格式应为 HH:MM`;
  if (!awIntervals([{ start, end }]).length) return `${period}的开始与结束时间相同（全天请填 00:00–00:00）`;
  // Without any date, one for chosen dates would run all year.
  return days === 'custom' && !startDate && !endDate ? `${period}选了自定义日期，请填写日期区间` : '';
}

/** What to say of a typed time that is none. */
export const refusedTime = (text: string, field: 'start' | 'end'): string =>
  `无法识别时间「${text}」，请按 7:00 或 0700 填写${field === 'end' ? '，当天结束填 24:00' : ''}`;

/** A stretch of the day in minutes; its end is not part of it. */
export type Stretch = [from: number, to: number];

/** 23:59 as an end means midnight, and 00:00–00:00 the whole day. Other equal times cover nothing. */
export function awIntervals(periods: readonly { start?: string; end?: string }[]): Stretch[] {
  return periods.flatMap(({ start, end }): Stretch[] => {
    const [from, until] = [awMinOf(start), awMinOf(end)];
    if (from === null || until === null || (from === until && from > 0)) return [];
    const to = until === DAY - 1 || until === 0 ? DAY : until;
    if (to > from) return [[from, to]];
    return [
      [from, DAY],
      [0, to],
    ];
  });
}
