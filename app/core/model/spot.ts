/** The single-intersection design: shape, approaches, lanes, flows and timing parameters. */
import type { Markup } from '../kit/markup.ts';
import type { LineSyncRecord, StoredPhase, TimingScheme } from './archive.ts';

/** Clockwise. */
export const COMPASS = ['N', 'E', 'S', 'W'] as const;
export type Compass = (typeof COMPASS)[number];
/** `N`, `E`, `S`, `W`, or `c0`, `c1`, … for the approaches of a custom junction. */
export type ArmRef = string;
export type SpotShape = 'cross' | 'T_east' | 'T_west' | 'T_south' | 'T_north' | 'custom' | 'ring';
export type LaneType = 'left' | 'leftU' | 'straight' | 'right' | 'sl' | 'sr' | 'lr' | 'usturn' | 'variable';

export interface SpotLane {
  t: LaneType;
  /** Flow, pcu/h. */
  q: number;
  /** Saturation flow of this lane; the design's when absent. */
  sat?: number;
  ltMode?: 'auto' | 'pro' | 'perm';
  rtMode?: 'free' | 'perm';
  ltBan?: string[];
  /** A flare that begins with a taper. */
  exp?: boolean;
  taper?: number;
  /** Has a waiting area. */
  wa?: boolean;
}

export interface SpotArm {
  name: string;
  crossLen: number;
  /** From the centre line to the kerb. */
  lanes: SpotLane[];
  nameAuto?: boolean;
}

export interface SpotCustomArm extends SpotArm {
  /** Tells it from the others once one has come or gone (`core/junction/approaches.ts`). */
  id?: string;
  /** Degrees clockwise from north. */
  ang: number;
}

export interface SpotDesign {
  name: string;
  type: SpotShape;
  /** Both approaches of an axis together, or one approach after the other. */
  mode: 'sym' | 'one';
  algo: 'webster' | 'shortest' | 'akcelik' | 'min';
  k: number | string;
  allowOverlap: boolean;
  ctrlMode: 'standalone' | 'arterial';
  yellow: number;
  allRed: number;
  lost: number;
  phf: number;
  satFlow: number;
  leftTh: number;
  manualC: number;
  ovMinDiff: number;
  ovMinPhase: number;
  waitArea: boolean;
  median: boolean;
  chanIsle: boolean;
  schemes: TimingScheme[];
  arms: Record<Compass, SpotArm>;
  /** They come, go and get their names through `core/junction/approaches.ts`: what is kept of them goes along. */
  carms?: SpotCustomArm[];
  /** With `lng`: ask `positionOf` to draw it, and `knownPlaceOf` to decide anything by it. */
  lat?: number | null;
  lng?: number | null;
  sub?: string;
  /** The position that it was given because nobody had said where it lies; counts while it still lies there. */
  roughLL?: string;
  /** The arterial junction that the design was opened from; never copied into snapshots. */
  src?: { lineId: string; idx: number } | null;
  linePhases?: LineSyncRecord | null;
  lineTimeMap?: Record<string, number> | null;
  autoFromLine?: string;
  __manualGreen?: Record<string, number> | null;
  /** The manual greens are proposed ones, which follow the flows until the user sets greens. */
  __greensProposed?: boolean;
  __archCustomPhases?: { k: string; dir?: string; time: number }[] | null;
  __syncHidden?: boolean;
  /** The archive period that the design is optimised for. */
  __period?: string;
  /** Id of the archive entry that it was opened from. */
  __entry?: string;
  /** The scheme whose timing the design holds while it is edited, by its id. */
  __scheme?: string;
  /** Its signature as last saved or opened; empty for a new junction that is in no list yet. */
  __savedSig?: string;
  /** Phases and cycle that came with an imported entry; the solver doesn't read them. */
  phases?: StoredPhase[];
  C?: number;
}

/** Flows and saturation flows of one approach by movement, pcu/h. */
export interface SpotMove {
  L: number;
  T: number;
  R: number;
  /** A lane shared by two movements counts half for each. */
  lLanes: number;
  tLanes: number;
  rLanes: number;
  sL: number;
  sT: number;
  sR: number;
  total: number;
  sAll: number;
  lanes: SpotLane[];
}

export type Axis = 'ew' | 'ns';

/** A phase as the junction's shape and flows ask for it, not yet timed. */
export interface PlannedPhase {
  key: string;
  /** Standard phase-type key. */
  k?: string;
  name: string;
  /** An axis, or the one approach that is released. */
  dir: string;
  /** The compass direction nearest to a custom approach, and whether no other approach lies nearer to it. */
  dkey?: Compass;
  nearest?: boolean;
  /** Through, left, or everything from one approach. */
  mov: 'T' | 'L' | 'single';
  /** Pedestrians cross during this phase. */
  ped: boolean;
  overlap?: boolean;
  ovAxis?: Axis;
  /** Left turns give way to the opposing through traffic. */
  perm?: boolean;
  /** The stem of a T junction, served alone. */
  armOnly?: Compass;
}

export interface SpotPhase extends PlannedPhase {
  k: string;
  /** Of a through phase for both approaches of a road: the one with traffic, where the other has none. */
  busy?: Compass;
  /** Critical flow ratio. */
  y: number;
  /** Effective green, s. */
  g: number;
  /** Displayed green, s. */
  green: number;
  /** Displayed green and yellow, s. */
  disp: number;
  /** From the start of this phase to the start of the next, s. */
  time: number;
  /** What pedestrians need, s; 0 for none. */
  gMin: number;
  /** Tells that it was lengthened for them. */
  forcedPed?: string;
  archPhase?: boolean;
}

export interface SpotSolveResult {
  /** The design that was solved, not a copy. */
  s: SpotDesign;
  moves: Record<ArmRef, SpotMove>;
  phases: SpotPhase[];
  /** Lost time of all phases, s. */
  L: number;
  /** Sum of the critical flow ratios. */
  Y: number;
  /** Calculated cycle, s; 0 when none could be fixed. */
  C0: number;
  formula: string;
  gTotal: number;
  sumG: number;
  /** The cycle that the minimum greens ask for. */
  Cext: number;
  /** The cycle that runs: the sum of the phase times. */
  Cact: number;
  notes: Markup[];
  K: number;
  overY: boolean;
  /** Demand is beyond the formulas and nobody gave a cycle: all times are 0. */
  noCalc: boolean;
  cycSrc: 'formula' | 'manual' | 'arterial' | 'line' | 'arch' | 'none';
  manualC: number;
  manualTiming: boolean;
  ctrlMode: SpotDesign['ctrlMode'];
  /** Cycle of the arterial that last sent its timing, whether or not it is followed. */
  lineC: number;
  lineName: string;
  archPhases?: boolean;
}
