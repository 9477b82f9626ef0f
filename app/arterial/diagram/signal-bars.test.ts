/*
 * Checks the geometry behind the time-space diagrams. Bars are flattened to text such as
 * `g80-100`, so colour, start and end of every piece are compared at once; bands are compared as
 * lists of points.
 */
import { describe, expect, it } from 'vitest';
import type { Band } from '../../core/model/line.ts';
import { bandPolygonPts, dirBarSegs } from './signal-bars.ts';

const bar = (segs: [number, number][], C = 100) =>
  dirBarSegs({ segs }, C)
    .map((s) => `${s.c}${s.t0}-${s.t1}`)
    .join(' ');

describe('the signal bar of one direction', () => {
  // In the first case the green ends at 100, so its three seconds of yellow lie wholly past the
  // cycle and come back as 0-3; the empty piece 100-100 is dropped.
  it.each([
    ['a clearance wraps into the next cycle', [[80, 100]], 'y0-3 r3-80 g80-100'],
    ['a green that began before the cycle', [[-10, 30]], 'g-10-30 y30-33 r33-100'],
    ['a clearance inside the next green is green', [[0, 20], [22, 40]], 'g0-20 g20-40 y40-43 r43-100'], // biome-ignore format: one case a line
    ['a clearance cut by the end of the cycle', [[50, 99]], 'y0-2 r2-50 g50-99 y99-100'],
    ['no green at all', [], 'r0-100'],
  ] as [string, [number, number][], string][])('%s', (_name, segs, expected) => {
    expect(bar(segs)).toBe(expected);
  });
});

describe('the outline of a band', () => {
  // Junction indices fall while the starts rise, as befits a band running down the line.
  const band = (starts: number[], rawWidth = 20, ok = true): Band => ({
    ok,
    dir: 'down',
    segs: starts.map((start, k) => ({ i: starts.length - 1 - k, start, width: rawWidth })),
    pairs: [],
    width: ok ? rawWidth : 0,
    rawWidth,
    C: 100,
  });
  const xOf = (i: number) => i * 100;

  it('begins in the first cycle, wherever the solver put it', () => {
    // Starts of 130 are lowered by 100 and starts of -70 raised by 100, so both give 30. The lower
    // edge runs forwards and the upper one, 20 later, backwards, which closes the outline.
    const expected = [[202, 30], [102, 60], [2, 90], [2, 110], [102, 80], [202, 50]]; // biome-ignore format: points in drawing order
    expect(bandPolygonPts(band([130, 160, 190]), xOf, 2)).toEqual(expected);
    expect(bandPolygonPts(band([-70, -40, -10]), xOf, 2)).toEqual(expected);
  });

  it('is drawn below the minimum width too, but never for a band of half a second', () => {
    expect(bandPolygonPts(band([0, 30], 3, false), xOf)).toHaveLength(4);
    expect(bandPolygonPts(band([0, 30], 0.5), xOf)).toBeNull();
    expect(bandPolygonPts(undefined, xOf)).toBeNull();
  });
});
