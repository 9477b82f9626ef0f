/**
 * The time-of-day plans of an entry in one cell: 早高峰|07:00-09:00|workday|C=140 / 平峰|… Those for chosen days name them
 * behind it: 国庆|08:00-20:00|custom|C=90|2026-10-01~2026-10-07. Users also begin a new line for each.
 */
import type { TimingScheme } from '../../core/model/archive.ts';
import { MOST_SECONDS } from '../../core/model/limits.ts';
import { timeOfDay } from '../periods/times.ts';
import { cycleOf } from '../sync/schedule-issue.ts';

const DAYS = ['all', 'workday', 'holiday', 'custom'] as const;
const dayRuleOf = (text: string | undefined) => DAYS.find((known) => known === text);

/** Schemes that were issued say by their date mode when they run. What means nothing runs every day. */
const dayRule = ({ days, dateMode }: TimingScheme): string => dayRuleOf(dateMode || days) ?? 'all';

const NO_DAY = '无';

/** One span of days, of which an end may be open, or single ones. */
function datesText({ dates, days, startDate = '', endDate = '' }: TimingScheme): string {
  if (dates?.length) return dates.join();
  return days === 'custom' ? `${startDate}~${endDate}` : NO_DAY;
}

/** Workbooks may spell a carriage return out. */
const LINE_BREAKS = /(?:_x000D_)?[\r\n]+/g;

/** The marks between fields and between schemes would divide a name. */
const nameText = (name: string): string =>
  name.replaceAll('|', '｜').replaceAll('/', '／').replace(LINE_BREAKS, ' ');
/** Whether a plan that has come from a cell bears the name of another, as that is written there. */
export const isNamedAs = (read: TimingScheme, { name = '' }: TimingScheme): boolean =>
  read.name === nameText(name);
/** Old entries may hold anything. */
const timeText = (time: string, field: 'start' | 'end'): string => (timeOfDay(time, field) ? time : '');

export function archSchemesToStr(schemes: readonly TimingScheme[]): string {
  return schemes
    .map((scheme) => {
      const { name = '', start = '', end = '' } = scheme;
      const C = cycleOf(scheme);
      const days = dayRule(scheme);
      return [
        nameText(name),
        `${timeText(start, 'start')}-${timeText(end, 'end')}`,
        days,
        C ? `C=${C}` : '',
        ...(days === 'custom' ? [datesText(scheme)] : []),
      ].join('|');
    })
    .join(' / ');
}

/** Spreadsheets may hold times without their colon. */
function timeIn(name: string, text: string, field: 'start' | 'end', usual: string): string {
  const typed = text.trim();
  if (!typed) return usual;
  const time = timeOfDay(typed, field);
  if (!time) throw new Error(`时间计划「${name}」的时间「${typed}」无法识别`);
  return typed.includes(':') ? typed : time;
}

function cycleIn(name: string, text = ''): number {
  const digits = /C\s*=\s*(\d+)/.exec(text)?.[1];
  if (text && !digits) throw new Error(`时间计划「${name}」的周期「${text}」无法识别，应写作 C=90`);
  const C = Number(digits ?? 0);
  if (C > MOST_SECONDS) throw new Error(`时间计划「${name}」的周期（${C} s）过大`);
  return C;
}

const isDate = (text: string): boolean => /^\d{4}-\d\d-\d\d$/.test(text);

/** A plan whose days can't be told would run every day, and before all others. */
function daysIn(name: string, days = '', dates = ''): Partial<TimingScheme> {
  const rule = dayRuleOf(days || 'all');
  if (!rule) throw new Error(`时间计划「${name}」的日期「${days}」无法识别，应写作 ${DAYS.join('、')}`);
  const span = { days: rule, startDate: '', endDate: '' };
  if (rule !== 'custom') return span;
  const [first, last, ...more] = dates.split('~').map((date) => date.trim());
  if (last !== undefined && !more.length && [first, last].every((date) => !date || isDate(date)))
    return { ...span, startDate: first, endDate: last };
  const single = dates === NO_DAY ? [] : dates.split(',').map((date) => date.trim());
  if (!single.every(isDate))
    throw new Error(`时间计划「${name}」缺少日期，应写作 custom|C=90|2026-10-01~2026-10-07`);
  return { days: undefined, dateMode: 'custom', dates: single };
}

/** Times, cycles or dates that stand for a whole plan; a spreadsheet program stores a date as a number. */
const UNNAMED = /\d[:：.]\d|=|^[\d\s年月日-]+$/;
/** Behind a cycle, only its unit says nothing more. */
const MORE = /C\s*=\s*\d[\d.\s()（）s秒]*[^\d.\s()（）s秒]/i;

/** Null for an empty cell. */
export function archParseSchemes(text: string, now = Date.now()): TimingScheme[] | null {
  const hasLines = /[\r\n]/.test(text.trim());
  const pieces = text
    .replace(LINE_BREAKS, '/')
    .split('/')
    .filter((piece) => piece.trim());
  const first = Math.floor(Math.random() * 100_000);
  const plans = pieces.map((piece, i): TimingScheme => {
    // A line of its own may also be a heading or a note.
    if (!piece.includes('|') && (hasLines || UNNAMED.test(piece)))
      throw new Error(`时间计划「${piece.trim()}」无法识别，应写作 早高峰|07:00-09:00|workday|C=90`);
    const fields = piece.replace(/[；;，,、。\s]+$/, '').split('|');
    const [label, window, days, cycle = '', dates, ...more] = fields.map((field) => field.trim());
    const name = label || '全天';
    const rule = dayRuleOf(days || 'all');
    if (MORE.test(cycle) || more.some(Boolean) || (dates && rule && rule !== 'custom'))
      throw new Error(`时间计划「${name}」后面还有内容，多套之间应换行或用“ / ”分开`);
    const [start = '', end = ''] = (window || '00:00-23:59').split('-');
    return {
      id: `SC${now}_${(first + i) % 100_000}`,
      name,
      start: timeIn(name, start, 'start', '00:00'),
      end: timeIn(name, end, 'end', '23:59'),
      ...daysIn(name, days, dates),
      C: cycleIn(name, cycle),
      flowTotal: 0,
    };
  });
  return plans.length ? plans : null;
}
