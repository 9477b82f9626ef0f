/** The shape of the wizard's junction: what its lanes, flows and phases become when another one is chosen. */

import {
  type LaneTraffic,
  PHASES_LOST,
  reopened,
  stillLost,
  type Traffic,
  trafficLanes,
} from '../../core/junction/closed-roads.ts';
import { spotArmDefault, spotArmsOf } from '../../core/junction/design.ts';
import { closedNote, closeRoad, leadOn, openPhases } from '../../core/junction/open-turns.ts';
import { positionOf } from '../../core/junction/positions.ts';
import { nameApproaches } from '../../core/junction/road-names.ts';
import { qv } from '../../core/kit/registry.ts';
import { num } from '../../core/model/numbers.ts';
import type { Compass, SpotArm, SpotDesign, SpotShape } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { northSouthFirst } from '../entries/road-axis.ts';
import { closeRoadKnowing } from '../periods/lane-flows.ts';
import { phasesOfPeriod } from '../periods/period-plan.ts';
import { arterialKnowing } from '../sync/catch-up.ts';
import { movesIn } from './present-periods.ts';
import { designIn, dropOwnPhases, inEveryPeriod, isUntyped, laneFlows, OWN } from './wizard-periods.ts';
import { type ArchWizState, lanesOf, type OwnPhases } from './wizard-state.ts';

/** The approaches that a shape begins with. */
export const usualArms = (shape: SpotShape): SpotDesign['arms'] =>
  Object.fromEntries(
    spotArmsOf(shape).map((dir) => {
      const arm = qv.spotWizMakeArm(dir, 3, 800);
      return [dir, { ...arm, lanes: arm.lanes.map((lane) => ({ ...lane, taper: 0 })) }];
    }),
  ) as SpotDesign['arms'];

function trafficOf(w: ArchWizState): Traffic<OwnPhases> {
  const { arms } = w.design;
  const flowsOf = (dir: Compass, i: number) => [
    [OWN, num(arms[dir].lanes[i].q)],
    ...w.periods.map(({ id }) => [id, laneFlows(w, id, dir)[i]]),
  ];
  const phases = w.periods.map(({ id, phaseMode, customPhases }) => [id, { phaseMode, customPhases }]);
  return {
    lanes: trafficLanes(arms, (dir, i) => Object.fromEntries(flowsOf(dir, i))),
    phases: structuredClone(Object.fromEntries(phases)),
  };
}

/** The traffic that is still missing now that its road is there again, in words. */
export function missingTraffic(w: ArchWizState): string {
  const names = Object.fromEntries(w.periods.map(({ id, name }) => [id, name]));
  return w.roads ? stillLost(w.design.type, trafficOf(w), w.roads.lost, names) : '';
}

/** Gives back what went with roads, but for what was edited meanwhile. Tells whose own phases don't come back. */
function reopen(w: ArchWizState): string {
  if (!w.roads) return '';
  const { before } = w.roads;
  const { lanes, phases, lost } = reopened(w.design.type, trafficOf(w), w.roads);
  w.roads.lost = lost;
  for (const [dir, own] of Object.entries(lanes) as [Compass, LaneTraffic[]][]) {
    w.design.arms[dir].lanes.forEach((lane, i) => {
      Object.assign(lane, { t: own[i].t, q: own[i].q[OWN] });
    });
    inEveryPeriod(w, dir, (_, { id }) => own.map(({ q }) => q[id]));
  }
  for (const p of w.periods) Object.assign(p, phases[p.id] ?? { phaseMode: 'auto', customPhases: [] });
  const cut = w.periods.filter(({ id }) => !phases[id] && before.phases[id].phaseMode === 'custom');
  return cut.length ? `时段${cut.map(({ name }) => `「${name}」`).join('')}的${PHASES_LOST}` : '';
}

/** The lanes with which approaches begin, by their number. */
const BEGUN: Readonly<Record<number, (dir: Compass) => SpotArm>> = {
  4: (dir) => spotArmDefault('', dir),
  3: (dir) => usualArms('cross')[dir],
};

/** For each lane, whether it is still as the program made it, in every period. */
function begunLanes(w: ArchWizState, dir: Compass): boolean[] {
  const lanes = w.design.arms[dir]?.lanes ?? [];
  const begun = w.before?.design.arms[dir] ? undefined : BEGUN[lanes.length]?.(dir).lanes;
  const isBegun = (i: number): boolean =>
    lanes[i].t === begun?.[i].t && w.periods.every(({ id }) => laneFlows(w, id, dir)[i] === begun[i].q);
  return lanes.map((_, i) => isBegun(i));
}

/** Approaches that come, and those that nobody has worked on since the wizard opened, get the lanes that shapes begin with. */
function beginArms(w: ArchWizState): void {
  const { arms } = w.design;
  for (const [dir, arm] of Object.entries(usualArms(w.type)) as [Compass, SpotArm][]) {
    const own = arms[dir];
    const isWorkedOn = own?.lanes.length !== 4 || own.lanes.some(({ sat, wa }) => sat || wa);
    if (own && (isWorkedOn || begunLanes(w, dir).includes(false))) continue;
    arms[dir] = own?.nameAuto === false ? { ...own, lanes: arm.lanes } : arm;
    inEveryPeriod(w, dir, () => arm.lanes.map(({ q }) => q));
  }
}

/** Takes out what was entered for a road that the shape lacks, in every period. Tells what to say of it. */
function closeRoads(w: ArchWizState): string {
  const { design, type } = w;
  if (type === 'custom') return '';
  const closed = w.periods.map((p) => {
    const s = { ...designIn(w, isUntyped(w, p.id) ? OWN : p.id), __archCustomPhases: phasesOfPeriod(p) };
    const entered = spotArmsOf(type).map((dir) => [dir, movesIn(w, p, dir)] as const);
    return { p, gone: closeRoadKnowing(s, entered), flows: lanesOf(s) };
  });
  const gone = closed.flatMap((one) => one.gone);
  if (!gone.length) return '';
  for (const { p, flows } of closed) {
    w.periodFlows[p.id] = { ...w.periodFlows[p.id], ...flows };
    p.customPhases = openPhases(type, p.customPhases);
  }
  closeRoad(design);
  return closedNote(type, [...new Set(gone)]);
}

/** Fits the lanes to the shape, and drops phases that don't: lanes that nobody has worked on lead where there is a road. */
function close(w: ArchWizState): string {
  const { type } = w;
  const before = trafficOf(w);
  for (const [dir, { lanes }] of Object.entries(w.design.arms) as [Compass, SpotArm][]) {
    const led = leadOn(type, dir, lanes);
    for (const [i, isBegun] of begunLanes(w, dir).entries()) if (isBegun) lanes[i].t = led[i].t;
  }
  const note = [closeRoads(w), dropOwnPhases(w)].filter(Boolean).join('；');
  w.roads = { before, after: trafficOf(w), lost: w.roads?.lost ?? {}, note: '' };
  return note;
}

/** Gives the design the approaches of the chosen shape. Those that the user has worked on stay. */
export function takeShape(w: ArchWizState): void {
  const { design, type } = w;
  const isReshaped = design.type !== type;
  const lost = isReshaped ? reopen(w) : '';
  design.type = type;
  design.name = w.name;
  if (type === 'custom') design.carms ??= [];
  else if (isReshaped) beginArms(w);
  if (isReshaped) {
    const note = close(w);
    w.roads!.note = [note, lost].filter(Boolean).join('；');
  }
  if (w.editId) return;
  const nameAfter = (name: string): boolean =>
    nameApproaches(design, arterialKnowing(w, name), northSouthFirst(name, positionOf(w), state.spotLedger));
  // A name of the user's own may hold no roads; then those at its place count.
  const isLooked = w.geoAt?.[0] === w.lat && w.geoAt?.[1] === w.lng;
  if (!nameAfter(w.name) && isLooked) nameAfter(w.geoName);
}
