/** What becomes of a line's crossings, each with its hours: with which line they run, and which waves end there. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { awFmtMin } from '../../archive/periods/times.ts';
import { governingLine, issuedSchemeAt, planAt } from '../../archive/schemes/running.ts';
import { hoursOf } from '../../archive/schemes/windows.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { localDate } from '../../core/kit/local-time.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Line } from '../../core/model/line.ts';
import { issuesTo, type PassingLine, passing, timingAsIssued } from './line-timing.ts';
import { runsOf } from './wave.ts';
import { type Ended, tellEnded } from './wave-news.ts';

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

/** Whether a line is to run its solution at a junction at a moment. */
function isMeant({ entry }: Crossing, line: Line, at: Date): boolean {
  const scheme = issuedSchemeAt(entry, line, at);
  return scheme ? !timingAsIssued(scheme, line) : !issuesTo(entry, line);
}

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

/** The times of day at which a junction may begin something else. */
const edgesOf = (schemes: readonly TimingScheme[]): number[] =>
  [...new Set([0, DAY, ...schemes.flatMap((scheme) => hoursOf(scheme).flat())])].sort((a, b) => a - b);

const momentOf = (day: Date, minute: number): Date =>
  new Date(day.getFullYear(), day.getMonth(), day.getDate(), 0, minute);

/** In which hours what can be said of a junction is true, in words. */
function hoursByText(schemes: readonly TimingScheme[], textAt: (at: Date) => string): Map<string, string> {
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

/** What is true of one junction in some hours. */
interface Found {
  name: string;
  text: string;
  hours: string;
}

const foundAt = (name: string, texts: ReadonlyMap<string, string>): Found[] =>
  [...texts].map(([text, hours]) => ({ name, text, hours }));

/** Junctions with the same hours and line are told of together. */
function told(found: readonly Found[]): string {
  const together = groupBy(found, ({ text, hours }) => (hours && `${hours} `) + text);
  return [...together]
    .map(([text, its]) => `「${its.map(({ name }) => name).join('、')}」${text}`)
    .join('；');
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
      const lost = (at: Date): string => {
        const loser = runsWith(before, at);
        const isLost = loser && loser !== line && runsWith(now, at) === line;
        return isLost ? `改随本干线运行，不再随「${loser.name}」` : '';
      };
      return foundAt(now.name, hoursByText([...issuedTo(before), ...issuedTo(now)], lost));
    });
    const text = told(found);
    if (text) qv.toastAlso(text);
  },

  /**
   * With which other lines the junctions of a line run in hours for which it is meant, in words, and which junctions these
   * are. Moments without `words` are left out.
   */
  qvHoursWithOthers(
    line: Line,
    words: (other: Line, i: number, at: Date) => string,
  ): { text: string; names: string[] } {
    const found = qv.qvCrossingsOf(line).flatMap((crossing, i) => {
      if (crossing.lines.length < 2) return [];
      const other = (at: Date): string => {
        const governing = isMeant(crossing, line, at) ? runsWith(crossing, at) : null;
        return governing && governing !== line ? words(governing, i, at) : '';
      };
      return foundAt(crossing.name, hoursByText(issuedTo(crossing), other));
    });
    return { text: told(found), names: found.map(({ name }) => name) };
  },

  /** Which waves end at the crossings of a line: those of others by its plan, and its own by theirs. */
  qvWavesEndedAt(line: Line): Ended[] {
    return qv.qvCrossingsOf(line).flatMap((crossing) => {
      const { lines, name } = crossing;
      return (lines.length > 1 ? lines : []).flatMap(({ place }) => {
        const loser = place.line;
        // Nobody misses the wave of a line that is only being laid out.
        if (loser !== line && !loser.solutionAt) return [];
        const ends = (at: Date): string => {
          const winner = isMeant(crossing, loser, at) ? runsWith(crossing, at) : null;
          const isOther = loser === line ? winner !== line : winner === line && isMeant(crossing, line, at);
          return winner && isOther && qv.qvWaveEndAt(place, at) ? loser.name : '';
        };
        return [...hoursByText(issuedTo(crossing), ends).values()].map((hours) => ({
          line: loser,
          name,
          hours,
        }));
      });
    });
  },

  /** Moments of all kinds of day at which a line runs its solution: one for all that its junctions may run meanwhile. */
  qvRunMoments(line: Line): Date[] {
    const schemes = line.intersections.flatMap((it) => entriesOf(it)[0]?.schemes ?? []);
    const edges = edgesOf(schemes).slice(0, -1);
    const moments = daysFor(schemes).flatMap((day) => edges.map((minute) => momentOf(day, minute)));
    return moments.filter(runsOf(line));
  },

  /** Which junctions run with other lines in hours for which this one has just been saved, and which waves that ends. */
  qvTellStaying(line: Line): void {
    const { text } = qv.qvHoursWithOthers(line, ({ name }) => `仍随「${name}」运行`);
    if (text) qv.toastAlso(text);
    tellEnded(qv.qvWavesEndedAt(line));
  },
};
type CrossingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CrossingOperations {}
}

export function install(): void {
  define(operations);
}
