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
