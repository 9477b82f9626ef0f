/** The time-of-day plans of an entry in one cell: 早高峰|07:00-09:00|workday|C=140 / 平峰|… */
import type { DayRule, TimingScheme } from '../../core/model/archive.ts';
import { MOST_SECONDS } from '../../core/model/limits.ts';
import { timeOfDay } from '../periods/times.ts';

/** Schemes that were issued say by their date mode when they run. */
function dayRule({ days, dateMode }: TimingScheme): string {
  return (dateMode === 'daily' ? 'all' : dateMode) || days || 'all';
}

/** The marks between fields and between schemes would divide a name. */
const nameText = (name: string): string => name.replaceAll('|', '｜').replaceAll('/', '／');
/** Old entries may hold anything. */
const timeText = (time: string, field: 'start' | 'end'): string => (timeOfDay(time, field) ? time : '');

export function archSchemesToStr(schemes: readonly TimingScheme[]): string {
  return schemes
    .map((scheme) => {
      const { name = '', start = '', end = '', C } = scheme;
      return [
        nameText(name),
        `${timeText(start, 'start')}-${timeText(end, 'end')}`,
        dayRule(scheme),
        C ? `C=${C}` : '',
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

/** Null for an empty cell. */
export function archParseSchemes(text: string, now = Date.now()): TimingScheme[] | null {
  const pieces = text.split('/').filter((piece) => piece.trim());
  const first = Math.floor(Math.random() * 100_000);
  const plans = pieces.map((piece, i): TimingScheme => {
    if (!piece.includes('|') && /\d[:：.]\d|=/.test(piece))
      throw new Error(`时间计划「${piece.trim()}」无法识别，应写作 早高峰|07:00-09:00|workday|C=90`);
    const [label, window, days, cycle] = piece.split('|').map((field) => field.trim());
    const name = label || '全天';
    const [start = '', end = ''] = (window || '00:00-23:59').split('-');
    return {
      id: `SC${now}_${(first + i) % 100_000}`,
      name,
      start: timeIn(name, start, 'start', '00:00'),
      end: timeIn(name, end, 'end', '23:59'),
      days: (days || 'all') as DayRule['days'],
      startDate: '',
      endDate: '',
      C: cycleIn(name, cycle),
      flowTotal: 0,
    };
  });
  return plans.length ? plans : null;
}
