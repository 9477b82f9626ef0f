/** What a junction had before it lost a road comes back with the road, but for what was edited meanwhile. */

import { groupBy } from '../kit/groups.ts';
import { num, sum } from '../model/numbers.ts';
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

/** For each period the turns that didn't get all their traffic back, with what they had once their road was there again. */
type Lost = Record<string, Partial<Record<Turn, number>>>;

export interface ClosedRoads<P> {
  before: Traffic<P>;
  after: Traffic<P>;
  lost: Lost;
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

const turnsOf = ({ t }: LaneTraffic): readonly Movement[] => TURNS[t] ?? [];

/**
 * Whether a lane gets its former turns back: not if it has been given others, nor if it had to lead elsewhere and a flow was
 * entered for that.
 */
function regains(now: LaneTraffic, had: LaneTraffic, left: LaneTraffic): boolean {
  const isLed = turnsOf(left).some((mov) => !turnsOf(had).includes(mov));
  const isEdited = Object.entries(now.q).some(([period, q]) => q !== (left.q[period] ?? q));
  return now.t === left.t && !(isLed && isEdited);
}

/** With what was entered meanwhile, and what closing the road had taken. */
const refilled = (now: LaneTraffic, had: LaneTraffic, left: LaneTraffic): LaneTraffic => ({
  t: had.t,
  q: Object.fromEntries(
    Object.entries(now.q).map(([period, q]) => [period, q + num(had.q[period]) - num(left.q[period])]),
  ),
});

/** A closed road also moves traffic from lane to lane. One that is left with less than none gets it back from the others. */
function settle(lanes: LaneTraffic[]): LaneTraffic[] {
  const settled = structuredClone(lanes);
  for (const { q } of settled)
    for (const period of Object.keys(q))
      for (const other of settled) {
        const part = Math.min(-q[period], other.q[period]);
        if (part <= 0) continue;
        q[period] += part;
        other.q[period] -= part;
      }
  return settled;
}

/** What the lanes carry that serve a turn, pcu/h. */
function carried({ lanes }: Traffic, turn: Turn, period: string): number {
  const [dir, mov] = turn.split('.') as [Compass, Movement];
  return sum((lanes[dir] ?? []).map((lane) => (turnsOf(lane).includes(mov) ? num(lane.q[period]) : 0)));
}

/** The turns that a period lacks traffic of, and got none since. */
const missingIn = (traffic: Traffic, lost: Lost, period: string): Turn[] =>
  (Object.entries(lost[period] ?? {}) as [Turn, number][]).flatMap(([turn, left]) =>
    carried(traffic, turn, period) > left ? [] : turn,
  );

/** What periods lack with the roads open that a shape lacks: the traffic of lanes that didn't get their turns back. */
function lostOf(shape: SpotShape, open: Traffic, { before, lost }: ClosedRoads<unknown>): Lost {
  const gone = spotArmsOf(shape).flatMap((dir) => {
    const [had = [], now = []] = [before, open].map(({ lanes }) => lanes[dir]);
    const others = had.filter(({ t }, i) => had.length !== now.length || t !== now[i].t);
    return closedTurns(shape, dir).map((mov) => ({
      turn: `${dir}.${mov}` as const,
      lanes: others.filter((lane) => turnsOf(lane).includes(mov)),
    }));
  });
  const lostIn = (period: string): Turn[] => [
    ...missingIn(open, lost, period),
    ...gone.flatMap(({ turn, lanes }) => (lanes.some(({ q }) => q[period] > 0) ? turn : [])),
  ];
  const periods = Object.keys(open.phases);
  return Object.fromEntries(
    periods.map((period) => [
      period,
      Object.fromEntries(lostIn(period).map((turn) => [turn, carried(open, turn, period)])),
    ]),
  );
}

/**
 * The traffic with the roads open again that a shape lacks. Lanes are known by their places while there are as many. Phases
 * come back only where nothing was edited: otherwise those that were cut are none, since they would serve only the junction
 * without the road.
 */
export function reopened<P>(
  shape: SpotShape,
  now: Traffic<P>,
  roads: ClosedRoads<P>,
): Traffic<P | undefined> & Pick<ClosedRoads<P>, 'lost'> {
  const { before, after } = roads;
  if (same(now, after)) return { ...before, lost: roads.lost };
  const regain = (dir: Compass, lanes: LaneTraffic[]): LaneTraffic[] => {
    const [had, left] = [before, after].map((traffic) => traffic.lanes[dir] ?? []);
    if (lanes.length !== left.length) return lanes;
    return settle(
      lanes.map((lane, i) => (regains(lane, had[i], left[i]) ? refilled(lane, had[i], left[i]) : lane)),
    );
  };
  const isCut = (period: string): boolean =>
    !same(before.phases[period], after.phases[period]) && same(now.phases[period], after.phases[period]);
  const lanes = Object.entries(now.lanes) as [Compass, LaneTraffic[]][];
  const phases = Object.entries(now.phases);
  const open = {
    lanes: Object.fromEntries(lanes.map(([dir, own]) => [dir, regain(dir, own)])),
    phases: Object.fromEntries(phases.map(([period, own]) => [period, isCut(period) ? undefined : own])),
  };
  return { ...open, lost: lostOf(shape, open, roads) };
}

/** A period that is added as a copy of another one lacks with the roads what that does. */
export function copyLost({ before, after, lost }: ClosedRoads<unknown>, from: string, to: string): void {
  for (const { q } of [before, after].flatMap(({ lanes }) => Object.values(lanes).flat())) q[to] = q[from];
  lost[to] = { ...lost[from] };
}

/** Asks for the traffic of turns, in the periods of these names or, without any, in all. */
export const askAgain = (turns: string, periods: readonly string[]): string => {
  const which = periods.length ? `时段${periods.map((name) => `「${name}」`).join('')}的` : '';
  return `${which}${turns}流量需重新录入`;
};

/** Which turns have a road again, and still lack traffic, in words. Periods are called by `names`. */
export function stillLost(
  shape: SpotShape,
  traffic: Traffic,
  lost: Lost,
  names: Readonly<Record<string, string>> = {},
): string {
  if (shape === 'custom') return '';
  const periods = Object.keys(traffic.phases);
  const missing = groupBy(periods, (period) =>
    missingIn(traffic, lost, period)
      .map((turn) => turn.split('.') as [Compass, Movement])
      .filter(([dir, mov]) => spotArmsOf(shape).includes(dir) && !closedTurns(shape, dir).includes(mov))
      .map(([dir, mov]) => SPOT_DIR_LABEL[dir] + TURN_NAME[mov])
      .join('、'),
  );
  const notes = [...missing].flatMap(([turns, some]) => {
    const called = some.length < periods.length ? some.map((id) => names[id]) : [];
    return turns ? askAgain(turns, called) : [];
  });
  return notes.join('；');
}
