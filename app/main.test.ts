/*
 * Reads the TypeScript sources under this folder as text and fails when one that exports `install`
 * is not imported as a namespace by an index, main or blocks file.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';

const app = import.meta.dirname;
const sources = (readdirSync(app, { recursive: true }) as string[])
  .filter((file) => /(?<!\.(test|bench))\.ts$/.test(file))
  .map((file) => ({ path: join(app, file), text: readFileSync(join(app, file), 'utf8') }));

test('every module with operations is installed by the index of a folder, or by the page', () => {
  const installing = sources.filter(({ path }) => /(index|main|blocks)\.ts$/.test(path));
  // Paths are joined to the folder of the importing file, so that they equal the absolute paths in
  // `sources`.
  const installed = new Set(
    installing.flatMap(({ path, text }) =>
      [...text.matchAll(/import \* as \w+ from '([^']+)'/g)].map(([, file]) => join(dirname(path), file)),
    ),
  );
  const forgotten = sources.filter(
    ({ path, text }) => /^export function install\(/m.test(text) && !installed.has(path),
  );
  expect(forgotten.map(({ path }) => path.slice(app.length + 1))).toEqual([]);
});
