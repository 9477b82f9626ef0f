/** The manual as a Word document. */
import { sum } from '../core/model/numbers.ts';
import { Builder, makeDocx, type RunOptions } from '../evaluation/report/docx.ts';
import { QV_MANUAL_VERSION, QV_VERSION_DATE } from '../shell/help.ts';
import { type Block, plainText, type Runs } from './source.ts';

/** Width of the text, in twentieths of a point. */
const COLUMN = 9026;

/**
 * Labels get back the 「」 that `readManual` took off. Cross-references become plain text, since
 * `to` is dropped.
 */
const words = (runs: Runs): (RunOptions & { text: string })[] =>
  runs.map(({ text, look }) =>
    look === 'label' ? { text: `「${text}」`, bold: true } : { text, bold: look === 'bold' },
  );

/** Chinese characters are twice as wide as others. */
const lengthOf = (text: string): number => text.length + (text.match(/[^ -\u00ff]/g)?.length ?? 0);

/** Columns by the longest text in them, none narrower than a fifth of the page. */
function widthsOf(cells: readonly (readonly string[])[]): number[] {
  // The head decides how many columns there are, and a cell missing in a row counts as empty. The
  // cap of 80 keeps one long cell from squeezing the other columns.
  const lengths = cells[0].map((_, k) =>
    Math.max(...cells.map((row) => Math.min(80, lengthOf(row[k] ?? '')))),
  );
  // Raising small shares to 1/5 can take the sum above 1, so the next line divides by it. Lengths
  // 10, 10 and 80 give shares 0.2, 0.2 and 0.8, then widths 1504, 1504 and 6017, within the 9026
  // of the text.
  const shares = lengths.map((length) => Math.max(1 / 5, length / sum(lengths)));
  return shares.map((share) => Math.floor((COLUMN * share) / sum(shares)));
}

function add(doc: Builder, part: Block, pictureOf: (name: string) => Uint8Array): void {
  switch (part.kind) {
    case 'chapter':
      // Appendices B to F follow on the same page; numbered chapters and `附录 A` start a new one.
      if (!/[B-F]$/.test(part.number)) doc.addPageBreak();
      doc.addHeading(`${part.number}　${part.name}`, 1);
      break;
    case 'section':
      doc.addHeading(`${part.number}　${part.name}`, 2);
      break;
    case 'text':
      doc.addRichParagraph(words(part.runs));
      break;
    case 'tip':
      doc.addRichParagraph([{ text: '提示：', bold: true, color: 'B45309' }, ...words(part.runs)]);
      break;
    case 'steps':
    case 'list':
      part.items.forEach((item, i) => {
        // Steps are counted afresh, as `readManual` removed the numbers written in the text.
        const mark = part.kind === 'steps' ? `${i + 1}.` : '•';
        doc.addRichParagraph([{ text: `${mark}\t` }, ...words(item)], { hanging: true });
      });
      break;
    case 'table': {
      const rows = part.rows.map((row) => row.map(plainText));
      doc.addParagraph(`表：${part.caption}`, { size: 18, color: '595959', keepNext: true });
      doc.addTable(part.head, rows, { widths: widthsOf([part.head, ...rows]), align: 'left' });
      break;
    }
    case 'figure':
      doc.addImage(pictureOf(part.picture), part.caption);
  }
}

export function manualDocument(
  blocks: readonly Block[],
  pictureOf: (name: string) => Uint8Array,
): Uint8Array<ArrayBuffer> {
  const doc = new Builder();
  doc.addTitle('Quilvane 用户手册', `${QV_MANUAL_VERSION} · ${QV_VERSION_DATE}`);
  doc.addHeading('目录', 1);
  // The contents take a pass of their own, because they stand before the first chapter.
  for (const part of blocks) if (part.kind === 'chapter') doc.addParagraph(`${part.number}　${part.name}`);
  for (const part of blocks) add(doc, part, pictureOf);
  return makeDocx(doc);
}
