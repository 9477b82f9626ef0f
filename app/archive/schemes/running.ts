/** The scheme that a junction runs by the clock: the first of its list that covers the moment, unless one is pinned. */
import type { ArchiveEntry, ManualScheme, TimingScheme } from '../../core/model/archive.ts';
import { clockText, exceptTemplate, spotSchemeCovers, spotSchemeDaysOk } from './windows.ts';

type Pinned = Pick<ArchiveEntry, 'schemes' | 'manualScheme'>;

/** `time` is a time of day ("07:30"); the day is that of `day`. */
export function schemeAt(
  schemes: readonly TimingScheme[] | undefined,
  time = clockText(),
  day = new Date(),
): TimingScheme | null {
  const running = schemes?.filter((s) => spotSchemeCovers(s, time) && spotSchemeDaysOk(s, day)) ?? [];
  return exceptTemplate(running)[0] ?? null;
}

/** By what a pin knows its scheme again. */
export function archSchemeKey({ id, name = '', start = '', end = '' }: TimingScheme): string {
  return id || `${name}|${start}|${end}`;
}

export function archSchemeCoversAllDay(scheme: TimingScheme | null | undefined): boolean {
  return scheme?.start?.trim() === '00:00' && ['23:59', '24:00', '00:00'].includes(scheme.end?.trim() ?? '');
}

/** The pinned scheme; none when it is gone. */
export function archManualScheme({ schemes, manualScheme }: Pinned): TimingScheme | null {
  return (manualScheme && schemes?.find((s) => archSchemeKey(s) === manualScheme.key)) || null;
}

export function archRunningScheme(entry: Pinned, at = new Date()): TimingScheme | null {
  return archManualScheme(entry) ?? schemeAt(entry.schemes, clockText(at), at);
}

export function archRunningName(entry: Pinned, at = new Date()): string {
  return archRunningScheme(entry, at)?.name || '—';
}

/** The pin that lets a scheme run all day, and what it stops. */
export function pinOf(scheme: TimingScheme, schemes: readonly TimingScheme[], at = new Date()): ManualScheme {
  return {
    key: archSchemeKey(scheme),
    name: scheme.name ?? '',
    at: at.toISOString(),
    allDay: true,
    nativeAllDay: archSchemeCoversAllDay(scheme),
    replaced: schemeAt(schemes, clockText(at), at)?.name ?? '',
  };
}
