/** The simulated lamps of a junction: what its timing shows at a second of the day. */
import type { Markup } from '../kit/markup.ts';

export type Approach = 'N' | 'E' | 'S' | 'W';
/** The approaches that a phase releases; right turns have no lamps. */
export type LampMap = Partial<Record<Approach, { str: boolean; left: boolean }>>;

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
}

export interface LiveContext {
  /** The same for every context of one junction: changes of its offset go on under it. */
  key: string;
  name: string;
  /** Cycle, s: the sum of the phase times. */
  C: number;
  phases: LivePhase[];
  offset: number;
  /** Where the timing came from, in words. */
  src: string;
}

export interface LiveState {
  /** Index of the running phase. */
  i: number;
  phase: LivePhase;
  /** `red` is the all-red at a phase's end. */
  seg: 'green' | 'yellow' | 'red';
  remain: number;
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
  /** The whole popup, or the part of it that `statusSel` finds. */
  popup?: (state: LiveState | null) => Markup;
  statusSel?: string;
  statusFn?: (state: LiveState | null) => Markup;
}

/** Absolute offsets of a line's junctions by name; `__base__` is that of the first. */
export type OffsetMap = Record<string, number>;
