/** Writes one sheet of rows as a workbook that spreadsheet programs open. */
import { officeFile, xmlText } from '../../core/kit/office-file.ts';

export type CellValue = string | number | boolean | null | undefined;
export interface Sheet {
  name?: string;
  rows?: readonly (readonly CellValue[])[];
}

const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DOCUMENT = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const DEFAULT_NAME = '路口档案';

/** A, B, … Z, AA, AB, … */
export function colLetter(index: number): string {
  let letters = '';
  for (let n = index + 1; n > 0; n = Math.floor((n - 1) / 26))
    letters = String.fromCharCode(65 + ((n - 1) % 26)) + letters;
  return letters;
}

function cell(at: string, value: CellValue): string {
  if (value === null || value === undefined || value === '') return `<c r="${at}"><v></v></c>`;
  if (typeof value === 'number' && Number.isFinite(value)) return `<c r="${at}"><v>${value}</v></c>`;
  return `<c r="${at}" t="inlineStr"><is><t xml:space="preserve">${xmlText(String(value))}</t></is></c>`;
}

function sheetXml(rows: readonly (readonly CellValue[])[]): string {
  const letters = Array.from({ length: Math.max(0, ...rows.map((row) => row.length)) }, (_, c) =>
    colLetter(c),
  );
  const body = rows.map((row, r) => {
    const cells = row.map((value, c) => cell(`${letters[c]}${r + 1}`, value));
    return `<row r="${r + 1}">${cells.join('')}</row>`;
  });
  return `<worksheet xmlns="${MAIN}"><sheetData>${body.join('')}</sheetData></worksheet>`;
}

function sheetName(name: string): string {
  return (name || DEFAULT_NAME).replace(/[\\:*?"<>|]/g, '').slice(0, 31) || DEFAULT_NAME;
}

const relationship = (type: string, target: string): string =>
  `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${DOCUMENT}/${type}" Target="${target}"/></Relationships>`;

/** Only the first sheet is written. */
export function buildWorkbook(sheets?: readonly Sheet[] | null): Blob {
  const { name = '', rows = [] } = sheets?.[0] ?? { name: 'Sheet1' };
  const part = (path: string, kind: string) =>
    `<Override PartName="/xl/${path}.xml" ContentType="${TYPE.replace(/sheet$/, '')}${kind}+xml"/>`;
  return officeFile(
    [
      [
        '[Content_Types].xml',
        `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${part('workbook', 'sheet.main')}${part('worksheets/sheet1', 'worksheet')}</Types>`,
      ],
      ['_rels/.rels', relationship('officeDocument', 'xl/workbook.xml')],
      [
        'xl/workbook.xml',
        `<workbook xmlns="${MAIN}" xmlns:r="${DOCUMENT}"><sheets><sheet name="${xmlText(sheetName(name))}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
      ],
      ['xl/_rels/workbook.xml.rels', relationship('worksheet', 'worksheets/sheet1.xml')],
      ['xl/worksheets/sheet1.xml', sheetXml(rows)],
    ],
    TYPE,
  );
}
