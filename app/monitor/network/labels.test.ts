import { expect, test } from 'vitest';
import { placeLabels } from './labels.ts';

test('names give way to each other along their lines, and go where there is no room', () => {
  const across = [0, 100, 200].map((x) => ({ x, y: 50 }));
  const down = [0, 50, 100].map((y) => ({ x: 100, y }));
  const size = { width: 60, height: 20 };
  const [first, second, third] = placeLabels([
    { points: across, ...size },
    { points: down, ...size },
    { points: [{ x: 100, y: 48 }], ...size },
  ]);
  expect(first).toEqual({ x: 100, y: 50 });
  expect(second).toEqual({ x: 100, y: 25 });
  expect(third).toBeNull();
});
