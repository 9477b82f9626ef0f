/**
 * The flows of a period. They are kept by approach, as a total or by movement; what a period doesn't say of an
 * approach, the lanes of the entry's design say.
 */

import { spotArmRef } from '../../core/junction/design.ts';
import { spotLaneShare } from '../../core/junction/movements.ts';
import { closedTurns } from '../../core/junction/open-turns.ts';
import type { ArchiveEntry, ArchivePeriod, PeriodFlow } from '../../core/model/archive.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotLane, SpotShape } from '../../core/model/spot.ts';
import { archiveArmRefs } from './approaches.ts';
import { given } from './periods.ts';

export type Movement = 'L' | 'T' | 'R';
export type ArmMoves = Record<Movement, number>;
export const MOVEMENTS: readonly Movement[] = ['L', 'T', 'R'];

type Flowing = Pick<ArchiveEntry, 'plan' | 'periodFlow'>;
type Named = Pick<ArchivePeriod, 'name'>;

const whole = (value: unknown): number => Math.max(0, Math.round(num(value)));
const sumOf = (moves: ArmMoves): number => moves.L + moves.T + moves.R;

/** The flows stored for a period. Without any, an empty record that belongs to nothing. */
export function archPeriodFlowMap(entry: Flowing, period: Named): PeriodFlow {
  return (Object.hasOwn(entry.periodFlow ?? {}, period.name) && entry.periodFlow?.[period.name]) || {};
}

/** Whether flows have been entered for the period, also such of 0. */
export function archPeriodHasFlow(entry: Flowing, period: Named): boolean {
  return Object.values(archPeriodFlowMap(entry, period)).some(given);
}

/** The first period that has traffic. */
export function archiveAnyPeriodFlow(
  entry: Flowing & Pick<ArchiveEntry, 'periods'>,
): { name: string; map: PeriodFlow } | null {
  const flows = (p: Named) => Object.values(archPeriodFlowMap(entry, p)).some((value) => num(value) > 0);
  const period = entry.periods?.find(flows);
  return period ? { name: period.name, map: archPeriodFlowMap(entry, period) } : null;
}

/** The strongest movement takes what rounding leaves over. */
function strongest(moves: ArmMoves): Movement {
  return (['L', 'R'] as const).reduce<Movement>((best, m) => (moves[m] > moves[best] ? m : best), 'T');
}

function settle(moves: ArmMoves, total: number, taker: Movement): ArmMoves {
  return { ...moves, [taker]: Math.max(0, moves[taker] + total - sumOf(moves)) };
}

const map3 = (value: (m: Movement) => number): ArmMoves => ({ L: value('L'), T: value('T'), R: value('R') });

/**
 * How much of a lane's traffic goes where. A left turn that gives way is still one: only the solver counts it with the
 * through traffic.
 */
export const laneShare = ({ t }: Pick<SpotLane, 't'>, m: Movement): number => spotLaneShare({ t }, m);

/** What lanes carry, in whole vehicles. */
export function movesOf(lanes: readonly SpotLane[]): ArmMoves {
  const exact = map3((m) => lanes.reduce((sum, lane) => sum + num(lane.q) * laneShare(lane, m), 0));
  return settle(
    map3((m) => whole(exact[m])),
    whole(sumOf(exact)),
    strongest(exact),
  );
}

/** What the lanes of the entry's own design carry. */
export function archArmMoveOf({ plan }: Flowing, ref: ArmRef): ArmMoves | null {
  const lanes = plan && spotArmRef(plan, ref)?.lanes;
  return lanes ? movesOf(lanes) : null;
}

/** The movements of an approach in a period. */
export function archPeriodArmMoves(entry: Flowing, period: Named, ref: ArmRef): ArmMoves {
  const map = archPeriodFlowMap(entry, period);
  const stored = (m: Movement, otherwise: number): number => {
    const value = map[`${ref}.${m}`];
    return given(value) ? whole(value) : otherwise;
  };
  const base = archArmMoveOf(entry, ref) ?? { L: 0, T: 0, R: 0 };
  const total = whole(map[ref]);
  if (!total) return map3((m) => stored(m, base[m]));
  const all = sumOf(base);
  const moves = map3((m) => stored(m, all ? Math.round((total * base[m]) / all) : 0));
  return settle(moves, total, strongest(base));
}

export function archPeriodArmFlow(entry: Flowing, period: Named, ref: ArmRef): number {
  return whole(sumOf(archPeriodArmMoves(entry, period, ref)));
}

export function archPeriodSum(entry: Flowing, period: Named): number {
  return archiveArmRefs(entry).reduce((sum, { ref }) => sum + archPeriodArmFlow(entry, period, ref), 0);
}

/** What is left of the movements of an approach where a junction's shape lacks a road. */
export function openMoves(shape: SpotShape, ref: ArmRef, moves: ArmMoves): ArmMoves {
  const closed = closedTurns(shape, ref);
  return map3((m) => (closed.includes(m) ? 0 : moves[m]));
}

/** Splits a new total of an approach as its movements are now. */
export function archViewAlloc(moves: ArmMoves, total: number): ArmMoves {
  const all = sumOf(moves);
  if (total <= 0) return { L: 0, T: 0, R: 0 };
  if (all <= 0) return { L: 0, T: total, R: 0 };
  const split = map3((m) => Math.round((moves[m] * total) / all));
  return settle(split, total, strongest(moves));
}

/** The flows of a period, to write into. */
function ownFlows(entry: Flowing, period: Named): PeriodFlow {
  const map = archPeriodFlowMap(entry, period);
  // A period may bear any name, also one that objects know by themselves.
  entry.periodFlow = { ...entry.periodFlow, [period.name]: map };
  return map;
}

function writeMoves(entry: Flowing, period: Named, ref: ArmRef, moves: ArmMoves): void {
  const map = ownFlows(entry, period);
  delete map[ref];
  for (const m of MOVEMENTS) map[`${ref}.${m}`] = moves[m];
}

export function setMovementFlow(
  entry: Flowing,
  period: Named,
  ref: ArmRef,
  movement: Movement,
  flow: unknown,
): void {
  const moves = archPeriodArmMoves(entry, period, ref);
  writeMoves(entry, period, ref, { ...moves, [movement]: whole(flow) });
}

/** Where nothing flows, a total is split as the lanes' own flows are; without any, it goes wherever there is a road. */
export function setArmFlow(entry: Flowing, period: Named, ref: ArmRef, flow: unknown): void {
  const now = archPeriodArmMoves(entry, period, ref);
  const known = sumOf(now) > 0 ? now : (archArmMoveOf(entry, ref) ?? now);
  const closed = entry.plan ? closedTurns(entry.plan.type, ref) : [];
  const moves = !sumOf(known) && closed.includes('T') ? { L: 1, T: 0, R: 1 } : known;
  writeMoves(entry, period, ref, archViewAlloc(moves, whole(flow)));
}

/**
 * At its first edit a period takes over what the lanes carry, for every approach that it says nothing of, and keeps
 * that when the lanes change.
 */
export function archViewSeedFlow(entry: Flowing, period: Named): boolean {
  const map = archPeriodFlowMap(entry, period);
  const silent = archiveArmRefs(entry).filter(
    ({ ref, fallback }) =>
      !fallback && ![ref, ...MOVEMENTS.map((m) => `${ref}.${m}`)].some((key) => given(map[key])),
  );
  for (const { ref } of silent) writeMoves(entry, period, ref, archPeriodArmMoves(entry, period, ref));
  return silent.length > 0;
}
