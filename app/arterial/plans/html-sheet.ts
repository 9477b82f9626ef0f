/**
 * Spreadsheets in the HTML-table form: one HTML document that Excel and WPS open as a workbook. Needs no
 * library and keeps Chinese text, at the price of a notice about the file type when it is opened.
 */
import { fileNamePart, offerFile } from '../../core/kit/download.ts';
import { html, join, type Markup } from '../../core/kit/markup.ts';
import { reasonOf } from '../../core/kit/reasons.ts';
import { qv } from '../../core/kit/registry.ts';

export { fileNamePart };

export type Cell = string | number;
export interface SheetTable {
  head: readonly string[];
  rows: readonly (readonly Cell[])[];
}

export const SHEET_TYPE = 'application/vnd.ms-excel';

/** Spreadsheet programs compute a cell that begins like a formula. A name never is one: Excel, then LibreOffice. */
const TEXT_CELL = html` style="mso-number-format:'\\@'" sdnum="1033;0;@"`;
const looksLikeFormula = (cell: Cell): boolean => typeof cell === 'string' && /^\s*[=+@-]/.test(cell);

function tableMarkup({ head, rows }: SheetTable): Markup {
  return html`<table border="1" cellspacing="0" cellpadding="4"><thead><tr style="font-weight:bold;background:#dbeafe">${head.map(
    (cell) => html`<th>${cell}</th>`,
  )}</tr></thead><tbody>${rows.map(
    (row) =>
      html`<tr>${row.map((cell) => html`<td${looksLikeFormula(cell) && TEXT_CELL}>${cell}</td>`)}</tr>`,
  )}</tbody></table>`;
}

/** The whole file as text, with the byte-order mark by which Excel knows that it is UTF-8. Notes stand below the tables. */
export function sheetText(tables: readonly SheetTable[], title = '', notes: readonly string[] = []): string {
  const page = html`<html xmlns:o="urn:schemas-microsoft-com:office:office" xmlns:x="urn:schemas-microsoft-com:office:excel" xmlns="http://www.w3.org/TR/REC-html40"><head><meta charset="UTF-8">${
    title && html`<title>${title}</title>`
  }</head><body>${title && html`<h3>${title}</h3>`}${join(tables.map(tableMarkup), html`<br>`)}${notes.map((note) => html`<p>${note}</p>`)}</body></html>`;
  return `\ufeff${page.text}`;
}

/** Builds a spreadsheet, offers it as a download and tells the user how it went. */
export function offerSheet(
  name: string,
  build: () => string,
  done: string,
  type = `${SHEET_TYPE};charset=utf-8`,
): void {
  try {
    offerFile(name, new Blob([build()], { type }));
    qv.showToast(done);
  } catch (error) {
    qv.showToast(`导出失败：${reasonOf(error)}`, 'error');
  }
}

/** One table as a spreadsheet of its own. */
export function sheetDownload(name: string, head: readonly string[], rows: SheetTable['rows']): void {
  offerSheet(name, () => sheetText([{ head, rows }]), `已导出「${name}」`);
}
