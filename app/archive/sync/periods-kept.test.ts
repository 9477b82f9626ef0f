/** Whatever is done for one period of a junction: that one is what was typed, and the others are as they were. */

import { expect, test } from 'vitest';
import { customNumbers, normaliseDesign, removeApproach, spotDefault } from '../../core/junction/design.ts';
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
import {
  archPhaseToCustom,
  chooseCycle,
  enterCycle,
  enterTiming,
  renamePeriod,
} from '../periods/period-edits.ts';
import { designOfPeriod, phasesOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import {
  archiveEntryPeriods,
  archTimingOf,
  archTimingSeed,
  fixedCycle,
  TIMING_KEYS,
} from '../periods/periods.ts';
import { designOfScheme, designToEdit } from '../scheme-panel/scheme-design.ts';
import { qvSyncPeriodsToSchemes } from '../schemes/period-schemes.ts';
import { phasesIn } from '../wizard/wizard-periods.ts';
import { writePeriods } from '../wizard/wizard-save.ts';
import { wizardOf } from '../wizard/wizard-state.ts';
import { editCommon, editPeriod, savePeriods, writePeriod } from './period-write-back.ts';

type Random = (below: number) => number;
/** The same numbers for the same seed. */
function randomOf(seed: number): Random {
  let x = seed;
  return (below) => {
    x = (x * 48271) % 2147483647;
    return x % below;
  };
}

const lanes = (...kinds: [SpotLane['t'], number, SpotLane['ltMode']?][]): SpotLane[] =>
  kinds.map(([t, q, ltMode]) => ({ t, q, taper: 0, ...(ltMode && { ltMode }) }));

/** A junction with shared lanes and with left turns that give way, whose periods have all been saved. */
function junction(): ArchiveEntry {
  const plan = normaliseDesign({ ...spotDefault(), name: '甲' });
  plan.arms.N.lanes = lanes(['left', 60, 'perm'], ['straight', 160], ['sr', 120]);
  plan.arms.E.lanes = lanes(['sl', 90], ['straight', 200], ['straight', 180], ['right', 70]);
  plan.arms.S.lanes = lanes(['leftU', 50], ['straight', 150], ['variable', 80], ['right', 40]);
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, schemes: [], __migrated: true };
  archiveEntryPeriods(entry).forEach((period, i) => {
    archTimingSeed(period, plan);
    const design = designOfPeriod(entry, period)!;
    for (const { arm } of archPeriodArmList(design))
      for (const lane of arm.lanes) lane.q = Math.round(lane.q * (0.6 + i / 4));
    expect(writePeriod(entry, period, design, solveAsSet(design), 1000)).toBe('');
  });
  return entry;
}

/** All that a period was given, as the views show it. */
interface Given {
  timing: object;
  algo?: string;
  cycle: number;
  phases: unknown;
  flows: Record<ArmRef, ArmMoves>;
}

function givenIn(design: SpotDesign): Given {
  const timing = Object.fromEntries(TIMING_KEYS.map((key) => [key, design[key]]));
  const flows = archPeriodArmList(design).map(({ ref, arm }) => [ref, movesOf(arm.lanes)]);
  const { algo, manualC, __archCustomPhases: phases } = design;
  return { timing, algo, cycle: manualC, phases, flows: Object.fromEntries(flows) };
}

function givenTo(entry: ArchiveEntry, period: ArchivePeriod): Given {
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
const somePhases = (random: Random): { k: string; time: number }[] =>
  Array.from({ length: 2 + random(3) }, () => ({ k: PHASES[random(PHASES.length)], time: 10 + random(40) }));

const pick = <T>(random: Random, values: readonly T[]): T => values[random(values.length)];

/** The design page, opened by 去优化 or from the list of plans, with every setting that it has. */
function onDesignPage(entry: ArchiveEntry, period: ArchivePeriod, random: Random): Given {
  const plan = planOfPeriod(entry, period);
  const s = plan && random(2) ? designToEdit(plan, entry)! : designOfPeriod(entry, period)!;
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
  for (let i = random(4); i >= 0; i--) editPeriod(entry, period, pick(random, acts));
  const typed = structuredClone(givenTo(entry, period));
  savePeriods(entry, new Set([period.name]));
  return typed;
}

/** The wizard, for flows and phases. */
function inWizard(entry: ArchiveEntry, period: ArchivePeriod, random: Random): Given {
  const w = wizardOf(entry, '单点优化');
  const own = w.periods.find(({ name }) => name === period.name)!;
  const { flows, ...before } = givenTo(entry, period);
  const ref = pick(random, ['N', 'E', 'S', 'W'] as const);
  const typed = w.design.arms[ref].lanes.map(({ t }) => ({ t, q: random(300) }));
  w.periodFlows[own.id][ref] = typed.map(({ q }) => q);
  if (random(2)) Object.assign(own, { phaseMode: 'custom', customPhases: somePhases(random) });
  const phases = phasesOfPeriod(own);
  writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry, undefined, true);
  return { ...before, phases, flows: { ...flows, [ref]: movesOf(typed) } };
}

test('one period is what was typed, and the other three are as they were', () => {
  for (let seed = 1; seed <= 12; seed++) {
    const entry = junction();
    const random = randomOf(seed * 7919);
    const stateOf = ({ name }: ArchivePeriod) => {
      const period = entry.periods!.find((p) => p.name === name)!;
      return structuredClone([period, entry.periodFlow![name], planOfPeriod(entry, period)]);
    };
    const ids = entry.schemes!.map(({ id }) => id);
    for (let step = 0; step < 60; step++) {
      const period = pick(random, entry.periods!);
      const others = entry.periods!.filter((p) => p !== period);
      const before = others.map(stateOf);
      const plan = structuredClone(entry.plan);
      const act = pick(random, [onDesignPage, inTimingDialog, inWizard]);
      const typed = act(entry, period, random);
      const where = `seed ${seed}, step ${step}, ${act.name}`;
      const { name } = period;
      const saved = entry.periods!.find((p) => p.name === name)!;
      expect(others.map(stateOf), where).toEqual(before);
      expect(entry.plan, where).toEqual(plan);
      expect(givenTo(entry, saved), where).toEqual(typed);
      expect(
        entry.schemes!.map(({ id }) => id),
        where,
      ).toEqual(ids);
      // What is opened again gives the same when it is saved as it is.
      const again = designOfPeriod(entry, saved)!;
      writePeriod(entry, saved, again, solveAsSet(again));
      expect(givenTo(entry, saved), where).toEqual(typed);
    }
  }
}, 60_000);

const [MORNING, DAY] = ['早高峰', '平峰'];
const periodOf = (entry: ArchiveEntry, name: string): ArchivePeriod =>
  entry.periods!.find((p) => p.name === name)!;

/** What of a period must stay when lanes change, beside the mark. */
function keptOf(entry: ArchiveEntry, name: string): unknown {
  const period = periodOf(entry, name);
  const { outdated, ...own } = period;
  return structuredClone([own, entry.periodFlow![name], planOfPeriod(entry, period)]);
}

const COMMON: Record<string, (entry: ArchiveEntry) => void> = {
  'a left turn, in the dialog': (entry) => {
    const period = periodOf(entry, MORNING);
    editCommon(entry, () => Object.assign(entry.plan!.arms.E.lanes[0], { ltMode: 'pro' }), period);
    savePeriods(entry, new Set([MORNING]));
  },
  'the order of release, in the dialog': (entry) => {
    editCommon(entry, () => Object.assign(entry.plan!, { mode: 'one' }), periodOf(entry, MORNING));
    savePeriods(entry);
  },
  'a lane more, on the design page': (entry) => {
    const s = designOfPeriod(entry, periodOf(entry, MORNING))!;
    s.arms.E.lanes.push({ t: 'straight', q: 150 });
    writePeriod(entry, periodOf(entry, MORNING), s, solveAsSet(s));
  },
};
test.each(Object.entries(COMMON))('the others run on, and are marked, after %s', (_, act) => {
  const entry = junction();
  const names = entry.periods!.map(({ name }) => name).filter((name) => name !== MORNING);
  const before = names.map((name) => keptOf(entry, name));
  act(entry);
  expect(names.map((name) => keptOf(entry, name))).toEqual(before);
  expect(names.map((name) => periodOf(entry, name).outdated)).toEqual([true, true, true]);
  // Opening the junction doesn't wipe the mark; saving the period does.
  qvSyncPeriodsToSchemes(entry);
  savePeriods(entry, new Set([DAY]));
  expect(names.map((name) => !!periodOf(entry, name).outdated)).toEqual([false, true, true]);
});

test('the wizard gives every period the timing that it shows, and leaves alone what was set by hand', () => {
  const entry = junction();
  Object.assign(periodOf(entry, DAY), { cycleMode: 'custom', cycleBy: 'user', C: 111 });
  const w = wizardOf(entry, '单点优化');
  w.design.arms.W.lanes.splice(1, 1);
  for (const lane of w.design.arms.E.lanes) lane.sat = 1100;
  for (const { id } of w.periods) {
    const lanes = w.periodFlows[id].W;
    w.periodFlows[id].W = [lanes[0], lanes[1] + lanes[2], lanes[3]];
  }
  const shown = w.periods.map((p) => phasesIn(w, p).list.map(({ time }) => time));
  writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry);
  const plans = entry.periods!.map((period) => planOfPeriod(entry, period)!);
  expect(plans.map(({ snapshot }) => solveAsSet(snapshot!).phases.map(({ time }) => time))).toEqual(shown);
  expect(plans.find(({ name }) => name === DAY)!.C).toBe(111);
  expect(entry.periods!.some(({ outdated }) => outdated)).toBe(false);
});

test("a lane's flow is one period's, and its saturation flow that of periods which reckoned with another", () => {
  const entry = junction();
  periodOf(entry, DAY).timing!.satFlow = 1800;
  const design = designOfPeriod(entry, periodOf(entry, MORNING))!;
  Object.assign(design.arms.N.lanes[1], { q: 600, sat: design.satFlow });
  writePeriod(entry, periodOf(entry, MORNING), design, solveAsSet(design));
  expect(entry.periods!.filter(({ outdated }) => outdated).map(({ name }) => name)).toEqual([DAY]);
});

test('what is only drawn outdates nothing', () => {
  const entry = junction();
  const before = structuredClone(entry);
  editCommon(entry, () => {
    Object.assign(entry.plan!, { median: true, chanIsle: true });
    Object.assign(entry.plan!.arms.N.lanes[0], { exp: true, taper: 30, wa: true });
  });
  expect({ ...entry, plan: before.plan }).toEqual(before);
});

test('plans that were never saved with a design run on as they were', () => {
  const entry = junction();
  for (const plan of entry.schemes!) plan.snapshot = null;
  const runs = () =>
    entry.schemes!.map((plan) => solveAsSet({ ...designOfScheme(plan, entry)! }).phases.map((p) => p.time));
  const before = runs();
  editCommon(entry, () => Object.assign(entry.plan!, { mode: 'one' }));
  expect(runs()).toEqual(before);
});

test('a period that cannot be timed keeps what was typed, and its last plan', () => {
  const entry = junction();
  const period = periodOf(entry, MORNING);
  const plan = structuredClone(planOfPeriod(entry, period));
  editPeriod(entry, period, () => setMovementFlow(entry, period, 'N', 'T', 4000));
  expect(savePeriods(entry).untimed).toEqual(['「早高峰」总流量比 Y≥1，无法计算配时']);
  expect(planOfPeriod(entry, period)).toEqual({ ...plan, flowTotal: expect.any(Number) });
  expect(archPeriodArmMoves(entry, period, 'N').T).toBe(4000);
  // One that never had a plan gets none, until somebody fixes its cycle.
  entry.schemes = entry.schemes!.filter(({ name }) => name !== MORNING);
  expect(savePeriods(entry).planned).toBe(3);
  editPeriod(entry, period, () => chooseCycle(entry, period, 'manual'));
  expect(savePeriods(entry)).toEqual({ planned: 4, untimed: [] });
  expect(planOfPeriod(entry, period)!.C).toBeGreaterThan(0);
});

test('the flows of a custom junction go with their approaches', () => {
  const carms = [0, 90, 180, 270].map((ang, i) => ({
    ...{ ang, name: `方向${i + 1}`, crossLen: 20 },
    lanes: lanes(['left', 50 + i], ['straight', 100 + i]),
  }));
  const plan = normaliseDesign({ ...spotDefault(), name: '甲', type: 'custom', carms });
  const entry: ArchiveEntry = { id: '1', name: '甲', plan, schemes: [] };
  const [first, second, third] = archiveEntryPeriods(entry);
  entry.periodFlow = { [second.name]: { 'c0.T': 10, 'c1.T': 11, 'c2.T': 12, c3: 130 } };
  const phases = [0, 1, 2, 3].map((i) => ({ k: 's_thru', dir: `c${i}`, time: 20 + i }));
  Object.assign(third, { phaseMode: 'custom', customPhases: phases });
  const own = designOfPeriod(entry, third)!;
  writePeriod(entry, third, own, solveAsSet(own));
  const s = designOfPeriod(entry, first)!;
  removeApproach(s, 1);
  customNumbers(s).push(-1);
  s.carms!.push({ ...structuredClone(carms[1]), ang: 45 });
  writePeriod(entry, first, s, solveAsSet(s));
  expect(entry.periodFlow[second.name]).toEqual({ 'c0.T': 10, 'c1.T': 12, c2: 130 });
  const released = (list: { dir?: string; time: number }[]) =>
    list.map(({ dir, time }) => `${dir} ${time}`).join();
  expect(released(third.customPhases!)).toBe('c0 20,c1 22,c2 23');
  // Its plan runs on until it is saved: the approach that has gone has green under a number that none bears.
  const plan3 = solveAsSet(structuredClone(planOfPeriod(entry, third)!.snapshot!));
  expect(released(plan3.phases)).toBe('c0 20,c4 21,c1 22,c2 23');
  expect(entry.periodFlow[first.name]).toMatchObject({ 'c1.T': 102, 'c2.T': 103, 'c3.T': 101 });
});

test('a period has one plan, and keeps its pin', () => {
  const entry = junction();
  const period = periodOf(entry, MORNING);
  const { id } = planOfPeriod(entry, period)!;
  const byHand = {
    id: 'own',
    name: '施工',
    start: '07:00',
    end: '09:00',
    fromNew: true,
    source: 'self' as const,
  };
  entry.schemes!.push({ ...byHand, id: 'double', name: '早高峰（单点优化）', fromNew: false }, byHand);
  entry.manualScheme = { key: 'double' } as ArchiveEntry['manualScheme'];
  renamePeriod(entry, period, '早峰');
  renamePeriod(entry, period, MORNING);
  editPeriod(entry, period, () => setMovementFlow(entry, period, 'N', 'T', 700));
  savePeriods(entry, undefined, 5000);
  expect(entry.schemes!.filter(({ start }) => start === '07:00').map((plan) => plan.id)).toEqual([id, 'own']);
  expect(planOfPeriod(entry, period)!.issuedAt).toBe(5000);
  expect(entry.manualScheme!.key).toBe(id);
  // Without the period, the pin would fall to the next plan that an arterial issues.
  entry.periods = entry.periods!.filter((other) => other !== period);
  savePeriods(entry);
  expect(entry.manualScheme).toBeUndefined();
});
