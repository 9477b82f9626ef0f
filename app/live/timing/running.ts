/** What every junction runs now, with its timing. The archive's rule decides; the lines' solutions time arterials. */

import { designOf } from '../../archive/entries/entry-design.ts';
import { archPhaseSet, cycleOf, lineSet, type PhaseSet } from '../../archive/entries/entry-facts.ts';
import { trafficOf } from '../../archive/entries/entry-figures.ts';
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { isForeign } from '../../archive/entries/own-entries.ts';
import { hasLanes } from '../../archive/periods/approaches.ts';
import { archPeriodHasFlow } from '../../archive/periods/flows.ts';
import { archNormPhaseList } from '../../archive/periods/period-phases.ts';
import { countedOf, hasTraffic } from '../../archive/periods/typed-traffic.ts';
import { isOutdated, madeFor } from '../../archive/schemes/period-schemes.ts';
import {
  type GoverningLine,
  governingLine,
  isIssuedBy,
  periodCovering,
  planAt,
  type RunningPlan,
} from '../../archive/schemes/running.ts';
import { periodOf } from '../../archive/schemes/scheme-design.ts';
import { archiveLatestScheme } from '../../archive/schemes/schemes.ts';
import { clockText } from '../../archive/schemes/windows.ts';
import { namesLine } from '../../archive/sync/line-timing.ts';
import { isAsHere } from '../../arterial/plans/controller-notes.ts';
import { modC } from '../../core/engine/index.ts';
import { type HcmResult, spotHcm } from '../../core/junction/delay.ts';
import { withoutArterial } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { define, qv } from '../../core/kit/registry.ts';
import { everySecond, resultInSlices } from '../../core/kit/time.ts';
import { arrived, heedRecords, outdated, settle } from '../../core/kit/views.ts';
import type { ArchiveEntry, ArchivePeriod, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { wholeOffset } from '../cars/line-cars.ts';
import { solveScheme } from './anim-model.ts';
import { issuesTo, type Place, placeIn, placeOfEntry, rowAt, timingAsIssued } from './line-timing.ts';
import { noteWaves } from './wave-news.ts';

interface PhaseTiming {
  /** Cycle, s; 0 where there is no timing. */
  C: number;
  phases: PhaseSet;
  /** The beginning of the cycle after that of the line's first junction, s. */
  offset: number;
  /** When that begins, in seconds after midnight; 0 where no line times the junction. */
  base: number;
}

export interface Running extends RunningPlan, PhaseTiming {
  /** The arterial that times the junction in its hours, unless the junction has been taken out of it. */
  follows: GoverningLine | null;
  /** Where the junction stands in the arterial that times it now. */
  place: Place | null;
}

/** Solved schemes and designs, until anything changes. */
let solved = new WeakMap<object, PhaseTiming>();

function once(record: object, solve: () => PhaseTiming): PhaseTiming {
  let timing = solved.get(record);
  if (!timing) {
    timing = solve();
    solved.set(record, timing);
  }
  return timing;
}

function timingOfScheme(entry: ArchiveEntry, scheme: TimingScheme): PhaseTiming {
  const { design, result } = solveScheme(scheme, entry);
  const list = archNormPhaseList(result ? result.phases : (scheme.phases ?? []), design);
  const total = sum(list, 'time');
  const C = Math.round(result ? result.Cact : num(scheme.C) || total);
  return { phases: { list, src: 'scheme', pname: scheme.name }, C, offset: 0, base: 0 };
}

/**
 * The design as it stands; a period with phases of its own is none of it. Where an arterial was the last to write the
 * entry's cycle, or gives the design its own, the stored one doesn't count.
 */
function timingOfDesign(entry: ArchiveEntry): PhaseTiming {
  const plan = designOf(entry);
  const isGiven = plan?.ctrlMode === 'arterial' || archiveLatestScheme(entry)?.source === 'arterial';
  const own = { ...entry, plan, periods: [], linePhases: null, C: isGiven ? undefined : entry.C };
  const phases = archPhaseSet(own);
  return { phases, C: cycleOf(phases, own), offset: 0, base: 0 };
}

function issuedTiming({ plan }: ArchiveEntry, record: LineSyncRecord): PhaseTiming {
  const { phases, C, offset, base } = record;
  return { phases: lineSet(record, phases, plan), C: num(C), offset: num(offset), base: num(base) };
}

interface Faring {
  hcm: HcmResult;
  /** The junction's lanes with the traffic that counts. */
  design: SpotDesign;
  /** The period whose traffic counts; nothing for that of the junction's own design. */
  traffic: string;
}

/** A design's lanes and traffic under the phases that run. */
function judged(design: SpotDesign, { phases, C }: PhaseTiming): HcmResult {
  const __archCustomPhases = phases.list.map((phase) => ({
    k: phase.k,
    ...loneApproach(phase),
    time: phase.time,
  }));
  const res = spotSolveOf({ ...withoutArterial(design), __archCustomPhases }, { archPhases: true });
  return spotHcm({ ...res, Cact: C });
}

/**
 * The periods whose traffic a junction may have at a moment: that which the clock says, and that of the plan which runs by it.
 * Where somebody has filed the plan by hand, its own comes first. It may have another name in the entry with its plans tied.
 */
function periodsMet(entry: ArchiveEntry, { scheme, pinned }: RunningPlan, at: Date): ArchivePeriod[] {
  const own = scheme && !pinned ? (madeFor(entry, scheme) ?? periodOf(entry, scheme)) : undefined;
  const covering = periodCovering(entry.periods, at);
  const met = scheme?.fromNew ? [own, covering] : [covering, own];
  return met.flatMap((period) => (period ? countedOf(entry, period) : []));
}

interface TimedLine extends GoverningLine {
  timing: () => PhaseTiming;
}

function solvedLine({ line, i }: Place, entry: ArchiveEntry): TimedLine | null {
  const solution = qvLineSolution(line);
  const row = solution?.rows[i];
  if (!row) return null;
  const { name, savedAt, solutionAt } = line;
  const C = qv.qvLineLiveC(line);
  const phases = (): PhaseSet => lineSet({ line: name, savedAt, solutionAt }, row.cand.phases, entry.plan);
  const base = qv.qvCoordBase(line);
  const offset = modC(wholeOffset(row, solution.rows, C) - base, C);
  return { name, issues: issuesTo(entry, line), timing: () => ({ phases: phases(), C, offset, base }) };
}

/**
 * A colleague's entry keeps the timing that came with it, where its lines did not; so does the user's copy of it. Its
 * schemes bring that of the others that have issued hours.
 */
function sharedLines(entry: ArchiveEntry): TimedLine[] {
  const { linePhases: record, schemes = [], plan } = entry;
  if (!record?.phases?.length) return [];
  if (!isForeign(entry) && state.lines.some((line) => namesLine(record, line))) return [];
  const own = record.line || record.lineName;
  const issuers = schemes.flatMap((s) => (s.source === 'arterial' && s.linePhases && s.fromLine) || []);
  return [...new Set([own, ...issuers])].map((name) => ({
    name,
    issues: schemes.some(isIssuedBy({ name })),
    timing: () => {
      const phases = lineSet(record, record.phases, plan);
      return { phases, C: cycleOf(phases, entry), offset: num(record.offset), base: num(record.base) };
    },
  }));
}

function lineOf(entry: ArchiveEntry, at: Date): { line: TimedLine | null; place: Place | null } {
  const place = placeOfEntry(entry, at);
  const line = place && solvedLine(place, entry);
  return line ? { line, place } : { line: governingLine(entry, sharedLines(entry), at) ?? null, place: null };
}

/** The archive entry of a design; where it has none, the design stands for one. */
const entryOfRecord = (record: ArchiveEntry | SpotDesign): ArchiveEntry =>
  'id' in record ? record : (entriesOf(record)[0] ?? ({ ...record, id: '', plan: record } as ArchiveEntry));

const planOfEntry = (entry: ArchiveEntry, at: Date): RunningPlan => planAt(entry, lineOf(entry, at).line, at);

const operations = {
  /** What a junction runs at a moment: who times it, the plan's name, its cycle and phases. */
  qvRunsNow(record: ArchiveEntry | SpotDesign, at = new Date()): Running {
    const entry = entryOfRecord(record);
    const { line, place } = lineOf(entry, at);
    const plan = { ...planAt(entry, line, at), follows: entry.standalone ? null : line };
    if (plan.by === 'arterial') {
      const issued = timingAsIssued(plan.scheme, place?.line);
      return issued
        ? { ...plan, ...issuedTiming(entry, issued), place: null }
        : { ...plan, ...line!.timing(), place };
    }
    const own = plan.scheme;
    const timing = own
      ? once(own, () => timingOfScheme(entry, own))
      : once(entry, () => timingOfDesign(entry));
    return { ...plan, ...timing, place: null };
  },

  /**
   * How a junction fares with what it runs at a moment; nothing where its traffic isn't known, its plan was made for other
   * lanes, or nothing runs.
   */
  qvFaresNow(record: ArchiveEntry | SpotDesign, at = new Date()): Faring | null {
    const entry = entryOfRecord(record);
    const running = qv.qvRunsNow(entry, at);
    const { scheme, C, phases } = running;
    if (!C || !phases.list.length || (scheme && isOutdated(entry, scheme))) return null;
    // Some periods have only the flows that came with their lanes.
    const known = trafficOf(entry);
    if (!known) return null;
    const { tied } = known;
    const period = periodsMet(tied, running, at).find((own) => archPeriodHasFlow(tied, own));
    const design = period || hasTraffic(entry) ? designOf(tied, period) : undefined;
    if (!hasLanes(design)) return null;
    const hcm = judged(design, running);
    return hcm.invalid ? null : { hcm, design, traffic: period?.name ?? '' };
  },

  /** The service level of a junction as it runs now, with the period whose traffic it was worked out for. */
  qvServiceLevel(entry: ArchiveEntry): string {
    const now = qv.qvFaresNow(entry);
    return now ? now.hcm.los + (now.traffic && `（${now.traffic}流量）`) : '—';
  },

  /** What a junction of a line runs in place of the line's solution; nothing when it runs that. */
  qvRunsInstead(it: Intersection, line: Line, at = new Date()): Running | null {
    const [entry] = entriesOf(it);
    // A crossing may be missing in the archive.
    if (!entry && qv.qvGoverningPlace(it, line, at).line === line) return null;
    const { name, lat, lng } = it;
    const running = qv.qvRunsNow(entry ?? { id: '', name, lat, lng }, at);
    if (running.place?.line === line) return null;
    // Two lines that cross may time a junction alike.
    const row = rowAt(placeIn(line, it));
    return row && isAsHere(line, row, running) ? null : running;
  },

  /**
   * Whether no junction of a line runs a plan of its own, or one that the line issued before. Those that another line
   * governs count as coordinated.
   */
  qvLineRuns(line: Line, at = new Date()): boolean {
    const isCoordinated = (entry: ArchiveEntry): boolean => {
      const { by, scheme } = planOfEntry(entry, at);
      return by === 'arterial' && !(scheme?.fromLine === line.name && timingAsIssued(scheme, line));
    };
    return line.intersections.every((it) => entriesOf(it).slice(0, 1).every(isCoordinated));
  },

  /** The scheme that is in force; none while a line runs without having issued any. */
  archRunningScheme: (entry: ArchiveEntry, at = new Date()): TimingScheme | null =>
    planOfEntry(entry, at).scheme,

  archRunningName: (entry: ArchiveEntry, at = new Date()): string => planOfEntry(entry, at).name || '—',

  /** Who controls a junction now, in the words in which entries store it. */
  archControlNow(entry: ArchiveEntry): string {
    if (planOfEntry(entry, new Date()).by === 'arterial') return '干线绿波';
    return entry.ctrlMode && entry.ctrlMode !== '干线绿波' ? entry.ctrlMode : '单点优化';
  },

  archiveActiveScheme(
    record: ArchiveEntry | SpotDesign | null | undefined,
    at = new Date(),
  ): TimingScheme | null {
    return record ? planOfEntry(entryOfRecord(record), at).scheme : null;
  },

  /** `time` is a time of today ("07:30"). */
  spotSchemeActiveForLedger(entry: ArchiveEntry, time = clockText()): TimingScheme | null {
    const [hours, minutes] = time.split(':').map(Number);
    const at = new Date();
    at.setHours(hours || 0, minutes || 0, 0, 0);
    return planOfEntry(entry, at).scheme;
  },
};
type RunningOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends RunningOperations {}
}

/** When the views were last known to tell what runs. */
let toldAt = new Date();

const planKey = (entry: ArchiveEntry, at: Date): string => {
  const { by, name, scheme } = planOfEntry(entry, at);
  return [by, name, scheme?.id].join();
};

function* findOther(before: Date, now: Date): Generator<void, boolean> {
  for (const entry of [...state.spotLedger]) {
    if (planKey(entry, before) !== planKey(entry, now)) return true;
    yield;
  }
  return false;
}

/** Views that tell what runs now are drawn anew when a minute brings another plan to one of the junctions, or another day. */
async function followClock(): Promise<void> {
  const [before, now] = [toldAt, new Date()];
  toldAt = now;
  // That may have other traffic, which all have to look up anew.
  if (before.toDateString() !== now.toDateString()) arrived('archive');
  else if (!(await resultInSlices(findOther(before, now)))) return;
  noteWaves();
  outdated('moment');
  settle();
}

export function install(): void {
  define(operations);
  heedRecords(() => {
    solved = new WeakMap();
  });
  toldAt = new Date();
  let minute = clockText(toldAt);
  everySecond(
    () => true,
    () => {
      if (minute === clockText()) return;
      minute = clockText();
      void followClock();
    },
  );
}
