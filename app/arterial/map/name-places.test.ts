import { expect, test } from 'vitest';
import { type Box, lampsOver, placesFor } from './name-places.ts';

const name = (left: number, top = 0): Box => ({ left, right: left + 80, top, bottom: top + 18 });

test('crowded names move over their markers, and what fits nowhere waits', () => {
  expect(placesFor([name(0), name(100), name(200)], 52)).toEqual(['below', 'below', 'below']);
  expect(placesFor([name(0), name(40), name(60), name(150)], 52)).toEqual([
    'below',
    'above',
    'crowded',
    'below',
  ]);
  // Along a street that runs north, the next lamp stands where the name would.
  const street = [name(0, 190), name(4, 95), name(8)];
  expect(placesFor(street, 116, lampsOver(street))).toEqual(['below', 'right', 'above']);
  // A name over its marker takes the room that another would have under a higher one.
  expect(placesFor([name(0, 52), name(40, 52), name(90, 0)], 52)).toEqual(['below', 'above', 'above']);
});
