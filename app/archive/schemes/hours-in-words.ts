/** In which hours something is true that holds for a part of the day, in words. */
import { groupBy } from '../../core/kit/groups.ts';
import { localDate } from '../../core/kit/local-time.ts';
import type { TimingScheme } from '../../core/model/archive.ts';
import { awFmtMin } from '../periods/times.ts';
import { hoursOf, spotSchemeDayLabel, spotSchemeDaysOk } from './windows.ts';

/** Minutes of a day. */
type Span = [from: number, to: number];

const DAY = 1440;

const isRestDay = (day: Date): boolean => spotSchemeDaysOk({ dateMode: 'holiday' }, day);

/** A day of each kind, then those that plans were chosen for. */
function daysFor(schemes: readonly TimingScheme[]): Date[] {
  const dates = [...new Set(schemes.flatMap(({ dates = [] }) => dates))].sort();
  const today = new Date();
  const ahead = Array.from({ length: 14 + dates.length * 7 }, (_, day) => {
    return new Date(today.getFullYear(), today.getMonth(), today.getDate() + day);
  }).filter((day) => !dates.includes(localDate(day)));
  const chosen = dates.filter((date) => date >= localDate(today)).map((date) => new Date(`${date}T00:00`));
  return [ahead.find((day) => !isRestDay(day))!, ahead.find(isRestDay)!, ...chosen];
}

const inWords = (spans: readonly Span[]): string =>
  spans.map((span) => span.map(awFmtMin).join('–')).join('、');
const ALL_DAY = inWords([[0, DAY]]);

/** The hours of the chosen dates that have some of their own, then those of each kind of day. */
function hoursInWords(days: readonly Date[], hours: readonly string[]): string {
  const [work, rest] = hours;
  const dated = days.slice(2).map((day, i) => ({ day, its: hours[i + 2] }));
  const others = dated.filter(({ day, its }) => its !== (isRestDay(day) ? rest : work));
  const dates = [...groupBy(others, ({ its }) => its)].map(([its, all]) => {
    const label = spotSchemeDayLabel({ dateMode: 'custom', dates: all.map(({ day }) => localDate(day)) });
    return [`${label} `, its];
  });
  const other = dates.some(([, its]) => its) ? '其他' : '';
  const usual =
    work === rest
      ? [[other && `${other}日期 `, work]]
      : [
          [`${other}工作日 `, work],
          [`${other}节假日 `, rest],
        ];
  const told = [...dates, ...usual].filter(([, its]) => its).map(([label, its]) => label + its);
  const without = dates.filter(([, its]) => !its).map(([label]) => `（${label}除外）`);
  const text = [told.join('、'), ...without].join('');
  return text === ALL_DAY ? '' : text;
}

/** The times of day at which a junction may begin something else. */
const edgesOf = (schemes: readonly TimingScheme[]): number[] =>
  [...new Set([0, DAY, ...schemes.flatMap((scheme) => hoursOf(scheme).flat())])].sort((a, b) => a - b);

const momentOf = (day: Date, minute: number): Date =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate(), 0, minute);

/** Moments of all kinds of day: one for all that these schemes may run meanwhile. */
export const momentsOf = (schemes: readonly TimingScheme[]): Date[] =>
  daysFor(schemes).flatMap((day) =>
    edgesOf(schemes)
      .slice(0, -1)
      .map((minute) => momentOf(day, minute)),
  );

/** In which hours each text holds, in words; nothing where it always does. Moments without a text are left out. */
export function hoursByText(
  schemes: readonly TimingScheme[],
  textAt: (at: Date) => string,
): Map<string, string> {
  const edges = edgesOf(schemes);
  const days = daysFor(schemes);
  const found = new Map<string, Span[][]>();
  days.forEach((day, n) => {
    for (const [i, to] of edges.slice(1).entries()) {
      const from = edges[i];
      const text = textAt(momentOf(day, from));
      if (!text) continue;
      const spans = found.get(text) ?? days.map(() => []);
      found.set(text, spans);
      const last = spans[n].at(-1);
      if (last?.[1] === from) last[1] = to;
      else spans[n].push([from, to]);
    }
  });
  return new Map([...found].map(([text, spans]) => [text, hoursInWords(days, spans.map(inWords))]));
}
