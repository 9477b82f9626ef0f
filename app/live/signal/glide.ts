/**
 * A changed offset glides to its new value, so that no lamp jumps. All contexts of a junction share one glide, under
 * their common key.
 */
import { modC } from '../../core/engine/index.ts';
import type { LiveContext, OffsetTransition, TransitionProgress } from '../../core/model/live.ts';
import { between, type ClockSec, DAY, plus } from '../../core/model/moments.ts';
import { clamp } from '../../core/model/numbers.ts';
import { qvClockSec } from './clock.ts';

/** The latest transition of every junction. */
export const QV_TR: Record<string, OffsetTransition> = {};

/** Changes below this are none, s. */
const NO_CHANGE = 0.5;

/** The way from one offset to another, the shorter way round the cycle; half a cycle counts as forward. */
export function qvLiveShortestDelta(from: number, to: number, C: number): number {
  const d = modC(to - from, C);
  return d > C / 2 ? d - C : d;
}

function signed(seconds: number): string {
  const tenths = Math.round(seconds * 10) / 10;
  return `${tenths > 0 ? '+' : ''}${tenths + 0}`;
}

type Plan = Omit<OffsetTransition, 't0' | 'overAt'>;

/** How a context gets to a new offset: within one cycle when its coordinated phase can take the change, else two. */
export function qvLivePlan(
  context: Pick<LiveContext, 'C' | 'offset' | 'phases' | 'coordIdx'>,
  target: number,
): Plan {
  const C = context.C || 100;
  const from = modC(context.offset, C);
  const to = modC(target, C);
  const delta = qvLiveShortestDelta(from, to, C);
  const coordinated = context.phases[context.coordIdx] ?? context.phases[0];
  const limit = Math.max(1, Math.min(C / 2, coordinated?.time || C / 2));
  const cycles = Math.abs(delta) <= limit + 1e-6 ? 1 : 2;
  const perCycle = delta / cycles;
  const label = coordinated?.label ?? '';
  const note =
    cycles === 1
      ? `1 个周期内完成：协调相位${label && `「${label}」`}${signed(perCycle)}s`
      : `分 2 个周期平均过渡：每周期协调相位${signed(perCycle)}s`;
  return { from, to, delta, cycles, perCycle, dur: Math.round(cycles * C), limit, note, coordPhase: label };
}

/** The share of its time that has passed. One that runs at midnight goes on, and one that is over stays over. */
function elapsedShare({ t0, dur, overAt }: OffsetTransition, second: ClockSec): number {
  if (Date.now() >= overAt) return 1;
  const seconds = between(t0, second);
  const share = (seconds < -DAY / 2 ? seconds + DAY : seconds) / Math.max(1, dur);
  return Number.isFinite(share) ? clamp(share, 0, 1) : 1;
}

function offsetOn(transition: OffsetTransition, C: number, second: ClockSec): number {
  const p = elapsedShare(transition, second);
  const { from, to } = transition;
  // Slow at both ends.
  return modC(from + qvLiveShortestDelta(from, to, C) * p * p * (3 - 2 * p), C);
}

/** The offset in force. */
export function qvLiveOffsetAt(
  context: LiveContext | null | undefined,
  second: ClockSec = qvClockSec(),
): number {
  if (!context) return 0;
  const C = context.C || 100;
  return context.tr ? offsetOn(context.tr, C, second) : modC(Math.round(context.offset), C);
}

/** Sends a context to an offset. The same target goes on with the glide that runs already. */
export function qvLiveRetarget<T extends LiveContext | null | undefined>(
  context: T,
  offset: number,
  now: ClockSec = qvClockSec(),
): T {
  if (!context) return context;
  const C = context.C || 100;
  const target = modC(Math.round(offset), C);
  const running = QV_TR[context.key];
  if (running && Math.abs(qvLiveShortestDelta(running.to, target, C)) < NO_CHANGE) {
    context.tr = running;
    context.offset = running.to;
    return context;
  }
  const current = running ? offsetOn(running, C, now) : modC(context.offset, C);
  const plan = qvLivePlan({ ...context, offset: current }, target);
  const still = Math.abs(plan.delta) < NO_CHANGE;
  context.tr = {
    ...plan,
    from: modC(Math.round(current), C),
    t0: still ? plus(now, -plan.dur - 1) : now,
    overAt: Date.now() + (still ? 0 : plan.dur * 1000),
  };
  QV_TR[context.key] = context.tr;
  context.offset = target;
  return context;
}

export function qvLiveTrProg(
  context: LiveContext | null | undefined,
  second?: ClockSec | null,
): TransitionProgress | null {
  const transition = context?.tr;
  if (!transition) return null;
  const pct = elapsedShare(transition, second ?? qvClockSec());
  const { cycles, perCycle, note } = transition;
  const cycleIdx = Math.min(cycles, Math.floor(pct * cycles) + 1);
  return { pct, cycleIdx, cycles, perCycle, note, done: pct >= 1 };
}
