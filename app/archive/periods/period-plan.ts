/**
 * The design of a period: today's lanes with the period's own flows, timing and phases. Its saved plan adds only what
 * periods have no fields for. It runs only without the arterial, and so it is timed.
 */

import { formerRef, greensFrom } from '../../core/junction/approaches.ts';
import { spotArmRef, withoutArterial } from '../../core/junction/design.ts';
import { spotSolveOf } from '../../core/junction/solver.ts';
import type { ArchiveEntry, ArchivePeriod, TimingScheme } from '../../core/model/archive.ts';
import { loneApproach } from '../../core/model/lone-approach.ts';
import { num } from '../../core/model/numbers.ts';
import type { ArmRef, SpotDesign, SpotLane, SpotSolveResult } from '../../core/model/spot.ts';
import { isForDates } from '../schemes/windows.ts';
import { archiveArmRefs, archPeriodArmList, keptApproaches, workingCopy } from './approaches.ts';
import { type ArmMoves, archPeriodArmMoves, MOVEMENTS, movesOf } from './flows.ts';
import { placeMovements } from './lane-flows.ts';
import { archTimingOf, fixedCycle, phaseSeconds } from './periods.ts';

const whole = (value: number): number => Math.max(0, Math.round(value));
const flowOf = (lanes: readonly SpotLane[]): number => lanes.reduce((sum, lane) => sum + num(lane.q), 0);

/**
 * The plan that a period runs: the scheme of its name. Of several periods with one name, each has its own. One that somebody
 * has filed by hand is none before it is tied to the period.
 */
export function planOfPeriod(
  { periods = [], schemes = [] }: Pick<ArchiveEntry, 'periods' | 'schemes'>,
  period: ArchivePeriod,
): TimingScheme | undefined {
  const name = period.name.trim();
  if (!name || period.noScheme) return undefined;
  const isOther = (s: TimingScheme): boolean =>
    s.source === 'arterial' || isForDates(s) || (!!s.fromNew && !s.fromPeriod);
  const named = schemes.filter((s) => s.name?.trim() === name && !isOther(s));
  named.sort((a, b) => Number(!!b.fromPeriod) - Number(!!a.fromPeriod));
  const bearers = periods.filter((p) => !p.noScheme && p.name.trim() === name);
  // That of a deleted period bears its name until the save, when another may have taken that.
  const madeWith = bearers.length < 2 && named.find(({ id }) => id && id === period.id);
  return madeWith || named[Math.max(0, bearers.indexOf(period))];
}

/** How the saved lanes of an approach share its traffic, if they still are today's and carry as much. */
function savedSplit(lanes: readonly SpotLane[], saved: readonly SpotLane[], moves: ArmMoves): boolean {
  const carried = movesOf(saved);
  return (
    lanes.length === saved.length &&
    lanes.every(({ t }, i) => t === saved[i].t) &&
    MOVEMENTS.every((m) => carried[m] === moves[m])
  );
}

type Timed = Pick<ArchiveEntry, 'plan' | 'periods' | 'periodFlow' | 'schemes'>;

/** The lanes of the entry with the flows of the period. */
export function archPeriodPlanOf(entry: Timed, period: ArchivePeriod): SpotDesign | null {
  if (!entry.plan) return null;
  const plan = workingCopy(entry.plan);
  const saved = planOfPeriod(entry, period)?.snapshot;
  for (const { ref, arm } of keptApproaches(plan)) {
    const lanes = arm.lanes ?? [];
    const moves = archPeriodArmMoves(entry, period, ref);
    const split = (saved?.arms && spotArmRef(saved, formerRef(saved, plan, ref))?.lanes) || [];
    if (savedSplit(lanes, split, moves))
      lanes.forEach((lane, i) => {
        lane.q = split[i].q;
      });
    else placeMovements(lanes, moves);
  }
  return plan;
}

/** The phases that the user has set for a period. */
export function phasesOfPeriod({ phaseMode, customPhases }: ArchivePeriod): SpotDesign['__archCustomPhases'] {
  if (phaseMode !== 'custom' || !customPhases?.length) return undefined;
  return customPhases.map((p) => ({
    k: p.k || (p as { key?: string }).key || 'ew_str',
    ...loneApproach(p),
    time: phaseSeconds(p.time),
  }));
}

/** The one way from a period to its design. */
export function designOfPeriod(entry: Timed, period: ArchivePeriod): SpotDesign | null {
  const plan = archPeriodPlanOf(entry, period);
  if (!plan) return null;
  const saved = planOfPeriod(entry, period)?.snapshot;
  const { k, allowOverlap, ovMinDiff, ovMinPhase, __greensProposed } = saved ?? ({} as Partial<SpotDesign>);
  return {
    ...withoutArterial(plan),
    k: k ?? plan.k,
    allowOverlap: allowOverlap ?? plan.allowOverlap,
    ovMinDiff: ovMinDiff ?? plan.ovMinDiff,
    ovMinPhase: ovMinPhase ?? plan.ovMinPhase,
    ...structuredClone({ __manualGreen: saved ? greensFrom(saved, plan) : undefined, __greensProposed }),
    ...archTimingOf(period, entry.plan),
    algo: period.algo || plan.algo,
    manualC: fixedCycle(period),
    mode: plan.mode === 'one' ? 'one' : 'sym',
    __archCustomPhases: phasesOfPeriod(period),
  };
}

/** What the lanes carry in a period, pcu/h. */
export function archPeriodTotalQ(entry: ArchiveEntry, period: ArchivePeriod): number {
  const approaches = archPeriodArmList(archPeriodPlanOf(entry, period));
  return Math.round(approaches.reduce((sum, { arm }) => sum + flowOf(arm.lanes ?? []), 0));
}

/** Spreads a total over lanes without changing their proportions. True when they had none. */
function spread(lanes: readonly SpotLane[], total: number): boolean {
  const all = flowOf(lanes);
  if (all <= 0) {
    const each = Math.floor(total / lanes.length);
    lanes.forEach((lane, i) => {
      lane.q = each + (i < total - each * lanes.length ? 1 : 0);
    });
    return true;
  }
  let rest = total;
  lanes.forEach((lane, i) => {
    lane.q = i < lanes.length - 1 ? whole((num(lane.q) * total) / all) : whole(rest);
    rest -= lane.q;
  });
  return false;
}

/** A solved design with the turns of its lanes, to draw them: for the solver, left turns that give way go straight on. */
export function withTurns(res: SpotSolveResult): SpotSolveResult {
  const turns = archPeriodArmList(res.s).map(({ ref, arm }) => [
    ref,
    { ...res.moves[ref], ...movesOf(arm.lanes ?? []) },
  ]);
  return { ...res, moves: Object.fromEntries(turns) };
}

/** A solved design to draw the flows of; `flowEst` where some were spread over lanes that had none. */
type FlowResult = SpotSolveResult & { flowEst: boolean };

/** The entry's design with the given flows: totals of approaches, then their movements. */
export function qvFlowResOf(
  entry: Pick<ArchiveEntry, 'plan'>,
  totals?: Readonly<Record<ArmRef, unknown>> | null,
  moves?: Readonly<Record<ArmRef, Partial<ArmMoves>>> | null,
): FlowResult | null {
  if (!entry.plan || archiveArmRefs(entry).some((approach) => approach.fallback)) return null;
  const s = workingCopy(entry.plan);
  let flowEst = false;
  for (const { ref, arm } of archPeriodArmList(s)) {
    if (!arm.lanes?.length) continue;
    const total = whole(num(totals?.[ref]));
    if (total && spread(arm.lanes, total)) flowEst = true;
    const own = moves?.[ref];
    if (own) placeMovements(arm.lanes, { L: 0, T: 0, R: 0, ...own });
  }
  return { ...withTurns({ ...spotSolveOf(s), s }), flowEst };
}

/** The movements of every approach in a period, to draw them. */
export function periodMoves(entry: ArchiveEntry, period: ArchivePeriod): Record<ArmRef, ArmMoves> {
  return Object.fromEntries(
    archPeriodArmList(entry.plan).map(({ ref }) => [ref, archPeriodArmMoves(entry, period, ref)]),
  );
}
