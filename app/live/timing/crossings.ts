/** Says after a save which crossings now run with the line, and which stay with another one, each with its hours. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { awFmtMin } from '../../archive/periods/times.ts';
import { governingLine, issuedSchemeAt, planAt } from '../../archive/schemes/running.ts';
import { hoursOf } from '../../archive/schemes/windows.ts';
import { localDate } from '../../core/kit/local-time.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { issuesTo, type PassingLine, passing, timingAsIssued } from './line-timing.ts';

/** What decides with which arterial a junction runs: as it stands, to be compared with what it is later. */
interface Crossing {
  name: string;
  entry: ArchiveEntry;
  lines: readonly PassingLine[];
}

/** Minutes of a day. */
type Span = [from: number, to: number];

const DAY = 1440;

function runsWith({ entry, lines }: Crossing, at: Date): Line | null {
  const governing = governingLine(entry, lines, at) ?? null;
  return planAt(entry, governing, at).by === 'arterial' ? governing!.place.line : null;
}

const issuedTo = ({ entry }: Crossing): TimingScheme[] =>
  (entry.schemes ?? []).filter(({ source }) => source === 'arterial');

/** A day of each kind, then those that plans were chosen for. */
function daysFor(schemes: readonly TimingScheme[]): Date[] {
  const dates = [...new Set(schemes.flatMap(({ dates = [] }) => dates))].sort();
  const today = new Date();
  const ahead = Array.from({ length: 14 + dates.length * 7 }, (_, day) => {
    return new Date(today.getFullYear(), today.getMonth(), today.getDate() + day);
  }).filter((day) => !dates.includes(localDate(day)));
  const isWeekend = (day: Date) => day.getDay() % 6 === 0;
  const chosen = dates.filter((date) => date >= localDate(today)).map((date) => new Date(`${date}T00:00`));
  return [ahead.find((day) => !isWeekend(day))!, ahead.find(isWeekend)!, ...chosen];
}

const inWords = (spans: readonly Span[]): string =>
  spans.map((span) => span.map(awFmtMin).join('–')).join('、');
const ALL_DAY = inWords([[0, DAY]]);

/** The hours of each kind of day, and of the chosen dates that have others. */
function hoursInWords(days: readonly Date[], hours: readonly string[]): string {
  const [work, rest] = hours;
  const usual =
    work === rest
      ? [['', work]]
      : [
          ['工作日 ', work],
          ['节假日 ', rest],
        ];
  const dates = days
    .slice(2)
    .map((day, i) => [`${localDate(day)} `, hours[i + 2], hours[day.getDay() % 6 ? 0 : 1]]);
  const all = [...usual, ...dates.filter(([, its, kind]) => its !== kind)].filter(([, its]) => its);
  return all.map(([label, its]) => (label || its !== ALL_DAY ? label + its : '')).join('、');
}

/** In which hours something is true of a junction with each other line, in words. */
function hoursByLine(schemes: readonly TimingScheme[], lineAt: (at: Date) => Line | null): Map<Line, string> {
  const edges = [...new Set([0, DAY, ...schemes.flatMap((scheme) => hoursOf(scheme).flat())])].sort(
    (a, b) => a - b,
  );
  const days = daysFor(schemes);
  const found = new Map<Line, Span[][]>();
  days.forEach((day, n) => {
    for (const [i, to] of edges.slice(1).entries()) {
      const from = edges[i];
      const line = lineAt(new Date(day.getFullYear(), day.getMonth(), day.getDate(), 0, from));
      if (!line) continue;
      const spans = found.get(line) ?? days.map(() => []);
      found.set(line, spans);
      const last = spans[n].at(-1);
      if (last?.[1] === from) last[1] = to;
      else spans[n].push([from, to]);
    }
  });
  return new Map([...found].map(([line, spans]) => [line, hoursInWords(days, spans.map(inWords))]));
}

/** Junctions with the same hours and line are told of together. */
function told(
  found: readonly (readonly [name: string, Map<Line, string>])[],
  words: (line: Line) => string,
): string {
  const names = new Map<string, string[]>();
  for (const [name, lines] of found)
    for (const [line, hours] of lines) {
      const text = (hours && `${hours} `) + words(line);
      names.set(text, [...(names.get(text) ?? []), name]);
    }
  return [...names].map(([text, its]) => `「${its.join('、')}」${text}`).join('；');
}

const operations = {
  /** With which arterials the junctions of a line run, to tell later what has become of that. */
  qvCrossingsOf: (line: Line): Crossing[] =>
    line.intersections.map((it) => {
      const entry = entriesOf(it)[0] ?? { id: '', name: it.name };
      return { name: it.name.trim(), entry: { ...entry }, lines: passing(it, line, entry) };
    }),

  /** Which junctions have left other lines for this one. */
  qvTellTaken(line: Line, former: readonly Crossing[]): void {
    const found = qv.qvCrossingsOf(line).flatMap((now, i) => {
      const before = former[i];
      if (now.lines.length < 2 || !before) return [];
      const lost = (at: Date): Line | null => {
        const loser = runsWith(before, at);
        return loser !== line && runsWith(now, at) === line ? loser : null;
      };
      return [[now.name, hoursByLine([...issuedTo(before), ...issuedTo(now)], lost)] as const];
    });
    const text = told(found, ({ name }) => `改随本干线运行，不再随「${name}」`);
    if (text) qv.toastAlso(text);
  },

  /**
   * With which other lines the junctions of a line run in hours for which it is meant, in words, and which junctions these
   * are. Moments that don't `count` are left out.
   */
  qvHoursWithOthers(
    line: Line,
    words: (other: Line) => string,
    counts: (i: number, at: Date) => boolean = () => true,
  ): { text: string; names: string[] } {
    const found = qv.qvCrossingsOf(line).flatMap((crossing, i) => {
      const { entry, lines, name } = crossing;
      if (lines.length < 2) return [];
      const isMeant = (at: Date): boolean => {
        const scheme = issuedSchemeAt(entry, line, at);
        return scheme ? !timingAsIssued(scheme, line) : !issuesTo(entry, line);
      };
      const other = (at: Date): Line | null => {
        const governing = isMeant(at) ? runsWith(crossing, at) : null;
        return governing && governing !== line && counts(i, at) ? governing : null;
      };
      const hours = hoursByLine(issuedTo(crossing), other);
      return hours.size ? [[name, hours] as const] : [];
    });
    return { text: told(found, words), names: found.map(([name]) => name) };
  },

  /** Which junctions run with other lines in hours for which this one has just been saved. */
  qvTellStaying(line: Line): void {
    const { text } = qv.qvHoursWithOthers(line, ({ name }) => `仍随「${name}」运行`);
    if (text) qv.toastAlso(text);
  },
};
type CrossingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CrossingOperations {}
}

export function install(): void {
  define(operations);
}
