import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { QV_MANUAL_CH, QV_VERSION } from '../shell/help.ts';
import { readManual } from './source.ts';

const file = (path: string): URL => new URL(`./${path}`, import.meta.url);
const read = (path: string): string => readFileSync(file(path), 'utf8');

test('the manual has every chapter that help links to, its pictures, and names this version', () => {
  const blocks = readManual(
    readdirSync(file('text'))
      .sort()
      .map((name) => read(`text/${name}`))
      .join('\n\n'),
  );
  const chapters = blocks.filter((part) => part.kind === 'chapter');
  expect(chapters.map(({ id, number, name }) => [id, number.replace('附录 ', ''), name])).toEqual(
    QV_MANUAL_CH,
  );
  const missing = blocks.filter(
    (part) => part.kind === 'figure' && !existsSync(file(`shots/${part.picture}.jpg`)),
  );
  expect(missing).toEqual([]);

  const entry = read('index.html');
  for (const [, anchor] of entry.matchAll(/manual\.html[^"#]*#([^"]+)/g))
    expect(chapters.map(({ id }) => id)).toContain(anchor);
  expect(entry).toContain(QV_VERSION);
});
