/** Whatever is done for one period of a junction: that one is what was typed, and the others are as they were. */

import { expect, test } from 'vitest';
import { addApproach, editApproaches, removeApproach } from '../../core/junction/approaches.ts';
import { crossingPaths } from '../../core/junction/crossing-paths.testing.ts';
import { normaliseDesign, spotArmRef, spotDefault } from '../../core/junction/design.ts';
import { approachPhaseName } from '../../core/junction/movements.ts';
import { closeRoad } from '../../core/junction/open-turns.ts';
import { whyUnfit } from '../../core/junction/phases-fit.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import { define, qv } from '../../core/kit/registry.ts';
import type { ArchiveEntry, ArchivePeriod } from '../../core/model/archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { archPeriodArmMoves, setMovementFlow } from '../periods/flows.ts';
import { chooseCycle, renamePeriod } from '../periods/period-edits.ts';
import { designOfPeriod, planOfPeriod } from '../periods/period-plan.ts';
import { archiveEntryPeriods } from '../periods/periods.ts';
import { qvSyncPeriodsToSchemes } from '../schemes/period-schemes.ts';
import { designOfScheme } from '../schemes/scheme-design.ts';
import * as laneStep from '../wizard/lane-step.ts';
import { setWizard } from '../wizard/open-wizard.ts';
import { phasesIn } from '../wizard/wizard-periods.ts';
import { writePeriods } from '../wizard/wizard-save.ts';
import { wizardOf } from '../wizard/wizard-state.ts';
import { editCommon, editPeriod, savePeriods, takeLanes, writePeriod } from './period-write-back.ts';
import { ACTS, fork, givenTo, junction, lanes, pick, randomOf } from './random-periods.testing.ts';

test('one period is what was typed, and the other three are as they were', () => {
  for (let seed = 1; seed <= 12; seed++) {
    const entry = junction();
    const random = randomOf(seed * 7919);
    // The period is looked up by name at each call, so the comparison holds even where an act has
    // put another object in its place. The clone is needed because acts edit in place: without it,
    // before and after could be the same objects and never differ.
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
      const act = pick(random, ACTS);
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
      // The design goes back unedited. A rounding or a default that crept in on the way from
      // period to design and back would show here as a difference from what was typed.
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
  // The mark is taken out because a change of lanes is meant to set it; all the rest of the
  // period, its flows and its plan have to stay equal.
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
    // Saved without a set of names. The check below still wants the other three marked, so such a
    // save must pass over periods that a common change has outdated.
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
    // Flows go by position in the list of lanes, so a list left at four would no longer fit once
    // the second lane of W has gone. Its flow is added to the lane after it: 40, 150, 130 and 30
    // would become 40, 280 and 30, with the same total.
    const lanes = w.periodFlows[id].W;
    w.periodFlows[id].W = [lanes[0], lanes[1] + lanes[2], lanes[3]];
  }
  const shown = w.periods.map((p) => phasesIn(w, p).list.map(({ time }) => time));
  writePeriods(entry, w);
  qvSyncPeriodsToSchemes(entry);
  const plans = entry.periods!.map((period) => planOfPeriod(entry, period)!);
  // The greens are solved again from the snapshot saved with each plan, not read from the plan, so
  // the snapshot must hold all that the timing rests on.
  expect(plans.map(({ snapshot }) => solveAsSet(snapshot!).phases.map(({ time }) => time))).toEqual(shown);
  expect(plans.find(({ name }) => name === DAY)!.C).toBe(111);
  expect(entry.periods!.some(({ outdated }) => outdated)).toBe(false);
});

test("a lane's flow is one period's, and its saturation flow that of periods which reckoned with another", () => {
  const entry = junction();
  periodOf(entry, DAY).timing!.satFlow = 1800;
  const design = designOfPeriod(entry, periodOf(entry, MORNING))!;
  // The lane gets as its own the very saturation flow that the morning reckons with, so nothing
  // changes for periods with that same figure. For DAY the lane goes from 1800 to another one,
  // which outdates its plan. The flow of 600 is the morning's alone and must mark nobody else.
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
  // The plan did change, so the old one is put in its place; in all the rest, a mark, a new time
  // of issue or a touched flow would show.
  expect({ ...entry, plan: before.plan }).toEqual(before);
});

test('plans that were never saved with a design run on as they were', () => {
  const entry = junction();
  // Without a snapshot, a plan's design has to be worked out with the help of the entry, so a
  // change to the common design could alter what the plan runs.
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
  // With 4000 going straight on from N, the flow ratio reaches 1 or more, where no cycle can be
  // calculated.
  editPeriod(entry, period, () => setMovementFlow(entry, period, 'N', 'T', 4000));
  expect(savePeriods(entry).untimed).toEqual(['「早高峰」总流量比 Y≥1，无法计算配时']);
  expect(planOfPeriod(entry, period)).toEqual({ ...plan, flowTotal: expect.any(Number) });
  expect(archPeriodArmMoves(entry, period, 'N').T).toBe(4000);
  // One that never had a plan gets none, until somebody fixes its cycle.
  entry.schemes = entry.schemes!.filter(({ name }) => name !== MORNING);
  expect(savePeriods(entry).planned).toBe(3);
  // A cycle chosen by hand doesn't have to be calculated from the flow ratio, so the same 4000 now
  // yields a plan.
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
  // Flows are stored by approach number, here both by movement (`c0.T`) and for a whole approach
  // (`c3`); both kinds of key have to be renumbered.
  entry.periodFlow = { [second.name]: { 'c0.T': 10, 'c1.T': 11, 'c2.T': 12, c3: 130 } };
  const phases = [0, 1, 2, 3].map((i) => ({ k: 's_thru', dir: `c${i}`, time: 20 + i }));
  Object.assign(third, { phaseMode: 'custom', customPhases: phases });
  const own = designOfPeriod(entry, third)!;
  writePeriod(entry, third, own, solveAsSet(own));
  const s = designOfPeriod(entry, first)!;
  // Removing c1 moves the later ones down: c2 becomes c1 and c3 becomes c2. The copy added at 45
  // degrees goes to the end as c3, and isn't taken for the old c1.
  removeApproach(s, 'c1');
  addApproach(s, { ...structuredClone(carms[1]), ang: 45 });
  writePeriod(entry, first, s, solveAsSet(s));
  // The 11 of the removed c1 is gone, 12 has moved from c2.T to c1.T, and 130 from c3 to c2.
  expect(entry.periodFlow[second.name]).toEqual({ 'c0.T': 10, 'c1.T': 12, c2: 130 });
  const released = (list: { dir?: string; time: number }[]) =>
    list.map(({ dir, time }) => `${dir} ${time}`).join();
  // The new approach would never get green.
  expect(third).toMatchObject({ phaseMode: 'auto', outdated: true });
  // Its plan runs on until it is saved: the approach that has gone has green under a number that none bears.
  const plan3 = solveAsSet(structuredClone(planOfPeriod(entry, third)!.snapshot!));
  // The phases of 22 and 23 have moved down to c1 and c2 with their approaches, while the 21 of
  // the removed one stands under c4, one past the numbers in use, c0 to c3.
  expect(released(plan3.phases)).toBe('c0 20,c4 21,c1 22,c2 23');
  expect(entry.periodFlow[first.name]).toMatchObject({ 'c1.T': 102, 'c2.T': 103, 'c3.T': 101 });
});

test('approaches come, go and are named, and each keeps its flows, its phase and its green', () => {
  laneStep.install();
  define({ archWizRender: () => undefined });
  for (let seed = 1; seed <= 12; seed++) {
    const { entry, given } = fork();
    const random = randomOf(seed * 7919);
    // Goes to false once and stays there for the seed: phases lost to a new approach don't come
    // back when that approach is removed.
    let hasPhases = true;
    // An approach's number changes whenever one before it goes, so it is looked up by the width of
    // its road, which stays with it.
    const refOf = (s: SpotDesign, width: number) =>
      `c${s.carms!.findIndex(({ crossLen }) => crossLen === width)}`;
    const edit = (s: SpotDesign): void => {
      const width = pick(random, [...given.keys()].slice(1));
      if (random(2))
        editApproaches(s, () =>
          Object.assign(spotArmRef(s, refOf(s, width))!, { name: pick(random, ['甲路', '乙路']) }),
        );
      else if (random(2) || given.size < 4) {
        // One more than the widest there is, so no two approaches share a width at the same time,
        // though one that was freed may be used again. A removal needs at least four approaches,
        // here and in the wizard, so three always remain.
        const crossLen = Math.max(...given.keys()) + 1;
        addApproach(s, { ang: 10 * crossLen, name: '', crossLen, lanes: lanes(['straight', 500]) });
        given.set(crossLen, { flows: [500, 500, 500, 500] });
      } else {
        removeApproach(s, refOf(s, width));
        given.delete(width);
      }
    };
    for (let step = 0; step < 25; step++) {
      const act = random(3);
      const period = pick(random, entry.periods!);
      if (act === 0) {
        const w = wizardOf(entry, '单点优化');
        setWizard(w);
        const width = [...given.keys()].at(-1)!;
        if (given.size > 3) {
          qv.archWizArmDel(refOf(w.design, width));
          given.delete(width);
        }
        writePeriods(entry, w);
      } else {
        const s = act === 1 ? designOfPeriod(entry, period)! : structuredClone(entry.plan!);
        // One to three edits go into a single save, so renumberings pile up: with c1 removed
        // twice, the former c3 is c1.
        for (let i = random(3); i >= 0; i--) edit(s);
        // A second time changes nothing.
        for (const _ of [1, 2])
          if (act === 1) writePeriod(entry, period, s, solveAsSet(s));
          else takeLanes(entry, s);
      }
      // Those of the period's own leave a new approach without green.
      if ([...given.values()].some(({ time }) => !time)) hasPhases = false;
      const { plan, periods = [] } = entry;
      const found = plan!.carms!.map(({ crossLen }, i) => {
        const flows = periods.map((own) => archPeriodArmMoves(entry, own, `c${i}`).T);
        const { time } = periods[2].customPhases?.find(({ dir }) => dir === `c${i}`) ?? {};
        const green = plan!.__manualGreen?.[approachPhaseName(plan, `c${i}`)];
        return [crossLen, { flows, time, green: given.get(crossLen)?.green && green }];
      });
      // toEqual takes a key that is undefined for one that is missing, so new approaches match
      // without a time or green in `given`.
      expect(Object.fromEntries(found), `seed ${seed}, step ${step}`).toEqual(
        Object.fromEntries(
          [...given].map(([width, own]) => [width, { ...own, ...(!hasPhases && { time: undefined }) }]),
        ),
      );
    }
  }
});

test('roads come and go, and what a period runs once it has been saved lets no paths cross', () => {
  const shapes = ['cross', 'T_north', 'T_east', 'custom'] as const;
  for (let seed = 1; seed <= 12; seed++) {
    const entry = junction();
    const random = randomOf(seed * 7919);
    for (let step = 0; step < 25; step++) {
      const period = pick(random, entry.periods!);
      const s = designOfPeriod(entry, period)!;
      const own = ['ew_str', 'ew_left', 'ns_perm'].map((k) => ({ k, time: 25 }));
      // These phases are taken if they fit the design as opened. The road changes its shape
      // afterwards, so they may no longer fit when the period is written.
      if (!random(3) && !whyUnfit(s, own)) s.__archCustomPhases = own;
      s.type = pick(random, shapes);
      if (s.type === 'custom' && s.carms?.length && random(2)) removeApproach(s, 'c1');
      else if (s.type === 'custom')
        for (const ang of [0, 180, 90, 270, 45].slice(0, 2 + random(4)))
          if (!s.carms?.some((arm) => arm.ang === ang))
            addApproach(s, {
              ang,
              name: `${ang}`,
              crossLen: 20,
              lanes: lanes(['left', 90], ['straight', 200]),
            });
      closeRoad(s);
      writePeriod(entry, period, s, solveAsSet(s));
      if (random(2)) savePeriods(entry, new Set(entry.periods!.map(({ name }) => name)));
      // A marked period still runs a plan made for the road as it was, so it can't be held to the
      // present one.
      for (const own of entry.periods!.filter(({ outdated }) => !outdated)) {
        const { phases } = solveAsSet(structuredClone(planOfPeriod(entry, own)!.snapshot!));
        // The phases come from the plan's snapshot but the paths from the design as it is now, so
        // a plan that no longer fits the road is caught.
        expect(crossingPaths(designOfPeriod(entry, own)!, phases), `seed ${seed}, step ${step}`).toEqual([]);
      }
    }
  }
});

test.each(['wizard', 'design page'])(
  'an approach that comes back has its flows in every period: %s',
  (way) => {
    const entry = junction();
    const flows = () => entry.periods!.map((period) => archPeriodArmMoves(entry, period, 'N'));
    const before = flows();
    const drawAs = (type: SpotDesign['type']): void => {
      const w = wizardOf(entry, '单点优化');
      const s = way === 'wizard' ? w.design : designOfPeriod(entry, periodOf(entry, DAY))!;
      s.type = type;
      closeRoad(s);
      if (way === 'wizard') writePeriods(entry, w);
      else writePeriod(entry, periodOf(entry, DAY), s, solveAsSet(s));
      // Saved while the approach is away as well, so its flows have to outlast a full save, not
      // just the change of type.
      savePeriods(entry);
    };
    drawAs('T_south');
    drawAs('cross');
    expect(flows()).toEqual(before);
  },
);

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
  // Besides the period's own plan, there is now a second one with its name and hours, and one made
  // by hand for the same hours. The save has to drop `double` and keep `own`.
  entry.schemes!.push({ ...byHand, id: 'double', name: '早高峰（单点优化）', fromNew: false }, byHand);
  // The pin points at the plan that is about to go, so it has to move to the one that stays.
  entry.manualScheme = { key: 'double' } as ArchiveEntry['manualScheme'];
  // Flows are filed under the period's name, so a rename has to carry them along; there and back,
  // the period must still find its plan.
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
