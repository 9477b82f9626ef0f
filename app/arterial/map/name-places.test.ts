import { expect, test } from 'vitest';
import { type Box, placesFor } from './name-places.ts';

const name = (left: number, top = 0): Box => ({ left, right: left + 80, top, bottom: top + 18 });

test('crowded names move over their markers, and what fits nowhere waits', () => {
  expect(placesFor([name(0), name(100), name(200)], 52)).toEqual(['below', 'below', 'below']);
  expect(placesFor([name(0), name(40), name(60), name(150)], 52)).toEqual([
    'below',
    'above',
    'crowded',
    'below',
  ]);
  // A name over its marker takes the room that another would have under a higher one.
  expect(placesFor([name(0, 52), name(40, 52), name(90, 0)], 52)).toEqual(['below', 'above', 'above']);
});
