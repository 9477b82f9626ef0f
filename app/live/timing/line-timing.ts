/** Which line a junction runs with, and what the line's solution has it do. */
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { type GoverningLine, governingLine, isIssuedBy } from '../../archive/schemes/running.ts';
import { issuesInForce } from '../../archive/schemes/schemes.ts';
import { hoursKey } from '../../archive/schemes/windows.ts';
import { lineRecords, timingKey } from '../../archive/sync/line-timing.ts';
import { isOneCrossing, isSameJunction } from '../../archive/sync/same-junction.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { heedRecords } from '../../core/kit/views.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line, Solution, SolutionRow } from '../../core/model/line.ts';
import { isInUse } from '../../core/model/line-model.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';

export const nameOf = ({ name }: { name?: string }): string => (name ?? '').trim();

export interface Place {
  line: Line;
  /** Index of the junction in its line. */
  i: number;
}

interface Following {
  solution: Solution | null | undefined;
  hours: string;
  /** When the schemes were issued that run the line's solution. */
  issues: ReadonlySet<number | undefined>;
  /** Whether they were issued with it. */
  isIssued: boolean;
  /** Whether it is meant for hours of which none has been issued yet. */
  isMeantForOthers: boolean;
}

/** Lines of which it is known whether they have issued schemes. */
let issuing = new WeakMap<Line, boolean>();
let following = new WeakMap<Line, Following>();

/** Where every junction stands, by name; crossings stand in several lines. */
let places: Map<string, Place[]> | null = null;

function placesNamed(name: string): readonly Place[] {
  places ??= groupBy(
    state.lines.flatMap((line) => line.intersections.map((_, i): Place => ({ line, i }))),
    ({ line, i }) => nameOf(line.intersections[i]),
  );
  return places.get(name) ?? [];
}

/** Where a junction stands, in every line that passes it. */
const placesAt = (it: Intersection): Place[] =>
  placesNamed(nameOf(it)).filter(({ line, i }) => isOneCrossing(line.intersections[i], it));

export interface PassingLine extends GoverningLine {
  place: Place;
}

/** The solved lines that bring a junction their timing. One that is only being laid out does so where no other passes. */
export function passing(it: Intersection, line: Line, entry = entriesOf(it)[0]): PassingLine[] {
  const solved = [placeIn(line, it), ...placesAt(it).filter((place) => place.line !== line)].filter(rowAt);
  const used = solved.filter((place) => isInUse(place.line));
  return (used.length ? used : solved)
    .sort((a, b) => state.lines.indexOf(a.line) - state.lines.indexOf(b.line))
    .map((place) => ({ name: place.line.name, issues: issuesTo(entry, place.line), place }));
}

export function placeIn(line: Line, it: Intersection): Place {
  const exact = line.intersections.indexOf(it);
  return {
    line,
    i: exact < 0 ? line.intersections.findIndex((other) => nameOf(other) === nameOf(it)) : exact,
  };
}

/** Where a junction stands in the line that governs it at a moment, as seen from one of its lines. */
export function governingPlace(
  it: Intersection,
  line: Line,
  at = new Date(),
  entry: ArchiveEntry | undefined = entriesOf(it)[0],
): Place {
  const own = placeIn(line, it);
  // Most junctions stand in one line alone.
  if (!nameOf(it) || placesNamed(nameOf(it)).length < 2 || !state.lines.includes(line)) return own;
  return governingLine(entry ?? {}, passing(it, line, entry), at)?.place ?? own;
}

/** Where the junction of an archive entry stands in the line that times it. */
export function placeOfEntry(entry: ArchiveEntry, at = new Date()): Place | null {
  const first = placesNamed(nameOf(entry)).find(({ line, i }) =>
    isSameJunction(line.intersections[i], entry),
  );
  return first ? governingPlace(first.line.intersections[first.i], first.line, at, entry) : null;
}

/** What a line has issued to a junction. One that runs on its own keeps what it had, which counts no more. */
function issuedTo(it: Intersection, line: Line): TimingScheme[] {
  const [entry] = entriesOf(it);
  return (!entry?.standalone && entry?.schemes?.filter(isIssuedBy(line))) || [];
}

export const issuedSchemes = (line: Line): TimingScheme[] =>
  line.intersections.flatMap((it) => issuedTo(it, line));

/** Whether a line has issued schemes to its junctions; else it runs all day. */
export function issuesSchemes(line: Line): boolean {
  let issues = issuing.get(line);
  if (issues === undefined) {
    issues = line.intersections.some((it) => issuedTo(it, line).length > 0);
    issuing.set(line, issues);
  }
  return issues;
}

/** Whether a line runs a junction in issued hours alone. One that the archive doesn't know has none, and runs it all day. */
export const issuesTo = (entry: ArchiveEntry | undefined, line: Line): boolean =>
  !!entry?.id && issuesSchemes(line);

/** The hours in which each junction is to run: the line's, else its own. */
function hoursMeant({ schedule, intersections }: Line): string[] {
  const { start, end, mode } = schedule ?? {};
  const ofAll = start && end && hoursKey({ start, end, dateMode: mode });
  return intersections.map(({ schedule: own = {} }) => {
    return ofAll || hoursKey({ ...own, dateMode: own.date ? 'custom' : 'daily' });
  });
}

function issuesFollowing(line: Line): Following {
  const known = following.get(line);
  const meant = hoursMeant(line);
  const hours = meant.join();
  if (known && known.solution === line.solution && known.hours === hours) return known;
  const issued = new Map<number, Map<number, string>>();
  const ofTheseHours: number[] = [];
  const inForce = issuesInForce(issuedSchemes(line));
  line.intersections.forEach((it, i) => {
    // What one on its own has kept tells plans apart as before, or they would change places when it leaves.
    for (const scheme of entriesOf(it)[0]?.schemes?.filter(isIssuedBy(line)) ?? []) {
      const { linePhases, issuedAt = 0 } = scheme;
      if (!linePhases || !inForce.has(issuedAt)) continue;
      issued.set(issuedAt, (issued.get(issuedAt) ?? new Map()).set(i, timingKey(linePhases)));
      if (hoursKey(scheme) === meant[i]) ofTheseHours.push(issuedAt);
    }
  });
  // A junction that was on its own lacks what was issued meanwhile.
  const runs = (timing: ReadonlyMap<number, string>) =>
    [...issued]
      .filter(([, keys]) => [...keys].every(([i, key]) => (timing.get(i) ?? key) === key))
      .map(([at]) => at);
  const now = runs(new Map(lineRecords(line).map((record, i) => [i, timingKey(record)])));
  const last = issued.get(Math.max(...ofTheseHours));
  const isIssued = now.length > 0;
  const issues = new Set(isIssued || !last ? now : runs(last).filter((at) => ofTheseHours.includes(at)));
  const isMeantForOthers = !isIssued && issued.size > 0 && !last;
  const found = { solution: line.solution, hours, issues, isIssued, isMeantForOthers };
  following.set(line, found);
  return found;
}

/** The scheme with which a line's solution was issued last, at any of its junctions; none when it never was. */
export function issuedWith(line: Line): TimingScheme | null {
  const { issues, isIssued } = issuesFollowing(line);
  if (!isIssued) return null;
  const its = issuedSchemes(line).filter((s) => s.linePhases && issues.has(s.issuedAt));
  return its.sort((a, b) => b.issuedAt! - a.issuedAt!)[0] ?? null;
}

/** Whether a line has a solution for other hours than it has ever issued: a save will issue those. */
export const awaitsIssue = (line: Line): boolean => issuesFollowing(line).isMeantForOthers;

/**
 * A line may be timed for one peak after the other, but has one solution. That runs in the hours that were issued with
 * it; one that nobody has issued yet runs in the hours of the line's schedule, once some have been issued for those. All
 * other schemes go on as they were issued: their timing.
 */
export function timingAsIssued(scheme: TimingScheme | null, line?: Line): LineSyncRecord | null {
  const { linePhases, fromLine, issuedAt } = scheme ?? {};
  const follows = !!line && fromLine === line.name && issuesFollowing(line).issues.has(issuedAt);
  return follows ? null : (linePhases ?? null);
}

export const rowAt = ({ line, i }: Place): SolutionRow | null => qvLineSolution(line)?.rows[i] ?? null;

export function install(): void {
  heedRecords(() => {
    places = null;
    issuing = new WeakMap();
    following = new WeakMap();
  });
}
