/** The single-intersection design: its defaults, its normaliser, and what its keys and references stand for. */

import { isCustomRef } from '../model/lone-approach.ts';
import { clamp, num } from '../model/numbers.ts';
import {
  type ArmRef,
  COMPASS,
  type Compass,
  type LaneType,
  type SpotArm,
  type SpotCustomArm,
  type SpotDesign,
  type SpotLane,
  type SpotShape,
} from '../model/spot.ts';

export const SPOT_LANE_TYPES: readonly (readonly [key: LaneType, label: string])[] = [
  ['left', '↰ 左转'],
  ['leftU', '↰↩ 左转+掉头'],
  ['straight', '↑ 直行'],
  ['right', '↱ 右转'],
  ['sl', '↑↰ 直左'],
  ['sr', '↑↱ 直右'],
  ['lr', '↰↱ 左转+右转'],
  ['usturn', '⟲ 掉头'],
  ['variable', '⇅ 可变车道'],
];

/** Lane types that the lane popup offers a waiting area for. */
export const SPOT_WA_TYPES: readonly LaneType[] = ['left', 'leftU', 'lr', 'straight', 'sl', 'sr'];
/** Lane types whose waiting area is drawn as a left-turn area, and as a through area. */
export const SPOT_WA_LEFT: readonly LaneType[] = ['left', 'leftU', 'lr', 'variable'];
export const SPOT_WA_STRAIGHT: readonly LaneType[] = ['straight', 'sl', 'sr'];

export const SPOT_DIR_NAME: Readonly<Record<Compass, string>> = { N: '北', E: '东', S: '南', W: '西' };
export const SPOT_DIR_LABEL: Readonly<Record<Compass, string>> = {
  N: '北进口',
  E: '东进口',
  S: '南进口',
  W: '西进口',
};
export const SPOT_OPP_DIR: Readonly<Record<Compass, Compass>> = { E: 'W', W: 'E', S: 'N', N: 'S' };

/** An overlap phase needs this difference of flow (pcu/h a lane) and this length (s) unless the design says else. */
export const SPOT_OV_MIN_DIFF = 100;
export const SPOT_OV_MIN_PHASE = 15;

/** What the timing of a junction starts from, and what counts where a record holds nothing: s, share, pcu/h a lane. */
export const USUAL_TIMING = { yellow: 3, allRed: 2, lost: 3, phf: 0.8, satFlow: 1550, leftTh: 100 };
/** The least saturation flow that counts. */
const MIN_SAT_FLOW = 300;

const ARMS_OF_T: Partial<Record<SpotShape, readonly Compass[]>> = {
  T_east: ['N', 'E', 'S'],
  T_west: ['N', 'W', 'S'],
  T_south: ['E', 'S', 'W'],
  T_north: ['N', 'E', 'W'],
};

/** The compass approaches of a shape. A custom junction has its own: see `armRefs`. */
export function spotArmsOf(type: SpotShape): Compass[] {
  return [...(ARMS_OF_T[type] ?? COMPASS)];
}

/** The roads of a T junction, for whatever draws its phases; the others have them all. */
export function roadsOf(s: Partial<SpotDesign> | null | undefined): { arms?: readonly Compass[] } {
  const arms = s?.type && ARMS_OF_T[s.type];
  return arms ? { arms } : {};
}

/** References of all approaches that belong to a design's shape. */
export function armRefs(s: Pick<SpotDesign, 'type' | 'carms'>): ArmRef[] {
  return s.type === 'custom' ? (s.carms ?? []).map((_, i) => `c${i}`) : spotArmsOf(s.type);
}

function customIndex(ref: ArmRef): number {
  return isCustomRef(ref) ? Number(ref.slice(1)) : -1;
}

export function spotArmRef(s: SpotDesign, ref: ArmRef): SpotArm | SpotCustomArm | null {
  const i = customIndex(ref);
  return (i >= 0 ? s.carms?.[i] : s.arms?.[ref as Compass]) ?? null;
}

export function spotArmLabel(s: SpotDesign, ref: ArmRef): string {
  const i = customIndex(ref);
  return i >= 0 ? s.carms?.[i]?.name || `进口${i + 1}` : (SPOT_DIR_LABEL[ref as Compass] ?? ref);
}

/** The compass approach nearest to an angle; halfway between two, the clockwise one. */
export function spotNearestDir(angle: unknown): Compass {
  const quarter = Math.round(num(angle) / 90) % 4;
  return COMPASS[(quarter + 4) % 4];
}

/** Phases know compass directions only: a custom approach goes with the one that it lies nearest to. */
export function compassOf(s: Pick<SpotDesign, 'carms'> | null | undefined, ref: ArmRef): Compass {
  return isCustomRef(ref) ? spotNearestDir(s?.carms?.[customIndex(ref)]?.ang) : (ref as Compass);
}

/** How far an angle lies from its compass direction, in degrees. */
export function offCompass(angle: unknown): number {
  const off = Math.abs(num(angle) % 90);
  return Math.min(off, 90 - off);
}

/** The name of the phase that releases a custom approach, before phases of one name are numbered. */
export const plainPhaseName = (s: SpotDesign, ref: ArmRef): string => `${spotArmLabel(s, ref)}通行`;

export function spotLaneName(type: string): string {
  return SPOT_LANE_TYPES.find(([key]) => key === type)?.[1] ?? type;
}

/** Saturation flow of a design's lanes that have none of their own, pcu/h. */
export function defaultSatFlow(s: Pick<SpotDesign, 'satFlow'>): number {
  return Math.max(MIN_SAT_FLOW, num(s.satFlow, USUAL_TIMING.satFlow));
}

export function laneSatFlow(lane: SpotLane, otherwise: number): number {
  return Math.max(MIN_SAT_FLOW, num(lane.sat, otherwise));
}

/** Peak-hour factor of a design: the share of the hour that its busiest quarter would fill. */
export function peakHourFactor(s: Pick<SpotDesign, 'phf'>): number {
  return clamp(num(s.phf, USUAL_TIMING.phf), 0.3, 1);
}

/** How full a lane is at the hour's peak if it had green all the time. */
export function laneRatio(s: SpotDesign, lane: SpotLane): number {
  return num(lane.q) / (laneSatFlow(lane, defaultSatFlow(s)) * peakHourFactor(s));
}

const DEFAULT_FLOWS: Record<Compass, [left: number, inner: number, outer: number, right: number]> = {
  N: [55, 160, 145, 50],
  E: [70, 210, 185, 65],
  S: [45, 140, 125, 40],
  W: [60, 180, 160, 55],
};

/** What a lane carries that has just been added, on the design page and in the archive's wizard, pcu/h. */
export const ADDED_LANE_FLOW = { design: 150, wizard: 200 };

export function fourLanes([left, inner, outer, right]: readonly number[]): SpotLane[] {
  return [
    { t: 'left', q: left },
    { t: 'straight', q: inner },
    { t: 'straight', q: outer },
    { t: 'right', q: right },
  ];
}

export function spotArmDefault(name?: string, dir?: string): SpotArm {
  const flows = DEFAULT_FLOWS[dir as Compass] ?? DEFAULT_FLOWS.N;
  return { name: name ?? '', crossLen: 20, lanes: fourLanes(flows) };
}

export function spotDefault(): SpotDesign {
  return {
    name: '',
    type: 'cross',
    mode: 'sym',
    algo: 'webster',
    k: '0',
    allowOverlap: true,
    ctrlMode: 'standalone',
    ...USUAL_TIMING,
    manualC: 0,
    ovMinDiff: SPOT_OV_MIN_DIFF,
    ovMinPhase: SPOT_OV_MIN_PHASE,
    waitArea: false,
    median: false,
    chanIsle: false,
    schemes: [],
    arms: {
      N: spotArmDefault('解放北路', 'N'),
      E: spotArmDefault('北京路东', 'E'),
      S: spotArmDefault('解放路南', 'S'),
      W: spotArmDefault('北京路西', 'W'),
    },
  };
}

/** A design as it is timed without its arterial. */
export function withoutArterial({ lineTimeMap: _, ...design }: SpotDesign): SpotDesign {
  return { ...design, ctrlMode: 'standalone' };
}

/**
 * What of a design decides its timing, to be compared: neither its name and place, nor the names of its approaches. A ring is
 * timed like a cross.
 */
export function timedPart(design: Partial<SpotDesign>): object {
  const { name, lat, lng, sub, schemes, median, chanIsle, type, arms, carms = [], ...timed } = design;
  const unnamed = ({ name, nameAuto, ...arm }: SpotArm): object => arm;
  const compass = Object.entries(arms ?? {}).map(([dir, arm]) => [dir, arm && unnamed(arm)]);
  return { ...timed, type: type === 'ring' ? 'cross' : type, arms: compass, carms: carms.map(unnamed) };
}

const NEEDED = [
  'type',
  'mode',
  'algo',
  'k',
  'allowOverlap',
  'yellow',
  'allRed',
  'lost',
  'phf',
  'satFlow',
  'leftTh',
  'manualC',
  'ovMinDiff',
  'ovMinPhase',
  'arms',
] as const satisfies readonly (keyof SpotDesign)[];

const hasWaitingArea = (lane: SpotLane): boolean =>
  SPOT_WA_LEFT.includes(lane.t) || SPOT_WA_STRAIGHT.includes(lane.t);

/** Fills what a design lacks, in place. Designs of every earlier version become complete records here. */
export function normaliseDesign(s: SpotDesign): SpotDesign {
  const defaults = spotDefault();
  for (const key of NEEDED) (s as unknown as Record<string, unknown>)[key] ??= defaults[key];
  // Before there was a control mode, a design with arterial timing followed it.
  if (s.ctrlMode !== 'arterial' && s.ctrlMode !== 'standalone')
    s.ctrlMode = s.lineTimeMap || s.linePhases ? 'arterial' : 'standalone';
  s.name ??= '';
  if (s.type === 'custom') s.carms ??= [];
  for (const arm of s.carms ?? []) {
    arm.lanes ??= [];
    arm.ang ??= 0;
    arm.crossLen ??= 20;
  }
  if (!Array.isArray(s.schemes)) s.schemes = [];
  s.lat ??= null;
  s.lng ??= null;
  s.sub ??= '';
  s.median ??= false;
  s.chanIsle ??= false;

  const lanes = [...Object.values(s.arms), ...(s.carms ?? [])].flatMap((arm) => arm?.lanes ?? []);
  // The old switch for the whole design marks the lanes once; from then on each lane has its own.
  if (s.waitArea) for (const lane of lanes) if (hasWaitingArea(lane)) lane.wa = true;
  s.waitArea = false;
  for (const lane of lanes) lane.taper ??= 0;
  return s;
}
