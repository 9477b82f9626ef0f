/** Random acts on one period of a junction, for tests, as each place of the page does them, and what was typed there. */
import { expect } from 'vitest';
import { normaliseDesign, spotDefault } from '../../core/junction/design.ts';
import { approachPhaseName } from '../../core/junction/movements.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import type { ArmRef, SpotDesign, SpotLane } from '../../core/model/spot.ts';
import { archPeriodArmList } from '../periods/approaches.ts';
import {
  type ArmMoves,
  archPeriodArmMoves,
  archViewSeedFlow,
  MOVEMENTS,
  movesOf,
  setArmFlow,
  setMovementFlow,
} from '../periods/flows.ts';
import { archPhaseToCustom, chooseCycle, enterCycle, enterTiming } from '../periods/period-edits.ts';
import { designOfPeriod, phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import {
  archiveEntryPeriods,
  archTimingOf,
  archTimingSeed,
  fixedCycle,
  TIMING_KEYS,
} from '../periods/periods.ts';
import { qvSyncPeriodsToSchemes } from '../schemes/period-schemes.ts';
import { designToEdit } from '../schemes/scheme-design.ts';
import { writePeriods } from '../wizard/wizard-save.ts';
import { wizardOf } from '../wizard/wizard-state.ts';
import { editPeriod, savePeriods, writePeriod } from './period-write-back.ts';

type Random = (below: number) => number;
/** The same numbers for the same seed. */
export function randomOf(seed: number): Random {
  let x = seed;
  return (below) => {
    // Results run from 0 to `below` - 1. The product stays under 2^53, so it is exact and the
    // sequence can be repeated. For the seed 7919, x becomes 382258049, and `random(4)` gives 1. A
    // seed of 0 would stay 0 for good.
    x = (x * 48271) % 2147483647;
    return x % below;
  };
}

/**
 * `ltMode` is left out where none is given, not set to undefined: ['left', 60, 'perm'] gives a
 * lane with it and ['sr', 120] one without.
 */
export const lanes = (...kinds: [SpotLane['t'], number, SpotLane['ltMode']?][]): SpotLane[] =>
  kinds.map(([t, q, ltMode]) => ({ t, q, taper: 0, ...(ltMode && { ltMode }) }));

/** A junction with shared lanes and with left turns that give way, whose periods have all been saved. */
export function junction(): ArchiveEntry {
  const plan = normaliseDesign({ ...spotDefault(), name: '甲' });
  plan.arms.N.lanes = lanes(['left', 60, 'perm'], ['straight', 160], ['sr', 120]);
  plan.arms.E.lanes = lanes(['sl', 90], ['straight', 200], ['straight', 180], ['right', 70]);
  plan.arms.S.lanes = lanes(['leftU', 50], ['straight', 150], ['variable', 80], ['right', 40]);
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, schemes: [], __migrated: true };
  archiveEntryPeriods(entry).forEach((period, i) => {
    archTimingSeed(period, plan);
    const design = designOfPeriod(entry, period)!;
    // The four periods get 0.6, 0.85, 1.1 and 1.35 times the drawn flows, so a lane of 60 has 36,
    // 51, 66 and 81, and a period that took over another's flows would be noticed.
    for (const { arm } of archPeriodArmList(design))
      for (const lane of arm.lanes) lane.q = Math.round(lane.q * (0.6 + i / 4));
    expect(writePeriod(entry, period, design, solveAsSet(design), 1000)).toBe('');
  });
  return entry;
}

/** A custom junction whose approaches are known here by how wide their roads are, with what each was given. */
export function fork(): {
  entry: ArchiveEntry;
  given: Map<number, { flows: number[]; time?: number; green?: number }>;
} {
  const widths = [21, 22, 23, 24];
  const carms = widths.map((crossLen, i) => ({
    ...{ ang: 80 * i, name: '', crossLen },
    lanes: lanes(['straight', 100 + i]),
  }));
  const plan = normaliseDesign({ ...spotDefault(), name: '甲', type: 'custom', carms });
  plan.__manualGreen = Object.fromEntries(widths.map((_, i) => [approachPhaseName(plan, `c${i}`), 40 + i]));
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, schemes: [] };
  archiveEntryPeriods(entry).forEach((period, p) => {
    const s = designOfPeriod(entry, period)!;
    // 100 for each period and 10 for each approach: the last approach in the third period has 230.
    // The number alone tells where it belongs.
    for (const [i, { lanes }] of s.carms!.entries()) lanes[0].q = 100 * p + 10 * i;
    // The third period alone gets phases of its own, one for each approach, with times of 20 to
    // 23. Whoever checks them has to look in `periods[2]`.
    if (p === 2) s.__archCustomPhases = widths.map((_, i) => ({ k: 's_thru', dir: `c${i}`, time: 20 + i }));
    writePeriod(entry, period, s, solveAsSet(s));
  });
  // The same numbers once more, by width instead of by approach number: 23, the third approach,
  // has flows of 20, 120, 220 and 320, a time of 22 and a green of 42. They are reckoned afresh,
  // not read from the entry, so a mistake in saving can't hide.
  const given = widths.map((width, i) => {
    const flows = [0, 100, 200, 300].map((flow) => flow + 10 * i);
    return [width, { flows, time: 20 + i, green: 40 + i }] as const;
  });
  return { entry, given: new Map(given) };
}

/** All that a period was given, as the views show it. */
interface Given {
  timing: object;
  algo?: string;
  cycle: number;
  phases: unknown;
  flows: Record<ArmRef, ArmMoves>;
}

/**
 * What is typed is read from a design here and from the archive in givenTo(); both give the same
 * shape, so that the two can be compared with toEqual.
 */
function givenIn(design: SpotDesign): Given {
  const timing = Object.fromEntries(TIMING_KEYS.map((key) => [key, design[key]]));
  const flows = archPeriodArmList(design).map(({ ref, arm }) => [ref, movesOf(arm.lanes)]);
  const { algo, manualC, __archCustomPhases: phases } = design;
  return { timing, algo, cycle: manualC, phases, flows: Object.fromEntries(flows) };
}

export function givenTo(entry: ArchiveEntry, period: ArchivePeriod): Given {
  return {
    timing: archTimingOf(period, entry.plan),
    algo: period.algo,
    cycle: fixedCycle(period),
    phases: phasesOfPeriod(period),
    flows: Object.fromEntries(
      archPeriodArmList(entry.plan).map(({ ref }) => [ref, archPeriodArmMoves(entry, period, ref)]),
    ),
  };
}

const PHASES = ['ew_str', 'ew_left', 'ns_str', 'e_thru', 's_left'];
/**
 * Two to four phases of 10 to 49, and the same one may come twice. Whether they fit the junction
 * isn't asked, as the point is whether they are kept.
 */
const somePhases = (random: Random): { k: string; time: number }[] =>
  Array.from({ length: 2 + random(3) }, () => ({ k: PHASES[random(PHASES.length)], time: 10 + random(40) }));

export const pick = <T>(random: Random, values: readonly T[]): T => values[random(values.length)];

/** The design page, opened by 去优化 or from the list of plans, with every setting that it has. */
function onDesignPage(entry: ArchiveEntry, period: ArchivePeriod, random: Random): Given {
  const plan = planOfPeriod(entry, period);
  const s = plan && random(2) ? designToEdit(plan, entry)! : designOfPeriod(entry, period)!;
  // Taken before the edits: compared with what the lanes give afterwards, it tells which
  // approaches were touched.
  const opened = givenIn(s).flows;
  const { flows } = givenTo(entry, period);
  const acts = [
    () => {
      const { arm } = pick(random, archPeriodArmList(s));
      pick(random, arm.lanes).q = random(4) * random(250);
    },
    () => Object.assign(s, { yellow: 3 + random(3), phf: 0.8 + random(3) / 20 }),
    () => Object.assign(s, { manualC: random(2) * (50 + random(100)) }),
    () => Object.assign(s, { algo: pick(random, ['webster', 'min', 'akcelik'] as const), k: random(3) / 5 }),
    () => Object.assign(s, { __archCustomPhases: random(2) ? somePhases(random) : undefined }),
  ];
  // One to four acts, and a later one may undo an earlier, so what was typed is read from the
  // design at the end.
  for (let i = random(4); i >= 0; i--) pick(random, acts)();
  const typed = givenIn(s);
  // Lanes can't carry everything that can be entered by movement. What was left alone stays as it was entered.
  for (const ref of Object.keys(flows))
    if (JSON.stringify(typed.flows[ref]) === JSON.stringify(opened[ref])) typed.flows[ref] = flows[ref];
  writePeriod(entry, period, s, solveAsSet(s));
  // Nothing is lost between the lanes either.
  expect(designOfPeriod(entry, period)!.arms).toEqual(s.arms);
  return typed;
}

/** The dialog 档案配时. */
function inTimingDialog(entry: ArchiveEntry, period: ArchivePeriod, random: Random): Given {
  const acts = [
    () => {
      archViewSeedFlow(entry, period);
      const ref = pick(random, ['N', 'E', 'S', 'W']);
      if (random(2)) setMovementFlow(entry, period, ref, pick(random, MOVEMENTS), random(400));
      else setArmFlow(entry, period, ref, 1 + random(900));
    },
    () => chooseCycle(entry, period, pick(random, ['webster', 'min', 'manual'] as const)),
    () => period.cycleMode === 'custom' && enterCycle(period, pick(random, ['', '75', '110'])),
    () => enterTiming(period, pick(random, TIMING_KEYS), ''),
    () => enterTiming(period, 'yellow', '4'),
    () => archPhaseToCustom(entry, period),
    () => period.phaseMode === 'custom' && Object.assign(period, { customPhases: somePhases(random) }),
    () => Object.assign(period, { phaseMode: 'auto' }),
  ];
  // Each act goes through editPeriod on its own. Those that need a custom cycle or custom phases
  // do nothing unless the period is in that mode by then.
  for (let i = random(4); i >= 0; i--) editPeriod(entry, period, pick(random, acts));
  // Copied before the save, so that whatever the save itself changes in the period counts as a
  // difference.
  const typed = structuredClone(givenTo(entry, period));
  savePeriods(entry, new Set([period.name]));
  return typed;
}

/** The wizard, for flows and phases. */
function inWizard(entry: ArchiveEntry, period: ArchivePeriod, random: Random): Given {
  const w = wizardOf(entry, '单点优化');
  const own = w.periods.find(({ name }) => name === period.name)!;
  // Taken before the save: what isn't touched in the wizard is expected to stay, and just the
  // phases and the flows of one approach are replaced at the end.
  const { flows, ...before } = givenTo(entry, period);
  const ref = pick(random, ['N', 'E', 'S', 'W'] as const);
  // One number per lane, in the order of the lanes, as periodFlows holds them. movesOf() later
  // turns the same lanes and numbers into flows by movement for the comparison.
  const typed = w.design.arms[ref].lanes.map(({ t }) => ({ t, q: random(300) }));
  w.periodFlows[own.id][ref] = typed.map(({ q }) => q);
  if (random(2)) Object.assign(own, { phaseMode: 'custom', customPhases: somePhases(random) });
  const phases = phasesOfPeriod(own);
  writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry, undefined, true);
  return { ...before, phases, flows: { ...flows, [ref]: movesOf(typed) } };
}

/** Each gives what was typed. */
export const ACTS = [onDesignPage, inTimingDialog, inWizard];
