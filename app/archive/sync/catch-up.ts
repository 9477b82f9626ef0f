/** A junction that comes back to its arterials, or into the archive, gets what they have issued. */
import { knowsRoads } from '../../core/junction/road-names.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line, SavedPlan, Solution } from '../../core/model/line.ts';
import { state } from '../../core/work/state.ts';
import { entriesOf } from '../entries/entry-lookup.ts';
import { isIssuedBy } from '../schemes/running.ts';
import { issuesInForce, planText, schemeSnapshot } from '../schemes/schemes.ts';
import { hoursKey, windowLength } from '../schemes/windows.ts';
import { issueTo, noteEnded, ownWindow } from './arterial-scheme.ts';
import { keepFitting } from './fitting-phases.ts';
import { completeRecord, lineRecords, timingKey } from './line-timing.ts';
import { isOneCrossing, isSameJunction, type NamedPlace } from './same-junction.ts';

export interface Standing {
  it: Intersection;
  line: Line;
}

/** Where a junction stands, in every arterial that passes it. */
export const standingOf = (junction: NamedPlace): Standing[] =>
  state.lines.flatMap((line) => {
    const it = line.intersections.find((other) => isSameJunction(other, junction));
    return it ? [{ it, line }] : [];
  });

/** An arterial on which a junction stands, and which tells by its own course how the roads of a name run. */
export const arterialKnowing = (junction: NamedPlace, name: string): Line | null =>
  standingOf(junction).find(({ line }) => knowsRoads(line, name))?.line ?? null;

/** What a line has its junctions do, or had them do by one of its plans. */
interface Timed {
  intersections: readonly Intersection[];
  records: readonly Partial<LineSyncRecord>[];
  /** Those that have been drawn anew since. What such a one was issued went with its roads. */
  redrawn?: readonly Intersection[];
}

/** As it would be loaded: what has been drawn anew since goes on with phases that fit it. */
export function timingOfPlan(line: Line, plan: SavedPlan): Timed {
  const { offsets, cycleTime } = plan;
  const intersections = structuredClone(plan.intersections);
  const redrawn = intersections.filter((it) => {
    const present = line.intersections.find((other) => isOneCrossing(other, it));
    return keepFitting(it, present, { ...line, intersections }, cycleTime);
  });
  const rows = offsets?.length === intersections.length ? offsets.map((offsetRel) => ({ offsetRel })) : [];
  const then = { ...line, intersections, solution: undefined };
  return { intersections, records: lineRecords(then, { rows } as Solution), redrawn };
}

/** The hours with which a plan was issued. */
const issuedHours = ({ schedule: { start, end, mode } = {} }: SavedPlan): string =>
  hoursKey({ start, end, dateMode: mode });

const indexIn = ({ intersections }: Timed, it: Intersection): number =>
  intersections.findIndex((other) => isOneCrossing(other, it));

/** A junction with what a line has issued to it. */
export interface Holder {
  it: Intersection;
  scheme: TimingScheme;
}

/** Whether these junctions were issued what a plan has them do. */
export const isIssueOf = (plan: Timed, holders: readonly Holder[]): boolean =>
  holders.every(({ it, scheme: { linePhases } }) => {
    const i = indexIn(plan, it);
    const key = ({ C, offset, phases }: Partial<LineSyncRecord> = {}): string =>
      timingKey({ C, offset, phases: plan.redrawn?.includes(plan.intersections[i]) ? [] : phases });
    return !linePhases || key(linePhases) === key(plan.records[i]);
  });

/** What the other junctions of a line have got from it. */
const issuedBeside = (entry: ArchiveEntry, line: Line): Holder[] =>
  line.intersections.flatMap((it) => {
    const [other] = entriesOf(it);
    if (!other || other === entry || other.standalone || other.__sharedRef) return [];
    return (other.schemes ?? []).filter(isIssuedBy(line)).map((scheme) => ({ it, scheme }));
  });

/** When a line issued what a junction lacks of it: somebody has deleted that there. */
export function lackedOf(entry: ArchiveEntry, line: Line): number[] {
  const own = entry.schemes?.filter(isIssuedBy(line)).map(({ issuedAt }) => issuedAt ?? 0);
  const inForce = issuesInForce(issuedBeside(entry, line).map(({ scheme }) => scheme));
  return entry.standalone ? [] : [...inForce].filter((at) => !own?.includes(at));
}

/** Ends the note that a junction has left a line; tells what it lacked then. */
function noteReturn(entry: ArchiveEntry, { id }: Line): readonly number[] {
  const { [id]: lacked = [], ...others } = entry.leftLines ?? {};
  if (Object.keys(others).length) entry.leftLines = others;
  else delete entry.leftLines;
  return lacked;
}

/**
 * Whether a junction has just joined its line, or come back: it gets what the others run when that is saved. At a crossing, the
 * user may have deleted what another one lacks.
 */
export const isBack = (entry: ArchiveEntry, line: Line): boolean =>
  (!entry.linePhases && !entry.schemes?.some(isIssuedBy(line))) || !!entry.leftLines?.[line.id];

/**
 * Gives a junction what the others of its line run. The saved plan that was issued to them tells what that has the junction do,
 * or the line's present timing, where it is that.
 */
export function catchUp(entry: ArchiveEntry, { it, line }: Standing): void {
  const lacked = noteReturn(entry, line);
  const isIts = isIssuedBy(line);
  const beside = issuedBeside(entry, line);
  if (!beside.length) return;
  const staying = issuesInForce(beside.map(({ scheme }) => scheme));
  entry.schemes = entry.schemes?.filter((scheme) => !isIts(scheme) || staying.has(scheme.issuedAt ?? 0));
  const plans = state.savedPlans.filter((plan) => plan.lineId === line.id && plan.intersections?.length);
  const timings: (Timed & { hours?: string })[] = [
    ...plans.reverse().map((plan) => ({ ...timingOfPlan(line, plan), hours: issuedHours(plan) })),
    { intersections: line.intersections, records: lineRecords(line) },
  ];
  for (const at of [...staying].sort((a, b) => a - b)) {
    if (lacked.includes(at) || entry.schemes?.some((own) => isIts(own) && own.issuedAt === at)) continue;
    const holders = beside.filter(({ scheme }) => (scheme.issuedAt ?? 0) === at);
    const [{ scheme }] = holders;
    // A plan may have been saved before the junction joined the line.
    const possible = timings.filter((timed) => indexIn(timed, it) >= 0 && isIssueOf(timed, holders));
    // Two plans may time this junction alone in different ways.
    const then = possible.find(({ hours }) => hours === hoursKey(scheme)) ?? possible[0];
    // Nobody knows what such a plan would have had the junction do.
    if (!then) continue;
    const i = indexIn(then, it);
    const isInOwnHours = scheme.lineName !== undefined;
    const schedule = then.intersections[i].schedule;
    if (isInOwnHours && !windowLength(schedule ?? {})) continue;
    const { linePhases, ...fields } = structuredClone(scheme);
    const record = then.records[i];
    const phaseCount = record.phases?.length ?? 0;
    const own = {
      ...fields,
      ...(isInOwnHours && ownWindow(schedule!)),
      // All junctions of a plan count from one moment.
      ...(linePhases && { linePhases: completeRecord({ ...record, base: linePhases.base }, null) }),
      snapshot: entry.plan ? schemeSnapshot(entry.plan) : null,
      C: record.C,
      phaseCount,
      plan: planText(record.C, phaseCount),
    };
    issueTo(entry, own, staying);
  }
}

/**
 * Colleagues' arterials may bear the names of the user's own. What only theirs have issued leaves a copy of their entry, and
 * the user's give what they have issued.
 */
export function leaveNamesakes(copy: ArchiveEntry): void {
  for (const line of state.lines) {
    const isIts = isIssuedBy(line);
    const isTheirs = (scheme: TimingScheme): boolean =>
      isIts(scheme) && !issuedBeside(copy, line).some((own) => own.scheme.issuedAt === scheme.issuedAt);
    if (!copy.schemes?.some(isTheirs)) continue;
    copy.schemes = copy.schemes.filter((scheme) => !isTheirs(scheme));
    noteEnded(copy);
    const place = standingOf(copy).find((standing) => standing.line === line);
    if (place) catchUp(copy, place);
  }
}

/** An entry as it is once the line is saved. */
export function caughtUp(entry: ArchiveEntry, place: Standing): ArchiveEntry {
  if (!isBack(entry, place.line)) return entry;
  const next = structuredClone(entry);
  catchUp(next, place);
  return next;
}
