/** What a junction had before it lost a road comes back with the road, but for what was edited meanwhile. */

import { groupBy } from '../kit/groups.ts';
import { same } from '../model/same.ts';
import { COMPASS, type Compass, type LaneType, type SpotArm, type SpotShape } from '../model/spot.ts';
import type { Movement } from '../phases/phase-key.ts';
import { SPOT_DIR_LABEL, spotArmsOf } from './design.ts';
import { closedTurns, TURN_NAME, TURNS } from './open-turns.ts';

/** The turn of a lane, with its flow in every period. */
export interface LaneTraffic {
  t: LaneType;
  q: Record<string, number>;
}
type Lanes = Partial<Record<Compass, LaneTraffic[]>>;

/** What goes with a road: the traffic towards it, and phases of the user's own in each period. */
export interface Traffic<P = unknown> {
  lanes: Lanes;
  phases: Record<string, P>;
}

type Turn = `${Compass}.${Movement}`;

export interface ClosedRoads<P> {
  before: Traffic<P>;
  after: Traffic<P>;
  /** The turns that each period has lost its traffic of. */
  lost: Record<string, Turn[]>;
}

export const trafficLanes = (
  arms: Partial<Record<Compass, SpotArm>>,
  flowsOf: (dir: Compass, lane: number) => Record<string, number>,
): Lanes =>
  Object.fromEntries(
    COMPASS.filter((dir) => arms[dir]).map((dir) => [
      dir,
      arms[dir]!.lanes.map(({ t }, i) => ({ t, q: flowsOf(dir, i) })),
    ]),
  );

export const PHASES_LOST = '自定义相位未随道路恢复，已改为自动配时';

/** A period that was added since was given what another one had left. */
const isAsLeft = (now: LaneTraffic, left: LaneTraffic): boolean => {
  const given = Object.values(left.q);
  const isGiven = ([period, q]: [string, number]) =>
    Object.hasOwn(left.q, period) ? left.q[period] === q : given.includes(q);
  return now.t === left.t && Object.entries(now.q).every(isGiven);
};

/**
 * The traffic with all roads open again. Lanes are known by their places while there are as many. Phases come back only where
 * nothing was edited: otherwise those that were cut are none, since they would serve only the junction without the road.
 */
export function reopened<P>(now: Traffic<P>, { before, after }: ClosedRoads<P>): Traffic<P | undefined> {
  if (same(now, after)) return before;
  const regain = (dir: Compass, lanes: LaneTraffic[]): LaneTraffic[] => {
    const [had, left] = [before, after].map((traffic) => traffic.lanes[dir] ?? []);
    if (lanes.length !== left.length) return lanes;
    return lanes.map((lane, i) =>
      isAsLeft(lane, left[i]) ? { t: had[i].t, q: { ...lane.q, ...had[i].q } } : lane,
    );
  };
  const isCut = (period: string): boolean =>
    !same(before.phases[period], after.phases[period]) && same(now.phases[period], after.phases[period]);
  const lanes = Object.entries(now.lanes) as [Compass, LaneTraffic[]][];
  const phases = Object.entries(now.phases);
  return {
    lanes: Object.fromEntries(lanes.map(([dir, own]) => [dir, regain(dir, own)])),
    phases: Object.fromEntries(phases.map(([period, own]) => [period, isCut(period) ? undefined : own])),
  };
}

const flows = ({ lanes }: Traffic, turn: Turn, period: string): boolean => {
  const [dir, mov] = turn.split('.') as [Compass, Movement];
  return !!lanes[dir]?.some(({ t, q }) => TURNS[t]?.includes(mov) && q[period] > 0);
};

/** What a period has lost. One that was added since was given what another had left. */
const lostIn = (lost: ClosedRoads<unknown>['lost'], period: string): Turn[] =>
  lost[period] ?? [...new Set(Object.values(lost).flat())];

/** What each period loses with the roads that a shape lacks, and has lost before and not got again. */
export function lostWith(
  shape: SpotShape,
  traffic: Traffic,
  before: ClosedRoads<unknown>['lost'] = {},
): ClosedRoads<unknown>['lost'] {
  const closed = spotArmsOf(shape).flatMap((dir) =>
    closedTurns(shape, dir).map((mov): Turn => `${dir}.${mov}`),
  );
  const lostOf = (period: string): Turn[] => [
    ...closed.filter((turn) => flows(traffic, turn, period)),
    ...lostIn(before, period).filter((turn) => !flows(traffic, turn, period)),
  ];
  return Object.fromEntries(Object.keys(traffic.phases).map((period) => [period, lostOf(period)]));
}

/** Which turns have a road again, and still no traffic, in words. Periods are called by `names`. */
export function stillLost(
  shape: SpotShape,
  traffic: Traffic,
  lost: ClosedRoads<unknown>['lost'],
  names: Readonly<Record<string, string>> = {},
): string {
  const periods = Object.keys(traffic.phases);
  const missing = groupBy(periods, (period) =>
    lostIn(lost, period)
      .filter((turn) => shape !== 'custom' && !flows(traffic, turn, period))
      .map((turn) => turn.split('.') as [Compass, Movement])
      .filter(([dir, mov]) => spotArmsOf(shape).includes(dir) && !closedTurns(shape, dir).includes(mov))
      .map(([dir, mov]) => SPOT_DIR_LABEL[dir] + TURN_NAME[mov])
      .join('、'),
  );
  const notes = [...missing].flatMap(([turns, some]) => {
    const which =
      some.length < periods.length ? `时段${some.map((id) => `「${names[id]}」`).join('')}的` : '';
    return turns ? `${which}${turns}流量需重新录入` : [];
  });
  return notes.join('；');
}
