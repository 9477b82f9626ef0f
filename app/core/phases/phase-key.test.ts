/*
 * Feeds phase records of many shapes to `qvPhaseStdKeyOf` and `phaseFlowList` and compares the
 * result with a literal. The first table checks the one key that each record becomes, down to
 * `null`; the later test checks which arrows a key stands for, and in which order.
 */
import { describe, expect, it } from 'vitest';
import { type AnyPhase, phaseFlowList, qvPhaseStdKeyOf } from './phase-key.ts';

describe('the standard key of a phase of any origin', () => {
  // A movement, where there is one, decides before the key's own pattern does. So `c_5` with
  // `dkey: 'N'` is `n_thru`, while `c_5` alone is counted round the approaches: 5 % 4 = 1 picks
  // `s` from `wsen`.
  it.each([
    [{ key: 'ns_left' }, 'ns_left'],
    [{ key: 'ew_T', mov: 'T', dir: 'ew' }, 'ew_str'],
    [{ key: 'ew_T', mov: 'T', dir: 'ew', perm: true }, 'ew_perm'],
    [{ key: 'ns_L', mov: 'L', dir: '南北' }, 'ns_left'],
    [{ key: 'x', mov: 'T', dir: '西', perm: true }, 'w_str'],
    [{ key: 'x', mov: 'L' }, 'ew_left'],
    [{ key: 'ew_ol', mov: 'single', dir: 'W' }, 'w_thru'],
    [{ key: 'c_5', mov: 'single', dkey: 'N' }, 'n_thru'],
    [{ k: 'ew_ol' }, 'e_thru'],
    [{ k: 'ns_ol' }, 'n_thru'],
    [{ k: 'one_S' }, 's_thru'],
    [{ k: 'c_5' }, 's_thru'],
    [{ k: 'N_right' }, 'n_str'],
    [{ k: 'W_tl' }, 'w_tl'],
    [{ name: '东向通行（搭接）' }, 'e_thru'],
    [{ name: '南北通行' }, 'ns_perm'],
    [{ label: '东西左转' }, 'ew_left'],
    [{ lamps: { E: { str: true }, N: { left: true } } }, 'ew_str'],
    [{ lamps: { S: { str: true } } }, 's_thru'],
    [{ lamps: { N: { str: true }, S: { str: true }, E: {} } }, 'ns_perm'],
    [null, 'ew_str'],
  ] as [AnyPhase | null, string][])('%j is %s', (phase, key) => {
    expect(qvPhaseStdKeyOf(phase)).toBe(key);
  });
});

/**
 * Joins movement and approach, so `{ mov: 'T', from: 'E' }` reads `TE`. The order of the arrows
 * counts in the comparison too.
 */
const text = (flows: { mov: string; from: string }[]) => flows.map((f) => f.mov + f.from).join(' ');

it('draws a key that names one direction from that side', () => {
  expect(text(phaseFlowList({ key: 'e_str' }))).toBe('TE');
  expect(text(phaseFlowList({ key: 'e_thru' }))).toBe('TE LE RE');
  expect(text(phaseFlowList({ key: 'e_tl' }))).toBe('TE LE');
  expect(text(phaseFlowList({ key: 'one_N' }))).toBe('TN');
  expect(text(phaseFlowList({ key: 'ns_perm' }))).toBe('TN TS LN LS');
  expect(text(phaseFlowList({ key: 'what' }))).toBe('TW TE');
});
