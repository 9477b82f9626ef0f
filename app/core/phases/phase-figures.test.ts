/*
 * Checks which movements the phase figures release, and how their arrows are drawn. The table
 * turns each phase into movement-and-approach codes, while the later tests search the generated
 * SVG text for stroke widths and colours.
 */
import { expect, test } from 'vitest';
import { spotPhaseChip, spotPhaseFlowSegs } from './phase-figures.ts';
import type { AnyPhase } from './phase-key.ts';
import { archPhaseMini } from './phase-pictogram.ts';

const CROSS = ['N', 'E', 'S', 'W'];
/**
 * With no W, a through movement from E has no road to leave by and drops out.
 */
const T_EAST = ['N', 'E', 'S'];

test.each<[string, AnyPhase, string[], string]>([
  ['both approaches of an axis', { mov: 'T', dir: 'ew' }, CROSS, 'TE TW'],
  ['permitted left turns run along', { mov: 'T', dir: 'ns', perm: true }, CROSS, 'TN TS LN LS'],
  ['a stem has nobody opposite', { mov: 'T', dir: 'E' }, T_EAST, ''],
  ['a stem turns left', { mov: 'L', dir: 'E' }, T_EAST, 'LE'],
  [
    'a custom approach stands for the nearest direction',
    { mov: 'single', dir: 'c1', dkey: 'E' },
    CROSS,
    'TE LE RE',
  ],
  ['archive phases go by their key', { mov: 'L', dir: '东', key: 'e_left' }, CROSS, 'LE'],
  ['arterial phases name an approach', { key: 'e_str' }, CROSS, 'TE'],
])('%s', (_, phase, present, expected) => {
  // The joined text also pins the order: movement first, then approach.
  expect(
    spotPhaseFlowSegs(phase, present)
      .map(({ mov, from }) => mov + from)
      .join(' '),
  ).toBe(expected);
});

test('arrows of a chip stay as wide at any size', () => {
  const chip = (size: number) => spotPhaseChip({ mov: 'T', dir: 'ew' }, [], size).text;
  // 2.4 × 120 / 54 gives 5.33, inside the limits of 3 and 7.5.
  expect(chip(54)).toContain('stroke-width="5.33"');
  expect(chip(10)).toContain('width="16"');
});

test('the pictogram of a map popup releases what the other figures of a phase do', () => {
  // Without a match this gives undefined, not 0.
  const green = (key: string) => archPhaseMini(key).text.match(/stroke="#34c759"/g)?.length;
  // 东西左转 lets nobody go straight, and 东向左转 nobody from the west.
  expect(['ew_str', 'ew_left', 'e_left', 'e_str', 'e_thru'].map(green)).toEqual([2, 2, 1, 1, 3]);
});
