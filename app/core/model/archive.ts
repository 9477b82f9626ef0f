/** The intersection archive: one entry a junction, with its periods, flows and time-of-day schemes. */
import type { DateModeKey } from './line.ts';
import type { SpotDesign } from './spot.ts';

/** Kinds of days, with the first and the last day of `custom`; an empty one leaves that end open. */
export interface DayRule {
  days?: 'all' | 'workday' | 'holiday' | 'custom';
  startDate?: string;
  endDate?: string;
}

/** A phase as entries of every version hold it: `k` or `key`, and whatever else was known of it. */
export interface StoredPhase {
  k?: string;
  key?: string;
  name?: string;
  label?: string;
  time: number;
  green?: number;
  yellow?: number;
  red?: number;
  coord?: boolean;
  mov?: string;
  dir?: string;
  dkey?: string;
  perm?: boolean;
}

/** The arterial timing last pushed into an entry or the open design. */
export interface LineSyncRecord {
  savedAt: string;
  solutionAt: string;
  C: number;
  phases: { k: string; dir?: string; time: number; coord: boolean }[];
  line: string;
  lineName: string;
  /** After the first junction's cycle, s. */
  offset: number;
  /** When that begins, in seconds after midnight modulo the cycle; at midnight where the record has none. */
  base?: number;
}

export interface TimingScheme extends DayRule {
  id?: string;
  name?: string;
  start?: string;
  end?: string;
  dateMode?: DateModeKey;
  dates?: string[];
  dateDesc?: string;
  snapshot?: SpotDesign | null;
  C?: number;
  phaseCount?: number;
  phases?: { k: string; dir?: string; time: number }[];
  flowTotal?: number;
  /** The service level that it gave when it was saved. */
  los?: string;
  plan?: string;
  planUpdated?: boolean;
  planUpdatedAt?: string;
  source?: 'self' | 'arterial';
  /** Of schemes for the same hours the last one runs: `issueTime` gives it. */
  issuedAt?: number;
  active?: boolean;
  fromLine?: string;
  /** How the line timed the junction when it issued the scheme. */
  linePhases?: LineSyncRecord;
  lineName?: string;
  lineDate?: string;
  solutionAt?: string;
  savedAt?: string;
  fromPeriod?: boolean;
  fromTemplate?: boolean;
  fromNew?: boolean;
}

export interface PeriodTiming {
  yellow?: number;
  allRed?: number;
  lost?: number;
  phf?: number;
  satFlow?: number;
  leftTh?: number;
}

export interface ArchivePeriod extends DayRule {
  /** See `identity.ts`. */
  id?: string;
  name: string;
  start?: string;
  end?: string;
  phaseMode?: 'auto' | 'custom';
  customPhases?: { k: string; dir?: string; time: number; coord?: boolean }[];
  cycleMode?: 'auto' | 'custom';
  C?: number | '';
  cycleBy?: 'user' | 'auto' | 'opt';
  algo?: 'webster' | 'min' | 'akcelik';
  timing?: PeriodTiming;
  optPhases?: { name: string; key: string; time: number }[];
  phaseCount?: number;
  /** The user has deleted the scheme that followed from it. */
  noScheme?: boolean;
  /** It was changed after the design of its scheme was saved. */
  outdated?: boolean;
}

/** Flows of one period in pcu/h: "N" for all of an approach, "N.L", "N.T" and "N.R" for its movements. */
export type PeriodFlow = Record<string, number | string | null>;

/** Whether a junction's traffic was typed last for its periods or for its own design, and when by the service's clock. */
export interface TypedTraffic {
  for: 'periods' | 'design';
  at: string;
  /** Where that was for certain dates only: what was typed last for all others. */
  usually?: 'periods' | 'design';
}

/** The scheme that runs whatever the clock says. */
export interface ManualScheme {
  key: string;
  name: string;
  at: string;
  allDay: true;
  /** Its own window is the whole day. */
  nativeAllDay: boolean;
  /** The scheme that ran by the clock until then. */
  replaced: string;
}

export interface ArchiveEntry {
  id: string;
  /** The junction's, which arterials and plans bear as well: whoever changes it takes those along (`renameJunctions`). */
  name: string;
  prov?: string;
  city?: string;
  sub?: string;
  group?: string;
  /** With `lng`: ask `positionOf` to draw it, and `knownPlaceOf` to decide anything by it. */
  lat?: number | null;
  lng?: number | null;
  savedAt?: string;
  /** When the archive took it in; missing until it is saved again. */
  createdAt?: string;
  C?: number;
  delay?: number;
  /** As old as the last save: `qv.qvLosOfEntry(entry)` gives the present one. */
  los?: string;
  /** The junction's own design. Its lanes, left turns and order of release hold in all periods: see `editCommon`. */
  plan?: SpotDesign;
  /** Signature of the design that was saved. */
  planSig?: string;
  /** Which of them runs, if any does, `qv.qvRunsNow(entry)` alone tells. */
  schemes?: TimingScheme[];
  /**
   * Plans that somebody has filed or imported may still lack a period: call `tiePlans(entry)` first. Whoever only reads takes
   * those of `withPlansTied(entry)`, which leaves imported plans as they are until somebody opens the entry's periods. Whoever
   * changes one does it by `editPeriod`.
   */
  periods?: ArchivePeriod[];
  periodFlow?: Record<string, PeriodFlow>;
  /** Missing until traffic that was there is typed anew. */
  typedLast?: TypedTraffic;
  linePhases?: LineSyncRecord | null;
  ctrlMode?: string;
  tplSeeded?: boolean;
  autoFromLine?: string;
  manualScheme?: ManualScheme;
  /** The user has taken the junction out of its arterial's coordination (单点独立运行). */
  standalone?: boolean;
  /** The arterials, by id, out of which it was taken while they went on: with when they had issued what it lacked then. */
  leftLines?: Record<string, number[]>;
  /** What entries held before they had periods, and whether the periods have taken it over. */
  phaseMode?: ArchivePeriod['phaseMode'];
  customPhases?: StoredPhase[];
  timing?: PeriodTiming & { C?: number | '' };
  __migrated?: boolean;
  __geoFixed?: { from: string; to: string };
  /** Keeps its city whatever its coordinates say. */
  __geoFixSkip?: boolean;
  __shared?: boolean;
  __shareBy?: string;
  __shareAt?: string | number;
  __creator?: string;
  /** The other user's entry of which this one was made to be optimised: the next time, it is used again. */
  __copyOf?: string;
  /** A read-only copy of another user's entry: in memory only, never stored. `adoptShared` gives one to write into. */
  __sharedRef?: boolean;
  __srcPk?: string;
  __srcOwner?: string;
  __srcName?: string;
  __srcLabel?: string;
  __srcId?: string;
}
