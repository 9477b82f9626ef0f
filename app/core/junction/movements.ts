/** From lanes to movements, from movements to phases, and how much of the hour each phase needs. */

import { freeName } from '../kit/texts.ts';
import { isCustomRef, numberedPhaseName } from '../model/lone-approach.ts';
import { num } from '../model/numbers.ts';
import { phaseType } from '../model/phase-types.ts';
import {
  type ArmRef,
  type Axis,
  COMPASS,
  type Compass,
  type LaneType,
  type PlannedPhase,
  type SpotArm,
  type SpotDesign,
  type SpotLane,
  type SpotMove,
} from '../model/spot.ts';
import {
  laneSatFlow,
  offCompass,
  peakHourFactor,
  plainPhaseName,
  roadsOf,
  SPOT_DIR_NAME,
  SPOT_OPP_DIR,
  SPOT_OV_MIN_DIFF,
  spotArmsOf,
  spotNearestDir,
  USUAL_TIMING,
} from './design.ts';
import { closedTurns } from './open-turns.ts';

type Movement = 'L' | 'T' | 'R';
type Moves = Readonly<Record<ArmRef, SpotMove>>;
/** Which axes are known to need a left-turn phase of their own. */
type LeftNeeds = Partial<Record<Axis, boolean>>;

/** The approaches of an axis; only the first can be the heavy side of an overlap. */
export const AXIS_ARMS: Readonly<Record<Axis, readonly [Compass, Compass]>> = {
  ew: ['E', 'W'],
  ns: ['S', 'N'],
};
const AXES: readonly Axis[] = ['ew', 'ns'];

const SHARES: Readonly<Record<LaneType, Partial<Record<Movement, number>>>> = {
  left: { L: 1 },
  leftU: { L: 1 },
  usturn: { L: 1 },
  straight: { T: 1 },
  right: { R: 1 },
  sl: { L: 0.5, T: 0.5 },
  variable: { L: 0.5, T: 0.5 },
  sr: { T: 0.5, R: 0.5 },
  lr: { L: 0.5, R: 0.5 },
};

/** How much of a lane serves a movement. A left turn that gives way runs with the through traffic. */
export function spotLaneShare(lane: Pick<SpotLane, 't' | 'ltMode'>, movement: Movement): number {
  const shares = SHARES[lane.t] ?? {};
  if (lane.ltMode === 'perm' && !(shares.L && shares.T)) {
    if (movement === 'L') return 0;
    if (movement === 'T') return shares.L ?? shares.T ?? 0;
  }
  return shares[movement] ?? 0;
}

export function spotMove(arm: Pick<SpotArm, 'lanes'> | null | undefined, satFlow: number): SpotMove {
  const move: SpotMove = {
    L: 0,
    T: 0,
    R: 0,
    lLanes: 0,
    tLanes: 0,
    rLanes: 0,
    sL: 0,
    sT: 0,
    sR: 0,
    total: 0,
    sAll: 0,
    lanes: arm?.lanes ?? [],
  };
  for (const lane of move.lanes) {
    const q = num(lane.q);
    const sat = laneSatFlow(lane, satFlow);
    move.total += q;
    move.sAll += sat;
    for (const m of ['L', 'T', 'R'] as const) {
      const share = spotLaneShare(lane, m);
      move[m] += q * share;
      move[`${m.toLowerCase() as 'l' | 't' | 'r'}Lanes`] += share;
      move[`s${m}`] += sat * share;
    }
  }
  return move;
}

/** Whether the left turns of an axis get a phase of their own. */
export function spotLeftNeeded(s: SpotDesign, axis: Axis): boolean {
  const threshold = Math.max(20, num(s.leftTh, USUAL_TIMING.leftTh));
  let flow = 0;
  let weights = 0;
  for (const dir of AXIS_ARMS[axis]) {
    const leadsNowhere = closedTurns(s.type, dir).includes('L');
    for (const lane of s.arms?.[dir]?.lanes ?? []) {
      const weight = lane.t === 'lr' ? 0.5 : lane.t === 'left' || lane.t === 'leftU' ? 1 : 0;
      // A lane that a junction keeps from before its road went is empty, and says nothing of the others' need.
      if (leadsNowhere && !num(lane.q)) continue;
      if (!weight || lane.ltMode === 'perm' || lane.ltBan?.includes(`${axis}_left`)) continue;
      if (lane.ltMode === 'pro') return true;
      flow += num(lane.q) * weight;
      weights += weight;
    }
  }
  return weights > 0 && flow / weights >= threshold;
}

export function spotOvAvg(
  move: SpotMove,
  flow: 'L' | 'T' | 'R' | 'total',
  lanes: 'lLanes' | 'tLanes' | 'rLanes',
): number {
  return move[lanes] > 0 ? move[flow] / move[lanes] : move[flow];
}

/** The approach of an axis that runs on alone after both were served alike, or none. */
export function spotOverlap(s: SpotDesign, axis: Axis, moves: Moves, left?: LeftNeeds): Compass | null {
  if (!s.allowOverlap || s.mode !== 'sym') return null;
  if (!left?.[axis] && !spotLeftNeeded(s, axis)) return null;
  const [heavy, light] = AXIS_ARMS[axis];
  const a = moves[heavy];
  const b = moves[light];
  if (!a || !b) return null;
  const averages = [
    [spotOvAvg(a, 'T', 'tLanes'), spotOvAvg(b, 'T', 'tLanes')],
    [spotOvAvg(a, 'L', 'lLanes'), spotOvAvg(b, 'L', 'lLanes')],
  ];
  if (averages.some(([more, less]) => more <= less)) return null;
  const minDiff = Math.max(0, num(s.ovMinDiff, SPOT_OV_MIN_DIFF));
  const due = averages.some(
    ([more, less]) => more - less >= minDiff && (less > 0 ? (more - less) / less : Infinity) > 0.25,
  );
  return due ? heavy : null;
}

/** Whether left turns of a lane, on the one approach of its road, get a phase after the through traffic. */
const leavesAlone = ({ t, ltMode }: SpotLane): boolean =>
  t === 'sl' || t === 'variable' || (['left', 'leftU', 'lr'].includes(t) && ltMode !== 'perm');

/** Two approaches may lie on one road: greens that are set by hand go by the phases' names, so each has its own. */
export function customPhases(s: SpotDesign): PlannedPhase[] {
  const names = new Set<string>();
  const arms = s.carms ?? [];
  const nearest = COMPASS.map((dir) => {
    const own = arms.filter(({ ang }) => spotNearestDir(ang) === dir);
    return own.sort((a, b) => offCompass(a.ang) - offCompass(b.ang))[0];
  });
  return arms.flatMap((arm, i) => {
    if (!arm.lanes?.length) return [];
    const name = freeName(plainPhaseName(s, `c${i}`), names);
    names.add(name);
    return {
      key: `c_${i}`,
      name,
      dir: `c${i}`,
      dkey: spotNearestDir(arm.ang),
      nearest: nearest.includes(arm),
      mov: 'single',
      ped: false,
    };
  });
}

/** An arterial's phase as the junction's own design knows it. */
export type KnownPhase<T> = T & { name?: string; arms?: readonly Compass[] };

/** Those for an approach of a custom junction bear its name. */
export function namedPhases<T extends { dir?: string }>(
  phases: readonly T[],
  plan?: SpotDesign | null,
): KnownPhase<T>[] {
  const roads = roadsOf(plan);
  return phases.map((p) => ({
    ...p,
    ...roads,
    ...(isCustomRef(p.dir) && { name: approachPhaseName(plan, p.dir) }),
  }));
}

/** How a phase is called that releases one approach of a custom junction; by its number where nothing is known of it. */
export function approachPhaseName(s: SpotDesign | null | undefined, dir: ArmRef): string {
  const known = s?.type === 'custom' && customPhases(s).find((p) => p.dir === dir);
  return known ? known.name : numberedPhaseName(dir);
}

/** The approach without an opposite one is served alone, its left turns after the through traffic. */
function stemPhases(dir: Compass, lanes: readonly SpotLane[]): PlannedPhase[] {
  const phase = (kind: string, name: string, mov: PlannedPhase['mov']): PlannedPhase => {
    const key = `${dir.toLowerCase()}_${kind}`;
    return { key, k: key, name: `${SPOT_DIR_NAME[dir]}向${name}`, dir, mov, ped: false, armOnly: dir };
  };
  if (!lanes.length) return [];
  if (!lanes.some(leavesAlone)) return [phase('thru', '通行', 'single')];
  return [phase('str', '直行', 'T'), phase('left', '左转', 'L')];
}

function axisPhases(s: SpotDesign, axis: Axis, moves: Moves, left?: LeftNeeds): PlannedPhase[] {
  const road = axis === 'ew' ? '东西' : '南北';
  const common = { dir: axis, ped: true } as const;
  if (!(left?.[axis] ?? spotLeftNeeded(s, axis)))
    return [{ key: `${axis}_perm`, name: `${road}通行`, mov: 'T', perm: true, ...common }];
  const phases: PlannedPhase[] = [
    { key: `${axis}_T`, name: `${road}直行`, mov: 'T', ...common },
    { key: `${axis}_L`, name: `${road}左转`, mov: 'L', dir: axis, ped: false },
  ];
  const heavy = spotOverlap(s, axis, moves, left);
  if (heavy)
    phases.push({
      key: `${axis}_ol`,
      name: `${SPOT_DIR_NAME[heavy]}向通行（搭接）`,
      dir: heavy,
      mov: 'single',
      ped: false,
      overlap: true,
      ovAxis: axis,
    });
  return phases;
}

/** The phases that a junction runs, in order, before their times are known. */
export function spotPhases(s: SpotDesign, moves: Moves, left?: LeftNeeds): PlannedPhase[] {
  if (s.type === 'custom') return customPhases(s);
  const arms = spotArmsOf(s.type);
  if (s.mode === 'one')
    return (['E', 'W', 'S', 'N'] as const)
      .filter((dir) => arms.includes(dir) && moves[dir]?.lanes.length)
      .map((dir) => ({
        key: `one_${dir}`,
        name: `${SPOT_DIR_NAME[dir]}向通行`,
        dir,
        mov: 'single',
        ped: false,
      }));
  const present = (axis: Axis) => AXIS_ARMS[axis].filter((dir) => arms.includes(dir));
  const stems = AXES.map(present).filter((dirs) => dirs.length === 1);
  return [
    ...stems.flatMap(([dir]) => stemPhases(dir, moves[dir]?.lanes ?? [])),
    ...AXES.filter((axis) => present(axis).length === 2).flatMap((axis) => axisPhases(s, axis, moves, left)),
  ];
}

const FLOW_FIELDS = { T: ['T', 'sT'], L: ['L', 'sL'], single: ['total', 'sAll'] } as const;

/** The share of the hour's peak that one approach needs for a movement or, with `single`, for all of them. */
export function approachRatio(
  s: SpotDesign,
  move: SpotMove | undefined,
  movement: PlannedPhase['mov'],
): number {
  const [flow, sat] = FLOW_FIELDS[movement];
  return move?.[sat] ? move[flow] / (peakHourFactor(s) * move[sat]) : 0;
}

/** What the heavy approach still has to let go after its axis was served to the light one's needs. */
function remainingRatio(s: SpotDesign, heavy: SpotMove | undefined, light: SpotMove | undefined): number {
  if (!heavy) return 0;
  const rest = (m: 'L' | 'T') => Math.max(0, heavy[m] - (light?.[m] ?? 0));
  const ratio = (flow: number, sat: number) => (sat ? flow / (peakHourFactor(s) * sat) : 0);
  return Math.max(ratio(rest('L'), heavy.sL), ratio(rest('T'), heavy.sT));
}

/** The larger ratio of an axis's two approaches. Left turns that give way count where nothing goes straight on. */
export function axisRatio(
  s: SpotDesign,
  axis: Axis,
  movement: 'T' | 'L',
  moves: Moves,
  perm = false,
): number {
  const larger = (m: 'T' | 'L') => Math.max(...AXIS_ARMS[axis].map((dir) => approachRatio(s, moves[dir], m)));
  return larger(movement) || (perm ? larger('L') : 0);
}

/** Of a through phase, by its arterial key: the only approach with traffic among the two that it releases. */
export function busyApproach(k: string, moves: Moves): { busy?: Compass } {
  const { axis, dir, left } = phaseType(k);
  if (!axis || dir || left) return {};
  const [busy, other] = AXIS_ARMS[axis].filter((from) => moves[from]?.total);
  return busy && !other ? { busy } : {};
}

/** The critical flow ratio of a phase. `withdrawn` names the axes that do without their overlap phase. */
export function spotPhaseY(
  s: SpotDesign,
  phase: PlannedPhase,
  moves: Moves,
  left?: LeftNeeds,
  withdrawn: readonly Axis[] = [],
): number {
  if (phase.armOnly) return approachRatio(s, moves[phase.armOnly], phase.mov);
  if (phase.overlap) {
    const heavy = phase.dir as Compass;
    return remainingRatio(s, moves[heavy], moves[SPOT_OPP_DIR[heavy]]);
  }
  if (phase.mov === 'single') return approachRatio(s, moves[phase.dir], 'single');
  const axis = phase.dir as Axis;
  const heavy = withdrawn.includes(axis) ? null : spotOverlap(s, axis, moves, left);
  return heavy
    ? approachRatio(s, moves[SPOT_OPP_DIR[heavy]], phase.mov)
    : axisRatio(s, axis, phase.mov, moves, phase.perm);
}
