/*
 * Pins exact output strings: markup characters are escaped, formula-like text cells get a text
 * format, and characters unfit for file names become underscores.
 */
import { expect, it } from 'vitest';
import { fileNamePart } from '../../core/kit/download.ts';
import { sheetText } from './html-sheet.ts';

it('keeps names as text in a spreadsheet: no markup, no formula', () => {
  const sheet = sheetText(
    [{ head: ['路口'], rows: [['A<b>"&'], ['=HYPERLINK("x")'], ['中山路'], [-4]] }],
    'T<1>',
  );
  expect(sheet.codePointAt(0)).toBe(0xfeff);
  expect(sheet).toContain('<td>A&lt;b&gt;&quot;&amp;</td>');
  expect(sheet).toContain(
    `<td style="mso-number-format:'\\@'" sdnum="1033;0;@">=HYPERLINK(&quot;x&quot;)</td>`,
  );
  // No style on -4: only strings are tested for a leading formula sign.
  expect(sheet).toContain('<td>中山路</td></tr><tr><td>-4</td>');
  expect(sheet).toContain('<h3>T&lt;1&gt;</h3>');
});

it('makes a file name of any line name', () => {
  expect(fileNamePart('A/B:路\\*?"<>|🚦')).toBe('A_B_路_______🚦');
});
