/*
 * Holds the manual's pages, read from disk as text, against the chapter list and version that the
 * help code exports.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { QV_MANUAL_CH, QV_VERSION } from './help.ts';

test('the manual has every chapter that help links to, and names this version', () => {
  const read = (name: string) => readFileSync(new URL(`../manual/${name}`, import.meta.url), 'utf8');
  const body = read('manual.html');
  const headings = [...body.matchAll(/<h1 id="([^"]+)">/g)].map((m) => m[1]);
  // Order counts as well: the headings must follow one another as in `QV_MANUAL_CH`.
  expect(headings).toEqual(QV_MANUAL_CH.map(([anchor]) => anchor));
  const entry = read('index.html');
  for (const [, anchor] of entry.matchAll(/manual\.html[^"#]*#([^"]+)/g)) expect(headings).toContain(anchor);
  for (const page of [body, entry]) expect(page).toContain(QV_VERSION);
});
