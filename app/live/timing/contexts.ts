/** Where a junction's timing comes from, and what it is on the clock of the day. */
import { archPhaseSet } from '../../archive/entries/entry-facts.ts';
import { entriesOf } from '../../archive/entries/entry-lookup.ts';
import { namesLine, timedAt } from '../../archive/sync/line-timing.ts';
import { cycleOf } from '../../archive/sync/schedule-issue.ts';
import { itEffPhases, modC } from '../../core/engine/index.ts';
import { namedPhases } from '../../core/junction/movements.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { Intersection, Line, SolutionRow } from '../../core/model/line.ts';
import type { LiveContext, OffsetMap } from '../../core/model/live.ts';
import { num } from '../../core/model/numbers.ts';
import { qvLineSolution } from '../../core/work/line-solution.ts';
import { state } from '../../core/work/state.ts';
import { wholeOffset } from '../cars/line-cars.ts';
import type { LiveSpec, PhaseSpec } from '../signal/signal.ts';
import { solveScheme } from './anim-model.ts';
import {
  governingPlace,
  issuedWith,
  issuesSchemes,
  nameOf,
  type Place,
  rowAt,
  timingAsIssued,
} from './line-timing.ts';

const recordSource = (record: LineSyncRecord): string =>
  ['干线同步配时', timedAt(record)].filter(Boolean).join(' · ');

const hasPhases = (record: LineSyncRecord | null | undefined): record is LineSyncRecord =>
  !!record?.phases?.length;

/** The timing that the archive shows for an entry without that of an arterial. */
function ownTiming(entry: ArchiveEntry | undefined): Pick<LiveSpec, 'phases' | 'C' | 'src'> | null {
  const { list } = entry ? archPhaseSet({ ...entry, linePhases: null }) : { list: [] };
  const phases = list.map(({ key, time, green, yellow, red, name, dir, dkey, arms }): PhaseSpec => {
    return { key, time, green, yellow, red, label: name || key, dir, dkey, arms };
  });
  const C = phases.reduce((sum, phase) => sum + num(phase.time), 0);
  return C > 0 ? { phases, C, src: '单点配时解算' } : null;
}

/** The arterial timing issued to a junction: best that of this line, and of its cycle. */
function issuedTiming(
  it: Intersection,
  line: Line | null | undefined,
  cycles: number[],
): ArchiveEntry | undefined {
  const score = ({ linePhases: record }: ArchiveEntry) => {
    if (!hasPhases(record)) return -1;
    const sameCycle = cycles.map((C) => C > 0 && Math.round(C) === Math.round(num(record.C)));
    return (line && namesLine(record, line) ? 100 : 0) + (sameCycle[0] ? 40 : 0) + (sameCycle[1] ? 20 : 0);
  };
  let best: ArchiveEntry | undefined;
  for (const entry of entriesOf(it)) if (!best || score(entry) >= score(best)) best = entry;
  return best;
}

const sameTiming = (record: LineSyncRecord, row: SolutionRow): boolean =>
  record.phases.length === row.cand.phases.length &&
  record.phases.every(({ k, time }, i) => k === row.cand.phases[i].k && time === row.cand.phases[i].time);

type Extras = { offMap?: OffsetMap; base?: number; C?: number };

/** A context takes part in its junction's glide, so that all of its views show the same lamp. */
function contextOf(spec: LiveSpec): LiveContext | null {
  const context = qv.qvLiveCtx(spec);
  return context && qv.qvLiveRetarget(context, context.offset);
}

/** What the solution of its line has a junction do. */
function coordinated(place: Place): LiveContext | null {
  const { line } = place;
  const row = rowAt(place);
  if (!row) return null;
  const C = qv.qvLineLiveC(line);
  const base = qv.qvCoordBase(line);
  const name = nameOf(row.it);
  const entries = entriesOf(row.it);
  const plan = entries[0]?.plan;
  const record = entries.findLast(
    ({ linePhases }) => hasPhases(linePhases) && namesLine(linePhases, line) && sameTiming(linePhases, row),
  )?.linePhases;
  const context = contextOf({
    key: `jn:${line.id || line.name}:${name}${sameNameMark(line, row.i)}`,
    name,
    phases: namedPhases(row.cand.phases, plan),
    plan,
    C,
    offset: wholeOffset(row, qvLineSolution(line)!.rows, C),
    src: record ? recordSource(record) : '干线相位',
  });
  return context && Object.assign(context, { base, linePlan: true, planC: C });
}

/** Junctions of one name in one line glide by themselves. */
function sameNameMark({ intersections }: Line, i: number): string {
  const name = nameOf(intersections[i]);
  const first = intersections.findIndex((it) => nameOf(it) === name);
  return first === i ? '' : `#${i}`;
}

/** Without a line that could be solved: issued timing, then the design, then the junction's own phases. */
function uncoordinated(it: Intersection, line: Line | null | undefined, extras: Extras): LiveContext | null {
  const name = nameOf(it);
  const lineC = line ? qv.qvLineLiveC(line) : 0;
  const base = extras.offMap?.__base__ ?? extras.base ?? (line ? qv.qvCoordBase(line) : 0);
  const entry = issuedTiming(it, line, [lineC, num(extras.C)]);
  const record = entry?.linePhases;
  const mapped = extras.offMap?.[name];
  const timing = hasPhases(record)
    ? { phases: record.phases, src: recordSource(record) }
    : (ownTiming(entry) ?? { phases: namedPhases(itEffPhases(it), entry?.plan), src: '干线相位' });
  const offset = mapped ?? (hasPhases(record) ? num(record.offset) + base : 0);
  const C = [record?.C, extras.C, lineC].find((cycle) => num(cycle) > 0);
  const context = contextOf({
    ...timing,
    plan: entry?.plan,
    key: `jn:${line?.id || line?.name || ''}:${name}`,
    name,
    C,
    offset,
  });
  if (!context) return null;
  const planned = mapped === undefined ? {} : { linePlan: true, planC: num(extras.C) || lineC || context.C };
  return Object.assign(context, { base, ...planned });
}

const whole = (offset: number | undefined): number => Math.round(offset ?? 0);

const operations = {
  /** The line that a junction runs with, where several cross. */
  qvGoverningPlace: governingPlace,
  qvLineIssues: issuesSchemes,
  qvLineIssuedWith: issuedWith,

  /** The cycle that a scheme brings in its hours, s. The stored one is as old as its save. */
  qvSchemeCycle(scheme: TimingScheme): number {
    const { source, fromLine, C } = scheme;
    if (source !== 'arterial') return Math.round(num(solveScheme(scheme).result?.Cact)) || num(C);
    const line = state.lines.find(({ name }) => name === fromLine);
    return (line && !timingAsIssued(scheme, line) && qv.qvLineLiveC(line)) || num(cycleOf(scheme));
  },

  qvLineLiveC(line: Line | null | undefined): number {
    if (!line) return 0;
    const C = qvLineSolution(line)?.C || num(line.solution?.C) || num(line.commonCycle);
    return Math.max(0, Math.round(C));
  },

  /** Where the first junction's cycle begins. */
  qvCoordBase(line: Line | null | undefined): number {
    return whole(qvLineSolution(line)?.rows[0]?.offset);
  },

  qvLineOffsetMap(line: Line | null | undefined): OffsetMap {
    const solution = qvLineSolution(line);
    if (!solution) return {};
    const { rows, C } = solution;
    const offsets = rows.map((row): [string, number] => [nameOf(row.it), wholeOffset(row, rows, C)]);
    return { ...Object.fromEntries(offsets), __base__: whole(rows[0].offset) };
  },

  /** The timing that a junction of a line runs by. */
  qvLiveCtxOfJunction(it: Intersection, line?: Line | null, extras: Extras = {}): LiveContext | null {
    return (line && coordinated(governingPlace(it, line))) || uncoordinated(it, line, extras);
  },

  /** An archive entry's own timing. Its offset counts from the first junction of the line that issued it. */
  qvLiveCtxOfLedger(entry: ArchiveEntry | null | undefined): LiveContext | null {
    if (!entry) return null;
    const { linePhases: record, plan } = entry;
    const timing = hasPhases(record)
      ? { phases: record.phases, C: record.C, offset: record.offset, src: recordSource(record) }
      : ownTiming(entry);
    return timing && contextOf({ ...timing, key: `led:${entry.id}`, name: nameOf(entry), plan });
  },

  /** What the junction of an archive entry shows on the street at this moment. */
  qvLiveCtxOfEntry(entry: ArchiveEntry): LiveContext | null {
    const { by, name, scheme, place, phases, C, offset, base } = qv.qvRunsNow(entry);
    const planned = place && coordinated(place);
    if (planned) return Object.assign(planned, { src: name });
    const isShared = by === 'arterial' && !scheme?.linePhases;
    const src = isShared ? recordSource(entry.linePhases!) : name || '单点配时解算';
    // A plan of another cycle begins its own glide.
    const key = `led:${entry.id}:${C}`;
    const spec = { key, name: nameOf(entry), phases: phases.list, C, src, plan: entry.plan };
    const context = contextOf({ ...spec, offset: base + offset });
    return context && Object.assign(context, { base, linePlan: by === 'arterial' });
  },

  /** The same for a junction of a line, which `qvLiveCtxOfJunction` shows as the line's plan has it. */
  qvLiveCtxNow(it: Intersection, line?: Line | null): LiveContext | null {
    const [entry] = entriesOf(it);
    return entry ? qv.qvLiveCtxOfEntry(entry) : qv.qvLiveCtxOfJunction(it, line);
  },

  /** Offset from the line's first junction, s: the one in force, or another one. */
  qvLiveShownOffset(context: LiveContext, offset: number = qv.qvLiveOffsetAt(context)): number {
    const C = context.planC || context.C;
    return modC(Math.round(modC(offset - (context.base ?? 0), C)), C);
  },
};
type ContextOperations = typeof operations;
declare module '../../core/kit/registry.ts' {
  interface Registry extends ContextOperations {}
}

export function install(): void {
  define(operations);
}
