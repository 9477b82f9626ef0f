/**
 * Timings played from 0:00 of the day, each by itself: a design, a scheme, or what an arterial has issued. Their phases
 * are split by the design's own clearance times, 2 s each where it has none.
 */
import { designOfScheme } from '../../archive/schemes/scheme-design.ts';
import { timedAt } from '../../archive/sync/line-timing.ts';
import { modC } from '../../core/engine/index.ts';
import { type SolveOptions, spotSolveOf } from '../../core/junction/solver.ts';
import type { ArchiveEntry, LineSyncRecord, TimingScheme } from '../../core/model/archive.ts';
import type { LampMap, LampSegment } from '../../core/model/live.ts';
import type { ClockSec } from '../../core/model/moments.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { SpotDesign, SpotPhase, SpotSolveResult } from '../../core/model/spot.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { qvLiveLamps, stayingGreen } from '../signal/lamps.ts';
import { type PhaseSpec, splitPhase } from '../signal/signal.ts';

interface AnimPhase {
  key: string;
  time: number;
  green: number;
  yellow: number;
  red: number;
  label: string;
  dir?: string;
  dkey?: string;
  lamps: LampMap;
}

export interface AnimSim {
  name: string;
  plan: SpotDesign | null;
  /** Seconds after 0:00 at which a cycle begins. */
  offset: number;
  phases: AnimPhase[];
  /** 0 without a usable timing. */
  C: number;
  src: string;
}

export interface AnimState {
  i: number;
  phase: AnimPhase;
  seg: LampSegment;
  remain: number;
  segTotal: number;
  /** As in the state of live lamps. */
  staying?: LampMap;
}

type Clearances = Partial<Pick<SpotDesign, 'yellow' | 'allRed'>>;

export function qvSegOf(
  phase: PhaseSpec,
  design: Clearances | null | undefined,
): ReturnType<typeof splitPhase> {
  const clearance = { yellow: num(design?.yellow, 2), allRed: num(design?.allRed, 2) };
  return splitPhase(phase, Math.max(1, num(phase.time)), clearance);
}

/** A phase known by its key and length. */
function plainPhase(
  phase: { k?: string; time?: unknown; name?: string; dir?: string; dkey?: string },
  plan: Clearances | null,
): AnimPhase {
  const key = phase.k ?? '';
  const { dir, dkey } = phase;
  const time = Math.max(1, num(phase.time));
  const label = spotPhaseLabel({ ...phase, k: key });
  return { key, time, ...qvSegOf({ time }, plan), label, dir, dkey, lamps: qvLiveLamps(key, dir, dkey) };
}

function solvedPhase({ key, name, time, green, disp, dir, dkey }: SpotPhase): AnimPhase {
  return {
    key,
    time: Math.max(1, time),
    green: Math.max(1, Math.round(green)),
    yellow: Math.max(0, Math.round(disp - green)),
    red: Math.max(0, Math.round(time - disp)),
    label: name || key,
    dir,
    dkey,
    lamps: qvLiveLamps(key, dir, dkey),
  };
}

const isTimed = (result: SpotSolveResult | null | undefined): result is SpotSolveResult =>
  !!result?.phases.length && result.Cact > 0;

export function solveDesign(
  plan: SpotDesign | null | undefined,
  options?: SolveOptions,
): SpotSolveResult | null {
  try {
    return plan ? spotSolveOf(structuredClone(plan), options) : null;
  } catch {
    return null;
  }
}

/** A design as drawings take it; nothing where it has no approaches. */
export function drawnDesign(plan: SpotDesign | null | undefined): SpotSolveResult | null {
  const result = solveDesign(plan);
  return result && Object.keys(result.moves).length ? result : null;
}

/** What one of a junction's schemes runs. Without a result, the phases that it has stored count. */
export function solveScheme(
  scheme: TimingScheme,
  entry?: ArchiveEntry,
): { design?: SpotDesign; result: SpotSolveResult | null } {
  const timed = (plan: SpotDesign | null | undefined) => {
    const result = solveDesign(plan, { archPhases: true });
    return isTimed(result) ? result : null;
  };
  const design = designOfScheme(scheme, entry);
  // Earlier versions have timed some in the arterial's cycle that have no timing without it.
  return { design, result: timed(design) ?? timed(scheme.snapshot) };
}

const SOLVED = '单点配时解算';

export const untimed = (name: string, plan: SpotDesign | null): AnimSim => ({
  name,
  plan,
  offset: 0,
  phases: [],
  C: 0,
  src: '',
});

/** Takes its phases from a solved design, where it could be timed. */
export function withTiming(sim: AnimSim, result: SpotSolveResult | null | undefined, src: string): AnimSim {
  return isTimed(result) ? { ...sim, phases: result.phases.map(solvedPhase), C: result.Cact, src } : sim;
}

export function qvAnimSimOf(
  source: Pick<ArchiveEntry, 'name' | 'plan'> & { linePhases?: LineSyncRecord | null },
): AnimSim {
  const { linePhases: record, plan = null } = source;
  const sim = untimed(source.name, plan);
  if (!record?.phases?.length) return withTiming(sim, solveDesign(plan), SOLVED);
  const phases = record.phases.map((phase) => plainPhase(phase, plan));
  const src = ['干线同步', timedAt(record)].filter(Boolean).join(' · ');
  const C = num(record.C) || sum(phases, 'time');
  return { ...sim, phases, C, offset: modC(Math.round(num(record.offset)), C), src };
}

/** An entry under one of its schemes; null when neither design nor scheme has a timing. */
export function schemeSim(entry: ArchiveEntry, scheme: TimingScheme): AnimSim | null {
  const { design = null, result } = solveScheme(scheme, entry);
  const sim = withTiming(untimed(entry.name, design), result, SOLVED);
  if (sim.phases.length) return sim;
  const phases = (scheme.phases ?? []).map((phase) => plainPhase(phase, sim.plan));
  return phases.length ? { ...sim, phases, C: num(scheme.C) || sum(phases, 'time') } : null;
}

export function qvAnimState(sim: AnimSim | null | undefined, second: ClockSec): AnimState | null {
  if (!sim?.phases.length || !sim.C) return null;
  const pos = modC(second - sim.offset, sim.C);
  let begin = 0;
  for (const [i, phase] of sim.phases.entries()) {
    const el = pos - begin;
    begin += phase.time;
    if (pos >= begin) continue;
    const { green, yellow, time } = phase;
    if (el < green) return { i, phase, seg: 'green', remain: Math.ceil(green - el), segTotal: green };
    const end = green + yellow;
    const staying = stayingGreen(sim.phases, i);
    if (el < end) return { i, phase, seg: 'yellow', remain: Math.ceil(end - el), segTotal: yellow, staying };
    return { i, phase, seg: 'red', remain: Math.ceil(time - el), segTotal: phase.red, staying };
  }
  // What the cycle has beyond its phases is red.
  const last = sim.phases.length - 1;
  return { i: last, phase: sim.phases[last], seg: 'red', remain: 1, segTotal: 1 };
}
