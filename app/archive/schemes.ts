/**
 * Time-of-day schemes: which windows meet, which of several schemes of a window is in force. The junction's own
 * schemes and those that arterials issue stand side by side; the one issued last wins.
 */

import { localDate } from '../core/kit/local-time.ts';
import { define } from '../core/kit/registry.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../core/model/archive.ts';
import { qvDateModeDesc } from '../core/model/date-modes.ts';
import type { DateModeKey } from '../core/model/line.ts';
import { num } from '../core/model/numbers.ts';
import type { SpotDesign } from '../core/model/spot.ts';

export interface SchemeWindow {
  start?: string;
  end?: string;
  dateMode?: DateModeKey;
  dates?: string[];
}
interface Schemed {
  schemes?: TimingScheme[];
}

const DAY = 1440;
const modeOf = (w: SchemeWindow): DateModeKey => w.dateMode || 'daily';
const datesOf = (w: SchemeWindow): string[] => w.dates ?? [];

/** Minutes since midnight; "24:00" ends the day. */
export function qvTimeMin(time: string | null | undefined): number {
  const [hours, minutes] = (time ?? '').trim().split(':');
  const h = Math.trunc(num(hours));
  return h === 24 ? DAY : h * 60 + Math.trunc(num(minutes));
}

/** Windows don't run over midnight, and one may begin where another ends. */
export function qvWinOverlap(a: SchemeWindow, b: SchemeWindow): boolean {
  const [a0, a1, b0, b1] = [a.start, a.end, b.start, b.end].map(qvTimeMin);
  return a1 > a0 && b1 > b0 && a0 < b1 && b0 < a1;
}

export function qvDateOverlap(a: SchemeWindow, b: SchemeWindow): boolean {
  const modes = [modeOf(a), modeOf(b)];
  if (modes.includes('daily')) return true;
  if (!modes.includes('custom')) return modes[0] === modes[1];
  if (modes[0] === modes[1]) return datesOf(a).some((date) => datesOf(b).includes(date));
  return datesOf(modes[0] === 'custom' ? a : b).length > 0;
}

export function qvSchemeSameWindow(a: SchemeWindow, b: SchemeWindow): boolean {
  return qvWinOverlap(a, b) && qvDateOverlap(a, b);
}

/** Schemes of one key compete for being active. */
export function qvSchemeWinKey(s: SchemeWindow): string {
  return `${s.start ?? ''}|${s.end ?? ''}|${modeOf(s)}|${JSON.stringify(datesOf(s))}`;
}

/** Fills in place what schemes of earlier versions lack. */
export function qvSchemeNormalize<T extends TimingScheme | null | undefined>(scheme: T): T {
  if (!scheme) return scheme;
  scheme.source ||= 'self';
  scheme.issuedAt ||= Date.parse((scheme.savedAt ?? '').replaceAll('-', '/')) || Date.now();
  scheme.active ??= true;
  return scheme;
}

function replacedBy(scheme: TimingScheme): (old: TimingScheme) => boolean {
  const same = (old: TimingScheme): boolean =>
    old.start === scheme.start && old.end === scheme.end && modeOf(old) === modeOf(scheme);
  if (scheme.source === 'arterial')
    return (old) => old.source === 'arterial' && old.fromLine === scheme.fromLine && same(old);
  return (old) => old.source === 'self' && qvSchemeWinKey(old) === qvSchemeWinKey(scheme);
}

/** Adds a scheme in place of its predecessor, and leaves only the last issued one of each window active. */
export function archiveSchemePush<T extends Schemed>(record: T, scheme: TimingScheme): T {
  const replaced = replacedBy(qvSchemeNormalize(scheme));
  record.schemes = [...(record.schemes ?? []).filter((old) => !replaced(old)), scheme];
  const windows = new Map<string, TimingScheme[]>();
  for (const s of record.schemes) {
    const key = qvSchemeWinKey(qvSchemeNormalize(s));
    windows.set(key, [...(windows.get(key) ?? []), s]);
  }
  for (const rivals of windows.values()) {
    if (rivals.length < 2) continue;
    const last = Math.max(...rivals.map((s) => s.issuedAt!));
    for (const s of rivals) s.active = s.issuedAt === last;
  }
  return record;
}

/** What a junction's own design becomes when it is saved: the scheme of a period, or of the whole day. */
export function ownScheme(
  entry: ArchiveEntry,
  phaseCount: number,
  window: Required<SchemeWindow>,
  period?: string,
  issuedAt = Date.now(),
): TimingScheme {
  const { schemes: _, ...snapshot } = structuredClone(entry.plan!);
  return {
    ...window,
    id: `SC${issuedAt}_S`,
    name: period ? `${period}（单点优化）` : '单点全天方案',
    dateDesc: qvDateModeDesc({ mode: window.dateMode, dates: window.dates }),
    snapshot: snapshot as SpotDesign,
    C: entry.C,
    phaseCount,
    fromLine: '',
    source: 'self',
    issuedAt,
    savedAt: entry.savedAt,
    plan: `周期 ${entry.C}s · ${phaseCount} 相位`,
  };
}

function holdsOn(scheme: TimingScheme, day: Date): boolean {
  const weekend = day.getDay() % 6 === 0;
  const mode = modeOf(scheme);
  if (mode === 'workday') return !weekend;
  if (mode === 'holiday') return weekend;
  return mode !== 'custom' || datesOf(scheme).includes(localDate(day));
}

function lastIssued(schemes: readonly TimingScheme[]): TimingScheme | null {
  return schemes.reduce<TimingScheme | null>(
    (last, s) => (last && last.issuedAt! >= s.issuedAt! ? last : s),
    null,
  );
}

/** The scheme that runs at a moment. */
export function archiveActiveScheme(
  record: Schemed | null | undefined,
  at: Date = new Date(),
): TimingScheme | null {
  const minute = at.getHours() * 60 + at.getMinutes();
  const running = (record?.schemes ?? []).filter((s) => {
    qvSchemeNormalize(s);
    const inWindow = qvTimeMin(s.start) <= minute && minute < qvTimeMin(s.end);
    return s.active !== false && inWindow && holdsOn(s, at);
  });
  return lastIssued(running);
}

/** The newest scheme whatever its window: an entry's cycle and control mode are its. */
export function archiveLatestScheme(record: Schemed | null | undefined): TimingScheme | null {
  return lastIssued((record?.schemes ?? []).map((s) => qvSchemeNormalize(s)));
}

/** The window of a period, or the whole day. */
export function qvPeriodWindow(period?: ArchivePeriod | null): Required<SchemeWindow> {
  const days = period?.days ?? 'all';
  return {
    start: period?.start || '00:00',
    end: period?.end || '23:59',
    dateMode: days === 'all' ? 'daily' : days,
    dates: [...((period as { dates?: string[] } | null | undefined)?.dates ?? [])],
  };
}

const table = {
  qvTimeMin,
  qvWinOverlap,
  qvDateOverlap,
  qvSchemeSameWindow,
  qvSchemeWinKey,
  qvSchemeNormalize,
  archiveSchemePush,
  archiveActiveScheme,
  archiveLatestScheme,
  qvPeriodWindow,
  qvDateStr: localDate,
};
type SchemeOperations = typeof table;
declare module '../core/kit/registry.ts' {
  interface Registry extends SchemeOperations {}
}

export function install(): void {
  define(table);
}
