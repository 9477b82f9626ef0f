/** The schemes that an arterial issues to its junctions, and which of the junctions' own ones they replace. */

import { spotSolveOf } from '../../core/junction/solver.ts';
import type { ArchiveEntry, TimingScheme } from '../../core/model/archive.ts';
import { qvDateModeDesc } from '../../core/model/date-modes.ts';
import type { Intersection, IntersectionSchedule, Line, LineSchedule } from '../../core/model/line.ts';
import { itCycle } from '../../core/model/line-model.ts';
import { archManualScheme, archSchemeKey } from '../schemes/running.ts';
import {
  archiveLatestScheme,
  archiveSchemePush,
  type Issues,
  isBeside,
  planText,
  schemeSnapshot,
  selfSchemesActiveInWindow,
  windowDays,
} from '../schemes/schemes.ts';
import { datesOf, type SchemeWindow } from '../schemes/windows.ts';
import { completeRecord, lineRecords } from './line-timing.ts';

/** What the issuing of a schedule took out of force. */
export interface ReplacedScheme {
  name: string;
  start: string;
  end: string;
  days: string;
  plan: string;
}

function phaseCountOf({ linePhases, plan }: ArchiveEntry): number {
  const count = linePhases?.phases?.length;
  if (count || !plan) return count ?? 0;
  try {
    return spotSolveOf({ ...plan }).phases.length;
  } catch {
    return 0;
  }
}

interface Issue {
  line: Line;
  /** When it was issued, ms and as text. */
  at: number;
  savedAt: string;
}

/** The scheme of one junction; its window and name are the issue's. */
export function arterialScheme(
  entry: ArchiveEntry,
  it: Intersection,
  { line, at, savedAt }: Issue,
  fields: Partial<TimingScheme>,
): TimingScheme {
  const C = entry.linePhases?.C || entry.C || itCycle(it) || 0;
  const phaseCount = phaseCountOf(entry);
  const record = lineRecords(line)[line.intersections.indexOf(it)];
  return {
    ...(record?.offset !== undefined && { linePhases: completeRecord(record, null) }),
    snapshot: entry.plan ? schemeSnapshot(entry.plan) : null,
    C,
    phaseCount,
    fromLine: line.name || '',
    source: 'arterial',
    issuedAt: at,
    savedAt,
    plan: planText(C, phaseCount),
    ...fields,
  };
}

/** The window of a line's schedule, and the name of its scheme. */
export function scheduleFields(line: Line, schedule: LineSchedule): Partial<TimingScheme> & SchemeWindow {
  const { start, end, mode = 'daily', allDay } = schedule;
  const dates = [...datesOf({ dateMode: mode, dates: schedule.dates })];
  return {
    name: `${line.name || '干线'} ${allDay ? '全天(00:00–24:00)' : `${start}–${end}`}（干线下发）`,
    start,
    end,
    dateMode: mode,
    dates,
    dateDesc: qvDateModeDesc({ mode, dates }),
  };
}

/** The window of one junction, every day or on its only one. */
export function ownWindow({ start, end, date }: IntersectionSchedule): Partial<TimingScheme> {
  const days = { mode: date ? ('custom' as const) : ('daily' as const), dates: date ? [date] : [] };
  const name = `干线方案 ${start}–${end}`;
  return { name, start, end, dateMode: days.mode, dates: days.dates, dateDesc: qvDateModeDesc(days) };
}

/** What a line has issued before and goes on with: two plans of it may time some of its junctions alike. */
export function stayingBeside(issued: readonly { entry: ArchiveEntry; scheme: TimingScheme }[]): Issues {
  const beside = issued.flatMap(({ entry: { schemes = [] }, scheme }) => {
    const its = schemes.filter((old) => old.fromLine === scheme.fromLine);
    return its.filter((old) => isBeside(old, scheme, its));
  });
  return new Set(beside.map(({ issuedAt }) => issuedAt));
}

/** Ends what an entry tells of schemes that arterials had issued to it, once they are gone. */
export function noteEnded(entry: ArchiveEntry): void {
  if (!archManualScheme(entry)) delete entry.manualScheme;
  const latest = archiveLatestScheme(entry);
  if (latest?.C) entry.C = latest.C;
  if (entry.ctrlMode === '干线绿波' && latest?.source !== 'arterial') entry.ctrlMode = '单点优化';
}

/** Issues a scheme to an entry; tells which of its own it replaced. Nobody misses the one it was given to start with. */
export function issueTo(entry: ArchiveEntry, scheme: TimingScheme, staying?: Issues): ReplacedScheme[] {
  const rivals = selfSchemesActiveInWindow(entry, scheme);
  archiveSchemePush(entry, scheme, staying);
  // A pin follows the plan that takes the place of its own.
  if (entry.manualScheme && !archManualScheme(entry))
    entry.manualScheme = { ...entry.manualScheme, key: archSchemeKey(scheme), name: scheme.name ?? '' };
  const latest = archiveLatestScheme(entry)!;
  entry.C = latest.C;
  entry.ctrlMode = latest.source === 'arterial' ? '干线绿波' : '单点优化';
  return rivals
    .filter((rival) => !rival.active && !rival.fromTemplate)
    .map((rival) => {
      const { name = '', start = '', end = '', dateDesc, C, phaseCount } = rival;
      // Those of the periods have no words for their timing.
      const plan = rival.plan || (C && phaseCount ? planText(C, phaseCount) : '');
      return { name: `${entry.name} · ${name}`, start, end, days: dateDesc || windowDays(rival), plan };
    });
}
