/** What becomes of a line's crossings, each with its hours: with which line they run, and which waves end there. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { hoursByText, momentsOf } from '../../archive/schemes/hours-in-words.ts';
import { governingLine, issuedSchemeAt, planAt } from '../../archive/schemes/running.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { endsIssuedWave } from './issued-waves.ts';
import { issuesTo, type PassingLine, type Place, passing, timingAsIssued } from './line-timing.ts';
import { runsOf } from './wave.ts';
import { type Ended, tellEnded } from './wave-news.ts';

/** What decides with which arterial a junction runs: as it stands, to be compared with what it is later. */
interface Crossing {
  name: string;
  entry: ArchiveEntry;
  lines: readonly PassingLine[];
}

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

/** Whether the wave that a line has by its plan for a moment ends at a crossing. */
function losesWave({ entry }: Crossing, place: Place, at: Date): boolean {
  const scheme = issuedSchemeAt(entry, place.line, at);
  const issued = timingAsIssued(scheme, place.line);
  if (scheme && issued) return endsIssuedWave(place, scheme, issued, qv.qvRunsNow(entry, at));
  return (!!scheme || !issuesTo(entry, place.line)) && !!qv.qvWaveEndAt(place, at);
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
function told(found: readonly Found[]): string[] {
  const together = groupBy(found, ({ text, hours }) => (hours && `${hours} `) + text);
  return [...together].map(([text, its]) => `「${its.map(({ name }) => name).join('、')}」${text}`);
}

const operations = {
  /** With which arterials the junctions of a line run, to tell later what has become of that. */
  qvCrossingsOf: (line: Line): Crossing[] =>
    line.intersections.map((it) => {
      const { name, lat, lng } = it;
      const entry = entriesOf(it)[0] ?? { id: '', name, lat, lng };
      return { name: name.trim(), entry: { ...entry }, lines: passing(it, line, entry) };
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
    for (const text of told(found)) qv.toastAlso(text);
  },

  /**
   * With which other lines the junctions of a line run in hours for which it is meant, in words, and which junctions these
   * are. Moments without `words` are left out. `planned`: what the junctions will have once the line is saved, if that counts.
   */
  qvHoursWithOthers(
    line: Line,
    words: (other: Line, i: number, at: Date, entry: ArchiveEntry) => string,
    planned?: ReadonlyMap<Intersection, TimingScheme[]>,
  ): { texts: string[]; names: string[] } {
    const found = qv.qvCrossingsOf(line).flatMap((crossing, i) => {
      if (crossing.lines.length < 2) return [];
      const schemes = planned?.get(line.intersections[i]);
      if (schemes) Object.assign(crossing.entry, { schemes });
      const other = (at: Date): string => {
        // One that has never issued hours runs all day until then.
        const hasHours = !schemes || issuedSchemeAt(crossing.entry, line, at);
        const governing = hasHours && isMeant(crossing, line, at) ? runsWith(crossing, at) : null;
        return governing && governing !== line ? words(governing, i, at, crossing.entry) : '';
      };
      return foundAt(crossing.name, hoursByText(issuedTo(crossing), other));
    });
    return { texts: told(found), names: found.map(({ name }) => name) };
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
          const winner = isMeant(crossing, line, at) ? runsWith(crossing, at) : null;
          const isOther = winner && (winner === line) !== (loser === line);
          return isOther && losesWave(crossing, place, at) ? loser.name : '';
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
    return momentsOf(schemes).filter(runsOf(line));
  },

  /**
   * Which junctions run with other lines in hours for which this one has just been saved, and which waves that ends: none of
   * other lines, where the save has issued nothing.
   */
  qvTellStaying(line: Line, isIssued?: boolean): void {
    for (const text of qv.qvHoursWithOthers(line, ({ name }) => `仍随「${name}」运行`).texts)
      qv.toastAlso(text);
    tellEnded(qv.qvWavesEndedAt(line).filter((ended) => !isIssued || ended.line === line));
  },
};
type CrossingOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends CrossingOperations {}
}

export function install(): void {
  define(operations);
}
