/*
 * Builds a junction from short lane texts, times it with solveAsSet and compares the approaches
 * that the warning names with the expected ones. Each case replaces the lanes of the east and west
 * arms and perhaps some settings; the other arms stay as spotDefault gives them.
 */
import { expect, test } from 'vitest';
import type { SpotDesign, SpotLane } from '../model/spot.ts';
import { spotDefault } from './design.ts';
import { solveAsSet } from './suggested-greens.ts';
import { blockedLeftTurns } from './yielding-left.ts';

/**
 * 'left:180:perm' becomes { t: 'left', q: 180, ltMode: 'perm' }.
 */
const lanes = (text: string): SpotLane[] =>
  text.split(' ').map((lane) => {
    // Without a third part ltMode is undefined, and the spread below adds no such key.
    const [t, q, ltMode] = lane.split(':');
    return { t, q: Number(q), ...(ltMode && { ltMode }) } as SpotLane;
  });

/** Each case: lanes from the east, lanes from the west, other settings, and the approaches that are named. */
test.each<[string, string, string, Partial<SpotDesign>, string[]]>([
  ['one heavy side', 'left:180 straight:200', 'left:10 straight:520 straight:520', {}, ['东进口']],
  ['gaps enough', 'left:80 straight:200', 'left:10 straight:520 straight:520', {}, []],
  ['up to 90,000 against two lanes', 'left:90 straight:200', 'left:10 straight:500 straight:500', {}, []],
  ['a lane shared with through traffic', 'sl:300', 'sr:900', {}, ['东进口']],
  ['more than 240 against few', 'left:241:perm straight:200', 'left:10 straight:50', {}, ['东进口']],
  ['a phase of their own', 'left:180 straight:200', 'left:180 straight:520 straight:520', {}, []],
  [
    'one that gives way beside a phase for the others',
    'left:180:perm straight:200',
    'left:180 straight:520 straight:520',
    {},
    ['东进口'],
  ],
  ['one approach after the other', 'left:180 straight:200', 'left:10 straight:900', { mode: 'one' }, []],
  ['nobody coming towards them', 'left:300:perm straight:200', 'straight:900', { type: 'T_east' }, []],
  [
    'own phases',
    'left:180 straight:200',
    'left:180 straight:520 straight:520',
    { __archCustomPhases: ['ew_perm', 'ns_perm'].map((k) => ({ k, time: 40 })) },
    ['东进口'],
  ],
  [
    "green of their own in the arterial's timing",
    'left:180 straight:200',
    'left:10 straight:520 straight:520',
    { ctrlMode: 'arterial', lineTimeMap: { ew_T: 42, ew_L: 14, ns_perm: 29 } },
    [],
  ],
])('left turns that need a phase of their own: %s', (_, east, west, settings, named) => {
  const s = { ...spotDefault(), ...settings };
  s.arms.E.lanes = lanes(east);
  s.arms.W.lanes = lanes(west);
  // In the first case 180 left turns meet 520 + 520 going straight: 187,200 exceeds the 90,000 for
  // two lanes. 90 × 1,000 only reaches that limit, so nothing is named there.
  const text = blockedLeftTurns(solveAsSet(s));
  // The dot takes in the character before 进口, which tells the approaches apart; an empty text
  // gives [].
  expect([...text.matchAll(/.进口/g)].map(([name]) => name)).toEqual(named);
});
