/** The single-intersection design: shape, approaches, lanes, flows and timing parameters. */
import type { LineSyncRecord, TimingScheme } from './archive.ts';

export type Compass = 'N' | 'E' | 'S' | 'W';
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
  /** Degrees clockwise from north. */
  ang: number;
}

export interface SpotDesign {
  name: string;
  type: SpotShape;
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
  carms?: SpotCustomArm[];
  lat?: number | null;
  lng?: number | null;
  sub?: string;
  /** The arterial junction that the design was opened from; never copied into snapshots. */
  src?: { lineId: string; idx: number } | null;
  linePhases?: LineSyncRecord | null;
  lineTimeMap?: Record<string, number> | null;
  autoFromLine?: string;
  __manualGreen?: Record<string, number> | null;
  __archCustomPhases?: { k: string; time: number }[] | null;
  __syncHidden?: boolean;
}
