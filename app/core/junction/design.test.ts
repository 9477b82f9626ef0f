/*
 * Checks how incomplete designs are filled in and how angles, approach references, phase keys and
 * position texts translate. normaliseDesign changes its argument in place and returns it, so tests
 * that use it build their own design. Phase keys are checked in both directions between design and
 * arterial.
 */
import { expect, test } from 'vitest';
import type { SpotDesign } from '../model/spot.ts';
import { linePhaseKeyToSpot, spotPhaseKeyForLine } from '../phases/spot-phase-keys.ts';
import { normaliseDesign, spotArmLabel, spotArmRef, spotDefault, spotNearestDir } from './design.ts';
import { qvFmtLL, qvParseLL } from './positions.ts';

test('the old waiting-area switch marks the lanes once', () => {
  const s = spotDefault();
  s.arms.N.lanes[1].t = 'variable';
  s.waitArea = true;
  // A right-turn lane is in neither waiting-area list and stays unmarked, while a variable one
  // counts as a left-turn area.
  expect(normaliseDesign(s).arms.N.lanes.map((lane) => !!lane.wa)).toEqual([true, true, true, false]);
  // The first call cleared waitArea, so normalising again must keep a lane's own choice.
  s.arms.N.lanes[0].wa = false;
  expect(normaliseDesign(s).arms.N.lanes[0].wa).toBe(false);
});

test('an old design that followed an arterial keeps doing so', () => {
  const old = { type: 'cross', linePhases: { C: 90 } } as unknown as SpotDesign;
  expect(normaliseDesign(old)).toMatchObject({
    ctrlMode: 'arterial',
    name: '',
    lat: null,
    schemes: [],
    phf: 0.8,
  });
});

test('angles go to the nearest approach, halfway to the clockwise one', () => {
  // 45 / 90 = 0.5 rounds up to E, but -45 gives -0.5, which rounds to zero and N; -46 rounds to -1
  // and wraps to W.
  const angles = [0, 44, 45, 134, 135, 225, 314, 315, 359, -45, -46, 'x'];
  expect(angles.map(spotNearestDir).join('')).toBe('NNEESWWNNNWN');
});

test('references of custom approaches', () => {
  const s: SpotDesign = { ...spotDefault(), type: 'custom', carms: [] };
  s.carms = [1, 2].map(() => ({ ang: 0, name: '', crossLen: 20, lanes: [] }));
  // References count from zero, labels from one; c5 lies past the two approaches.
  expect([spotArmLabel(s, 'c1'), spotArmRef(s, 'c5'), spotArmLabel(s, 'E')]).toEqual([
    '进口2',
    null,
    '东进口',
  ]);
});

test('phase keys of designs and arterials', () => {
  const toLine = (key: string, more = {}) => spotPhaseKeyForLine({ key, dir: '', ...more });
  expect(['ew_T', 'ns_L', 'ns_perm', 'one_W', 'one_?', 's_left'].map((k) => toLine(k))).toEqual([
    ...['ew_str', 'ns_left', 'ns_perm', 'w_thru', 'e_thru', 's_left'],
  ]);
  expect([toLine('ns_ol', { dir: 'S' }), toLine('c_3', { dkey: 'W' }), toLine('c_3')]).toEqual([
    ...['s_thru', 'w_thru', 'n_thru'],
  ]);
  // Plain objects inherit constructor, so a bare table lookup would find a function there.
  expect(['ew_perm', 'n_str', 'e_tl', 'constructor'].map(linePhaseKeyToSpot)).toEqual([
    ...['ew_T', 'one_N', null, null],
  ]);
});

test('positions are read with any separator and written in one form', () => {
  for (const text of ['31.2304，121.4737', ' 31.2304;121.4737 ', '31.2304 121.4737 5', '31.2304°, 121.4737°'])
    expect(qvFmtLL(...qvParseLL(text)!)).toBe('31.230400, 121.473700');
  // A latitude of 95 is out of range.
  for (const text of ['31.2', '95, 10', 'x, 10', '']) expect(qvParseLL(text)).toBe(null);
});
