/*
 * Pins down both sides of the recognition model without running it: how pixels become its input,
 * and how its scores become text through the character list.
 */
import { expect, test } from 'vitest';
import { characterList, decode, inputOf, inputWidth } from './ctc.ts';

test('characters lose the apostrophes around them, but a lone one stays', () => {
  expect(characterList("'\n '1' \r\nkm\n")).toEqual(["'", '1', 'km', '']);
});

test('a class that goes on is one character; after a gap it comes again', () => {
  const characters = ['a', 'b', ''];
  const spell = (...steps: number[]): string => {
    const scores = new Float32Array(steps.length * 6);
    steps.forEach((best, t) => {
      scores[t * 6 + best] = 1;
    });
    return decode(scores, 6, characters);
  };
  // The two 1s in a row give one "a"; the 0 resets, so the next 1 gives another, and the two 2s
  // give "b".
  expect(spell(0, 1, 1, 0, 1, 2, 2, 0)).toBe('aab');
  // An empty entry and classes beyond the list say nothing, yet they part what stands around them.
  expect(spell(1, 3, 1, 5, 1)).toBe('aaa');
  // Equal scores: the lowest class counts.
  expect(decode(new Float32Array([0.2, 0.4, 0.4]), 3, characters)).toBe('a');
});

test('bands become grey planes of the height that the model reads', () => {
  // 1280 × 48 / 96 is 640 and 1440 × 48 / 78 rounds to 886; 5 is raised to 32 and 9000 cut to
  // 1440.
  expect([inputWidth(1280, 96), inputWidth(1440, 78), inputWidth(10, 96), inputWidth(9000, 48)]).toEqual([
    640, 886, 32, 1440,
  ]);
  // White, black and red pixels: red weighs 0.299, and (0.299 - 0.5) / 0.5 is -0.402.
  const planes = inputOf(new Uint8ClampedArray([255, 255, 255, 255, 0, 0, 0, 255, 255, 0, 0, 255]));
  expect([...planes].map((v) => Math.round(v * 1000) / 1000)).toEqual([
    1, -1, -0.402, 1, -1, -0.402, 1, -1, -0.402,
  ]);
});
