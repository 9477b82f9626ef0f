import { expect, test } from 'vitest';
import { fromOutside, loadPicture } from './outside.ts';

/** As much of an image element as loading takes. */
class Picture extends EventTarget {
  src = '';
  hasAttribute = () => this.src !== '';
}

test('however slow the pictures of a map are, a connection is left, and questions come first', async () => {
  const tiles = Array.from({ length: 9 }, () => new Picture());
  for (const tile of tiles) loadPicture(tile as unknown as HTMLImageElement, 'tile');
  const asked = () => tiles.filter(({ src }) => src === 'tile').length;
  const settled = () => new Promise((done) => setTimeout(done));
  await settled();
  expect(asked()).toBe(5);

  const answer = fromOutside(async () => asked());
  // The map has moved on: nobody needs this one any more.
  tiles[5].src = 'none';
  tiles[0].dispatchEvent(new Event('error'));
  expect(await answer).toBe(5);
  await settled();
  expect(tiles.map(({ src }) => src)).toEqual([...Array(5).fill('tile'), 'none', 'tile', '', '']);
});
