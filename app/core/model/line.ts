/** The arterial and what the green-wave engine makes of it. Seconds, metres, km/h, degrees. */

/** A heading of travel. */
export type Heading = '东' | '西' | '南' | '北';
/** 上行 runs from a line's first junction towards its last, 下行 back. */
export const DIRECTIONS = ['up', 'down'] as const;
export type Direction = (typeof DIRECTIONS)[number];
export type CoordMode = 'two-way' | 'outbound' | 'inbound';
export type PhaseScheme = 'auto' | 'single-side' | 'sync';

export interface Phase {
  /** Phase-type key. */
  k: string;
  /**
   * The approach of a custom junction that it releases alone. A copy gets it with `loneApproach(phase)`: without it, two
   * approaches that lie in one direction get green at once.
   */
  dir?: string;
  /** Its green belongs to the band of the directions that it serves. */
  coord?: boolean;
  /** Length with yellow and all-red. */
  time: number;
  /** What it was before the phases were scaled to a common cycle, and what scaling made of it (`enteredTime`). */
  formerTime?: number;
  scaledTime?: number;
  /** What it was before the common cycle was last changed, and what that made of it (`changeCycle`). */
  cycleFrom?: number;
  cycleTo?: number;
  /** Inserted or rewritten by an overlap candidate. */
  overlap?: boolean;
}

export interface OverlapCandidate {
  key: string;
  label: string;
  phases: Phase[];
}

/** The candidate committed to a junction; the junction's own phases stay untouched. */
export type OverlapArrangement = OverlapCandidate;

/** The run window of one junction's plan. */
export interface IntersectionSchedule {
  start?: string;
  end?: string;
  date?: string;
  allDay?: boolean;
}

export type PointType = 'start' | 'end' | 'waypoint';

export interface Intersection {
  /** See `identity.ts`. */
  id?: string;
  /** Changes only through `qvJunctionRename`, which takes every arterial, plan and entry along. */
  name: string;
  /**
   * False once the user has chosen the name. Until then the naming service may give it another one, as when the junction moves:
   * `qvJunctionRename` leaves this as it is.
   */
  nameAuto?: boolean;
  __nameTried?: boolean;
  /** From the previous junction; 0 on the first. */
  distance: number;
  roadWidth: number;
  /** Up speed of the segment to the next junction. */
  outSpeed: number;
  /** Down speed of the segment back to the previous junction. */
  inSpeed: number;
  /** With `lng`: ask `positionOf` to draw it, and `knownPlaceOf` to decide anything by it. */
  lat: number;
  lng: number;
  /** It lies where the program has put it until somebody says where it is. */
  unplaced?: boolean;
  pointType?: PointType | null;
  phases: Phase[];
  /** What its table in 干线详情 said when a time was last typed there: its timing of today, whatever it is sent later. */
  typed?: Phase[];
  phaseMode?: 'system' | 'custom';
  overlap?: boolean;
  overlapTouched?: boolean;
  overlapChoice?: string;
  /** The trial as it was before a choice switched it on. */
  trialBefore?: Pick<Intersection, 'overlap' | 'overlapTouched'>;
  overlapArrangement?: OverlapArrangement;
  schedule?: IntersectionSchedule;
  greenTime?: number;
  upSpeed?: number;
  downSpeed?: number;
}

/** Days and hours in which a line's plan runs. */
export interface LineSchedule {
  mode?: DateModeKey;
  start?: string;
  end?: string;
  dates?: string[];
  autoLedger?: boolean;
  allDay?: boolean;
}
export type DateModeKey = 'daily' | 'workday' | 'holiday' | 'custom';

export interface Line {
  id: string;
  name: string;
  city: string;
  prov?: string;
  /** The city that the coordinates corrected, and the one that they gave. */
  __geoFixed?: { from: string; to: string };
  __geoFixSkip?: boolean;
  upDir: Heading;
  downDir: Heading;
  dirManuallySet?: boolean;
  upSpeed: number;
  downSpeed: number;
  adaptive: boolean;
  cycleMin: number;
  cycleMax: number;
  commonCycle: number | null;
  savedAt: string;
  solutionAt: string;
  intersections: Intersection[];
  solution?: Solution | null;
  /** See `searchMark`. */
  searched?: string;
  overlapMode?: 'sys' | 'best' | 'manual';
  schedule?: LineSchedule;
  history?: unknown[];
  /** When its history was cleared, and the ids of snapshots that were deleted since: other machines may still have them. */
  historyCleared?: number;
  historyDeleted?: string[];
  __autoOrdered?: boolean;
  /** The plan that gave the line its name; it keeps that when the line is renamed. */
  __namedAfter?: number;
  /** The plan that was loaded last, or the open one that was deleted, until the line is saved as one. */
  loadedPlan?: number;
  /** The hours for which junctions have sent it their timing since (`hoursSet`). */
  sentFor?: string;
  __phaseOrderBackup?: unknown[];
}

/** Green of one direction at one junction, in seconds after the start of the first phase. */
export interface GreenWindow {
  /** The interval in use (the longest unless the solver chose another). Negative when it runs over the cycle's end. */
  start: number;
  len: number;
  C: number;
  segs: [start: number, end: number][];
}

interface BandSeg {
  i: number;
  start: number;
  width: number;
}

/** The band between the junctions `i` and `i + 1`. */
export interface BandPair {
  i: number;
  seg: number;
  width: number;
  start?: number;
  tt?: number;
}

export interface Band {
  /** Runs through the whole line and is at least as wide as the minimum. */
  ok: boolean;
  dir: Direction;
  segs: BandSeg[];
  pairs: BandPair[];
  width: number;
  rawWidth: number;
  C: number;
}

export interface BandStat {
  full: number;
  min: number;
  avg: number;
  pairs: BandPair[];
  ok: boolean;
}

export interface SolutionRow {
  i: number;
  /** The line's own junction `i`, not a copy. */
  it: Intersection;
  cand: OverlapCandidate;
  cost: number;
  offset: number;
  offsetRel: number;
  offsetShown: number;
  /** Head-car deviations: positive waits at red, negative was released early. */
  rUp: number;
  rDn: number;
  upWin: GreenWindow;
  downWin: GreenWindow;
  aUp: number;
  aDn: number;
  overlapApplied: boolean;
  manualChoice: boolean;
  /** The junction's own phases at their longest greens. */
  base: { rUp: number; rDn: number; cost: number };
}

export interface Solution {
  /** False for a line with fewer than two junctions, or other ones since: then only the settings count. */
  ok: boolean;
  /** The phases, spacings, speeds and directions of the line that was solved, as `solvedFrom` tells them. */
  from?: string;
  /** The solution as it was stored, where this page counts its greens or bands in another way. */
  toJSON?: () => Solution;
  C: number;
  rows: SolutionRow[];
  bandUp?: Band;
  bandDown?: Band;
  wUp: number;
  wDn: number;
  mode: string;
  fullBandUp: boolean;
  fullBandDown: boolean;
  fullBand: boolean;
  travelUp: number;
  travelDown: number;
  cost: number;
}

interface SavedPlanRow {
  name: string;
  offset: number;
  rUp: number;
  rDn: number;
  combo: string;
  upWin: number;
  downWin: number;
}

/** A named, frozen copy of a line's timing. */
export interface SavedPlan {
  id: number;
  name: string;
  timeSlot: string;
  timeSlotStart: string;
  timeSlotEnd: string;
  execStart: string;
  execEnd: string;
  lineId?: string;
  city: string;
  cycleTime: number;
  cycleMin: number;
  cycleMax: number;
  direction: CoordMode;
  outWeight: number;
  inWeight: number;
  upDir: Heading;
  downDir: Heading;
  phaseScheme: PhaseScheme;
  minOverlapTime: number;
  intersections: Intersection[];
  offsets: number[];
  outOffsets: number[];
  inOffsets: number[];
  phaseSchemes: string[];
  outBand: { bandwidth: number };
  inBand: { bandwidth: number };
  fullBand: boolean;
  rows: SavedPlanRow[];
  savedAt: string;
  /** The hours with which it was issued last; without a beginning those of each junction. Missing where it never was. */
  schedule?: LineSchedule;
  __k?: string;
  __sharedRef?: boolean;
}
