/*
 * Runs tellHurried and phasesOnLine over tables of junctions. The first test fills the shared
 * ledger with an entry for each case, has the junctions judged one at a time and compares the
 * messages caught on the way with the table. The second empties approaches of a default design,
 * has ownPhases time it and compares the phase keys that come out. The first table's cases share
 * one set of default arms, so its helpers build changed copies and never write to it.
 */
import { expect, test } from 'vitest';
import { spotDefault } from '../../core/junction/design.ts';
import { define } from '../../core/kit/registry.ts';
import type { ArchiveEntry } from '../../core/model/archive.ts';
import type { Heading, Intersection } from '../../core/model/line.ts';
import { DIR_OPPOSITE } from '../../core/model/phase-types.ts';
import type { Compass } from '../../core/model/spot.ts';
import { state } from '../../core/work/state.ts';
import { archivePeriodsDefault } from '../periods/periods.ts';
import { ownPhases, phasesOnLine, tellHurried } from './fitting-phases.ts';

const { arms } = spotDefault();
/**
 * Lanes from index `from` on lose their traffic: quiet(0) empties the approach, quiet(1) leaves
 * the first lane its flow. The lanes stay, so the road is still there to be crossed.
 */
const quiet = (from: number) => ({
  ...arms.N,
  lanes: arms.N.lanes.map((lane, i) => ({ ...lane, q: i < from ? lane.q : 0 })),
});
const straightOn = { ...arms.E, lanes: arms.E.lanes.filter(({ t }) => t !== 'left') };
const wide = { plan: { ...spotDefault(), arms: { ...arms, W: { ...arms.W, crossLen: 30 } } } };
/**
 * The spread replaces whole fields, so a case that changes one arm has to pass all four.
 */
const of = (plan: object) => ({ plan: { ...spotDefault(), ...plan } });
const LONGER = '请加长直行相位';

/** Roads are 20 m wide unless it says otherwise. Nothing is told where `told` is missing. */
const cases: [name: string, phases: Record<string, number>, told?: string, entry?: Partial<ArchiveEntry>][] =
  [
    ['15 s for 20 m', { ew_str: 45, ns_perm: 15 }, `${LONGER}，或把公共周期加到 78s`],
    ['20 s for 20 m', { ew_str: 40, ns_perm: 20 }],
    ['20 s for 30 m', { ew_str: 40, ns_perm: 20 }, `${LONGER}，或把公共周期加到 89s`, wide],
    ['too little in any cycle', { ew_str: 55, ns_perm: 5 }, LONGER, wide],
    ['one approach after the other', { e_thru: 15, w_thru: 15, s_thru: 15, n_thru: 15 }],
    ['a one-way street', { w_thru: 15, ns_perm: 45 }, `${LONGER}，或把公共周期加到 78s`],
    ['a one-way street across', { ew_str: 45, n_thru: 15 }],
    ['the side road of a T', { ew_str: 45, ns_perm: 15 }, undefined, of({ type: 'T_south' })],
    ['custom', { ew_str: 45, ns_perm: 15 }, undefined, of({ type: 'custom', carms: [] })],
    ['traffic that nobody has entered', { ew_str: 45, ns_perm: 15 }, undefined, { autoFromLine: '学府路' }],
    [
      'traffic entered for the morning only',
      { ew_str: 45, ns_perm: 15 },
      `${LONGER}，或把公共周期加到 78s`,
      { autoFromLine: '学府路', periods: archivePeriodsDefault(), periodFlow: { 早高峰: { 'E.T': 700 } } },
    ],
    [
      'a phase in which only people go',
      { ew_str: 15, ns_left: 25, ns_str: 20 },
      undefined,
      of({ arms: { ...arms, N: quiet(1), S: quiet(1) } }),
    ],
    [
      'a left-turn phase in which nobody goes',
      { ew_str: 29, ew_left: 10, ns_perm: 17 },
      `${LONGER}，或把公共周期加到 65s`,
      of({ arms: { ...arms, E: straightOn, W: straightOn } }),
    ],
    [
      'such a phase, too short for them',
      { ew_str: 45, ns_str: 15 },
      `${LONGER}，或把公共周期加到 78s`,
      of({ arms: { ...arms, N: quiet(0), S: quiet(0) } }),
    ],
  ];

test('a junction that leaves people no time to cross is named, with the shortest cycle that gives it', () => {
  const said: string[] = [];
  define({ toastAlso: (text: string) => void said.push(text) });
  // The case's name is all that links a junction to its entry, so names must differ. `more` comes
  // last and can thereby replace the default plan.
  const entryOf = ([name, , , more]: (typeof cases)[number]): ArchiveEntry => ({
    id: name,
    name,
    plan: spotDefault(),
    ...more,
  });
  state.spotLedger = cases.map(entryOf);
  // Each case gets its own call, since junctions told of together share one message and one common
  // cycle. East-west phases are the coordinated ones: a lone w_thru therefore counts as a one-way
  // street, while a lone n_thru doesn't and stays untold.
  for (const [name, phases] of cases)
    tellHurried([
      {
        name,
        phases: Object.entries(phases).map(([k, time]) => ({ k, time, coord: /^[ew]/.test(k) })),
      } as Intersection,
    ]);
  // Cases without `told` add nothing here, so a message for one of them makes the lists differ.
  const told = cases.flatMap(([name, , what]) => (what ? `「${name}」的行人来不及过街，${what}` : []));
  expect(said).toEqual(told);
});

/** An arterial towards the east is entered from the west. */
test.each<[what: string, byHand: string, uncounted: Compass[], sent: string, upDir?: Heading]>([
  ['nobody comes against it', 'w_thru ns_perm', ['E'], 'w_thru ns_perm'],
  ['left turns have a phase', 'w_str ew_left ns_perm', ['E'], 'w_str ew_left ns_perm'],
  ['somebody comes against it', 'w_thru ns_perm', [], 'ew_perm ns_perm'],
  ['nobody comes along it', 'w_thru ns_perm', ['W'], 'ew_perm ns_perm'],
  ['it is no one-way street', 'w_thru e_thru ns_perm', ['E'], 'ew_perm ns_perm'],
  ['the street that it crosses is one', 'ew_perm n_thru', ['S'], 'ew_perm ns_perm'],
  ['it runs north', 'ew_perm s_thru', ['N'], 'ew_perm s_thru', '北'],
  ['nobody has set its phases', '', ['E'], 'ew_perm ns_perm'],
])(
  'an arterial that was made one-way by hand gets phases of a junction’s own: %s',
  (_, byHand, uncounted, sent, upDir = '东') => {
    const plan = spotDefault();
    // With E emptied, only W is busy in the east-west phase, and W is where an eastbound arterial
    // enters: ew_perm becomes w_thru. With W emptied, E is the busy one and the key stays.
    for (const from of uncounted) for (const lane of plan.arms[from].lanes) lane.q = 0;
    if (byHand.includes('left')) plan.arms.W.lanes[0].ltMode = 'pro';
    // Without phases set by hand the junction still has one-way ones, but in system mode, which
    // onlyHeading must not take for a one-way street.
    const phases = (byHand || 'w_thru ns_perm').split(' ').map((k) => ({ k, time: 40 }));
    const it = { phaseMode: byHand ? 'custom' : 'system', phases } as Intersection;
    const written = phasesOnLine(it, { upDir, downDir: DIR_OPPOSITE[upDir] }, ownPhases(plan));
    expect(written.map(({ k }) => k).join(' ')).toBe(sent);
  },
);
