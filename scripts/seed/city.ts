/**
 * The demonstration city, in a form that can be read and changed: which streets are arterials, how they run, and
 * which plans were saved for them. Streets are counted from the crossing at the city's centre, to the east and to
 * the north; names and courses are those of the made-up map, so that the lines lie on its streets.
 */
import type { PlanEntry } from '../../app/arterial/plans/plan-record.ts';
import type { Phase } from '../../app/core/model/line.ts';

export const CITY = '上海市';
export const CENTER = { lat: 31.2304, lng: 121.4737 };
/** When the work was last saved. A fixed moment: the archive is the same at every build. */
export const SAVED_AT = Date.parse('2026-11-16T09:30:00+08:00');

interface Arterial {
  leads: 'east' | 'north';
  /** The street that it runs on, and the streets that cross it at its first and last junction. */
  street: number;
  from: number;
  to: number;
  /** It has so many of the plans below, the latest ones. */
  plans: number;
}

/** They cross at seven junctions, where one timing serves both: what they can be driven at is searched (`waves.ts`). */
export const ARTERIALS: Arterial[] = [
  { leads: 'east', street: 0, from: -4, to: 4, plans: 6 },
  { leads: 'north', street: -1, from: -3, to: 3, plans: 6 },
  { leads: 'east', street: 3, from: -1, to: 5, plans: 6 },
  { leads: 'north', street: 2, from: -1, to: 3, plans: 6 },
  { leads: 'east', street: -3, from: -4, to: 0, plans: 6 },
  { leads: 'north', street: -4, from: -3, to: 0, plans: 5 },
];

/** Common cycles that the whole city may run, s. */
export const CYCLES = [80, 85, 90, 95, 100, 105, 110, 115, 120, 125, 130];
/** Speeds that a green wave may ask for, km/h, and how far those of an arterial's two directions may differ. */
export const SPEEDS = [30, 35, 40, 45, 50];
export const SPEED_DIFFERENCE = 10;

/**
 * Range of the common cycle and occasion of every plan, the oldest first. Those of the whole city share its cycle; the
 * last one runs now. The others were made for one arterial alone.
 */
export const PLANS: {
  citywide?: true;
  cycles: [min: number, max: number];
  entry: Omit<PlanEntry, 'name'>;
}[] = [
  { cycles: [80, 120], entry: { slot: '全天', execStart: '2026-10-15', execEnd: '2026-12-31' } },
  { citywide: true, cycles: [60, 120], entry: { slot: '早高峰' } },
  { cycles: [80, 100], entry: { slot: '平峰' } },
  { citywide: true, cycles: [60, 120], entry: { slot: '晚高峰' } },
  { cycles: [60, 80], entry: { slot: '夜间' } },
  { citywide: true, cycles: [60, 120], entry: { slot: '全天' } },
];

/** How junctions share a cycle of 100 s: where two main roads cross, and where a main road crosses a street. */
export const SPLITS: Record<'main' | 'east' | 'north', Phase[]> = {
  main: [
    { k: 'ew_str', time: 35 },
    { k: 'ew_left', time: 16 },
    { k: 'ns_str', time: 33 },
    { k: 'ns_left', time: 16 },
  ],
  east: [
    { k: 'ew_str', time: 51 },
    { k: 'ew_left', time: 17 },
    { k: 'ns_perm', time: 32 },
  ],
  north: [
    { k: 'ew_perm', time: 32 },
    { k: 'ns_str', time: 51 },
    { k: 'ns_left', time: 17 },
  ],
};

/** The control sub-area of a junction. */
export function subAreaAt(east: number, north: number): string {
  if (Math.abs(north) >= 2) return north > 0 ? '城北子区' : '城南子区';
  return east <= -2 ? '城西子区' : '城中子区';
}

/**
 * Flow of each lane of an approach in pcu/h, from the left-turn lane to the one that also turns right. Main roads
 * widen where they meet.
 */
export const LANES = {
  street: [90, 290, 250],
  main: [165, 400, 380, 330],
  widened: [140, 125, 345, 335, 320, 280],
};

/** The day of every junction: how much of the full flow is on the road, on both axes (north-south, east-west). */
export const DAY_PERIODS: { name: string; workdays?: true; share: [ns: number, ew: number] }[] = [
  { name: '早高峰', workdays: true, share: [1, 0.85] },
  { name: '晚高峰', workdays: true, share: [0.85, 1] },
  { name: '平峰', share: [0.65, 0.65] },
  { name: '夜间', share: [0.3, 0.25] },
];
