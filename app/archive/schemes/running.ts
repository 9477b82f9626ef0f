/**
 * The rule by which a junction runs what it runs. To learn what that is, call `qv.qvRunsNow(entry)`, which knows the
 * arterials. What comes first here counts:
 *
 * 1. A plan that somebody has pinned runs all day.
 * 2. Each arterial that passes the junction brings windows there: the hours that it has issued, or the whole day where it has
 *    issued none. Of all windows that cover the moment, whichever arterial they come from, the one for nearer days counts,
 *    then the shorter, then the one issued later. An arterial without issued hours comes after them all, and of several the
 *    one that sent its timing last. One that nobody has saved or optimised yet has no window where another one passes.
 * 3. Where no window covers the moment, and in a junction that was taken out of its arterials, the junction's own plans run, by
 *    the same order.
 * 4. Without one, its design as it stands.
 */
import type { ArchiveEntry, ArchivePeriod, ManualScheme, TimingScheme } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import { namesLine } from '../sync/line-timing.ts';
import { covers, dayRank, windowLength } from './windows.ts';

type Pinned = Pick<ArchiveEntry, 'schemes' | 'manualScheme'>;
export type Timed = Pinned & Pick<ArchiveEntry, 'standalone'>;

/** By what a pin knows its scheme again. */
export function archSchemeKey({ id, name = '', start = '', end = '' }: TimingScheme): string {
  return id || `${name}|${start}|${end}`;
}

export const archSchemeCoversAllDay = (scheme: TimingScheme | null | undefined): boolean =>
  !!scheme && windowLength(scheme) === 1440;

/** The pinned scheme; none when it is gone. */
export function archManualScheme({ schemes, manualScheme }: Pinned): TimingScheme | null {
  return (manualScheme && schemes?.find((s) => archSchemeKey(s) === manualScheme.key)) || null;
}

/** The period of a junction's day that holds a moment; of several, the one that takes precedence as a scheme would. */
export function periodCovering(
  periods: readonly ArchivePeriod[] = [],
  at = new Date(),
): ArchivePeriod | undefined {
  const held = periods.filter((period) => covers(period, at));
  return held.sort((a, b) => dayRank(a) - dayRank(b) || windowLength(a) - windowLength(b))[0];
}

/** A period that was never solved has a scheme without a timing, and so has a design beyond capacity. It never runs. */
export const hasTiming = ({ C, phases }: TimingScheme): boolean => num(C) > 0 || !!phases?.length;

/** Sorts schemes as they take precedence: by how closely they name their days, then the shorter, then the last issued. */
export function before(a: TimingScheme, b: TimingScheme): number {
  return (
    Number(!!a.fromTemplate) - Number(!!b.fromTemplate) ||
    dayRank(a) - dayRank(b) ||
    windowLength(a) - windowLength(b) ||
    num(b.issuedAt) - num(a.issuedAt)
  );
}

/** Whether a plan for the whole day was saved after the one of the junction's own design: it runs in its place. */
export const runsInstead = (plan: TimingScheme, own: TimingScheme): boolean =>
  plan.source !== 'arterial' &&
  hasTiming(plan) &&
  archSchemeCoversAllDay(plan) &&
  dayRank(plan) === dayRank(own) &&
  num(plan.issuedAt) > num(own.issuedAt);

/** The scheme that a junction runs by the clock when it times itself. */
function ownSchemeAt(schemes: readonly TimingScheme[] = [], at = new Date()): TimingScheme | null {
  const own = schemes.filter((s) => s.source !== 'arterial' && hasTiming(s) && covers(s, at));
  return own.sort(before)[0] ?? null;
}

/** The scheme that runs all day because somebody has chosen it. */
function pinInForce(entry: Pinned): TimingScheme | null {
  const pinned = archManualScheme(entry);
  return pinned && hasTiming(pinned) ? pinned : null;
}

/** An arterial that passes a junction. */
export interface GoverningLine {
  name: string;
  /** It runs only in the windows that it has issued to its junctions. */
  issues: boolean;
}

export interface RunningPlan {
  by: 'arterial' | 'scheme' | 'design';
  /** Nothing for the design. */
  name: string;
  scheme: TimingScheme | null;
  pinned: boolean;
}

export const isIssuedBy =
  ({ name }: Pick<GoverningLine, 'name'>) =>
  ({ source, fromLine }: TimingScheme): boolean =>
    source === 'arterial' && fromLine === name;

/** The window that an arterial has issued to a junction for a moment. */
export function issuedSchemeAt(
  { schemes = [] }: Timed,
  line: Pick<GoverningLine, 'name'>,
  at: Date,
): TimingScheme | null {
  const issued = schemes.filter(isIssuedBy(line)).filter((s) => covers(s, at));
  return issued.sort(before)[0] ?? null;
}

/**
 * Which of the arterials that pass a junction governs it at a moment. A pinned plan decides for its own; else, of all
 * windows that they have issued to the junction, the one that takes precedence. An arterial without issued hours has the
 * whole day, behind all of those; of several the one whose timing the junction got last.
 */
export function governingLine<T extends GoverningLine>(
  entry: Timed & Pick<ArchiveEntry, 'linePhases'>,
  lines: readonly T[],
  at: Date,
): T | undefined {
  const pin = pinInForce(entry);
  const pinned = pin && lines.find((line) => isIssuedBy(line)(pin));
  if (pinned || lines.length < 2) return pinned || lines[0];
  const windows = lines.flatMap((line) => {
    const scheme = issuedSchemeAt(entry, line, at);
    return scheme ? [{ line, scheme }] : [];
  });
  const [first] = windows.sort((a, b) => before(a.scheme, b.scheme));
  if (first) return first.line;
  const { linePhases } = entry;
  const silent = lines.filter(({ issues }) => !issues);
  const others = silent.length ? silent : lines;
  return others.find((line) => linePhases && namesLine(linePhases, line)) ?? others[0];
}

/** `line` is the arterial that governs the junction, if any passes it: `qv.qvRunsNow` finds that. */
export function planAt(entry: Timed, line: GoverningLine | null, at = new Date()): RunningPlan {
  const pin = pinInForce(entry);
  const byLine = (scheme: TimingScheme | null, pinned = false): RunningPlan => ({
    by: 'arterial',
    name: scheme?.name || `干线同步配时 · ${line?.name || '干线'}`,
    scheme,
    pinned,
  });
  if (pin && pin.source !== 'arterial')
    return { by: 'scheme', name: pin.name ?? '', scheme: pin, pinned: true };
  if (pin && line) return byLine(pin, true);
  if (line && !entry.standalone) {
    const issued = issuedSchemeAt(entry, line, at);
    if (issued || !line.issues) return byLine(issued);
  }
  const own = ownSchemeAt(entry.schemes, at);
  if (own) return { by: 'scheme', name: own.name ?? '', scheme: own, pinned: false };
  return { by: 'design', name: '', scheme: null, pinned: false };
}

/** The pin that lets a scheme run all day, and what it stops. */
export function pinOf(scheme: TimingScheme, replaced: string): ManualScheme {
  return {
    key: archSchemeKey(scheme),
    name: scheme.name ?? '',
    at: new Date().toISOString(),
    allDay: true,
    nativeAllDay: archSchemeCoversAllDay(scheme),
    replaced,
  };
}
