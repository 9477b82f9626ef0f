/*
 * Checks the phase-type table against the functions that read it: which way of an arterial a phase
 * serves, which ways a line is driven, which phases are coordinated, and what phases are called
 * and how they look. Lines are built from a heading and its opposite, and junctions from a compact
 * text notation that `its` turns into records with just the fields these tests need.
 */
import { expect, test } from 'vitest';
import type { Heading, Intersection, Phase } from '../model/line.ts';
import { isCoordPhase, phaseServe, waysOf } from '../model/phase-serve.ts';
import { DIR_OPPOSITE, PHASE_TYPES } from '../model/phase-types.ts';
import { releasedBy, standardKey } from './phase-key.ts';
import {
  PHASE_COLORS,
  phaseColor,
  phaseLabel,
  phaseShort,
  qvPhaseCnName,
  spotPhaseLabel,
} from './phase-names.ts';

const heading = (upDir: Heading) => ({ upDir, downDir: DIR_OPPOSITE[upDir] });

// Keys name the approach that traffic comes from, so for a line heading east the `w_` phases serve
// the way up and the `e_` phases the way down.
test.each([
  ['东', ['ew_str', 'ew_perm'], ['w_thru', 'w_str', 'w_tl'], ['e_thru', 'e_str', 'e_tl']],
  ['南', ['ns_str', 'ns_perm'], ['n_thru', 'n_str', 'n_tl'], ['s_thru', 's_str', 's_tl']],
] as const)('phases that a line heading %s runs on', (upDir, both, up, down) => {
  // Goes through the whole table, so a phase type missing from the three lists must have some
  // other kind, and a new type that serves a line fails here until it is listed.
  const serving = (kind: string) =>
    PHASE_TYPES.map((t) => t.k).filter((k) => phaseServe(k, heading(upDir)).kind === kind);
  expect(serving('both').sort()).toEqual([...both].sort());
  expect(serving('up').sort()).toEqual([...up].sort());
  expect(serving('down').sort()).toEqual([...down].sort());
});

/** Junctions with their phases; a star marks one as coordinated, `:c1` names an approach of a custom junction. */
const its = (text: string) =>
  text.split(' | ').map((phases) => ({
    phases: phases.split(' ').map((phase) => {
      // `e_thru:c0*` becomes `k` `e_thru`, `dir` `c0` and `coord` true. Without a colon `dir` is
      // undefined.
      const [k, dir] = phase.replace('*', '').split(':');
      return { k, dir, coord: phase.endsWith('*') };
    }),
  })) as Intersection[];

// The second row is driven up only, since its middle junction releases nothing but `w_thru` along
// the line. Adding an `e_thru` there, even an uncoordinated one, makes it both ways.
test.each([
  ['a one-way street', '东', 'w_thru* | w_thru* ew_left | w_thru*', ['up']],
  ['one that ends on streets for both directions', '东', 'ew_str* | w_thru* ew_left | ew_str*', ['up']],
  ['one that is driven from its last junction', '东', 'ew_str* | e_tl* ns_perm | ew_str*', ['down']],
  ['a fork of free shape', '东', 'ew_str* | e_thru:c0* s_thru:c1 ns_str | ew_str*', ['up', 'down']],
  ['one from north to south', '南', 'ns_perm* | n_str* ew_str | ns_perm*', ['up']],
  ['one of two junctions', '东', 'w_thru* ns_str | w_thru* ns_str', ['up']],
  [
    'a street for both, coordinated in one direction',
    '东',
    'ew_str* | w_thru* e_thru | ew_str*',
    ['up', 'down'],
  ],
  [
    'one with junctions that lack a direction',
    '东',
    'ew_str* | w_thru* | ew_str* | w_thru* | w_thru*',
    ['up', 'down'],
  ],
  ['one whose left turn leads on', '东', 'ew_str* | w_thru* e_left* | ew_str*', ['up', 'down']],
  ['one of two junctions, the first a T', '东', 'e_thru* | w_thru*', ['up', 'down']],
  ['one that is never released', '东', 'ew_str* | ns_str | ew_str*', ['up', 'down']],
] as const)('%s (%s, %s) is driven %s', (_street, upDir, junctions, ways) => {
  expect(waysOf({ ...heading(upDir), intersections: its(junctions) })).toEqual(ways);
});

// An explicit `coord` makes even a left turn coordinated. Without it `ew_str`, which serves both
// ways, counts, but `e_tl`, which serves only the way down, does not.
test.each([
  [{ k: 'ew_left' }, false],
  [{ k: 'ew_left', coord: true }, true],
  [{ k: 'ew_str' }, true],
  [{ k: 'ns_str' }, false],
  [{ k: 'e_tl' }, false],
])('%o is coordinated by default: %s', (phase, expected) => {
  // The phase under test stands only in the committed arrangement, while the junction's own list
  // holds `ns_left`. The rows that expect true therefore show that the arrangement is what is
  // read.
  const committed = { key: 'x', label: '', phases: [phase as Phase] };
  const it = { phases: [{ k: 'ns_left' }], overlapArrangement: committed } as Intersection;
  expect(isCoordPhase(it, 0, heading('东'))).toBe(expected);
});

test('phases of any origin have a Chinese name', () => {
  // One record for each way to a name: a Chinese name wins over the key, `ns_ol` goes through the
  // solver keys, `W_right` is read as `w_str`, and unknown text is shown as it is.
  const names = [
    { name: '东向通行（搭接）', k: 'ew_str' },
    { key: 'ns_ol' },
    { k: 'W_right' },
    { k: 'c_3' },
    { name: 'P1' },
    { k: 'abc' },
    {},
  ].map(qvPhaseCnName);
  expect(names).toEqual(['东向通行（搭接）', '北向通行', '西向直行', '自定义进口3', 'P1', 'abc', '相位']);
  expect([spotPhaseLabel({ name: '', key: 'ns_left' }), spotPhaseLabel(null)]).toEqual(['南北左转', '']);
});

test('a key that nobody knows looks like the first phase type, but in grey', () => {
  expect([phaseLabel('abc'), phaseShort('abc'), phaseColor('abc')]).toEqual([
    '东西直行',
    '东西直',
    '#909399',
  ]);
  // `constructor` is a property that every plain object inherits. A bare table lookup would return
  // a function here instead of the grey.
  expect(['c_12', 'one_N', 'constructor'].map(phaseColor)).toEqual(['#7b61ff', '#f0a020', '#909399']);
});

test('every phase type has a colour and an icon of its own', () => {
  const keys = PHASE_TYPES.map(({ k }) => k);
  // `standardKey` turns what its pattern doesn't match into `ew_str`, so a type added to the table
  // but not to the pattern shows up here.
  expect(keys.map(standardKey)).toEqual(keys);
  expect(keys.filter((k) => !(k in PHASE_COLORS))).toEqual([]);
  // Arrow lists are compared as text because a `Set` tells arrays apart by identity and would
  // count equal lists as different.
  const icons = keys.map((k) => JSON.stringify(releasedBy(k)));
  expect(new Set(icons).size).toBe(keys.length);
});
