/** When a time-of-day scheme runs: its hours, its days, and whether two schemes can meet. */
import { localDate } from '../../core/kit/local-time.ts';
import type { DayRule } from '../../core/model/archive.ts';
import type { DateModeKey } from '../../core/model/line.ts';
import { num, sum } from '../../core/model/numbers.ts';

/** The days are those of `dateMode` with its `dates`. Without them, those of the day rule. */
export interface SchemeWindow extends DayRule {
  start?: string;
  end?: string;
  dateMode?: DateModeKey;
  dates?: string[];
}

const DAY = 1440;
const modeOf = ({ dateMode, days }: SchemeWindow): DateModeKey =>
  dateMode || (days && days !== 'all' ? days : 'daily');

/** Whether it holds on single dates, as no period can. */
export const isForDates = ({ dateMode, days }: SchemeWindow): boolean =>
  dateMode === 'custom' && days !== 'custom';

/** The chosen dates of a window. One for other days may keep some that don't count. */
export const datesOf = (w: SchemeWindow): readonly string[] => (modeOf(w) === 'custom' && w.dates) || [];

function readTime(time: string): number {
  const [hours, minutes] = time.trim().split(':');
  const h = Math.trunc(num(hours));
  return h === 24 ? DAY : h * 60 + Math.trunc(num(minutes));
}

/** Thousands of schemes begin and end at the same few times. */
const minutesOf = new Map<string, number>();

/** Minutes since midnight; "24:00" ends the day. */
export function qvTimeMin(time: string | null | undefined): number {
  const text = time ?? '';
  const known = minutesOf.get(text) ?? readTime(text);
  minutesOf.set(text, known);
  return known;
}

/** The time of day as schemes write it. */
export function clockText(at = new Date()): string {
  return [at.getHours(), at.getMinutes()].map((n) => String(n).padStart(2, '0')).join(':');
}

/** The chosen days of a window, each from its first to its last. Windows made from a period have one span. */
function spansOf({ dates, days, startDate, endDate }: SchemeWindow): [first: string, last: string][] {
  if (dates?.length) return dates.map((date) => [date, date]);
  return days === 'custom' ? [[startDate || '', endDate || '9999']] : [];
}

/**
 * The hours of a window as spans of one day, in minutes; over midnight there are two. An end at 23:59 means midnight.
 * One that begins and ends at midnight is the whole day, any other without length is none.
 */
export function hoursOf({ start, end }: Pick<SchemeWindow, 'start' | 'end'>): [from: number, to: number][] {
  if (!start || !end) return [];
  const from = qvTimeMin(start) % DAY;
  const to = qvTimeMin(end) >= DAY - 1 ? 0 : qvTimeMin(end);
  if (from === to) return from ? [] : [[0, DAY]];
  const parts: [number, number][] =
    to && to < from
      ? [
          [from, DAY],
          [0, to],
        ]
      : [[from, to || DAY]];
  return parts;
}

/** What has to be said of hours after midnight that hold on certain days only, as controllers count them. */
export const midnightNote = (w: SchemeWindow): string =>
  modeOf(w) !== 'daily' && hoursOf(w).length > 1 ? '零点后的时段按当天日期判断' : '';

/** The length of a window, in minutes. */
export const windowLength = (w: SchemeWindow): number =>
  hoursOf(w).reduce((sum, [from, to]) => sum + to - from, 0);

/** One may begin where another ends. */
export function qvWinOverlap(a: SchemeWindow, b: SchemeWindow): boolean {
  return hoursOf(a).some(([a0, a1]) => hoursOf(b).some(([b0, b1]) => a0 < b1 && b0 < a1));
}

/** Whether one of two windows lies within the hours of the other. */
export function isWithin(a: SchemeWindow, b: SchemeWindow): boolean {
  const common = hoursOf(a).flatMap(([a0, a1]) =>
    hoursOf(b).map(([b0, b1]) => Math.max(0, Math.min(a1, b1) - Math.max(a0, b0))),
  );
  return sum(common) === Math.min(windowLength(a), windowLength(b));
}

/** Whether a window leaves nothing of another one over: none of its hours, none of its days. */
export function coversWindow(a: SchemeWindow, b: SchemeWindow): boolean {
  const days =
    modeOf(a) === 'daily' || (modeOf(a) === modeOf(b) && datesOf(b).every((date) => a.dates?.includes(date)));
  return days && isWithin(a, b) && windowLength(a) >= windowLength(b);
}

export function qvDateOverlap(a: SchemeWindow, b: SchemeWindow): boolean {
  const modes = [modeOf(a), modeOf(b)];
  if (modes.includes('daily')) return true;
  if (!modes.includes('custom')) return modes[0] === modes[1];
  if (modes[0] !== modes[1]) return spansOf(modes[0] === 'custom' ? a : b).length > 0;
  return spansOf(a).some(([a0, a1]) => spansOf(b).some(([b0, b1]) => a0 <= b1 && b0 <= a1));
}

export function qvSchemeSameWindow(a: SchemeWindow, b: SchemeWindow): boolean {
  return qvWinOverlap(a, b) && qvDateOverlap(a, b);
}

/** The hours of a window and its kind of day. The end of the day is written in two ways. */
export const hoursKey = (w: SchemeWindow): string =>
  [w.start ?? '', w.end === '24:00' ? '23:59' : (w.end ?? ''), modeOf(w)].join('|');

/** Schemes of one key compete for being active. */
export function qvSchemeWinKey(w: SchemeWindow): string {
  const dates = w.dates ?? [];
  const span = modeOf(w) === 'custom' && !dates.length ? spansOf(w).flat() : [];
  return [hoursKey(w), JSON.stringify(dates), ...span].join('|');
}

/** Whether a scheme runs on a day. Public holidays play no part: a weekday is a workday. */
export function spotSchemeDaysOk(w: SchemeWindow, day = new Date()): boolean {
  const weekend = day.getDay() % 6 === 0;
  const mode = w.dateMode || w.days;
  if (mode === 'workday') return !weekend;
  if (mode === 'holiday') return weekend;
  const date = localDate(day);
  return mode !== 'custom' || spansOf(w).some(([first, last]) => first <= date && date <= last);
}

/** Whether a window holds a time of day; one that begins later than it ends runs over midnight. */
export function spotSchemeCovers(w: SchemeWindow | null | undefined, time: string): boolean {
  const minute = qvTimeMin(time);
  return !!w && hoursOf(w).some(([from, to]) => from <= minute && minute < to);
}

/** Whether a window holds a moment. */
export const covers = (w: SchemeWindow, at: Date): boolean =>
  spotSchemeCovers(w, clockText(at)) && spotSchemeDaysOk(w, at);

/** Of two windows that hold a day, the one that names it more closely comes first: dates, kinds of day, every day. */
export function dayRank({ dateMode, days }: SchemeWindow): number {
  const mode = dateMode || days;
  if (mode === 'custom') return 0;
  return mode === 'workday' || mode === 'holiday' ? 1 : 2;
}

/** Whether a window counts on a day: one for certain dates does only on those, any other one always. */
export const countsOn = (w: SchemeWindow, day = new Date()): boolean =>
  dayRank(w) > 0 || spotSchemeDaysOk(w, day);

const DAY_LABELS = { workday: '工作日', holiday: '节假日' } as const;

/** Chosen days, those in a row as one span. */
function datesLabel(dates: readonly string[]): string {
  const spans: [first: string, last: string][] = [];
  for (const date of dates) {
    const span = spans.at(-1);
    const [year, month, day] = (span?.[1] ?? '').split('-').map(Number);
    if (span && localDate(new Date(year, month - 1, day + 1)) === date) span[1] = date;
    else spans.push([date, date]);
  }
  return spans.map(([first, last]) => (first === last ? first : `${first}~${last}`)).join('、');
}

export function spotSchemeDayLabel({ dateMode, days, dates, startDate, endDate }: SchemeWindow): string {
  const mode = dateMode || days;
  if (mode === 'custom' && dates?.length) return datesLabel(dates);
  if (mode === 'custom') return startDate && endDate ? `${startDate}~${endDate}` : '自定义日期';
  return mode === 'workday' || mode === 'holiday' ? DAY_LABELS[mode] : '全部';
}
