/** The simulated lamps of a junction: what its timing shows at a second of the day. */
import type { Markup } from '../kit/markup.ts';
import type { ClockSec } from './moments.ts';
import type { Compass } from './spot.ts';

/** The approaches that a phase releases; right turns have no lamps. */
export type LampMap = Partial<Record<Compass, { str: boolean; left: boolean }>>;

export interface LivePhase {
  key: string;
  label: string;
  /** Green, yellow and all-red together, s. */
  time: number;
  green: number;
  yellow: number;
  red: number;
  coord: boolean;
  lamps: LampMap;
  /** The approach of a custom junction that has it alone. */
  dir?: string;
  /** The roads of a T junction. */
  arms?: readonly string[];
}

/** An offset on its way to a new value, over one or two cycles. */
export interface OffsetTransition {
  from: number;
  to: number;
  /** The way from the offset in force to the new one, the shorter way round the cycle. */
  delta: number;
  cycles: 1 | 2;
  perCycle: number;
  /** Seconds that it takes. */
  dur: number;
  /** The most that one cycle may change. */
  limit: number;
  /** The transition in words. */
  note: string;
  coordPhase: string;
  t0: ClockSec;
  /** The system time, ms, from which it is over for good: the clock of the day begins anew at midnight. */
  overAt: number;
}

export interface TransitionProgress {
  /** Elapsed share of the duration. */
  pct: number;
  /** The running cycle, from 1. */
  cycleIdx: number;
  cycles: number;
  perCycle: number;
  note: string;
  done: boolean;
}

/** Yellow and all-red of phases that have a time only, s. */
export interface ClearanceTimes {
  yellow?: number;
  allRed?: number;
}

export interface LiveContext {
  /** The same for every context of one junction: changes of its offset go on under it. */
  key: string;
  name: string;
  plan: ClearanceTimes;
  /** Cycle, s: the sum of the phase times. */
  C: number;
  phases: LivePhase[];
  /** Where the first phase begins, in seconds after midnight modulo the cycle. */
  offset: number;
  /** Index of the coordinated phase. */
  coordIdx: number;
  /** Where the timing came from, in words. */
  src: string;
  tr: OffsetTransition | null;
  /** Offset of the line's first junction. */
  base?: number;
  /** The offset is that of a line's plan; `planC` is the cycle of the line's solution. */
  linePlan?: boolean;
  planC?: number;
}

export type LampSegment = 'green' | 'yellow' | 'red';

export interface LiveState {
  /** Index of the running phase. */
  i: number;
  phase: LivePhase;
  /** `red` is the all-red at a phase's end. */
  seg: LampSegment;
  remain: number;
  segTotal: number;
  /** After its green: the movements that stay green, because the next phase releases them too. */
  staying?: LampMap;
  /** Seconds since the phase began, and since the cycle began (both names hold the same). */
  el: number;
  pos: number;
  cycPos: number;
  /** The offset in force, which may be on its way to the context's. */
  off: number;
}

/** Size, foot and popup place of a live lamp icon, in pixels. */
export interface LiveIconGeometry {
  size: [width: number, height: number];
  anchor: [x: number, y: number];
  popup: [x: number, y: number];
}

export interface LiveMarkerOptions {
  /** A number or short text at the lamp's foot, and its colour. */
  badge?: string | number;
  badgeColor?: string;
  /** Only the badge, without lamps. */
  noLamp?: boolean;
  /** Without the phase above the lamps. */
  noPhase?: boolean;
  /** Without the seconds beside them. */
  noSeconds?: boolean;
  /** Without the mark of an offset on its way. */
  noMark?: boolean;
  /** The whole popup, or the part of it that `statusSel` finds. */
  popup?: (state: LiveState | null) => Markup;
  statusSel?: string;
  statusFn?: (state: LiveState | null) => Markup;
}

/** Absolute offsets of a line's junctions by name; `__base__` is that of the first. */
export type OffsetMap = Record<string, number>;
