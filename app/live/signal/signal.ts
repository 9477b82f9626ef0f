/** What a junction's timing shows at any second of the day. */

import { modC } from '../../core/engine/index.ts';
import type {
  ClearanceTimes,
  LampSegment,
  LiveContext,
  LivePhase,
  LiveState,
} from '../../core/model/live.ts';
import { coordinatedOf, isCustomRef } from '../../core/model/lone-approach.ts';
import type { ClockSec } from '../../core/model/moments.ts';
import { num, sum } from '../../core/model/numbers.ts';
import type { Compass } from '../../core/model/spot.ts';
import { qvPhaseCnName } from '../../core/phases/phase-names.ts';
import { qvClockSec } from './clock.ts';
import { qvLiveOffsetAt } from './glide.ts';
import { qvLiveLamps, stayingGreen } from './lamps.ts';

/** A phase from an arterial, a solved design or an archive record. */
export interface PhaseSpec {
  k?: string;
  key?: string;
  time?: unknown;
  green?: unknown;
  yellow?: unknown;
  red?: unknown;
  coord?: boolean;
  label?: string;
  name?: string;
  dir?: string;
  dkey?: string;
  arms?: readonly string[];
}

export interface LiveSpec {
  key?: string;
  name?: string;
  plan?: ClearanceTimes | null;
  phases: readonly PhaseSpec[];
  C?: unknown;
  offset?: unknown;
  src?: string;
}

const phaseSeconds = (time: unknown): number => Math.max(1, Math.round(num(time, 25)));

/** Splits a phase. One that has a time only gets the clearance times given. */
export function splitPhase(
  phase: PhaseSpec,
  time: number,
  clearance: { yellow: number; allRed: number },
): Pick<LivePhase, 'green' | 'yellow' | 'red'> {
  let green = num(phase.green);
  let yellow = num(phase.yellow);
  if (green <= 0) {
    yellow = Math.max(0, clearance.yellow);
    green = Math.max(1, Math.round(time - yellow - Math.max(0, clearance.allRed)));
  }
  if (green + yellow > time) yellow = Math.max(0, time - green);
  const red = Math.max(0, time - green - yellow);
  return { green: Math.max(1, Math.round(green)), yellow: Math.round(yellow), red: Math.round(red) };
}

export function qvLiveSegOf(phase: PhaseSpec, plan?: ClearanceTimes | null): ReturnType<typeof splitPhase> {
  const clearance = { yellow: num(plan?.yellow, 3), allRed: num(plan?.allRed, 2) };
  return splitPhase(phase, phaseSeconds(phase.time), clearance);
}

function livePhase(phase: PhaseSpec, plan: ClearanceTimes): LivePhase {
  const key = phase.k ?? phase.key ?? '';
  return {
    key,
    label: qvPhaseCnName({ ...phase, key }),
    time: phaseSeconds(phase.time),
    ...qvLiveSegOf(phase, plan),
    coord: !!phase.coord,
    // The solver's own key tells more than the phase type that stands for it.
    lamps: qvLiveLamps(phase.key || key, phase.dir, phase.dkey),
    dir: phase.dir,
    ...(phase.arms && { arms: phase.arms }),
  };
}

/** The phase whose time bounds how fast an offset may change. */
function coordPhaseIndex(phases: readonly LivePhase[]): number {
  const flagged = phases.findIndex((phase) => phase.coord);
  if (flagged >= 0) return flagged;
  return Math.max(
    0,
    phases.findIndex(({ key }) => /_(T|str|thru)$/.test(key) && !key.includes('left')),
  );
}

export function qvLiveCtx(spec: LiveSpec): LiveContext | null {
  if (!spec.phases?.length) return null;
  const plan = spec.plan ?? {};
  const phases = spec.phases.map((phase) => livePhase(phase, plan));
  const total = sum(phases, 'time');
  const C = Math.max(total, Math.round(num(spec.C)));
  // What a longer cycle leaves over is all-red.
  const last = phases[phases.length - 1];
  last.time += C - total;
  last.red += C - total;
  const name = spec.name || '未命名路口';
  return {
    key: spec.key || `j_${name}_${phases.length}`,
    name,
    plan,
    C,
    phases,
    offset: modC(Math.round(num(spec.offset)), C),
    coordIdx: coordPhaseIndex(phases),
    src: spec.src ?? '',
    tr: null,
  };
}

function segmentAt(phase: LivePhase, el: number): [seg: LampSegment, end: number, length: number] {
  const { green, yellow, time } = phase;
  if (el < green) return ['green', green, green];
  if (el < green + yellow) return ['yellow', green + yellow, yellow];
  return ['red', time, time - green - yellow];
}

export function qvLiveState(
  context: LiveContext | null | undefined,
  second: ClockSec = qvClockSec(),
): LiveState | null {
  if (!context?.phases.length || !(context.C > 0)) return null;
  const off = qvLiveOffsetAt(context, second);
  const pos = modC(second - off, context.C);
  let i = 0;
  let begin = 0;
  while (i < context.phases.length - 1 && begin + context.phases[i].time <= pos) {
    begin += context.phases[i].time;
    i++;
  }
  const phase = context.phases[i];
  const el = pos - begin;
  const [seg, end, segTotal] = segmentAt(phase, el);
  const remain = Math.max(0, Math.ceil(end - el));
  const staying = seg === 'green' ? {} : { staying: stayingGreen(context.phases, i) };
  return { i, phase, seg, remain, segTotal, ...staying, el, pos, cycPos: pos, off };
}

/**
 * Whether a phase releases the coordinated traffic of an approach. A left turn is the coordinated movement only where it
 * is marked as such.
 */
function releases({ phases }: LiveContext, approach: Compass, phase: LivePhase): boolean {
  const lamps = phase.lamps[approach];
  // Of several approaches in one direction, one is the arterial's.
  const rivals = phases.filter((p) => isCustomRef(p.dir) && p.lamps[approach]);
  const isIts = !rivals.includes(phase) || phase === coordinatedOf(rivals);
  return !!lamps && isIts && (lamps.str || (lamps.left && phase.coord));
}

/** What a part of a phase shows to the coordinated traffic of an approach. */
function shownTo(context: LiveContext, approach: Compass, i: number, part: LampSegment): LampSegment {
  const { phases } = context;
  const [phase, next] = [phases[i], phases[(i + 1) % phases.length]];
  if (!releases(context, approach, phase)) return 'red';
  if (part === 'green' || !releases(context, approach, next)) return part;
  const staying = stayingGreen(phases, i)[approach];
  return staying?.str || (staying?.left && phase.coord && next.coord) ? 'green' : part;
}

/** Whether the coordinated traffic of an approach has green; nothing when there is no timing to tell. */
export function qvLiveCoordGreen(
  context: LiveContext | null | undefined,
  approach: Compass | '',
  second?: ClockSec,
): boolean | null {
  const state = approach ? qvLiveState(context, second) : null;
  if (!state || !approach || !context) return null;
  return shownTo(context, approach, state.i, state.seg) === 'green';
}

/** The lamp of an approach's coordinated traffic, and the seconds until it changes; nothing without a timing. */
export function coordLamp(
  context: LiveContext | null | undefined,
  approach: Compass | '',
  second: ClockSec,
): { seg: LampSegment; remain: number } | null {
  const state = approach ? qvLiveState(context, second) : null;
  if (!state || !approach || !context) return null;
  const { phases, C } = context;
  const seg = shownTo(context, approach, state.i, state.seg);
  // The next parts of the cycle, until one shows another colour.
  let remain = 0;
  for (let k = 0; k <= phases.length; k++) {
    const i = (state.i + k) % phases.length;
    const { green, yellow, time } = phases[i];
    const parts: [LampSegment, number, number][] = [
      ['green', 0, green],
      ['yellow', green, green + yellow],
      ['red', green + yellow, time],
    ];
    for (const [part, from, to] of parts) {
      const left = to - Math.max(from, k ? 0 : state.el);
      if (left <= 0) continue;
      if (shownTo(context, approach, i, part) !== seg) return { seg, remain };
      remain += left;
    }
  }
  return { seg, remain: Math.min(remain, C) };
}
