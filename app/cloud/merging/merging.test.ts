/** Two machines have worked on one junction, or one arterial, since both had the same. */
import { expect, test } from 'vitest';
import { archPeriodArmMoves, setMovementFlow } from '../../archive/periods/flows.ts';
import { addPeriod, removePeriod, renamePeriod } from '../../archive/periods/period-edits.ts';
import { designOfPeriod, planOfPeriod } from '../../archive/periods/period-plan.ts';
import { archiveEntryPeriods, newPeriod } from '../../archive/periods/periods.ts';
import {
  isOwnScheme,
  putOwnScheme,
  qvEnsureAllDayScheme,
  removeScheme,
  schemeTiming,
} from '../../archive/schemes/period-schemes.ts';
import { designOfScheme } from '../../archive/schemes/scheme-design.ts';
import { issueTo } from '../../archive/sync/arterial-scheme.ts';
import { tiePlans } from '../../archive/sync/filed-plans.ts';
import { completeRecord } from '../../archive/sync/line-timing.ts';
import {
  editCommon,
  editPeriod,
  savePeriods,
  takeLanes,
  writePeriod,
  writeScheme,
} from '../../archive/sync/period-write-back.ts';
import {
  ACTS,
  fork,
  givenTo,
  junction,
  lanes,
  pick,
  randomOf,
} from '../../archive/sync/random-periods.testing.ts';
import { qvScaleTimesToC } from '../../core/engine/scaling.ts';
import { addApproach, editApproaches, removeApproach } from '../../core/junction/approaches.ts';
import { whyUnfit } from '../../core/junction/phases-fit.ts';
import { nameApproaches } from '../../core/junction/road-names.ts';
import { solveAsSet } from '../../core/junction/suggested-greens.ts';
import type { ArchiveEntry, ArchivePeriod, LineSyncRecord } from '../../core/model/archive.ts';
import { setDirections } from '../../core/model/course.ts';
import { junctionKey, keepKey } from '../../core/model/identity.ts';
import { removeJunction, reverseJunctions } from '../../core/model/junction-list.ts';
import type { Intersection, Line } from '../../core/model/line.ts';
import { defaultPhases } from '../../core/model/line-model.ts';
import { soundEntries } from '../../core/model/sound-archive.ts';
import type { SpotDesign } from '../../core/model/spot.ts';
import { markOf } from '../work/objects.ts';
import { mergeObjects } from './index.ts';

/** Whichever machine brings them together, `late` is the later one, and the result is the same. */
function merge<T extends object>(kind: string, base: T, early: T, late: T): T {
  // On the later machine its own state is `mine` and is preferred, on the earlier one the same
  // state is `theirs` and is still preferred. Swapping the sides and `prefers` together keeps the
  // question the same, so a merge that leaned on the words mine and theirs would fail here before
  // a test looks at its content.
  const merged = mergeObjects(`${kind}|1`, { base, mine: late, theirs: early, prefers: 'mine' }).doc;
  expect(mergeObjects(`${kind}|1`, { base, mine: early, theirs: late, prefers: 'theirs' }).doc).toEqual(
    merged,
  );
  return merged as T;
}

/** As it comes from the service. */
const read = (entry: ArchiveEntry): ArchiveEntry => soundEntries([JSON.parse(JSON.stringify(entry))])[0];

/**
 * Gathers what belongs to one period from its three places: the period itself, the flows filed
 * under its name, and the plan that is found for it. The clone detaches the result from the entry.
 * With `active` set to true on both sides of a comparison, a plan that differs only there counts
 * as equal.
 */
const stateOf = (entry: ArchiveEntry, name: string): unknown => {
  const period = entry.periods!.find((own) => own.name === name)!;
  // Whether it is in force, while an arterial has issued another for the same hours, is another matter.
  return structuredClone([period, entry.periodFlow![name], { ...planOfPeriod(entry, period), active: true }]);
};

test('each period is as it was typed, on whichever machine', () => {
  // Seeds make a failure repeatable: the same seed gives the same pair of periods and the same
  // edits, and `where` prints it. Both machines draw from one generator in turn, so an extra draw
  // for the first changes what the second does.
  for (let seed = 1; seed <= 40; seed++) {
    const random = randomOf(seed * 7919);
    const base = read(junction());
    const names = base.periods!.map(({ name }) => name);
    const [first, second] = [random(4), random(4)];
    const [early, late] = [first, second].map((i) => {
      const entry = structuredClone(base);
      // One random act is applied to the chosen period of a clone, so `base` stays as the common
      // ancestor. Reading the entry back afterwards means that the merge gets what would have
      // travelled through JSON, without properties that are undefined.
      pick(random, ACTS)(entry, entry.periods![i], random);
      return read(entry);
    });
    const merged = merge('point', base, early, late);
    const where = `seed ${seed}, periods ${first} and ${second}`;
    for (const [i, name] of names.entries()) {
      // If both machines worked on the same period, neither side's state need survive whole, so it
      // is left to the flow by flow check further down. The other periods are still compared here,
      // and must be as in `base`.
      if (first === second && i === first) continue;
      // A period comes from the one machine that changed it. With `first` 0 and `second` 2, period
      // 0 must equal the early entry's, period 2 the late one's, and periods 1 and 3 those of the
      // base.
      const source = i === second ? late : i === first ? early : base;
      expect(stateOf(merged, name), where).toEqual(stateOf(source, name));
    }
    if (first !== second) continue;
    // What was typed on one machine stays typed, and the last plan runs on until somebody saves the period.
    const period = merged.periods![first];
    // All four states are read through `givenTo` at the same index. That holds only while the acts
    // leave the periods where they stand in the list.
    const [was, one, other, now] = [base, early, late, merged].map((entry) =>
      givenTo(entry, entry.periods![first]),
    );
    // The three-way rule for a single flow: the later value counts if it differs from the base,
    // otherwise the earlier one does. From 10, with 20 early and 10 late, comes 20; with 20 early
    // and 30 late comes 30. Comparing the JSON text also works for flows that are objects or
    // absent.
    for (const ref of Object.keys(was.flows)) {
      const [before, a, b] = [was, one, other].map(({ flows }) => JSON.stringify(flows[ref]));
      expect(JSON.stringify(now.flows[ref]), where).toBe(b === before ? a : b);
    }
    const plan = planOfPeriod(merged, period)!;
    // The plan has to be one side's as a whole. Phases of one machine beside the cycle of the
    // other would be a timing that nobody has solved, even if each value by itself came from
    // somewhere.
    expect(
      [early, late].map((entry) => planOfPeriod(entry, entry.periods![first])),
      where,
    ).toContainEqual(plan);
    // A period that is marked as outdated may hold phases that no longer fit its plan. Without the
    // mark they have to add up to the plan's cycle, which would fail if phases and plan were taken
    // from different sides.
    if (!period.outdated)
      expect(
        period.optPhases!.reduce((sum, { time }) => sum + time, 0),
        where,
      ).toBe(plan.C);
  }
});

/**
 * The phases add up to the cycle, 60 + 40 = 100. `savedAt` and `solutionAt` start out equal, so a
 * test that needs a record solved at another time than it was saved overrides one of them
 * afterwards.
 */
const record = (savedAt: string, offset: number): LineSyncRecord => ({
  ...{ savedAt, solutionAt: savedAt, C: 100, line: '甲路', lineName: '甲路', offset, base: 7 },
  phases: [
    { k: 'ew_str', time: 60, coord: true },
    { k: 'ns_str', time: 40, coord: false },
  ],
});

test('a period that gets another name on one machine, and flows on the other, is one period with both', () => {
  const base = read(junction());
  // Three machines start from the same base: one renames the second period, one types a flow for
  // it, and one adds a period of its own that gets the same new name.
  const [renamed, typed, added] = [0, 1, 2].map(() => structuredClone(base));
  expect(renamePeriod(renamed, renamed.periods![1], '午间')).toBe(true);
  editPeriod(typed, typed.periods![1], () => setMovementFlow(typed, typed.periods![1], 'N', 'T', 333));
  for (const [early, late] of [
    [renamed, typed],
    [typed, renamed],
  ]) {
    const merged = merge('point', base, read(early), read(late));
    const period = merged.periods![1];
    // Flows are filed under the period's name, so a rename has to move them too. The comparison of
    // the sorted keys fails if flows stay behind under the old name, or if the renamed period has
    // none.
    expect(merged.periods!.map(({ name }) => name)).toEqual(renamed.periods!.map(({ name }) => name));
    expect(Object.keys(merged.periodFlow!).sort()).toEqual(merged.periods!.map(({ name }) => name).sort());
    expect(archPeriodArmMoves(merged, period, 'N').T).toBe(333);
    expect(planOfPeriod(merged, period)?.name).toBe('午间');
  }
  // Somebody has meant another one by that name: both stay, each with its flows.
  renamePeriod(added, addPeriod(added), '午间');
  // The flow is put directly under the new name, so that 77 tells this period from the renamed
  // one, which still carries the base's flow.
  added.periodFlow!.午间 = { 'N.T': 77 };
  // The renamed entry is the earlier one and keeps the name; the later one's added period is
  // numbered （2）. The base's periods and the added one make five.
  const both = merge('point', base, read(renamed), read(added));
  const flows = both.periods!.map((period) => [period.name, archPeriodArmMoves(both, period, 'N').T]);
  const was = archPeriodArmMoves(base, base.periods![1], 'N').T;
  expect(flows).toHaveLength(5);
  expect(flows).toEqual(
    expect.arrayContaining([
      ['午间', was],
      ['午间（2）', 77],
    ]),
  );
});

// The order of the two sides must not matter here: the loop merges them both ways round, and the
// mark with the later time has to win even when it comes from the machine that counts as the
// earlier.
test('of two machines, the one on which traffic was typed last tells by what the junction is judged', () => {
  const base = read(junction());
  const [ofPeriods, ofDesign] = [base, base].map((entry) => structuredClone(entry));
  setMovementFlow(ofPeriods, ofPeriods.periods![3], 'N', 'T', 900);
  ofPeriods.typedLast = { for: 'periods', at: '2026/12/24 10:00:00' };
  ofDesign.plan!.arms.N.lanes[1].q = 800;
  // The hour has one digit on purpose. Compared as text, 9:30:00 would come after 10:00:00,
  // because 9 sorts behind 1; only a comparison as times finds that the periods were typed last.
  ofDesign.typedLast = { for: 'design', at: '2026/12/24 9:30:00' };
  for (const [early, late] of [
    [ofPeriods, ofDesign],
    [ofDesign, ofPeriods],
  ])
    expect(merge('point', base, early, late).typedLast).toEqual(ofPeriods.typedLast);
});

test('two periods that are added under one name on two machines both stay, unless they are for the same hours', () => {
  const base = read(junction());
  // Adds one period with given hours and a northern through flow. The edit runs inside
  // `editPeriod`, and `savePeriods` follows it, so that the period has a plan whose start can be
  // compared as well.
  const add = (start: string, end: string, flow: number) => {
    const entry = structuredClone(base);
    const period = addPeriod(entry);
    editPeriod(entry, period, () => {
      Object.assign(period, { start, end });
      setMovementFlow(entry, period, 'N', 'T', flow);
    });
    savePeriods(entry);
    return read(entry);
  };
  const early = add('10:00', '12:00', 111);
  // Picks the added periods by the start of their name, so a numbered one is found too. The start
  // of the plan stands beside that of the period: after a rename by the merge each must still lead
  // to its own plan.
  const added = ({ periods, ...entry }: ArchiveEntry) =>
    periods!
      .filter(({ name }) => name.startsWith('新时段'))
      .map((p) => [p.name, p.start, archPeriodArmMoves(entry, p, 'N').T, planOfPeriod(entry, p)?.start])
      .sort();
  // The hours differ, so these are two periods that happen to share a default name. The later one
  // gets the number, and its flow of 222 goes with it.
  expect(added(merge('point', base, early, add('20:00', '22:00', 222)))).toEqual([
    ['新时段', '10:00', 111, '10:00'],
    ['新时段（2）', '20:00', 222, '20:00'],
  ]);
  // For the same hours it is one period entered twice. A single one remains, with 222 from the
  // later machine instead of 111.
  expect(added(merge('point', base, early, add('10:00', '12:00', 222)))).toEqual([
    ['新时段', '10:00', 222, '10:00'],
  ]);
});

test('where each machine deletes the periods that the other keeps, the later one keeps its own', () => {
  const base = read(junction());
  // Starting at 0, the early machine removes the first two periods; starting at 2, the late one
  // removes the next two. If the merge simply applied the deletions of both, no period would be
  // left.
  const [early, late] = [0, 2].map((from) => {
    const entry = structuredClone(base);
    // The names come from the untouched base, and the index is looked up anew each time, because
    // every removal moves the periods behind it forward by one.
    for (const period of base.periods!.slice(from, from + 2))
      removePeriod(
        entry,
        entry.periods!.findIndex(({ name }) => name === period.name),
      );
    savePeriods(entry);
    return read(entry);
  });
  const merged = merge('point', base, early, late);
  expect(merged.periods).toEqual(late.periods);
  for (const { name } of late.periods!) expect(stateOf(merged, name)).toEqual(stateOf(late, name));
});

test('the usual periods of a junction, which both machines have filled in, are the same ones', () => {
  // Without periods, flows and schemes the entry is one for which the usual periods have yet to be
  // filled in. Each machine does that by itself, so the base has nothing by which the merge could
  // tell that they are the same.
  const { periods, periodFlow, schemes, ...bare } = junction();
  const base = read(bare);
  const [renamed, removed] = [0, 1].map(() => structuredClone(base));
  renamePeriod(renamed, archiveEntryPeriods(renamed)[0], '早市');
  archiveEntryPeriods(removed);
  // Index 3 is the last of the usual periods. One rename and one removal must leave three: with
  // the two sets taken for different ones, the untouched periods would turn up twice or the
  // removed one would come back.
  removePeriod(removed, 3);
  for (const [early, late] of [
    [renamed, removed],
    [removed, renamed],
  ])
    expect(merge('point', base, read(early), read(late)).periods!.map(({ name }) => name)).toEqual([
      '早市',
      '平峰',
      '晚高峰',
    ]);
});

test('plans that were filed on one machine stay beside what was filed or entered on another', () => {
  const { periods, periodFlow, schemes, ...rest } = junction();
  const base = read({ ...rest, schemes: [] });
  // Files one plan for each name, an hour apiece from midnight. The flow of the first northern
  // lane is 100 + name length + position, so `filing('夜间', '施工')` gives 102 and 103, and a plan
  // can be recognised by it later.
  const filing = (...names: string[]): ArchiveEntry => {
    const entry = structuredClone(base);
    for (const [i, name] of names.entries()) {
      const design = structuredClone(entry.plan!);
      design.arms.N.lanes[0].q = 100 + name.length + i;
      const timing = schemeTiming(design, solveAsSet(design));
      const window = { name, start: `0${i}:00`, end: `0${i + 1}:00` };
      // The id contains all names of the call, so two calls with different names never share an
      // id. `tiePlans` runs after each plan is added, as if each had been filed on its own.
      entry.schemes!.push({ ...timing, ...window, id: `SC_${names}_${i}`, fromNew: true, source: 'self' });
      tiePlans(entry);
    }
    return entry;
  };
  // Here the usual periods are filled in and a flow is typed for the second of them only. The rest
  // stay empty, which decides whether they may give way to a filed plan of the same name.
  const entered = structuredClone(base);
  const [, noon] = archiveEntryPeriods(entered);
  editPeriod(entered, noon, () => setMovementFlow(entered, noon, 'N', 'T', 333));
  savePeriods(entered);
  const removed = structuredClone(base);
  archiveEntryPeriods(removed);
  removePeriod(removed, 0);
  savePeriods(removed);
  const wholeDay = structuredClone(base);
  // A list with a single period of its own, in place of the usual ones. It has to stay as it is,
  // beside what the other machine has filed.
  wholeDay.periods = [{ ...newPeriod('全天'), id: 'x' }];
  // Reduces an entry to two sorted lists, its periods and its filed plans, each as name and start.
  // Sorting leaves the order in the list out of the comparison; the start tells a filed period
  // from a usual one of the same name, such as 夜间 at 00:00 and at 19:00.
  const dayOf = ({ periods, schemes }: ArchiveEntry) => [
    periods!.map(({ name, start }) => `${name} ${start}`).toSorted(),
    schemes!
      .filter(({ fromNew }) => fromNew)
      .map(({ name, start }) => `${name} ${start}`)
      .toSorted(),
  ];
  // Each row holds two machines, then the periods and the filed plans that are expected. In the
  // last row the usual 夜间 at 19:00 is empty and gives way to the filed one at 00:00, while the
  // other usual periods stay.
  for (const [one, other, days, plans] of [
    [filing('夜间'), filing('早高峰'), ['夜间 00:00', '早高峰 00:00'], ['夜间 00:00', '早高峰 00:00']],
    [
      filing('早高峰'),
      removed,
      ['早高峰 00:00', '平峰 09:00', '晚高峰 17:00', '夜间 19:00'],
      ['早高峰 00:00'],
    ],
    [filing('夜间'), wholeDay, ['全天 00:00', '夜间 00:00'], ['夜间 00:00']],
    [
      filing('夜间', '施工'),
      entered,
      ['夜间 00:00', '平峰 09:00', '施工 01:00', '早高峰 07:00', '晚高峰 17:00'],
      ['夜间 00:00', '施工 01:00'],
    ],
  ] as const)
    for (const [early, late] of [
      [one, other],
      [other, one],
    ]) {
      const merged = merge('point', base, read(early), read(late));
      expect(dayOf(merged)).toEqual([days.toSorted(), plans.toSorted()]);
      // Whatever flows a side had under a name must be found again under that name.
      // `toMatchObject` allows the merged period to have more than that, but not to lose or change
      // a value.
      for (const side of [one, other])
        for (const [name, flows] of Object.entries(side.periodFlow ?? {}))
          expect(merged.periodFlow![name], name).toMatchObject(flows);
    }

  // A period that gives way to a plan where it is empty stays where traffic was entered for it.
  const busy = filing('平峰');
  for (const [early, late] of [
    [busy, entered],
    [entered, busy],
  ]) {
    // Both sides have traffic for 平峰, so neither gives way. The filed one shows 102 to the left,
    // which is 100 + 2 + 0, and the entered one has its 333 straight on. Names are matched by
    // their start since one of them may be numbered.
    const merged = merge('point', base, read(early), read(late));
    const named = merged.periods!.filter(({ name }) => name.startsWith('平峰'));
    const flows = named.map((period) => archPeriodArmMoves(merged, period, 'N'));
    expect(flows.map(({ L, T }) => `${L} ${T}`).sort()).toEqual(['102 220', '60 333']);
  }
});

test('two machines that count one peak once more file two plans', () => {
  const base = read(junction());
  // The two counts have the same name and hours and differ in flow and id. Unlike periods that are
  // added by hand for the same hours, neither count replaces the other.
  const [early, late] = [101, 102].map((flow) => {
    const entry = structuredClone(base);
    const design = structuredClone(entry.plan!);
    design.arms.N.lanes[0].q = flow;
    const timing = schemeTiming(design, solveAsSet(design));
    const window = { name: '早高峰', start: '07:00', end: '09:00' };
    entry.schemes!.push({ ...timing, ...window, id: `SC${flow}_N`, fromNew: true, source: 'self' });
    tiePlans(entry);
    return read(entry);
  });
  const merged = merge('point', base, early, late);
  // Cutting off as many periods as the base had leaves the ones that came with the plans. Both the
  // flows and the ids are checked, so that a period tied to the other count's plan would be
  // noticed.
  const added = merged.periods!.slice(base.periods!.length);
  expect(added.map((period) => archPeriodArmMoves(merged, period, 'N').L).toSorted()).toEqual([101, 102]);
  expect(added.map((period) => planOfPeriod(merged, period)?.id).toSorted()).toEqual(['SC101_N', 'SC102_N']);
});

test('the only plan that was filed stays deleted, also where another machine has timed the junction anew', () => {
  const { periods, periodFlow, schemes, ...rest } = junction();
  const filed = {
    ...schemeTiming(rest.plan!, solveAsSet(rest.plan!)),
    id: 'SC1_N',
    name: '试算',
    fromNew: true,
  };
  const base = read({ ...rest, schemes: [{ ...filed, start: '00:00', end: '23:59', source: 'self' }] });
  tiePlans(base);
  const [deleted, timed] = [structuredClone(base), structuredClone(base)];
  // The early and late roles are tried both ways. The deletion has to hold even if the new timing
  // is later, since that timing is the junction's own plan and does not touch the filed one.
  removeScheme(deleted, deleted.schemes![0]);
  putOwnScheme(timed, solveAsSet(timed.plan!));
  for (const [early, late] of [
    [deleted, timed],
    [timed, deleted],
  ]) {
    // With the filed plan its period goes as well, which leaves an empty list. The one scheme that
    // remains is the junction's own: a second `true`, or a `false`, would mean that the deleted
    // plan had come back.
    const merged = merge('point', base, read(early), read(late));
    expect([merged.periods, merged.schemes!.map(isOwnScheme)]).toEqual([[], [true]]);
  }
});

test('what two machines have entered for one approach stays, and the junction has one plan of its own', () => {
  const base = read(junction());
  // Both machines edit the same period and the same approach, but different values: the first the
  // left flow 11 and lane 0 with 21, the second the through flow 12 and lane 1 with 22, plus one
  // more lane.
  const [early, late] = [0, 1].map((i) => {
    const entry = structuredClone(base);
    const [period] = entry.periods!;
    editPeriod(entry, period, () => setMovementFlow(entry, period, 'N', i ? 'T' : 'L', 11 + i));
    editCommon(entry, () => {
      const { lanes } = entry.plan!.arms.N;
      lanes[i].q = 21 + i;
      if (i) lanes.push({ t: 'right', q: 30 });
    });
    putOwnScheme(entry, solveAsSet(entry.plan!));
    return read(entry);
  });
  const merged = merge('point', base, early, late);
  // Lane 0 keeps the early 21 though the late machine also changed the list of lanes and made it
  // longer. Lanes from index 2 on are the late side's, with the one that it added.
  expect(merged.plan!.arms.N.lanes.map(({ q }) => q)).toEqual([
    21,
    22,
    ...late.plan!.arms.N.lanes.slice(2).map(({ q }) => q),
  ]);
  expect(archPeriodArmMoves(merged, merged.periods![0], 'N')).toMatchObject({ L: 11, T: 12 });
  // Each side has solved its own scheme, so a plain union would give two.
  expect(merged.schemes!.filter(isOwnScheme)).toHaveLength(1);
});

test('the plan that a junction began with keeps the timing that it was given, beside one that comes from elsewhere', () => {
  const entry: ArchiveEntry = { id: '1', name: '甲', plan: junction().plan };
  qvEnsureAllDayScheme(entry);
  const base = read(entry);
  const [timed, longer] = [0, 1].map(() => structuredClone(base));
  // A fixed cycle of 111 makes the new timing easy to tell from the one that the all-day scheme
  // was given first. The plan from elsewhere has 77, and both must be there whichever machine is
  // later.
  const design = { ...designOfScheme(timed.schemes![0], timed)!, manualC: 111 };
  writeScheme(timed, timed.schemes![0], design, solveAsSet(design));
  longer.schemes!.push({ id: 'SC9_N', name: '早市', start: '05:00', end: '07:00', C: 77, fromNew: true });
  for (const [early, late] of [
    [timed, longer],
    [longer, timed],
  ])
    expect(merge('point', base, early, late).schemes!.map(({ C }) => C)).toEqual([111, 77]);
});

test('approaches that come and go on one machine take nothing from what is entered for others on another', () => {
  const { entry } = fork();
  const base = read(entry);
  const [MORNING, DAY] = base.periods!;
  const edited = (change: (s: SpotDesign) => void, period: ArchivePeriod) => {
    const entry = structuredClone(base);
    // The period is looked up by name in the clone. The one passed in belongs to `base`, and
    // writing to it would change the common ancestor for both sides.
    const own = entry.periods!.find(({ name }) => name === period.name)!;
    const s = designOfPeriod(entry, own)!;
    change(s);
    writePeriod(entry, own, s, solveAsSet(s));
    return read(entry);
  };
  // Removing `c1` moves the approaches behind it down by one, so the keys of this side and the
  // other no longer mean the same approaches. The merge has to follow the approaches themselves
  // and not their numbers.
  const drawn = edited((s) => {
    removeApproach(s, 'c1');
    addApproach(s, { ang: 300, name: '新路', crossLen: 25, lanes: lanes(['straight', 500]) });
  }, MORNING);
  const typed = edited((s) => {
    s.carms![3].lanes[0].q = 777;
    s.carms![0].lanes.push(...lanes(['right', 40]));
    editApproaches(s, () => Object.assign(s.carms![2], { name: '丙路' }));
  }, DAY);
  const merged = merge('point', base, drawn, typed);
  // The crossing lengths serve as marks: 21, 23 and 24 are the approaches that were there before,
  // 25 is the new one. The added lane of the first and the new name of 丙路 come from the other
  // machine.
  expect(
    merged.plan!.carms!.map(({ crossLen, name, lanes }) => `${crossLen}${name} ${lanes.length}`),
  ).toEqual([...['21 2', '23丙路 1', '24 1', '25新路 1']]);
  const flows = (period: ArchivePeriod) =>
    merged.plan!.carms!.map((_, i) => archPeriodArmMoves(merged, period, `c${i}`).T);
  // The 777 was typed for index 3 and now stands at index 2, because one approach before it is
  // gone. The new approach has its 500 in both periods, although it was drawn while the morning
  // was open.
  expect([MORNING, DAY].map(flows)).toEqual([
    [0, 20, 30, 500],
    [100, 120, 777, 500],
  ]);
  // Neither side has timed a period for all lanes that there are now.
  expect(merged.periods!.filter(({ outdated }) => outdated)).toHaveLength(4);
  // These greens are filed under names made from the approach, so they have to be filed anew after
  // the merge: 42 goes with the new name 丙路, and 43 belongs to the approach that is now the third.
  const { __manualGreen } = merged.plan!;
  expect(__manualGreen).toEqual({ 进口1通行: 40, 丙路通行: 42, 进口3通行: 43 });
});

test('of two approaches that are added in one direction on two machines, the later stays, and some of those deleted crosswise', () => {
  const base = read(fork().entry);
  const drawn = (change: (s: SpotDesign) => void) => {
    const entry = structuredClone(base);
    const [period] = entry.periods!;
    const s = designOfPeriod(entry, period)!;
    change(s);
    writePeriod(entry, period, s, solveAsSet(s));
    return read(entry);
  };
  const flows = (early: ArchiveEntry, late: ArchiveEntry) => {
    const merged = merge('point', base, early, late);
    const [period] = merged.periods!;
    return merged.plan!.carms!.map((_, i) => archPeriodArmMoves(merged, period, `c${i}`).T);
  };
  // The flows 500, 501 and 502 tell which machine an approach came from. The first two lie in the
  // same direction, 300, so only 501 of the later remains; 270 and 300 are two approaches, and
  // both stay.
  const [early, late, other] = [300, 300, 270].map((ang, i) =>
    drawn((s) => addApproach(s, { ang, name: '', crossLen: 25, lanes: lanes(['straight', 500 + i]) })),
  );
  expect(flows(early, late)).toEqual([0, 10, 20, 30, 501]);
  expect(flows(early, other)).toEqual([0, 10, 20, 30, 502, 500]);
  const [first, last] = [0, 2].map((at) =>
    drawn((s) => {
      // The same key is removed twice, because the next approach moves into its place. With `at` 0
      // this takes the first two approaches, with `at` 2 the last two, so that the two machines
      // together delete all four.
      for (let n = 0; n < 2; n++) removeApproach(s, `c${at}`);
    }),
  );
  expect(flows(first, last)).toEqual([0, 10]);
});

test('a road that one machine closes or opens is so on both, and what was typed for the others stays', () => {
  const base = read(junction());
  // `takeLanes` passes the new type on to the whole entry, and the junction's own scheme is solved
  // again after it, so that it has phases for the roads that are open now.
  const draw = (from: ArchiveEntry, type: SpotDesign['type']) => {
    const entry = structuredClone(from);
    takeLanes(entry, { ...entry.plan!, type });
    putOwnScheme(entry, solveAsSet(entry.plan!));
    return read(entry);
  };
  const type = (from: ArchiveEntry, flow: number) => {
    const entry = structuredClone(from);
    const [morning] = entry.periods!;
    editPeriod(entry, morning, () => setMovementFlow(entry, morning, 'E', 'T', flow));
    entry.plan!.arms.N.lanes[0].q = flow;
    putOwnScheme(entry, solveAsSet(entry.plan!));
    return read(entry);
  };
  const closed = draw(base, 'T_north');
  // The first column is the common ancestor. The road is closed by the earlier machine, then by
  // the later one, and in the last row it is opened again from a closed state. The flow of 444 for
  // the eastern approach must survive in each.
  for (const [from, early, late] of [
    [base, closed, type(base, 444)],
    [base, type(base, 444), closed],
    [closed, draw(closed, 'cross'), type(closed, 444)],
  ]) {
    const merged = merge('point', from, early, late);
    expect(merged.plan!.type).toBe(from === base ? 'T_north' : 'cross');
    expect(archPeriodArmMoves(merged, merged.periods![0], 'E').T).toBe(444);
    // Every road gets green in the junction's own plan.
    const runs = designOfScheme(merged.schemes!.find(isOwnScheme)!, merged)!;
    // The merged scheme is solved on its own design and then held against the merged roads. An
    // empty answer means that the phases fit; those of the side with the other roads would not.
    expect(whyUnfit(merged.plan!, solveAsSet(runs).phases)).toBe('');
  }
});

test('flows that were typed outlive an arterial that is optimised elsewhere, and lanes bring their periods up to date', () => {
  const base = read(junction());
  const changed = (change: (entry: ArchiveEntry, morning: ArchivePeriod, day: ArchivePeriod) => void) => {
    const entry = structuredClone(base);
    change(entry, entry.periods![0], entry.periods![1]);
    return read(entry);
  };
  const typed = changed((entry, morning) => {
    editPeriod(entry, morning, () => setMovementFlow(entry, morning, 'N', 'T', 333));
    savePeriods(entry);
  });
  const [MORNING, DAY] = base.periods!.map(({ name }) => name);
  const solved = changed((entry) => {
    entry.linePhases = record('2026/5/1 08:00:00', 12);
    nameApproaches(entry.plan!, { name: '甲路', upDir: '东', downDir: '西' } as Line);
    const hours = { start: '07:00', end: '09:00', source: 'arterial', fromLine: '甲路' } as const;
    issueTo(entry, { ...hours, name: '甲路', C: 100, issuedAt: Date.now() });
  });
  const merged = merge('point', base, typed, solved);
  expect(archPeriodArmMoves(merged, merged.periods![0], 'N').T).toBe(333);
  // The arterial is the later machine's and was issued for 07:00 to 09:00, yet the morning keeps
  // its flows and its own plan. Only whether that plan is in force may differ, and `stateOf`
  // leaves this out.
  expect(stateOf(merged, MORNING)).toEqual(stateOf(typed, MORNING));
  expect(merged.linePhases).toEqual(solved.linePhases);
  expect(merged.schemes!.filter(({ source }) => source === 'arterial')).toHaveLength(1);

  // Issued on both sides for the same hours, an arterial has one plan there, as on one machine.
  const issuedAgain = structuredClone(solved);
  // Another id and an `issuedAt` one millisecond later stand for a second issue of the same
  // arterial. The merge cannot match the plans by id, only by what they are for, and the newer has
  // to remain.
  for (const plan of issuedAgain.schemes!)
    if (plan.source === 'arterial') Object.assign(plan, { id: 'again', issuedAt: plan.issuedAt! + 1 });
  const arterials = merge('point', base, solved, issuedAgain).schemes!.filter(
    ({ source }) => source === 'arterial',
  );
  expect(arterials.map(({ id, active }) => [id, active])).toEqual([['again', true]]);

  // Who has typed flows after optimising runs what the arterial was given last, as all its other junctions do.
  const typedLater = structuredClone(typed);
  // This record was solved at 07:00, an hour before the other, though it lies on the machine that
  // counts as later. The record goes by when it was solved, not by which machine saved last.
  typedLater.linePhases = record('2026/5/1 07:00:00', 5);
  expect(merge('point', base, solved, typedLater).linePhases).toEqual(solved.linePhases);

  // A junction that has left its arterial stays out of it, though that was renamed elsewhere.
  const adopted = structuredClone(solved);
  Object.assign(adopted.plan!, { linePhases: solved.linePhases, lineTimeMap: { ew_T: 30 } });
  const [left, renamed] = [structuredClone(adopted), structuredClone(adopted)];
  // The record is held on the entry and on its plan, and the times on the plan as well. All three
  // have to go together, or the junction would still be half in its arterial.
  for (const record of [left, left.plan!]) delete record.linePhases;
  delete left.plan!.lineTimeMap;
  for (const record of [renamed, renamed.plan!])
    record.linePhases = { ...solved.linePhases!, line: '乙路', lineName: '乙路' };
  renamed.plan!.lineTimeMap = { ew_T: 31 };
  for (const sides of [[left, renamed] as const, [renamed, left] as const]) {
    const { linePhases, plan } = merge('point', adopted, ...sides);
    expect([linePhases, plan!.linePhases, plan!.lineTimeMap]).toEqual([undefined, undefined, undefined]);
  }

  // Solved once more, with the same result, it has not edited them.
  const again = { ...record('2026/5/1 08:00:00', 12), solutionAt: '2026/5/2 09:00:00' };
  // The two records differ only in `solutionAt`. Once completed from the record that was there
  // before, the new one has to give the same mark, or a mere repeat would look like an edit to be
  // sent.
  expect(markOf({ ...solved, linePhases: completeRecord(again, solved.linePhases) })).toBe(
    markOf({ ...solved, linePhases: completeRecord(solved.linePhases!, null) }),
  );

  const widened = changed((entry, _, day) => {
    const design = designOfPeriod(entry, day)!;
    design.arms.E.lanes.push({ t: 'straight', q: 150 });
    writePeriod(entry, day, design, solveAsSet(design));
  });
  const both = merge('point', base, widened, typed);
  const closed = changed((entry) => editCommon(entry, () => Object.assign(entry.plan!, { type: 'T_north' })));
  expect(merge('point', base, closed, solved).plan!.type).toBe('T_north');
  expect(both.plan!.arms.E.lanes).toHaveLength(5);
  // The second period was written together with the new lane and is up to date. The others have
  // not been timed for five lanes, so they are marked, but the first still runs the plan that it
  // was saved with.
  expect(both.periods!.map(({ outdated }) => !!outdated)).toEqual([true, false, true, true]);
  expect(planOfPeriod(both, both.periods![0])).toEqual(planOfPeriod(typed, typed.periods![0]));
  expect(stateOf(both, DAY)).toEqual(stateOf(widened, DAY));
});

/**
 * The first junction has distance 0, because no way leads to it. Places lie 0.01° of latitude
 * apart, about 1112 m, which has nothing to do with the typed 400 m: an expected distance shows
 * whether it was measured or kept.
 */
const crossing = (name: string, i: number): Intersection => ({
  ...{ name, distance: i && 400, roadWidth: 30, outSpeed: 40, inSpeed: 40, lat: 31 + i / 100, lng: 121 },
  phases: defaultPhases(),
});
/** Somebody has added it, and typed a green. */
const timed = (name: string, i: number): Intersection => {
  // With 33 in place of the default time the phases count as set by somebody. Junctions from
  // `crossing` still have the default ones, which give way to anything that was set.
  const [phase, ...phases] = defaultPhases();
  return { ...crossing(name, i), id: name, phases: [{ ...phase, time: 33 }, ...phases] };
};
const arterial = (): Line =>
  ({
    ...{ id: '1', name: '甲路', city: '上海市', upDir: '北', downDir: '南', upSpeed: 40, downSpeed: 40 },
    ...{ adaptive: false, cycleMin: 60, cycleMax: 180, commonCycle: null, savedAt: '', solutionAt: '' },
    intersections: [...['A', 'B'].map(crossing), timed('C', 2)],
  }) as Line;

const moveTo = (it: Intersection, name: string, lat: number): void =>
  keepKey(it, junctionKey, () => Object.assign(it, { name, lat }));

/** From its other end. */
function turn(line: Line): void {
  // The list is reversed first, then the line is given its former `downDir` as the direction it
  // runs in. Both belong together: merging one without the other would leave names that point the
  // wrong way.
  reverseJunctions(line);
  setDirections(line, line.downDir);
}

/** Its last junction, set anew 45 m further. */
function putRight(line: Line): void {
  // Stands for a junction that was deleted and drawn again: new id, default phases, and no key in
  // common with the old one. Only its name and a place about 45 m off tell that it is the same,
  // and its way grows from 400 to 445.
  const [it] = line.intersections.splice(-1);
  line.intersections.push({ ...crossing(it.name, 2), id: 'new', lat: it.lat + 0.0004, distance: 445 });
}
function typeGreen(it: Intersection): void {
  it.phases[0].time = 44;
  // The copy is made after the green is set, so `typed` has the 44 as well. It is a clone, so that
  // scaling the phases later leaves what was typed as it is.
  it.typed = structuredClone(it.phases);
}

/**
 * The id follows from the time, so `h30` in a list of deleted plans means the one with `ts` 30. Of
 * 10, 25 and 30, cleared up to 20 and with `h30` deleted, only 25 is left.
 */
const snapshot = (ts: number) => ({ id: `h${ts}`, ts });

/**
 * Scales the phases in place and notes cycle and time of solving. The time is a parameter because
 * a solution from 08:00 must win over one from 07:00 that lies on the later machine, while that
 * machine's new name still stays.
 */
function optimised(line: Line, C: number, solutionAt: string): Line {
  for (const it of line.intersections) qvScaleTimesToC(it.phases, C);
  return Object.assign(line, { commonCycle: C, solutionAt });
}

test.each<
  [what: string, early: (line: Line) => void, late: (line: Line) => void, expected: (line: Line) => void]
>([
  [
    'a spacing, and the timing of a junction that is saved elsewhere',
    (line) => Object.assign(line.intersections[1], { distance: 512 }),
    (line) => Object.assign(line.intersections[1], { phases: [{ k: 'ns_str', time: 70 }] }),
    (line) => Object.assign(line.intersections[1], { distance: 512, phases: [{ k: 'ns_str', time: 70 }] }),
  ],
  [
    'a junction put between two, and one of them renamed and another way measured',
    (line) => {
      // The way is shortened before the new junction goes in, while index 2 is still C. The two
      // parts, 250 and 150, add up to the former 400.
      line.intersections[2].distance = 150;
      line.intersections.splice(2, 0, { ...crossing('D', 5), distance: 250 });
    },
    (line) => {
      line.intersections[0].roadWidth = 44;
      line.intersections[2].distance = 390;
    },
    (line) => {
      line.intersections[0].roadWidth = 44;
      // The 390 from the other machine is gone: it was measured from B to C, and with D between
      // them that way is no longer there. The width of the first road has nothing to do with the
      // ways and stays.
      line.intersections[2].distance = 150;
      line.intersections.splice(2, 0, { ...crossing('D', 5), distance: 250 });
    },
  ],
  [
    'the junctions that either side has added, where they lie, and none that one has removed',
    (line) => {
      line.intersections.pop();
      line.intersections[1].phases[0].time = 44;
      line.intersections.push({ ...crossing('E', 5), distance: 250 });
    },
    (line) => line.intersections.push({ ...crossing('D', 3), distance: 250 }),
    (line) => {
      // C is removed, so D takes over its way: 400 + 250 = 650. From D at 31.03 to E at 31.05 it
      // is 0.02° of latitude, about 2224 m, instead of the 250 that was entered from B.
      line.intersections.pop();
      line.intersections[1].phases[0].time = 44;
      line.intersections.push(
        { ...crossing('D', 3), distance: 650 },
        { ...crossing('E', 5), distance: 2224 },
      );
    },
  ],
  [
    'two junctions that were given one name, of which the later is numbered on',
    (line) => line.intersections.push({ ...crossing('路口4', 3), id: 'a', distance: 250 }),
    (line) => line.intersections.push({ ...crossing('路口4', 5), id: 'b', distance: 2474 }),
    (line) =>
      line.intersections.push(
        { ...crossing('路口4', 3), id: 'a', distance: 250 },
        { ...crossing('路口5', 5), id: 'b', distance: 2224 },
      ),
  ],
  [
    'a junction that was laid again to put its place right, with the green typed and the junction added elsewhere',
    putRight,
    (line) => {
      typeGreen(line.intersections[2]);
      line.intersections.push({ ...crossing('D', 3), distance: 250 });
    },
    (line) => {
      // The junction keeps its old id and key, as `moveTo` does, and takes only the new place and
      // the distance of 445. Otherwise the green typed elsewhere would be lost with the default
      // phases of the new one.
      moveTo(line.intersections[2], 'C', 31.0204);
      typeGreen(line.intersections[2]);
      line.intersections[2].distance = 445;
      line.intersections.push({ ...crossing('D', 3), distance: 250 });
    },
  ],
  [
    'the same where it is laid again last, and a junction has gone elsewhere',
    (line) => {
      typeGreen(line.intersections[2]);
      removeJunction(line, 1);
    },
    putRight,
    (line) => {
      // The 445 is not expected here, because it was measured from B, which has gone. The edits
      // come before the removal, after which C would no longer stand at index 2.
      moveTo(line.intersections[2], 'C', 31.0204);
      typeGreen(line.intersections[2]);
      removeJunction(line, 1);
    },
  ],
  [
    'the way to a new junction, measured from where its neighbour was moved elsewhere',
    (line) => moveTo(line.intersections[2], 'C', 31.021),
    (line) => line.intersections.push({ ...crossing('D', 3), distance: 1112 }),
    (line) => {
      moveTo(line.intersections[2], 'C', 31.021);
      // D was 0.01° from C, or 1112 m. C has moved 0.001° towards it on the other machine, so
      // 0.009° remain, which is about 1001 m.
      line.intersections.push({ ...crossing('D', 3), distance: 1001 });
    },
  ],
  [
    'no plan of its history that was cleared or deleted, though the other machine has more',
    (line) => Object.assign(line, { history: [snapshot(30)], historyCleared: 20 }),
    (line) => Object.assign(line, { history: [10, 25].map(snapshot), historyDeleted: ['h30'], upSpeed: 50 }),
    (line) =>
      Object.assign(line, {
        ...{ history: [snapshot(25)], historyCleared: 20, historyDeleted: ['h30'], upSpeed: 50 },
      }),
  ],
  [
    'times that were typed for a junction, which has another name and another place elsewhere',
    (line) => Object.assign(line.intersections[1].phases[0], { time: 44 }),
    (line) => moveTo(line.intersections[1], 'X', 31.015),
    (line) => {
      // Name and place are from one side and the green from the other. That works only because the
      // key outlasts the move; by name or place alone the two would be different junctions.
      moveTo(line.intersections[1], 'X', 31.015);
      line.intersections[1].phases[0].time = 44;
    },
  ],
  [
    'spacings and speeds that were typed where nobody has added a junction, also when it is turned round',
    (line) => {
      line.intersections[1].distance = 512;
      Object.assign(line.intersections[0], { outSpeed: 55 });
    },
    (line) => {
      turn(line);
      line.intersections.push({ ...crossing('D', 5), distance: 250 });
    },
    (line) => {
      turn(line);
      line.intersections.push({ ...crossing('D', 5), distance: 250 });
      // Turned round, the list runs C, B, A, D. The way between A and B is now entered at A, index
      // 2, and what was the outward speed from A is its `inSpeed`, since the list goes the other
      // way.
      Object.assign(line.intersections[2], { distance: 512, inSpeed: 55 });
    },
  ],
  [
    'the order in which it was turned round, with a junction that was added before',
    turn,
    (line) => line.intersections.push({ ...crossing('D', 5), distance: 250 }),
    (line) => {
      // The junction is added first and turned with the rest, so D ends up at the front. The other
      // way round it would stand at the end, which neither machine had meant.
      line.intersections.push({ ...crossing('D', 5), distance: 250 });
      turn(line);
    },
  ],
  [
    'phases that were only scaled to a common cycle give way to those that were set',
    (line) => Object.assign(line.intersections[0].phases[0], { time: 55 }),
    (line) => {
      // `formerTime` keeps the time from before, and `scaledTime` equals `time`, which marks the
      // phase as scaled and not as typed. Without the two, 31 would count as set and win over the
      // 55.
      for (const { phases } of line.intersections)
        for (const phase of phases)
          Object.assign(phase, { formerTime: phase.time, time: 31, scaledTime: 31 });
      line.commonCycle = 124;
    },
    (line) => {
      // The first junction is left out: its 55 was set by somebody, so its scaled phases are
      // dropped as a whole and the base's remain beside the 55. The common cycle of 124 still
      // comes from the later machine.
      for (const { phases } of line.intersections.slice(1))
        for (const phase of phases)
          Object.assign(phase, { formerTime: phase.time, time: 31, scaledTime: 31 });
      line.intersections[0].phases[0].time = 55;
      line.commonCycle = 124;
    },
  ],
  [
    'the cycle and phases of its last optimising, whatever was edited since',
    (line) => optimised(line, 130, '2026/5/1 08:00:00'),
    (line) => Object.assign(optimised(line, 100, '2026/5/1 07:00:00'), { name: '乙路' }),
    (line) => Object.assign(optimised(line, 130, '2026/5/1 08:00:00'), { name: '乙路' }),
  ],
])('an arterial holds %s', (_, early, late, expected) => {
  // Each state is built from a fresh arterial, so none shares objects with another. `null` stands
  // for the base, for which `change?.` does nothing.
  const [base, ...others] = [null, early, late, expected].map((change) => {
    const line = arterial();
    change?.(line);
    return line;
  });
  const [one, other, both] = others;
  expect(merge('line', base, one, other)).toEqual(both);
});

test('a saved plan keeps every name that its junctions were given', () => {
  const base = {
    ...arterial(),
    id: 1,
    lineId: '1',
    name: '甲路 · 方案1',
    cycleTime: 100,
    offsets: [0, 12, 30],
  };
  // Each machine works on a clone, and both rename a different junction. The list of junctions
  // therefore differs from the base on both sides, and taking it whole from one would lose a name.
  const changed = (change: (plan: typeof base) => void) => {
    const plan = structuredClone(base);
    change(plan);
    return plan;
  };
  const early = changed(({ intersections }) => Object.assign(intersections[0], { name: 'X' }));
  const late = changed((plan) => Object.assign(plan.intersections[2], { name: 'Z' }));
  const merged = merge('plan', base, early, late);
  expect(merged.intersections.map(({ name }) => name)).toEqual(['X', 'B', 'Z']);
  // With the junctions emptied on both sides, everything else has to equal the base, offsets and
  // cycle time included: new names must not touch the timing of a saved plan.
  expect({ ...merged, intersections: [] }).toEqual({ ...base, intersections: [] });
});
