import type { PlatformStore } from './accounts.ts';
import type { ArchiveEntry } from './archive.ts';
import type { BandPair, CoordMode, Intersection, Line, PhaseScheme, SavedPlan } from './line.ts';
import type { SpotDesign } from './spot.ts';

export interface BandMirror {
  bandwidth: number;
  bandStart: number;
  bandEnd: number;
  segBw: unknown[];
}

/**
 * The one record of the whole work. Modules read and write it directly, but for others' entries in `spotLedger`; nothing
 * else owns business data.
 */
export interface AppState {
  // Stored with the work state.
  lines: Line[];
  currentLineId: string | null;
  savedPlans: SavedPlan[];
  /** The city scope of every view; "全国" means all cities. */
  city: string;
  direction: CoordMode;
  outWeight: number;
  inWeight: number;
  phaseScheme: PhaseScheme;
  minOverlapTime: number;
  spot?: SpotDesign;
  /**
   * The account's own entries, and beside them what others share, or for an administrator everybody's archive. Those are marked
   * `__sharedRef` and may be tens of thousands. They are never stored, and nobody writes into them: show entries from
   * `qvCityLedger` or `qvVisibleLedger`, ask `qvArchReadOnly` before an edit, and go on with the copy that `adoptShared` gives.
   */
  spotLedger: ArchiveEntry[];

  // In memory only.
  /** Always the current line's junctions. */
  intersections: Intersection[];
  __seedIntersections: Intersection[];
  designSpeed: number;
  minBandWidth?: number;
  mapMode: 'add' | 'start' | 'waypoint' | 'end' | 'measure' | null;
  measurePoints: { lat: number; lng: number }[];
  __cfgSelLine?: string | null;
  /** "root", "p:" and a province, or "c:" and province "/" city. */
  __cfgNodeSel?: string | null;
  __platform?: PlatformStore;

  // Mirrors of the current line's solution: outputs, never inputs of the engine.
  cycleTime: number;
  cycleMin?: number;
  cycleMax?: number;
  offsets: number[];
  outOffsets: number[];
  inOffsets: number[];
  outBand: BandMirror | null;
  inBand: BandMirror | null;
  outSegBw: BandPair[];
  inSegBw: BandPair[];
}
