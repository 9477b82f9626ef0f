/*
 * Checks how an approach's flow is shared among its lanes, also for fractional or missing counts
 * and negative flows.
 */
import { expect, test } from 'vitest';
import { spotWizMakeArm } from './new-junction-wizard.ts';

// Two lanes: 500 × 0.25 / 0.85 = 147.
test.each([
  [3, 800, 'left 200, straight 480, right 120'],
  [2, 500, 'left 147, straight 353'],
  [5, 1000, 'left 114, straight 273, straight 273, straight 273, right 68'],
  [2.6, -50, 'left 0, straight 0, right 0'],
  [Number.NaN, 300, 'straight 300'],
])('%s lanes share %s pcu/h', (count, flow, expected) => {
  const lanes = spotWizMakeArm('N', count, flow).lanes.map(({ t, q }) => `${t} ${q}`);
  expect(lanes.join(', ')).toBe(expected);
});
