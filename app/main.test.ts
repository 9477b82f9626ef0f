import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { expect, test } from 'vitest';

const app = import.meta.dirname;
const sources = (readdirSync(app, { recursive: true }) as string[])
  .filter((file) => /(?<!\.(test|bench))\.ts$/.test(file))
  .map((file) => ({ path: join(app, file), text: readFileSync(join(app, file), 'utf8') }));

test('every module with operations is installed by the index of a folder, or by the page', () => {
  const installing = sources.filter(({ path }) => /(index|main|blocks)\.ts$/.test(path));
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

/** Each imports from those before it alone. Towards the others the way leads through the registry. */
const ORDER = [
  ...['core/model', 'core/kit', 'core/engine', 'core/phases', 'core/junction', 'core/work', 'geo', 'shell'],
  ...['accounts', 'archive', 'cloud', 'arterial', 'live', 'spot', 'monitor', 'assistant', 'evaluation'],
  ...['manual', 'video'],
];
const placeOf = (path: string): number => {
  const file = relative(app, path).replaceAll('\\', '/');
  return ORDER.findIndex((folder) => file.startsWith(`${folder}/`));
};

test('folders import from those before them', () => {
  const imports = sources.flatMap(({ path, text }) =>
    [...text.matchAll(/(?:from|import)\s*\(?'(\.[^']+)'/g)].map(([, file]) => [
      path,
      join(dirname(path), file),
    ]),
  );
  const against = imports.filter(([path, file]) => placeOf(path) >= 0 && placeOf(file) > placeOf(path));
  // A type alone: records may hold ready markup.
  const isMarkup = ([path, file]: string[]) => !placeOf(path) && file.endsWith('markup.ts');
  const told = against
    .filter((pair) => !isMarkup(pair))
    .map((pair) => pair.map((file) => relative(app, file)));
  expect(told).toEqual([]);
  expect(imports.length).toBeGreaterThan(1000);
});
