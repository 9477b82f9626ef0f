/*
 * Takes the setting names from the interface's source text, as types leave nothing to inspect at
 * run time.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';

const textOf = (file: string): string => readFileSync(new URL(file, import.meta.url), 'utf8');

test('the README explains every setting of config.json', () => {
  const [, fields] = /interface DesktopConfig \{(.*?)\n\}/s.exec(textOf('config.ts'))!;
  const settings = [...fields.matchAll(/^ {2}(\w+)\??:/gm)].map(([, name]) => name);
  const readme = textOf('../README.md');
  expect(settings.filter((name) => !readme.includes(`\`${name}\``))).toEqual([]);
  // Fails if the pattern stops matching, when an empty list would pass.
  expect(settings).toContain('browser');
});
