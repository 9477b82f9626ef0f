/** A plan junction by junction: as a table, a spreadsheet and plain text. */
import { type Cell, offerSheet, SHEET_TYPE, sheetText } from '../../arterial/plans/html-sheet.ts';
import { copyText } from '../../core/kit/clipboard.ts';
import { html, type Markup } from '../../core/kit/markup.ts';
import { qv } from '../../core/kit/registry.ts';
import { num } from '../../core/model/numbers.ts';
import { spotPhaseLabel } from '../../core/phases/phase-names.ts';
import { type Greens, longestGreen } from '../../live/cars/trip.ts';

/**
 * Figures are already whole numbers here and `phases` is finished text, so the table, the sheet
 * and the plain text print the same values without rounding again.
 */
export interface RecordRow {
  name: string;
  C: number;
  offset: number;
  up: number;
  dn: number;
  phases: string;
}

interface RecordSource {
  name: string;
  C: number;
  offsetShown: number;
  upWin?: Greens | null;
  downWin?: Greens | null;
  phases: readonly { k: string; dir?: string; name?: string; time: number }[];
}

/**
 * What the destructuring leaves over, upWin and downWin among it, is handed to longestGreen. Every
 * figure is rounded by itself, so phases need not add up to the cycle: three of 33.4 s in a cycle
 * of 100.2 s read 33 s each beside 100.
 */
export function recordRow({ name, C, offsetShown, phases, ...windows }: RecordSource): RecordRow {
  return {
    name,
    C: Math.round(C),
    offset: Math.round(offsetShown),
    up: Math.round(longestGreen(windows, 'up')),
    dn: Math.round(longestGreen(windows, 'down')),
    phases: phases.map((p) => `${spotPhaseLabel(p)}(${Math.round(num(p.time))}s)`).join(' + '),
  };
}

/**
 * The order must match headOf, and recordTable picks its classes by position, so a column moved
 * here has to move in both.
 */
const cells = ({ name, C, offset, up, dn, phases }: RecordRow, i: number): Cell[] => [
  i + 1,
  name,
  C,
  offset,
  up,
  dn,
  phases || '—',
];

/** `green` names the coordinated greens, `cycle` the cycles. */
const headOf = (first: string, cycle: string, green: string): string[] => [
  first,
  '路口',
  `${cycle}(s)`,
  '相位差(s)',
  `${green}-上行(s)`,
  `${green}-下行(s)`,
  '相位构成',
];

export function recordTable(rows: readonly RecordRow[], cycle: string): Markup {
  // Columns 2 to 5 are cycle, offset and the two greens; the running number in column 0 gets no
  // class.
  const isNumber = (k: number) => k > 1 && k < 6;
  return html`<table class="table"><thead><tr>${headOf('#', cycle, '协调绿灯').map(
    (text, k) => html`<th${isNumber(k) && html` class="num"`}>${text}</th>`,
  )}</tr></thead><tbody>${rows.map(
    (row, i) =>
      html`<tr>${cells(row, i).map((cell, k) => html`<td class="${k === 1 ? 'name' : isNumber(k) ? 'num' : ''}">${cell}</td>`)}</tr>`,
  )}</tbody></table>`;
}

interface RecordFile {
  file: string;
  title: string;
  cycle: string;
  green: string;
  done: string;
}

export function offerRecord(
  rows: readonly RecordRow[],
  { file, title, cycle, green, done }: RecordFile,
): void {
  // `cells` takes its running number from the index that map passes. The cells are fixed here,
  // while the sheet's text is made when offerSheet calls back.
  const table = { head: headOf('序号', cycle, green), rows: rows.map(cells) };
  offerSheet(file, () => sheetText([table], title), done, SHEET_TYPE);
}

/** The wide spaces keep the facts apart wherever the text is pasted. */
export function recordText(
  lead: readonly string[],
  rows: readonly RecordRow[],
  tail: readonly string[] = [],
): string {
  const lines = rows.map(({ name, C, offset, up, dn, phases }, i) =>
    [
      `${i + 1}. ${name}`,
      `周期 ${C}s`,
      `相位差 ${offset}s`,
      `协调绿灯 上${up}s/下${dn}s`,
      `[${phases}]`,
    ].join('　'),
  );
  // An empty line parts the lead from the junctions; the tail follows them directly.
  return [...lead, '', ...lines, ...tail].join('\n');
}

export async function copyRecord(text: string, what: string): Promise<void> {
  if (await copyText(text)) qv.showToast(`已复制${what}到剪贴板`);
  else qv.showToast('复制失败，请手动选择文本', 'error');
}
