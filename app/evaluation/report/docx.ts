/** Word documents: title, headings, paragraphs, tables and pictures on A4, in the order in which they are added. */
import { offerFile } from '../../core/kit/download.ts';
import {
  buildZip,
  crc32,
  xmlPart,
  xmlText,
  ZipContent,
  type ZipEntry,
  zipPieces,
} from '../../core/kit/office-file.ts';
import { imageSize } from './image-size.ts';

/**
 * The type of the finished file; with ".main+xml" added, also that of the main part inside it.
 */
const TYPE = 'application/vnd.openxmlformats-officedocument.wordprocessingml.document';
/**
 * This and the next two are stems as well: paths such as "/image", "/relationships" or "/main" are
 * added to them for relationship types and namespaces.
 */
const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006';
const WORD = 'http://schemas.openxmlformats.org/wordprocessingml/2006/main';

/** Width of the text, in twentieths of a point. */
const COLUMN = 9026;
/** Word measures pictures in units of which a pixel has 9525 and a twentieth of a point 635. */
const EMU = { pixel: 9525, twip: 635 };

const DARK = '1F4E79';
const BLUE = '2E74B5';
const GREY = '595959';
/**
 * By level, the first at index 0. Sizes are in half points, so 32 is 16 pt; distances are in
 * twentieths of a point, so 240 is 12 pt. Both addHeading and the style sheet read this.
 */
const HEADINGS = [
  { size: 32, color: DARK, before: 240, after: 120 },
  { size: 26, color: BLUE, before: 180, after: 100 },
  { size: 23, color: BLUE, before: 140, after: 80 },
];

/**
 * Missing values become empty text, but 0 and false are written out, which matters for table
 * cells.
 */
const xmlEsc = (value: unknown): string =>
  value === null || value === undefined ? '' : xmlText(String(value));

export interface RunOptions {
  bold?: boolean;
  italic?: boolean;
  /** Half points. */
  size?: number;
  /** Six hexadecimal digits. */
  color?: string;
}
interface ParagraphOptions extends RunOptions {
  align?: 'left' | 'center' | 'right';
  /** Stays on one page with what follows. */
  keepNext?: boolean;
}

/**
 * Text with one look, as XML. The format prescribes the order of the properties: bold, italic,
 * colour, then size. szCs repeats the size for complex scripts.
 */
function run(text: unknown, { bold, italic, size, color }: RunOptions = {}): string {
  const look =
    (bold ? '<w:b/>' : '') +
    (italic ? '<w:i/>' : '') +
    (color ? `<w:color w:val="${color}"/>` : '') +
    (size ? `<w:sz w:val="${size}"/><w:szCs w:val="${size}"/>` : '');
  // Tabs are replaced after escaping, or the inserted tags would be escaped too. Each tab closes
  // the text element and opens another behind it.
  const content = xmlEsc(text).replaceAll('\t', '</w:t><w:tab/><w:t xml:space="preserve">');
  return `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t xml:space="preserve">${content}</w:t></w:r>`;
}

interface Layout {
  style?: string;
  before?: number;
  after?: number;
  align?: string;
  keepNext?: boolean;
  /** The first line stands out: what follows its tab and all other lines begin further right. */
  hanging?: boolean;
}

/**
 * Takes finished runs, which it doesn't escape; plain text must go through run first. Here too the
 * order of the properties is prescribed: style, keepNext, spacing, indent, alignment.
 */
function paragraph(
  content: string,
  { style, before, after = 120, align, keepNext, hanging }: Layout = {},
): string {
  // Left out, the distance before comes from the style; 0 is written and overrides it. The
  // distance after is written in either case.
  const lead = before === undefined ? '' : ` w:before="${before}"`;
  return `<w:p><w:pPr>${style ? `<w:pStyle w:val="${style}"/>` : ''}${keepNext ? '<w:keepNext/>' : ''}<w:spacing${lead} w:after="${after}"/>${hanging ? '<w:ind w:left="420" w:hanging="420"/>' : ''}${align ? `<w:jc w:val="${align}"/>` : ''}</w:pPr>${content}</w:p>`;
}

/**
 * A table cell must contain a paragraph, so even empty content is wrapped in one. Its distance of
 * 0 overrides the default of 120, which would make the rows taller.
 */
function cell(width: number, fill: string, content: string, align: string): string {
  const ground = fill && `<w:shd w:val="clear" w:color="auto" w:fill="${fill}"/>`;
  return `<w:tc><w:tcPr><w:tcW w:w="${width}" w:type="dxa"/>${ground}</w:tcPr>${paragraph(content, { after: 0, align })}</w:tc>`;
}

const SIDES = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'];
/**
 * Border widths count in eighths of a point: 4 is half a point.
 */
const BORDERS = SIDES.map((side) => `<w:${side} w:val="single" w:sz="4" w:space="0" w:color="BFBFBF"/>`).join(
  '',
);

interface Picture {
  name: string;
  data: Uint8Array;
  rid: string;
}

/** Collects one document. */
export class Builder {
  /**
   * Finished XML in reading order; members joins it unchanged, so whatever is pushed must be well
   * formed and escaped.
   */
  readonly body: string[] = [];
  /**
   * The position in this list gives a picture its file name and ids, so entries must not be
   * removed or reordered.
   */
  readonly images: Picture[] = [];

  addTitle(text: string, subtitle?: string): void {
    const line = (content: string, after: number) =>
      paragraph(content, { before: 0, after, align: 'center' });
    this.body.push(line(run(text, { bold: true, size: 52, color: DARK }), 240));
    if (subtitle) this.body.push(line(run(subtitle, { size: 28, color: GREY }), 120));
  }

  /**
   * Level 0 counts as 1. The look is set on the run itself; the style adds the outline level by
   * which Word recognises a heading. The style sheet defines levels 1 to 3.
   */
  addHeading(text: string, level = 1): void {
    const number = level || 1;
    const { size, color } = HEADINGS[Math.min(number, HEADINGS.length) - 1];
    this.body.push(
      paragraph(run(text, { bold: true, size, color }), { style: `Heading${number}`, before: 240 }),
    );
  }

  addParagraph(text?: string, { align, keepNext, ...look }: ParagraphOptions = {}): void {
    this.body.push(paragraph(run(text, look), { align, keepNext }));
  }

  /**
   * Several looks in one paragraph. For a hanging layout the text needs a tab after its lead, such
   * as a number; what follows the tab then lines up with the later lines.
   */
  addRichParagraph(
    runs: readonly (RunOptions & { text?: string })[] = [],
    { align, hanging }: Pick<ParagraphOptions, 'align'> & Pick<Layout, 'hanging'> = {},
  ): void {
    const content = runs.map(({ text, ...look }) => run(text, look)).join('');
    this.body.push(paragraph(content, { align, hanging }));
  }

  addPageBreak(): void {
    this.body.push('<w:p><w:r><w:br w:type="page"/></w:r></w:p>');
  }

  addSpacer(): void {
    this.body.push(paragraph('', { after: 60 }));
  }

  /**
   * The head is repeated on every page. `widths` in twentieths of a point; else all columns are equally wide. `align`
   * is that of all columns after the first.
   */
  addTable(
    headers: readonly string[],
    rows: readonly (readonly unknown[])[],
    { widths, align = 'center' }: { widths?: readonly number[]; align?: 'left' | 'center' } = {},
  ): void {
    // Rounded down so that the sum stays within the text: four columns get 2256 each, 9024 of
    // 9026. Given widths must hold one entry for each header.
    const columns = widths ?? headers.map(() => Math.floor(COLUMN / headers.length));
    const head = headers.map((text, k) =>
      cell(columns[k], DARK, run(text, { bold: true, color: 'FFFFFF', size: 20 }), align),
    );
    // The headers decide the number of cells: surplus values of a row are dropped, missing ones
    // give empty cells. The second, fourth and later even rows are tinted.
    const lines = rows.map((row, i) =>
      headers.map((_, k) =>
        cell(columns[k], i % 2 ? 'F2F6FB' : '', run(row[k], { size: 20 }), k ? align : 'left'),
      ),
    );
    this.body.push(
      `<w:tbl><w:tblPr><w:tblW w:w="0" w:type="auto"/><w:tblBorders>${BORDERS}</w:tblBorders><w:tblLook w:val="04A0" w:firstRow="1" w:lastRow="0" w:firstColumn="1" w:lastColumn="0" w:noHBand="0" w:noVBand="1"/></w:tblPr>` +
        `<w:tblGrid>${columns.map((width) => `<w:gridCol w:w="${width}"/>`).join('')}</w:tblGrid>` +
        `<w:tr><w:trPr><w:tblHeader/></w:trPr>${head.join('')}</w:tr>${lines.map((cells) => `<w:tr>${cells.join('')}</w:tr>`).join('')}</w:tbl>`,
    );
    // Word joins two tables that follow each other directly; the paragraph between keeps them
    // apart.
    this.addSpacer();
  }

  /** Pictures wider than the text are made to fit. */
  addImage(data: Uint8Array, caption?: string): void {
    // The extension must be one that PARTS lists, png or jpeg, or the package declares no type for
    // the picture.
    const { w, h, ext } = imageSize(data);
    // The text is 9026 * 635 = 5731510 units wide, about 601 pixels. A picture of 1200 by 600
    // pixels shrinks to 5731510 by 2865755; one of 400 keeps its size, as the factor stops at 1.
    const shrink = Math.min(1, (COLUMN * EMU.twip) / (w * EMU.pixel));
    const [cx, cy] = [w, h].map((pixels) => Math.round(pixels * EMU.pixel * shrink));
    const number = this.images.length + 1;
    // The first id belongs to the style sheet.
    const picture = { name: `image${number}.${ext}`, data, rid: `rId${number + 2}` };
    this.images.push(picture);
    // The first picture has number 1, file image1, relationship rId3 and drawing id 2. The drawing
    // id only has to differ between pictures.
    const named = `id="${number + 1}" name="Picture ${number + 1}"`;
    // The size occurs twice, as the space taken in the text and as the extent of the shape, and
    // both must agree. r:embed leads through the relationship of the same id to the image file.
    const drawing = `<w:drawing><wp:inline distT="0" distB="0" distL="0" distR="0"><wp:extent cx="${cx}" cy="${cy}"/><wp:effectExtent l="0" t="0" r="0" b="0"/><wp:docPr ${named} descr="${xmlEsc(caption)}"/><wp:cNvGraphicFramePr><a:graphicFrameLocks xmlns:a="${DRAWING}/main" noChangeAspect="1"/></wp:cNvGraphicFramePr><a:graphic xmlns:a="${DRAWING}/main"><a:graphicData uri="${DRAWING}/picture"><pic:pic xmlns:pic="${DRAWING}/picture"><pic:nvPicPr><pic:cNvPr ${named}/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="${picture.rid}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing>`;
    // keepNext ties the picture to its caption, so that a page break can't part them.
    this.body.push(paragraph(`<w:r>${drawing}</w:r>`, { after: 60, align: 'center', keepNext: !!caption }));
    if (caption)
      this.body.push(
        paragraph(run(`图：${caption}`, { italic: true, size: 18, color: GREY }), { align: 'center' }),
      );
  }
}

/**
 * Targets are relative to the folder of the part that owns the relationship: "styles.xml" of the
 * document means word/styles.xml.
 */
const relation = (id: string, type: string, target: string): string =>
  `<Relationship Id="${id}" Type="${OFFICE}/${type}" Target="${target}"/>`;
const relations = (list: readonly string[]): string =>
  `<Relationships xmlns="${PACKAGE}/relationships">${list.join('')}</Relationships>`;

/**
 * Content types by extension. A new kind of member needs an entry here or an override below, as
 * the document and the styles have.
 */
const PARTS = [
  ['rels', 'application/vnd.openxmlformats-package.relationships+xml'],
  ['xml', 'application/xml'],
  ['png', 'image/png'],
  ['jpeg', 'image/jpeg'],
];
const contentTypes = `<Types xmlns="${PACKAGE}/content-types">${PARTS.map(([ext, type]) => `<Default Extension="${ext}" ContentType="${type}"/>`).join('')}<Override PartName="/word/document.xml" ContentType="${TYPE}.main+xml"/><Override PartName="/word/styles.xml" ContentType="application/vnd.openxmlformats-officedocument.wordprocessingml.styles+xml"/></Types>`;

/**
 * The attribute is inserted as it stands, so it must bring its own leading space.
 */
const style = (id: string, name: string, rest = '', attribute = ''): string =>
  `<w:style w:type="paragraph"${attribute} w:styleId="${id}"><w:name w:val="${name}"/>${rest}</w:style>`;
const look = (size: number, color: string): string =>
  `<w:rPr><w:b/><w:color w:val="${color}"/><w:sz w:val="${size}"/></w:rPr>`;
const styles = `<w:styles xmlns:w="${WORD}"><w:docDefaults><w:rPrDefault><w:rPr><w:rFonts w:ascii="Calibri" w:hAnsi="Calibri" w:eastAsia="宋体" w:cs="Calibri"/><w:sz w:val="21"/><w:szCs w:val="21"/></w:rPr></w:rPrDefault><w:pPrDefault><w:pPr><w:spacing w:after="120" w:line="276" w:lineRule="auto"/></w:pPr></w:pPrDefault></w:docDefaults>${style('Normal', 'Normal', '', ' w:default="1"')}${HEADINGS.map(
  ({ size, color, before, after }, i) =>
    style(
      `Heading${i + 1}`,
      `heading ${i + 1}`,
      `<w:basedOn w:val="Normal"/><w:next w:val="Normal"/><w:pPr><w:keepNext/><w:spacing w:before="${before}" w:after="${after}"/><w:outlineLvl w:val="${i}"/></w:pPr>${look(size, color)}`,
    ),
).join(
  '',
)}${style('Title', 'Title', `<w:basedOn w:val="Normal"/><w:pPr><w:spacing w:before="240" w:after="120"/></w:pPr>${look(52, DARK)}`)}</w:styles>`;

/**
 * Declared once at the root of the document; the drawings of addImage use wp, r and others without
 * declaring each.
 */
const PREFIXES = [
  ['w', WORD],
  ['r', OFFICE],
  ['wp', `${DRAWING}/wordprocessingDrawing`],
  ['a', `${DRAWING}/main`],
  ['pic', `${DRAWING}/picture`],
];
/**
 * The page is 11906 wide; less two margins of 1440 that leaves 9026, the value of COLUMN, so
 * change them together. The section properties must be the last element of the body.
 */
const A4 =
  '<w:sectPr><w:pgSz w:w="11906" w:h="16838"/><w:pgMar w:top="1440" w:right="1440" w:bottom="1440" w:left="1440" w:header="720" w:footer="720" w:gutter="0"/></w:sectPr>';

/**
 * The parts of the package, for makeDocx and writeDocx alike. Names under word/media must match
 * the relationship targets, and both come from the same list of pictures.
 */
function members({ body, images }: Builder): ZipEntry[] {
  const document = `<w:document ${PREFIXES.map(([prefix, address]) => `xmlns:${prefix}="${address}"`).join(' ')}><w:body>${body.join('')}${A4}</w:body></w:document>`;
  const pictures = images.map(({ rid, name }) => relation(rid, 'image', `media/${name}`));
  return [
    xmlPart('[Content_Types].xml', contentTypes),
    xmlPart('_rels/.rels', relations([relation('rId1', 'officeDocument', 'word/document.xml')])),
    xmlPart('word/document.xml', document),
    xmlPart('word/styles.xml', styles),
    xmlPart(
      'word/_rels/document.xml.rels',
      relations([relation('rId1', 'styles', 'styles.xml'), ...pictures]),
    ),
    ...images.map(({ name, data }): ZipEntry => ({ name: `word/media/${name}`, data })),
  ];
}

/** The bytes of the file. */
export const makeDocx = (document: Builder): Uint8Array<ArrayBuffer> => buildZip(members(document));

/** The same for a document with many pictures: gives way after each. */
export function* writeDocx(document: Builder): Generator<void, Blob> {
  // Nothing runs before the first next(), which also builds the XML of the whole document. Each
  // step then packs one member: five parts and two pictures make seven pauses, and the Blob comes
  // as the return value.
  const contents: ZipContent[] = [];
  for (const { name, data } of members(document)) {
    contents.push(new ZipContent(name).add(data));
    yield;
  }
  return new Blob(zipPieces(contents), { type: TYPE });
}

/** Offers the file to the user; false where there is no page to do it on. */
function download(file: Uint8Array<ArrayBuffer> | Blob, name = 'report.docx'): boolean {
  // typeof works even where no such global exists, as in a worker; naming document directly would
  // throw there.
  if (typeof document === 'undefined') return false;
  offerFile(name, file instanceof Blob ? file : new Blob([file], { type: TYPE }));
  return true;
}

export const QVDocx = {
  Builder,
  makeDocx,
  buildZip,
  download,
  xmlEsc,
  imageSize,
  // Encodes as UTF-8, so a Chinese character usually takes three bytes.
  strToU8: (text: string): Uint8Array => new TextEncoder().encode(text),
  crc32,
};
