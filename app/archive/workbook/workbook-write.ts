/** Writes one sheet of rows as a workbook that spreadsheet programs open. */
import { xmlContent, xmlText, type ZipContent, zipPieces } from '../../core/kit/office-file.ts';

/**
 * Numbers that aren't finite and booleans are accepted too, but they leave as text; see `cell`.
 */
export type CellValue = string | number | boolean | null | undefined;
interface Sheet {
  name?: string;
  rows?: Iterable<readonly CellValue[]>;
}

const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DOCUMENT = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';
const DEFAULT_NAME = '路口档案';

/** A, B, … Z, AA, AB, … */
function colLetter(index: number): string {
  let letters = '';
  // The letters have no zero digit, so 1 is taken off before the remainder and before the
  // division. Index 27 starts with n = 28: 27 % 26 = 1 gives B, then n = 1 gives A, which makes
  // AB.
  for (let n = index + 1; n > 0; n = Math.floor((n - 1) / 26))
    letters = String.fromCharCode(65 + ((n - 1) % 26)) + letters;
  return letters;
}

function cell(at: string, value: CellValue): string {
  if (value === null || value === undefined || value === '') return `<c r="${at}"><v></v></c>`;
  // NaN, the infinities and booleans fail this check and go out as inline text, such as "true".
  if (typeof value === 'number' && Number.isFinite(value)) return `<c r="${at}"><v>${value}</v></c>`;
  return `<c r="${at}" t="inlineStr"><is><t xml:space="preserve">${xmlText(String(value))}</t></is></c>`;
}

function* sheetXml(rows: Iterable<readonly CellValue[]>): Generator<string> {
  // Column letters are worked out once and shared by the rows; the list grows when a row is wider
  // than those before it.
  const letters: string[] = [];
  yield `<worksheet xmlns="${MAIN}"><sheetData>`;
  let r = 0;
  for (const row of rows) {
    r++;
    while (letters.length < row.length) letters.push(colLetter(letters.length));
    yield `<row r="${r}">${row.map((value, c) => cell(letters[c] + r, value)).join('')}</row>`;
  }
  yield '</sheetData></worksheet>';
}

function sheetName(name: string): string {
  // A name such as `???` is empty once the marks are gone, hence the second fallback to the
  // default.
  return (name || DEFAULT_NAME).replace(/[\\:*?"<>|]/g, '').slice(0, 31) || DEFAULT_NAME;
}

/**
 * The part holds a single entry, so its id can be fixed; `r:id="rId1"` in the workbook refers to
 * the one in `xl/_rels/workbook.xml.rels`.
 */
const relationship = (type: string, target: string): string =>
  `<Relationships xmlns="${PACKAGE}/relationships"><Relationship Id="rId1" Type="${DOCUMENT}/${type}" Target="${target}"/></Relationships>`;

/** Writes a sheet, whose rows may be made as they are written; gives way after each. */
export function* writeWorkbook({ name = '', rows = [] }: Sheet): Generator<void, Blob> {
  // The `$` matters: "sheet" also stands inside "spreadsheetml", and without the anchor that first
  // one would be cut out.
  const part = (path: string, kind: string) =>
    `<Override PartName="/xl/${path}.xml" ContentType="${TYPE.replace(/sheet$/, '')}${kind}+xml"/>`;
  const members: [name: string, xml: Iterable<string>][] = [
    [
      '[Content_Types].xml',
      [
        `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${part('workbook', 'sheet.main')}${part('worksheets/sheet1', 'worksheet')}</Types>`,
      ],
    ],
    ['_rels/.rels', [relationship('officeDocument', 'xl/workbook.xml')]],
    [
      'xl/workbook.xml',
      [
        `<workbook xmlns="${MAIN}" xmlns:r="${DOCUMENT}"><sheets><sheet name="${xmlText(sheetName(name))}" sheetId="1" r:id="rId1"/></sheets></workbook>`,
      ],
    ],
    ['xl/_rels/workbook.xml.rels', [relationship('worksheet', 'worksheets/sheet1.xml')]],
    ['xl/worksheets/sheet1.xml', sheetXml(rows)],
  ];
  const contents: ZipContent[] = [];
  // `rows` isn't touched until the loop reaches the last member. `yield*` passes on the pauses of
  // `xmlContent` and then hands back its finished content.
  for (const [path, xml] of members) contents.push(yield* xmlContent(path, xml));
  return new Blob(zipPieces(contents), { type: TYPE });
}

/** Only the first sheet is written. */
export function buildWorkbook(sheets?: readonly Sheet[] | null): Blob {
  // A missing, null or empty list still gives a workbook, with one empty sheet. The loop below
  // runs the generator to its end and ignores the pauses.
  const work = writeWorkbook(sheets?.[0] ?? { name: 'Sheet1' });
  for (;;) {
    const { done, value } = work.next();
    if (done) return value;
  }
}
