/**
 * The time-of-day schemes of a junction. Its own and those that arterials issue stand side by side; the one issued
 * last wins.
 */
import { withoutArterial } from '../../core/junction/design.ts';
import { groupBy } from '../../core/kit/groups.ts';
import { localMs } from '../../core/kit/local-time.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { qvDateModeDesc } from '../../core/model/date-modes.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { timingKey } from '../sync/line-timing.ts';
import { before } from './running.ts';
import {
  coversWindow,
  hoursKey,
  isWithin,
  qvSchemeSameWindow,
  qvSchemeWinKey,
  type SchemeWindow,
} from './windows.ts';

interface Schemed {
  schemes?: TimingScheme[];
}

const issuedAt = (scheme: TimingScheme): number => scheme.issuedAt || localMs(scheme.savedAt);

/**
 * The time of what is issued now: later than all that these records hold, also what a machine has written whose clock was
 * ahead. Of two schemes for the same hours the one issued last runs.
 */
export function issueTime(records: readonly Schemed[]): number {
  const last = records.flatMap(({ schemes = [] }) => schemes).reduce((at, s) => Math.max(at, issuedAt(s)), 0);
  return Math.max(Date.now(), last + 1);
}

/** Fills in place what schemes of earlier versions lack. One without any date is older than all that were issued. */
export function qvSchemeNormalize<T extends TimingScheme | null | undefined>(scheme: T): T {
  if (!scheme) return scheme;
  scheme.source ||= 'self';
  scheme.issuedAt ||= issuedAt(scheme);
  scheme.active ??= true;
  return scheme;
}

const modeOf = (scheme: TimingScheme): string => scheme.dateMode || 'daily';

/** Whether two schemes of a line run the same; one from before timings were kept runs what the line does. */
export const isTimedAlike = (a: TimingScheme, b: TimingScheme): boolean =>
  !a.linePhases || !b.linePhases || timingKey(a.linePhases) === timingKey(b.linePhases);

/** Whether a window leaves none of the days over for which an older one was chosen. */
const takesDates = ({ dates = [] }: TimingScheme, old: TimingScheme): boolean =>
  modeOf(old) !== 'custom' || (old.dates ?? []).every((date) => dates.includes(date));

/**
 * Whether a line's new scheme and an old one are two plans, one of them for some hours or dates of the other, and not one
 * whose hours or days have changed. `issued`: all that the junction has got from the line.
 */
export function isBeside(old: TimingScheme, scheme: TimingScheme, issued: readonly TimingScheme[]): boolean {
  const isAlike = isTimedAlike(old, scheme);
  const [dated, usual] = modeOf(old) === 'custom' ? [old, scheme] : [scheme, old];
  // The date of a single junction belongs to a plan that others may run every day.
  if (modeOf(dated) === 'custom' && modeOf(usual) === 'daily' && dated.lineName === undefined) {
    const isOtherFirst = (other: TimingScheme): boolean =>
      before(other, usual) < 0 && qvSchemeSameWindow(other, dated) && !isTimedAlike(other, usual);
    // Where the usual plan would run the same in all that time, it has only got other days.
    return !isAlike || !coversWindow(usual, dated) || issued.some(isOtherFirst);
  }
  return (
    !isAlike && isWithin(old, scheme) && !(hoursKey(old) === hoursKey(scheme) && takesDates(scheme, old))
  );
}

/**
 * When the plans were issued that a line goes on with, of all that it has issued to its junctions. One of them may have kept
 * a plan that the others have no more.
 */
export function issuesInForce(issued: readonly TimingScheme[]): Set<number> {
  const holders = new Map<number, number>();
  for (const { issuedAt = 0 } of issued) holders.set(issuedAt, (holders.get(issuedAt) ?? 0) + 1);
  const most = Math.max(...holders.values());
  return new Set([...holders].filter(([, count]) => count * 2 >= most).map(([issuedAt]) => issuedAt));
}

/** When schemes were issued that go on beside a new one: all junctions of a line agree on them. */
export type Issues = ReadonlySet<number | undefined>;

/**
 * A line's new schedule replaces what that line issued for the same hours, so that it can be narrowed too, and so can the
 * dates that were chosen for it. Those for chosen dates, for workdays and for weekends stand side by side, and so do a
 * plan for the day and one for its peak, or one for every day and one for chosen dates.
 */
export function replacedBy(scheme: TimingScheme, staying: Issues): (old: TimingScheme) => boolean {
  if (scheme.source !== 'arterial')
    return (old) => old.source === 'self' && qvSchemeWinKey(old) === qvSchemeWinKey(scheme);
  const apart = (old: TimingScheme): boolean =>
    modeOf(old) !== modeOf(scheme) && ![modeOf(old), modeOf(scheme)].includes('daily');
  return (old) =>
    old.source === 'arterial' &&
    old.fromLine === scheme.fromLine &&
    (qvSchemeSameWindow(old, scheme) || (hoursKey(old) === hoursKey(scheme) && isTimedAlike(old, scheme))) &&
    !apart(old) &&
    !staying.has(old.issuedAt);
}

/** Leaves only the last issued scheme of each window active. */
export function settleRivals(schemes: readonly TimingScheme[]): void {
  const windows = groupBy(schemes, (s) => qvSchemeWinKey(qvSchemeNormalize(s)));
  for (const rivals of windows.values()) {
    if (rivals.length < 2) continue;
    const last = Math.max(...rivals.map((s) => s.issuedAt!));
    for (const s of rivals) s.active = s.issuedAt === last;
  }
}

/** Adds a scheme in place of its predecessor. */
export function archiveSchemePush<T extends Schemed>(
  record: T,
  scheme: TimingScheme,
  staying: Issues = new Set(),
): T {
  const replaced = replacedBy(qvSchemeNormalize(scheme), staying);
  record.schemes = [...(record.schemes ?? []).filter((old) => !replaced(old)), scheme];
  settleRivals(record.schemes);
  return record;
}

/** A design as schemes keep it: without its own schemes and its ties to the page. */
export function schemeSnapshot(design: SpotDesign): SpotDesign {
  const { src, schemes, __savedSig, __period, __scheme, __entry, ...snapshot } = design;
  return structuredClone(snapshot) as SpotDesign;
}

/** The days of a window in words. */
export function windowDays({ dateMode, dates, days, startDate, endDate }: SchemeWindow): string {
  if (days === 'custom' && !dates?.length) return `自定义：${startDate || '全年'} ~ ${endDate || '全年'}`;
  return qvDateModeDesc({ mode: dateMode || (days === 'all' ? undefined : days), dates });
}

/** What is stored as the plan of a scheme, in words. */
export const planText = (C: number | undefined, phaseCount: number): string =>
  `周期 ${C}s · ${phaseCount} 相位`;

/** What a junction's own design becomes when it is saved: the scheme of a period, or of the whole day. */
export function ownScheme(
  entry: ArchiveEntry,
  phaseCount: number,
  window: SchemeWindow,
  period?: string,
  issuedAt = issueTime([entry]),
): TimingScheme {
  return {
    ...window,
    id: `SC${issuedAt}_S`,
    name: period ? `${period}（单点优化）` : '单点全天方案',
    dateDesc: windowDays(window),
    snapshot: schemeSnapshot(withoutArterial(entry.plan!)),
    C: entry.C,
    phaseCount,
    fromLine: '',
    source: 'self',
    issuedAt,
    savedAt: entry.savedAt,
    plan: planText(entry.C, phaseCount),
  };
}

function lastIssued(schemes: readonly TimingScheme[]): TimingScheme | null {
  return schemes.reduce<TimingScheme | null>(
    (last, s) => (last && issuedAt(last) >= issuedAt(s) ? last : s),
    null,
  );
}

/** The newest scheme whatever its window: an entry's cycle and control mode are its. */
export function archiveLatestScheme(record: Schemed | null | undefined): TimingScheme | null {
  return lastIssued(record?.schemes ?? []);
}

/** The junction's own schemes that run in a window. */
export function selfSchemesActiveInWindow(record: Schemed, window: SchemeWindow): TimingScheme[] {
  return (record.schemes ?? []).filter(
    (s) => s.source !== 'arterial' && s.active !== false && qvSchemeSameWindow(s, window),
  );
}

/** The window of a period, or the whole day. */
export function qvPeriodWindow(period?: ArchivePeriod | null): SchemeWindow {
  const { days = 'all', startDate, endDate } = period ?? {};
  return {
    start: period?.start || '00:00',
    end: period?.end || '23:59',
    dateMode: days === 'all' ? 'daily' : days,
    dates: [],
    ...(days === 'custom' && { days, startDate, endDate }),
  };
}
