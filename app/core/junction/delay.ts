/**
 * Control delay and level of service of a timed intersection, by movement, approach and junction: a uniform term
 * for arrivals spread evenly over the cycle, and an incremental term for randomness and overload.
 */

import { num, sum } from '../model/numbers.ts';
import { phaseType } from '../model/phase-types.ts';
import type { ArmRef, Compass, SpotPhase, SpotSolveResult } from '../model/spot.ts';
import { armRefs, peakHourFactor, spotArmLabel, spotArmRef, spotNearestDir, USUAL_TIMING } from './design.ts';
import { spotOvAvg } from './movements.ts';

type Los = 'A' | 'B' | 'C' | 'D' | 'E' | 'F';

/** Effective green of one approach's movements, s. */
interface MovementGreens {
  L: number;
  T: number;
  R: number;
}

export interface HcmMovement {
  mv: '左转' | '直行' | '右转';
  /** Flow and capacity, pcu/h; their ratio, at most 1.8. */
  v: number;
  c: number;
  x: number;
  /** Effective green, s. */
  ge: number;
  /** Control delay, s/pcu. */
  d: number;
  los: Los;
  /** Stops per vehicle. */
  st: number;
  /** Queue at the end of red in each of its lanes, m. */
  q: number;
}

export interface HcmApproach {
  ref: ArmRef;
  label: string;
  v: number;
  d: number;
  x: number;
  los: Los;
  st: number;
  /** The longest queue of its movements, m. */
  q: number;
  rows: HcmMovement[];
}

export interface HcmResult {
  C: number;
  phf: number;
  delay: number | null;
  los: Los | '—';
  rows: HcmApproach[];
  maxX: number | null;
  satAvg: number | null;
  queueMax: number;
  stops: number;
  /** No timing exists that could be judged. */
  invalid?: true;
  Y?: number;
}

const HOURS = 0.25;
const CALIBRATION = 0.5;
const METRES_PER_PCU = 6.5;
const MAX_X = 1.8;

const GRADES: readonly [upTo: number, los: Los, colour: string][] = [
  [10, 'A', '#27ae60'],
  [20, 'B', '#67c23a'],
  [35, 'C', '#e6a23c'],
  [55, 'D', '#e67e22'],
  [80, 'E', '#e74c3c'],
  [Number.POSITIVE_INFINITY, 'F', '#c0392b'],
];

export function hcmLos(delay: number): Los {
  return GRADES.find(([upTo]) => delay <= upTo)?.[1] ?? 'F';
}

export function hcmLosColor(los: string): string {
  return GRADES.find(([, grade]) => grade === los)?.[2] ?? '#909399';
}

/** What a phase lets go: `all` movements of a place, or its through or left-turn traffic. */
interface Release {
  /** An axis or an approach. */
  at: string;
  mov: 'all' | 'T' | 'L';
  /** Left turns go with the through traffic, giving way. */
  perm?: boolean;
}

/** Most phases of an archive period carry nothing but their phase-type key; its letter names the approach. */
function releaseOf(p: SpotPhase): Release {
  if (!p.archPhase || p.mov === 'single')
    return { at: p.dir, mov: p.mov === 'single' ? 'all' : p.mov, perm: p.perm };
  const type = phaseType(p.k);
  const [place] = type.k.split('_');
  return {
    at: place.length === 2 ? place : place.toUpperCase(),
    mov: type.thru ? 'all' : type.left ? 'L' : 'T',
    perm: type.perm,
  };
}

const AXIS_OF: Readonly<Record<Compass, string>> = { E: 'ew', W: 'ew', N: 'ns', S: 'ns' };

/** Left turns have green of their own, or go with the rest of their approach. */
const turnsLeft = ({ mov, perm }: Release): boolean => mov !== 'T' || !!perm;

/** The phases in which an approach's left turns go, its through traffic, and any of it. */
export function greenPhases(res: SpotSolveResult, ref: ArmRef): Record<'L' | 'T' | 'R', SpotPhase[]> {
  const arm = spotArmRef(res.s, ref);
  // Phases that name no custom approach serve it as the compass approach nearest to it.
  const own = res.archPhases && arm && 'ang' in arm ? spotNearestDir(arm.ang) : ref;
  const places: string[] = [ref, own, AXIS_OF[own as Compass]];
  const served = res.phases.filter((p) => places.includes(releaseOf(p).at));
  /** Those meant for a movement; where there are none, it goes with the others. */
  const meant = (lets: (release: Release) => boolean): SpotPhase[] => {
    const own = served.filter((p) => lets(releaseOf(p)));
    return own.length ? own : served;
  };
  return { L: meant(turnsLeft), T: meant(({ mov }) => mov !== 'L'), R: served };
}

export function spotGreenOf(res: SpotSolveResult, ref: ArmRef): MovementGreens {
  const { L, T, R } = greenPhases(res, ref);
  return { L: sum(L, 'g'), T: sum(T, 'g'), R: sum(R, 'g') };
}

function movement(
  mv: HcmMovement['mv'],
  v: number,
  s: number,
  ge: number,
  C: number,
  phf: number,
  queue: number,
): HcmMovement | null {
  if (!(v > 0.5 && s > 0 && ge > 0)) return null;
  const share = ge / C;
  const c = phf * s * share;
  const x = Math.min(MAX_X, v / c);
  /** Zero only when the movement has green all the time and is full. */
  const unused = 1 - share * Math.min(1, x);
  const uniform = unused ? (0.5 * C * (1 - share) ** 2) / unused : 0;
  const spread = (x - 1) ** 2 + (8 * CALIBRATION * x) / (c * HOURS);
  const incremental = 900 * HOURS * (x - 1 + Math.sqrt(Math.max(0, spread)));
  const d = Math.max(0, uniform + incremental);
  return {
    mv,
    v,
    c,
    x,
    ge,
    d,
    los: hcmLos(d),
    st: unused ? (0.9 * (1 - share)) / unused : 0,
    q: queue,
  };
}

/** Traffic that the user's own phases never let go waits as long as is looked at. */
function stuck(mv: HcmMovement['mv'], v: number, queue: number): HcmMovement {
  const d = HOURS * 3600;
  return { mv, v, c: 0, x: MAX_X, ge: 0, d, los: hcmLos(d), st: 0.9, q: queue };
}

/** Mean of a figure over movements or approaches, weighted by their flows; 0 without flow. */
function mean<K extends 'd' | 'x' | 'st'>(
  rows: readonly (Record<K, number> & { v: number })[],
  key: K,
): number {
  const flow = sum(rows, 'v');
  return flow ? rows.reduce((total, r) => total + r.v * r[key], 0) / flow : 0;
}

function invalid(res: SpotSolveResult): HcmResult {
  return {
    C: 0,
    phf: num(res.s.phf, USUAL_TIMING.phf),
    delay: null,
    los: '—',
    rows: [],
    maxX: null,
    satAvg: null,
    queueMax: 0,
    stops: 0,
    invalid: true,
    Y: res.Y,
  };
}

export function spotHcm(res: SpotSolveResult): HcmResult {
  if (res.noCalc) return invalid(res);
  const C = res.Cact || res.C0 || 1;
  const phf = peakHourFactor(res.s);
  const rows = armRefs(res.s).flatMap((ref): HcmApproach[] => {
    const m = res.moves[ref];
    if (!m || !spotArmRef(res.s, ref)) return [];
    const green = spotGreenOf(res, ref);
    const judge = (
      mv: HcmMovement['mv'],
      turn: 'L' | 'T' | 'R',
      lanes: 'lLanes' | 'tLanes' | 'rLanes',
    ): HcmMovement | null => {
      const [v, ge] = [m[turn], green[turn]];
      const queue = ((spotOvAvg(m, turn, lanes) * (C - ge)) / 3600) * METRES_PER_PCU;
      // Right turns need no phase.
      const waits = res.archPhases && v > 0.5 && !ge && turn !== 'R';
      return waits ? stuck(mv, v, queue) : movement(mv, v, m[`s${turn}`], ge, C, phf, queue);
    };
    const moves = [
      judge('左转', 'L', 'lLanes'),
      judge('直行', 'T', 'tLanes'),
      judge('右转', 'R', 'rLanes'),
    ].filter((row) => row !== null);
    const d = mean(moves, 'd');
    return [
      {
        ref,
        label: spotArmLabel(res.s, ref),
        v: sum(moves, 'v'),
        d,
        x: mean(moves, 'x'),
        los: hcmLos(d),
        st: mean(moves, 'st'),
        q: Math.max(0, ...moves.map((row) => row.q)),
        rows: moves,
      },
    ];
  });
  const all = rows.flatMap((row) => row.rows);
  // Phases that reach none of the waiting traffic are no good timing but none at all.
  if (res.archPhases && !all.some(({ ge }) => ge) && Object.values(res.moves).some((m) => m.total > 0.5))
    return invalid(res);
  const delay = mean(rows, 'd');
  return {
    C,
    phf,
    delay,
    los: hcmLos(delay),
    rows,
    maxX: Math.max(0, ...all.map((row) => row.x)),
    satAvg: mean(all, 'x'),
    queueMax: Math.max(0, ...rows.map((row) => row.q)),
    stops: mean(all, 'st'),
  };
}
