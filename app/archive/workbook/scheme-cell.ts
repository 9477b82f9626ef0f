/** The time-of-day plans of an entry in one cell: 早高峰|07:00-09:00|workday|C=140 / 平峰|… */
import type { DayRule, TimingScheme } from '../../core/model/archive.ts';
import { timeOfDay } from '../periods/times.ts';

/** Schemes that were issued say by their date mode when they run. */
function dayRule({ days, dateMode }: TimingScheme): string {
  return (dateMode === 'daily' ? 'all' : dateMode) || days || 'all';
}

export function archSchemesToStr(schemes: readonly TimingScheme[]): string {
  return schemes
    .map((scheme) => {
      const { name = '', start = '', end = '', C } = scheme;
      return [name, `${start}-${end}`, dayRule(scheme), C ? `C=${C}` : ''].join('|');
    })
    .join(' / ');
}

/** Spreadsheets may hold times without their colon. */
const timeIn = (text: string, field: 'start' | 'end'): string =>
  (!text.includes(':') && timeOfDay(text, field)) || text.trim();

/** Null for an empty cell. Times and days are taken as they stand. */
export function archParseSchemes(text: string, now = Date.now()): TimingScheme[] | null {
  const pieces = text.split('/').filter((piece) => piece.trim());
  const first = Math.floor(Math.random() * 100_000);
  const plans = pieces.map((piece, i): TimingScheme => {
    const [name, window, days, cycle] = piece.split('|').map((field) => field.trim());
    const [start = '', end = ''] = (window || '00:00-23:59').split('-');
    return {
      id: `SC${now}_${(first + i) % 100_000}`,
      name: name || '全天',
      start: timeIn(start, 'start') || '00:00',
      end: timeIn(end, 'end') || '23:59',
      days: (days || 'all') as DayRule['days'],
      startDate: '',
      endDate: '',
      C: Number(/C\s*=\s*(\d+)/.exec(cycle ?? '')?.[1] ?? 0),
      flowTotal: 0,
    };
  });
  return plans.length ? plans : null;
}
