import { expect, test } from 'vitest';
import type { Later } from './later.ts';
import type { Registry } from './registry.ts';

/** Names that are still announced although they exist. */
type Built = keyof Later & keyof Registry;

test('what is built is no longer announced', () => {
  const none: [Built] extends [never] ? true : Built = true;
  expect(none).toBe(true);
});
