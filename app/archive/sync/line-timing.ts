/** The timing that an arterial gives its junctions, as entries and designs keep it. */
import { modC, qvScaleTimesToC, solutionFits } from '../../core/engine/index.ts';
import { renumbering } from '../../core/junction/approaches.ts';
import { spotHcm } from '../../core/junction/delay.ts';
import { spotDefault } from '../../core/junction/design.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { bearsRoads, knowsRoads, nameApproaches } from '../../core/junction/road-names.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import { localDateTime, localMs } from '../../core/kit/local-time.ts';
import type { ArchiveEntry, LineSyncRecord } from '../../core/model/archive.ts';
import type { Intersection, Line, Solution } from '../../core/model/line.ts';
import { isCustomRef, loneApproach } from '../../core/model/lone-approach.ts';
import { num, sum } from '../../core/model/numbers.ts';
import { itEffPhases } from '../../core/model/phase-serve.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { linePhaseKeyToSpot, spotPhaseKeyForLine } from '../../core/phases/spot-phase-keys.ts';
import { northSouthFirst } from '../entries/road-axis.ts';
import { isSameJunction, type NamedPlace } from './same-junction.ts';

/** What a line gives to each of its junctions. Without a solution there is no offset: the one known before stays. */
export function lineRecords(line: Line, given?: Solution | null): Partial<LineSyncRecord>[] {
  const solution = given?.rows.length ? given : solutionFits(line) ? line.solution : null;
  const { savedAt, solutionAt = '', name = '' } = line;
  return line.intersections.map((it, i) => {
    const phases = itEffPhases(it).map((p) => ({
      k: p.k,
      ...loneApproach(p),
      time: Math.round(num(p.time, 25)),
      coord: !!p.coord,
    }));
    const C = sum(phases, 'time');
    return {
      savedAt: savedAt || localDateTime(),
      solutionAt,
      C,
      phases,
      line: name,
      lineName: name,
      ...(solution && {
        offset: modC(Math.round(num(solution.rows[i]?.offsetRel)), C),
        base: modC(Math.round(num(solution.rows[0]?.offset)), C),
      }),
    };
  });
}

/** Completes a record with the offset and clock that the same line gave before. */
export function completeRecord(
  record: Partial<LineSyncRecord>,
  before: LineSyncRecord | null | undefined,
): LineSyncRecord {
  const known = before && (before.line || before.lineName) === record.line ? before : null;
  return { offset: known?.offset ?? 0, base: known?.base, ...record } as LineSyncRecord;
}

/** Equal for equal timings, whenever the line's first cycle begins. */
export const timingKey = ({ C, offset, phases }: Partial<LineSyncRecord> = {}): string =>
  JSON.stringify([C, offset, phases?.map(({ k, time }) => [k, time])]);

/** When an arterial's timing is from: it may have been optimised since its configuration was saved. */
export const timedAt = ({ savedAt, solutionAt }: Pick<LineSyncRecord, 'savedAt' | 'solutionAt'>): string =>
  localMs(solutionAt) > localMs(savedAt) ? solutionAt : savedAt;

export interface PhaseTimes {
  /** Seconds by the design's own phase keys. */
  times: Record<string, number>;
  /** Arterial phases that no design has. */
  unmapped: string[];
}

function designTimes(phases: readonly { k: string; dir?: string; time: number }[]): PhaseTimes {
  const times: Record<string, number> = {};
  const unmapped: string[] = [];
  for (const { k, dir, time } of phases) {
    const key = isCustomRef(dir) ? `c_${dir.slice(1)}` : linePhaseKeyToSpot(k);
    const seconds = Math.round(num(time));
    if (!key) unmapped.push(k);
    else if (seconds > 0) times[key] = (times[key] ?? 0) + seconds;
  }
  return { times, unmapped };
}

export const namesLine = (record: LineSyncRecord, { name }: Pick<Line, 'name'>): boolean =>
  record.line === name || record.lineName === name;

const hasTimes = ({ lineTimeMap }: Partial<SpotDesign>): boolean => Object.keys(lineTimeMap ?? {}).length > 0;

/** Whether a design runs phase times that it has adopted. They are the arterial's, which gets nothing back. */
export const usesLineTimes = (design: Partial<SpotDesign>): boolean =>
  design.ctrlMode === 'arterial' && hasTimes(design);

/**
 * What a junction can adopt from the arterial that has sent it this timing: the times of its own phases there, whatever
 * overlap runs, in the cycle that was sent. Nothing when the arterial is none of these lines, as a colleague's isn't.
 */
export function timesToAdopt(
  junction: NamedPlace,
  record: LineSyncRecord,
  lines: readonly Line[],
): PhaseTimes | null {
  const its = lines.filter((line) => namesLine(record, line)).flatMap((line) => line.intersections);
  const it = its.find((other) => isSameJunction(other, junction));
  if (!it?.phases?.length) return null;
  const phases = it.phases.map((p) => ({ k: p.k, ...loneApproach(p), time: p.time, coord: false }));
  qvScaleTimesToC(phases, num(record.C));
  const found = designTimes(phases);
  // Permitted phases and those for one approach of a T junction bear the same name in a design.
  for (const { k, dir, time } of phases)
    if (!isCustomRef(dir) && spotPhaseKeyForLine({ key: k, dir: '' }) === k)
      found.times[k] = (found.times[k] ?? 0) + Math.round(time);
  return found;
}

/**
 * A design that has adopted its arterial's times has those that the arterial gives now. It may be another one than the
 * entry's `plan`, by whose numbers arterials know custom approaches.
 */
export function renewTimes(
  design: Pick<SpotDesign, 'type' | 'carms' | 'lineTimeMap'>,
  junction: NamedPlace,
  record: LineSyncRecord | null | undefined,
  lines: readonly Line[],
  plan: Pick<SpotDesign, 'carms'> = design,
): void {
  const found = record && hasTimes(design) && timesToAdopt(junction, record, lines);
  if (found) design.lineTimeMap = renumbering(plan, design)?.keys(found.times) ?? found.times;
}

/** The design with which an arterial's junction enters the archive. */
export function lineItToSpotPlan(it: Intersection, line: Line, city = ''): SpotDesign {
  const { times } = designTimes(it.phases ?? []);
  const [lat, lng] = positionOf(it) ?? [null, null];
  const plan = { ...spotDefault(), name: it.name.trim(), sub: line.city || city, lat, lng };
  return Object.keys(times).length ? { ...plan, lineTimeMap: times, ctrlMode: 'arterial' } : plan;
}

/**
 * The line, else the archive, may tell which of a junction's two roads runs which way. Flows stay with their
 * approaches.
 */
export function nameAlong(design: SpotDesign, line: Line, entries: readonly ArchiveEntry[]): void {
  if (knowsRoads(line, design.name)) nameApproaches(design, line);
  else if (!bearsRoads(design))
    nameApproaches(design, null, northSouthFirst(design.name, positionOf(design), entries));
}

/** The entry of a junction that the archive doesn't know yet. `entries`: those that it has. */
export function entryOfLineJunction(
  it: Intersection,
  line: Line,
  linePhases: LineSyncRecord | null,
  place: { id: string; city: string },
  entries: readonly ArchiveEntry[],
): ArchiveEntry {
  const plan = lineItToSpotPlan(it, line, place.city);
  nameAlong(plan, line, entries);
  const res = spotSolveOf({ ...plan, linePhases });
  const { delay, los } = spotHcm(res);
  return {
    id: place.id,
    name: plan.name,
    ...(plan.sub && { city: plan.sub }),
    sub: plan.sub,
    lat: plan.lat,
    lng: plan.lng,
    savedAt: localDateTime(),
    C: linePhases?.C || res.Cact || res.C0,
    delay: delay ?? 0,
    los,
    plan,
    autoFromLine: line.name || '',
    linePhases,
  };
}

interface EffectiveSide {
  effective: 'spot' | 'line';
  /** Since when, ms. */
  at: number;
  hasLine: boolean;
  /** There is arterial timing, and a later save of the junction's own. */
  overridden?: boolean;
}

/** Whose timing counts: that of the later save, and of the arterial when they are equally old. */
export function qvLedgerEffective(entry: ArchiveEntry | null | undefined): EffectiveSide {
  if (!entry) return { effective: 'spot', at: 0, hasLine: false };
  const own = localMs(entry.savedAt);
  if (!entry.linePhases?.savedAt) return { effective: 'spot', at: own, hasLine: false };
  const line = localMs(entry.linePhases.savedAt);
  const overridden = line < own;
  return { effective: overridden ? 'spot' : 'line', at: Math.max(line, own), hasLine: true, overridden };
}
