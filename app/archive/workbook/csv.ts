/** What a CSV file says: in UTF-8, or in GBK, as a spreadsheet program on a Chinese Windows writes it. */
export function csvText(content: ArrayBuffer): string {
  for (const encoding of ['utf-8', 'gb18030']) {
    try {
      const text = new TextDecoder(encoding, { fatal: true }).decode(content);
      if (!text.includes('\0')) return text;
    } catch {
      // It is in another encoding, or no text at all.
    }
  }
  throw new Error('无法识别文件的文字编码，请另存为 .xlsx 或 UTF-8 编码的 .csv');
}

/** Rows of a text with commas between its cells. Quoted cells may hold commas, line breaks and doubled quotes. */
export function archCsvParse(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  const endCell = (): void => {
    row.push(cell);
    cell = '';
  };
  // Quoted stretches, separators and line ends; what lies between them belongs to the cell as it stands.
  for (const [piece] of text.matchAll(/"[^"]*(?:""[^"]*)*(?:"|$)|,|\r\n?|\n|[^",\r\n]+/g)) {
    if (piece === ',') endCell();
    else if (/^[\r\n]/.test(piece)) {
      endCell();
      rows.push(row);
      row = [];
    } else if (piece.startsWith('"')) cell += piece.slice(1).replace(/"("?)/g, '$1');
    else cell += piece;
  }
  if (cell || row.length) {
    endCell();
    rows.push(row);
  }
  return rows;
}
