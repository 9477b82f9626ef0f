/*
 * Compares the manual with the constants and functions of the program, with its pictures and with
 * the links of the entry page. The text files are joined and parsed once, while the module loads,
 * and the tests share the resulting `source` and `blocks` without changing them. Tables are found
 * by their caption, and their cells are turned back into numbers or names before they are
 * compared.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { PHASE_TYPES, QV_BAND_GRADES } from '../core/engine/index.ts';
import { spotDefault } from '../core/junction/design.ts';
import { MOST_CROSSING, MOST_YIELDING } from '../core/junction/yielding-left.ts';
import { losOf } from '../evaluation/standards.ts';
import { QV_MANUAL_CH, QV_MANUAL_VERSION, QV_VERSION } from '../shell/help.ts';
import { plainText, readManual } from './source.ts';

const file = (path: string): URL => new URL(`./${path}`, import.meta.url);
const read = (path: string): string => readFileSync(file(path), 'utf8');

/**
 * File names give the order of the chapters. The blank line between files keeps the end of one
 * from running into the heading of the next.
 */
const source = readdirSync(file('text'))
  .sort()
  .map((name) => read(`text/${name}`))
  .join('\n\n');
const blocks = readManual(source);

test('the text reads the same with the line ends of Windows', () => {
  expect(readManual(source.replaceAll('\n', '\r\n'))).toEqual(blocks);
});

test('the manual has every chapter that help links to, its pictures, and names this version', () => {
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
  expect(entry).toContain(`平台 ${QV_VERSION} · 手册 ${QV_MANUAL_VERSION}`);
});

/** The rows of a table of the manual, as texts. */
function rowsOf(caption: string): string[][] {
  const table = blocks.find((part) => part.kind === 'table' && part.caption === caption);
  return table?.kind === 'table' ? table.rows.map((row) => row.map(plainText)) : [];
}

test('the tables of the manual give the figures by which the program calculates', () => {
  // A share such as `40%` becomes 0.4. A cell that doesn't begin with a number becomes -1, which
  // is also what the fifth grade is compared with.
  const grades = rowsOf('绿波带分级').map(([grade, share]) => [
    grade,
    Number.parseInt(share, 10) / 100 || -1,
  ]);
  expect(grades).toEqual(QV_BAND_GRADES.map(({ text, min }, i) => [text, i === 4 ? -1 : min]));

  for (const [level, delay, saturation] of rowsOf('服务水平').slice(0, 5)) {
    const [d, x] = [delay, saturation].map((limit) => Number(limit.replace('≤ ', '')));
    // At its limits a level still holds; a delay 0.1 above must give a later letter.
    expect([losOf('delay', d, x), losOf('sat', null, x), losOf('delay', d + 0.1, x) > level]).toEqual([
      ...[level, level, true],
    ]);
  }

  const { yellow, allRed, lost, phf, satFlow, leftTh } = spotDefault();
  const defaults = rowsOf('配时参数').map(([, value]) => Number(value));
  // Values that aren't plain numbers drop out here; the rest must stand in this order.
  expect(defaults.filter(Number.isFinite)).toEqual([yellow, allRed, lost, phf, satFlow, leftTh]);

  const [one, two, more] = MOST_CROSSING.map((product) => product.toLocaleString('en'));
  expect(source).toContain(
    `左转超过 ${MOST_YIELDING} pcu/h，或左转与对向直行流量的乘积超过 ${one}（对向一条直行车道）、${two}（两条）或 ${more}（三条及以上）时`,
  );

  const phases = rowsOf('相位类型').flatMap(([names]) => names.split('、'));
  expect(phases.sort()).toEqual(PHASE_TYPES.map(({ n }) => n).sort());
});
